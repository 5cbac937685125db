#include "Base/rtl/Str.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliPlayer.h"
#include "Ui/Game/Item/GmTipItem.h"
#include "Ui/Game/Vendor/VnFilterButton.h"
#include "Ui/Game/Vendor/VnItemPage.h"
#include "Ui/Game/Vendor/VnPlayerInventory.h"
#include "Ui/Game/Vendor/VnQuantity.h"
#include "Ui/UiSkin.h"

// A trader deals in one kind of goods, in batches, at prices that change. The listed price is a guide: the player asks
// for a quote, which holds until something else is chosen.

namespace {

// Item types, and two kinds that are parts of one.
enum TraderGoods : u32 { GOODS_SIGILS = 14, GOODS_RUNES = 257, GOODS_RARE_MATERIALS = 258 };

bool IsTraded(u32 item, u32 goods) {
    const ItemInfo& info = ItCliGetItemInfo(item);
    const bool isFree = !(info.flags & ITEM_BOUND), isMaterial = info.type == ITEM_TYPE_MATERIAL && isFree;
    switch (goods) {
    case ITEM_TYPE_DYE: return info.type == goods && isFree && info.color >= 2 && info.color != ITEM_NO_DYE_COLOR;
    case ITEM_TYPE_MATERIAL: return isMaterial && info.flags & ITEM_COMMON_MATERIAL;
    case GOODS_RARE_MATERIALS: return isMaterial && !(info.flags & (ITEM_COMMON_MATERIAL | ITEM_RARE));
    case GOODS_RUNES: return ItCliGetUpgradeKind(item) == 0 && !(info.flags & ITEM_SALVAGE_ASKS);
    case GOODS_SIGILS:
    case ITEM_TYPE_SCROLL: return info.type == goods;
    default: return false;
    }
}

template <bool IsOwn>                               // the player's, to be sold
class TTraderItem : public CVnItem {
public:
    void OnCreate(FrameArg item) override {
        AddChildren();
        CVnItem::OnCreate(item);
        const bool stacks = ItCliGetItemInfo(m_item).flags & ITEM_STACKS;
        FrameApplyForm(frame, !IsOwn       ? IsDetail() ? u"VnTradeBuy-Item-Detail" : u"VnTradeBuy-Item"
                              : IsDetail() ? u"VnTradeSell-Item-Detail"
                              : stacks     ? u"VnTradeSell-Item"
                                           : u"VnTradeSell-Item-NonStackable");
    }
    void SetPrice(u32 goldOrUnknown) override {
        ShowPrice(goldOrUnknown);
        if (IsDetail())
            return;
        Show(CHILD_GOLD, goldOrUnknown);
        Show(CHILD_UNKNOWN, !goldOrUnknown);
    }

private:
    enum : u32 { CHILD_GOLD_LABEL = CHILD_FIRST_FREE, CHILD_UNKNOWN, CHILD_BATCHES };

    void AddChildren() {
        constexpr u32 buyLabel = 1053, buyUnknown = 1054, sellLabel = 1062, sellUnknown = 1063;
        const u32 goldStyle = !IsDetail() ? u32(FRAME_STYLE_HIDDEN) : IsOwn ? 0 : u32(GOLD_PRICE);
        FrameCreate(frame, goldStyle, CHILD_GOLD, GmGoldProc, {}, u"Gold");
        if (IsDetail())
            return;
        constexpr u32 right = CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT;
        UiStyleText(AddText(CHILD_GOLD_LABEL, TextEncodeId(IsOwn ? sellLabel : buyLabel), right, u"TxtGoldLabel"),
                    UI_FONT_BODY, UI_COLOR_GREY);
        AddText(CHILD_UNKNOWN, TextEncodeId(IsOwn ? sellUnknown : buyUnknown), right, u"TxtGoldUnknown");
        if (IsOwn)
            AddText(CHILD_BATCHES, nullptr, CTL_TEXT_MIDDLE, u"TxtQuantity");
    }

