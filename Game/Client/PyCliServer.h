#pragma once
#include "Game/Client/PyCli.h"
#include "Net/Msg/MsgTable.h"

// What the game server says about parties, for the table in Net/Conn/PyMsg.cpp.

// Parties and their members
void PyCliOnMsg435(u32 party, u32 isLeader);                        // the own one
void PyCliOnMsg447(u32 isLeader);
void PyCliOnMsg448(u32 party, u32 agent, const char16_t* name, u32 profession, u32 level);
void PyCliOnMsg449(u32 party, u32 agent);
void PyCliOnMsg450(u32 party);
void PyCliOnMsg451(u32 party, u32 owner, u32 agent, u32 hero, u32 level);
void PyCliOnMsg452(u32 party, u32 owner, u32 agent);
void PyCliOnMsg459(u32 mode);
void PyCliOnMsg460(u32 party, u32 player, u32 flags);
void PyCliOnMsg461(u32 party, u32 player);
void PyCliOnMsg462(u32 party, u32 player);
void PyCliOnMsg463(u32 party, u32 player);
void PyCliOnMsg466(u32 party, u32 player, u32 isReady);
void PyCliOnMsg467(u32 party);
void PyCliOnMsg468(u32 party);
void PyCliOnMsg471(u32 change);
void PyCliOnMsg473();
void PyCliOnMsg475(u32 party, u32 count);

// Invitations
void PyCliOnInvitedBy(u32 party);
void PyCliOnInvited(u32 party);
void PyCliOnInvitedByEnded(u32 party);
void PyCliOnInvitedEnded(u32 party);

// Battles, entries and travel
void PyCliOnMapParty(u32 id, u32 battleType, const char16_t* text, u32 number, u32 battleKey, u32 tournament);
void PyCliOnMsg437();
void PyCliOnMsg439();
void PyCliOnMsg440(u32 id);
void PyCliOnMsg441(u32 id);
void PyCliOnMsg442();
void PyCliOnMsg443();
void PyCliOnMsg444(u32 word, u32 reason, const char16_t* text);
void PyCliOnMsg445(u32 code);
void PyCliOnMsg446(u32 ms);
void PyCliOnMsg413(const char16_t* text);
void PyCliOnMsg470();
void PyCliOnMsg472(std::span<const u16> maps, const MsgRowList<u32, u32, u32>& options);
void PyCliOnMsg474(u32 flag, u32 seconds, const char16_t* text);
void PyCliOnMsg485(const char16_t* text);

// The search
void PyCliOnMsg476(u32 sender, u32 receiver);
void PyCliOnMsg477(u32 sender, u32 receiver);
void PyCliOnMsg478(u32 id, u32 district, u32 category, u32 flags, u32 language, u32 size, u32 heroCount,
                   const char16_t* description, const char16_t* leaderName, u32 primary, u32 secondary, u32 level,
                   u32 orderKey);
void PyCliOnMsg479(u32 id);
void PyCliOnMsg480(u32 id);
void PyCliOnMsg481(u32 id, u32 size, u32 heroCount);
void PyCliOnMsg483(u32 id, u32 category, u32 flags);
