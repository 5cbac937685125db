#pragma once
#include "Base/rtl/Str.h"
#include "Host/HostFault.h"
#include "Host/HostSymbol.h"

// The text of a crash report. Except for its last steps, writing it uses neither the heap nor any lock, so that it
// works whatever has failed.

constexpr u32 EdReportSize = 0x80000;
constexpr u32 EdReportMaxFrames = 100;

struct EdReport {
    u32  length;
    u32  written;                       // bytes of the text that are already in the crash log
    char16_t logPath[260];
    HostSymbol symbols[EdReportMaxFrames];
    char text[EdReportSize];
};

// A copy of a suspended thread's state.
struct EdThreadState {
    HostContext context;
    u32 frameCount;
    HostFrame frames[EdReportMaxFrames];
    u32 stackSize;
    u8  stack[1024];
};
void EdThreadStateCapture(EdThreadState& out, const HostContext& context);

EdReport* EdReportCreate();             // null if the system has no memory left
void EdReportFree(EdReport* report);
void EdReportVPrintf(EdReport& report, const char* format, FormatArgs arguments);
// Line feeds in the arguments become spaces: only the report itself starts new lines.
template <typename... Args>
void EdReportPrintf(EdReport& report, const char* format, const Args&... arguments) {
    EdReportVPrintf(report, format, FormatPack<Args...>(arguments...));
}

void EdReportPrepare();                 // at start: caches information that can't be queried after a crash
void EdReportAppendSystem(EdReport& report);
void EdReportAppendThread(EdReport& report, const char16_t* name, u32 id, const EdThreadState& state,
                          bool withRegisterMemory);
void EdReportAppendErrorLogs(EdReport& report);
void EdReportAppendNotes(EdReport& report);
void EdReportWrite(EdReport& report);   // appends the new part to the crash log
