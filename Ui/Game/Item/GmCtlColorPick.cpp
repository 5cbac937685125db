/*
 * Shows a set of colours as square radio buttons and keeps track of the chosen one. The picker
 * creates one button per colour, with the index as its child id, and hands each its colour
 * transform, which the button turns into a small tinted texture of its own. A click comes back as
 * a notification from the button, updates the stored index and goes on to the picker's parent.
 * Choosing by message sends a click to the button, while replacing the colours writes the index
 * and the checked states directly. Each button compares its state with its size on every tick and
 * redraws itself while the size is still moving.
 */
#include "Ui/Game/Item/GmCtlColorPick.h"

#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Const/ConstColor.h"
#include "Ui/Controls/UiCtlMarks.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiMesh.h"

namespace {

constexpr u32 CELL_SIDE = 32;
constexpr UiSheet SWATCH_SHEET = {ITEM_FILE_SWATCH, {4 * CELL_SIDE, CELL_SIDE}, {CELL_SIDE, CELL_SIDE}};
enum : u32 { CELL_FRAME = 0, CELL_FRAME_BRIGHT = 2, CELL_COLOR = 3 };

// A radio button that is larger while it is selected, focused or under the pointer.
class CSwatch : public CUiPage {
public:
    static constexpr UiBase BASE = {CtlBtnProc, CTL_BTN_RADIO | CTL_BTN_BACKGROUND | CTL_BTN_NO_LABEL};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CSwatch::SuppressDefault>(FRAME_MSG_DRAW_PART, FRAME_MSG_GET_INSETS),
        };
    }

    void OnCreate(FrameArg) override {
        // The mark fills the swatch, so it has to ignore the mouse or it would come between the
        // pointer and the button. It starts hidden, and OnTimeTick shows it.
        const HFrame mark =
            FrameCreate(frame, FRAME_STYLE_HIDDEN | FRAME_STYLE_FILL, CHILD_MARK, UiCtlAnimSelectionProc);
        FrameSetPriority(mark, 2);
        UiIgnoreMouse(mark);
        // The mark, the priority and the size are all updated in OnTimeTick, so without this
        // message they would stay as created.
        RegisterMessages({FRAME_MSG_TICK});
    }

    // Updates the mark of the selected swatch, and moves the swatch's size smoothly towards its target.
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 closeEnough = 0.001f;
        const bool isSelected = CtlQuery(frame, CTL_BTN_IS_CHECKED) || CtlQuery(frame, CTL_BTN_IS_HIGHLIGHTED);
        const bool shouldBeHighlighted = isSelected || FrameIsMouseOver(frame) || FrameHasFocus(frame);
        FrameShow(Child(CHILD_MARK), isSelected);
        const bool wasHighlighted = IsHighlighted();
        // The target size doubles as the remembered state, so target and priority are written on a
        // change and not on every tick.
        if (shouldBeHighlighted != wasHighlighted) {
            m_scale.target = shouldBeHighlighted ? 1 : RESTING_SCALE;
            FrameSetPriority(frame, shouldBeHighlighted);
        }
        // Redrawing stops once the size is within 0.001 of its target. A change of highlight moves
        // the target by 0.15, so it also brings the redraw that switches the frame cell.
        if (std::abs(m_scale.current - m_scale.target) > closeEnough) {
            m_scale.Step(tick.smoothed);
            FrameInvalidate(frame);
        }
    }

    // Draws the colour and its frame in the middle, in their current size.
    void OnContentBuilt(const FrameContentMsg& content) override {
        // At the resting scale of 0.85, content 40 wide gets a margin of 40 * 0.15 / 2 = 3 on each
        // side, which leaves 34 for the swatch.
        const f32 sideMargin = content.width * (1 - m_scale.current) / 2;
        const f32 topMargin = content.height * (1 - m_scale.current) / 2;
        const FrameRect square = {sideMargin, topMargin, content.width - sideMargin, content.height - topMargin};
        if (m_color && UiIsBuilding(content, 0))
            FrameAddImageQuad(frame, square, m_color.get(), {1, 1}, {0, 0}, 0);
        if (UiIsBuilding(content, 1))
            SWATCH_SHEET.Draw(frame, square, IsHighlighted() ? CELL_FRAME_BRIGHT : CELL_FRAME, 1);
    }

    // Null leaves the swatch without a material, so that only its frame is drawn.
    void SetColor(const ColorTransform* colorOrNull) {
        m_color.reset();
        if (colorOrNull)
            m_color = CreateColor(*colorOrNull);
        FrameInvalidate(frame);
    }
    // A swatch has none of the parts of a normal button, and no insets.
    intptr_t SuppressDefault() { return 0; }

