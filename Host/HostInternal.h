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
    std::atomic<u32> signals{0};         // incremented before fd becomes ready, so waiters see earlier writes
    virtual ~HostWaitable() = default;
    virtual void Close() = 0;                    // HostWaitableClose: frees the object, now or with its last user
};
s32  HostThreadNativeId(HostWaitable* thread);      // the kernel's id, 0 if it isn't a thread or has ended (HostThread)

bool HostIsInterrupted();                             // whether the event of HostInterrupt was ever set (HostThread)

void HostFaultPrepareThread();         // creates the calling thread's signal stack, freed with the thread (HostFault)
extern std::atomic<bool> HostFaultIsReported;         // the process ends after its report; nothing else may end it

std::string    HostTextToUtf8(const char16_t* text);  // U+DC80 to U+DCFF become the bytes they stand for (HostFile)
std::u16string HostTextFromUtf8(const char* text);
u32  HostTextEncodeUtf8(char* out, u32 c);             // up to four bytes; returns their number (HostFile)
u32  HostTextCopy(char16_t* out, u32 n, std::u16string_view text);    // cut, always terminated; units copied
std::string HostPathToNative(const char16_t* path);    // as the system takes it, letter case matched; empty: names nothing (HostFile)
std::u16string HostPathFromNative(const char* path);

bool HostMakeFoldersOf(const std::string& path, u32 mode);      // those above its last slash; errno has why not (HostFile)
std::string HostRunFolder();          // for locks and sockets; created if missing; empty on failure (HostProcess)

// SDL's video belongs to the thread that starts it. Calls are counted. Returns false without a display (HostWindow).
bool HostVideoStart();
void HostVideoStop();
SDL_Window* HostWindowSdl(HostWindow* window);

u32  HostErrorFromErrno(int error);                   // (HostError)
bool HostErrorFail(u32 code);                         // sets the error and returns false
u64  HostFileTimeFromUnix(const timespec& time);      // (HostClock)
std::string HostHomeFolder(const char* variable, const char* standard);    // an XDG folder, or standard below the home (HostFile)
extern std::atomic<bool> HostFileDiskIsFull;          // set by tests: every write fails because the disk is full
extern std::atomic<u64> HostFileFreeSpace;            // set by tests: free bytes on every disk, unless it is 0

void HostAudioSetEnvironment();                       // for OpenAL, before there are other threads (HostAudio)
extern std::atomic<bool> HostAudioIsGone;             // set by tests: outputs have failed, and none can be opened

using HostResolver = u32 (*)(const char* host, u32* ips, u32 room);
extern std::atomic<HostResolver> HostLookupResolver;  // replaced by tests (HostNet)

struct HostSpawnFile { int here, there; };            // file descriptors passed to the child
void HostProcessSetOwn(const char* name, const char* value);    // for this process only, unless it is set
// Returns null if it fails; errno then says why.
HostWaitable* HostProcessSpawn(const char* file, const char* const* arguments,
                               std::initializer_list<HostSpawnFile> files);
std::string HostToolFind(const char* name);           // a program of the system's own folders, or empty (HostProcess)
extern const char* HostToolFolders;                   // separated by colons; replaced by tests
void HostTaskAdd(const HostTask* tasks);              // additional tasks for tests
extern const char* HostMachineHive;                   // the machine's settings file when tests replace it, else null (HostSettings)

// The callback that answers other instances of the program looking for a running one. The window layer sets it with its
// first window and resets it after the last. It runs on a separate thread (HostShell).
using HostWindowMatcher = bool (*)(const char* classPrefix, const char16_t* title);
void HostShellListen(HostWindowMatcher answer);
