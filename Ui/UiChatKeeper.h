#pragma once
#include "Engine/Frame/Frame.h"

// Added to the root: fills the chat's stores, also while there is no chat window, so that what was said is still there
// on the next map.
intptr_t UiChatKeeperProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// a: bool. A character begins to play, with an empty chat; or none plays any more.
constexpr u32 UI_MSG_CHARACTER_PLAYS = 0x10000050;

// Into the chat window, which is there now: what the account's server had to say before (notices, and what others have
// left for the player).
void UiChatPostNotices();
