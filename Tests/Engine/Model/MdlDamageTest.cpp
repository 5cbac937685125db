/*
 * Overwrites random bytes of model chunks, or cuts them short, and counts how many of the results
 * the readers refuse. One figure is written both expanded and packed, and ChunkOf takes the
 * geometry and the definition out of each file. Functions with a common signature reduce the
 * outcome to yes or no, so that one loop can serve four kinds of chunk. Packed chunks are expanded
 * first, and the result must then pass the reader for expanded ones.
 */
#include "Base/rtl/Random.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MdlLoad.h"
#include "Practice/Character.h"

#include <gtest/gtest.h>

namespace {

// Returns a copy, because the RIFF handle is closed on return.
std::vector<u8> ChunkOf(const std::vector<u8>& file, u32 id) {
    const HandlePtr<HRiff> riff(RiffOpen(RiffInPlace, u32(file.size()), file.data()));
    const MdlChunkData chunk(riff.get(), id);
    return {chunk.Bytes().begin(), chunk.Bytes().end()};
}

// Whether the chunk can be used
using Read = bool (*)(std::span<const u8>);
bool ReadGeometry(std::span<const u8> chunk) {
    MdlGeometryContent content;
    content.textureNames = {u"texture"};
    return MdlReadGeometry(chunk, content) == MDL_OK;
}
bool ReadDefinition(std::span<const u8> chunk) {
    MdlDefinitionFile content;
    return MdlReadDefinition(chunk, content) == MDL_OK;
}
bool ExpandGeometry(std::span<const u8> chunk) {
    MdlWriter out;
    return MdlExpandGeometry(chunk, out) && ReadGeometry(out.bytes);
}
bool ExpandDefinition(std::span<const u8> chunk) {
    MdlWriter out, lateSounds;
    MdlAnimationList animations;
    return MdlExpandDefinition(chunk, u"a", animations, out, lateSounds) && ReadDefinition(out.bytes);
}

}  // namespace

// Model files come from servers: whatever stands in them, the program goes on.
TEST(MdlDamage, NoByteOfAFileEndsTheProgram) {
    ModelFile figure;
    figure.materials = {{1000}};
    CharacterAddSkeleton(figure);
    figure.meshes = CharacterMakePart(CharacterPart::Feet, {}, true);
    const std::vector<u8> expanded = ModelWrite(figure), packed = ModelWritePacked(figure);
    const struct { const char* name; std::vector<u8> chunk; Read read; } cases[] = {
        {"geometry", ChunkOf(expanded, MDL_GEOMETRY), ReadGeometry},
        {"definition", ChunkOf(expanded, MDL_DEFINITION), ReadDefinition},
        {"packed geometry", ChunkOf(packed, MDL_PACKED_GEOMETRY), ExpandGeometry},
        {"packed definition", ChunkOf(packed, MDL_PACKED_DEFINITION), ExpandDefinition},
    };
    // The fixed seed damages the same bytes in each run, so a failure can be repeated.
    CRandomLcg random(1);
    for (const auto& c : cases) {
        // A reader that refuses everything would satisfy the count below, so the intact chunk has
        // to be accepted first.
        ASSERT_TRUE(c.read(c.chunk)) << c.name;
        u32 refused = 0;
        constexpr u32 tries = 60;
        for (u32 i = 0; i < tries; ++i) {
            std::vector<u8> damaged = c.chunk;
            // Most of a chunk is coordinates; what can do harm stands in its first part.
            for (u32 k = 0; k < 3; ++k)
                damaged[random.NextRange(4, 150)] = u8(random.NextU32());
            // This cuts 15 of the 60 tries: i = 0, 4, ... 56. At least one byte remains.
            if (i % 4 == 0)
                damaged.resize(random.NextRange(1, u32(damaged.size()) - 1));
            refused += !c.read(damaged);
        }
        // More than 15 refusals are needed, so the cut chunks alone are not enough.
        EXPECT_GT(refused, tries / 4) << c.name;
    }
}
