#pragma once
#include "Engine/Model/CpsApi.h"

// Functions for windows that show a character outside the world.

enum : u32 {
    UI_CHAR_MODEL_HIDE_HELM = 0x1,
    UI_CHAR_MODEL_NO_BLEND = 0x2,                 // changes the pose without a transition
    UI_CHAR_MODEL_HIDE_COSTUME = 0x4,
    UI_CHAR_MODEL_HIDE_HEAD_COSTUME = 0x8,
};
// Sets the equipment of one slot from arrays with COMPOSITE_SLOTS items and dyes. Both hands are always set together,
// with the matching pose.
void UiCharModelSetSlot(HComposite composite, HModel model, const u32* items, const u32* dyesOrNull, u32 slot,
                        u32 flags);
void UiCharModelPlayWeaponPose(HModel model, u32 itemOrNone, bool noBlend);

// Two lights that all these windows share. They exist as long as a window uses them.
void UiCharModelAcquireLights();
void UiCharModelBindLights(const HGrModel* models, u32 count);
void UiCharModelReleaseLights();
