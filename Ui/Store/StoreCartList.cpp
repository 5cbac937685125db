#include "Base/rtl/SmoothedValue.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/MsCliEvent.h"
#include "Ui/Store/StoreControls.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiCtlHelpers.h"

// The cart as the player sees it, and the bar that it slides out of.

namespace {

constexpr u32 TEXT_CHECKOUT = 38536;

// Follows the line of the entry that is its create parameter, and goes with it.
class CRow : public CStorePage {
public:
    void OnCreate(FrameArg param) override {
        enum : u32 { QUANTITY = 34888, REMOVE = 40824 };
        m_entry = param.U32();
        AddImage(CHILD_COVER, {});
        AddSeparator(CHILD_SEPARATOR);
        AddText(CHILD_NAME, nullptr, SIZES);
        AddLabel(CHILD_QUANTITY_LABEL, QUANTITY, UI_FONT_FAINT);
        UiEditTakesNumber(AddFilteredEdit(CHILD_QUANTITY, 3, STORE_DIGITS));
        AddMarkup(CHILD_PRICE, nullptr);
        FrameCreate(frame, SIZES, CHILD_REMOVE, CtlTextBtnProc, TextEncodeId(REMOVE));
        Send(CHILD_REMOVE, CTL_TEXT_BTN_SET_COLOR, &UI_COLOR_GREY);
        Send(CHILD_REMOVE, CTL_TEXT_BTN_SET_HOVER_COLOR, &UI_COLOR_WARNING);
        Update();
        FrameAnimateAlpha(frame, FRAME_FADE_FROM_START, 0, 1, STORE_FADE_SECONDS);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (m_entry == STORE_NO_ENTRY)
            return;
        if (notify.childId == CHILD_QUANTITY && notify.code == CTL_EDIT_NOTIFY_CHANGED) {
            StoreGetCart().SetQuantity(m_entry, Typed());
        } else if (notify.childId == CHILD_REMOVE && notify.code == CTL_TEXT_BTN_NOTIFY_CLICK) {
            StoreClickSound();
            StoreGetCart().Remove(m_entry);
        }
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {measure.width, COVER + SEPARATOR}; }

    void Update() {
        if (m_entry == STORE_NO_ENTRY)
            return;
        constexpr GrColor none = 0xFFFF0000;
        const StoreCart& cart = StoreGetCart();
        if (!cart.Has(m_entry)) {
            m_entry = STORE_NO_ENTRY;
            FrameEnable(frame, false);
            return FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, STORE_FADE_SECONDS);
        }
        const u32 quantity = cart.Quantity(m_entry);
        if (Typed() != quantity)
            CtlEditSetText(Child(CHILD_QUANTITY), StrFormatW(u"%u", quantity).c_str());
        StoreSetPicture(Child(CHILD_COVER), StoreCover(m_entry, COVER));
        CtlTextSetText(Child(CHILD_NAME), TextEncodeId(ConstStoreGetItem(m_entry).name));
        UiStyleText(Child(CHILD_NAME), UI_FONT_EMPHASIS, quantity ? UI_COLOR_TEXT : none);
        CtlTextMlSetText(Child(CHILD_PRICE), StorePriceText(cart.LinePrice(m_entry)));
    }
    void OnReplaced(FrameArg a, FrameArg b) {
        if (a.U32() != m_entry)
            return;
        m_entry = b.U32();
        Update();
    }
    static constexpr UiMessage<CRow> MESSAGES[] = {
        {STORE_MSG_CART_ADDED, &CRow::Update},    {STORE_MSG_CART_REMOVED, &CRow::Update},
        {STORE_MSG_CART_QUANTITY, &CRow::Update}, {STORE_MSG_ENTRY_REPLACED, &CRow::OnReplaced},
        {STORE_MSG_TERMS_CHANGED, &CRow::Update}, {UI_MSG_ACCOUNT_CAMPAIGNS, &CRow::Update},
    };

private:
    enum : u32 {
        CHILD_COVER, CHILD_NAME, CHILD_QUANTITY_LABEL, CHILD_QUANTITY, CHILD_PRICE, CHILD_REMOVE, CHILD_SEPARATOR,
    };
    static constexpr f32 COVER = 52, SEPARATOR = 16;
    u32 m_entry = STORE_NO_ENTRY;

