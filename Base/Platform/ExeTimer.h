#pragma once
#include "Base/Platform/ExeTime.h"

// Timers, which are called one after another on the thread "ExeTimer", and the poll callbacks of the worker pool.

class ExeTimer;
struct PropTable;

constexpr s32 ExeTimerNever = -1;

// Returns the delay until the next call in ms, or ExeTimerNever.
using ExeTimerProc = s32 (*)(void* parameter);

// `table` becomes the current property table while the procedure runs; it may be null. `timer` is set before the first
// call.
void ExeTimerCreate(ExeTimer*& timer, ExeTimerProc proc, s32 delayMs, void* parameter, PropTable* table);

constexpr u32 ExeTimerOnlyEarlier = 1;      // keep the current time if it is earlier than the new one
void ExeTimerSetTime(ExeTimer* timer, s32 delayMs, u32 flags = 0);

constexpr u32 ExeTimerWait = 1;             // return only when no timer is running this procedure any more
void ExeTimerDestroy(ExeTimer* timer, u32 flags = 0);

// Called repeatedly by the worker pool, but never by two workers at the same time. `nowMs` is the worker's precise
// clock, `worker` is 1 or 2. Returns the ms until the next call, 0 for an immediate one, or ExePollIdle for no
// particular time.
using ExePollProc = u32 (*)(u32 nowMs, u32 worker);
constexpr u32 ExePollIdle = 0xFFFFFFFF;
void ExePollAdd(ExePollProc proc);
void ExePollRemove(ExePollProc proc);       // a running pass may still call it once
void ExePollWake();                         // call this if something is due earlier than a callback's last result

// Runs one pass over the poll callbacks and returns the smallest result.
u32  ExePollRun(u32 nowMs, u32 worker);
void ExeTimerShutdown(u32 timeoutMs);       // called when the program exits
