#pragma once
#include "Engine/Frame/FrImgList.h"

// The pictures of items and skills. The last ones that were asked for are kept.

// New handles, which stay good when the picture is dropped here.
HGrTexture UiIconGetItemIcon(u32 item);             // null when there is no such item
HGrTexture UiIconGetPvpItemIcon(u32 index, u32 color);
HGrTexture UiIconGetPvpUpgradeIcon(u32 index);

void UiIconReleaseItemIcon(u32 item);
void UiIconReleaseItemIcons();                      // the connection has ended, and the next one counts its items anew
void UiIconItemChanged(u32 item);                   // releases its icon, and tells those who show it
constexpr u32 UI_MSG_ITEM_ICON_CHANGED = 0x10000170;    // a: the item

// Skills can be drawn between these two. The second also drops every picture that is kept.
void UiIconCreateSkillFrameSheet();
void UiIconRelease();

// Cells of 56 x 56 for the two below. UI_ICON_PLAIN is for windows, where they fade with their frame.
constexpr u32 UI_ICON_PLAIN = 0x1;
HFrameImageList UiIconCreateSkillImage(u32 cellCount, u32 style);

enum : u32 {
    UI_ICON_GREY = 0x1,
    UI_ICON_NO_SLOT = 0x4,                          // crossed out, whatever the skill
    UI_ICON_MARK_1 = 0x8, UI_ICON_MARK_2 = 0x10,    // laid over it
};
void UiIconDrawSkill(HFrameImageList list, u32 cell, u32 skill, u32 flags);
void UiIconDrawImageFile(HFrameImageList list, u32 cell, const char16_t* file);

u32 UiApiGetSkillIconFile(u32 skill);               // 0: it has none
