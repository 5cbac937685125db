#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// What a content archive holds: "text", "images", "models", "random", or "all" in equal parts.
std::vector<u8> MakeMixedData(const std::string& kind, u32 size);
