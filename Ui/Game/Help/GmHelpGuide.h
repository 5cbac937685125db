#pragma once
#include "Engine/Frame/FrEvent.h"

// The content of the help window: links to wiki pages about what the player is currently doing, and a search.
intptr_t GmHelpGuideProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// The window also lists recently visited maps and recently viewed skills, newest first.
void GmHelpGuideNoteMission(u32 map, u32 instanceType);
void GmHelpGuideNoteSkill(u32 skill);
void GmHelpGuideClearRecent();
constexpr FrameEvent<> UI_MSG_RECENT_MAPS_CHANGED = 0x10000192;
constexpr FrameEvent<> UI_MSG_RECENT_SKILLS_CHANGED = 0x10000193;
