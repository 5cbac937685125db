#pragma once
#include "Engine/Frame/Frame.h"

// Shows the square image of a map. A caption is visible until the image is loaded, and if there is no map. Create
// parameter: the map, or MAP_NONE.
intptr_t UiMapImageProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { UI_MAP_IMAGE_NO_BORDER = 0x400, UI_MAP_IMAGE_NO_CAPTION = 0x800 };           // style
constexpr u32 UI_MAP_IMAGE_SET = 64;              // a: map

constexpr u32 UI_FILE_ANY_MAP = 164483;           // 256 x 256, the image of map 0
