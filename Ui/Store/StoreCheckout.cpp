/*
 * Collects what is needed to pay by card and confirms the order afterwards. CCheckout asks the
 * server for a quote whenever the cart changes, and the quote supplies both the total and the
 * payment methods that CPayment offers. The two forms report whether they are complete, and
 * CCheckout combines this with the state of the quote into one notification for its parent. When
 * the order is sent, STORE_PAGE_GET_RECORD passes one GcCardPayment through both forms, and each
 * writes its own fields. The card data is cleared on request and after a successful purchase.
 */
#include "Base/Platform/OsTime.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlEdit.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Store/StoreForm.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"

// Paying by card: the page with the cart, the quote, the card and the address, and the page that confirms the order.

namespace {

// The payment methods that differ from an ordinary card.
enum PaymentType : u32 {
    // These numbers are exchanged with the server: a quote lists them, and GetRecord sends the
    // selected one back. Types without a name here, such as 1, are handled as an ordinary card.
    TYPE_NONE = 0, TYPE_NOT_LISTED = 3, TYPE_LONG_CODE = 4, TYPE_SECOND_LONG_CODE = 5, TYPE_OPTIONAL_START_DATE = 8,
    TYPE_START_DATE = 9, TYPE_BANK = 12, TYPE_STORED = 13,
};

// The form for the payment method. It begins without methods, gets them from SetQuote, and returns
// to that state in ClearSecrets.
class CPayment : public CStoreForm {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CPayment::ClearSecrets>(STORE_PAGE_CLEAR_SECRETS), On<&CPayment::GetRecord>(STORE_PAGE_GET_RECORD),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_PAYMENT = 40462, TEXT_HOLDER = 34879 };
        AddLabel(CHILD_TITLE, TEXT_PAYMENT, UI_FONT_LABEL);
        AddText(STORED, nullptr);
        AddRow(NO_LABEL, {STORED});
        // The capacity is that of the array in the message, so whatever fits into the field also
        // fits into the record.
        AddField(HOLDER, TEXT_HOLDER, std::size(GcCardPayment().holderName));
        // Disabled until SetQuote has methods to choose from.
        FrameCreate(frame, FRAME_STYLE_DISABLED, METHOD, UiDropListProc);
        AddRow(NO_LABEL, {METHOD});
        AddRowIcon(METHOD_ICON, StoreImageInTexture(STORE_FILE_DATED_CARDS, {48, 29}, {64, 64}));
        AddCardFields();
        AddBankFields();
        AddStartDateFields();
        // Also sets the initial state and hides the rows that aren't needed, so all fields must
        // exist by now.
        ClearSecrets();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // The inputs are the ids up to ISSUE, so the order of the enum matters. STORED is among
        // them but is just a text.
        if (notify.childId > ISSUE || notify.childId == STORED || notify.code != CTL_EDIT_NOTIFY_CHANGED)
            return;
        if (notify.childId == METHOD) {
            // The rows change first. The focus waits for the layout, because the number may have
            // been hidden until now.
            UpdateFields();
            FocusAfterLayout(NUMBER);
        }
        UpdateCompleteness();
    }

    // Lists the payment methods from the first quote.
    void SetQuote(const GcStoreQuoteResult& quote) {
        // Later quotes, for a changed cart, don't touch the list, so the player's choice stays.
        // After ClearSecrets the list is empty and the next quote fills it again.
        if (!m_methods.empty())
            return;
        for (u32 i = 0; i < quote.methodCount; ++i)
            AddMethod({quote.methods[i], quote.methodValues[i]});
        // AddMethod may have skipped all of them. The list then stays disabled, and the next quote
        // gets another chance.
        if (m_methods.empty())
            return;
        Send(METHOD, CTL_DROP_LIST_SELECT, FindLastUsedMethod());
        Enable(METHOD, true);
        UpdateFields();
        FocusFirstField();
        UpdateCompleteness();
    }
    // Puts the form back to the state before the first quote. The holder's name is kept. Without
    // methods, UpdateFields shows the fields of an ordinary card, and UpdateCompleteness reports
    // that the form is incomplete.
    void ClearSecrets() {
        m_methods.clear();
        Send(METHOD, CTL_DROP_LIST_CLEAR);
        Enable(METHOD, false);
        ClearFields({NUMBER, CODE, BANK_NAME, BANK_TOWN, BANK_CODE, ISSUE});
        for (u32 id : {EXPIRY_MONTH, EXPIRY_YEAR, START_MONTH, START_YEAR})
            Send(id, CTL_DROP_LIST_SELECT, 0);
        UpdateFields();
        UpdateCompleteness();
    }
    // Writes the fields of the selected method to the payment. The fields of other methods are hidden, so they stay
    // empty.
    void GetRecord(GcCardPayment& payment) {
        payment.paymentKind = GetSelectedMethod().type;
        ReadField(HOLDER, payment.holderName);
        ReadField(NUMBER, payment.cardNumber);
        ReadField(CODE, payment.securityCode);
        ReadField(BANK_NAME, payment.bankName);
        ReadField(BANK_TOWN, payment.bankTown);
        ReadField(BANK_CODE, payment.bankCode);
        // March 2027 is written as "03/2027". TYPE_BANK has no expiry date, so the array keeps
        // what the caller put there.
        if (payment.paymentKind != TYPE_BANK)
            StrCopyW(payment.expiryDate,
                     StrFormatW(u"%02u/%u", GetNumber(EXPIRY_MONTH), GetNumber(EXPIRY_YEAR)).c_str(),
                     std::size(payment.expiryDate));
        // An empty field is sent as 0. Text that isn't a valid number would be sent as 0 too, but
        // IsComplete doesn't accept it.
        payment.issueNumber = GetIssueNumber().value_or(0);
        if (HasStartDate()) {
            payment.startMonth = GetNumber(START_MONTH);
            // The start year is sent with two digits, 2015 as 15, unlike the year in the expiry
            // date.
            payment.startYear = GetNumber(START_YEAR) % 100;
        }
    }

