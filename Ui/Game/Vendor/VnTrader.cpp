/*
 * Runs the two pages on which the player sells to a trader or buys from one. Their common base
 * treats a quote as a small state machine: None, QuoteRequested, HasQuote, DealRequested, and back
 * to None when the deal is completed or refused or the quote is dropped. State changes go through
 * SetState, which also updates the controls. The derived pages supply the list: the sell page
 * shows the player's inventory and requests prices for its rows, while the buy page is filled from
 * the price list that arrives. CreateQuotePanel must run before anything depends on the kind or
 * the batch size.
 */
#include "Base/rtl/Str.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliPlayer.h"
#include "Ui/Game/Item/GmTipItem.h"
#include "Ui/Game/Vendor/VnFilterButton.h"
#include "Ui/Game/Vendor/VnItemPage.h"
#include "Ui/Game/Vendor/VnPlayerInventory.h"
#include "Ui/Game/Vendor/VnQuantity.h"
#include "Ui/UiSkin.h"

// A trader buys and sells one type of goods, in batches, at changing prices. The listed price is only a guide. The
// player requests a quote, which is valid until another item is selected.

namespace {

// The goods that a trader deals in: an item type, or one of the last two values, each of which stands for only a part
// of an item type.
enum TraderGoods : u32 { GOODS_SIGILS = 14, GOODS_RUNES = 257, GOODS_RARE_MATERIALS = 258 };

// Returns true if a trader for these goods buys the item. `goods` is a TraderGoods or an item type.
bool IsTraded(u32 item, u32 goods) {
    constexpr u32 upgradeForArmor = 0, firstDyeColor = 2;
    const ItemInfo& info = ItCliGetItemInfo(item);
    const bool isUnbound = !(info.flags & ITEM_BOUND);
    const bool isMaterial = info.type == ITEM_TYPE_MATERIAL && isUnbound;
    const bool isCommonMaterial = info.flags & ITEM_COMMON_MATERIAL;
    switch (goods) {
    case ITEM_TYPE_DYE: {
        // Dyes with a colour below 2, or with the value for no colour, are refused.
        const bool hasColor = info.color >= firstDyeColor && info.color != ITEM_NO_DYE_COLOR;
        return info.type == ITEM_TYPE_DYE && isUnbound && hasColor;
    }
    case ITEM_TYPE_MATERIAL:
        return isMaterial && isCommonMaterial;
    case GOODS_RARE_MATERIALS:
        // Rare here means a material without the common flag. Items that carry ITEM_RARE are
        // excluded all the same.
        return isMaterial && !isCommonMaterial && !(info.flags & ITEM_RARE);
    case GOODS_RUNES: {
        const bool isIdentified = !(info.flags & ITEM_UNIDENTIFIED);
        // The item type isn't checked here: the kind of upgrade decides, and unidentified items
        // are refused.
        return ItCliGetUpgradeKind(item) == upgradeForArmor && isIdentified;
    }
    case GOODS_SIGILS:
    case ITEM_TYPE_SCROLL:
        // Both of these values are item types themselves, so they can be compared directly.
        return info.type == goods;
    default:
        return false;
    }
}

// A row or pane with an item that the player can sell to the trader (`IsSale`) or buy from it.
template <bool IsSale>
class TTraderItem : public CVnItem {
public:
    void OnCreate(FrameArg item) override {
        if (IsPane())
            AddPaneChildren();
        else
            AddRowChildren();
        CVnItem::OnCreate(item);
        // The form comes last because GetFormName reads `m_item` for a sale row, and the item is
        // handed over in the base call above.
        FrameApplyForm(frame, GetFormName());
    }
    // A price of 0 means that it isn't known yet. A row then shows its text instead of the gold,
    // while a pane has no such text to switch to.
    void SetPrice(u32 goldOrUnknown) override {
        ShowPrice(goldOrUnknown);
        if (IsPane())
            return;
        Show(CHILD_GOLD, goldOrUnknown);
        Show(CHILD_UNKNOWN, !goldOrUnknown);
    }

private:
    enum : u32 { CHILD_GOLD_LABEL = CHILD_FIRST_FREE, CHILD_UNKNOWN, CHILD_BATCHES };

