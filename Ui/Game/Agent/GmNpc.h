#pragma once
#include "Engine/Frame/Frame.h"

// A conversation: the text of a character or gadget, and answers for the player to choose from. Create parameter:
// NpcTalkMsg, which must have text.
intptr_t GmNpcProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// In these files, each icon is followed by its highlighted version.
enum : u32 {
    GM_FILE_ANSWER = 134'696, GM_FILE_ANSWER_HOVER = 134'698,    // 32 x 32, drawn in nine parts
    GM_FILE_ANSWER_ICONS = 144'536,                 // 256 x 128: 26 of 32 x 32
    GM_FILE_ANSWER_MARKS = 144'537,                 // 128 x 64: 22 of 16 x 16
};
