#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Game/Const/ConstStore.h"
#include "Net/Conn/GcEvent.h"
#include "Ui/Store/StoreEntries.h"

#include <array>
#include <functional>
#include <optional>

// The player's cart, the prices, and the rules for what the account may buy. An entry is identified by its index in the
// catalogue.

class StoreCart;
struct StoreReplacedMsg { u32 previousEntry, newEntry; };           // the new one is for the player's new language

// Events for all frames of the store.
constexpr FrameEvent<u32> STORE_MSG_CART_ADDED = 0x20000000;        // the entry
constexpr FrameEvent<u32> STORE_MSG_CATEGORY_SHOWN = 0x20000001;    // the category
constexpr FrameEvent<bool> STORE_MSG_PURCHASE_DONE = 0x20000002;    // whether it has succeeded
constexpr FrameEvent<> STORE_MSG_SELECTION_CLEARED = 0x20000003;
constexpr FrameEvent<StoreCart*&> STORE_MSG_GET_CART = 0x20000004;      // answered by the store's window
constexpr FrameEvent<u32> STORE_MSG_ENTRY_SELECTED = 0x20000007;    // the entry
constexpr FrameEvent<u32> STORE_MSG_PHONE_ENTRY = 0x20000008;       // the entry
constexpr FrameEvent<> STORE_MSG_WAIT = 0x20000009;
// The entry; STORE_NO_ENTRY once the whole cart is cleared.
constexpr FrameEvent<u32> STORE_MSG_CART_REMOVED = 0x2000000A;
constexpr FrameEvent<u32> STORE_MSG_CART_QUANTITY = 0x2000000B;     // the entry
constexpr FrameEvent<u32> STORE_MSG_OPEN_CATEGORY = 0x2000000C;     // the category
constexpr FrameEvent<StoreReplacedMsg> STORE_MSG_ENTRY_REPLACED = 0x2000000E;
constexpr FrameEvent<> STORE_MSG_ENTRIES_REFRESHED = 0x2000000F;
constexpr FrameEvent<> STORE_MSG_TERMS_CHANGED = 0x20000011;        // prices, or what the account owns

constexpr u32 STORE_NO_ENTRY = STORE_ITEMS, STORE_CATEGORY_COUNT = 2, STORE_CURRENCY_COUNT = 4;

u32 StorePurchaseCode(u32 entry);                 // the server's code of an entry, which is the same in every language

struct StoreAccount {
    u64 content = 0, features = 0;
    std::function<u32(u16 product)> count = [](u16) { return 0u; };
    u32 place = 1;                                // code of the player's region and language, like StoreItem::place

    static StoreAccount FromLogin();
};

struct StorePrice {
    std::array<f32, STORE_CURRENCY_COUNT> amounts = {};
    u32 currency = 0;                             // 0: amounts in both currency 2 and 3
    f32 regular = 0;                              // the price without the promotion, or 0
};

// The promotions that reduce prices, and that of the expansion. The server has others, which only change the banner and
// the featured entries.
enum StorePromotion : u32 {
    STORE_PROMOTED_SECOND_CAMPAIGN = 0x4, STORE_PROMOTED_MAKEOVER = 0x8, STORE_PROMOTED_CAMPAIGNS = 0x10,
    STORE_PROMOTED_EXPANSION = 0x100, STORE_PROMOTED_SKILLS = 0x800, STORE_PROMOTED_PACKS = 0x1000,
    STORE_PROMOTED_SERVICES = 0x2000,
};

enum class StoreStatus { MayAdd, Refused, NeedsCampaign, NeedsFirstCampaign, NeedsOther, CartFull };
enum StorePriceType : u32 { STORE_PRICE_LIST, STORE_PRICE_PHONE, STORE_PRICE_SECOND_PHONE, STORE_PRICE_TYPE_COUNT };

class StoreCart {
public:
    struct Line { u32 entry, quantity; };

    std::function<StoreAccount()> account = StoreAccount::FromLogin;
    u32  promotions = 0;                          // StorePromotion bits from the auth server
    bool offersPriced = false;                    // lists entries that have a price; otherwise lists none

    const std::vector<Line>& Lines() const { return m_lines; }
    bool Has(u32 entry) const;
    u32  Quantity(u32 entry) const;
    bool IsReady() const;                         // not empty, and all quantities are above 0

    void Add(u32 entry);                          // doesn't check the rules
    void SetQuantity(u32 entry, u32 quantity);    // reduced to what the rules allow
    void Remove(u32 entry);                       // also removes entries that depend on it
    void Clear();
    void UpdateLanguage();

    u32  PhoneEntry() const { return m_phoneEntry; }
    void SetPhoneEntry(u32 entry);

    bool SetPrices(const GcStorePricesResult& list);              // returns false if the list is too long or invalid
    void OnPurchased(const GcStorePaymentResult& paid) { m_hasBought |= paid.amounts[0] > 0; }
    u32  Currency() const { return m_currency; }
    StorePrice Price(u32 entry, StorePriceType type = STORE_PRICE_LIST) const;
    StorePrice CataloguePrice(u32 entry) const;   // this one and the next include promotions
    StorePrice LinePrice(u32 entry) const;

    bool IsListed(u32 entry) const;
    bool HasPhonePrice(u32 entry) const;
    u32  Limit(u32 entry) const;                  // maximum quantity of its line in the cart
    StoreStatus Status(u32 entry) const;          // whether one more can be added
    bool IsPromoted(u32 entry, bool inCart) const;
    u32  FindVariant(u32 entry) const;            // the entry for the player's language, or STORE_NO_ENTRY

private:
    bool IsOffered(u32 entry) const;
    u32  FindFirstCampaign(u32 except = STORE_NO_ENTRY) const;
    bool IsCampaignPromoted(u32 campaign, bool inCart) const;
    bool IsFirstCampaign(u32 campaign) const;
    bool IsSecondCampaign(u32 campaign) const;
    void SetEntryPrices(u32 entry, const GcStorePricesResult& list, u32 i);

    std::vector<Line> m_lines;
    std::array<f32, STORE_CURRENCY_COUNT> m_prices[STORE_PRICE_TYPE_COUNT][STORE_ITEMS] = {};
    u32  m_currency = 0;
    u32  m_phoneEntry = STORE_NO_ENTRY;
    // STORE_PROMOTED_SECOND_CAMPAIGN reduces the price of the second campaign in the cart or, in this mode, of the
    // first one.
    static constexpr u32 MODE_FIRST_PROMOTED = 2;
    u32  m_campaignMode = 0;
    u32  m_firstCampaign = STORE_NO_ENTRY;        // the first one in the cart, by precedence
    bool m_hasBought = false;
};

f32 StoreRegularPrice(u32 currency, f32 promoted);                // 0: unknown
