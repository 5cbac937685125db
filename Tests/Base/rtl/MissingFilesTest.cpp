#include "Base/Platform/Prop.h"
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Time.h"
#include "Host/HostThread.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <memory>
#include <optional>

TEST(FileWait, EachIsToldOnceWhenItsFileHasCome) {
    std::string told;
    MissingFiles first([&](u32 id) { told += "a" + std::to_string(id); });
    auto last = std::make_unique<MissingFiles>([&](u32 id) { told += "c" + std::to_string(id); });
    MissingFiles other([&](u32 id) {                   // one who is told may end others, and wait again
        told += "b" + std::to_string(id);
        last.reset();
        other.Add(id);
    });
    for (MissingFiles* waits : {&first, &first, &other, last.get()})
        waits->Add(5);
    first.Add(6);
    first.Add(0);
    FileMarkArrived(7);
    FileNotifyArrivals();
    EXPECT_EQ(told, "");
    FileMarkArrived(5);
    EXPECT_EQ(told, "") << "not before the frame";
    FileNotifyArrivals();
    EXPECT_EQ(told, "a5b5");
    FileMarkArrived(5);
    FileMarkArrived(6);
    while (FileNotifyArrivals()) {}             // a busy machine may need another frame
    EXPECT_EQ(told, "a5b5b5a6");
}

TEST(FileWait, AFileIsAsUrgentAsTheMostUrgentOfThoseWhoWait) {
    MissingFiles world([](u32) {});
    std::optional<MissingFiles> window([](u32) {});
    world.Add(5);
    window->Add(5, FILE_USE_REQUESTED);
    FileTakeChangedPriorities();
    window->Add(6, FILE_USE_REQUESTED);
    EXPECT_GT(FileGetPriority(6), FileGetPriority(5)) << "the newest is the first";
    EXPECT_GT(FileGetPriority(5), u32(FILE_USE_WORLD));
    FileTakeChangedPriorities();
    window->Remove(5);                          // it is drawn anew, which doesn't make it newer
    window->Add(5, FILE_USE_REQUESTED);
    EXPECT_GT(FileGetPriority(6), FileGetPriority(5));
    window->Add(7, FILE_USE_REQUIRED);
    EXPECT_GT(FileGetPriority(7), FileGetPriority(6));
    window.reset();
    EXPECT_EQ(FileGetPriority(5), u32(FILE_USE_WORLD));
    EXPECT_EQ(FileGetPriority(6), 0u);
    EXPECT_EQ(FileTakeChangedPriorities(), (std::vector<u32>{5, 5, 7, 5, 6, 7}));
}

// The clock of an event stands still while it lasts.
TEST(FileWait, WhatTakesLongLeavesTheRestForTheNextFrame) {
    PropTable* const table = PropTableCreate(0);
    PropSetThreadTable(table);
    TimeSetSimulated(1000, TimeSecondsToFileTime(100));
    TimeUseSimulatedClock();
    u32 told = 0;
    MissingFiles waits([&](u32) {
        ++told;
        HostSleep(10);
    });
    for (u32 file : {5, 6}) {
        waits.Add(file);
        FileMarkArrived(file);
    }
    EXPECT_TRUE(FileNotifyArrivals());
    EXPECT_EQ(told, 1u);
    FileNotifyArrivals();
    EXPECT_EQ(told, 2u);
    TimeUseRealClock();
    PropTableDestroy(table);
}

TEST(FileWait, AFileThatCameMeanwhileIsNotMissed) {
    const TestFolder folder;
    const HandlePtr<HArchive> archive(FileOpenArchive(folder.Path(u"Late.dat").c_str(), ExeFileLoad | ExeFileWrite));
    FileSetDefaultArchive(archive.get());
    FileWrite(HandlePtr<HFile>(FileOpenId(9, ExeFileWrite)).get(), "late", 4);
    u32 told = 0;
    MissingFiles waits([&](u32 id) { told = id; });
    waits.Add(9);
    FileNotifyArrivals();
    EXPECT_EQ(told, 9u);
}
