// The login library of the practice world. It accepts every name and password without asking a server. Names that begin
// with one of these words test something else:
//
//   fail       the name or the password is wrong
//   code       a second step is required, unless the user has asked to skip it on this machine
//   none, many the user has no game account, or more than one
//   thread     results are reported from another thread
//   twice      each result is reported twice

#include "Net/Conn/GcPortalApi.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <thread>

namespace {

// The names of a user's game accounts. Most users have only the last account. The order differs from the sorted list
// that the client shows, so that tests notice if the client confuses the accounts.
constexpr const char16_t* SECOND_ACCOUNT = u"Practice 2";
constexpr const char16_t* ACCOUNTS[] = {SECOND_ACCOUNT, u"Practice"};
constexpr u16 WRONG_PASSWORD = 6;
constexpr u32 CODE_SENT_BY_MAIL = 4;

PortalCallback s_notify;
std::u16string s_account;
bool s_skipsCode;                       // on this machine, until the program exits
u8 s_userId[16];                        // the start of the name, which identifies the account to the practice servers

bool AccountBeginsWith(std::u16string_view word) { return s_account.starts_with(word); }

void Notify(PortalNote note, const PortalRecord& record) {
    if (AccountBeginsWith(u"thread"))
        std::thread([=] { s_notify(u32(note), 0, &record); }).join();
    else
        s_notify(u32(note), 0, &record);
    if (AccountBeginsWith(u"twice"))
        s_notify(u32(note), 0, &record);
}

u32 CountAccounts() {
    if (AccountBeginsWith(u"none"))
        return 0;
    return AccountBeginsWith(u"many") ? 2 : 1;
}

// Returns a number that distinguishes accounts with the same user id, or 0 if the user id is unique. It may not be
// unique if the name is too long for it, or if this is the user's second game account.
u32 GetAccountNumber(const char16_t* gameAccount) {
    const bool isSecond = gameAccount && gameAccount == std::u16string_view(SECOND_ACCOUNT);
    const bool isLong = s_account.size() >= sizeof s_userId;
    if (!isLong && !isSecond)
        return 0;
    std::u16string fullName = s_account;
    if (isSecond)
        fullName += gameAccount;
    u32 hash = 0;
    for (char16_t letter : fullName)
        hash = hash * 31 + letter;
    return hash;
}

}  // namespace

extern "C" {

void PortalInitialize(u32) {}
void PortalInitializeWithParams(u32, u32, const HostAddress*, u32, const char16_t*) {}
void PortalStartCleanup() {}
void PortalDestroy() {}
void PortalCancelLogin(u32) {}
void PortalRegisterNotify(PortalCallback callback, u32) { s_notify = callback; }

// Every account exists and accepts every password, unless its name begins with "fail".
u32 PortalLogin(const char16_t* account, const char16_t*, const char16_t*) {
    s_account = account;
    std::ranges::fill(s_userId, 0);
    std::copy_n(s_account.begin(), std::min(s_account.size(), sizeof s_userId), s_userId);
    PortalRecord record = {};
    if (AccountBeginsWith(u"fail"))
        record.status[0] = WRONG_PASSWORD;
    const bool needsCode = AccountBeginsWith(u"code") && !s_skipsCode;
    if (needsCode)
        record.value = CODE_SENT_BY_MAIL;
    Notify(needsCode ? PortalNote::SecondaryAuth : PortalNote::Login, record);
    return 0;
}

u32 PortalLoginSecondaryAuth(const char16_t*, u32 skipsNextCodes) {
    s_skipsCode = skipsNextCodes;
    Notify(PortalNote::Login, {});
    return 0;
}

const u8* PortalGetUserId() { return s_userId; }

u32 PortalGetGameAccountList(PortalAccounts* accounts) {
    const u32 count = CountAccounts();
    *accounts = {std::end(ACCOUNTS) - count, count};
    return 0;
}

void PortalListGameAccounts(const char16_t*) {
    PortalRecord record = {};
    PortalGetGameAccountList(&record.accounts);
    Notify(PortalNote::Accounts, record);
}

// The token consists of arbitrary bytes. Only the last four have a meaning: the number of the account.
u32 PortalRequestGameToken(const char16_t*, const char16_t* gameAccount) {
    // Tests search the memory for the token, so it must not exist as a constant.
    static volatile u8 first = 0xC3;
    PortalRecord record = {};
    for (u32 i = 0; i < sizeof record.token; ++i)
        record.token[i] = u8(first + 29 * i);
    const u32 accountNumber = GetAccountNumber(gameAccount);
    std::memcpy(std::end(record.token) - sizeof accountNumber, &accountNumber, sizeof accountNumber);
    Notify(PortalNote::Token, record);
    explicit_bzero(&record, sizeof record);
    return 0;
}
}
