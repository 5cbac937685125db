#pragma once
#include "Base/rtl/Types.h"

// Screenshots: "tv001.jpg" and so on in the folder "Screens" of the player's documents. The next picture is drawn in
// the best detail and kept.

void UiScreenArm(bool withInterface);             // before a picture is drawn
void UiScreenTake();                              // after it

bool UiScreenMakePath(char16_t (&path)[260]);     // of the next one; false when there is no room
bool UiScreenSave(char16_t (&path)[260]);         // with another extension when it becomes a bitmap
