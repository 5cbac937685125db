#pragma once
#include "Host/HostFd.h"
#include "Host/HostProcess.h"
#include "Host/HostTypes.h"

#include <atomic>
#include <initializer_list>
#include <string>
#include <time.h>

// Internal interfaces of Host/. Only to be included there.

struct SDL_Window;

// An event, a thread or a process. HostWait polls the descriptor, which is readable while the object is signalled.
struct HostWaitable {
    int  fd = -1;
    bool autoReset = false;              // a wait that returns this object also resets it
    std::atomic<u32> signals{0};         // incremented before `fd` becomes readable, so that waiters see earlier writes
    virtual ~HostWaitable() = default;
    virtual void Close() = 0;            // for HostWaitableClose: deletes the object, now or when the thread ends
};
s32  HostThreadNativeId(HostWaitable* thread);        // the kernel's id; 0 if it isn't a running thread

bool HostIsInterrupted();                             // whether HostInterrupt's event was ever set; in HostThread.cpp

// HostFault
void HostFaultPrepareThread();                        // creates the calling thread's signal stack
extern std::atomic<bool> HostFaultIsReported;         // the process will end after its crash report, and not before

// Conversions between UTF-8 and UTF-16. In UTF-16, bytes that aren't valid UTF-8 are represented by U+DC80 to U+DCFF.
// Defined in HostFile.cpp.
std::string    HostTextToUtf8(const char16_t* text);
std::u16string HostTextFromUtf8(const char* text);
u32  HostTextEncodeUtf8(char* out, u32 c);            // writes up to four bytes and returns their number
u32  HostTextCopy(char16_t* out, u32 n, std::u16string_view text);    // truncates, terminates, returns the length
// Returns the path in the system's format, with the letter case of existing files, or an empty string if it's invalid.
std::string HostPathToNative(const char16_t* path);
std::u16string HostPathFromNative(const char* path);
bool HostMakeParentFolders(const std::string& path, u32 mode);        // up to the last slash; sets errno if it fails

std::string HostRunFolder();          // for locks and sockets; created if missing; empty on failure; in HostProcess.cpp

// SDL's video subsystem belongs to the thread that starts it. HostVideoStart returns false if there is no display. Each
// successful call needs a matching call to HostVideoStop; the last one stops the subsystem. Defined in HostWindow.cpp.
bool HostVideoStart();
void HostVideoStop();
SDL_Window* HostWindowSdl(HostWindow* window);

u32  HostErrorFromErrno(int error);                   // in HostError.cpp
bool HostErrorFail(u32 code);                         // sets the error and returns false
u64  HostFileTimeFromUnix(const timespec& time);      // in HostClock.cpp
// Returns the folder in the environment variable `variable`, such as XDG_CACHE_HOME. If it isn't set, returns the
// folder `standard` in the user's home folder. Defined in HostFile.cpp.
std::string HostHomeFolder(const char* variable, const char* standard);
extern std::atomic<bool> HostFileDiskIsFull;          // set by tests: every write fails because the disk is full
extern std::atomic<bool> HostFileReadsFail;           // set by tests: every read fails, as from a damaged disk
extern std::atomic<u64> HostFileFreeSpace;            // set by tests: free bytes on every disk, unless it is 0

void HostAudioSetEnvironment();                       // for OpenAL, before there are other threads; in HostAudio.cpp
extern std::atomic<bool> HostAudioIsGone;             // set by tests: outputs have failed, and none can be opened

using HostResolver = u32 (*)(const char* host, u32* ips, u32 capacity);
extern std::atomic<HostResolver> HostLookupResolver;  // replaced by tests; in HostNet.cpp

struct HostSpawnFile { int here, there; };            // file descriptors passed to the child
// Sets an environment variable for this process, but not for its children. If the variable is already set, it stays as
// it is.
void HostProcessSetVariable(const char* name, const char* value);
// Returns null and sets errno if it fails.
HostWaitable* HostProcessSpawn(const char* file, const char* const* arguments,
                               std::initializer_list<HostSpawnFile> files);
std::string HostToolFind(const char* name);           // the path in HostToolFolders, or empty; in HostProcess.cpp
extern const char* HostToolFolders;                   // separated by colons; replaced by tests
void HostTaskAdd(const HostTask* tasks);              // additional tasks for tests
extern const char* HostMachineHive;                   // the machine's settings file; set by tests, otherwise null

// Sets the callback that answers when another instance of the program looks for a window to activate (see
// HostWindowActivateOther); null removes it. The callback returns true if this process has that window. It is called on
// a separate thread. Defined in HostShell.cpp.
using HostWindowMatcher = bool (*)(const char* classPrefix, const char16_t* title);
void HostShellListen(HostWindowMatcher matcherOrNull);
