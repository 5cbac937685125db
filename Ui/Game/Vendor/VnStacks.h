#pragma once
#include "Base/rtl/Types.h"

#include <functional>
#include <vector>

// The stacks of one thing that the player carries. Crafters and collectors take the smallest first, or the
// fewest stacks where those would be too many for one request.
class VnStacks {
public:
    explicit VnStacks(const std::function<bool(u32 item)>& isMeant);
    static VnStacks OfMaterial(u32 material);

    u64 Total() const;
    struct Share { u32 item, quantity; };           // of the last stack only what is still needed
    std::vector<Share> Take(u64 pieces, bool fewest = false) const;     // all of them, when there aren't so many

private:
    std::vector<u32> m_items;
};

constexpr u32 VN_TEXT_TOO_MANY_STACKS = 976;        // for one request
