/*
 * Returns entries of the item tables by number. Books take an extra step, because their rows and
 * their filled pages come from separate lists, which Books joins once, on the first call of
 * ConstItemGetBook. Modifiers are searched in order instead of indexed, and preview items fold
 * campaign, piece and profession into one row number.
 */
#include "Game/Const/ConstItem.h"

#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstTable.h"

#include <algorithm>
#include <vector>

namespace {

// The books and their pages. BookPages.txt only has the pages with an image or an item. The others are empty.
class Books {
public:
    // Kinds without a row keep the default record, whose kind is BOOK_KINDS.
    Books() {
        struct Row {
            u32 kind, layout, flags, pages;
            u32 description = TextIdNone;
            u32 coverFile = 0;
        };
        static constexpr Row rows[] = {
#include "Game/Const/Data/Books.txt"
        };
        static constexpr struct { u32 kind; BookPage page; } filledPages[] = {
#include "Game/Const/Data/BookPages.txt"
        };
        constexpr u32 noItem = ~0u;
        for (const Row& row : rows) {
            std::vector<BookPage>& pages = m_pages[row.kind];
            for (u32 i = 0; i < row.pages; ++i)
                pages.push_back({noItem, i, 0, 0});         // an empty page
            // The index of a filled page must be below its book's page count, since the vector
            // isn't grown here.
            for (const auto& filled : filledPages) {
                if (filled.kind == row.kind)
                    pages[filled.page.index] = filled.page;
            }
            // The record only views the pages, so it is made after the last push_back, which could
            // move them. A copy of Books would still view the original's pages.
            m_records[row.kind] = {row.kind, row.layout, row.flags, row.description, row.coverFile, pages};
        }
    }
    const BookRecord& operator[](u32 kind) const {
        ASSERT(kind < BOOK_KINDS);
        return m_records[kind];
    }

private:
    std::vector<BookPage> m_pages[BOOK_KINDS];
    BookRecord m_records[BOOK_KINDS];
};

}  // namespace

const BookRecord& ConstItemGetBook(u32 kind) {
    static const Books books;
    return books[kind];
}

const ItemKind& ConstItemGetKind(u32 kind) {
    static const ConstTable<ItemKind, ITEM_KINDS> kinds{
#include "Game/Const/Data/ItemKinds.txt"
    };
    return kinds[kind];
}

const CraftEntry& ConstItemGetCraftEntry(u32 entry) {
    static const ConstTable<CraftEntry, CRAFT_ENTRIES> entries{
#include "Game/Const/Data/CraftEntries.txt"
    };
    return entries[entry];
}

u32 ConstItemGetNamePartA(u32 index) {
    static const ConstTable<ConstTextId, ITEM_NAME_PARTS_A> parts{
#include "Game/Const/Data/ItemNamePartsA.txt"
    };
    return parts[index].text;
}

u32 ConstItemGetNamePartB(u32 index) {
    static const ConstTable<ConstTextId, ITEM_NAME_PARTS_B> parts{
#include "Game/Const/Data/ItemNamePartsB.txt"
    };
    return parts[index].text;
}

u32 ConstItemGetDyeColorName(u32 color) {
    // With the size fixed, a new dye colour without a name here would silently get text id 0.
    static constexpr u32 names[DYE_COLORS] = {2156, 2157, 2158, 2159,  2160,  2161, 2162,
                                              2163, 2164, 2165, 2166, 53231, 53649, 92318};
    ASSERT(color < DYE_COLORS);
    return names[color];
}

const ItemModifier* ConstItemFindModifier(u32 modifier, u32 value) {
    using enum ItemModifierReference;
    static constexpr ItemModifier modifiers[] = {
#include "Game/Const/Data/ItemModifiers.txt"
    };
    // The first match wins, so a row for a specific value must come before the ITEM_MODIFIER_ANY
    // row of the same modifier.
    const auto found = std::ranges::find_if(modifiers, [=](const ItemModifier& entry) {
        return entry.modifier == modifier && (entry.value == value || entry.value == ITEM_MODIFIER_ANY);
    });
    return found == std::end(modifiers) ? nullptr : found;
}

// Returns the item that the preview of a character wears, for example while the character is created.
PreviewItem ConstItemGetPreviewValue(u32 campaign, u32 profession, u32 piece) {
    constexpr u32 campaigns = 5, pieces = 6;
    // The data file also calls this function.
    const auto GetRow = [](u32 campaign, u32 profession, u32 piece) {
        // Campaigns count from 1, the rest from 0. Campaign 2, piece 4, profession 3 is row 10 *
        // PROFESSION_COUNT + 3.
        return ((campaign - 1) * pieces + piece) * PROFESSION_COUNT + profession;
    };
    static const ConstTable<PreviewItem, campaigns * pieces * PROFESSION_COUNT> items{
#include "Game/Const/Data/PreviewItems.txt"
    };
    // Each part is checked by itself, because a bad one can still give a valid row: piece 6 of
    // campaign 1 would be piece 0 of campaign 2.
    ASSERT(campaign >= 1 && campaign <= campaigns && profession < PROFESSION_COUNT && piece < pieces);
    return items[GetRow(campaign, profession, piece)];
}
