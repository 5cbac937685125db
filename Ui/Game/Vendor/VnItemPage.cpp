#include "Ui/Game/Vendor/VnItemPage.h"

#include "Engine/Controls/CtlView.h"
#include "Ui/Game/Vendor/VnPlayerInventory.h"
#include "Ui/Game/Vendor/VnQuantity.h"
#include "Ui/UiSkin.h"

void CVnItemPage::OnChildNotify(const FrameNotify& notify) {
    const auto is = [&](u32 child, u32 code) { return notify.childId == child && notify.code == code; };
    if (is(CHILD_EXIT, CTL_BTN_NOTIFY_CLICK))
        FrameNotifyParent(frame, VENDOR_PAGE_NOTIFY_EXIT);
    else if (is(CHILD_DEAL, CTL_BTN_NOTIFY_CLICK))
        Deal();
    else if (is(CHILD_DETAIL, VN_ITEM_NOTIFY_POSSIBLE))
        SetPossible(bool(notify.a));
    else if (is(CHILD_GOODS, CTL_FRAME_LIST_NOTIFY_SELECTED) || is(CHILD_OWN_ITEMS, VN_INVENTORY_NOTIFY_SELECTED))
        OnChosen(notify.a.U32());
    else if (is(CHILD_GOODS, CTL_FRAME_LIST_NOTIFY_DESELECTED))
        OnChosen(0);
    else if (is(CHILD_OWN_ITEMS, VN_INVENTORY_NOTIFY_DOUBLE_CLICK) ||
             (is(CHILD_GOODS, CTL_FRAME_LIST_NOTIFY_ITEM) &&
              notify.a.Ref<CtlItemNotify>().code == VN_ITEM_NOTIFY_DOUBLE_CLICK))
        OnDoubleClick();
}

void CVnItemPage::OnResult(FrameArg a) {
    m_request.OnResult(a.Ref<VendorMsg>());
    UpdateDeal();
}

void CVnItemPage::OnDone(FrameArg a) {
    m_request.OnDone(a.Ref<VendorMsg>());
    UpdateDeal();
}

void CVnItemPage::SetPossible(bool isPossible) {
    m_isPossible = isPossible;
    UpdateDeal();
}

void CVnItemPage::Ordered(bool wasSent, u32 about, std::span<const VnShare> given) {
    m_request.Sent(wasSent, about, given);
    UpdateDeal();
}

// Who has typed a quantity walks on with the next key.
void CVnItemPage::Deal() {
    if (HFrame focus = FrameGetFocus(); focus && FrameContains(Child(CHILD_DETAIL), focus))
        FrameSetFocus(0);
    OnDeal();
}

// Many people only mean to choose, and press the button then: it has nothing to deal with until they choose again.
void CVnItemPage::OnDoubleClick() {
    if (!FrameIsEnabled(Child(CHILD_DEAL)))
        return;
    Send(CHILD_DEAL, CTL_BTN_CLICK);
    if (Child(CHILD_QUESTION))
        return;
    Send(CHILD_GOODS, CTL_FRAME_LIST_CLEAR_SELECTION);
    Send(CHILD_OWN_ITEMS, VN_INVENTORY_DESELECT);
}

void CVnItemPage::OnChosen(u32 item) {
    Close(CHILD_QUESTION);
    FrameShow(Child(CHILD_DETAIL), item);
    m_isPossible = false;                           // until the pane tells; the button keeps what is held on it
    Send(CHILD_DETAIL, item ? VN_ITEM_SET : VN_ITEM_FORGET, item);
    UpdateDeal();
}

void CVnItemPage::AddHelp(u32 text, u32 style) { AddText(CHILD_HELP, TextEncodeId(text), style, u"TxtHelp"); }

void CVnItemPage::AddButtons(u32 dealText, const char16_t* dealName) {
    AddButton(CHILD_DEAL, dealText, FRAME_STYLE_DISABLED, dealName);
    AddButton(CHILD_EXIT, VENDOR_TEXT_EXIT, 0, u"BtnExit");
}

void CVnItemPage::AddDetail(FrameProc entry, const char16_t* name, u32 style) {
    FrameCreate(frame, style | VN_ITEM_DETAIL | FRAME_STYLE_HIDDEN, CHILD_DETAIL, entry, {}, name);
}

void CVnItemPage::AddCarriedGold(const char16_t* labelName) {
    FrameCreate(frame, GOLD_CARRIED | GOLD_NO_DRAG, CHILD_GOLD, GmGoldProc, {}, u"GoldInv");
    UiStyleText(
        AddText(CHILD_GOLD_LABEL, TextEncodeId(VENDOR_TEXT_YOUR_GOLD), CTL_TEXT_RIGHT | CTL_TEXT_MIDDLE, labelName),
        UI_FONT_BODY, UI_COLOR_LABEL);
}

HFrame CVnItemPage::AddGoods() {
    return AddList(CHILD_GOODS, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_FIRST | CTL_FRAME_LIST_SELECT_NEXT,
                   u"ListItems");
}

void CVnItemPage::AddOffered(std::span<const u32> items, FrameProc entry, u32 style) {
    for (u32 item : items) {
        if (ItCliItemExists(item) && !CtlFrameListGetItem(Child(CHILD_GOODS), item))
            CtlFrameListAddItem(Child(CHILD_GOODS), SIZES | style, item, entry, item);
    }
}
