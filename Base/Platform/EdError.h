#pragma once
#include "Base/Platform/ExeThread.h"
#include "Host/HostFault.h"

// Crash reports. A failed assertion or a fault appends a report to "Quillmark.log" in the data folder, writes
// "Crash.dmp" next to it, offers to send the report by mail, and ends the process with code 1. EdAssertFailed is
// declared in Base/rtl/Types.h.

void EdErrorAddNote(const char* title, const char* text);       // appended to every later report
// Adds a callback that overwrites secrets such as passwords and tokens before a crash report or dump is written. It
// must not lock or allocate.
void EdErrorAddWipe(void (*wipe)());
// Overwrites a secret. When called from a callback of EdErrorAddWipe, also overwrites copies of the secret on the
// threads' stacks and in memory that the stacks point to.
void EdErrorWipe(void* secret, size_t size);
void EdLowerTopmostWindow();                                    // so that message boxes are visible

void EdInstallExceptionFilter();
s32  EdExceptionReport(HostFault& fault);                       // returns the filter's result (see HostFaultFilter)
// Writes the state of every named thread. The program continues.
void EdDeadlockReport(std::span<ExeThreadRecord* const> threads);
bool EdWriteMiniDump(const HostFault* faultOrNull);
