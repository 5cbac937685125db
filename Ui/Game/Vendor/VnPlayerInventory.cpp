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

// Bags are identified by their index. The equipped items are treated as one more bag.
constexpr u32 EQUIPPED = BAG_INDEX_NONE;
constexpr u32 BAGS[] = {EQUIPPED, 0, 1, 2, 3, BAG_EQUIPMENT_PACK};

bool BagExists(u32 bag) { return bag == EQUIPPED || ItCliGetBagId(bag); }
const char16_t* GetBagName(u32 bag) {
    constexpr u32 equippedText = 1042;
    if (bag == EQUIPPED)
        return TextEncodeId(equippedText);
    return ItCliBuildItemName(ItCliGetBagItemId(bag), ITEM_NAME_QUANTITY);
}

u32 GetBagImage(u32 bag) {
    constexpr u32 equippedImage = 4;
    if (bag == EQUIPPED)
        return equippedImage;
    return bag == BAG_EQUIPMENT_PACK ? 0 : bag;     // the equipment pack looks like bag 0
}
// Draws the image of the bag for the state of its button. The frame's id is the bag.
void DrawBagButton(HFrame button, const FrameDrawPartMsg& part) {
    constexpr UiSheet sheet = {ITEM_FILE_BAG_BUTTONS, {256, 128}, {32, 32}};
    constexpr UiSheet hover = {ITEM_FILE_BAG_BUTTON_HIGHLIGHTED, {32, 32}, {32, 32}, UiSheet::GLOW};
    enum : u32 { OFF, OFF_PRESSED, ON, ON_PRESSED, STATE_COUNT };
    const bool isChecked = CtlQuery(button, CTL_BTN_IS_CHECKED) != 0;
    const bool isPressed = CtlQuery(button, CTL_BTN_IS_HIGHLIGHTED) != 0;
    u32 state = isPressed ? OFF_PRESSED : OFF;
    if (isChecked)
        state = isPressed ? ON_PRESSED : ON;
    if (!FrameIsEnabled(button))
        state = OFF_PRESSED;
    const u32 image = GetBagImage(FrameGetChildId(button));
    sheet.Draw(button, part.rect, image * STATE_COUNT + state, u32(part.layer));
    if (FrameIsMouseOver(button))
        hover.Draw(button, part.rect, 0, u32(part.layer));
}

// A check button with the image of a bag.
intptr_t BagButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr f32 size = 32;
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_CHECK | CTL_BTN_NO_LABEL); return 0;
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {size, size}; return 0;
    case CTL_BTN_QUERY_MARK: a.Ref<CtlBtnMark>() = {size, size, 0}; return 0;
    case FRAME_MSG_MOUSE_OVER: FrameInvalidate(msg.frame); break;
    case FRAME_MSG_DRAW_PART:
        if (a.Ref<FrameDrawPartMsg>().part == CTL_BTN_PART_MARK)
            DrawBagButton(msg.frame, a.Ref<FrameDrawPartMsg>());
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// The buttons that select which bags are listed. Create parameter: whether the equipped items are listed.
constexpr u32 BAG_SELECT_NOTIFY_CHANGED = 6;        // a: bag
class CBagSelect : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        for (u32 bag : BAGS) {
            FrameCreate(frame, 0, bag, BagButtonProc);
            UpdateButton(bag, bag == EQUIPPED ? bool(param) : PrGetFlag(VnBagPrefFlagId(bag)));
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CHECKED && notify.code != CTL_BTN_NOTIFY_UNCHECKED)
            return;
        if (notify.childId != EQUIPPED)
            PrSetFlag(VnBagPrefFlagId(notify.childId), notify.code == CTL_BTN_NOTIFY_CHECKED);
        FrameNotifyParent(frame, BAG_SELECT_NOTIFY_CHANGED, notify.childId);
    }

    // Updates a bag's button. New bags are always listed, and other bags stay listed or hidden as they were. If the
    // button was disabled because there was no bag, the preference decides.
    void OnBagChanged(u32 bag, bool isNew) {
        const bool hadBag = FrameIsEnabled(Child(bag));
        const bool wasListed = hadBag ? CtlQuery(Child(bag), CTL_BTN_IS_CHECKED) : PrGetFlag(VnBagPrefFlagId(bag));
        UpdateButton(bag, isNew || wasListed);
    }

private:
    void Arrange(UiPlacer& placer) override {
        for (u32 bag : BAGS)
            placer.Place(Child(bag), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH);
    }
    void UpdateButton(u32 bag, bool isChecked) {
        Enable(bag, BagExists(bag));
        Send(bag, CTL_BTN_SET_CHECKED, isChecked && BagExists(bag));
        if (!BagExists(bag))
            return FrameClearTooltip(Child(bag));
        UiTipSetText(Child(bag), GetBagName(bag));
        ItemTipAbove(Child(bag));
    }
};

