#pragma once
#include "Engine/Frame/FrContent.h"
#include "Engine/Graphics/GrMat.h"

// Drawing functions that several windows share.

// How interface textures are blended with the content below them, and their texture flags: full size, kept in memory.
constexpr u32 UI_ART_BLEND = GR_BLEND_BY_ALPHA, UI_ART_TEXTURE = 0x12;

// Draws the border around an entry that is selected or under the pointer.
void UiArtDrawHighlight(HFrame frame, const FrameRect& rect, u32 layer, bool hover, bool selected,
                        HGrModel* model = nullptr);
void UiArtDrawBanner(HFrame frame, const char16_t* image, u32 layer);

intptr_t UiArtIconProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiArtPanelProc(const FrameMsg& msg, FrameArg a, FrameArg b);
