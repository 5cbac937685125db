#include "Game/Const/ConstItemPvp.h"

#include "Game/Const/ConstTable.h"

// Lets the rows of the data files list their modifiers, as in Words<0x3E900C00>.
template <u32... Modifier>
static constexpr u32 Words[] = {Modifier...};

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
