/*
 * Keeps the client's copy of guild data in one context, which the message handlers write, the
 * queries read and the windows learn about through events. A handler checks its arguments, changes
 * the context and then notifies, so that windows which query during the event see the new state.
 * Requests check the player's rank where one is needed and send a message; apart from a new
 * message of the day, which is kept as pending, they leave the data alone until the server's
 * messages change it. A member's changes arrive as a sequence: GuCliOnMsg300 selects the member,
 * GuCliOnMsg302, 303 and 304 store values, and GuCliOnMsg301 announces them.
 */
#include "Game/Client/GuCli.h"

#include "Base/rtl/Time.h"
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ClientContext.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCliServer.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PendingChange.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/GuMsg.h"

#include <deque>

namespace {

// When a limit is reached, new members, allies and invitations are refused, but a new history line
// pushes out the oldest one.
constexpr size_t MAX_MEMBERS = 1000, MAX_ALLIES = 100, MAX_INVITATIONS = 256, MAX_HISTORY = 1000;

struct MessageOfTheDay { std::u16string text, author; };

// Everything here is forgotten as a whole when GuCliOnMsg284 assigns an empty value. Data that
// must outlive the player's membership belongs in GuCliContext instead. An index of 0 means that
// the player has no guild.
struct OwnGuild {
    u32 index = 0;
    u32 rank = GUILD_RANK_NONE;
    GuildKey key = {};
    u32 hallMap = MAP_NONE;
    std::map<u32, GuildMember> members;
    // An id of 0 means that no member is selected. The time and status are copied because
    // GuCliOnMsg303 overwrites them in the member before GuCliOnMsg301 reports the change.
    struct { u32 id = 0, receivedMs = 0, status = 0; } changedMember;   // the values before the change
    std::vector<GuildAllianceEntry> alliance;
    std::deque<GuildHistoryEntry> history;
    MessageOfTheDay motd;
    // The text that the player has asked for. While it is pending, GuCliGetMotd prefers it to
    // `motd`, which holds what the server last sent.
    TPendingChange<MessageOfTheDay> pendingMotd{UI_MSG_GUILD_MOTD};
    // Belongs to the latest GuCliRequestSetMotd, and has a meaning only while `pendingMotd` is
    // pending.
    u32 motdTransaction = 0;
};

struct GuCliContext {
    bool isReady = false;
    std::u16string playerName;
    OwnGuild ownGuild;
    // Kept outside OwnGuild so that ids go on rising when the player changes guilds. An id from
    // the former guild then finds no member, instead of a wrong one.
    u32 lastMemberId = 0;
    u32 mapGuild = 0;
    u32 invitationCounts[GUILD_INVITE_KINDS] = {};
    std::map<u32, GuildRecord> guilds;
    std::map<u32, GuildInvitation> invitations;
    std::map<u32, GuildHallRecord> halls;                               // by map
};
GuCliContext& Context() { return ClientContext<GuCliContext, PropGuildClient>::Get(); }
OwnGuild& GetOwnGuild() { return Context().ownGuild; }

template <size_t N>
void Copy(char16_t (&destination)[N], const char16_t* text) { StrCopyW(destination, text, N); }

// 0 means the player's guild: returns that guild's index instead.
u32 ResolveIndex(u32 guild) { return guild ? guild : GetOwnGuild().index; }
// Unlike ResolveIndex, this doesn't treat 0 as the player's guild. But if the player has no guild,
// the own index is 0 as well, and IsOwnGuild(0) is true. Callers that can pass 0 must allow for
// that.
bool IsOwnGuild(u32 guild) { return guild == GetOwnGuild().index; }
// Any larger value becomes GUILD_NO_FACTION, so this constant must stay above the real factions.
u32 ClampFaction(u32 faction) { return std::min(faction, GUILD_NO_FACTION); }
bool IsMemberRank(u32 rank) { return rank >= GUILD_RANK_INVITED && rank <= GUILD_RANK_LEADER; }
// An empty text and an invalid one both give an empty string, so the caller can't tell them apart.
const char16_t* ValidOrEmpty(const char16_t* encoded) { return *encoded && TextIsValidCoded(encoded) ? encoded : u""; }

// Lets the getters read a field without a null check: an unknown guild gives the defaults of
// GuildRecord. The lookup goes through GuCliFindGuild, so 0 works for the player's guild. Use
// GuCliFindGuild where a missing record must be noticed.
const GuildRecord& GetRecordOrEmpty(u32 guild) {
    static const GuildRecord empty;
    const GuildRecord* record = GuCliFindGuild(guild);
    return record ? *record : empty;
}

// Finds the guild that a message is about. If there is none, logs an error and returns null.
GuildRecord* FindGuildOrRefuse(const char* operation, u32 guild) {
    // Looks up the index as it is, without ResolveIndex. A message with index 0 is therefore
    // refused and can't change the player's guild by accident; StoreGuild never stores a guild
    // under 0.
    GuildRecord* record = ClientFind(Context().guilds, guild);
    if (!record)
        GameMsgRefuse(operation, guild, "No such guild");
    return record;
}

// With 0, finds the entry of the player's own guild. If the player has no guild, the search is for
// index 0, which GuCliOnMsg281 doesn't let into the list, so the result is null.
const GuildAllianceEntry* FindAllianceEntry(u32 guild) {
    const auto found = std::ranges::find(GetOwnGuild().alliance, ResolveIndex(guild), &GuildAllianceEntry::guild);
    return found == GetOwnGuild().alliance.end() ? nullptr : &*found;
}

// The map is ordered by local id, but the server's messages identify members by name, hence the
// linear search. The pointer stays valid until this member is erased, because adding others to a
// std::map doesn't move it.
GuildMember* FindMember(const char16_t* name) {
    for (auto& [id, member] : GetOwnGuild().members)
        if (StrCompareNIW(member.name, name) == 0)
            return &member;
    return nullptr;
}

// Finds the member selected by GuCliOnMsg300. If there is none, logs an error and returns null.
GuildMember* FindChangedMember(const char* operation) {
    // Ids start at 1, so the id 0 of an empty selection finds nothing. The search also fails if
    // GuCliOnMsg299 has removed the member since the selection.
    GuildMember* member = ClientFind(GetOwnGuild().members, GetOwnGuild().changedMember.id);
    if (!member)
        GameMsgRefuse(operation, 0, "There is no member to change");
    return member;
}

// Keeps the previous name if none is available now. It is called when the guild is joined and
// again when its data is complete, which gives a missing name a second chance.
void UpdatePlayerName() {
    if (const char16_t* name = CharCliGetPlayerPlainName(MsCliGetPlayerNumber()))
        Context().playerName = name;
}

// Stores one number of a guild, chosen by the pointer to member. The event carries the value
// without a guild index, so it is sent only for the player's guild; for others, windows couldn't
// tell whose value it is.
void SetGuildValue(const char* operation, u32 guild, u32 GuildRecord::*field, u32 value, FrameEvent<u32> event) {
    GuildRecord* record = FindGuildOrRefuse(operation, guild);
    if (!record)
        return;
    record->*field = value;
    if (IsOwnGuild(guild))
        NotifyWindows(event, value);
}

// The common end of GuCliOnMsg291 and GuCliOnMsg292, which fill in the numbers and leave the key
// and texts to this function. The whole record is replaced, so `record` must already hold the old
// values that are to be kept.
void StoreGuild(FrameEvent<GuildRecordMsg> event, u32 guild, GuildRecord record, GuildWireKey key, const char16_t* name,
                const char16_t* tag) {
    // Index 0 is reserved for "the player's guild" in queries and for "no guild" elsewhere.
    if (!guild || !*name)
        return GameMsgRefuse(__func__, guild, "A guild needs an index and a name");
    record.key = std::to_array(key);
    Copy(record.name, name);
    Copy(record.tag, tag);
    // The event points to the record in the map and not to the parameter, which ends with this
    // call.
    GuildRecord& stored = Context().guilds[guild];
    stored = record;
    NotifyWindows(event, GuildRecordMsg{guild, &stored});
}

// Returns true if the player has this rank or a higher one. Otherwise notifies the windows that the request is refused.
bool CheckRank(u32 rank, u32 transaction) {
    // Ranks are compared by number, so a higher rank includes the rights of the lower ones. A
    // refusal uses the same event as the server's answers in GuCliOnMsg309, and a window that
    // waits for its transaction can treat both alike.
    if (GetOwnGuild().rank >= rank)
        return true;
    NotifyWindows(UI_MSG_GUILD_RESULT, GuildResultMsg{transaction, GUILD_RANK_TOO_LOW});
    return false;
}

// `send` is GuMsgSendAccept or GuMsgSendDecline. The index has a meaning only on this client, so
// the message names the invitation by its key and kind. The invitation stays in the list until
// GuCliOnMsg295 removes it.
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

// Also restarts the member ids and clears the ready state. Pointers that the queries returned
// earlier must not be used afterwards.
void GuCliReset() { Context() = {}; }

// Queries

bool GuCliIsDataReady() { return Context().isReady; }
u32  GuCliGetOwnGuildIndex() { return GetOwnGuild().index; }
u32  GuCliGetOwnRank() { return GetOwnGuild().rank; }
// Returns the number that the server reported in GuCliOnMsg286. GuCliGetInvitationCount counts the
// stored invitations instead, and the two needn't agree. An unknown kind gives 0.
u32 GuCliGetAmount(u32 kind) {
    return kind < std::size(Context().invitationCounts) ? Context().invitationCounts[kind] : 0;
}
// Null means that the name isn't known yet. Otherwise the pointer leads into the context and can
// become invalid when UpdatePlayerName assigns a new name.
const char16_t* GuCliGetPlayerName() { return Context().playerName.empty() ? nullptr : Context().playerName.c_str(); }

const GuildRecord* GuCliFindGuild(u32 guild) { return ClientFind(Context().guilds, ResolveIndex(guild)); }
const GuildRecord* GuCliNextNamedRecord(u32& cursor) { return ClientNext(Context().guilds, cursor); }
// The separate lookup is what makes the result null for an unknown guild; GetRecordOrEmpty alone
// would give a name in the shared empty record.
const char16_t* GuCliGetGuildName(u32 guild) { return GuCliFindGuild(guild) ? GetRecordOrEmpty(guild).name : nullptr; }
const char16_t* GuCliGetGuildTag(u32 guild) { return GuCliFindGuild(guild) ? GetRecordOrEmpty(guild).tag : nullptr; }
u32  GuCliGetGuildFeatureLevel(u32 guild) { return GetRecordOrEmpty(guild).featureLevel; }
u32  GuCliGetGuildFlags(u32 guild) { return GetRecordOrEmpty(guild).flags; }
bool GuCliIsGuildFlag4Set(u32 guild) { return GuCliGetGuildFlags(guild) & 0x4; }
u32  GuCliGetGuildRegion(u32 guild) { return GetRecordOrEmpty(guild).region; }
GuildFaction GuCliGetGuildFaction(u32 guild) {
    return {GetRecordOrEmpty(guild).faction, GetRecordOrEmpty(guild).factionAmount};
}

// The tabard is stored at any feature level, but shown only from GUILD_LEVEL_TABARD on. Callers
// must expect null even for a known guild.
const GuildTabard* GuCliGetGuildTabard(u32 guild) {
    const GuildRecord& record = GetRecordOrEmpty(guild);
    return record.featureLevel >= GUILD_LEVEL_TABARD ? &record.tabard : nullptr;
}

const GuildKey& GuCliGetOwnHallLocation() { return GetOwnGuild().key; }
// GuCliOnMsg310 stores the map whatever the level is, so the level is checked here. A later change
// of level takes effect without a new message about the map.
u32 GuCliGetHallMapId() { return GuCliGetGuildFeatureLevel(0) >= GUILD_LEVEL_HALL ? GetOwnGuild().hallMap : MAP_NONE; }
u32 GuCliGetMapGuildIndex() { return Context().mapGuild; }
const GuildHallRecord* GuCliFindHallRecord(u32 map) { return ClientFind(Context().halls, map); }

const GuildMember* GuCliNextMember(u32& cursor) { return ClientNext(GetOwnGuild().members, cursor); }
const GuildMember* GuCliFindMember(u32 id) { return ClientFind(GetOwnGuild().members, id); }

// The list also accepts members with rank GUILD_RANK_INVITED, so it can be longer than this count.
u32 GuCliCountFullMembers() {
    const auto isFullMember = [](const auto& entry) { return entry.second.rank >= GUILD_RANK_MEMBER; };
    return u32(std::ranges::count_if(GetOwnGuild().members, isFullMember));
}

// Start with a cursor of 0. The cursor is a position in a vector, so an entry removed during the
// walk shifts the later ones, and one of them can be skipped.
const GuildAllianceEntry* GuCliNextAllianceEntry(u32& cursor) {
    return cursor < GetOwnGuild().alliance.size() ? &GetOwnGuild().alliance[cursor++] : nullptr;
}

u32 GuCliGetAllianceKind(u32 guild) {
    const GuildAllianceEntry* entry = FindAllianceEntry(guild);
    return entry ? entry->kind : GUILD_ALLY_NONE;
}

const GuildKey* GuCliGetAllianceEntryLocation(u32 guild) {
    const GuildAllianceEntry* entry = FindAllianceEntry(guild);
    return entry ? &entry->key : nullptr;
}

// An entry marked as leading decides. Without one, the player's guild counts as the leader if it
// has an entry itself. For guild 7, a list with only a member entry for 7 gives 7, while a list
// with only a member entry for 9 gives 0.
u32 GuCliGetAllianceLeader() {
    const auto& alliance = GetOwnGuild().alliance;
    const auto leader = std::ranges::find(alliance, u32(GUILD_ALLY_LEADING), &GuildAllianceEntry::kind);
    if (leader != alliance.end())
        return leader->guild;
    return FindAllianceEntry(0) ? GetOwnGuild().index : 0;
}

// True only for the leader of the leading guild, not for its other members. The index is tested
// first because without a guild both it and the alliance's leader are 0, and IsOwnGuild would be
// true.
bool GuCliIsAllianceLeader() {
    return GetOwnGuild().index && GetOwnGuild().rank == GUILD_RANK_LEADER && IsOwnGuild(GuCliGetAllianceLeader());
}

// Returns false for guilds that have only been invited.
static bool IsMember(const GuildAllianceEntry& entry) { return entry.kind > GUILD_ALLY_INVITED; }

// Adds up the points of the guilds that support the same faction as the alliance's leader. If the
// leader has faction 1, and the members have 3000 points for faction 1, 1500 for faction 1 and 500
// for faction 2, the result is 4500 for faction 1. Guilds that are only invited don't count.
// Without a leader, the player's guild stands alone.
GuildFaction GuCliGetAllianceFaction() {
    const u32 leader = GuCliGetAllianceLeader();
    if (!leader)
        return GuCliGetGuildFaction(0);
    const u32 faction = GetRecordOrEmpty(leader).faction;
    // Two large 32-bit amounts can already overflow a u32. The sum is therefore made in 64 bits
    // and limited to 4294967295 at the end, so that it can't wrap to a small number.
    u64 amount = 0;
    for (const GuildAllianceEntry& entry : GetOwnGuild().alliance)
        if (IsMember(entry) && GetRecordOrEmpty(entry.guild).faction == faction)
            amount += GetRecordOrEmpty(entry.guild).factionAmount;
    return {faction, u32(std::min<u64>(amount, ~0u))};
}

const GuildInvitation* GuCliNextInvitation(u32& cursor) { return ClientNext(Context().invitations, cursor); }
const GuildInvitation* GuCliGetInvitation(u32 index) { return ClientFind(Context().invitations, index); }

u32 GuCliGetInvitationCount(u32 kind) {
    const auto hasKind = [=](const auto& entry) { return entry.second.kind == kind; };
    return u32(std::ranges::count_if(Context().invitations, hasKind));
}

// Index 0 is the oldest line. Once the history is full, each new line moves the others down by
// one, so an index doesn't identify a line for long.
const GuildHistoryEntry* GuCliGetHistoryEntry(u32 index) {
    return index < GetOwnGuild().history.size() ? &GetOwnGuild().history[index] : nullptr;
}
// Shows the player's new text at once, before the server has confirmed it.
std::u16string GuCliGetMotd() { return GetOwnGuild().pendingMotd.ValueOr(GetOwnGuild().motd).text; }
std::u16string GuCliGetMotdAuthor() {
    const MessageOfTheDay motd = GetOwnGuild().pendingMotd.ValueOr(GetOwnGuild().motd);
    // The author is hidden when the text is empty, as after someone has deleted the message.
    return motd.text.empty() ? u"" : motd.author;
}

// Requests

void GuCliRequestDemote(const char16_t* name, u32 transaction) {
    // Demoting needs the leader's rank, while an officer is enough for GuCliRequestPromote. The
    // member list stays as it is here; GuCliOnMsg304 stores a changed rank.
    if (CheckRank(GUILD_RANK_LEADER, transaction))
        GuMsgSendDemote(transaction, name);
}
void GuCliRequestMakeLeader(const char16_t* name, u32 transaction) {
    if (CheckRank(GUILD_RANK_LEADER, transaction))
        GuMsgSendMakeLeader(transaction, name);
}
void GuCliRequestInviteGuild(const char16_t* name, u32 transaction) {
    if (CheckRank(GUILD_RANK_LEADER, transaction))
        GuMsgSendInvite(transaction, name, GUILD_INVITE_ALLIANCE);
}
void GuCliRequestInviteGuest(const char16_t* name, u32 transaction) {
    if (CheckRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendInvite(transaction, name, GUILD_INVITE_GUEST);
}
void GuCliRequestInviteMember(const char16_t* name, u32 transaction) {
    if (CheckRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendInvite(transaction, name, GUILD_INVITE_MEMBER);
}
void GuCliRequestAcceptInvite(u32 index, u32 transaction) { AnswerInvitation(GuMsgSendAccept, index, transaction); }
void GuCliRequestDeclineInvite(u32 index, u32 transaction) { AnswerInvitation(GuMsgSendDecline, index, transaction); }

void GuCliRequestRemoveGuest(const char16_t* name, u32 transaction) {
    if (CheckRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendRemoveGuest(transaction, name);
}
void GuCliRequestRemoveGuild(u32 guild, u32 transaction) {
    if (CheckRank(GUILD_RANK_LEADER, transaction))
        GuMsgSendRemoveAlly(transaction, guild);
}
void GuCliRequestKick(const char16_t* name, u32 transaction) {
    if (CheckRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendRemoveMember(transaction, name);
}
// Needs no rank. The guild's data stays until GuCliOnMsg284 clears it.
void GuCliRequestLeave(u32 transaction) { GuMsgSendLeave(transaction); }

void GuCliRequestLeaveAlliance(u32 transaction) {
    // The leading guild sends nothing, and neither does a player without a guild, for whom both
    // indexes are 0. No result is notified in these cases, so the caller must not count on an
    // answer.
    if (!IsOwnGuild(GuCliGetAllianceLeader()))
        GuMsgSendLeaveAlliance(transaction);
}
void GuCliRequestPromote(const char16_t* name, u32 transaction) {
    if (CheckRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendPromote(transaction, name);
}
void GuCliRequestSetMotd(const char16_t* text, u32 transaction) {
    if (!CheckRank(GUILD_RANK_OFFICER, transaction))
        return;
    GuMsgSendAnnouncement(transaction, text);
    // A second request replaces the number of the first. After requests 8 and 9, a refusal of 8 no
    // longer matches in GuCliOnMsg309 and leaves the text of 9 pending.
    GetOwnGuild().motdTransaction = transaction;
    GetOwnGuild().pendingMotd.Request({text, Context().playerName});
}
void GuCliRequestCancelGuildInvite(const char16_t* name, u32 transaction) {
    if (CheckRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendCancelInvitation(transaction, GUILD_INVITE_ALLIANCE, name);
}
void GuCliRequestCancelMemberInvite(const char16_t* name, u32 transaction) {
    if (CheckRank(GUILD_RANK_OFFICER, transaction))
        GuMsgSendCancelInvitation(transaction, GUILD_INVITE_MEMBER, name);
}

// Messages from the server: guilds

// Receives the player's guild.
void GuCliOnMsg283(u32 guild, GuildWireKey key, u32 rank) {
    if (!guild || rank > GUILD_RANK_LEADER)
        return GameMsgRefuse(__func__, guild, "No such guild or rank");
    GetOwnGuild().index = guild;
    GetOwnGuild().key = std::to_array(key);
    GetOwnGuild().rank = rank;
    UpdatePlayerName();
    // If the guild's record hasn't arrived yet, windows get an empty one with this event. The
    // index must be set before, because queries with 0 depend on it.
    NotifyWindows(UI_MSG_GUILD_JOINED, GetRecordOrEmpty(guild));
}

// Called when the player has no guild.
void GuCliOnMsg284() {
    // Members, alliance, history and message of the day go together with the index. Records of
    // guilds, halls and invitations stay, since they don't depend on membership.
    GetOwnGuild() = {};
    NotifyWindows(UI_MSG_GUILD_LEFT);
}

// Removes all guilds.
void GuCliOnMsg308() {
    // The shared lists are cleared first, so that windows which react to UI_MSG_GUILD_LEFT no
    // longer find old guilds or invitations. The halls stay.
    Context().guilds.clear();
    Context().invitations.clear();
    Context().mapGuild = 0;
    GuCliOnMsg284();
}

// Called when the server has sent all data about the guild.
void GuCliOnMsg287() {
    // Set before the event, so that GuCliIsDataReady is already true for its receivers. It stays
    // true when the player leaves the guild; only GuCliReset clears it.
    Context().isReady = true;
    UpdatePlayerName();
    NotifyWindows(UI_MSG_GUILD_READY);
}

// Receives the player's rank in the guild.
void GuCliOnMsg288(u32 rank) {
    if (rank > GUILD_RANK_LEADER)
        return GameMsgRefuse(__func__, rank, "No such rank");
    GetOwnGuild().rank = rank;
    NotifyWindows(UI_MSG_GUILD_RANK_CHANGED, rank);
}

// Receives the data of a guild, without its rating.
void GuCliOnMsg291(u32 guild, GuildWireKey key, const char16_t* name, const char16_t* tag, u32 level, u32 tabard0,
                   u32 tabard1, u32 tabard2, u32 tabard3, u32 tabard4, u32 tabard5, u32 tabard6, u32 faction,
                   u32 amount, u32 flags) {
    // Starts from the stored record, because this message lacks the region, rating, tournament
    // points and ladder rank. A fresh record would erase them.
    GuildRecord record = GetRecordOrEmpty(guild);
    record.featureLevel = level;
    record.flags = flags;
    record.tabard = {tabard0, tabard1, tabard2, tabard3, tabard4, tabard5, tabard6};
    record.faction = ClampFaction(faction);
    record.factionAmount = amount;
    StoreGuild(UI_MSG_GUILD_RECORD_CHANGED, guild, record, key, name, tag);
}

// Receives all data of a guild.
void GuCliOnMsg292(u32 guild, GuildWireKey key, const char16_t* name, const char16_t* tag, u32 level, u32 region,
                   u32 tabard0, u32 tabard1, u32 tabard2, u32 tabard3, u32 tabard4, u32 tabard5, u32 tabard6,
                   u32 faction, u32 amount, u32 rating, u32 tournamentPoints, u32 ladderRank, u32 flags) {
    // Builds the record from nothing, since the message has all values. The event is the one for
    // an added guild even if the index was known before.
    const GuildTabard tabard = {tabard0, tabard1, tabard2, tabard3, tabard4, tabard5, tabard6};
    const GuildRecord record = {
        .featureLevel = level, .flags = flags, .tabard = tabard, .region = std::min(region, GUILD_NO_REGION),
        .faction = ClampFaction(faction), .factionAmount = amount, .rating = rating,
        .tournamentPoints = tournamentPoints, .ladderRank = ladderRank};
    StoreGuild(UI_MSG_GUILD_RECORD_ADDED, guild, record, key, name, tag);
}

// Receives a guild's points in the tournament.
void GuCliOnMsg289(u32 guild, u32 points) {
    SetGuildValue(__func__, guild, &GuildRecord::tournamentPoints, points, UI_MSG_GUILD_TOURNAMENT_POINTS);
}
// Receives a guild's position on the ladder.
void GuCliOnMsg296(u32 guild, u32 rank) {
    SetGuildValue(__func__, guild, &GuildRecord::ladderRank, rank, UI_MSG_GUILD_LADDER_RANK);
}
// Receives a guild's rating.
void GuCliOnMsg307(u32 guild, u32 rating) {
    SetGuildValue(__func__, guild, &GuildRecord::rating, rating, UI_MSG_GUILD_RATING);
}

// Receives a guild's faction points.
void GuCliOnMsg293(u32 guild, u32 faction, u32 amount) {
    GuildRecord* record = FindGuildOrRefuse(__func__, guild);
    if (!record)
        return;
    record->faction = ClampFaction(faction);
    record->factionAmount = amount;
    // An ally's points matter too, because they are part of GuCliGetAllianceFaction. The event
    // still carries the values of the player's guild and not those of the guild that changed, so
    // windows that show the alliance must query its total again.
    if (IsOwnGuild(guild) || FindAllianceEntry(guild))
        NotifyWindows(UI_MSG_GUILD_FACTION_CHANGED, GuCliGetGuildFaction(0));
}

// Receives a guild's feature level.
void GuCliOnMsg297(u32 guild, u32 level) {
    // Windows hear of this for any known guild, not just the player's, because the event includes
    // the index.
    if (GuildRecord* record = FindGuildOrRefuse(__func__, guild)) {
        record->featureLevel = level;
        NotifyWindows(UI_MSG_GUILD_LEVEL_CHANGED, GuildRecordMsg{guild, record});
    }
}

// Receives the guild that controls a town.
void GuCliOnMsg285(u32 map, u32, u32 faction, u32 number, const char16_t* name, const char16_t* tag, u32 tabard0,
                   u32 tabard1, u32 tabard2, u32 tabard3, u32 tabard4, u32 tabard5, u32 tabard6) {
    if (map >= MAP_COUNT)
        return GameMsgRefuse(__func__, map, "No such map");
    // An empty name means that no guild controls the town now, so its entry is removed. Erasing a
    // map without an entry does nothing, and the event is sent in both cases.
    if (*name) {
        GuildHallRecord& hall = Context().halls[map];
        const GuildTabard tabard = {tabard0, tabard1, tabard2, tabard3, tabard4, tabard5, tabard6};
        hall = {map, ClampFaction(faction), number, {}, {}, tabard};
        Copy(hall.name, name);
        Copy(hall.tag, tag);
    } else
        Context().halls.erase(map);
    NotifyWindows(UI_MSG_FRONTIER_CHANGED);
}

// Receives the number of invitations, for GuCliGetAmount.
void GuCliOnMsg286(u32 count, u32 kind) {
    if (kind >= std::size(Context().invitationCounts))
        return GameMsgRefuse(__func__, kind, "No such type of invitation");
    Context().invitationCounts[kind] = count;
}

// Receives a line of the guild's history.
void GuCliOnMsg290(u32 date, const char16_t* text) {
    if (!*ValidOrEmpty(text))
        return GameMsgRefuse(__func__, date, "Invalid encoded string");
    auto& history = GetOwnGuild().history;
    if (history.size() == MAX_HISTORY)
        history.pop_front();
    Copy(history.emplace_back(GuildHistoryEntry{date}).text, text);
    NotifyWindows(UI_MSG_GUILD_HISTORY_ADDED, history.back());
}

// Receives the guild that owns the guild hall that the player is in.
void GuCliOnMsg305(u32 guild) {
    // The index isn't checked against the known guilds, so a query for its record can still return
    // null.
    Context().mapGuild = guild;
    NotifyWindows(UI_MSG_GUILD_OF_MAP, guild);
}

// Receives the guild's message of the day.
void GuCliOnMsg306(const char16_t* text, const char16_t* author) {
    // The confirmed text is stored before the pending one ends. In the other order, a reader in
    // between would fall back to the previous message.
    GetOwnGuild().motd = {text, author};
    GetOwnGuild().pendingMotd.OnAnswer();
    NotifyWindows(UI_MSG_GUILD_MOTD);
}

// Receives the result of a request.
void GuCliOnMsg309(u32 transaction, u32 result) {
    NotifyWindows(UI_MSG_GUILD_RESULT, GuildResultMsg{transaction, result});
    // Here, only a refusal ends the pending change of the message of the day. The server sends an accepted message to
    // all members, and GuCliOnMsg306 handles it.
    const bool isForMotd = GetOwnGuild().pendingMotd.IsPending() && transaction == GetOwnGuild().motdTransaction;
    if (!isForMotd || result == GUILD_DONE)
        return;
    // The refused text is given up, and GuCliGetMotd returns the last one from the server again.
    // The event makes windows replace what they showed in the meantime.
    GetOwnGuild().pendingMotd.OnAnswer();
    NotifyWindows(UI_MSG_GUILD_MOTD);
}
// Receives the map of the player's guild hall.
void GuCliOnMsg310(u32 map) { GetOwnGuild().hallMap = std::min(map, MAP_NONE); }
// Called when the guild windows must be refreshed.
void GuCliOnMsg311() { NotifyWindows(UI_MSG_GUILD_REFRESH); }

// Messages from the server: the alliance and invitations

// Called when a guild joins the alliance of the player's guild, or when its entry changes.
void GuCliOnMsg281(u32 guild, GuildWireKey key, u32 kind, u32 date) {
    auto& alliance = GetOwnGuild().alliance;
    auto entry = std::ranges::find(alliance, guild, &GuildAllianceEntry::guild);
    // The limit applies only to a new guild. An entry that already exists can still change when
    // the list is full.
    if (!guild || kind == GUILD_ALLY_NONE || kind > GUILD_ALLY_LEADING ||
        (entry == alliance.end() && alliance.size() == MAX_ALLIES))
        return GameMsgRefuse(__func__, guild, "Invalid entry, or too many guilds in the alliance");
    // emplace can move the vector's storage, so its result must replace the old iterator. Pointers
    // to entries from earlier queries become invalid in the same way.
    if (entry == alliance.end())
        entry = alliance.emplace(entry);
    *entry = {guild, date, kind, std::to_array(key)};
    NotifyWindows(UI_MSG_ALLIANCE_ADDED, *entry);
}

// Called when a guild leaves the alliance of the player's guild.
void GuCliOnMsg282(GuildWireKey key) {
    auto& alliance = GetOwnGuild().alliance;
    const auto entry = std::ranges::find(alliance, std::to_array(key), &GuildAllianceEntry::key);
    if (entry == alliance.end())
        return GameMsgRefuse(__func__, 0, "Not in the alliance");
    // The message has only the key, but windows know guilds by index. It must be read before erase
    // destroys the entry.
    const u32 guild = entry->guild;
    alliance.erase(entry);
    NotifyWindows(UI_MSG_ALLIANCE_REMOVED, guild);
    if (alliance.empty())
        NotifyWindows(UI_MSG_ALLIANCE_CLEARED);
}

// Called when the player or the player's guild is invited to a guild or an alliance.
void GuCliOnMsg294(GuildWireKey key, const char16_t* guildName, const char16_t* tag, const char16_t* inviter,
                   u32 minutes, u32 date, u32 kind) {
    auto& invitations = Context().invitations;
    if (kind >= GUILD_INVITE_KINDS || invitations.size() == MAX_INVITATIONS)
        return GameMsgRefuse(__func__, kind, "Invalid type, or too many invitations");
    // Only the same key and kind make a duplicate, so one guild can have invitations of several
    // kinds. The first copy stays unchanged, with its index and time of receipt, and windows
    // aren't notified again.
    for (const auto& [index, existing] : invitations)
        if (existing.kind == kind && existing.key == std::to_array(key))
            return;                                 // the server of each map sends all invitations again
    // Takes the lowest free index: with 0, 1 and 3 in use, the new invitation gets 2. Indexes are
    // thus used again after a removal, and a window must drop an index when
    // UI_MSG_GUILD_INVITATION_REMOVED names it. The limit keeps them below 256.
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

// Called when an invitation was retracted or answered.
void GuCliOnMsg295(GuildWireKey key, u32 kind) {
    auto& invitations = Context().invitations;
    const auto found = std::ranges::find_if(invitations, [&](const auto& entry) {
        return entry.second.kind == kind && entry.second.key == std::to_array(key);
    });
    if (found == invitations.end())
        return GameMsgRefuse(__func__, kind, "No such invitation");
    // Copied first, because erase invalidates `found`.
    const u32 index = found->first;
    invitations.erase(found);
    NotifyWindows(UI_MSG_GUILD_INVITATION_REMOVED, index);
}

// Messages from the server: members

// Returns `minutes`, but at least 1 for a member who has just gone offline: 0 means unknown.
static u32 GetMinutesOffline(u32 minutes, u32 previousStatus, u32 status) {
    // A change from online to offline with 0 minutes gives 1. A member who was offline before
    // keeps 0, since the time is really unknown then.
    const bool hasGoneOffline = status == FRIEND_OFFLINE && previousStatus != FRIEND_OFFLINE;
    return hasGoneOffline ? std::max(minutes, 1u) : minutes;
}

// Receives a member of the guild.
void GuCliOnMsg298(const char16_t* name, const char16_t* displayName, const char16_t* inviter, const char16_t* title,
                   u32 minutesOffline, u32 joined, u32 status, u32, u32 rank) {
    const GuildMember* existing = FindMember(name);
    // A full list refuses only new names; a known member can still be updated.
    const bool isListFull = !existing && GetOwnGuild().members.size() == MAX_MEMBERS;
    if (!*name || !IsMemberRank(rank) || status > FRIEND_AWAY || isListFull)
        return GameMsgRefuse(__func__, rank, "Invalid member, or too many of them");
    // `existing` and `member` are the same object in the map, so the old values must be copied
    // before the assignment below overwrites them. The event needs them to show what changed.
    const GuildMember previous = existing ? *existing : GuildMember{};
    // A known member keeps the id, so windows that hold it stay correct.
    const u32 id = existing ? existing->id : ++Context().lastMemberId;
    GuildMember& member = GetOwnGuild().members[id];
    member = {.minutesOffline = GetMinutesOffline(minutesOffline, previous.status, status), .receivedMs = TimeGetMs(),
              .joined = joined, .rank = rank, .status = status, .id = id};
    Copy(member.name, name);
    // Without a separate display name, the plain name is shown.
    Copy(member.displayName, *displayName ? displayName : name);
    Copy(member.inviter, inviter);
    Copy(member.title, ValidOrEmpty(title));
    if (existing)
        NotifyWindows(UI_MSG_GUILD_MEMBER_CHANGED, GuildMemberMsg{&member, previous.receivedMs, previous.status});
    else
        NotifyWindows(UI_MSG_GUILD_MEMBER_ADDED, member);
}

// Called when a member leaves the guild.
void GuCliOnMsg299(const char16_t* name) {
    const GuildMember* member = FindMember(name);
    if (!member)
        return GameMsgRefuse(__func__, 0, "No such member");
    // `member` is invalid after the erase, and the event needs the id.
    const u32 id = member->id;
    GetOwnGuild().members.erase(id);
    NotifyWindows(UI_MSG_GUILD_MEMBER_REMOVED, id);
}

// Selects the guild member for the next three messages, which change that member's data.
void GuCliOnMsg300(const char16_t* name) {
    // Cleared even if the name turns out to be unknown. The following messages are then refused
    // instead of changing the member who was selected before.
    GetOwnGuild().changedMember = {};
    if (const GuildMember* member = FindMember(name))
        GetOwnGuild().changedMember = {member->id, member->receivedMs, member->status};
}

// Receives the new title of the member selected by GuCliOnMsg300.
void GuCliOnMsg302(u32, const char16_t* title) {
    // Only stores the value; GuCliOnMsg301 notifies windows once for title, status and rank
    // together. An invalid title becomes empty.
    if (GuildMember* member = FindChangedMember(__func__))
        Copy(member->title, ValidOrEmpty(title));
}

// Receives whether the member selected by GuCliOnMsg300 is online.
void GuCliOnMsg303(u32 minutesOffline, u32 status) {
    if (status > FRIEND_AWAY)
        return GameMsgRefuse(__func__, status, "No such status");
    if (GuildMember* member = FindChangedMember(__func__)) {
        // Must come before the new status is stored, because it compares with the old one. The
        // time of receipt is renewed too, as the minutes count from then.
        member->minutesOffline = GetMinutesOffline(minutesOffline, member->status, status);
        member->receivedMs = TimeGetMs();
        member->status = status;
    }
}

// Receives the new rank of the member selected by GuCliOnMsg300.
void GuCliOnMsg304(u32 rank) {
    if (!IsMemberRank(rank))
        return GameMsgRefuse(__func__, rank, "No such rank");
    // Changes only the entry in the list. CheckRank uses the player's own rank, which
    // GuCliOnMsg288 receives separately.
    if (GuildMember* member = FindChangedMember(__func__))
        member->rank = rank;
}

// Called when the changes to the member are complete.
void GuCliOnMsg301(const char16_t*) {
    const GuildMember* member = FindChangedMember(__func__);
    // Ends the selection even if the member is gone, but only after the lookup above, which needs
    // its id. The saved time and status go into the event, since the member already has the new
    // ones.
    const auto previous = std::exchange(GetOwnGuild().changedMember, {});
    if (member)
        NotifyWindows(UI_MSG_GUILD_MEMBER_CHANGED, GuildMemberMsg{member, previous.receivedMs, previous.status});
}
