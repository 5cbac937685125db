#pragma once
#include "Ui/Game/Vendor/VnFrame.h"

#include <functional>

// The stacks of one thing that the player carries. Crafters and collectors take the smallest first, or the
// fewest stacks where those would be too many for one request.
class VnStacks {
public:
    explicit VnStacks(const std::function<bool(u32 item)>& isMeant);
    static VnStacks OfMaterial(u32 material);

    u64 Total() const;
    // All of them, when there aren't so many, and of the last stack only what is still needed.
    std::vector<VnShare> Take(u64 pieces, bool fewest = false) const;

private:
    std::vector<u32> m_items;
};

constexpr u32 VN_TEXT_TOO_MANY_STACKS = 976;        // for one request
