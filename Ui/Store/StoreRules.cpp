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
constexpr StoreEntryRange SECOND_CAMPAIGN = {7, 12};
constexpr StoreEntryRange PACKS = {68, STORE_ENTRY_TRIO}, LATER_PACKS = {90, STORE_ENTRY_ALL_COSTUMES};
constexpr StoreEntryRange PAIRS = {STORE_ENTRY_PAIR, STORE_ENTRY_THIRD_PAIR};
constexpr StoreEntryRange HEROES = {STORE_ENTRY_ONE_HERO, STORE_ENTRY_ALL_HEROES};

constexpr struct { StoreEntryRange entries; u32 groups; } ENTRY_GROUPS[] = {
    {SECOND_CAMPAIGN, GROUP_SECOND},
    {{STORE_ENTRY_THIRD_CAMPAIGN, STORE_ENTRY_THIRD_CAMPAIGN}, GROUP_THIRD},
    {{STORE_ENTRY_EXPANSION, STORE_ENTRY_EXPANSION}, GROUP_EXPANSION},
    {{STORE_ENTRY_FIRST_AND_EXPANSION, STORE_ENTRY_FIRST_AND_EXPANSION}, GROUP_FIRST | GROUP_EXPANSION},
    {STORE_FIRST_CAMPAIGN_WITH_EXTRAS, GROUP_FIRST},
    {{STORE_ENTRY_ALL_CAMPAIGNS, STORE_ENTRY_ALL_CAMPAIGNS}, GROUP_CAMPAIGNS},
    {{STORE_ENTRY_PAIR, STORE_ENTRY_PAIR}, GROUP_FIRST | GROUP_EXPANSION},
    {{STORE_ENTRY_SECOND_PAIR, STORE_ENTRY_SECOND_PAIR}, GROUP_SECOND | GROUP_EXPANSION},
    {{STORE_ENTRY_THIRD_PAIR, STORE_ENTRY_THIRD_PAIR}, GROUP_THIRD | GROUP_EXPANSION},
    {{STORE_ENTRY_EVERYTHING, STORE_ENTRY_EVERYTHING}, GROUP_ALL},
};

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
    for (const auto& [entries, groups] : ENTRY_GROUPS)
        if (entries.Contains(entry))
            return groups;
    return 0;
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
        if (!HasRequiredCampaign())
            return StoreStatus::NeedsCampaign;
        if (STORE_FIRST_CAMPAIGN_EXTRAS.Contains(m_entry) && !(m_content & GcCampaign1))
            return StoreStatus::NeedsFirstCampaign;
        if (!HasRequiredPvpContent())
            return StoreStatus::NeedsOther;
        return {};
    }

