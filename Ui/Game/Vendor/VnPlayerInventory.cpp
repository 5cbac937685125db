#include "Ui/Game/Vendor/VnPlayerInventory.h"

#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlView.h"
#include "Ui/Controls/UiCtlLabels.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Game/Vendor/VnItem.h"
#include "Ui/UiSkin.h"

namespace {

// Bags are named by their index, and what is worn counts as one more.
constexpr u32 WORN = BAG_INDEX_NONE;
constexpr u32 BAGS[] = {WORN, 0, 1, 2, 3, BAG_EQUIPMENT_PACK};

bool Exists(u32 bag) { return bag == WORN || ItCliGetBagId(bag); }
const char16_t* NameOf(u32 bag) {
    constexpr u32 equipped = 1042;
    return bag == WORN ? TextEncodeId(equipped) : ItCliBuildItemName(ItCliGetBagItemId(bag), ITEM_NAME_QUANTITY);
}

// A check box that is the picture of a bag. Its child id is the bag.
intptr_t BagButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr f32 side = 32;
    constexpr UiSheet sheet = {ITEM_FILE_BAG_BUTTONS, {256, 128}, {32, 32}};
    constexpr UiSheet light = {ITEM_FILE_BAG_BUTTON_LIT, {32, 32}, {32, 32}, UiSheet::GLOW};
    enum : u32 { OFF, OFF_PRESSED, ON, ON_PRESSED, STATES };
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: return UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_CHECK | CTL_BTN_NO_LABEL), 0;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {side, side}; return 0;
    case CTL_BTN_QUERY_MARK: a.Ref<CtlBtnMark>() = {side, side, 0}; return 0;
    case FRAME_MSG_MOUSE_OVER: FrameInvalidate(msg.frame); break;
    case FRAME_MSG_DRAW_PART:
        if (const auto& part = a.Ref<FrameDrawPartMsg>(); part.part == CTL_BTN_PART_MARK) {
            const u32 bag = FrameGetChildId(msg.frame), picture = bag == WORN ? 4 : bag % BAG_EQUIPMENT_PACK;
            const u32 state = !FrameIsEnabled(msg.frame) ? OFF_PRESSED
                                                         : (CtlGetMsg(msg.frame, CTL_BTN_IS_CHECKED) ? ON : OFF) +
                                                               (CtlGetMsg(msg.frame, CTL_BTN_IS_LIT) != 0);
            sheet.Draw(msg.frame, part.rect, picture * STATES + state, u32(part.layer));
            if (FrameIsMouseOver(msg.frame))
                light.Draw(msg.frame, part.rect, 0, u32(part.layer));
        }
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// Which bags are listed. Create parameter: whether what is worn is.
constexpr u32 BAG_SELECT_NOTIFY_CHANGED = 6;        // a: bag
class CBagSelect : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        for (u32 bag : BAGS) {
            FrameCreate(frame, 0, bag, BagButtonProc);
            SetUp(bag, bag == WORN ? bool(param) : PrGetFlag(VnBagPrefFlagId(bag)));
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CHECKED && notify.code != CTL_BTN_NOTIFY_UNCHECKED)
            return;
        if (notify.childId != WORN)
            PrSetFlag(VnBagPrefFlagId(notify.childId), notify.code == CTL_BTN_NOTIFY_CHECKED);
        FrameNotifyParent(frame, BAG_SELECT_NOTIFY_CHANGED, notify.childId);
    }

    // One that has come is listed, whatever the last one there was; all others stay as the player has them.
    static constexpr u32 BAG_CHANGED = 65;          // a: bag, b: whether it has come
    void OnBagChanged(FrameArg a, FrameArg isNew) {
        const u32 bag = a.U32();
        const bool wasFree = !FrameIsEnabled(Child(bag));
        SetUp(bag, isNew || (wasFree ? PrGetFlag(VnBagPrefFlagId(bag)) : CtlGetMsg(Child(bag), CTL_BTN_IS_CHECKED)));
    }
    static constexpr UiMessage<CBagSelect> MESSAGES[] = {{BAG_CHANGED, &CBagSelect::OnBagChanged}};

private:
    void Arrange(UiPlacer& placer) override {
        for (u32 bag : BAGS)
            placer.Place(Child(bag), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH);
    }
    void SetUp(u32 bag, bool isOn) {
        Enable(bag, Exists(bag));
        Send(bag, CTL_BTN_SET_CHECKED, isOn && Exists(bag));
        if (!Exists(bag))
            return FrameClearTooltip(Child(bag));
        UiTipSetText(Child(bag), NameOf(bag));
        ItemTipAbove(Child(bag));
    }
};

