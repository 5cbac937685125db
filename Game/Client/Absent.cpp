#include "Game/Client/ClientServices.h"

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT [[gnu::weak]]

ABSENT PartyRecord* MsCliFindTeamParty(u32, u32) { return nullptr; }
ABSENT void PyCliPartyAddAgent(PartyRecord*, u32) {}
ABSENT void PyCliPartyRemoveAgent(PartyRecord*, u32) {}
ABSENT void PyCliSetPartyValue(u32, u32) {}
ABSENT bool PyCliHasMember(u32, u32) { return false; }
ABSENT bool FriendIsIgnored(const char16_t*) { return false; }
ABSENT void CommCliPostText(u32, const char16_t*) {}
