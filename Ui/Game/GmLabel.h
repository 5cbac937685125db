#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Client/ChCliEvent.h"

// Fades in a title and a subtitle in the middle of the screen, and later fades them out. A new label replaces the last.
HFrame GmLabelShow(HFrame parent, u32 childId, const CaptionMsg& caption);
void   GmLabelShowMapTitle(HFrame parent, u32 childId);     // after a delay; some maps have no title
void   GmLabelRemoveAll();
