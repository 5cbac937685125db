#pragma once
#include "Base/rtl/Types.h"

#include <mutex>
#include <span>
#include <vector>

// How loud a speech is from moment to moment, for the mouth that speaks it. The decode thread feeds the samples, long
// before they are heard; the reader follows the time.
class CSndLoudness {
public:
    void Analyse(std::span<const s16> samples, u32 channels, u32 rate);
    f32  Read(u32 ms);                  // goes on by this much; 0 to 0.4
    void Rewind();                      // the speech starts again

private:
    std::mutex       m_lock;
    std::vector<f32> m_levels;          // one for each millisecond
    size_t           m_read = LEAD_MS;
    u32              m_count = 0;       // samples of the current millisecond
    s32              m_peak = 0;
    f32              m_level = 0, m_velocity = 0;

    static constexpr size_t LEAD_MS = 200;      // the mouth opens a little before the sound
};
