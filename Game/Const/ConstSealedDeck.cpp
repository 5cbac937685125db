#include "Game/Const/ConstSealedDeck.h"

#include "Base/rtl/Random.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {

constexpr u32 PLAYABLE_PROFESSIONS = 10;
constexpr u32 COMMON_SKILLS[] = {0, 2};

// The skills that a profession's deck is drawn from.
struct Pools {
    std::vector<u32> core, elite;
    std::vector<u32> requiredA, requiredB;              // one skill of each is always in the deck
    std::vector<u32> fixed;                             // always in the deck
};

// Returns a pool with the skills that exist so far. The other entries are 0, because the size of the pool influences
// which skills are drawn from it.
std::vector<u32> MakePool(size_t size, std::vector<u32> skills = {}) {
    skills.resize(size);
    return skills;
}

const Pools& GetPools(u32 profession) {
    static const std::array<Pools, PLAYABLE_PROFESSIONS> pools = {{
#include "Game/Const/Data/SealedDecks.txt"
    }};
    return pools[profession - 1];
}

// Removes a random skill from the candidates and returns it.
u32 DrawSkill(CRandomLcg& random, std::vector<u32>& candidates) {
    const auto drawn = candidates.begin() + random.NextU32() % candidates.size();
    const u32 skill = *drawn;
    candidates.erase(drawn);
    return skill;
}

// Each profession has two seeds of its own, so its skills are the same whether they are drawn alone or with those of
// all professions.
class Deck {
public:
    explicit Deck(u32 seed) {
        CRandomLcg random(seed);
        for (u32 profession : ORDER)
            m_coreSeeds[profession] = random.NextU32();
        for (u32 profession : ORDER)
            m_eliteSeeds[profession] = random.NextU32();
    }

    // Appends the profession's skills that aren't elite: the fixed ones, one of each required pool, and then any
    // others.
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
            skills.Add(DrawSkill(random, required));        // also removes the skill from `required`
            --count;
            // The remaining skills of the pool can still be drawn below.
            candidates.insert(candidates.end(), required.begin(), required.end());
        }
        candidates.insert(candidates.end(), pools.core.begin(), pools.core.end());
        for (; count > 0 && !candidates.empty(); --count)
            skills.Add(DrawSkill(random, candidates));
    }

    void DrawElites(TArray<u32>& skills, u32 profession, u32 size) const {
        CRandomLcg random(m_eliteSeeds[profession]);
        std::vector<u32> candidates = GetPools(profession).elite;
        for (u32 count = ConstSealedDeckEliteCount(size, profession); count > 0 && !candidates.empty(); --count)
            skills.Add(DrawSkill(random, candidates));
    }

    // The order in which the professions get their skills. Changing it changes all decks.
    static constexpr u32 ORDER[PLAYABLE_PROFESSIONS] = {7, 5, 4, 6, 3, 1, 2, 10, 8, 9};

private:
    u32 m_coreSeeds[PLAYABLE_PROFESSIONS + 1] = {}, m_eliteSeeds[PLAYABLE_PROFESSIONS + 1] = {};
};

}  // namespace

bool ConstSealedDeckIsSealedMap(u32 map) { return map == 796 || (map >= 823 && map <= 836); }
bool ConstSealedDeckIsFreeMap(u32 map) { return map >= 721 && map <= 725; }

u32 ConstSealedDeckEliteCount(u32 size, u32 profession) {
    static constexpr u32 standardCounts[PLAYABLE_PROFESSIONS] = {3, 4, 4, 5, 5, 5, 3, 4, 3, 3};
    ASSERT(profession >= 1 && profession <= PLAYABLE_PROFESSIONS);
    return size == SEALED_DECK_SIZE ? standardCounts[profession - 1] : size / 4;
}

u32 ConstSealedDeckCoreCount(u32 size, u32 profession) {
    static constexpr u32 standardCounts[PLAYABLE_PROFESSIONS] = {17, 19, 16, 20, 20, 20, 17, 16, 17, 17};
    ASSERT(profession >= 1 && profession <= PLAYABLE_PROFESSIONS);
    return size == SEALED_DECK_SIZE ? standardCounts[profession - 1] : size - size / 4;
}

void ConstSealedDeckGenerate(TArray<u32>& skills, u32 seed, u32 size, u32 profession, bool skipElites) {
    if (seed == 0)
        return;
    const Deck deck(seed);
    for (u32 drawnProfession : Deck::ORDER) {
        if (profession != drawnProfession && profession != SEALED_ALL_PROFESSIONS)
            continue;
        deck.DrawCore(skills, drawnProfession, size);
        if (!skipElites)
            deck.DrawElites(skills, drawnProfession, size);
    }
    if (profession == 0 || profession == SEALED_ALL_PROFESSIONS)
        skills.AddMany(COMMON_SKILLS);
}

// A seed of 0 means that there is no sealed deck, so all skills can be used.
bool ConstSealedDeckContains(u32 skill, u32 seed, u32 profession, bool isElite) {
    if (seed == 0)
        return true;
    if (profession == 0)
        return std::ranges::find(COMMON_SKILLS, skill) != std::end(COMMON_SKILLS);
    ASSERT(profession <= PLAYABLE_PROFESSIONS);
    TArray<u32> skills;
    if (isElite)
        Deck(seed).DrawElites(skills, profession, SEALED_DECK_SIZE);
    else
        Deck(seed).DrawCore(skills, profession, SEALED_DECK_SIZE);
    return std::ranges::find(skills, skill) != skills.end();
}
