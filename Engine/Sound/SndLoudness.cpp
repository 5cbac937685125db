#include "Engine/Sound/SndLoudness.h"

#include <algorithm>
#include <cmath>

// Calculates a level for each millisecond. The level follows the peaks of the samples like a mass with limited
// acceleration, so that mouths move smoothly.
void CSndLoudness::Analyse(std::span<const s16> samples, u32 channels, u32 rate) {
    constexpr f32 scale = 0.9f / 32768, maxLevel = 0.4f, minAcceleration = -0.00004f, maxAcceleration = 0.00009f;
    constexpr size_t maxLevelCount = 1 << 20;    // 17 minutes; the mouth stays closed after that
    const u32 samplesPerMs = rate / 1000 * channels;
    const std::lock_guard guard(m_lock);
    for (s16 sample : samples) {
        m_peak = std::max(m_peak, std::abs(s32(sample)));
        if (++m_sampleCount < samplesPerMs)
            continue;
        // A millisecond is complete.
        const f32 target = f32(m_peak) * scale;
        const f32 neededAcceleration = target - m_level - m_velocity;       // to reach the target immediately
        const f32 acceleration = std::clamp(neededAcceleration, minAcceleration, maxAcceleration);
        m_velocity += acceleration;
        m_level += m_velocity;
        if (m_level < 0 || m_level > maxLevel) {
            m_level = std::clamp(m_level, 0.0f, maxLevel);
            m_velocity = 0;
        }
        if (m_levels.size() < maxLevelCount)
            m_levels.push_back(m_level);
        m_sampleCount = 0;
        m_peak = 0;
    }
}

f32 CSndLoudness::LevelAt(u32 ms) {
    constexpr size_t leadMs = 200;              // the mouth opens slightly before the sound starts
    const std::lock_guard guard(m_lock);
    return ms + leadMs < m_levels.size() ? m_levels[ms + leadMs] : 0;
}
