#pragma once
#include "Engine/Terrain/TrnTypes.h"

#include <deque>
#include <optional>

// The work that waits. Tasks come in generations; within the oldest one they are served kind by kind.

enum TrnTaskKind : u32 {
    TRN_TASK_BUILD,                               // vertices
    TRN_TASK_PREDECIMATE,                         // how fine the mesh is to be
    TRN_TASK_DECIMATE,                            // the meshes of all chunks that changed; it names no chunk
    TRN_TASK_LIGHT,
    TRN_TASK_TEXTURE,
    TRN_TASK_KINDS,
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
    std::deque<TrnTask> m_lists[TRN_TASK_KINDS];
};

// How much work a frame may still do; a unit is about a microsecond of a slow machine.
class TrnBudget {
public:
    explicit TrnBudget(u64 units) : m_left(units) {}
    bool Spend(u32 cost) {
        if (cost > m_left)
            return false;
        m_left -= cost;
        return true;
    }

private:
    u64 m_left;
};
