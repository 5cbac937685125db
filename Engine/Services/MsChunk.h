#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Services/MsReader.h"

// The bodies of a map's chunks are sequences of tagged parts: a tag byte, then the length of what follows it. Maps as
// they are shipped leave the lengths out: there a part ends where its content does, and none can be passed over.

enum MapVariant : u32 {
    MAP_RAW,                                      // as it was made
    MAP_STRIPPED,                                 // as it is shipped
    MAP_BLOATED,                                  // with all that the client works out of it once
};

// The part that comes next must have this tag. With a length, the reader fails when that much isn't there.
bool MsChunkExpectTag(u32 variant, MsReader& reader, u8 tag, u32* length = nullptr);
bool MsChunkReadTag(u32 variant, MsReader& reader, u8& tag, u32* length = nullptr);
bool MsChunkSkip(u32 variant, MsReader& reader);  // not in shipped maps

// Writing: the tag, the content, then the length at the position that the tag gave.
u32  MsChunkWriteTag(u32 variant, u8 tag, TArray<u8>& out);
void MsChunkPatchLength(u32 variant, u32 position, TArray<u8>& out);
template <typename Content>
void MsChunkWrite(u32 variant, u8 tag, TArray<u8>& out, Content content) {
    const u32 position = MsChunkWriteTag(variant, tag, out);
    content();
    if (variant != MAP_STRIPPED)
        MsChunkPatchLength(variant, position, out);
}

// Maps store colours in three bytes, blue first. The result is opaque.
inline u32 MsReadColor(MsReader& reader) {
    const std::span<const u8> bytes = reader.Take(3);
    return bytes.empty() ? 0 : 0xFF000000 | u32(bytes[2]) << 16 | u32(bytes[1]) << 8 | bytes[0];
}

template <typename T>
void MsWrite(TArray<u8>& out, const T& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    out.AddMany(reinterpret_cast<const u8*>(&value), sizeof(T));
}
