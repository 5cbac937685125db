#pragma once
#include "Base/rtl/Types.h"

// Screenshots: "tv001.jpg" and so on, in the folder "Screens" of the player's documents. The next frame is drawn with
// full detail and saved.

void UiScreenArm(bool withInterface);             // call it before the frame is drawn
void UiScreenTake();                              // call it after that

bool UiScreenMakePath(char16_t (&path)[260]);     // the path for the next one; false: there are no free names
bool UiScreenSave(char16_t (&path)[260]);         // changes the extension if it is saved as a bitmap
