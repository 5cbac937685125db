#include "Engine/Frame/FrTip.h"
#include "Item/ItCliName.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Book/BkPages.h"
#include "Ui/Game/Book/Book.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/UiSkin.h"

// A case with a slot for each page, into which items are dropped and out of which they are dragged.

namespace {

constexpr f32 SLOT = 64, CASE = 256;

// Its child id is its page.
class CSlot : public CUiPage {
public:
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            UiDrawImage(frame, content.client, BOOK_FILE_GRID_SLOT, {64, 64}, 0);
    }
    void OnMouseDown(const FrameMouseMsg& press) override { m_drag.Press(press); }
    void OnMouseUp(const FrameMouseMsg&) override { m_drag.Release(); }
    void OnMouseMove(const FrameMouseMsg& move) override {
        const BookState& book = BookStateGet();
        if (!m_drag.Move(move) || !book.IsFilled(Page()) || !(book.Entry(Page()).flags & BOOK_ITEM_TAKES_BACK))
            return;
        const BookPicture picture = BookGetPagePicture(Page());
        const BookPageDrag payload = {book.item, Page() - 1};
        FrameAttachToCursor(0, BookPictureProc, &picture, {SLOT, SLOT}, {SLOT / 2, SLOT / 2});
        FrameDragBegin(frame, EvtButtonLeft, 0, GM_DRAG_BOOK_PAGE, &payload, sizeof payload);
    }

    void Refresh() {
        const BookState& book = BookStateGet();
        const BookPicture picture = BookGetPagePicture(Page());
        HFrame old = Child(0);
        FrameCreate(frame, FRAME_STYLE_FILL, 0, BookPictureProc, &picture);
        FrameDestroy(old);
        const u32 carried = book.FindItemOfPage(Page());
        if (const char16_t* tip = book.IsFilled(Page()) ? book.Title(Page())
                                  : carried             ? ItCliGetItemNameEx(carried, 0).name
                                                        : nullptr)
            UiTipSetText(frame, tip);
        else
            FrameClearTooltip(frame);
    }
    void OnDragMove(FrameArg a) { BookShowDragAnswer(frame, a.Ref<FrameDragMsg>()); }
    void OnDragEnd() { BookEndDrag(frame); }
    static constexpr UiMessage<CSlot> MESSAGES[] = {{BOOK_PAGE_REFRESH, &CSlot::Refresh},
                                                    {FRAME_MSG_DRAG_MOVE, &CSlot::OnDragMove},
                                                    {FRAME_MSG_DRAG_END, &CSlot::OnDragEnd}};

private:
    u32 Page() const { return FrameGetChildId(frame); }
    BookDragStart m_drag;
};
intptr_t SlotProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSlot>(msg, a, b); }

class CSlotGrid : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 columns = 3;
        const u32 slots = BookStateGet().PageCount() - 1, rows = (slots + columns - 1) / columns;
        const Vec2 first = {(CASE - columns * SLOT) / 2, (CASE + f32(rows) * SLOT) / 2 - SLOT};
        for (u32 i = 0; i < slots; ++i)
            FrameSetRect(FrameCreate(frame, 0, i + 1, SlotProc),
                         first + Vec2{f32(i % columns), -f32(i / columns)} * SLOT, {SLOT, SLOT});
        FrameAddProc(frame, UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_TITLE);
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {CASE, CASE}; }
    void OnQueryClose(u32& refuse) override {
        refuse = true;                            // the whole window goes instead
        FrameNotifyParent(frame, BOOK_LAYOUT_NOTIFY_CLOSE);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 4;
        if (UiIsBuilding(content, layer))
            FrameAddImageQuad(frame, content.client, m_ground.get(), {1, 0.5f}, {}, layer);
    }

    void Refresh() {
        FrameSetTitle(frame, BookStateGet().Name());
        for (u32 page = 1; BookStateGet().HasPage(page); ++page)
            Send(page, BOOK_PAGE_REFRESH);
    }
    void OnDragOver(FrameArg a) {
        const u32 page = PageOf(a.Ref<FrameDragMsg>());
        *a.Ref<FrameDragMsg>().accept = page && !BookStateGet().IsFilled(page) ? GM_DROP_MOVE : GM_DROP_REFUSE;
    }
    void OnDrop(FrameArg a) { BookStateGet().PutIn(PageOf(a.Ref<FrameDragMsg>())); }
    static constexpr UiMessage<CSlotGrid> MESSAGES[] = {
        {BOOK_LAYOUT_OPEN, &CSlotGrid::Refresh}, {BOOK_LAYOUT_REFRESH, &CSlotGrid::Refresh},
        {FRAME_MSG_DRAG_OVER, &CSlotGrid::OnDragOver}, {FRAME_MSG_DROP, &CSlotGrid::OnDrop}};

private:
    static u32 PageOf(const FrameDragMsg& drag) {
        return drag.kind == GM_DRAG_ITEM ? BookStateGet().FindPageOfItem(*static_cast<const u32*>(drag.payload)) : 0;
    }
    const UiMaterial m_ground = UiMaterialFromFile(BOOK_FILE_GRID);
};

}  // namespace

intptr_t BookSlotGridProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSlotGrid>(msg, a, b); }
