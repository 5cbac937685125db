#include "Engine/Controls/DlgMsg.h"
#include "Ui/Game/Vendor/VnItemPage.h"
#include "Ui/Game/Vendor/VnPlayerInventory.h"
#include "Ui/Game/Vendor/VnQuantity.h"

// A merchant pays what an item is worth, and asks twice as much.

namespace {

u64 PaidFor(u32 item) { return ItCliGetItemInfo(item).value; }
u64 AskedFor(u32 item) { return 2 * PaidFor(item); }

class CBuyItem : public CVnItem {
public:
    void OnCreate(FrameArg item) override {
        AddPrice(GOLD_PRICE);
        CVnItem::OnCreate(item);
        FrameApplyForm(frame, IsDetail() ? u"VnBuy-Item-Detail" : u"VnBuy-Item");
    }

private:
    void Refresh(bool isNewItem) override {
        CVnItem::Refresh(isNewItem);
        const u64 price = AskedFor(m_item), gold = VnGetLeft(VN_GOLD);
        const u64 total = price * LimitQuantity(std::min(price ? gold / price : ~0ul, MostInOneOrder()), isNewItem);
        ShowPrice(total);
        TellPossible(total <= gold);
    }
};

class CBuy : public CVnItemPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 buy = 964, help = 965;
        constexpr FrameProc entry = VnEntry<CBuyItem>;
        m_request.Listen(frame, VENDOR_BUY, CHILD_NOTICE, VENDOR_SOUND_BOUGHT);
        AddHelp(help);
        AddCarriedGold();
        AddButtons(buy, u"BtnBuy");
        AddDetail(entry, u"Detail");
        AddGoods();
        AddOffered(param.Ref<VendorOffer>().list, entry);
        FrameApplyForm(frame, u"VnBuy");
    }

private:
    void OnDeal() override {
        const u32 item = Chosen();
        const u8 quantity = u8(Quantity());
        const u64 price = AskedFor(item) * quantity;
        const VnShare paid = {VN_GOLD, u32(price)};
        if (ItCliItemExists(item) && VnFitsRequest(price))
            Ordered(CharCliRequestTransaction(VENDOR_BUY, {paid.quantity}, {0, {&item, 1}, {&quantity, 1}}), 0,
                    {&paid, 1});
    }
};

class CSellItem : public CVnItem {
public:
    void OnCreate(FrameArg item) override {
        AddPrice(0);
        if (!IsDetail())
            UiStyleText(AddText(CHILD_COUNT, nullptr, CTL_TEXT_MIDDLE, u"TxtQuantity"), UI_FONT_BODY, UI_COLOR_LABEL,
                        ITEM_TEXT_SHADOW);
        CVnItem::OnCreate(item);
        FrameApplyForm(frame, IsDetail() ? u"VnSell-Item-Detail" : u"VnSell-Item");
    }

private:
    static constexpr u32 CHILD_COUNT = CHILD_FIRST_FREE;

    void Refresh(bool isNewItem) override {
        CVnItem::Refresh(isNewItem);
        const u32 stack = VnGetLeft(m_item);
        if (HFrame count = Child(CHILD_COUNT)) {
            FrameShow(count, stack > 1);
            CtlTextSetText(count, VnCountText(stack));
        }
        const u64 total = PaidFor(m_item) * LimitQuantity(stack, isNewItem, stack);
        ShowPrice(total);
        TellPossible(total && VnFitsRequest(total));
    }
};

class CSell : public CVnItemPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 sell = 1045, help = 1046;
        constexpr VnInventorySetUp setUp = {VnEntry<CSellItem>};
        m_request.Listen(frame, VENDOR_SELL, CHILD_NOTICE, VENDOR_SOUND_SOLD);
        AddHelp(help);
        AddButtons(sell, u"BtnSell");
        AddDetail(setUp.entry, u"ItemDetail");
        FrameCreate(frame, 0, CHILD_OWN_ITEMS, VnPlayerInventoryProc, &setUp, u"PlayerInventory");
        FrameApplyForm(frame, u"VnSell");
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_QUESTION && notify.code == DLG_MSG_NOTIFY_YES)
            Sell();
        else
            CVnItemPage::OnChildNotify(notify);
    }

private:
    void OnDeal() override {
        constexpr u32 reallySell = 36303;
        const u32 item = Chosen();
        const bool isDear = ItCliIsItemCustomized(item) || ItCliGetItemEquipSlot(item) != EQUIP_NONE ||
                            ItCliGetItemWeaponSets(item) || ItCliGetItemInfo(item).flags & (ITEM_RARE | ITEM_UNIQUE);
        if (isDear)
            Ask(CHILD_QUESTION, ItemTextWith(reallySell, ItCliBuildItemName(item, ITEM_NAME_ALL)));
        else
            Sell();
    }
    void Sell() {
        const u32 item = Chosen();
        const u8 quantity = u8(Quantity());
        const VnShare sold = {item, quantity};
        if (const u64 price = PaidFor(item) * quantity; price && VnFitsRequest(price))
            Ordered(CharCliRequestTransaction(VENDOR_SELL, {0, {&item, 1}, {&quantity, 1}}, {u32(price)}), 0,
                    {&sold, 1});
    }
};

}  // namespace

intptr_t VnBuyProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CBuy>(msg, a, b); }
intptr_t VnSellProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CSell>(msg, a, b);
}
