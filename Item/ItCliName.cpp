#include "Item/ItCliName.h"

#include "Engine/Text/Text.h"
#include "Game/Const/ConstAttrib.h"
#include "Game/Const/ConstItem.h"
#include "Game/Const/ConstItemPvp.h"
#include "Item/ItCliContext.h"

namespace {

enum : u32 {
    TEXT_LINE_FEED = 2, TEXT_UNKNOWN = 3,
    TEXT_GOLD = 2498, TEXT_PLATINUM = 2499, TEXT_BOTH_SHORT = 2500, TEXT_BOTH = 2501,
    TEXT_SEVERAL = 2506,
};

const char16_t* WithRarity(const char16_t* name, u32 itemFlags, u32 nameFlags) {
    const bool isUnique = itemFlags & ITEM_UNIQUE;
    const char16_t* color = isUnique && itemFlags & ITEM_PVP ? u"<c=#ed1c24>"
                            : isUnique                       ? u"<c=@ItemUnique>"
                            : itemFlags & ITEM_UNCOMMON      ? u"<c=@ItemUncommon>"
                            : itemFlags & ITEM_RARE          ? u"<c=@ItemRare>"
                                                             : nullptr;
    if (!color || !(nameFlags & ITEM_NAME_COLOR))
        return name;
    return TextConcat(TextConcat(TextEncodePlain(color), name), TextEncodePlain(u"</c>"));
}

// TextIdNone when a server names what there isn't.
u32 FindNamed(ItemModifierNames kind, u32 value) {
    if (kind == ItemModifierNames::ATTRIBUTE)
        return value < ATTRIBUTE_COUNT ? ConstAttribGetName(value) : TextIdNone;
    return value < ITEM_KINDS ? ConstItemGetKind(value).name : TextIdNone;
}

const char16_t* TellModifier(ItemClient::ModifierWord word) {
    const ItemModifier* told = ConstItemFindModifier(word.id, word.first);
    if (!told)
        return nullptr;
    const TextArg first = {TextNum1, word.first}, second = {TextNum2, word.second};
    if (told->names == ItemModifierNames::NOTHING)
        return TextEncodeIdArgs(told->text, {first, second});
    const u32 named = FindNamed(told->names, word.first);
    return named == TextIdNone ? nullptr
                               : TextEncodeIdArgs(told->text, {first, second, {TextCoded1, TextEncodeId(named)}});
}

// A line for each that has something to say, or null.
const char16_t* Describe(std::span<const u32> modifiers) {
    const char16_t* lines = nullptr;
    for (u32 modifier : modifiers) {
        if (const char16_t* line = TellModifier(ItemClient::ModifierWord(modifier)))
            lines = lines ? TextConcat(TextAppendId(lines, TEXT_LINE_FEED), line) : line;
    }
    return lines;
}

}  // namespace

const char16_t* ItCliBuildItemName(u32 id, u32 flags, u32 quantity) {
    const ItemClient::CItem* item = ItemClient::FindItem(id);
    if (!item || item->name.empty())
        return TextEncodeId(TEXT_UNKNOWN);
    // Temporary like every other result, so that it outlives a change of the item.
    const char16_t* name = TextConcat(item->name.c_str(), u"");
    quantity = quantity ? quantity : item->quantity;
    if (flags & (ITEM_NAME_QUANTITY | ITEM_NAME_QUANTITY_TOO) && quantity > 1)
        name = TextEncodeIdArgs(TEXT_SEVERAL, {{TextNum1, quantity}, {TextCoded1, name}});
    name = WithRarity(name, item->info.flags, flags);
    if (flags & ITEM_NAME_CUSTOMIZED && !item->customizedFor.empty())
        name = TextConcat(name, TextEncodePlain((u" (" + item->customizedFor + u")").c_str()));
    if (flags & ITEM_NAME_MARK && item->info.flags & ITEM_MARKED)
        name = TextConcat(name, TextEncodePlain(u" *"));
    return name;
}

const char16_t* ItCliGetItemName(u32 id, u32) {
    const ItemClient::CItem* item = ItemClient::FindItem(id);
    return item ? Describe(item->modifiers) : nullptr;
}

ItemTexts ItCliGetItemNameEx(u32 item, u32 flags, u32 quantity, u32) {
    return {ItCliBuildItemName(item, flags, quantity), ItCliGetItemName(item, flags)};
}

static const char16_t* NameOrUnknown(u32 text) { return TextEncodeId(text == TextIdNone ? TEXT_UNKNOWN : text); }

ItemTexts ItCliGetPvpItemName(u32 pvpItem, u32 flags) {
    const PvpItem& item = ConstItemPvpGetItem(pvpItem);
    return {WithRarity(NameOrUnknown(item.name), item.flags, flags), Describe(item.modifiers)};
}

void ItCliDescribePvpUpgrade(u32 upgrade, u32 flags, u32 modifierCount, const u32* modifiers, const char16_t** name,
                             const char16_t** description) {
    const PvpUpgrade& record = ConstItemPvpGetMod(upgrade);
    *name = WithRarity(NameOrUnknown(record.name), record.flags, flags);
    *description = Describe({modifiers, modifierCount});
}

const char16_t* ItCliGetMaterialName(u32 material) { return NameOrUnknown(ConstItemGetKind(material).name); }

const char16_t* ItCliFormatGold(u32 amount, bool isShort) {
    const u32 platinum = amount / GOLD_PER_PLATINUM, gold = amount % GOLD_PER_PLATINUM;
    if (!platinum)
        return TextEncodeIdArgs(TEXT_GOLD, {{TextNum1, gold}});
    if (!gold)
        return TextEncodeIdArgs(TEXT_PLATINUM, {{TextNum1, platinum}});
    return TextEncodeIdArgs(isShort ? TEXT_BOTH_SHORT : TEXT_BOTH, {{TextNum1, platinum}, {TextNum2, gold}});
}
