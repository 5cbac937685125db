#pragma once
#include "Base/rtl/Types.h"

#include <algorithm>

// Props and plants become transparent while they hide the camera's target, usually the player's character.
//
// `fadeDelay` is how many seconds longer the object may hide the target before it fades out. It decreases while the
// object hides the target. When the target is visible again, the delay first grows to FADE_IN_DELAY, and only then does
// the object fade in. Once the object is opaque, the delay is reset to FADE_OUT_DELAY.

constexpr f32 FADED_ALPHA = 0.2f;
constexpr f32 FADE_OUT_RATE = 2, FADE_IN_RATE = 4;              // change of the opacity per second
constexpr f32 FADE_OUT_DELAY = 1.5f, FADE_IN_DELAY = 0.5f;      // seconds

// Call this while the object hides the target.
inline void FadeOutForTarget(f32& alpha, f32& fadeDelay, f32 seconds) {
    if (fadeDelay > 0)
        fadeDelay = std::max(fadeDelay - seconds, 0.0f);
    else
        alpha = std::max(alpha - FADE_OUT_RATE * seconds, FADED_ALPHA);
}

// Call this while the object doesn't hide the target.
inline void FadeInAfterTarget(f32& alpha, f32& fadeDelay, f32 seconds) {
    if (fadeDelay < FADE_IN_DELAY) {
        fadeDelay = std::min(fadeDelay + seconds, FADE_IN_DELAY);
        return;
    }
    alpha = std::min(alpha + FADE_IN_RATE * seconds, 1.0f);
    if (alpha == 1)
        fadeDelay = FADE_OUT_DELAY;
}
