/*
 * Implements the display of an item, either as a row in a list or as the pane that describes the
 * selected item; the style VN_ITEM_DETAIL decides which. A new item, another batch or a change to
 * something that the display depends on leads to Refresh, which rebuilds the image and the texts
 * and can be overridden. Item 0 means empty, and RefreshFor and SetBatch then redraw nothing. The
 * helpers for price and quantity are meant to be called by derived classes.
 */
#include "Ui/Game/Vendor/VnItem.h"

#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/GmTipItem.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Vendor/VnQuantity.h"

void CVnItem::OnCreate(FrameArg item) {
    const ItemImageCreateRecord image = {ITEM_IMAGE_BARE};
    HFrame imageFrame = FrameCreate(frame, SIZES, CHILD_IMAGE, GmCtlItemImageProc, &image, u"ImgItem");
    HFrame name = FrameCreate(frame, SIZES | CTL_TEXT_MIDDLE, CHILD_NAME, CtlTextMlProc, {}, u"TxtName");
    UiIgnoreMouse(name);
    FrameSendMessage(name, CTL_TEXT_ML_SET_EFFECTS, ITEM_TEXT_SHADOW);
    if (IsPane()) {
        const CtlContent text = {0, CtlTextMlProc};
        FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_DESCRIPTION, UiViewProc, &text, u"TxtDesc");
        FrameSetFont(name, UI_FONT_LABEL);
    } else {
        UiIgnoreMouse(imageFrame);                  // a click on the image selects the row
    }
    // The form finds the children by their names, so they must exist by now.
    if (HasStyle(VN_ITEM_PLAIN_FORM))
        FrameApplyForm(frame, IsPane() ? u"VnItem-Detail" : u"VnItem");
    if (item)
        SetItem(item.U32());
}

void CVnItem::OnChildNotify(const FrameNotify& notify) {
    if (notify.Is(CHILD_QUANTITY, VN_QUANTITY_NOTIFY_CHANGED))
        RefreshFor(m_item);
}

void CVnItem::SetItem(u32 item) {
    // Set first, because the tooltip and Refresh both read it.
    m_item = item;
    ItemImageSetItem(Child(CHILD_IMAGE), item);
    if (!IsPane())
        SetTooltip();
    else
        CtlViewSetVertScrollPos(Child(CHILD_DESCRIPTION), 0);
    Refresh(true);
}

void CVnItem::SetBatch(u32 batch) {
    if (batch == m_batch)
        return;
    m_batch = batch;
    // The batch is kept even without an item, so that the next SetItem uses it.
    if (!m_item)
        return;
    if (!IsPane())
        SetTooltip();
    Refresh(false);
}

intptr_t CVnItem::GetQuantity() { return Send(CHILD_QUANTITY, VN_QUANTITY_GET); }

void CVnItem::RefreshFor(u32 itemOrGold) {
    // Without the first test, an event for item 0 would match an empty frame.
    if (m_item && DependsOn(itemOrGold))
        Refresh(false);
}

bool CVnItem::DependsOn(u32 itemOrGold) const {
    // Gold matters only to the pane; rows ignore its changes.
    return itemOrGold == m_item || (itemOrGold == VN_GOLD && IsPane());
}

void CVnItem::SetTooltip() { GmTipItemSet(frame, m_item); }

void CVnItem::UpdateImage() {
    u32 flags = ITEM_IMAGE_BARE;
    if (ItCliItemHasBagMark(m_item)) {
        if (ItCliGetItemWeaponSets(m_item) || ItCliGetItemEquipSlot(m_item) != EQUIP_NONE)
            flags |= ITEM_IMAGE_IN_USE;
        if (ItCliGetItemExtraFlags(m_item))
            flags |= ITEM_IMAGE_PROTECTED;
    }
    Send(CHILD_IMAGE, ITEM_IMAGE_SET_FLAGS, flags);
}

// Updates the image and the text.
void CVnItem::Refresh(bool) {
    UpdateImage();
    u32 descriptionFlags = ITEM_NAME_COLOR | ITEM_NAME_CUSTOMIZED;
    // Pages where the player chooses a quantity show it next to the name, not in it.
    const bool hasFixedQuantity = m_batch || HasStyle(VN_ITEM_PLAIN_FORM);
    if (hasFixedQuantity)
        descriptionFlags |= ITEM_NAME_QUANTITY;
    u32 nameFlags = descriptionFlags;
    // Only the name gets the adjusted flags. The description below keeps the common ones.
    AdjustNameFlags(nameFlags);
    CtlTextMlSetText(Child(CHILD_NAME), ItCliBuildItemName(m_item, nameFlags, m_batch));
    if (IsPane()) {
        const char16_t* description = ItCliGetItemName(m_item, descriptionFlags);
        // Setting an empty text removes the description of the previous item.
        CtlTextMlSetText(Child(CHILD_DESCRIPTION), description ? description : TextEncodeId(UI_TEXT_EMPTY));
    }
}

void CVnItem::AddPrice(u32 goldStyle) {
    FrameCreate(frame, goldStyle, CHILD_GOLD, GmGoldProc, {}, u"Gold");
    // Stays hidden until LimitQuantity finds that there is a choice.
    if (IsPane())
        FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_QUANTITY, VnQuantityProc, {}, u"QuantityEdit");
}

u32 CVnItem::LimitQuantity(u64 maximum, bool isNewItem, u32 initialQuantity) {
    HFrame edit = Child(CHILD_QUANTITY);
    if (!edit)
        return initialQuantity;
    // The maximum is at least 1, even if the player can't afford any. For 0 or 1 the field is
    // hidden and the limit is 1.
    FrameSendMessage(edit, VN_QUANTITY_SET_MAXIMUM, std::clamp<u64>(maximum, 1, ITEM_MAX_STACK));
    FrameShow(edit, maximum > 1);
    // A refresh of the same item keeps the quantity that the player has chosen. It is read back
    // below, since the field has the final say.
    if (isNewItem)
        FrameSendMessage(edit, VN_QUANTITY_SET, initialQuantity);
    return u32(FrameSendMessage(edit, VN_QUANTITY_GET));
}

void CVnItem::ShowPrice(u64 gold) {
    // A price that doesn't fit is shown as the highest u32. Simply cutting it off would show
    // 5,000,000,000 as 705,032,704.
    Send(CHILD_GOLD, GOLD_SET, std::min<u64>(gold, UINT32_MAX));
}

void CVnItem::NotifyDealPossible(bool isPossible) {
    // Rows report nothing. The item may have vanished since it was selected, so its existence is
    // checked again here.
    if (IsPane())
        FrameNotifyParent(frame, VN_ITEM_NOTIFY_DEAL_POSSIBLE, isPossible && ItCliItemExists(m_item));
}

void VnItemPlaceTooltip(HFrame frame, const FramePlacedMsg& placed) {
    const FramePoint centre = FrameMapPoint(frame, {placed.width / 2, placed.height / 2}, 0);
    // On a screen 1920 wide, a frame centred at 1200 opens its tooltip to the left, and one
    // centred at 960 or less to the right.
    if (centre.x > FrameGetScreenSize().width / 2)
        FrameSetTooltipPlacement(frame, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, FRAME_TIP_TOP | FRAME_TIP_RIGHT, {});
    else
        FrameSetTooltipPlacement(frame, FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT, FRAME_TIP_TOP | FRAME_TIP_LEFT, {});
}

intptr_t VnItemProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return VnEntry<CVnItem>(msg, a, b); }
