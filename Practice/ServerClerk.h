#pragma once
#include "Practice/ServerItems.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"

#include <optional>
#include <span>

// The player's bags, by the ids that this server gives them. `container` is the item that provides the bag: the first
// two bags belong to the inventory's first two items, and the others have none.
constexpr u32 SERVER_WORN = BAG_INDEX_NONE + 1, SERVER_FIRST_BAG = 1, SERVER_MATERIALS = BAG_MATERIALS + 1;
struct ServerBag { u32 id, type, size, container; };
std::span<const ServerBag> ServerGetBags();
constexpr u32 SERVER_BAGS_ARE_FULL = 1085;                  // number of a string

// Changes the player's inventory and notifies the client of each change. Created for each request.
//
// The parameter `wantedSlot` may be BAG_ANY_SLOT, which means the first free slot.
class ServerClerk {
public:
    explicit ServerClerk(ServerLink& link)
        : m_link(link), m_inventory(link.world.inventories[link.world.player.name]) {}

    ServerInventory& Own() { return m_inventory; }
    ServerItem* Find(u32 id);                               // returns null if the item isn't in a bag
    u32  FindItemAt(u32 bag, u32 slot) const;               // returns an id, or 0 if the slot is empty
    u32  SendNewItem(const ServerItem& item);               // sends an item that is in no bag yet, and returns its id
    void SendItem(u32 id);                                  // sends the current state of an item
    u32  SumWornModifier(u32 modifier);                     // adds up the modifier's first values on worn items

    void SendWornItems();                                   // also stores the worn weapons in the current weapon set
    void PutInSlot(u32 id, u32 bag, u32 slot);
    void Move(u32 id, u32 bag, u32 wantedSlot);
    void Equip(u32 id);
    void EquipHero(u32 id);
    void ChooseWeapons(u32 set);
    void Split(u32 id, u32 quantity, u32 bag, u32 wantedSlot);

    // These return false if there isn't enough space.
    bool AddToSlot(ServerItem item, u32 quantity, u32 bag, u32 wantedSlot);
    bool AddToStack(const ServerItem& item);                // adds all of it to a single stack in the carried bags
    bool Carry(const ServerItem& item);                     // adds it to a stack or a free slot of the carried bags
    bool AddSentItem(u32 id, ServerItem item);              // adds an item that the client has already received

    void Consume(u32 id, u32 quantity);                     // removes this many of the item, or all if it has fewer
    void ApplyDyes(u32 id, std::span<const u32> dyes);

    void SetGold(u32 carried, u32 stored);
    void MoveGold(u32 carried, u32 stored);                 // ignored if the total would change
    void SetVisibility(u32 bits, u32 mask);

private:
    std::optional<u32> FindSlot(u32 bagId, u32 wantedSlot) const;
    void SendAppearance();                                  // sends what the player's character visibly wears
    void MoveToStack(u32 id, u32 stackId);                  // moves as much of the item as fits on the other one

    ServerLink& m_link;
    ServerInventory& m_inventory;
};
