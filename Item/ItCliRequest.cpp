#include "Item/ItCliRequest.h"

#include "Game/Const/ConstItemPvp.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/ItMsg.h"

using namespace ItemClient;

namespace {

// The server's number of the bag, 0 when there is none.
u32 TargetBagId(u32 bag) {
    if (bag != BAG_FIRST_FREE)
        return ItCliGetBagId(bag);
    for (u32 index = 0; index < BAG_EQUIPMENT_PACK; ++index) {
        if (ItCliGetBagItemCount(index) < ItCliGetBagSize(index))
            return ItCliGetBagId(index);
    }
    return 0;
}

u32 ItemAt(u32 bag, u32 slot) {
    const std::vector<u32> items = ItCliGetBagItems(bag);
    return slot < items.size() ? items[slot] : 0;
}

// The player sees it in its new place at once, and can go on from there. Of two stacks only the server knows what
// becomes of them.
void Arrange(u32 item, u32 bag, u32 slot) {
    if (ItCliGetItemInfo(item).flags & ItCliGetItemInfo(ItemAt(bag, slot)).flags & ITEM_STACKS)
        return;
    auto& moves = ItCliContext::Get().moves;
    std::erase_if(moves, [](const Move& move) { return !move.to.IsPending(); });
    moves.emplace_back(item).to.Request({ItCliGetInventoryAgent(), ItCliGetBagId(bag), slot});
    NotifyWindows(UI_MSG_ITEMS_ARRANGED);
}

template <typename... Items>
bool Exist(Items... items) { return (ItCliItemExists(items) && ...); }

// Where the server may choose, slots count from 1 and 0 leaves it the choice.
u32 FromOne(u32 slotOrAny) { return u8(slotOrAny + 1); }

}  // namespace

bool ItCliMoveItem(u32 item, u32 bag, u32 slot) {
    const u32 bagId = TargetBagId(bag);
    if (!bagId || !Exist(item) || ItemAt(bag, slot) == item)
        return false;
    ItMsgSendMove(item, bagId, slot);
    Arrange(item, bag, slot);
    return true;
}

bool ItCliSplitItem(u32 item, u32 quantity, u32 bag, u32 slot) {
    const u32 bagId = TargetBagId(bag);
    if (!bagId || !quantity || quantity > ItCliGetItemQuantity(item) || ItemAt(bag, slot) == item)
        return false;
    ItMsgSendSplit(item, quantity, bagId, slot);
    return true;
}

void ItCliPlaceBag(u32 container, u32 bag, u32 slot) {
    if (Exist(container))
        ItMsgSendRemoveBag(container, ItCliGetBagId(bag), FromOne(slot));
}
void ItCliEquipBag(u32 container, u32 bag) {
    if (Exist(container))
        ItMsgSendEquipBag(container, FromOne(bag));
}
void ItCliMoveBag(u32 from, u32 to) { ItMsgSendSwapBags(from, to); }
void ItCliAcceptAuxBag(u32 bag) { ItMsgSendTakeFound(ItCliGetBagId(bag)); }

// The difference is to what the server has told last; what was asked for before that counts, too.
void ItCliSetGold(u32 carried, u32 stored) {
    const u32 told = ItCliGetGoldStorage(), all = carried + stored;
    TPendingChange<u32>& wish = ItCliContext::Get().storedGold;
    const u32 wanted = u32(std::clamp<s64>(s64(wish.ValueOr(told)) + stored - told, 0, all));
    wish.Request(wanted);
    ItMsgSendStoreGold(all - wanted, wanted);
}

void ItCliDestroyItem(u32 item) {
    if (Exist(item))
        ItMsgSendDestroy(item);
}
void ItCliUseItem(u32 item) {
    if (Exist(item))
        ItMsgSendUse(item);
}
void ItCliConfirmUse(u32 item) {
    if (Exist(item))
        ItMsgSendUseConfirmed(item);
}
void ItCliUseKitOnItem(u32 kit, u32 target) {
    if (Exist(kit, target))
        ItMsgSendUseKit(kit, target);
}
void ItCliUseSkillTome(u32 tome, u32 skill) {
    if (Exist(tome))
        ItMsgSendUseTome(tome, skill);
}
void ItCliDyeItem(u32 item, std::span<const u32> dyes) {
    ASSERT(!dyes.empty());
    if (Exist(item) && std::ranges::all_of(dyes, ItCliItemExists))
        ItMsgSendDye(item, dyes);
}
void ItCliDyeCreationItem(u32 slot, u32 color) { ItMsgSendCreationDye(slot, color); }

void ItCliStartUpgrade(u32 inventory, u32 target) {
    if (Exist(target))
        ItMsgSendUpgrade(inventory, target);
}
void ItCliApplyUpgrade(u32 grade, u32 component) {
    if (Exist(component))
        ItMsgSendUpgradeChoose(grade, component);
}
void ItCliCancelUpgrade() { ItMsgSendUpgradeCancel(); }
void ItCliAcceptUpgrade() { ItMsgSendUpgradeConfirm(); }

void ItCliBookAction(u32 book) {
    if (Exist(book))
        ItMsgSendBookMission(book);
}
void ItCliBookPutItem(u32 book, u32 item, u32 page) {
    if (Exist(book, item))
        ItMsgSendBookAdd(book, item, page);
}
void ItCliPlaceBookEntry(u32 book, u32 page, u32 bag, u32 slot) {
    if (Exist(book))
        ItMsgSendBookRemove(book, page, ItCliGetBagId(bag), slot);
}

void ItCliRequestEquipmentTemplate(u32 inventory) {
    if (Inventory* owner = FindInventory(inventory)) {
        owner->equipment.reset();
        ItMsgSendArenaEquipment(inventory);
    }
}

void ItCliSetPvpEquipment(u32 inventory, u32 pvpItem, std::span<const u32> upgrades, u32 color, u32 slot, u32 flag) {
    ASSERT(pvpItem < PVP_ITEMS && upgrades.size() <= EquipmentTemplate::MAX_UPGRADES && slot <= EQUIP_NONE);
    ASSERT(std::ranges::all_of(upgrades, [](u32 upgrade) { return upgrade < PVP_UPGRADES; }));
    ItMsgSendArenaItem(inventory, pvpItem, std::vector<u16>(upgrades.begin(), upgrades.end()), color, slot, flag);
}
