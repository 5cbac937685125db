#pragma once
#include "Base/rtl/Types.h"

// Describes a pass of a material to a back end: one record for each texture stage, and a terminator that defines how
// the result is blended over the image.

struct GrStageRecord {
    u32 sourceMask;                               // GrStageSource
    u32 colorOp;
    u32 alphaOp;
    u32 flags;                                    // GrLayerFlags
    s32 texture;                                  // index in the texture set; -1: none
    s32 texArray;                                 // texture coordinate set, or GR_TEXARRAY_...
    s32 transform;
    s32 pixelProgram;                             // ids, in terminators only
    s32 vertexProgram;
};

// Returns true if a layer or pass with this GrBlend replaces the image, at least where it passes an alpha test.
constexpr bool GrIsOpaqueBlend(u32 blend) { return blend <= 2; }

// Texture stage operations. Those below 16 have the same numbers as GrBlend.
enum : u32 { GR_OP_NONE = 16, GR_OP_BUMP = 23, GR_OP_END_OF_PASS = 24 };
enum : s32 {
    GR_TEXARRAY_CAMERA_POSITION = -1,
    GR_TEXARRAY_CAMERA_NORMAL = -2,
    GR_TEXARRAY_CAMERA_REFLECTION = -3,
    GR_TEXARRAY_NONE = 0x7FFFFFFF,
};

enum GrStageSource : u32 {
    GR_SOURCE_TEXTURE_COLOR = 0x1,
    GR_SOURCE_TEXTURE_ALPHA = 0x2,
    GR_SOURCE_CONSTANT_COLOR = 0x4,
    GR_SOURCE_CONSTANT_ALPHA = 0x8,
    GR_SOURCE_VERTEX_COLOR = 0x10,
    GR_SOURCE_VERTEX_ALPHA = 0x20,
    GR_SOURCE_SECOND = 6,                         // shift of the same bits for the second argument
};

enum GrLayerFlags : u32 {
    GR_LAYER_ADD_COLOR = 0x1,                     // adds the colour or alpha that the flags below select
    GR_LAYER_MODULATE_COLOR = 0x2,
    GR_LAYER_MODULATE_COLOR_2X = 0x4,
    GR_LAYER_CONSTANT_COLOR = 0x8,
    GR_LAYER_CONSTANT_ALPHA = 0x10,
    GR_LAYER_VERTEX_COLOR = 0x20,
    GR_LAYER_VERTEX_ALPHA = 0x40,
    GR_LAYER_TRANSFORMED = 0x800,                 // has a texture transform
    GR_LAYER_PROJECTED = 0x1000,
    GR_LAYER_ALPHA_TEST = 0x40000,
    GR_LAYER_DEPTH_EQUAL = 0x80000,
    GR_LAYER_BLEND_COLOR_BY_ALPHA = 0x100000,
    GR_LAYER_COLOR_ONLY = 0x200000,               // no texture
    GR_LAYER_NEW_PASS = 0x400000,                 // in a terminator: wireframe
    GR_LAYER_BUMP = 0x800000,
    GR_LAYER_CAMERA_SPACE = 0x1000000,
};

// Ends the program if layer flags contradict each other.
void GrStageValidateFlags(u32 count, const u32* flags);

// Distributes layers over texture stages, in as many passes as necessary, and writes the records of one pass.
// counts[pass] is the capacity of `records` before the call, and the number of written records after it. The entries
// before it must still contain the results for the previous passes.
void GrStagePack(u32 count, const u32* ops, const u32* flags, u32 pass, u32* counts, GrStageRecord* records,
                 bool& last);
