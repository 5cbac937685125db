#pragma once
#include "Ui/Game/Vendor/VnFrame.h"

#include <functional>

// The stacks of one type of item that the player carries. Crafters and collectors use the smallest stacks first. If
// those are too many for one request, they use as few stacks as possible.
class VnStacks {
public:
    explicit VnStacks(const std::function<bool(u32 item)>& isWanted);
    static VnStacks OfMaterial(u32 material);

    u64 Total() const;
    // Chooses stacks with `pieceCount` pieces in total, or all stacks if there are fewer pieces. The last stack is only
    // used as far as needed.
    std::vector<VnAmount> Choose(u64 pieceCount, bool useFewestStacks = false) const;

private:
    std::vector<u32> m_items;
};

constexpr u32 VN_TEXT_TOO_MANY_STACKS = 976;        // for one request
