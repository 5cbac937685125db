#include "Ui/Game/Vendor/VnStacks.h"

#include "Item/ItCli.h"

#include <algorithm>

VnStacks::VnStacks(const std::function<bool(u32 item)>& isMeant)
    : m_items(ItCliGetAgentItems(ItCliGetInventoryAgent(), ~0u)) {
    std::erase_if(m_items, std::not_fn(isMeant));
    std::ranges::stable_sort(m_items, {}, VnGetLeft);
}

VnStacks VnStacks::OfMaterial(u32 material) {
    return VnStacks([=](u32 item) {
        return ItCliGetItemInfo(item).type == ITEM_TYPE_MATERIAL && ItCliGetMaterialKind(item) == material;
    });
}

u64 VnStacks::Total() const {
    u64 total = 0;
    for (u32 item : m_items)
        total += VnGetLeft(item);
    return total;
}

std::vector<VnShare> VnStacks::Take(u64 pieces, bool fewest) const {
    std::vector<VnShare> shares;
    const auto take = [&](u32 item) {
        if (const u32 quantity = u32(std::min<u64>(VnGetLeft(item), pieces))) {
            shares.push_back({item, quantity});
            pieces -= quantity;
        }
    };
    if (fewest)
        std::for_each(m_items.rbegin(), m_items.rend(), take);
    else
        std::ranges::for_each(m_items, take);
    return shares;
}