private:
    // Returns false if the entry needs a campaign that the player neither owns nor has in the cart.
    bool HasRequiredCampaign() const {
        const bool ownsFullCampaign = m_content & GcAllCampaigns;
        switch (m_entry) {
        case STORE_ENTRY_EXPANSION:
        case STORE_ENTRY_MISSIONS: return ownsFullCampaign || IsGroupInCart(GROUP_CAMPAIGNS);
        case STORE_ENTRY_UPGRADE: return ownsFullCampaign || IsGroupInCart(GROUP_ALL);
        case STORE_ENTRY_SLOT:
        case STORE_ENTRY_ONE_HERO: return HasAnyCampaign();
        }
        const bool needsAnyCampaign =
            STORE_SERVICES.Contains(m_entry) || PACKS.Contains(m_entry) || LATER_PACKS.Contains(m_entry);
        return !needsAnyCampaign || HasAnyCampaign();
    }

    // Skills and items for PvP are only useful with the PvP part of their campaign, or with the arena.
    bool HasRequiredPvpContent() const {
        if (GetCartQuantity(STORE_ENTRY_ARENA))
            return true;
        switch (m_entry) {
        case STORE_ENTRY_CORE_SKILLS:
        case STORE_ENTRY_ITEMS: return HasAnyCampaign();
        case STORE_ENTRY_SKILLS: return m_content & GcCampaign1ForPvp || IsGroupInCart(GROUP_FIRST);
        case STORE_ENTRY_SECOND_SKILLS: return m_content & GcCampaign1ForPvp << 1 || IsGroupInCart(GROUP_SECOND);
        case STORE_ENTRY_THIRD_SKILLS: return m_content & GcCampaign1ForPvp << 2 || IsGroupInCart(GROUP_THIRD);
        case STORE_ENTRY_EXPANSION_SKILLS:
            return m_account.features & GcExpansionForPvp || IsGroupInCart(GROUP_EXPANSION);
        default: return true;
        }
    }

    // Returns true if the player may not buy the entry. Usually, that is because the player already has its content, or
    // doesn't have what it requires. Some entries have rules of their own.
    bool IsForbidden(const Rule& rule) const {
        if (rule.campaigns == GcAllCampaigns)
            return AreAllCampaignsForbidden();
        if (RepeatsCampaign(rule))
            return true;
        // Players who only have the extras can still buy them together with the campaign.
        if (STORE_FIRST_CAMPAIGN_WITH_EXTRAS.Contains(m_entry))
            return false;
        if (m_entry == STORE_ENTRY_UPGRADE)
            return IsUpgradeForbidden();
        if (PAIRS.Contains(m_entry))
            return IsPairForbidden();
        const bool repeatsFeature = m_account.features & rule.features;
        return repeatsFeature || FindUnmetRequirement() || RepeatsExpansionInCart();
    }

    // For all campaigns together, with or without the expansion. A player who has only one campaign can still buy them.
    bool AreAllCampaignsForbidden() const {
        return std::popcount(m_content & GcAllCampaigns) > 1 || IsGroupInCart(GROUP_CAMPAIGNS);
    }
    // The upgrade is for campaigns that the player already owns. It can only be bought once.
    bool IsUpgradeForbidden() const {
        return !m_content || IsGroupInCart(GROUP_ALL) || GetOwnedCount(STORE_ENTRY_UPGRADE);
    }
    // A pair is a campaign with the expansion. Players can't buy two pairs, or the expansion in addition to a pair.
    bool IsPairForbidden() const {
        constexpr u16 pairProduct = 0;            // the server counts all pairs as the same product
        return GetCartQuantity(STORE_ENTRY_EXPANSION) || m_account.count(pairProduct);
    }

    // Returns true if the entry contains a campaign that the player already has, or that is in the cart.
    bool RepeatsCampaign(const Rule& rule) const {
        const u32 groups = rule.campaigns * GROUP_FIRST;          // the campaigns as Group bits
        return rule.campaigns & m_content || IsGroupInCart(groups);
    }

    // The expansion is sold alone and together with campaigns. Only one of these can be in the cart.
    bool RepeatsExpansionInCart() const {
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
        if (m_entry == STORE_ENTRY_SLOT || STORE_SERVICES.Contains(m_entry))
            return GetRepeatableLimit();
        if (HEROES.Contains(m_entry)) {
            const bool canBuyHeroes = HasAnyCampaign() && !HasEntry(STORE_ENTRY_ALL_HEROES);
            return canBuyHeroes ? GetHeroLimit() : 0;
        }
        const bool canBuy = !HasEntry(m_entry) && !IsAlreadyCovered();
        return canBuy ? 1 : 0;
    }

    // Returns the limit for the whole line in the cart. With m_countsOwnLine, the caller only wants to know whether one
    // more can be added, so the result is 0 for a line that has reached the limit.
    u32 GetRepeatableLimit() const {
        u32 boughtCount = GetOwnedCount(m_entry);
        if (m_entry == STORE_ENTRY_SLOT)
            boughtCount = SubtractClamped(boughtCount, GetFreeSlotCount());
        if (boughtCount + GetCartQuantity(m_entry) >= m_maximum)
            return 0;
        return m_maximum - boughtCount;
    }

    // Every campaign after the first one comes with two character slots. They don't count as bought.
    u32 GetFreeSlotCount() const {
        constexpr u32 slotsPerCampaign = 2;
        u32 campaignCount = u32(std::popcount(m_content & GcAllCampaigns));
        if (m_account.features & GcExpansion)
            ++campaignCount;
        u32 slotCount = slotsPerCampaign * SubtractClamped(campaignCount, 1);
        if (m_account.features & FEATURE_EXTRA_SLOT && m_content & GcCampaign3)
            ++slotCount;
        return slotCount;
    }

    // There is a limited number of heroes, which are sold alone, in packs of three, and all together.
    u32 GetHeroLimit() const {
        constexpr u32 heroCount = 8, packSize = 3;
        const auto getCount = [&](u32 entry) { return GetCartQuantity(entry) + GetOwnedCount(entry); };
        const u32 takenCount = getCount(STORE_ENTRY_ONE_HERO) + packSize * getCount(STORE_ENTRY_THREE_HEROES);
        if (m_entry == STORE_ENTRY_ONE_HERO)
            return takenCount <= heroCount ? SubtractClamped(m_maximum, takenCount) : 0;
        if (m_entry == STORE_ENTRY_THREE_HEROES)
            return SubtractClamped(heroCount / packSize, takenCount / packSize);
        return takenCount ? 0 : 1;                // STORE_ENTRY_ALL_HEROES
    }

    // For entries that can only be bought once. Returns true if other entries already give the player the same content,
    // or so much of it that this entry is no longer sold to them.
    bool IsAlreadyCovered() const {
        if (StoreIsInRange(m_entry, STORE_ENTRY_CORE_SKILLS, STORE_ENTRY_ARENA))
            return AreSkillsCovered();
        if (StoreIsInRange(m_entry, STORE_ENTRY_FIRST_OF_TRIO, STORE_ENTRY_TRIO))
            return IsTrioCovered();
        for (const Family& family : FAMILIES)
            if (StoreIsInRange(m_entry, family.first, family.first + 2))
                return IsFamilyCovered(family);
        return m_entry == STORE_ENTRY_ALL_COSTUMES && IsBundleCovered();
    }

    // IsAlreadyCovered for skills and the arena. The skills of each campaign are sold alone, and in a pack that also
    // has the core skills. The arena contains all of them.
    bool AreSkillsCovered() const {
        const bool hasPack1 = GetOwnedCount(STORE_ENTRY_SKILL_PACK);
        const bool hasPack2 = GetOwnedCount(STORE_ENTRY_SECOND_SKILL_PACK);
        const bool hasPack3 = GetOwnedCount(STORE_ENTRY_THIRD_SKILL_PACK);
        switch (m_entry) {
        case STORE_ENTRY_CORE_SKILLS: return hasPack1 || hasPack2 || hasPack3;
        case STORE_ENTRY_SKILLS: return hasPack1;
        case STORE_ENTRY_SECOND_SKILLS: return hasPack2;
        case STORE_ENTRY_THIRD_SKILLS: return hasPack3;
        case STORE_ENTRY_ARENA:
            return (hasPack1 || GetOwnedCount(STORE_ENTRY_SKILLS)) &&
                   (hasPack2 || GetOwnedCount(STORE_ENTRY_SECOND_SKILLS)) &&
                   (hasPack3 || GetOwnedCount(STORE_ENTRY_THIRD_SKILLS)) &&
                   GetOwnedCount(STORE_ENTRY_EXPANSION_SKILLS);
        default: return false;                    // the expansion's skills are in no pack
        }
    }

    // IsAlreadyCovered for the trio and its items. The trio is refused if the player has two of its three items.
    bool IsTrioCovered() const {
        if (m_entry != STORE_ENTRY_TRIO)
            return HasEntry(STORE_ENTRY_TRIO);
        u32 ownedItems = 0;
        for (u32 item = STORE_ENTRY_FIRST_OF_TRIO; item < STORE_ENTRY_TRIO; ++item)
            if (HasEntry(item))
                ++ownedItems;
        return ownedItems > 1;
    }

    // IsAlreadyCovered for an entry of a family.
    bool IsFamilyCovered(const Family& family) const {
        const u32 firstItem = family.first, secondItem = family.first + 1, pack = family.first + 2;
        if (family.isInBundle && HasEntry(STORE_ENTRY_ALL_COSTUMES))
            return true;
        if (m_entry != pack)
            return HasEntry(pack);
        // A player who has one of the two items can only buy the pack if it is in the bundle.
        if (family.isInBundle)
            return HasEntry(firstItem) && HasEntry(secondItem);
        return HasEntry(firstItem) || HasEntry(secondItem);
    }

    // IsAlreadyCovered for STORE_ENTRY_ALL_COSTUMES. Returns true if a part of the bundle is in the cart, or if the
    // player owns nearly all of its items.
    bool IsBundleCovered() const {
        constexpr u32 maxOwnedItems = 5;
        u32 ownedItems = 0;
        for (const Family& family : FAMILIES) {
            if (!family.isInBundle)
                continue;
            const u32 firstItem = family.first, secondItem = family.first + 1, pack = family.first + 2;
            if (IsAnyInCart(firstItem, pack))
                return true;
            if (GetOwnedCount(firstItem))
                ++ownedItems;
            if (GetOwnedCount(secondItem))
                ++ownedItems;
            if (GetOwnedCount(pack))
                ownedItems += 2;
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
