#include "Base/rtl/Dye.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstItem.h"
#include "Item/ItCliRequest.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/GmStylist.h"
#include "Ui/Game/Item/GmStylistParts.h"
#include "Ui/Game/Item/ItemUi.h"

namespace {

constexpr u32 DYE_SLOTS = 4;
constexpr u32 NOTIFY_ITEM = 8;                      // from a slot or the preview; a: what is to be there now, or 0

// Of a dye or a mix of them, from the lowest four bits up.
std::vector<u32> ColorsOf(u32 word) {
    std::vector<u32> colors;
    for (; word; word >>= 4) {
        if ((word & 15) < DYE_COLORS)
            colors.push_back(word & 15);
    }
    return colors;
}

GrColor LookOf(u32 mix) {
    std::vector<DyeColor> looks;
    for (u32 color : ColorsOf(mix)) {
        const Color32 look = ConstColorDyeBytesToRgb(ConstItemGetDyeColor(0, color));
        looks.push_back({look.r, look.g, look.b});
    }
    if (looks.empty())
        return 0xFF808080;
    const DyeColor mixed = DyeMixColors(looks);
    return Color32{mixed.blue, mixed.green, mixed.red, 255}.Argb();
}

// The slots whose items the player wears over that one.
u32 SlotsOver(u32 slot) {
    const u32 weapon = ItCliGetEquippedItem(ItCliGetInventoryAgent(), EQUIP_MAIN_HAND);
    switch (slot) {
    case EQUIP_OFF_HAND: return ItCliGetItemInfo(weapon).flags & ITEM_TWO_HANDED ? 1u << EQUIP_MAIN_HAND : 0;
    case EQUIP_HEAD: return 1u << EQUIP_COSTUME_HEAD;
    case EQUIP_CHEST:
    case EQUIP_LEGS:
    case EQUIP_BOOTS:
    case EQUIP_GLOVES: return 1u << EQUIP_COSTUME;
    }
    return 0;
}

class CDyeSlot : public CUiCtl {
public:
    void OnCreate(FrameArg) override {
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        Light(false);
    }
    // The dye is out of the slot from the moment it is picked up.
    void OnMouseDown(const FrameMouseMsg& press) override {
        const u32 dye = u32(CtlGetMsg(frame, ITEM_IMAGE_GET_ITEM));
        if (press.button != EvtButtonLeft || !dye)
            return;
        FrameSendMessage(m_pull.Begin(frame, GM_DRAG_DYE, dye, ITEM_CELL_SIZE), ITEM_IMAGE_SET_COUNT, 1);
        FrameNotifyParent(frame, NOTIFY_ITEM, 0);
    }

    intptr_t OnDragEnd(FrameArg, FrameArg) { return m_pull.End(), 0; }
    intptr_t OnDragOver(FrameArg a, FrameArg) {
        const auto& drag = a.Ref<FrameDragMsg>();
        const u32 item = drag.kind == GM_DRAG_ITEM || drag.kind == GM_DRAG_DYE ? GmItemOfDrag(drag) : 0;
        if (ItCliGetItemInfo(item).type != ITEM_TYPE_DYE || !ItCliGetItemDye(item))
            return 0;
        *drag.accept = GM_DROP_MOVE;
        return Light(true);
    }
    intptr_t OnDropTarget(FrameArg, FrameArg) { return Light(false); }
    intptr_t OnDrop(FrameArg a, FrameArg) {
        Light(false);
        return FrameNotifyParent(frame, NOTIFY_ITEM, GmItemOfDrag(a.Ref<FrameDragMsg>()));
    }
    static constexpr UiMessage<CDyeSlot> MESSAGES[] = {
        {FRAME_MSG_DRAG_END, &CDyeSlot::OnDragEnd},       {FRAME_MSG_DRAG_OVER, &CDyeSlot::OnDragOver},
        {FRAME_MSG_DROP_TARGET, &CDyeSlot::OnDropTarget}, {FRAME_MSG_DROP, &CDyeSlot::OnDrop},
    };

private:
    intptr_t Light(bool isLit) {
        return FrameSendMessage(frame, ITEM_IMAGE_SET_FLAGS, ITEM_IMAGE_NO_TIP | (isLit ? u32(ITEM_IMAGE_TARGET) : 0));
    }

