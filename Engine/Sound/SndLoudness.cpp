#include "Engine/Sound/SndLoudness.h"

void CSndLoudness::Analyse(std::span<const s16> samples, u32 channels, u32 rate) {
    constexpr f32 scale = 2.746582e-5f, highest = 0.4f, slower = -0.00004f, faster = 0.00009f;
    constexpr size_t longest = 1 << 20;         // 17 minutes, then the mouth stays shut
    const std::lock_guard guard(m_lock);
    for (s16 sample : samples) {
        m_peak = std::max(m_peak, std::abs(s32(sample)));
        if (++m_count < rate / 1000 * channels)
            continue;
        m_velocity += std::clamp(f32(m_peak) * scale - m_level - m_velocity, slower, faster);
        m_level += m_velocity;
        if (m_level < 0 || m_level > highest) {
            m_level = std::clamp(m_level, 0.0f, highest);
            m_velocity = 0;
        }
        if (m_levels.size() < longest)
            m_levels.push_back(m_level);
        m_count = 0;
        m_peak = 0;
    }
}

f32 CSndLoudness::At(u32 ms) {
    constexpr size_t lead = 200;                // the mouth opens a little before the sound
    const std::lock_guard guard(m_lock);
    return ms + lead < m_levels.size() ? m_levels[ms + lead] : 0;
}
