#include "Practice/ServerClerk.h"
#include "Item/ItCliContext.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerHero.h"

namespace {

constexpr ServerBag BAGS[] = {
    {SERVER_FIRST_BAG, 1, 20, 1},
    {SERVER_FIRST_BAG + 1, 1, 5, 2},
    {SERVER_MATERIALS, 5, 41, 0},
    {BAG_STORAGE + 1, ItemClient::BAG_TYPE_STORAGE, 20, 0},
    {BAG_STORAGE + 2, ItemClient::BAG_TYPE_STORAGE, 20, 0},
    {SERVER_WORN, ItemClient::BAG_TYPE_EQUIPMENT, EQUIP_NONE, 0},
};

bool DoStack(const ServerItem& a, const ServerItem& b) {
    return a.info.flags & ITEM_STACKS && a.name == b.name && a.info.color == b.info.color;
}

}  // namespace

std::span<const ServerBag> ServerGetBags() { return BAGS; }

ServerItem* ServerClerk::Find(u32 id) {
    const auto found = m_own.items.find(id);
    return found != m_own.items.end() && found->second.bag ? &found->second : nullptr;
}

u32 ServerClerk::FindItemAt(u32 bag, u32 slot) const {
    for (const auto& [id, item] : m_own.items) {
        if (item.bag == bag && item.slot == slot)
            return id;
    }
    return 0;
}

// The wanted one if the bag has it, or its first free one.
std::optional<u32> ServerClerk::FindSlot(u32 bagId, u32 wanted) const {
    const auto bag = std::ranges::find(BAGS, bagId, &ServerBag::id);
    for (u32 slot = 0; bag != std::end(BAGS) && bagId != SERVER_WORN && slot < bag->size; ++slot) {
        if (wanted == BAG_ANY_SLOT ? !FindItemAt(bagId, slot) : slot == wanted)
            return slot;
    }
    return {};
}

u32 ServerClerk::SendNewItem(const ServerItem& item) {
    ServerSendItem(m_link, ++m_own.lastItem, item);
    return m_own.lastItem;
}
void ServerClerk::SendItem(u32 id) { ServerSendItem(m_link, id, *Find(id)); }

u32 ServerClerk::SumWornModifier(u32 modifier) {
    u32 sum = 0;
    for (u32 slot = 0; slot < EQUIP_NONE; ++slot) {
        const ServerItem* item = Find(FindItemAt(SERVER_WORN, slot));
        for (u32 word : item ? ServerGetModifiers(*item) : std::vector<u32>()) {
            if (const auto [id, value, _] = ItemClient::ModifierWord(word); id == modifier)
                sum += value;
        }
    }
    return sum;
}

void ServerClerk::SendWornItems() {
    const u32 helm = FindItemAt(SERVER_WORN, EQUIP_HEAD), helmBit = m_link.visit.IsOutpost() ? 0x8 : 0x4;
    const bool showsHelm = m_own.visibilityBits & helmBit;
    for (u32 slot = 0; slot < EQUIP_NONE; ++slot)
        m_link.Send(MSG_EQUIPMENT_PIECE, SERVER_PLAYER_AGENT, slot,
                    slot == EQUIP_HEAD && !showsHelm ? 0 : FindItemAt(SERVER_WORN, slot));
    if (helm)
        showsHelm ? m_link.Send(MSG_HELM_SHOWN, SERVER_INVENTORY, helm)
                  : m_link.Send(MSG_HELM_HIDDEN, SERVER_INVENTORY, EQUIP_HEAD);
    const auto [mainHand, offHand] = m_own.weapons[m_own.weaponSet] = {FindItemAt(SERVER_WORN, EQUIP_MAIN_HAND),
                                                                       FindItemAt(SERVER_WORN, EQUIP_OFF_HAND)};
    m_link.Send(MSG_WEAPON_SET, SERVER_INVENTORY, m_own.weaponSet, mainHand, offHand);
    ServerUpdateMaxEnergy(m_link);
}

