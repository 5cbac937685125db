#pragma once
#include "Engine/Graphics/GrMatrix.h"

// The vertex format word: which components a vertex has. They follow each other in the order of their bits,
// back to back, each a multiple of four bytes.
using FvfWord = u32;

enum : FvfWord {
    GR_FVF_POSITION = 0x1,            // 3 floats
    GR_FVF_BLEND_INDEX = 0x2,         // u32 below 256: the vertex's matrix
    GR_FVF_NORMAL = 0x4,              // 3 floats
    GR_FVF_DIFFUSE = 0x8,             // 0xAARRGGBB
    GR_FVF_TANGENT = 0x10,            // 3 floats
    GR_FVF_BINORMAL = 0x20,           // 3 floats
    GR_FVF_PACKED_FRAME = 0x40,       // normal, tangent and binormal as GrFvfPackVector gives them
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

u32  GrFvfGetVertexSize(FvfWord word);
// Number of texture-coordinate sets: the highest one present plus 1.
u32  GrFvfGetTexSetCount(FvfWord word);
// Words with n sets have the lowest n texture bits.
constexpr FvfWord GrFvfTexSets(u32 count) { return ((1u << count) - 1) << 8; }
void GrFvfMake(bool withNormal, u32 texSetCount, u32 matrixCount, FvfWord& word, u32& size);

// A unit vector in three bytes, 0x00XXYYZZ, each floor((v / 2 + 0.5) * 256).
u32  GrFvfPackVector(const Vec3& v);

// Moves one texture-coordinate set of `count` vertices from `first` on by the two-dimensional part of the matrix.
void GrFvfTransformTexCoords(void* vertices, u32 first, FvfWord word, u32 set, u32 count, const GrMatrix34& matrix);

struct GrPlane { f32 a, b, c, d; };
// The distance of each vertex from the plane of its matrix.
void GrFvfVertexDepths(f32* out, const void* vertices, FvfWord word, u32 count, const GrPlane* planes);

// Converts `count` vertices to another format, the destination starting at vertex `first`. A source with a blend
// index is skinned by the matrices when the destination has none; `transform` asks for it in any case.
void ConvertFvf(void* dst, u32 first, FvfWord dstWord, const void* src, FvfWord srcWord, u32 count,
                const GrMatrix34* matrices, bool transform);
void ConvertFvfPacked(void* dst, FvfWord dstWord, const void* src, FvfWord srcWord, u32 count,
                      const GrMatrix34* matrices);
