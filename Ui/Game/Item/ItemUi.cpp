/*
 * Gives the item windows shared helpers for sounds, number spinners, row layouts and dragging. The
 * layout helpers work through a UiPlacer, and one routine serves both measuring and placing a row.
 * ItemDragSource keeps two pieces of state, the point of the press and whether a drag is running.
 * A window passes it the press, asks on movement whether a drag has started, then calls BeginDrag,
 * and EndDrag when the drag is over.
 */
#include "Ui/Game/Item/ItemUi.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlScroll.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiSkin.h"

namespace {

// Both callbacks below use this one walk over the children, so the measured size and the final
// layout follow the same rules.
FrameSize ArrangeRow(HFrame list, FrameSize availableSize, bool isMeasuring) {
    UiPlacer placer(availableSize, isMeasuring);
    CtlForEachChild(list, [&](HFrame item) { placer.Place(item, MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH); });
    return placer.totalSize;
}
void LayOutRow(HFrame list, FrameSize size) { ArrangeRow(list, size, false); }
FrameSize MeasureRow(HFrame list, FrameSize available) { return ArrangeRow(list, available, true); }

}  // namespace

void ItemPlaySound(u32 file) { UiPlaySound(FileIdToName(file), false); }

HFrame ItemAddSpinner(HFrame parent, u32 childId, const char16_t* name) {
    HFrame spinner = FrameCreate(parent, CTL_SCROLL_SPINNER, childId, UiScrollProc, {}, name);
    constexpr CtlRange upAndDown = {0, 1};
    FrameSendMessage(spinner, CTL_SCROLL_SET_RANGE, &upAndDown);
    return spinner;
}

// The sign is opposite to the scroll direction: a step back gives 1 and a step forward gives -1.
s32 ItemSpinnerStep(const FrameNotify& notify) {
    return notify.code == CTL_SCROLL_NOTIFY_BACK ? 1 : notify.code == CTL_SCROLL_NOTIFY_FORWARD ? -1 : 0;
}

void ItemEditSetNumber(HFrame edit, u32 number) {
    // The largest u32, 4294967295, needs ten digits and a terminator, so 16 characters are enough.
    char16_t text[16];
    StrPrintfW(text, std::size(text), u"%u", number);
    if (CtlEditGetText(edit) != text)
        CtlEditSetText(edit, text);
}

u32 ItemEditGetNumber(HFrame edit) { return StrParseUintW(CtlEditGetText(edit).c_str(), nullptr, 10); }

// Places the image at the left and the two labels to the right of it, and then moves `placer` below them. The labels
// are placed with a copy of `placer`, so `placer.totalSize` has to be updated separately.
void ItemArrangeImageRow(UiPlacer& placer, HFrame image, FrameSize size, HFrame name, HFrame description, f32 gap) {
    UiPlacer textPlacer = placer;
    textPlacer.Place(image, MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH,
                     {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, size.width, size.height});
    textPlacer.AddGap(MARGINS_LEFT, gap);
    textPlacer.totalSize = {};                      // from here on, only measures the labels
    textPlacer.Place(name, UiPlacer::STACK);
    textPlacer.AddGap(MARGINS_TOP, gap);
    textPlacer.Place(description, UiPlacer::STACK);
    const FrameSize textSize = textPlacer.totalSize;
    // With a left edge of 10, an image 64 wide, a gap of 8 and labels 100 wide, this is 182.
    const f32 rowRight = placer.remaining.left + size.width + gap + textSize.width;
    placer.totalSize.width = std::max(placer.totalSize.width, rowRight);     // measured from the page's left edge
    placer.AddGap(MARGINS_TOP, std::max(size.height, textSize.height));
}

void ItemListArrangeAsRow(HFrame list) {
    FrameSendMessage(list, CTL_FRAME_LIST_SET_LAYOUT, CtlFromFunction(LayOutRow));
    FrameSendMessage(list, CTL_FRAME_LIST_SET_MEASURE, CtlFromFunction(MeasureRow));
}

bool ItemDragSource::IsDragStart(const FrameMouseMsg& mouse) const {
    constexpr f32 minDistance = 3;
    // Compares squares, so no root is needed: a move by (2, 2) gives 8, below 9, and is no drag
    // yet, while (3, 0) gives 9 and is one. Without a press the result is false.
    return m_pressPosition && Vec2LengthSq(mouse.Point() - *m_pressPosition) >= minDistance * minDistance;
}

bool ItemDragSource::OnMouseUp(const FrameMouseMsg& mouse) {
    if (mouse.button != EvtButtonLeft)
        return false;
    const bool wasPressed = m_pressPosition.has_value();
    // Forgets the press even if the button is released outside. BeginDrag clears it too, so the
    // release that follows a drag doesn't count as a click.
    m_pressPosition.reset();
    return wasPressed && mouse.inside;
}

HFrame ItemDragSource::BeginDrag(HFrame source, u32 kind, u32 item) {
    return BeginDrag(source, kind, item, ITEM_SLOT_SIZE);
}

HFrame ItemDragSource::BeginDrag(HFrame source, u32 kind, u32 item, FrameSize size) {
    m_pressPosition.reset();
    const ItemImageCreateRecord image = {ITEM_IMAGE_BARE | ITEM_IMAGE_GHOST | ITEM_IMAGE_COUNT, 0, item};
    GmItemBeginDrag(source, 0, kind, item);         // ends any other drag, which removes its image from the pointer
    // Set only after the call above, so that ending an earlier drag of this same object can't
    // clear the flag for the new one.
    m_isDragging = true;
    return FrameAttachToCursor(0, GmCtlItemImageProc, &image, size, {size.width / 2, size.height / 2});
}

// The destructor calls this as well. The flag keeps an object that isn't dragging from detaching
// an image that another one has attached to the pointer.
bool ItemDragSource::EndDrag() {
    if (!m_isDragging)
        return false;
    m_isDragging = false;
    FrameDetachFromCursor();
    return true;
}
