/*
 * Runs a vendor page on which the player selects an item, sees it in a pane and makes a deal. A
 * selection from the goods or from the player's own items goes to the pane, which reports back
 * whether the deal is possible, and this updates the deal button. Clicking the button leads to
 * MakeDeal, and AddOrder records a sent request. The Add methods create the children with the ids
 * that OnChildNotify looks for.
 */
#include "Ui/Game/Vendor/VnItemPage.h"

#include "Engine/Controls/CtlView.h"
#include "Ui/Game/Vendor/VnPlayerInventory.h"
#include "Ui/Game/Vendor/VnQuantity.h"
#include "Ui/UiSkin.h"

void CVnItemPage::OnChildNotify(const FrameNotify& notify) {
    // The list wraps what its rows send, so the outer code only says that a row sent something and
    // the inner code says what. The inner record is read only after the outer code matches.
    const bool isGoodsRowDoubleClicked = notify.Is(CHILD_GOODS, CTL_FRAME_LIST_NOTIFY_ITEM) &&
                                         notify.a.Ref<CtlItemNotify>().code == VN_ITEM_NOTIFY_DOUBLE_CLICK;
    if (notify.Is(CHILD_EXIT, CTL_BTN_NOTIFY_CLICK))
        FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
    else if (notify.Is(CHILD_DEAL, CTL_BTN_NOTIFY_CLICK))
        OnDealClicked();
    else if (notify.Is(CHILD_DETAIL, VN_ITEM_NOTIFY_DEAL_POSSIBLE))
        SetDealPossible(bool(notify.a));
    else if (notify.Is(CHILD_GOODS, CTL_FRAME_LIST_NOTIFY_SELECTED))
        OnItemSelected(notify.a.U32());
    else if (notify.Is(CHILD_OWN_ITEMS, VN_INVENTORY_NOTIFY_SELECTED))
        OnItemSelected(notify.a.U32());
    else if (notify.Is(CHILD_GOODS, CTL_FRAME_LIST_NOTIFY_DESELECTED))
        OnItemSelected(0);
    else if (isGoodsRowDoubleClicked || notify.Is(CHILD_OWN_ITEMS, VN_INVENTORY_NOTIFY_DOUBLE_CLICK))
        OnDoubleClick();
}

void CVnItemPage::SetDealPossible(bool isPossible) {
    // Remembered because the button is also updated at other times, such as after an order, when
    // the pane reports nothing.
    m_isDealPossible = isPossible;
    UpdateDealButton();
}

void CVnItemPage::AddOrder(bool wasSent, u32 subject, std::span<const VnAmount> given) {
    // Recorded before the button is updated, so that the button can take the new order into
    // account.
    m_request.Sent(wasSent, subject, given);
    UpdateDealButton();
}

// Takes the focus away from the quantity, so that the keys move the player's character again.
void CVnItemPage::OnDealClicked() {
    // Focus that is anywhere outside the pane is left alone.
    if (HFrame focus = FrameGetFocus(); focus && FrameContains(Child(CHILD_DETAIL), focus))
        FrameSetFocus(0);
    MakeDeal();
}

// Makes the deal and deselects the item. Some players double click an item only to select it, and then click the
// button, which would otherwise make the deal a second time.
void CVnItemPage::OnDoubleClick() {
    // A double click does nothing when the button itself couldn't be clicked.
    if (!FrameIsEnabled(Child(CHILD_DEAL)))
        return;
    Send(CHILD_DEAL, CTL_BTN_CLICK);
    // Deselecting the item would call OnItemSelected, which closes the question before the player
    // can answer it.
    if (Child(CHILD_QUESTION))
        return;
    Send(CHILD_GOODS, CTL_FRAME_LIST_CLEAR_SELECTION);
    Send(CHILD_OWN_ITEMS, VN_INVENTORY_DESELECT);
}

void CVnItemPage::OnItemSelected(u32 item) {
    // A question about the previous item no longer applies.
    Close(CHILD_QUESTION);
    FrameShow(Child(CHILD_DETAIL), item);
    // The pane reports whether the deal is possible. Don't disable the button until then: that could cancel a click.
    m_isDealPossible = false;
    // The pane may call back into SetDealPossible during this message, so the flag must be reset
    // before it; resetting it afterwards would discard the answer.
    Send(CHILD_DETAIL, item ? VN_ITEM_SET : VN_ITEM_CLEAR, item);
    UpdateDealButton();
}

void CVnItemPage::AddHelp(u32 text, u32 style) { AddText(CHILD_HELP, TextEncodeId(text), style, u"TxtHelp"); }

void CVnItemPage::AddButtons(u32 dealText, const char16_t* dealName) {
    AddButton(CHILD_DEAL, dealText, FRAME_STYLE_DISABLED, dealName);
    AddButton(CHILD_EXIT, VENDOR_TEXT_EXIT, 0, u"BtnExit");
}

void CVnItemPage::AddDetail(FrameProc entry, const char16_t* name, u32 style) {
    // Hidden until OnItemSelected has an item to show.
    FrameCreate(frame, style | VN_ITEM_DETAIL | FRAME_STYLE_HIDDEN, CHILD_DETAIL, entry, {}, name);
}

void CVnItemPage::AddCarriedGold(const char16_t* labelName) {
    FrameCreate(frame, GOLD_CARRIED | GOLD_NO_DRAG, CHILD_GOLD, GmGoldProc, {}, u"GoldInv");
    UiStyleText(
        AddText(CHILD_GOLD_LABEL, TextEncodeId(VENDOR_TEXT_YOUR_GOLD), CTL_TEXT_RIGHT | CTL_TEXT_MIDDLE, labelName),
        UI_FONT_BODY, UI_COLOR_LABEL);
}

HFrame CVnItemPage::AddItemList() {
    return AddList(CHILD_GOODS, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_FIRST | CTL_FRAME_LIST_SELECT_NEXT,
                   u"ListItems");
}

void CVnItemPage::AddItems(std::span<const u32> items, FrameProc entry, u32 style) {
    for (u32 item : items) {
        // The item is also the key of its row, so items that are already listed are skipped, as
        // are those that no longer exist. For 5, 5 and a vanished 9, only one row is added.
        if (ItCliItemExists(item) && !CtlFrameListGetItem(Child(CHILD_GOODS), item))
            CtlFrameListAddItem(Child(CHILD_GOODS), SIZES | style, item, entry, item);
    }
}