    void Refresh(bool isNewItem) override {
        CVnItem::Refresh(isNewItem);
        if (HFrame text = Child(CHILD_BATCHES)) {
            const u32 batches = ItCliGetItemQuantity(m_item) / std::max(m_batch, 1u);
            FrameShow(text, m_batch > 1 || batches > 1);
            CtlTextSetText(text, VnCountText(batches));
            UiStyleText(text, UI_FONT_BODY, batches ? UI_COLOR_LABEL : UI_COLOR_WARNING, ITEM_TEXT_SHADOW);
        }
    }
    void SetTooltip() override {
        const TipItemCountRecord record = {m_item, m_batch};
        if (IsOwn && m_batch > 1)
            FrameSetTooltip(frame, 0, GmTipItemUnitProc, &record, sizeof record);
        else
            CVnItem::SetTooltip();
    }
};

class CTraderPage : public CVnItemPage {
public:
    void OnDestroy() override { CancelQuote(); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CHILD_ASK || notify.code != CTL_BTN_NOTIFY_CLICK)
            return CVnItemPage::OnChildNotify(notify);
        const TradeSide side = {0, {&m_selected, 1}};
        if (CanAsk() &&
            CharCliSendTradeQuote(m_kind, false, IsSale() ? side : TradeSide{}, IsSale() ? TradeSide{} : side))
            Enter(State::Asked, m_selected);
    }

    intptr_t DropQuote(FrameArg = {}, FrameArg = {}) {
        CancelQuote();
        return Enter(State::None, 0);
    }
    intptr_t OnQuote(FrameArg a, FrameArg) {
        const auto& quote = a.Ref<QuoteMsg>();
        if (m_state != State::Asked || quote.item != m_quoted)
            return 0;
        m_price = quote.price;
        Send(CHILD_DETAIL, VN_ITEM_SET, m_quoted);
        Send(CHILD_DETAIL, VN_ITEM_SET_BATCH, m_batch);
        Send(CHILD_DETAIL, VN_ITEM_SET_PRICE, m_price);
        return Enter(State::Held, m_quoted);
    }
    intptr_t OnRefused(FrameArg a, FrameArg) {
        constexpr u32 soldOut = 10;
        const auto& answer = a.Ref<VendorMsg>();
        if (answer.kind != m_kind || (m_state != State::Asked && m_state != State::Dealing))
            return 0;
        const u32 item = m_quoted;
        VnShowNotice(frame, CHILD_NOTICE, VnResultTextId(m_kind, answer.result));
        DropQuote();
        if (!IsSale() && answer.result == soldOut)
            Send(CHILD_GOODS, CTL_FRAME_LIST_REMOVE, item);
        return 0;
    }
    intptr_t OnDealt(FrameArg a, FrameArg) { return a.Ref<VendorMsg>().kind == m_kind ? Complete() : 0; }
    intptr_t Update(FrameArg = {}, FrameArg = {}) {
        const bool hasQuote = m_state == State::Held || m_state == State::Dealing;
        FrameShow(Child(CHILD_DETAIL), hasQuote);
        FrameShow(Child(CHILD_ASK), !hasQuote);
        FrameShow(Child(CHILD_ASK_HELP), !hasQuote);
        Enable(CHILD_ASK, CanAsk());
        Enable(CHILD_DEAL, m_state == State::Held && (IsSale() || m_price <= ItCliGetGoldCharacter()));
        return 0;
    }

protected:
    enum : u32 { CHILD_PANEL = CHILD_FIRST_FREE, CHILD_ASK, CHILD_ASK_HELP, CHILD_PROFESSIONS };
    enum class State { None, Asked, Held, Dealing };

    ~CTraderPage() = default;
    virtual HFrame RowOf(u32 item) const = 0;

    void SetUp(const VendorOffer& offer, FrameProc entry, u32 askText, u32 askHelp) {
        m_kind = offer.kind;
        m_batch = std::max(offer.values[1], 1u);
        HFrame panel = FrameCreate(frame, 0, CHILD_PANEL, UiWindowFrameProc, {}, u"QuoteBackground");
        FrameSetProcFlags(panel, UiWindowFrameProc, UI_FRAME_1, 0);
        FrameSetPriority(panel, -1);
        AddButton(CHILD_ASK, askText, 0, u"BtnRequestQuote");
        AddText(CHILD_ASK_HELP, TextEncodeId(askHelp), CTL_TEXT_CENTRE, u"TxtHelpQuote");
        AddDetail(entry, u"ItemDetail");
    }
    bool IsSale() const { return m_kind == VENDOR_TRADER_SELL; }

    void OnChosen(u32 item) override {
        m_selected = item;
        if (m_state != State::Dealing)
            DropQuote();
    }
    intptr_t Complete() {
        if (m_state != State::Dealing)
            return 0;
        if (HFrame row = RowOf(m_quoted))
            FrameSendMessage(row, VN_ITEM_SET_PRICE, m_price);
        ItemPlaySound(VENDOR_SOUND_BOUGHT);
        return DropQuote();
    }

