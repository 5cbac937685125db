#pragma once
#include "Engine/Frame/Frame.h"

// Added to the root. Saves the chat's lines even when there is no chat window, so that they are still there on the next
// map.
intptr_t UiChatKeeperProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Broadcast with `a` = true when the player starts to play a character, whose chat is still empty, and with `a` = false
// when the player stops playing.
constexpr u32 UI_MSG_PLAYING_CHANGED = 0x10000050;

// Adds to the chat window, which must exist, what the auth server has sent earlier: notices, and messages that other
// players have left for this player.
void UiChatPostNotices();
