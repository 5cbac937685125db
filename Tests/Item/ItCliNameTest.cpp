/*
 * Passes packed modifier words to ItCliDescribePvpUpgrade and compares the decoded description
 * with the expected text. A null description counts as "none".
 */
#include "Item/ItCliName.h"
#include "Tests/Ui/Player.h"

TEST(ItCliName, DescribesKnownModifiers) {
    // The kinds start at bit 20, which leaves the lower bits for arguments: damage | 24 << 8 | 32
    // holds 24 from bit 8 on and 32 in the lowest byte, and is described as "24 to 32".
    constexpr u32 requirement = 633 << 20, material = 592 << 20, upgradeKind = 603 << 20, damage = 1000 << 20;
    const struct { std::vector<u32> modifiers; std::string expected; } cases[] = {
        {{damage | 24 << 8 | 32}, "Damage: 24 to 32"},
        {{3u << 30 | damage | 3 << 18 | 1023 << 8 | 255}, "Damage: 1,023 to 255"},
        {{558 << 20 | 7, requirement | 20 << 8 | 3, 0, upgradeKind | 27 << 8},
         "Needs Blade Work 3 for its full effect\nImproves a sword"},
        {{upgradeKind, material | 2 << 8}, "Improves armour\nCrafting material: Iron"},
        {{requirement | 50 << 8, requirement | 51 << 8, material | 41 << 8, upgradeKind | 46 << 8, 1023 << 20}, "none"},
        {{}, "none"},
    };
    Player player;
    for (const auto& [modifiers, expected] : cases) {
        std::string description = "none";
        player.net.Do([&] {
            const char16_t *name, *encodedDescription;
            ItCliDescribePvpUpgrade(2, 0, u32(modifiers.size()), modifiers.data(), &name, &encodedDescription);
            if (encodedDescription)
                description = player.DecodeText(encodedDescription);
        });
        EXPECT_EQ(description, expected);
    }
}
