/*
 * Builds the encoded texts for the names and descriptions of items, from the client's item
 * records, the constant PvP tables or an amount of gold. A name grows from the inside out: the
 * stored name, then the quantity, then the colour markup, then the suffixes, so the order of these
 * steps decides what is coloured. A description is put together from modifier words, which are
 * looked up one by one and give at most one line each. A missing name becomes a placeholder text,
 * whereas a missing description is null.
 */
#include "Item/ItCliName.h"

#include "Engine/Text/Text.h"
#include "Game/Const/ConstAttrib.h"
#include "Game/Const/ConstItem.h"
#include "Game/Const/ConstItemPvp.h"
#include "Item/ItCliContext.h"

namespace {

enum : u32 {
    TEXT_LINE_FEED = 2, TEXT_UNKNOWN = 3,
    TEXT_GOLD = 2498, TEXT_PLATINUM = 2499, TEXT_GOLD_AND_PLATINUM_SHORT = 2500, TEXT_GOLD_AND_PLATINUM = 2501,
    TEXT_QUANTITY = 2506,
};

// The tests run from the strongest flag to the weakest, so an item that is both unique and rare
// gets the unique colour. Null means that the name needs no markup.
const char16_t* GetRarityColor(u32 itemFlags) {
    if (itemFlags & ITEM_UNIQUE)
        return itemFlags & ITEM_PVP ? u"<c=#ed1c24>" : u"<c=@ItemUnique>";
    if (itemFlags & ITEM_UNCOMMON)
        return u"<c=@ItemUncommon>";
    return itemFlags & ITEM_RARE ? u"<c=@ItemRare>" : nullptr;
}

// The tags are plain text and the name is already encoded, so the tags are encoded before they are
// joined to it.
const char16_t* AddRarityColor(const char16_t* name, u32 itemFlags, u32 nameFlags) {
    const char16_t* color = GetRarityColor(itemFlags);
    if (!color || !(nameFlags & ITEM_NAME_COLOR))
        return name;
    return TextConcat(TextConcat(TextEncodePlain(color), name), TextEncodePlain(u"</c>"));
}

// Returns the name of the attribute or material that a modifier refers to, or TextIdNone for an invalid number.
u32 GetReferenceName(ItemModifierReference reference, u32 number) {
    // The number comes from a modifier, so it is checked against the size of the table before it
    // is used as an index.
    if (reference == ItemModifierReference::ATTRIBUTE)
        return number < ATTRIBUTE_COUNT ? ConstAttribGetName(number) : TextIdNone;
    return number < ITEM_KINDS ? ConstItemGetKind(number).name : TextIdNone;
}

// Returns null if the modifier has no text.
const char16_t* DescribeModifier(ItemClient::ModifierWord modifier) {
    const ItemModifier* record = ConstItemFindModifier(modifier.id, modifier.firstValue);
    if (!record)
        return nullptr;
    const TextArg first = {TextNum1, modifier.firstValue}, second = {TextNum2, modifier.secondValue};
    if (record->reference == ItemModifierReference::NOTHING)
        return TextEncodeIdArgs(record->text, {first, second});
    // The first value has two uses here: it is passed as a number, and it also selects the
    // attribute or material whose name is inserted.
    const u32 name = GetReferenceName(record->reference, modifier.firstValue);
    if (name == TextIdNone)
        return nullptr;
    return TextEncodeIdArgs(record->text, {first, second, {TextEncoded1, TextEncodeId(name)}});
}

// Returns a line for each modifier that has a string, or null if there is none.
const char16_t* DescribeModifiers(std::span<const u32> modifiers) {
    const char16_t* lines = nullptr;
    for (u32 modifier : modifiers) {
        // The line feed is added only between two lines, so a skipped modifier leaves no gap: A,
        // unknown, B gives A, line feed, B.
        if (const char16_t* line = DescribeModifier(ItemClient::ModifierWord(modifier)))
            lines = lines ? TextConcat(TextAppendId(lines, TEXT_LINE_FEED), line) : line;
    }
    return lines;
}

}  // namespace

const char16_t* ItCliBuildItemName(u32 id, u32 flags, u32 quantity) {
    const ItemClient::CItem* item = ItemClient::FindItem(id);
    if (!item || item->name.empty())
        return TextEncodeId(TEXT_UNKNOWN);
    // Copy the name into a temporary text, which stays valid if the item changes.
    const char16_t* name = TextConcat(item->name.c_str(), u"");
    quantity = quantity ? quantity : item->quantity;
    if (flags & (ITEM_NAME_QUANTITY | ITEM_NAME_QUANTITY_2) && quantity > 1)
        name = TextEncodeIdArgs(TEXT_QUANTITY, {{TextNum1, quantity}, {TextEncoded1, name}});
    // The quantity is already part of the name and gets the colour too. The suffixes below come
    // after the closing tag and stay uncoloured.
    name = AddRarityColor(name, item->info.flags, flags);
    if (flags & ITEM_NAME_CUSTOMIZED && !item->customizedFor.empty())
        name = TextConcat(name, TextEncodePlain((u" (" + item->customizedFor + u")").c_str()));
    if (flags & ITEM_NAME_MARK && item->info.flags & ITEM_MARKED)
        name = TextConcat(name, TextEncodePlain(u" *"));
    return name;
}

const char16_t* ItCliGetItemName(u32 id, u32) {
    const ItemClient::CItem* item = ItemClient::FindItem(id);
    return item ? DescribeModifiers(item->modifiers) : nullptr;
}

ItemTexts ItCliGetItemNameEx(u32 item, u32 flags, u32 quantity, u32) {
    return {ItCliBuildItemName(item, flags, quantity), ItCliGetItemName(item, flags)};
}

static const char16_t* EncodeNameOrUnknown(u32 text) { return TextEncodeId(text == TextIdNone ? TEXT_UNKNOWN : text); }

ItemTexts ItCliGetPvpItemName(u32 pvpItem, u32 flags) {
    const PvpItem& item = ConstItemPvpGetItem(pvpItem);
    return {AddRarityColor(EncodeNameOrUnknown(item.name), item.flags, flags), DescribeModifiers(item.modifiers)};
}

// The modifiers come from the caller, not from the upgrade's record. Both results are written, and
// the description may be null.
void ItCliDescribePvpUpgrade(u32 upgrade, u32 flags, u32 modifierCount, const u32* modifiers, const char16_t** name,
                             const char16_t** description) {
    const PvpUpgrade& record = ConstItemPvpGetMod(upgrade);
    *name = AddRarityColor(EncodeNameOrUnknown(record.name), record.flags, flags);
    *description = DescribeModifiers({modifiers, modifierCount});
}

const char16_t* ItCliGetMaterialName(u32 material) { return EncodeNameOrUnknown(ConstItemGetKind(material).name); }

const char16_t* ItCliFormatGold(u32 amount, bool isShort) {
    // For example, 2500 gives 2 platinum and 500 gold, and 2000 gives only platinum. An amount of
    // 0 is shown as 0 gold, because platinum is tested first.
    const u32 platinum = amount / GOLD_PER_PLATINUM, gold = amount % GOLD_PER_PLATINUM;
    if (!platinum)
        return TextEncodeIdArgs(TEXT_GOLD, {{TextNum1, gold}});
    if (!gold)
        return TextEncodeIdArgs(TEXT_PLATINUM, {{TextNum1, platinum}});
    const u32 text = isShort ? TEXT_GOLD_AND_PLATINUM_SHORT : TEXT_GOLD_AND_PLATINUM;
    return TextEncodeIdArgs(text, {{TextNum1, platinum}, {TextNum2, gold}});
}
