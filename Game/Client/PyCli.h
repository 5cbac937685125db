#pragma once
#include "Base/rtl/Types.h"
#include "Engine/Frame/FrEvent.h"

#include <span>

// The player's party, other parties, and what parties do together: entering missions and battles, and travelling.
// Parties are identified by an index, which in a combat instance is the id of their team. 0 is always the player's
// party, also in events. Parties that don't exist have no members. Records are valid until the next message from the
// server.

constexpr u32 PARTY_OWN = 0;

enum PartyPlayerFlag : u32 { PARTY_PLAYER_LIVE = 0x1, PARTY_PLAYER_READY = 0x2 };
struct PartyPlayer {
    u32 player;
    u32 calledTarget;                               // an agent, 0: none
    u32 flags;                                      // PartyPlayerFlag
};
struct PartyHenchman {
    u32 agent;
    char16_t name[20];
    u32 profession, level;
};
struct PartyHero {
    u32 agent;
    u32 owner;                                      // a player
    u32 hero;
    u32 level;
};
struct PartyTargetCall { u32 player, target; };
struct MapParty {                                   // a party that offers a battle on this map
    u32 id;
    u32 battleType;                                 // as sent by the server; known types are 0 to 10
    char16_t text[32];                              // typed by its leader
    u32 number;
    u32 battleKey;
    u32 tournament;
};
struct PartyEntryOption { u32 value, name, description; };          // `name` and `description` are text ids

struct PartyMsg { u32 party; };
struct PartyMemberMsg : PartyMsg { u32 member; };                   // a player's number, or an agent
struct PartyHeroMsg : PartyMsg { PartyHero hero; };
struct PartyInvitationMsg : PartyMsg { bool isIncoming; };
struct PartyRefusedMsg { u32 code; bool isFromServer; };            // a server result, or a PartyRefusal
struct PartyStatusMsg { const char16_t* text; bool flag; u32 seconds; };        // empty text removes the status
struct PartyEntryChoices { std::span<const u32> maps; std::span<const PartyEntryOption> options; };
struct PartyQuestionMsg { u32 word, reason; const char16_t* text; };

// Broadcast after changes, like the events in ChCliEvent.h.
constexpr FrameEvent<const char16_t*> UI_MSG_SHOW_TEXT = 0x100000A7;                // the text for a message box
// The player has joined another party, or left it.
constexpr FrameEvent<> UI_MSG_PARTY_SET = 0x10000111;
constexpr FrameEvent<PartyTargetCall> UI_MSG_PARTY_MEMBER_TARGET = 0x10000112;      // target 0: the call was cancelled
constexpr FrameEvent<> UI_MSG_MAP_PARTIES_CHANGED = 0x10000113;
constexpr FrameEvent<bool> UI_MSG_PARTY_BATTLE = 0x10000115;                        // entered for a battle, or not
constexpr FrameEvent<PartyRefusedMsg> UI_MSG_PARTY_REFUSED = 0x10000116;
constexpr FrameEvent<bool> UI_MSG_PARTY_MODE = 0x10000117;                          // true: hard mode
constexpr FrameEvent<PartyMemberMsg> UI_MSG_PARTY_HENCHMAN_ADDED = 0x10000118;
constexpr FrameEvent<PartyMemberMsg> UI_MSG_PARTY_HENCHMAN_REMOVED = 0x10000119;
constexpr FrameEvent<PartyMsg> UI_MSG_PARTY_HENCHMEN_CLEARED = 0x1000011A;
constexpr FrameEvent<PartyHeroMsg> UI_MSG_PARTY_HERO_ADDED = 0x1000011B;            // a new or changed hero
constexpr FrameEvent<PartyHeroMsg> UI_MSG_PARTY_HERO_REMOVED = 0x1000011C;          // the removed hero
constexpr FrameEvent<PartyMsg> UI_MSG_PARTY_INVITED_BY = 0x1000011D;                // the party that has invited
constexpr FrameEvent<PartyMsg> UI_MSG_PARTY_INVITED = 0x1000011E;                   // the party that was invited
// The player has become the leader, or isn't the leader any more.
constexpr FrameEvent<> UI_MSG_PARTY_LEADER = 0x1000011F;
constexpr FrameEvent<PartyMemberMsg> UI_MSG_PARTY_PLAYER_ADDED = 0x10000120;
constexpr FrameEvent<PartyMemberMsg> UI_MSG_PARTY_PLAYER_LIVE = 0x10000121;
constexpr FrameEvent<PartyMemberMsg> UI_MSG_PARTY_PLAYER_NOT_LIVE = 0x10000123;
constexpr FrameEvent<PartyMemberMsg> UI_MSG_PARTY_PLAYER_REMOVED = 0x10000125;
constexpr FrameEvent<PartyMemberMsg> UI_MSG_PARTY_PLAYER_READY = 0x10000126;
constexpr FrameEvent<bool> UI_MSG_PARTY_LOCK_CHANGED = 0x10000127;
// The parties of an observed match have been received.
constexpr FrameEvent<> UI_MSG_PARTY_OBSERVED = 0x10000128;
constexpr FrameEvent<PartyStatusMsg> UI_MSG_PARTY_STATUS = 0x1000012A;
constexpr FrameEvent<PartyEntryChoices> UI_MSG_PARTY_ENTRY_CHOICES = 0x1000012B;
constexpr FrameEvent<> UI_MSG_PARTY_REDIRECT = 0x1000012C;                          // PyCliRequestRedirect is possible
constexpr FrameEvent<bool> UI_MSG_PARTY_ENTRY_PENDING = 0x1000012D;
constexpr FrameEvent<bool> UI_MSG_PARTY_REQUEST = 0x100001C2;                       // see PyCliIsRequestPending
constexpr FrameEvent<PartyInvitationMsg> UI_MSG_PARTY_INVITATION_ENDED = 0x1000012E;
constexpr FrameEvent<PartyMsg> UI_MSG_PARTY_EXTRA_MEMBERS = 0x1000012F;
constexpr FrameEvent<PartyQuestionMsg> UI_MSG_PARTY_ENTRY_QUESTION = 0x10000137;
constexpr FrameEvent<PartyMemberMsg> UI_MSG_PARTY_AGENT_ADDED = 0x10000138;
constexpr FrameEvent<PartyMemberMsg> UI_MSG_PARTY_AGENT_REMOVED = 0x10000139;
// The text that asks whether to travel anyway.
constexpr FrameEvent<const char16_t*> UI_MSG_ASK_RETRY = 0x1000013B;
enum PartyRefusal : u32 { PARTY_BUSY = 2, PARTY_NOT_NOW = 42, PARTY_NOT_LEADER = 55 };

