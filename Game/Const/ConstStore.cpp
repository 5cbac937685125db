#include "Game/Const/ConstStore.h"

#include "Game/Client/Lang.h"
#include "Game/Const/ConstTable.h"

#include <algorithm>
#include <array>
#include <numeric>

const StoreItem& ConstStoreGetItem(u32 item) {
    static const ConstTable<StoreItem, STORE_ITEMS> items{
#include "Game/Const/Data/StoreItems.txt"
    };
    return items[item];
}

std::span<const u32> ConstStoreGetCategoryRun(u32 run) {
    const auto getCategory = [](u32 item) { return ConstStoreGetItem(item).category; };
    static const auto sorted = [&] {
        std::array<u32, STORE_ITEMS> items;
        std::iota(items.begin(), items.end(), 0);
        std::ranges::stable_sort(items, {}, getCategory);
        return items;
    }();
    // Each category is a run of neighbouring items. Skip the runs before the requested one.
    for (auto first = sorted.begin();; --run) {
        ASSERT(first != sorted.end());
        const auto last = std::ranges::upper_bound(first, sorted.end(), getCategory(*first), {}, getCategory);
        if (run == 0)
            return {first, last};
        first = last;
    }
}

u32 ConstStoreMapItemType(u32 region, u32 language) {
    static constexpr u32 codes[] = {2, 2, 3, 5, 4, 6};
    if (region != REGION_EUROPE)
        return 1;
    return language < std::size(codes) ? codes[language] : 2;
}
