#pragma once
#include "Game/Client/PyCli.h"
#include "Net/Msg/MsgTable.h"

// Handlers of the game server's messages about parties, for the table in Net/Conn/PyMsg.cpp.

// Parties and their members
void PyCliOnMsg435(u32 party, u32 isLeader);                    // the party that the player is in
void PyCliOnMsg447(u32 isLeader);                               // whether the player leads it
void PyCliOnMsg448(u32 party, u32 agent, const char16_t* name, u32 profession, u32 level);  // a henchman joins
void PyCliOnMsg449(u32 party, u32 agent);                       // a henchman leaves
void PyCliOnMsg450(u32 party);                                  // all henchmen leave
void PyCliOnMsg451(u32 party, u32 owner, u32 agent, u32 hero, u32 level);  // a hero joins
void PyCliOnMsg452(u32 party, u32 owner, u32 agent);            // a hero leaves
void PyCliOnMsg459(u32 isHardMode);                             // whether the party plays in hard mode
void PyCliOnMsg460(u32 party, u32 player, u32 flags);           // a player joins
void PyCliOnMsg461(u32 party, u32 player);                      // a player leaves
void PyCliOnMsg462(u32 party, u32 player);                      // a player is connected
void PyCliOnMsg463(u32 party, u32 player);                      // a player is not connected
void PyCliOnMsg466(u32 party, u32 player, u32 isReady);         // whether a player is ready
void PyCliOnMsg467(u32 party);                                  // a party is formed
void PyCliOnMsg468(u32 party);                                  // a party is dissolved
void PyCliOnMsg471(u32 change);                                 // 1: the party can't be changed now, -1: that has ended
void PyCliOnMsg473();                                           // all parties of an observed match have been sent
void PyCliOnMsg475(u32 party, u32 count);                       // number of members that are only counted

// Invitations
void PyCliOnInvitedBy(u32 party);
void PyCliOnInvited(u32 party);
void PyCliOnInvitedByEnded(u32 party);
void PyCliOnInvitedEnded(u32 party);

// Battles, entries and travel
void PyCliOnMapParty(u32 id, u32 battleType, const char16_t* text, u32 number, u32 battleKey, u32 tournament);
void PyCliOnMsg437();                                           // the list of other parties follows
void PyCliOnMsg439();                                           // the list of other parties is complete
void PyCliOnMsg440(u32 id);                                     // a party leaves the list
void PyCliOnMsg441(u32 id);                                     // the party has been entered for a battle
void PyCliOnMsg442();                                           // the party is no longer entered for a battle
void PyCliOnMsg443();                                           // the party won't enter a map any more
void PyCliOnMsg444(u32 word, u32 reason, const char16_t* text);  // asks whether to enter
void PyCliOnMsg445(u32 code);                                   // why the party can't enter
void PyCliOnMsg446(u32 ms);                                     // the party will enter a map in this time
void PyCliOnMsg413(const char16_t* text);                       // text to be confirmed
void PyCliOnMsg470();                                           // the party can travel to another district
// The missions that the party can enter, and the options for playing them
void PyCliOnMsg472(std::span<const u16> maps, const MsgRowList<u32, u32, u32>& options);
void PyCliOnMsg474(u32 flag, u32 seconds, const char16_t* text);  // the party's status, such as what it is waiting for
void PyCliOnMsg485(const char16_t* text);                       // asks whether to travel anyway

// The party search
void PyCliOnMsg476(u32 sender, u32 receiver);                   // one party asks to join another one
void PyCliOnMsg477(u32 sender, u32 receiver);                   // a request to join has ended
void PyCliOnMsg478(u32 id, u32 district, u32 category, u32 flags, u32 language, u32 size, u32 heroCount,
                   const char16_t* description, const char16_t* leaderName, u32 primary, u32 secondary, u32 level,
                   u32 orderKey);                               // a party that is looking for members
void PyCliOnMsg479(u32 id);                                     // the party isn't looking for members any more
void PyCliOnMsg480(u32 id);                                     // the listing of the player's party
void PyCliOnMsg481(u32 id, u32 size, u32 heroCount);            // the size of a listed party has changed
void PyCliOnMsg483(u32 id, u32 category, u32 flags);            // the category or the flags of a listing have changed
