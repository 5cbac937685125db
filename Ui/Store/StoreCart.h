#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Const/ConstStore.h"
#include "Net/Conn/GcEvent.h"

#include <array>
#include <functional>
#include <optional>

// What the player is about to buy, what it costs, and the rules of what may be bought. An entry is a number of the
// catalogue.

enum StoreNotice : u32 {                          // to all frames of the store
    STORE_MSG_CART_ADDED = 0x20000000,            // a: entry
    STORE_MSG_CATEGORY_SHOWN = 0x20000001,        // a: category
    STORE_MSG_PURCHASE_DONE = 0x20000002,         // a: whether it has succeeded
    STORE_MSG_SELECTION_CLEARED = 0x20000003,
    STORE_MSG_GET_CART = 0x20000004,              // b: StoreCart*, which the store fills in
    STORE_MSG_ENTRY_SELECTED = 0x20000007,        // a: entry
    STORE_MSG_PHONE_ENTRY = 0x20000008,           // a: entry
    STORE_MSG_WAIT = 0x20000009,
    STORE_MSG_CART_REMOVED = 0x2000000A,          // a: entry; STORE_NO_ENTRY after the last of all
    STORE_MSG_CART_QUANTITY = 0x2000000B,         // a: entry
    STORE_MSG_OPEN_CATEGORY = 0x2000000C,         // a: category
    STORE_MSG_ENTRY_REPLACED = 0x2000000E,        // a: entry, b: that of the player's language
    STORE_MSG_ENTRIES_REFRESHED = 0x2000000F,
    STORE_MSG_TERMS_CHANGED = 0x20000011,         // prices, or what the account has
};

constexpr u32 STORE_NO_ENTRY = STORE_ITEMS, STORE_CATEGORIES = 2, STORE_CURRENCIES = 4;
constexpr u32 STORE_ENTRY_ALL_CAMPAIGNS = 63;

u32 StorePurchaseCode(u32 entry);                 // as the server knows it; the same in every language

struct StoreAccount {
    u64 content = 0, features = 0;
    std::function<u32(u16 product)> count = [](u16) { return 0u; };
    u32 place = 1;                                // StoreItem::place

    static StoreAccount OfLogin();
};

struct StorePrice {
    std::array<f32, STORE_CURRENCIES> amounts = {};
    u32 currency = 0;                             // 0: both 2 and 3
    f32 regular = 0;                              // above 0: what it costs at other times
};

enum class StoreStatus { MayAdd, Refused, NeedsCampaign, NeedsFirstCampaign, NeedsOther, CartFull };
enum StorePriceKind : u32 { STORE_PRICE_LIST, STORE_PRICE_PHONE, STORE_PRICE_SECOND_PHONE, STORE_PRICE_KINDS };

class StoreCart {
public:
    struct Line { u32 entry, quantity; };

    std::function<StoreAccount()> account = StoreAccount::OfLogin;
    std::function<void(StoreNotice, u32 a, u32 b)> tell = [](StoreNotice, u32, u32) {};
    u32  promotions = 0;                          // the auth server's bits
    bool offersPriced = false;                    // otherwise nothing is listed

    const std::vector<Line>& Lines() const { return m_lines; }
    bool Has(u32 entry) const;
    u32  Quantity(u32 entry) const;
    bool IsReady() const;                         // for the checkout

    void Add(u32 entry);                          // whatever the rules say
    void SetQuantity(u32 entry, u32 quantity);    // as far as they allow
    void Remove(u32 entry);                       // with all that depended on it
    void Clear();
    void FollowLanguage();

    u32  PhoneEntry() const { return m_phoneEntry; }
    void SetPhoneEntry(u32 entry);

    bool TakePrices(const GcStorePricesResult& list);             // false: it is beyond the tables
    void NotePurchase(const GcStorePaymentResult& paid) { m_hasBought |= paid.amounts[0] > 0; }
    u32  Currency() const { return m_currency; }
    StorePrice Price(u32 entry, StorePriceKind kind = STORE_PRICE_LIST) const;
    StorePrice CataloguePrice(u32 entry) const;   // both with what is promoted
    StorePrice LinePrice(u32 entry) const;

    bool IsListed(u32 entry) const;
    bool HasPhonePrice(u32 entry) const;
    u32  Limit(u32 entry) const;                  // of its line's quantity
    StoreStatus Status(u32 entry) const;          // of one more
    bool IsPromoted(u32 entry, bool inCart) const;
    u32  Variant(u32 entry) const;                // for the player's language; STORE_NO_ENTRY: there is none

private:
    bool IsOffered(u32 entry) const;
    u32  FirstExclusive(u32 except = STORE_NO_ENTRY) const;

    std::vector<Line> m_lines;
    std::array<f32, STORE_CURRENCIES> m_prices[STORE_PRICE_KINDS][STORE_ITEMS] = {};
    u32  m_currency = 0;
    u32  m_phoneEntry = STORE_NO_ENTRY;
    // Of the exclusive entries the second one is promoted, or with this mode the first.
    static constexpr u32 MODE_FIRST_PROMOTED = 2;
    u32  m_exclusiveMode = 0;
    u32  m_exclusive = STORE_NO_ENTRY;            // the first
    bool m_hasBought = false;
};

f32 StoreRegularPrice(u32 currency, f32 promoted);                // 0: not known
constexpr bool StoreIsIn(u32 entry, u32 first, u32 last) { return entry >= first && entry <= last; }
