#pragma once
#include "Engine/Frame/Frame.h"
#include "Ui/Store/StoreCart.h"

// The pages of the store, as its root knows them. Those with fields notify CStoreForm::NOTIFY_COMPLETE.

intptr_t StoreStartProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t StoreCategoryTabsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t StorePromotionProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // notifies CTL_BTN_NOTIFY_CLICK

struct StoreBanner { u32 kind, entry; };
StoreBanner StoreChooseBanner(u32 promotions, u64 features);

// The entries of a category, and the details of one.
intptr_t StoreCatalogProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t StoreDetailsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_DETAILS_SHOW = 64;            // a: entry
constexpr u32 STORE_NOTIFY_TAKEN = 12;            // of both; a: entry, b: the frame of its picture

// Create parameter: the entry. A press selects it.
intptr_t StoreEntryTileProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { STORE_TILE_UPRIGHT = 0x800, STORE_TILE_LARGE = 0x1000 };             // style

intptr_t StoreCartListProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_CART_LIST_ONLY = 0x400;       // style: without buttons

intptr_t StoreNavBarProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_BAR_GET_CART_BUTTON = 65;     // answers the frame
enum : u32 { STORE_BAR_NOTIFY_CHECKOUT = 64, STORE_BAR_NOTIFY_LEAVE = 65 };

// The record is the one of the page's request: GcCardPayment, GcBillingForm or StoreLogin.
constexpr u32 STORE_PAGE_FILL = 64;               // a: the record
constexpr u32 STORE_PAGE_FORGET = 66;             // empties the secret fields

intptr_t StoreCheckoutProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_CHECKOUT_QUOTE = 65;          // the cart may have changed
enum : u32 {
    STORE_CHECKOUT_NOTIFY_IDLE = 7,               // for too long
    STORE_CHECKOUT_NOTIFY_REFUSED = 8,            // there is no quote, and the player knows
};

struct StoreOrder {
    explicit StoreOrder(const StoreCart& cart);   // its lines that have a quantity
    std::vector<u32> codes, quantities;
};

intptr_t StoreConfirmProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_CONFIRM_SHOW = 64;            // a: GcStorePaymentResult
enum : u32 { STORE_CONFIRM_NOTIFY_LEAVE = 6, STORE_CONFIRM_NOTIFY_GO_ON = 7 };

// The store has accounts of its own, one of which is linked to the player's.
intptr_t StoreLinkProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct StoreLogin { char16_t name[36], password[16]; };
constexpr u32 STORE_LINK_NOTIFY_CHOICE = 7;       // a: whether the player has one
intptr_t StoreNewDetailsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t StoreNewLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct OsCalendarTime;
bool StoreIsOldEnough(const OsCalendarTime& birth, const OsCalendarTime& today);
bool StoreIsGoodPassword(std::u16string_view password);

intptr_t StorePhoneProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_PHONE_BEGIN = 64;             // with the cart's phone entry
constexpr u32 STORE_PHONE_NOTIFY_FAILED = 6;      // a: GcStorePhoneResult, or none when the player gave up

// The provider's page of that name about an entry; empty: there is none.
std::u16string StorePhoneLink(std::u16string_view host, const char16_t* page, u32 entry, u32 option, bool isGerman);
