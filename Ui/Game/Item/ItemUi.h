#pragma once
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Frame/FrTip.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Item/ItCliName.h"
#include "Ui/Game/Item/ItemArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"

// Small pieces that the item and vendor windows are made of.

constexpr u32 ITEM_TEXT_SHADOW = 0x10;              // font effect
constexpr u32 ITEM_STYLE_PROMPT = FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW;

inline const char16_t* ItemTextWith(u32 text, const char16_t* coded) {
    return TextEncodeIdArgs(text, {{TextCoded1, coded}});
}
void ItemPlaySound(u32 file);

// An edit box for a number has two arrows beside it.
HFrame ItemAddSpinner(HFrame parent, u32 childId, const char16_t* name);
s32  ItemSpinnerStep(const FrameNotify& notify);    // 1, -1, or 0 for any other notification
void ItemEditSetNumber(HFrame edit, u32 number);    // the caret stays where that is there already
u32  ItemEditGetNumber(HFrame edit);

constexpr UiSheet ITEM_SHEET_MATERIALS = {ITEM_FILE_MATERIALS, {128, 128}, {16, 16}};

// A picture with a name and a description beside it, below what was placed last.
void ItemArrangeBeside(UiPlacer& placer, HFrame image, FrameSize size, HFrame name, HFrame description, f32 gap);

// Makes a frame list one row, from the left.
void ItemListMakeRow(HFrame list);

// Where a tooltip stands: beside its owner, hanging down from its top or standing on it.
inline void ItemTipAtRight(HFrame frame) {
    FrameSetTooltipPlacement(frame, FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, {});
}
inline void ItemTipAtLeft(HFrame frame) {
    FrameSetTooltipPlacement(frame, FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT, {});
}
inline void ItemTipAbove(HFrame frame) {
    FrameSetTooltipPlacement(frame, FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, {});
}

// Of a frame that an item can be pulled out of: tells a click from a drag, and carries the item's picture.
class ItemPull {
public:
    ItemPull() = default;
    ItemPull(const ItemPull&) = delete;
    ~ItemPull() { End(); }

    void Press(const FrameMouseMsg& press) { m_press = press.Point(); }
    bool IsPulled(const FrameMouseMsg& move) const;             // far enough for a drag
    bool Release(const FrameMouseMsg& release);                 // whether it was a click
    HFrame Begin(HFrame source, u32 kind, u32 item);            // the picture, as large as in a slot
    HFrame Begin(HFrame source, u32 kind, u32 item, FrameSize size);
    bool End();                                                 // false: nothing was carried

private:
    std::optional<FramePoint> m_press;
    bool m_isCarrying = false;
};
