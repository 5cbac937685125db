#include "Base/rtl/Log.h"

#include "Base/rtl/List.h"
#include "Host/HostClock.h"

#include <atomic>
#include <chrono>
#include <mutex>

namespace {

constexpr u32 MESSAGE_SIZE = 1024;
constexpr u32 MAX_SINKS = 4;
// If there are more messages, the oldest ones are deleted, even if a reader has not returned them yet.
constexpr u32 MAX_MESSAGES = 8192;
constexpr u32 REPEAT_MS = 10'000;
constexpr u32 MAX_RECENT_MESSAGES = 256;    // limits the memory if a server causes many different messages

}

// A node of the history: either a message, or a reader, which is before the message that it returns next.
struct LogReader {
    TLink          link;
    LogLevel       level = LOG_END;    // LOG_END if the node is a reader
    std::u16string text;               // of the message, or the text that the reader returned last
};
using LogNode = LogReader;             // for nodes that are messages

namespace {

struct RecentMessage {
    TLink          link;
    const char*    key1;
    u32            key2;
    u32            time;
    std::u16string text;
};

struct Log {
    std::timed_mutex                            lock;
    TList<LogReader, &LogReader::link>          history;
    u32                                         messageCount = 0;
    u32                                         readerCount = 0;
    TList<RecentMessage, &RecentMessage::link>  recent;    // oldest first
};

constinit std::atomic<LogSink> s_sinks[MAX_SINKS];

// Never destroyed, because other static objects may still log messages when they are destroyed.
Log& GetLog() {
    static Log& log = *new Log;
    return log;
}

void DeleteHead(Log& log) {
    delete log.history.Head();
    --log.messageCount;
}

// Deletes the messages before the first reader, because all readers have returned them.
void LogHistoryTrim(Log& log) {
    while (!log.history.IsEmpty() && log.history.Head()->level != LOG_END)
        DeleteHead(log);
}

// Deletes the oldest message if there are too many. Readers that have not returned it yet skip it.
void LimitHistory(Log& log) {
    if (log.messageCount <= MAX_MESSAGES)
        return;
    LogNode* oldest = log.history.Head();
    while (oldest->level == LOG_END)
        oldest = log.history.Next(oldest);
    delete oldest;
    --log.messageCount;
}

void LogHistoryAppend(LogLevel level, const char16_t* text) {
    LogNode* message = new LogNode{.level = level, .text = text};
    Log& log = GetLog();
    std::lock_guard guard(log.lock);
    log.history.AddTail(message);
    ++log.messageCount;
    LimitHistory(log);
}

// Returns true if the same message was logged in the last ten seconds. Otherwise stores it for later calls.
bool LogRecentIsDuplicate(const char* key1, u32 key2, const char16_t* text) {
    Log& log = GetLog();
    std::lock_guard guard(log.lock);
    u32 currentTime = HostClockMs();
    while (RecentMessage* oldest = log.recent.Head()) {
        if (currentTime - oldest->time < REPEAT_MS)
            break;
        delete oldest;                          // this also removes it from the list
    }
    for (RecentMessage* recent = log.recent.Tail(); recent; recent = log.recent.Prev(recent))
        if (recent->key2 == key2 && StrCompareN(recent->key1, key1) == 0 && recent->text == text)
            return true;
    log.recent.AddTail(new RecentMessage{.key1 = key1, .key2 = key2, .time = currentTime, .text = text});
    if (log.recent.CountElements() > MAX_RECENT_MESSAGES)
        delete log.recent.Head();
    return false;
}

void CheckLevel(LogLevel level) { ASSERT(level >= LOG_DEBUG && level <= LOG_FATAL); }

struct Message {
    char16_t text[MESSAGE_SIZE];

