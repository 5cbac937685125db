#include "Ui/Store/Store.h"
#include "Engine/Controls/DlgMsg.h"
#include "Game/Client/Lang.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcQuestion.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Store/StoreBackdrop.h"
#include "Ui/Store/StoreForm.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiError.h"
#include "Ui/UiLanguage.h"
#include "Ui/UiSkin.h"

// The frame of the store: shows the pages, and handles the communication with the auth server.

namespace {

enum PageId : u32 {
    CHECKOUT, CONFIRM, NEW_LOGIN, NEW_DETAILS, LINK_CHOICE, LINK_LOGIN, PHONE, PROMOTION, START, GAMES, EXTRAS,
    PAGE_COUNT,
};
constexpr struct { StoreBackdrop::Style style; const char16_t* form; } PAGE_STYLES[PAGE_COUNT] = {
    {{0, {4, 16, 97}}, u"Store-Checkout"},  {{4, {95, 66, 22}}},
    {{0, {42, 41, 71}}, u"Store-CreateNew"}, {{0, {4, 16, 97}}, u"Store-CreateNew"},
    {{0, {0, 51, 153}}, u"Store-Link"},     {{0, {37, 75, 43}}, u"Store-Link"},
    {{0, {0, 51, 153}}, u"Store-PhonePay"}, {{2, {60, 25, 39}}},
    {{0, {77, 37, 26}}},                    {{1, {95, 66, 22}}},
    {{4, {37, 75, 43}}},
};

template <u32 TEXT, u32 STYLE>
intptr_t ButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE)
        *a.Ref<FrameProcQuery>().style |= STYLE;
    return UiCtlBtnSetupClassText(msg, a, b, TEXT);
}
constexpr u32 TEXT_BUY = 37736;
constexpr FrameProc CancelProc = ButtonProc<UI_TEXT_CANCEL, CTL_BTN_CANCEL>,
                    BackProc = ButtonProc<UI_TEXT_BACK, CTL_BTN_CANCEL>,
                    NextProc = ButtonProc<UI_TEXT_NEXT, CTL_BTN_DEFAULT>,
                    BuyProc = ButtonProc<TEXT_BUY, CTL_BTN_DEFAULT>;

intptr_t WarningProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 textWarning = 40542;
    if (!UiCtlAnswerBase(msg, a, CtlTextProc, u32(CTL_TEXT_CENTRE) | CTL_TEXT_MIDDLE))
        return FrameDefaultProc(msg, a, b);
    a.Ref<FrameProcQuery>().baseParam = TextEncodeId(textWarning);
    return 0;
}

intptr_t TopBarProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0))
        StoreDrawImage(msg.frame, a.Ref<FrameContentMsg>().client, STORE_FILE_TOP_BAR, 0);
    return FrameDefaultProc(msg, a, b);
}

class CLogo : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 textStore = 33141;
        UiStyleText(AddLabel(0, textStore), UI_FONT_BANNER, UI_WHITE);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 1))
            StoreDrawImage(frame, content.client, STORE_FILE_LOGO, 1);
    }
    void OnMouseDown(const FrameMouseMsg&) override { FrameNotifyParent(frame, CTL_BTN_NOTIFY_CLICK); }

private:
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_LEFT, placer.remaining.top + STORE_GAP);
        placer.Place(Child(0), UiPlacer::ROW);
    }
};

enum Child : u32 {
    CHILD_CANCEL, CHILD_NEXT, CHILD_BACK, CHILD_TO_START, CHILD_CATEGORIES, CHILD_CHECKOUT, CHILD_BUY, CHILD_CONFIRM,
    CHILD_NEW_LOGIN, CHILD_NEW_DETAILS, CHILD_CREATE, CHILD_LINK, CHILD_LOG_IN, CHILD_LOGO, CHILD_PHONE,
    CHILD_PROMOTION, CHILD_BAR, CHILD_START, CHILD_CATALOG, CHILD_TOP_BAR, CHILD_WARNING, PAGE_CHILD_COUNT,
    CHILD_LEAVE_QUESTION, CHILD_WAIT, CHILD_CONNECTING, CHILD_IDLE, CHILD_ACCOUNT_ERROR, CHILD_PRICES_ERROR,
    CHILD_PURCHASE_ERROR, CHILD_NOTICE, CHILD_FLYING_IMAGE,
};
enum : u32 { TAKES_FOCUS = 0x1, NEEDS_COMPLETE = 0x2, HAS_BORDER = 0x4, FORM = TAKES_FOCUS | HAS_BORDER };

