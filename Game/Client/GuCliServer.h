#pragma once
#include "Base/rtl/Types.h"

// Handlers of the game server's messages about guilds, for the table in Net/Conn/GuMsg.cpp. A tabard is sent as the
// seven numbers of a GuildTabard.

using GuildWireKey = const u8 (&)[16];

void GuCliOnMsg281(u32 guild, GuildWireKey key, u32 kind, u32 date);  // a guild joins the alliance
void GuCliOnMsg282(GuildWireKey key);                           // a guild leaves the alliance
void GuCliOnMsg283(u32 guild, GuildWireKey key, u32 rank);      // the player's guild
void GuCliOnMsg284();                                           // the player has no guild
// The guild that controls a town
void GuCliOnMsg285(u32 map, u32, u32 faction, u32 number, const char16_t* name, const char16_t* tag, u32 tabard0,
                   u32 tabard1, u32 tabard2, u32 tabard3, u32 tabard4, u32 tabard5, u32 tabard6);
void GuCliOnMsg286(u32 amount, u32 kind);                       // the number of invitations, for GuCliGetAmount
void GuCliOnMsg287();                                           // all data about the guild has been sent
void GuCliOnMsg288(u32 rank);                                   // the player's rank
void GuCliOnMsg289(u32 guild, u32 tournamentPoints);            // a guild's points in the tournament
void GuCliOnMsg290(u32 date, const char16_t* text);             // a line of the guild's history
// A guild, without its rating
void GuCliOnMsg291(u32 guild, GuildWireKey key, const char16_t* name, const char16_t* tag, u32 level, u32 tabard0,
                   u32 tabard1, u32 tabard2, u32 tabard3, u32 tabard4, u32 tabard5, u32 tabard6, u32 faction,
                   u32 amount, u32 flags);
// A guild with all its data
void GuCliOnMsg292(u32 guild, GuildWireKey key, const char16_t* name, const char16_t* tag, u32 level, u32 region,
                   u32 tabard0, u32 tabard1, u32 tabard2, u32 tabard3, u32 tabard4, u32 tabard5, u32 tabard6,
                   u32 faction, u32 amount, u32 rating, u32 tournamentPoints, u32 ladderRank, u32 flags);
void GuCliOnMsg293(u32 guild, u32 faction, u32 amount);         // a guild's faction points
void GuCliOnMsg294(GuildWireKey key, const char16_t* guildName, const char16_t* tag, const char16_t* inviter,
                   u32 minutes, u32 date, u32 kind);            // an invitation
void GuCliOnMsg295(GuildWireKey key, u32 kind);                 // an invitation was retracted or answered
void GuCliOnMsg296(u32 guild, u32 ladderRank);                  // a guild's position on the ladder
void GuCliOnMsg297(u32 guild, u32 level);                       // a guild's feature level
void GuCliOnMsg298(const char16_t* name, const char16_t* displayName, const char16_t* inviter, const char16_t* title,
                   u32 minutesOffline, u32 joined, u32 status, u32, u32 rank);  // a member
void GuCliOnMsg299(const char16_t* name);                       // a member leaves
void GuCliOnMsg300(const char16_t* name);                       // the next three messages change this member
void GuCliOnMsg302(u32, const char16_t* title);                 // the member's title
void GuCliOnMsg303(u32 minutesOffline, u32 status);             // whether the member is online
void GuCliOnMsg304(u32 rank);                                   // the member's rank
void GuCliOnMsg301(const char16_t* name);                       // the changes to the member are complete
void GuCliOnMsg305(u32 guild);                                  // the owner of this hall
void GuCliOnMsg306(const char16_t* text, const char16_t* author);  // the message of the day
void GuCliOnMsg307(u32 guild, u32 rating);                      // a guild's rating
void GuCliOnMsg308();                                           // removes all guilds
void GuCliOnMsg309(u32 transaction, u32 result);                // the result of a request
void GuCliOnMsg310(u32 map);                                    // the map of the player's guild hall
void GuCliOnMsg311();                                           // the windows must be refreshed