    u32 Typed() const { return StrParseUintW(CtlEditGetText(Child(CHILD_QUANTITY)).c_str()); }
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_RIGHT, STORE_GAP);
        placer.Place(Child(CHILD_SEPARATOR), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT);
        placer.AddGap(MARGINS_LEFT, COVER + STORE_GAP - placer.Place(Child(CHILD_COVER), UiPlacer::ROW).width);
        UiPlacer upper = placer;
        upper.AddGap(MARGINS_BOTTOM, COVER / 2);
        upper.Place(Child(CHILD_PRICE), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
        upper.Place(Child(CHILD_NAME), UiPlacer::ROW);
        placer.AddGap(MARGINS_TOP, COVER / 2);
        placer.Place(Child(CHILD_QUANTITY_LABEL), UiPlacer::ROW);
        placer.AddGap(MARGINS_LEFT, STORE_GAP);
        placer.Place(Child(CHILD_QUANTITY), UiPlacer::ROW, {MARGINS_WIDTH_EXACT, 40});
        placer.Place(Child(CHILD_REMOVE), MARGINS_RIGHT | MARGINS_CENTRE);
    }
};

class CList : public CStorePage {
public:
    enum : u32 { NOTIFY_CHECKOUT = 65, NOTIFY_CLOSE = 66 };

    void OnCreate(FrameArg) override {
        constexpr u32 close = 40;
        m_list = AddList(CHILD_VIEW);
        if (!FrameTestStyle(frame, STORE_CART_LIST_ONLY)) {
            AddButton(CHILD_CHECKOUT, TEXT_CHECKOUT);
            AddButton(CHILD_CLOSE, close);
        }
        for (const StoreCart::Line& line : StoreGetCart().Lines())
            OnAdded(line.entry, {});
        OnChanged({}, {});
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_VIEW || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        StoreClickSound();
        FrameNotifyParent(frame, notify.childId == CHILD_CHECKOUT ? NOTIFY_CHECKOUT : NOTIFY_CLOSE);
    }

    intptr_t OnAdded(FrameArg a, FrameArg) {
        CtlFrameListAddItem(m_list, 0, m_nextId++, UiCtlInstance<CRow>, a);
        return OnChanged({}, {});
    }
    intptr_t OnChanged(FrameArg, FrameArg) {
        if (Child(CHILD_CHECKOUT))
            Enable(CHILD_CHECKOUT, StoreGetCart().IsReady());
        return 0;
    }
    static constexpr UiMessage<CList> MESSAGES[] = {{STORE_MSG_CART_ADDED, &CList::OnAdded},
                                                    {STORE_MSG_CART_REMOVED, &CList::OnChanged},
                                                    {STORE_MSG_CART_QUANTITY, &CList::OnChanged}};

private:
    enum : u32 { CHILD_VIEW, CHILD_CHECKOUT, CHILD_CLOSE };
    HFrame m_list = 0;
    u32 m_nextId = 0;

    void Arrange(UiPlacer& placer) override {
        if (Child(CHILD_CHECKOUT)) {
            placer.PlaceButtons({Child(CHILD_CHECKOUT), Child(CHILD_CLOSE)}, 100);
            placer.AddGap(MARGINS_BOTTOM, STORE_GAP);
        }
        placer.Place(Child(CHILD_VIEW), UI_LAYOUT_FILL);
    }
};