// What lies there takes the item's old place, unless the two make one stack.
void ServerClerk::PutInSlot(u32 id, u32 bag, u32 slot) {
    ServerItem &item = *Find(id), *other = Find(FindItemAt(bag, slot));
    const bool changesLook = bag == SERVER_WORN || item.bag == SERVER_WORN;
    if (other == &item || (other && (item.bag == SERVER_WORN || item.bag == SERVER_HERO_WORN) && bag != SERVER_WORN))
        return;
    if (other && DoStack(item, *other)) {
        const u32 moved = std::min(item.quantity, ITEM_MAX_STACK - other->quantity);
        m_link.Send(MSG_ITEM_QUANTITY, FindItemAt(bag, slot), other->quantity += moved);
        return Consume(id, moved);
    }
    if (other) {
        m_link.Send(MSG_ITEMS_SWAPPED, SERVER_INVENTORY, id, FindItemAt(bag, slot));
        std::tie(other->bag, other->slot) = std::pair(item.bag, item.slot);
    } else {
        m_link.Send(MSG_ITEM_NEW_SLOT, SERVER_INVENTORY, id, bag, slot);
    }
    if (item.bag == SERVER_HERO_WORN)
        m_link.Send(MSG_EQUIPMENT_PIECE, SERVER_HERO, item.slot, 0);
    std::tie(item.bag, item.slot) = std::pair(bag, slot);
    if (changesLook)
        SendWornItems();
}

void ServerClerk::Move(u32 id, u32 bag, u32 wanted) {
    if (const auto slot = FindSlot(bag, wanted); slot && Find(id))
        PutInSlot(id, bag, *slot);
}

// What a hero holds goes through the bags, or he would get the player's own for it.
void ServerClerk::Equip(u32 id) {
    if (Find(id) && Find(id)->bag == SERVER_HERO_WORN)
        Move(id, SERVER_FIRST_BAG, BAG_ANY_SLOT);
    if (Find(id) && Find(id)->bag == SERVER_HERO_WORN)
        return;
    if (const u32 slot = Find(id) ? ItCliGetEquipSlotOfType(Find(id)->info.type) : EQUIP_NONE; slot != EQUIP_NONE)
        PutInSlot(id, SERVER_WORN, slot);
}

// What he had there goes to where the new one was.
void ServerClerk::EquipHero(u32 id) {
    ServerItem* item = Find(id);
    const u32 slot = item ? ItCliGetEquipSlotOfType(item->info.type) : EQUIP_NONE;
    if (slot == EQUIP_NONE || item->bag == SERVER_WORN || item->bag == SERVER_HERO_WORN)
        return;
    const u32 old = FindItemAt(SERVER_HERO_WORN, slot), bag = std::exchange(item->bag, SERVER_HERO_WORN),
              place = std::exchange(item->slot, slot);
    m_link.Send(MSG_ITEM_TAKEN, SERVER_INVENTORY, id);
    for (u32 set = 0; set < WEAPON_SETS; ++set) {
        auto& [mainHand, offHand] = m_own.weapons[set];
        if (mainHand != id && offHand != id)
            continue;
        (mainHand == id ? mainHand : offHand) = 0;
        m_link.Send(MSG_WEAPON_SET, SERVER_INVENTORY, set, mainHand, offHand);
    }
    if (old) {
        m_link.Send(MSG_ITEM_NEW_SLOT, SERVER_INVENTORY, old, bag, place);
        std::tie(Find(old)->bag, Find(old)->slot) = std::pair(bag, place);
    }
    m_link.Send(MSG_ITEM_NEW_SLOT, SERVER_HERO_INVENTORY, id, SERVER_HERO_WORN, slot);
    m_link.Send(MSG_EQUIPMENT_PIECE, SERVER_HERO, slot, id);
}

// One that is empty begins with what is in the hands.
void ServerClerk::ChooseWeapons(u32 set) {
    if (set >= WEAPON_SETS)
        return;
    const auto [mainHand, offHand] = m_own.weapons[m_own.weaponSet = set];
    m_link.Send(MSG_WEAPON_SET_CHOSEN, SERVER_INVENTORY, set);
    if (Find(mainHand) && !Find(offHand))
        Move(FindItemAt(SERVER_WORN, EQUIP_OFF_HAND), SERVER_FIRST_BAG, BAG_ANY_SLOT);
    for (u32 id : {mainHand, offHand}) {
        if (Find(id) && Find(id)->bag != SERVER_WORN)
            Equip(id);
    }
    SendWornItems();
}

void ServerClerk::Split(u32 id, u32 quantity, u32 bag, u32 wanted) {
    if (Find(id) && quantity && quantity < Find(id)->quantity && AddToSlot(*Find(id), quantity, bag, wanted))
        Consume(id, quantity);
}

