#pragma once
#include "Base/rtl/Types.h"
#include <span>

// Event contexts. All of the client's logic runs inside an event context. In each run, the context gets a time tick,
// the events that were posted to it, and a draw event. Its last event is a shutdown event. Other threads never call
// into a context; they post events to it. Functions without a context parameter act on the context that is running on
// the calling thread.

struct EvtContext;

enum EvtType : u32 {
    EvtTypeActivate = 0,            // u32: 1 the application was activated, 0 deactivated
    EvtTypeTick = 1,                // u32 milliseconds since the previous run, at most 600,000
    EvtTypeDraw = 2,                // u32 milliseconds; `extra` is an EvtDrawCheck
    EvtTypeChar = 3,                // EvtChar
    EvtTypeStart = 4,               // EvtStart
    EvtTypeCursor = 5,              // u32: 1 the pointer is visible again, 0 hidden because a button is captured
    EvtTypeShutdown = 6,
    EvtTypeReplayMismatch = 7,      // recorded EvtDrawCheck, then the current one
    EvtTypeNotice0 = 8,             // the graphics device was lost
    EvtTypeNotice1 = 9,             // has no handler
    EvtTypeImeListChanged = 10,     // EvtImeList
    EvtTypeImeListClosed = 11,
    EvtTypeImeListOpened = 12,      // EvtImeList
    EvtTypeImeChar = 13,            // EvtChar
    EvtTypeImeState = 14,           // EvtImeState
    EvtTypeImeReading = 15,         // EvtImeReading
    EvtTypeImeEnd = 16,
    EvtTypeImeNotice = 17,          // EvtImeNotice
    EvtTypeImeComposition = 18,     // EvtImeComposition
    EvtTypeInitialised = 19,        // u32 argument of EvtContextInit
    EvtTypeKeyDown = 20,            // EvtKey
    EvtTypeKeyUp = 21,              // EvtKey
    EvtTypeFocusLost = 22,
    EvtTypeMouseRelative = 23,      // EvtMouse, x and y are the motion
    EvtTypeMouseDown = 24,          // EvtMouse
    EvtTypeMouseLeave = 25,
    EvtTypeMouseMove = 26,          // EvtMouse
    EvtTypeMouseUp = 27,            // EvtMouse
    EvtTypeMouseWheel = 28,         // EvtMouse; `button` is the wheel's delta
    EvtTypeWindowMove = 29,         // s32 x, s32 y
    EvtTypePosted = 30,             // EvtPosted
    EvtTypeFocusGained = 31,
    EvtTypeScreenSize = 32,         // EvtScreenSize
    EvtTypeReplayEnd = 33,
    EvtTypeTimer = 34,              // EvtTimerMsg; only for timer procedures
    EvtTypeSignal = 35,             // recorded, never dispatched
    EvtTypeDrawCheck = 36,          // recorded, never dispatched
    EvtTypeCount = 37,
};
constexpr u32 EvtHandlerTypes = 34;         // handlers can only be registered for types below this

// Written by the frame procedures while a frame is drawn. A replay must write the same values.
struct EvtDrawCheck {
    u32 a, b;
};

struct EvtStart {
    u32 fileTime[2];                        // wall-clock time, low word first
    u32 clock;                              // the context's clock at the start
    u32 size;                               // size of the start record that follows, in bytes
    u64 FileTime() const { return u64(fileTime[1]) << 32 | fileTime[0]; }
    const void* Record() const { return this + 1; }
};

struct EvtPosted {
    u32 code;
    u32 key;
    u32 size;
    const void* Data() const { return this + 1; }   // aligned for any type
};

enum : u32 { EvtFromRecording = 1, EvtLive = 2 };

struct EvtDispatchInfo {
    u32 origin;                             // EvtFromRecording, EvtLive
    u32 type;
    u32 size;
    bool* stop;                             // null for timers
    void* extra;                            // EvtDrawCheck* for draws, else null
    void Stop() const { *stop = true; }     // later handlers don't get this event
};

using EvtHandler = void (*)(const EvtDispatchInfo& info, const void* data);

// Handlers with a higher priority run first; equal ones run in the order of registration.
void EvtSetHandler(u32 type, EvtHandler handler, s32 priority);
void EvtRemoveHandler(u32 type, EvtHandler handler);

