#pragma once
#include "Base/rtl/File.h"
#include "Engine/Frame/FrContent.h"

// A picture of the archive that holds cells of one size, from left to right and then down.
struct UiSheet {
    enum Look { PLAIN, SHADE, GLOW };               // a shade multiplies what is below it; a glow does twice, so that
                                                    // middle grey changes nothing
    u32     file;
    ImgSize size;
    ImgSize cell = size;
    Look    look = PLAIN;

    // With a height below 1 only the upper part of the cell is taken.
    void Draw(HFrame frame, const FrameRect& rect, u32 index, u32 layer, f32 height = 1,
              HGrModel* model = nullptr) const {
        constexpr struct { u32 blend, flags; } looks[] = {{7, 0x19A}, {13, 0x18A}, {14, 0x100180}};
        const u32 columns = size.width / cell.width;
        FrameAddTextureQuad(frame, rect, FileIdToName(file), size,
                            {f32(index % columns * cell.width), f32(index / columns * cell.height)},
                            {f32(cell.width), std::max(1.f, f32(cell.height) * height)}, looks[look].blend,
                            looks[look].flags, layer, model);
    }
};
