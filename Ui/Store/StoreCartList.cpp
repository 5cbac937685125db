/*
 * Shows the lines of the cart, and the bar whose button opens them. None of these frames keeps a
 * copy of the cart: a message of the store makes them read StoreGetCart() again, and what the
 * player does in a row is written to the cart first. Button clicks travel upwards as
 * notifications, from the list to the bar and from there to the store's window. The checkout page
 * uses the same list with STORE_CART_LIST_ONLY, which leaves out the buttons.
 */
#include "Base/rtl/SmoothedValue.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/MsCliEvent.h"
#include "Ui/Store/StoreControls.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiCtlHelpers.h"

// The list of what is in the cart, and the bar at the top of the store with the button that opens the cart.

namespace {

constexpr u32 TEXT_CHECKOUT = 38536;

// A line of the cart. Create parameter: its entry. The row fades out when the line is removed.
class CRow : public CStorePage {
public:
    // Update takes no argument and reads the whole line again, so a row reacts to messages about
    // other entries too.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CRow::Update>(STORE_MSG_CART_ADDED, STORE_MSG_CART_REMOVED, STORE_MSG_CART_QUANTITY,
                              STORE_MSG_TERMS_CHANGED, UI_MSG_ACCOUNT_CAMPAIGNS),
            On<&CRow::OnReplaced>(STORE_MSG_ENTRY_REPLACED),
        };
    }

    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_QUANTITY = 34888, TEXT_REMOVE = 40824 };
        m_entry = param.U32();
        AddImage(CHILD_COVER, {});
        AddSeparator(CHILD_SEPARATOR);
        AddText(CHILD_NAME, nullptr);
        AddLabel(CHILD_QUANTITY_LABEL, TEXT_QUANTITY, UI_FONT_FAINT);
        // The capacity of 3 includes the terminator, like codeDigits + 1 on the checkout page, so
        // two digits fit and 99 is the highest quantity.
        UiEditAcceptOnlyDigits(AddFilteredEdit(CHILD_QUANTITY, 3, STORE_FILTER_DIGITS));
        AddMarkup(CHILD_PRICE, nullptr);
        FrameCreate(frame, SIZES, CHILD_REMOVE, CtlTextBtnProc, TextEncodeId(TEXT_REMOVE));
        Send(CHILD_REMOVE, CTL_TEXT_BTN_SET_COLOR, &UI_COLOR_GREY);
        Send(CHILD_REMOVE, CTL_TEXT_BTN_SET_HOVER_COLOR, &UI_COLOR_WARNING);
        // Update writes to the children, so it has to come after they are created.
        Update();
        FrameAnimateAlpha(frame, FRAME_FADE_FROM_START, 0, 1, STORE_FADE_SECONDS);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // The row is fading out and no longer stands for a line of the cart.
        if (m_entry == STORE_NO_ENTRY)
            return;
        if (notify.Is(CHILD_QUANTITY, CTL_EDIT_NOTIFY_CHANGED)) {
            // The cart may reduce the number. Update then finds that the typed quantity differs
            // from the cart's and writes the permitted one into the field.
            StoreGetCart().SetQuantity(m_entry, GetTypedQuantity());
        } else if (notify.Is(CHILD_REMOVE, CTL_TEXT_BTN_NOTIFY_CLICK)) {
            StoreClickSound();
            StoreGetCart().Remove(m_entry);
        }
    }
    // The height is 52 + 16 = 68 however long the name is. Arrange divides the same COVER_SIZE
    // into two halves, so the two must agree.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, COVER_SIZE + SEPARATOR_HEIGHT};
    }

    // Shows the current state of the line. If it was removed from the cart, the row fades out.
    void Update() {
        if (m_entry == STORE_NO_ENTRY)
            return;
        constexpr GrColor zeroQuantityColor = 0xFFFF0000;
        const StoreCart& cart = StoreGetCart();
        if (!cart.Has(m_entry)) {
            // Forgetting the entry first makes the row ignore later messages and input, and keeps
            // a second fade from starting. If the entry is added again during the fade, the list
            // creates another row for it.
            m_entry = STORE_NO_ENTRY;
            FrameEnable(frame, false);
            return FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, STORE_FADE_SECONDS);
        }
        const u32 quantity = cart.Quantity(m_entry);
        // The text stays as it is when it already means this quantity, so that it isn't rewritten
        // while the player types.
        if (GetTypedQuantity() != quantity)
            CtlEditSetText(Child(CHILD_QUANTITY), StrFormatW(u"%u", quantity).c_str());
        StoreSetImage(Child(CHILD_COVER), StoreGetCover(m_entry, COVER_SIZE));
        CtlTextSetText(Child(CHILD_NAME), TextEncodeId(ConstStoreGetItem(m_entry).name));
        // A line with quantity 0 stays in the cart with a red name. StoreCart::IsReady is false
        // until it is changed or removed, which keeps the checkout button disabled.
        UiStyleText(Child(CHILD_NAME), UI_FONT_EMPHASIS, quantity ? UI_COLOR_TEXT : zeroQuantityColor);
        CtlTextMlSetText(Child(CHILD_PRICE), StorePriceText(cart.LinePrice(m_entry)));
    }
    void OnReplaced(const StoreReplacedMsg& replaced) {
        if (replaced.previousEntry != m_entry)
            return;
        // The cart must hold the new entry by now. Otherwise Update wouldn't find it and would
        // fade the row out.
        m_entry = replaced.newEntry;
        Update();
    }

