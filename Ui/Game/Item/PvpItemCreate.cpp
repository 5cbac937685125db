#include "Ui/Game/Item/PvpItemCreate.h"

#include "Engine/Controls/CtlPage.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/AcctTemplate.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Const/ConstItemPvp.h"
#include "Item/ItCliRequest.h"
#include "Ui/Game/Agent/GmPosseRoster.h"
#include "Ui/Game/Item/GmCtlColorPick.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Item/PvpItemList.h"
#include "Ui/UiPage.h"

namespace {

// The pages of the window.
constexpr struct { u32 title, slot; } KINDS[PVP_KIND_COUNT] = {
    {54107, EQUIP_MAIN_HAND}, {54108, EQUIP_MAIN_HAND}, {50509, EQUIP_OFF_HAND}, {54109, EQUIP_HEAD},
    {54110, EQUIP_CHEST},     {54111, EQUIP_GLOVES},    {54112, EQUIP_LEGS},     {54113, EQUIP_BOOTS},
};
constexpr u32 DYES[] = {9, 2, 3, 4, 5, 6, 7, 8};
constexpr u32 UPGRADE_CLASSES[] = {ITEM_PREFIX, ITEM_SUFFIX, ITEM_INSCRIPTION};

u32 GetProfession(u32 agent) {
    if (agent && agent == CharCliGetOwnAgentId())
        return CharCliGetAgentBaseDefinition(agent).profession;
    const ActiveHero* hero = CharCliFindHeroByAgent(agent);
    const HeroData* data = hero ? CharCliFindHeroData(hero->hero) : nullptr;
    return data ? data->primary : PVP_ANY_PROFESSION;
}
u32 GetWornItem(u32 agent, u32 slot) { return ItCliGetEquippedItem(GmItemGetAgentItems(agent), slot); }

struct Choice {
    u32 item = 0;                                   // 0: keeps the worn item, and only changes its upgrades
    std::vector<u32> upgrades;
    u32 dye = 0;
};
enum : u32 { PAGE_NOTIFY_DYE = 6, PAGE_NOTIFY_CHOICE = 7 };

// The page for one kind of equipment. Its child id is the kind.
class CPage : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 textTitle = 50506;
        constexpr ColorPickCreateRecord dyes = {
            .colors = DYES, .mode = COLOR_PICK_DYES, .isFirstBlank = false, .count = std::size(DYES), .rows = 1,
            .selected = 0,
        };
        AddText(CHILD_TITLE, TextEncodeId(textTitle));
        FrameCreate(frame, 0, CHILD_ITEMS, PvpItemListProc, PVP_LIST_ITEMS);
        for (u32 i = 0; i < std::size(UPGRADE_CLASSES); ++i)
            FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_UPGRADES + i, PvpItemListProc, UPGRADE_CLASSES[i]);
        FrameCreate(frame, 0, CHILD_DYES, GmCtlColorPickProc, &dyes);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {640, 400}; }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_DYES) {
            if (notify.code == COLOR_PICK_NOTIFY_CHOSEN)
                FrameNotifyParent(frame, PAGE_NOTIFY_DYE, notify.a);
        } else if (notify.childId != CHILD_TITLE && notify.code == PVP_LIST_NOTIFY_SELECTED) {
            const bool isClick = bool(notify.b);
            if (isClick)
                m_hasPlayerChoice = true;
            if (notify.childId == CHILD_ITEMS)
                OnItemSelected(notify.a.U32());
            FrameNotifyParent(frame, PAGE_NOTIFY_CHOICE, notify.a);
        }
    }

    void SetAgent(u32 agent) {
        constexpr u32 withoutHeadDyes[] = {6, 9};   // professions
        m_agent = agent;
        m_hasPlayerChoice = false;
        const bool isHeroArmor = Kind() >= PVP_KIND_FIRST_ARMOR && m_agent != CharCliGetOwnAgentId();
        const bool isHeadUndyed = std::ranges::count(withoutHeadDyes, GetProfession(m_agent));
        const bool isUndyed = Slot() == EQUIP_HEAD && isHeadUndyed;
        FrameShow(Child(CHILD_DYES), !isHeroArmor && !isUndyed);
        FrameInvalidateLayout(frame);
    }
    void SetDye(u32 index) { Send(CHILD_DYES, COLOR_PICK_SELECT, index); }
    // Selects what the agent wears, unless the player has selected something else since the last item was created.
    void SelectWornItem() {
        if (m_hasPlayerChoice || GetProfession(m_agent) >= PVP_ANY_PROFESSION)
            return;
        const PvpListFilter filter = MakeFilter(ITEM_TYPE_NONE);
        Send(CHILD_ITEMS, PVP_LIST_SET_FILTER, &filter);

        // PVP_LIST_WORN stands for the worn item. If the list doesn't show it, the first item is selected instead.
        const std::optional<EquipmentTemplate::Item> wornItem = FindWornItemInTemplate();
        if (!wornItem)
            return void(Send(CHILD_ITEMS, PVP_LIST_SELECT, PVP_LIST_WORN));
        const u32 type = wornItem->item ? ConstItemPvpGetItem(wornItem->item).itemType : GetWornType();
        // An irreplaceable item can be 0 in the template. It is then shown on every page for its slot.
        const bool isForOtherPage = wornItem->item && !PvpItemKindAccepts(Kind(), type);
        const bool isUnknown = type == ITEM_TYPE_NONE;                  // the server has sent no item for the slot
        if (isForOtherPage || isUnknown)
            return void(Send(CHILD_ITEMS, PVP_LIST_SELECT, PVP_LIST_WORN));

        ListUpgrades(type, {wornItem->upgrades, wornItem->upgradeCount});
        // An irreplaceable item has no entry of its own in the list. Only the entry for the worn item can show it.
        const bool isIrreplaceable = PvpItemIsIrreplaceable(GetWornItem(m_agent, Slot()));
        Send(CHILD_ITEMS, PVP_LIST_SELECT, isIrreplaceable ? PVP_LIST_WORN : wornItem->item);
    }
    // Called when the server has been asked for the page's choice.
    void OnItemRequested() { m_hasPlayerChoice = false; }
    void GetChoice(Choice& choice) {
        choice.item = GetSelectedId(CHILD_ITEMS);
        for (u32 i = 0; i < std::size(UPGRADE_CLASSES); ++i) {
            if (const u32 upgrade = GetSelectedId(CHILD_UPGRADES + i))
                choice.upgrades.push_back(upgrade);
        }
        choice.dye = FrameIsShown(Child(CHILD_DYES)) ? DYES[Send(CHILD_DYES, COLOR_PICK_GET_SELECTED)] : 0;
    }

