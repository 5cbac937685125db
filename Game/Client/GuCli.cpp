#include "Game/Client/GuCli.h"

#include "Base/rtl/Time.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ClientContext.h"
#include "Game/Client/NotifyWindows.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCliServer.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PendingChange.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/GuMsg.h"

#include <deque>

namespace {

constexpr size_t MOST_MEMBERS = 1000, MOST_ALLIES = 100, MOST_INVITATIONS = 256, MOST_HISTORY = 1000;

struct MessageOfTheDay { std::u16string text, author; };

struct OwnGuild {
    u32 index = 0;
    u32 rank = GUILD_RANK_NONE;
    GuildKey key = {};
    u32 hallMap = MAP_NONE;
    std::map<u32, GuildMember> members;
    struct { u32 id = 0, receivedMs = 0, status = 0; } changing;        // as he was before
    std::vector<GuildAllianceEntry> alliance;
    std::deque<GuildHistoryEntry> history;
    MessageOfTheDay motd;
    TPendingChange<MessageOfTheDay> ownMotd{UI_MSG_GUILD_MOTD};
    u32 motdTransaction = 0;
};

struct GuCliContext {
    bool isReady = false;
    std::u16string playerName;
    OwnGuild own;
    u32 lastMemberId = 0;
    u32 mapGuild = 0;
    u32 amounts[3] = {};
    std::map<u32, GuildRecord> guilds;
    std::map<u32, GuildInvitation> invitations;
    std::map<u32, GuildHallRecord> halls;                               // by map
};
GuCliContext& Context() { return ClientContext<GuCliContext, PropGuildClient>::Get(); }
OwnGuild& Own() { return Context().own; }

template <size_t N>
void Copy(char16_t (&out)[N], const char16_t* text) { StrCopyW(out, text, N); }

u32 IndexOf(u32 guild) { return guild ? guild : Own().index; }
bool IsOwn(u32 guild) { return guild == Own().index; }
u32 KnownFaction(u32 faction) { return std::min(faction, GUILD_NO_FACTION); }
bool IsMemberRank(u32 rank) { return rank >= GUILD_RANK_INVITED && rank <= GUILD_RANK_LEADER; }
const char16_t* ValidOrEmpty(const char16_t* coded) { return *coded && TextIsValidCoded(coded) ? coded : u""; }

const GuildRecord& RecordOf(u32 guild) {
    static const GuildRecord unknown;
    const GuildRecord* record = GuCliFindGuild(guild);
    return record ? *record : unknown;
}

// For a message about a guild that must be known.
GuildRecord* Named(const char* operation, u32 guild) {
    GuildRecord* record = ClientFind(Context().guilds, guild);
    if (!record)
        GameMsgRefuse(operation, guild, "No such guild");
    return record;
}

const GuildAllianceEntry* FindAlly(u32 guild) {
    const auto found = std::ranges::find(Own().alliance, IndexOf(guild), &GuildAllianceEntry::guild);
    return found == Own().alliance.end() ? nullptr : &*found;
}

GuildMember* FindMember(const char16_t* name) {
    for (auto& [id, member] : Own().members)
        if (StrCompareNIW(member.name, name) == 0)
            return &member;
    return nullptr;
}

GuildMember* Changing(const char* operation) {
    GuildMember* member = ClientFind(Own().members, Own().changing.id);
    if (!member)
        GameMsgRefuse(operation, 0, "No member is named");
    return member;
}

void LearnPlayerName() {
    if (const char16_t* name = CharCliGetPlayerPlainName(MsCliGetPlayerNumber()))
        Context().playerName = name;
}

void SetNumber(const char* operation, u32 guild, u32 GuildRecord::*field, u32 value, u32 event) {
    GuildRecord* record = Named(operation, guild);
    if (!record)
        return;
    record->*field = value;
    if (IsOwn(guild))
        NotifyWindows(event, value);
}

void StoreGuild(u32 event, u32 guild, GuildRecord record, GuildWireKey key, const char16_t* name, const char16_t* tag) {
    if (!guild || !*name)
        return GameMsgRefuse(__func__, guild, "A guild needs an index and a name");
    record.key = std::to_array(key);
    Copy(record.name, name);
    Copy(record.tag, tag);
    NotifyWindows(event, GuildRecordMsg{guild, &(Context().guilds[guild] = record)});
}

bool HasRank(u32 rank, u32 transaction) {
    if (Own().rank >= rank)
        return true;
    NotifyWindows(UI_MSG_GUILD_RESULT, GuildResultMsg{transaction, GUILD_RANK_TOO_LOW});
    return false;
}

template <typename Message>
void AnswerInvitation(const Message& send, u32 index, u32 transaction) {
    const GuildInvitation* invitation = GuCliGetInvitation(index);
    if (!invitation)
        return NotifyWindows(UI_MSG_GUILD_RESULT, GuildResultMsg{transaction, GUILD_NO_INVITATION});
    u8 key[16];
    std::ranges::copy(invitation->key, key);
    send(transaction, key, invitation->kind);
}

}  // namespace

