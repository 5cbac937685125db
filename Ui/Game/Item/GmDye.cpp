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
constexpr u32 NOTIFY_ITEM = 8;                      // from a dye slot or the preview; a: its new item, or 0

// Returns the colours of a dye or a mix, which have 4 bits each, from the lowest bits up.
std::vector<u32> UnpackColors(u32 packedColors) {
    std::vector<u32> colors;
    for (; packedColors; packedColors >>= 4) {
        if ((packedColors & 15) < DYE_COLORS)
            colors.push_back(packedColors & 15);
    }
    return colors;
}

// Returns the colour in which a mix is shown.
GrColor GetDisplayColor(u32 mix) {
    std::vector<DyeColor> rgbColors;
    for (u32 color : UnpackColors(mix)) {
        const Color32 rgb = ConstColorDyeBytesToRgb(ConstItemGetDyeColor(0, color));
        rgbColors.push_back({rgb.r, rgb.g, rgb.b});
    }
    if (rgbColors.empty())
        return 0xFF808080;
    const DyeColor mixed = DyeMixColors(rgbColors);
    return Color32{mixed.blue, mixed.green, mixed.red, 255}.Argb();
}

// Returns the view that shows an equipment slot, or DOLL_VIEW_NONE for an item that can't be worn.
DollPreset GetViewOfSlot(u32 slot) {
    switch (slot) {
    case EQUIP_MAIN_HAND: return DOLL_VIEW_MAIN_HAND;
    case EQUIP_OFF_HAND: return DOLL_VIEW_OFF_HAND;
    case EQUIP_CHEST: return DOLL_VIEW_CHEST;
    case EQUIP_LEGS: return DOLL_VIEW_LEGS;
    case EQUIP_HEAD: return DOLL_VIEW_HEAD;
    case EQUIP_BOOTS: return DOLL_VIEW_BOOTS;
    case EQUIP_GLOVES: return DOLL_VIEW_GLOVES;
    case EQUIP_COSTUME: return DOLL_VIEW_CHEST;
    case EQUIP_COSTUME_HEAD: return DOLL_VIEW_HEAD;
    }
    return DOLL_VIEW_NONE;
}

// Returns a mask of the slots whose items hide the item in this slot.
u32 GetCoveringSlots(u32 slot) {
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
    static constexpr UiBase BASE = {GmCtlItemImageProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDyeSlot::OnDragEnd>(FRAME_MSG_DRAG_END), On<&CDyeSlot::OnDragOver>(FRAME_MSG_DRAG_OVER),
            On<&CDyeSlot::OnDropTarget>(FRAME_MSG_DROP_TARGET), On<&CDyeSlot::OnDrop>(FRAME_MSG_DROP),
        };
    }

    void OnCreate(FrameArg) override {
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        SetHighlighted(false);
    }
    // Picking up a dye empties its slot immediately.
    void OnMouseDown(const FrameMouseMsg& press) override {
        const u32 dye = u32(CtlQuery(frame, ITEM_IMAGE_GET_ITEM));
        if (press.button != EvtButtonLeft || !dye)
            return;
        FrameSendMessage(m_dragSource.BeginDrag(frame, GM_DRAG_DYE, dye, ITEM_CELL_SIZE), ITEM_IMAGE_SET_COUNT, 1);
        FrameNotifyParent(frame, NOTIFY_ITEM, 0);
    }

    void OnDragEnd() { m_dragSource.EndDrag(); }
    void OnDragOver(const FrameDragMsg& drag) {
        const u32 item = drag.kind == GM_DRAG_ITEM || drag.kind == GM_DRAG_DYE ? GmItemGetDragged(drag) : 0;
        if (ItCliGetItemInfo(item).type != ITEM_TYPE_DYE || !ItCliGetItemDye(item))
            return;
        *drag.accept = GM_DROP_MOVE;
        SetHighlighted(true);
    }
    void OnDropTarget() { SetHighlighted(false); }
    void OnDrop(const FrameDragMsg& drag) {
        SetHighlighted(false);
        FrameNotifyParent(frame, NOTIFY_ITEM, GmItemGetDragged(drag));
    }

