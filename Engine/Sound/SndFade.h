#pragma once
#include "Engine/Sound/Snd.h"

#include <algorithm>

// A volume that scripts fade, in addition to the volume that the player has set.
class SndFade {
public:
    void Start(u32 now, u32 ms, f32 volume) {
        m_startVolume = SndMbToLinear(m_level);
        m_endVolume = volume;
        m_startMs = now;
        m_durationMs = ms;
        m_isActive = true;
    }
    // Returns true if the level may have changed.
    bool Step(u32 now) {
        if (!m_isActive)
            return false;
        const u32 passed = now - m_startMs;
        m_isActive = passed < m_durationMs;
        f32 volume = m_endVolume;
        if (m_isActive) {
            const f32 progress = f32(passed) / f32(m_durationMs);
            volume = std::clamp(m_startVolume + progress * (m_endVolume - m_startVolume), 0.0f, 1.0f);
        }
        m_level = SndLinearToMb(volume);
        return true;
    }
    s32 Level() const { return m_level; }

private:
    f32  m_startVolume = 1, m_endVolume = 1;
    u32  m_startMs = 0, m_durationMs = 0;
    s32  m_level = 0;
    bool m_isActive = false;
};
