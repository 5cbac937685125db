#pragma once
#include "Host/HostThread.h"

// Processes, named locks, shared libraries and tasks in a fresh process.

struct HostPipe;
struct HostNamedLock;
struct HostLibrary;

// Returns the program's path in double quotes, followed by the arguments. Each is preceded by a space, and quoted if it
// is empty or contains white space. HostProcessStart splits command lines in the same way.
const char16_t* HostCommandLine();
void HostCommandLineHide();                           // hides the arguments, such as a password, from the process list
void HostCommandLineWipe();                           // HostCommandLine then only returns the program's path

// The first word is the path of a program, or one of the console programs used by the network diagnostics. The program
// gets no input. Its output goes to the two pipes or, if `outAndErr` is null, to where this process's output goes. If
// the program can't be run, returns null and sets HostErrorNotFound or HostErrorAccessDenied.
HostWaitable* HostProcessStart(const char16_t* commandLine, HostPipe** outAndErr);
bool HostProcessExitCode(HostWaitable* process, u32& code);       // false while running; 128 + signal after a signal
void HostProcessTerminate(HostWaitable* process, u32 code);
[[noreturn]] void HostProcessExit(u32 code);          // immediately, without exit handlers and destructors
u32  HostPipeRead(HostPipe* pipe, void* data, u32 capacity);      // 0 at the end
void HostPipeClose(HostPipe* pipe);

// Locks shared by all processes that have the same user and the same data folder. When a process ends, the system
// releases its locks.
enum class HostLockState { Owned, Busy, Failed };
HostNamedLock* HostNamedLockOpen(const char* name, HostLockState& state);    // acquires the lock if it is free
HostLockState HostNamedLockWait(HostNamedLock* lock, u32 ms);
void HostNamedLockClose(HostNamedLock* lock);

HostLibrary* HostLibraryLoad(const void* image, size_t size);     // from memory, so that no file can be tampered with
void* HostLibraryFind(HostLibrary* library, const char* name);
void HostLibraryClose(HostLibrary* library);

// A task runs in a separate process: the program starts again, runs its static initialisers and then the task.
struct HostTask { const char* name; u32 (*proc)(const void* data, u32 size); };
constexpr u32 HostTaskFailed = 0xFFFFFFFF;            // the task couldn't be started, or didn't finish
u32  HostTaskRun(const char* name, const void* data, u32 size);   // waits for its result
// Replaces this process with the task. Can be called after a crash, in a HostFaultFilter.
[[noreturn]] void HostTaskReplace(const char* name, const void* data, u32 size);
