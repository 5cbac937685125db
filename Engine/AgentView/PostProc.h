#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <vector>

// What is done to the finished picture of the world: a glow around what is bright, a tint, and for a while a distortion
// or a blur of motion. Without shaders, or before the first of these, only a brightening stands for the glow.

void PostProcManagerInit();                         // for the current device
void PostProcManagerShutdown();
bool PostProcManagerIsReady();
void PostProcManagerUpdate(f32 seconds);

// What the place looks like. In another mode than 0 the glow is softer.
void PostProcManagerReset();
void PostProcManagerSetEnvMode(u32 mode, f32 bloom);
void PostProcManagerSetTint(GrColor color, f32 amount, f32 saturation);

// Effects on top of that. They show as far as they are faded in, and are forgotten when they have faded out.
void PostProcManagerFadeIn(f32 seconds);
void PostProcManagerFadeOut(f32 seconds);
void PostProcManagerSetBloomTarget(f32 bloom);
void PostProcManagerSetDistortTarget(f32 amplitude, f32 frequency, f32 speed);
void PostProcManagerSetMotionBlurTarget(f32 amount, f32 zoom);
void PostProcManagerSetTintTarget(GrColor color, f32 amount, f32 saturation);

// Draws the models with all that, before the background. The overlays come afterwards and may show the scene's picture,
// which is target POST_PROC_SCENE. Models may be added to the first list.
void PostProcManagerApply(std::vector<HGrModel>& models, const std::vector<HGrModel>* overlays, GrColor background);
constexpr u32 POST_PROC_SCENE = 3;
HGrTexture PostProcGetTarget(u32 target);           // not a new handle; null when there is none
