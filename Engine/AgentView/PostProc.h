#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <vector>

// Effects on the finished image of the world: a glow around bright areas, a tint, and sometimes a distortion or a
// motion blur. Without shaders, or before PostProcManagerInit, the image only gets brighter instead of glowing.

void PostProcManagerInit();                         // for the current device
void PostProcManagerShutdown();
void PostProcManagerUpdate(f32 seconds);

// The style of the current map. If the mode isn't 0, the glow is softer.
void PostProcManagerReset();
void PostProcManagerSetEnvMode(u32 mode, f32 bloom);
void PostProcManagerSetTint(GrColor color, f32 amount, f32 saturation);

// Additional effects. FadeIn and FadeOut change the strength of all of them. When they have faded out, they are
// removed.
void PostProcManagerFadeIn(f32 seconds);
void PostProcManagerFadeOut(f32 seconds);
void PostProcManagerSetBloomTarget(f32 bloom);
void PostProcManagerSetDistortTarget(f32 amplitude, f32 frequency, f32 speed);
void PostProcManagerSetMotionBlurTarget(f32 amount, f32 zoom);
void PostProcManagerSetTintTarget(GrColor color, f32 amount, f32 saturation);

// Draws the models with these effects, in front of the background. The overlays are drawn afterwards and can show the
// image of the scene, which is target POST_PROC_SCENE. May add models to `models`.
void PostProcManagerApply(std::vector<HGrModel>& models, const std::vector<HGrModel>* overlays, GrColor background);
constexpr u32 POST_PROC_SCENE = 3;
HGrTexture PostProcGetTarget(u32 target);           // not a new handle; null if there is none
