#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Engine/Model/CpsApi.h"

#include <array>

// The player's guild, its members and alliance, and other guilds on this map. This state is kept when the map changes.
// Guilds are identified by an index; 0 is the player's guild, or no guild if the player has none. Dates are packed as
// for OsTimeFromPackedDate.

using GuildTabard = CompositeEmblemDesign;
using GuildKey = std::array<u8, 16>;                // also identifies the guild's hall as a travel destination

enum GuildRank : u32 {
    GUILD_RANK_NONE, GUILD_RANK_INVITED, GUILD_RANK_GUEST, GUILD_RANK_MEMBER, GUILD_RANK_OFFICER, GUILD_RANK_LEADER,
};
enum GuildAllianceKind : u32 { GUILD_ALLY_NONE, GUILD_ALLY_INVITED, GUILD_ALLY_MEMBER, GUILD_ALLY_LEADING };
enum GuildInviteKind : u32 { GUILD_INVITE_ALLIANCE, GUILD_INVITE_GUEST, GUILD_INVITE_MEMBER, GUILD_INVITE_KINDS };
constexpr u32 GUILD_LEVEL_TABARD = 20, GUILD_LEVEL_HALL = 40;       // required feature levels
constexpr u32 GUILD_NO_FACTION = 4, GUILD_NO_REGION = 7;

struct GuildRecord {
    char16_t name[32] = {};
    char16_t tag[6] = {};
    GuildKey key = {};
    u32 featureLevel = 0;
    u32 flags = 0;
    GuildTabard tabard = {};
    u32 region = GUILD_NO_REGION;
    u32 faction = GUILD_NO_FACTION;
    u32 factionAmount = 0;
    u32 rating = 0, tournamentPoints = 0, ladderRank = 0;
};
struct GuildMember {
    char16_t name[20];                              // used in requests
    char16_t displayName[20];                       // of the character being played
    char16_t inviter[20];
    char16_t title[64];                             // encoded string; may be empty
    u32 minutesOffline;                             // at `receivedMs`; 0: unknown
    u32 receivedMs;                                 // a time of TimeGetMs
    u32 joined;                                     // date
    u32 rank;
    u32 status;                                     // FriendStatus, 0 to 3
    u32 id;                                         // never 0
};
struct GuildAllianceEntry {
    u32 guild;
    u32 date;                                       // 0: none
    u32 kind;
    GuildKey key;
};
struct GuildInvitation {
    char16_t guildName[32];
    char16_t tag[6];
    char16_t inviter[20];
    u32 minutesElapsed;                             // at receivedMs
    u32 receivedMs;
    u32 date;
    u32 index;
    u32 kind;
    GuildKey key;
};
struct GuildHistoryEntry {
    u32 date;
    char16_t text[64];                              // encoded string
};
struct GuildHallRecord {                            // the guild that controls a town
    u32 map;
    u32 faction;
    u32 number;
    char16_t name[32];
    char16_t tag[6];
    GuildTabard tabard;
};
struct GuildFaction { u32 faction = GUILD_NO_FACTION, amount = 0; };

struct GuildRecordMsg { u32 guild; const GuildRecord* record; };
struct GuildMemberMsg { const GuildMember* member; u32 previousMs, previousStatus; };
struct GuildResultMsg { u32 transaction, result; };                 // result 0: success

// Broadcast after changes, like the events in ChCliEvent.h.
constexpr FrameEvent<GuildAllianceEntry> UI_MSG_ALLIANCE_ADDED = 0x100000C5;    // a new or changed entry
constexpr FrameEvent<u32> UI_MSG_ALLIANCE_REMOVED = 0x100000C6;                 // the guild
constexpr FrameEvent<> UI_MSG_ALLIANCE_CLEARED = 0x100000C7;
constexpr FrameEvent<GuildRecord> UI_MSG_GUILD_JOINED = 0x100000C8;             // the player's guild
constexpr FrameEvent<> UI_MSG_GUILD_LEFT = 0x100000C9;
constexpr FrameEvent<> UI_MSG_FRONTIER_CHANGED = 0x100000CA;                    // other guilds control towns now
constexpr FrameEvent<> UI_MSG_GUILD_READY = 0x100000CB;
constexpr FrameEvent<u32> UI_MSG_GUILD_RANK_CHANGED = 0x100000CC;               // the player's rank
constexpr FrameEvent<GuildRecordMsg> UI_MSG_GUILD_RECORD_ADDED = 0x100000CD;
constexpr FrameEvent<GuildRecordMsg> UI_MSG_GUILD_RECORD_CHANGED = 0x100000CE;
constexpr FrameEvent<u32> UI_MSG_GUILD_TOURNAMENT_POINTS = 0x100000CF;          // of the player's guild
constexpr FrameEvent<GuildHistoryEntry> UI_MSG_GUILD_HISTORY_ADDED = 0x100000D0;
// The faction of the player's guild. Also sent when the faction of an allied guild has changed.
constexpr FrameEvent<GuildFaction> UI_MSG_GUILD_FACTION_CHANGED = 0x100000D1;
constexpr FrameEvent<GuildInvitation> UI_MSG_GUILD_INVITATION_ADDED = 0x100000D2;
constexpr FrameEvent<u32> UI_MSG_GUILD_INVITATION_REMOVED = 0x100000D3;         // the invitation's index
constexpr FrameEvent<GuildRecordMsg> UI_MSG_GUILD_LEVEL_CHANGED = 0x100000D4;
constexpr FrameEvent<GuildMember> UI_MSG_GUILD_MEMBER_ADDED = 0x100000D5;
constexpr FrameEvent<u32> UI_MSG_GUILD_MEMBER_REMOVED = 0x100000D6;             // the member's id
constexpr FrameEvent<GuildMemberMsg> UI_MSG_GUILD_MEMBER_CHANGED = 0x100000D7;
constexpr FrameEvent<u32> UI_MSG_GUILD_OF_MAP = 0x100000D8;                     // the guild that owns this hall
constexpr FrameEvent<> UI_MSG_GUILD_MOTD = 0x100000D9;
constexpr FrameEvent<u32> UI_MSG_GUILD_LADDER_RANK = 0x100000DA;                // of the player's guild
constexpr FrameEvent<u32> UI_MSG_GUILD_RATING = 0x100000DB;                     // of the player's guild
constexpr FrameEvent<GuildResultMsg> UI_MSG_GUILD_RESULT = 0x100000DC;
// Anything about the player's guild may have changed.
constexpr FrameEvent<> UI_MSG_GUILD_REFRESH = 0x100000DD;

