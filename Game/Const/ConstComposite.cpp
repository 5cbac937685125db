#include "Game/Const/ConstComposite.h"

#include "Game/Const/ConstChar.h"

#include <vector>

CompositeSize ConstCompositeGetSize(u32 size) {
    static constexpr CompositeSize sizes[COMPOSITE_SIZES] = {{512, 256}, {512, 512}, {256, 128}};
    ASSERT(size < COMPOSITE_SIZES);
    return sizes[size];
}

ImgFormat ConstCompositeGetSizeValue(u32 size) {
    static constexpr ImgFormat formats[COMPOSITE_SIZES] = {IMG_DXT1, IMG_DXT5, IMG_DXT5, IMG_NONE, IMG_NONE, IMG_NONE};
    ASSERT(size < COMPOSITE_SIZES);
    return formats[size];
}

u32 ConstCompositeGetPartNumber(u32 type) {
    static constexpr u32 parts[COMPOSITE_TYPES] = {8, 8, 8, 3, 6, 4, 5, 7, 7, 7, 0, 0, 2, 2, 6, 3, 4, 2, 5, 1};
    ASSERT(type < COMPOSITE_TYPES);
    return parts[type];
}

std::span<const CompositeRect> ConstCompositeGetRects(u32 profession, u32 sex, u32 size, u32 part) {
    constexpr u32 ANY = ~0u;
    struct Row {
        u32 profession, sex, size, part;          // ANY stands for all
        std::vector<CompositeRect> rects;
    };
    static const std::vector<Row> rows = {
#include "Game/Const/Data/CompositeRects.txt"
    };
    ASSERT(profession < PROFESSION_COUNT && sex < 2 && size < COMPOSITE_SIZES && part < COMPOSITE_PARTS);
    for (const Row& row : rows) {
        if ((row.profession == ANY || row.profession == profession) && (row.sex == ANY || row.sex == sex) &&
            row.size == size && row.part == part)
            return row.rects;
    }
    return {};
}
