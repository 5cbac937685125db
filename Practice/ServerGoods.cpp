/*
 * Builds the item records that the practice world hands out as shop stock, loot, album pages and a
 * new character's inventory, and works out the modifiers of an item. Small makers and constant
 * templates supply the records. They are returned or stored as copies, so a caller that changes
 * one leaves the template as it was. Damage, armour and similar stats are not in the record:
 * ServerGetModifiers looks them up by name, or in the PvP template if there is one, so a new item
 * with stats also needs rows in MODIFIERS. Nothing is remembered between calls.
 */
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

// Items, identified by the text ids of their names
enum Name : u32 {
    // Names without a number continue from the one before, so STAFF is 100'943 and TONIC 100'947.
    // Inserting a name in the middle shifts those after it to other texts, up to the next explicit
    // number.
    GOLD = 765, SWORD = 100'942, STAFF, SHIELD, BACKPACK, POUCH, TONIC, FEATHER = 100'949, GEM, COAT, TROUSERS, BOOTS,
    GLOVES, IRON, EDGE = 100'958, FIRST_DYE = 100'960, HELM = 100'978, POMMEL = 101'031, BOW, TIMBER = 2527,
    CLOTH = 2554,
};
enum : u32 { TYPE_BOW = 5, TYPE_SHIELD = 24, TYPE_STAFF = 26, TYPE_SWORD = 27, TYPE_TROPHY = 30 };
constexpr u32 ANY_RECIPE = 1;                           // items with a recipe can be salvaged for materials

// Packs a modifier into one word: the id from bit 20, the first value in bits 8 to 19, the second
// in bits 0 to 7. For example, id 1000 with 12 and 16 gives 0x3E800C10. The first value must stay
// below 4096 and the second below 256, or they spill into the neighbouring field.
constexpr u32 MakeModifier(u32 id, u32 first, u32 second = 0) { return id << 20 | first << 8 | second; }
constexpr u32 BLADE_WORK = 20, RAIN_MAKING = 11;        // attributes
constexpr u32 EDGE_MODIFIER = MakeModifier(SERVER_BONUS_DAMAGE, 6);
constexpr u32 POMMEL_MODIFIER = MakeModifier(SERVER_BONUS_DAMAGE, 4);
// A name may have several rows, and their order here is the order in the item's modifier list.
constexpr struct { u32 name, modifier; } MODIFIERS[] = {
    {SWORD, MakeModifier(SERVER_DAMAGE, 12, 16)},
    {BOW, MakeModifier(SERVER_DAMAGE, 12, 16)},
    {SERVER_TARNISHED_BLADE, MakeModifier(SERVER_DAMAGE, 20, 28)},
    {SERVER_TARNISHED_BLADE, MakeModifier(MODIFIER_REQUIREMENT, BLADE_WORK, 3)},
    {SERVER_MOONLIT_BLADE, MakeModifier(SERVER_DAMAGE, 30, 38)},
    {SERVER_MOONLIT_BLADE, MakeModifier(MODIFIER_REQUIREMENT, BLADE_WORK, 5)},
    {STAFF, MakeModifier(SERVER_DAMAGE, 14, 22)},
    {STAFF, MakeModifier(MODIFIER_REQUIREMENT, RAIN_MAKING, 3)},
    {STAFF, MakeModifier(SERVER_BONUS_ENERGY, 10)},
    {SHIELD, MakeModifier(SERVER_ARMOR, 12)},
    {COAT, MakeModifier(SERVER_ARMOR, 8)},
    {TROUSERS, MakeModifier(SERVER_ARMOR, 6)},
    {BOOTS, MakeModifier(SERVER_ARMOR, 3)},
    {GLOVES, MakeModifier(SERVER_ARMOR, 3)},
    {HELM, MakeModifier(SERVER_ARMOR, 4)},
    {EDGE, EDGE_MODIFIER},
    {POMMEL, POMMEL_MODIFIER},
    {TONIC, MakeModifier(SERVER_HEALING, 120)},
    {SERVER_PRIMER, MakeModifier(SERVER_PURPOSE, 2)},
    {FEATHER, MakeModifier(SERVER_PURPOSE, 3)},
    {GEM, MakeModifier(SERVER_PURPOSE, 3)},
};