void GuCliReset();                                  // before another character is played; doesn't notify the windows

bool GuCliIsDataReady();
u32  GuCliGetOwnGuildIndex();                       // 0: none
u32  GuCliGetOwnRank();
const char16_t* GuCliGetPlayerName();               // null until it has been received
u32  GuCliGetAmount(u32 kind);                      // invitations of a GuildInviteKind when the map was entered

// If a guild doesn't exist, strings are null and other values are those of an empty GuildRecord.
const GuildRecord* GuCliFindGuild(u32 guild);       // or null
const GuildRecord* GuCliNextNamedRecord(u32& cursor);               // null after the last
const char16_t* GuCliGetGuildName(u32 guild);
const char16_t* GuCliGetGuildTag(u32 guild);
const GuildTabard* GuCliGetGuildTabard(u32 guild);                  // null if it has none
u32  GuCliGetGuildFeatureLevel(u32 guild);
u32  GuCliGetGuildFlags(u32 guild);
bool GuCliIsGuildFlag4Set(u32 guild);               // for the player's guild: the player is in another guild's hall
u32  GuCliGetGuildRegion(u32 guild);
GuildFaction GuCliGetGuildFaction(u32 guild);

const GuildKey& GuCliGetOwnHallLocation();
u32  GuCliGetHallMapId();                           // MAP_NONE: the player's guild has no hall
u32  GuCliGetMapGuildIndex();                       // owner of the hall that the player is in, 0: none
const GuildHallRecord* GuCliFindHallRecord(u32 map);                // or null

const GuildMember* GuCliNextMember(u32& cursor);
const GuildMember* GuCliFindMember(u32 id);         // or null
u32  GuCliCountFullMembers();                       // without guests and invited players

const GuildAllianceEntry* GuCliNextAllianceEntry(u32& cursor);
u32  GuCliGetAllianceKind(u32 guild);
const GuildKey* GuCliGetAllianceEntryLocation(u32 guild);           // or null
u32  GuCliGetAllianceLeader();                      // 0: none
bool GuCliIsAllianceLeader();                       // the player leads the alliance's leading guild
GuildFaction GuCliGetAllianceFaction();             // the leading guild's faction, with the total of its allies

const GuildInvitation* GuCliNextInvitation(u32& cursor);
const GuildInvitation* GuCliGetInvitation(u32 index);               // or null
u32  GuCliGetInvitationCount(u32 kind);

const GuildHistoryEntry* GuCliGetHistoryEntry(u32 index);           // oldest first; null after the last
// Returns the message of the day. If the player has changed it, that is the new message until the server answers.
std::u16string GuCliGetMotd();
std::u16string GuCliGetMotdAuthor();                // empty if there is no message

// Each request is answered by UI_MSG_GUILD_RESULT with its transaction, immediately if the player isn't allowed to make
// it.
enum GuildResult : u32 { GUILD_DONE = 0, GUILD_NO_INVITATION = 17, GUILD_RANK_TOO_LOW = 25 };
void GuCliRequestDemote(const char16_t* name, u32 transaction);
void GuCliRequestPromote(const char16_t* name, u32 transaction);
void GuCliRequestMakeLeader(const char16_t* name, u32 transaction);
void GuCliRequestKick(const char16_t* name, u32 transaction);
void GuCliRequestRemoveGuest(const char16_t* name, u32 transaction);
void GuCliRequestInviteGuest(const char16_t* name, u32 transaction);
void GuCliRequestInviteMember(const char16_t* name, u32 transaction);
void GuCliRequestCancelMemberInvite(const char16_t* name, u32 transaction);
void GuCliRequestInviteGuild(const char16_t* name, u32 transaction);
void GuCliRequestCancelGuildInvite(const char16_t* name, u32 transaction);
void GuCliRequestRemoveGuild(u32 guild, u32 transaction);
void GuCliRequestAcceptInvite(u32 invitation, u32 transaction);
void GuCliRequestDeclineInvite(u32 invitation, u32 transaction);
void GuCliRequestLeave(u32 transaction);
void GuCliRequestLeaveAlliance(u32 transaction);    // does nothing for the leading guild; no answer
void GuCliRequestSetMotd(const char16_t* text, u32 transaction);
