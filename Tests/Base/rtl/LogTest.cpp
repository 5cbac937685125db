/*
 * Tests the log through its readers, each of which has its own position in a shared store of
 * messages. LogReaderNext returns the next message, or null and LOG_END when there is none. The
 * store has a limited size and is shared by all threads, so each test destroys its readers.
 */
#include "Base/rtl/Log.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

// Returns the messages that the reader has not returned yet, one in each line.
std::u16string ReadAll(LogReader* reader) {
    std::u16string messages;
    LogLevel level;
    while (const char16_t* text = LogReaderNext(reader, &level))
        messages += StrFormatW(u"%u:%s\n", level, text);
    EXPECT_EQ(level, LOG_END);
    return messages;
}

}

TEST(Log, ReadersGetMessagesInOrder) {
    // This isn't stored either, or the reader with history below would get it.
    LogPrintf(LOG_ERROR, "no reader gets this");
    LogReader* first = LogReaderCreate(false);
    EXPECT_EQ(ReadAll(first), u"");
    LogPrintf(LOG_DEBUG, "one %S", u"\u00E9");
    LogPrintfW(LOG_FATAL, u"two %s", "100%");
    // False starts a reader behind the newest message, true at the oldest stored one. So this
    // reader gets "three" only, while the next one gets all three messages.
    LogReader* newReader = LogReaderCreate(false);
    LogReader* historyReader = LogReaderCreate(true);
    LogPrintf(LOG_PERF, "three");
    EXPECT_EQ(ReadAll(newReader), u"1:three\n");
    EXPECT_EQ(ReadAll(first), u"0:one \u00E9\n3:two 100%\n1:three\n");

    u32 storedCount = 0;
    auto countMessage = [](void* count, LogLevel, const char16_t*) { ++*static_cast<u32*>(count); };
    EXPECT_TRUE(LogVisitHistory(countMessage, &storedCount, 100));
    EXPECT_EQ(storedCount, 3u);    // all of them, because one reader has not returned any yet
    EXPECT_EQ(ReadAll(historyReader), u"0:one \u00E9\n3:two 100%\n1:three\n");
    LogReaderDestroy(first);
    LogReaderDestroy(newReader);
    LogReaderDestroy(historyReader);
}

TEST(Log, KeepsNewestMessages) {
    LogReader* reader = LogReaderCreate(false);
    for (u32 i = 0; i < 20'000; ++i)
        LogPrintf(LOG_DEBUG, "%u", i);
    LogLevel level;
    // The last 8192 messages are kept, so the reader skips to number 20,000 - 8192 = 11,808.
    EXPECT_EQ(std::u16string(LogReaderNext(reader, &level)), StrFormatW(u"%u", 20'000 - 8192));
    LogReaderDestroy(reader);
}

TEST(Log, LogsRepeatedMessageOnce) {
    LogReader* reader = LogReaderCreate(false);
    for (u32 i = 0; i < 3; ++i) {
        LogPrintfOnce(LOG_ERROR, "Once.cpp", 1, "%s", "50% off %s");
        LogPrintfOnce(LOG_ERROR, "Once.cpp", 2, "%s", "50% off %s");
    }
    EXPECT_EQ(ReadAll(reader), u"2:50% off %s\n2:50% off %s\n");
    LogReaderDestroy(reader);
}

TEST(Log, SupportsLoggingAndReadingOnManyThreads) {
    LogReader* reader = LogReaderCreate(false);
    std::vector<std::thread> threads;
    for (u32 i = 0; i < 4; ++i)
        threads.emplace_back([] {
            // Readers come and go on each thread while the others are logging.
            LogReader* ownReader = LogReaderCreate(false);
            for (u32 i = 0; i < 500; ++i) {
                LogPrintf(LOG_DEBUG, "line");
                LogLevel level;
                LogReaderNext(ownReader, &level);
            }
            LogReaderDestroy(ownReader);
        });
    // The count below is complete only after all threads have ended.
    for (std::thread& thread : threads)
        thread.join();
    // The order of the threads is open, but the lines are alike, so the total length is enough: 4
    // * 500 lines of 7 characters. They fit in the store, so none is lost.
    EXPECT_EQ(ReadAll(reader).size(), 2000 * StrLen("0:line\n"));
    LogReaderDestroy(reader);
}

TEST(LogDeathTest, InvalidLevelIsFatal) {
    EXPECT_EXIT(LogPrintf(LOG_END, "x"), testing::ExitedWithCode(1), "Log.cpp");
}
