#pragma once
#include "Base/rtl/Array.h"

#include <span>
#include <vector>

// Two lists of locations on a map. The client reads them, but doesn't use them.
struct Locations {
    struct Location { f32 x, y, value, angle; };
    std::vector<Location> lists[2];
    bool Import(std::span<const u8> data);
};
bool LocBloat(std::span<const u8> stripped, TArray<u8>& out);
