#pragma once
#include "Engine/Frame/Frame.h"

// The guild window: members, news, invitations and alliance; for a player without a guild his invitations.
intptr_t GuildProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// What it shows again when it is opened the next time.
struct GuildContext {
    u32 selectedPage = 0;
    u32 collapsedAllianceCategories = 0;            // a bit for each GuildAllianceKind
    u32 collapsedMemberCategories = 0;              // a bit for each GuildRank
};
GuildContext& GuildContextGet();
void GuildContextReset();

constexpr u32 GUILD_FILE_JOINED_SOUND = 134'892;
