#pragma once
#include "Base/rtl/Str.h"

// The log passes each message to its sinks. While at least one reader exists, it also stores the newest messages in
// memory for crash reports. Messages are cut off after 1,023 characters.

enum LogLevel { LOG_DEBUG, LOG_PERF, LOG_ERROR, LOG_FATAL, LOG_END };    // LOG_END: no more messages for this reader

void LogVPrintf(LogLevel level, const char* format, FormatArgs arguments);
void LogVPrintfW(LogLevel level, const char16_t* format, FormatArgs arguments);
void LogDispatch(LogLevel level, const char16_t* text);

template <typename... Args>
void LogPrintf(LogLevel level, const char* format, const Args&... arguments) {
    LogVPrintf(level, format, FormatPack<Args...>(arguments...));
}
template <typename... Args>
void LogPrintfW(LogLevel level, const char16_t* format, const Args&... arguments) {
    LogVPrintfW(level, format, FormatPack<Args...>(arguments...));
}

// Logs the same message with the same keys only once in ten seconds. The keys are usually __FILE_NAME__ and __LINE__.
void LogVPrintfOnce(LogLevel level, const char* key1, u32 key2, const char* format, FormatArgs arguments);
void LogVPrintfOnceW(LogLevel level, const char* key1, u32 key2, const char16_t* format, FormatArgs arguments);

template <typename... Args>
void LogPrintfOnce(LogLevel level, const char* key1, u32 key2, const char* format, const Args&... arguments) {
    LogVPrintfOnce(level, key1, key2, format, FormatPack<Args...>(arguments...));
}
template <typename... Args>
void LogPrintfOnceW(LogLevel level, const char* key1, u32 key2, const char16_t* format, const Args&... arguments) {
    LogVPrintfOnceW(level, key1, key2, format, FormatPack<Args...>(arguments...));
}

// Sinks are called on the thread that logs. At most four can be added; others are ignored.
using LogSink = void (*)(LogLevel level, const char16_t* text);
void LogAddHandler(LogSink sink);
void LogRemoveHandler(LogSink sink);

struct LogReader;
LogReader* LogReaderCreate(bool atHead);    // true: starts with the messages in memory; false: only new ones
void LogReaderDestroy(LogReader* reader);
// Returns the next message, which is valid until the next call, or null and LOG_END at the end.
const char16_t* LogReaderNext(LogReader* reader, LogLevel* level);

// For crash reports: passes all messages in memory to the callback, oldest first, without allocating. Returns false if
// the log stayed locked for `lockMs`, which happens if the crash was inside it.
using LogVisitor = void (*)(void* context, LogLevel level, const char16_t* text);
bool LogVisitHistory(LogVisitor visitor, void* context, u32 lockMs);
