/*
 * Checks how objects that wait for files learn of arrivals, and how their requests combine into a
 * priority for the file. FileMarkArrived only records an id; the callbacks run later, inside
 * FileNotifyArrivals, which returns true while some are left for another call. What is known about
 * a file is shared by the objects waiting for it, so destroying one must withdraw its requests.
 */
#include "Base/Platform/Prop.h"
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Time.h"
#include "Host/HostThread.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <memory>
#include <optional>

TEST(MissingFiles, NotifiesEachObjectOnceWhenFileArrives) {
    std::string calls;
    MissingFiles first([&](u32 id) { calls += "a" + std::to_string(id); });
    auto last = std::make_unique<MissingFiles>([&](u32 id) { calls += "c" + std::to_string(id); });
    // A callback may destroy other objects, and wait for the same file again.
    MissingFiles second([&](u32 id) {
        calls += "b" + std::to_string(id);
        last.reset();
        second.Add(id);
    });
    // The object first asks twice for file 5 but is called once. The callback of second destroys
    // last before its turn, so "c5" never appears.
    for (MissingFiles* object : {&first, &first, &second, last.get()})
        object->Add(5);
    first.Add(6);
    first.Add(0);
    FileMarkArrived(7);
    FileNotifyArrivals();
    EXPECT_EQ(calls, "");
    FileMarkArrived(5);
    EXPECT_EQ(calls, "") << "called before FileNotifyArrivals";
    FileNotifyArrivals();
    EXPECT_EQ(calls, "a5b5");
    // By now second waits for 5 again, because its callback added it, and first still waits for 6.
    FileMarkArrived(5);
    FileMarkArrived(6);
    while (FileNotifyArrivals()) {}             // a busy machine may need another frame
    EXPECT_EQ(calls, "a5b5b5a6");
}

TEST(MissingFiles, FileGetsHighestRequestedPriority) {
    MissingFiles world([](u32) {});
    std::optional<MissingFiles> window([](u32) {});
    world.Add(5);
    window->Add(5, FILE_USE_REQUESTED);
    FileTakeChangedPriorities();
    window->Add(6, FILE_USE_REQUESTED);
    EXPECT_GT(FileGetPriority(6), FileGetPriority(5)) << "the newest request must be the most urgent one";
    EXPECT_GT(FileGetPriority(5), u32(FILE_USE_WORLD));
    // Empties the list of changes, so the final check sees only what happens from here on.
    FileTakeChangedPriorities();
    window->Remove(5);                          // redrawing a window requests the file again, but not more urgently
    window->Add(5, FILE_USE_REQUESTED);
    EXPECT_GT(FileGetPriority(6), FileGetPriority(5));
    window->Add(7, FILE_USE_REQUIRED);
    EXPECT_GT(FileGetPriority(7), FileGetPriority(6));
    // Withdraws the window's requests: 5 falls back to what world asked for, and 6, which no other
    // object wants, to 0.
    window.reset();
    EXPECT_EQ(FileGetPriority(5), u32(FILE_USE_WORLD));
    EXPECT_EQ(FileGetPriority(6), 0u);
    // Removing and adding 5 reports it twice, then comes 7, and the end of the window reports 5, 6
    // and 7. Repeated ids are kept.
    EXPECT_EQ(FileTakeChangedPriorities(), (std::vector<u32>{5, 5, 7, 5, 6, 7}));
}

// Uses a simulated clock, which doesn't advance during an event.
TEST(MissingFiles, SlowCallbackPostponesOthersToNextFrame) {
    PropTable* const table = PropTableCreate(0);
    PropSetThreadTable(table);
    TimeSetSimulated(1000, TimeSecondsToFileTime(100));
    TimeUseSimulatedClock();
    u32 callCount = 0;
    MissingFiles missing([&](u32) {
        ++callCount;
        HostSleep(10);
    });
    for (u32 fileId : {5, 6}) {
        missing.Add(fileId);
        FileMarkArrived(fileId);
    }
    // One slow callback ends the call, and the result tells that the other file is still to be
    // reported.
    EXPECT_TRUE(FileNotifyArrivals());
    EXPECT_EQ(callCount, 1u);
    FileNotifyArrivals();
    EXPECT_EQ(callCount, 2u);
    TimeUseRealClock();
    PropTableDestroy(table);
}

TEST(MissingFiles, NotifiesIfFileArrivedBeforeAdd) {
    const TestFolder folder;
    const HandlePtr<HArchive> archive(FileOpenArchive(folder.Path(u"Late.dat").c_str(), ExeFileLoad | ExeFileWrite));
    FileSetDefaultArchive(archive.get());
    // The temporary handle is closed at the end of this statement, so the file is complete before
    // Add.
    FileWrite(HandlePtr<HFile>(FileOpenId(9, ExeFileWrite)).get(), "late", 4);
    u32 arrivedId = 0;
    MissingFiles missing([&](u32 id) { arrivedId = id; });
    missing.Add(9);
    FileNotifyArrivals();
    EXPECT_EQ(arrivedId, 9u);
}
