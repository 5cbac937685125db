/*
 * Manages the links to the auth server from connecting until they are freed. AuthSrvDispatch takes
 * the link events, creates an AuthConn for a new link and passes its data to the channel, which
 * calls the handlers registered by GcAuthStart. Several links can be connecting at once, and the
 * first one whose server says hello becomes s_current. Status, nonce and login queries read that
 * pointer, so it has to be cleared before its AuthConn is deleted.
 */
#include "Net/Conn/GcAuth.h"

#include "Base/Platform/EdError.h"
#include "Base/Platform/OsSystemInfo.h"
#include "Base/Platform/OsUser.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Time.h"
#include "Engine/Frame/Evt.h"
#include "Host/HostSystem.h"
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/GcLogin.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcStored.h"

namespace {

constexpr f32 HEARTBEAT_SECONDS = 120;

// One link to an auth server. GcAuthCmdOpen creates it, and the Freed event deletes it. In
// between, it can already be detached but still exist.
struct AuthConn {
    u32 linkId;
    MsgConn* channel;
    u32 nonce = 0;
    bool isConnecting = true;           // until the server has sent its hello
    bool isLoggedIn = false;
    // Belongs to the connection, not to the login: a second login over the same link doesn't send
    // the information again.
    bool hasSentSystemInfo = false;
    std::vector<u8> chatFilter;         // the pieces of a new file that have been received
};

AuthConn* s_current;                    // used for all requests; null before the server's hello
// The number of AuthConns with isConnecting set. Only GcAuthCmdOpen raises it and only
// StopConnecting lowers it.
u32 s_connectingCount;
u32 s_language, s_passwordLength;
u8  s_gameToken[16];                    // of the last login, to remove its copies from crash reports
// From the latest hello, or -1 before the first. It outlives the connection, so GcGetAuthHello
// checks the status before it returns it.
s32 s_territory = -1;

// Sets its own timer again after each heartbeat, so one call keeps them going. Without a current
// connection, the chain ends here.
void SendHeartbeat(const EvtDispatchInfo&, const void*) {
    if (!s_current)
        return;
    // The lowest bit is set so that the value is never 0. This changes the time by 1 ms at most:
    // 5000 becomes 5001.
    AuthHeartbeat(TimeGetMs() | 1);
    EvtSetTimer(SendHeartbeat, s_current->linkId, HEARTBEAT_SECONDS);
}

// Introduces the client on a new link. A nonzero result means failure, and nothing is sent.
bool GcAuthCmdOnEncrypted(void* user, u32 result) {
    if (result)
        return false;
    MsgConn* channel = static_cast<AuthConn*>(user)->channel;
    char16_t userName[32] = u"", computerName[32] = u"";
    OsGetUserName(std::size(userName), userName);
    OsGetComputerName(std::size(computerName), computerName);
    // The channel is named explicitly because this link is not s_current before its hello.
    AuthIntroduction.Send(channel, userName, computerName);
    AuthClient.Send(channel, ProductGetBuildId(), GcGetClientId());
    // 0 is the initial value, so this is skipped until a language has been set. A language chosen
    // before the link existed reaches the server here.
    if (s_language)
        AuthLanguage.Send(channel, s_language);
    MsgConnFlush(channel);
    GcAddToBatch(channel);
    return true;
}

bool GcAuthCmdOpen(const GcLinkEvent& event, void*& connection) {
    // A server has already answered, so a further link isn't needed.
    if (s_current)
        return false;
    MsgConn* channel = MsgConnCreate(event.socket, MsgProtocolAuth, GcAuthCmdOnEncrypted, event.secret);
    if (!channel)
        return false;
    // Written through the reference to the dispatcher's pointer, which hands the AuthConn back
    // with later events of the link.
    connection = new AuthConn{event.linkId, channel};
    ++s_connectingCount;
    // Remembered before the server has proved itself. GcAuthCmdDetach forgets it again if the link
    // ends without a hello.
    GcRememberAuthAddress(event.address);
    return true;
}

// Can be called repeatedly. The flag ensures that each connection is subtracted from the count
// only once.
void StopConnecting(AuthConn& connection) {
    if (!connection.isConnecting)
        return;
    connection.isConnecting = false;
    --s_connectingCount;
}

// Can run twice for one link, first when it closes or its data is invalid and again when it is
// freed. The checks make the second run harmless. It frees nothing.
void GcAuthCmdDetach(AuthConn& connection, bool mustNotify) {
    if (s_current == &connection)
        GcAuthClearConnection();
    // This may not have been the real server. A hotel's network, for example, answers for every server until the guest
    // has paid.
    if (connection.isConnecting)
        GcAuthExpireAddresses();
    // Must follow the check above, which still needs the flag.
    StopConnecting(connection);
    // The flag is cleared before the notification, so a second detach finds it false and doesn't
    // report the loss again.
    const bool wasLoggedIn = connection.isLoggedIn;
    connection.isLoggedIn = false;
    if (wasLoggedIn && mustNotify) {
        LogPrintf(LOG_DEBUG, "Login server connection lost");
        GcPostLoggedIn();
    }
}

// The server's first message. Another link may have been opened while this one was still connecting. The first server
// that answers is used for all requests.
void OnHello(AuthConn* connection, u32 nonce, u32 territory, u32, u32) {
    connection->nonce = nonce;
    if (!s_current) {
        // Must come first, because SendHeartbeat does nothing while s_current is null.
        s_current = connection;
        // Called directly, this sends the first heartbeat at once and starts the timer.
        SendHeartbeat({}, nullptr);
        AuthChatFilterCheck(GcChatFilterCrc());
        StopConnecting(*connection);
    }
    s_territory = s32(territory);
    GcPost(GcEventHello, territory);
}

void SendSystemInfo(AuthConn& connection) {
    // Collected at the first login and reused by later connections, as a static is initialized
    // only once.
    static const auto system = [] {
        SystemInfoRecord record;
        OsGetSystemInfo(record);
        return record;
    }();
    connection.hasSentSystemInfo = true;
    AuthSystemInfo.Send(connection.channel, {reinterpret_cast<const u8*>(&system), sizeof system}, GcGetClientId());
    AuthVersion.Send(connection.channel, HostSystemGet().word, s_passwordLength);
}

// Passes the reply to the request that waits for it under this serial. The request may be gone,
// for example because GcResetAccount has cancelled it. The fields are then dropped, but the
// connection still counts as logged in.
void OnLoginReply(AuthConn* connection, u32 serial, u32 region, u32 valueB, u64 contentMask, u64 featureMask,
                  const u8 (&valueA)[16], const u8 (&gameToken)[16], u32 kind, std::span<const u8> products,
                  u32 licence, u32 renamesUsed) {
    std::ranges::copy(gameToken, s_gameToken);
    if (GcRequest* request = GcFindAwaitingAnswer<GcRequest>(serial))
        request->OnLoginReply({region, valueB, contentMask, featureMask, valueA, gameToken, kind, products, licence,
                               renamesUsed});
    // Set after the request has handled the reply, so during a first login GcIsAuthLoggedIn still
    // returns false in there.
    connection->isLoggedIn = true;
    if (!connection->hasSentSystemInfo)
        SendSystemInfo(*connection);
}

// The pieces are collected per connection, so the start of a file from a broken link never mixes
// with pieces from the next one.
void OnChatFilter(AuthConn* connection, std::span<const u8> piece) {
    GcChatFilterReceive(connection->chatFilter, piece);
}

constexpr MsgSendEntry Send[] = {
    AuthHeartbeat, AuthIntroduction, AuthClient, AuthLogout, AuthOnlineStatus, AuthSystemInfo, AuthText, AuthVersion,
    AuthLanguage, AuthChatFilterCheck, AuthLicence,
    AuthChangeAccountName, AuthGetContent, AuthValidation, AuthAccountText, AuthChangePassword, AuthPreferencesChunk,
    AuthPreferencesSize, AuthGetDetails, AuthSetDetails, AuthMatrixAnswer, AuthGetOffer, AuthLogin,
    AuthDeleteCharacter, AuthCreateCharacter, AuthPlayCharacter, AuthDistrictCounts, AuthFriend, AuthFriendWithName,
    AuthEnterMapOf, AuthEnterMap, AuthRenameCharacter, AuthPaidRename,
    AuthStoreOpen, AuthStoreBillingForm, AuthStoreLink, AuthStorePrices, AuthStoreQuote, AuthStoreClose,
    AuthStoreGuestPrices, AuthStorePhonePay, AuthStorePhoneOption, AuthStorePay,
};
// Entries without a handler describe messages to which the client doesn't react.
constexpr MsgRecvEntry Receive[] = {
    MsgIn<AUTH_MSG_HEARTBEAT, u32>(),
    MsgIn<AUTH_MSG_HELLO, u32, u32, u32, u32>::To<OnHello>,
    MsgIn<2, u32, u32>(),               // answers a request that this client never makes
    MsgIn<AUTH_MSG_ACCOUNT, u32, u32, u32, u64, u64, MsgBlob<16>, MsgBlob<16>, u32, MsgList<u8, 200>, u8,
          u32>::To<OnLoginReply>,
    MsgIn<AUTH_MSG_CHAT_FILTER, MsgList<u8, 4096>>::To<OnChatFilter>,
};

}  // namespace

