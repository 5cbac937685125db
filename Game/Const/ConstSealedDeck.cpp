#include "Game/Const/ConstSealedDeck.h"

#include "Base/rtl/Random.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {

constexpr u32 PROFESSIONS = 10;
constexpr u32 COMMON_SKILLS[] = {0, 2};

struct Pools {
    std::vector<u32> core, elite;
    std::vector<u32> requiredA, requiredB;
    std::vector<u32> fixed;
};

std::vector<u32> List(size_t size, std::vector<u32> known = {}) {
    known.resize(size);
    return known;
}

const Pools& GetPools(u32 profession) {
    static const std::array<Pools, PROFESSIONS> pools = {{
#include "Game/Const/Data/SealedDecks.txt"
    }};
    return pools[profession - 1];
}

u32 TakeOne(CRandomLcg& random, std::vector<u32>& candidates) {
    const auto taken = candidates.begin() + random.NextU32() % candidates.size();
    const u32 skill = *taken;
    candidates.erase(taken);
    return skill;
}

// Every profession has two seeds of its own, so that drawing for one of them or for all gives the same skills.
class Deck {
public:
    explicit Deck(u32 seed) {
        CRandomLcg random(seed);
        for (u32 profession : ORDER)
            m_coreSeeds[profession] = random.NextU32();
        for (u32 profession : ORDER)
            m_eliteSeeds[profession] = random.NextU32();
    }

    void DrawCore(TArray<u32>& skills, u32 profession, u32 size) const {
        const Pools& pools = GetPools(profession);
        CRandomLcg random(m_coreSeeds[profession]);
        u32 count = ConstSealedDeckCoreCount(size, profession);
        skills.AddMany(pools.fixed);
        count -= std::min(count, u32(pools.fixed.size()));

        std::vector<u32> candidates;
        for (std::vector<u32> required : {pools.requiredA, pools.requiredB}) {
            if (required.empty() || count == 0)
                continue;
            skills.Add(TakeOne(random, required));
            --count;
            candidates.insert(candidates.end(), required.begin(), required.end());
        }
        candidates.insert(candidates.end(), pools.core.begin(), pools.core.end());
        for (; count > 0 && !candidates.empty(); --count)
            skills.Add(TakeOne(random, candidates));
    }

    void DrawElites(TArray<u32>& skills, u32 profession, u32 size) const {
        CRandomLcg random(m_eliteSeeds[profession]);
        std::vector<u32> candidates = GetPools(profession).elite;
        for (u32 count = ConstSealedDeckEliteCount(size, profession); count > 0 && !candidates.empty(); --count)
            skills.Add(TakeOne(random, candidates));
    }

    static constexpr u32 ORDER[PROFESSIONS] = {7, 5, 4, 6, 3, 1, 2, 10, 8, 9};

private:
    u32 m_coreSeeds[PROFESSIONS + 1] = {}, m_eliteSeeds[PROFESSIONS + 1] = {};
};

}  // namespace

bool ConstSealedDeckIsSealedMap(u32 map) { return map == 796 || (map >= 823 && map <= 836); }
bool ConstSealedDeckIsFreeMap(u32 map) { return map >= 721 && map <= 725; }

u32 ConstSealedDeckEliteCount(u32 size, u32 profession) {
    static constexpr u32 usual[PROFESSIONS] = {3, 4, 4, 5, 5, 5, 3, 4, 3, 3};
    ASSERT(profession >= 1 && profession <= PROFESSIONS);
    return size == SEALED_DECK_SIZE ? usual[profession - 1] : size / 4;
}

u32 ConstSealedDeckCoreCount(u32 size, u32 profession) {
    static constexpr u32 usual[PROFESSIONS] = {17, 19, 16, 20, 20, 20, 17, 16, 17, 17};
    ASSERT(profession >= 1 && profession <= PROFESSIONS);
    return size == SEALED_DECK_SIZE ? usual[profession - 1] : size - size / 4;
}

void ConstSealedDeckGenerate(TArray<u32>& skills, u32 seed, u32 size, u32 profession, bool skipElites) {
    if (seed == 0)
        return;
    const Deck deck(seed);
    for (u32 drawn : Deck::ORDER) {
        if (profession != drawn && profession != SEALED_ALL_PROFESSIONS)
            continue;
        deck.DrawCore(skills, drawn, size);
        if (!skipElites)
            deck.DrawElites(skills, drawn, size);
    }
    if (profession == 0 || profession == SEALED_ALL_PROFESSIONS)
        skills.AddMany(COMMON_SKILLS);
}

bool ConstSealedDeckContains(u32 skill, u32 seed, u32 profession, bool isElite) {
    if (seed == 0)
        return true;
    if (profession == 0)
        return std::ranges::find(COMMON_SKILLS, skill) != std::end(COMMON_SKILLS);
    ASSERT(profession <= PROFESSIONS);
    TArray<u32> skills;
    if (isElite)
        Deck(seed).DrawElites(skills, profession, SEALED_DECK_SIZE);
    else
        Deck(seed).DrawCore(skills, profession, SEALED_DECK_SIZE);
    return std::ranges::find(skills, skill) != skills.end();
}
