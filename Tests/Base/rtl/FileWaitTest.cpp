/*
 * Checks how FileWaits objects learn that files have come. Add registers a wait, FileHasArrived
 * only records the arrival, and FileTellArrivals later runs the callbacks and ends those waits.
 * The waits for a file also decide its urgency, and FileTakeChanged hands out the ids for which
 * that may have changed.
 */
#include "Base/Platform/Prop.h"
#include "Base/rtl/File.h"
#include "Base/rtl/FileWait.h"
#include "Base/rtl/Time.h"
#include "Host/HostThread.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <memory>
#include <optional>

TEST(FileWait, EachIsToldOnceWhenItsFileHasCome) {
    std::string told;
    FileWaits first([&](u32 id) { told += "a" + std::to_string(id); });
    auto last = std::make_unique<FileWaits>([&](u32 id) { told += "c" + std::to_string(id); });
    FileWaits other([&](u32 id) {                   // one who is told may end others, and wait again
        told += "b" + std::to_string(id);
        // The wait of last for file 5 is still pending here, so "c5" must never be told, although
        // its turn would have come in the same call.
        last.reset();
        other.Add(id);
    });
    for (FileWaits* waits : {&first, &first, &other, last.get()})
        waits->Add(5);
    first.Add(6);
    first.Add(0);
    FileHasArrived(7);
    FileTellArrivals();
    EXPECT_EQ(told, "");
    FileHasArrived(5);
    EXPECT_EQ(told, "") << "not before the frame";
    FileTellArrivals();
    EXPECT_EQ(told, "a5b5");
    FileHasArrived(5);
    FileHasArrived(6);
    while (FileTellArrivals()) {}               // a busy machine may need another frame
    // Only other has waited for 5 again, so the second arrival gives "b5" without an "a5". The
    // double Add of first counted as one wait.
    EXPECT_EQ(told, "a5b5b5a6");
}

TEST(FileWait, AFileIsAsUrgentAsTheMostUrgentOfThoseWhoWait) {
    FileWaits world([](u32) {});
    std::optional<FileWaits> window([](u32) {});
    world.Add(5);
    window->Add(5, FILE_ASKED_FOR);
    FileTakeChanged();
    window->Add(6, FILE_ASKED_FOR);
    EXPECT_GT(FileGetUrgency(6), FileGetUrgency(5)) << "the newest is the first";
    EXPECT_GT(FileGetUrgency(5), u32(FILE_SEEN));
    FileTakeChanged();
    window->Remove(5);                          // it is drawn anew, which doesn't make it newer
    window->Add(5, FILE_ASKED_FOR);
    EXPECT_GT(FileGetUrgency(6), FileGetUrgency(5));
    window->Add(7, FILE_NEEDED);
    EXPECT_GT(FileGetUrgency(7), FileGetUrgency(6));
    window.reset();
    // The wait of world is still there and brings 5 back to FILE_SEEN. Nobody is left for 6, so
    // its urgency is 0.
    EXPECT_EQ(FileGetUrgency(5), u32(FILE_SEEN));
    EXPECT_EQ(FileGetUrgency(6), 0u);
    // The list starts after the last FileTakeChanged: Remove and Add of 5, Add of 7, then the
    // three waits that end with the window. Repeated ids are kept.
    EXPECT_EQ(FileTakeChanged(), (std::vector<u32>{5, 5, 7, 5, 6, 7}));
}

// The clock of an event stands still while it lasts.
TEST(FileWait, WhatTakesLongLeavesTheRestForTheNextFrame) {
    PropTable* const table = PropTableCreate(0);
    PropSetThreadTable(table);
    TimeSetSimulated(1000, TimeSecondsToFileTime(100));
    TimeUseSimulatedClock();
    u32 told = 0;
    FileWaits waits([&](u32) {
        ++told;
        // This uses up the time for one frame, so the second file is left for the next call.
        HostSleep(10);
    });
    for (u32 file : {5, 6}) {
        waits.Add(file);
        FileHasArrived(file);
    }
    EXPECT_TRUE(FileTellArrivals());
    EXPECT_EQ(told, 1u);
    FileTellArrivals();
    EXPECT_EQ(told, 2u);
    TimeUseRealClock();
    PropTableDestroy(table);
}

TEST(FileWait, AFileThatCameMeanwhileIsNotMissed) {
    const TestFolder folder;
    const HandlePtr<HArchive> archive(FileOpenArchive(folder.Path(u"Late.dat").c_str(), ExeFileLoad | ExeFileWrite));
    FileSetDefaultArchive(archive.get());
    // The temporary HandlePtr closes the file at the end of this statement, before anyone waits.
    // FileHasArrived is not called, so the wait itself has to discover the file.
    FileWrite(HandlePtr<HFile>(FileOpenId(9, ExeFileWrite)).get(), "late", 4);
    u32 told = 0;
    FileWaits waits([&](u32 id) { told = id; });
    waits.Add(9);
    FileTellArrivals();
    EXPECT_EQ(told, 9u);
}