const MsgTables GcAuthTables = {Send, Receive};

// A module's messages to or from the auth server work only if its tables are listed here, since
// GcAuthStart registers just these.
std::span<const MsgTables* const> AuthMsgAllTables() {
    static constexpr const MsgTables* tables[] = {
        &GcAuthTables,    &GcRequestTables,   &GcLoginTables, &GcAccountTables,
        &GcProfileTables, &GcCharacterTables, &GcMapTables,   &GcStoreTables,
    };
    return tables;
}

void GcAuthStart() {
    // The callback reads s_gameToken when it runs, so one registration covers the tokens of all
    // later logins.
    EdErrorAddWipe([] { EdErrorWipe(s_gameToken, sizeof s_gameToken); });
    for (const MsgTables* tables : AuthMsgAllTables())
        MsgProtocolRegister(MsgProtocolAuth, 0, *tables);
    GcChatFilterOpen();
}

void GcAuthStop() {
    MsgProtocolUnregister(MsgProtocolAuth, 0);
    GcChatFilterClose();
}

// `connection` is null until GcAuthCmdOpen has accepted the link, and stays null if it refuses.
// That is why the other cases check it.
bool AuthSrvDispatch(const GcLinkEvent& event, void*& connection) {
    auto* authConnection = static_cast<AuthConn*>(connection);
    switch (event.code) {
    case GcLinkEvent::ConnectFailed:
        // The address that failed may be the remembered one, so that is forgotten.
        GcRememberAuthAddress({});
        return false;
    case GcLinkEvent::Connected:
        return GcAuthCmdOpen(event, connection);
    case GcLinkEvent::Data:
        // The last argument is what the handlers receive as their first parameter.
        if (authConnection && MsgConnReceive(authConnection->channel, event.data, event.size, authConnection))
            return true;
        // Only detaches. The channel and the AuthConn must last until the Freed event, which still
        // uses them.
        if (authConnection)
            GcAuthCmdDetach(*authConnection, true);
        return false;
    case GcLinkEvent::Closed:
        if (authConnection)
            GcAuthCmdDetach(*authConnection, true);
        return false;
    case GcLinkEvent::Freed:
        if (authConnection) {
            // Clears s_current if it points here, which would otherwise dangle after the delete.
            // The player isn't notified at this stage.
            GcAuthCmdDetach(*authConnection, false);
            MsgConnDestroy(authConnection->channel);
            delete authConnection;
        }
        return false;
    }
    FATAL("AuthSrvDispatch failed");
}

