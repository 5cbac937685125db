#include "Ui/Store/StoreCart.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/Store/StoreEntries.h"

#include <algorithm>
#include <bit>
#include <optional>

// The rules for how many of an entry the player may buy, which depend on what the account owns and on the cart.

namespace {

constexpr u64 CONTENT_MASK = 0x3F, FEATURE_EXTRA_SLOT = 0x4000, FEATURE_PREVIEW = 0x10000;
// The campaigns that an entry contains. A campaign in the cart counts like one that the account owns. The first three
// values are GcCampaign1 to GcCampaign3, doubled.
enum Group : u32 { GROUP_FIRST = 2, GROUP_SECOND = 4, GROUP_THIRD = 8, GROUP_EXPANSION = 16, GROUP_CAMPAIGNS = 14,
                   GROUP_ALL = 30 };
constexpr StoreEntryRange SECOND_CAMPAIGN = {7, 12}, FIRST_CAMPAIGN_EXTRAS = {37, 42}, PACKS = {68, STORE_ENTRY_TRIO},
                          LATER_PACKS = {90, STORE_ENTRY_ALL_COSTUMES};

struct Rule {
    u32 first, last;                              // range of entries
    u32 campaigns = 0;
    u64 features = 0;
    u16 product = 0;                              // for the first entry; the product numbers of the others follow
};
constexpr Rule RULES[] = {
    {0, 6, GcCampaign1}, {7, 13, GcCampaign2}, {14, 15, GcCampaign3}, {16, 16, 0, FEATURE_PREVIEW},
    {17, 17, 0, GcExpansion}, {18, 18, GcCampaign1, GcExpansion}, {19, 19, 0, 0, 1}, {27, 27, 0, 0, 15},
    {28, 29, 0, 0, 17},
    {31, 36, GcCampaign1, GcCampaign1Extras}, {37, 42, 0, GcCampaign1Extras}, {43, 48, GcCampaign1, GcCampaign1Extras},
    {49, 53, 0, 0, 28}, {54, 54, 0, 0, 88}, {55, 55, 0, 0, 33}, {56, 56, 0, GcMissions}, {57, 57, 0, 0, 87},
    {58, 59, 0, 0, 91}, {60, 61, 0, 0, 89}, {62, 62, 0, 0, 93}, {63, 63, GcAllCampaigns},
    {64, 64, GcCampaign1, GcExpansion},
    {65, 65, GcCampaign2, GcExpansion}, {66, 66, GcCampaign3, GcExpansion}, {67, 67, GcAllCampaigns, GcExpansion},
    {68, 69, 0, 0, 98}, {70, 79, 0, 0, 101}, {80, 80, 0, 0, 112}, {81, 82, 0, 0, 114}, {83, 83, 0, 0, 117},
    {87, 95, 0, 0, 118}, {96, 99, 0, 0, 129},
};

// A family is three entries in a row: two items, and a pack of both. With `isInBundle`, STORE_ENTRY_ALL_COSTUMES
// contains them, too.
struct Family { u32 first; bool isInBundle; };
constexpr Family FAMILIES[] = {{68, true}, {71, false}, {74, false}, {77, true}, {90, false}, {93, false}, {96, true}};

const Rule* FindRule(u32 entry) {
    const auto found =
        std::ranges::find_if(RULES, [=](const Rule& rule) { return StoreIsInRange(entry, rule.first, rule.last); });
    return found == std::end(RULES) ? nullptr : found;
}

// Returns the campaigns that an entry contains.
u32 GetGroups(u32 entry) {
    const bool isAll = entry == STORE_ENTRY_ALL_CAMPAIGNS || entry == STORE_ENTRY_EVERYTHING;
    u32 groups = 0;
    if (isAll || STORE_FIRST_CAMPAIGN_WITH_EXTRAS.Contains(entry) || entry == STORE_ENTRY_FIRST_AND_EXPANSION ||
        entry == STORE_ENTRY_PAIR)
        groups |= GROUP_FIRST;
    if (isAll || SECOND_CAMPAIGN.Contains(entry) || entry == STORE_ENTRY_PAIR + 1)
        groups |= GROUP_SECOND;
    if (isAll || entry == STORE_ENTRY_THIRD_CAMPAIGN || entry == STORE_ENTRY_PAIR + 2)
        groups |= GROUP_THIRD;
    if (entry == STORE_ENTRY_EXPANSION || entry == STORE_ENTRY_FIRST_AND_EXPANSION ||
        StoreIsInRange(entry, STORE_ENTRY_PAIR, STORE_ENTRY_EVERYTHING))
        groups |= GROUP_EXPANSION;
    return groups;
}

u32 SubtractClamped(u32 value, u32 amount) { return value - std::min(value, amount); }

class PurchaseRules {
public:
    // With `countsOwnLine`, the quantity of this entry that is already in the cart counts, too.
    PurchaseRules(const StoreCart& cart, u32 entry, bool countsOwnLine)
        : m_cart(cart), m_account(cart.account()), m_entry(entry), m_countsOwnLine(countsOwnLine),
          m_content(u32(m_account.content) & CONTENT_MASK), m_maximum(ConstStoreGetItem(entry).maximum) {}

