#include "Base/rtl/SmoothedValue.h"
#include "Engine/Controls/Ctl3dModel.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Item/ItCliEvent.h"
#include "Ui/Game/Book/BkPages.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Item/GmCtlItemImage.h"

#include <bit>

// A book that looks like a device and holds one item at a time. The player drops an item on it, then chooses one of the
// pages for this kind of item.

namespace {

constexpr FrameRect INSETS = {8, 12, 16, 24};
constexpr u32 MODEL_CLEAR_ITEM = 70;              // sent to the layout after the dropped item was dragged away

// The slot for an item, which can be dragged out again. Create parameter: the dropped item, or 0.
class CSlot : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CSlot::OnDragMove>(FRAME_MSG_DRAG_MOVE), On<&CSlot::OnDragEnd>(FRAME_MSG_DRAG_END),
        };
    }

    void OnCreate(FrameArg item) override { m_item = item.U32(); }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {64, 64}; }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            UiDrawImage(frame, content.client, BOOK_FILE_MODEL_SLOT, {64, 64}, 0);
    }
    void OnMouseDown(const FrameMouseMsg& press) override { m_drag.Press(press); }
    void OnMouseUp(const FrameMouseMsg&) override { m_drag.Release(); }
    void OnMouseMove(const FrameMouseMsg& move) override {
        if (!m_drag.Move(move) || !m_item)
            return;
        const ItemImageCreateRecord image = {ITEM_IMAGE_BARE | ITEM_IMAGE_GHOST, 0, m_item};
        FrameAttachToCursor(0, GmCtlItemImageProc, &image, ITEM_SLOT_SIZE,
                            {ITEM_SLOT_SIZE.width / 2, ITEM_SLOT_SIZE.height / 2});
        FrameDragBegin(frame, EvtButtonLeft, 0, GM_DRAG_ITEM, &m_item, sizeof m_item);
    }

    void OnDragMove(const FrameDragMsg& drag) { BookShowDragAnswer(frame, drag); }
    void OnDragEnd(const FrameDragMsg& drag) {
        BookEndDrag(frame);
        if (drag.answer)
            FrameSendMessage(BookStateGet().layout, MODEL_CLEAR_ITEM);
    }

private:
    u32 m_item = 0;
    BookDragStart m_drag;
};

// The page while the book is empty. It asks for an item, then for a page. Create parameter: the dropped item, or 0.
class CChoicePage : public CBookPage {
public:
    void OnCreate(FrameArg dropped) override {
        enum : u32 { DROP_SOMETHING = 72194, CHOOSE = 77603 };
        const BookState& book = BookStateGet();
        SetUp(BOOK_FILE_MODEL_PAGE, INSETS, BOOK_FONT_TITLE);
        SetTitle(book.Name());
        HFrame rows = BookCreateView(frame, CHILD_ROWS, CtlFrameListProc);
        if (dropped) {
            // If the item can fill several pages, the slot and the text are those of the last one.
            const u32 lastPage = ListPagesOfItem(rows, dropped.U32());
            CreateSlot(dropped, lastPage);
            FrameCreate(frame, SIZES, CHILD_TEXT, BookMarkupProc, book.Texts(lastPage).extra);
            FrameCreate(frame, SIZES, CHILD_NOTE, BookMarkupProc, TextEncodeId(CHOOSE));
        } else {
            constexpr u32 examplePage = 1;
            CreateSlot(dropped, examplePage);
            FrameCreate(frame, SIZES, CHILD_TEXT, BookMarkupProc, TextEncodeId(DROP_SOMETHING));
        }
    }

private:
    enum : u32 { CHILD_SLOT = CHILD_DERIVED, CHILD_TEXT, CHILD_NOTE, CHILD_ROWS };

    // Adds a row for each page that the item can fill. Returns the last of these pages, or 1 if there is none.
    static u32 ListPagesOfItem(HFrame rows, u32 item) {
        const BookState& book = BookStateGet();
        const u32 firstPage = book.FindPageOfItem(item);
        const u32 model = book.Entry(firstPage).itemModel;
        u32 lastPage = 1;
        for (u32 page = firstPage; book.HasPage(page); ++page) {
            if (book.Entry(page).itemModel != model)
                continue;
            CtlFrameListAddItem(rows, 0, page, BookTocRowProc, page);
            lastPage = page;
        }
        return lastPage;
    }

    // The slot shows the image of a page. Without an item, the image is grey.
    void CreateSlot(FrameArg dropped, u32 shownPage) const {
        BookImage image = BookGetPageImage(shownPage);
        if (dropped)
            image.isGrey = false;
        const HFrame slot = FrameCreate(frame, 0, CHILD_SLOT, UiCtlInstance<CSlot>, dropped);
        FrameSetRect(FrameCreate(slot, 0, 0, BookImageProc, &image), {6, 0}, ITEM_CELL_SIZE);
    }

