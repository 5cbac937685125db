#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Engine/Frame/FrImgList.h"

// The icons of items and skills. The most recently used ones are cached.

// These functions return new handles, which stay valid when the icon is removed from the cache.
HGrTexture UiIconGetItemIcon(u32 item);             // null if there is no such item
HGrTexture UiIconGetPvpItemIcon(u32 index, u32 color);
HGrTexture UiIconGetPvpUpgradeIcon(u32 index);

void UiIconReleaseItemIcon(u32 item);
void UiIconReleaseItemIcons();                      // when the connection ends: the next one reuses item numbers
void UiIconItemChanged(u32 item);                   // releases its icon and notifies the windows that show it
constexpr FrameEvent<u32> UI_MSG_ITEM_ICON_CHANGED = 0x10000170;    // the item

// Skills can only be drawn between these two calls. UiIconRelease also clears the cache.
void UiIconCreateSkillFrameSheet();
void UiIconRelease();

// Creates an image list with cells of 56 x 56, in which the functions below draw icons. UI_ICON_PLAIN is for windows:
// the icons fade with their frame.
constexpr u32 UI_ICON_PLAIN = 0x1;
HFrameImageList UiIconCreateSkillImage(u32 cellCount, u32 style);

enum : u32 {
    UI_ICON_GREY = 0x1,
    UI_ICON_NO_SLOT = 0x4,                          // a crossed-out slot, whatever the skill
    UI_ICON_MARK_1 = 0x8, UI_ICON_MARK_2 = 0x10,    // drawn over the icon
};
void UiIconDrawSkill(HFrameImageList list, u32 cell, u32 skill, u32 flags);
void UiIconDrawImageFile(HFrameImageList list, u32 cell, const char16_t* file);

u32 UiApiGetSkillIconFile(u32 skill);               // 0: it has no icon
