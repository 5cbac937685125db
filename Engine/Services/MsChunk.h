#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Services/MsReader.h"

// The chunks of a map contain sequences of tagged parts: a tag byte, then the length of the content. Published maps are
// stripped: they have no lengths, so a part ends where its content ends, and parts can't be skipped.

enum MapVariant : u32 {
    MAP_RAW,                                      // original format
    MAP_STRIPPED,                                 // as published
    MAP_BLOATED,                                  // with all the data that the client precomputes once
};

// These two functions read the tag and the length of the next part. They fail if the part is longer than the remaining
// data. MsChunkExpectTag also fails if the part has another tag. The reader remembers a failure, so the result needn't
// be checked each time. `length` must be null for stripped maps.
bool MsChunkExpectTag(u32 variant, MsReader& reader, u8 tag, u32* length = nullptr);
bool MsChunkReadTag(u32 variant, MsReader& reader, u8& tag, u32* length = nullptr);
bool MsChunkSkip(u32 variant, MsReader& reader);  // not possible in stripped maps

// Writing: call MsChunkWriteTag, append the content, then pass the returned position to MsChunkPatchLength.
u32  MsChunkWriteTag(u32 variant, u8 tag, TArray<u8>& out);
void MsChunkPatchLength(u32 variant, u32 lengthPosition, TArray<u8>& out);
template <typename Content>
void MsChunkWrite(u32 variant, u8 tag, TArray<u8>& out, Content writeContent) {
    const u32 lengthPosition = MsChunkWriteTag(variant, tag, out);
    writeContent();
    if (variant != MAP_STRIPPED)
        MsChunkPatchLength(variant, lengthPosition, out);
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
