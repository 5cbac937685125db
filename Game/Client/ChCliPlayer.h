#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Players on this map, the game's own characters, and their relations to the player.
//
// Every character agent has a definition: that of a player, or that of one of the game's own characters. Player numbers
// begin at 1 and are only valid on this map.

constexpr u32 CHAR_DEFINITION_NPC = 0x20000000;             // + its number
constexpr u32 CHAR_DEFINITION_PLAYER = 0x30000000;          // + its number
constexpr u32 CHAR_DEFINITION_NUMBERS = 0x10000000;

enum CharDefinitionFlag : u32 {
    CHAR_COMPOSITE = 0x4,               // assembled from parts
    CHAR_IS_PLAYER = 0x8,
    CHAR_HIREABLE = 0x10,               // this and the next are on the player's side
    CHAR_ALLIED = 0x20,
    CHAR_MINION = 0x100,
    CHAR_RESIDENT = 0x200,              // lives in this place
    CHAR_PVP = 0x800,
    CHAR_CANNOT_TURN = 0x1000,
    CHAR_SPIRIT = 0x4000,
};

struct CharDefinition {
    u32 modelFile;
    u32 skinFile;                       // 0: the model's own skin
    u32 shape;                          // hue, saturation, brightness and size, a byte each
    u32 appearance;                     // for players
    u32 flags;                          // CharDefinitionFlag
    u32 profession;
    u32 secondary;                      // for players
    u32 level;
};

const CharDefinition& CharCliGetDefinition(u32 definition);
const CharDefinition& CharCliGetAgentDefinition(u32 agent);         // the displayed one
const CharDefinition& CharCliGetAgentBaseDefinition(u32 agent);     // the original one
const CharDefinition& CharCliGetKnownCharacterDefinition(u32 agent);
bool CharCliIsKnownCharacter(u32 agent);                            // the server has sent its team
bool CharCliIsPartyAgent(u32 agent);                                // and it is in the player's party
// `definition` is the agent's own, or that of a disguise:
u32  CharCliGetAgentModelWord(u32 agent, u32 definition);           // shape, or a player's appearance
// Enumerates the composites that the character is assembled from. Returns false after the last.
bool CharCliCharacterEnumCompositeData(u32 agent, u32 definition, u32& cursor, u32& composite);

const char16_t* CharCliGetAgentName(u32 agent);                     // coded
const char16_t* CharCliGetOwnName();                                // null until it is known
u32  CharCliGetOwnAgentId();                                        // 0 until it is known

// For unknown player numbers, these return 0, null or an empty definition.
u32  CharCliGetPlayerAgentId(u32 player);
const CharDefinition& CharCliGetPlayerDefinition(u32 player);
const char16_t* CharCliGetPlayerName(u32 player);                   // coded
const char16_t* CharCliGetPlayerPlainName(u32 player);
u32  CharCliFindPlayerByName(const char16_t* name);                 // 0: none
bool CharCliIsOwnName(const char16_t* name);                        // the player's character on this map
u32  CharCliGetPlayerGroupValue(u32 player);                        // the displayed title track
bool CharCliIsOwnFlag800();                                         // the player's character is for PvP only

// The group of players who follow a leader.
struct PlayerLink {
    u32 player = 0;
    u32 value = 0;                                                  // type of account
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

// Returns true if a skill with this type of target (0 to 19, except 17) can be used on the agent.
bool CharCliAgentMatchesTarget(u32 targetKind, u32 agent);

// Call this before loading another map: clears the state of the old one without notifying the windows.
void CharCliReset();
void CharCliResetCharacter();                       // before another character plays: clears the rest
