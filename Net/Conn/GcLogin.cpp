/*
 * Logs an account in through the auth server. GcLogin queues a LoginRequest, which selects a
 * server, sends the ticket and gathers the answer from several messages that are matched to it by
 * serial number. Most of the answer stays in the request until Complete, which copies it to
 * g_account only if the login has succeeded, and posts GcEventLogin in either case. The message
 * handlers at the end ignore data for a request that no longer awaits its answer.
 */
#include "Net/Conn/GcLogin.h"

#include "Base/Platform/EdError.h"
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcRequest.h"

namespace {

u8 s_token[16];                         // of the current login, to remove its copies from crash reports

class LoginRequest final : public GcRequest {
public:
    // The names are copied to the record now, so the event can report them even if the login
    // fails. The extra text must be taken from g_account here, because Send clears the previous
    // login there.
    explicit LoginRequest(const GcLoginTicket& ticket) : GcRequest(GcTypeLogin), ticket(ticket) {
        StrCopyW(record.accountName, ticket.accountName, GcAccountNameSize);
        StrCopyW(record.characterName, ticket.characterName, GcNameSize);
        StrCopyW(record.extraText, g_account.extraText, GcNameSize);
        std::ranges::copy(ticket.token, s_token);
    }
    // Wipes the ticket, the record with its game token, and the static copy of the token, however
    // the request has ended.
    ~LoginRequest() override {
        explicit_bzero(&ticket, sizeof ticket);
        explicit_bzero(&record, sizeof record);
        explicit_bzero(s_token, sizeof s_token);
    }

    GcLoginResult record = {};
    std::vector<GcCharacterRecord> characters;          // copied to g_account if the login succeeds

private:
    bool Start() override {
        constexpr u32 onlyGroup = 0;
        // A change of group makes the existing auth connection useless for this login, so it is
        // cleared before the request goes on.
        if (GcConnSelectServer(onlyGroup, GcGetRememberedAuthAddress()))
            GcAuthClearConnection();
        return true;
    }

    void Send() override {
        AuthLogin(serial, ticket.userId, ticket.token, record.characterName, record.extraText);
        // The previous login is dropped only when the new one is really sent. While the request is
        // still waiting in the queue, g_account keeps its old contents.
        g_account.ClearLogin();
        // Set only now, so a request that hasn't been sent doesn't count as one that logs in.
        id |= GcRequestLogsIn;
    }

    void OnLoginReply(const GcLoginReply& reply) override {
        record.region = reply.region;
        record.valueB = reply.valueB;
        record.contentMask = reply.contentMask;
        record.featureMask = reply.featureMask;
        std::ranges::copy(reply.valueA, record.valueA);
        std::ranges::copy(reply.gameToken, record.gameToken);
        record.accountKind = reply.kind;
        record.licence = reply.licence;
        record.renamesUsed = reply.renamesUsed;
        // Copied, because the account takes over the products only later, in UpdateAccount.
        products.assign(reply.products.begin(), reply.products.end());
    }

    void OnServerAddress(const HostAddress& address, u32 value) override {
        record.address = address;
        // Shares its field with the region from OnLoginReply, so the message that arrives last
        // decides.
        record.region = value;
    }

    void Complete() override {
        record.result = result;
        if (result == GcResultCancelled)
            GcConnCloseKind(GcServer::Auth);
        if (IsAwaitingAnswer()) {
            // The server hasn't answered, and perhaps it accepts no logins at all. Look up other servers now, so that
            // the next login doesn't have to wait.
            GcAuthExpireAddresses();
            GcConnSelectServer(GcSelectionCurrent, {});
        }
        // The account is updated before the event is posted, so that whoever handles the event
        // finds the new state in g_account. After a failure the record is posted too, with details
        // such as the length of a suspension.
        if (result == GcResultOk)
            UpdateAccount();
        GcPost(GcEventLogin, record);
    }

