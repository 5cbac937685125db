#pragma once
#include "Base/rtl/Types.h"

// Screenshots: "tv001.jpg" and so on, in the folder "Screens" of the player's documents. The next frame is drawn with
// full detail and saved.

void UiScreenArm(bool withInterface);             // call this before the frame is drawn
void UiScreenTake();                              // call this after it was drawn

bool UiScreenMakePath(char16_t (&path)[260]);     // gets the path for the next one; false: there are no free names
bool UiScreenSave(char16_t (&path)[260]);         // changes the extension if the image is saved as a bitmap
