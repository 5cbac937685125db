#pragma once
#include "Engine/Frame/FrContent.h"
#include "Engine/Graphics/GrMat.h"

// Pieces of the interface's look that several windows draw.

// How a texture lies over what is below it, and the flags of interface pictures: kept as they are, in full size.
constexpr u32 UI_ART_BLEND = GR_BLEND_BY_ALPHA, UI_ART_TEXTURE = 0x12;

// Around an entry that is chosen or lies under the pointer.
void UiArtDrawHighlight(HFrame frame, const FrameRect& rect, u32 layer, bool hover, bool selected,
                        HGrModel* model = nullptr);
void UiArtDrawBanner(HFrame frame, const char16_t* image, u32 layer);

intptr_t UiArtIconProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiArtPanelProc(const FrameMsg& msg, FrameArg a, FrameArg b);
