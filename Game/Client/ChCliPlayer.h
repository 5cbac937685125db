#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Players and non-player characters (NPCs) on this map, and their relations to the player.
//
// Every character agent has a definition: that of a player, or that of an NPC. Player numbers begin at 1 and are only
// valid on this map.

constexpr u32 CHAR_DEFINITION_NPC = 0x20000000;             // + the NPC's number
constexpr u32 CHAR_DEFINITION_PLAYER = 0x30000000;          // + the player's number
constexpr u32 CHAR_DEFINITION_NUMBERS = 0x10000000;

enum CharDefinitionFlag : u32 {
    CHAR_COMPOSITE = 0x4,               // assembled from parts
    CHAR_IS_PLAYER = 0x8,
    CHAR_HIREABLE = 0x10,               // this flag and the next mark characters on the player's side
    CHAR_ALLIED = 0x20,
    CHAR_MINION = 0x100,
    CHAR_RESIDENT = 0x200,              // an inhabitant of this map
    CHAR_PVP = 0x800,
    CHAR_CANNOT_TURN = 0x1000,
    CHAR_SPIRIT = 0x4000,
};

struct CharDefinition {
    u32 modelFile;
    u32 skinFile;                       // 0: the model's skin
    u32 shape;                          // a byte each for hue, saturation, brightness and size
    u32 appearance;                     // only for players
    u32 flags;                          // CharDefinitionFlag
    u32 profession;
    u32 secondary;                      // only for players
    u32 level;
};

const CharDefinition& CharCliGetDefinition(u32 definition);
const CharDefinition& CharCliGetAgentDefinition(u32 agent);         // the displayed definition
const CharDefinition& CharCliGetAgentBaseDefinition(u32 agent);     // the original definition
const CharDefinition& CharCliGetKnownCharacterDefinition(u32 agent);
bool CharCliIsKnownCharacter(u32 agent);                            // returns true if the server has sent its team
bool CharCliIsPartyAgent(u32 agent);                                // the same, and it is in the player's party
// `definition` is that of the agent or of its disguise.
u32  CharCliGetAgentModelWord(u32 agent, u32 definition);           // the shape, or a player's appearance
// Enumerates the composites that the character is assembled from. Returns false after the last.
bool CharCliCharacterEnumCompositeData(u32 agent, u32 definition, u32& cursor, u32& composite);

const char16_t* CharCliGetAgentName(u32 agent);                     // encoded string
const char16_t* CharCliGetOwnName();                                // null until it is received
u32  CharCliGetOwnAgentId();                                        // 0 until it is received

// If the player number doesn't exist, these return 0, null or an empty definition.
u32  CharCliGetPlayerAgentId(u32 player);
const CharDefinition& CharCliGetPlayerDefinition(u32 player);
const char16_t* CharCliGetPlayerName(u32 player);                   // encoded string
const char16_t* CharCliGetPlayerPlainName(u32 player);
u32  CharCliFindPlayerByName(const char16_t* name);                 // 0: none
bool CharCliIsOwnName(const char16_t* name);                        // true for the player's character on this map
u32  CharCliGetPlayerGroupValue(u32 player);                        // the title track to display
bool CharCliIsOwnFlag800();                                         // true if the player's character is for PvP only

// A group of players who follow a leader.
struct PlayerLink {
    u32 player = 0;
    u32 partySize = 0;                                              // of the leader's party
    std::span<const u32> members;
};
PlayerLink CharCliGetLeaderLink(u32 player);

enum CharRelation : u32 {
    CHAR_RELATION_ALLY = 1,
    CHAR_RELATION_ANIMAL,
    CHAR_RELATION_ENEMY,
    CHAR_RELATION_FRIEND,
    CHAR_RELATION_MINION,
    CHAR_RELATION_RESIDENT,
};
u32  CharCliGetAgentRelation(u32 agent);
constexpr bool CharCliIsFriendlyRelation(u32 relation) { return relation != CHAR_RELATION_ENEMY; }

// Returns true if a skill with this type of target can be used on the agent. `targetKind` has to be a SkillTarget.
bool CharCliAgentMatchesTarget(u32 targetKind, u32 agent);

// Call this before loading another map. It clears the state of the old map without notifying the windows.
void CharCliReset();
void CharCliResetCharacter();                       // clears everything else; call before another character plays