// For each bag, the list contains a heading and another list with the bag's items.
class CPlayerInventory : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CPlayerInventory::GetRow>(VN_INVENTORY_GET_ROW), On<&CPlayerInventory::Deselect>(VN_INVENTORY_DESELECT),
            On<&CPlayerInventory::OnItemAdded>(UI_MSG_ITEM_ADDED),
            On<&CPlayerInventory::OnItemEquipped>(UI_MSG_ITEM_EQUIPPED),
            On<&CPlayerInventory::OnItemLost>(UI_MSG_ITEM_LOST),
            On<&CPlayerInventory::OnItemChanged>(UI_MSG_ITEM_CHANGED, UI_MSG_VENDOR_REMAINING_CHANGED),
            On<&CPlayerInventory::OnBagAdded>(UI_MSG_BAG_ADDED),
            On<&CPlayerInventory::OnBagRemoved>(UI_MSG_BAG_REMOVED),
            On<&CPlayerInventory::OnBagsExchanged>(UI_MSG_BAGS_EXCHANGED),
        };
    }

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
        if (notify.Is(CHILD_BAG_SELECT, BAG_SELECT_NOTIFY_CHANGED)) {
            ShowBag(notify.a.U32());
            return UpdateSelection();
        }
        const CtlItemNotify* rowNotify = GetRowNotify(notify);
        if (!rowNotify)
            return;
        if (rowNotify->code == VN_ITEM_NOTIFY_CLICK)
            Select(rowNotify->id);
        else if (rowNotify->code == VN_ITEM_NOTIFY_DOUBLE_CLICK && rowNotify->id == m_selected)
            FrameNotifyParent(frame, VN_INVENTORY_NOTIFY_DOUBLE_CLICK, rowNotify->id);
    }

    intptr_t GetRow(u32 item, FrameArg b) { return CtlAnswer(b, FindRow(item)); }
    void Deselect() { Select(0); }
    void OnItemAdded(const ItemSlotMsg& event) {
        if (IsOwn(event.inventory) && event.bag < BAG_CARRIED)
            AddItem(event.bag, event.item);
    }
    void OnItemEquipped(const ItemEquipMsg& event) {
        if (IsOwn(event.inventory))
            AddItem(EQUIPPED, event.item);
    }
    void OnItemLost(const ItemMsg& event) { RemoveItem(event.item); }
    void OnItemChanged(const ItemMsg& event) {
        if (FindRow(event.item))
            ApplyFilter(event.item);
    }
    void OnBagAdded(const BagMsg& event) {
        if (!IsOwn(event.inventory))
            return;
        UpdateBags(event.bag);
        UpdateSelection();
    }
    void OnBagsExchanged(const BagMsg& event) {
        if (!IsOwn(event.inventory))
            return;
        UpdateBags();
        UpdateSelection();
    }
    // The selection stays: the bag's items are removed later, or added again with another bag.
    void OnBagRemoved(const BagMsg& event) {
        if (IsOwn(event.inventory))
            UpdateBags();
    }

