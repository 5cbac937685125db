#include "Ui/Pregame/UiChOrder.h"
#include "Base/rtl/Str.h"
#include "Ui/Pregame/UiChSummary.h"

#include <algorithm>

namespace {

constexpr u32 MAX_SLOTS = 255;

// Corrects an order, so that each character has a slot of its own. If the stored slot is taken or doesn't exist, the
// character gets the first free one. The values are slot numbers from 1; 0 means none.
std::u16string CorrectOrder(std::u16string order, size_t characterCount, size_t slotCount) {
    order.resize(characterCount);
    std::vector<bool> isTaken(std::max(slotCount, characterCount) + 1);
    for (char16_t& slotNumber : order) {
        const bool isValid = slotNumber && slotNumber < isTaken.size() && !isTaken[slotNumber];
        if (isValid)
            isTaken[slotNumber] = true;
        else
            slotNumber = 0;
    }
    char16_t freeNumber = 1;
    for (char16_t& slotNumber : order) {
        if (slotNumber)
            continue;
        while (isTaken[freeNumber])
            ++freeNumber;
        slotNumber = freeNumber++;
    }
    return order;
}

// Returns the number of characters whose names come before this one.
size_t GetNameRank(std::span<const GcCharacterRecord> characters, const char16_t* name) {
    return size_t(
        std::ranges::count_if(characters, [=](const auto& other) { return StrCompareNW(other.name, name) < 0; }));
}

}  // namespace

std::vector<GcCharacterRecord> UiChListCharacters() {
    std::vector<GcCharacterRecord> characters;
    GcCharacterRecord character;
    for (u32 i = 0; characters.size() < MAX_SLOTS && GcGetCharacter(i, &character); ++i)
        if (!character.state && *character.name)
            characters.push_back(character);
    std::ranges::sort(characters, [](const auto& a, const auto& b) { return StrCompareNW(a.name, b.name) < 0; });
    return characters;
}

u32 UiChCountSlots() {
    constexpr u32 freeSlots = 2, slotProduct = 1;
    return std::min(GcGetAccountCount(slotProduct) + freeSlots, MAX_SLOTS);
}

u32 UiChCountRenames() {
    constexpr u32 renameProduct = 89;
    return GcGetAccountCount(renameProduct) - std::min(GcGetLoginValueE(), GcGetAccountCount(renameProduct));
}

// Returns the characters in the order in which they are displayed. Free slots have an empty record.
std::vector<GcCharacterRecord> UiChArrange(std::vector<GcCharacterRecord> sortedByName, u32 slotCount, u32 sort,
                                           std::u16string& order) {
    std::vector<GcCharacterRecord> arranged(std::max<size_t>(slotCount, sortedByName.size()));
    if (sort == UI_CH_SORT_TYPE)
        std::ranges::stable_sort(sortedByName, {}, [](const GcCharacterRecord& character) {
            enum { PVP, ROLEPLAY, UNKNOWN };
            const auto summary = UiChSummaryDecode(character);
            if (!summary)
                return UNKNOWN;
            return summary->isPvp ? PVP : ROLEPLAY;
        });
    if (sort == UI_CH_SORT_TYPE || sort == UI_CH_SORT_NAME) {
        std::ranges::copy(sortedByName, arranged.begin());
        return arranged;
    }
    order = CorrectOrder(order, sortedByName.size(), slotCount);
    for (size_t i = 0; i < sortedByName.size(); ++i)
        arranged[order[i] - 1] = sortedByName[i];
    return arranged;
}

void UiChOrderInsert(std::span<const GcCharacterRecord> others, const char16_t* name, u32 slot, std::u16string& order) {
    order = CorrectOrder(order, others.size(), MAX_SLOTS);
    const char16_t slotNumber = char16_t(slot + 1);       // may be taken if another order is displayed
    order.insert(GetNameRank(others, name), 1, order.find(slotNumber) == order.npos ? slotNumber : 0);
    order = CorrectOrder(order, order.size(), MAX_SLOTS);
}

u32 UiChOrderRemove(std::span<const GcCharacterRecord> others, const char16_t* name, std::u16string& order) {
    order = CorrectOrder(order, others.size() + 1, MAX_SLOTS);
    const size_t rank = GetNameRank(others, name);
    const u32 slot = order[rank] - 1u;
    order.erase(rank, 1);
    return slot;
}
