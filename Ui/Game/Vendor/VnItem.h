#pragma once
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiPage.h"

// An item on a vendor's page: a row of a select list, or the pane that describes the selected item. Create parameter:
// the item, or 0.
intptr_t VnItemProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Handles FRAME_MSG_PLACED: the frame's tooltip will open towards the middle of the screen.
void VnItemPlaceTooltip(HFrame frame, const FramePlacedMsg& placed);

enum : u32 {                                        // style
    VN_ITEM_DETAIL = 0x400,                         // the pane, not a row
    VN_ITEM_PLAIN_FORM = 0x800,                     // applies the default form
};
enum : u32 {                                        // 64 and 65 are CTL_ITEM_DESELECTED and CTL_ITEM_SELECTED
    VN_ITEM_CLEAR = 66,                             // redraws nothing, so hide the frame, too
    VN_ITEM_GET = 68,                               // returns the item
    VN_ITEM_SET = 69,                               // a: the item
    VN_ITEM_SET_BATCH = 70,                         // a: the quantity in the item's name; 0: the item's own quantity
    VN_ITEM_GET_QUANTITY = 71,                      // returns the quantity that is chosen in the pane
    VN_ITEM_SET_PRICE = 72,                         // a: gold; for prices that only the page can determine
};
enum : u32 {
    VN_ITEM_NOTIFY_CLICK = 7, VN_ITEM_NOTIFY_DOUBLE_CLICK = 8,
    VN_ITEM_NOTIFY_DEAL_POSSIBLE = 9,               // sent by the pane; a: whether the deal can be made
};

// The base class of all rows and panes for items, used with VnEntry. They all handle the same messages. A derived class
// creates its own children, calls CVnItem::OnCreate, and then applies the form with the layout of the children.
class CVnItem : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CVnItem::Clear>(VN_ITEM_CLEAR), On<&CVnItem::GetItem>(VN_ITEM_GET), On<&CVnItem::SetItem>(VN_ITEM_SET),
            On<&CVnItem::SetBatch>(VN_ITEM_SET_BATCH), On<&CVnItem::GetQuantity>(VN_ITEM_GET_QUANTITY),
            On<&CVnItem::SetPrice>(VN_ITEM_SET_PRICE),
            On<&CVnItem::OnChanged>(UI_MSG_ITEM_CHANGED, UI_MSG_VENDOR_REMAINING_CHANGED),
            On<&CVnItem::OnMoved>(UI_MSG_ITEM_ADDED, UI_MSG_ITEM_REMOVED),
            On<&CVnItem::OnFundsChanged>(UI_MSG_GOLD_CHANGED, UI_MSG_COUNTER_CHANGED),
            On<&CVnItem::UpdateImage>(UI_MSG_ITEM_EQUIPPED, UI_MSG_ITEM_UNEQUIPPED),
        };
    }

    void OnCreate(FrameArg item) override;
    void OnChildNotify(const FrameNotify& notify) override;
    void OnLayout(const FramePlacedMsg& placed) override { VnItemPlaceTooltip(frame, placed); }

    void Clear() { m_item = 0; }
    intptr_t GetItem() { return m_item; }
    void SetItem(u32 item);
    void SetBatch(u32 batch);
    intptr_t GetQuantity();
    virtual void SetPrice(u32 /*gold*/) {}
    void OnChanged(const ItemMsg& event) { RefreshFor(event.item); }
    void OnMoved(const ItemSlotMsg& event) { RefreshFor(event.item); }
    void OnFundsChanged() { RefreshFor(VN_GOLD); }
    void UpdateImage();

protected:
    // Layout forms refer to the children as "ImgItem", "TxtName" and, only in the pane, "TxtDesc". AddPrice adds "Gold"
    // and, only in the pane, "QuantityEdit". The item's name doesn't have the id UI_ROW_TEXT, because that child
    // changes its colour when the row is selected.
    enum : u32 {
        CHILD_IMAGE = UI_ROW_TEXT + 1, CHILD_DESCRIPTION, CHILD_NAME, CHILD_GOLD, CHILD_QUANTITY, CHILD_FIRST_FREE,
    };

    virtual void AdjustNameFlags(u32& /*flags*/) {}
    virtual void Refresh(bool isNewItem);
    virtual void SetTooltip();
    virtual bool DependsOn(u32 itemOrGold) const;       // whether its change affects what is shown

    bool IsPane() const { return HasStyle(VN_ITEM_DETAIL); }
    void AddPrice(u32 goldStyle);
    // Limits the quantity that can be chosen in the pane, and returns the chosen one. Rows have no such choice and
    // return `initialQuantity`.
    u32 LimitQuantity(u64 maximum, bool isNewItem, u32 initialQuantity = 1);
    u64 GetMaxPerOrder() const { return ItCliGetItemInfo(m_item).flags & ITEM_STACKS ? ITEM_MAX_STACK : 10; }
    void ShowPrice(u64 gold);
    void NotifyDealPossible(bool isPossible);

    u32 m_item = 0, m_batch = 0;

private:
    void RefreshFor(u32 itemOrGold);
};

// The procedure of a row or pane. Rows are highlighted while they are selected.
template <typename T>
intptr_t VnEntry(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE && !(*a.Ref<FrameProcQuery>().style & VN_ITEM_DETAIL))
        a.Ref<FrameProcQuery>().baseProc = UiCtlRowProc;
    return UiCtlInstance<T>(msg, a, b);
}
