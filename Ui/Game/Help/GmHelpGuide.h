#pragma once
#include "Engine/Frame/Frame.h"

// The content of the help window: links into the wiki for what the player is doing, and a search.
intptr_t GmHelpGuideProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// What was seen last is offered first.
void GmHelpGuideNoteMission(u32 map, u32 instanceType);
void GmHelpGuideNoteSkill(u32 skill);
void GmHelpGuideClearRecent();
enum : u32 { UI_MSG_RECENT_PLACES_CHANGED = 0x10000192, UI_MSG_RECENT_SKILLS_CHANGED = 0x10000193 };
