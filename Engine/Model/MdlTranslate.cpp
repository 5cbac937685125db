#include "Engine/Model/MdlTranslate.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Model/MdlData.h"

#include <iterator>

u32 MdlTranslateMaterialFlags(u32 flags) {
    constexpr u32 twoSided = 0x1, sortNearest = 0x2, sortFarthest = 0x4, noDepthWrite = 0x8;
    // `sortNearest` and `sortFarthest` sort the triangles of materials for which the drawing order matters. The
    // renderer has a bit for each of the two orders, and a third one for their combination.
    constexpr u32 rendererSortNearest = 0x20000, rendererSortCentre = 0x40000, rendererSortFarthest = 0x80000;
    u32 out = 0;
    if (flags & twoSided)
        out |= GR_MATERIAL_TWO_SIDED;
    if (flags & noDepthWrite)
        out |= GR_MATERIAL_NO_DEPTH_WRITE;
    if (flags & sortNearest)
        out |= rendererSortNearest;
    if (flags & sortFarthest)
        out |= rendererSortFarthest;
    if (flags & sortNearest && flags & sortFarthest)
        out |= rendererSortCentre;
    return out;
}

u32 MdlTranslateMaterialSubFlags(u32 flags) {
    return (flags & 0x2) | (flags >> 2 & 0xC);
}

u32 MdlTranslateSortOrder(u32 order) {
    constexpr u8 orders[] = {0, 1, 2, 3, 4, 5, 5, 5, 11, 11, 15};
    order &= 0x7F;
    return order < std::size(orders) ? orders[order] : 0;
}

u32 MdlTranslateOp(u32 op) {
    constexpr u8 ops[] = {0, 3, 4, 5, 7, 8, 13, 14, 1, 2, 9, 10, 6};
    return op < std::size(ops) ? ops[op] : 0;
}

// Removes combinations of flags that have no effect in the renderer's layers.
static u32 RemoveUselessFlags(u32 flags) {
    // If two flags exclude each other, ignore both.
    for (u32 pair : {GR_LAYER_ADD_COLOR | GR_LAYER_MODULATE_COLOR, GR_LAYER_CONSTANT_COLOR | GR_LAYER_VERTEX_COLOR,
                     GR_LAYER_CONSTANT_ALPHA | GR_LAYER_VERTEX_ALPHA})
        if ((flags & pair) == pair)
            flags &= ~pair;
    // An operation without a colour or alpha has no effect, and neither has a colour or alpha without an operation.
    constexpr u32 operations = GR_LAYER_ADD_COLOR | GR_LAYER_MODULATE_COLOR;
    constexpr u32 sources =
        GR_LAYER_CONSTANT_COLOR | GR_LAYER_VERTEX_COLOR | GR_LAYER_CONSTANT_ALPHA | GR_LAYER_VERTEX_ALPHA;
    if (!(flags & operations))
        flags &= ~sources;
    if (!(flags & sources))
        flags &= ~operations;
    return flags;
}

u32 MdlTranslateStageFlags(u32 flags) {
    // How the texture is sampled. GrStage.h has no names for these flags.
    constexpr u32 clampU = 0x80, clampV = 0x100, blurred = 0x4000, sharpened = 0x8000, trilinear = 0x20000;
    constexpr u32 repeatU = 0x200, repeatV = 0x400;   // no effect: textures repeat unless they are clamped
    constexpr u32 bits[17] = {
        GR_LAYER_ADD_COLOR,   GR_LAYER_MODULATE_COLOR, GR_LAYER_CONSTANT_COLOR, GR_LAYER_VERTEX_COLOR,
        GR_LAYER_COLOR_ONLY,  GR_LAYER_ALPHA_TEST,     GR_LAYER_TRANSFORMED,    clampU,
        clampV,               repeatU,                 repeatV,                 GR_LAYER_CONSTANT_ALPHA,
        GR_LAYER_VERTEX_ALPHA, blurred,                sharpened,               trilinear,
        GR_LAYER_DEPTH_EQUAL,
    };
    u32 out = 0;
    for (u32 bit = 0; bit < std::size(bits); ++bit)
        if (flags >> bit & 1)
            out |= bits[bit];
    return RemoveUselessFlags(out);
}

u32 MdlTranslateBlit(u32 blit) {
    constexpr u8 slots[] = {MDL_BLIT_NONE, 0, 1, 2, 3, 4, 5};
    const u32 slot = blit & MDL_BLIT_SLOT;
    return (slot < std::size(slots) ? slots[slot] : MDL_BLIT_NONE) | (blit & MDL_BLIT_PAIRED);
}
