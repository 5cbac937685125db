#pragma once
#include "Engine/Frame/Frame.h"

#include <string>

// The news next to the login dialog: the auth server's messages for the player's language and territory, the current
// seasonal events, and this week's bonuses.
intptr_t ActMotdProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 ACT_MOTD_RELOAD = 64;               // the server has sent other messages

// Each message of the server has two lists of flags for languages and territories, `exact` and `partial`.
// MotdParseFlags reads such a list. `mask` contains the player's own flags. The player gets the message if `mask`
// contains all `exact` flags and, if there are `partial` flags, at least one of those.
bool MotdParseFlags(const char16_t* text, u32* flags);            // returns false for an unknown word
bool MotdFlagMatches(u32 mask, u32 exact, u32 partial);
struct MotdEvent { u32 header, text; };
// Returns the strings of a yearly event, or null if the event isn't running at that time. `row` is the event's index in
// the table of ActMotd.cpp. `seconds` counts from 2001.
const MotdEvent* MotdFindEvent(u32 row, u32 seconds);
