#include "Game/Client/FriendCli.h"

#include "Base/Platform/Pr.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Text/Text.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/CtFilter.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/GameMsg.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcRequests.h"

namespace {

constexpr u32 MAX_OF_EACH_TYPE = 500;

std::vector<std::unique_ptr<FriendRecord>> s_records;
// For records that the server has given no id yet. Counts down, so that it differs from the server's ids.
u32 s_nextLocalId = ~0u;
u32 s_ownStatus = FRIEND_ONLINE;

bool IsStoredOnServer(u32 type) { return type == FRIEND_FRIEND || type == FRIEND_IGNORED; }
bool IsSameName(const char16_t* a, const char16_t* b) { return *a && StrCompareNIW(a, b) == 0; }

template <typename Test>
FriendRecord* FindIf(const Test& test) {
    const auto found = std::ranges::find_if(s_records, [&](const auto& record) { return test(*record); });
    return found == s_records.end() ? nullptr : found->get();
}
FriendRecord* FindById(u32 id) { return FindIf([=](const FriendRecord& record) { return record.id == id; }); }
FriendRecord* FindByListedName(const char16_t* name) {
    return FindIf([=](const FriendRecord& record) { return IsSameName(record.name, name); });
}
FriendRecord* FindByName(const char16_t* name) {
    if (FriendRecord* record = FindByListedName(name))
        return record;
    return FindIf([=](const FriendRecord& record) { return IsSameName(record.characterName, name); });
}

void Remove(u32 id) {
    if (std::erase_if(s_records, [=](const auto& record) { return record->id == id; }))
        NotifyWindows(UI_MSG_FRIEND_REMOVED, id);
}

// If the list is full, a new friend or ignored player is refused. In the lists of players met, the oldest one makes
// room.
void Insert(FriendRecord record, const char16_t* name, const char16_t* characterName) {
    if (FriendCount(record.type) >= MAX_OF_EACH_TYPE) {
        if (IsStoredOnServer(record.type))
            return GameMsgRefuse(__func__, record.id, "Too many friends");
        const u32 type = record.type;
        // New records are added at the end, so the first one is the oldest.
        const FriendRecord* oldest = FindIf([=](const FriendRecord& other) { return other.type == type; });
        Remove(oldest->id);
    }
    StrCopyW(record.name, name, GcNameSize);
    StrCopyW(record.characterName, characterName, GcNameSize);
    s_records.push_back(std::make_unique<FriendRecord>(record));
    NotifyWindows(UI_MSG_FRIEND_ADDED, *s_records.back());
}

// Called when the server has sent a new entry of the friend or ignore list, or has updated one. If `canRemove` is set,
// the type FRIEND_ANY means that the entry was removed.
void OnStatus(const GcFriendNotice& notice, bool canRemove) {
    const auto& [name, id, type, status, reportedMap] = notice;
    if (canRemove && type == FRIEND_ANY)
        return Remove(id);
    if (!id || !*name || !IsStoredOnServer(type) || status > FRIEND_UNSEEN)
        return GameMsgRefuse(__func__, id, "No such friend, list or status");
    // A friend with a newer client can be on a map that this client doesn't know.
    const u32 map = reportedMap < MAP_COUNT ? reportedMap : 0;
    if (FriendRecord* record = FindById(id)) {
        const u32 previousStatus = record->status;
        record->type = type;
        record->map = map;
        record->status = status;
        return NotifyWindows(UI_MSG_FRIEND_CHANGED, FriendChangedMsg{record, previousStatus});
    }
    // A new friend has a record with a temporary id. Keep its character name, which the server only sends later.
    std::u16string characterName;
    if (const FriendRecord* temporary = FindByListedName(name)) {
        characterName = temporary->characterName;
        Remove(temporary->id);
    }
    Insert({.type = type, .status = status, .id = id, .map = map}, name, characterName.c_str());
}

void OnRenamed(const GcNameNotice& notice) {
    FriendRecord* record = FindById(notice.value);
    if (!record)
        return GameMsgRefuse(__func__, notice.value, "No such friend");
    StrCopyW(record->characterName, notice.secondName, GcNameSize);
    NotifyWindows(UI_MSG_FRIEND_CHANGED, FriendChangedMsg{record, record->status});
}

// The names of the player whom an answer is about.
struct AnswerNames { const char16_t *listName, *characterName; };

// A friend has a name in the friend list and a character name. If the request contained both, the answer has them in
// `name` and `secondName`. If it only contained the name in the list, that is in `secondName`.
AnswerNames GetNames(const GcFriendResult& answer) {
    const bool hasBothNames = *answer.name != 0;
    if (hasBothNames)
        return {answer.name, answer.secondName};
    return {answer.secondName, u""};
}

void OnRefused(u32 result, const char16_t* listName) {
    constexpr u32 friendFailedText = 1272;
    if (result != GcResultCancelled)
        CommCliPostText(CHAT_ERROR, TextEncodeId(friendFailedText));
    NotifyWindows(UI_MSG_FRIEND_REFUSED, listName);
}

// Called with the server's answer to a request that adds a player to a list, moves them to another one or removes them.
void OnAnswer(const GcFriendResult& answer) {
    const auto [listName, characterName] = GetNames(answer);
    if (answer.result != GcResultOk)
        return OnRefused(answer.result, listName);

    FriendRecord* record = FindByName(listName);
    if (!record)
        record = FindByName(characterName);                 // the player may be in a local list under this name
    const u32 type = answer.value;
    if (type == FRIEND_ANY) {                               // the player was removed from the lists
        if (record)
            Remove(record->id);
        return;
    }
    if (!IsStoredOnServer(type) || !*listName)
        return;
    if (!record)
        return Insert({.type = type, .id = s_nextLocalId--}, listName, characterName);
    record->type = type;
    NotifyWindows(UI_MSG_FRIEND_CHANGED, FriendChangedMsg{record, record->status});
}

// Also called after a logout or a lost connection.
void OnLoginChanged() {
    if (GcIsAuthLoggedIn())
        return;                                             // another character of the same account has the same lists
    // The server sends the friends again after the next login.
    std::erase_if(s_records, [](const auto& record) { return record->type == FRIEND_FRIEND; });
    // Players stay ignored, but the server may send other ids for them.
    for (const auto& record : s_records)
        if (record->type == FRIEND_IGNORED)
            record->id = s_nextLocalId--;
    NotifyWindows(UI_MSG_FRIENDS_REPLACED);
}

void OnPosted(const EvtDispatchInfo&, const void* data) {
    const auto& event = *static_cast<const EvtPosted*>(data);
    switch (event.code) {
    case GcEventFriend: return OnAnswer(GcEventFriend.Read(event.Data()));
    case GcEventFriendStatus: return OnStatus(GcEventFriendStatus.Read(event.Data()), false);
    case GcEventFriendStatus2:
        return OnStatus(GcEventFriendStatus2.Read(event.Data()), true);    // can also remove a friend
    case GcEventFriendRenamed: return OnRenamed(GcEventFriendRenamed.Read(event.Data()));
    case GcEventChatFilter: return CtFilterReset();
    case GcEventLoginChanged: return OnLoginChanged();
    }
}

}  // namespace

