#pragma once
#include "Base/rtl/Array.h"

#include <span>
#include <string>
#include <vector>

// The files that a chunk of a map refers to, in a chunk of their own beside it. The chunk names them by their index.
//
//     u32  0x29939830 (also read: 0x76981124)
//     u8   1
//     ...  names, each ended by a 0 character: paths, or what FileIdToName makes of a file number

using MapNames = std::vector<std::u16string>;

// The name behind an index of a file, or null for none and for an index that isn't there.
inline const char16_t* MapNameAt(const MapNames& names, u32 index) {
    return index < names.size() ? names[index].c_str() : nullptr;
}

bool MapPathRead(std::span<const u8> data, MapNames& names);    // adds them; on failure it adds none
void MapPathWrite(const MapNames& names, TArray<u8>& out);
