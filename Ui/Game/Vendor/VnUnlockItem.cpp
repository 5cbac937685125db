/*
 * Shows the upgrades that a vendor can unlock, in a list of groups that each contain a list of
 * their own. A filter button clears the page and requests the upgrades of one tag; the reply is
 * sorted into groups, which are created as needed. Selections travel upwards from the inner list
 * to the group and then to the page, which updates the detail pane and the price. The selected
 * item isn't stored: it is looked up through both lists each time. Unlocking sends a transaction,
 * and a replaced item is exchanged in place by the group that has it.
 */
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Game/Item/GmTipItem.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Vendor/VnFilterButton.h"
#include "Ui/Game/Vendor/VnItem.h"
#include "Ui/Game/Vendor/VnUnlock.h"
#include "Ui/Game/Vendor/VnUnlockPage.h"
#include "Ui/UiSkin.h"

namespace {

// NO_HEADER must stay outside the ids that a group with a header can have. ItemPage::AddItem
// passes 0 to 10 for those, so 11 is free.
constexpr u32 TAG_ARMOR = 0, NO_PROFESSION = 0, NO_HEADER = 11;

// An upgrade, as a row or in the pane.
class UpgradeEntry : public CVnItem {
public:
    void OnCreate(FrameArg item) override {
        // The tag is created before the base class runs its OnCreate, so that it exists if this
        // leads to Refresh and then to ApplyForm.
        UiIgnoreMouse(AddText(CHILD_TAG, TextEncodeId(VN_TEXT_UNLOCKED), CTL_TEXT_RIGHT, u"TxtTag"));
        CVnItem::OnCreate(item);
        // The detail pane is created without an item and gets one later through VN_ITEM_SET.
        if (!item)
            ApplyForm();                            // the form determines the size
    }

private:
    enum : u32 { CHILD_TAG = CHILD_FIRST_FREE };

