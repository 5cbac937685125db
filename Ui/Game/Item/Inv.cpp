#include "Ui/Game/Item/Inv.h"

#include "Base/Platform/Pr.h"
#include "Game/Client/ChCliPlayer.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Game/Agent/GmPosseRoster.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Item/InvBag.h"
#include "Ui/Game/Item/InvEquipment.h"
#include "Ui/Game/Item/ItemUi.h"

namespace {

// The view of a bag has the bag's index as its child id.
class CInventory : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        FrameCreate(frame, SIZES, CHILD_BAGS, InvBagsProc);
        FrameCreate(frame, SIZES, CHILD_EQUIPMENT, InvEquipmentProc);
        FrameCreate(frame, SIZES, CHILD_DIVIDER, UiCtlGroupSeparatorProc);
        FrameCreate(frame, SIZES, CHILD_ROSTER, GmPosseRosterProc);
        if (AreAllBagsOpen())
            Show(BAG_EQUIPMENT_PACK);
        else
            ShowRemembered();
        ShowCharacter(u32(Send(CHILD_ROSTER, GM_POSSE_GET_SELECTED)));
        for (u32 bag = 0; bag < INV_HOTKEY_BAG_COUNT; ++bag)
            FrameRegisterHotkey(frame, GM_KEY_BAG + bag, FRAME_HOTKEY_ANY);
    }

    void OnKeyDown(const FrameKeyMsg& key) override {
        if (const u32 bag = key.code - GM_KEY_BAG; bag < INV_HOTKEY_BAG_COUNT && ItCliGetBagItemId(bag))
            Choose(bag);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code < FRAME_NOTIFY_USER)
            return;
        switch (notify.childId) {
        case CHILD_BAGS:
            return notify.code == INV_BAGS_NOTIFY_CLICK ? Choose(notify.a.U32()) : ShowForDrop(notify.a.U32());
        case CHILD_ROSTER: return ShowCharacter(notify.a.U32());
        case CHILD_EQUIPMENT:
            FrameNotifyParent(frame, notify.code == INV_EQUIPMENT_NOTIFY_WEAPON_SETS ? INV_NOTIFY_TOGGLE_WEAPON_SETS
                                                                                     : INV_NOTIFY_OPEN_PVP_ITEMS);
            return;
        default: return notify.code == INV_BAG_NOTIFY_DRAG_ENDED ? CloseOtherBags() : FrameUpdateSize(frame);
        }
    }

    void OnDragOver(FrameArg a) {
        if (const auto& drag = a.Ref<FrameDragMsg>();
            drag.kind == GM_DRAG_STORED_GOLD || drag.kind == GM_DRAG_CART_ITEM)
            *drag.accept = GM_DROP_REMOVE;
    }
    intptr_t OnAllBagsOpened(FrameArg, FrameArg) { return m_bag != BAG_INDEX_NONE ? Show(BAG_EQUIPMENT_PACK) : 0; }
    intptr_t ShowRemembered(FrameArg = {}, FrameArg = {}) {
        const u32 bag = u32(PrGetInt(PrIntInventoryBag)) - 1;
        return bag < BAG_CARRIED ? Show(bag) : 0;
    }
    intptr_t OnShowBag(FrameArg a, FrameArg) { return AreAllBagsOpen() ? 0 : Show(a.U32()); }
    intptr_t OnToggleBag(FrameArg a, FrameArg) { return OnShowBag(a.U32() == m_bag ? BAG_INDEX_NONE : a.U32(), {}); }
    intptr_t OnBagRemoved(FrameArg a, FrameArg) {
        const auto& event = a.Ref<BagMsg>();
        return event.inventory == ItCliGetInventoryAgent() && event.bag == m_bag ? Show(BAG_INDEX_NONE) : 0;
    }
    intptr_t OnBagsExchanged(FrameArg a, FrameArg) {
        const BagMsg other = {a.Ref<BagMsg>().inventory, a.Ref<BagMsg>().value};
        OnBagRemoved(a, {});
        return OnBagRemoved(&other, {});
    }
    static constexpr UiMessage<CInventory> MESSAGES[] = {
        {FRAME_MSG_DRAG_OVER, &CInventory::OnDragOver},        {INV_ALL_BAGS_OPENED, &CInventory::OnAllBagsOpened},
        {INV_ALL_BAGS_CLOSED, &CInventory::ShowRemembered},    {INV_SHOW_BAG, &CInventory::OnShowBag},
        {INV_TOGGLE_BAG, &CInventory::OnToggleBag},            {UI_MSG_BAG_REMOVED, &CInventory::OnBagRemoved},
        {UI_MSG_BAGS_EXCHANGED, &CInventory::OnBagsExchanged},
    };

