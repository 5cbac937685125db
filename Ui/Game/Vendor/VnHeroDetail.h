#pragma once
#include "Engine/Frame/Frame.h"

// Shows the hero that is selected in a vendor's list.
intptr_t VnHeroDetailProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct VnHeroDetail { u32 hero, profession, partFile, skeletonFile; };
enum : u32 { VN_HERO_DETAIL_CLEAR = 64, VN_HERO_DETAIL_SET = 65 };      // a: VnHeroDetail

// Added to a UiCtlBtnProc to draw a small icon instead of the usual button. The flags of this procedure select the
// icon.
intptr_t VnElementIconProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum VnElementIcon : u32 {
    VN_ICON_BACK = 0, VN_ICON_FAR_BACK = 1, VN_ICON_ON = 2, VN_ICON_FAR_ON = 4, VN_ICON_ZOOM = 8,
};
