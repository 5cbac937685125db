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
#include "Ui/UiPregame.h"
#include "Ui/UiSkin.h"

// Which page is shown, and the store's talk with the auth server.

namespace {

enum Page : u32 {
    CHECKOUT, CONFIRM, NEW_LOGIN, NEW_DETAILS, LINK_CHOICE, LINK_LOGIN, PHONE, PROMOTION, START, GAMES, EXTRAS, PAGES,
};
constexpr struct { StoreBackdrop::Look look; const char16_t* form; } LOOKS[PAGES] = {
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
constexpr FrameProc CancelProc = ButtonProc<24, CTL_BTN_CANCEL>, BackProc = ButtonProc<27, CTL_BTN_CANCEL>,
                    NextProc = ButtonProc<28, CTL_BTN_DEFAULT>, BuyProc = ButtonProc<37736, CTL_BTN_DEFAULT>;

intptr_t WarningProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 warning = 40542;
    if (!UiCtlAnswerBase(msg, a, CtlTextProc, u32(CTL_TEXT_CENTRE) | CTL_TEXT_MIDDLE))
        return FrameDefaultProc(msg, a, b);
    a.Ref<FrameProcQuery>().baseParam = TextEncodeId(warning);
    return 0;
}

intptr_t TopBarProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0))
        StoreDrawPicture(msg.frame, a.Ref<FrameContentMsg>().client, STORE_FILE_TOP_BAR, 0);
    return FrameDefaultProc(msg, a, b);
}

class CLogo : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 name = 33141;
        UiStyleText(AddLabel(0, name), UI_FONT_BANNER, UI_WHITE);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 1))
            StoreDrawPicture(frame, content.client, STORE_FILE_LOGO, 1);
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
    CHILD_PROMOTION, CHILD_BAR, CHILD_START, CHILD_CATALOG, CHILD_TOP_BAR, CHILD_WARNING, CHILDREN_OF_PAGES,
    CHILD_LEAVE_QUESTION, CHILD_WAIT, CHILD_CONNECTING, CHILD_IDLE, CHILD_ACCOUNT_ERROR, CHILD_PRICES_ERROR,
    CHILD_PURCHASE_ERROR, CHILD_NOTICE, CHILD_FLYING,
};
enum : u32 { TAKES_FOCUS = 0x1, NEEDS_COMPLETE = 0x2, HAS_BORDER = 0x4, FORM = TAKES_FOCUS | HAS_BORDER };

constexpr u32 On(auto... pages) { return ((1u << pages) | ...); }
constexpr u32 BROWSING = On(PROMOTION, START, GAMES, EXTRAS);

constexpr struct {
    const char16_t* name;
    FrameProc proc;
    u32 pages;
    s32 priority;
    u32 flags;
} CHILDREN[CHILDREN_OF_PAGES] = {
    {u"BtnCancel", CancelProc, On(LINK_CHOICE, LINK_LOGIN), 1},
    {u"BtnNext", NextProc, On(NEW_DETAILS, LINK_CHOICE), 1, NEEDS_COMPLETE},
    {u"BtnPrev", BackProc, On(CHECKOUT, NEW_LOGIN, NEW_DETAILS, PHONE), 1},
    {u"BtnShopPrev", BackProc, On(GAMES, EXTRAS), 1},
    {u"Categories", StoreCategoryTabsProc, On(PROMOTION, GAMES, EXTRAS), 2},
    {u"Checkout", StoreCheckoutProc, On(CHECKOUT), 0, FORM},
    {u"CheckoutNext", BuyProc, On(CHECKOUT), 0, NEEDS_COMPLETE},
    {u"Confirm", StoreConfirmProc, On(CONFIRM), 0, FORM},
    {u"CreateLogin", StoreNewLoginProc, On(NEW_LOGIN), 0, FORM},
    {u"CreateNew", StoreNewDetailsProc, On(NEW_DETAILS), 0, FORM},
    {u"NewNext", NextProc, On(NEW_LOGIN), 0, NEEDS_COMPLETE},
    {u"LinkExisting", StoreLinkProc, On(LINK_CHOICE, LINK_LOGIN), -1, FORM},
    {u"LoginNext", NextProc, On(LINK_LOGIN), 1, NEEDS_COMPLETE},
    {u"Logo", UiCtlInstance<CLogo>, ~On(START), 5},
    {u"PhonePayment", StorePhoneProc, On(PHONE), 0, TAKES_FOCUS},
    {u"Promo", StorePromotionProc, On(PROMOTION), 2, FORM},
    {u"NavBar", StoreNavBarProc, BROWSING, 4},
    {u"StartPage", StoreStartProc, On(START), 1, TAKES_FOCUS},
    {u"Store", StoreCatalogProc, On(GAMES, EXTRAS), 0},
    {u"TopBar", TopBarProc, BROWSING, -1},
    {u"Warning", WarningProc, On(CHECKOUT, PHONE, GAMES, EXTRAS), 0},
};