    // There is no separate flag for this: an unlock cost of 0 counts as unlocked.
    bool IsUnlocked() const { return !ItCliGetItemUnlockCost(m_item); }
    // Removes the colour bit and leaves the other name flags as they are, so unlocked upgrades
    // stand out less than those still for sale.
    void AdjustNameFlags(u32& flags) override {
        if (IsUnlocked())
            flags &= ~ITEM_NAME_COLOR;
    }
    void Refresh(bool isNewItem) override {
        // The form depends on the item, so a refresh of the same item keeps the current one.
        if (isNewItem)
            ApplyForm();
        CVnItem::Refresh(isNewItem);
    }
    void ApplyForm() {
        // The first index is whether the upgrade is unlocked, the second whether this is the pane.
        // An unlocked upgrade in a row is [1][0], which gives VnUnlockItem-Item-Unlocked.
        constexpr const char16_t* forms[2][2] = {
            {u"VnUnlockItem-Item", u"VnUnlockItem-Item-Detail"},
            {u"VnUnlockItem-Item-Unlocked", u"VnUnlockItem-Item-Unlocked-Detail"},
        };
        FrameShow(Child(CHILD_TAG), IsUnlocked());
        FrameApplyForm(frame, forms[IsUnlocked()][IsPane()]);
    }
    void SetTooltip() override {
        const TipItemRecord tip = {m_item, ITEM_NAME_ALL};
        FrameSetTooltip(frame, 0, GmTipItemProc, &tip, sizeof tip);
    }
};

// Returns 0 if nothing is selected, which is also what CVnUnlockPage expects from GetSelected.
u32 GetSelection(HFrame list) {
    u32 id = 0;
    return CtlFrameListGetSelection(list, &id) ? id : 0;
}

// A row of the page's list: a group of upgrades, below a header that collapses them. Create parameter: the profession,
// or NO_HEADER.
class Group : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Group::Deselect>(CTL_ITEM_DESELECTED), On<&Group::OnItemReplaced>(UI_MSG_VENDOR_ITEM_REPLACED),
        };
    }

    // Differs from the double click code because the page receives both in the same field of
    // CtlItemNotify.
    enum : u32 { NOTIFY_CHANGED = UI_ITEM_NOTIFY_DOUBLE_CLICK + 1 };        // the group's selection has changed

    static HFrame GetItemList(HFrame group) { return FrameGetChild(group, ITEMS); }
    static void AddItem(HFrame group, u32 item) {
        // An item that the group already has isn't added twice.
        if (!CtlFrameListGetItem(GetItemList(group), item))
            CtlFrameListAddItem(GetItemList(group), 0, item, VnEntry<UpgradeEntry>, item);
    }

    // The group is for the upgrades of a profession, or for those of all professions (NO_PROFESSION). If there is only
    // one group, it has no header (NO_HEADER). At first, only groups that the player's character can use are open.
    void OnCreate(FrameArg param) override {
        constexpr u32 textAllProfessions = 61766;
        const u32 profession = param.U32();
        FrameCreate(frame, SIZES, ITEMS, CtlFrameListSelectProc);
        // The item list already exists at this point and stays visible, as there is no header to
        // open it with.
        if (profession == NO_HEADER)
            return;
        const bool isForAll = profession == NO_PROFESSION;
        // For a character of profession 3, the groups 0 and 3 start open and the others closed.
        const bool isOpen = isForAll || profession == CharCliGetPrimaryProfession(CharCliGetOwnAgentId());
        FrameCreate(frame, SIZES, HEADER, UiCtlGroupHeaderProc,
                    isForAll ? TextEncodeId(textAllProfessions) : GmSkProfessionText(profession));
        // The header's state and the list's visibility are separate, so both are set from the same
        // value.
        Send(HEADER, UI_GROUP_HEADER_SET_OPEN, isOpen);
        FrameShow(Child(ITEMS), isOpen);
    }
    // The items are in a list of their own, so its notifications are passed on to the page's list.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(HEADER, UI_GROUP_HEADER_NOTIFY_OPEN)) {
            FrameShow(Child(ITEMS), bool(notify.a));
            // Opening or closing changes the height of the group.
            FrameUpdateSize(frame);
        }
        if (notify.childId != ITEMS)
            return;
        switch (notify.code) {
        case CTL_FRAME_LIST_NOTIFY_SELECTED:
            // The order matters. The page finds the selected item through the selected group, so
            // its list must have switched to this group before NOTIFY_CHANGED makes the page look.
            FrameNotifyParent(frame, CTL_ITEM_NOTIFY_CLICK);        // the page's list then deselects the other groups
            FrameNotifyParent(frame, NOTIFY_CHANGED);
            break;
        case CTL_FRAME_LIST_NOTIFY_DESELECTED:
            FrameNotifyParent(frame, NOTIFY_CHANGED);
            break;
        case CTL_FRAME_LIST_NOTIFY_ITEM:
            if (notify.a.Ref<CtlItemNotify>().code == UI_ITEM_NOTIFY_DOUBLE_CLICK)
                FrameNotifyParent(frame, UI_ITEM_NOTIFY_DOUBLE_CLICK);
            break;
        }
    }

    // Called when the page's list deselects this group. Without it, several groups could each show
    // a selected item.
    void Deselect() { CtlFrameListClearSelection(Child(ITEMS)); }
    // Called when an upgrade's item is replaced, for example by its unlocked form. The new row is in the same position.
    void OnItemReplaced(const VendorItemMsg& change) {
        const HFrame list = Child(ITEMS);
        // A replacement message can reach groups that don't have the item. They ignore it.
        if (!CtlFrameListGetItem(list, change.oldItem))
            return;
        // The position and the selection must be read before the old row is removed. For the third
        // row the position is 2, and the new row is moved there after it has been added.
        const s32 position = GetPosition(list, change.oldItem);
        const bool wasSelected = GetSelection(list) == change.oldItem;
        Send(ITEMS, CTL_FRAME_LIST_REMOVE, change.oldItem);
        // Without a new item, the replacement is just a removal.
        if (!change.newItem)
            return;
        AddItem(frame, change.newItem);
        CtlFrameListMoveItem(list, change.newItem, position);
        if (wasSelected) {
            CtlFrameListSelectItem(list, change.newItem);
            // The page still shows the old item in its pane, so it must read the selection again.
            FrameNotifyParent(frame, NOTIFY_CHANGED);
        }
    }

private:
    enum : u32 { HEADER, ITEMS };

    // Returns how many items are above this one.
    static s32 GetPosition(HFrame list, u32 item) {
        s32 position = 0;
        // Each step overwrites the local id with that of the row above, until there is none. From
        // the third row, two steps succeed and the result is 2.
        while (CtlFrameListGetAdjacentItem(list, CTL_PREVIOUS, item, nullptr, &item))
            ++position;
        return position;
    }

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(HEADER), UiPlacer::STACK_WIDE);
        placer.Place(Child(ITEMS), UiPlacer::STACK_WIDE);
    }
};

