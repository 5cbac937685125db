#pragma once
#include "Host/HostFd.h"
#include "Host/HostProcess.h"
#include "Host/HostTypes.h"

#include <atomic>
#include <initializer_list>
#include <string>
#include <time.h>

// What the modules of Host/ tell each other. Included only in here.

struct SDL_Window;

// An event, a thread or a process. HostWait polls the descriptor, which reads as ready while the object is signalled.
struct HostWaitable {
    int  fd = -1;
    bool autoReset = false;              // a wait that returns this object clears it again
    std::atomic<u32> signals{0};         // counted before fd gets ready: what was written earlier is seen by the waiter
    virtual ~HostWaitable() = default;
    virtual void Close() = 0;                    // HostWaitableClose: frees the object, at once or with its last holder
};
s32  HostThreadNativeId(HostWaitable* thread);      // the kernel's id, 0 when it is no thread or has ended (HostThread)

bool HostIsInterrupted();                             // whether the event of HostInterrupt was ever set (HostThread)

void HostFaultPrepareThread();         // gives the calling thread its signal stack; it goes with the thread (HostFault)
extern std::atomic<bool> HostFaultIsReported;         // the process ends with its report, and nobody else may end it

std::string    HostTextToUtf8(const char16_t* text);  // U+DC80 to U+DCFF become the bytes that they stand for (HostFile)
std::u16string HostTextFromUtf8(const char* text);
u32  HostTextPut(char* out, u32 c);                    // a character as up to four bytes; how many (HostFile)
u32  HostTextCopy(char16_t* out, u32 n, std::u16string_view text);    // cut to n units, always terminated; units copied
std::string HostPathNative(const char16_t* path);     // as the system takes it, letter case matched; empty: names nothing (HostFile)
std::u16string HostPathFromNative(const char* path);

bool HostMakeFoldersOf(const std::string& path, u32 mode);      // those above its last slash; errno has why not (HostFile)
std::string HostRunFolder();          // for locks and window sockets, made when missing; empty on failure (HostProcess)

// SDL's video belongs to the thread that starts it. Starts are counted; false without a display (HostWindow).
bool HostVideoStart();
void HostVideoStop();
SDL_Window* HostWindowSdl(HostWindow* window);

u32  HostErrorFromErrno(int error);                   // (HostError)
bool HostErrorFail(u32 code);                         // sets the error and returns false
u64  HostFileTimeFromUnix(const timespec& time);      // (HostClock)
std::string HostHomeFolder(const char* variable, const char* standard);    // an XDG folder, or standard below the home (HostFile)
extern std::atomic<bool> HostFileDiskIsFull;          // set by tests: every write finds no room
extern std::atomic<u64> HostFileFreeSpace;            // and so many bytes are free on every disk, unless it is 0

void HostAudioSetEnvironment();                       // for OpenAL, before there are other threads (HostAudio)
extern std::atomic<bool> HostAudioIsGone;             // set by tests: outputs have failed, and none can be opened

using HostResolver = u32 (*)(const char* host, u32* ips, u32 room);
extern std::atomic<HostResolver> HostLookupResolver;  // replaced by tests (HostNet)

struct HostSpawnFile { int here, there; };            // descriptors that the child gets beside an empty input
void HostProcessSetOwn(const char* name, const char* value);    // in the environment, unless it is there; not for children
HostWaitable* HostProcessSpawn(const char* file, const char* const* arguments, std::initializer_list<HostSpawnFile> files);    // null: errno tells why
std::string HostToolFind(const char* name);           // a program of the system's own folders, or empty (HostProcess)
extern const char* HostToolFolders;                   // separated by colons; replaced by tests
void HostTaskAdd(const HostTask* tasks);              // more than the program's own, for tests
extern const char* HostMachineHive;                   // the machine's settings file when tests replace it, else null (HostSettings)

// The answer to another start of the program that looks for a running one. The window layer gives it with its first
// window and null after the last; it runs on a thread of its own (HostShell).
using HostWindowMatcher = bool (*)(const char* classPrefix, const char16_t* title);
void HostShellListen(HostWindowMatcher answer);
