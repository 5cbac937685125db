#pragma once
#include "Base/rtl/Str.h"
#include "Host/HostFault.h"
#include "Host/HostSymbol.h"

// The text of a crash report. Until its last steps it uses neither the heap nor any lock, so that it can be written
// whatever has failed.

constexpr u32 EdReportSize = 0x80000;
constexpr u32 EdReportFrames = 100;

struct EdReport {
    u32  length;
    u32  written;                       // of these already stand in the crash log
    char16_t logPath[260];
    HostSymbol symbols[EdReportFrames];
    char text[EdReportSize];
};

// A thread's state, copied while it stands still.
struct EdThreadState {
    HostContext context;
    u32 frameCount;
    HostFrame frames[EdReportFrames];
    u32 stackSize;
    u8  stack[1024];
};
void EdThreadStateTake(EdThreadState& out, const HostContext& context);

EdReport* EdReportCreate();             // null when the system has no memory left
void EdReportFree(EdReport* report);
void EdReportVPrintf(EdReport& report, const char* format, FormatArgs arguments);
// A line feed alone becomes a blank: only the report itself begins new lines.
template <typename... Args>
void EdReportPrintf(EdReport& report, const char* format, const Args&... arguments) {
    EdReportVPrintf(report, format, FormatPack<Args...>(arguments...));
}

void EdReportPrepare();                 // at start: asks the system for what a report can't ask any more
void EdReportAppendSystem(EdReport& report);
void EdReportAppendThread(EdReport& report, const char16_t* name, u32 id, const EdThreadState& state,
                          bool registerAreas);
void EdReportAppendErrorLogs(EdReport& report);
void EdReportAppendNotes(EdReport& report);
void EdReportWrite(EdReport& report);   // what is new goes to the crash log