private:
    enum : u32 {
        METHOD, STORED, HOLDER, NUMBER, CODE, EXPIRY_MONTH, EXPIRY_YEAR, BANK_NAME, BANK_TOWN, BANK_CODE, START_MONTH,
        START_YEAR, NO_START_DATE, ISSUE, CODE_HINT, CHILD_TITLE, METHOD_ICON,
    };
    static constexpr u32 NO_LABEL = 1;            // an empty string
    static constexpr s32 NO_CARD = -1;
    struct Method {
        u32 type;
        s32 cardEnding;                           // last digits of the card that the player used last time, or NO_CARD
    };
    std::vector<Method> m_methods;

    void AddCardFields() {
        enum : u32 { TEXT_NUMBER = 34882, TEXT_CODE = 34884, TEXT_EXPIRY = 34886 };
        constexpr u32 cardDigits = 19, codeDigits = 4, maxYearsAhead = 20;
        constexpr f32 codeWidth = 104;
        // The capacities include the terminator, so 19 digits need 20 characters.
        AddField(NUMBER, TEXT_NUMBER, cardDigits + 1, STORE_FILTER_DIGITS, CTL_EDIT_SECRET);
        AddFilteredEdit(CODE, codeDigits + 1, STORE_FILTER_DIGITS, CTL_EDIT_MASKED);
        AddImage(CODE_HINT, {STORE_FILE_CODE_HINT, {128, 32}});
        AddRow(TEXT_CODE, {CODE, CODE_HINT}, codeWidth);
        const u32 year = StoreGetToday().year;
        AddMonths(EXPIRY_MONTH);
        AddNumbers(EXPIRY_YEAR, year, year + maxYearsAhead);
        AddRow(TEXT_EXPIRY, {EXPIRY_MONTH, EXPIRY_YEAR});
    }
    void AddBankFields() {
        enum : u32 { TEXT_BANK_CODE = 43662, TEXT_BANK_TOWN = 43663, TEXT_BANK_NAME = 43664 };
        constexpr u32 codeDigits = 8;
        AddField(BANK_NAME, TEXT_BANK_NAME, std::size(GcCardPayment().bankName));
        AddField(BANK_CODE, TEXT_BANK_CODE, codeDigits + 1, STORE_FILTER_DIGITS);
        AddField(BANK_TOWN, TEXT_BANK_TOWN, std::size(GcCardPayment().bankTown));
    }
    void AddStartDateFields() {
        enum : u32 { TEXT_ISSUE = 43665, TEXT_START_DATE = 43666, TEXT_NO_START_DATE = 44249 };
        // GetIssueNumber reads the field into 33 characters, so its array must grow if this limit
        // does.
        constexpr u32 firstYear = 2000, issueDigits = 32;
        AddMonths(START_MONTH);
        AddNumbers(START_YEAR, firstYear, StoreGetToday().year);
        AddRow(TEXT_START_DATE, {START_MONTH, START_YEAR});
        FrameCreate(frame, CTL_BTN_CHECK, NO_START_DATE, UiCtlBtnProc, TextEncodeId(TEXT_NO_START_DATE));
        AddRow(NO_LABEL, {NO_START_DATE});
        AddField(ISSUE, TEXT_ISSUE, issueDigits + 1, STORE_FILTER_DIGITS);
    }

    void AddMethod(const Method& method) {
        constexpr u32 textBeforeFirstName = 34853, textSameAsLast = 34866;
        // Tested before the name is looked up, since the ids of the names are derived from the
        // type.
        if (method.type == TYPE_NOT_LISTED || method.type > TYPE_STORED)
            return;
        // Type 1 has the name 34854 and type 12 has 34865. Type 0 has no name.
        const u32 nameId = method.type ? textBeforeFirstName + method.type : u32(TextIdNone);
        const char16_t* name = TextEncodeId(nameId);
        if (method.cardEnding != NO_CARD)
            name = TextEncodeIdArgs(textSameAsLast, {{TextEncoded1, name}});
        // The item's value is the position that the method is about to get, so this must come
        // before push_back. It can differ from the position in the quote, because some methods are
        // skipped.
        CtlDropListAddItem(Child(METHOD), name, intptr_t(m_methods.size()));
        m_methods.push_back(method);
    }
    // Returns the position of the method that the player used last time, or 0.
    s32 FindLastUsedMethod() const {
        // Searches from the end, so the last of several matches wins. The test comes before the
        // decrement takes effect, so the unsigned index stops correctly after 0.
        for (size_t i = m_methods.size(); i-- > 0;)
            if (m_methods[i].cardEnding != NO_CARD)
                return s32(i);
        return 0;
    }
    // Doesn't take the focus away from a field that the player has already begun to fill in.
    void FocusFirstField() {
        // The page is the parent, so a field of the address counts as well. The focus on the page
        // itself doesn't mean that the player is typing.
        const HFrame page = FrameGetParent(frame), focus = FrameGetFocus();
        const bool isFillingIn = focus != page && FrameContains(page, focus);
        if (!isFillingIn)
            FocusAfterLayout(HOLDER);
    }

    // Before the server has sent the methods, the fields are those of an ordinary card.
    Method GetSelectedMethod() const {
        constexpr Method ordinaryCard = {1, NO_CARD};
        // The value of the selected item is an index into m_methods, as set by AddMethod.
        return m_methods.empty() ? ordinaryCard : m_methods[GetNumber(METHOD)];
    }
    bool HasStartDate() const {
        // True for TYPE_START_DATE, and for TYPE_OPTIONAL_START_DATE unless the box is checked.
        // The box may still be checked from an earlier choice of method, so it counts only while
        // it is shown.
        return IsShown(START_MONTH) && !(IsShown(NO_START_DATE) && Send(NO_START_DATE, CTL_BTN_IS_CHECKED));
    }
    // Returns 0 if the field is empty, and nothing if its content isn't a valid number.
    std::optional<u32> GetIssueNumber() const {
        char16_t digits[33];
        ReadField(ISSUE, digits);
        u64 number = 0;
        for (const char16_t* digit = digits; *digit; ++digit) {
            if (*digit < u'0' || *digit > u'9')
                return {};
            // The number is at most UINT32_MAX before each step, so the product fits into 64 bits.
            // 4294967295 is accepted, while 4294967296 and all longer numbers without leading
            // zeros return nothing.
            number = number * 10 + u32(*digit - u'0');
            if (number > UINT32_MAX)
                return {};
        }
        return u32(number);
    }

    // Shows the fields that the selected method needs.
    void UpdateFields() {
        constexpr u32 textCardEndingIn = 36099;
        const auto [type, cardEnding] = GetSelectedMethod();
        // TYPE_BANK counts as a card here: it needs the holder, the number and the code, but has
        // the bank's fields instead of an expiry date.
        const bool hasCard = type != TYPE_NONE && type != TYPE_STORED;
        ShowRows({HOLDER, NUMBER, CODE}, hasCard);
        // The month stands for its whole row, which also contains the year.
        ShowRows({EXPIRY_MONTH}, hasCard && type != TYPE_BANK);
        ShowRows({BANK_NAME, BANK_TOWN, BANK_CODE}, type == TYPE_BANK);
        ShowRows({START_MONTH, ISSUE}, type == TYPE_OPTIONAL_START_DATE || type == TYPE_START_DATE);
        ShowRows({NO_START_DATE}, type == TYPE_OPTIONAL_START_DATE);
        ShowRows({STORED}, type == TYPE_STORED);
        FrameShow(Child(METHOD_ICON), type == TYPE_OPTIONAL_START_DATE);
        // The rows that are shown now take up a different amount of space.
        FrameInvalidateLayout(frame);
        // The text is set for every method, but its row is visible just for TYPE_STORED.
        CtlTextSetText(Child(STORED),
                       TextEncodeIdArgs(textCardEndingIn, {{TextStr1, StrFormatW(u"%d", cardEnding).c_str()}}));
    }
    // Returns true if the fields of the selected method are filled in.
    bool IsComplete() const {
        const u32 type = GetSelectedMethod().type;
        if (type == TYPE_STORED)
            return true;                          // the server already has everything
        // Without methods, GetSelectedMethod returns an ordinary card so that the fields can be
        // shown. The form still can't be complete, because the server hasn't offered that method.
        if (m_methods.empty() || type == TYPE_NONE)
            return false;
        const u32 codeDigits = type == TYPE_LONG_CODE || type == TYPE_SECOND_LONG_CODE ? 4 : 3;
        if (!GetLength(HOLDER) || !GetLength(NUMBER) || GetLength(CODE) < codeDigits)
            return false;
        // An empty field gives 0, which is a value, so the issue number may be left out.
        if (!GetIssueNumber().has_value())
            return false;
        if (HasStartDate() && !StartsBeforeExpiry())
            return false;
        if (type == TYPE_BANK)
            return GetLength(BANK_NAME) && GetLength(BANK_TOWN) && GetLength(BANK_CODE);
        return true;
    }
    bool StartsBeforeExpiry() const {
        // The year comes first because pairs are compared from the left: December 2024 is before
        // January 2025. Equal months don't count as before.
        const std::pair start(GetNumber(START_YEAR), GetNumber(START_MONTH));
        const std::pair expiry(GetNumber(EXPIRY_YEAR), GetNumber(EXPIRY_MONTH));
        return start < expiry;
    }
    void UpdateCompleteness() {
        // Greys out the start date when the player checks that the card has none.
        for (u32 id : {START_MONTH, START_YEAR})
            Enable(id, HasStartDate());
        // Sent after each change, even if the result is the same. CCheckout also takes it as a
        // sign that the player is active.
        FrameNotifyParent(frame, NOTIFY_COMPLETE, IsComplete());
    }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        ArrangeRows(placer);
    }
};

