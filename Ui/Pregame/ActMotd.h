#pragma once
#include "Engine/Frame/Frame.h"

#include <string>

// The news next to the login dialog: the auth server's messages for the player's language and territory, the current
// seasonal events, and this week's bonuses.
intptr_t ActMotdProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 ACT_MOTD_RELOAD = 64;               // the server has sent other messages

// Each message of the server has two lists of flags for languages and territories, which MotdParseFlags reads. A player
// gets the message if `mask`, the player's flags, contains all flags in `exact` and, if `partial` isn't empty, at least
// one of those.
bool MotdParseFlags(const char16_t* text, u32* mask);             // returns false for an unknown word
bool MotdFlagMatches(u32 mask, u32 exact, u32 partial);
// Returns the texts of the yearly event in this row of the table, or null if the event isn't running at that time. The
// time is in seconds since 2001.
struct MotdEvent { u32 header, text; };
const MotdEvent* MotdFindEvent(u32 row, u32 seconds);
