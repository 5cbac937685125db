#pragma once
#include "Engine/Text/Text.h"

#include <cmath>

// Counts down seconds and displays them as minutes and seconds.
class UiCountdown {
public:
    void Start(f32 seconds) { m_clock = -seconds; }
    bool Advance(f32 seconds) {                   // returns whether the text has changed
        const f32 before = std::floor(m_clock);
        m_clock += seconds;
        return std::floor(m_clock) != before;
    }
    bool IsOver() const { return m_clock >= 0; }
    const char16_t* GetText() const;              // encoded string

private:
    f32 m_clock = 0;                              // ends at 0
};