// Its list has a heading and a list of items for each bag.
class CPlayerInventory : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        m_setUp = param.Ref<VnInventorySetUp>();
        UiStyleText(AddText(CHILD_GOLD_LABEL, TextEncodeId(VENDOR_TEXT_YOUR_GOLD), CTL_TEXT_RIGHT | CTL_TEXT_MIDDLE,
                            u"TxtGold"),
                    UI_FONT_BODY, UI_COLOR_LABEL);
        FrameCreate(frame, GOLD_CARRIED | GOLD_NO_DRAG, CHILD_GOLD, GmGoldProc, {}, u"GoldInv");
        FrameCreate(frame, 0, CHILD_BAG_SELECT, UiCtlInstance<CBagSelect>, m_setUp.showsEquipment, u"BagSelect");
        AddList(CHILD_LIST, CtlFrameListProc, 0, u"ListItems");
        for (u32 bag : BAGS) {
            CtlFrameListAddItem(Child(CHILD_LIST), SIZES | UI_STYLE_CENTRED_LINE, HEADINGS + bag, UiCtlHeadingProc);
            CtlFrameListAddItem(Child(CHILD_LIST), SIZES, bag, CtlFrameListProc);
        }
        Fill();
        FrameApplyForm(frame, u"VnPlayerInventory");
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_BAG_SELECT && notify.code == BAG_SELECT_NOTIFY_CHANGED)
            return ShowBag(notify.a.U32()), SelectListed();
        if (notify.childId != CHILD_LIST || notify.code != CTL_FRAME_LIST_NOTIFY_ITEM)
            return;
        const auto& fromBag = notify.a.Ref<CtlItemNotify>();
        if (fromBag.id >= HEADINGS || fromBag.code != CTL_FRAME_LIST_NOTIFY_ITEM)
            return;
        const auto& fromRow = fromBag.a.Ref<CtlItemNotify>();
        if (fromRow.code == VN_ITEM_NOTIFY_CLICK)
            Select(fromRow.id);
        else if (fromRow.code == VN_ITEM_NOTIFY_DOUBLE_CLICK && fromRow.id == m_selected)
            FrameNotifyParent(frame, VN_INVENTORY_NOTIFY_DOUBLE_CLICK, fromRow.id);
    }

    intptr_t GetRow(FrameArg a, FrameArg b) { return CtlAnswer(b, Row(a.U32())); }
    void Deselect() { Select(0); }
    void OnItemAdded(FrameArg a) {
        const auto& event = a.Ref<ItemSlotMsg>();
        if (IsOwn(event.inventory) && event.bag < BAG_CARRIED)
            Add(event.bag, event.item);
    }
    void OnItemEquipped(FrameArg a) {
        const auto& event = a.Ref<ItemEquipMsg>();
        if (IsOwn(event.inventory))
            Add(WORN, event.item);
    }
    void OnItemLost(FrameArg a) { Remove(a.Ref<ItemMsg>().item); }
    void OnItemChanged(FrameArg a) {
        if (const u32 item = a.Ref<ItemMsg>().item; Row(item))
            ApplyFilter(item);
    }
    void OnBagChanged(u32 message, FrameArg a, FrameArg) {
        const auto& event = a.Ref<BagMsg>();
        if (!IsOwn(event.inventory))
            return;
        for (u32 bag : BAGS)                        // two may have changed places
            Send(CHILD_BAG_SELECT, CBagSelect::BAG_CHANGED, bag, message == UI_MSG_BAG_ADDED && bag == event.bag);
        Fill();
        if (message != UI_MSG_BAG_REMOVED)          // else its items are gone, or come again with another bag
            SelectListed();
    }
    static constexpr UiMessage<CPlayerInventory> MESSAGES[] = {
        {VN_INVENTORY_GET_ROW, &CPlayerInventory::GetRow},
        {VN_INVENTORY_DESELECT, &CPlayerInventory::Deselect},
        {UI_MSG_ITEM_ADDED, &CPlayerInventory::OnItemAdded},
        {UI_MSG_ITEM_EQUIPPED, &CPlayerInventory::OnItemEquipped},
        {UI_MSG_ITEM_LOST, &CPlayerInventory::OnItemLost},
        {UI_MSG_ITEM_CHANGED, &CPlayerInventory::OnItemChanged},
        {UI_MSG_VENDOR_LEFT, &CPlayerInventory::OnItemChanged},
        {UI_MSG_BAG_ADDED, &CPlayerInventory::OnBagChanged},
        {UI_MSG_BAG_REMOVED, &CPlayerInventory::OnBagChanged},
        {UI_MSG_BAGS_EXCHANGED, &CPlayerInventory::OnBagChanged},
    };