    const char16_t* GetFormName() const {
        if (!IsSale)
            return IsPane() ? u"VnTradeBuy-Item-Detail" : u"VnTradeBuy-Item";
        if (IsPane())
            return u"VnTradeSell-Item-Detail";
        // Only sale rows have a separate form for items that don't stack.
        const bool isStackable = ItCliGetItemInfo(m_item).flags & ITEM_STACKS;
        return isStackable ? u"VnTradeSell-Item" : u"VnTradeSell-Item-NonStackable";
    }

    void AddPaneChildren() {
        constexpr u32 goldStyle = IsSale ? 0 : u32(GOLD_PRICE);
        FrameCreate(frame, goldStyle, CHILD_GOLD, GmGoldProc, {}, u"Gold");
    }

    // A row has a label and the price. While the price isn't known, the row shows text in its place.
    void AddRowChildren() {
        constexpr u32 priceText = IsSale ? 1062 : 1053, unknownPriceText = IsSale ? 1063 : 1054;
        constexpr u32 right = CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT;
        // The gold starts hidden and the text for an unknown price visible, which matches a row
        // that has received no price. SetPrice swaps them.
        FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_GOLD, GmGoldProc, {}, u"Gold");
        const HFrame label = AddText(CHILD_GOLD_LABEL, TextEncodeId(priceText), right, u"TxtGoldLabel");
        UiStyleText(label, UI_FONT_BODY, UI_COLOR_GREY);
        AddText(CHILD_UNKNOWN, TextEncodeId(unknownPriceText), right, u"TxtGoldUnknown");
        // The text stays empty until Refresh fills it in. Refresh also recognises a sale row by
        // the presence of this child.
        if (IsSale)
            AddText(CHILD_BATCHES, nullptr, CTL_TEXT_MIDDLE, u"TxtQuantity");
    }

    void Refresh(bool isNewItem) override {
        CVnItem::Refresh(isNewItem);
        if (HFrame text = Child(CHILD_BATCHES)) {
            // Only whole batches count: 25 pieces in batches of 10 give 2, and 7 pieces give 0,
            // which is shown in the warning colour. The lower limit of 1 prevents a division by
            // zero.
            const u32 batches = ItCliGetItemQuantity(m_item) / std::max(m_batch, 1u);
            // A single piece that is traded singly needs no count. With larger batches the count
            // is shown even if it is 0 or 1, so that the player sees whether there is enough to
            // sell.
            FrameShow(text, m_batch > 1 || batches > 1);
            CtlTextSetText(text, VnCountText(batches));
            UiStyleText(text, UI_FONT_BODY, batches ? UI_COLOR_LABEL : UI_COLOR_WARNING, ITEM_TEXT_SHADOW);
        }
    }
    void SetTooltip() override {
        const TipItemCountRecord record = {m_item, m_batch};
        // If goods are sold in batches, the tooltip also receives the batch size. Otherwise the
        // usual item tooltip is enough.
        if (IsSale && m_batch > 1)
            FrameSetTooltip(frame, 0, GmTipItemUnitProc, &record, sizeof record);
        else
            CVnItem::SetTooltip();
    }
};

