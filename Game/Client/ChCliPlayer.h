#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Who is who: the players on this map, the characters of the game, and what they are to the player.
//
// Every character agent shows a definition: that of a player, or one of the game's own characters. Player numbers begin
// at 1 and count on this map only.

constexpr u32 CHAR_DEFINITION_NPC = 0x20000000;             // + its number
constexpr u32 CHAR_DEFINITION_PLAYER = 0x30000000;          // + its number
constexpr u32 CHAR_DEFINITION_NUMBERS = 0x10000000;

enum CharDefinitionFlag : u32 {
    CHAR_COMPOSITE = 0x4,               // is put together from parts
    CHAR_IS_PLAYER = 0x8,
    CHAR_HIREABLE = 0x10,               // these two are on the player's side
    CHAR_ALLIED = 0x20,
    CHAR_MINION = 0x100,
    CHAR_RESIDENT = 0x200,              // belongs to the place
    CHAR_PVP = 0x800,
    CHAR_CANNOT_TURN = 0x1000,
    CHAR_SPIRIT = 0x4000,
};

struct CharDefinition {
    u32 modelFile;
    u32 skinFile;                       // 0: the model's own
    u32 shape;                          // hue, saturation, brightness and size, a byte each
    u32 appearance;                     // of a player
    u32 flags;                          // CharDefinitionFlag
    u32 profession;
    u32 secondary;                      // of a player
    u32 level;
};

const CharDefinition& CharCliGetDefinition(u32 definition);
const CharDefinition& CharCliGetAgentDefinition(u32 agent);         // what it shows
const CharDefinition& CharCliGetAgentBaseDefinition(u32 agent);     // what it is
const CharDefinition& CharCliGetKnownCharacterDefinition(u32 agent);
bool CharCliIsKnownCharacter(u32 agent);                            // the server has named its team
bool CharCliIsPartyAgent(u32 agent);                                // and that is the player's party
// For its own definition or the one of a form that it has:
u32  CharCliGetAgentModelWord(u32 agent, u32 definition);           // shape, or a player's appearance
// The composites that it is put together from, one by one; false behind the last.
bool CharCliCharacterEnumCompositeData(u32 agent, u32 definition, u32& cursor, u32& composite);

const char16_t* CharCliGetAgentName(u32 agent);                     // coded
const char16_t* CharCliGetOwnName();                                // null: not known yet
u32  CharCliGetOwnAgentId();                                        // 0: not known yet

// Players. Numbers nobody has are let pass: 0, null or an empty definition.
u32  CharCliGetPlayerAgentId(u32 player);
const CharDefinition& CharCliGetPlayerDefinition(u32 player);
const char16_t* CharCliGetPlayerName(u32 player);                   // coded
const char16_t* CharCliGetPlayerPlainName(u32 player);
u32  CharCliFindPlayerByName(const char16_t* name);                 // 0: nobody
bool CharCliIsOwnName(const char16_t* name);                        // of the player's character in this map
u32  CharCliGetPlayerGroupValue(u32 player);                        // the title track that it shows
bool CharCliIsOwnFlag800();                                         // the own character is for PvP only

// What a player's leader shows for all who follow him.
struct PlayerLink {
    u32 player = 0;
    u32 value = 0;                                                  // kind of account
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

// Whether the agent is what a skill with this kind of target wants, 0 to 19 without 17.
bool CharCliAgentMatchesTarget(u32 targetKind, u32 agent);

// Before another map: forgets what was there. The windows aren't told.
void CharCliReset();
void CharCliResetCharacter();                       // before another character: the rest
