/*
 * Damages the geometry and definition chunks of a generated character and checks that reading them
 * fails cleanly or succeeds, but does not crash. The test writes the character to memory, takes
 * out its two packed chunks and expands them, which gives four valid inputs. Each is paired with a
 * function that reads it, and randomly changed copies then go through that function.
 */
#include "Base/rtl/Random.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MdlLoad.h"
#include "Practice/Character.h"

#include <gtest/gtest.h>

namespace {

std::vector<u8> GetChunk(const std::vector<u8>& file, u32 id) {
    const HandlePtr<HRiff> riff(RiffOpen(RiffInPlace, u32(file.size()), file.data()));
    const MdlChunkData chunk(riff.get(), id);
    // The bytes are copied because the handle is released on return.
    return {chunk.Bytes().begin(), chunk.Bytes().end()};
}

// These functions return whether the chunk can be used.
using ReadFunction = bool (*)(std::span<const u8>);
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
    // The expanded bytes are read too, so a bad value that passes expansion still reaches the
    // reader.
    return MdlExpandGeometry(chunk, out) && ReadGeometry(out.bytes);
}
bool ExpandDefinition(std::span<const u8> chunk) {
    MdlWriter out, pendingSounds;
    MdlAnimationList animations;
    return MdlExpandDefinition(chunk, u"a", animations, out, pendingSounds) && ReadDefinition(out.bytes);
}

}  // namespace

// Model files come from servers, so corrupt ones must not crash the client.
TEST(ModelLoader, SurvivesCorruptData) {
    ModelFile character;
    character.materials = {{1000}};
    CharacterAddSkeleton(character);
    character.meshes = CharacterMakePart(CharacterPart::Feet, {}, true);
    const std::vector<u8> file = ModelWrite(character);
    const std::vector<u8> packedGeometry = GetChunk(file, MDL_PACKED_GEOMETRY),
                          packedDefinition = GetChunk(file, MDL_PACKED_DEFINITION);
    MdlWriter geometry, definition, pendingSounds;
    MdlAnimationList animations;
    ASSERT_TRUE(MdlExpandGeometry(packedGeometry, geometry));
    ASSERT_TRUE(MdlExpandDefinition(packedDefinition, u"a", animations, definition, pendingSounds));
    const struct { const char* name; std::vector<u8> chunk; ReadFunction read; } cases[] = {
        {"geometry", geometry.bytes, ReadGeometry},
        {"definition", definition.bytes, ReadDefinition},
        {"packed geometry", packedGeometry, ExpandGeometry},
        {"packed definition", packedDefinition, ExpandDefinition},
    };
    CRandomLcg random(1);
    for (const auto& c : cases) {
        // The intact chunk must be accepted, or the rejections below would prove nothing.
        ASSERT_TRUE(c.read(c.chunk)) << c.name;
        u32 rejectedCount = 0;
        constexpr u32 tryCount = 60;
        for (u32 i = 0; i < tryCount; ++i) {
            // The first four bytes are not overwritten, and each chunk must be longer than the
            // highest offset.
            std::vector<u8> corrupt = c.chunk;
            // Only change the start of the chunk. Most other bytes are coordinates, which may have any value.
            for (u32 k = 0; k < 3; ++k)
                corrupt[random.NextRange(4, 150)] = u8(random.NextU32());
            // Cut chunks keep at least one byte.
            if (i % 4 == 0)
                corrupt.resize(random.NextRange(1, u32(corrupt.size()) - 1));
            rejectedCount += !c.read(corrupt);
        }
        // 15 of the 60 tries are cut short and more than 15 must be rejected, so refusing only the
        // cut ones is not enough.
        EXPECT_GT(rejectedCount, tryCount / 4) << c.name;
    }
}