private:
    void SetHighlighted(bool isHighlighted) {
        FrameSendMessage(frame, ITEM_IMAGE_SET_FLAGS,
                         ITEM_IMAGE_NO_TIP | (isHighlighted ? u32(ITEM_IMAGE_TARGET) : 0));
    }

    ItemDragSource m_dragSource;
};

// Added to the preview. The player chooses the item to dye by dropping it there.
intptr_t TargetProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_DROP)
        return FrameNotifyParent(msg.frame, NOTIFY_ITEM, GmItemGetDragged(a.Ref<FrameDragMsg>()));
    if (msg.message != FRAME_MSG_DRAG_OVER)
        return FrameDefaultProc(msg, a, b);
    const auto& drag = a.Ref<FrameDragMsg>();
    if (drag.kind != GM_DRAG_ITEM)
        return 0;
    const u32 item = GmItemGetDragged(drag);
    if (!GmDyeCanDye(item))
        return 0;
    const bool canBeWorn = ItCliGetItemEquipSlotMask(item);
    if (canBeWorn)
        *drag.accept = GM_DROP_MOVE;
    return 0;
}

class CDye : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CDye::OnItemLost>(UI_MSG_ITEM_LOST)}; }

    void OnCreate(FrameArg param) override {
        constexpr u32 textApply = 56283;
        constexpr const char16_t* names[DYE_SLOTS] = {u"Dye1", u"Dye2", u"Dye3", u"Dye4"};
        if (const auto* request = param.Ptr<const DyeRequest>()) {
            m_dyes[0] = request->dye;
            m_target = request->target;
        }
        AddButton(CHILD_APPLY, textApply, 0, u"Apply");
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, 0, u"Cancel");
        for (u32 slot = 0; slot < DYE_SLOTS; ++slot)
            FrameCreate(frame, 0, CHILD_DYES + slot, UiCtlInstance<CDyeSlot>, {}, names[slot]);
        HFrame preview = StylistCreatePreview(frame, CHILD_PREVIEW, DOLL_VIEW_NONE);
        FrameAddProc(preview, TargetProc);
        FrameSetMouseFlags(preview, FRAME_MOUSE_DROP, 0);
        UiStyleText(AddText(CHILD_WARNING, nullptr, CTL_TEXT_CENTRE, u"MixWarning"), UI_FONT_BODY, UI_COLOR_WARNING);
        FrameApplyForm(frame, u"GmView-Dye");
        FrameSetMaxSize(frame, {400, 600});
        Refresh();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        const bool isDyeSlot = notify.childId >= CHILD_DYES && notify.childId < CHILD_DYES + DYE_SLOTS;
        if (notify.Is(CHILD_PREVIEW, NOTIFY_ITEM)) {
            m_target = notify.a.U32();
            Refresh();
        } else if (isDyeSlot && notify.code == NOTIFY_ITEM) {
            SetDye(notify.childId - CHILD_DYES, notify.a.U32());
        } else if (notify.Is(CHILD_APPLY, CTL_BTN_NOTIFY_CLICK)) {
            Apply();
            FrameDestroy(frame);
        } else if (notify.Is(CHILD_CANCEL, CTL_BTN_NOTIFY_CLICK)) {
            FrameDestroy(frame);
        }
    }

    void OnItemLost(const ItemMsg& event) {
        const u32 item = event.item;
        std::ranges::replace(m_dyes, item, 0u);
        if (item == m_target)
            m_target = 0;
        Refresh();
    }