constexpr u32 PageMask(auto... pages) { return ((1u << pages) | ...); }
constexpr u32 BROWSING = PageMask(PROMOTION, START, GAMES, EXTRAS);

// The children that belong to one or more pages. Each is created when one of its pages is shown for the first time.
// Buttons with NEEDS_COMPLETE are disabled until the page is filled in.
constexpr struct {
    const char16_t* name;
    FrameProc proc;
    u32 pages;
    s32 priority;
    u32 flags;
} CHILDREN[PAGE_CHILD_COUNT] = {
    {u"BtnCancel", CancelProc, PageMask(LINK_CHOICE, LINK_LOGIN), 1},
    {u"BtnNext", NextProc, PageMask(NEW_DETAILS, LINK_CHOICE), 1, NEEDS_COMPLETE},
    {u"BtnPrev", BackProc, PageMask(CHECKOUT, NEW_LOGIN, NEW_DETAILS, PHONE), 1},
    {u"BtnShopPrev", BackProc, PageMask(GAMES, EXTRAS), 1},
    {u"Categories", StoreCategoryTabsProc, PageMask(PROMOTION, GAMES, EXTRAS), 2},
    {u"Checkout", StoreCheckoutProc, PageMask(CHECKOUT), 0, FORM},
    {u"CheckoutNext", BuyProc, PageMask(CHECKOUT), 0, NEEDS_COMPLETE},
    {u"Confirm", StoreConfirmProc, PageMask(CONFIRM), 0, FORM},
    {u"CreateLogin", StoreNewLoginProc, PageMask(NEW_LOGIN), 0, FORM},
    {u"CreateNew", StoreNewDetailsProc, PageMask(NEW_DETAILS), 0, FORM},
    {u"NewNext", NextProc, PageMask(NEW_LOGIN), 0, NEEDS_COMPLETE},
    {u"LinkExisting", StoreLinkProc, PageMask(LINK_CHOICE, LINK_LOGIN), -1, FORM},
    {u"LoginNext", NextProc, PageMask(LINK_LOGIN), 1, NEEDS_COMPLETE},
    {u"Logo", UiCtlInstance<CLogo>, ~PageMask(START), 5},
    {u"PhonePayment", StorePhoneProc, PageMask(PHONE), 0, TAKES_FOCUS},
    {u"Promo", StorePromotionProc, PageMask(PROMOTION), 2, FORM},
    {u"NavBar", StoreNavBarProc, BROWSING, 4},
    {u"StartPage", StoreStartProc, PageMask(START), 1, TAKES_FOCUS},
    {u"Store", StoreCatalogProc, PageMask(GAMES, EXTRAS), 0},
    {u"TopBar", TopBarProc, BROWSING, -1},
    {u"Warning", WarningProc, PageMask(CHECKOUT, PHONE, GAMES, EXTRAS), 0},
};

// Returns the frame's rectangle in the coordinates of `target`.
FrameRect GetRectIn(HFrame frame, HFrame target) {
    const FrameSize size = FrameGetGeometry(frame).size;
    const FramePoint corner = FrameMapPoint(frame, {0, 0}, target);
    return {corner.x, corner.y, corner.x + size.width, corner.y + size.height};
}