// The kind goes into the modifier word and has to match the name: 0 for timber, 1 for cloth, 2 for
// iron.
ServerItem MakeMaterial(u32 name, u32 model, u32 kind, u32 quantity) {
    return {name, {model, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS | ITEM_COMMON_MATERIAL}, quantity,
            MODIFIER_MATERIAL << 20 | kind << 8};
}
// The colour also selects the name: colour 4 gives text 100'964. Colours must stay below 12,
// because 100'972 is already the name of the tarnished blade.
ServerItem MakeDye(u16 color) {
    return {FIRST_DYE + color, {ITEM_MODEL_DYE, ITEM_TYPE_DYE, 0, color, 30, ITEM_STACKS | ITEM_USABLE | ITEM_IS_DYED},
            1, MakeModifier(SERVER_PURPOSE, 1)};
}
ServerItem MakeTonic(u32 quantity) {
    return {TONIC, {ITEM_MODEL_TONIC, ITEM_TYPE_USABLE, 0, 0, 10, ITEM_STACKS | ITEM_USABLE}, quantity};
}
// Kits stack, and each use consumes one.
ServerItem MakeKit(u32 name, u32 model, u32 kind) {
    return {name, {model, ITEM_TYPE_KIT, 0, 0, 12, ITEM_USABLE | ITEM_STACKS}, 1,
            MODIFIER_KIT_KIND << 20 | kind << 8};
}
ServerItem MakeFeathers(u32 quantity) {
    constexpr u32 albumKey = 26;                        // fits the first page of the album; the gem fits the second one
    return {.name = FEATHER, .info = {ITEM_MODEL_FEATHER, TYPE_TROPHY, 0, 0, 7, ITEM_STACKS}, .quantity = quantity,
            .key = albumKey};
}
// Key 27 is what ServerSendItem sends as the album key. Items without a key are identified by
// their model instead.
const ServerItem GEM_ITEM = {.name = GEM, .info = {ITEM_MODEL_GEM, TYPE_TROPHY, 0, 0, 400, ITEM_UNIQUE}, .key = 27};
const ServerItem SWORD_ITEM = {
    SWORD, {ITEM_MODEL_SWORD, TYPE_SWORD, 0, 0, 60, ITEM_CUSTOMIZABLE | ITEM_IS_DYED}, 1, 0, ANY_RECIPE};
const ServerItem BOW_ITEM = {
    BOW, {ITEM_MODEL_BOW, TYPE_BOW, 0, 0, 60, ITEM_CUSTOMIZABLE | ITEM_IS_DYED}, 1, 0, ANY_RECIPE};
const ServerItem SHIELD_ITEM = {
    SHIELD, {ITEM_MODEL_SHIELD, TYPE_SHIELD, 0, 0, 45, ITEM_UNCOMMON | ITEM_IS_DYED}, 1, 0, ANY_RECIPE};
// The modifier word holds the type of item that the upgrade fits, here swords. The bonus damage
// itself comes from the MODIFIERS row for this name.
const ServerItem POMMEL_ITEM = {POMMEL, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE, 0, 0, 40, ITEM_USABLE | ITEM_SUFFIX}, 1,
                                MODIFIER_UPGRADE_KIND << 20 | TYPE_SWORD << 8};
const ServerItem PRIMER_ITEM = {SERVER_PRIMER,
                                {ITEM_MODEL_PRIMER, ITEM_TYPE_USABLE, 0, 0, 50, ITEM_USABLE | ITEM_STACKS}};

}  // namespace

// Adds the modifiers of a PvP item and of its upgrades.
static void AddPvpModifiers(std::vector<u32>& modifiers, const EquipmentTemplate::Item& order) {
    const auto add = [&](std::span<const u32> added) { modifiers.insert(modifiers.end(), added.begin(), added.end()); };
    add(ConstItemPvpGetItem(order.item).modifiers);
    for (u32 i = 0; i < order.upgradeCount; ++i)
        add(ConstItemPvpGetMod(order.upgrades[i]).modifiers);
}