private:
    enum : u32 {
        CHILD_COVER, CHILD_NAME, CHILD_QUANTITY_LABEL, CHILD_QUANTITY, CHILD_PRICE, CHILD_REMOVE, CHILD_SEPARATOR,
    };
    static constexpr f32 COVER_SIZE = 52, SEPARATOR_HEIGHT = 16;
    u32 m_entry = STORE_NO_ENTRY;

    u32 GetTypedQuantity() const { return StrParseUintW(CtlEditGetText(Child(CHILD_QUANTITY)).c_str()); }
    // The cover is on the left. Next to it are the name and the price, and below them the quantity.
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_RIGHT, STORE_GAP);
        placer.Place(Child(CHILD_SEPARATOR), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT);
        const f32 coverWidth = placer.Place(Child(CHILD_COVER), UiPlacer::ROW).width;
        // Pads narrow covers so that the texts of all rows begin at the same position. A cover
        // that is 40 wide gets 12 more than the usual gap.
        placer.AddGap(MARGINS_LEFT, COVER_SIZE + STORE_GAP - coverWidth);
        // The copy gets the upper half of the row, 26 high, while the original placer continues
        // with the lower half.
        UiPlacer upperRow = placer;
        upperRow.AddGap(MARGINS_BOTTOM, COVER_SIZE / 2);
        // The price takes its width first, so the name can't run into it.
        upperRow.Place(Child(CHILD_PRICE), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
        upperRow.Place(Child(CHILD_NAME), UiPlacer::ROW);
        placer.AddGap(MARGINS_TOP, COVER_SIZE / 2);
        placer.Place(Child(CHILD_QUANTITY_LABEL), UiPlacer::ROW);
        placer.AddGap(MARGINS_LEFT, STORE_GAP);
        placer.Place(Child(CHILD_QUANTITY), UiPlacer::ROW, {MARGINS_WIDTH_EXACT, 40});
        placer.Place(Child(CHILD_REMOVE), MARGINS_RIGHT | MARGINS_CENTRE);
    }
};

// Adds a row for each new line, but doesn't remove any: a CRow destroys itself at the end of its
// fade.
class CList : public CStorePage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CList::OnEntryAdded>(STORE_MSG_CART_ADDED),
            On<&CList::OnCartChanged>(STORE_MSG_CART_REMOVED, STORE_MSG_CART_QUANTITY),
        };
    }

    enum : u32 { NOTIFY_CHECKOUT = 65, NOTIFY_CLOSE = 66 };

    void OnCreate(FrameArg) override {
        constexpr u32 textClose = 40;
        m_list = AddList(CHILD_VIEW);
        // Without these buttons, Child(CHILD_CHECKOUT) is 0, which is how the other methods
        // recognise this style.
        if (!FrameTestStyle(frame, STORE_CART_LIST_ONLY)) {
            AddButton(CHILD_CHECKOUT, TEXT_CHECKOUT);
            AddButton(CHILD_CLOSE, textClose);
        }
        // These lines were added before the frame existed. Later ones arrive as
        // STORE_MSG_CART_ADDED.
        for (const StoreCart::Line& line : StoreGetCart().Lines())
            OnEntryAdded(line.entry);
        // Needed for an empty cart, for which the loop does nothing and the button would stay
        // enabled.
        OnCartChanged();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_VIEW || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        StoreClickSound();
        FrameNotifyParent(frame, notify.childId == CHILD_CHECKOUT ? NOTIFY_CHECKOUT : NOTIFY_CLOSE);
    }

    void OnEntryAdded(u32 entry) {
        // The key is a running number and not the entry, because a row that is fading out and a
        // new one can have the same entry for a moment.
        CtlFrameListAddItem(m_list, 0, m_nextId++, UiCtlInstance<CRow>, entry);
        OnCartChanged();
    }
    void OnCartChanged() {
        if (Child(CHILD_CHECKOUT))
            Enable(CHILD_CHECKOUT, StoreGetCart().IsReady());
    }

private:
    enum : u32 { CHILD_VIEW, CHILD_CHECKOUT, CHILD_CLOSE };
    HFrame m_list = 0;
    u32 m_nextId = 0;

    void Arrange(UiPlacer& placer) override {
        if (Child(CHILD_CHECKOUT)) {
            placer.PlaceButtons({Child(CHILD_CHECKOUT), Child(CHILD_CLOSE)}, 100);
            placer.AddGap(MARGINS_BOTTOM, STORE_GAP);
        }
        placer.Place(Child(CHILD_VIEW), FILL);
    }
};

