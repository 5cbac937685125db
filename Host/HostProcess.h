#pragma once
#include "Host/HostThread.h"

// Processes, named locks, shared libraries and tasks in a fresh process.

struct HostPipe;
struct HostNamedLock;
struct HostLibrary;

const char16_t* HostCommandLine();                    // program path and arguments, quoted where needed
void HostCommandLineHide();                           // the arguments (a password) leave the process list
HostWaitable* HostProcessStart(const char16_t* commandLine, HostPipe** outAndErr);   // two pipes, or null
bool HostProcessExitCode(HostWaitable* process, u32& code);
void HostProcessTerminate(HostWaitable* process, u32 code);
[[noreturn]] void HostProcessExit(u32 code);          // at once: no exit handlers, no destructors
u32  HostPipeRead(HostPipe* pipe, void* data, u32 room);          // 0 at the end
void HostPipeClose(HostPipe* pipe);

enum class HostLockState { Owned, Abandoned, Busy, Failed };
HostNamedLock* HostNamedLockOpen(const char* name, HostLockState& state);    // Owned: nobody held it
HostLockState HostNamedLockWait(HostNamedLock* lock, u32 ms);
void HostNamedLockClose(HostNamedLock* lock, bool giveBack);

HostLibrary* HostLibraryOpen(const char16_t* path);
void* HostLibraryFind(HostLibrary* library, const char* name);
void HostLibraryClose(HostLibrary* library);

struct HostTask { const char* name; u32 (*proc)(const void* data, u32 size); };
u32 HostTaskRun(const char* name, const void* data, u32 size);               // in a fresh process; waits for its result
[[noreturn]] void HostTaskReplace(const char* name, const void* data, u32 size);    // this process becomes the task