// Timers fire once, at the first draw event after their time.
struct EvtTimerMsg {
    uintptr_t parameter;
    f32 seconds;                            // since the timer was set
};
void EvtSetTimer(EvtHandler procedure, uintptr_t parameter, f32 seconds);
void EvtKillTimer(EvtHandler procedure, uintptr_t parameter);       // if several match, the one that was set first

struct EvtPiece {
    const void* data;
    u32 size;
};
// Posts an event. May be called on any thread. The data is copied. Returns false if the context accepts no more events.
// Posts with key 0 are recorded. A replaying context gets them from the recording, and drops new ones.
bool EvtPost(EvtContext* context, u32 key, u32 code, const void* data, u32 size);
bool EvtPostGather(EvtContext* context, u32 key, u32 code, std::span<const EvtPiece> pieces);
// Adds recorded events to the replay queue. `size` is the size of `data`, and receives the number of bytes used.
bool EvtPostRecords(EvtContext* context, const void* data, u32& size);
// Sends a signal to the context and records it. A replay of the recording waits at this point until its context gets
// the same signal.
void EvtSignal(EvtContext* context, u32 signal);

// Runs the program's main context. It owns the window and all game state; when it ends, the program ends.
// `mainProcedure` gets the start event with the start record. If `recordPath` isn't null, all events of the context are
// recorded to that file.
void EvtRunThread(EvtHandler mainProcedure, u32 startSize, const void* startRecord, const char16_t* recordPath);
void EvtRunPlayback(EvtHandler mainProcedure, const char16_t* recordingPath);

// Provides a replaying context with its records.
class EvtPlayer {
public:
    virtual ~EvtPlayer() = default;
    virtual void Attach(EvtContext* context) = 0;
    virtual bool Refill(u32 waitingBytes) = 0;      // false: there are no more records
};

// Receives a context's recording as it grows.
class EvtStreamWriter {
public:
    virtual ~EvtStreamWriter() = default;
    virtual void Attach(EvtContext* context) = 0;
    virtual void Write(u32 size, const void* data) = 0;
};

enum : u32 {
    EvtContextMain = 0x1,
    EvtContextReplay = 0x4,
    EvtContextLiveOnly = 0x8,               // a replay skips events that aren't marked as live
    EvtContextEndWithReplay = 0x10,
    EvtContextRefusePosts = 0x20,
    EvtContextStarted = 0x40,
    EvtContextEnded = 0x80,
    EvtContextEventFromRecording = 0x100,
    EvtContextEventLive = 0x200,
    EvtContextReplayWaits = 0x400,
    EvtContextReplayEnded = 0x800,
    EvtContextFastReplay = 0x1000,          // ticks don't wait for real time
};

struct EvtContextSetup {
    u32 flags = 0;
    EvtHandler initialised = nullptr;       // gets EvtTypeInitialised immediately
    u32 argument = 0;                       // of EvtTypeInitialised
    u32 mapId = 0;
    EvtHandler mainProcedure = nullptr;
    u32 startSize = 0;
    const void* startRecord = nullptr;
    EvtPlayer* player = nullptr;            // the context owns this and the stream writer
    EvtStreamWriter* streamWriter = nullptr;
    const char16_t* recordPath = nullptr;
};
EvtContext* EvtContextInit(const EvtContextSetup& setup);
bool EvtScheduleContext(EvtContext* context);       // false while the program is quitting

EvtContext* EvtGetContext();
bool EvtIsPlayback();
void EvtSetMapId(u32 mapId);                        // for crash reports
void EvtCloseContext();                             // ends the context after the queued events
void EvtRequestQuit();                              // ends all contexts
bool EvtIsQuitting();                               // for procedures that take long
void EvtWakeNow(EvtContext* context);
void EvtScheduleAt(EvtContext* context, u32 realMs);    // ignored if the next run is due earlier
void EvtRescheduleAll(u32 realMs);
void EvtSetFrameRate(u32 framesPerSecond);          // of the main context; 0: unlimited
void EvtSetDestroyHook(void (*hook)());             // called once, when the main context is destroyed

// The worker pool's poll callback. Returns the milliseconds until its next run.
u32 EvtSchedulerRun(u32 pollMs, u32 worker);
