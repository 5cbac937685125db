#include "Base/Platform/OsInstance.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/WindowRecorder.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

// The first copy: with a window it stays until a second one has looked, without one it soon ends.
u32 RunFirst(const void* data, u32) {
    const auto* isThere = static_cast<const char*>(data);
    if (OsSingleInstanceCheck(u"Tolvane") != OsInstance::Only)
        return 1;
    std::ofstream{isThere} << "first";
    HostSleep(700);
    return 0;
}
u32 RunSecond(const void*, u32) { return u32(OsSingleInstanceCheck(u"Tolvane")); }

const HostTask TASKS[] = {{"RunFirst", RunFirst}, {"RunSecond", RunSecond}, {}};
[[maybe_unused]] const bool g_added = (HostTestTasks(TASKS), true);

} // namespace

TEST(OsInstance, ACopyThatEndsWithoutAWindowMakesRoom) {
    const TestFolder folder;
    const std::string isThere = folder.native + "/there";
    std::thread first([&] { EXPECT_EQ(HostTaskRun("RunFirst", isThere.c_str(), u32(isThere.size() + 1)), 0u); });
    while (!folder.Has("there"))
        HostSleep(5);
    EXPECT_EQ(HostTaskRun("RunSecond", nullptr, 0), u32(OsInstance::Only));
    first.join();
}

TEST(OsInstance, ACopyWithAWindowStays) {
    const TestFolder folder;
    ASSERT_EQ(OsSingleInstanceCheck(u"Tolvane"), OsInstance::Only);
    WindowRecorder recorder("dummy");
    HostWindowSetTitle(recorder.Open("Quillmark_Window"), u"Tolvane");
    EXPECT_EQ(HostTaskRun("RunSecond", nullptr, 0), u32(OsInstance::Other));
}
