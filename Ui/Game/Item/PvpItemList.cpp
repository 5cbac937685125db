/*
 * Fills a titled, scrolling list with entries from the constant PvP tables and keeps track of
 * which one is selected. The create parameter fixes whether it lists items or one class of
 * upgrades, and entries appear once a filter arrives. A new filter rebuilds the rows and ends in
 * the same refresh that game events trigger, which updates the rows, sorts them and replaces a
 * selection that is no longer possible. Clicks, requests from the owner and such replacements all
 * go through one selection routine, which decides whether the parent is notified.
 */
#include "Ui/Game/Item/PvpItemList.h"

#include "Engine/Controls/CtlView.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Const/ConstItemPvp.h"
#include "Ui/Game/GmApi.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Item/PvpItemListEntry.h"
#include "Ui/UiArt.h"

bool PvpItemKindAccepts(u32 kind, u32 itemType) {
    constexpr u32 twoHandedWeapons[] = {ITEM_TYPE_BOW, ITEM_TYPE_HAMMER, ITEM_TYPE_STAFF, ITEM_TYPE_DAGGERS,
                                        ITEM_TYPE_SCYTHE};
    constexpr u32 oneHandedWeapons[] = {ITEM_TYPE_AXE, ITEM_TYPE_ROD, ITEM_TYPE_SWORD, ITEM_TYPE_THROWN,
                                        ITEM_TYPE_SPEAR};
    // In the order of the kinds from PVP_KIND_FIRST_ARMOR on.
    constexpr u32 armor[] = {ITEM_TYPE_HEAD, ITEM_TYPE_CHEST, ITEM_TYPE_GLOVES, ITEM_TYPE_LEGS, ITEM_TYPE_BOOTS};
    switch (kind) {
    // Each type occurs once in its table, so the count is 0 or 1 and converts directly to the
    // result.
    case PVP_KIND_TWO_HANDED: return std::ranges::count(twoHandedWeapons, itemType);
    case PVP_KIND_ONE_HANDED: return std::ranges::count(oneHandedWeapons, itemType);
    case PVP_KIND_OFF_HAND: return ItCliGetEquipSlotOfType(itemType) == EQUIP_OFF_HAND;
    // Kinds 3 to 7 map to armor[0] to armor[4], so kind 5 accepts gloves. The range check has to
    // come first, because a kind of 8 or more would read past the end of the table. Smaller kinds
    // have their own cases, so the subtraction can't wrap.
    default: return kind < PVP_KIND_COUNT && itemType == armor[kind - PVP_KIND_FIRST_ARMOR];
    }
}

bool PvpItemIsIrreplaceable(u32 item) {
    const u32 flags = ItCliGetItemInfo(item).flags;
    return flags & ITEM_PVP && flags & ITEM_UNIQUE;
}

namespace {

// Compares the full keys that the rows compute when asked, so the order follows the current
// unlocks and attributes. Equal keys return false both ways, as a sort predicate requires.
bool BelongsAfter(HFrame a, HFrame b) {
    return FrameSendMessage(a, PVP_ENTRY_GET_ORDER) > FrameSendMessage(b, PVP_ENTRY_GET_ORDER);
}

class CList : public CUiPage {
public:
    static constexpr UiBase BASE = {UiArtPanelProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CList::GetSelected>(PVP_LIST_GET_SELECTED), On<&CList::HasEntries>(PVP_LIST_HAS_ENTRIES),
            On<&CList::OnSelect>(PVP_LIST_SELECT), On<&CList::SetFilter>(PVP_LIST_SET_FILTER),
            On<&CList::Refresh>(UI_MSG_ATTRIBUTE_CHANGED, UI_MSG_ITEM_EQUIPPED, UI_MSG_ITEM_UNEQUIPPED,
                                UI_MSG_UPGRADE_UNLOCKED, UI_MSG_UPGRADE_LOCKED),
        };
    }

