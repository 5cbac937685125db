#include "Base/Platform/OsTime.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlEdit.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Store/StoreForm.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiError.h"

// Paying by card: the cart with its quote, the card, the address, and what the player reads afterwards.

namespace {

enum PaymentKind : u32 {
    KIND_NONE = 0, KIND_NOT_LISTED = 3, KIND_LONG_CODE = 4, KIND_SECOND_LONG_CODE = 5, KIND_MAYBE_DATED = 8,
    KIND_DATED = 9, KIND_BANK = 12, KIND_STORED = 13,
};

class CPayment : public CStoreForm {
public:
    static constexpr u32 OFFER = 65;              // a: GcStoreQuoteResult

    void OnCreate(FrameArg) override {
        enum : u32 { TITLE = 40462, NO_LABEL = 1, NO_START = 44249, FIRST_YEAR = 2000, YEARS_AHEAD = 20 };
        constexpr u32 cardDigits = 19, codeDigits = 4, bankCodeDigits = 8, issueDigits = 32;
        const u32 year = StoreToday().year;
        AddLabel(CHILD_TITLE, TITLE, UI_FONT_LABEL);
        AddText(STORED, nullptr, SIZES);
        AddRow(NO_LABEL, {STORED});
        AddField(HOLDER, 34879, std::size(GcCardPayment().holderName));
        FrameCreate(frame, FRAME_STYLE_DISABLED, METHOD, UiDropListProc);
        AddRow(NO_LABEL, {METHOD});
        AddSign(METHOD_SIGN, {STORE_FILE_DATED_CARDS, {48, 29}, {0, 0, 48.f / 64, 29.f / 64}});
        AddField(NUMBER, 34882, cardDigits + 1, STORE_DIGITS, CTL_EDIT_SECRET);
        AddFilteredEdit(CODE, codeDigits + 1, STORE_DIGITS, CTL_EDIT_MASKED);
        AddImage(CODE_HINT, {STORE_FILE_CODE_HINT, {128, 32}});
        AddRow(34884, {CODE, CODE_HINT}, 104);
        AddMonths(EXPIRY_MONTH);
        AddNumbers(EXPIRY_YEAR, year, year + YEARS_AHEAD);
        AddRow(34886, {EXPIRY_MONTH, EXPIRY_YEAR});
        AddField(BANK_1, 43664, std::size(GcCardPayment().extraField1));
        AddField(BANK_3, 43662, bankCodeDigits + 1, STORE_DIGITS);
        AddField(BANK_2, 43663, std::size(GcCardPayment().extraField2));
        AddMonths(START_MONTH);
        AddNumbers(START_YEAR, FIRST_YEAR, year);
        AddRow(43666, {START_MONTH, START_YEAR});
        FrameCreate(frame, CTL_BTN_CHECK, WAIVE_START, UiCtlBtnProc, TextEncodeId(NO_START));
        AddRow(NO_LABEL, {WAIVE_START});
        AddField(ISSUE, 43665, issueDigits + 1, STORE_DIGITS);
        Forget();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId > ISSUE || notify.childId == STORED || notify.code != CTL_EDIT_NOTIFY_CHANGED)
            return;
        if (notify.childId == METHOD) {
            ShowMethod();
            FocusWhenSeen(NUMBER);
        }
        Check();
    }

