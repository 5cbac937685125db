/*
 * Checks how a second instance of the program treats the first one. The instances are tasks that
 * HostTaskRun starts by name and whose result it returns. A file tells the test when the first
 * instance has passed its check, so that the second one can't overtake it.
 */
#include "Base/Platform/OsInstance.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/WindowRecorder.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

// The first instance. It creates a file at this path, and exits soon without having opened a window.
u32 RunFirst(const void* path, u32) {
    const auto* startedPath = static_cast<const char*>(path);
    if (OsSingleInstanceCheck(u"Tolvane") != OsInstance::Only)
        return 1;
    // Written only after the check, so the file proves that this instance is registered.
    std::ofstream{startedPath} << "first";
    HostSleep(700);
    return 0;
}
u32 RunSecond(const void*, u32) { return u32(OsSingleInstanceCheck(u"Tolvane")); }

const HostTask TASKS[] = {{"RunFirst", RunFirst}, {"RunSecond", RunSecond}, {}};
// Registers the tasks during static initialization, before HostTaskRun can ask for them by name.
[[maybe_unused]] const bool g_added = (HostTestTasks(TASKS), true);

} // namespace

TEST(OsInstance, WaitsUntilInstanceWithoutWindowExits) {
    const TestFolder folder;
    const std::string startedPath = folder.native + "/there";
    // HostTaskRun blocks until the task has returned, so the first instance needs a thread to
    // overlap with the second.
    std::thread first([&] {
        EXPECT_EQ(HostTaskRun("RunFirst", startedPath.c_str(), u32(startedPath.size() + 1)), 0u);
    });
    while (!folder.Has("there"))
        HostSleep(5);
    EXPECT_EQ(HostTaskRun("RunSecond", nullptr, 0), u32(OsInstance::Only));
    first.join();
}

TEST(OsInstance, ActivatesWindowOfOtherInstance) {
    const TestFolder folder;
    ASSERT_EQ(OsSingleInstanceCheck(u"Tolvane"), OsInstance::Only);
    WindowRecorder recorder("dummy");
    // Here the test itself is the first instance. The title equals the name that RunSecond checks.
    HostWindowSetTitle(recorder.Open("Quillmark_Window"), u"Tolvane");
    EXPECT_EQ(HostTaskRun("RunSecond", nullptr, 0), u32(OsInstance::Other));
}
