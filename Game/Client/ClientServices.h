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

// Items
struct ItemInfo {
    u32 model;
    u8  type;
    u8  look;                                   // goes into bits 16 to 23 of a piece of a composite figure
    u16 color;
    u32 value;
    u32 flags;
};
const ItemInfo* ItCliFindItemInfo(u32 item);                // or null
u32  ItCliGetItemQuantity(u32 item);
u32  ItCliGetInventoryAgent();                              // the own inventory, 0: none yet
u32  ItCliGetEquippedItem(u32 inventory, u32 slot, bool* isShown);
// The texts of a PvP upgrade, null where there is none.
void ItCliDescribePvpUpgrade(u32 upgrade, u32 flags, u32 modifierCount, const u32* modifiers, const char16_t** name,
                             const char16_t** description);