// The frame is large enough for the open cart. It ignores the mouse, so that the page behind it gets the clicks.
class CNavBar : public CStorePage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CNavBar::GetCartButton>(STORE_BAR_GET_CART_BUTTON),
            On<&CNavBar::OnLinesChanged>(STORE_MSG_CART_ADDED, STORE_MSG_CART_REMOVED),
            On<&CNavBar::OnQuantityChanged>(STORE_MSG_CART_QUANTITY),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_CART = 32947, TEXT_LEAVE = 38551 };
        UiIgnoreMouse(frame);
        StoreTabCreate(frame, CHILD_CART, STORE_FILE_TAB_CART, TEXT_CART);
        // Disabled until OnQuantityChanged finds that the cart is ready.
        FrameEnable(StoreTabCreate(frame, CHILD_CHECKOUT, STORE_FILE_TAB_CHECKOUT, TEXT_CHECKOUT), false);
        StoreTabCreate(frame, CHILD_LEAVE, STORE_FILE_TAB_LEAVE, TEXT_LEAVE);
        FrameAddProc(FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_LIST, StoreCartListProc), StoreBorderProc,
                     STORE_BORDER_CART);
        RegisterMessages({FRAME_MSG_TICK});
    }
    // The cart is closed again whenever the bar is shown or hidden.
    void OnShow(bool) override { m_openFraction.Set(0); }
    // Opens and closes the cart smoothly. It grows downwards from the bar.
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr FrameSize panelSize = {375, 370};
        constexpr f32 minVisible = 0.4f;          // below this fraction of its height, the list is hidden
        m_openFraction.Step(tick.smoothed);
        const f32 fraction = m_openFraction.current;
        FrameShow(Child(CHILD_LIST), fraction > minVisible);

        // The list is opaque when it has grown half of the way from minVisible to its full height.
        const f32 alpha = 2 * (fraction - minVisible) / (1 - minVisible);
        // For example, at a fraction of 0.5 the alpha is 2 * 0.1 / 0.6 = 0.33, and from 0.7 on it
        // is 1.
        FrameSetAlpha(Child(CHILD_LIST), std::clamp(alpha, 0.f, 1.f));

        const FrameSize size = FrameGetGeometry(frame).size;
        // The height doesn't go below 0.4 * 370 = 148, where the list is hidden anyway.
        const f32 height = std::round(panelSize.height * std::max(fraction, minVisible));
        // Vertical positions count upwards. As the height grows, the bottom edge moves down and
        // the top edge stays one gap below the bar.
        const f32 bottom = size.height - BAR_HEIGHT - STORE_GAP - height;
        FrameSetRect(Child(CHILD_LIST), {size.width - panelSize.width, bottom}, {panelSize.width, height});
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_LIST) {
            if (notify.code == CList::NOTIFY_CLOSE)
                m_openFraction.target = 0;
            else if (notify.code == CList::NOTIFY_CHECKOUT)
                FrameNotifyParent(frame, STORE_BAR_NOTIFY_CHECKOUT);
            return;
        }
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        // The target is 0 or 1, so this reverses the direction, even in the middle of a movement.
        if (notify.childId == CHILD_CART)
            m_openFraction.target = 1 - m_openFraction.target;
        else if (notify.childId == CHILD_CHECKOUT)
            FrameNotifyParent(frame, STORE_BAR_NOTIFY_CHECKOUT);
        else
            FrameNotifyParent(frame, STORE_BAR_NOTIFY_LEAVE);
    }

    intptr_t GetCartButton() { return Child(CHILD_CART); }
    void OnLinesChanged() {
        // Adding or removing a line opens the cart, even if the player has closed it. Removing the
        // last line closes it.
        m_openFraction.target = !StoreGetCart().Lines().empty();
        OnQuantityChanged();
    }
    void OnQuantityChanged() {
        Enable(CHILD_CHECKOUT, StoreGetCart().IsReady());
        // The button of the cart pulses under the same condition that enables the checkout.
        Send(CHILD_CART, STORE_TAB_SET_PULSE, StoreGetCart().IsReady());
    }

private:
    enum : u32 { CHILD_CART, CHILD_CHECKOUT, CHILD_LEAVE, CHILD_LIST };
    static constexpr f32 BAR_HEIGHT = 56;
    SmoothedValue<f32> m_openFraction = {0.25f};

    void Arrange(UiPlacer& placer) override {
        // Limits the buttons to the top 56 pixels, because the frame also covers the area of the
        // open cart.
        placer.remaining.bottom = placer.remaining.top - BAR_HEIGHT;
        // Each button takes its width from the right, so the first one here is the rightmost.
        for (u32 id : {CHILD_LEAVE, CHILD_CART, CHILD_CHECKOUT}) {
            placer.Place(Child(id), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH);
            placer.AddGap(MARGINS_RIGHT, 3 * STORE_GAP);
        }
    }
};

}  // namespace

intptr_t StoreCartListProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CList>(msg, a, b); }
intptr_t StoreNavBarProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CNavBar>(msg, a, b); }
