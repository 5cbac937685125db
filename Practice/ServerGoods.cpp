#include "Practice/ServerGoods.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstItemPvp.h"
#include "Item/ItCliContext.h"
#include "Practice/ArtItems.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerQuest.h"
#include "Ui/Game/Item/InvSlot.h"

using namespace ItemClient;

namespace {

// Their names
enum Good : u32 {
    GOLD = 765, SWORD = 100'942, STAFF, SHIELD, BACKPACK, POUCH, TONIC, FEATHER = 100'949, GEM, COAT, TROUSERS, BOOTS,
    GLOVES, IRON, EDGE = 100'958, FIRST_DYE = 100'960, HELM = 100'978, POMMEL = 101'031, BOW, TIMBER = 2527,
    CLOTH = 2554,
};
enum : u32 { TYPE_BOW = 5, TYPE_SHIELD = 24, TYPE_STAFF = 26, TYPE_SWORD = 27, TYPE_TROPHY = 30 };
constexpr u32 SOME_RECIPE = 1;                          // can be made into materials

constexpr u32 Word(u32 modifier, u32 first, u32 second = 0) { return modifier << 20 | first << 8 | second; }
constexpr u32 BLADE_WORK = 20, RAIN_MAKING = 11;         // attributes
constexpr u32 KEEN = Word(SERVER_BONUS_DAMAGE, 6), HEAVY = Word(SERVER_BONUS_DAMAGE, 4);    // an edge, a pommel
constexpr struct { u32 name, word; } MODIFIERS[] = {
    {SWORD, Word(SERVER_DAMAGE, 12, 16)},
    {BOW, Word(SERVER_DAMAGE, 12, 16)},
    {SERVER_TARNISHED_BLADE, Word(SERVER_DAMAGE, 20, 28)},
    {SERVER_TARNISHED_BLADE, Word(MODIFIER_REQUIREMENT, BLADE_WORK, 3)},
    {SERVER_MOONLIT_BLADE, Word(SERVER_DAMAGE, 30, 38)},
    {SERVER_MOONLIT_BLADE, Word(MODIFIER_REQUIREMENT, BLADE_WORK, 5)},
    {STAFF, Word(SERVER_DAMAGE, 14, 22)},
    {STAFF, Word(MODIFIER_REQUIREMENT, RAIN_MAKING, 3)},
    {STAFF, Word(SERVER_BONUS_ENERGY, 10)},
    {SHIELD, Word(SERVER_ARMOR, 12)},
    {COAT, Word(SERVER_ARMOR, 8)},
    {TROUSERS, Word(SERVER_ARMOR, 6)},
    {BOOTS, Word(SERVER_ARMOR, 3)},
    {GLOVES, Word(SERVER_ARMOR, 3)},
    {HELM, Word(SERVER_ARMOR, 4)},
    {EDGE, KEEN},
    {POMMEL, HEAVY},
    {TONIC, Word(SERVER_HEALING, 120)},
    {SERVER_PRIMER, Word(SERVER_PURPOSE, 2)},
    {FEATHER, Word(SERVER_PURPOSE, 3)},
    {GEM, Word(SERVER_PURPOSE, 3)},
};

ServerItem Material(u32 name, u32 model, u32 kind, u32 quantity) {
    return {name, {model, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS | ITEM_COMMON_MATERIAL}, quantity,
            MODIFIER_MATERIAL << 20 | kind << 8};
}
ServerItem Dye(u16 color) {
    return {FIRST_DYE + color, {ITEM_MODEL_DYE, ITEM_TYPE_DYE, 0, color, 30, ITEM_STACKS | ITEM_USABLE | ITEM_IS_DYED},
            1, Word(SERVER_PURPOSE, 1)};
}
ServerItem Tonic(u32 quantity) {
    return {TONIC, {ITEM_MODEL_TONIC, ITEM_TYPE_USABLE, 0, 0, 10, ITEM_STACKS | ITEM_USABLE}, quantity};
}
// Each use takes one of them.
ServerItem Kit(u32 name, u32 model, u32 kind) {
    return {name, {model, ITEM_TYPE_KIT, 0, 0, 12, ITEM_USABLE | ITEM_STACKS}, 1,
            MODIFIER_KIT_KIND << 20 | kind << 8};
}
ServerItem Feathers(u32 quantity) {
    constexpr u32 key = 26;                             // of the album's first page; the gem has the second one's
    return {.name = FEATHER, .info = {ITEM_MODEL_FEATHER, TYPE_TROPHY, 0, 0, 7, ITEM_STACKS}, .quantity = quantity,
            .key = key};
}
const ServerItem A_GEM = {.name = GEM, .info = {ITEM_MODEL_GEM, TYPE_TROPHY, 0, 0, 400, ITEM_UNIQUE}, .key = 27};
const ServerItem A_SWORD = {
    SWORD, {ITEM_MODEL_SWORD, TYPE_SWORD, 0, 0, 60, ITEM_CUSTOMIZABLE | ITEM_IS_DYED}, 1, 0, SOME_RECIPE};
const ServerItem A_BOW = {
    BOW, {ITEM_MODEL_BOW, TYPE_BOW, 0, 0, 60, ITEM_CUSTOMIZABLE | ITEM_IS_DYED}, 1, 0, SOME_RECIPE};
const ServerItem A_SHIELD = {
    SHIELD, {ITEM_MODEL_SHIELD, TYPE_SHIELD, 0, 0, 45, ITEM_UNCOMMON | ITEM_IS_DYED}, 1, 0, SOME_RECIPE};
const ServerItem A_POMMEL = {POMMEL, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE, 0, 0, 40, ITEM_USABLE | ITEM_SUFFIX}, 1,
                             MODIFIER_UPGRADE_KIND << 20 | TYPE_SWORD << 8};