class CStore : public CStorePage {
public:
    static constexpr UiBase BASE = {CtlDefProc, FRAME_STYLE_FILL};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CStore::GetCart>(STORE_MSG_GET_CART), On<&CStore::ShowWaitBox>(STORE_MSG_WAIT),
            On<&CStore::OnCartChanged>(STORE_MSG_CART_ADDED, STORE_MSG_CART_QUANTITY, STORE_MSG_CART_REMOVED),
            On<&CStore::OnSelected>(STORE_MSG_ENTRY_SELECTED), On<&CStore::OnPhoneEntry>(STORE_MSG_PHONE_ENTRY),
            On<&CStore::OpenCategory>(STORE_MSG_OPEN_CATEGORY),
        };
    }

    void OnCreate(FrameArg param) override {
        m_opening = param.Ref<const StoreOpening>();
        m_cart.promotions = m_opening.offers;
        m_cart.offersPriced = m_opening.offersPriced;
        // Messages are normally registered after OnCreate, but CheckLanguage may already cause some of them.
        RegisterMessages({FRAME_MSG_LANGUAGE, FRAME_MSG_APP_EVENT});
        UiRegisterMessages(frame, Messages());
        OpenStore();
        CheckLanguage();
    }
    void OnDestroy() override {
        UiLanguageClearOverrides();
        StoreFileClear();
        for (u32 type = GcTypeStoreOpen; type <= GcTypeStoreQuote; ++type)
            GcCancelRequestsMatching(type);       // requests without an answer would delay all later ones
        GcStoreRequest45();
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override {
        if (IsAlive())
            m_cart.UpdateLanguage();
    }
    void OnCustomRender(const FrameSelfDrawMsg& draw) override { m_backdrop.Draw(frame, draw.seconds); }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 4;
        constexpr f32 cutHeight = 105;            // the bottom of the image that isn't drawn
        if (!UiIsBuilding(content, layer) || PageMask(PROMOTION, START) & PageMask(m_page))
            return;
        const f32 cutFraction =
            PageMask(GAMES, EXTRAS) & PageMask(m_page) ? cutHeight / std::max(content.height, cutHeight) : 0;
        StoreDrawImage(frame, content.client, STORE_FILE_BACKDROP, layer, {0, 0, 1, 1 - cutFraction});
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code < FRAME_NOTIFY_USER)
            return;
        if (notify.childId > PAGE_CHILD_COUNT)
            return OnDialogClosed(notify.childId, notify.code);
        switch (notify.childId) {
        case CHILD_CHECKOUT: return OnCheckoutNotify(notify);
        case CHILD_NEW_LOGIN: return SetComplete(NEW_LOGIN, bool(notify.a));
        case CHILD_NEW_DETAILS: return SetComplete(NEW_DETAILS, bool(notify.a));
        case CHILD_LINK: return OnLinkNotify(notify);
        case CHILD_CONFIRM: return OnConfirmNotify(notify.code);
        case CHILD_PHONE: return OnPhoneFailed(notify.a.Ptr<const GcStorePhoneResult>());
        case CHILD_BAR: return notify.code == STORE_BAR_NOTIFY_CHECKOUT ? BeginCheckout(CHECKOUT) : AskToLeave();
        case CHILD_CATALOG: return ShowFlyingCover(notify.a.U32(), notify.b.U32());
        default:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                OnClick(notify.childId);
        }
    }

    void OnEvent(const FrameAppEventMsg& event) override {
        switch (event.code) {
        case GcEventLogin:                        // after a lost connection
            return NotifyWindows(STORE_MSG_TERMS_CHANGED);
        case GcEventStore: return OnAccount(GcEventStore.Read(event.data));
        case GcEventStorePrices: return OnPrices(GcEventStorePrices.Read(event.data));
        case GcEventStorePaid: return OnPaid(GcEventStorePaid.Read(event.data));
        case GcEventStorePhonePaid: return OnPaid(GcEventStorePhonePaid.Read(event.data));
        }
    }

    void GetCart(StoreCart*& cart) { cart = &m_cart; }
    void OnCartChanged() {
        if (m_page != CHECKOUT)
            return;
        if (m_cart.Lines().empty())
            GoBack();
        Send(CHILD_CHECKOUT, STORE_CHECKOUT_REQUEST_QUOTE);
    }
    void OnSelected(u32 entry) {
        m_selected = entry;
        UpdateBackdrop();
    }
    void OnPhoneEntry() { BeginCheckout(PHONE); }
    void OpenCategory(u32 category) {
        ShowPage(PageId(GAMES + category));
        NotifyWindows(STORE_MSG_CATEGORY_SHOWN, category);
    }
    // An order can't be cancelled. If there is no answer for a long time, the player can leave the store.
    void ShowWaitBox() {
        constexpr f32 maxSeconds = 600;
        WaitForAnswer(0);
        FrameSetTimer(frame, TIMER_ORDER, maxSeconds);
    }
    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_ORDER)
            ShowIdleMessage();
        else
            CStorePage::OnTimer(timer);
    }