class CTraderPage : public CVnItemPage {
public:
    // Without CVnItemPage::Messages(): the answers change the state of the quote, and `m_request` is unused.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CTraderPage::DropQuote>(VENDOR_PAGE_TAB_CHOSEN), On<&CTraderPage::OnQuote>(UI_MSG_VENDOR_QUOTE),
            On<&CTraderPage::OnResult>(UI_MSG_VENDOR_RESULT), On<&CTraderPage::OnDone>(UI_MSG_VENDOR_DONE),
        };
    }

    // Only the request is withdrawn. DropQuote would also update the child frames, which is
    // pointless for a page that is going away.
    void OnDestroy() override { CancelQuote(); }
    // Requests a quote for the selected item. `given` and `asked` are from the player's point of view.
    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.Is(CHILD_QUOTE, CTL_BTN_NOTIFY_CLICK))
            return CVnItemPage::OnChildNotify(notify);
        const TradeSide item = {.items = {&m_selected, 1}};
        // In a sale the item is on the given side, in a purchase on the asked side. The other side
        // stays empty, since its gold is what the quote has to tell.
        const TradeSide given = IsSale() ? item : TradeSide(), asked = IsSale() ? TradeSide() : item;
        // The state changes only if the request could be sent, so a failed attempt leaves the
        // button usable. The same call with `true` is used for the prices of the sell list.
        if (CanRequestQuote() && CharCliSendTradeQuote(m_kind, false, given, asked))
            SetState(State::QuoteRequested, m_selected);
    }

    void DropQuote() {
        // CancelQuote reads the state, so it has to run before the reset. In the other order it
        // would find None and send nothing.
        CancelQuote();
        SetState(State::None, 0);
    }
    void OnQuote(const QuoteMsg& quote) {
        // An answer can arrive after the player has selected something else. It is then ignored,
        // because the state is None again or the quote is for another item.
        if (m_state != State::QuoteRequested || quote.item != m_quotedItem)
            return;
        // The price and the detail pane are filled in before SetState, whose Update shows the pane
        // and compares the price with the player's gold.
        m_price = quote.price;
        Send(CHILD_DETAIL, VN_ITEM_SET, m_quotedItem);
        Send(CHILD_DETAIL, VN_ITEM_SET_BATCH, m_batch);
        Send(CHILD_DETAIL, VN_ITEM_SET_PRICE, m_price);
        SetState(State::HasQuote, m_quotedItem);
    }
    // Called when the server refuses a quote or a deal.
    void OnResult(const VendorMsg& answer) override {
        constexpr u32 soldOut = 10;
        // In the other states no answer is expected from this page, so a result doesn't concern
        // it.
        const bool isWaiting = m_state == State::QuoteRequested || m_state == State::DealRequested;
        if (answer.kind != m_kind || !isWaiting)
            return;
        const u32 item = m_quotedItem;              // DropQuote resets it
        VnShowNotice(frame, CHILD_NOTICE, VnResultTextId(m_kind, answer.result));
        DropQuote();
        // Only the buy page lists the trader's goods, so only there is a row removed when the item
        // is sold out.
        if (!IsSale() && answer.result == soldOut)
            Send(CHILD_GOODS, CTL_FRAME_LIST_REMOVE, item);
    }
    void OnDone(const VendorMsg& answer) {
        // OnDealCompleted ignores this unless a deal is pending. On the sell page, the loss of the
        // items may have completed the deal already.
        if (answer.kind == m_kind)
            OnDealCompleted();
    }
    void Update() {
        // While a deal is pending the quote stays visible, but the button for the deal is
        // disabled, so it can't be requested twice.
        const bool hasQuote = m_state == State::HasQuote || m_state == State::DealRequested;
        FrameShow(Child(CHILD_DETAIL), hasQuote);
        FrameShow(Child(CHILD_QUOTE), !hasQuote);
        FrameShow(Child(CHILD_QUOTE_HELP), !hasQuote);
        Enable(CHILD_QUOTE, CanRequestQuote());
        // Only a purchase needs gold. Having exactly the quoted price is enough.
        Enable(CHILD_DEAL, m_state == State::HasQuote && (IsSale() || m_price <= ItCliGetGoldCharacter()));
    }