const ServerItem A_PRIMER = {SERVER_PRIMER, {ITEM_MODEL_PRIMER, ITEM_TYPE_USABLE, 0, 0, 50, ITEM_USABLE | ITEM_STACKS}};

}  // namespace

std::vector<u32> ServerGetModifiers(const ServerItem& item) {
    std::vector<u32> words;
    if (item.modifier)
        words.push_back(item.modifier);
    if (item.pages)
        words.push_back(MODIFIER_BOOK_PAGES << 20 | item.pages);
    const auto add = [&](std::span<const u32> more) { words.insert(words.end(), more.begin(), more.end()); };
    if (item.pvpTemplate.item) {
        add(ConstItemPvpGetItem(item.pvpTemplate.item).modifiers);
        for (u32 i = 0; i < item.pvpTemplate.upgradeCount; ++i)
            add(ConstItemPvpGetMod(item.pvpTemplate.upgrades[i]).modifiers);
        return words;
    }
    for (const auto& [name, word] : MODIFIERS) {
        if (name != item.name)
            continue;
        words.push_back(word);
        for (const auto& [part, more] : {std::pair(ITEM_PREFIX, KEEN), {ITEM_SUFFIX, HEAVY}})
            if (item.info.flags & part && ModifierWord(word).id == SERVER_DAMAGE)
                words.push_back(more);
    }
    return words;
}

std::vector<ServerItem> ServerGetOffered() {
    return {Tonic(1), Dye(2), Dye(3), Dye(5), Material(TIMBER, ITEM_MODEL_TIMBER, 0, 1), A_SWORD, A_SHIELD,
            Kit(SERVER_LOUPE, ITEM_MODEL_LOUPE, KIT_IDENTIFY), Kit(SERVER_HAMMER, ITEM_MODEL_KIT, KIT_SALVAGE),
            ServerGetEdge(), A_PRIMER, ServerGetAlbum(), A_POMMEL};
}

