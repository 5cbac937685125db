#pragma once
#include "Game/Client/ChCliPlayer.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerSocial.h"
#include "Tests/Ui/Player.h"

constexpr u32 HERO = 90, PET = 91;                  // agent ids

// Adds hero 1 and the pet Pip to the player's party.
inline void SendFollowers(ServerLink& link) {
    constexpr u32 hero = 1, level = 12, profession = 3, name = 100'910;
    ServerAddCharacter(link, {HERO, name, CHARACTER_GUARD_FILE, {-90, 20}, 0, SERVER_PLAYER_GROUP, level});
    ServerAddCharacter(link, {PET, name, CHARACTER_SPIRIT_FILE, {90, 20}, 0, SERVER_PLAYER_GROUP, level});
    link.Send(MSG_HERO_AVAILABLE, hero, level, profession, 0, CHARACTER_GUARD_FILE, 0, 0, 0);
    link.Send(MSG_HERO_ACTIVATED, hero, HERO, 0, 0);
    link.Send(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, HERO, hero, level);
    link.Send(MSG_TEAMS, 1, SERVER_PARTY, SERVER_PLAYER_GROUP);
    link.Send(MSG_KNOWN_CHARACTER, PET, SERVER_PLAYER_GROUP, CHAR_DEFINITION_NPC + PET);
    link.Send(MSG_PET, PET, SERVER_PLAYER_AGENT, u"\x108\x107Pip\x1", 0, 0, 0);
}
