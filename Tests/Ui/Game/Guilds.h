#pragma once
#include "Game/Client/GuCli.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerSocial.h"
#include "Tests/Ui/Player.h"

// Send the game server's messages about guilds. SERVER_GUILD is the guild of the player.

struct TestGuild {
    u32 id;
    const char16_t* name;
    u32 level = GUILD_LEVEL_HALL;
    u32 faction = GUILD_NO_FACTION;
    u32 flags = 0;
};

inline GuildKey GetGuildKey(u32 guild) { return {u8(guild)}; }

inline void SendGuild(Player& player, const TestGuild& guild) {
    constexpr u32 region = 0, colors[] = {0x58, 0x18, 0xFF}, shapes[] = {4, 3, 2, 2}, factionPoints = 900;
    constexpr u32 rating = 0, tournamentPoints = 0, ladderRank = 0;
    player.Receive(MSG_GUILD, guild.id, GetGuildKey(guild.id).data(), guild.name, u"Tag", guild.level, region,
                   colors[0], colors[1], colors[2], shapes[0], shapes[1], shapes[2], shapes[3], guild.faction,
                   factionPoints, rating, tournamentPoints, ladderRank, guild.flags);
}

// Adds the guild to the alliance, or changes its role there. `role`: GUILD_ALLY_...
inline void SendAlly(Player& player, u32 guild, u32 role) {
    constexpr u32 date = 45'100;                    // in days since 1900
    player.Receive(MSG_ALLIED_GUILD, guild, GetGuildKey(guild).data(), role, date);
}

// Sends an invitation from a guild to the player or the player's guild. `kind`: GUILD_INVITE_...
inline void SendGuildInvitation(Player& player, u32 guild, const char16_t* name, u32 kind) {
    constexpr u32 minutesElapsed = 0, date = 45'100;
    player.Receive(MSG_GUILD_INVITATION, GetGuildKey(guild).data(), name, u"Tag", u"Ida Corrin", minutesElapsed, date,
                   kind);
}
