#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>

// The render targets of post-processing and the passes that draw from one into another. PostProcManager.cpp chooses
// them.

enum PostProcTarget : u32 {
    POST_TARGET_SCREEN,
    POST_TARGET_GLOW, POST_TARGET_GLOW_2,               // a quarter as wide and high
    POST_TARGET_SCENE,
    POST_TARGETS,
};

// Bent by waves that go out from the middle and across both diagonals; the edges stay.
struct PostProcDistortion { f32 amplitude, frequency, phase; };
Vec2 PostProcDistort(Vec2 point, const PostProcDistortion& distortion);     // from 0 to 1

// How the scene and its glow come together; the last two add the glow as well.
enum class PostProcCombine { Screen, Add, Saturate, Tint };
struct PostProcLook {
    f32  bloom = 0;
    Vec3 tint = {1, 1, 1};
    f32  tintAmount = 0, saturation = 1;
};

// For the size that the screen has now. After one failure it is false until the release.
bool PostProcPrepareTargets();
void PostProcRelease();
void PostProcSetTarget(PostProcTarget target, bool withDepth);

void PostProcDrawMotionBlur(f32 amount, f32 zoom);      // the last scene over the screen
void PostProcDrawGlow();                                // of the scene
void PostProcDrawCombined(PostProcCombine how, const PostProcLook& look, const PostProcDistortion* distortion);
void PostProcDrawCopy();                                // the scene onto the screen
