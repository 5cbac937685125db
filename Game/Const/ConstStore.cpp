/*
 * Serves the store's product records and groups the product indices by category, building each
 * table once on first use.
 */
#include "Game/Const/ConstStore.h"

#include "Game/Client/Lang.h"
#include "Game/Const/ConstTable.h"

#include <map>
#include <vector>

const StoreItem& ConstStoreGetItem(u32 item) {
    static const ConstTable<StoreItem, STORE_ITEMS> items{
#include "Game/Const/Data/StoreItems.txt"
    };
    return items[item];
}

// Returns the products of one category. `run` counts only the categories that have products.
std::span<const u32> ConstStoreGetCategoryRun(u32 run) {
    static const std::vector<std::vector<u32>> runs = [] {
        // The map sorts by category number, so run 0 is the lowest category in use. Products that
        // the data file omits have category 0 and are grouped there.
        std::map<u32, std::vector<u32>> itemsByCategory;
        for (u32 item = 0; item < STORE_ITEMS; ++item)
            itemsByCategory[ConstStoreGetItem(item).category].push_back(item);
        std::vector<std::vector<u32>> runs;
        for (const auto& [category, items] : itemsByCategory)
            runs.push_back(items);
        return runs;
    }();
    ASSERT(run < runs.size());
    return runs[run];
}

u32 ConstStoreMapItemType(u32 region, u32 language) {
    static constexpr u32 codes[] = {2, 2, 3, 5, 4, 6};
    if (region != REGION_EUROPE)
        return 1;
    // In Europe the language decides: language 3 gives 5, and one past the table's end gives 2.
    return language < std::size(codes) ? codes[language] : 2;
}
