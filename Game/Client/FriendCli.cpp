#include "Game/Client/FriendCli.h"

#include "Base/Platform/Pr.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Text/Text.h"
#include "Game/Client/NotifyWindows.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/CtFilter.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/GameMsg.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcRequests.h"

namespace {

constexpr u32 MOST_OF_A_TYPE = 500;

std::vector<std::unique_ptr<FriendRecord>> s_records;
u32 s_nextOwnId = ~0u;                                  // counts down, away from the server's ids
u32 s_ownStatus = FRIEND_ONLINE;

bool IsKeptByServer(u32 type) { return type == FRIEND_FRIEND || type == FRIEND_IGNORED; }
bool IsSameName(const char16_t* a, const char16_t* b) { return *a && StrCompareNIW(a, b) == 0; }

template <typename Test>
FriendRecord* FindIf(const Test& test) {
    const auto found = std::ranges::find_if(s_records, [&](const auto& record) { return test(*record); });
    return found == s_records.end() ? nullptr : found->get();
}
FriendRecord* Find(u32 id) { return FindIf([=](const FriendRecord& record) { return record.id == id; }); }
FriendRecord* FindListedAs(const char16_t* name) {
    return FindIf([=](const FriendRecord& record) { return IsSameName(record.name, name); });
}
FriendRecord* Find(const char16_t* name) {
    FriendRecord* listed = FindListedAs(name);
    return listed ? listed : FindIf([=](const FriendRecord& record) { return IsSameName(record.characterName, name); });
}

void Remove(u32 id) {
    if (std::erase_if(s_records, [=](const auto& record) { return record->id == id; }))
        NotifyWindows(UI_MSG_FRIEND_REMOVED, id);
}

void Insert(FriendRecord record, const char16_t* name, const char16_t* characterName) {
    if (FriendCount(record.type) >= MOST_OF_A_TYPE) {
        if (IsKeptByServer(record.type))
            return GameMsgRefuse(__func__, record.id, "Too many friends");
        Remove(FindIf([&](const FriendRecord& old) { return old.type == record.type; })->id);
    }
    StrCopyW(record.name, name, GcNameSize);
    StrCopyW(record.characterName, characterName, GcNameSize);
    NotifyWindows(UI_MSG_FRIEND_ADDED, *s_records.emplace_back(std::make_unique<FriendRecord>(record)));
}

void OnStatus(const GcFriendNotice& notice, bool mayRemove) {
    const u32 id = notice.w, type = notice.y, status = notice.z, map = notice.x;
    if (mayRemove && type == FRIEND_ANY)
        return Remove(id);
    if (!id || !*notice.name || !IsKeptByServer(type) || status > FRIEND_UNSEEN || map >= MAP_COUNT)
        return GameMsgRefuse(__func__, id, "No such friend, list, status or map");
    if (FriendRecord* record = Find(id)) {
        record->type = type;
        record->map = map;
        return NotifyWindows(UI_MSG_FRIEND_CHANGED, FriendChangedMsg{record, std::exchange(record->status, status)});
    }
    std::u16string characterName;                           // which the server tells only later
    if (const FriendRecord* earlier = FindListedAs(notice.name)) {      // under an id of this client's making
        characterName = earlier->characterName;
        Remove(earlier->id);
    }
    Insert({.type = type, .status = status, .id = id, .map = map}, notice.name, characterName.c_str());
}

void OnRenamed(const GcNameNotice& notice) {
    FriendRecord* record = Find(notice.value);
    if (!record)
        return GameMsgRefuse(__func__, notice.value, "No such friend");
    StrCopyW(record->characterName, notice.secondName, GcNameSize);
    NotifyWindows(UI_MSG_FRIEND_CHANGED, FriendChangedMsg{record, record->status});
}

void OnAnswer(const GcFriendResult& answer) {
    constexpr u32 failedText = 1272;
    const u32 type = answer.value;
    const char16_t* name = *answer.name ? answer.name : answer.secondName;
    FriendRecord* record = Find(name);
    if (!record)
        record = Find(answer.secondName);

    if (answer.result == GcResultOk && type == FRIEND_ANY && record)
        return Remove(record->id);
    if (answer.result == GcResultOk && IsKeptByServer(type) && *name) {
        if (!record)
            return Insert({.type = type, .id = s_nextOwnId--}, name, *answer.name ? answer.secondName : u"");
        record->type = type;
        return NotifyWindows(UI_MSG_FRIEND_CHANGED, FriendChangedMsg{record, record->status});
    }
    if (answer.result != GcResultOk && answer.result != GcResultCancelled)
        CommCliPostText(CHAT_ERROR, TextEncodeId(failedText));
    if (answer.result != GcResultOk)
        NotifyWindows(UI_MSG_FRIEND_REFUSED, name);
}

void OnPosted(const EvtDispatchInfo&, const void* data) {
    const auto& event = *static_cast<const EvtPosted*>(data);
    switch (event.code) {
    case GcEventFriend: return OnAnswer(*static_cast<const GcFriendResult*>(event.Data()));
    case GcEventFriendStatus:
    case GcEventFriendStatus2:
        return OnStatus(*static_cast<const GcFriendNotice*>(event.Data()), event.code == GcEventFriendStatus2);
    case GcEventFriendRenamed: return OnRenamed(*static_cast<const GcNameNotice*>(event.Data()));
    case GcEventChatFilter: return CtFilterReset();
    case GcEventLoggedIn:
        if (GcIsAuthLoggedIn())
            return;                                         // another character of the account has the same
        std::erase_if(s_records, [](const auto& record) { return record->type == FRIEND_FRIEND; });
        for (const auto& record : s_records)                // who is ignored stays so; he may get another id
            if (record->type == FRIEND_IGNORED)
                record->id = s_nextOwnId--;
        return NotifyWindows(UI_MSG_FRIENDS_REPLACED);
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
const FriendRecord* FriendFindById(u32 id) { return Find(id); }
const FriendRecord* FriendFindByName(const char16_t* name) { return Find(name); }

u32 FriendCount(u32 type) {
    return u32(std::ranges::count_if(s_records, [=](const auto& one) { return !type || one->type == type; }));
}

static bool IsListed(const char16_t* name, u32 type) {
    return FindIf([=](const FriendRecord& record) {
        return record.type == type && (IsSameName(record.name, name) || IsSameName(record.characterName, name));
    });
}
bool FriendIsIgnored(const char16_t* name) { return IsListed(name, FRIEND_IGNORED); }
bool FriendMayWhisper(const char16_t* name) {
    const bool knowsFriends = GcIsLoggedIn();           // not while the auth server is away
    return !FriendIsIgnored(name) &&
           (!knowsFriends || !PrGetFlag(PrFlagIgnoreStrangers) || IsListed(name, FRIEND_FRIEND));
}

void FriendAdd(const char16_t* name, const char16_t* characterName, u32 type) {
    if (IsKeptByServer(type))
        GcFriendRequestWithName(name, characterName, type);
    else if (*name && !Find(name))
        Insert({.type = type, .id = s_nextOwnId--}, name, characterName);
}

void FriendRemove(u32 id) {
    const FriendRecord* record = Find(id);
    if (record && IsKeptByServer(record->type))
        GcFriendRequest(record->name, FRIEND_ANY);
    else
        Remove(id);
}

void FriendSetType(u32 id, u32 type) {
    const FriendRecord* found = Find(id);
    if (!found)
        return;
    if (IsKeptByServer(found->type))
        return GcFriendRequest(found->name, type);
    const FriendRecord met = *found;
    if (!IsKeptByServer(type))                          // else he stays until the server has agreed
        Remove(id);
    FriendAdd(met.name, met.characterName, type);
}

u32 FriendGetOwnStatus() { return s_ownStatus; }

void FriendSetStatus(u32 status) {
    ASSERT(status <= FRIEND_AWAY);
    s_ownStatus = status;
    GcSetOnlineStatus(status);
}
