#include "Ui/Store/StoreCart.h"
#include "Net/Conn/GcAccount.h"

#include <algorithm>

namespace {

constexpr u32 EXCLUSIVE[] = {14, 7, 8, 9, 10, 11, 12, 31, 32, 33, 34, 35, 36};     // by precedence
constexpr u32 DEPENDENT[] = {87, 88, 89, 84, 80, 85, 81, 82, 86, 83, 74, 75, 76, 77, 78, 79, 73, 71, 72,
                             70, 68, 69, 61, 58, 59, 60, 62, 19, 56, 17, 49, 50, 51, 52, 53, 55, 57};
constexpr u32 ENTRY_EXPANSION = 17;

bool IsExclusive(u32 entry) { return std::ranges::count(EXCLUSIVE, entry); }

StorePrice Halved(StorePrice price) {
    price.regular = price.amounts[price.currency];
    for (f32& amount : price.amounts)
        amount /= 2;
    return price;
}

StorePrice WithRegular(StorePrice price) {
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
    static constexpr struct { u32 currency; f32 promoted, regular; } known[] = {
        {1, 4.95f, 9.95f}, {1, 4.99f, 9.99f}, {1, 7.49f, 9.99f}, {2, 4.49f, 8.99f},
        {2, 6.74f, 8.99f}, {3, 2.99f, 5.99f}, {3, 4.49f, 5.99f},
    };
    for (const auto& row : known)
        if (row.currency == std::max(currency, 1u) && row.promoted == promoted)
            return row.regular;
    return 0;
}

StoreAccount StoreAccount::OfLogin() {
    return {GcGetContentMask(0), GcGetFeatureMask(0), GcGetAccountCount,
            ConstStoreMapItemType(u32(GcGetLoginRegion()), TextGetLanguage())};
}

bool StoreCart::Has(u32 entry) const { return std::ranges::count(m_lines, entry, &Line::entry); }

u32 StoreCart::Quantity(u32 entry) const {
    const auto line = std::ranges::find(m_lines, entry, &Line::entry);
    return line == m_lines.end() ? 0 : line->quantity;
}

bool StoreCart::IsReady() const { return !m_lines.empty() && !std::ranges::count(m_lines, 0u, &Line::quantity); }

u32 StoreCart::FirstExclusive(u32 except) const {
    for (u32 entry : EXCLUSIVE)
        if (entry != except && Has(entry))
            return entry;
    return STORE_NO_ENTRY;
}

void StoreCart::Add(u32 entry) {
    if (const auto line = std::ranges::find(m_lines, entry, &Line::entry); line != m_lines.end()) {
        ++line->quantity;
        return tell(STORE_MSG_CART_QUANTITY, entry, 0);
    }
    m_lines.push_back({entry, 1});
    m_exclusive = FirstExclusive();
    tell(STORE_MSG_CART_ADDED, entry, 0);
}

void StoreCart::SetQuantity(u32 entry, u32 quantity) {
    const auto line = std::ranges::find(m_lines, entry, &Line::entry);
    if (line == m_lines.end())
        return;
    line->quantity = std::min(quantity, Limit(entry));
    tell(STORE_MSG_CART_QUANTITY, entry, 0);
}

void StoreCart::Remove(u32 entry) {
    if (!std::erase_if(m_lines, [=](const Line& line) { return line.entry == entry; }))
        return;
    m_exclusive = FirstExclusive();
    tell(STORE_MSG_CART_REMOVED, entry, 0);
    for (u32 other : DEPENDENT)
        if (Has(other) && Status(other) > StoreStatus::Refused)
            Remove(other);
}

void StoreCart::Clear() {
    if (std::exchange(m_exclusive, STORE_NO_ENTRY) != STORE_NO_ENTRY && !m_hasBought)
        m_exclusiveMode = MODE_FIRST_PROMOTED;
    for (const Line& line : std::exchange(m_lines, {}))
        tell(STORE_MSG_CART_REMOVED, line.entry, 0);
    tell(STORE_MSG_CART_REMOVED, STORE_NO_ENTRY, 0);
}

u32 StoreCart::Variant(u32 entry) const {
    const u32 place = account().place;
    for (u32 other : ConstStoreGetCategoryRun(ConstStoreGetItem(entry).category)) {
        const u32 its = ConstStoreGetItem(other).place;
        if (StorePurchaseCode(other) == StorePurchaseCode(entry) && (its == place || !its))
            return other;
    }
    return STORE_NO_ENTRY;
}

void StoreCart::FollowLanguage() {
    if (!m_lines.empty() && ConstStoreGetItem(m_lines[0].entry).place == account().place)
        return;
    for (size_t i = 0; i < m_lines.size(); ++i)
        if (const u32 variant = Variant(m_lines[i].entry); variant != STORE_NO_ENTRY) {
            const u32 before = std::exchange(m_lines[i].entry, variant);
            m_exclusive = FirstExclusive();
            tell(STORE_MSG_ENTRY_REPLACED, before, variant);
        }
    tell(STORE_MSG_ENTRIES_REFRESHED, 0, 0);
}

void StoreCart::SetPhoneEntry(u32 entry) {
    m_phoneEntry = entry;
    tell(STORE_MSG_PHONE_ENTRY, entry, 0);
}

bool StoreCart::TakePrices(const GcStorePricesResult& list) {
    constexpr u32 modes = 4, mostCodes = 78;
    if (list.currency >= STORE_CURRENCIES || list.mode >= modes || list.count > mostCodes)
        return false;
    m_currency = list.currency;
    m_exclusiveMode = list.mode;
    for (u32 entry = 0; entry < STORE_ITEMS; ++entry) {
        m_prices[STORE_PRICE_LIST][entry] = {};
        for (u32 i = 0; i < list.count; ++i)
            for (u32 kind = 0; kind < STORE_PRICE_KINDS && list.codes[i] == StorePurchaseCode(entry); ++kind)
                for (u32 currency = 0; currency < STORE_CURRENCIES; ++currency)
                    m_prices[kind][entry][currency] = std::bit_cast<f32>(list.prices[kind][currency][i]);
    }
    return true;
}

StorePrice StoreCart::Price(u32 entry, StorePriceKind kind) const { return {m_prices[kind][entry], m_currency}; }

StorePrice StoreCart::CataloguePrice(u32 entry) const {
    if (!IsPromoted(entry, false))
        return Price(entry);
    return entry == STORE_ENTRY_ALL_CAMPAIGNS ? Halved(Price(entry)) : WithRegular(Price(entry));
}

StorePrice StoreCart::LinePrice(u32 entry) const {
    if (!IsPromoted(entry, true))
        return Price(entry);
    const bool isHalved = IsExclusive(entry) || entry == ENTRY_EXPANSION || entry == STORE_ENTRY_ALL_CAMPAIGNS;
    return isHalved ? Halved(Price(entry)) : WithRegular(Price(entry));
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

bool StoreCart::IsPromoted(u32 entry, bool inCart) const {
    enum : u32 { SECOND_CAMPAIGN = 0x4, MAKEOVER = 0x8, CAMPAIGNS = 0x10, SKILLS = 0x800, PACKS = 0x1000,
                 SERVICES = 0x2000 };
    if (IsExclusive(entry)) {
        if (promotions & CAMPAIGNS || !(promotions & SECOND_CAMPAIGN))
            return promotions & CAMPAIGNS;
        if (!inCart)
            return true;
        if (m_exclusiveMode == MODE_FIRST_PROMOTED)
            return m_exclusive == entry || m_exclusive == STORE_NO_ENTRY;
        const u32 second = FirstExclusive(m_exclusive);
        return m_exclusive != entry && (second != STORE_NO_ENTRY ? second == entry : m_exclusive != STORE_NO_ENTRY);
    }
    switch (entry) {
    case ENTRY_EXPANSION:
    case STORE_ENTRY_ALL_CAMPAIGNS: return promotions & CAMPAIGNS;
    case 19: return promotions & SERVICES;
    case 61: return promotions & (MAKEOVER | SERVICES);
    case 70:
    case 79:
    case 98: return promotions & PACKS;
    default: return (StoreIsIn(entry, 49, 53) || entry == 87) && promotions & SKILLS;
    }
}