private:
    enum : u32 { CHILD_APPLY, CHILD_CANCEL, CHILD_DYES, CHILD_PREVIEW = 6, CHILD_WARNING };

    // Puts a dye into a slot. If other slots already use all dyes of the stack, some of them become empty.
    void SetDye(u32 slot, u32 dye) {
        m_dyes[slot] = 0;
        u32 usedCount = 1;                          // the new one
        for (u32& other : m_dyes) {
            if (dye && other == dye && usedCount++ >= ItCliGetItemQuantity(dye))
                other = 0;
        }
        m_dyes[slot] = dye;
        Refresh();
    }

    // Returns the mix: the colours of all dyes, with 4 bits each and the last one in the lowest bits. Only the last
    // four colours count.
    u32 GetMix() const {
        u32 mix = 0;
        for (u32 dye : m_dyes) {
            for (u32 color : UnpackColors(ItCliGetItemDye(dye)))
                mix = mix << 4 | color;
        }
        return mix & 0xFFFF;
    }

    // A plain dye has a single colour. Each colour takes 4 bits.
    static bool IsMixedDye(u32 dye) { return ItCliGetItemDye(dye) > 15; }

    // Returns the text that says why the dyes can't be applied, or 0 if they can.
    u32 GetWarning() const {
        enum : u32 {
            TEXT_MIXED_WITH_PLAIN = 56400, TEXT_NO_DYE = 56450, TEXT_NO_ITEM = 56451, TEXT_ALREADY_THIS_COLOR = 56452,
            TEXT_SAME_COLOR_TWICE = 56453,
        };
        if (!ItCliItemExists(m_target))
            return TEXT_NO_ITEM;
        const std::vector<u32> colors = UnpackColors(GetMix());
        if (colors.empty())
            return TEXT_NO_DYE;
        const bool hasMixedDye = std::ranges::any_of(m_dyes, [](u32 dye) { return dye && IsMixedDye(dye); });
        const bool hasPlainDye = std::ranges::any_of(m_dyes, [](u32 dye) { return dye && !IsMixedDye(dye); });
        if (hasMixedDye && hasPlainDye)
            return TEXT_MIXED_WITH_PLAIN;
        const bool areColorsEqual = std::ranges::min(colors) == std::ranges::max(colors);
        if (colors.size() > 1 && areColorsEqual)
            return TEXT_SAME_COLOR_TWICE;
        const ItemInfo& target = ItCliGetItemInfo(m_target);
        const bool isUnchanged =
            target.flags & ITEM_IS_DYED && std::ranges::is_permutation(colors, UnpackColors(target.color));
        return isUnchanged ? TEXT_ALREADY_THIS_COLOR : 0;
    }

    // Shows the dyes, the warning and, if there is an item to dye, its new colour.
    void Refresh() {
        for (u32 slot = 0; slot < DYE_SLOTS; ++slot)
            ShowDye(Child(CHILD_DYES + slot), m_dyes[slot]);
        const u32 warning = GetWarning();
        CtlTextSetText(Child(CHILD_WARNING), TextEncodeId(warning ? warning : UI_TEXT_EMPTY));
        Enable(CHILD_APPLY, !warning);
        ShowPreview();
    }

    // Shows the player's character with the dyed item, which must not be hidden by other items.
    void ShowPreview() const {
        const DollGlow glow = {GetDisplayColor(GetMix())};
        const u32 equipSlot = ItCliGetEquipSlotOfType(ItCliGetItemInfo(m_target).type);
        Send(CHILD_PREVIEW, DOLL_SET_GLOW, &glow);
        StylistDressDoll(Child(CHILD_PREVIEW), ~GetCoveringSlots(equipSlot), STYLIST_TOWN);
        const DollPreset view = GetViewOfSlot(equipSlot);
        if (view == DOLL_VIEW_NONE)
            return;
        const DollSlot dyedSlot = {.item = m_target, .slot = equipSlot, .dye = GetMix()};
        const DollMouse mouse = {.canRotate = true, .showsCursor = true, .zoomPreset = view};
        const DollFocus focus = {.preset = view, .isImmediate = false};
        Send(CHILD_PREVIEW, DOLL_SET_SLOT, &dyedSlot);
        Send(CHILD_PREVIEW, DOLL_SET_MOUSE, &mouse);
        Send(CHILD_PREVIEW, DOLL_FOCUS, &focus);
    }
    // Shows a dye in its slot. The tooltip has the names of its colours.
    static void ShowDye(HFrame slot, u32 dye) {
        constexpr u32 textComma = 9;
        ItemImageSetItem(slot, dye);
        const char16_t* names = nullptr;
        for (u32 color : UnpackColors(ItCliGetItemDye(dye))) {
            const u32 name = ConstItemGetDyeColorName(color);
            if (names)
                names = TextAppendId(TextAppendId(names, textComma), name);
            else
                names = TextEncodeId(name);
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