    void OnCreate(FrameArg param) override {
        // Also serves as a bit mask in IsOffered(), so it has to be set before the first filter
        // fills the list.
        m_class = param.U32();
        FrameSetFont(AddText(CHILD_TITLE, nullptr), UI_FONT_HEADING);
        const CtlContent list = {0, CtlFrameListProc};
        CtlFrameListSetSortFunc(FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_VIEW, UiViewProc, &list), BelongsAfter);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.Is(CHILD_VIEW, CTL_FRAME_LIST_NOTIFY_ITEM))
            return;
        const auto& entry = notify.a.Ref<CtlItemNotify>();
        if (entry.code == CTL_ITEM_NOTIFY_CLICK)
            Select(entry.id, true);
    }

    intptr_t GetSelected(FrameArg, FrameArg b) { return CtlAnswer(b, m_selected); }
    intptr_t HasEntries(FrameArg, FrameArg b) { return CtlAnswer(b, !CtlFrameListIsEmpty(List())); }
    void OnSelect(u32 id) { Select(id, false); }
    // Lists what passes the new filter.
    void SetFilter(const PvpListFilter& filter) {
        // The same filter again keeps the rows and the selection. Otherwise the filter is stored
        // first, because the title and the rows are both derived from it.
        if (m_filter == filter)
            return;
        m_filter = filter;
        ShowTitle();
        Fill();
        FrameInvalidateLayout(frame);
    }
    // Updates what can be selected, after the player has equipped or unlocked something.
    void Refresh() {
        // The rows go first, since they enable or disable themselves here and CanSelect() below
        // reads that state. Sorting is repeated because an unlock or a new attribute rank can move
        // a row to the other group.
        CtlForEachChild(List(), [](HFrame entry) { FrameSendMessage(entry, PVP_ENTRY_REFRESH); });
        FrameSendMessage(List(), CTL_FRAME_LIST_SORT);
        // Game events can arrive before the first filter, when this entry doesn't exist yet. In a
        // list of upgrades the same id means "no upgrade" and stays visible.
        if (ListsItems() && Entry(PVP_LIST_WORN)) {
            // The worn item only needs an entry of its own if the player couldn't create it.
            const u32 wornItem = ItCliGetEquippedItem(GmItemGetAgentItems(m_filter.agent), m_filter.slot);
            const bool needsEntry = wornItem && (PvpItemIsIrreplaceable(wornItem) || IsHeroArmor());
            const CtlFrameListShow show = {PVP_LIST_WORN, needsEntry};
            FrameSendMessage(List(), CTL_FRAME_LIST_SHOW, &show);
        }
        // Selects another entry if the current one can't be selected any more.
        if (m_selected != PVP_LIST_NOTHING && !CanSelect(m_selected))
            Select(m_selected, false);
    }