    u32 m_kind = 0, m_batch = 1;
    State m_state = State::None;
    u32 m_quoted = 0;

private:
    // He deals at his quote's price by a button of its own, never by a click too many on a row.
    void OnDoubleClick() override {}

    bool CanAsk() const {
        return m_state == State::None && ItCliItemExists(m_selected) &&
               (!IsSale() || ItCliGetItemQuantity(m_selected) >= m_batch);
    }
    intptr_t Enter(State state, u32 item) {
        m_state = state;
        m_quoted = item;
        return Update();
    }
    void CancelQuote() {
        if (m_state == State::Asked || m_state == State::Held)
            CharCliSendTradeRequest(m_kind);
    }
    void OnDeal() override {
        const TradeSide goods = {0, {&m_quoted, 1}}, gold = {m_price};
        if (m_state == State::Held &&
            CharCliRequestTransaction(m_kind, IsSale() ? goods : gold, IsSale() ? gold : goods))
            Enter(State::Dealing, m_quoted);
    }

    u32 m_selected = 0;
    u32 m_price = 0;                                // of the quote
};

class CTraderSell : public CTraderPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 sell = 1045, ask = 1057, help = 1058, askHelp = 1059;
        const auto& offer = param.Ref<VendorOffer>();
        const VnInventorySetUp setUp = {VnEntry<TTraderItem<true>>, false, IsTraded, offer.values[0]};
        AddHelp(help, CTL_TEXT_TOP);
        AddButtons(sell, u"BtnSell");
        SetUp(offer, setUp.entry, ask, askHelp);
        FrameCreate(frame, 0, CHILD_OWN_ITEMS, VnPlayerInventoryProc, &setUp, u"PlayerInventory");
        FrameApplyForm(frame, u"VnTradeSell");
        m_isListed = true;
        AskPrices();
        Update();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CHILD_OWN_ITEMS || notify.code != VN_INVENTORY_NOTIFY_ROW_ADDED)
            return CTraderPage::OnChildNotify(notify);
        FrameSendMessage(notify.b.U32(), VN_ITEM_SET_BATCH, m_batch);
        if (FrameIsShown(notify.b.U32()))
            m_unpriced.push_back(notify.a.U32());
        if (m_isListed)
            AskPrices();
    }

    void OnPrices(FrameArg a) {
        const auto& list = a.Ref<VendorListMsg>();
        for (size_t i = 0; list.kind == m_kind && i < list.first.size(); ++i) {
            if (HFrame row = RowOf(list.first[i]))
                FrameSendMessage(row, VN_ITEM_SET_PRICE, list.second[i]);
        }
    }
    intptr_t OnItemLost(FrameArg a, FrameArg) { return a.Ref<ItemMsg>().item == m_quoted ? OnBatchGone() : 0; }
    intptr_t OnItemChanged(FrameArg, FrameArg) {
        return m_quoted && ItCliGetItemQuantity(m_quoted) < m_batch ? OnBatchGone() : Update();
    }
    static constexpr UiMessage<CTraderSell> MESSAGES[] = {
        {VENDOR_PAGE_TAB_CHOSEN, &CTraderSell::DropQuote},  {UI_MSG_VENDOR_QUOTE, &CTraderSell::OnQuote},
        {UI_MSG_VENDOR_RESULT, &CTraderSell::OnRefused},    {UI_MSG_VENDOR_DONE, &CTraderSell::OnDealt},
        {UI_MSG_VENDOR_PRICES, &CTraderSell::OnPrices},     {UI_MSG_ITEM_LOST, &CTraderSell::OnItemLost},
        {UI_MSG_ITEM_CHANGED, &CTraderSell::OnItemChanged},
    };

private:
    HFrame RowOf(u32 item) const override { return HFrame(Send(CHILD_OWN_ITEMS, VN_INVENTORY_GET_ROW, item)); }
    intptr_t OnBatchGone() { return m_state == State::Dealing ? Complete() : DropQuote(); }

    void AskPrices() {
        for (std::span<const u32> rest = m_unpriced; !rest.empty();) {
            const size_t count = std::min<size_t>(rest.size(), TRADE_MAX_ITEMS);
            CharCliSendTradeQuote(m_kind, true, {0, rest.first(count)}, {});
            rest = rest.subspan(count);
        }
        m_unpriced.clear();
    }

    std::vector<u32> m_unpriced;
    bool m_isListed = false;                        // the items that were there at first, which are priced together
};