private:
    enum : u32 { CHILD_DYES, CHILD_TITLE, CHILD_ITEMS, CHILD_UPGRADES };

    u32 Kind() const { return FrameGetChildId(frame); }
    u32 Slot() const { return KINDS[Kind()].slot; }
    PvpListFilter MakeFilter(u32 itemType) const { return {m_agent, Kind(), itemType, GetProfession(m_agent), Slot()}; }
    u32 GetSelectedId(u32 list) const {
        const u32 id = FrameIsShown(Child(list)) ? u32(Send(list, PVP_LIST_GET_SELECTED)) : 0;
        return id == PVP_LIST_NOTHING ? 0 : id;
    }

    u32 GetWornType() const { return ItCliGetItemInfo(GetWornItem(m_agent, Slot())).type; }

    // Shows the upgrades that fit the selected item.
    void OnItemSelected(u32 item) {
        if (item == PVP_LIST_WORN)
            ListWornUpgrades();
        else if (item != PVP_LIST_NOTHING)
            ListUpgrades(ConstItemPvpGetItem(item).itemType, {});
    }

    // Returns how the item in this page's slot was created, according to the server's equipment template. Returns
    // nothing if the slot is empty there.
    std::optional<EquipmentTemplate::Item> FindWornItemInTemplate() const {
        EquipmentTemplate equipment;
        ItCliGetEquipmentTemplate(GmItemGetAgentItems(m_agent), &equipment);
        const std::span items(equipment.items, equipment.itemCount);
        const auto found = std::ranges::find(items, Slot(), &EquipmentTemplate::Item::slot);
        if (found == items.end())
            return {};
        return *found;
    }
    // Lists the upgrades that fit the worn item, and selects those that it has.
    void ListWornUpgrades() {
        const std::optional<EquipmentTemplate::Item> wornItem = FindWornItemInTemplate();
        if (wornItem)
            ListUpgrades(GetWornType(), {wornItem->upgrades, wornItem->upgradeCount});
        else
            ListUpgrades(GetWornType(), {});
    }
    // Fills each list with the upgrades that fit the item type, and selects the one from `currentUpgrades`. A list
    // without a current upgrade keeps the player's selection.
    void ListUpgrades(u32 itemType, std::span<const u32> currentUpgrades) {
        const PvpListFilter filter = MakeFilter(itemType);
        for (u32 i = 0; i < std::size(UPGRADE_CLASSES); ++i) {
            const u32 list = CHILD_UPGRADES + i;
            Send(list, PVP_LIST_SET_FILTER, &filter);
            FrameShow(Child(list), Send(list, PVP_LIST_HAS_ENTRIES));
            const std::optional<u32> current = FindUpgrade(currentUpgrades, UPGRADE_CLASSES[i]);
            Send(list, PVP_LIST_SELECT, current ? *current : GetSelectedId(list));
        }
        FrameInvalidateLayout(frame);
    }
    static std::optional<u32> FindUpgrade(std::span<const u32> upgrades, u32 upgradeClass) {
        for (u32 upgrade : upgrades)
            if (ConstItemPvpGetMod(upgrade).flags & upgradeClass)
                return upgrade;
        return {};
    }

    // Two columns. The left one has the items, the third visible list of upgrades and the dyes. The right one has the
    // first two visible lists of upgrades.
    void Arrange(UiPlacer& placer) override {
        constexpr u32 maxRightLists = 2;
        const f32 gap = FontHeight();
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, gap / 2);
        std::vector<HFrame> leftLists = {Child(CHILD_ITEMS)};
        std::vector<HFrame> rightLists;
        for (u32 i = 0; i < std::size(UPGRADE_CLASSES); ++i) {
            const HFrame list = Child(CHILD_UPGRADES + i);
            if (!FrameIsShown(list))
                continue;
            if (rightLists.size() < maxRightLists)
                rightLists.push_back(list);
            else
                leftLists.push_back(list);
        }
        const f32 columnWidth = std::max(placer.remaining.Width() - gap, 0.f) / 2;
        UiPlacer left = placer;
        left.AddGap(MARGINS_RIGHT, columnWidth + gap);
        PlaceDyes(left, columnWidth);
        PlaceLists(left, leftLists);
        UiPlacer right = placer;
        right.AddGap(MARGINS_LEFT, columnWidth + gap);
        PlaceLists(right, rightLists);
    }
    // Places the dyes in one row at the bottom of the column.
    void PlaceDyes(UiPlacer& column, f32 columnWidth) const {
        constexpr u32 bottomRow = MARGINS_FULL_WIDTH | MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT;
        constexpr f32 maxHeight = 32;
        const f32 dyeHeight = std::min(columnWidth / std::size(DYES), maxHeight);
        const FrameSize dyes = column.Place(Child(CHILD_DYES), bottomRow, {MARGINS_HEIGHT_EXACT, 0, dyeHeight});
        if (dyes.height)
            column.AddGap(MARGINS_BOTTOM, FontHeight() / 2);
    }
    // Places lists below each other. They share the column's height evenly, with a gap between them.
    void PlaceLists(UiPlacer& column, std::span<const HFrame> lists) const {
        const f32 gap = FontHeight() / 2;
        const f32 height = (column.remaining.Height() + gap) / f32(lists.size()) - gap;
        for (HFrame list : lists) {
            column.Place(list, UiPlacer::STACK_WIDE, {MARGINS_HEIGHT_EXACT, 0, std::max(height, 0.f)});
            column.AddGap(MARGINS_TOP, gap);
        }
    }

    u32 m_agent = 0;
    bool m_hasPlayerChoice = false;                 // the player has selected an item or an upgrade
};

