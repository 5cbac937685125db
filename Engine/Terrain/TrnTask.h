#pragma once
#include "Engine/Terrain/TrnTypes.h"

#include <deque>
#include <optional>

// The queue of tasks that build the chunks. Tasks come in generations: the oldest generation is completed first, in the
// order of the task kinds.

enum TrnTaskKind : u32 {
    TRN_TASK_BUILD,                               // creates the vertices
    TRN_TASK_PREDECIMATE,                         // chooses how fine the mesh has to be
    TRN_TASK_DECIMATE,                            // rebuilds the meshes of all chunks that need it; has no chunk itself
    TRN_TASK_TEXTURE,
    TRN_TASK_KIND_COUNT,
};

struct TrnTask {
    TrnTaskKind kind;
    u32         generation;
    TrnVertex   chunk;
};

class TrnTaskQueue {
public:
    void Add(const TrnTask& task) { m_lists[task.kind].push_back(task); }
    void Pop(TrnTaskKind kind) { m_lists[kind].pop_front(); }
    void RemoveChunk(const TrnVertex& chunk) {
        for (auto& list : m_lists)
            std::erase_if(list, [&](const TrnTask& t) { return t.kind != TRN_TASK_DECIMATE && t.chunk == chunk; });
    }
    std::optional<TrnTask> Next() const {
        std::optional<TrnTask> next;
        for (const auto& list : m_lists)
            if (!list.empty() && (!next || list.front().generation < next->generation))
                next = list.front();
        return next;
    }

private:
    std::deque<TrnTask> m_lists[TRN_TASK_KIND_COUNT];
};

// The work that can still be done in this frame. A unit is about a microsecond on a slow machine.
class TrnBudget {
public:
    explicit TrnBudget(u64 units) : m_remaining(units) {}
    bool Spend(u32 cost) {                        // false: the budget is too small
        if (cost > m_remaining)
            return false;
        m_remaining -= cost;
        return true;
    }

private:
    u64 m_remaining;
};
