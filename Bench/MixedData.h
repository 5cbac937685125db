#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// Returns data like that in a content archive. The type is "text", "images", "models", "random", or "all" for equal
// parts of each.
std::vector<u8> MakeMixedData(const std::string& type, u32 size);