    u32 GetLimit() const {
        const Rule* rule = FindRule(m_entry);
        if (!rule || IsForbidden(*rule))
            return 0;
        if (rule->product && m_entry != STORE_ENTRY_UPGRADE)
            return GetProductLimit();
        return SubtractClamped(m_maximum, GetCartQuantity(m_entry));
    }

    // Returns what the entry requires but the player doesn't have, if anything is missing.
    std::optional<StoreStatus> FindUnmetRequirement() const {
        using enum StoreStatus;
        const auto require = [](bool isMet, StoreStatus requirement) {
            return isMet ? std::nullopt : std::optional(requirement);
        };
        const u32 entry = m_entry;
        if (entry == STORE_ENTRY_EXPANSION || entry == STORE_ENTRY_MISSIONS)
            return require(m_content & GcAllCampaigns || IsGroupInCart(GROUP_CAMPAIGNS), NeedsCampaign);
        if (entry == STORE_ENTRY_UPGRADE)
            return require(m_content & GcAllCampaigns || IsGroupInCart(GROUP_ALL), NeedsCampaign);
        if (entry == STORE_ENTRY_SLOT || entry == STORE_ENTRY_ONE_HERO || STORE_SERVICES.Contains(entry) ||
            PACKS.Contains(entry) || LATER_PACKS.Contains(entry))
            return require(HasAnyCampaign(), NeedsCampaign);
        if (FIRST_CAMPAIGN_EXTRAS.Contains(entry))
            return require(m_content & GcCampaign1, NeedsFirstCampaign);

        // For the remaining entries, the arena in the cart is enough.
        if (GetCartQuantity(STORE_ENTRY_ARENA))
            return {};
        if (entry == STORE_ENTRY_CORE_SKILLS || entry == STORE_ENTRY_ITEMS)
            return require(HasAnyCampaign(), NeedsOther);
        if (entry == STORE_ENTRY_EXPANSION_SKILLS)
            return require(m_account.features & GcExpansionForPvp || IsGroupInCart(GROUP_EXPANSION), NeedsOther);
        if (StoreIsInRange(entry, STORE_ENTRY_SKILLS, STORE_ENTRY_SKILLS + 2)) {
            const u32 campaign = entry - STORE_ENTRY_SKILLS;
            return require(m_content & GcCampaign1ForPvp << campaign || IsGroupInCart(GROUP_FIRST << campaign),
                           NeedsOther);
        }
        return {};
    }

private:
    // Returns true if the player already has the content, or can't use it yet.
    bool IsForbidden(const Rule& rule) const {
        constexpr u16 pairProduct = 0;
        // An entry must not repeat a campaign that the player has or that is in the cart.
        if (rule.campaigns == GcAllCampaigns)
            return std::popcount(m_content & GcAllCampaigns) > 1 || IsGroupInCart(GROUP_CAMPAIGNS);
        if (rule.campaigns & m_content || IsGroupInCart(rule.campaigns * GROUP_FIRST))
            return true;

        // Entries with rules of their own.
        if (STORE_FIRST_CAMPAIGN_WITH_EXTRAS.Contains(m_entry))
            return false;
        if (m_entry == STORE_ENTRY_UPGRADE)
            return !m_content || IsGroupInCart(GROUP_ALL) || GetOwnedCount(m_entry);
        if (StoreIsInRange(m_entry, STORE_ENTRY_PAIR, STORE_ENTRY_PAIR + 2))
            return GetCartQuantity(STORE_ENTRY_EXPANSION) || m_account.count(pairProduct);

        // The other entries must not repeat a feature, and may require something else.
        if (m_account.features & rule.features || FindUnmetRequirement())
            return true;

        // The expansion is also sold together with campaigns.
        if (m_entry == STORE_ENTRY_EXPANSION)
            return GetCartQuantity(STORE_ENTRY_FIRST_AND_EXPANSION) ||
                   IsAnyInCart(STORE_ENTRY_PAIR, STORE_ENTRY_EVERYTHING);
        if (m_entry == STORE_ENTRY_FIRST_AND_EXPANSION)
            return GetCartQuantity(STORE_ENTRY_EXPANSION);
        return STORE_FIRST_CAMPAIGN_WITH_EXTRAS_2.Contains(m_entry) && GetCartQuantity(STORE_ENTRY_FIRST_AND_EXPANSION);
    }

