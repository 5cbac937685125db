/*
 * Checks the size, packing, transformation and conversion of vertices whose layout is given by a
 * word of format bits. Where MakeVertices fills the input, the tests compare raw 32-bit words, so
 * a single changed bit shows. Offsets count words of 4 bytes, in the order position, blend index,
 * normal, diffuse colour, texture coordinates; a change to that order breaks the numbers in the
 * tests.
 */
#include "Engine/Graphics/GrFvf.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

GrMatrix34 Identity() {
    GrMatrix34 m;
    GrMatrixIdentity(m);
    return m;
}

// Returns vertices in which every value is different.
std::vector<u32> MakeVertices(FvfWord format, u32 count) {
    std::vector<u32> vertices;
    for (u32 v = 0; v < count; ++v) {
        u32 valueCount = GrFvfGetVertexSize(format) / 4;
        for (u32 i = 0; i < valueCount; ++i) {
            f32 value = f32(v + 1) * 0.25f + f32(i);
            u32 bits;
            std::memcpy(&bits, &value, 4);
            // Word 3 follows the position, so it holds the blend index if the format has one. It
            // is a plain integer, not the bits of a float, and v % 2 keeps it within the two
            // matrices of the conversion test.
            vertices.push_back((format & GR_FVF_BLEND_INDEX) && i == 3 ? v % 2 : bits);
        }
    }
    return vertices;
}

}  // namespace

TEST(GrFvf, VertexSizeIsTheSumOfItsComponents) {
    struct { FvfWord format; u32 size; } cases[] = {
        {0, 0}, {0x1, 12}, {0x105, 32}, {0x307, 44}, {0xFFFF, 132}, {0x80, 0}, {0x10000, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(GrFvfGetVertexSize(c.format), c.size) << std::hex << c.format;

    FvfWord format;
    u32 size;
    GrFvfMake(true, 2, 2, format, size);
    EXPECT_EQ(format, 0x307u);
    EXPECT_EQ(size, 44u);
    EXPECT_EQ(GrFvfPackVector({1, 0, -1}), 0x00FF8000u);
}

TEST(GrFvf, TransformsOnlyTheGivenTexCoordSet) {
    std::vector<u32> vertices = MakeVertices(0x305, 2), before = vertices;
    GrMatrix34 move = Identity();
    move.m[0][3] = 10;
    // Vertex 1 starts at word 10, and its second texture set at word 8 of the vertex, after
    // position, normal and the first set. Its u goes from 0.5 + 8 = 8.5 to 18.5.
    GrFvfTransformTexCoords(vertices.data(), 1, 0x305, 1, 1, move);
    f32 u;
    std::memcpy(&u, &vertices[10 + 8], 4);
    EXPECT_FLOAT_EQ(u, 0.5f + 8 + 10);
    // With this word restored, equal buffers prove that v and the whole of vertex 0 were left
    // alone.
    vertices[10 + 8] = before[10 + 8];
    EXPECT_EQ(vertices, before);
}

TEST(GrFvf, BlendIndexSelectsDepthPlane) {
    f32 vertices[] = {1, 2, 3, 0, 1, 2, 3, 0};
    u32 second = 1;
    std::memcpy(&vertices[7], &second, 4);
    // Both vertices lie at {1, 2, 3}, so only the plane differs: index 0 gives 1 * 1 = 1, and
    // index 1 gives 3 * 2 + 1 = 7.
    GrPlane planes[] = {{1, 0, 0, 0}, {0, 0, 2, 1}};
    f32 depths[2];
    GrFvfVertexDepths(depths, vertices, GR_FVF_POSITION | GR_FVF_BLEND_INDEX, 2, planes);
    EXPECT_FLOAT_EQ(depths[0], 1);
    EXPECT_FLOAT_EQ(depths[1], 7);
}

TEST(GrFvf, ConversionFillsMissingTexCoordsWithZeros) {
    // The filler pattern reveals words that the conversion leaves unwritten, because they would
    // not be zero.
    std::vector<u32> from = MakeVertices(0x105, 3), to(3 * 10, 0xCCCCCCCC);
    ConvertFvfPacked(to.data(), 0x305, from.data(), 0x105, 3, nullptr);
    for (u32 v = 0; v < 3; ++v) {
        EXPECT_TRUE(std::equal(&from[v * 8], &from[v * 8] + 8, &to[v * 10]));
        EXPECT_EQ(to[v * 10 + 8], 0u);
        EXPECT_EQ(to[v * 10 + 9], 0u);
    }
}

// Frequent conversions have specialised code. The general code is selected by an additional diffuse colour in the
// destination, and must give the same result.
TEST(GrFvf, SpecialisedConversionsMatchTheGeneralOne) {
    GrMatrix34 matrices[2] = {Identity(), Identity()};
    matrices[1].m[0][1] = 2;
    matrices[1].m[2][3] = -4;
    struct { FvfWord src, dst; bool transform; } cases[] = {
        {0x307, 0x305, false}, {0x107, 0x5, false}, {0x105, 0x705, true}, {0x337, 0x341, false}, {0x735, 0x741, false},
        {0x103, 0x101, false}, {0xF01, 0xF05, false},
    };
    for (const auto& c : cases) {
        u32 size = GrFvfGetVertexSize(c.dst) / 4, generalSize = size + 1;
        // The extra colour comes after position, blend index and normal. For 0x305 it is word 6 of
        // 11.
        u32 colorIndex = GrFvfGetVertexSize(c.dst & 0x7) / 4;
        std::vector<u32> from = MakeVertices(c.src, 5), fast(5 * size), slow(5 * generalSize);
        ConvertFvf(fast.data(), 0, c.dst, from.data(), c.src, 5, matrices, c.transform);
        ConvertFvf(slow.data(), 0, c.dst | GR_FVF_DIFFUSE, from.data(), c.src, 5, matrices, c.transform);
        // Going from the last vertex to the first keeps the offsets of the remaining vertices
        // valid while words are erased.
        for (u32 v = 5; v-- > 0;)
            slow.erase(slow.begin() + v * generalSize + colorIndex);
        EXPECT_EQ(fast, slow) << std::hex << c.src << " to " << c.dst;
    }
}

TEST(GrFvf, EnlargedModelsKeepTheirPackedNormals) {
    const Vec3 vertex[] = {{1, 2, 3}, {0, 0, -1}, {1, 0, 0}, {0, 0.6f, 0.8f}};        // position, then the frame
    constexpr FvfWord plain = GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BINORMAL,
        packed = GR_FVF_POSITION | GR_FVF_PACKED_FRAME;
    for (f32 scale : {0.5f, 1.f, 1.02f, 3.f}) {
        GrMatrix34 matrix = Identity();
        for (u32 i = 0; i < 3; ++i)
            matrix.m[i][i] = scale;
        u32 out[6];
        ConvertFvf(out, 0, packed, vertex, plain, 1, &matrix, true);
        for (u32 i = 0; i < 3; ++i)
            EXPECT_EQ(out[3 + i], GrFvfPackVector(vertex[1 + i])) << scale;
    }
}

TEST(GrFvfDeathTest, SkinningRejectsOutputWithBlendIndex) {
    u32 vertex[4] = {};
    GrMatrix34 m = Identity();
    // EXPECT_EXIT makes the call in a child process, which must end with code 1 and name
    // GrFvfConvert in its error output.
    EXPECT_EXIT(ConvertFvf(vertex, 0, 0x3, vertex, 0x3, 1, &m, true), testing::ExitedWithCode(1), "GrFvfConvert");
}