void GuCliReset() { Context() = {}; }

// Queries

bool GuCliIsDataReady() { return Context().isReady; }
u32  GuCliGetOwnGuildIndex() { return Own().index; }
u32  GuCliGetOwnRank() { return Own().rank; }
u32  GuCliGetAmount(u32 kind) { return kind < std::size(Context().amounts) ? Context().amounts[kind] : 0; }
const char16_t* GuCliGetPlayerName() { return Context().playerName.empty() ? nullptr : Context().playerName.c_str(); }

const GuildRecord* GuCliFindGuild(u32 guild) { return ClientFind(Context().guilds, IndexOf(guild)); }
const GuildRecord* GuCliNextNamedRecord(u32& cursor) { return ClientNext(Context().guilds, cursor); }
const char16_t* GuCliGetGuildName(u32 guild) { return GuCliFindGuild(guild) ? RecordOf(guild).name : nullptr; }
const char16_t* GuCliGetGuildTag(u32 guild) { return GuCliFindGuild(guild) ? RecordOf(guild).tag : nullptr; }
u32  GuCliGetGuildFeatureLevel(u32 guild) { return RecordOf(guild).featureLevel; }
u32  GuCliGetGuildFlags(u32 guild) { return RecordOf(guild).flags; }
bool GuCliIsGuildFlag4Set(u32 guild) { return GuCliGetGuildFlags(guild) & 0x4; }
u32  GuCliGetGuildRegion(u32 guild) { return RecordOf(guild).region; }
GuildFaction GuCliGetGuildFaction(u32 guild) { return {RecordOf(guild).faction, RecordOf(guild).factionAmount}; }

const GuildTabard* GuCliGetGuildTabard(u32 guild) {
    const GuildRecord& record = RecordOf(guild);
    return record.featureLevel >= GUILD_LEVEL_TABARD ? &record.tabard : nullptr;
}

const GuildKey& GuCliGetOwnHallLocation() { return Own().key; }
u32 GuCliGetHallMapId() { return GuCliGetGuildFeatureLevel(0) >= GUILD_LEVEL_HALL ? Own().hallMap : MAP_NONE; }
u32 GuCliGetMapGuildIndex() { return Context().mapGuild; }
const GuildHallRecord* GuCliFindHallRecord(u32 map) { return ClientFind(Context().halls, map); }

const GuildMember* GuCliNextMember(u32& cursor) { return ClientNext(Own().members, cursor); }
const GuildMember* GuCliFindMember(u32 id) { return ClientFind(Own().members, id); }

u32 GuCliCountFullMembers() {
    return u32(
        std::ranges::count_if(Own().members, [](const auto& one) { return one.second.rank >= GUILD_RANK_MEMBER; }));
}

const GuildAllianceEntry* GuCliNextAllianceEntry(u32& cursor) {
    return cursor < Own().alliance.size() ? &Own().alliance[cursor++] : nullptr;
}

u32 GuCliGetAllianceKind(u32 guild) {
    const GuildAllianceEntry* entry = FindAlly(guild);
    return entry ? entry->kind : GUILD_ALLY_NONE;
}

const GuildKey* GuCliGetAllianceEntryLocation(u32 guild) {
    const GuildAllianceEntry* entry = FindAlly(guild);
    return entry ? &entry->key : nullptr;
}

u32 GuCliGetAllianceLeader() {
    const auto leading = std::ranges::find(Own().alliance, u32(GUILD_ALLY_LEADING), &GuildAllianceEntry::kind);
    return leading != Own().alliance.end() ? leading->guild : FindAlly(0) ? Own().index : 0;
}

