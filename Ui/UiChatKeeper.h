#pragma once
#include "Engine/Frame/FrEvent.h"

// A procedure of the root frame. Saves the chat's lines even when there is no chat window, so that they are still there
// on the next map.
intptr_t UiChatKeeperProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Sent with true when the player starts to play a character, whose chat is still empty, and with false when the player
// stops playing.
constexpr FrameEvent<bool> UI_MSG_PLAYING_CHANGED = 0x10000050;

// Shows earlier notices of the auth server, and messages that other players have left for this player, in the chat
// window. The window must exist.
void UiChatPostNotices();