protected:
    enum : u32 { CHILD_PANEL = CHILD_FIRST_FREE, CHILD_QUOTE, CHILD_QUOTE_HELP, CHILD_PROFESSIONS };
    enum class State { None, QuoteRequested, HasQuote, DealRequested };

    ~CTraderPage() = default;
    virtual HFrame FindRow(u32 item) const = 0;

    void CreateQuotePanel(const VendorOffer& offer, FrameProc entry, u32 quoteText, u32 quoteHelpText) {
        m_kind = offer.kind;
        // The batch size is at least 1 from here on, even if the offer says 0.
        m_batch = std::max(offer.values[1], 1u);
        HFrame panel = FrameCreate(frame, 0, CHILD_PANEL, UiWindowFrameProc, {}, u"QuoteBackground");
        FrameSetProcFlags(panel, UiWindowFrameProc, UI_FRAME_DETAILS, 0);
        FrameSetPriority(panel, -1);
        AddButton(CHILD_QUOTE, quoteText, 0, u"BtnRequestQuote");
        AddText(CHILD_QUOTE_HELP, TextEncodeId(quoteHelpText), CTL_TEXT_CENTRE, u"TxtHelpQuote");
        AddDetail(entry, u"ItemDetail");
    }
    bool IsSale() const { return m_kind == VENDOR_TRADER_SELL; }

    void OnItemSelected(u32 item) override {
        m_selected = item;
        // The new selection is remembered, but a pending deal keeps its item and price:
        // OnDealCompleted still needs them when the answer arrives.
        if (m_state != State::DealRequested)
            DropQuote();
    }
    void OnDealCompleted() {
        if (m_state != State::DealRequested)
            return;
        // The price just paid becomes the listed one. The row may be gone by now, for example
        // after the last piece was sold. This has to happen before DropQuote, which resets the
        // quoted item.
        if (HFrame row = FindRow(m_quotedItem))
            FrameSendMessage(row, VN_ITEM_SET_PRICE, m_price);
        ItemPlaySound(VENDOR_SOUND_BOUGHT);
        DropQuote();
    }

    u32 m_kind = 0, m_batch = 1;
    State m_state = State::None;
    u32 m_quotedItem = 0;

private:
    // A double click doesn't make the deal: the player accepts the quoted price with a separate button.
    void OnDoubleClick() override {}

    bool CanRequestQuote() const {
        // The player must drop one quote before requesting the next. A sale also needs a full
        // batch: with batches of 10, a stack of 9 can't be quoted.
        return m_state == State::None && ItCliItemExists(m_selected) &&
               (!IsSale() || ItCliGetItemQuantity(m_selected) >= m_batch);
    }
    void SetState(State state, u32 item) {
        m_state = state;
        m_quotedItem = item;
        Update();
    }
    void CancelQuote() {
        // A pending deal is deliberately left out, so closing the page or changing the tab sends
        // no cancellation for it.
        if (m_state == State::QuoteRequested || m_state == State::HasQuote)
            CharCliSendTradeRequest(m_kind);
    }
    void MakeDeal() override {
        // The deal uses the quoted item and price, not the current selection. The sides are
        // swapped between sale and purchase, as in the request for the quote.
        const TradeSide goods = {.items = {&m_quotedItem, 1}}, gold = {.gold = m_price};
        if (m_state == State::HasQuote &&
            CharCliRequestTransaction(m_kind, IsSale() ? goods : gold, IsSale() ? gold : goods))
            SetState(State::DealRequested, m_quotedItem);
    }

    u32 m_selected = 0;
    u32 m_price = 0;                                // of the quote
};

