/*
 * Turns a player's portal login into a GcLoginTicket for GcLogin, by driving a library that is
 * loaded from the archive. After PortalLogin, the client asks for the list of game accounts and
 * then for a token, and each step starts when the note that answers the previous one arrives. The
 * library's callback posts these notes to the event context, where OnNote handles them if
 * s_attempt and s_isPending show that their login is still running. A failure on the way is
 * reported as GcEventLogin. GcPortalLoad has to succeed first: until it sets s_isReady, the public
 * functions don't call the library.
 */
#include "Net/Conn/GcPortal.h"

#include "Base/Archive/FcPort.h"
#include "Base/Crypt/Signature.h"
#include "Base/Platform/Deploy.h"
#include "Base/Platform/EdError.h"
#include "Base/Platform/ExeAddr.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/Param.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Frame/Evt.h"
#include "Host/HostProcess.h"
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcLogin.h"
#include "Net/Conn/GcRequest.h"

#include <atomic>
#include <mutex>

namespace {

constexpr u32 LIBRARY_FILE = 376457;

HostLibrary* s_library;
// Only usable while s_isReady is set. If FindExports fails halfway, some of the pointers are still
// null, and after GcPortalUnload they point into a closed library.
PortalExports s_portal;
bool s_isReady;                                 // the library is loaded and has all functions

// What the player typed has to outlast several notes, because LogInToAuthServer needs it only at
// the end. s_gameAccount also stays for a later login without a name and password.
char16_t s_typedAccount[GcAccountNameSize], s_gameAccount[GcAccountNameSize];
char16_t s_typedCharacter[GcNameSize];
bool s_hasNoCharacter;

// GcPortalNotify, which the library can call from any thread, posts a note to the event context. The token is stored
// separately, so that it isn't part of any event.
constexpr u32 POST_NOTE = 0x10000;
// EvtPost receives this as raw bytes, so the account's name is an array here and not a pointer
// into the library's record.
struct Note {
    u32 attempt;                                // of the login that it belongs to
    u32 code;
    u16 status[4];
    u32 value;
    u32 accountCount;
    char16_t account[GcAccountNameSize];
};
EvtContext* s_context;
// Atomic because GcPortalNotify reads it on the library's thread, while GcLoginPortal and
// GcPortalCancel increase it.
std::atomic<u32> s_attempt;
bool s_isPending;                               // the portal hasn't finished the current login
std::mutex s_tokenLock;
u8 s_token[16];

// Copies what OnNote needs out of the library's record and does nothing else with the login,
// because the other state belongs to the event context's side.
void GcPortalNotify(u32 code, u32, const PortalRecord* record) {
    Note note = {
        .attempt = s_attempt,
        .code = code,
        .status = {},
        .value = record->value,
        .accountCount = 0,
        .account = {},
    };
    std::ranges::copy(record->status, note.status);
    if (PortalNote(code) == PortalNote::Accounts) {
        note.accountCount = record->accounts.count;
        // With no account or several, OnAccounts only needs the count, so no name is copied.
        if (note.accountCount == 1)
            StrCopyW(note.account, record->accounts.names[0], GcAccountNameSize);
    }
    // The token isn't part of the note: the event would keep a copy of it in memory.
    if (PortalNote(code) == PortalNote::Token) {
        // The token has to be in place before EvtPost, because OnNote may handle the note on
        // another thread right after that.
        const std::lock_guard guard(s_tokenLock);
        std::ranges::copy(record->token, s_token);
    }
    EvtPost(s_context, 0, POST_NOTE, &note, sizeof note);
}

// Ends the current login with an error. Once s_isPending is false, OnNote drops further notes of
// the same attempt, so they can't report a second result.
void PostFailure(u32 result, const u16 (&status)[4] = {}, const char16_t* accountName = u"") {
    s_isPending = false;
    GcLoginResult record = {};
    record.result = result;
    std::ranges::copy(status, record.portalStatus);
    StrCopyW(record.accountName, accountName, GcAccountNameSize);
    GcPost(GcEventLogin, record);
}

// If the note reports a failure, posts GcEventLogin with the error and returns true.
bool PostIfFailed(const Note& note) {
    constexpr u32 ambiguous = 42, unambiguous = 242;        // for the auth server, 42 is another error
    // Any status except 0 is a failure. For example, 42 is posted as result 242 while portalStatus
    // keeps the 42, and 57 is posted as 57 in both.
    const u32 status = note.status[0];
    if (status)
        PostFailure(status == ambiguous ? unambiguous : status, note.status);
    return status;
}

// The portal's part ends here. Because s_isPending is cleared first, GcPortalCancel no longer
// reports this login as cancelled, and its outcome is up to GcLogin.
void LogInToAuthServer() {
    s_isPending = false;
    GcLoginTicket ticket = {};
    StrCopyW(ticket.accountName, s_typedAccount, GcAccountNameSize);
    StrCopyW(ticket.characterName, s_typedCharacter, GcNameSize);
    ticket.hasNoCharacter = s_hasNoCharacter;
    if (s_isReady)
        std::copy_n(s_portal.PortalGetUserId(), sizeof ticket.userId, ticket.userId);
    {
        // Moves the token out and wipes the shared copy under one lock, so GcPortalNotify can't
        // write a new token between the two steps.
        const std::lock_guard guard(s_tokenLock);
        std::ranges::copy(s_token, ticket.token);
        explicit_bzero(s_token, sizeof s_token);
    }
    LogPrintf(LOG_PERF, "Portal login success");
    GcLogin(ticket);
    // A plain memset before the end of the function could be optimized away, which would leave the
    // token on the stack.
    explicit_bzero(&ticket, sizeof ticket);
}

// Continues only with exactly one game account, since there is no step in which the player could
// choose. This note doesn't go through PostIfFailed: its status only matters if the list is empty,
// where it selects the more specific result.
void OnAccounts(const Note& note) {
    if (note.accountCount == 1) {
        GcPortalRequestToken(note.account);
    } else if (note.accountCount) {
        LogPrintf(LOG_ERROR, "Too many Tv1 accounts associated with this portal account (n=%u)", note.accountCount);
        PostFailure(GcResultPortalManyAccounts);
    } else {
        LogPrintf(LOG_ERROR, "No Tv1 account associated with this portal account");
        PostFailure(note.status[0] ? GcResultPortalNoAccountStatus : GcResultPortalNoAccount, note.status,
                    g_account.accountName);
    }
}

const char* GetNoteName(u32 code) {
    static constexpr const char* names[] = {
        "MIGRATE_ACCOUNT", nullptr, "AUTH_ASSOCIATE_DEVICE", "AUTH_DISASSOCIATE_DEVICE", "AUTH_PORTAL_ID",
        "REGISTER_PHONE", "AUTHZ_REQUEST", "GRANT_AUTHZ", "DENY_AUTHZ", "WHITELIST_IP", "PRESENCE_WHISPER",
        "PRESENCE_CHANNEL_TALK",
    };
    constexpr u32 firstCode = 5;
    // Code 5 gives index 0 and code 16 gives 11, the last name. A smaller code such as 3 wraps
    // around to a huge index, so the one comparison with the array's size rejects it too. Code 6
    // has a null entry and is also unknown.
    const u32 index = code - firstCode;
    return index < std::size(names) && names[index] ? names[index] : "UNKNOWN_CODE";
}

void OnNote(const EvtDispatchInfo& info, const void* data) {
    const EvtPosted& event = *static_cast<const EvtPosted*>(data);
    if (event.code != POST_NOTE)
        return;
    // Stops the event even if the note turns out to be outdated, because no other handler has a
    // use for POST_NOTE.
    info.Stop();
    const Note& note = *static_cast<const Note*>(event.Data());
    if (note.attempt != s_attempt || !s_isPending)
        return;                                 // the login was cancelled or is complete
    switch (PortalNote(note.code)) {
    case PortalNote::Login:
        // A successful login isn't complete yet. It stays pending while the library lists the
        // accounts, which leads to an Accounts note.
        if (!PostIfFailed(note) && s_isReady)
            s_portal.PortalListGameAccounts(PortalGameCode);
        break;
    case PortalNote::SecondaryAuth:
        if (!PostIfFailed(note))
            GcPost(GcEventSecondaryAuth, note.value);
        break;
    case PortalNote::Token:
        if (PostIfFailed(note))
            LogPrintf(LOG_PERF, "Portal login failure");
        else
            LogInToAuthServer();
        break;
    case PortalNote::Accounts:
        OnAccounts(note);
        break;
    case PortalNote::Quiet:
        break;
    // An unexpected code ends the login with an error, while Quiet leaves it pending.
    default:
        LogPrintf(LOG_ERROR, "Unknown PortalNotify code = PORTAL_NOTIFY_%s", GetNoteName(note.code));
        PostFailure(GcResultPortalUnknown);
    }
}

// Loads the library's file from the archive. Returns no data if it is missing, has no valid signature or is older than
// the last one that was used.
std::vector<u8> LoadLibraryFile() {
    HandlePtr<HFile> file;
    if (FileHasDefaultArchive())
        file.reset(FileOpenId(LIBRARY_FILE, ExeFileLoad));
    if (!file)
        return {};
    u32 size;
    void* data = FileLoad(file.get(), &size);
    // The vector gets its own copy because the loaded data is freed on the next line.
    std::vector<u8> image(static_cast<u8*>(data), static_cast<u8*>(data) + size);
    FileFreeLoaded(file.get(), data);
    u32 release;
    if (!CptVerifyImage(image.data(), size, nullptr, DeployGet(Deploy::UpdateKey), release)) {
        LogPrintf(LOG_ERROR, "The login library has no valid signature");
        return {};
    }
    // The same release is accepted again. If release 7 was used last, 6 is ignored, while 7 and 8
    // pass, and 8 becomes the new minimum.
    if (release < InGetRelease(InSigned::LoginLibrary)) {
        LogPrintf(LOG_ERROR, "Ignoring the login library of release %u, because a newer one was used before", release);
        return {};
    }
    InSetRelease(InSigned::LoginLibrary, release);
    return image;
}

// Stores the addresses of the library's functions in s_portal.
bool FindExports() {
    const struct { const char* name; void* target; } exports[] = {
#define PORTAL_EXPORT(name) {#name, &s_portal.name}
        PORTAL_EXPORT(PortalInitialize), PORTAL_EXPORT(PortalInitializeWithParams), PORTAL_EXPORT(PortalStartCleanup),
        PORTAL_EXPORT(PortalDestroy), PORTAL_EXPORT(PortalRegisterNotify), PORTAL_EXPORT(PortalLogin),
        PORTAL_EXPORT(PortalLoginSecondaryAuth), PORTAL_EXPORT(PortalGetUserId), PORTAL_EXPORT(PortalListGameAccounts),
        PORTAL_EXPORT(PortalRequestGameToken), PORTAL_EXPORT(PortalCancelLogin),
        PORTAL_EXPORT(PortalGetGameAccountList),
#undef PORTAL_EXPORT
    };
    // One missing function is enough to fail, so the rest of the code never has to check a single
    // pointer.
    for (const auto& [name, target] : exports) {
        void* function = HostLibraryFind(s_library, name);
        if (!function) {
            LogPrintf(LOG_ERROR, "Portal function %s not found in DLL", name);
            return false;
        }
        // The targets are function pointers of different types, so the address is copied as bytes
        // instead of being assigned through a wrong type.
        std::memcpy(target, &function, sizeof function);
    }
    return true;
}

void InitializePortal(const char16_t* portalAddress) {
    constexpr u32 customPort = 6600;
    if (!*portalAddress)
        return s_portal.PortalInitialize(FcDefaultPort);
    LogPrintfW(LOG_PERF, u"Using Portal DLL %s with %u, %u, %s", InLoginLibrary, 1u, 0u, portalAddress);
    HostAddress server = {};
    ExeAddrParse(server, portalAddress, customPort);
    s_portal.PortalInitializeWithParams(1, 0, &server, customPort, PortalGameCode);
}

}  // namespace

