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

// The child id of a bag's view is the bag's index.
class CInventory : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CInventory::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&CInventory::OnAllBagsOpened>(INV_ALL_BAGS_OPENED),
            On<&CInventory::ShowPreferredBag>(INV_ALL_BAGS_CLOSED), On<&CInventory::OnShowBag>(INV_SHOW_BAG),
            On<&CInventory::OnToggleBag>(INV_TOGGLE_BAG), On<&CInventory::OnBagRemoved>(UI_MSG_BAG_REMOVED),
            On<&CInventory::OnBagsExchanged>(UI_MSG_BAGS_EXCHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        FrameCreate(frame, SIZES, CHILD_BAGS, InvBagsProc);
        FrameCreate(frame, SIZES, CHILD_EQUIPMENT, InvEquipmentProc);
        FrameCreate(frame, SIZES, CHILD_DIVIDER, UiCtlGroupSeparatorProc);
        FrameCreate(frame, SIZES, CHILD_ROSTER, GmPosseRosterProc);
        // While the first four bags have a window of their own, this one only shows the equipment pack.
        if (AreAllBagsOpen())
            ShowBag(BAG_EQUIPMENT_PACK);
        else
            ShowPreferredBag();
        ShowCharacter(u32(Send(CHILD_ROSTER, GM_POSSE_GET_SELECTED)));
        for (u32 bag = 0; bag < INV_HOTKEY_BAG_COUNT; ++bag)
            FrameRegisterHotkey(frame, GM_KEY_BAG + bag, FRAME_HOTKEY_ANY);
    }

    void OnKeyDown(const FrameKeyMsg& key) override {
        if (key.code < GM_KEY_BAG)
            return;
        const u32 bag = key.code - GM_KEY_BAG;
        if (bag < INV_HOTKEY_BAG_COUNT && ItCliGetBagItemId(bag))
            OpenBag(bag);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code < FRAME_NOTIFY_USER)
            return;
        switch (notify.childId) {
        case CHILD_BAGS:
            if (notify.code == INV_BAGS_NOTIFY_CLICK)
                OpenBag(notify.a.U32());
            else                                    // INV_BAGS_NOTIFY_DRAG_HOVER
                ShowBagForDrop(notify.a.U32());
            break;
        case CHILD_ROSTER: ShowCharacter(notify.a.U32()); break;
        case CHILD_EQUIPMENT:
            if (notify.code == INV_EQUIPMENT_NOTIFY_WEAPON_SETS)
                FrameNotifyParent(frame, INV_NOTIFY_TOGGLE_WEAPON_SETS);
            else                                    // INV_EQUIPMENT_NOTIFY_PVP_ITEMS
                FrameNotifyParent(frame, INV_NOTIFY_OPEN_PVP_ITEMS);
            break;
        default:                                    // a bag
            if (notify.code == INV_BAG_NOTIFY_DRAG_ENDED)
                CloseOtherBags();
            else                                    // INV_BAG_NOTIFY_RESIZED
                FrameUpdateSize(frame);
        }
    }

    void OnDragOver(const FrameDragMsg& drag) {
        if (drag.kind == GM_DRAG_STORED_GOLD || drag.kind == GM_DRAG_CART_ITEM)
            *drag.accept = GM_DROP_REMOVE;
    }
    void OnAllBagsOpened() {
        if (m_openBag != BAG_INDEX_NONE)
            ShowBag(BAG_EQUIPMENT_PACK);
    }
    void ShowPreferredBag() {
        const s32 storedBag = PrGetInt(PrIntInventoryBag);          // the bag's index + 1, or 0 for none
        const bool hasStoredBag = storedBag >= 1 && storedBag <= s32(BAG_CARRIED);
        if (hasStoredBag)
            ShowBag(u32(storedBag) - 1);
    }
    void OnShowBag(u32 bag) {
        if (!AreAllBagsOpen())
            ShowBag(bag);
    }
    void OnToggleBag(u32 bag) { OnShowBag(bag == m_openBag ? BAG_INDEX_NONE : bag); }
    void OnBagRemoved(const BagMsg& event) {
        if (event.inventory == ItCliGetInventoryAgent() && event.bag == m_openBag)
            ShowBag(BAG_INDEX_NONE);
    }
    void OnBagsExchanged(const BagMsg& event) {
        OnBagRemoved(event);
        OnBagRemoved({event.inventory, event.value});
    }