private:
    enum : u32 { CHILD_TITLE, CHILD_VIEW };

    bool ListsItems() const { return m_class == PVP_LIST_ITEMS; }
    // True for armor of any agent but the player's own. IsItemListed() rejects all items in this
    // case, which leaves the worn piece as the only entry.
    bool IsHeroArmor() const {
        return m_filter.kind >= PVP_KIND_FIRST_ARMOR && m_filter.agent != CharCliGetOwnAgentId();
    }
    HFrame List() const { return CtlViewGetContent(Child(CHILD_VIEW)); }
    HFrame Entry(u32 id) const { return CtlFrameListGetItem(List(), id); }
    // The entry can be missing after a new filter, hidden if it is an unneeded worn item, or
    // disabled if it is a locked upgrade.
    bool CanSelect(u32 id) const { return Entry(id) && FrameIsShown(Entry(id)) && FrameIsEnabled(Entry(id)); }

    // Sets the title to the type of upgrade, or hides it if that type has no name.
    void ShowTitle() {
        constexpr u32 textItems = 394, textUpgradesOf = 54505;
        if (ListsItems()) {
            CtlTextSetText(Child(CHILD_TITLE), TextEncodeId(textItems));
            FrameShow(Child(CHILD_TITLE), true);
            return;
        }
        const u32 upgradeName = GmApiUnlockTextId(m_filter.itemType, m_class);
        CtlTextSetText(Child(CHILD_TITLE), ItemFormatText(textUpgradesOf, TextEncodeId(upgradeName)));
        FrameShow(Child(CHILD_TITLE), upgradeName != TextIdNone);
    }

    void Arrange(UiPlacer& placer) override {
        // The gap is only added if the title takes up space, so a list without a title starts at
        // the top.
        if (placer.Place(Child(CHILD_TITLE), UiPlacer::STACK).height)
            placer.AddGap(MARGINS_TOP, FontHeight());
        placer.Place(Child(CHILD_VIEW), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }

    // `record` is a PvpItem or a PvpUpgrade.
    template <typename Record>
    bool IsOffered(const Record& record) const {
        const bool suitsAgent =
            record.profession == PVP_ANY_PROFESSION || record.profession == m_filter.profession;
        // Records without a model file are skipped. In a list of items the mask has all bits set,
        // so any nonzero flags pass; in a list of upgrades the bit of that class must be set.
        return record.modelFile && record.flags & m_class && PvpCampaignIsAllowed(record.campaign) && suitsAgent;
    }
    bool IsItemListed(u32 id) const {
        const PvpItem& item = ConstItemPvpGetItem(id);
        return !IsHeroArmor() && IsOffered(item) && PvpItemKindAccepts(m_filter.kind, item.itemType);
    }
    bool IsUpgradeListed(u32 id) const {
        constexpr u32 neverListed = 0x1;
        const PvpUpgrade& upgrade = ConstItemPvpGetMod(id);
        return IsOffered(upgrade) && !(upgrade.flags & neverListed) &&
               ItCliUpgradeFits(upgrade.itemType, m_filter.itemType);
    }
    void Fill() {
        // One record serves all rows, which differ only in their child id. It is a local variable,
        // so each row copies it when it is created.
        const PvpEntryRecord record = {!ListsItems(), m_filter.agent, m_filter.slot};
        // Forgets the selection without notifying the parent. Nothing is selected after a new
        // filter until the owner sends PVP_LIST_SELECT or the player clicks an entry.
        m_selected = PVP_LIST_NOTHING;
        FrameSendMessage(List(), CTL_FRAME_LIST_CLEAR);
        const u32 end = ListsItems() ? PVP_ITEMS : PVP_UPGRADES;
        // Starts at 1 because id 0 is reserved for PVP_LIST_WORN.
        for (u32 id = 1; id < end; ++id) {
            const bool isListed = ListsItems() ? IsItemListed(id) : IsUpgradeListed(id);
            if (isListed)
                CtlFrameListAddItem(List(), SIZES, id, PvpItemEntryProc, &record);
        }
        // A list of items also has an entry for the worn item. A list of upgrades has one for "no upgrade", unless it
        // is empty.
        if (ListsItems() || !CtlFrameListIsEmpty(List()))
            CtlFrameListAddItem(List(), SIZES, PVP_LIST_WORN, PvpItemEntryProc, &record);
        // The rows were added in the order of their ids, so this sorts them and hides the worn
        // item if it isn't needed. It leaves the selection alone, which is still PVP_LIST_NOTHING.
        Refresh();
    }

    // Selects an entry, or the first visible one if that entry can't be selected.
    void Select(u32 requestedId, bool isClick) {
        const u32 previousId = m_selected;
        const u32 id = FindSelectable(requestedId);
        m_selected = id;
        CtlViewFollow(Entry(id));
        // The previous entry may be gone or may never have existed, so it is looked up before it
        // gets the message.
        if (previousId != id && Entry(previousId))
            FrameSendMessage(Entry(previousId), CTL_ITEM_DESELECTED);
        if (Entry(id))
            FrameSendMessage(Entry(id), CTL_ITEM_SELECTED);
        // The owner already knows about a selection that it has requested itself.
        const bool isExpected = !isClick && id == requestedId;
        // If the owner requests 5 and gets it, nothing is sent. If 5 is locked and 3 is selected
        // instead, the owner is notified. A click on the entry that is already selected sends
        // nothing.
        if (id != previousId && !isExpected)
            FrameNotifyParent(frame, PVP_LIST_NOTIFY_SELECTED, id, isClick);
    }
    // Returns PVP_LIST_NOTHING if the list has no visible entries.
    u32 FindSelectable(u32 requestedId) const {
        if (CanSelect(requestedId))
            return requestedId;
        // Only valid if the call below returns true.
        u32 firstId;
        const bool hasEntries = CtlFrameListGetAdjacentVisible(List(), CTL_FIRST, 0, nullptr, &firstId);
        return hasEntries ? firstId : PVP_LIST_NOTHING;
    }

    u32 m_class = PVP_LIST_ITEMS;
    PvpListFilter m_filter = {};
    // The id of the selected entry. It is PVP_LIST_NOTHING after each new filter, and when no
    // entry is visible to fall back on.
    u32 m_selected = PVP_LIST_NOTHING;
};

}  // namespace

intptr_t PvpItemListProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CList>(msg, a, b); }
