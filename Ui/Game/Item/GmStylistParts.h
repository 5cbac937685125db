#pragma once
#include "Engine/Frame/Frame.h"

// What the windows of GmStylist.h are made of.

u32 StylistOwnAppearance();

// A doll with a border, that fades in when it is told to. The player can turn it and zoom to the preset.
HFrame StylistCreatePreview(HFrame parent, u32 childId, u32 preset);
void StylistFadeIn(HFrame previewOrTile);

// Dresses it in what the player wears in those slots, and leaves the others bare. Costumes are worn as the player has
// chosen for towns, or for the field.
enum StylistPlace { STYLIST_FIELD, STYLIST_TOWN };
void StylistDress(HFrame doll, u32 slotMask, StylistPlace place);

// A row of small dolls, of which one is marked. Create parameter: their zoom preset.
intptr_t GmStylistOptionsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    STYLIST_OPTIONS_MARK = 79,                      // a: index
    STYLIST_OPTIONS_SET_COUNT = 80,
    STYLIST_OPTIONS_GET_TILE = 81,                  // a: index; answers the doll
    STYLIST_OPTIONS_SCROLL_TO_MARK = 82,
};
enum : u32 { STYLIST_OPTIONS_NOTIFY_CHOSEN = 8 };   // a: index
