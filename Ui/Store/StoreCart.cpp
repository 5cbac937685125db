#include "Ui/Store/StoreCart.h"
#include "Net/Conn/GcAccount.h"

#include <algorithm>

namespace {

constexpr u32 CAMPAIGNS_BY_PRECEDENCE[] = {14, 7, 8, 9, 10, 11, 12, 31, 32, 33, 34, 35, 36};
// Entries that can depend on another entry in the cart. When an entry is removed from the cart, these are checked in
// this order, and removed if they depended on it.
constexpr u32 DEPENDENT_ENTRIES[] = {87, 88, 89, 84, 80, 85, 81, 82, 86, 83, 74, 75, 76, 77, 78, 79, 73, 71, 72,
                                     70, 68, 69, 61, 58, 59, 60, 62, 19, 56, 17, 49, 50, 51, 52, 53, 55, 57};

bool IsCampaign(u32 entry) { return std::ranges::count(CAMPAIGNS_BY_PRECEDENCE, entry); }

StorePrice HalvePrice(StorePrice price) {
    price.regular = price.amounts[price.currency];
    for (f32& amount : price.amounts)
        amount /= 2;
    return price;
}

StorePrice AddRegularPrice(StorePrice price) {
    price.regular = StoreRegularPrice(price.currency, price.amounts[price.currency]);
    return price;
}

}  // namespace

u32 StorePurchaseCode(u32 entry) {
    constexpr u8 unknown = 31;
    static constexpr u8 codes[STORE_ITEMS] = {
        1,  1,  1,  1,  1,  1,  15, 2,  2,  2,  2,  2,  2,  16, 13, 17, 23, 21, 32, 3,  4,  5,  6,  7,  8,
        9,  10, 11, 12, 14, 22, 18, 18, 18, 18, 18, 18, 19, 19, 19, 19, 19, 19, 20, 20, 20, 20, 20, 20, 24,
        25, 26, 27, 28, 29, 30, 33, 35, 38, 39, 36, 37, 41, 40, 42, 43, 44, 45, 46, 47, 48, 50, 49, 51, 52,
        53, 54, 55, 56, 57, 59, 61, 62, 64, 58, 60, 63, 65, 66, 67, 68, 69, 70, 71, 72, 73, 75, 74, 76, 77,
    };
    return entry < STORE_ITEMS ? codes[entry] : unknown;
}

f32 StoreRegularPrice(u32 currency, f32 promoted) {
    static constexpr struct { u32 currency; f32 promoted, regular; } prices[] = {
        {1, 4.95f, 9.95f}, {1, 4.99f, 9.99f}, {1, 7.49f, 9.99f}, {2, 4.49f, 8.99f},
        {2, 6.74f, 8.99f}, {3, 2.99f, 5.99f}, {3, 4.49f, 5.99f},
    };
    for (const auto& row : prices)
        if (row.currency == std::max(currency, 1u) && row.promoted == promoted)
            return row.regular;
    return 0;
}

StoreAccount StoreAccount::FromLogin() {
    return {GcGetContentMask(0), GcGetFeatureMask(0), GcGetAccountCount,
            ConstStoreMapItemType(u32(GcGetLoginRegion()), TextGetLanguage())};
}

bool StoreCart::Has(u32 entry) const { return std::ranges::count(m_lines, entry, &Line::entry); }

u32 StoreCart::Quantity(u32 entry) const {
    const auto line = std::ranges::find(m_lines, entry, &Line::entry);
    return line == m_lines.end() ? 0 : line->quantity;
}

bool StoreCart::IsReady() const { return !m_lines.empty() && !std::ranges::count(m_lines, 0u, &Line::quantity); }

u32 StoreCart::FindFirstCampaign(u32 except) const {
    for (u32 entry : CAMPAIGNS_BY_PRECEDENCE)
        if (entry != except && Has(entry))
            return entry;
    return STORE_NO_ENTRY;
}

void StoreCart::Add(u32 entry) {
    const auto line = std::ranges::find(m_lines, entry, &Line::entry);
    if (line != m_lines.end()) {
        ++line->quantity;
        return NotifyWindows(STORE_MSG_CART_QUANTITY, entry);
    }
    m_lines.push_back({entry, 1});
    m_firstCampaign = FindFirstCampaign();
    NotifyWindows(STORE_MSG_CART_ADDED, entry);
}

