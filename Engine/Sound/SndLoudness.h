#pragma once
#include "Base/rtl/Types.h"

#include <mutex>
#include <span>
#include <vector>

// How loud a speech is from moment to moment, for all mouths that speak it. The decode thread feeds the samples, long
// before they are heard.
class CSndLoudness {
public:
    void Analyse(std::span<const s16> samples, u32 channels, u32 rate);
    f32  At(u32 ms);                    // of the speech; 0 to 0.4

private:
    std::mutex       m_lock;
    std::vector<f32> m_levels;          // one for each millisecond
    u32              m_count = 0;       // samples of the current millisecond
    s32              m_peak = 0;
    f32              m_level = 0, m_velocity = 0;
};
