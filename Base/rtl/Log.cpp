#include "Base/rtl/Log.h"

#include "Base/rtl/List.h"
#include "Host/HostClock.h"

#include <atomic>
#include <chrono>
#include <mutex>

namespace {

constexpr u32 MESSAGE_SIZE = 1024;
constexpr u32 SINK_COUNT = 4;
// The oldest messages go when there are more, whether they have been read or not.
constexpr u32 HISTORY_LIMIT = 8192;
constexpr u32 REPEAT_MS = 10'000;
constexpr u32 RECENT_LIMIT = 256;      // what a server sends can make any number of different messages

}

// A node of the history: a message, or a reader, which stands before the message that it is to return next.
struct LogReader {
    TLink          link;
    LogLevel       level = LOG_END;    // LOG_END: a reader
    std::u16string text;               // a message's; of a reader the one that it returned last
};

namespace {

struct Recent {
    TLink          link;
    const char*    key1;
    u32            key2;
    u32            time;
    std::u16string text;
};

struct Log {
    std::timed_mutex                    lock;
    TList<LogReader, &LogReader::link>  history;
    u32                                 messageCount = 0;
    u32                                 readerCount = 0;
    TList<Recent, &Recent::link>        recent;    // oldest first
};

constinit std::atomic<LogSink> s_sinks[SINK_COUNT];

// Never destroyed: static objects log until the very end.
Log& GetLog() {
    static Log& log = *new Log;
    return log;
}

void DropHead(Log& log) {
    delete log.history.Head();
    --log.messageCount;
}

// Messages before the first reader have been read by everybody.
void LogHistoryTrim(Log& log) {
    while (!log.history.IsEmpty() && log.history.Head()->level != LOG_END)
        DropHead(log);
}

// Readers that wait for the oldest message lose it.
void LimitHistory(Log& log) {
    if (log.messageCount <= HISTORY_LIMIT)
        return;
    LogReader* oldest = log.history.Head();
    while (oldest->level == LOG_END)
        oldest = log.history.Next(oldest);
    delete oldest;
    --log.messageCount;
}

void LogHistoryAppend(LogLevel level, const char16_t* text) {
    LogReader* message = new LogReader{.level = level, .text = text};
    Log& log = GetLog();
    std::lock_guard guard(log.lock);
    log.history.AddTail(message);
    ++log.messageCount;
    LimitHistory(log);
}

// Whether the same was logged a short while ago; remembers it otherwise.
bool LogRecentIsDuplicate(const char* key1, u32 key2, const char16_t* text) {
    Log& log = GetLog();
    std::lock_guard guard(log.lock);
    u32 now = HostClockMs();
    while (Recent* oldest = log.recent.Head()) {
        if (now - oldest->time < REPEAT_MS)
            break;
        delete oldest;
    }
    for (Recent* recent = log.recent.Tail(); recent; recent = log.recent.Prev(recent))
        if (recent->key2 == key2 && StrCompareN(recent->key1, key1) == 0 && recent->text == text)
            return true;
    log.recent.AddTail(new Recent{.key1 = key1, .key2 = key2, .time = now, .text = text});
    if (log.recent.CountElements() > RECENT_LIMIT)
        delete log.recent.Head();
    return false;
}

void CheckLevel(LogLevel level) { ASSERT(level >= LOG_DEBUG && level <= LOG_FATAL); }

struct Message {
    char16_t text[MESSAGE_SIZE];

    Message(const char* format, FormatArgs arguments) {
        ASSERT(format != nullptr);
        char narrow[MESSAGE_SIZE];
        StrVPrintf(narrow, std::size(narrow), format, arguments);
        StrFromUtf8(text, narrow, std::size(text));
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
    for (std::atomic<LogSink>& entry : s_sinks)
        if (LogSink none = nullptr; entry.compare_exchange_strong(none, sink))
            return;
}

void LogRemoveHandler(LogSink sink) {
    for (std::atomic<LogSink>& entry : s_sinks)
        if (LogSink same = sink; entry.compare_exchange_strong(same, nullptr))
            return;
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

const char16_t* LogReaderNext(LogReader* reader, LogLevel* level) {
    ASSERT(reader != nullptr && reader->level == LOG_END);
    Log& log = GetLog();
    std::lock_guard guard(log.lock);
    LogReader* next = log.history.Next(reader);
    while (next && next->level == LOG_END)
        next = log.history.Next(next);
    if (!next) {
        *level = LOG_END;
        return nullptr;
    }
    *level = next->level;
    reader->text = next->text;
    log.history.InsertNode(reader, ListInsert::After, next);
    LogHistoryTrim(log);
    return reader->text.c_str();
}

bool LogVisitHistory(LogVisitor visit, void* context, u32 lockMs) {
    Log& log = GetLog();
    // Against the system's clock: the thread sanitizer doesn't know how a lock waits by the other one.
    std::unique_lock guard(log.lock, std::chrono::system_clock::now() + std::chrono::milliseconds(lockMs));
    if (!guard)
        return false;
    for (const LogReader& message : log.history)
        if (message.level != LOG_END)
            visit(context, message.level, message.text.c_str());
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
            DropHead(log);
    } else {
        LogHistoryTrim(log);
    }
}
