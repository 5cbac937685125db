#pragma once
#include "Host/HostThread.h"

// Processes, named locks, shared libraries and tasks in a fresh process.

struct HostPipe;
struct HostNamedLock;
struct HostLibrary;

// The program path in double quotes, then each argument behind a blank, quoted when it is empty or holds a
// separator. HostProcessStart splits by the same rule.
const char16_t* HostCommandLine();
void HostCommandLineHide();                           // the arguments (a password) leave the process list
void HostCommandLineWipe();                           // HostCommandLine keeps the program's path only

// The first word is a program's path, or one of the console programs that the network diagnostic runs. No input;
// output goes to the two pipes, or where this process's goes. Null with error 2 or 5 when it cannot be run.
HostWaitable* HostProcessStart(const char16_t* commandLine, HostPipe** outAndErr);
bool HostProcessExitCode(HostWaitable* process, u32& code);       // false while it runs; 128 + signal when one ended it
void HostProcessTerminate(HostWaitable* process, u32 code);
[[noreturn]] void HostProcessExit(u32 code);          // at once: no exit handlers, no destructors
u32  HostPipeRead(HostPipe* pipe, void* data, u32 room);          // 0 at the end
void HostPipeClose(HostPipe* pipe);

// Locks between the processes of one user and data folder. The system frees a lock with its process.
enum class HostLockState { Owned, Busy, Failed };
HostNamedLock* HostNamedLockOpen(const char* name, HostLockState& state);    // Owned: nobody held it
HostLockState HostNamedLockWait(HostNamedLock* lock, u32 ms);
void HostNamedLockClose(HostNamedLock* lock);

HostLibrary* HostLibraryLoad(const void* image, size_t size);     // from memory: no file that somebody could change
void* HostLibraryFind(HostLibrary* library, const char* name);
void HostLibraryClose(HostLibrary* library);

// A task runs in a process of its own: the program starts again, runs its static initialisers and the task.
struct HostTask { const char* name; u32 (*proc)(const void* data, u32 size); };
constexpr u32 HostTaskFailed = 0xFFFFFFFF;            // the task could not be started, or did not reach its end
u32  HostTaskRun(const char* name, const void* data, u32 size);   // waits for its result
[[noreturn]] void HostTaskReplace(const char* name, const void* data, u32 size);    // this process becomes the task; safe in a fault filter
