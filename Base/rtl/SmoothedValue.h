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
        const f32 omega = 2 / smoothTime, x = omega * seconds;
        const f32 decay = 1 / (1 + x + x * x / 2 + x * x * x / 6);
        const T change = current - target;
        const T step = (velocity + change * omega) * seconds;
        velocity = (velocity - step * omega) * decay;
        current = target + (change + step) * decay;
    }
};
