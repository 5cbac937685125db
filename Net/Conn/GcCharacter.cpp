/*
 * Turns calls about characters and friends into queued requests to the auth server. Each public
 * request function copies its arguments into a zeroed record, adds a request whose lambda builds
 * the message from that record and a serial number, and then pumps the queue. The record therefore
 * carries the question and later the outcome. The request classes add what differs when a request
 * is sent, answered late or completed: they keep the login in g_account and the character list in
 * step with the server.
 */
#include "Net/Conn/GcQuestion.h"

// Requests about characters and friends.

namespace {

// Creates a request. Its constructor adds it to the queue, which owns it.
template <typename Request, typename Record>
Request* AddRequest(u32 type, GcEvent<Record> event, const Record& record, auto send) {
    return new Request(type, event, record, std::move(send));
}

// Replaces the current login. The selected name and the game token are wiped on sending, and this
// class stores a new token only on success, so a refused request leaves the account without one.
class PlayRequest final : public GcQuestion<GcPlayResult> {
public:
    using GcQuestion::GcQuestion;

private:
    void Send() override {
        GcQuestion::Send();
        *g_account.characterName = 0;
        explicit_bzero(g_account.gameToken, sizeof g_account.gameToken);
        id |= GcRequestLogsIn;
    }
    // The token waits in the record, because the result is not known until Complete.
    void OnLoginReply(const GcLoginReply& reply) override { std::ranges::copy(reply.gameToken, record.gameToken); }
    void OnServerAddress(const HostAddress& address, u32 value) override {
        record.address = address;
        record.value = value;
    }
    void Complete() override {
        // The token is stored before the base class completes the request, so that whatever this
        // triggers already finds it in g_account.
        if (result == GcResultOk)
            std::ranges::copy(record.gameToken, g_account.gameToken);
        GcQuestion::Complete();
    }
};

class DeleteRequest final : public GcQuestion<GcCharacterResult> {
public:
    using GcQuestion::GcQuestion;

private:
    bool AcceptsLateAnswer() const override { return true; }
    void OnLateSuccess() override {
        // With false, the look-up can return null for a name that isn't listed.
        if (!GcFindCharacter(record.name, false))
            return;                                 // the characters of another account are listed now
        result = GcResultOk;
        Complete();
    }
    void Send() override {
        GcQuestion::Send();
        // Only deleting the selected character ends the login; for other names, the account keeps
        // its name and token.
        if (StrCompareNW(record.name, g_account.characterName) != 0)
            return;
        *g_account.characterName = 0;
        explicit_bzero(g_account.gameToken, sizeof g_account.gameToken);
        id |= GcRequestLogsIn;
    }
    void Complete() override {
        GcQuestion::Complete();
        constexpr u32 deleted = 3600;
        // The entry stays in the list and is only marked by its state. The record is read after
        // the base class has completed, so that call must not destroy the request.
        if (result == GcResultOk)
            GcFindCharacter(record.name, true)->state = deleted;
    }
};

class CreateRequest final : public GcQuestion<GcCreateResult> {
public:
    using GcQuestion::GcQuestion;
    // Kept beside the record because it isn't sent to the server; it only goes into the list when
    // the creation succeeds.
    u8 key[16];

private:
    void Complete() override {
        GcQuestion::Complete();
        if (result != GcResultOk)
            return;
        // The name is usually new here, so with true the look-up has to supply an entry for it.
        GcCharacterRecord& character = *GcFindCharacter(record.name, true);
        character.state = 0;
        character.size = record.size;
        std::ranges::copy(key, character.key);
        // Copies the whole buffer, not just size bytes. The rest is zero, as GcCreateCharacter
        // starts from a zeroed record.
        std::ranges::copy(record.data, character.data);
    }
};

class RenameRequest final : public GcQuestion<GcRenameResult> {
public:
    using GcQuestion::GcQuestion;

private:
    bool AcceptsLateAnswer() const override { return true; }
    void OnLateSuccess() override {
        if (!GcFindCharacter(record.oldName, false))
            return;
        result = GcResultOk;
        Complete();
    }
    void Complete() override {
        if (result == GcResultOk) {
            // The entry gets its new name before the base class completes, so code that reacts to
            // the result can find the character by that name.
            GcCharacterRecord& character = *GcFindCharacter(record.oldName, true);
            StrCopyW(character.name, record.newName, GcNameSize);
            character.refusal = 0;
        }
        GcQuestion::Complete();
    }
};

// Serves both kinds of rename, which differ only in their event and message. The two messages take
// the same arguments: serial number, old name, new name.
void Rename(GcEvent<GcRenameResult> event, const char16_t* oldName, const char16_t* newName, auto sendMessage) {
    GcRenameResult record = {};
    StrCopyW(record.newName, newName, GcNameSize);
    StrCopyW(record.oldName, oldName, GcNameSize);
    // Captures sendMessage by value, because the request may be sent after this function has
    // returned.
    AddRequest<RenameRequest>(GcTypeRename, event, record, [sendMessage](u32 serial, const GcRenameResult& names) {
        sendMessage(serial, names.oldName, names.newName);
    });
    GcPumpRequests();
}

class FriendRequest final : public GcQuestion<GcFriendResult> {
public:
    using GcQuestion::GcQuestion;

private:
    // The server corrects the spelling of the name.
    void OnText(const char16_t* text) override {
        // An empty text keeps the name as the player entered it.
        if (*text)
            StrCopyW(record.secondName, text, GcNameSize);
    }
};

void OnFriend(u32 serial, u32 value, const char16_t* name) {
    // Answers whose serial number matches no waiting friend request are ignored.
    if (!GcFindAwaitingAnswer<FriendRequest>(serial))
        return;
    // As in GcFriendRequest, the name goes into secondName and the first name stays empty.
    GcFriendResult notice = {0, value, {}, {}};
    StrCopyW(notice.secondName, name, GcNameSize);
    GcPost(GcEventFriend, notice);
}

// The field types must match the parameters of OnFriend in number and order.
constexpr MsgRecvEntry Receive[] = {
    MsgIn<AUTH_MSG_FRIEND_ANSWER, u32, u32, MsgText<20>>::To<OnFriend>,
};

}  // namespace