FrameRect RectIn(HFrame frame, HFrame other) {
    const FrameSize size = FrameGetGeometry(frame).size;
    const FramePoint corner = FrameMapPoint(frame, {0, 0}, other);
    return {corner.x, corner.y, corner.x + size.width, corner.y + size.height};
}

class CStore : public CStorePage {
public:
    void OnCreate(FrameArg param) override {
        m_opening = param.Ref<const StoreOpening>();
        m_cart.promotions = m_opening.offers;
        m_cart.offersPriced = m_opening.offersPriced;
        m_cart.tell = [](StoreNotice notice, u32 a, u32 b) { FrameBroadcastMessage(notice, a, b); };
        RegisterMessages({FRAME_MSG_LANGUAGE, FRAME_MSG_APP_EVENT});    // the first already from here
        for (const auto& own : MESSAGES)
            RegisterMessages({own.message});
        Open();
        CheckLanguage();
    }
    void OnDestroy() override {
        UiLanguageClearOverrides();
        StoreFileClear();
        for (u32 type = GcTypeStoreOpen; type <= GcTypeStoreQuote; ++type)
            GcCancelRequestsMatching(type);       // what the server never answers would hold up all that follows
        GcStoreRequest45();
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override {
        if (IsAlive())
            m_cart.FollowLanguage();
    }
    void OnCustomRender(const FrameSelfDrawMsg& draw) override { m_backdrop.Draw(frame, draw.seconds); }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 overTheScene = 4;
        constexpr f32 cutFromCatalog = 105;       // of the picture's foot
        if (!UiIsBuilding(content, overTheScene) || On(PROMOTION, START) & On(m_page))
            return;
        const f32 cut = On(GAMES, EXTRAS) & On(m_page) ? cutFromCatalog / std::max(content.height, cutFromCatalog) : 0;
        StoreDrawPicture(frame, content.client, STORE_FILE_BACKDROP, overTheScene, {0, 0, 1, 1 - cut});
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code < FRAME_NOTIFY_USER)
            return;
        if (notify.childId > CHILDREN_OF_PAGES)
            return OnAnswer(notify.childId, notify.code);
        switch (notify.childId) {
        case CHILD_CHECKOUT:
            if (notify.code == CStoreForm::NOTIFY_COMPLETE)
                SetComplete(CHECKOUT, bool(notify.a));
            else if (m_page == CHECKOUT)
                notify.code == STORE_CHECKOUT_NOTIFY_IDLE ? TellIdle() : GoBack();
            return;
        case CHILD_NEW_LOGIN: return SetComplete(NEW_LOGIN, bool(notify.a));
        case CHILD_NEW_DETAILS: return SetComplete(NEW_DETAILS, bool(notify.a));
        case CHILD_LINK:
            if (notify.code == CStoreForm::NOTIFY_COMPLETE)
                return SetComplete(LINK_LOGIN, bool(notify.a));
            m_isComplete[LINK_CHOICE] = !notify.a;
            return Go(notify.a ? LINK_LOGIN : LINK_CHOICE, m_before[m_page]);
        case CHILD_CONFIRM:
            if (notify.code == STORE_CONFIRM_NOTIFY_LEAVE)
                return Leave();
            m_cart.Clear();
            Go(START);
            return FrameBroadcastMessage(STORE_MSG_SELECTION_CLEARED);
        case CHILD_PHONE:
            GoBack();
            return notify.a ? UiErrorSetText(frame, CHILD_NOTICE, GcEventStorePhoneOption,
                                             notify.a.Ptr<const GcStorePhoneResult>()) : void();
        case CHILD_BAR: return notify.code == STORE_BAR_NOTIFY_CHECKOUT ? BeginCheckout(CHECKOUT) : AskToLeave();
        case CHILD_CATALOG:
            return StoreFlyPicture(frame, CHILD_FLYING, StoreCover(notify.a.U32(), 1), RectIn(notify.b.U32(), frame),
                                   CartSign());
        default:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                OnClick(notify.childId);
        }
    }

    void OnEvent(const FrameAppEventMsg& event) override {
        switch (event.code) {
        case GcEventLogin:                        // once more, after the line was lost
            return FrameBroadcastMessage(STORE_MSG_TERMS_CHANGED);
        case GcEventStore: return OnAccount(*static_cast<const GcNumberResult*>(event.data));
        case GcEventStorePrices: return OnPrices(*static_cast<const GcStorePricesResult*>(event.data));
        case GcEventStorePaid:
        case GcEventStorePhonePaid: return OnPaid(*static_cast<const GcStorePaymentResult*>(event.data));
        }
    }

    void GetCart(FrameArg, FrameArg b) { b.Ref<StoreCart*>() = &m_cart; }
    void OnLeaving() { Leave(); }
    intptr_t OnCartChanged(FrameArg, FrameArg) {
        if (m_page != CHECKOUT)
            return 0;
        if (m_cart.Lines().empty())
            GoBack();
        return Send(CHILD_CHECKOUT, STORE_CHECKOUT_QUOTE);
    }
    void OnSelected(FrameArg a) {
        m_selected = a.U32();
        AimBackdrop();
    }
    void OnPhoneEntry() { BeginCheckout(PHONE); }
    void OpenCategory(FrameArg a) {
        Go(Page(GAMES + a.U32()));
        FrameBroadcastMessage(STORE_MSG_CATEGORY_SHOWN, a);
    }
    void Wait() { WaitFor(0); }                   // for an order, which can't be taken back
    static constexpr UiMessage<CStore> MESSAGES[] = {
        {STORE_MSG_GET_CART, &CStore::GetCart},           {UI_MSG_LEAVE_TO_LOGIN, &CStore::OnLeaving},
        {STORE_MSG_CART_ADDED, &CStore::OnCartChanged},   {STORE_MSG_CART_QUANTITY, &CStore::OnCartChanged},
        {STORE_MSG_CART_REMOVED, &CStore::OnCartChanged}, {STORE_MSG_ENTRY_SELECTED, &CStore::OnSelected},
        {STORE_MSG_PHONE_ENTRY, &CStore::OnPhoneEntry},   {STORE_MSG_OPEN_CATEGORY, &CStore::OpenCategory},
        {STORE_MSG_WAIT, &CStore::Wait},
    };