class CPvpItemCreate : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CPvpItemCreate::OnEquipped>(UI_MSG_ITEM_EQUIPPED, UI_MSG_ITEM_UNEQUIPPED),
            On<&CPvpItemCreate::ReloadPages>(UI_MSG_UPGRADES_CHANGED, UI_MSG_EQUIPMENT_TEMPLATE_READY),
        };
    }

    // Only PvP characters can create items. For all others, the window stays empty.
    void OnCreate(FrameArg) override {
        constexpr u32 textEquip = 50504, textAlwaysEquipped = 70165;
        const bool isPvpCharacter = CharCliIsOwnFlag800();
        if (!isPvpCharacter)
            return;
        const HFrame roster = FrameCreate(frame, SIZES, CHILD_ROSTER, GmPosseRosterProc);
        FrameSetPriority(roster, 1);                // draws it in front of the tabs
        HFrame tabs = FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_TABS, UiPageTabProc);
        for (u32 kind = 0; kind < PVP_KIND_COUNT; ++kind)
            CtlPageAdd(tabs, TextEncodeId(KINDS[kind].title), 0, kind, UiCtlInstance<CPage>);
        AddButton(CHILD_CREATE, TEXT_CREATE);
        FrameCreate(frame, SIZES | CTL_BTN_CHECK | CTL_BTN_CHECKED, CHILD_EQUIP, UiCtlBtnProc, TextEncodeId(textEquip));
        AddText(CHILD_NOTE, TextEncodeId(textAlwaysEquipped));
        SetAgent(u32(Send(CHILD_ROSTER, GM_POSSE_GET_SELECTED)));
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (!m_agent)
            return;
        if (notify.Is(CHILD_ROSTER, GM_POSSE_NOTIFY_SELECTED))
            SetAgent(notify.a.U32());
        else if (notify.Is(CHILD_CREATE, CTL_BTN_NOTIFY_CLICK))
            CreateItem(false);
        else if (notify.Is(CHILD_QUESTION, DLG_MSG_NOTIFY_YES))
            CreateItem(true);
        else if (notify.Is(CHILD_TABS, CTL_PAGE_NOTIFY_PAGE))
            OnPageNotify(notify.a.Ref<CtlPageNotify>());
        else if (notify.Is(CHILD_TABS, CTL_PAGE_NOTIFY_CHANGED) || notify.Is(CHILD_EQUIP, CTL_BTN_NOTIFY_CLICK))
            UpdateButtons();
    }

    void ReloadPages() {
        if (!m_agent)
            return;
        if (IsReady()) {
            for (u32 kind = 0; kind < PVP_KIND_COUNT; ++kind)
                UiCall(Page(kind), &CPage::SelectWornItem);
        }
        UpdateButtons();
    }
    // Closes the question if the item that would be replaced is no longer worn.
    void OnEquipped() {
        if (Child(CHILD_QUESTION) && GetWornItem(m_agent, KINDS[CurrentKind()].slot) != m_itemToReplace)
            Close(CHILD_QUESTION);
    }

