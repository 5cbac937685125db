#pragma once
#include "Base/rtl/Handle.h"
#include "Engine/Sound/Snd.h"
#include "Game/Client/MsCli.h"

// What the character and account clients ask of the clients that are still being built. Each line moves to its module's
// own header with the module.

// Parties
struct PartyRecord;
PartyRecord* MsCliFindTeamParty(u32 team, u32 index);       // null behind the last
void PyCliPartyAddAgent(PartyRecord* party, u32 agent);
void PyCliPartyRemoveAgent(PartyRecord* party, u32 agent);
void PyCliSetPartyValue(u32 party, u32 value);
bool PyCliHasMember(u32 agent, u32 player);                 // of the own party; player 0: no player

// Friends and chat
bool FriendIsIgnored(const char16_t* name);
void CommCliPostText(u32 channel, const char16_t* coded);
