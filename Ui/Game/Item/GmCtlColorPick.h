#pragma once
#include "Engine/Frame/Frame.h"

// Rows of colour swatches, one of which is selected. Create parameter: a ColorPickCreateRecord.
intptr_t GmCtlColorPickProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum ColorPickMode : u32 { COLOR_PICK_DYES, COLOR_PICK_CAPE };      // colours are dyes, or colour bytes of a cape
constexpr u32 COLOR_PICK_NONE = ~0u;
struct ColorPickCreateRecord {
    const u32* colors;
    u32  mode;
    bool isFirstBlank;                              // the first swatch means no colour
    u32  count;
    u32  rows;
    u32  selected;
};
struct ColorPickSetRecord {
    const u32* colors;                              // the same number of colours as before
    u32 selected;
};
enum : u32 {
    COLOR_PICK_GET_SELECTED = 64,                   // returns the index
    COLOR_PICK_SELECT = 65,                         // a: index; has the effect of a click
    COLOR_PICK_SET_COLORS = 66,                     // a: ColorPickSetRecord
};
enum : u32 { COLOR_PICK_NOTIFY_CHOSEN = 6 };        // a: index
