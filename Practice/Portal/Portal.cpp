// The login library of the practice world. It asks nobody: every name and password is good. Names that begin with one
// of these words take another way:
//
//   fail       the portal doesn't know the name or the password
//   code       a second step is needed first
//   none, many no game account, or more than one
//   thread     the answers come from a thread of its own
//   twice      each answer comes twice

#include "Net/Conn/GcPortalApi.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <thread>

namespace {

constexpr const char16_t* ACCOUNTS[] = {u"Practice", u"Practice 2"};
constexpr u16 WRONG_PASSWORD = 6;
constexpr u32 CODE_BY_MAIL = 4;

PortalCallback s_notify;
std::u16string s_account;
u8 s_userId[16];                        // the beginning of the name, by which the practice servers know the account

bool Begins(std::u16string_view word) { return s_account.starts_with(word); }

void Notify(PortalNote note, const PortalRecord& record) {
    if (Begins(u"thread"))
        std::thread([=] { s_notify(u32(note), 0, &record); }).join();
    else
        s_notify(u32(note), 0, &record);
    if (Begins(u"twice"))
        s_notify(u32(note), 0, &record);
}

u32 CountAccounts() { return Begins(u"none") ? 0 : Begins(u"many") ? 2 : 1; }

}  // namespace

extern "C" {

void PortalInitialize(u32) {}
void PortalInitializeWithParams(u32, u32, const HostAddress*, u32, const char16_t*) {}
void PortalStartCleanup() {}
void PortalDestroy() {}
void PortalCancelLogin(u32) {}
void PortalRegisterNotify(PortalCallback callback, u32) { s_notify = callback; }

u32 PortalLogin(const char16_t* account, const char16_t*, const char16_t*) {
    s_account = account;
    std::ranges::fill(s_userId, 0);
    std::copy_n(s_account.begin(), std::min(s_account.size(), sizeof s_userId), s_userId);
    PortalRecord record = {};
    if (Begins(u"fail"))
        record.status[0] = WRONG_PASSWORD;
    if (Begins(u"code"))
        record.value = CODE_BY_MAIL;
    Notify(Begins(u"code") ? PortalNote::SecondaryAuth : PortalNote::Login, record);
    return 0;
}

u32 PortalLoginSecondaryAuth(const char16_t*, u32) {
    Notify(PortalNote::Login, {});
    return 0;
}

const u8* PortalGetUserId() { return s_userId; }

u32 PortalGetGameAccountList(PortalAccounts* out) {
    *out = {ACCOUNTS, CountAccounts()};
    return 0;
}

void PortalListGameAccounts(const char16_t*) {
    PortalRecord record = {};
    PortalGetGameAccountList(&record.accounts);
    Notify(PortalNote::Accounts, record);
}

u32 PortalRequestGameToken(const char16_t*, const char16_t* gameAccount) {
    static volatile u8 first = 0xC3;                // computed anew: a test looks for it in memory
    PortalRecord record = {};
    for (u32 i = 0; i < sizeof record.token; ++i)
        record.token[i] = u8(first + 29 * i);
    // The end of the token tells accounts apart whose names begin alike, and an address's second one from its first.
    const std::u16string other = gameAccount && gameAccount == std::u16string_view(ACCOUNTS[1]) ? gameAccount : u"";
    u32 rest = 0;
    if (s_account.size() >= sizeof s_userId || !other.empty())
        for (char16_t letter : s_account + other)
            rest = rest * 31 + letter;
    std::memcpy(std::end(record.token) - sizeof rest, &rest, sizeof rest);
    Notify(PortalNote::Token, record);
    explicit_bzero(&record, sizeof record);
    return 0;
}
}