class CTraderSell : public CTraderPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CTraderSell::OnPrices>(UI_MSG_VENDOR_PRICES), On<&CTraderSell::OnItemLost>(UI_MSG_ITEM_LOST),
            On<&CTraderSell::OnItemChanged>(UI_MSG_ITEM_CHANGED), CTraderPage::Messages(),
        };
    }

    void OnCreate(FrameArg param) override {
        constexpr u32 sellText = 1045, quoteText = 1057, helpText = 1058, quoteHelpText = 1059;
        const auto& offer = param.Ref<VendorOffer>();
        const u32 goods = offer.values[0];
        // The inventory passes `parameter` to IsTraded as its `goods`, so items that this trader
        // doesn't buy get hidden rows.
        const VnInventorySetUp setUp = {
            .entry = VnEntry<TTraderItem<true>>, .showsEquipment = false, .isListed = IsTraded, .parameter = goods,
        };
        AddHelp(helpText, CTL_TEXT_TOP);
        AddButtons(sellText, u"BtnSell");
        CreateQuotePanel(offer, setUp.entry, quoteText, quoteHelpText);
        // The inventory reports its first rows and selection during this call. The handlers need
        // the batch size, the kind and the quote controls, so CreateQuotePanel must come first.
        FrameCreate(frame, 0, CHILD_OWN_ITEMS, VnPlayerInventoryProc, &setUp, u"PlayerInventory");
        FrameApplyForm(frame, u"VnTradeSell");
        m_hasInitialRows = true;                  // from now on, a new row requests its price itself
        RequestPrices();
        Update();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.Is(CHILD_OWN_ITEMS, VN_INVENTORY_NOTIFY_ROW_ADDED))
            return CTraderPage::OnChildNotify(notify);
        // Hidden rows get the batch size too, but no price is requested for them.
        FrameSendMessage(notify.b.U32(), VN_ITEM_SET_BATCH, m_batch);
        if (FrameIsShown(notify.b.U32()))
            m_unpriced.push_back(notify.a.U32());
        if (m_hasInitialRows)
            RequestPrices();
    }

    void OnPrices(const VendorListMsg& list) {
        if (list.kind != m_kind)
            return;
        for (size_t i = 0; i < list.first.size(); ++i) {
            // A row may have disappeared between the request and the answer. The items and prices
            // are parallel lists.
            if (HFrame row = FindRow(list.first[i]))
                FrameSendMessage(row, VN_ITEM_SET_PRICE, list.second[i]);
        }
    }
    void OnItemLost(const ItemMsg& event) {
        if (event.item == m_quotedItem)
            OnBatchLost();
    }
    void OnItemChanged() {
        // With batches of 10, a stack that falls from 12 to 2 counts as lost. One that falls from
        // 25 to 15 doesn't, so a pending deal then waits for OnDone. Otherwise Update is needed,
        // because a changed quantity can allow or forbid a quote.
        if (m_quotedItem && ItCliGetItemQuantity(m_quotedItem) < m_batch)
            OnBatchLost();
        else
            Update();
    }

private:
    HFrame FindRow(u32 item) const override { return HFrame(Send(CHILD_OWN_ITEMS, VN_INVENTORY_GET_ROW, item)); }
    // If the batch disappears while a deal is pending, the trader has taken it.
    void OnBatchLost() {
        if (m_state == State::DealRequested)
            OnDealCompleted();
        else
            DropQuote();
    }

    // Requests the prices of all new rows, with as many items in a request as fit.
    void RequestPrices() {
        // The span refers to `m_unpriced`, which is therefore cleared only after the loop. If the
        // limit were 16, 40 rows would be sent as 16, 16 and 8. Without new rows, nothing is sent.
        for (std::span<const u32> remaining = m_unpriced; !remaining.empty();) {
            const size_t count = std::min<size_t>(remaining.size(), TRADE_MAX_ITEMS);
            CharCliSendTradeQuote(m_kind, true, {0, remaining.first(count)}, {});
            remaining = remaining.subspan(count);
        }
        m_unpriced.clear();
    }

    std::vector<u32> m_unpriced;
    bool m_hasInitialRows = false;                  // the prices of the initial rows are requested together
};

class CTraderBuy : public CTraderPage {
public:
    static constexpr auto Messages() {
        // A change of gold calls Update because it can make the quoted price affordable or too
        // high.
        return UiMessages{
            On<&CTraderBuy::OnPrices>(UI_MSG_VENDOR_PRICES), On<&CTraderBuy::Update>(UI_MSG_GOLD_CHANGED),
            CTraderPage::Messages(),
        };
    }

    void OnCreate(FrameArg param) override {
        constexpr u32 buyText = 964, quoteText = 1050, helpText = 1051, quoteHelpText = 1052, sigilHelpText = 99907;
        const auto& offer = param.Ref<VendorOffer>();
        const u32 goods = offer.values[0];
        // Only runes have these buttons. OnPrices later checks for the first of them to decide
        // whether to filter.
        if (goods == GOODS_RUNES)
            AddProfessionButtons();
        const u32 help = goods == GOODS_SIGILS ? sigilHelpText : helpText;
        AddHelp(help, CTL_TEXT_TOP);
        AddCarriedGold(u"TxtGoldLabel");
        AddButtons(buyText, u"BtnBuy");
        CreateQuotePanel(offer, ENTRY, quoteText, quoteHelpText);
        AddItemList();
        FrameApplyForm(frame, u"VnTradeBuy");
        Update();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // The buttons use the ids from CHILD_PROFESSIONS upwards, so this must remain the last id
        // of the page.
        if (notify.childId >= CHILD_PROFESSIONS && notify.code == CTL_BTN_NOTIFY_CHECKED)
            ApplyFilter(PROFESSIONS[notify.childId - CHILD_PROFESSIONS]);
        else
            CTraderPage::OnChildNotify(notify);
    }

