#include "Item/ItCliName.h"
#include "Tests/Ui/Player.h"

TEST(ItemNames, EachModifierThatIsKnownSaysALine) {
    constexpr u32 needs = 633 << 20, material = 592 << 20, improves = 603 << 20, damage = 1000 << 20;
    const struct { std::vector<u32> modifiers; std::string said; } cases[] = {
        {{damage | 24 << 8 | 32}, "Damage: 24 to 32"},
        {{3u << 30 | damage | 3 << 18 | 1023 << 8 | 255}, "Damage: 1,023 to 255"},
        {{558 << 20 | 7, needs | 20 << 8 | 3, 0, improves | 27 << 8},
         "Needs Blade Work 3 for its full effect\nImproves a sword"},
        {{improves, material | 2 << 8}, "Improves armour\nCrafting material: Iron"},
        {{needs | 50 << 8, needs | 51 << 8, material | 41 << 8, improves | 46 << 8, 1023 << 20}, "nothing"},
        {{}, "nothing"},
    };
    Player player;
    for (const auto& [modifiers, said] : cases) {
        std::string read = "nothing";
        player.net.Do([&] {
            const char16_t *name, *description;
            ItCliDescribePvpUpgrade(2, 0, u32(modifiers.size()), modifiers.data(), &name, &description);
            if (description)
                read = player.DecodeText(description);
        });
        EXPECT_EQ(read, said);
    }
}