    void Arrange(UiPlacer& placer) override {
        ArrangeTitle(placer);
        placer.Place(Child(CHILD_SLOT), UiPlacer::STACK_CENTRED);
        placer.AddGap(MARGINS_BOTTOM, 32);
        placer.AddGap(MARGINS_LEFT, 20);
        placer.AddGap(MARGINS_RIGHT, 10);
        for (u32 id : {CHILD_TEXT, CHILD_NOTE, CHILD_ROWS}) {
            placer.AddGap(MARGINS_TOP, HalfLine());
            placer.Place(Child(id), id == CHILD_ROWS ? FILL : UiPlacer::STACK_WIDE);
        }
    }
};

// The page of the item that is in the book. Create parameter: the page.
class CContentPage : public CBookPage {
public:
    void OnCreate(FrameArg page) override {
        constexpr u32 takeOut = 69950;
        m_page = page.U32();
        SetUp(BOOK_FILE_MODEL_PAGE, INSETS, BOOK_FONT_HEADING);
        SetTitle(BookStateGet().Title(m_page));
        AddButton(CHILD_TAKE_OUT, takeOut);
        if (const char16_t* body = BookStateGet().Texts(m_page).body)
            CtlTextMlSetText(BookCreateView(frame, CHILD_BODY, BookMarkupProc), body);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_TAKE_OUT, CTL_BTN_NOTIFY_CLICK))
            FrameSendMessage(BookStateGet().layout, BOOK_LAYOUT_TAKE_OUT, m_page);
    }

private:
    enum : u32 { CHILD_TAKE_OUT = CHILD_DERIVED, CHILD_BODY };

    void Arrange(UiPlacer& placer) override {
        ArrangeTitle(placer);
        placer.Place(Child(CHILD_TAKE_OUT), MARGINS_BOTTOM | MARGINS_CENTRE | MARGINS_TAKE_HEIGHT);
        placer.Place(Child(CHILD_BODY), FILL);
    }

    u32 m_page = 0;
};

// The page rolls up into the device when an item is put in or taken out, and unrolls again after the server's answer.
class CBookModel : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CBookModel::ClearItem>(BOOK_LAYOUT_OPEN, MODEL_CLEAR_ITEM),
            On<&CBookModel::Refresh>(BOOK_LAYOUT_REFRESH),
            On<&CBookModel::PutIn>(BOOK_LAYOUT_GO_TO, BOOK_LAYOUT_PUT_IN),
            On<&CBookModel::TakeOut>(BOOK_LAYOUT_TAKE_OUT), On<&CBookModel::OnItemLost>(UI_MSG_ITEM_LOST),
            On<&CBookModel::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&CBookModel::OnDrop>(FRAME_MSG_DROP),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr Vec3 camera = {0, 39.5f, 0};
        constexpr Ctl3dModelLight light = {{1, -1, -1}, UI_WHITE, 0.75f, UI_WHITE, 0.1f};
        HFrame model = FrameCreate(frame, FRAME_STYLE_VIEW, CHILD_MODEL, Ctl3dModelProc);
        FrameSetPriority(model, 3);
        FrameSetRect(model, {}, {SIZE.width / 2, SIZE.height});
        FrameSetMouseFlags(model, 0, ~0u);
        Send(CHILD_MODEL, CTL_3D_MODEL_SET_CAMERA, &camera);
        Send(CHILD_MODEL, CTL_3D_MODEL_SET_LIGHT, &light);
        Send(CHILD_MODEL, CTL_3D_MODEL_LOAD, BOOK_FILE_MODEL);
        // The tab is drawn in front of the page, which has priority 0, but behind the model.
        FrameSetPriority(FrameCreate(frame, 0, CHILD_CLOSE, BookTabButtonProc, BOOK_FILE_CLOSE_TAB), 2);
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        FrameAnimateAlpha(frame, FRAME_FADE_FROM_START, 0, 1, 0.5f);
        RegisterMessages({FRAME_MSG_TICK});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = SIZE; }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_CLOSE, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, BOOK_LAYOUT_NOTIFY_CLOSE);
    }
    // Rolls the page up or unrolls it. To change the page, the old one is rolled up until it is nearly hidden. Then the
    // new one is unrolled.
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 almostUnrolled = 0.999f;
        if (m_unrolled.current == m_unrolled.target)
            return;
        m_unrolled.Step(tick.smoothed);
        if (m_unrolled.target == 0 && m_unrolled.current < GetFractionForPageChange()) {
            // Unroll the new page, from a position where a little of it is visible.
            m_unrolled = {.current = ALMOST_ROLLED_UP, .target = 1};
            ShowPage();
        }
        if (m_unrolled.target == 1 && m_unrolled.current > almostUnrolled)
            m_unrolled.Set(1);
        PlacePage();
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0) && BandWidth() > 0)
            BookDraw(frame, {BAND_LEFT, PAGE_BOTTOM, BAND_LEFT + BandWidth(), PAGE_BOTTOM + BOOK_PAGE_SIZE.height},
                     BOOK_FILE_MODEL_BAND, {128, 512}, {128, BOOK_PAGE_SIZE.height});
    }

    void Refresh() {
        if (m_unrolled.target == 1)
            ShowPage();
    }
    void PutIn(u32 page) {
        RollUp();
        BookStateGet().PutIn(page);
    }
    void TakeOut(u32 page) {
        RollUp();
        BookStateGet().TakeOut(page);
    }
    void ClearItem() {
        m_droppedItem = 0;
        Refresh();
    }
    void OnItemLost(const ItemMsg& event) {
        if (event.item == m_droppedItem)
            ClearItem();
    }
    void OnDragOver(const FrameDragMsg& drag) {
        if (drag.kind == GM_DRAG_ITEM && !BookStateGet().filledPages && GetDraggedItem(drag) != m_droppedItem &&
            BookStateGet().FindPageOfItem(GetDraggedItem(drag)))
            *drag.accept = GM_DROP_MOVE;
    }
    void OnDrop(const FrameDragMsg& drag) {
        m_droppedItem = GetDraggedItem(drag);
        Refresh();
    }

