#pragma once
#include "Engine/Model/MdlApi.h"

// Time and drawing. In each frame, the client advances the clock once, sets the camera, and calls ModelRender for each
// model that isn't attached to another one.

void ModelAdvanceTime(f32 seconds);

enum ModelDrawFlags : u32 {
    MODEL_DRAW_IMPOSTOR_ONLY = 0x1,   // for models that have an impostor
    MODEL_DRAW_KEEP_DETAIL = 0x2,
    MODEL_DRAW_NO_EFFECTS = 0x4,      // hides particles and attached effects
    MODEL_DRAW_HIDDEN = 0x8,          // updates the model, but doesn't draw it
    MODEL_DRAW_NO_PARTS = 0x10,
};
// Advances the model and adds everything that has to be drawn to `list`. If `list` is null, the model only advances its
// time. Returns MdlInstanceFlags.
u32  ModelRender(HModel model, std::vector<HGrModel>* list, f32 seconds, u32 drawFlags);
// Returns the time in seconds until the last particle disappears. If `stop` is set, the model also stops emitting
// particles and hides its parts.
f32  ModelGetEffectTimeLeft(HModel model, bool stop);

// Billboards face the camera of the topmost view.
void ModelViewChanged(const Vec3& camera, const Vec3& direction);
void ModelPushView();                 // at most 9 views
void ModelPopView();
void ModelSetWind(const Vec3& wind);
// These calls are counted: call them with false as often as with true.
void ModelSuppressImpostors(bool isSuppressed);
void ModelForceFullDetail(bool isForced);