private:
    enum : u32 { CHILD_BAG_SELECT, CHILD_GOLD, CHILD_LIST, CHILD_GOLD_LABEL };
    static constexpr u32 HEADINGS = 100;            // plus the bag: the id of its heading

    // The notifications of a row arrive through two lists: the bag's list is in the list of bags. Returns null for any
    // other notification.
    static const CtlItemNotify* GetRowNotify(const FrameNotify& notify) {
        if (!notify.Is(CHILD_LIST, CTL_FRAME_LIST_NOTIFY_ITEM))
            return nullptr;
        const auto& bagNotify = notify.a.Ref<CtlItemNotify>();
        const bool isHeading = bagNotify.id >= HEADINGS;
        if (isHeading || bagNotify.code != CTL_FRAME_LIST_NOTIFY_ITEM)
            return nullptr;
        return &bagNotify.a.Ref<CtlItemNotify>();
    }

    static bool IsOwn(u32 inventory) { return inventory == ItCliGetInventoryAgent(); }
    // Updates the buttons of all bags, because two of them may have been exchanged, and then the list. `newBag` is the
    // bag that has just been added, if any.
    void UpdateBags(std::optional<u32> newBag = {}) {
        for (u32 bag : BAGS)
            UiCall(Child(CHILD_BAG_SELECT), &CBagSelect::OnBagChanged, bag, bag == newBag);
        Fill();
    }
    static void ShowListItem(HFrame list, u32 id, bool shown) {
        const CtlFrameListShow show = {id, shown};
        FrameSendMessage(list, CTL_FRAME_LIST_SHOW, &show);
    }

    HFrame GetBagList(u32 bag) const { return CtlFrameListGetItem(Child(CHILD_LIST), bag); }
    HFrame FindRow(u32 item) const {
        for (u32 bag : BAGS) {
            if (HFrame row = CtlFrameListGetItem(GetBagList(bag), item))
                return row;
        }
        return 0;
    }
    static u32 GetBag(HFrame row) { return FrameGetChildId(FrameGetParent(row)); }
    static bool IsListed(HFrame row) { return FrameIsShown(row) && FrameIsShown(FrameGetParent(row)); }

    static std::vector<u32> GetItems(u32 bag) {
        std::vector<u32> items;
        if (bag == EQUIPPED) {
            for (u32 slot = 0; slot < EQUIP_NONE; ++slot)
                items.push_back(ItCliGetEquippedItem(ItCliGetInventoryAgent(), slot));
        } else {
            for (u32 item : ItCliGetBagItems(bag))
                items.push_back(item);
        }
        return items;
    }
    // Adds a row for each item. Items that have one already keep it.
    void Fill() {
        for (u32 bag : BAGS)
            ShowBag(bag);                           // or hides it; decides which row is selected first
        for (u32 bag : BAGS) {
            for (u32 item : GetItems(bag))
                AddItem(bag, item);
            UpdateHeading(bag);
        }
    }
    // Adds a row for an item. If the item was in another bag, it gets a new row.
    void AddItem(u32 bag, u32 item) {
        if (!item || ItCliGetItemInfo(item).type == ITEM_TYPE_BUNDLE)
            return;
        HFrame oldRow = FindRow(item);
        if (oldRow && GetBag(oldRow) == bag)
            return ApplyFilter(item);
        if (oldRow)
            RemoveRow(oldRow);
        HFrame row = CtlFrameListAddItem(GetBagList(bag), SIZES, item, m_setUp.entry, item);
        ApplyFilter(item);                          // may deselect the item
        KeepSelection(item, row);
        FrameNotifyParent(frame, VN_INVENTORY_NOTIFY_ROW_ADDED, item, row);
    }
    // Called when an item has a new row. There is always a selected item, if any are listed.
    void KeepSelection(u32 item, HFrame newRow) {
        const bool isSelected = item == m_selected;
        const bool isListed = IsListed(newRow);     // the row may be hidden together with its bag
        if (isSelected && isListed)
            FrameSendMessage(newRow, CTL_ITEM_SELECTED);
        else if (isSelected)
            SelectAnother();
        else if (!m_selected && isListed)
            Select(item);
    }
    void RemoveItem(u32 item) {
        HFrame row = FindRow(item);
        if (!row)
            return;
        if (item == m_selected)
            SelectAnother();
        RemoveRow(row);
    }
    void RemoveRow(HFrame row) {
        const u32 bag = GetBag(row);
        FrameDestroy(row);
        UpdateHeading(bag);
    }
    // Shows or hides the item's row. If the selected item has been sold, selects another.
    void ApplyFilter(u32 item) {
        const bool hasRemaining = VnGetRemaining(item);
        const bool passesFilter = !m_setUp.isListed || m_setUp.isListed(item, m_setUp.parameter);
        const bool isListed = hasRemaining && passesFilter;
        if (item == m_selected && !hasRemaining)
            SelectAnother();
        else if (item == m_selected && !passesFilter)
            Select(0);
        ShowListItem(FrameGetParent(FindRow(item)), item, isListed);
        UpdateHeading(GetBag(FindRow(item)));
    }

    void ShowBag(u32 bag) {
        const bool isShown = CtlQuery(FrameGetChild(Child(CHILD_BAG_SELECT), bag), CTL_BTN_IS_CHECKED);
        ShowListItem(Child(CHILD_LIST), HEADINGS + bag, isShown);
        ShowListItem(Child(CHILD_LIST), bag, isShown);
    }
    void UpdateHeading(u32 bag) {
        constexpr u32 emptyBagText = 1041;
        const bool hasRows = CtlFrameListGetAdjacentVisible(GetBagList(bag), CTL_FIRST, 0, nullptr, nullptr);
        CtlTextSetText(CtlFrameListGetItem(Child(CHILD_LIST), HEADINGS + bag),
                       hasRows ? GetBagName(bag) : ItemFormatText(emptyBagText, GetBagName(bag)));
    }

    void Select(u32 item) {
        if (item == m_selected)
            return;
        const u32 previousItem = std::exchange(m_selected, item);
        if (previousItem)
            FrameSendMessage(FindRow(previousItem), CTL_ITEM_DESELECTED);
        if (item)
            FrameSendMessage(FindRow(item), CTL_ITEM_SELECTED);
        FrameNotifyParent(frame, VN_INVENTORY_NOTIFY_SELECTED, item);
    }
    // Selects another item if the selected one isn't listed.
    void UpdateSelection() {
        if (!m_selected || !IsListed(FindRow(m_selected)))
            SelectAnother();
    }
    // Selects the next listed item, or else the previous one.
    void SelectAnother() {
        std::vector<u32> others;                    // the listed items, without the selected one
        std::optional<size_t> next;                 // index in `others`
        if (!m_selected)
            next = 0;
        for (u32 bag : BAGS) {
            CtlForEachChild(GetBagList(bag), [&](HFrame row) {
                const u32 item = FrameGetChildId(row);
                if (item == m_selected)
                    next = others.size();
                else if (IsListed(row))
                    others.push_back(item);
            });
        }
        if (others.empty())
            Select(0);
        else if (next && *next < others.size())
            Select(others[*next]);
        else
            Select(others.back());
        CtlViewFollow(FindRow(m_selected));
    }

    VnInventorySetUp m_setUp = {};
    u32 m_selected = 0;
};

}  // namespace

intptr_t VnPlayerInventoryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPlayerInventory>(msg, a, b);
}
