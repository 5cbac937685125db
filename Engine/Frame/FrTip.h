#pragma once
#include "Engine/Frame/Frame.h"

// Tooltips. A frame stores how to create its tooltip, which is shown beside it while the pointer rests on it.

bool FrameHasTooltip(HFrame frame);
// If `length` isn't 0, the data is copied, and the tooltip's create parameter points to the copy.
void FrameSetTooltip(HFrame frame, u32 style, FrameProc procedure, const void* data, size_t length);
enum : u32 { FRAME_TIP_BOTTOM = 0x1, FRAME_TIP_LEFT = 0x2, FRAME_TIP_RIGHT = 0x4, FRAME_TIP_TOP = 0x8 };
// Puts the `alignment` point of the tooltip on the `ownerAnchor` point of the frame. Both combine the flags above. For
// example, BOTTOM alone is the middle of the bottom edge, and 0 is the centre.
void FrameSetTooltipPlacement(HFrame frame, u32 ownerAnchor, u32 alignment, Vec2 offset);
void FrameClearTooltip(HFrame frame);
bool FrameIsTooltipFrame(HFrame frame);
