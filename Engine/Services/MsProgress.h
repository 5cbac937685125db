#pragma once
#include "Base/rtl/Types.h"

#include <vector>

// The progress of a long operation, from 0 to 1. Each step gets a fraction of its caller's range, and reports its own
// progress from 0 to 1.
class MsProgress {
public:
    using Callback = void (*)(void* user, f32 done);
    explicit MsProgress(Callback callback = nullptr, void* user = nullptr) : m_callback(callback), m_user(user) {}

    // Exists for the duration of one step.
    class Step {
    public:
        Step(MsProgress& progress, f32 fraction) : m_progress(progress) { progress.Push(fraction); }
        ~Step() { m_progress.Pop(); }
        Step(const Step&) = delete;
        Step& operator=(const Step&) = delete;

    private:
        MsProgress& m_progress;
    };

private:
    struct Range { f32 start, end; };

    void Push(f32 fraction) {
        ASSERT(fraction > 0 && fraction <= 1);
        m_ranges.push_back({m_done, m_done + fraction * (m_ranges.back().end - m_ranges.back().start)});
    }
    void Pop() {
        ASSERT(m_ranges.size() > 1);
        m_done = m_ranges.back().end;
        m_ranges.pop_back();
        if (m_callback)
            m_callback(m_user, m_done);
    }

    Callback           m_callback;
    void*              m_user;
    f32                m_done = 0;
    std::vector<Range> m_ranges = {{0, 1}};
};
