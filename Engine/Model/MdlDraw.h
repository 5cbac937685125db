#pragma once
#include "Engine/Model/MdlApi.h"

// Time and drawing. Each frame the client advances the clock once, tells where the camera is, and asks every model
// that hangs from no other for what is to be drawn.

void ModelAdvanceTime(f32 seconds);

enum ModelDrawFlags : u32 {
    MODEL_DRAW_IMPOSTOR_ONLY = 0x1,   // where there is an impostor
    MODEL_DRAW_KEEP_DETAIL = 0x2,
    MODEL_DRAW_NO_EFFECTS = 0x4,      // without clouds of particles and linked effects
    MODEL_DRAW_HIDDEN = 0x8,          // moves on, but isn't drawn
    MODEL_DRAW_NO_PARTS = 0x10,
};
// Moves the model on and adds what is to be drawn to the list; without a list only its time moves on. The result tells
// what will still change by itself: 0 for a model that stands still.
u32  ModelRender(HModel model, std::vector<HGrModel>* list, f32 seconds, u32 drawFlags);
// The longest life that its particles have left. With `stop` no new ones come, and the model's parts vanish.
f32  ModelGetEffectTimeLeft(HModel model, bool stop);

// What faces the camera takes it from the topmost view.
void ModelViewChanged(const Vec3& camera, const Vec3& direction);
void ModelPushView();                 // at most 9 views
void ModelPopView();
void ModelSetWind(const Vec3& wind);
// Both count: as often as they were switched on they have to be switched off.
void ModelSuppressImpostors(bool on);
void ModelForceFullDetail(bool on);