private:
    enum : u32 { CHILD_BAGS = 6, CHILD_EQUIPMENT, CHILD_DIVIDER, CHILD_ROSTER };

    void Arrange(UiPlacer& placer) override {
        const f32 right = placer.remaining.right, top = placer.remaining.top;
        const f32 column = std::max(FrameGetDesiredSize(Child(CHILD_BAGS), {}).width,
                                    FrameGetDesiredSize(Child(CHILD_EQUIPMENT), {}).width);
        placer.remaining.right = std::min(right, column);
        placer.Place(Child(CHILD_ROSTER), UiPlacer::STACK_CENTRED);
        placer.AddGap(MARGINS_TOP, 2);
        placer.Place(Child(CHILD_DIVIDER), UiPlacer::STACK_WIDE);
        placer.Place(Child(CHILD_EQUIPMENT), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, 5);
        placer.Place(Child(CHILD_BAGS), UiPlacer::STACK_WIDE);
        placer.remaining.right = right;
        if (m_bag == BAG_INDEX_NONE)
            return;
        constexpr f32 gap = 8, pixel = 1, backpack = 206, healthAndSkills = 86;
        const FrameSize bag = FrameGetDesiredSize(Child(m_bag), placer.remaining.Size());
        const f32 needed = placer.isMeasuring ? std::max(bag.height, backpack) + healthAndSkills : bag.height;
        if (needed + gap > placer.remaining.Height() + pixel)
            return PlaceBeside(placer, {column + gap, top - bag.height}, bag);
        placer.AddGap(MARGINS_TOP, gap);
        placer.Place(Child(m_bag), UiPlacer::STACK_CENTRED);
    }

    // On a low screen the backpack has no room between the rest and one's own health and skills. The other bags stand
    // where it does: who drags something from one into another finds them in their place.
    void PlaceBeside(UiPlacer& placer, FramePoint corner, FrameSize bag) {
        if (placer.isMeasuring)
            placer.totalSize = {std::max(placer.totalSize.width, corner.x + bag.width),
                                std::max(placer.totalSize.height, bag.height)};
        else
            FrameSetRect(Child(m_bag), corner, bag);
    }

    bool AreAllBagsOpen() const { return FrameNotifyParent(frame, INV_NOTIFY_ARE_ALL_BAGS_OPEN); }

    void ShowCharacter(u32 agent) {
        constexpr u32 inventory = 849, ofSomebody = 51772;
        Send(CHILD_EQUIPMENT, INV_EQUIPMENT_SET_AGENT, agent);
        const char16_t* title = TextEncodeId(inventory);
        FrameSetTitle(frame, agent ? TextEncodeIdArgs(ofSomebody, {{TextCoded1, title},
                                                                   {TextCoded2, CharCliGetAgentName(agent)}}) : title);
    }

    // The window of all bags has the first four, so it makes way for one of them.
    void Choose(u32 bag) {
        if (bag != BAG_EQUIPMENT_PACK)
            FrameNotifyParent(frame, INV_NOTIFY_CLOSE_ALL_BAGS);
        Show(bag);
    }

    // The drag may have begun in the open bag, whose slot has to live until it ends.
    void ShowForDrop(u32 bag) {
        if (bag == m_bag || !ItCliGetBagItemId(bag) || AreAllBagsOpen())
            return;
        if (const u32 open = std::exchange(m_bag, BAG_INDEX_NONE); open != BAG_INDEX_NONE)
            FrameShow(Child(open), false);
        Show(bag);
    }
    void CloseOtherBags() {
        for (u32 bag = 0; bag < BAG_CARRIED; ++bag) {
            if (bag != m_bag)
                Close(bag);
        }
    }

    // Where there is no such bag, none.
    intptr_t Show(u32 bag) {
        if (bag == m_bag)
            return 0;
        if (m_bag != BAG_INDEX_NONE)
            Close(m_bag);
        m_bag = bag < BAG_CARRIED && ItCliGetBagItemId(bag) ? bag : BAG_INDEX_NONE;
        Send(CHILD_BAGS, INV_BAGS_SET_OPEN, m_bag);
        if (m_bag != BAG_INDEX_NONE) {
            FrameShow(Child(bag) ? Child(bag) : FrameCreate(frame, SIZES, bag, InvBagProc, bag), true);
            FrameNotifyParent(frame, INV_NOTIFY_BAG_OPENED, bag);
            if (!AreAllBagsOpen())    // which leaves only this one: the player's own comes back after it
                PrSetInt(PrIntInventoryBag, s32(bag + 1));
        }
        Rearrange();
        return 0;
    }

    u32 m_bag = BAG_INDEX_NONE;                     // that is open
};

}  // namespace

intptr_t InvProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CInventory>(msg, a, b); }
