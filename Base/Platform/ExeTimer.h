#pragma once
#include "Base/Platform/ExeTime.h"

// Timers, called one after another on the thread "ExeTimer", and the poll callbacks of the worker pool.

class ExeTimer;
struct PropTable;

constexpr s32 ExeTimerNever = -1;

// Returns the delay to its next call in ms, or ExeTimerNever.
using ExeTimerProc = s32 (*)(void* parameter);

// table is made current while the procedure runs; it may be null. timer is set before the first call.
void ExeTimerCreate(ExeTimer*& timer, ExeTimerProc proc, s32 delayMs, void* parameter, PropTable* table);

constexpr u32 ExeTimerOnlyEarlier = 1;      // keep the due time when it is earlier than the new one
void ExeTimerSetTime(ExeTimer* timer, s32 delayMs, u32 flags = 0);

constexpr u32 ExeTimerWait = 1;             // return when no timer with this procedure is being called any more
void ExeTimerDestroy(ExeTimer* timer, u32 flags = 0);

// Called again and again by the worker pool, never two at a time. nowMs is the worker's precise clock, worker is 1 or
// 2. Returns the ms until it wants to be called again: 0 at once, ExePollIdle no wish.
using ExePollProc = u32 (*)(u32 nowMs, u32 worker);
constexpr u32 ExePollIdle = 0xFFFFFFFF;
void ExePollAdd(ExePollProc proc);
void ExePollRemove(ExePollProc proc);       // a pass that is under way may still call it once
void ExePollWake();                         // something is due earlier than the last answer said

// One pass over the poll callbacks, by a worker: the smallest answer.
u32  ExePollRun(u32 nowMs, u32 worker);
void ExeTimerShutdown(u32 timeoutMs);       // the program's exit
