#pragma once
#include "Engine/Text/Text.h"

#include <span>

// Tables for items: materials, crafting, books, colours and names.

constexpr u32 ITEM_KINDS = 41;
struct ItemKind {
    u32 name = TextIdNone;
    u32 flags = 0;                                  // 0x2: not listed as a material
    u32 place = 0;                                  // position on the materials page
};
const ItemKind& ConstItemGetKind(u32 kind);

constexpr u32 CRAFT_ENTRIES = 1514;
struct CraftMaterial { u32 kind = 0, count = 0; };
struct CraftEntry {
    u32 gold = 0;                                   // gold and skill points are for one item
    u32 skillPoints = 0;
    CraftMaterial materials[4];                     // the list ends at the first one without a count
};
const CraftEntry& ConstItemGetCraftEntry(u32 entry);

constexpr u32 BOOK_KINDS = 33;
enum BookPageFlag : u32 { BOOK_IMAGE_OF_MODEL = 0x1, BOOK_IMAGE_SMALL = 0x2, BOOK_ITEM_REMOVABLE = 0x4 };
struct BookPage {
    u32 itemModel;                                  // the item that fills the page; ~0: none
    u32 index;
    u32 flags;
    u32 imageFile;
};
struct BookRecord {
    u32 kind = BOOK_KINDS;                          // BOOK_KINDS: there is no such book
    u32 layout = 4;
    u32 flags = 0;                                  // 0x2: starts a mission
    u32 description = TextIdNone;
    u32 coverFile = 0;
    std::span<const BookPage> pages;
};
const BookRecord& ConstItemGetBook(u32 kind);

constexpr u32 ITEM_NAME_PARTS_A = 549, ITEM_NAME_PARTS_B = 354;
u32 ConstItemGetNamePartA(u32 index);               // text ids
u32 ConstItemGetNamePartB(u32 index);

constexpr u32 DYE_COLORS = 14, DYE_MATERIALS = 50;
u32 ConstItemGetDyeColorName(u32 color);            // text id

// The text for a modifier of an item. TextNum1 and TextNum2 are the modifier's two values. TextEncoded1 is the name of
// the attribute or material that the first value refers to, if any.
enum class ItemModifierReference : u8 { NOTHING, ATTRIBUTE, MATERIAL };
constexpr u32 ITEM_MODIFIER_ANY = ~0u;
struct ItemModifier {
    u32 modifier;
    u32 text;
    ItemModifierReference reference = ItemModifierReference::NOTHING;
    u32 value = ITEM_MODIFIER_ANY;                  // first value for which the text is used
};
const ItemModifier* ConstItemFindModifier(u32 modifier, u32 value);             // null if it has no text

// Equipment for the preview of a character. `campaign` is 1 to 5, `piece` is 0 to 5.
struct PreviewItem { u32 item = 0, flags = 0; };
PreviewItem ConstItemGetPreviewValue(u32 campaign, u32 profession, u32 piece);
