/*
 * Opens bytes as a container if they have a version, tries sixteen chunk ids, writes chunk 3 and
 * checks that the written container keeps the version.
 */
#include "Base/rtl/Riff.h"

// Reads a container's chunks and the strings in them, adds a chunk and writes the container.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    if (size == 0 || !RiffGetVersion(u32(size), data))
        return 0;
    HandlePtr<HRiff> riff(RiffOpen(RiffInPlace | RiffWritable, u32(size), data));
    for (u32 id = 0; id < 16; ++id) {
        u32 chunkSize;
        const u8* chunk = RiffLockChunk(riff.get(), id, &chunkSize);
        if (!chunk)
            continue;
        const u8* end = chunk + chunkSize;
        // The same bytes are scanned twice, as narrow and as wide strings, whatever the chunk
        // holds.
        for (const u8* text = chunk; StrCursorNext(&text, end);) {}
        for (const u8* text = chunk; WStrCursorNext(&text, end);) {}
        RiffUnlockChunk(riff.get(), id);
    }
    RiffBeginChunkWrite(riff.get(), 3).AddMany(data, size);
    RiffEndChunkWrite(riff.get(), 3);
    TArray<u8> written;
    RiffWrite(riff.get(), written);
    // Byte 4 of the input is the version that the output must report.
    ASSERT(RiffGetVersion(written.Count(), written.Data()) == data[4]);
    return 0;
}