    void Offer(FrameArg a) {
        constexpr u32 beforeFirstName = 34853, stored = 34866;
        if (!m_methods.empty())
            return;
        const auto& quote = a.Ref<const GcStoreQuoteResult>();
        s32 chosen = 0;
        for (u32 i = 0; i < quote.methodCount; ++i) {
            const Method method = {quote.methods[i], quote.methodValues[i]};
            if (method.kind == KIND_NOT_LISTED || method.kind > KIND_STORED)
                continue;
            const char16_t* name = TextEncodeId(method.kind ? beforeFirstName + method.kind : u32(TextIdNone));
            if (method.value != NO_VALUE) {
                chosen = s32(m_methods.size());
                name = TextEncodeIdArgs(stored, {{TextCoded1, name}});
            }
            CtlDropListAddItem(Child(METHOD), name, intptr_t(m_methods.size()));
            m_methods.push_back(method);
        }
        if (m_methods.empty())
            return;
        Send(METHOD, CTL_DROP_LIST_SELECT, chosen);
        Enable(METHOD, true);
        ShowMethod();
        if (const HFrame page = FrameGetParent(frame), focus = FrameGetFocus();
            focus == page || !FrameContains(page, focus))
            FocusWhenSeen(HOLDER);                // the player hasn't begun anywhere else
        Check();
    }
    void Forget() {
        m_methods.clear();
        Send(METHOD, CTL_DROP_LIST_CLEAR);
        Enable(METHOD, false);
        Empty({NUMBER, CODE, BANK_1, BANK_2, BANK_3, ISSUE});
        for (u32 id : {EXPIRY_MONTH, EXPIRY_YEAR, START_MONTH, START_YEAR})
            Send(id, CTL_DROP_LIST_SELECT, 0);
        ShowMethod();
        Check();
    }
    void Fill(FrameArg a) {
        GcCardPayment& payment = a.Ref<GcCardPayment>();
        payment.paymentKind = Chosen().kind;
        Read(HOLDER, payment.holderName);
        Read(NUMBER, payment.cardNumber);
        Read(CODE, payment.securityCode);
        Read(BANK_1, payment.extraField1);
        Read(BANK_2, payment.extraField2);
        Read(BANK_3, payment.extraField3);
        if (payment.paymentKind != KIND_BANK)
            StrCopyW(payment.expiryDate, StrFormatW(u"%02u/%u", Number(EXPIRY_MONTH), Number(EXPIRY_YEAR)).c_str(),
                     std::size(payment.expiryDate));
        payment.issueNumber = Issue().value_or(0);
        if (HasStart()) {
            payment.startMonth = Number(START_MONTH);
            payment.startYear = Number(START_YEAR) % 100;
        }
    }
    static constexpr UiMessage<CPayment> MESSAGES[] = {
        {OFFER, &CPayment::Offer}, {STORE_PAGE_FORGET, &CPayment::Forget}, {STORE_PAGE_FILL, &CPayment::Fill}};

private:
    enum : u32 {
        METHOD, STORED, HOLDER, NUMBER, CODE, EXPIRY_MONTH, EXPIRY_YEAR, BANK_1, BANK_2, BANK_3, START_MONTH,
        START_YEAR, WAIVE_START, ISSUE, CODE_HINT, CHILD_TITLE, METHOD_SIGN,
    };
    static constexpr s32 NO_VALUE = -1;
    struct Method {
        u32 kind;
        s32 value;                                // what tells a stored one from others
    };
    std::vector<Method> m_methods;

    // Until there are any, the fields are those of a usual card.
    Method Chosen() const { return m_methods.empty() ? Method{1, NO_VALUE} : m_methods[Number(METHOD)]; }
    bool HasStart() const {
        return IsShown(START_MONTH) && !(IsShown(WAIVE_START) && Send(WAIVE_START, CTL_BTN_IS_CHECKED));
    }
    std::optional<u32> Issue() const {
        char16_t digits[33];
        Read(ISSUE, digits);
        u64 number = 0;
        for (const char16_t* at = digits; *at; ++at)
            if (number = number * 10 + u32(*at - u'0'); *at < u'0' || *at > u'9' || number > UINT32_MAX)
                return {};
        return u32(number);
    }

