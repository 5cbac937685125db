/*
 * Collects the wanted items from the player's inventory, sorted by remaining pieces, and splits a
 * requested number of pieces among them.
 */
#include "Ui/Game/Vendor/VnStacks.h"

#include "Item/ItCli.h"

#include <algorithm>

VnStacks::VnStacks(const std::function<bool(u32 item)>& isWanted)
    : m_items(ItCliGetAgentItems(ItCliGetInventoryAgent(), ~0u)) {
    std::erase_if(m_items, std::not_fn(isWanted));
    // Choose relies on this ascending order.
    std::ranges::stable_sort(m_items, {}, VnGetRemaining);
}

VnStacks VnStacks::OfMaterial(u32 material) {
    return VnStacks([=](u32 item) {
        return ItCliGetItemInfo(item).type == ITEM_TYPE_MATERIAL && ItCliGetMaterialKind(item) == material;
    });
}

u64 VnStacks::Total() const {
    u64 total = 0;
    for (u32 item : m_items)
        total += VnGetRemaining(item);
    return total;
}

// Takes as much as possible from each stack in turn, until there are enough pieces.
std::vector<VnAmount> VnStacks::Choose(u64 pieceCount, bool useFewestStacks) const {
    std::vector<u32> items = m_items;                   // the smallest stack first
    if (useFewestStacks)
        std::ranges::reverse(items);
    std::vector<VnAmount> amounts;
    for (u32 item : items) {
        // With stacks of 3, 10 and 25, a request for 12 takes 3 and 9. With `useFewestStacks` it
        // takes 12 from the stack of 25.
        const u32 quantity = u32(std::min<u64>(VnGetRemaining(item), pieceCount));
        // Once enough pieces are found, the remaining stacks yield 0 and are left out.
        if (quantity)
            amounts.push_back({item, quantity});
        pieceCount -= quantity;
    }
    return amounts;
}