    void UpdateAccount() {
        g_account.loginRegion = g_account.region = s32(record.region);
        std::ranges::copy(record.valueA, g_account.valueA);
        std::ranges::copy(record.gameToken, g_account.gameToken);
        g_account.kind = record.accountKind;
        g_account.accountNameState = record.accountNameState;
        g_account.renamesUsed = record.renamesUsed;
        g_account.SetAccess({record.contentMask, record.featureMask}, products);
        StrCopyW(g_account.accountName, record.accountName, GcAccountNameSize);
        StrCopyW(g_account.characterName, record.characterName, GcNameSize);
        // Add the characters to the list instead of replacing it: if a player logs in again, the server may omit some.
        for (const GcCharacterRecord& character : characters)
            *GcFindCharacter(character.name, true) = character;
        // Unless the player has chosen a character, select the first one, which is the server's default.
        const auto& available = characters.empty() ? g_account.characters : characters;
        // An empty name means that the ticket named no character. If this login has delivered no
        // characters, the choice falls on the first one already known in g_account.
        if (!*g_account.characterName && !available.empty())
            StrCopyW(g_account.characterName, available[0].name, GcNameSize);
        // Tell the server which online status the player has chosen. This isn't done if the command line has named a
        // character to log in with (ParamCharacter).
        if (ticket.hasNoCharacter)
            GcSetOnlineStatus(g_account.onlineStatus);
    }

    GcLoginTicket ticket;
    std::vector<u8> products;
};

// Called once per character. The data has at most 64 bytes because of the limit in Receive, and
// the copy at the end relies on it: a higher limit there needs a larger field in
// GcCharacterRecord.
void OnCharacter(u32 serial, const u8 (&key)[16], u32 refusal, const char16_t* name, std::span<const u8> data) {
    constexpr size_t maxCharacters = 1000;          // far more than accounts have
    auto* request = GcFindAwaitingAnswer<LoginRequest>(serial);
    if (!request || request->characters.size() >= maxCharacters)
        return;
    GcCharacterRecord& character = request->characters.emplace_back();
    character.size = u32(data.size());
    character.refusal = refusal;
    StrCopyW(character.name, name, GcNameSize);
    std::ranges::copy(key, character.key);
    std::ranges::copy(data, character.data);
}

// Posts the state at once, before the login is complete, and also keeps it in the record for
// UpdateAccount.
void OnAccountNameState(u32 serial, u32 state) {
    if (auto* request = GcFindAwaitingAnswer<LoginRequest>(serial)) {
        request->record.accountNameState = state;
        GcPost(GcEventAccountNameState, state);
    }
}

// Unlike the characters, the preferences go straight to g_account without waiting for the result
// of the login.
void OnPreferences(u32 serial, std::span<const u8> data) {
    if (!GcFindAwaitingAnswer<LoginRequest>(serial))
        return;
    g_account.preferences.assign(data.begin(), data.end());
    g_account.preferencesState = GcPreferencesStored;
}

void OnSuspension(u32 serial, u32 minutes, u32 reason, u32 result) {
    if (auto* request = GcFindAwaitingAnswer<LoginRequest>(serial)) {
        request->record.suspensionMinutes = minutes;
        request->record.suspensionReason = reason;
    }
    // Must come last: the reply gives the request its result, and the record has to contain the
    // minutes and the reason before it is posted.
    GcRequestReplied(serial, result);
}

void OnMatrixCard(u32 serial, const u8 (&positions)[12]) {
    if (auto* request = GcFindAwaitingAnswer<LoginRequest>(serial)) {
        request->record.hasMatrixCard = 1;
        // The 12 bytes fill the three u32 positions exactly, so the size of the blob in Receive
        // and the array must change together.
        std::memcpy(request->record.matrixPositions, positions, sizeof positions);
    }
}

// Each message starts with the serial number of the request, which the handlers use to find it.
constexpr MsgRecvEntry Receive[] = {
    MsgIn<AUTH_MSG_CHARACTER, u32, MsgBlob<16>, u32, MsgText<20>, MsgList<u8, 64>>::To<OnCharacter>,
    MsgIn<AUTH_MSG_ACCOUNT_NAME_STATE, u32, u32>::To<OnAccountNameState>,
    MsgIn<AUTH_MSG_PREFERENCES, u32, MsgList<u8, 2048>>::To<OnPreferences>,
    MsgIn<AUTH_MSG_SUSPENSION, u32, u32, u32, u32>::To<OnSuspension>,
    MsgIn<AUTH_MSG_MATRIX_CARD, u32, MsgBlob<12>>::To<OnMatrixCard>,
};

}  // namespace

const MsgTables GcLoginTables = {{}, Receive};

void GcLogin(const GcLoginTicket& ticket) {
    // Registered before the request copies the token to s_token, so a crash report can't be
    // written in between with the token still in it.
    EdErrorAddWipe([] { EdErrorWipe(s_token, sizeof s_token); });
    // The request adds itself to the queue, which owns it, so nothing is deleted here.
    new LoginRequest(ticket);
    GcPumpRequests();
}
