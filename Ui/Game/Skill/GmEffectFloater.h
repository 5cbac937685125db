#pragma once
#include "Engine/Frame/Frame.h"

#include <span>

// Fades, moves and scales a picture along three tracks. Create parameter: a FloaterParams, which is copied.
intptr_t GmEffectFloaterProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 FLOATER_RELATIVE = 0x400;             // style: size and positions are fractions of the frame
constexpr u32 FLOATER_NOTIFY_DONE = 6;              // it stays until the parent destroys it

enum FloaterCurve : u32 { FLOATER_HOLD, FLOATER_LINEAR, FLOATER_SLOW_START, FLOATER_SLOW_END };
template <typename T>
struct FloaterKey {
    f32 seconds;                                    // after the key before; the first is at 0
    FloaterCurve curve;                             // that leads to it
    T value;
};
struct FloaterParams {
    HGrModel  model;                                // it takes a handle of its own
    FrameRect modelRect;
    FrameSize size;                                 // at scale 1
    std::span<const FloaterKey<f32>>  opacity;      // no track is empty
    std::span<const FloaterKey<Vec2>> position;     // of its centre
    std::span<const FloaterKey<f32>>  scale;
};