// Its frame has room for the open cart, and lets the mouse through.
class CNavBar : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { CART = 32947, LEAVE = 38551 };
        UiIgnoreMouse(frame);
        StoreTabCreate(frame, CHILD_CART, STORE_FILE_TAB_CART, CART);
        FrameEnable(StoreTabCreate(frame, CHILD_CHECKOUT, STORE_FILE_TAB_CHECKOUT, TEXT_CHECKOUT), false);
        StoreTabCreate(frame, CHILD_LEAVE, STORE_FILE_TAB_LEAVE, LEAVE);
        FrameAddProc(FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_LIST, StoreCartListProc), StoreBorderProc,
                     STORE_BORDER_OF_CART);
        RegisterMessages({FRAME_MSG_TICK});
    }
    void OnShow(bool) override { m_openness.Set(0); }
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr FrameSize panel = {375, 370};
        constexpr f32 seen = 0.4f;
        m_openness.Step(tick.smoothed);
        const FrameSize size = FrameGetGeometry(frame).size;
        const f32 height = std::round(panel.height * std::max(m_openness.current, seen));
        FrameShow(Child(CHILD_LIST), m_openness.current > seen);
        FrameSetAlpha(Child(CHILD_LIST), std::clamp(2 * (m_openness.current - seen) / (1 - seen), 0.f, 1.f));
        FrameSetRect(Child(CHILD_LIST), {size.width - panel.width, size.height - BAR_HEIGHT - STORE_GAP - height},
                     {panel.width, height});
    }
    void OnChildNotify(const FrameNotify& notify) override {
        const bool isClick = notify.childId != CHILD_LIST && notify.code == CTL_BTN_NOTIFY_CLICK;
        if (notify.code == CList::NOTIFY_CLOSE || (isClick && notify.childId == CHILD_CART))
            m_openness.target = isClick ? 1 - m_openness.target : 0;
        else if (notify.code == CList::NOTIFY_CHECKOUT || (isClick && notify.childId == CHILD_CHECKOUT))
            FrameNotifyParent(frame, STORE_BAR_NOTIFY_CHECKOUT);
        else if (isClick)
            FrameNotifyParent(frame, STORE_BAR_NOTIFY_LEAVE);
    }

    intptr_t GetCartButton(FrameArg, FrameArg) { return Child(CHILD_CART); }
    intptr_t OnLines(FrameArg, FrameArg) {
        m_openness.target = !StoreGetCart().Lines().empty();
        return OnQuantity({}, {});
    }
    intptr_t OnQuantity(FrameArg, FrameArg) {
        Enable(CHILD_CHECKOUT, StoreGetCart().IsReady());
        return Send(CHILD_CART, STORE_TAB_SET_PULSE, StoreGetCart().IsReady());
    }
    static constexpr UiMessage<CNavBar> MESSAGES[] = {
        {STORE_BAR_GET_CART_BUTTON, &CNavBar::GetCartButton}, {STORE_MSG_CART_ADDED, &CNavBar::OnLines},
        {STORE_MSG_CART_REMOVED, &CNavBar::OnLines},          {STORE_MSG_CART_QUANTITY, &CNavBar::OnQuantity},
    };

private:
    enum : u32 { CHILD_CART, CHILD_CHECKOUT, CHILD_LEAVE, CHILD_LIST };
    static constexpr f32 BAR_HEIGHT = 56;
    SmoothedValue<f32> m_openness = {0.25f};

    void Arrange(UiPlacer& placer) override {
        placer.remaining.bottom = placer.remaining.top - BAR_HEIGHT;
        for (u32 id : {CHILD_LEAVE, CHILD_CART, CHILD_CHECKOUT}) {
            placer.Place(Child(id), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
            placer.AddGap(MARGINS_RIGHT, 3 * STORE_GAP);
        }
    }
};

}  // namespace

intptr_t StoreCartListProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CList>(msg, a, b); }
intptr_t StoreNavBarProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CNavBar>(msg, a, b); }