private:
    enum : u32 { CHILD_ROSTER, CHILD_CREATE, CHILD_EQUIP, CHILD_TABS, CHILD_NOTE, CHILD_NOTICE = 6, CHILD_QUESTION };
    static constexpr u32 TEXT_CREATE = 50505;

    HFrame Page(u32 kind) const { return HFrame(Send(CHILD_TABS, CTL_PAGE_GET, kind)); }
    u32 CurrentKind() const { return u32(Send(CHILD_TABS, CTL_PAGE_GET_CURRENT)); }
    Choice CurrentChoice() const {
        Choice choice;
        UiCall(Page(CurrentKind()), &CPage::GetChoice, choice);
        return choice;
    }
    bool IsReady() const {
        return AcctCliIsUpgradeListReceived() && ItCliHasEquipmentTemplate(GmItemGetAgentItems(m_agent));
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 buttonWidth = 120;
        const f32 gap = FontHeight() / 2;
        placer.Place(Child(CHILD_ROSTER), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, gap);
        // The check box or the note is to the left of the button. Only one of them is visible.
        UiPlacer bottom = placer;
        bottom.AddGap(MARGINS_LEFT | MARGINS_BOTTOM, gap);
        for (u32 id : {CHILD_EQUIP, CHILD_NOTE})
            bottom.Place(Child(id), MARGINS_LEFT | MARGINS_BOTTOM);
        placer.PlaceButtons({Child(CHILD_CREATE)}, buttonWidth);
        placer.AddGap(MARGINS_BOTTOM, gap);
        placer.Place(Child(CHILD_TABS), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT | MARGINS_TAKE_HEIGHT);
    }

    // Switches to another agent, and opens the page for the item that it is holding.
    void SetAgent(u32 agent) {
        m_agent = agent;
        ItCliRequestEquipmentTemplate(GmItemGetAgentItems(agent));
        for (u32 kind = 0; kind < PVP_KIND_COUNT; ++kind)
            UiCall(Page(kind), &CPage::SetAgent, agent);
        const u32 mainHand = GetWornItem(agent, EQUIP_MAIN_HAND);
        const u32 heldItem = mainHand ? mainHand : GetWornItem(agent, EQUIP_OFF_HAND);
        Send(CHILD_TABS, CTL_PAGE_SELECT, FindPageFor(heldItem));
        UpdateButtons();
    }
    // Returns the page for the held item, or the first armour page if the agent isn't holding anything.
    static u32 FindPageFor(u32 heldItem) {
        for (u32 kind = 0; kind < PVP_KIND_COUNT; ++kind)
            if (PvpItemKindAccepts(kind, ItCliGetItemInfo(heldItem).type))
                return kind;
        return PVP_KIND_FIRST_ARMOR;
    }

    void OnPageNotify(const CtlPageNotify& notify) {
        if (notify.code == PAGE_NOTIFY_DYE)
            SelectDyeOnOtherPages(notify);
        else
            UpdateButtons();
    }
    // When the player picks a dye on the open page, selects it on all other pages.
    void SelectDyeOnOtherPages(const CtlPageNotify& picked) {
        if (picked.key != CurrentKind())
            return;
        for (u32 kind = 0; kind < PVP_KIND_COUNT; ++kind) {
            if (kind != picked.key)
                UiCall(Page(kind), &CPage::SetDye, picked.a.U32());
        }
    }
    void UpdateButtons() {
        const bool canStayUnequipped = m_agent == CharCliGetOwnAgentId() && CurrentChoice().item;
        FrameShow(Child(CHILD_EQUIP), canStayUnequipped);
        FrameShow(Child(CHILD_NOTE), !canStayUnequipped);
        Enable(CHILD_CREATE, IsReady());
        FrameInvalidateLayout(frame);
    }

    // Requests the item from the server, unless that would replace an item that the player might want to keep:
    // - An item that was found, not created here, is only replaced after the player has confirmed it.
    // - An irreplaceable item is never replaced. Only its upgrades can be changed; `choice.item` is then 0.
    void CreateItem(bool isConfirmed) {
        constexpr u32 textCannotReplace = 70164;
        const Choice choice = CurrentChoice();
        // The check box is hidden if the item is always equipped.
        const bool isEquipped = !FrameIsShown(Child(CHILD_EQUIP)) || Send(CHILD_EQUIP, CTL_BTN_IS_CHECKED);
        const u32 slot = isEquipped ? KINDS[CurrentKind()].slot : EQUIP_NONE;
        const u32 replacedItem = GetWornItem(m_agent, slot);
        const bool isFoundItem = replacedItem && !(ItCliGetItemInfo(replacedItem).flags & ITEM_PVP);
        const bool wouldLoseItem = choice.item && PvpItemIsIrreplaceable(replacedItem);
        if (isFoundItem && !isConfirmed)
            AskToReplace(replacedItem);
        else if (wouldLoseItem)
            UiAsk(frame, CHILD_NOTICE, TextEncodeId(textCannotReplace), UI_ASK_OK | FRAME_STYLE_MODAL);
        else
            RequestItem(choice, slot);
    }
    void AskToReplace(u32 wornItem) {
        constexpr u32 textReplacesOwnItem = 55532;
        m_itemToReplace = wornItem;
        Ask(CHILD_QUESTION, TextEncodeId(textReplacesOwnItem));
        Send(CHILD_QUESTION, DLG_MSG_LABEL_YES, TextEncodeId(TEXT_CREATE));
    }
    void RequestItem(const Choice& choice, u32 slot) {
        const u32 flags = slot == EQUIP_NONE ? u32(PVP_ITEM_NOT_EQUIPPED) : 0;
        ItCliSetPvpEquipment(GmItemGetAgentItems(m_agent), choice.item, choice.upgrades, choice.dye, slot, flags);
        UiCall(Page(CurrentKind()), &CPage::OnItemRequested);
        Enable(CHILD_CREATE, false);
    }

    u32 m_agent = 0;
    u32 m_itemToReplace = 0;
};

}  // namespace

intptr_t PvpItemCreateProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPvpItemCreate>(msg, a, b);
}