private:
    static constexpr u32 CHILD_MARK = 0;
    static constexpr f32 RESTING_SCALE = 0.85f;
    // The exact comparison works because the target is only ever assigned 1 or RESTING_SCALE.
    bool IsHighlighted() const { return m_scale.target == 1; }

    // Copies the plain cell of the sheet, and tints the copy.
    static UiMaterial CreateColor(const ColorTransform& color) {
        constexpr u32 fullSizeOnly = 0x30, singleLevel = 0x20;       // texture flags
        // Cell 3 of the sheet spans x from 96 to 128. It is copied because the adjustment below
        // changes the texture itself, and the same sheet supplies the frames.
        constexpr GrRectU plainCell = {CELL_COLOR * CELL_SIDE, 0, (CELL_COLOR + 1) * CELL_SIDE, CELL_SIDE};
        const HandlePtr<HGrTexture> sheet(GrTextureCreateFromFile(FileIdToName(SWATCH_SHEET.file), fullSizeOnly));
        const HandlePtr<HGrTexture> swatch(GrTextureCreateEmpty(IMG_DXT3, SWATCH_SHEET.cell, 0, singleLevel));
        GrTextureBlt(swatch.get(), {0, 0}, sheet.get(), plainCell, 0, 0);
        GrTextureAdjust(swatch.get(), color.brightness, color.contrast, color.hue, color.saturation, color.lightness);
        return UiMaterialFromTexture(swatch.get());
    }

    UiMaterial m_color;
    SmoothedValue<f32> m_scale = {0.075f, RESTING_SCALE, RESTING_SCALE};
};

class CColorPick : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CColorPick::GetSelected>(COLOR_PICK_GET_SELECTED), On<&CColorPick::Select>(COLOR_PICK_SELECT),
            On<&CColorPick::SetColors>(COLOR_PICK_SET_COLORS),
        };
    }

    void OnCreate(FrameArg param) override {
        m_settings = param.Ref<ColorPickCreateRecord>();
        // Clicks, layout and colours all find a swatch by this index. The swatches must exist
        // before SetColors runs, since it calls each one.
        for (u32 i = 0; i < m_settings.count; ++i)
            FrameCreate(frame, 0, i, UiCtlInstance<CSwatch>);
        const ColorPickSetRecord colors = {m_settings.colors, m_settings.selected};
        m_settings.colors = nullptr;
        SetColors(colors);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        // Stored before the parent is told, so a parent that asks for the selection while handling
        // the notification gets the new index.
        m_settings.selected = notify.childId;
        FrameNotifyParent(frame, COLOR_PICK_NOTIFY_CHOSEN, notify.childId);
    }

    // Fills the rows from the left, beginning with the top one. Swatches are square.
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        // With no swatches the column count would be 0, and the division for the side would fail.
        if (size.width <= 0 || size.height <= 0 || !m_settings.count)
            return;
        const u32 rowCount = std::max(m_settings.rows, 1u);
        // Rounds up so that the last row may be partly filled: 10 colours in 3 rows give (10 + 2)
        // / 3 = 4 columns.
        const u32 columnCount = (m_settings.count + rowCount - 1) / rowCount;
        const f32 side = std::min(size.width / f32(columnCount), size.height);
        for (u32 i = 0; i < m_settings.count; ++i) {
            const u32 column = i % columnCount;
            const u32 row = i / columnCount;
            // Heights count from the bottom, so row 0 gets the highest position. With a height of
            // 100 and a side of 20, row 0 starts at 80 and row 1 at 60.
            FrameSetRect(Child(i), {side * f32(column), size.height - side * f32(row + 1)}, {side, side});
        }
    }

    intptr_t GetSelected(FrameArg, FrameArg b) { return CtlAnswer(b, m_settings.selected); }
    void Select(u32 index) {
        // COLOR_PICK_NONE is not accepted here. To clear the selection, pass it to SetColors,
        // where it matches no index and every swatch is unchecked.
        ASSERT(index < m_settings.count);
        m_settings.selected = index;
        Send(index, CTL_BTN_CLICK);
    }
    void SetColors(const ColorPickSetRecord& record) {
        m_settings.selected = record.selected;
        for (u32 i = 0; i < m_settings.count; ++i) {
            // The entry is read even for a blank first swatch, so the array needs a usable colour
            // there too.
            const ColorTransform color = GetTransform(record.colors[i]);
            const bool isBlank = i == 0 && m_settings.isFirstBlank;
            UiCall(Child(i), &CSwatch::SetColor, isBlank ? nullptr : &color);
            Send(i, CTL_BTN_SET_CHECKED, i == record.selected);
        }
    }

private:
    ColorTransform GetTransform(u32 color) const {
        if (m_settings.mode == COLOR_PICK_CAPE)
            return ConstColorTabardByteTransform(color);
        return ConstItemColorTransform(color, ITEM_IS_DYED, 0);
    }

    ColorPickCreateRecord m_settings = {};          // `colors` is only valid in OnCreate
};

}  // namespace

intptr_t GmCtlColorPickProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CColorPick>(msg, a, b);
}