// The form for the billing address. The country and the state come from CStoreForm, whose ids end
// with OTHER_STATE.
class CBilling : public CStoreForm {
public:
    static constexpr auto Messages() { return UiMessages{On<&CBilling::GetRecord>(STORE_PAGE_GET_RECORD)}; }

    void OnCreate(FrameArg) override {
        enum : u32 {
            NO_LABEL = 1, TEXT_STREET = 34872, TEXT_POSTAL_CODE = 34887, TEXT_CITY = 36095,
            TEXT_BILLING_ADDRESS = 40461,
        };
        // Used just for the sizes of its arrays.
        const GcCardPayment payment = {};
        AddLabel(CHILD_TITLE, TEXT_BILLING_ADDRESS, UI_FONT_LABEL);
        AddField(STREET, TEXT_STREET, LINE_CAPACITY);
        AddField(STREET_SECOND_LINE, NO_LABEL, LINE_CAPACITY);
        AddCountryAndState(std::size(payment.otherCountry), true);
        AddField(CITY, TEXT_CITY, std::size(payment.city));
        AddField(POSTAL_CODE, TEXT_POSTAL_CODE, std::size(payment.postalCode));
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // Fields can report changes while OnCreate is still adding others. The postal code is
        // created last, so once it exists, all of them do.
        const bool isCreated = Child(POSTAL_CODE);
        if (notify.childId > OTHER_STATE || notify.code != CTL_EDIT_NOTIFY_CHANGED || !isCreated)
            return;
        // The chosen country decides which rows for the state are shown, so this must come before
        // the test for completeness.
        ShowPlaceRows();
        // The second line of the street isn't required.
        const bool isComplete = IsPlaceComplete() && GetLength(STREET) && GetLength(CITY) && GetLength(POSTAL_CODE);
        FrameNotifyParent(frame, NOTIFY_COMPLETE, isComplete);
    }
    // The two lines of the street are sent as one string, separated by a line break.
    void GetRecord(GcCardPayment& payment) {
        ReadField(STREET, payment.addressLines);
        if (GetLength(STREET_SECOND_LINE)) {
            // Overwrites the terminator of the first line. With "abc" and "de", the line break
            // goes to index 3 and the second line begins at index 4, which gives one string of 6
            // characters.
            payment.addressLines[GetLength(STREET)] = u'\n';
            ReadField(STREET_SECOND_LINE, std::span(payment.addressLines).subspan(GetLength(STREET) + 1));
        }
        ReadField(CITY, payment.city);
        ReadField(POSTAL_CODE, payment.postalCode);
        ReadField(OTHER_COUNTRY, payment.otherCountry);
        ReadCountryAndState(payment.countryCode, payment.stateCode, payment.otherState);
    }

private:
    enum : u32 { STREET, STREET_SECOND_LINE, CITY, POSTAL_CODE, CHILD_TITLE = OTHER_STATE + 1 };
    // Each line holds up to 32 characters and a terminator. Two full lines with the line break
    // need 32 + 1 + 32 + 1 = 66 characters in the message.
    static constexpr u32 LINE_CAPACITY = 33;

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        ArrangeRows(placer);
    }
};

