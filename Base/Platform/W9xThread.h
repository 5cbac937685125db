#pragma once
#include "Base/rtl/List.h"

// The queue of the worker pool. Only included by code that queues jobs.

// Jobs of one owner run one after another, in the order in which they were queued. Jobs of different owners run in
// parallel.
class ExeJob {
public:
    explicit ExeJob(const void* owner) : m_owner(owner) {}
    virtual ~ExeJob() = default;        // runs with the queue locked, before threads that wait for the job continue
    virtual void Run() = 0;
    u32 Key() const { return m_key; }

    TLink link;

private:
    friend struct W9xPool;
    const void* m_owner;
    u32 m_key = 0;
};

u32  ExeQueueJob(ExeJob* job);                  // the pool deletes the job; returns its key, never 0
bool ExeWaitJob(u32 key, u32 timeoutMs);        // false if it is still queued or running

void W9xThreadStartPool();                      // does nothing if the pool is running or was stopped
void W9xThreadStop(u32 timeoutMs);              // for good: runs all queued jobs, then ends the workers
