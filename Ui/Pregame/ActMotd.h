#pragma once
#include "Engine/Frame/Frame.h"

#include <string>

// The news beside the login dialog: those of the auth server for this language and territory, events of the season, and
// what is special this week.
intptr_t ActMotdProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 ACT_MOTD_RELOAD = 64;               // the server has sent others

// Whom an entry of the server is for: all of `exact`, and one of `partial` if there is any.
bool MotdParseFlags(const char16_t* text, u32* mask);             // false: an unknown word
bool MotdFlagMatches(u32 mask, u32 exact, u32 partial);
// Texts of the event that runs at that time, in seconds since 2001; null for none.
struct MotdEvent { u32 header, text; };
const MotdEvent* MotdFindEvent(u32 row, u32 seconds);
