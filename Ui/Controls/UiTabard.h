#pragma once
#include "Engine/Frame/Frame.h"

struct CompositeEmblemDesign;

// A guild's tabard, twice as high as wide. Create parameter: UiTabard, or none. Ignores the mouse.
intptr_t UiTabardViewProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                      // style
    UI_TABARD_OWN_GUILD = 0x400,                  // shows the tabard of the player's guild
    UI_TABARD_LARGE = 0x800,
    UI_TABARD_FOLDS = 0x1000,                     // with the shading of hanging cloth
};
struct UiTabard {
    u32 teamColor = 0;                            // 0: the original colours
    const CompositeEmblemDesign* design = nullptr;        // null: plain cloth
};
enum : u32 { UI_TABARD_SET = 64 };                // a: UiTabard

// Capes and their emblems are stored with their top on the right. Draws one upright.
void UiTabardDrawUpright(HFrame frame, const FrameRect& rect, HGrMaterial material, u32 layer);
constexpr u32 UI_FILE_TABARD_FOLDS = 107'270;     // a shadow texture, stored in the same way
