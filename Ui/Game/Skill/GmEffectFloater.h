#pragma once
#include "Engine/Frame/Frame.h"

#include <span>

// Fades, moves and scales an image. The opacity, the position and the scale each follow a track of keyframes. Create
// parameter: FloaterParams, which is copied.
intptr_t GmEffectFloaterProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 FLOATER_RELATIVE = 0x400;             // style: size and positions are fractions of the frame
constexpr u32 FLOATER_NOTIFY_DONE = 6;              // the floater stays until the parent destroys it

enum FloaterCurve : u32 { FLOATER_HOLD, FLOATER_LINEAR, FLOATER_SLOW_START, FLOATER_SLOW_END };
template <typename T>
struct FloaterKey {
    f32 seconds;                                    // since the previous key; the first key is at 0
    FloaterCurve curve;                             // from the previous key to this one
    T value;
};
struct FloaterParams {
    HGrModel  model;                                // the floater duplicates the handle
    FrameRect modelRect;
    FrameSize size;                                 // at scale 1
    std::span<const FloaterKey<f32>>  opacity;      // each track has at least one key
    std::span<const FloaterKey<Vec2>> position;     // of the image's centre
    std::span<const FloaterKey<f32>>  scale;
};
