#include "Engine/Sound/SndLoudness.h"

// The level follows the peak of each millisecond like a mass with limited acceleration, so that mouths move smoothly.
void CSndLoudness::Analyse(std::span<const s16> samples, u32 channels, u32 rate) {
    constexpr f32 scale = 0.9f / 32768, maxLevel = 0.4f, minAcceleration = -0.00004f, maxAcceleration = 0.00009f;
    constexpr size_t maxLevelCount = 1 << 20;    // 17 minutes; the mouth stays closed after that
    const std::lock_guard guard(m_lock);
    for (s16 sample : samples) {
        m_peak = std::max(m_peak, std::abs(s32(sample)));
        if (++m_sampleCount < rate / 1000 * channels)
            continue;
        m_velocity += std::clamp(f32(m_peak) * scale - m_level - m_velocity, minAcceleration, maxAcceleration);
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
