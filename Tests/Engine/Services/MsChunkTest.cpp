#include "Engine/Services/MsChunk.h"

#include <gtest/gtest.h>

TEST(MsChunk, PartsAreReadAsTheyWereWritten) {
    for (u32 variant : {MAP_RAW, MAP_STRIPPED, MAP_BLOATED}) {
        const bool hasLengths = variant != MAP_STRIPPED;
        TArray<u8> out;
        const u32 length = MsChunkWriteTag(variant, 7, out);
        MsWrite(out, u16(0x1234));
        if (hasLengths)
            MsChunkPatchLength(variant, length, out);
        MsChunkWriteTag(variant, 255, out);
        EXPECT_EQ(out.Count(), hasLengths ? 12u : 4u);

        MsReader reader({out.Data(), out.Count()});
        u32 found = 2;
        EXPECT_TRUE(MsChunkExpectTag(variant, reader, 7, hasLengths ? &found : nullptr));
        EXPECT_EQ(found, 2u);
        EXPECT_EQ(reader.Get<u16>(), 0x1234);
        MsReader other = reader;
        EXPECT_FALSE(MsChunkExpectTag(variant, other, 6));
        EXPECT_TRUE(MsChunkExpectTag(variant, reader, 255));
        EXPECT_FALSE(MsChunkExpectTag(variant, reader, 255)) << "nothing left";
    }
    // A length that runs past the end
    const u8 bytes[] = {1, 3, 0, 0, 0, 9, 9};
    for (size_t size : {7, 8}) {
        std::vector<u8> data(bytes, bytes + 7);
        data.resize(size);
        MsReader reader(data);
        EXPECT_EQ(MsChunkSkip(MAP_BLOATED, reader), size == 8);
    }
}