// Replaces the library during a replay. The notes that the library would post then come from the recording.
static constexpr PortalExports REPLAY_PORTAL = {
    .PortalInitialize = [](u32) {},
    .PortalInitializeWithParams = [](u32, u32, const HostAddress*, u32, const char16_t*) {},
    .PortalStartCleanup = [] {},
    .PortalDestroy = [] {},
    .PortalRegisterNotify = [](PortalCallback, u32) {},
    .PortalLogin = [](const char16_t*, const char16_t*, const char16_t*) { return 0u; },
    .PortalLoginSecondaryAuth = [](const char16_t*, u32) { return 0u; },
    .PortalGetUserId = []() -> const u8* {
        // LogInToAuthServer copies 16 bytes from this pointer, so a replay needs a real array and
        // can't return null.
        static constexpr u8 noUser[16] = {};
        return noUser;
    },
    .PortalListGameAccounts = [](const char16_t*) {},
    .PortalRequestGameToken = [](const char16_t*, const char16_t*) { return 0u; },
    .PortalCancelLogin = [](u32) {},
    .PortalGetGameAccountList = [](PortalAccounts*) { return 0u; },
};

bool GcPortalLoad(const char16_t* portalAddress) {
    // The context and the handler are set up before the library is loaded, so they also exist if
    // loading fails. GcPortalUnload removes the handler in either case.
    s_context = EvtGetContext();
    s_attempt = 0;
    // s_token is static and holds the token from the callback until LogInToAuthServer takes it, so
    // an error in between would find it in memory.
    EdErrorAddWipe([] { EdErrorWipe(s_token, sizeof s_token); });
    EvtSetHandler(EvtTypePosted, OnNote, 0);
    if (EvtIsPlayback()) {
        s_portal = REPLAY_PORTAL;
        s_isReady = true;
        return true;
    }
    const std::vector<u8> image = LoadLibraryFile();
    if (image.empty())
        return false;
    s_library = HostLibraryLoad(image.data(), image.size());
    if (!s_library) {
        LogPrintfW(LOG_ERROR, u"Failed to load Portal .dll '%s' err=%u", InLoginLibrary, ExeIoLastError());
        return false;
    }
    if (!FindExports())
        return false;
    InitializePortal(portalAddress);
    s_isReady = true;
    return true;
}

