#pragma once
#include "Base/Platform/ExeThread.h"
#include "Host/HostFault.h"

// Crash reports. A failed check or a fault appends a report to "Quillmark.log" in the data folder, writes "Crash.dmp"
// beside it, offers the player to mail the report and ends the process with code 1. EdAssertFailed is declared in
// Base/rtl/Types.h.

void EdErrorAddNote(const char* title, const char* text);       // carried at the end of every later report
// Called before anything of a crashed process is written down, to overwrite what nobody else may read: passwords,
// tokens. May neither lock nor allocate.
void EdErrorAddWipe(void (*wipe)());
// Overwrites one; from inside a wipe also its copies on the stacks and wherever these point.
void EdErrorWipe(void* secret, size_t size);
void EdLowerTopmostWindow();                                    // so that message boxes can be seen

void EdInstallExceptionFilter();
s32  EdExceptionReport(HostFault& fault);                       // the filter's answer (HostFaultFilter)
// Writes the state of every named thread; the program goes on.
void EdDeadlockReport(std::span<ExeThreadRecord* const> threads);
bool EdWriteMiniDump(const HostFault* faultOrNull);
