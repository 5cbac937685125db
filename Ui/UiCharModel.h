#pragma once
#include "Engine/Model/CpsApi.h"

// For windows that show a character outside the world.

enum : u32 {
    UI_CHAR_MODEL_HIDE_HELM = 0x1,
    UI_CHAR_MODEL_NO_BLEND = 0x2,                 // takes the new pose at once
    UI_CHAR_MODEL_HIDE_COSTUME = 0x4,
    UI_CHAR_MODEL_HIDE_HEAD_COSTUME = 0x8,
};
// Dresses one slot from arrays of COMPOSITE_SLOTS items and dyes. The hands are always set together, with their pose.
void UiCharModelSetSlot(HComposite composite, HModel model, const u32* items, const u32* dyesOrNull, u32 slot,
                        u32 flags);
void UiCharModelPlayWeaponPose(HModel model, u32 itemOrNone, bool noBlend);

// Two lights for all such windows, as long as one of them holds them.
void UiCharModelAcquireLights();
void UiCharModelBindLights(const HGrModel* models, u32 count);
void UiCharModelReleaseLights();
