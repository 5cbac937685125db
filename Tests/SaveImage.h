#pragma once
#include "Base/rtl/Types.h"

#include <string>

// Writes an image to "pictures/TEST-NAME.png", next to the test program. TEST is the name of the running test. Pixels
// are 0xAARRGGBB, top row first; alpha is ignored.
void SaveImage(const std::string& name, u32 width, u32 height, const u32* pixels);
