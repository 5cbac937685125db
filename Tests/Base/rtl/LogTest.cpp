#include "Base/rtl/Log.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

// What a reader has not seen yet, a line each.
std::u16string ReadAll(LogReader* reader) {
    std::u16string all;
    LogLevel level;
    while (const char16_t* text = LogReaderNext(reader, &level))
        all += StrFormatW(u"%u:%s\n", level, text);
    EXPECT_EQ(level, LOG_END);
    return all;
}

}

TEST(Log, EveryReaderSeesTheMessagesInOrder) {
    LogPrintf(LOG_ERROR, "nobody hears this");
    LogReader* first = LogReaderCreate(false);
    EXPECT_EQ(ReadAll(first), u"");
    LogPrintf(LOG_DEBUG, "one %S", u"\u00E9");
    LogPrintfW(LOG_FATAL, u"two %s", "100%");
    LogReader* late = LogReaderCreate(false);
    LogReader* whole = LogReaderCreate(true);
    LogPrintf(LOG_PERF, "three");
    EXPECT_EQ(ReadAll(late), u"1:three\n");
    EXPECT_EQ(ReadAll(first), u"0:one \u00E9\n3:two 100%\n1:three\n");

    u32 kept = 0;
    EXPECT_TRUE(
        LogVisitHistory([](void* count, LogLevel, const char16_t*) { ++*static_cast<u32*>(count); }, &kept, 100));
    EXPECT_EQ(kept, 3u);    // one of them has read nothing
    EXPECT_EQ(ReadAll(whole), u"0:one \u00E9\n3:two 100%\n1:three\n");
    LogReaderDestroy(first);
    LogReaderDestroy(late);
    LogReaderDestroy(whole);
}

TEST(Log, KeepsTheNewestMessages) {
    LogReader* reader = LogReaderCreate(false);
    for (u32 i = 0; i < 20'000; ++i)
        LogPrintf(LOG_DEBUG, "%u", i);
    LogLevel level;
    EXPECT_EQ(std::u16string(LogReaderNext(reader, &level)), StrFormatW(u"%u", 20'000 - 8192));
    LogReaderDestroy(reader);
}

TEST(Log, ARepeatedMessageIsLoggedOnce) {
    LogReader* reader = LogReaderCreate(false);
    for (u32 i = 0; i < 3; ++i) {
        LogPrintfOnce(LOG_ERROR, "Once.cpp", 1, "%s", "50% off %s");
        LogPrintfOnce(LOG_ERROR, "Once.cpp", 2, "%s", "50% off %s");
    }
    EXPECT_EQ(ReadAll(reader), u"2:50% off %s\n2:50% off %s\n");
    LogReaderDestroy(reader);
}

TEST(Log, ManyThreadsLogAndRead) {
    LogReader* reader = LogReaderCreate(false);
    std::vector<std::thread> threads;
    for (u32 t = 0; t < 4; ++t)
        threads.emplace_back([] {
            LogReader* own = LogReaderCreate(false);
            for (u32 i = 0; i < 500; ++i) {
                LogPrintf(LOG_DEBUG, "line");
                LogLevel level;
                LogReaderNext(own, &level);
            }
            LogReaderDestroy(own);
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(ReadAll(reader).size(), 2000 * StrLen("0:line\n"));
    LogReaderDestroy(reader);
}

TEST(LogDeathTest, ALevelOutsideTheFourIsAMistake) {
    EXPECT_EXIT(LogPrintf(LOG_END, "x"), testing::ExitedWithCode(1), "Log.cpp");
}