bool GuCliIsAllianceLeader() {
    return Own().index && Own().rank == GUILD_RANK_LEADER && IsOwn(GuCliGetAllianceLeader());
}

GuildFaction GuCliGetAllianceFaction() {
    const u32 leader = GuCliGetAllianceLeader();
    if (!leader)
        return GuCliGetGuildFaction(0);
    const u32 faction = RecordOf(leader).faction;
    u64 sum = 0;
    for (const GuildAllianceEntry& entry : Own().alliance)
        if (entry.kind > GUILD_ALLY_INVITED && RecordOf(entry.guild).faction == faction)
            sum += RecordOf(entry.guild).factionAmount;
    return {faction, u32(std::min<u64>(sum, ~0u))};
}

const GuildInvitation* GuCliNextInvitation(u32& cursor) { return ClientNext(Context().invitations, cursor); }
const GuildInvitation* GuCliGetInvitation(u32 index) { return ClientFind(Context().invitations, index); }

u32 GuCliGetInvitationCount(u32 kind) {
    return u32(std::ranges::count_if(Context().invitations, [=](const auto& one) { return one.second.kind == kind; }));
}

const GuildHistoryEntry* GuCliGetHistoryEntry(u32 index) {
    return index < Own().history.size() ? &Own().history[index] : nullptr;
}
std::u16string GuCliGetMotd() { return Own().ownMotd.ValueOr(Own().motd).text; }
std::u16string GuCliGetMotdAuthor() {
    const MessageOfTheDay motd = Own().ownMotd.ValueOr(Own().motd);
    return motd.text.empty() ? u"" : motd.author;
}

// Requests

