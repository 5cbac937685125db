/*
 * Checks exactly which item types accept each listed kind of upgrade, by trying the types one
 * after the other and comparing the list of those that fit.
 */
#include "Item/ItCli.h"

#include <gtest/gtest.h>

TEST(ItCli, UpgradesFitTheirItems) {
    // Upgrades of any other kind only fit the item type with the same number.
    enum : u32 { ARMOR = 0, WEAPONS = 37, MARTIAL_WEAPONS, OFF_HAND, BOTH_HANDS, SPELL_WEAPONS };
    const struct { u32 upgradeKind; std::vector<u32> itemTypes; } cases[] = {
        {ARMOR, {ITEM_TYPE_BOOTS, ITEM_TYPE_CHEST, ITEM_TYPE_GLOVES, ITEM_TYPE_HEAD, ITEM_TYPE_LEGS}},
        {WEAPONS,
         {ITEM_TYPE_AXE, ITEM_TYPE_BOW, ITEM_TYPE_HAMMER, ITEM_TYPE_ROD, ITEM_TYPE_STAFF, ITEM_TYPE_SWORD,
          ITEM_TYPE_DAGGERS, ITEM_TYPE_SCYTHE, ITEM_TYPE_SPEAR}},
        {MARTIAL_WEAPONS,
         {ITEM_TYPE_AXE, ITEM_TYPE_BOW, ITEM_TYPE_HAMMER, ITEM_TYPE_SWORD, ITEM_TYPE_DAGGERS, ITEM_TYPE_SCYTHE,
          ITEM_TYPE_SPEAR}},
        {OFF_HAND, {ITEM_TYPE_FOCUS, ITEM_TYPE_SHIELD, ITEM_TYPE_OFF_HAND}},
        {BOTH_HANDS,
         {ITEM_TYPE_AXE, ITEM_TYPE_BOW, ITEM_TYPE_FOCUS, ITEM_TYPE_HAMMER, ITEM_TYPE_ROD, ITEM_TYPE_SHIELD,
          ITEM_TYPE_STAFF, ITEM_TYPE_SWORD, ITEM_TYPE_DAGGERS, ITEM_TYPE_SCYTHE, ITEM_TYPE_SPEAR, ITEM_TYPE_OFF_HAND}},
        {SPELL_WEAPONS, {ITEM_TYPE_ROD, ITEM_TYPE_STAFF}},
        {ITEM_TYPE_SWORD, {ITEM_TYPE_SWORD}},
    };
    for (const auto& [upgradeKind, itemTypes] : cases) {
        std::vector<u32> fitting;
        // Types are tried in ascending order and the lists are compared element by element, so the
        // expected types must be in ascending order too.
        for (u32 type = 1; type < ITEM_TYPE_NONE; ++type) {
            // A type that fits but has no equipment slot is left out, so the expected lists name
            // only types that can be equipped.
            if (ItCliUpgradeFits(upgradeKind, type) && ItCliGetEquipSlotOfType(type) != EQUIP_NONE)
                fitting.push_back(type);
        }
        EXPECT_EQ(fitting, itemTypes) << upgradeKind;
    }
}
