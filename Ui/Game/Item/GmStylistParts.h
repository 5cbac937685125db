#pragma once
#include "Engine/Frame/Frame.h"

// Parts that the windows of GmStylist.h share.

u32 StylistGetOwnAppearance();                      // of the player's character, packed

// Creates a doll with a border. The player can rotate it, and zoom between the whole character and the view `preset` (a
// DollPreset). StylistFadeIn fades in this preview or a doll of GmStylistOptionsProc.
HFrame StylistCreatePreview(HFrame parent, u32 childId, u32 preset);
void StylistFadeIn(HFrame previewOrTile);

// Dresses a doll in what the player's character wears in the slots of `slotMask`, and leaves the other slots empty. The
// player's settings for `area` decide whether it wears a costume.
enum StylistArea { STYLIST_FIELD, STYLIST_TOWN };
void StylistDressDoll(HFrame doll, u32 slotMask, StylistArea area);

// A row of small dolls, one of which is selected. Create parameter: the DollPreset to which they can be zoomed.
intptr_t GmStylistOptionsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    STYLIST_OPTIONS_SELECT = 79,                    // a: index
    STYLIST_OPTIONS_SET_COUNT = 80,
    STYLIST_OPTIONS_GET_TILE = 81,                  // a: index; returns the doll
    STYLIST_OPTIONS_SCROLL_TO_SELECTED = 82,
};
enum : u32 { STYLIST_OPTIONS_NOTIFY_CLICK = 8 };    // a: index
