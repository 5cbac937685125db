/*
 * Writes tagged chunks into a buffer in each map variant and reads them back with a reader.
 * Lengths are patched in after the content, and the stripped variant has none.
 */
#include "Engine/Services/MsChunk.h"

#include <gtest/gtest.h>

TEST(MsChunk, RoundTripsTagsAndLengths) {
    for (u32 variant : {MAP_RAW, MAP_STRIPPED, MAP_BLOATED}) {
        const bool hasLengths = variant != MAP_STRIPPED;
        TArray<u8> data;
        const u32 lengthPosition = MsChunkWriteTag(variant, 7, data);
        MsWrite(data, u16(0x1234));
        if (hasLengths)
            MsChunkPatchLength(variant, lengthPosition, data);
        MsChunkWriteTag(variant, 255, data);
        // With lengths, a header has 1 + 4 bytes: 5 + 2 + 5 = 12. Without them, 1 + 2 + 1 = 4.
        EXPECT_EQ(data.Count(), hasLengths ? 12u : 4u);

        MsReader reader({data.Data(), data.Count()});
        u32 length = 2;
        EXPECT_TRUE(MsChunkExpectTag(variant, reader, 7, hasLengths ? &length : nullptr));
        EXPECT_EQ(length, 2u);
        EXPECT_EQ(reader.Get<u16>(), 0x1234);
        MsReader copy = reader;
        EXPECT_FALSE(MsChunkExpectTag(variant, copy, 6));
        EXPECT_TRUE(MsChunkExpectTag(variant, reader, 255));
        EXPECT_FALSE(MsChunkExpectTag(variant, reader, 255)) << "nothing left";
    }
    // A length that exceeds the data is an error.
    const u8 bytes[] = {1, 3, 0, 0, 0, 9, 9};
    // The header announces 3 bytes, but 7 bytes in total leave only 2.
    for (size_t size : {7, 8}) {
        std::vector<u8> data(bytes, bytes + 7);
        data.resize(size);
        MsReader reader(data);
        EXPECT_EQ(MsChunkSkip(MAP_BLOATED, reader), size == 8);
    }
}