const MsgTables GcCharacterTables = {{}, Receive};

void GcPlayCharacter(const char16_t* name) {
    GcPlayResult record = {};
    StrCopyW(record.name, name, GcNameSize);
    AddRequest<PlayRequest>(GcTypePlay, GcEventCharacterPlayed, record, [](u32 serial, const GcPlayResult& character) {
        AuthPlayCharacter(serial, character.name);
    });
    GcPumpRequests();
}

void GcCreateCharacter(const char16_t* name, const u8 (&key)[16], std::span<const u8> data) {
    // The record's buffer is fixed, so longer data would overrun it in the copy below.
    ASSERT(data.size() <= GcCharacterDataSize);
    GcCreateResult record = {0, u32(data.size()), {}, {}};
    StrCopyW(record.name, name, GcNameSize);
    std::ranges::copy(data, record.data);
    auto send = [](u32 serial, const GcCreateResult& character) {
        // Sends only the used part of the buffer: for 40 bytes of data, a list of 40.
        AuthCreateCharacter(serial, character.name, {character.data, character.size});
    };
    auto* request = AddRequest<CreateRequest>(GcTypeCreate, GcEventCharacterCreated, record, send);
    // The request is already queued, but the key still has to be set before the pump can send it.
    std::ranges::copy(key, request->key);
    GcPumpRequests();
}

// Overwrites the entry of that name as a whole, including its state and refusal.
void GcNoteCharacter(const GcCharacterRecord& character) { *GcFindCharacter(character.name, true) = character; }

void GcDeleteCharacter(const char16_t* name) {
    GcCharacterResult record = {};
    StrCopyW(record.name, name, GcNameSize);
    auto send = [](u32 serial, const GcCharacterResult& character) { AuthDeleteCharacter(serial, character.name); };
    AddRequest<DeleteRequest>(GcTypeDelete, GcEventCharacterDeleted, record, send);
    GcPumpRequests();
}

void GcRenameCharacter(const char16_t* oldName, const char16_t* newName) {
    Rename(GcEventCharacterRenamed, oldName, newName, AuthRenameCharacter);
}

void GcPaidRenameCharacter(const char16_t* oldName, const char16_t* newName) {
    Rename(GcEventPaidRename, oldName, newName, AuthPaidRename);
}

void GcFriendRequest(const char16_t* name, u32 value) {
    GcFriendResult record = {0, value, {}, {}};
    StrCopyW(record.secondName, name, GcNameSize);
    AddRequest<FriendRequest>(GcTypeFriend, GcEventFriend, record, [](u32 serial, const GcFriendResult& friendResult) {
        AuthFriend(serial, friendResult.value, friendResult.secondName);
    });
    GcPumpRequests();
}

// Uses the same request class as GcFriendRequest, so a corrected spelling from the server replaces
// secondName and never name.
void GcFriendRequestWithName(const char16_t* name, const char16_t* secondName, u32 value) {
    GcFriendResult record = {0, value, {}, {}};
    StrCopyW(record.name, name, GcNameSize);
    StrCopyW(record.secondName, secondName, GcNameSize);
    AddRequest<FriendRequest>(GcTypeFriend, GcEventFriend, record, [](u32 serial, const GcFriendResult& friendResult) {
        AuthFriendWithName(serial, friendResult.value, friendResult.name, friendResult.secondName);
    });
    GcPumpRequests();
}