void StoreCart::SetQuantity(u32 entry, u32 quantity) {
    const auto line = std::ranges::find(m_lines, entry, &Line::entry);
    if (line == m_lines.end())
        return;
    line->quantity = std::min(quantity, Limit(entry));
    NotifyWindows(STORE_MSG_CART_QUANTITY, entry);
}

void StoreCart::Remove(u32 entry) {
    if (!std::erase_if(m_lines, [=](const Line& line) { return line.entry == entry; }))
        return;
    m_firstCampaign = FindFirstCampaign();
    NotifyWindows(STORE_MSG_CART_REMOVED, entry);
    for (u32 dependent : DEPENDENT_ENTRIES)
        if (Has(dependent) && Status(dependent) > StoreStatus::Refused)
            Remove(dependent);
}

void StoreCart::Clear() {
    if (m_firstCampaign != STORE_NO_ENTRY && !m_hasBought)
        m_campaignMode = MODE_FIRST_PROMOTED;
    m_firstCampaign = STORE_NO_ENTRY;
    const std::vector<Line> removedLines = std::exchange(m_lines, {});
    for (const Line& line : removedLines)
        NotifyWindows(STORE_MSG_CART_REMOVED, line.entry);
    NotifyWindows(STORE_MSG_CART_REMOVED, STORE_NO_ENTRY);
}

u32 StoreCart::FindVariant(u32 entry) const {
    const u32 place = account().place;
    for (u32 variant : ConstStoreGetCategoryRun(ConstStoreGetItem(entry).category)) {
        const u32 variantPlace = ConstStoreGetItem(variant).place;
        if (StorePurchaseCode(variant) == StorePurchaseCode(entry) && (variantPlace == place || !variantPlace))
            return variant;
    }
    return STORE_NO_ENTRY;
}

// Called when the player has changed the language, which can also change the market. Some products have a separate
// entry for each market. Replaces the entries in the cart with those for the new market.
void StoreCart::UpdateLanguage() {
    // All lines are for the same market.
    if (!m_lines.empty() && ConstStoreGetItem(m_lines[0].entry).place == account().place)
        return;
    for (size_t i = 0; i < m_lines.size(); ++i) {
        const u32 previous = m_lines[i].entry, variant = FindVariant(previous);
        if (variant == STORE_NO_ENTRY)
            continue;
        m_lines[i].entry = variant;
        m_firstCampaign = FindFirstCampaign();    // before the message, because its receivers ask for prices
        NotifyWindows(STORE_MSG_ENTRY_REPLACED, {previous, variant});
    }
    NotifyWindows(STORE_MSG_ENTRIES_REFRESHED);
}

void StoreCart::SetPhoneEntry(u32 entry) {
    m_phoneEntry = entry;
    NotifyWindows(STORE_MSG_PHONE_ENTRY, entry);
}

bool StoreCart::SetPrices(const GcStorePricesResult& list) {
    constexpr u32 modeCount = 4, maxCodes = 78;
    if (list.currency >= STORE_CURRENCY_COUNT || list.mode >= modeCount || list.count > maxCodes)
        return false;
    m_currency = list.currency;
    m_campaignMode = list.mode;
    // Several entries can have the same code, because they are the same product in different languages.
    for (u32 entry = 0; entry < STORE_ITEMS; ++entry) {
        m_prices[STORE_PRICE_LIST][entry] = {};   // entries without this price aren't offered
        for (u32 i = 0; i < list.count; ++i)
            if (list.codes[i] == StorePurchaseCode(entry))
                SetEntryPrices(entry, list, i);
    }
    return true;
}

// Sets all prices of an entry to those of product `i` in the server's list, which has the amounts as bits of floats.
void StoreCart::SetEntryPrices(u32 entry, const GcStorePricesResult& list, u32 i) {
    for (u32 type = 0; type < STORE_PRICE_TYPE_COUNT; ++type)
        for (u32 currency = 0; currency < STORE_CURRENCY_COUNT; ++currency)
            m_prices[type][entry][currency] = std::bit_cast<f32>(list.prices[type][currency][i]);
}