// Only starts the cleanup. s_isReady stays set so that GcPortalUnload still calls PortalDestroy.
void GcPortalStop() {
    if (s_isReady)
        s_portal.PortalStartCleanup();
}

void GcPortalUnload() {
    if (s_isReady) {
        // Cleared first, so that nothing uses s_portal from here on. PortalDestroy is code inside
        // the library and has to run before HostLibraryClose.
        s_isReady = false;
        s_portal.PortalDestroy();
    }
    HostLibraryClose(s_library);                    // does nothing if it is null
    s_library = nullptr;
    EvtRemoveHandler(EvtTypePosted, OnNote);
}

u32 GcLoginPortal(const char16_t* accountName, const char16_t* password, const char16_t* characterName,
                  const char16_t* extraText) {
    GcCancelRequestsMatching(GcRequestAll & ~GcRequestLeaveGame);
    if (!s_isReady) {
        PostFailure(GcResultPortalAbsent);
        return 0;
    }
    // Notes that the previous login has already posted carry the old number, so OnNote drops them.
    ++s_attempt;
    s_isPending = true;
    s_hasNoCharacter = !characterName || !*characterName;
    StrCopyW(s_typedCharacter, s_hasNoCharacter ? g_account.characterName : characterName, GcNameSize);
    // The copy is needed because GcPortalRequestToken writes its argument to s_gameAccount, which
    // would otherwise be both source and destination. s_typedAccount keeps the name from the
    // earlier login for the ticket.
    if (!accountName || !password)
        return GcPortalRequestToken(std::u16string(s_gameAccount).c_str());
    StrCopyW(s_typedAccount, accountName, GcAccountNameSize);
    StrCopyW(g_account.characterName, s_typedCharacter, GcNameSize);
    StrCopyW(g_account.extraText, extraText, GcNameSize);
    s_portal.PortalRegisterNotify(GcPortalNotify, 0);
    static constexpr const char16_t* languages[] = {u"en", u"ko", u"fr", u"de", u"it", u"es", u"zh-Hant", u"zh-Hans",
                                                    u"ja", u"pl", u"ru"};
    // The order of the languages has to match the values of GcGetLanguage: 0 selects "en", 3 "de"
    // and 10 "ru".
    return s_portal.PortalLogin(accountName, password, languages[GcGetLanguage()]);
}

u32 GcPortalRequestToken(const char16_t* gameAccount) {
    StrCopyW(s_gameAccount, gameAccount, GcAccountNameSize);
    // OnNote ignores the Token note unless a login is pending, and this function can also be
    // called from outside, when none is.
    s_isPending = s_isReady;
    return s_isReady ? s_portal.PortalRequestGameToken(PortalGameCode, s_gameAccount) : 0;
}

u32 GcPortalSecondaryAuth(const char16_t* code, u32 remember) {
    return s_isReady ? s_portal.PortalLoginSecondaryAuth(code, remember) : 0;
}

// The list is cleared first, so the caller sees an empty one if the library isn't ready.
u32 GcPortalGetGameAccounts(PortalAccounts* accounts) {
    *accounts = {};
    return s_isReady ? s_portal.PortalGetGameAccountList(accounts) : 0;
}

void GcPortalCancel() {
    if (!s_isReady)
        return;
    s_portal.PortalCancelLogin(1);
    // Drops notes that are already waiting in the event queue. GcEventLogin is only posted if the
    // portal was still working on the login.
    ++s_attempt;
    if (s_isPending)
        PostFailure(GcResultCancelled);
}
