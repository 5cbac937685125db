#include "Ui/Pregame/UiChOrder.h"
#include "Base/rtl/Str.h"
#include "Ui/Pregame/UiChSummary.h"

#include <algorithm>

namespace {

constexpr u32 MOST_SLOTS = 255;

// A place for each character: its stored one unless that is taken or gone, else the first free one.
std::u16string Mend(std::u16string order, size_t characters, size_t slots) {
    order.resize(characters);
    std::vector<bool> isTaken(std::max(slots, characters) + 1);
    for (char16_t& place : order)
        if (place >= isTaken.size() || isTaken[place])
            place = 0;
        else
            isTaken[place] = true;
    char16_t free = 1;
    for (char16_t& place : order) {
        if (place)
            continue;
        while (isTaken[free])
            ++free;
        place = free++;
    }
    return order;
}

size_t Rank(std::span<const GcCharacterRecord> byName, const char16_t* name) {
    return size_t(std::ranges::count_if(byName, [=](const auto& other) { return StrCompareNW(other.name, name) < 0; }));
}

}  // namespace

std::vector<GcCharacterRecord> UiChListCharacters() {
    std::vector<GcCharacterRecord> characters;
    GcCharacterRecord character;
    for (u32 i = 0; characters.size() < MOST_SLOTS && GcGetCharacter(i, &character); ++i)
        if (!character.state && *character.name)
            characters.push_back(character);
    std::ranges::sort(characters, [](const auto& a, const auto& b) { return StrCompareNW(a.name, b.name) < 0; });
    return characters;
}

u32 UiChCountSlots() {
    constexpr u32 free = 2, product = 1;
    return std::min(GcGetAccountCount(product) + free, MOST_SLOTS);
}

u32 UiChCountRenames() {
    constexpr u32 product = 89;
    return GcGetAccountCount(product) - std::min(GcGetLoginValueE(), GcGetAccountCount(product));
}

std::vector<GcCharacterRecord> UiChArrange(std::vector<GcCharacterRecord> byName, u32 slots, u32 sort,
                                           std::u16string& order) {
    std::vector<GcCharacterRecord> arranged(std::max<size_t>(slots, byName.size()));
    if (sort == UI_CH_SORT_KIND)
        std::ranges::stable_sort(byName, {}, [](const GcCharacterRecord& character) {
            const auto summary = UiChSummaryDecode(character);
            return !summary ? 2 : summary->isPvp ? 0 : 1;
        });
    if (sort == UI_CH_SORT_KIND || sort == UI_CH_SORT_NAME) {
        std::ranges::copy(byName, arranged.begin());
        return arranged;
    }
    order = Mend(order, byName.size(), slots);
    for (size_t i = 0; i < byName.size(); ++i)
        arranged[order[i] - 1] = byName[i];
    return arranged;
}

void UiChOrderInsert(std::span<const GcCharacterRecord> byName, const char16_t* name, u32 slot, std::u16string& order) {
    order = Mend(order, byName.size(), MOST_SLOTS);
    const char16_t place = char16_t(slot + 1);    // may be taken while another order is shown
    order.insert(Rank(byName, name), 1, order.find(place) == order.npos ? place : 0);
    order = Mend(order, order.size(), MOST_SLOTS);
}

u32 UiChOrderRemove(std::span<const GcCharacterRecord> byName, const char16_t* name, std::u16string& order) {
    order = Mend(order, byName.size() + 1, MOST_SLOTS);
    const size_t rank = Rank(byName, name);
    const u32 slot = order[rank] - 1u;
    order.erase(rank, 1);
    return slot;
}
