#pragma once
#include "Engine/Sound/Snd.h"

// A volume that scripts fade, on top of the player's.
class SndFade {
public:
    void Start(u32 now, u32 ms, f32 level) {
        m_from = SndMbToLinear(m_level);
        m_to = level;
        m_start = now;
        m_ms = ms;
        m_isActive = true;
    }
    // Whether the level changed.
    bool Step(u32 now) {
        if (!m_isActive)
            return false;
        const u32 passed = now - m_start;
        m_isActive = passed < m_ms;
        m_level = SndLinearToMb(m_isActive ? std::clamp(m_from + f32(passed) / f32(m_ms) * (m_to - m_from), 0.0f, 1.0f)
                                           : m_to);
        return true;
    }
    s32 Level() const { return m_level; }

private:
    f32  m_from = 1, m_to = 1;
    u32  m_start = 0, m_ms = 0;
    s32  m_level = 0;
    bool m_isActive = false;
};
