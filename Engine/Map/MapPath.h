#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Services/MapTypes.h"

#include <span>

// The names of the files that a chunk of a map refers to are in a chunk of their own beside it.
//
//     u32  0x29939830 (also read: 0x76981124)
//     u8   1
//     ...  names, each ended by a 0 character: paths, or what FileIdToName makes of a file number

bool MapPathRead(std::span<const u8> data, MapNames& names);    // adds them; on failure it adds none
void MapPathWrite(const MapNames& names, TArray<u8>& out);
