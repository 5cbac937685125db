#pragma once
#include "Base/rtl/Math.h"

// A value that follows its target like a critically damped spring: smoothly, and without overshooting. T is a number or
// a vector.
template <typename T>
struct SmoothedValue {
    f32 smoothTime = 1;                           // seconds; roughly the time until the target is reached
    T   current = {}, target = {}, velocity = {};

    void Set(const T& value) {                    // jumps to the value
        current = target = value;
        velocity = {};
    }
    void Step(f32 seconds) {
        // A common approximation of the exact solution, in which `decay` is e to the power of -x.
        const f32 omega = 2 / smoothTime, x = omega * seconds;
        const f32 decay = 1 / (1 + x + x * x / 2 + x * x * x / 6);
        const T offset = current - target;
        const T drift = (velocity + offset * omega) * seconds;
        velocity = (velocity - drift * omega) * decay;
        current = target + (offset + drift) * decay;
    }
};
