#pragma once
#include "Engine/Frame/Frame.h"

// What somebody says to the player, and the answers to choose from. Create parameter: NpcTalkMsg, with a text.
intptr_t GmNpcProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Each icon is followed by how it looks under the pointer.
enum : u32 {
    GM_FILE_ANSWER = 134'696, GM_FILE_ANSWER_LIT = 134'698,     // 32 x 32, drawn in nine parts
    GM_FILE_ANSWER_ICONS = 144'536,                 // 256 x 128: 26 of 32 x 32
    GM_FILE_ANSWER_MARKS = 144'537,                 // 128 x 64: 22 of 16 x 16
};