StorePrice StoreCart::Price(u32 entry, StorePriceType type) const { return {m_prices[type][entry], m_currency}; }

StorePrice StoreCart::CataloguePrice(u32 entry) const {
    if (!IsPromoted(entry, false))
        return Price(entry);
    return entry == STORE_ENTRY_ALL_CAMPAIGNS ? HalvePrice(Price(entry)) : AddRegularPrice(Price(entry));
}

StorePrice StoreCart::LinePrice(u32 entry) const {
    if (!IsPromoted(entry, true))
        return Price(entry);
    const bool isHalved = IsCampaign(entry) || entry == STORE_ENTRY_EXPANSION || entry == STORE_ENTRY_ALL_CAMPAIGNS;
    return isHalved ? HalvePrice(Price(entry)) : AddRegularPrice(Price(entry));
}

bool StoreCart::IsOffered(u32 entry) const {
    return offersPriced && ConstStoreGetItem(entry).name != TextIdNone && Price(entry).amounts[m_currency] > 0;
}

bool StoreCart::IsListed(u32 entry) const {
    const u32 place = ConstStoreGetItem(entry).place;
    return IsOffered(entry) && (!place || place == account().place);
}

bool StoreCart::HasPhonePrice(u32 entry) const {
    return IsOffered(entry) && Price(entry, STORE_PRICE_PHONE).amounts[m_currency] > 0;
}

// Returns true if a promotion reduces the price of a campaign. The promotion can be for all campaigns, or for a single
// one in the cart. As long as the player hasn't decided which one, the catalogue shows the reduced price for all.
bool StoreCart::IsCampaignPromoted(u32 campaign, bool inCart) const {
    if (promotions & STORE_PROMOTED_CAMPAIGNS)
        return true;
    if (!(promotions & STORE_PROMOTED_SECOND_CAMPAIGN))
        return false;
    if (!inCart)
        return true;
    return m_campaignMode == MODE_FIRST_PROMOTED ? IsFirstCampaign(campaign) : IsSecondCampaign(campaign);
}

// Returns true if the campaign is the first one in the cart, or would be if the player added it.
bool StoreCart::IsFirstCampaign(u32 campaign) const {
    return m_firstCampaign == campaign || m_firstCampaign == STORE_NO_ENTRY;
}

// Returns true if the campaign is the second one in the cart, or would be if the player added it.
bool StoreCart::IsSecondCampaign(u32 campaign) const {
    if (m_firstCampaign == STORE_NO_ENTRY || m_firstCampaign == campaign)
        return false;
    const u32 secondCampaign = FindFirstCampaign(m_firstCampaign);
    return secondCampaign == campaign || secondCampaign == STORE_NO_ENTRY;
}

// Returns true if a promotion reduces the price of the entry. Whether a campaign is promoted can depend on the other
// campaigns in the cart. That is only checked if `inCart` is true.
bool StoreCart::IsPromoted(u32 entry, bool inCart) const {
    if (IsCampaign(entry))
        return IsCampaignPromoted(entry, inCart);
    switch (entry) {
    case STORE_ENTRY_EXPANSION:
    case STORE_ENTRY_ALL_CAMPAIGNS: return promotions & STORE_PROMOTED_CAMPAIGNS;
    case STORE_ENTRY_SLOT: return promotions & STORE_PROMOTED_SERVICES;
    case STORE_ENTRY_MAKEOVER: return promotions & (STORE_PROMOTED_MAKEOVER | STORE_PROMOTED_SERVICES);
    case STORE_ENTRY_COSTUMES_1:
    case STORE_ENTRY_COSTUMES_2:
    case STORE_ENTRY_COSTUMES_3: return promotions & STORE_PROMOTED_PACKS;
    case STORE_ENTRY_ONE_HERO: return promotions & STORE_PROMOTED_SKILLS;
    default:
        return StoreIsInRange(entry, STORE_ENTRY_CORE_SKILLS, STORE_ENTRY_EXPANSION_SKILLS) &&
               promotions & STORE_PROMOTED_SKILLS;
    }
}
