#pragma once
#include "Game/Client/GuCli.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"

// The pages of the guild window, and functions that they share.

intptr_t GuildRosterProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GuildStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GuildInvitationsProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GuildAllianceProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Invitations to the player or the guild. Create parameter: a GuildInviteKind.
intptr_t GuildInvitationListProc(const FrameMsg& msg, FrameArg a, FrameArg b);
// Sends invitations, or explains why the player can't. Create parameter: a GuildInviteKind.
intptr_t GuildInviteRowProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr f32 GUILD_INDENT = 16;                    // of the rows in a group
enum : u32 { GUILD_TEXT_TO_HALL = 511, GUILD_TEXT_LEAVE_HALL = 512, GUILD_TEXT_WITH_COUNT = 33692 };

bool GuildIsInOwnHall();                            // the hall of the player's guild
bool GuildCanTravel();                              // false in the beginners' world
const char16_t* GuildFormatTitle(const char16_t* name, const char16_t* tag);        // either name may be null
constexpr u32 GUILD_OWN = 0;                        // the player's guild, for functions of GuCli.h
const char16_t* GuildFormatDate(u32 packedDate);
void GuildShowTabard(HFrame view, u32 guild);       // hides the view if the guild is 0 or has no tabard

// Stores in `collapsed` that the player has expanded or collapsed a group. Returns false for any other notification.
bool GuildSaveToggledGroup(const FrameNotify& notify, u32& collapsed);
