/*
 * Shows a book as a case with one slot for each page after the contents. The grid creates the
 * slots from the book state and passes each refresh on to them; each slot then reads the state
 * itself. Items are put in through the grid, where the dragged item decides the page and the slot
 * under the mouse does not matter. Taking out starts in a slot, which offers its page as a
 * GM_DRAG_BOOK_PAGE drag.
 */
#include "Engine/Frame/FrTip.h"
#include "Item/ItCliName.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Book/BkPages.h"
#include "Ui/Game/Book/Book.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/UiSkin.h"

// A case with a slot for each page. Items can be dropped into the slots and dragged out of them.

namespace {

constexpr f32 SLOT_SIDE = 64, CASE_SIDE = 256;

// A slot, whose child id is its page.
class CSlot : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CSlot::Refresh>(BOOK_PAGE_REFRESH), On<&CSlot::OnDragMove>(FRAME_MSG_DRAG_MOVE),
            On<&CSlot::OnDragEnd>(FRAME_MSG_DRAG_END),
        };
    }

    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            UiDrawImage(frame, content.client, BOOK_FILE_GRID_SLOT, {64, 64}, 0);
    }
    void OnMouseDown(const FrameMouseMsg& press) override { m_drag.Press(press); }
    void OnMouseUp(const FrameMouseMsg&) override { m_drag.Release(); }
    void OnMouseMove(const FrameMouseMsg& move) override {
        const BookState& book = BookStateGet();
        // Move() is evaluated first, so it sees each movement, even over an empty slot. The flags
        // of the entry are read only if the page is filled.
        if (!m_drag.Move(move) || !book.IsFilled(Page()) || !(book.Entry(Page()).flags & BOOK_ITEM_REMOVABLE))
            return;
        const BookImage image = BookGetPageImage(Page());
        // Page 1 becomes pageIndex 0. The subtraction cannot wrap, because page 0 has no slot.
        const BookPageDrag payload = {book.item, Page() - 1};
        FrameAttachToCursor(0, BookImageProc, &image, {SLOT_SIDE, SLOT_SIDE}, {SLOT_SIDE / 2, SLOT_SIDE / 2});
        FrameDragBegin(frame, EvtButtonLeft, 0, GM_DRAG_BOOK_PAGE, &payload, sizeof payload);
    }

    // Shows the image of the page. The tooltip names its content, or an item that the player can put in.
    void Refresh() {
        const BookState& book = BookStateGet();
        const BookImage image = BookGetPageImage(Page());
        // The new image gets the same child id, 0, so the old one must be looked up before
        // FrameCreate().
        HFrame oldImage = Child(0);                 // destroyed last, so that a texture that both use stays loaded
        FrameCreate(frame, FRAME_STYLE_FILL, 0, BookImageProc, &image);
        FrameDestroy(oldImage);
        const u32 carriedItem = book.FindItemOfPage(Page());
        const char16_t* tip = nullptr;
        if (book.IsFilled(Page()))
            tip = book.Title(Page());
        else if (carriedItem)
            tip = ItCliGetItemNameEx(carriedItem, 0).name;
        // The tooltip has to be cleared explicitly. Otherwise a page that was taken out would
        // leave its title on the empty slot.
        if (tip)
            UiTipSetText(frame, tip);
        else
            FrameClearTooltip(frame);
    }
    void OnDragMove(const FrameDragMsg& drag) { BookShowDragAnswer(frame, drag); }
    void OnDragEnd() { BookEndDrag(frame); }

private:
    u32 Page() const { return FrameGetChildId(frame); }
    BookDragStart m_drag;
};

class CSlotGrid : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CSlotGrid::Refresh>(BOOK_LAYOUT_OPEN, BOOK_LAYOUT_REFRESH),
            On<&CSlotGrid::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&CSlotGrid::OnDrop>(FRAME_MSG_DROP),
        };
    }

    // The grid is centred in the case. Its rows go down from the first slot, at the upper left.
    void OnCreate(FrameArg) override {
        constexpr u32 columnCount = 3;
        const u32 slotCount = BookStateGet().PageCount() - 1;       // page 0 has no slot
        const u32 rowCount = (slotCount + columnCount - 1) / columnCount;
        // For example, 7 slots need (7 + 2) / 3 = 3 rows. The first slot is then at {(256 - 192) /
        // 2, (256 + 192) / 2 - 64} = {32, 160}. As y grows upwards, the rows are at 160, 96 and
        // 32, which leaves 32 free on each side.
        const Vec2 firstPosition = {(CASE_SIDE - columnCount * SLOT_SIDE) / 2,
                                    (CASE_SIDE + f32(rowCount) * SLOT_SIDE) / 2 - SLOT_SIDE};
        // Slots are created only here, and a refresh does not add or remove any. So the number of
        // pages must stay the same while this frame exists.
        for (u32 i = 0; i < slotCount; ++i) {
            const u32 page = i + 1, column = i % columnCount, row = i / columnCount;
            const Vec2 offset = Vec2{f32(column), -f32(row)} * SLOT_SIDE;
            FrameSetRect(FrameCreate(frame, 0, page, UiCtlInstance<CSlot>), firstPosition + offset,
                         {SLOT_SIDE, SLOT_SIDE});
        }
        FrameAddProc(frame, UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_TITLE);
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {CASE_SIDE, CASE_SIDE}; }
    void OnQueryClose(u32& refuse) override {
        refuse = true;                            // the parent closes the whole window instead
        FrameNotifyParent(frame, BOOK_LAYOUT_NOTIFY_CLOSE);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 4;
        // The image covers the full width of the texture but only half of its height.
        if (UiIsBuilding(content, layer))
            FrameAddImageQuad(frame, content.client, m_background.get(), {1, 0.5f}, {}, layer);
    }

    // The slots have no image or tooltip of their own until this has run for the first time, at
    // BOOK_LAYOUT_OPEN.
    void Refresh() {
        FrameSetTitle(frame, BookStateGet().Name());
        for (u32 page = 1; BookStateGet().HasPage(page); ++page)
            Send(page, BOOK_PAGE_REFRESH);
    }
    // Accepts an item only if the book has a page for it and that page is still empty.
    void OnDragOver(const FrameDragMsg& drag) {
        const u32 page = FindPageOfDrag(drag);
        *drag.accept = page && !BookStateGet().IsFilled(page) ? GM_DROP_MOVE : GM_DROP_REFUSE;
    }
    // The page is looked up again from the payload, since OnDragOver() keeps nothing.
    void OnDrop(const FrameDragMsg& drag) { BookStateGet().PutIn(FindPageOfDrag(drag)); }

private:
    // Returns 0 for "no page", which is free for this because the contents are never a target. The
    // kind must be tested before the cast: a page dragged out of a slot, for instance, carries a
    // BookPageDrag and not an item id.
    static u32 FindPageOfDrag(const FrameDragMsg& drag) {
        return drag.kind == GM_DRAG_ITEM ? BookStateGet().FindPageOfItem(*static_cast<const u32*>(drag.payload)) : 0;
    }
    const UiMaterial m_background = UiMaterialFromFile(BOOK_FILE_GRID);
};

}  // namespace

intptr_t BookSlotGridProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSlotGrid>(msg, a, b); }