ServerItem ServerGetGold(u32 amount) { return {GOLD, {ITEM_MODEL_GOLD, ITEM_TYPE_GOLD}, amount}; }
ServerItem ServerGetIron(u32 quantity) { return Material(IRON, ITEM_MODEL_INGOT, 2, quantity); }
ServerItem ServerGetSword() { return A_SWORD; }
ServerItem ServerGetEdge() {
    return {EDGE, {ITEM_MODEL_EDGE, ITEM_TYPE_UPGRADE, 0, 0, 40, ITEM_USABLE | ITEM_PREFIX}, 1,
            MODIFIER_UPGRADE_KIND << 20 | TYPE_SWORD << 8};
}

std::optional<ServerItem> ServerFindPageItem(u32 page) {
    return page == 0 ? std::optional(Feathers(1)) : page == 1 ? std::optional(A_GEM) : std::nullopt;
}

ServerItem ServerGetLoot(u32 find) {
    constexpr u16 purple = 4;
    constexpr u32 flags = ITEM_UNCOMMON | ITEM_PREFIX | ITEM_SALVAGE_ASKS | ITEM_CUSTOMIZABLE | ITEM_IS_DYED;
    const ServerItem finds[] = {
        {SERVER_TARNISHED_BLADE, {ITEM_MODEL_MOONLIT, TYPE_SWORD, 0, purple, 90, flags}, 1, 0, SOME_RECIPE},
        Feathers(2), Dye(purple), Material(CLOTH, ITEM_MODEL_CLOTH, 1, 5)};
    return finds[find % std::size(finds)];
}

ServerInventory ServerGetStartingItems(const CharSummary& owner) {
    ServerInventory own = {.gold = 1250};
    const auto add = [&](ServerItem item, u32 bag = 0, u32 slot = 0) {
        item.bag = bag;
        item.slot = slot;
        own.items[++own.lastItem] = item;
        return own.lastItem;
    };
    add({BACKPACK, {ITEM_MODEL_BACKPACK, ITEM_TYPE_CONTAINER, 0, 0, 0, ITEM_BOUND}});
    add({POUCH, {ITEM_MODEL_POUCH, ITEM_TYPE_CONTAINER, 0, 0, 0, ITEM_BOUND}});
    constexpr u32 archer = 2;
    const u32 profession = CharCliUnpackAppearance(CHAR_PROFESSION, owner.appearance);
    own.weapons[0].mainHand = add(profession == archer ? A_BOW : A_SWORD, SERVER_WORN, EQUIP_MAIN_HAND);
    const auto wear = [&](u32 name, u8 type, CharacterPart part) {
        for (const auto& [model, color, dye] : owner.items)
            if (model == CharacterGetArmor(profession, part))
                add({name, {model, type, u8(dye), u16(color), 0, ITEM_COMPOSITE | ITEM_BOUND | ITEM_IS_DYED}},
                    SERVER_WORN, ItCliGetEquipSlotOfType(type));
    };
    wear(COAT, ITEM_TYPE_CHEST, CharacterPart::Torso);
    wear(TROUSERS, ITEM_TYPE_LEGS, CharacterPart::Legs);
    wear(BOOTS, ITEM_TYPE_BOOTS, CharacterPart::Feet);
    wear(GLOVES, ITEM_TYPE_GLOVES, CharacterPart::Arms);
    const ServerItem carried[] = {
        {STAFF, {ITEM_MODEL_STAFF, TYPE_STAFF, 0, 0, 140, ITEM_RARE | ITEM_IS_DYED | ITEM_CUSTOMIZABLE}},
        A_SHIELD,
        Tonic(12),
        Dye(5),
        Material(TIMBER, ITEM_MODEL_TIMBER, 0, 125),
        Material(CLOTH, ITEM_MODEL_CLOTH, 1, 8),
        Feathers(3),
    };
    for (u32 slot = 0; slot < std::size(carried); ++slot) {
        const u32 id = add(carried[slot], SERVER_FIRST_BAG, slot);
        if (carried[slot].name == STAFF)
            own.weapons[1].mainHand = id;
    }
    add(A_GEM, SERVER_FIRST_BAG + 1, 0);
    add(ServerGetNotebook(), SERVER_FIRST_BAG, ServerGetBags()[0].size - 1);
    wear(HELM, ITEM_TYPE_HEAD, CharacterPart::Helm);
    return own;
}