    void ShowMethod() {
        constexpr u32 endsWith = 36099;
        const auto [kind, value] = Chosen();
        const bool isTyped = kind != KIND_NONE && kind != KIND_STORED;
        ShowRows({HOLDER, NUMBER, CODE}, isTyped);
        ShowRows({EXPIRY_MONTH}, isTyped && kind != KIND_BANK);
        ShowRows({BANK_1, BANK_2, BANK_3}, kind == KIND_BANK);
        ShowRows({START_MONTH, ISSUE}, kind == KIND_MAYBE_DATED || kind == KIND_DATED);
        ShowRows({WAIVE_START}, kind == KIND_MAYBE_DATED);
        ShowRows({STORED}, kind == KIND_STORED);
        FrameShow(Child(METHOD_SIGN), kind == KIND_MAYBE_DATED);
        FrameInvalidateLayout(frame);
        CtlTextSetText(Child(STORED), TextEncodeIdArgs(endsWith, {{TextStr1, StrFormatW(u"%d", value).c_str()}}));
    }
    bool IsComplete() const {
        const u32 kind = Chosen().kind;
        if (m_methods.empty() || kind == KIND_NONE || kind == KIND_STORED)
            return kind == KIND_STORED;
        const u32 codeDigits = kind == KIND_LONG_CODE || kind == KIND_SECOND_LONG_CODE ? 4 : 3;
        const auto date = [&](u32 month) { return std::pair(Number(month + 1), Number(month)); };
        return Length(HOLDER) && Length(NUMBER) && Length(CODE) >= codeDigits && Issue() &&
               (!HasStart() || date(START_MONTH) < date(EXPIRY_MONTH)) &&
               (kind != KIND_BANK || (Length(BANK_1) && Length(BANK_2) && Length(BANK_3)));
    }
    void Check() {
        for (u32 id : {START_MONTH, START_YEAR})
            Enable(id, HasStart());
        FrameNotifyParent(frame, NOTIFY_COMPLETE, IsComplete());
    }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        ArrangeRows(placer);
    }
};

class CBilling : public CStoreForm {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 title = 40461;
        const GcCardPayment sizes = {};
        AddLabel(CHILD_TITLE, title, UI_FONT_LABEL);
        AddField(STREET, 34872, LINE_SIZE);
        AddField(SECOND_LINE, 1, LINE_SIZE);
        AddPlace(std::size(sizes.otherCountry), true);
        AddField(CITY, 36095, std::size(sizes.city));
        AddField(POSTAL_CODE, 34887, std::size(sizes.postalCode));
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId <= OTHER_STATE && notify.code == CTL_EDIT_NOTIFY_CHANGED && Child(POSTAL_CODE))
            FrameNotifyParent(frame, NOTIFY_COMPLETE,
                              CheckPlace() && Length(STREET) && Length(CITY) && Length(POSTAL_CODE));
    }
    void Fill(FrameArg a) {
        GcCardPayment& payment = a.Ref<GcCardPayment>();
        Read(STREET, payment.addressLines);
        if (Length(SECOND_LINE)) {
            payment.addressLines[Length(STREET)] = u'\n';
            Read(SECOND_LINE, std::span(payment.addressLines).subspan(Length(STREET) + 1));
        }
        Read(CITY, payment.city);
        Read(POSTAL_CODE, payment.postalCode);
        Read(OTHER_COUNTRY, payment.otherCountry);
        ReadPlace(payment.countryCode, payment.stateCode, payment.otherState);
    }
    static constexpr UiMessage<CBilling> MESSAGES[] = {{STORE_PAGE_FILL, &CBilling::Fill}};

private:
    enum : u32 { STREET, SECOND_LINE, CITY, POSTAL_CODE, CHILD_TITLE = OTHER_STATE + 1 };
    static constexpr u32 LINE_SIZE = 33;

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        ArrangeRows(placer);
    }
};