    ItemPull m_pull;
};

intptr_t DyeSlotProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CDyeSlot>(GmCtlItemImageProc, msg, a, b);
}

// Added to the preview: what is to be dyed is dropped on it.
intptr_t TargetProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_DROP)
        return FrameNotifyParent(msg.frame, NOTIFY_ITEM, GmItemOfDrag(a.Ref<FrameDragMsg>()));
    if (msg.message != FRAME_MSG_DRAG_OVER)
        return FrameDefaultProc(msg, a, b);
    const auto& drag = a.Ref<FrameDragMsg>();
    if (drag.kind == GM_DRAG_ITEM && GmDyeCanDye(GmItemOfDrag(drag)) && ItCliGetItemEquipSlotMask(GmItemOfDrag(drag)))
        *drag.accept = GM_DROP_MOVE;
    return 0;
}

class CDye : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 apply = 56283;
        constexpr const char16_t* names[DYE_SLOTS] = {u"Dye1", u"Dye2", u"Dye3", u"Dye4"};
        if (const auto* request = param.Ptr<const DyeRequest>()) {
            m_dyes[0] = request->dye;
            m_target = request->target;
        }
        AddButton(CHILD_APPLY, apply, 0, u"Apply");
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, 0, u"Cancel");
        for (u32 slot = 0; slot < DYE_SLOTS; ++slot)
            FrameCreate(frame, 0, CHILD_DYES + slot, DyeSlotProc, {}, names[slot]);
        HFrame preview = StylistCreatePreview(frame, CHILD_PREVIEW, DOLL_VIEW_NONE);
        FrameAddProc(preview, TargetProc);
        FrameSetMouseFlags(preview, FRAME_MOUSE_DROP, 0);
        UiStyleText(AddText(CHILD_WARNING, nullptr, CTL_TEXT_CENTRE, u"MixWarning"), UI_FONT_BODY, UI_COLOR_WARNING);
        FrameApplyForm(frame, u"GmView-Dye");
        FrameSetMaxSize(frame, {400, 600});
        Refresh();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_PREVIEW && notify.code == NOTIFY_ITEM) {
            m_target = notify.a.U32();
            Refresh();
        } else if (notify.childId - CHILD_DYES < DYE_SLOTS && notify.code == NOTIFY_ITEM) {
            SetDye(notify.childId - CHILD_DYES, notify.a.U32());
        } else if (notify.childId <= CHILD_CANCEL && notify.code == CTL_BTN_NOTIFY_CLICK) {
            if (notify.childId == CHILD_APPLY)
                Apply();
            FrameDestroy(frame);
        }
    }

    void OnItemLost(FrameArg a) {
        const u32 item = a.Ref<ItemMsg>().item;
        std::ranges::replace(m_dyes, item, 0u);
        if (item == m_target)
            m_target = 0;
        Refresh();
    }
    static constexpr UiMessage<CDye> MESSAGES[] = {{UI_MSG_ITEM_LOST, &CDye::OnItemLost}};

