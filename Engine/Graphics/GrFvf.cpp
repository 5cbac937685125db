#include "Engine/Graphics/GrFvf.h"

#include <bit>
#include <cstring>

namespace {

constexpr u8 LOW_SIZES[16] = {0, 12, 4, 16, 12, 24, 16, 28, 4, 16, 8, 20, 16, 28, 20, 32};
constexpr u8 FRAME_SIZES[8] = {0, 12, 12, 24, 12, 24, 24, 36};
constexpr u8 TEX_SIZES[16] = {0, 8, 8, 16, 8, 16, 16, 24, 8, 16, 16, 24, 16, 24, 24, 32};

}  // namespace

u32 GrFvfGetVertexSize(FvfWord word) {
    return LOW_SIZES[word & 0xF] + FRAME_SIZES[(word >> 4) & 7] + TEX_SIZES[(word >> 8) & 0xF] +
           TEX_SIZES[(word >> 12) & 0xF];
}

u32 GrFvfGetTexSetCount(FvfWord word) {
    return std::bit_width((word & GR_FVF_TEX_MASK) >> 8);
}

void GrFvfMake(bool withNormal, u32 texSetCount, u32 matrixCount, FvfWord& word, u32& size) {
    word = GR_FVF_POSITION | GrFvfTexSets(texSetCount);
    if (withNormal)
        word |= GR_FVF_NORMAL;
    if (matrixCount > 1)
        word |= GR_FVF_BLEND_INDEX;
    size = GrFvfGetVertexSize(word);
}

u32 GrFvfPackVector(const Vec3& v) {
    // 1.5 + v / 2 lies in [1, 2), where the fraction's top byte is the byte wanted.
    auto pack = [](f32 value) {
        f32 shifted = f32(f64(value) * (1048575.0 / 2097152.0) + 1.5);
        return (std::bit_cast<u32>(shifted) >> 15) & 0xFF;
    };
    return pack(v.x) << 16 | pack(v.y) << 8 | pack(v.z);
}

void GrFvfTransformTexCoords(void* vertices, u32 first, FvfWord word, u32 set, u32 count, const GrMatrix34& matrix) {
    ASSERT(set < GrFvfGetTexSetCount(word));
    const auto& m = matrix.m;
    if (matrix.flags == 0 && m[0][3] == 0 && m[1][3] == 0)
        return;

    u32 stride = GrFvfGetVertexSize(word);
    u8* at = static_cast<u8*>(vertices) + size_t(first) * stride + GrFvfGetVertexSize(word & 0xFF) + 8 * set;
    for (; count > 0; --count, at += stride) {
        f32 uv[2];
        std::memcpy(uv, at, sizeof(uv));
        f32 u = uv[0], v = uv[1];
        if (matrix.flags == 0) {
            uv[0] = u + m[0][3];
            uv[1] = v + m[1][3];
        } else if (matrix.flags == GR_MATRIX_SCALED) {
            uv[0] = u * m[0][0] + m[0][3];
            uv[1] = v * m[1][1] + m[1][3];
        } else {
            uv[0] = m[0][0] * u + m[0][1] * v + m[0][3];
            uv[1] = m[1][0] * u + m[1][1] * v + m[1][3];
        }
        std::memcpy(at, uv, sizeof(uv));
    }
}

void GrFvfVertexDepths(f32* out, const void* vertices, FvfWord word, u32 count, const GrPlane* planes) {
    u32 stride = GrFvfGetVertexSize(word);
    const u8* at = static_cast<const u8*>(vertices);
    for (u32 i = 0; i < count; ++i, at += stride) {
        f32 p[3];
        std::memcpy(p, at, sizeof(p));
        u32 index = 0;
        if (word & GR_FVF_BLEND_INDEX)
            std::memcpy(&index, at + sizeof(p), sizeof(index));
        const GrPlane& plane = planes[index];
        out[i] = f32(f64(plane.a) * p[0] + f64(plane.b) * p[1] + f64(plane.c) * p[2] + plane.d);
    }
}
