/*
 * Implements the pages for buying from and selling to a merchant. Each page has an entry class
 * whose instances serve both as rows and as the detail pane. An entry's Refresh limits the
 * quantity, shows the total and reports whether a deal is possible. When the player makes the
 * deal, the page reads item and quantity from the pane, works out the price again, sends the
 * request and records with AddOrder what the player gives.
 */
#include "Engine/Controls/DlgMsg.h"
#include "Ui/Game/Vendor/VnItemPage.h"
#include "Ui/Game/Vendor/VnPlayerInventory.h"
#include "Ui/Game/Vendor/VnQuantity.h"

// A merchant buys items from the player for their value, and sells items for twice as much. In the names below, "buy"
// and "sell" are what the player does.

namespace {

constexpr u32 CAN_REPEAT_ORDER = 0;                 // the subject of orders that don't block others

u64 GetSellingPrice(u32 item) { return ItCliGetItemInfo(item).value; }
// The product is 64 bits wide, so a value of 3,000,000,000 gives 6,000,000,000 instead of
// wrapping. Callers check the range before they narrow a price for a request.
u64 GetBuyingPrice(u32 item) { return 2 * GetSellingPrice(item); }

class CBuyItem : public CVnItem {
public:
    void OnCreate(FrameArg item) override {
        AddPrice(GOLD_PRICE);
        CVnItem::OnCreate(item);
        FrameApplyForm(frame, IsPane() ? u"VnBuy-Item-Detail" : u"VnBuy-Item");
    }

private:
    void Refresh(bool isNewItem) override {
        CVnItem::Refresh(isNewItem);
        const u64 price = GetBuyingPrice(m_item), gold = VnGetRemaining(VN_GOLD);
        // With 250 gold and a price of 40, 6 items are affordable. A price of 0 would divide by
        // zero, so it gets a huge count instead, and GetMaxPerOrder sets the limit.
        const u64 affordableCount = price ? gold / price : ~0ul;
        const u64 total = price * LimitQuantity(std::min(affordableCount, GetMaxPerOrder()), isNewItem);
        ShowPrice(total);
        // The total is compared with the gold as well: at a price of 40 and with 30 gold the
        // affordable count is 0, and a quantity of 1 would still be refused.
        NotifyDealPossible(total <= gold);
    }
};

class CBuy : public CVnItemPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 buyText = 964, helpText = 965;
        constexpr FrameProc entry = VnEntry<CBuyItem>;
        m_request.Listen(frame, VENDOR_BUY, CHILD_NOTICE, VENDOR_SOUND_BOUGHT);
        AddHelp(helpText);
        AddCarriedGold();
        AddButtons(buyText, u"BtnBuy");
        AddDetail(entry, u"Detail");
        AddItemList();
        // The rows go into the list that AddItemList has just created, so the order of these calls
        // matters.
        AddItems(param.Ref<VendorOffer>().list, entry);
        FrameApplyForm(frame, u"VnBuy");
    }

private:
    void MakeDeal() override {
        const u32 item = GetSelectedItem();
        const u8 quantity = u8(GetQuantity());
        // Uses the quantity after it was narrowed to u8, so the gold and the number of items in
        // the request agree.
        const u64 price = GetBuyingPrice(item) * quantity;
        const VnAmount paid = {VN_GOLD, u32(price)};
        // Nothing is sent if the item is gone or the price needs more than 32 bits. The narrowed
        // price in `paid` is not used before this check.
        if (!ItCliItemExists(item) || !VnGoldFitsRequest(price))
            return;
        const TradeSide bought = {.items = {&item, 1}, .quantities = {&quantity, 1}};
        // The side that the player gives comes first, then the side the player receives. Sell
        // passes them in the same order, with the goods first.
        const bool wasSent = CharCliRequestTransaction(VENDOR_BUY, {paid.quantity}, bought);
        AddOrder(wasSent, CAN_REPEAT_ORDER, {&paid, 1});
    }
};