private:
    enum : u32 { CHILD_APPLY, CHILD_CANCEL, CHILD_DYES, CHILD_PREVIEW = 6, CHILD_WARNING };

    // A stack never fills more slots than it has dyes.
    void SetDye(u32 slot, u32 dye) {
        m_dyes[slot] = 0;
        u32 used = 1;
        for (u32& other : m_dyes) {
            if (dye && other == dye && used++ >= ItCliGetItemQuantity(dye))
                other = 0;
        }
        m_dyes[slot] = dye;
        Refresh();
    }

    // The last four colours, the last one lowest.
    u32 Mix() const {
        u32 mix = 0;
        for (u32 dye : m_dyes) {
            for (u32 color : ColorsOf(ItCliGetItemDye(dye)))
                mix = mix << 4 | color;
        }
        return mix & 0xFFFF;
    }

    u32 Warning() const {
        constexpr u32 noItem = 56451, noDye = 56450, mixedWithPlain = 56400, allTheSame = 56453, hasThatColor = 56452;
        const auto holds = [this](bool isMixed) {
            return std::ranges::any_of(m_dyes, [=](u32 dye) { return dye && (ItCliGetItemDye(dye) > 15) == isMixed; });
        };
        const std::vector<u32> colors = ColorsOf(Mix());
        if (!ItCliItemExists(m_target))
            return noItem;
        if (colors.empty())
            return noDye;
        if (holds(true) && holds(false))
            return mixedWithPlain;
        if (colors.size() > 1 && std::ranges::min(colors) == std::ranges::max(colors))
            return allTheSame;
        const ItemInfo& target = ItCliGetItemInfo(m_target);
        return target.flags & ITEM_IS_DYED && std::ranges::is_permutation(colors, ColorsOf(target.color)) ? hasThatColor
                                                                                                          : 0;
    }

    void Refresh() {
        for (u32 slot = 0; slot < DYE_SLOTS; ++slot)
            ShowDye(Child(CHILD_DYES + slot), m_dyes[slot]);
        CtlTextSetText(Child(CHILD_WARNING), TextEncodeId(Warning() ? Warning() : UI_TEXT_EMPTY));
        Enable(CHILD_APPLY, !Warning());

        constexpr u32 presets[] = {DOLL_VIEW_MAIN_HAND, DOLL_VIEW_OFF_HAND, DOLL_VIEW_CHEST,  DOLL_VIEW_LEGS,
                                   DOLL_VIEW_HEAD,      DOLL_VIEW_BOOTS,    DOLL_VIEW_GLOVES, DOLL_VIEW_CHEST,
                                   DOLL_VIEW_HEAD};
        const DollSlot dyed = {m_target, ItCliGetEquipSlotOfType(ItCliGetItemInfo(m_target).type), Mix()};
        const DollGlow glow = {LookOf(Mix())};
        Send(CHILD_PREVIEW, DOLL_SET_GLOW, &glow);
        StylistDress(Child(CHILD_PREVIEW), ~SlotsOver(dyed.slot), STYLIST_TOWN);
        if (dyed.slot >= std::size(presets))
            return;
        const DollMouse mouse = {true, true, presets[dyed.slot]};
        const DollFocus focus = {presets[dyed.slot], false};
        Send(CHILD_PREVIEW, DOLL_SET_SLOT, &dyed);
        Send(CHILD_PREVIEW, DOLL_SET_MOUSE, &mouse);
        Send(CHILD_PREVIEW, DOLL_FOCUS, &focus);
    }
    static void ShowDye(HFrame slot, u32 dye) {
        constexpr u32 comma = 9;
        ItemImageSetItem(slot, dye);
        const char16_t* names = nullptr;
        for (u32 color : ColorsOf(ItCliGetItemDye(dye))) {
            const u32 name = ConstItemGetDyeColorName(color);
            names = names ? TextAppendId(TextAppendId(names, comma), name) : TextEncodeId(name);
        }
        if (!names)
            return FrameClearTooltip(slot);
        UiTipSetText(slot, names);
        FrameSetTooltipPlacement(slot, FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, {-20, -20});
    }

    void Apply() {
        std::vector<u32> dyes(std::begin(m_dyes), std::end(m_dyes));
        std::erase(dyes, 0);
        ItCliDyeItem(m_target, dyes);
        ItemPlaySound(ITEM_SOUND_DYE);
    }

    u32 m_dyes[DYE_SLOTS] = {};
    u32 m_target = 0;
};

}  // namespace

intptr_t GmDyeProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDye>(msg, a, b); }