void FriendListStart() { EvtSetHandler(EvtTypePosted, OnPosted, 0); }

void FriendListStop() {
    EvtRemoveHandler(EvtTypePosted, OnPosted);
    FriendCliClear();
}

void FriendCliClear() { s_records.clear(); }

const FriendRecord* FriendEnum(u32& cursor) { return cursor < s_records.size() ? s_records[cursor++].get() : nullptr; }
const FriendRecord* FriendFindById(u32 id) { return FindById(id); }
const FriendRecord* FriendFindByName(const char16_t* name) { return FindByName(name); }

u32 FriendCount(u32 type) {
    return u32(std::ranges::count_if(s_records, [=](const auto& record) { return !type || record->type == type; }));
}

static bool IsListedAs(const char16_t* name, u32 type) {
    return FindIf([=](const FriendRecord& record) {
        return record.type == type && (IsSameName(record.name, name) || IsSameName(record.characterName, name));
    });
}
bool FriendIsIgnored(const char16_t* name) { return IsListedAs(name, FRIEND_IGNORED); }
bool FriendMayWhisper(const char16_t* name) {
    const bool hasFriendList = GcIsLoggedIn();          // false while there is no connection to the auth server
    return !FriendIsIgnored(name) &&
           (!hasFriendList || !PrGetFlag(PrFlagIgnoreStrangers) || IsListedAs(name, FRIEND_FRIEND));
}

void FriendAdd(const char16_t* name, const char16_t* characterName, u32 type) {
    if (IsStoredOnServer(type))
        GcFriendRequestWithName(name, characterName, type);
    else if (*name && !FindByName(name))
        Insert({.type = type, .id = s_nextLocalId--}, name, characterName);
}

void FriendRemove(u32 id) {
    const FriendRecord* record = FindById(id);
    if (record && IsStoredOnServer(record->type))
        GcFriendRequest(record->name, FRIEND_ANY);
    else
        Remove(id);
}

// Moves a player to another list. A player who is only in a local list is added to the new list as if for the first
// time.
void FriendSetType(u32 id, u32 type) {
    const FriendRecord* found = FindById(id);
    if (!found)
        return;
    if (IsStoredOnServer(found->type))
        return GcFriendRequest(found->name, type);
    const FriendRecord previous = *found;               // a copy, because the record may be removed now
    // If the server stores the new list, the player stays in the old one until it has answered.
    const bool waitsForServer = IsStoredOnServer(type);
    if (!waitsForServer)
        Remove(id);
    FriendAdd(previous.name, previous.characterName, type);
}

u32 FriendGetOwnStatus() { return s_ownStatus; }

void FriendSetStatus(u32 status) {
    ASSERT(status <= FRIEND_AWAY);
    s_ownStatus = status;
    GcSetOnlineStatus(status);
}
