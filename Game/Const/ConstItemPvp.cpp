#include "Game/Const/ConstItemPvp.h"

#include "Game/Const/ConstTable.h"

template <u32... Word>
static constexpr u32 Words[] = {Word...};

const PvpItem& ConstItemPvpGetItem(u32 item) {
    static const ConstTable<PvpItem, PVP_ITEMS> items{
#include "Game/Const/Data/PvpItems.txt"
    };
    return items[item];
}

const PvpUpgrade& ConstItemPvpGetMod(u32 upgrade) {
    static const ConstTable<PvpUpgrade, PVP_UPGRADES> upgrades{
#include "Game/Const/Data/PvpUpgrades.txt"
    };
    return upgrades[upgrade];
}