// Combines both forms, the cart and the total. The order can be sent once the three bits of
// m_readyParts are set, and each change of the cart takes QUOTE_READY away until a new quote has
// arrived.
class CCheckout : public CStorePage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCheckout::RequestQuote>(STORE_CHECKOUT_REQUEST_QUOTE),
            On<&CCheckout::GetRecord>(STORE_PAGE_GET_RECORD), On<&CCheckout::ClearSecrets>(STORE_PAGE_CLEAR_SECRETS),
            On<&CCheckout::OnPurchaseDone>(STORE_MSG_PURCHASE_DONE),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textYourCart = 37711;
        AddLabel(CHILD_TITLE, textYourCart, UI_FONT_LABEL);
        FrameAddProc(FrameCreate(frame, SIZES, CHILD_PAYMENT, UiCtlInstance<CPayment>), StoreBorderProc);
        FrameAddProc(FrameCreate(frame, SIZES, CHILD_BILLING, UiCtlInstance<CBilling>), StoreBorderProc);
        FrameCreate(frame, STORE_CART_LIST_ONLY, CHILD_CART, StoreCartListProc);
        FrameAddProc(FrameCreate(frame, SIZES, CHILD_SUMMARY, StoreOrderSummaryProc), StoreBorderProc,
                     STORE_BORDER_CART);
        RegisterMessages({FRAME_MSG_APP_EVENT});
    }
    // Requests a quote for the cart, a moment after it has changed.
    void OnTimer(const FrameTimerMsg& timer) override {
        // Nothing has been entered or requested for IDLE_SECONDS. The parent decides what happens
        // then.
        if (timer.id == TIMER_IDLE) {
            FrameNotifyParent(frame, STORE_CHECKOUT_NOTIFY_IDLE);
            return;
        }
        const StoreOrder order(StoreGetCart());
        // Lines with quantity 0 are left out of the order, so this can be true although the cart
        // has lines.
        if (order.codes.empty()) {
            // The server has no quotes for an empty cart. m_isQuoteDue stays set, so that OnEvent ignores the answer to
            // an earlier request.
            const GcStorePaymentResult emptyQuote = {.currency = StoreGetCart().Currency()};
            Send(CHILD_SUMMARY, STORE_SUMMARY_SET, &emptyQuote);
            return;
        }
        // From here on the request matches the cart, unless RequestQuote is called again before
        // the answer.
        m_isQuoteDue = false;
        // Counts each request, including one that is cancelled here. OnEvent subtracts one for
        // each answer.
        ++m_pendingQuotes;
        GcCancelRequest(GcTypeStoreQuote);        // an earlier request that the server hasn't answered yet
        GcStoreCheckout(order.codes, order.quantities);
    }
    void OnEvent(const FrameAppEventMsg& event) override {
        constexpr u32 busy = 34;                  // result: the server can't answer yet
        // Without a pending request, the quote isn't for this page.
        if (event.code != GcEventStoreQuote || !m_pendingQuotes)
            return;
        // Only the answer to the last request is for the current cart.
        --m_pendingQuotes;
        // With two requests under way, the first answer leaves a count of 1 and is ignored, and
        // the second is used. If the cart has changed since, that one is ignored as well, because
        // the timer will send a new request.
        if (m_pendingQuotes || m_isQuoteDue)
            return;
        GcStoreQuoteResult quote = GcEventStoreQuote.Read(event.data);
        // SetQuote uses methodCount as the limit of its loop, so a quote with values out of range
        // is turned into an error before anything reads them.
        if (quote.result == GcResultOk && !IsValid(quote))
            quote.result = GcResultTooMuch;
        // This isn't the first request any more, so the next one follows after the typing delay
        // and not at once.
        if (quote.result == busy)
            return RequestQuote();
        // QUOTE_READY stays unset. The player's reaction to the error arrives in OnChildNotify,
        // which asks for another quote or tells the parent that there is none.
        if (quote.result != GcResultOk)
            return UiErrorSetText(frame, CHILD_ERROR, GcEventStoreQuote, quote);
        Send(CHILD_SUMMARY, STORE_SUMMARY_SET, static_cast<const GcStorePaymentResult*>(&quote));
        UiCall(Child(CHILD_PAYMENT), &CPayment::SetQuote, quote);
        // The quote doesn't cover lines with quantity 0. While the cart has such a line, the order
        // can't be sent even though a total is shown.
        SetPartReady(QUOTE_READY, StoreGetCart().IsReady());
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_ERROR, UI_ERROR_NOTIFY_AGREED))
            RequestQuote();
        else if (notify.Is(CHILD_ERROR, UI_ERROR_NOTIFY_CLOSED))
            FrameNotifyParent(frame, STORE_CHECKOUT_NOTIFY_NO_QUOTE);
        // Relies on the enum, in which the two forms have the lowest ids.
        if (notify.childId > CHILD_BILLING || notify.code != CStoreForm::NOTIFY_COMPLETE)
            return;
        SetPartReady(notify.childId == CHILD_PAYMENT ? PAYMENT_READY : ADDRESS_READY, bool(notify.a));
        FrameSetTimer(frame, TIMER_IDLE, IDLE_SECONDS);
    }

    // The first quote is requested immediately. Later ones wait, because the player may still be typing a quantity.
    void RequestQuote() {
        constexpr f32 typingDelay = 1;
        // The last total no longer matches the cart, so the order is blocked until the new quote
        // arrives.
        SetPartReady(QUOTE_READY, false);
        FrameSetTimer(frame, TIMER_IDLE, IDLE_SECONDS);        // the time on other pages doesn't count
        m_isQuoteDue = true;
        // A further change within the second sets the same timer again, so typing 12 leads to one
        // request for 12 and none for 1.
        FrameSetTimer(frame, TIMER_QUOTE, m_hasRequestedQuote ? typingDelay : 0);
        m_hasRequestedQuote = true;
    }
    void GetRecord(GcCardPayment& payment) {
        Send(CHILD_PAYMENT, STORE_PAGE_GET_RECORD, &payment);
        Send(CHILD_BILLING, STORE_PAGE_GET_RECORD, &payment);
        FrameSetTimer(frame, TIMER_IDLE, IDLE_SECONDS);
    }
    // The address isn't secret and stays in its form.
    void ClearSecrets() { Send(CHILD_PAYMENT, STORE_PAGE_CLEAR_SECRETS); }
    void OnPurchaseDone(bool hasSucceeded) {
        // After a failed purchase the fields keep their contents, so the player can try again.
        if (hasSucceeded)
            ClearSecrets();
    }

