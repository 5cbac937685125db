#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Services/MapTypes.h"

#include <span>

// A chunk that refers to files has a second chunk next to it with the names of these files:
//
//     u32  0x29939830 (also valid: 0x76981124)
//     u8   1
//     ...  names, each with a terminating 0: paths, or results of FileIdToName

bool MapPathRead(std::span<const u8> data, MapNames& names);    // appends the names, or none if it fails
void MapPathWrite(const MapNames& names, TArray<u8>& out);
