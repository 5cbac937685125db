#pragma once
#include "Game/Client/GuCli.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"

// The pages of the guild window, and what they share.

intptr_t GuildRosterProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GuildStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GuildInvitationsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GuildAllianceProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Create parameter of both: a GuildInviteKind.
intptr_t GuildInvitationListProc(const FrameMsg& msg, FrameArg a, FrameArg b);      // those that have come
intptr_t GuildInviteRowProc(const FrameMsg& msg, FrameArg a, FrameArg b);           // where one is sent, or why not

constexpr f32 GUILD_INDENT = 16;                    // of what stands below a group's title
enum : u32 { GUILD_TEXT_TO_HALL = 511, GUILD_TEXT_LEAVE_HALL = 512, GUILD_TEXT_COUNTED = 33692 };

bool GuildIsInOwnHall();
bool GuildMayTravel();                              // not from the world of beginners
const char16_t* GuildTitleText(const char16_t* name, const char16_t* tag);          // either may be null
const char16_t* GuildDateText(u32 packedDate);
void GuildShowTabard(HFrame view, u32 guild);       // hides the view for a guild without one, and for 0

// Keeps the bit of a group that the player has opened or closed in this list.
bool GuildNoteToggledGroup(const FrameNotify& notify, u32& collapsed);
