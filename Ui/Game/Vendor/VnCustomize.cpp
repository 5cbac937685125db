/*
 * Lets the player pay gold to have one of their own items customized. The page takes the price
 * from the offer and passes it to the detail pane, which reports whether the deal is possible for
 * the item it shows. MakeDeal then either asks a question first or goes straight to Customize,
 * which sends the transaction and records the order.
 */
#include "Engine/Controls/CtlTextMl.h"
#include "Ui/Game/Item/MarpConfirmRemoval.h"
#include "Ui/Game/Vendor/VnItemPage.h"
#include "Ui/Game/Vendor/VnPlayerInventory.h"

namespace {

// Items that are already customized stay in the list even if they can't be customized again.
// Refresh greys them out.
bool IsListed(u32 item, u32) {
    return ItCliGetItemInfo(item).flags & ITEM_CUSTOMIZABLE &&
           (ItCliIsItemCustomized(item) || ItCliCanCustomizeItem(item));
}

class CCustomizeItem : public CVnItem {
public:
    void OnCreate(FrameArg item) override {
        constexpr u32 customizedText = 979;
        if (IsPane())
            AddPrice(GOLD_PRICE);
        else
            FrameSetFont(AddText(CHILD_CUSTOMIZED, TextEncodeId(customizedText), CTL_TEXT_RIGHT | CTL_TEXT_MIDDLE,
                                 u"TxtCustomized"), UI_FONT_FAINT);
        CVnItem::OnCreate(item);
        FrameApplyForm(frame, IsPane() ? u"VnCustomize-Item-Detail" : u"VnCustomize-Item");
    }
    // Doesn't check again whether the deal is possible. The next Refresh does that, so the price
    // should be known before an item is shown.
    void SetPrice(u32 gold) override {
        m_price = gold;
        ShowPrice(gold);
    }

private:
    static constexpr u32 CHILD_CUSTOMIZED = CHILD_FIRST_FREE;

    void Refresh(bool isNewItem) override {
        CVnItem::Refresh(isNewItem);
        const bool isCustomized = ItCliIsItemCustomized(m_item);
        CtlTextMlSetColor(Child(CHILD_NAME), isCustomized ? UI_COLOR_GREY : UI_COLOR_TEXT);
        Show(CHILD_CUSTOMIZED, isCustomized);
        // Both conditions must hold: with a price of 100 and 99 gold remaining, the deal is
        // impossible even for a suitable item.
        NotifyDealPossible(VnGetRemaining(VN_GOLD) >= m_price && ItCliCanCustomizeItem(m_item));
    }

    // The page sends the price to the detail pane only. At 0, the gold check in Refresh passes
    // with any amount.
    u32 m_price = 0;
};

class CCustomize : public CVnItemPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 customizeText = 977, helpText = 978;
        constexpr VnInventorySetUp setUp = {
            .entry = VnEntry<CCustomizeItem>, .showsEquipment = true, .isListed = IsListed,
        };
        m_price = param.Ref<VendorOffer>().price;
        m_request.Listen(frame, VENDOR_CUSTOMIZE, CHILD_NOTICE, VENDOR_SOUND_CUSTOMIZED);
        AddHelp(helpText);
        AddButtons(customizeText, u"BtnCustomize");
        AddDetail(setUp.entry, u"ItemDetail");
        // Needs the pane from AddDetail, and comes before the inventory is created, so that the
        // pane knows the price before an item can be selected.
        Send(CHILD_DETAIL, VN_ITEM_SET_PRICE, m_price);
        FrameCreate(frame, 0, CHILD_OWN_ITEMS, VnPlayerInventoryProc, &setUp, u"PlayerInventory");
        FrameApplyForm(frame, u"VnCustomize");
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_QUESTION, MARP_NOTIFY_CONFIRMED))
            Customize();
        else
            CVnItemPage::OnChildNotify(notify);
    }

private:
    void OnDoubleClick() override {}                // customizing can't be undone, so it requires the button

    // The customized item can arrive some time after the answer. Until then, the player must not pay for it again.
    bool CanOrder(u32 item) const override { return !m_request.WasGranted(item) && CVnItemPage::CanOrder(item); }

    void MakeDeal() override {
        const MarpRemovalRecord question = {GetSelectedItem(), 0};
        // An item with extra flags needs the player's consent. In that case MakeDeal ends here,
        // and OnChildNotify calls Customize after the confirmation.
        if (ItCliGetItemExtraFlags(question.item))
            FrameCreate(frame, 0, CHILD_QUESTION, MarpConfirmRemovalProc, &question);
        else
            Customize();
    }
    void Customize() {
        // Read again instead of being taken from the question, and checked below, because the item
        // may have gone while the question was open.
        const u32 item = GetSelectedItem();
        const VnAmount price = {VN_GOLD, m_price};
        if (!ItCliItemExists(item))
            return;
        const bool wasSent = CharCliRequestTransaction(VENDOR_CUSTOMIZE, {m_price, {&item, 1}}, {});
        // The gold is recorded under VN_GOLD, the same key with which Refresh asks for the
        // remaining gold.
        AddOrder(wasSent, item, {&price, 1});
    }

    u32 m_price = 0;
};

}  // namespace

intptr_t VnCustomizeProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCustomize>(msg, a, b); }