private:
    enum : u32 { CHILD_BAG_SELECT, CHILD_GOLD, CHILD_LIST, CHILD_GOLD_LABEL };
    static constexpr u32 HEADINGS = 100;            // + the bag: the ids of the list's headings

    static bool IsOwn(u32 inventory) { return inventory == ItCliGetInventoryAgent(); }
    static void ShowIn(HFrame list, u32 id, bool shown) {
        const CtlFrameListShow show = {id, shown};
        FrameSendMessage(list, CTL_FRAME_LIST_SHOW, &show);
    }

    HFrame ListOf(u32 bag) const { return CtlFrameListGetItem(Child(CHILD_LIST), bag); }
    HFrame Row(u32 item) const {
        for (u32 bag : BAGS) {
            if (HFrame row = CtlFrameListGetItem(ListOf(bag), item))
                return row;
        }
        return 0;
    }
    static u32 BagOfRow(HFrame row) { return FrameGetChildId(FrameGetParent(row)); }
    static bool IsListed(HFrame row) { return FrameIsShown(row) && FrameIsShown(FrameGetParent(row)); }

    void Fill() {
        for (u32 bag : BAGS)
            ShowBag(bag);
        for (u32 bag : BAGS) {
            for (u32 slot = 0; bag == WORN && slot < EQUIP_NONE; ++slot)
                Add(bag, ItCliGetEquippedItem(ItCliGetInventoryAgent(), slot));
            for (u32 item : ItCliGetBagItems(bag))
                Add(bag, item);
            UpdateHeading(bag);
        }
    }
    void Add(u32 bag, u32 item) {
        if (!item || ItCliGetItemInfo(item).type == ITEM_TYPE_BUNDLE)
            return;
        HFrame old = Row(item);
        if (old && BagOfRow(old) == bag)
            return ApplyFilter(item);
        const u32 oldBag = old ? BagOfRow(old) : bag;
        FrameDestroy(old);
        UpdateHeading(oldBag);
        HFrame row = CtlFrameListAddItem(ListOf(bag), SIZES, item, m_setUp.entry, item);
        ApplyFilter(item);
        if (item == m_selected && IsListed(row))
            FrameSendMessage(row, CTL_ITEM_SELECTED);
        else if (item == m_selected)
            SelectAnother();
        else if (!m_selected && IsListed(row))
            Select(item);
        FrameNotifyParent(frame, VN_INVENTORY_NOTIFY_ROW_ADDED, item, row);
    }
    void Remove(u32 item) {
        HFrame row = Row(item);
        if (!row)
            return;
        if (item == m_selected)
            SelectAnother();
        const u32 bag = BagOfRow(row);
        FrameDestroy(row);
        UpdateHeading(bag);
    }
    void ApplyFilter(u32 item) {
        const bool isThere = VnGetLeft(item), isMeant = !m_setUp.lists || m_setUp.lists(item, m_setUp.parameter);
        const bool isListed = isThere && isMeant;
        if (item == m_selected && !isThere)
            SelectAnother();
        else if (item == m_selected && !isMeant)
            Select(0);
        ShowIn(FrameGetParent(Row(item)), item, isListed);
        UpdateHeading(BagOfRow(Row(item)));
    }

    void ShowBag(u32 bag) {
        const bool isShown = CtlGetMsg(FrameGetChild(Child(CHILD_BAG_SELECT), bag), CTL_BTN_IS_CHECKED);
        ShowIn(Child(CHILD_LIST), HEADINGS + bag, isShown);
        ShowIn(Child(CHILD_LIST), bag, isShown);
    }
    void UpdateHeading(u32 bag) {
        constexpr u32 nothingIn = 1041;
        const bool hasRows = CtlFrameListGetAdjacentVisible(ListOf(bag), CTL_FIRST, 0, nullptr, nullptr);
        CtlTextSetText(CtlFrameListGetItem(Child(CHILD_LIST), HEADINGS + bag),
                       hasRows ? NameOf(bag) : ItemTextWith(nothingIn, NameOf(bag)));
    }

    void Select(u32 item) {
        if (item == m_selected)
            return;
        if (const u32 old = std::exchange(m_selected, item))
            FrameSendMessage(Row(old), CTL_ITEM_DESELECTED);
        if (item)
            FrameSendMessage(Row(item), CTL_ITEM_SELECTED);
        FrameNotifyParent(frame, VN_INVENTORY_NOTIFY_SELECTED, item);
    }
    void SelectListed() {
        if (!m_selected || !IsListed(Row(m_selected)))
            SelectAnother();
    }
    // The next one that is listed, else the one before.
    void SelectAnother() {
        u32 before = 0, after = 0;
        bool isPast = !m_selected;
        for (u32 bag : BAGS) {
            CtlForEachChild(ListOf(bag), [&](HFrame row) {
                const u32 item = FrameGetChildId(row);
                if (item == m_selected)
                    isPast = true;
                else if (IsListed(row) && !after)
                    (isPast ? after : before) = item;
            });
        }
        Select(after ? after : before);
        CtlViewFollow(Row(m_selected));
    }

    VnInventorySetUp m_setUp = {};
    u32 m_selected = 0;
};

}  // namespace

intptr_t VnPlayerInventoryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPlayerInventory>(msg, a, b);
}
