#pragma once
#include "Engine/Frame/Frame.h"

// Added to the root. Saves the chat's lines even when there is no chat window, so that the chat is still there on the
// next map.
intptr_t UiChatKeeperProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// a: bool. A character has started to play, with an empty chat; or no character is playing any more.
constexpr u32 UI_MSG_CHARACTER_PLAYS = 0x10000050;

// Adds the lines that the auth server sent earlier to the chat window, which must exist: notices, and messages that
// others have left for the player.
void UiChatPostNotices();