class CCheckout : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 yourCart = 37711;
        AddLabel(CHILD_TITLE, yourCart, UI_FONT_LABEL);
        FrameAddProc(FrameCreate(frame, SIZES, CHILD_PAYMENT, UiCtlInstance<CPayment>), StoreBorderProc);
        FrameAddProc(FrameCreate(frame, SIZES, CHILD_BILLING, UiCtlInstance<CBilling>), StoreBorderProc);
        FrameCreate(frame, STORE_CART_LIST_ONLY, CHILD_CART, StoreCartListProc);
        FrameAddProc(FrameCreate(frame, SIZES, CHILD_SUMMARY, StoreOrderSummaryProc), StoreBorderProc,
                     STORE_BORDER_OF_CART);
        RegisterMessages({FRAME_MSG_APP_EVENT});
    }
    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_IDLE)
            return void(FrameNotifyParent(frame, STORE_CHECKOUT_NOTIFY_IDLE));
        m_isQuoteDue = false;
        const StoreOrder order(StoreGetCart());
        if (order.codes.empty()) {
            const GcStorePaymentResult nothing = {.currency = StoreGetCart().Currency()};
            m_isQuoteDue = true;
            return void(Send(CHILD_SUMMARY, STORE_SUMMARY_SET, &nothing));
        }
        ++m_unanswered;
        GcCancelRequest(GcTypeStoreQuote);        // an earlier one that the server still owes
        GcStoreCheckout(order.codes, order.quantities);
    }
    // Only the answer to the last question is about the cart as it is.
    void OnEvent(const FrameAppEventMsg& event) override {
        constexpr u32 busy = 34;
        if (event.code != GcEventStoreQuote || !m_unanswered || --m_unanswered || m_isQuoteDue)
            return;
        GcStoreQuoteResult quote = *static_cast<const GcStoreQuoteResult*>(event.data);
        if (!quote.result && (quote.currency >= STORE_CURRENCIES || quote.methodCount > KIND_STORED))
            quote.result = GcResultTooMuch;
        if (quote.result == busy)
            return void(Quote());
        if (quote.result != GcResultOk)
            return UiErrorSetText(frame, CHILD_ERROR, event.code, &quote);
        Send(CHILD_SUMMARY, STORE_SUMMARY_SET, static_cast<const GcStorePaymentResult*>(&quote));
        Send(CHILD_PAYMENT, CPayment::OFFER, &quote);
        Set(QUOTED, StoreGetCart().IsReady());
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_ERROR && notify.code == UI_ERROR_NOTIFY_AGREED)
            Quote();
        else if (notify.childId == CHILD_ERROR && notify.code == UI_ERROR_NOTIFY_CLOSED)
            FrameNotifyParent(frame, STORE_CHECKOUT_NOTIFY_REFUSED);
        if (notify.childId > CHILD_BILLING || notify.code != CStoreForm::NOTIFY_COMPLETE)
            return;
        Set(notify.childId == CHILD_PAYMENT ? PAYMENT : ADDRESS, bool(notify.a));
        FrameSetTimer(frame, TIMER_IDLE, IDLE_SECONDS);
    }

    void Quote() {
        constexpr f32 whileTyping = 1;
        Set(QUOTED, false);
        FrameSetTimer(frame, TIMER_IDLE, IDLE_SECONDS);        // who comes back from the shop hasn't been idle here
        m_isQuoteDue = true;
        FrameSetTimer(frame, TIMER_QUOTE, std::exchange(m_hasAsked, true) ? whileTyping : 0);
    }
    void Fill(FrameArg a) {
        Send(CHILD_PAYMENT, STORE_PAGE_FILL, a);
        Send(CHILD_BILLING, STORE_PAGE_FILL, a);
        FrameSetTimer(frame, TIMER_IDLE, IDLE_SECONDS);
    }
    intptr_t Forget(FrameArg, FrameArg) { return Send(CHILD_PAYMENT, STORE_PAGE_FORGET); }
    intptr_t OnPurchase(FrameArg a, FrameArg) { return a ? Forget({}, {}) : 0; }
    static constexpr UiMessage<CCheckout> MESSAGES[] = {
        {STORE_CHECKOUT_QUOTE, &CCheckout::Quote}, {STORE_PAGE_FILL, &CCheckout::Fill},
        {STORE_PAGE_FORGET, &CCheckout::Forget},   {STORE_MSG_PURCHASE_DONE, &CCheckout::OnPurchase},
    };

