#include "Ui/Store/StoreCart.h"
#include "Net/Conn/GcAccount.h"

#include <algorithm>
#include <bit>

// How much of an entry an account may buy, given what it has and what is in its cart.

namespace {

constexpr u64 CONTENT = 0x3F, SLOT_OF_THIRD = 0x4000, PREVIEW = 0x10000;
// What the cart may hold in place of a campaign that the account has.
enum Group : u32 { GROUP_FIRST = 2, GROUP_SECOND = 4, GROUP_THIRD = 8, GROUP_EXPANSION = 16, GROUP_CAMPAIGNS = 14,
                   GROUP_ALL = 30 };
enum Entry : u32 {
    ENTRY_EXPANSION = 17, ENTRY_FIRST_AND_EXPANSION = 18, ENTRY_SLOT = 19, ENTRY_SKILL_PACK = 27,
    ENTRY_CORE_SKILLS = 49, ENTRY_SKILLS = 50, ENTRY_EXPANSION_SKILLS = 53, ENTRY_ARENA = 54, ENTRY_ITEMS = 55,
    ENTRY_MISSIONS = 56, ENTRY_UPGRADE = 57, ENTRY_PAIR = 64, ENTRY_EVERYTHING = 67, ENTRY_TRIO = 83,
    ENTRY_ONE_HERO = 87, ENTRY_THREE_HEROES = 88, ENTRY_ALL_HEROES = 89, ENTRY_ALL_COSTUMES = 99,
};

struct Rule {
    u32 first, last;                              // entries
    u32 campaigns = 0;
    u64 features = 0;
    u16 product = 0;                              // of the first; the others follow
};
constexpr Rule RULES[] = {
    {0, 6, GcCampaign1}, {7, 13, GcCampaign2}, {14, 15, GcCampaign3}, {16, 16, 0, PREVIEW}, {17, 17, 0, GcExpansion},
    {18, 18, GcCampaign1, GcExpansion}, {19, 19, 0, 0, 1}, {27, 27, 0, 0, 15}, {28, 29, 0, 0, 17},
    {31, 36, GcCampaign1, GcCampaign1Extras}, {37, 42, 0, GcCampaign1Extras}, {43, 48, GcCampaign1, GcCampaign1Extras},
    {49, 53, 0, 0, 28}, {54, 54, 0, 0, 88}, {55, 55, 0, 0, 33}, {56, 56, 0, GcMissions}, {57, 57, 0, 0, 87},
    {58, 59, 0, 0, 91}, {60, 61, 0, 0, 89}, {62, 62, 0, 0, 93}, {63, 63, GcAllCampaigns},
    {64, 64, GcCampaign1, GcExpansion},
    {65, 65, GcCampaign2, GcExpansion}, {66, 66, GcCampaign3, GcExpansion}, {67, 67, GcAllCampaigns, GcExpansion},
    {68, 69, 0, 0, 98}, {70, 79, 0, 0, 101}, {80, 80, 0, 0, 112}, {81, 82, 0, 0, 114}, {83, 83, 0, 0, 117},
    {87, 95, 0, 0, 118}, {96, 99, 0, 0, 129},
};

// Two entries and, as the third, a pack of both.
struct Family { u32 first; bool isInBundle; };
constexpr Family FAMILIES[] = {{68, true}, {71, false}, {74, false}, {77, true}, {90, false}, {93, false}, {96, true}};

const Rule* FindRule(u32 entry) {
    const auto found = std::ranges::find_if(RULES, [=](const Rule& r) { return StoreIsIn(entry, r.first, r.last); });
    return found == std::end(RULES) ? nullptr : found;
}

u32 GroupsOf(u32 e) {
    const bool isAll = e == STORE_ENTRY_ALL_CAMPAIGNS || e == ENTRY_EVERYTHING;
    return (isAll || StoreIsIn(e, 31, 36) || e == ENTRY_FIRST_AND_EXPANSION || e == ENTRY_PAIR ? GROUP_FIRST : 0u) |
           (isAll || StoreIsIn(e, 7, 12) || e == ENTRY_PAIR + 1 ? GROUP_SECOND : 0u) |
           (isAll || e == 14 || e == ENTRY_PAIR + 2 ? GROUP_THIRD : 0u) |
           (StoreIsIn(e, 17, 18) || StoreIsIn(e, ENTRY_PAIR, ENTRY_EVERYTHING) ? GROUP_EXPANSION : 0u);
}

u32 Less(u32 from, u32 amount) { return from - std::min(from, amount); }

class Judge {
public:
    // Without counting, the entry's own line is left out.
    Judge(const StoreCart& cart, u32 entry, bool counts)
        : m_cart(cart), m_account(cart.account()), m_entry(entry), m_counts(counts),
          m_content(u32(m_account.content) & CONTENT), m_most(ConstStoreGetItem(entry).maximum) {}

