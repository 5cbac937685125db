#include "Item/ItCliRequest.h"

#include "Game/Const/ConstItemPvp.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/ItMsg.h"

using namespace ItemClient;

namespace {

// Returns the server's id of the bag, or 0 if there is none. For BAG_FIRST_FREE, this is the first carried bag with an
// empty slot.
u32 GetTargetBagId(u32 bag) {
    if (bag != BAG_FIRST_FREE)
        return ItCliGetBagId(bag);
    for (u32 index = 0; index < BAG_EQUIPMENT_PACK; ++index) {
        if (ItCliGetBagItemCount(index) < ItCliGetBagSize(index))
            return ItCliGetBagId(index);
    }
    return 0;
}

u32 GetItemInSlot(u32 bag, u32 slot) {
    const std::vector<u32> items = ItCliGetBagItems(bag);
    return slot < items.size() ? items[slot] : 0;
}

// Displays an item in its new slot before the server confirms the move, so that the player can continue from there.
void AddPendingMove(u32 item, u32 bag, u32 slot) {
    // The server may merge two stacks, so the result isn't known yet.
    if (ItCliGetItemInfo(item).flags & ItCliGetItemInfo(GetItemInSlot(bag, slot)).flags & ITEM_STACKS)
        return;
    auto& moves = ItCliContext::Get().moves;
    std::erase_if(moves, [](const Move& move) { return !move.targetSlot.IsPending(); });
    moves.emplace_back(item).targetSlot.Request({ItCliGetInventoryAgent(), ItCliGetBagId(bag), slot});
    NotifyWindows(UI_MSG_ITEMS_ARRANGED);
}

// Some messages number bags and slots from 1. BAG_ANY_SLOT becomes 0, which lets the server choose.
u32 ToOneBased(u32 index) { return u8(index + 1); }

}  // namespace

bool ItCliMoveItem(u32 item, u32 bag, u32 slot) {
    const u32 bagId = GetTargetBagId(bag);
    if (!bagId || !ItCliItemExists(item) || GetItemInSlot(bag, slot) == item)
        return false;
    ItMsgSendMove(item, bagId, slot);
    AddPendingMove(item, bag, slot);
    return true;
}

bool ItCliSplitItem(u32 item, u32 quantity, u32 bag, u32 slot) {
    const u32 bagId = GetTargetBagId(bag);
    if (!bagId || !quantity || quantity > ItCliGetItemQuantity(item) || GetItemInSlot(bag, slot) == item)
        return false;
    ItMsgSendSplit(item, quantity, bagId, slot);
    return true;
}

void ItCliPlaceBag(u32 container, u32 bag, u32 slot) {
    if (ItCliItemExists(container))
        ItMsgSendRemoveBag(container, ItCliGetBagId(bag), ToOneBased(slot));
}
void ItCliEquipBag(u32 container, u32 bag) {
    if (ItCliItemExists(container))
        ItMsgSendEquipBag(container, ToOneBased(bag));
}
void ItCliMoveBag(u32 from, u32 to) { ItMsgSendSwapBags(from, to); }
void ItCliAcceptAuxBag(u32 bag) { ItMsgSendTakeFound(ItCliGetBagId(bag)); }

// The arguments are based on the last amounts from the server. If an earlier request is pending, the change is added to
// that one.
void ItCliSetGold(u32 carried, u32 stored) {
    const u32 confirmed = ItCliGetGoldStorage(), total = carried + stored;
    TPendingChange<u32>& pending = ItCliContext::Get().storedGold;
    const u32 requested = u32(std::clamp<s64>(s64(pending.ValueOr(confirmed)) + stored - confirmed, 0, total));
    pending.Request(requested);
    ItMsgSendStoreGold(total - requested, requested);
}

void ItCliDestroyItem(u32 item) {
    if (ItCliItemExists(item))
        ItMsgSendDestroy(item);
}
void ItCliUseItem(u32 item) {
    if (ItCliItemExists(item))
        ItMsgSendUse(item);
}
void ItCliConfirmUse(u32 item) {
    if (ItCliItemExists(item))
        ItMsgSendUseConfirmed(item);
}
void ItCliUseKitOnItem(u32 kit, u32 target) {
    if (ItCliItemExists(kit) && ItCliItemExists(target))
        ItMsgSendUseKit(kit, target);
}
void ItCliUseSkillTome(u32 tome, u32 skill) {
    if (ItCliItemExists(tome))
        ItMsgSendUseTome(tome, skill);
}
void ItCliDyeItem(u32 item, std::span<const u32> dyes) {
    ASSERT(!dyes.empty());
    if (ItCliItemExists(item) && std::ranges::all_of(dyes, ItCliItemExists))
        ItMsgSendDye(item, dyes);
}
void ItCliDyeCreationItem(u32 slot, u32 color) { ItMsgSendCreationDye(slot, color); }

void ItCliStartUpgrade(u32 inventory, u32 target) {
    if (ItCliItemExists(target))
        ItMsgSendUpgrade(inventory, target);
}
void ItCliApplyUpgrade(u32 grade, u32 component) {
    if (ItCliItemExists(component))
        ItMsgSendUpgradeChoose(grade, component);
}
void ItCliCancelUpgrade() { ItMsgSendUpgradeCancel(); }
void ItCliAcceptUpgrade() { ItMsgSendUpgradeConfirm(); }

void ItCliBookAction(u32 book) {
    if (ItCliItemExists(book))
        ItMsgSendBookMission(book);
}
void ItCliBookPutItem(u32 book, u32 item, u32 page) {
    if (ItCliItemExists(book) && ItCliItemExists(item))
        ItMsgSendBookAdd(book, item, page);
}
void ItCliPlaceBookEntry(u32 book, u32 page, u32 bag, u32 slot) {
    if (ItCliItemExists(book))
        ItMsgSendBookRemove(book, page, ItCliGetBagId(bag), slot);
}

void ItCliRequestEquipmentTemplate(u32 inventory) {
    if (Inventory* owner = FindInventory(inventory)) {
        owner->equipmentTemplate.reset();
        ItMsgSendArenaEquipment(inventory);
    }
}

void ItCliSetPvpEquipment(u32 inventory, u32 pvpItem, std::span<const u32> upgrades, u32 color, u32 slot, u32 flag) {
    ASSERT(pvpItem < PVP_ITEMS && upgrades.size() <= EquipmentTemplate::MAX_UPGRADES && slot <= EQUIP_NONE);
    ASSERT(std::ranges::all_of(upgrades, [](u32 upgrade) { return upgrade < PVP_UPGRADES; }));
    ItMsgSendArenaItem(inventory, pvpItem, std::vector<u16>(upgrades.begin(), upgrades.end()), color, slot, flag);
}