void GuCliRequestDemote(const char16_t* name, u32 transaction) {
    if (HasRank(GUILD_RANK_LEADER, transaction))
        GuMsgSendDemote(transaction, name);
}
void GuCliRequestMakeLeader(const char16_t* name, u32 transaction) {
    if (HasRank(GUILD_RANK_LEADER, transaction))
        GuMsgSendMakeLeader(transaction, name);
}
void GuCliRequestInviteGuild(const char16_t* name, u32 transaction) {
    if (HasRank(GUILD_RANK_LEADER, transaction))
        GuMsgSendInvite(transaction, name, GUILD_INVITE_ALLIANCE);
}
void GuCliRequestInviteGuest(const char16_t* name, u32 transaction) {
    if (HasRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendInvite(transaction, name, GUILD_INVITE_GUEST);
}
void GuCliRequestInviteMember(const char16_t* name, u32 transaction) {
    if (HasRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendInvite(transaction, name, GUILD_INVITE_MEMBER);
}
void GuCliRequestAcceptInvite(u32 index, u32 transaction) { AnswerInvitation(GuMsgSendAccept, index, transaction); }
void GuCliRequestDeclineInvite(u32 index, u32 transaction) { AnswerInvitation(GuMsgSendDecline, index, transaction); }

void GuCliRequestRemoveGuest(const char16_t* name, u32 transaction) {
    if (HasRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendRemoveGuest(transaction, name);
}
void GuCliRequestRemoveGuild(u32 guild, u32 transaction) {
    if (HasRank(GUILD_RANK_LEADER, transaction))
        GuMsgSendRemoveAlly(transaction, guild);
}
void GuCliRequestKick(const char16_t* name, u32 transaction) {
    if (HasRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendRemoveMember(transaction, name);
}
void GuCliRequestLeave(u32 transaction) { GuMsgSendLeave(transaction); }

void GuCliRequestLeaveAlliance(u32 transaction) {
    if (!IsOwn(GuCliGetAllianceLeader()))
        GuMsgSendLeaveAlliance(transaction);
}
void GuCliRequestPromote(const char16_t* name, u32 transaction) {
    if (HasRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendPromote(transaction, name);
}
void GuCliRequestSetMotd(const char16_t* text, u32 transaction) {
    if (!HasRank(GUILD_RANK_OFFICER, transaction))
        return;
    GuMsgSendAnnouncement(transaction, text);
    Own().motdTransaction = transaction;
    Own().ownMotd.Request({text, Context().playerName});
}
void GuCliRequestCancelGuildInvite(const char16_t* name, u32 transaction) {
    if (HasRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendCancelInvitation(transaction, GUILD_INVITE_ALLIANCE, name);
}
void GuCliRequestCancelMemberInvite(const char16_t* name, u32 transaction) {
    if (HasRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendCancelInvitation(transaction, GUILD_INVITE_MEMBER, name);
}

// The server: guilds

void GuCliOnMsg283(u32 guild, GuildWireKey key, u32 rank) {
    if (!guild || rank > GUILD_RANK_LEADER)
        return GameMsgRefuse(__func__, guild, "No such guild or rank");
    Own().index = guild;
    Own().key = std::to_array(key);
    Own().rank = rank;
    LearnPlayerName();
    NotifyWindows(UI_MSG_GUILD_JOINED, RecordOf(guild));
}

void GuCliOnMsg284() {
    Own() = {};
    NotifyWindows(UI_MSG_GUILD_LEFT);
}

void GuCliOnMsg308() {
    Context().guilds.clear();
    Context().invitations.clear();
    Context().mapGuild = 0;
    GuCliOnMsg284();
}

void GuCliOnMsg287() {
    Context().isReady = true;
    LearnPlayerName();
    NotifyWindows(UI_MSG_GUILD_READY);
}

void GuCliOnMsg288(u32 rank) {
    if (rank > GUILD_RANK_LEADER)
        return GameMsgRefuse(__func__, rank, "No such rank");
    NotifyWindows(UI_MSG_GUILD_RANK_CHANGED, Own().rank = rank);
}

void GuCliOnMsg291(u32 guild, GuildWireKey key, const char16_t* name, const char16_t* tag, u32 level, u32 t0, u32 t1,
                   u32 t2, u32 t3, u32 t4, u32 t5, u32 t6, u32 faction, u32 amount, u32 flags) {
    GuildRecord record = RecordOf(guild);
    record.featureLevel = level;
    record.flags = flags;
    record.tabard = {t0, t1, t2, t3, t4, t5, t6};
    record.faction = KnownFaction(faction);
    record.factionAmount = amount;
    StoreGuild(UI_MSG_GUILD_RECORD_CHANGED, guild, record, key, name, tag);
}

void GuCliOnMsg292(u32 guild, GuildWireKey key, const char16_t* name, const char16_t* tag, u32 level, u32 region,
                   u32 t0, u32 t1, u32 t2, u32 t3, u32 t4, u32 t5, u32 t6, u32 faction, u32 amount, u32 rating,
                   u32 tournamentPoints, u32 ladderRank, u32 flags) {
    StoreGuild(UI_MSG_GUILD_RECORD_ADDED, guild,
               {.featureLevel = level, .flags = flags, .tabard = {t0, t1, t2, t3, t4, t5, t6},
                .region = std::min(region, GUILD_NO_REGION), .faction = KnownFaction(faction), .factionAmount = amount,
                .rating = rating, .tournamentPoints = tournamentPoints, .ladderRank = ladderRank},
               key, name, tag);
}

void GuCliOnMsg289(u32 guild, u32 points) {
    SetNumber(__func__, guild, &GuildRecord::tournamentPoints, points, UI_MSG_GUILD_TOURNAMENT_POINTS);
}
void GuCliOnMsg296(u32 guild, u32 rank) {
    SetNumber(__func__, guild, &GuildRecord::ladderRank, rank, UI_MSG_GUILD_LADDER_RANK);
}
void GuCliOnMsg307(u32 guild, u32 rating) {
    SetNumber(__func__, guild, &GuildRecord::rating, rating, UI_MSG_GUILD_RATING);
}

void GuCliOnMsg293(u32 guild, u32 faction, u32 amount) {
    GuildRecord* record = Named(__func__, guild);
    if (!record)
        return;
    record->faction = KnownFaction(faction);
    record->factionAmount = amount;
    if (IsOwn(guild) || FindAlly(guild))
        NotifyWindows(UI_MSG_GUILD_FACTION_CHANGED, GuCliGetGuildFaction(0));
}

void GuCliOnMsg297(u32 guild, u32 level) {
    if (GuildRecord* record = Named(__func__, guild)) {
        record->featureLevel = level;
        NotifyWindows(UI_MSG_GUILD_LEVEL_CHANGED, GuildRecordMsg{guild, record});
    }
}

void GuCliOnMsg285(u32 map, u32, u32 faction, u32 number, const char16_t* name, const char16_t* tag, u32 t0, u32 t1,
                   u32 t2, u32 t3, u32 t4, u32 t5, u32 t6) {
    if (map >= MAP_COUNT)
        return GameMsgRefuse(__func__, map, "No such map");
    if (*name) {
        GuildHallRecord& hall = Context().halls[map];
        hall = {map, KnownFaction(faction), number, {}, {}, {t0, t1, t2, t3, t4, t5, t6}};
        Copy(hall.name, name);
        Copy(hall.tag, tag);
    } else
        Context().halls.erase(map);
    NotifyWindows(UI_MSG_FRONTIER_CHANGED);
}

void GuCliOnMsg286(u32 amount, u32 kind) {
    if (kind >= std::size(Context().amounts))
        return GameMsgRefuse(__func__, kind, "No such amount");
    Context().amounts[kind] = amount;
}

void GuCliOnMsg290(u32 date, const char16_t* text) {
    if (!*ValidOrEmpty(text))
        return GameMsgRefuse(__func__, date, "Invalid coded string");
    auto& history = Own().history;
    if (history.size() == MOST_HISTORY)
        history.pop_front();
    Copy(history.emplace_back(GuildHistoryEntry{date}).text, text);
    NotifyWindows(UI_MSG_GUILD_HISTORY_ADDED, history.back());
}

void GuCliOnMsg305(u32 guild) { NotifyWindows(UI_MSG_GUILD_OF_MAP, Context().mapGuild = guild); }

void GuCliOnMsg306(const char16_t* text, const char16_t* author) {
    Own().motd = {text, author};
    Own().ownMotd.OnAnswer();
    NotifyWindows(UI_MSG_GUILD_MOTD);
}

void GuCliOnMsg309(u32 transaction, u32 result) {
    NotifyWindows(UI_MSG_GUILD_RESULT, GuildResultMsg{transaction, result});
    if (result == GUILD_DONE || transaction != Own().motdTransaction || !Own().ownMotd.IsPending())
        return;                                     // a new message is told to all members
    Own().ownMotd.OnAnswer();
    NotifyWindows(UI_MSG_GUILD_MOTD);
}
void GuCliOnMsg310(u32 map) { Own().hallMap = std::min(map, MAP_NONE); }
void GuCliOnMsg311() { NotifyWindows(UI_MSG_GUILD_REFRESH); }

// The server: the alliance and invitations

void GuCliOnMsg281(u32 guild, GuildWireKey key, u32 kind, u32 date) {
    auto& alliance = Own().alliance;
    auto entry = std::ranges::find(alliance, guild, &GuildAllianceEntry::guild);
    if (!guild || kind == GUILD_ALLY_NONE || kind > GUILD_ALLY_LEADING ||
        (entry == alliance.end() && alliance.size() == MOST_ALLIES))
        return GameMsgRefuse(__func__, guild, "No place in the alliance");
    if (entry == alliance.end())
        entry = alliance.emplace(entry);
    NotifyWindows(UI_MSG_ALLIANCE_ADDED, *entry = {guild, date, kind, std::to_array(key)});
}

void GuCliOnMsg282(GuildWireKey key) {
    auto& alliance = Own().alliance;
    const auto entry = std::ranges::find(alliance, std::to_array(key), &GuildAllianceEntry::key);
    if (entry == alliance.end())
        return GameMsgRefuse(__func__, 0, "Not in the alliance");
    const u32 guild = entry->guild;
    alliance.erase(entry);
    NotifyWindows(UI_MSG_ALLIANCE_REMOVED, guild);
    if (alliance.empty())
        NotifyWindows(UI_MSG_ALLIANCE_CLEARED);
}

void GuCliOnMsg294(GuildWireKey key, const char16_t* guildName, const char16_t* tag, const char16_t* inviter,
                   u32 minutes, u32 date, u32 kind) {
    auto& invitations = Context().invitations;
    if (kind >= GUILD_INVITE_KINDS || invitations.size() == MOST_INVITATIONS)
        return GameMsgRefuse(__func__, kind, "No place for the invitation");
    for (const auto& [index, known] : invitations)
        if (known.kind == kind && known.key == std::to_array(key))      // every map's server tells it again
            return;
    u32 index = 0;
    while (invitations.contains(index))
        ++index;
    GuildInvitation& invitation = invitations[index];
    invitation = {{}, {}, {}, minutes, TimeGetMs(), date, index, kind, std::to_array(key)};
    Copy(invitation.guildName, guildName);
    Copy(invitation.tag, tag);
    Copy(invitation.inviter, inviter);
    NotifyWindows(UI_MSG_GUILD_INVITATION_ADDED, invitation);
}

void GuCliOnMsg295(GuildWireKey key, u32 kind) {
    auto& invitations = Context().invitations;
    const auto found = std::ranges::find_if(invitations, [&](const auto& one) {
        return one.second.kind == kind && one.second.key == std::to_array(key);
    });
    if (found == invitations.end())
        return GameMsgRefuse(__func__, kind, "No such invitation");
    NotifyWindows(UI_MSG_GUILD_INVITATION_REMOVED, invitations.extract(found).key());
}

// The server: members

// For who has just left, 0 is no more than the truth.
static u32 MinutesOffline(u32 told, u32 before, u32 now) {
    return now == FRIEND_OFFLINE && before != FRIEND_OFFLINE ? std::max(told, 1u) : told;
}

void GuCliOnMsg298(const char16_t* name, const char16_t* displayName, const char16_t* inviter, const char16_t* title,
                   u32 minutesOffline, u32 joined, u32 status, u32, u32 rank) {
    GuildMember* member = FindMember(name);
    if (!*name || !IsMemberRank(rank) || status > FRIEND_AWAY || (!member && Own().members.size() == MOST_MEMBERS))
        return GameMsgRefuse(__func__, rank, "No place for the member");
    const GuildMember before = member ? *member : GuildMember{};
    const u32 id = member ? member->id : ++Context().lastMemberId;
    minutesOffline = MinutesOffline(minutesOffline, before.status, status);
    member = &(Own().members[id] = {{}, {}, {}, {}, minutesOffline, TimeGetMs(), joined, rank, status, id});
    Copy(member->name, name);
    Copy(member->displayName, *displayName ? displayName : name);
    Copy(member->inviter, inviter);
    Copy(member->title, ValidOrEmpty(title));
    if (before.id)
        NotifyWindows(UI_MSG_GUILD_MEMBER_CHANGED, GuildMemberMsg{member, before.receivedMs, before.status});
    else
        NotifyWindows(UI_MSG_GUILD_MEMBER_ADDED, *member);
}

void GuCliOnMsg299(const char16_t* name) {
    const GuildMember* member = FindMember(name);
    if (!member)
        return GameMsgRefuse(__func__, 0, "No such member");
    NotifyWindows(UI_MSG_GUILD_MEMBER_REMOVED, Own().members.extract(u32(member->id)).key());
}

void GuCliOnMsg300(const char16_t* name) {
    Own().changing = {};
    if (const GuildMember* member = FindMember(name))
        Own().changing = {member->id, member->receivedMs, member->status};
}

void GuCliOnMsg302(u32, const char16_t* title) {
    if (GuildMember* member = Changing(__func__))
        Copy(member->title, ValidOrEmpty(title));
}

void GuCliOnMsg303(u32 minutesOffline, u32 status) {
    if (status > FRIEND_AWAY)
        return GameMsgRefuse(__func__, status, "No such status");
    if (GuildMember* member = Changing(__func__)) {
        member->minutesOffline = MinutesOffline(minutesOffline, member->status, status);
        member->receivedMs = TimeGetMs();
        member->status = status;
    }
}

void GuCliOnMsg304(u32 rank) {
    if (!IsMemberRank(rank))
        return GameMsgRefuse(__func__, rank, "No such rank");
    if (GuildMember* member = Changing(__func__))
        member->rank = rank;
}

void GuCliOnMsg301(const char16_t*) {
    const GuildMember* member = Changing(__func__);
    const auto before = std::exchange(Own().changing, {});
    if (member)
        NotifyWindows(UI_MSG_GUILD_MEMBER_CHANGED, GuildMemberMsg{member, before.receivedMs, before.status});
}