    u32 Limit() const {
        const Rule* rule = FindRule(m_entry);
        if (!rule)
            return 0;
        const u32 room = Less(m_most, Held(m_entry));
        if (rule->campaigns == GcAllCampaigns)
            return std::popcount(m_content & GcAllCampaigns) > 1 || Holds(GROUP_CAMPAIGNS) ? 0 : room;
        if (Holds(rule->campaigns * GROUP_FIRST) || rule->campaigns & m_content)
            return 0;
        if (StoreIsIn(m_entry, 31, 36))
            return room;
        if (m_entry == ENTRY_UPGRADE)
            return !m_content || Holds(GROUP_ALL) || Owned(m_entry) ? 0 : room;
        if (StoreIsIn(m_entry, ENTRY_PAIR, ENTRY_PAIR + 2))
            return Held(ENTRY_EXPANSION) || m_account.count(0) ? 0 : room;
        if (m_account.features & rule->features || Unmet() != StoreStatus::Refused)
            return 0;
        if (rule->product)
            return ProductLimit();
        if (m_entry == ENTRY_EXPANSION)
            return Held(ENTRY_FIRST_AND_EXPANSION) || HeldAny(ENTRY_PAIR, ENTRY_EVERYTHING) ? 0 : room;
        if (m_entry == ENTRY_FIRST_AND_EXPANSION)
            return Held(ENTRY_EXPANSION) ? 0 : room;
        return StoreIsIn(m_entry, 43, 48) && Held(ENTRY_FIRST_AND_EXPANSION) ? 0 : room;
    }

    // What the entry builds on and the account lacks; Refused: nothing.
    StoreStatus Unmet() const {
        using enum StoreStatus;
        const u32 e = m_entry;
        if (e == ENTRY_EXPANSION || e == ENTRY_MISSIONS || e == ENTRY_UPGRADE)
            return m_content & GcAllCampaigns || Holds(e == ENTRY_UPGRADE ? GROUP_ALL : GROUP_CAMPAIGNS)
                       ? Refused
                       : NeedsCampaign;
        if (e == ENTRY_SLOT || StoreIsIn(e, 58, 62) || StoreIsIn(e, 68, ENTRY_TRIO) || e == ENTRY_ONE_HERO ||
            StoreIsIn(e, 90, ENTRY_ALL_COSTUMES))
            return HasAnything() ? Refused : NeedsCampaign;
        if (StoreIsIn(e, 37, 42))
            return m_content & GcCampaign1 ? Refused : NeedsFirstCampaign;
        bool isMet = true;
        if (e == ENTRY_CORE_SKILLS || e == ENTRY_ITEMS)
            isMet = HasAnything();
        else if (e == ENTRY_EXPANSION_SKILLS)
            isMet = m_account.features & GcExpansionForPvp || Holds(GROUP_EXPANSION);
        else if (StoreIsIn(e, ENTRY_SKILLS, ENTRY_SKILLS + 2))
            isMet = m_content & GcCampaign1ForPvp << (e - ENTRY_SKILLS) || Holds(GROUP_FIRST << (e - ENTRY_SKILLS));
        return isMet || Held(ENTRY_ARENA) ? Refused : NeedsOther;
    }

private:
    u32 Held(u32 entry) const { return m_counts || entry != m_entry ? m_cart.Quantity(entry) : 0; }
    u32 Owned(u32 entry) const {
        const Rule& rule = *FindRule(entry);
        return m_account.count(u16(rule.product + entry - rule.first));
    }
    bool Has(u32 entry) const { return Owned(entry) || Held(entry); }
    bool HeldAny(u32 first, u32 last) const {
        return std::ranges::any_of(m_cart.Lines(), [&](const auto& l) {
            return StoreIsIn(l.entry, first, last) && Held(l.entry);
        });
    }
    bool Holds(u32 groups) const {
        return std::ranges::any_of(m_cart.Lines(), [&](const auto& l) {
            return GroupsOf(l.entry) & groups && Held(l.entry);
        });
    }
    bool HasAnything() const { return m_content || Holds(GROUP_ALL); }

