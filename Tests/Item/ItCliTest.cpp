#include "Item/ItCli.h"

#include <gtest/gtest.h>

TEST(ItCli, UpgradesFitTheirItems) {
    const struct { u32 upgradeKind; std::vector<u32> itemTypes; } cases[] = {
        {0, {ITEM_TYPE_BOOTS, ITEM_TYPE_CHEST, ITEM_TYPE_GLOVES, ITEM_TYPE_HEAD, ITEM_TYPE_LEGS}},
        {37, {ITEM_TYPE_AXE, ITEM_TYPE_BOW, ITEM_TYPE_HAMMER, ITEM_TYPE_ROD, ITEM_TYPE_STAFF, ITEM_TYPE_SWORD,
              ITEM_TYPE_DAGGERS, ITEM_TYPE_SCYTHE, ITEM_TYPE_SPEAR}},
        {38, {ITEM_TYPE_AXE, ITEM_TYPE_BOW, ITEM_TYPE_HAMMER, ITEM_TYPE_SWORD, ITEM_TYPE_DAGGERS, ITEM_TYPE_SCYTHE,
              ITEM_TYPE_SPEAR}},
        {39, {ITEM_TYPE_FOCUS, ITEM_TYPE_SHIELD, ITEM_TYPE_OFF_HAND}},
        {40,
         {ITEM_TYPE_AXE, ITEM_TYPE_BOW, ITEM_TYPE_FOCUS, ITEM_TYPE_HAMMER, ITEM_TYPE_ROD, ITEM_TYPE_SHIELD,
          ITEM_TYPE_STAFF, ITEM_TYPE_SWORD, ITEM_TYPE_DAGGERS, ITEM_TYPE_SCYTHE, ITEM_TYPE_SPEAR, ITEM_TYPE_OFF_HAND}},
        {41, {ITEM_TYPE_ROD, ITEM_TYPE_STAFF}},
        {ITEM_TYPE_SWORD, {ITEM_TYPE_SWORD}},
    };
    for (const auto& [upgradeKind, itemTypes] : cases) {
        std::vector<u32> fitting;
        for (u32 type = 1; type < ITEM_TYPE_NONE; ++type) {
            if (ItCliUpgradeFits(upgradeKind, type) && ItCliGetEquipSlotOfType(type) != EQUIP_NONE)
                fitting.push_back(type);
        }
        EXPECT_EQ(fitting, itemTypes) << upgradeKind;
    }
}
