#pragma once
#include "Practice/ServerItems.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"

#include <optional>
#include <span>

// The bags, by ids of the server's own. The first items are the containers of the first two.
constexpr u32 SERVER_WORN = BAG_INDEX_NONE + 1, SERVER_FIRST_BAG = 1, SERVER_MATERIALS = BAG_MATERIALS + 1;
struct ServerBag { u32 id, type, size, container; };
std::span<const ServerBag> ServerGetBags();

// One request's work on the player's inventory, each change of which the client is told.
class ServerClerk {
public:
    explicit ServerClerk(ServerLink& link) : m_link(link), m_own(link.world.inventories[link.world.player.name]) {}

    ServerInventory& Own() { return m_own; }
    ServerItem* Find(u32 id);                               // null when it is gone or lies nowhere
    u32  FindItemAt(u32 bag, u32 slot) const;               // 0: nothing
    u32  SendNewItem(const ServerItem& item);               // the client knows it then, but it lies nowhere
    void SendItem(u32 id);                                  // how it is now
    u32  SumWornModifier(u32 modifier);                     // the first values of such words

    void SendWornItems();
    void PutInSlot(u32 id, u32 bag, u32 slot);
    void Move(u32 id, u32 bag, u32 wanted);
    void Equip(u32 id);
    void EquipHero(u32 id);
    void ChooseWeapons(u32 set);
    void Split(u32 id, u32 quantity, u32 bag, u32 wanted);
    bool AddToSlot(ServerItem item, u32 quantity, u32 bag, u32 wanted);    // false: there is no room, as below
    bool AddToStack(const ServerItem& item);                // one in the bags that has room for all of it
    bool Carry(const ServerItem& item);
    bool AddSentItem(u32 id, ServerItem item);              // one that was shown
    void Consume(u32 id, u32 quantity);
    void ApplyDyes(u32 id, std::span<const u32> dyes);

    void SetGold(u32 carried, u32 stored);
    void MoveGold(u32 carried, u32 stored);
    void SetVisibility(u32 bits, u32 mask);

private:
    std::optional<u32> FindSlot(u32 bagId, u32 wanted) const;

    ServerLink& m_link;
    ServerInventory& m_own;
};
