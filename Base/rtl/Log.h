#pragma once
#include "Base/rtl/Str.h"

// The log hands each message to its sinks. While at least one reader exists, the newest messages are also kept
// in memory, from where a crash report takes them. A message is cut at 1,023 characters.

enum LogLevel { LOG_DEBUG, LOG_PERF, LOG_ERROR, LOG_FATAL, LOG_END };    // LOG_END: a reader has no more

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

// The same message with the same keys is logged once in ten seconds. The keys are usually __FILE_NAME__ and
// __LINE__.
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

// Called on the thread that logs. There is room for four; a fifth is not added.
using LogSink = void (*)(LogLevel level, const char16_t* text);
void LogAddHandler(LogSink sink);
void LogRemoveHandler(LogSink sink);

struct LogReader;
LogReader* LogReaderCreate(bool atHead);    // at the head all kept messages are ahead of it, else only later ones
void LogReaderDestroy(LogReader* reader);
// The text stays valid until the reader goes on or is destroyed; null with LOG_END at the end.
const char16_t* LogReaderNext(LogReader* reader, LogLevel* level);

// For a crash report: shows all kept messages, oldest first, and allocates nothing. False when the log stayed locked
// for that long, as it does when the crash happened inside it.
using LogVisitor = void (*)(void* context, LogLevel level, const char16_t* text);
bool LogVisitHistory(LogVisitor visit, void* context, u32 lockMs);