private:
    enum class Account { None, Linking, Linked };

    StoreOpening  m_opening;
    StoreCart     m_cart;
    StoreBackdrop m_backdrop;
    Account m_account = Account::None;
    Page m_page = LINK_CHOICE;                    // not shown before there are prices
    Page m_before[PAGES] = {};                    // where "back" leads
    Page m_paysOn = CHECKOUT;
    bool m_isComplete[PAGES] = {};
    u32  m_selected = STORE_NO_ENTRY;

    // Pages

    void Go(Page page, Page before = START) {
        m_page = page;
        m_before[page] = before;
        AimBackdrop();
        FrameInvalidate(frame);                   // not every page has the picture behind it
        for (u32 id = 0; id < CHILDREN_OF_PAGES; ++id)
            ShowChild(id);
        FrameApplyForm(frame, u"Store-Base");
        if (LOOKS[page].form)
            FrameApplyForm(frame, LOOKS[page].form);
        EnableButtons();
        for (u32 id = 0; id < CHILDREN_OF_PAGES; ++id)
            if (IsOnPage(id) && CHILDREN[id].flags & TAKES_FOCUS)
                FocusWhenSeen(id);
        if (page == CHECKOUT)
            Send(CHILD_CHECKOUT, STORE_CHECKOUT_QUOTE);
        else if (page == PHONE)
            Send(CHILD_PHONE, STORE_PHONE_BEGIN);
    }
    void GoBack() { Go(m_before[m_page], m_before[m_before[m_page]]); }

    bool IsOnPage(u32 id) const { return CHILDREN[id].pages & On(m_page); }
    void ShowChild(u32 id) {
        const auto& row = CHILDREN[id];
        HFrame child = Child(id);
        if (IsOnPage(id) == (child && FrameIsShown(child)))
            return;
        if (!child) {
            child = FrameCreate(frame, 0, id, row.proc, {}, row.name);
            FrameSetPriority(child, row.priority);
            if (row.flags & HAS_BORDER)
                FrameAddProc(child, StoreBorderProc);
        }
        FrameShow(child, IsOnPage(id));
        FrameAnimateAlpha(child, FRAME_FADE_FROM_START, 0, 1, STORE_FADE_SECONDS);
    }
    void SetComplete(Page page, bool isComplete) {
        m_isComplete[page] = isComplete;
        EnableButtons();
    }
    void EnableButtons() {
        for (u32 id = 0; id < CHILDREN_OF_PAGES; ++id)
            if (CHILDREN[id].flags & NEEDS_COMPLETE && Child(id))
                Enable(id, IsOnPage(id) && m_isComplete[m_page]);
    }
    void AimBackdrop() { m_backdrop.Aim(LOOKS[m_page].look, m_page == START ? STORE_NO_ENTRY : m_selected); }
    FrameRect CartSign() const {
        FrameRect rect = RectIn(HFrame(Send(CHILD_BAR, STORE_BAR_GET_CART_BUTTON)), frame);
        rect.left = rect.right - (rect.top - rect.bottom);
        return rect;
    }

    void OnClick(u32 child) {
        StoreClickSound();
        switch (child) {
        case CHILD_CANCEL:
        case CHILD_BACK:
        case CHILD_TO_START: return GoBack();
        case CHILD_NEXT: return Go(m_page == LINK_CHOICE ? NEW_DETAILS : NEW_LOGIN, m_page);
        case CHILD_BUY: return Buy();
        case CHILD_CREATE:
        case CHILD_LOG_IN: return LinkAccount();
        case CHILD_LOGO:
        case CHILD_PROMOTION:
            if (BROWSING & On(m_page))
                Go(START);
        }
    }
    void BeginCheckout(Page paysOn) {
        m_paysOn = paysOn;
        if (m_account == Account::Linked)
            return Go(paysOn, m_page);
        const bool hasOne = Child(CHILD_LINK) && Send(CHILD_LINK, STORE_PAGE_FORGET);
        Go(hasOne ? LINK_LOGIN : LINK_CHOICE, m_page);
    }

    // Dialogs

    void CheckLanguage() {
        constexpr u32 notInStore = 40930;
        UiLanguageReason reason;
        const u32 language = UiLanguageGet(UI_LANGUAGE_TEXT);
        if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT, &reason))
            return;
        UiLanguageOverride(UiLanguageDefault(), TextEnglish, UI_LANGUAGE_TEXT);
        if (reason == UiLanguageReason::NotInStore)
            UiMessageBoxCreate(frame, CHILD_NOTICE,
                               TextEncodeIdArgs(notInStore, {{TextCoded1, LangGetName(language)}}));
    }
    void AskToLeave() {
        constexpr u32 reallyLeave = 38537;
        if (m_cart.Lines().empty())
            return Leave();
        Ask(CHILD_LEAVE_QUESTION, TextEncodeId(reallyLeave));
    }
    void TellIdle() {
        constexpr u32 tooLong = 41252;
        FrameShow(Child(CHILD_CHECKOUT), false);
        Send(CHILD_CHECKOUT, STORE_PAGE_FORGET);
        UiMessageBoxCreate(frame, CHILD_IDLE,
                           Child(CHILD_WAIT) ? TextEncodePlain(UI_ERROR_ORDER_IS_OPEN) : TextEncodeId(tooLong));
        Close(CHILD_WAIT);
    }
    void OnAnswer(u32 child, u32 code) {
        const bool retries = code == UI_ERROR_NOTIFY_AGREED;
        switch (child) {
        case CHILD_LEAVE_QUESTION: return code == DLG_MSG_NOTIFY_YES ? Leave() : void();
        case CHILD_WAIT:
        case CHILD_CONNECTING: return code == DLG_MSG_NOTIFY_CANCEL ? GiveUp() : void();
        case CHILD_IDLE: return Leave();
        case CHILD_ACCOUNT_ERROR:
            if (retries)
                return m_page == LINK_CHOICE ? Open() : LinkAccount();
            return m_page == LINK_CHOICE ? Leave() : FrameEnable(frame, true);
        case CHILD_PRICES_ERROR: return retries ? AskPrices() : Leave();
        case CHILD_PURCHASE_ERROR:                // who has logged in again hasn't ordered anything by that
            if (retries && m_page == CHECKOUT)
                Send(CHILD_CHECKOUT, STORE_CHECKOUT_QUOTE);
            return FrameEnable(frame, true);
        case CHILD_NOTICE: return FrameEnable(frame, true);
        }
    }
    void Leave() {
        FrameEnable(frame, false);
        FrameNotifyParent(frame, STORE_NOTIFY_CLOSED);
    }

    // Requests

    void WaitFor(u32 requestType) {
        FrameEnable(frame, false);
        AddWait(CHILD_WAIT, requestType);
    }
    void GiveUp() {                               // before the answer
        for (u32 id : {CHILD_WAIT, CHILD_CONNECTING})
            Close(id);
        m_account = Account::None;
        m_page == LINK_CHOICE ? Leave() : FrameEnable(frame, true);
    }

    void Open() {
        WaitForServer(CHILD_CONNECTING, GcTypeStoreOpen);
        GcStoreRequest29(m_opening.source);
    }
    void LinkAccount() {
        WaitFor(m_page == NEW_LOGIN ? GcTypeStoreBilling : GcTypeStoreLink);
        m_account = Account::Linking;
        if (m_page == NEW_LOGIN) {
            GcSecret<GcBillingForm> form;
            for (u32 id : {CHILD_NEW_DETAILS, CHILD_NEW_LOGIN})
                Send(id, STORE_PAGE_FILL, static_cast<GcBillingForm*>(&form));
            return GcStoreSendBillingForm(form);
        }
        GcSecret<StoreLogin> login;
        Send(CHILD_LINK, STORE_PAGE_FILL, static_cast<StoreLogin*>(&login));
        GcStoreRequest36(login.name, login.password);
    }
    void OnAccount(const GcNumberResult& answer) {
        constexpr u32 notLinked = 176;
        if (answer.result == GcResultCancelled)
            return;
        Close(CHILD_CONNECTING);
        Close(CHILD_WAIT);
        if (answer.result != GcResultOk)
            m_account = Account::None;
        else if (m_account == Account::None)
            m_account = Account::Linked;
        if (answer.result != GcResultOk && answer.result != notLinked)
            return UiErrorSetText(frame, CHILD_ACCOUNT_ERROR, GcEventStore, &answer);
        for (u32 id : {CHILD_LINK, CHILD_NEW_LOGIN})
            if (Child(id))
                Send(id, STORE_PAGE_FORGET);
        AskPrices();
    }

    void AskPrices() {
        WaitForServer(CHILD_CONNECTING, GcTypeStorePrices);
        m_account == Account::None ? GcStoreListItemsAlt() : GcStoreListItems();
    }
    void OnPrices(const GcStorePricesResult& list) {
        if (list.result == GcResultCancelled)
            return;
        Close(CHILD_CONNECTING);
        if (list.result != GcResultOk || !m_cart.TakePrices(list))
            return UiErrorShowResult(frame, CHILD_PRICES_ERROR, list.result ? list.result : u32(GcResultTooMuch));
        FrameBroadcastMessage(STORE_MSG_TERMS_CHANGED);
        FrameEnable(frame, true);
        for (u32 category = 0; category < STORE_CATEGORIES; ++category)
            StoreFilePrefetch(category);
        if (m_account != Account::Linking)
            return Go(std::exchange(m_opening.showsPromotion, false) ? PROMOTION : START);
        m_account = Account::Linked;
        Go(m_paysOn);
    }

    void Buy() {
        if (Child(CHILD_WAIT) || !m_isComplete[CHECKOUT])
            return;
        GcSecret<GcCardPayment> payment;
        Send(CHILD_CHECKOUT, STORE_PAGE_FILL, static_cast<GcCardPayment*>(&payment));
        Wait();
        const StoreOrder order(m_cart);
        GcStorePayByCard(order.codes, order.quantities, payment);
    }
    // A success counts as one whatever else it says: nobody is to buy twice.
    void OnPaid(GcStorePaymentResult paid) {
        Close(CHILD_WAIT);
        if (paid.result != GcResultOk) {
            UiErrorSetText(frame, CHILD_PURCHASE_ERROR, GcEventStorePaid, &paid);
            return FrameBroadcastMessage(STORE_MSG_PURCHASE_DONE, false);
        }
        if (paid.currency >= STORE_CURRENCIES)
            paid.currency = m_cart.Currency();
        FrameEnable(frame, true);
        Go(CONFIRM);
        Send(CHILD_CONFIRM, STORE_CONFIRM_SHOW, &paid);
        m_cart.NotePurchase(paid);
        MsCliInvalidateCache();
        FrameBroadcastMessage(STORE_MSG_PURCHASE_DONE, true);
    }
};

}  // namespace

intptr_t StoreRootProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE)
        *a.Ref<FrameProcQuery>().style |= FRAME_STYLE_FILL;
    return UiDialog<CStore>(msg, a, b);
}
