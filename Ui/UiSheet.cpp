/*
 * Draws single cells of an image that is divided into a grid, and offers a frame that shows one of
 * them. Drawing and texture coordinates share one calculation of the cell's position, so an index
 * means the same cell in both. The frame keeps its own copy of the sheet and the cell's number,
 * and a message that changes the number makes it redraw.
 */
#include "Ui/UiSheet.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlBtn.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"

// Cells count from 0, left to right and then down. With an image of 256 by 128 and cells of 64 by
// 64 there are 4 columns, so index 5 gives column 1, row 1 and the corner {64, 64}. The cell's
// width and height must not be 0, and the index isn't checked against the image.
static Vec2 GetCellCorner(const UiSheet& sheet, u32 index) {
    const u32 columns = sheet.size.width / sheet.cell.width;
    return {f32(index % columns * sheet.cell.width), f32(index / columns * sheet.cell.height)};
}

// `height` is the fraction of the cell to draw, from its top.
void UiSheet::Draw(HFrame frame, const FrameRect& rect, u32 index, u32 layer, f32 height, HGrModel* model) const {
    // Indexed by BlendMode, so the entries must stay in the order PLAIN, SHADE, GLOW.
    constexpr struct { u32 blend, flags; } blendModes[] = {{7, 0x19A}, {13, 0x18A}, {14, 0x100180}};
    // At least one row of texels is used: a cell 32 high with a height of 0.01 would give 0.32,
    // which becomes 1. `rect` isn't shortened to match, so the caller has to pass one of the right
    // height.
    FrameAddTextureQuad(frame, rect, FileIdToName(file), size, GetCellCorner(*this, index),
                        {f32(cell.width), std::max(1.f, f32(cell.height) * height)}, blendModes[blendMode].blend,
                        blendModes[blendMode].flags, layer, model);
}

Rect UiSheet::Uv(u32 index) const {
    return UiTexels(GetCellCorner(*this, index), {f32(cell.width), f32(cell.height)},
                    {f32(size.width), f32(size.height)});
}

namespace {

class CCell : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CCell::Set>(UI_CELL_SET)}; }

    void OnCreate(FrameArg cell) override {
        m_cell = cell.Ref<const UiSheetCell>();
        if (HasStyle(UI_CELL_BUTTON))
            FrameSetDoubleClicks(frame, FRAME_DOUBLE_CLICKS_IGNORE);
        else
            UiIgnoreMouse(frame);
    }
    void OnMouseOver(bool) override { FrameInvalidate(frame); }
    void OnMouseUp(const FrameMouseMsg& mouse) override {
        // Letting go outside the cell cancels the click.
        if (mouse.button == EvtButtonLeft && mouse.inside && FrameIsEnabledInTree(frame))
            FrameNotifyParent(frame, CTL_BTN_NOTIFY_CLICK);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {f32(m_cell.sheet.cell.width), f32(m_cell.sheet.cell.height)};
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 5;
        if (!UiIsBuilding(content, layer))
            return;
        m_cell.sheet.Draw(frame, content.client, m_cell.cell, layer);
        UiDrawButtonHover(frame, content.client, layer);
    }

    void Set(u32 cell) {
        // Setting the number that is already shown causes no redraw.
        if (std::exchange(m_cell.cell, cell) != cell)
            FrameInvalidate(frame);
    }

private:
    UiSheetCell m_cell = {};
};

}  // namespace

intptr_t UiSheetCellProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCell>(msg, a, b); }