    u32 GetCartQuantity(u32 entry) const { return m_countsOwnLine || entry != m_entry ? m_cart.Quantity(entry) : 0; }
    u32 GetOwnedCount(u32 entry) const {
        const Rule& rule = *FindRule(entry);
        return m_account.count(u16(rule.product + entry - rule.first));
    }
    bool HasEntry(u32 entry) const { return GetOwnedCount(entry) || GetCartQuantity(entry); }
    bool IsAnyInCart(u32 first, u32 last) const {
        return std::ranges::any_of(m_cart.Lines(), [&](const auto& line) {
            return StoreIsInRange(line.entry, first, last) && GetCartQuantity(line.entry);
        });
    }
    bool IsGroupInCart(u32 groups) const {
        return std::ranges::any_of(m_cart.Lines(), [&](const auto& line) {
            return GetGroups(line.entry) & groups && GetCartQuantity(line.entry);
        });
    }
    bool HasAnyCampaign() const { return m_content || IsGroupInCart(GROUP_ALL); }

    // For entries that the server counts as products. Slots and services can be bought several times, the others once.
    u32 GetProductLimit() const {
        const u32 entry = m_entry;
        if (entry == STORE_ENTRY_SLOT || STORE_SERVICES.Contains(entry)) {
            const u32 freeCount = entry == STORE_ENTRY_SLOT ? GetFreeSlotCount() : 0;
            const u32 boughtCount = SubtractClamped(GetOwnedCount(entry), freeCount);
            // The limit is for the whole line in the cart. With m_countsOwnLine, the caller only wants to know whether
            // one more can be added, so the result is 0 for a line that has reached the limit.
            return boughtCount + GetCartQuantity(entry) < m_maximum ? m_maximum - boughtCount : 0;
        }
        if (StoreIsInRange(entry, STORE_ENTRY_ONE_HERO, STORE_ENTRY_ALL_HEROES))
            return HasAnyCampaign() && !HasEntry(STORE_ENTRY_ALL_HEROES) ? GetHeroLimit() : 0;
        return !HasEntry(entry) && !IsAlreadyCovered();
    }

    // Every campaign after the first one comes with two character slots. They don't count as bought.
    u32 GetFreeSlotCount() const {
        const u32 campaignCount =
            u32(std::popcount(m_content & GcAllCampaigns)) + bool(m_account.features & GcExpansion);
        return 2 * SubtractClamped(campaignCount, 1) +
               (m_account.features & FEATURE_EXTRA_SLOT && m_content & GcCampaign3);
    }