private:
    enum : u32 { CHILD_PAYMENT, CHILD_BILLING, CHILD_CART, CHILD_SUMMARY, CHILD_TITLE, CHILD_ERROR };
    enum : u32 { TIMER_QUOTE, TIMER_IDLE };
    // The values are separate bits, and ALL_READY is their sum, 1 + 2 + 4.
    enum : u32 { ADDRESS_READY = 0x1, PAYMENT_READY = 0x2, QUOTE_READY = 0x4, ALL_READY = 0x7 };
    static constexpr f32 IDLE_SECONDS = 600;
    u32  m_readyParts = 0, m_pendingQuotes = 0;
    bool m_isQuoteDue = false;                    // a new request is needed, so pending answers are out of date
    bool m_hasRequestedQuote = false;

    static bool IsValid(const GcStoreQuoteResult& quote) {
        constexpr u32 maxMethods = 13;
        return quote.currency < STORE_CURRENCY_COUNT && quote.methodCount <= maxMethods;
    }
    void SetPartReady(u32 part, bool isReady) {
        // With 0x3 set, a valid quote gives 0x7 and the parent hears that all is ready. A change
        // of the cart brings it back to 0x3.
        m_readyParts = isReady ? m_readyParts | part : m_readyParts & ~part;
        FrameNotifyParent(frame, CStoreForm::NOTIFY_COMPLETE, m_readyParts == ALL_READY);
    }
    // The payment and the address are side by side. Below them are the cart and its total.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 gap = 32, minPaneHeight = 260;
        // A width of 1000 gives each form (1000 - 32) / 2 = 484. In a very narrow frame the width
        // is 0 and not negative.
        const FrameSize available = {std::max(std::floor((placer.remaining.right - gap) / 2), 0.f),
                                     placer.remaining.top};
        // Both forms get the height of the taller one, so their borders line up.
        const f32 height = std::max({minPaneHeight, FrameGetDesiredSize(Child(CHILD_PAYMENT), available).height,
                                     FrameGetDesiredSize(Child(CHILD_BILLING), available).height});
        const MarginsSize pane = {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, available.width, height};
        placer.Place(Child(CHILD_PAYMENT), MARGINS_LEFT | MARGINS_TOP, pane);
        // Just the second form takes the height away from the placer, because the first one is in
        // the same band.
        placer.Place(Child(CHILD_BILLING), MARGINS_RIGHT | MARGINS_TOP | MARGINS_TAKE_HEIGHT, pane);
        placer.AddGap(MARGINS_TOP, 2 * STORE_GAP);
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        // The total takes its space first, and the list of the cart gets what is left.
        placer.Place(Child(CHILD_SUMMARY), MARGINS_RIGHT | MARGINS_BOTTOM | MARGINS_TAKE_WIDTH);
        placer.AddGap(MARGINS_RIGHT, gap);
        placer.Place(Child(CHILD_CART), FILL);
    }
};