private:
    enum : u32 { CHILD_PAYMENT, CHILD_BILLING, CHILD_CART, CHILD_SUMMARY, CHILD_TITLE, CHILD_ERROR };
    enum : u32 { TIMER_QUOTE, TIMER_IDLE };
    enum : u32 { ADDRESS = 0x1, PAYMENT = 0x2, QUOTED = 0x4, COMPLETE = 0x7 };
    static constexpr f32 IDLE_SECONDS = 600;
    u32  m_ready = 0, m_unanswered = 0;
    bool m_isQuoteDue = false, m_hasAsked = false;

    void Set(u32 bit, bool isSo) {
        m_ready = isSo ? m_ready | bit : m_ready & ~bit;
        FrameNotifyParent(frame, CStoreForm::NOTIFY_COMPLETE, m_ready == COMPLETE);
    }
    void Arrange(UiPlacer& placer) override {
        constexpr f32 between = 32, leastPaneHeight = 260;
        const FrameSize room = {std::max(std::floor((placer.remaining.right - between) / 2), 0.f),
                                placer.remaining.top};
        const f32 height = std::max({leastPaneHeight, FrameGetDesiredSize(Child(CHILD_PAYMENT), room).height,
                                     FrameGetDesiredSize(Child(CHILD_BILLING), room).height});
        const MarginsSize pane = {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, room.width, height};
        placer.Place(Child(CHILD_PAYMENT), MARGINS_LEFT | MARGINS_TOP, pane);
        placer.Place(Child(CHILD_BILLING), MARGINS_RIGHT | MARGINS_TOP | MARGINS_TAKE_HEIGHT, pane);
        placer.AddGap(MARGINS_TOP, 2 * STORE_GAP);
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        placer.Place(Child(CHILD_SUMMARY), MARGINS_RIGHT | MARGINS_BOTTOM | MARGINS_TAKE_WIDTH);
        placer.AddGap(MARGINS_RIGHT, between);
        placer.Place(Child(CHILD_CART), UI_LAYOUT_FILL);
    }
};

class CConfirm : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { LEAVE = 38393, GO_ON = 38394 };
        AddLabel(CHILD_TEXT, TextIdNone, UI_FONT_HEADING, CTL_TEXT_CENTRE);
        FrameCreate(frame, SIZES, CHILD_SUMMARY, StoreOrderSummaryProc);
        AddButton(CHILD_GO_ON, GO_ON, SIZES);
        AddButton(CHILD_LEAVE, LEAVE, SIZES);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId > CHILD_LEAVE || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        StoreClickSound();
        FrameNotifyParent(frame,
                          notify.childId == CHILD_GO_ON ? STORE_CONFIRM_NOTIFY_GO_ON : STORE_CONFIRM_NOTIFY_LEAVE);
    }
    intptr_t Show(FrameArg a, FrameArg) {
        constexpr u32 thanks = 34894;
        const std::u16string order = StrFormatW(u"%u", a.Ref<const GcStorePaymentResult>().order);
        CtlTextSetText(Child(CHILD_TEXT), TextEncodeIdArgs(thanks, {{TextStr1, order.c_str()}}));
        return Send(CHILD_SUMMARY, STORE_SUMMARY_SET, a);
    }
    static constexpr UiMessage<CConfirm> MESSAGES[] = {{STORE_CONFIRM_SHOW, &CConfirm::Show}};

private:
    enum : u32 { CHILD_GO_ON, CHILD_LEAVE, CHILD_TEXT, CHILD_SUMMARY };

    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        placer.Place(Child(CHILD_TEXT), UiPlacer::STACK_WIDE);
        placer.PlaceButtons({Child(CHILD_LEAVE), Child(CHILD_GO_ON)},
                            std::floor((placer.remaining.right - STORE_GAP) / 2));
        placer.Place(Child(CHILD_SUMMARY), MARGINS_CENTRE);
    }
};

}  // namespace

StoreOrder::StoreOrder(const StoreCart& cart) {
    for (const StoreCart::Line& line : cart.Lines())
        if (line.quantity) {
            codes.push_back(StorePurchaseCode(line.entry));
            quantities.push_back(line.quantity);
        }
}

intptr_t StoreCheckoutProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CCheckout>(msg, a, b); }
intptr_t StoreConfirmProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CConfirm>(msg, a, b); }
