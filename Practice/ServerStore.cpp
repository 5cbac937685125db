#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcEvent.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerWorld.h"

// The auth server's store. Everything is paid with any card, but for accounts that begin with "poor", and
// only character slots arrive.

namespace {

constexpr u32 CARD_REFUSED = 1001;                      // the reason of a refusal
constexpr u32 DOLLARS = 1, CODE_SLOT = 3;
constexpr struct Ware { u32 code; f32 price, byPhone; } WARES[] = {
    {1, 19.99f},  {2, 19.99f},  {13, 19.99f}, {21, 14.99f}, {CODE_SLOT, 4.99f, 5.99f}, {24, 4.99f, 5.99f},
    {25, 4.99f},  {37, 7.49f},  {38, 9.99f},  {65, 2.99f},  {67, 17.99f},
};

void SendPrices(ServerLink& link, u32 serial) {
    for (const Ware& ware : WARES) {
        const f32 list[4] = {0, ware.price}, byPhone[4] = {0, ware.byPhone};
        link.Send(35, serial, ware.code, list, byPhone, byPhone, u"");
    }
    link.Send(29, serial, 0, DOLLARS);
}

void SendTotal(ServerLink& link, u32 serial, u32 order, std::span<const u32> codes, std::span<const u32> quantities) {
    constexpr f32 taxRate = 0.1f;
    f32 sum = 0;
    for (size_t i = 0; i < std::min(codes.size(), quantities.size()); ++i) {
        if (const Ware* ware = std::ranges::find(WARES, codes[i], &Ware::code); ware != std::end(WARES))
            sum += ware->price * f32(quantities[i]);
        if (order && codes[i] == CODE_SLOT)
            link.world.accounts[link.account].products[PRODUCT_SLOTS] += u16(quantities[i]);
    }
    link.Send(30, serial, 0, order, DOLLARS, sum, 0.f, 0.f, sum * taxRate, sum * (1 + taxRate));
}

}  // namespace

u32 ServerStoreHandleMessage(ServerLink& link, const u32* record) {
    enum : u32 { NO_SUCH_LOGIN = 173, NOT_PAID = 175, NOT_LINKED = 176, FIRST_ORDER = 48'200 };
    ServerAccount& account = link.world.accounts[link.account];
    const u32 serial = record[1];
    switch (record[0]) {
    case AuthStoreOpen.MsgCode: return account.hasStoreAccount ? u32(GcResultOk) : NOT_LINKED;
    case AuthStoreLink.MsgCode:
        if (std::u16string_view(std::get<2>(AuthStoreLink.Take(record))) == u"wrong")
            return NO_SUCH_LOGIN;
        [[fallthrough]];
    case AuthStoreBillingForm.MsgCode: account.hasStoreAccount = true; break;
    case AuthStorePrices.MsgCode:
    case AuthStoreGuestPrices.MsgCode: SendPrices(link, serial); return SERVER_ALREADY_ANSWERED;
    case AuthStoreQuote.MsgCode: {
        constexpr u32 methods[] = {1, 2, 8, 9, 12}, values[] = {~0u, ~0u, ~0u, ~0u, ~0u};
        const auto [_, codes, quantities] = AuthStoreQuote.Take(record);
        SendTotal(link, serial, 0, codes, quantities);
        link.Send(31, serial, std::size(values), values, std::size(methods), methods);
        break;
    }
    case AuthStorePay.MsgCode: {
        if (link.account.starts_with(u"poor"))
            return link.Send(30, serial, CARD_REFUSED, 0, DOLLARS, 0, 0, 0, 0, 0), NOT_PAID;
        const auto fields = AuthStorePay.Take(record);
        SendTotal(link, serial, FIRST_ORDER + ++account.orderCount, std::get<20>(fields), std::get<21>(fields));
        break;
    }
    case AuthStorePhoneOption.MsgCode: link.Send(36, serial, DOLLARS, 0, u"GB", u"TOLVANE", u"555 0142"); break;
    case AuthStorePhonePay.MsgCode: {
        const u32 code = std::get<1>(AuthStorePhonePay.Take(record)), one = 1;
        SendTotal(link, serial, FIRST_ORDER + ++account.orderCount, {&code, 1}, {&one, 1});
        break;
    }
    }
    return GcResultOk;
}
