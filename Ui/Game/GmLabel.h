#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Client/ChCliEvent.h"

// A title and a subtitle in the middle of the screen, which fade in, stay and go. A new one sends the last away.
HFrame GmLabelShow(HFrame parent, u32 childId, const CaptionMsg& caption);
void   GmLabelShowMapTitle(HFrame parent, u32 childId);     // if the map has one
void   GmLabelRemoveAll();
