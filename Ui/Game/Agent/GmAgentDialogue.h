#pragma once
#include "Engine/Frame/Frame.h"

// An entry of a UiFrameQueue: a line that an agent speaks, with its portrait. Create parameter: AgentSpeechMsg.
intptr_t GmAgentDialogueProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { GM_DIALOGUE_PORTRAIT_RIGHT = 0x400 };  // style
constexpr u32 GM_FILE_DIALOGUE_SOUND = 175'322;