// Members, in the order in which they joined
u32  PyCliGetOwnPartyId();                          // 0: none
std::span<const PartyPlayer> PyCliGetPlayers(u32 party);            // the first one is the leader
std::span<const PartyHenchman> PyCliGetHenchmen(u32 party);
std::span<const PartyHero> PyCliGetHeroes(u32 party);
std::span<const u32> PyCliGetPartyAgents(u32 party);                // pets, minions and other companions
u32  PyCliGetExtraMemberCount(u32 party);
const PartyPlayer* PyCliFindPlayer(u32 party, u32 player);          // or null, as the next three
const PartyPlayer* PyCliFindMemberByAgent(u32 party, u32 agent);
const PartyHenchman* PyCliFindHenchman(u32 party, u32 agent);
const PartyHero* PyCliFindHero(u32 party, u32 agent);
bool PyCliHasMember(u32 agent, u32 player);         // a player, hero or henchman of the player's party; player 0: none
bool PyCliGetPlayerFlag2(u32 party, u32 player);    // whether the player is ready

std::span<const PartyTargetCall> PyCliGetTargetCalls();             // newest first
std::span<const u32> PyCliGetInvitingParties();
std::span<const u32> PyCliGetInvitedParties();
bool PyCliIsPlayerInInvitedParty(u32 player);

bool PyCliIsLeader();
bool PyCliGetPartyMode();                           // true: hard mode
bool PyCliIsBattleEntered();
bool PyCliStateHasFlag100();                        // the parties of an observed match have been received
bool PyCliIsEntryPending();
bool PyCliIsRequestPending();                       // to enter a mission or battle, cancel that, or change districts
bool PyCliIsPartyLocked();

const MapParty* PyCliFindParty(u32 id);             // or null
const MapParty* PyCliNextMapParty(u32& cursor);     // null after the last

// Only the leader's requests are sent.
void PyCliInviteByName(const char16_t* name);
void PyCliInvitePlayer(u32 player);
void PyCliAddHenchman(u32 agent);
void PyCliAcceptInvite(u32 party);
void PyCliCancelInvite(u32 party);
void PyCliDeclineInvite(u32 party);
void PyCliKickHenchman(u32 agent);
void PyCliKickPlayer(u32 player);

void PyCliLeaveParty();                             // does nothing if the player is the only member
void PyCliSetPartyMode(bool isOn);                  // displayed immediately
void PyCliRequestPlayerFlag2(bool isOn);            // whether the player is ready; displayed immediately

// Only one of these requests can be pending. If a request isn't possible, UI_MSG_PARTY_REFUSED is broadcast
// immediately.
void PyCliRequestMapEntry(u32 map, u32 value, u32 mode);            // MAP_NONE: this map's mission
void PyCliRequestCurrentMapEntry(u32 mode);
void PyCliCancelEntry();
void PyCliRequestEntryChoices();
void PyCliRequestRedirect();
void PyCliPartyBattleEnter();
void PyCliPartyBattleCancel();
void PyCliPartyBattleJoin(u32 mapParty, const char16_t* text);
void PyCliSendBattleRequest(u32 battleKey);

void PyCliTravelDistrict(std::span<const u8, 16> district, bool flag);
void PyCliTravelMap(u32 map, u32 region, u32 district, u32 language, bool flag);
void PyCliTravelBack(bool flag);

// For other clients
void PyCliPartyAddAgent(u32 party, u32 agent);
void PyCliPartyRemoveAgent(u32 party, u32 agent);
void PyCliSetPartyValue(u32 player, u32 target);    // the player calls a target; 0 cancels the call
void PyCliReset();                                  // called between two maps; doesn't notify the windows
