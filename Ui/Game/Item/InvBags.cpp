#include "Item/ItCliRequest.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/InvBag.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

class CTrash : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CTrash::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&CTrash::OnDrop>(FRAME_MSG_DROP),
            On<&CTrash::OnItemAdded>(UI_MSG_ITEM_ADDED),
            On<&CTrash::OnItemChanged>(UI_MSG_ITEM_LOST, UI_MSG_ITEM_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 5;
        if (UiIsBuilding(content, layer))
            UiDrawImage(frame, content.client, ITEM_FILE_TRASH, {32, 32}, layer);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == DLG_MSG_NOTIFY_OK)
            ItCliDestroyItem(m_item);
    }

    // Accepts items and empty bags, but not the backpack, which is bag 0.
    void OnDragOver(const FrameDragMsg& drag) {
        const ItemAsBag bag = drag.kind == GM_DRAG_BAG ? ItCliGetItemAsBag(GmItemGetDragged(drag)) : ItemAsBag{};
        if ((drag.kind == GM_DRAG_ITEM || drag.kind == GM_DRAG_BAG) && !bag.itemCount && bag.bag != 0)
            *drag.accept = GM_DROP_DESTROY;
    }
    void OnDrop(const FrameDragMsg& drag) {
        constexpr u32 textReallyDestroy = 793;
        m_item = GmItemGetDragged(drag);
        UiAsk(frame, CHILD_QUESTION, ItemFormatText(textReallyDestroy, ItCliBuildItemName(m_item, ITEM_NAME_QUANTITY)),
              UI_ASK_OK_CANCEL | FRAME_STYLE_MODAL);
    }
    // Closes the question if its item has changed or is lost.
    void OnItemChanged(const ItemMsg& event) {
        if (event.item == m_item)
            Close(CHILD_QUESTION);
    }
    // Closes the question if its item is a bag that is no longer empty.
    void OnItemAdded() {
        if (ItCliGetItemAsBag(m_item).itemCount)
            Close(CHILD_QUESTION);
    }

private:
    static constexpr u32 CHILD_QUESTION = 0;
    u32 m_item = 0;                                 // the item in the question
};

// Called when a carried bag is dropped on the slot of another one.
void DropBagOnSlot(u32 slot, const ItemAsBag& droppedBag, u32 bagItem) {
    const bool isSlotFree = !ItCliGetBagItemId(slot);
    const bool isEmpty = !droppedBag.itemCount;
    if (isSlotFree || !isEmpty)
        ItCliMoveBag(droppedBag.bag, slot);         // to the free slot, or exchanges the two bags
    else
        ItCliPlaceBag(bagItem, slot);               // puts the empty bag into the other one
}

// Called when an item or a bag is dropped on the slot of a carried bag.
void DropOnSlot(u32 slot, const InvDrop& drop) {
    const ItemAsBag droppedBag = ItCliGetItemAsBag(drop.item);
    const bool isCarriedBag = droppedBag.bag != BAG_INDEX_NONE;
    if (isCarriedBag)
        return DropBagOnSlot(slot, droppedBag, drop.item);

    // A free slot only takes a bag that the player doesn't use yet.
    const bool isSlotFree = !ItCliGetBagItemId(slot);
    if (isSlotFree) {
        if (ItCliGetItemInfo(drop.item).type == ITEM_TYPE_CONTAINER)
            ItCliEquipBag(drop.item, slot);
        return;
    }

    const u32 wornSlot = ItCliGetItemEquipSlot(drop.item);
    if (wornSlot != EQUIP_NONE)
        GmItemUnequipToBag(GmItemGetItemsAgent(ItCliGetItemOwner(drop.item)), wornSlot, slot, BAG_ANY_SLOT);
    else
        GmItemRequestMove(drop.item, slot, BAG_ANY_SLOT, drop.isSplit);
}

// The child id of a slot is the index of its bag.
class CBags : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CBags::SetOpen>(INV_BAGS_SET_OPEN),
            On<&CBags::Refresh>(UI_MSG_BAG_ADDED, UI_MSG_BAGS_EXCHANGED, UI_MSG_BAG_REMOVED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr const char16_t* names[BAG_CARRIED] = {u"Slot1", u"Slot2", u"Slot3", u"Slot4", u"Slot5"};
        for (u32 bag = 0; bag < BAG_CARRIED; ++bag) {
            FrameCreate(frame, 0, bag, InvSlotProc, {}, names[bag]);
            Send(bag, INV_SLOT_SET_FLAGS, INV_SLOT_TAKES_EMPTY_BAG | INV_SLOT_TAKES_FULL_BAG | INV_SLOT_TAKES_ITEM);
        }
        FrameCreate(frame, 0, CHILD_TRASH, UiCtlInstance<CTrash>, {}, u"Trash");
        FrameApplyForm(frame, u"Inventory-Bags");
        SetOpen(BAG_INDEX_NONE);
        Refresh();
        OnKeyMapChanged();
    }
    void OnKeyMapChanged() override {
        for (u32 bag = 0; bag < INV_HOTKEY_BAG_COUNT; ++bag) {
            u32 iterator = 0, key;
            Send(bag, ITEM_IMAGE_SET_KEY, FrameKeyMapFind(GM_KEY_BAG + bag, &iterator, &key) ? key : 0);
        }
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == INV_SLOT_NOTIFY_CLICK)
            FrameNotifyParent(frame, INV_BAGS_NOTIFY_CLICK, notify.childId);
        else if (notify.code == INV_SLOT_NOTIFY_DRAG_HOVER)
            FrameNotifyParent(frame, INV_BAGS_NOTIFY_DRAG_HOVER, notify.childId);
        else if (notify.code == INV_SLOT_NOTIFY_DROP)
            DropOnSlot(notify.childId, notify.a.Ref<InvDrop>());
    }

    void SetOpen(u32 openBag) {
        constexpr u32 images[BAG_CARRIED] = {INV_IMAGE_BACKPACK, INV_IMAGE_POUCH, INV_IMAGE_BAG, INV_IMAGE_BAG,
                                             INV_IMAGE_POUCH};
        for (u32 bag = 0; bag < BAG_CARRIED; ++bag)
            Send(bag, INV_SLOT_SET_IMAGE, bag == openBag ? INV_IMAGE_OPEN : images[bag]);
    }
    void Refresh() {
        for (u32 bag = 0; bag < BAG_CARRIED; ++bag)
            Send(bag, INV_SLOT_SET_ITEM, ItCliGetBagItemId(bag));
    }

private:
    static constexpr u32 CHILD_TRASH = BAG_CARRIED;
};

}  // namespace

intptr_t InvBagsProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CBags>(msg, a, b); }
