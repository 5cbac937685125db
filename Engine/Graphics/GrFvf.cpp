/*
 * Derives vertex layouts from format bits, and reads or changes vertex arrays through them. The
 * size lookup gives the stride between vertices and, for the low byte alone, the offset of the
 * texture coordinates. Vertices are untyped bytes, so floats are copied in and out with memcpy.
 */
#include "Engine/Graphics/GrFvf.h"

#include <bit>
#include <cstring>

namespace {

// Sizes in bytes for all combinations of components
constexpr u8 LOW_SIZES[16] = {0, 12, 4, 16, 12, 24, 16, 28, 4, 16, 8, 20, 16, 28, 20, 32};        // bits 0 to 3
constexpr u8 FRAME_SIZES[8] = {0, 12, 12, 24, 12, 24, 24, 36};                                    // bits 4 to 6
constexpr u8 TEX_SIZES[16] = {0, 8, 8, 16, 8, 16, 16, 24, 8, 16, 16, 24, 16, 24, 24, 32};         // 4 coordinate sets

}  // namespace

u32 GrFvfGetVertexSize(FvfWord format) {
    // For 0x337 this is 28 + 24 + 16 + 0 = 68 bytes. Bit 7 has no component and is masked out.
    return LOW_SIZES[format & 0xF] + FRAME_SIZES[(format >> 4) & 7] + TEX_SIZES[(format >> 8) & 0xF] +
           TEX_SIZES[(format >> 12) & 0xF];
}

u32 GrFvfGetTexSetCount(FvfWord format) {
    // The highest bit decides: 0x500 gives bit_width(5) = 3, although only two sets are present.
    return std::bit_width((format & GR_FVF_TEX_MASK) >> 8);
}

void GrFvfMake(bool withNormal, u32 texSetCount, u32 matrixCount, FvfWord& format, u32& size) {
    format = GR_FVF_POSITION | GrFvfTexSets(texSetCount);
    if (withNormal)
        format |= GR_FVF_NORMAL;
    if (matrixCount > 1)
        format |= GR_FVF_BLEND_INDEX;
    size = GrFvfGetVertexSize(format);
}

u32 GrFvfPackVector(const Vec3& v) {
    // 1.5 + v / 2 is in [1, 2), where the upper 8 bits of the mantissa are the result.
    auto pack = [](f32 value) {
        // The factor is slightly below 0.5, so that 1 becomes about 1.9999995 and gives 255. With
        // exactly 0.5 it would reach 2, whose mantissa is zero, and give 0.
        f32 shifted = f32(f64(value) * (1048575.0 / 2097152.0) + 1.5);
        return (std::bit_cast<u32>(shifted) >> 15) & 0xFF;
    };
    return pack(v.x) << 16 | pack(v.y) << 8 | pack(v.z);
}

void GrFvfTransformTexCoords(void* vertices, u32 first, FvfWord format, u32 set, u32 count, const GrMatrix34& matrix) {
    ASSERT(set < GrFvfGetTexSetCount(format));
    const auto& m = matrix.m;
    const bool isIdentity = matrix.flags == 0 && m[0][3] == 0 && m[1][3] == 0;
    if (isIdentity)
        return;

    // The low byte of the format has all components before the texture coordinates.
    constexpr u32 texCoordBytes = 8;
    // Each lower set counts as 8 bytes, so all of them must be present. Set 1 of 0x305 is at 24 +
    // 8 = 32.
    const u32 offsetInVertex = GrFvfGetVertexSize(format & 0xFF) + texCoordBytes * set;
    u32 stride = GrFvfGetVertexSize(format);
    u8* texCoords = static_cast<u8*>(vertices) + size_t(first) * stride + offsetInVertex;
    for (; count > 0; --count, texCoords += stride) {
        f32 uv[2];
        std::memcpy(uv, texCoords, sizeof(uv));
        // The general case still needs the old `u` after uv[0] is overwritten.
        f32 u = uv[0], v = uv[1];
        // Most matrices only move or scale, which is faster than the general case.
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
        std::memcpy(texCoords, uv, sizeof(uv));
    }
}

void GrFvfVertexDepths(f32* depths, const void* vertices, FvfWord format, u32 count, const GrPlane* planes) {
    u32 stride = GrFvfGetVertexSize(format);
    const u8* position = static_cast<const u8*>(vertices);
    for (u32 i = 0; i < count; ++i, position += stride) {
        f32 p[3];
        std::memcpy(p, position, sizeof(p));
        // The index directly follows the position, which must be present. Without an index,
        // planes[0] is used.
        u32 index = 0;
        if (format & GR_FVF_BLEND_INDEX)
            std::memcpy(&index, position + sizeof(p), sizeof(index));
        const GrPlane& plane = planes[index];
        depths[i] = f32(f64(plane.a) * p[0] + f64(plane.b) * p[1] + f64(plane.c) * p[2] + plane.d);
    }
}