private:
    enum : u32 { CHILD_CLOSE, CHILD_MODEL, CHILD_PAGE };
    static constexpr FrameSize SIZE = {512, 490};
    static constexpr f32 BAND_LEFT = 128, PAGE_BOTTOM = 20;
    // The page unrolls during this first part of the animation, and the band behind it during the rest.
    static constexpr f32 PAGE_FRACTION = 0.75f;
    static constexpr f32 ALMOST_ROLLED_UP = 0.1f, COMPLETELY_ROLLED_UP = ALMOST_ROLLED_UP / 20;

    // Returns how little of the old page must be left before the new one replaces it. If the server has refused the
    // request, nothing has changed, and the page rolls up completely before it unrolls again.
    f32 GetFractionForPageChange() const {
        const bool hasChanged = BookStateGet().filledPages != m_previousFilledPages;
        return hasChanged ? ALMOST_ROLLED_UP : COMPLETELY_ROLLED_UP;
    }

    static u32 GetDraggedItem(const FrameDragMsg& drag) { return *static_cast<const u32*>(drag.payload); }
    f32 BandWidth() const {
        return std::round(std::max(m_unrolled.current - PAGE_FRACTION, 0.f) / (1 - PAGE_FRACTION) * 128);
    }

    void ShowPage() {
        const u32 page = u32(std::bit_width(BookStateGet().filledPages));         // the last filled page, or 0
        HFrame oldPage = Child(CHILD_PAGE);
        BookCreateHolder(frame, CHILD_PAGE, page ? UiCtlInstance<CContentPage> : UiCtlInstance<CChoicePage>,
                         page ? page : m_droppedItem);
        FrameDestroy(oldPage);
        PlacePage();
    }

    void PlacePage() {
        const f32 left = BAND_LEFT + BandWidth();
        const f32 width = std::round(std::min(m_unrolled.current / PAGE_FRACTION, 1.f) * BOOK_PAGE_SIZE.width);
        FrameSetRect(Child(CHILD_PAGE), {left, PAGE_BOTTOM}, {width, BOOK_PAGE_SIZE.height});
        FrameSetContentOffset(Child(CHILD_PAGE), {width - BOOK_PAGE_SIZE.width, 0});
        FrameSetRect(Child(CHILD_CLOSE), {left + width - 11, 400}, BOOK_TAB_SIZE);
        FrameInvalidate(frame);
    }

    void RollUp() {
        constexpr Ctl3dModelAnimation working = {4, 0x30502BC2};
        Send(CHILD_MODEL, CTL_3D_MODEL_PLAY, &working);
        Enable(CHILD_PAGE, false);
        m_unrolled.target = 0;
        m_previousFilledPages = BookStateGet().filledPages;
        m_droppedItem = 0;
    }

    SmoothedValue<f32> m_unrolled = {1, 1, 1};    // 0: rolled up
    u32 m_droppedItem = 0;
    u32 m_previousFilledPages = 0;
};

}  // namespace

intptr_t BookModelProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CBookModel>(msg, a, b); }