class CTraderBuy : public CTraderPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 buy = 964, ask = 1050, help = 1051, askHelp = 1052, sigilHelp = 99907;
        const auto& offer = param.Ref<VendorOffer>();
        for (u32 i = 0; offer.values[0] == GOODS_RUNES && i < std::size(PROFESSIONS); ++i) {
            char16_t name[16];
            StrPrintfW(name, std::size(name), u"profBtn%u", i);
            FrameSendMessage(FrameCreate(frame, CTL_BTN_RADIO, CHILD_PROFESSIONS + i, VnProfessionButtonProc, {}, name),
                             VN_FILTER_SET, PROFESSIONS[i]);
        }
        AddHelp(offer.values[0] == GOODS_SIGILS ? sigilHelp : help, CTL_TEXT_TOP);
        AddCarriedGold(u"TxtGoldLabel");
        AddButtons(buy, u"BtnBuy");
        SetUp(offer, ENTRY, ask, askHelp);
        AddGoods();
        FrameApplyForm(frame, u"VnTradeBuy");
        Update();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId >= CHILD_PROFESSIONS && notify.code == CTL_BTN_NOTIFY_CHECKED)
            Filter(PROFESSIONS[notify.childId - CHILD_PROFESSIONS]);
        else
            CTraderPage::OnChildNotify(notify);
    }

    void OnPrices(FrameArg a) {
        const auto& list = a.Ref<VendorListMsg>();
        if (list.kind != m_kind)
            return;
        DropQuote();
        Send(CHILD_GOODS, CTL_FRAME_LIST_CLEAR);
        OnChosen(0);
        AddOffered(list.first, ENTRY);
        for (size_t i = 0; i < list.first.size(); ++i) {
            if (HFrame row = RowOf(list.first[i])) {
                FrameSendMessage(row, VN_ITEM_SET_BATCH, m_batch);
                FrameSendMessage(row, VN_ITEM_SET_PRICE, list.second[i]);
            }
        }
        if (!Child(CHILD_PROFESSIONS))
            return;
        const u32 own = CharCliGetPrimaryProfession(CharCliGetOwnAgentId());
        for (u32 i = 0; i < std::size(PROFESSIONS); ++i)
            Send(CHILD_PROFESSIONS + i, CTL_BTN_SET_CHECKED, PROFESSIONS[i] == own);
        Filter(own);
    }
    static constexpr UiMessage<CTraderBuy> MESSAGES[] = {
        {VENDOR_PAGE_TAB_CHOSEN, &CTraderBuy::DropQuote}, {UI_MSG_VENDOR_QUOTE, &CTraderBuy::OnQuote},
        {UI_MSG_VENDOR_RESULT, &CTraderBuy::OnRefused},   {UI_MSG_VENDOR_DONE, &CTraderBuy::OnDealt},
        {UI_MSG_VENDOR_PRICES, &CTraderBuy::OnPrices},    {UI_MSG_GOLD_CHANGED, &CTraderBuy::Update},
    };

private:
    static constexpr FrameProc ENTRY = VnEntry<TTraderItem<false>>;
    static constexpr u32 PROFESSIONS[] = {1, 2, 3, 4, 5, 6, 7, 8, 10, 9, 0};        // 0: goods for all

    HFrame RowOf(u32 item) const override { return CtlFrameListGetItem(Child(CHILD_GOODS), item); }

    void Filter(u32 profession) {
        HFrame list = Child(CHILD_GOODS);
        u32 item = 0, selected = 0;
        CtlFrameListGetSelection(list, &selected);
        for (CtlAdjacent step = CTL_FIRST; CtlFrameListGetAdjacentItem(list, step, item, nullptr, &item);
             step = CTL_NEXT) {
            const u32 own = ItCliGetItemProfession(item);
            const CtlFrameListShow show = {item, own == profession || (!profession && own == PROFESSION_UNKNOWN)};
            FrameSendMessage(list, CTL_FRAME_LIST_SHOW, &show);
            if (item == selected && !show.shown)
                CtlFrameListClearSelection(list);           // nobody buys what he doesn't see
        }
    }
};

}  // namespace

intptr_t VnTradeBuyProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTraderBuy>(msg, a, b); }
intptr_t VnTradeSellProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTraderSell>(msg, a, b); }