class ItemPage : public CVnUnlockPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&ItemPage::OnItemsReceived>(UI_MSG_VENDOR_ITEMS), CVnUnlockPage::Messages(),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textUnlock = 1072, textHelp = 1073;
        constexpr u32 tagInscriptions = 40;
        // The tags and the settings are static because the base class keeps a pointer to the
        // settings, which in turn refer to the tags. Local ones would be gone after OnCreate.
        static constexpr u32 tags[] = {
            TAG_ARMOR, ITEM_TYPE_SWORD, ITEM_TYPE_AXE, ITEM_TYPE_HAMMER, ITEM_TYPE_BOW, ITEM_TYPE_STAFF,
            ITEM_TYPE_DAGGERS, ITEM_TYPE_SCYTHE, ITEM_TYPE_SPEAR, ITEM_TYPE_FOCUS, ITEM_TYPE_ROD, tagInscriptions,
        };
        static constexpr Settings settings = {.kind = VENDOR_UNLOCK_ITEM,
                                              .acceptText = textUnlock,
                                              .helpText = textHelp,
                                              .filterButton = UnlockTagButtonProc,
                                              .filters = tags,
                                              .gapBelowFilters = 4,
                                              .minListHeight = 60};
        AddList(LIST, CtlFrameListSelectProc);
        FrameCreate(frame, VN_ITEM_DETAIL | FRAME_STYLE_HIDDEN, DETAIL, VnEntry<UpgradeEntry>);
        // Comes after the list and the pane, since it ends with UpdatePrice, which asks the list
        // for the selection.
        CreateChildren(settings, TAG_ARMOR);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // The filter, accept and cancel buttons are handled by the base class.
        if (!notify.Is(LIST, CTL_FRAME_LIST_NOTIFY_ITEM))
            return CVnUnlockPage::OnChildNotify(notify);
        const u32 code = notify.a.Ref<CtlItemNotify>().code;
        if (code == UI_ITEM_NOTIFY_DOUBLE_CLICK)
            Send(ACCEPT, CTL_BTN_CLICK);
        if (code != Group::NOTIFY_CHANGED)
            return;
        Send(DETAIL, GetSelected() ? VN_ITEM_SET : VN_ITEM_CLEAR, GetSelected());
        UpdatePrice();
    }
    void OnItemsReceived(const VendorListMsg& event) {
        if (event.kind != VENDOR_UNLOCK_ITEM)
            return;
        // Makes a new list replace the old one, even if no filter was clicked in between.
        Clear();
        for (u32 item : event.first)
            AddItem(item);
        OnListReceived();
    }

private:
    u32 GetSelected() const override {
        u32 group = 0;
        if (!CtlFrameListGetSelection(Child(LIST), &group))
            return 0;
        // The outer selection is a group, so the item has to be read from the list inside it.
        return GetSelection(Group::GetItemList(CtlFrameListGetItem(Child(LIST), group)));
    }
    void Clear() {
        Send(LIST, CTL_FRAME_LIST_CLEAR);
        Send(DETAIL, VN_ITEM_CLEAR);
    }
    // Upgrades for armour are grouped by profession. All others are in one group without a header. The list only ever
    // has upgrades of one tag, so that group can have the same id as the one for armour of any profession.
    void AddItem(u32 item) {
        constexpr u32 unknownProfession = 11;
        const u32 tag = ItCliGetUpgradeKind(item), profession = ItCliGetItemProfession(item);
        if (tag == ITEM_TYPE_NONE)
            return;
        u32 id = NO_PROFESSION, header = NO_HEADER;
        if (tag == TAG_ARMOR) {
            // Armour for profession 5 gets group 5 with that header. Armour with a profession of
            // 11 or more gets group 0 with the header for all professions. A sword upgrade also
            // gets group 0, but with NO_HEADER.
            const bool isProfessionKnown = profession < unknownProfession;
            id = isProfessionKnown ? profession : NO_PROFESSION;
            header = id;
        }
        HFrame group = CtlFrameListGetItem(Child(LIST), id);
        // Groups are created for their first item, so a profession without upgrades has no header.
        if (!group)
            group = CtlFrameListAddItem(Child(LIST), SIZES, id, UiCtlInstance<Group>, header);
        Group::AddItem(group, item);
    }
    VnUnlockPrice GetSelectedPrice() const override {
        constexpr u32 weaponTags[] = {2, 5, 12, 15, 22, 24, 26, 27, 32, 35, 36, 37, 38, 39, 40, 41};
        const u32 item = GetSelected(), points = ItCliGetItemUnlockCost(item), tag = ItCliGetUpgradeKind(item);
        // An upgrade that is already unlocked, or whose tag is neither TAG_ARMOR nor in the table,
        // has no price.
        if (!points || (tag != TAG_ARMOR && !std::ranges::count(weaponTags, tag)))
            return {};
        return {tag == TAG_ARMOR ? VN_UNLOCK_RUNE : VN_UNLOCK_UPGRADE, points};
    }
    void ApplyFilter(u32 tag) override {
        // Clears at once, so that entries of the previous tag can't be selected while the new list
        // is on its way.
        Clear();
        // The tag goes into the low bits: tagInscriptions, 40, is sent as 0x0F000028.
        CharCliSendDialogAnswer(VN_ANSWER_ITEMS | tag);
    }
    bool Unlock() override {
        const u32 items[] = {GetSelected()};
        constexpr u8 quantities[] = {1};
        return CharCliRequestTransaction(VENDOR_UNLOCK_ITEM, {}, {0, items, quantities});
    }
};

}  // namespace

intptr_t VnUnlockItemProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<ItemPage>(msg, a, b); }