bool ServerClerk::AddToSlot(ServerItem item, u32 quantity, u32 bag, u32 wanted) {
    const auto slot = FindSlot(bag, wanted);
    if (!slot)
        return false;
    if (ServerItem* other = Find(FindItemAt(bag, *slot))) {
        if (!DoStack(item, *other) || other->quantity + quantity > ITEM_MAX_STACK)
            return false;
        return m_link.Send(MSG_ITEM_QUANTITY, FindItemAt(bag, *slot), other->quantity += quantity), true;
    }
    std::tie(item.quantity, item.bag, item.slot) = std::tuple(quantity, bag, *slot);
    const u32 id = SendNewItem(item);
    m_link.Send(MSG_ITEM_SLOT, SERVER_INVENTORY, id, bag, *slot);
    m_own.items[id] = item;
    return true;
}

bool ServerClerk::AddToStack(const ServerItem& item) {
    for (auto& [id, own] : m_own.items) {
        const bool isCarried = own.bag == SERVER_FIRST_BAG || own.bag == SERVER_FIRST_BAG + 1;
        if (isCarried && DoStack(item, own) && own.quantity + item.quantity <= ITEM_MAX_STACK)
            return m_link.Send(MSG_ITEM_QUANTITY, id, own.quantity += item.quantity), true;
    }
    return false;
}

bool ServerClerk::Carry(const ServerItem& item) {
    return AddToStack(item) || AddToSlot(item, item.quantity, SERVER_FIRST_BAG, BAG_ANY_SLOT) ||
           AddToSlot(item, item.quantity, SERVER_FIRST_BAG + 1, BAG_ANY_SLOT);
}

bool ServerClerk::AddSentItem(u32 id, ServerItem item) {
    for (u32 bag : {SERVER_FIRST_BAG, SERVER_FIRST_BAG + 1}) {
        if (const auto slot = FindSlot(bag, BAG_ANY_SLOT)) {
            std::tie(item.bag, item.slot) = std::pair(bag, *slot);
            m_link.Send(MSG_ITEM_SLOT, SERVER_INVENTORY, id, bag, *slot);
            return m_own.items[id] = item, true;
        }
    }
    return false;
}

void ServerClerk::Consume(u32 id, u32 quantity) {
    ServerItem* item = Find(id);
    if (!item)
        return;
    if (quantity < item->quantity)
        return m_link.Send(MSG_ITEM_QUANTITY, id, item->quantity -= quantity);
    const bool wasWorn = std::exchange(item->bag, 0) == SERVER_WORN;
    if (wasWorn)
        SendWornItems();
    m_own.items.erase(id);
    m_link.Send(MSG_ITEM_REMOVED, id);
}

void ServerClerk::ApplyDyes(u32 id, std::span<const u32> dyes) {
    u32 mix = 0;
    if (!Find(id) || !ServerIsDyeable(*Find(id)))
        return;
    for (u32 dye : dyes) {
        if (!Find(dye) || dye == id)
            return;
        mix = mix << 4 | Find(dye)->info.color;
        Consume(dye, 1);
    }
    ItemInfo& info = Find(id)->info;
    m_link.Send(MSG_ITEM_APPEARANCE, id, u32(info.dyeMaterial) << 16 | (info.color = u16(mix)));
    if (Find(id)->bag == SERVER_WORN)
        SendWornItems();
}

void ServerClerk::SetGold(u32 carried, u32 stored) {
    m_link.Send(carried > m_own.gold ? 323 : 338, SERVER_INVENTORY, u32(std::abs(s64(carried) - m_own.gold)));
    m_link.Send(stored > m_own.storedGold ? 336 : 339, SERVER_INVENTORY,
                u32(std::abs(s64(stored) - m_own.storedGold)));
    m_own.gold = carried;
    m_own.storedGold = stored;
}

void ServerClerk::MoveGold(u32 carried, u32 stored) {
    if (u64(carried) + stored == u64(m_own.gold) + m_own.storedGold)
        SetGold(carried, stored);
}

void ServerClerk::SetVisibility(u32 bits, u32 mask) {
    m_own.visibilityBits = (m_own.visibilityBits & ~mask) | (bits & mask);
    m_link.Send(MSG_SHOWN_EQUIPMENT, bits, mask);
    SendWornItems();
}