MsgConn* GcGetAuthConnection() { return s_current ? s_current->channel : nullptr; }
u32 GcGetAuthNonce() { return s_current ? s_current->nonce : 0; }

void GcAuthClearConnection() {
    // The timer is identified by the link id, so it must be stopped while s_current is still set.
    if (s_current)
        EvtKillTimer(SendHeartbeat, s_current->linkId);
    s_current = nullptr;
}

void GcAuthExpireAddresses() {
    GcConnExpireAddresses();
    GcRememberAuthAddress({});
}

// Returns 0 once a server has said hello, and -1 while a link still waits for that. Otherwise, the
// result is the status of the connection attempts. The link id is 0 unless the status is 0.
s32 GcGetAuthStatus(u32* linkId) {
    *linkId = s_current ? s_current->linkId : 0;
    if (s_current)
        return 0;
    return s_connectingCount ? -1 : GcConnGetStatus();
}

s32 GcAuthIsReady() {
    u32 linkId;
    return GcGetAuthStatus(&linkId);
}

bool GcIsAuthLoggedIn() { return s_current && s_current->isLoggedIn; }

// Keeps the link and s_current, so the next login can use the same connection. It posts no event;
// GcResetAccount does that itself.
void GcLogout() {
    if (!s_current)
        return;
    AuthLogout(0);
    s_current->isLoggedIn = false;
}

s32 GcGetAuthHello(s32* territory) {
    const s32 status = GcAuthIsReady();
    *territory = status ? -1 : s_territory;
    return status;
}

// Accepts 0 to 10 and ignores higher values as well as the current language. The choice is stored
// even without a connection, and GcAuthCmdOnEncrypted sends it on the next link.
void GcSetLanguage(u32 language) {
    constexpr u32 languageCount = 11;
    if (language >= languageCount || language == s_language)
        return;
    s_language = language;
    AuthLanguage(language);
}

u32 GcGetLanguage() { return s_language; }
// Only stored here. SendSystemInfo sends it after the first login on a connection, so it must be
// set before that reply arrives.
void GcSetPasswordLength(u32 length) { s_passwordLength = length; }

// The result is the state of the connection, not the server's answer. The status is stored in
// either case.
s32 GcSetOnlineStatus(u32 status) {
    g_account.onlineStatus = status;
    AuthOnlineStatus(status);
    return GcAuthIsReady();
}

s32 GcSendAuthByte(u32 licence) {
    AuthLicence(licence);
    return GcAuthIsReady();
}

void GcSendAuthText(const char16_t* text) { AuthText(text); }
