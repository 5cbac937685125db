#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcEvent.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"

// The store of the auth server. It accepts any card, unless the account's name begins with "poor". Of all products,
// only character slots are really added to the account.

namespace {

constexpr u32 CARD_REFUSED = 1001;
constexpr u32 DOLLARS = 1, CODE_CHARACTER_SLOT = 3;
constexpr struct Product { u32 code; f32 price, callPrice, messagePrice; } PRODUCTS[] = {
    {1, 19.99f}, {2, 19.99f}, {13, 19.99f}, {21, 14.99f}, {25, 4.99f},
    {37, 7.49f}, {38, 9.99f}, {65, 2.99f},  {67, 17.99f},
    {CODE_CHARACTER_SLOT, 4.99f, 5.99f, 6.49f},
    {24, 4.99f, 5.99f, 6.49f},
};

void SendPrices(ServerLink& link, u32 requestId) {
    for (const Product& product : PRODUCTS) {
        const f32 prices[4] = {0, product.price};
        const f32 callPrices[4] = {0, product.callPrice}, messagePrices[4] = {0, product.messagePrice};
        link.Send(AUTH_MSG_PRICE, requestId, product.code, prices, callPrices, messagePrices, u"");
    }
    link.Send(AUTH_MSG_PRICES_END, requestId, 0, DOLLARS);
}

void SendTotal(ServerLink& link, u32 requestId, u32 orderId, std::span<const u32> codes,
               std::span<const u32> quantities) {
    constexpr f32 taxRate = 0.1f;
    f32 total = 0;
    for (size_t i = 0; i < std::min(codes.size(), quantities.size()); ++i) {
        const Product* product = std::ranges::find(PRODUCTS, codes[i], &Product::code);
        if (product != std::end(PRODUCTS))
            total += product->price * f32(quantities[i]);
    }
    link.Send(AUTH_MSG_TOTAL, requestId, 0, orderId, DOLLARS, total, 0.f, 0.f, total * taxRate, total * (1 + taxRate));
}

}  // namespace

// Places a new order: adds the ordered character slots to the account, and sends the order's total and its number.
static void PlaceOrder(ServerLink& link, u32 requestId, std::span<const u32> codes, std::span<const u32> quantities) {
    constexpr u32 firstOrder = 48'200;
    ServerAccount& account = link.world.accounts[link.account];
    ++account.orderCount;
    for (size_t i = 0; i < std::min(codes.size(), quantities.size()); ++i)
        if (codes[i] == CODE_CHARACTER_SLOT)
            account.products[PRODUCT_SLOTS] += u16(quantities[i]);
    SendTotal(link, requestId, firstOrder + account.orderCount, codes, quantities);
}

// Sends the total for the products in the shopping basket, and how the player can pay.
static void SendQuote(ServerLink& link, const u32* record) {
    constexpr u32 noOrder = 0, noValue = ~0u;
    constexpr u32 paymentMethods[] = {1, 2, 8, 9, 12}, values[] = {noValue, noValue, noValue, noValue, noValue};
    const auto [requestId, codes, quantities] = AuthStoreQuote.Take(record);
    SendTotal(link, requestId, noOrder, codes, quantities);
    link.Send(AUTH_MSG_PAYMENT_METHODS, requestId, std::size(values), values, std::size(paymentMethods),
              paymentMethods);
}

// Returns false if the card is refused.
static bool PayByCard(ServerLink& link, const u32* record) {
    const u32 requestId = record[1];
    if (link.account.starts_with(u"poor")) {
        link.Send(AUTH_MSG_TOTAL, requestId, CARD_REFUSED, 0, DOLLARS, 0, 0, 0, 0, 0);
        return false;
    }
    constexpr size_t codesField = 20, quantitiesField = 21;      // after the details of the card and the address
    const auto fields = AuthStorePay.Take(record);
    PlaceOrder(link, requestId, std::get<codesField>(fields), std::get<quantitiesField>(fields));
    return true;
}

// Returns the result of the request, which the caller sends. The password "wrong" isn't accepted.
u32 ServerStoreHandleMessage(ServerLink& link, const u32* record) {
    enum : u32 { WRONG_LOGIN = 173, NOT_PAID = 175, NOT_LINKED = 176 };
    ServerAccount& account = link.world.accounts[link.account];
    const u32 requestId = record[1];
    switch (record[0]) {
    case AuthStoreOpen.MsgCode:
        return account.hasStoreAccount ? u32(GcResultOk) : NOT_LINKED;
    case AuthStoreLink.MsgCode: {
        const auto [_, address, password] = AuthStoreLink.Take(record);
        if (std::u16string_view(password) == u"wrong")
            return WRONG_LOGIN;
        account.hasStoreAccount = true;
        return GcResultOk;
    }
    case AuthStoreBillingForm.MsgCode:
        account.hasStoreAccount = true;
        return GcResultOk;
    case AuthStorePrices.MsgCode:
    case AuthStoreGuestPrices.MsgCode:
        SendPrices(link, requestId);
        return SERVER_ALREADY_ANSWERED;
    case AuthStoreQuote.MsgCode:
        SendQuote(link, record);
        return GcResultOk;
    case AuthStorePay.MsgCode:
        return PayByCard(link, record) ? u32(GcResultOk) : NOT_PAID;
    case AuthStorePhoneOption.MsgCode:
        link.Send(AUTH_MSG_PHONE_TERMS, requestId, DOLLARS, 0, u"GB", u"TOLVANE", u"555 0142");
        return GcResultOk;
    case AuthStorePhonePay.MsgCode: {
        const u32 code = std::get<1>(AuthStorePhonePay.Take(record)), quantity = 1;
        PlaceOrder(link, requestId, {&code, 1}, {&quantity, 1});
        return GcResultOk;
    }
    default:
        return GcResultOk;
    }
}