    Message(const char* format, FormatArgs arguments) {
        ASSERT(format != nullptr);
        char utf8[MESSAGE_SIZE];
        StrVPrintf(utf8, std::size(utf8), format, arguments);
        StrFromUtf8(text, utf8, std::size(text));
    }
    Message(const char16_t* format, FormatArgs arguments) {
        ASSERT(format != nullptr);
        StrVPrintfW(text, std::size(text), format, arguments);
    }
};

template <typename Char>
void DispatchOnce(LogLevel level, const char* key1, u32 key2, const Char* format, FormatArgs arguments) {
    CheckLevel(level);
    Message message(format, arguments);
    if (!LogRecentIsDuplicate(key1, key2, message.text))
        LogDispatch(level, message.text);
}

}

void LogVPrintf(LogLevel level, const char* format, FormatArgs arguments) {
    CheckLevel(level);
    LogDispatch(level, Message(format, arguments).text);
}

void LogVPrintfW(LogLevel level, const char16_t* format, FormatArgs arguments) {
    CheckLevel(level);
    LogDispatch(level, Message(format, arguments).text);
}

void LogVPrintfOnce(LogLevel level, const char* key1, u32 key2, const char* format, FormatArgs arguments) {
    DispatchOnce(level, key1, key2, format, arguments);
}

void LogVPrintfOnceW(LogLevel level, const char* key1, u32 key2, const char16_t* format, FormatArgs arguments) {
    DispatchOnce(level, key1, key2, format, arguments);
}

void LogDispatch(LogLevel level, const char16_t* text) {
    for (const std::atomic<LogSink>& entry : s_sinks)
        if (LogSink sink = entry)
            sink(level, text);
}

void LogAddHandler(LogSink sink) {
    ASSERT(sink != nullptr);
    for (std::atomic<LogSink>& entry : s_sinks) {
        LogSink expected = nullptr;
        if (entry.compare_exchange_strong(expected, sink))
            return;
    }
}

void LogRemoveHandler(LogSink sink) {
    for (std::atomic<LogSink>& entry : s_sinks) {
        LogSink expected = sink;
        if (entry.compare_exchange_strong(expected, nullptr))
            return;
    }
}

LogReader* LogReaderCreate(bool atHead) {
    LogReader* reader = new LogReader;
    Log& log = GetLog();
    std::lock_guard guard(log.lock);
    log.history.InsertNode(reader, atHead ? ListInsert::After : ListInsert::Before);
    if (log.readerCount++ == 0)
        LogAddHandler(LogHistoryAppend);
    return reader;
}

// Readers are nodes of the history themselves, with the level LOG_END. Each is before the message that it returns next.
const char16_t* LogReaderNext(LogReader* reader, LogLevel* level) {
    ASSERT(reader != nullptr && reader->level == LOG_END);
    Log& log = GetLog();
    std::lock_guard guard(log.lock);
    LogNode* message = log.history.Next(reader);
    while (message && message->level == LOG_END)
        message = log.history.Next(message);
    if (!message) {
        *level = LOG_END;
        return nullptr;
    }
    *level = message->level;
    reader->text = message->text;
    log.history.InsertNode(reader, ListInsert::After, message);    // moves the reader
    LogHistoryTrim(log);
    return reader->text.c_str();
}

bool LogVisitHistory(LogVisitor visitor, void* context, u32 lockMs) {
    Log& log = GetLog();
    // Use the system clock for the timeout, because the thread sanitizer doesn't support timed locks with the steady
    // clock.
    std::unique_lock guard(log.lock, std::chrono::system_clock::now() + std::chrono::milliseconds(lockMs));
    if (!guard)
        return false;
    for (const LogNode& message : log.history)
        if (message.level != LOG_END)
            visitor(context, message.level, message.text.c_str());
    return true;
}

void LogReaderDestroy(LogReader* reader) {
    ASSERT(reader != nullptr && reader->level == LOG_END);
    Log& log = GetLog();
    std::lock_guard guard(log.lock);
    delete reader;
    if (--log.readerCount == 0) {
        LogRemoveHandler(LogHistoryAppend);
        while (!log.history.IsEmpty())
            DeleteHead(log);
    } else {
        LogHistoryTrim(log);
    }
}
