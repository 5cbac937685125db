/*
 * Weak definitions that let the program link and run without labels or screen effects. The label
 * procedures pass each message on to the default frame procedure, and the PostProc functions store
 * nothing, so the order of their calls doesn't matter here. Only PostProcManagerApply draws: it
 * renders the models directly, without effects.
 */
#include "Engine/AgentView/AtApi.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Graphics/GrDev.h"

// Stands in for the figures of the agents, which are still being built. Weak: each operation is replaced by being there.

#define ABSENT [[gnu::weak]]
#pragma GCC diagnostic ignored "-Wunused-parameter"

ABSENT void AtStartup() {}
ABSENT void AtShutdown() {}
ABSENT void AtAvoidUpdate() {}
ABSENT intptr_t AtNameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT intptr_t AtPartyProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
// The record's `durationMs` isn't read here, so this function starts no timer that would end the
// balloon.
ABSENT intptr_t AtMonologProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT intptr_t AtFloatProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT intptr_t AtModelNumberProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT intptr_t AtModelTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
ABSENT void PostProcManagerInit() {}
ABSENT void PostProcManagerShutdown() {}
// `{}` is false, so a caller that asks first learns that there are no effects.
ABSENT bool PostProcManagerIsReady() { return {}; }
ABSENT void PostProcManagerUpdate(f32 seconds) {}
ABSENT void PostProcManagerReset() {}
ABSENT void PostProcManagerSetEnvMode(u32 mode, f32 bloom) {}
ABSENT void PostProcManagerSetTint(GrColor color, f32 amount, f32 saturation) {}
ABSENT void PostProcManagerFadeIn(f32 seconds) {}
ABSENT void PostProcManagerFadeOut(f32 seconds) {}
ABSENT void PostProcManagerSetBloomTarget(f32 bloom) {}
ABSENT void PostProcManagerSetDistortTarget(f32 amplitude, f32 frequency, f32 speed) {}
ABSENT void PostProcManagerSetMotionBlurTarget(f32 amount, f32 zoom) {}
ABSENT void PostProcManagerSetTintTarget(GrColor color, f32 amount, f32 saturation) {}
// `overlays` is ignored: only `models` are drawn.
ABSENT void PostProcManagerApply(std::vector<HGrModel>& models, const std::vector<HGrModel>* overlays, bool clearsColor, GrColor clearColor) {
    // Depth is cleared even if `clearsColor` is false, because old depth values could hide the new
    // models. The colours already drawn then stay, and `clearColor` has no effect.
    GrDevClear(nullptr, DDI_CLEAR_DEPTH | (clearsColor ? DDI_CLEAR_COLOR : 0u), clearColor);
    GrDevRenderModels(nullptr, u32(models.size()), models.data(), 0);
}
// Returns an empty handle for every `target`, so callers must check it before they use the
// texture.
ABSENT HGrTexture PostProcGetTarget(u32 target) { return {}; }
