#pragma once
#include "Engine/Frame/Frame.h"
#include "Ui/Store/StoreCart.h"

// The pages of the store. Pages with fields send CStoreForm::NOTIFY_COMPLETE.

intptr_t StoreStartProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t StoreCategoryTabsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t StorePromotionProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // sends CTL_BTN_NOTIFY_CLICK

struct StoreBanner { u32 kind, entry; };
StoreBanner StoreChooseBanner(u32 promotions, u64 features);

// The list of a category's entries, and the page with the details of an entry.
intptr_t StoreCatalogProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t StoreDetailsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_DETAILS_SHOW = 64;            // a: entry
constexpr u32 STORE_NOTIFY_ENTRY_ADDED = 12;      // from both; a: entry, b: frame of its image

// A tile with the image and the name of an entry. A click selects the entry. Create parameter: the entry.
intptr_t StoreEntryTileProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { STORE_TILE_UPRIGHT = 0x800, STORE_TILE_LARGE = 0x1000 };    // style; upright: the name is at the bottom

intptr_t StoreCartListProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_CART_LIST_ONLY = 0x400;       // style: without buttons

intptr_t StoreNavBarProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_BAR_GET_CART_BUTTON = 65;     // returns the frame
enum : u32 { STORE_BAR_NOTIFY_CHECKOUT = 64, STORE_BAR_NOTIFY_LEAVE = 65 };

// Messages to the pages with fields. A page's record is the struct of the request that the page is for: GcCardPayment,
// GcBillingForm or StoreLogin.
constexpr u32 STORE_PAGE_GET_RECORD = 64;         // a: the record, which receives the fields of the page
constexpr u32 STORE_PAGE_CLEAR_SECRETS = 66;      // clears the fields that are secret

intptr_t StoreCheckoutProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_CHECKOUT_REQUEST_QUOTE = 65;  // when the cart may have changed
enum : u32 {
    STORE_CHECKOUT_NOTIFY_IDLE = 7,               // the player has been idle for too long
    STORE_CHECKOUT_NOTIFY_NO_QUOTE = 8,           // there is no quote, and the player has been informed
};

struct StoreOrder {
    explicit StoreOrder(const StoreCart& cart);   // of all lines with a quantity above 0
    std::vector<u32> codes, quantities;
};

intptr_t StoreConfirmProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_CONFIRM_SHOW = 64;            // a: GcStorePaymentResult
enum : u32 { STORE_CONFIRM_NOTIFY_LEAVE = 6, STORE_CONFIRM_NOTIFY_CONTINUE = 7 };

// The store has its own accounts. One of them is linked to the player's account.
intptr_t StoreLinkProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct StoreLogin { char16_t name[36], password[16]; };
constexpr u32 STORE_LINK_NOTIFY_CHOICE = 7;       // a: whether the player has an account of the store
intptr_t StoreNewDetailsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t StoreNewLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct OsCalendarTime;
bool StoreIsOldEnough(const OsCalendarTime& birth, const OsCalendarTime& today);
bool StoreIsGoodPassword(std::u16string_view password);

intptr_t StorePhoneProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_PHONE_BEGIN = 64;             // starts with the cart's phone entry
constexpr u32 STORE_PHONE_NOTIFY_FAILED = 6;      // a: GcStorePhoneResult, or 0 if the player has cancelled

// Returns the address of a page about the entry on the phone provider's website, or an empty string if there is none.
// `page` is the name of the page.
std::u16string StorePhoneLink(std::u16string_view host, const char16_t* page, u32 entry, u32 option, bool isGerman);
