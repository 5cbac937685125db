#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>

// The render targets of post-processing, and the passes that draw from one into another. PostProcManager.cpp decides
// which ones are used.

enum PostProcTarget : u32 {
    POST_TARGET_SCREEN,
    POST_TARGET_GLOW, POST_TARGET_GLOW_2,               // a quarter as wide and high
    POST_TARGET_SCENE,
    POST_TARGET_COUNT,
};

// Waves that spread from the centre and across both diagonals. The edges of the image don't move.
struct PostProcDistortion { f32 amplitude, frequency, phase; };
Vec2 PostProcDistort(Vec2 point, const PostProcDistortion& distortion);     // from 0 to 1

// How the scene and its glow are combined. `Saturate` and `Tint` add the glow like `Add`, and also change the colours
// of the scene.
enum class PostProcCombine { Screen, Add, Saturate, Tint };
struct PostProcStyle {
    f32  bloom = 0;
    Vec3 tint = {1, 1, 1};
    f32  tintAmount = 0, saturation = 1;
};

// Prepares the targets for the current size of the screen. Once this has failed, returns false until PostProcRelease.
bool PostProcPrepareTargets();
void PostProcRelease();
void PostProcSetTarget(PostProcTarget target, bool withDepth);

void PostProcDrawMotionBlur(f32 amount, f32 zoom);      // blends the previous scene over the screen
void PostProcDrawGlow();                                // of the scene
void PostProcDrawCombined(PostProcCombine mode, const PostProcStyle& style, const PostProcDistortion* distortion);
void PostProcDrawCopy();                                // the scene onto the screen
