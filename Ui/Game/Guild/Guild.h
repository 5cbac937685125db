#pragma once
#include "Engine/Frame/Frame.h"

// The guild window: members, news, invitations and alliance. For a player without a guild, it only shows invitations.
intptr_t GuildProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// The state that the window restores the next time it is opened.
struct GuildContext {
    u32 selectedPage = 0;
    u32 collapsedAllianceCategories = 0;            // one bit for each GuildAllianceKind
    u32 collapsedMemberCategories = 0;              // one bit for each GuildRank
};
GuildContext& GuildContextGet();
void GuildContextReset();

constexpr u32 GUILD_FILE_JOINED_SOUND = 134'892;