    u32 ProductLimit() const {
        const u32 e = m_entry;
        if (e == ENTRY_SLOT || StoreIsIn(e, 58, 62)) {
            const u32 used = e == ENTRY_SLOT ? Less(Owned(e), FreeSlots()) : Owned(e);
            return used + Held(e) < m_most ? m_most - used : 0;
        }
        if (StoreIsIn(e, ENTRY_ONE_HERO, ENTRY_ALL_HEROES))
            return HasAnything() && !Has(ENTRY_ALL_HEROES) ? HeroLimit() : 0;
        return !Has(e) && !IsCovered();
    }

    u32 FreeSlots() const {
        const u32 games = u32(std::popcount(m_content & GcAllCampaigns)) + bool(m_account.features & GcExpansion);
        return 2 * Less(games, 1) + (m_account.features & SLOT_OF_THIRD && m_content & GcCampaign3);
    }

    u32 HeroLimit() const {
        constexpr u32 heroes = 8, pack = 3;
        const auto count = [&](u32 entry) { return Held(entry) + Owned(entry); };
        const u32 taken = count(ENTRY_ONE_HERO) + pack * count(ENTRY_THREE_HEROES);
        if (m_entry == ENTRY_ONE_HERO)
            return taken <= heroes ? Less(m_most, taken) : 0;
        return m_entry == ENTRY_THREE_HEROES ? Less(heroes / pack, taken / pack) : !taken;
    }

    // Of what is bought once: the account has too much of it by other ways.
    bool IsCovered() const {
        const u32 e = m_entry;
        const auto hasSkills = [&](u32 i) { return Owned(ENTRY_SKILL_PACK + i) || Owned(ENTRY_SKILLS + i); };
        if (e == ENTRY_ARENA)
            return hasSkills(0) && hasSkills(1) && hasSkills(2) && Owned(ENTRY_EXPANSION_SKILLS);
        if (e == ENTRY_CORE_SKILLS)
            return Owned(ENTRY_SKILL_PACK) || Owned(ENTRY_SKILL_PACK + 1) || Owned(ENTRY_SKILL_PACK + 2);
        if (StoreIsIn(e, ENTRY_SKILLS, ENTRY_SKILLS + 2))
            return Owned(ENTRY_SKILL_PACK + e - ENTRY_SKILLS);
        if (StoreIsIn(e, ENTRY_TRIO - 3, ENTRY_TRIO))
            return e == ENTRY_TRIO ? Has(e - 3) + Has(e - 2) + Has(e - 1) > 1 : Has(ENTRY_TRIO);

        constexpr u32 mostOwnedOfBundle = 5;
        u32 ownedOfBundle = 0;
        for (const auto& [first, isInBundle] : FAMILIES) {
            const u32 pack = first + 2;
            if (StoreIsIn(e, first, pack)) {
                if (isInBundle && Has(ENTRY_ALL_COSTUMES))
                    return true;
                return e != pack ? Has(pack) : Has(first) + Has(first + 1) > isInBundle;
            }
            if (e == ENTRY_ALL_COSTUMES && isInBundle) {
                if (HeldAny(first, pack))
                    return true;
                ownedOfBundle += bool(Owned(first)) + bool(Owned(first + 1)) + 2 * bool(Owned(pack));
            }
        }
        return ownedOfBundle > mostOwnedOfBundle;
    }

    const StoreCart&   m_cart;
    const StoreAccount m_account;
    const u32  m_entry;
    const bool m_counts;
    const u32  m_content, m_most;
};

}  // namespace

u32 StoreCart::Limit(u32 entry) const { return Judge(*this, entry, false).Limit(); }

StoreStatus StoreCart::Status(u32 entry) const {
    u32 pieces = 0;
    for (const Line& line : m_lines)
        pieces += line.quantity;
    if (pieces >= GcStoreMaxItems)
        return StoreStatus::CartFull;
    const Judge judge(*this, entry, true);
    return judge.Limit() ? StoreStatus::MayAdd : judge.Unmet();
}
