#include "Ui/Game/Vendor/VnItem.h"

#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmTipItem.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Vendor/VnFrame.h"

void CVnItem::OnClassMessage(const FrameMsg& msg, FrameArg a) {
    if (msg.message == FRAME_MSG_QUERY_BASE && !(*a.Ref<FrameProcQuery>().style & VN_ITEM_DETAIL))
        a.Ref<FrameProcQuery>().baseProc = UiCtlRowProc;
}

intptr_t CVnItem::OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        FrameRegisterMessage(m_frame, UI_MSG_ITEM_CHANGED);
        FrameRegisterMessage(m_frame, UI_MSG_VENDOR_LEFT);
        FrameRegisterMessage(m_frame, UI_MSG_ITEM_EQUIPPED);
        FrameRegisterMessage(m_frame, UI_MSG_ITEM_UNEQUIPPED);
        CreateChildren();
        if (msg.style & VN_ITEM_PLAIN_FORM)
            FrameApplyForm(m_frame, IsDetail() ? u"VnItem-Detail" : u"VnItem");
        if (const u32 item = a.Ref<FrameArg>().U32())
            SetItem(item);
        break;
    case FRAME_MSG_PLACED: VnItemPlaceTooltip(m_frame, a.Ref<FramePlacedMsg>()); break;
    case VN_ITEM_FORGET: m_item = 0; return 0;
    case VN_ITEM_GET: return CtlAnswer(b, m_item);
    case VN_ITEM_SET: SetItem(a.U32()); return 0;
    case VN_ITEM_SET_SHOWN_QUANTITY:
        if (std::exchange(m_shownQuantity, a.U32()) != a.U32() && m_item)
            Refresh(false);
        return 0;
    case UI_MSG_ITEM_CHANGED:
    case UI_MSG_VENDOR_LEFT:
        if (a.Ref<ItemMsg>().item == m_item)
            Refresh(false);
        break;
    case UI_MSG_ITEM_EQUIPPED:
    case UI_MSG_ITEM_UNEQUIPPED:
        if (a.Ref<ItemEquipMsg>().item == m_item)
            UpdateImage();
        break;
    }
    return FrameDefaultProc(msg, a, b);
}

void CVnItem::CreateChildren() {
    const ItemImageCreateRecord image = {ITEM_IMAGE_BARE};
    HFrame picture = FrameCreate(m_frame, UI_STYLE_SIZES, CHILD_IMAGE, GmCtlItemImageProc, &image, u"ImgItem");
    HFrame name = FrameCreate(m_frame, UI_STYLE_SIZES | CTL_TEXT_MIDDLE, CHILD_NAME, CtlTextMlProc, {}, u"TxtName");
    FrameSetMouseFlags(name, 0, ~0u);
    FrameSendMessage(name, CTL_TEXT_ML_SET_EFFECTS, ITEM_TEXT_SHADOW);
    if (!IsDetail()) {
        FrameSetMouseFlags(picture, 0, ~0u);        // a click on it chooses the row
        return;
    }
    const CtlContent text = {0, CtlTextMlProc};
    FrameCreate(m_frame, CTL_VIEW_VERTICAL, CHILD_DESCRIPTION, UiViewProc, &text, u"TxtDesc");
    FrameSetFont(name, UI_FONT_LABEL);
}

void CVnItem::SetItem(u32 item) {
    m_item = item;
    ItemImageSetItem(Child(CHILD_IMAGE), item);
    if (!IsDetail())
        SetTooltip();
    Refresh(true);
}

void CVnItem::SetTooltip() { GmTipItemSet(m_frame, m_item); }

void CVnItem::UpdateImage() {
    u32 flags = ITEM_IMAGE_BARE;
    if (ItCliItemHasBagMark(m_item)) {
        if (ItCliGetItemWeaponSets(m_item) || ItCliGetItemEquipSlot(m_item) != EQUIP_NONE)
            flags |= ITEM_IMAGE_IN_USE;
        if (ItCliGetItemExtraFlags(m_item))
            flags |= ITEM_IMAGE_PROTECTED;
    }
    FrameSendMessage(Child(CHILD_IMAGE), ITEM_IMAGE_SET_FLAGS, flags);
}

void CVnItem::Refresh(bool) {
    constexpr u32 usualFlags = 0x4D;
    UpdateImage();
    const u32 flags = usualFlags | (m_shownQuantity ? u32(ITEM_NAME_QUANTITY) : 0);
    u32 nameFlags = flags;
    AdjustNameFlags(nameFlags);
    CtlTextMlSetText(Child(CHILD_NAME), ItCliBuildItemName(m_item, nameFlags, m_shownQuantity));
    if (IsDetail()) {
        const char16_t* description = ItCliGetItemName(m_item, flags);
        CtlTextMlSetText(Child(CHILD_DESCRIPTION), description ? description : TextEncodeId(UI_TEXT_EMPTY));
    }
}

void VnItemPlaceTooltip(HFrame frame, const FramePlacedMsg& placed) {
    const FramePoint middle = FrameMapPoint(frame, {placed.width / 2, placed.height / 2}, 0);
    if (middle.x > FrameGetScreenSize().width / 2)
        FrameSetTooltipPlacement(frame, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, FRAME_TIP_TOP | FRAME_TIP_RIGHT, {});
    else
        FrameSetTooltipPlacement(frame, FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT, FRAME_TIP_TOP | FRAME_TIP_LEFT, {});
}

intptr_t VnItemProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CVnItem>::Proc(msg, a, b); }