    // There is a limited number of heroes, which are sold alone, in packs of three, and all together.
    u32 GetHeroLimit() const {
        constexpr u32 heroCount = 8, packSize = 3;
        const auto getCount = [&](u32 entry) { return GetCartQuantity(entry) + GetOwnedCount(entry); };
        const u32 takenCount = getCount(STORE_ENTRY_ONE_HERO) + packSize * getCount(STORE_ENTRY_THREE_HEROES);
        if (m_entry == STORE_ENTRY_ONE_HERO)
            return takenCount <= heroCount ? SubtractClamped(m_maximum, takenCount) : 0;
        return m_entry == STORE_ENTRY_THREE_HEROES ? SubtractClamped(heroCount / packSize, takenCount / packSize)
                                             : !takenCount;
    }

    // For entries that can only be bought once. Returns true if the player has the same content, or too much of it,
    // through other entries.
    bool IsAlreadyCovered() const {
        const u32 entry = m_entry;
        const auto hasSkills = [&](u32 i) {
            return GetOwnedCount(STORE_ENTRY_SKILL_PACK + i) || GetOwnedCount(STORE_ENTRY_SKILLS + i);
        };
        if (entry == STORE_ENTRY_ARENA)
            return hasSkills(0) && hasSkills(1) && hasSkills(2) && GetOwnedCount(STORE_ENTRY_EXPANSION_SKILLS);
        if (entry == STORE_ENTRY_CORE_SKILLS)
            return GetOwnedCount(STORE_ENTRY_SKILL_PACK) || GetOwnedCount(STORE_ENTRY_SKILL_PACK + 1) ||
                   GetOwnedCount(STORE_ENTRY_SKILL_PACK + 2);
        if (StoreIsInRange(entry, STORE_ENTRY_SKILLS, STORE_ENTRY_SKILLS + 2))
            return GetOwnedCount(STORE_ENTRY_SKILL_PACK + entry - STORE_ENTRY_SKILLS);
        if (StoreIsInRange(entry, STORE_ENTRY_TRIO - 3, STORE_ENTRY_TRIO))
            return entry == STORE_ENTRY_TRIO ? HasEntry(entry - 3) + HasEntry(entry - 2) + HasEntry(entry - 1) > 1
                                             : HasEntry(STORE_ENTRY_TRIO);

        for (const Family& family : FAMILIES)
            if (StoreIsInRange(entry, family.first, family.first + 2))
                return IsFamilyCovered(family);
        return entry == STORE_ENTRY_ALL_COSTUMES && IsBundleCovered();
    }

    // The same for an entry of a family.
    bool IsFamilyCovered(const Family& family) const {
        const u32 pack = family.first + 2;
        if (family.isInBundle && HasEntry(STORE_ENTRY_ALL_COSTUMES))
            return true;
        if (m_entry != pack)
            return HasEntry(pack);
        // A player who has one of the two items can only buy the pack if it is in the bundle.
        const s32 maxOwned = family.isInBundle ? 1 : 0;
        return HasEntry(family.first) + HasEntry(family.first + 1) > maxOwned;
    }

    // The same for STORE_ENTRY_ALL_COSTUMES.
    bool IsBundleCovered() const {
        constexpr u32 maxOwnedItems = 5;
        u32 ownedItems = 0;
        for (const auto& [first, isInBundle] : FAMILIES) {
            if (!isInBundle)
                continue;
            const u32 pack = first + 2;
            if (IsAnyInCart(first, pack))
                return true;
            ownedItems += bool(GetOwnedCount(first)) + bool(GetOwnedCount(first + 1)) + 2 * bool(GetOwnedCount(pack));
        }
        return ownedItems > maxOwnedItems;
    }

    const StoreCart&   m_cart;
    const StoreAccount m_account;
    const u32  m_entry;
    const bool m_countsOwnLine;
    const u32  m_content, m_maximum;
};

}  // namespace

u32 StoreCart::Limit(u32 entry) const { return PurchaseRules(*this, entry, false).GetLimit(); }

StoreStatus StoreCart::Status(u32 entry) const {
    u32 itemCount = 0;
    for (const Line& line : m_lines)
        itemCount += line.quantity;
    if (itemCount >= GcStoreMaxItems)
        return StoreStatus::CartFull;
    const PurchaseRules rules(*this, entry, true);
    return rules.GetLimit() ? StoreStatus::MayAdd : rules.FindUnmetRequirement().value_or(StoreStatus::Refused);
}