class CSellItem : public CVnItem {
public:
    void OnCreate(FrameArg item) override {
        AddPrice(0);
        if (!IsPane())
            UiStyleText(AddText(CHILD_COUNT, nullptr, CTL_TEXT_MIDDLE, u"TxtQuantity"), UI_FONT_BODY, UI_COLOR_LABEL,
                        ITEM_TEXT_SHADOW);
        CVnItem::OnCreate(item);
        FrameApplyForm(frame, IsPane() ? u"VnSell-Item-Detail" : u"VnSell-Item");
    }

private:
    // Starts after the ids of the base class, so the label can't collide with its children.
    static constexpr u32 CHILD_COUNT = CHILD_FIRST_FREE;

    void Refresh(bool isNewItem) override {
        CVnItem::Refresh(isNewItem);
        const u32 stackSize = VnGetRemaining(m_item);
        // The pane has no such label, because OnCreate adds it to rows only.
        if (HFrame countLabel = Child(CHILD_COUNT)) {
            FrameShow(countLabel, stackSize > 1);
            CtlTextSetText(countLabel, VnCountText(stackSize));
        }
        // Selling starts with the whole stack, whereas buying passes no initial quantity. For a
        // stack of 10 with a value of 25 each, the full total is 250.
        const u32 initialQuantity = stackSize;
        const u64 total = GetSellingPrice(m_item) * LimitQuantity(stackSize, isNewItem, initialQuantity);
        ShowPrice(total);
        // A total of 0, as for an item without value, can't be sold.
        NotifyDealPossible(total && VnGoldFitsRequest(total));
    }
};

class CSell : public CVnItemPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 sellText = 1045, helpText = 1046;
        constexpr VnInventorySetUp setUp = {VnEntry<CSellItem>};
        m_request.Listen(frame, VENDOR_SELL, CHILD_NOTICE, VENDOR_SOUND_SOLD);
        AddHelp(helpText);
        AddButtons(sellText, u"BtnSell");
        AddDetail(setUp.entry, u"ItemDetail");
        // The inventory copies the set-up in its OnCreate, so passing the address of a local is
        // enough.
        FrameCreate(frame, 0, CHILD_OWN_ITEMS, VnPlayerInventoryProc, &setUp, u"PlayerInventory");
        FrameApplyForm(frame, u"VnSell");
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_QUESTION, DLG_MSG_NOTIFY_YES))
            Sell();
        else
            CVnItemPage::OnChildNotify(notify);
    }

private:
    // Asks for confirmation first if the player could regret the sale.
    void MakeDeal() override {
        constexpr u32 questionText = 36303;
        const u32 item = GetSelectedItem();
        // An item counts as in use if it is worn or belongs to a weapon set, even one that isn't
        // active.
        const bool isInUse = ItCliGetItemEquipSlot(item) != EQUIP_NONE || ItCliGetItemWeaponSets(item);
        const bool isValuable =
            ItCliIsItemCustomized(item) || isInUse || ItCliGetItemInfo(item).flags & (ITEM_RARE | ITEM_UNIQUE);
        if (isValuable)
            Ask(CHILD_QUESTION, ItemFormatText(questionText, ItCliBuildItemName(item, ITEM_NAME_ALL)));
        else
            Sell();
    }
    // Called directly by MakeDeal or later, when the question is answered with yes, so it reads
    // the item and quantity from the pane itself.
    void Sell() {
        const u32 item = GetSelectedItem();
        const u8 quantity = u8(GetQuantity());
        const VnAmount sold = {item, quantity};
        const u64 price = GetSellingPrice(item) * quantity;
        if (!price || !VnGoldFitsRequest(price))
            return;
        const TradeSide goods = {.items = {&item, 1}, .quantities = {&quantity, 1}};
        const bool wasSent = CharCliRequestTransaction(VENDOR_SELL, goods, {u32(price)});
        AddOrder(wasSent, CAN_REPEAT_ORDER, {&sold, 1});
    }
};

}  // namespace

intptr_t VnBuyProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CBuy>(msg, a, b); }
intptr_t VnSellProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSell>(msg, a, b); }
