/*
 * Holds the tables for assembling a character's textures: size and format by texture, body part by
 * component type, and rectangles by character, texture and part. A caller must turn a type into a
 * part first and ask for rectangles only if that isn't COMPOSITE_NO_PART, which fails the range
 * check there.
 */
#include "Game/Const/ConstComposite.h"

#include "Game/Const/ConstChar.h"

#include <vector>

CompositeSize ConstCompositeGetSize(u32 texture) {
    // Textures 3 to 5 get a zero size, matching their IMG_NONE format below.
    static constexpr CompositeSize sizes[COMPOSITE_TEXTURES] = {{512, 256}, {512, 512}, {256, 128}};
    ASSERT(texture < COMPOSITE_TEXTURES);
    return sizes[texture];
}

ImgFormat ConstCompositeGetSizeValue(u32 texture) {
    static constexpr ImgFormat formats[COMPOSITE_TEXTURES] = {IMG_DXT1, IMG_DXT5, IMG_DXT5,
                                                              IMG_NONE, IMG_NONE, IMG_NONE};
    ASSERT(texture < COMPOSITE_TEXTURES);
    return formats[texture];
}

u32 ConstCompositeGetPartNumber(u32 type) {
    static constexpr u32 parts[COMPOSITE_TYPES] = {8, 8, 8, 3, 6, 4, 5, 7, 7, 7, 0, 0, 2, 2, 6, 3, 4, 2, 5, 1};
    ASSERT(type < COMPOSITE_TYPES);
    return parts[type];
}

std::span<const CompositeRect> ConstCompositeGetRects(u32 profession, u32 sex, u32 texture, u32 part) {
    constexpr u32 ANY = ~0u;
    struct Row {
        u32 profession, sex, texture, part;       // ANY matches all values
        std::vector<CompositeRect> rects;
    };
    static const std::vector<Row> rows = {
#include "Game/Const/Data/CompositeRects.txt"
    };
    ASSERT(profession < PROFESSION_COUNT && sex < 2 && texture < COMPOSITE_TEXTURES && part < COMPOSITE_PARTS);
    // The first match wins, so a row for one profession or sex must precede an ANY row that also
    // covers it.
    for (const Row& row : rows) {
        if ((row.profession == ANY || row.profession == profession) && (row.sex == ANY || row.sex == sex) &&
            row.texture == texture && row.part == part)
            return row.rects;
    }
    return {};
}