    // Replaces the goods. Runes are filtered by profession, beginning with that of the player's character.
    void OnPrices(const VendorListMsg& list) {
        const auto& [kind, items, prices] = list;
        if (kind != m_kind)
            return;
        // DropQuote is called directly because OnItemSelected alone would keep a pending deal. The
        // selection is then reset to 0, so that it can't refer to goods that were removed.
        DropQuote();
        Send(CHILD_GOODS, CTL_FRAME_LIST_CLEAR);
        OnItemSelected(0);
        AddItems(items, ENTRY);
        for (size_t i = 0; i < items.size(); ++i) {
            const HFrame row = FindRow(items[i]);
            if (!row)
                continue;
            FrameSendMessage(row, VN_ITEM_SET_BATCH, m_batch);
            FrameSendMessage(row, VN_ITEM_SET_PRICE, prices[i]);
        }
        if (Child(CHILD_PROFESSIONS))
            SelectProfession(CharCliGetPrimaryProfession(CharCliGetOwnAgentId()));
    }

private:
    static constexpr FrameProc ENTRY = VnEntry<TTraderItem<false>>;
    // The position in this array is the button's number: button 8 stands for profession 10 and
    // button 9 for profession 9. Creation, checking and clicks all use this order.
    static constexpr u32 PROFESSIONS[] = {1, 2, 3, 4, 5, 6, 7, 8, 10, 9, 0};        // 0: goods for all professions

    HFrame FindRow(u32 item) const override { return CtlFrameListGetItem(Child(CHILD_GOODS), item); }

    void AddProfessionButtons() {
        for (u32 i = 0; i < std::size(PROFESSIONS); ++i) {
            char16_t name[16];
            StrPrintfW(name, std::size(name), u"profBtn%u", i);
            FrameCreate(frame, CTL_BTN_RADIO, CHILD_PROFESSIONS + i, VnProfessionButtonProc, {}, name);
            Send(CHILD_PROFESSIONS + i, VN_FILTER_SET, PROFESSIONS[i]);
        }
    }

    void SelectProfession(u32 profession) {
        for (u32 i = 0; i < std::size(PROFESSIONS); ++i)
            Send(CHILD_PROFESSIONS + i, CTL_BTN_SET_CHECKED, PROFESSIONS[i] == profession);
        // The filter is applied here directly and doesn't depend on a notification from the
        // buttons.
        ApplyFilter(profession);
    }

    // Returns true if the item is for this profession, or for all professions if `profession` is 0.
    static bool IsForProfession(u32 item, u32 profession) {
        const u32 itemProfession = ItCliGetItemProfession(item);
        if (itemProfession == profession)
            return true;
        // Goods whose profession is unknown appear with those for all professions, and under no
        // other button.
        return !profession && itemProfession == PROFESSION_UNKNOWN;
    }
    // Shows the goods for this profession, or those for all professions if it is 0.
    void ApplyFilter(u32 profession) {
        HFrame list = Child(CHILD_GOODS);
        // This stays 0 if nothing is selected.
        u32 selected = 0;
        CtlFrameListGetSelection(list, &selected);
        u32 item = 0;
        bool hasItem = CtlFrameListGetAdjacentItem(list, CTL_FIRST, 0, nullptr, &item);
        while (hasItem) {
            const CtlFrameListShow show = {item, IsForProfession(item, profession)};
            FrameSendMessage(list, CTL_FRAME_LIST_SHOW, &show);
            if (item == selected && !show.shown)
                CtlFrameListClearSelection(list);           // players must not buy items that they don't see
            // The walk continues from the current item's id, so rows are shown or hidden but not
            // removed on the way.
            hasItem = CtlFrameListGetAdjacentItem(list, CTL_NEXT, item, nullptr, &item);
        }
    }
};

}  // namespace

intptr_t VnTradeBuyProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTraderBuy>(msg, a, b); }
intptr_t VnTradeSellProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTraderSell>(msg, a, b); }
