#pragma once
#include "Base/rtl/Handle.h"
#include "Engine/Graphics/GrTypes.h"

// Darkens an icon while a skill recharges, like a clock face: the dark part is the remaining time, from the hand
// clockwise to 12 o'clock.
class GmClock {
public:
    explicit GmClock(f32 totalSeconds = 0);
    GmClock(const GmClock&) = delete;
    GmClock& operator=(const GmClock&) = delete;

    void Set(f32 elapsed, f32 total);
    bool Advance(f32 seconds);                    // false: the time is over, and the clock needn't be drawn any more
    HGrModel CreateModel(const GrRect& rect);     // owned by the caller; updated with the clock

private:
    void Build();

    HandlePtr<HGrDynaset> m_geometry;
    GrRect m_rect = {};
    f32    m_elapsed = 0, m_total;
};
