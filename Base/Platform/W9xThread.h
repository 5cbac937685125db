#pragma once
#include "Base/rtl/List.h"

// The worker pool's queue. Included only by what queues work.

// A piece of work. Jobs of one owner are performed one after another, in the order in which they were queued; jobs of
// different owners side by side.
class ExeJob {
public:
    explicit ExeJob(const void* owner) : m_owner(owner) {}
    virtual ~ExeJob() = default;        // with the queue locked, before anybody who waits for the job goes on
    virtual void Run() = 0;
    u32 Key() const { return m_key; }

    TLink link;

private:
    friend struct W9xPool;
    const void* m_owner;
    u32 m_key = 0;
};

u32  ExeQueueJob(ExeJob* job);                  // the pool deletes it; its key, never 0
bool ExeWaitJob(u32 key, u32 timeoutMs);        // false when it is still queued or running

void W9xThreadStart();                          // does nothing while the pool runs and after it was stopped
void W9xThreadStop(u32 timeoutMs);              // for good: performs what is queued, then ends the workers