// Adds the modifiers that all items with this name have. The modifiers of a weapon's upgrades are inserted after its
// damage.
static void AddUsualModifiers(std::vector<u32>& modifiers, const ServerItem& item) {
    // Visits the whole table, because a name can have more than one row.
    for (const auto& [name, modifier] : MODIFIERS) {
        if (name != item.name)
            continue;
        modifiers.push_back(modifier);
        const bool isWeaponDamage = ModifierWord(modifier).id == SERVER_DAMAGE;
        // Only the damage row triggers this, so an upgrade is added once per weapon. The tarnished
        // blade from ServerGetLoot gets damage 20 to 28, then the edge's 6, then its requirement
        // of 3. The edge item has the prefix flag too, but no damage row, so its bonus isn't
        // doubled.
        if (isWeaponDamage && item.info.flags & ITEM_PREFIX)
            modifiers.push_back(EDGE_MODIFIER);
        if (isWeaponDamage && item.info.flags & ITEM_SUFFIX)
            modifiers.push_back(POMMEL_MODIFIER);
    }
}

std::vector<u32> ServerGetModifiers(const ServerItem& item) {
    std::vector<u32> modifiers;
    // The item's own word comes first, before the page count and the stats.
    if (item.modifier)
        modifiers.push_back(item.modifier);
    if (item.pages)
        modifiers.push_back(MakeModifier(MODIFIER_BOOK_PAGES, 0, item.pages));
    // A PvP template replaces the rows for the name; the two are never combined.
    if (item.pvpTemplate.item)
        AddPvpModifiers(modifiers, item.pvpTemplate);
    else
        AddUsualModifiers(modifiers, item);
    return modifiers;
}

// The position in this list is part of the protocol: the shop offers each item as FIRST_OFFERED
// plus its index, and Buy calls this again to look the index up. The sword at index 5 is therefore
// item 1'000'005. The list must come out the same on each call.
std::vector<ServerItem> ServerGetMerchantItems() {
    return {MakeTonic(1), MakeDye(2), MakeDye(3), MakeDye(5), MakeMaterial(TIMBER, ITEM_MODEL_TIMBER, 0, 1),
            SWORD_ITEM, SHIELD_ITEM,
            MakeKit(SERVER_LOUPE, ITEM_MODEL_LOUPE, KIT_IDENTIFY), MakeKit(SERVER_HAMMER, ITEM_MODEL_KIT, KIT_SALVAGE),
            ServerGetEdge(), PRIMER_ITEM, ServerGetAlbum(), POMMEL_ITEM};
}

// The amount is stored as the quantity, which is what PickUp credits to the player.
ServerItem ServerGetGold(u32 amount) { return {GOLD, {ITEM_MODEL_GOLD, ITEM_TYPE_GOLD}, amount}; }
ServerItem ServerGetIron(u32 quantity) { return MakeMaterial(IRON, ITEM_MODEL_INGOT, 2, quantity); }
ServerItem ServerGetSword() { return SWORD_ITEM; }
ServerItem ServerGetEdge() {
    return {EDGE, {ITEM_MODEL_EDGE, ITEM_TYPE_UPGRADE, 0, 0, 40, ITEM_USABLE | ITEM_PREFIX}, 1,
            MODIFIER_UPGRADE_KIND << 20 | TYPE_SWORD << 8};
}

// Pages count from 0; there is no item for page 2 or above.
std::optional<ServerItem> ServerFindPageItem(u32 page) {
    return page == 0 ? std::optional(MakeFeathers(1)) : page == 1 ? std::optional(GEM_ITEM) : std::nullopt;
}

ServerItem ServerGetLoot(u32 index) {
    constexpr u16 purple = 4;
    constexpr u32 flags = ITEM_UNCOMMON | ITEM_PREFIX | ITEM_UNIDENTIFIED | ITEM_CUSTOMIZABLE | ITEM_IS_DYED;
    const ServerItem loot[] = {
        {SERVER_TARNISHED_BLADE, {ITEM_MODEL_MOONLIT, TYPE_SWORD, 0, purple, 90, flags}, 1, 0, ANY_RECIPE},
        MakeFeathers(2), MakeDye(purple), MakeMaterial(CLOTH, ITEM_MODEL_CLOTH, 1, 5)};
    // The index wraps around the four entries, so a growing loot counter cycles through them:
    // index 5 gives feathers again, like index 1.
    return loot[index % std::size(loot)];
}

// Adds an item to the inventory, and returns its id.
static u32 AddItem(ServerInventory& inventory, ServerItem item, u32 bag, u32 slot) {
    item.bag = bag;
    item.slot = slot;
    // The counter is raised before use, so the first id is 1. ServerItemsOnMapEntered relies on
    // this: a lastItem of 0 marks a character that still needs its starting items.
    inventory.items[++inventory.lastItem] = item;
    return inventory.lastItem;
}

