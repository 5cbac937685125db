#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Client/ChCliEvent.h"

// Shows a title and a subtitle in the middle of the screen, which fade in and later out. A new label replaces the last
// one.
HFrame GmLabelShow(HFrame parent, u32 childId, const CaptionMsg& caption);
void   GmLabelShowMapTitle(HFrame parent, u32 childId);     // if the map has one
void   GmLabelRemoveAll();
