/*
 * Frames the tagged parts of a map: reading takes the tag and any length and reports errors
 * through the reader's failure state, while writing reserves a zero length that is patched once
 * the content is appended.
 */
#include "Engine/Services/MsChunk.h"

// In stripped maps, the tag of a part isn't followed by its length.
static bool HasLengths(u32 variant) { return variant != MAP_STRIPPED; }

bool MsChunkReadTag(u32 variant, MsReader& reader, u8& tag, u32* length) {
    tag = reader.Get<u8>();
    if (!HasLengths(variant)) {
        ASSERT(!length);
        return !reader.HasFailed();
    }
    const u32 size = reader.Get<u32>();
    if (length)
        *length = size;
    // A length equal to the bytes left is valid, as the part then ends the data.
    if (size > reader.BytesLeft())
        reader.Fail();
    return !reader.HasFailed();
}

bool MsChunkExpectTag(u32 variant, MsReader& reader, u8 tag, u32* length) {
    u8 found;
    if (!MsChunkReadTag(variant, reader, found, length) || found != tag)
        reader.Fail();
    return !reader.HasFailed();
}

bool MsChunkSkip(u32 variant, MsReader& reader) {
    ASSERT(HasLengths(variant));
    u8 tag;
    u32 length;
    if (MsChunkReadTag(variant, reader, tag, &length))
        reader.Skip(length);
    return !reader.HasFailed();
}

u32 MsChunkWriteTag(u32 variant, u8 tag, TArray<u8>& out) {
    MsWrite(out, tag);
    const u32 lengthPosition = out.Count();
    if (HasLengths(variant))
        MsWrite(out, u32(0));
    return lengthPosition;
}

void MsChunkPatchLength(u32 variant, u32 lengthPosition, TArray<u8>& out) {
    ASSERT(HasLengths(variant));
    // Excludes the four bytes of the length itself: with the length at 1 and 10 bytes of content,
    // 15 - 1 - 4 = 10.
    const u32 length = out.Count() - lengthPosition - 4;
    std::memcpy(out.At(lengthPosition), &length, sizeof(length));
}