private:
    static constexpr u32 TIMER_ORDER = 0;

    enum class Account {
        None,                                     // the player hasn't linked an account of the store yet
        Linking,                                  // until the prices for the new account have arrived
        Linked,
    };

    StoreOpening  m_opening;
    StoreCart     m_cart;
    StoreBackdrop m_backdrop;
    Account m_account = Account::None;
    PageId m_page = LINK_CHOICE;                  // not shown before the prices have arrived
    PageId m_previousPage[PAGE_COUNT] = {};       // for each page, where "back" leads
    PageId m_paymentPage = CHECKOUT;              // or PHONE
    bool m_isComplete[PAGE_COUNT] = {};           // for each page, whether its form is filled in
    u32  m_selected = STORE_NO_ENTRY;

    // Pages

    // Shows a page, with the children that it shares with others. `previous` is the page to which "back" leads.
    void ShowPage(PageId page, PageId previous = START) {
        m_page = page;
        m_previousPage[page] = previous;
        UpdateBackdrop();
        FrameInvalidate(frame);                   // only some pages have an image in the background
        for (u32 id = 0; id < PAGE_CHILD_COUNT; ++id)
            ShowChild(id);
        FrameApplyForm(frame, u"Store-Base");
        if (PAGE_STYLES[page].form)
            FrameApplyForm(frame, PAGE_STYLES[page].form);
        EnableButtons();
        for (u32 id = 0; id < PAGE_CHILD_COUNT; ++id)
            if (IsOnPage(id) && CHILDREN[id].flags & TAKES_FOCUS)
                FocusAfterLayout(id);
        if (page == CHECKOUT)
            Send(CHILD_CHECKOUT, STORE_CHECKOUT_REQUEST_QUOTE);
        else if (page == PHONE)
            Send(CHILD_PHONE, STORE_PHONE_BEGIN);
    }
    void GoBack() { ShowPage(m_previousPage[m_page], m_previousPage[m_previousPage[m_page]]); }

    bool IsOnPage(u32 id) const { return CHILDREN[id].pages & PageMask(m_page); }
    // Shows the child if it belongs to the current page, and otherwise hides it. Creates it when it is needed for the
    // first time.
    void ShowChild(u32 id) {
        HFrame child = Child(id);
        const bool isNeeded = IsOnPage(id), isShown = child && FrameIsShown(child);
        if (isNeeded == isShown)
            return;
        if (!child)
            child = CreateChild(id);
        FrameShow(child, isNeeded);
        FrameAnimateAlpha(child, FRAME_FADE_FROM_START, 0, 1, STORE_FADE_SECONDS);
    }
    HFrame CreateChild(u32 id) {
        const auto& row = CHILDREN[id];
        HFrame child = FrameCreate(frame, 0, id, row.proc, {}, row.name);
        FrameSetPriority(child, row.priority);
        if (row.flags & HAS_BORDER)
            FrameAddProc(child, StoreBorderProc);
        return child;
    }
    void SetComplete(PageId page, bool isComplete) {
        m_isComplete[page] = isComplete;
        EnableButtons();
    }
    void EnableButtons() {
        for (u32 id = 0; id < PAGE_CHILD_COUNT; ++id)
            if (CHILDREN[id].flags & NEEDS_COMPLETE && Child(id))
                Enable(id, IsOnPage(id) && m_isComplete[m_page]);
    }
    void UpdateBackdrop() {
        m_backdrop.SetStyle(PAGE_STYLES[m_page].style, m_page == START ? STORE_NO_ENTRY : m_selected);
    }
    FrameRect GetCartIconRect() const {
        FrameRect rect = GetRectIn(HFrame(Send(CHILD_BAR, STORE_BAR_GET_CART_BUTTON)), frame);
        rect.left = rect.right - (rect.top - rect.bottom);        // the icon is square
        return rect;
    }

    // Notifications from the pages

    void OnCheckoutNotify(const FrameNotify& notify) {
        if (notify.code == CStoreForm::NOTIFY_COMPLETE)
            return SetComplete(CHECKOUT, bool(notify.a));
        if (m_page != CHECKOUT)
            return;
        if (notify.code == STORE_CHECKOUT_NOTIFY_IDLE)
            ShowIdleMessage();
        else
            GoBack();                             // STORE_CHECKOUT_NOTIFY_NO_QUOTE
    }
    void OnLinkNotify(const FrameNotify& notify) {
        if (notify.code == CStoreForm::NOTIFY_COMPLETE)
            return SetComplete(LINK_LOGIN, bool(notify.a));
        // Otherwise, it is STORE_LINK_NOTIFY_CHOICE. Without an account, the player can continue by creating one.
        const bool hasAccount = bool(notify.a);
        m_isComplete[LINK_CHOICE] = !hasAccount;
        ShowPage(hasAccount ? LINK_LOGIN : LINK_CHOICE, m_previousPage[m_page]);
    }
    // Called when the player has read the confirmation of an order.
    void OnConfirmNotify(u32 code) {
        if (code == STORE_CONFIRM_NOTIFY_LEAVE)
            return Leave();
        m_cart.Clear();
        ShowPage(START);
        NotifyWindows(STORE_MSG_SELECTION_CLEARED);
    }
    // Called without an answer if the player has cancelled.
    void OnPhoneFailed(const GcStorePhoneResult* answer) {
        GoBack();
        if (answer)
            UiErrorSetText(frame, CHILD_NOTICE, GcEventStorePhoneOption, *answer);
    }
    // When the player adds an entry to the cart, shows its cover flying from the catalogue to the cart.
    void ShowFlyingCover(u32 entry, HFrame image) {
        StoreFlyImage(frame, CHILD_FLYING_IMAGE, StoreGetCover(entry, 1), GetRectIn(image, frame), GetCartIconRect());
    }
    void OnClick(u32 child) {
        StoreClickSound();
        switch (child) {
        case CHILD_CANCEL:
        case CHILD_BACK:
        case CHILD_TO_START: return GoBack();
        case CHILD_NEXT: return ShowPage(m_page == LINK_CHOICE ? NEW_DETAILS : NEW_LOGIN, m_page);
        case CHILD_BUY: return PlaceOrder();
        case CHILD_CREATE:
        case CHILD_LOG_IN: return LinkAccount();
        case CHILD_LOGO:
        case CHILD_PROMOTION:
            if (BROWSING & PageMask(m_page))
                ShowPage(START);
        }
    }
    // Shows the page for paying. Before that, the player has to link a store account if none is linked yet.
    void BeginCheckout(PageId paymentPage) {
        m_paymentPage = paymentPage;
        if (m_account == Account::Linked)
            return ShowPage(paymentPage, m_page);
        const bool hasAccount = Send(CHILD_LINK, STORE_PAGE_CLEAR_SECRETS) != 0;
        ShowPage(hasAccount ? LINK_LOGIN : LINK_CHOICE, m_page);
    }

    // Dialogs

    void CheckLanguage() {
        constexpr u32 textNotInStore = 40930;
        UiLanguageReason reason;
        const u32 language = UiLanguageGet(UI_LANGUAGE_TEXT);
        if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT, &reason))
            return;
        // Use the default language or, if that is the one that isn't allowed, English.
        UiLanguageOverride(UiLanguageDefault(), TextEnglish, UI_LANGUAGE_TEXT);
        if (reason == UiLanguageReason::NotInStore)
            UiMessageBoxCreate(frame, CHILD_NOTICE,
                               TextEncodeIdArgs(textNotInStore, {{TextEncoded1, LangGetName(language)}}));
    }
    void AskToLeave() {
        constexpr u32 textReallyLeave = 38537;
        if (m_cart.Lines().empty())
            return Leave();
        Ask(CHILD_LEAVE_QUESTION, TextEncodeId(textReallyLeave));
    }
    void ShowIdleMessage() {
        constexpr u32 textTooLong = 41252;
        if (Child(CHILD_IDLE))
            return;
        Show(CHILD_CHECKOUT, false);
        Send(CHILD_CHECKOUT, STORE_PAGE_CLEAR_SECRETS);
        UiMessageBoxCreate(frame, CHILD_IDLE,
                           Child(CHILD_WAIT) ? TextEncodePlain(UI_ERROR_ORDER_IS_OPEN) : TextEncodeId(textTooLong));
        Close(CHILD_WAIT);
    }
    // Called when the player has closed a dialog or an error page.
    void OnDialogClosed(u32 child, u32 code) {
        const bool shouldRetry = code == UI_ERROR_NOTIFY_AGREED;
        switch (child) {
        case CHILD_LEAVE_QUESTION:
            if (code == DLG_MSG_NOTIFY_YES)
                Leave();
            return;
        case CHILD_WAIT:
        case CHILD_CONNECTING:
            if (code == DLG_MSG_NOTIFY_CANCEL)
                CancelWaiting();
            return;
        case CHILD_IDLE: return Leave();
        case CHILD_ACCOUNT_ERROR: return OnAccountErrorClosed(shouldRetry);
        case CHILD_PRICES_ERROR: return shouldRetry ? RequestPrices() : Leave();
        case CHILD_PURCHASE_ERROR:
            // The player may have had to log in again. The order isn't repeated after that, but needs a new quote.
            if (shouldRetry && m_page == CHECKOUT)
                Send(CHILD_CHECKOUT, STORE_CHECKOUT_REQUEST_QUOTE);
            return FrameEnable(frame, true);
        case CHILD_NOTICE: return FrameEnable(frame, true);
        }
    }
    // The error is about opening the store or, once the store is open, about linking an account.
    void OnAccountErrorClosed(bool shouldRetry) {
        const bool isOpening = m_page == LINK_CHOICE;     // the initial value, until the prices have arrived
        if (isOpening && shouldRetry)
            OpenStore();
        else if (isOpening)
            Leave();
        else if (shouldRetry)
            LinkAccount();
        else
            FrameEnable(frame, true);
    }
    void Leave() {
        FrameEnable(frame, false);
        FrameNotifyParent(frame, STORE_NOTIFY_CLOSED);
    }

    // Requests

    void WaitForAnswer(u32 requestType) {
        FrameEnable(frame, false);
        AddWaitBox(CHILD_WAIT, requestType);
    }
    void CancelWaiting() {
        for (u32 id : {CHILD_WAIT, CHILD_CONNECTING})
            Close(id);
        m_account = Account::None;
        if (m_page == LINK_CHOICE)
            Leave();
        else
            FrameEnable(frame, true);
    }

    void OpenStore() {
        WaitForServer(CHILD_CONNECTING, GcTypeStoreOpen);
        GcStoreRequest29(m_opening.source);
    }
    // Links the player's game account to the store account that they have just created or logged in to.
    void LinkAccount() {
        if (m_page == NEW_LOGIN)
            CreateStoreAccount();
        else
            LinkExistingAccount();
    }
    void CreateStoreAccount() {
        WaitForAnswer(GcTypeStoreBilling);
        m_account = Account::Linking;
        GcSecret<GcBillingForm> form;
        for (u32 id : {CHILD_NEW_DETAILS, CHILD_NEW_LOGIN})
            Send(id, STORE_PAGE_GET_RECORD, static_cast<GcBillingForm*>(&form));
        GcStoreSendBillingForm(form);
    }
    void LinkExistingAccount() {
        WaitForAnswer(GcTypeStoreLink);
        m_account = Account::Linking;
        GcSecret<StoreLogin> login;
        Send(CHILD_LINK, STORE_PAGE_GET_RECORD, static_cast<StoreLogin*>(&login));
        GcStoreRequest36(login.name, login.password);    // links the store's account to the game's account
    }
    // Handles the answers to OpenStore and LinkAccount.
    void OnAccount(const GcNumberResult& answer) {
        constexpr u32 notLinked = 176;            // the game's account has no account of the store yet
        if (answer.result == GcResultCancelled)
            return;
        Close(CHILD_CONNECTING);
        Close(CHILD_WAIT);
        if (answer.result != GcResultOk)
            m_account = Account::None;
        else if (m_account != Account::Linking)   // OnPrices completes the linking
            m_account = Account::Linked;
        if (answer.result != GcResultOk && answer.result != notLinked)
            return UiErrorSetText(frame, CHILD_ACCOUNT_ERROR, GcEventStore, answer);
        for (u32 id : {CHILD_LINK, CHILD_NEW_LOGIN})
            Send(id, STORE_PAGE_CLEAR_SECRETS);
        RequestPrices();
    }

    void RequestPrices() {
        WaitForServer(CHILD_CONNECTING, GcTypeStorePrices);
        if (m_account == Account::None)
            GcStoreListItemsAlt();
        else
            GcStoreListItems();
    }
    // The prices are the last thing that the store needs. Now the first page can be shown.
    void OnPrices(const GcStorePricesResult& list) {
        if (list.result == GcResultCancelled)
            return;
        Close(CHILD_CONNECTING);
        if (list.result != GcResultOk || !m_cart.SetPrices(list))
            return UiErrorShowResult(frame, CHILD_PRICES_ERROR, list.result ? list.result : u32(GcResultTooMuch));
        NotifyWindows(STORE_MSG_TERMS_CHANGED);
        FrameEnable(frame, true);
        for (u32 category = 0; category < STORE_CATEGORY_COUNT; ++category)
            StoreFilePrefetch(category);
        // If the player has just linked an account, they were on their way to the payment page.
        if (m_account != Account::Linking) {
            const bool showsPromotion = std::exchange(m_opening.showsPromotion, false);
            return ShowPage(showsPromotion ? PROMOTION : START);
        }
        m_account = Account::Linked;
        ShowPage(m_paymentPage);
    }

    void PlaceOrder() {
        if (Child(CHILD_WAIT) || !m_isComplete[CHECKOUT])
            return;
        GcSecret<GcCardPayment> payment;
        Send(CHILD_CHECKOUT, STORE_PAGE_GET_RECORD, static_cast<GcCardPayment*>(&payment));
        ShowWaitBox();
        const StoreOrder order(m_cart);
        GcStorePayByCard(order.codes, order.quantities, payment);
    }
    // If the payment was successful, the order counts as paid even if the answer's other fields are invalid. Otherwise,
    // the player might buy everything again.
    void OnPaid(GcStorePaymentResult paid) {
        Close(CHILD_WAIT);
        FrameKillTimer(frame, TIMER_ORDER);
        if (paid.result != GcResultOk) {
            UiErrorSetText(frame, CHILD_PURCHASE_ERROR, GcEventStorePaid, paid);
            return NotifyWindows(STORE_MSG_PURCHASE_DONE, false);
        }
        if (paid.currency >= STORE_CURRENCY_COUNT)
            paid.currency = m_cart.Currency();
        FrameEnable(frame, true);
        ShowPage(CONFIRM);
        Send(CHILD_CONFIRM, STORE_CONFIRM_SHOW, &paid);
        m_cart.OnPurchased(paid);
        MsCliInvalidateCache();
        NotifyWindows(STORE_MSG_PURCHASE_DONE, true);
    }
};

}  // namespace

intptr_t StoreRootProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CStore>(msg, a, b); }
