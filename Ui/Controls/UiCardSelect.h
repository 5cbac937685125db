#pragma once
#include "Engine/Frame/Frame.h"

// Shows a few options as cards on a curve. The cards rotate into view one after another. Create parameter:
// UiCardLayout.
intptr_t UiCardSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Lengths are relative to a scene that is 2 wide at depth 0.
struct UiCardLayout {
    f32 cardWidth, cardHeight;
    f32 endDepth, middleDepth;                    // of the curve, if its radius is 1
    f32 captionDivisor;                           // above 1 makes the captions larger
    u32 slots;                                    // number of cards that fit on the curve, at least 2
};
struct UiCard {
    HGrMaterial material;                         // the control keeps its own reference
    bool   isEnabled = true;
    GrRect texture = {0, 0, 1, 1};                // left, top, right, bottom
    const char16_t* caption = nullptr;            // encoded string
    bool   isCaptionVertical = false;
};
enum : u32 {
    UI_CARDS_ADD = 64,                            // a: UiCard
    UI_CARDS_CLEAR = 65,
    UI_CARDS_DISABLE = 66, UI_CARDS_ENABLE = 67,  // a: index
    UI_CARDS_GET_SELECTED = 68,                   // returns the index, -1: none
    UI_CARDS_IS_IN_VIEW = 69,                     // a: index; returns whether it is visible
    UI_CARDS_REVEAL = 70,                         // rotates the cards into view again
    UI_CARDS_SELECT = 71,                         // a: index or -1; without a notification
    UI_CARDS_SET_MATERIAL = 72,                   // a: index, b: HGrMaterial
    UI_CARDS_SET_CAPTION = 73,                    // a: index, b: encoded string
};
enum : u32 {                                      // a: index
    UI_CARDS_NOTIFY_HOVER = 6,                    // b: whether the pointer is over it
    UI_CARDS_NOTIFY_PICKED = 7,                   // b: whether by a double click
    UI_CARDS_NOTIFY_DISABLED = 8,                 // a disabled card was clicked
};

// For the image on a card.
HandlePtr<HGrMaterial> UiCardCreateMaterial(HGrTexture texture);
HandlePtr<HGrMaterial> UiCardLoadMaterial(u32 file, bool isGrey = false);
