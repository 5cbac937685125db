#pragma once
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiPage.h"

// An item on a vendor's page: a row of a select list, or the pane that tells more of the chosen one. Create parameter:
// the item, or 0.
intptr_t VnItemProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// The answer to FRAME_MSG_PLACED: the frame's tooltip opens towards the middle of the screen.
void VnItemPlaceTooltip(HFrame frame, const FramePlacedMsg& placed);

enum : u32 { VN_ITEM_DETAIL = 0x400, VN_ITEM_PLAIN_FORM = 0x800 };      // style
enum : u32 {                                        // 64 and 65 are CTL_ITEM_DESELECTED and CTL_ITEM_SELECTED
    VN_ITEM_FORGET = 66,                            // nothing is drawn anew: hide it too
    VN_ITEM_GET = 68,                               // answers the item
    VN_ITEM_SET = 69,                               // a: the item
    VN_ITEM_SET_BATCH = 70,                         // a: the quantity that its name tells; 0: its own
    VN_ITEM_GET_QUANTITY = 71,                      // answers what is chosen in the pane
    VN_ITEM_SET_PRICE = 72,                         // a: gold, where the page knows it
};
enum : u32 {
    VN_ITEM_NOTIFY_CLICK = 7, VN_ITEM_NOTIFY_DOUBLE_CLICK = 8,
    VN_ITEM_NOTIFY_POSSIBLE = 9,                    // from the pane; a: whether the deal can be made
};

// What a page's own entry derives from, for VnEntry. It makes its own children before it hands OnCreate on, and applies
// its form afterwards. All hear the same messages.
class CVnItem : public CUiPage {
public:
    void OnCreate(FrameArg item) override;
    void OnChildNotify(const FrameNotify& notify) override;
    void OnLayout(const FramePlacedMsg& placed) override { VnItemPlaceTooltip(frame, placed); }

    void Forget() { m_item = 0; }
    intptr_t GetItem(FrameArg, FrameArg) { return m_item; }
    void SetItem(u32 item);
    void SetBatch(u32 batch);
    intptr_t GetQuantity(FrameArg, FrameArg);
    virtual void SetPrice(u32 /*gold*/) {}
    void OnChanged(FrameArg a) { RefreshFor(a.Ref<ItemMsg>().item); }
    void OnMoved(FrameArg a) { RefreshFor(a.Ref<ItemSlotMsg>().item); }
    void OnFundsChanged() { RefreshFor(VN_GOLD); }
    void UpdateImage();
    static constexpr UiMessage<CVnItem> MESSAGES[] = {
        {VN_ITEM_FORGET, &CVnItem::Forget},            {VN_ITEM_GET, &CVnItem::GetItem},
        {VN_ITEM_SET, &CVnItem::SetItem},              {VN_ITEM_SET_BATCH, &CVnItem::SetBatch},
        {VN_ITEM_GET_QUANTITY, &CVnItem::GetQuantity}, {VN_ITEM_SET_PRICE, &CVnItem::SetPrice},
        UI_MSG_ITEM_CHANGED,                           {UI_MSG_VENDOR_LEFT, &CVnItem::OnChanged},
        UI_MSG_ITEM_ADDED,                             {UI_MSG_ITEM_REMOVED, &CVnItem::OnMoved},
        UI_MSG_GOLD_CHANGED,                           {UI_MSG_COUNTER_CHANGED, &CVnItem::OnFundsChanged},
        UI_MSG_ITEM_EQUIPPED,                          {UI_MSG_ITEM_UNEQUIPPED, &CVnItem::UpdateImage},
    };

protected:
    // Named "ImgItem", "TxtDesc" (only in the pane), "TxtName", and with AddPrice "Gold" and "QuantityEdit" (only in the
    // pane) for forms. The name keeps its colour.
    enum : u32 {
        CHILD_IMAGE = UI_ROW_TEXT + 1, CHILD_DESCRIPTION, CHILD_NAME, CHILD_GOLD, CHILD_QUANTITY, CHILD_FIRST_FREE,
    };

    virtual void AdjustNameFlags(u32& /*flags*/) {}
    virtual void Refresh(bool isNewItem);
    virtual void SetTooltip();
    virtual bool DependsOn(u32 itemOrGold) const;       // whether a change of that is seen here

    bool IsDetail() const { return HasStyle(VN_ITEM_DETAIL); }
    void AddPrice(u32 goldStyle);
    // The quantity that holds now. A row has none to choose, and answers the first one.
    u32 LimitQuantity(u64 most, bool isNewItem, u32 first = 1);
    u64 MostInOneOrder() const { return ItCliGetItemInfo(m_item).flags & ITEM_STACKS ? ITEM_MAX_STACK : 10; }
    void ShowPrice(u64 gold);
    void TellPossible(bool isPossible);

    u32 m_item = 0, m_batch = 0;

private:
    void RefreshFor(u32 itemOrGold);
};

// The procedure of an entry. Rows have a highlight.
template <typename T>
intptr_t VnEntry(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE && !(*a.Ref<FrameProcQuery>().style & VN_ITEM_DETAIL))
        a.Ref<FrameProcQuery>().baseProc = UiCtlRowProc;
    return UiCtlInstance<T>(msg, a, b);
}