// The items that provide the first two bags are in no bag themselves.
static void AddBag(ServerInventory& inventory, u32 name, u32 model) {
    // Bag 0 means in no bag, and SendItems announces no slot for such items.
    AddItem(inventory, {.name = name, .info = {model, ITEM_TYPE_CONTAINER, 0, 0, 0, ITEM_BOUND}}, 0, 0);
}

// Adds a piece of the armour that the character wears, in the same colour.
static void AddArmor(ServerInventory& inventory, const CharSummary& owner, u32 name, u8 type, CharacterPart part) {
    constexpr u32 value = 0, flags = ITEM_COMPOSITE | ITEM_BOUND | ITEM_IS_DYED;
    const u32 profession = CharCliUnpackAppearance(CHAR_PROFESSION, owner.appearance);
    for (const auto& [model, color, dye] : owner.items) {
        // The worn piece is recognised by its model, which depends on the profession. If the
        // character wears no such piece, for example no helm, nothing is added.
        if (model == CharacterGetArmor(profession, part))
            AddItem(inventory, {.name = name, .info = {model, type, u8(dye), u16(color), value, flags}}, SERVER_WORN,
                    ItCliGetEquipSlotOfType(type));
    }
}

// Fills the first slots of the first bag. The second weapon set has the staff.
static void AddCarriedItems(ServerInventory& inventory) {
    constexpr u32 staffFlags = ITEM_RARE | ITEM_IS_DYED | ITEM_CUSTOMIZABLE;
    const ServerItem staff = {.name = STAFF, .info = {ITEM_MODEL_STAFF, TYPE_STAFF, 0, 0, 140, staffFlags}};
    // A weapon set refers to an item by id, not by slot, so the staff can lie in the bag while
    // belonging to the set.
    inventory.weapons[1].mainHand = AddItem(inventory, staff, SERVER_FIRST_BAG, 0);
    // Slot 0 holds the staff, so the other goods take slots 1 to 6.
    u32 slot = 1;
    for (const ServerItem& item :
         {SHIELD_ITEM, MakeTonic(12), MakeDye(5), MakeMaterial(TIMBER, ITEM_MODEL_TIMBER, 0, 125),
          MakeMaterial(CLOTH, ITEM_MODEL_CLOTH, 1, 8), MakeFeathers(3)}) {
        AddItem(inventory, item, SERVER_FIRST_BAG, slot);
        ++slot;
    }
}

// Returns the inventory of a new character: two bags, the clothes that it was created with, two weapons and some goods.
ServerInventory ServerGetStartingItems(const CharSummary& owner) {
    constexpr u32 archer = 2;
    const u32 profession = CharCliUnpackAppearance(CHAR_PROFESSION, owner.appearance);
    const ServerItem& weapon = profession == archer ? BOW_ITEM : SWORD_ITEM;

    ServerInventory inventory = {.gold = 1250};
    // Ids follow the order of these calls: the two bags get 1 and 2, and the weapon 3.
    AddBag(inventory, BACKPACK, ITEM_MODEL_BACKPACK);
    AddBag(inventory, POUCH, ITEM_MODEL_POUCH);
    inventory.weapons[0].mainHand = AddItem(inventory, weapon, SERVER_WORN, EQUIP_MAIN_HAND);
    AddArmor(inventory, owner, COAT, ITEM_TYPE_CHEST, CharacterPart::Torso);
    AddArmor(inventory, owner, TROUSERS, ITEM_TYPE_LEGS, CharacterPart::Legs);
    AddArmor(inventory, owner, BOOTS, ITEM_TYPE_BOOTS, CharacterPart::Feet);
    AddArmor(inventory, owner, GLOVES, ITEM_TYPE_GLOVES, CharacterPart::Arms);
    AddCarriedItems(inventory);
    AddItem(inventory, GEM_ITEM, SERVER_FIRST_BAG + 1, 0);
    // Slots count from 0, so the last one is the size minus one. The bag needs at least eight
    // slots, or the notebook would share a slot with the goods in 0 to 6.
    const u32 lastSlot = ServerGetBags()[0].size - 1;
    AddItem(inventory, ServerGetNotebook(), SERVER_FIRST_BAG, lastSlot);
    AddArmor(inventory, owner, HELM, ITEM_TYPE_HEAD, CharacterPart::Helm);
    return inventory;
}