private:
    enum : u32 { CHILD_BAGS = 6, CHILD_EQUIPMENT, CHILD_DIVIDER, CHILD_ROSTER };

    // The equipment and the bags form a column. The open bag is below it if there is enough space, and beside it
    // otherwise.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 dividerGap = 2, bagsGap = 5;
        const f32 right = placer.remaining.right;
        const f32 top = placer.remaining.top;
        const f32 columnWidth = std::max(FrameGetDesiredSize(Child(CHILD_BAGS), {}).width,
                                         FrameGetDesiredSize(Child(CHILD_EQUIPMENT), {}).width);
        placer.remaining.right = std::min(right, columnWidth);
        placer.Place(Child(CHILD_ROSTER), UiPlacer::STACK_CENTRED);
        placer.AddGap(MARGINS_TOP, dividerGap);
        placer.Place(Child(CHILD_DIVIDER), UiPlacer::STACK_WIDE);
        placer.Place(Child(CHILD_EQUIPMENT), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, bagsGap);
        placer.Place(Child(CHILD_BAGS), UiPlacer::STACK_WIDE);
        placer.remaining.right = right;             // the open bag may be wider than the column
        if (m_openBag != BAG_INDEX_NONE)
            ArrangeOpenBag(placer, columnWidth, top);
    }
    void ArrangeOpenBag(UiPlacer& placer, f32 columnWidth, f32 columnTop) {
        constexpr f32 gap = 8, pixel = 1, backpackHeight = 206, playerBarsHeight = 86;
        const FrameSize bagSize = FrameGetDesiredSize(Child(m_openBag), placer.remaining.Size());
        // When measuring, leave space for the player's health and skills below the bag. Treat smaller bags as if they
        // were as high as a backpack, so that all bags open in the same place (see PlaceBagBeside).
        const f32 neededHeight =
            placer.isMeasuring ? std::max(bagSize.height, backpackHeight) + playerBarsHeight : bagSize.height;
        if (neededHeight + gap > placer.remaining.Height() + pixel)
            return PlaceBagBeside(placer, {columnWidth + gap, columnTop - bagSize.height}, bagSize);
        placer.AddGap(MARGINS_TOP, gap);
        placer.Place(Child(m_openBag), UiPlacer::STACK_CENTRED);
    }

    // On small screens, a backpack doesn't fit between the equipment and the player's health and skills. All bags then
    // open beside the equipment, in the same place, so that the player can find them while dragging an item.
    void PlaceBagBeside(UiPlacer& placer, FramePoint position, FrameSize bagSize) {
        if (placer.isMeasuring)
            placer.totalSize = {std::max(placer.totalSize.width, position.x + bagSize.width),
                                std::max(placer.totalSize.height, bagSize.height)};
        else
            FrameSetRect(Child(m_openBag), position, bagSize);
    }

    bool AreAllBagsOpen() const { return FrameNotifyParent(frame, INV_NOTIFY_ARE_ALL_BAGS_OPEN); }

    void ShowCharacter(u32 agent) {
        constexpr u32 textInventory = 849, textInventoryOf = 51772;
        Send(CHILD_EQUIPMENT, INV_EQUIPMENT_SET_AGENT, agent);
        const char16_t* title = TextEncodeId(textInventory);
        if (agent)
            title = TextEncodeIdArgs(textInventoryOf,
                                     {{TextEncoded1, title}, {TextEncoded2, CharCliGetAgentName(agent)}});
        FrameSetTitle(frame, title);
    }

    // Called when the player clicks a bag or presses its hotkey. The first four bags can also be open together in a
    // window of their own. Opening one of them here closes that window.
    void OpenBag(u32 bag) {
        if (bag != BAG_EQUIPMENT_PACK)
            FrameNotifyParent(frame, INV_NOTIFY_CLOSE_ALL_BAGS);
        ShowBag(bag);
    }

    // Opens a bag while an item is dragged over it. The previous bag is only hidden: the drag may have begun in one of
    // its slots, which must exist until the drag ends.
    void ShowBagForDrop(u32 bag) {
        if (bag == m_openBag || !ItCliGetBagItemId(bag) || AreAllBagsOpen())
            return;
        if (m_openBag != BAG_INDEX_NONE) {
            const u32 previousBag = m_openBag;
            m_openBag = BAG_INDEX_NONE;             // otherwise ShowBag would close it
            FrameShow(Child(previousBag), false);
        }
        ShowBag(bag);
    }
    void CloseOtherBags() {
        for (u32 bag = 0; bag < BAG_CARRIED; ++bag) {
            if (bag != m_openBag)
                Close(bag);
        }
    }

    // Opens this bag, or none if the bag doesn't exist.
    void ShowBag(u32 bag) {
        if (bag == m_openBag)
            return;
        if (m_openBag != BAG_INDEX_NONE)
            Close(m_openBag);
        const bool exists = bag < BAG_CARRIED && ItCliGetBagItemId(bag);
        m_openBag = exists ? bag : BAG_INDEX_NONE;
        Send(CHILD_BAGS, INV_BAGS_SET_OPEN, m_openBag);
        if (exists)
            ShowContents(bag);
        Rearrange();
    }
    void ShowContents(u32 bag) {
        if (!Child(bag))
            FrameCreate(frame, SIZES, bag, InvBagProc, bag);
        FrameShow(Child(bag), true);
        FrameNotifyParent(frame, INV_NOTIFY_BAG_OPENED, bag);
        // Remember the bag for the next time, unless all bags are open: this window then only shows the equipment pack.
        if (!AreAllBagsOpen())
            PrSetInt(PrIntInventoryBag, s32(bag + 1));
    }

    u32 m_openBag = BAG_INDEX_NONE;
};

}  // namespace

intptr_t InvProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CInventory>(msg, a, b); }
