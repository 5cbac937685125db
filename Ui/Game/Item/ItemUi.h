#pragma once
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Frame/FrTip.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Item/ItCliName.h"
#include "Ui/Game/Item/ItemArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"

// Small functions that the windows for items and vendors share.

constexpr u32 ITEM_TEXT_SHADOW = 0x10;              // font effect
constexpr u32 ITEM_STYLE_PROMPT = FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW;

inline const char16_t* ItemFormatText(u32 text, const char16_t* encoded) {
    return TextEncodeIdArgs(text, {{TextEncoded1, encoded}});
}
void ItemPlaySound(u32 file);

// An edit box for a number, with two arrows next to it.
HFrame ItemAddSpinner(HFrame parent, u32 childId, const char16_t* name);
s32  ItemSpinnerStep(const FrameNotify& notify);    // 1, -1, or 0 for any other notification
void ItemEditSetNumber(HFrame edit, u32 number);    // keeps the caret's position if the number is the same
u32  ItemEditGetNumber(HFrame edit);

constexpr UiSheet ITEM_SHEET_MATERIALS = {ITEM_FILE_MATERIALS, {128, 128}, {16, 16}};

// Places an image below the previous content, and a name and a description to the right of it.
void ItemArrangeImageRow(UiPlacer& placer, HFrame image, FrameSize size, HFrame name, HFrame description, f32 gap);

// Arranges the items of a frame list in a row, from the left.
void ItemListArrangeAsRow(HFrame list);

// These place the frame's tooltip to its right or left with the tops aligned, or directly above it.
inline void ItemTipAtRight(HFrame frame) {
    FrameSetTooltipPlacement(frame, FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, {});
}
inline void ItemTipAtLeft(HFrame frame) {
    FrameSetTooltipPlacement(frame, FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT, {});
}
inline void ItemTipAbove(HFrame frame) {
    FrameSetTooltipPlacement(frame, FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, {});
}

// Handles the mouse in a frame whose item can be dragged: distinguishes clicks from drags, and attaches an image of the
// dragged item to the pointer.
class ItemDragSource {
public:
    ItemDragSource() = default;
    ItemDragSource(const ItemDragSource&) = delete;
    ~ItemDragSource() { EndDrag(); }

    void OnMouseDown(const FrameMouseMsg& mouse) { m_pressPosition = mouse.Point(); }
    bool IsDragStart(const FrameMouseMsg& mouse) const;         // the pointer is far enough from where it was pressed
    bool OnMouseUp(const FrameMouseMsg& mouse);                 // returns true if it was a click
    HFrame BeginDrag(HFrame source, u32 kind, u32 item);        // returns the image, which is as large as a slot
    HFrame BeginDrag(HFrame source, u32 kind, u32 item, FrameSize size);
    bool EndDrag();                                             // returns false if there was no drag

private:
    std::optional<FramePoint> m_pressPosition;
    bool m_isDragging = false;
};