// Thanks the player and shows the order's summary. It has nothing to display until
// STORE_CONFIRM_SHOW brings the result of the payment.
class CConfirm : public CStorePage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() { return UiMessages{On<&CConfirm::Show>(STORE_CONFIRM_SHOW)}; }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_LEAVE = 38393, TEXT_CONTINUE = 38394 };
        AddLabel(CHILD_TEXT, TextIdNone, UI_FONT_HEADING, CTL_TEXT_CENTRE);
        FrameCreate(frame, SIZES, CHILD_SUMMARY, StoreOrderSummaryProc);
        AddButton(CHILD_CONTINUE, TEXT_CONTINUE);
        AddButton(CHILD_LEAVE, TEXT_LEAVE);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // The buttons have the lowest ids, so this lets through clicks on those two.
        if (notify.childId > CHILD_LEAVE || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        StoreClickSound();
        const bool isContinue = notify.childId == CHILD_CONTINUE;
        FrameNotifyParent(frame, isContinue ? STORE_CONFIRM_NOTIFY_CONTINUE : STORE_CONFIRM_NOTIFY_LEAVE);
    }
    void Show(const GcStorePaymentResult& payment) {
        constexpr u32 textThanks = 34894;
        const std::u16string order = StrFormatW(u"%u", payment.order);
        CtlTextSetText(Child(CHILD_TEXT), TextEncodeIdArgs(textThanks, {{TextStr1, order.c_str()}}));
        // The summary is the same kind of frame as on the checkout page. It accepts a quote as
        // well as a payment, because the quote is derived from GcStorePaymentResult.
        Send(CHILD_SUMMARY, STORE_SUMMARY_SET, &payment);
    }

private:
    enum : u32 { CHILD_CONTINUE, CHILD_LEAVE, CHILD_TEXT, CHILD_SUMMARY };

    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        placer.Place(Child(CHILD_TEXT), UiPlacer::STACK_WIDE);
        // Each button gets half of the width that remains after the gap between them.
        placer.PlaceButtons({Child(CHILD_LEAVE), Child(CHILD_CONTINUE)},
                            std::floor((placer.remaining.right - STORE_GAP) / 2));
        placer.Place(Child(CHILD_SUMMARY), MARGINS_CENTRE);
    }
};

}  // namespace

// Builds two parallel arrays, in which equal positions belong to the same line. Lines with
// quantity 0 are skipped in both, so a cart that has just such lines gives an empty order.
StoreOrder::StoreOrder(const StoreCart& cart) {
    for (const StoreCart::Line& line : cart.Lines())
        if (line.quantity) {
            // The server's code is the same in every language, unlike the entry.
            codes.push_back(StorePurchaseCode(line.entry));
            quantities.push_back(line.quantity);
        }
}

intptr_t StoreCheckoutProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCheckout>(msg, a, b); }
intptr_t StoreConfirmProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CConfirm>(msg, a, b); }
