#pragma once
#include "Base/rtl/Types.h"

#include <mutex>
#include <span>
#include <vector>

// The loudness of a line of dialogue over time. It moves the mouths of all characters that say the line. The decode
// thread analyses the samples long before they are played.
class CSndLoudness {
public:
    void Analyse(std::span<const s16> samples, u32 channels, u32 rate);
    f32  LevelAt(u32 ms);               // a time in the line; returns 0 to 0.4

private:
    std::mutex       m_lock;
    std::vector<f32> m_levels;          // one for each millisecond
    u32              m_sampleCount = 0; // of the current millisecond
    s32              m_peak = 0;
    f32              m_level = 0, m_velocity = 0;
};
