#pragma once
#include "Game/Client/GuCli.h"

// Requests from the guild window to the server. Each is tracked until its answer arrives, which is then shown to the
// player.

enum GuildTransactionKind : u32 {
    GUILD_TX_DEMOTE = 1, GUILD_TX_MAKE_LEADER, GUILD_TX_LEAVE_AS_LEADER, GUILD_TX_ACCEPT_ALLIANCE_INVITE,
    GUILD_TX_ACCEPT_MEMBER_INVITE, GUILD_TX_INVITE_GUILD, GUILD_TX_DECLINE_INVITE, GUILD_TX_DECLINE_MEMBER_INVITE,
    GUILD_TX_INVITE_GUEST, GUILD_TX_INVITE_MEMBER, GUILD_TX_REMOVE_GUEST, GUILD_TX_REMOVE_GUILD, GUILD_TX_KICK,
    GUILD_TX_LEAVE_ALLIANCE, GUILD_TX_LEAVE, GUILD_TX_PROMOTE, GUILD_TX_CANCEL_GUILD_INVITE,
    GUILD_TX_CANCEL_MEMBER_INVITE, GUILD_TX_END,
};

// `name` is the player or guild concerned, and may be null. `index` is that of an invitation or a guild, for the types
// that need one. Returns the id that UI_MSG_GUILD_RESULT will contain, or 0 if the request has already been refused.
u32  GuildTransactionStart(u32 kind, const char16_t* name, u32 index = 0);
void GuildTransactionComplete(const GuildResultMsg& answer);
void GuildTransactionDiscardAll();                  // later answers are ignored
