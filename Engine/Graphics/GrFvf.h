#pragma once
#include "Engine/Graphics/GrMatrix.h"

// The format of a vertex: one bit for each component that it has. The components are stored without gaps, in the order
// of their bits.
using FvfWord = u32;

enum : FvfWord {
    GR_FVF_POSITION = 0x1,            // 3 floats
    GR_FVF_BLEND_INDEX = 0x2,         // u32 below 256: the vertex's matrix group
    GR_FVF_NORMAL = 0x4,              // 3 floats
    GR_FVF_DIFFUSE = 0x8,             // 0xAARRGGBB
    GR_FVF_TANGENT = 0x10,            // 3 floats
    GR_FVF_BINORMAL = 0x20,           // 3 floats
    GR_FVF_PACKED_FRAME = 0x40,       // normal, tangent and binormal, each packed by GrFvfPackVector
    GR_FVF_TEX0 = 0x100,              // 2 floats for each texture-coordinate set, up to GR_FVF_TEX7
    GR_FVF_TEX1 = 0x200,
    GR_FVF_TEX2 = 0x400,
    GR_FVF_TEX3 = 0x800,
    GR_FVF_TEX4 = 0x1000,
    GR_FVF_TEX5 = 0x2000,
    GR_FVF_TEX6 = 0x4000,
    GR_FVF_TEX7 = 0x8000,
    GR_FVF_TEX_MASK = 0xFF00,
};

u32  GrFvfGetVertexSize(FvfWord format);
// Returns the number of texture coordinate sets. Unused ones below the highest one are included.
u32  GrFvfGetTexSetCount(FvfWord format);
// Returns the bits of the first `count` texture coordinate sets.
constexpr FvfWord GrFvfTexSets(u32 count) { return ((1u << count) - 1) << 8; }
void GrFvfMake(bool withNormal, u32 texSetCount, u32 matrixCount, FvfWord& format, u32& size);

// Packs a unit vector into three bytes, 0x00XXYYZZ. Each byte is floor((v / 2 + 0.5) * 256).
u32  GrFvfPackVector(const Vec3& v);

// Transforms one texture coordinate set of `count` vertices, starting at vertex `first`. Only the two-dimensional part
// of the matrix is used.
void GrFvfTransformTexCoords(void* vertices, u32 first, FvfWord format, u32 set, u32 count, const GrMatrix34& matrix);

struct GrPlane { f32 a, b, c, d; };
// Calculates the distance of each vertex from a plane. A vertex with a blend index uses the plane with that index.
void GrFvfVertexDepths(f32* depths, const void* vertices, FvfWord format, u32 count, const GrPlane* planes);

// Converts `count` vertices to another format. `first` is the index of the first one in `dst`. The matrices are applied
// if `transform` is true, or if only the source has a blend index.
void ConvertFvf(void* dst, u32 first, FvfWord dstFormat, const void* src, FvfWord srcFormat, u32 count,
                const GrMatrix34* matrices, bool transform);
void ConvertFvfPacked(void* dst, FvfWord dstFormat, const void* src, FvfWord srcFormat, u32 count,
                      const GrMatrix34* matrices);
