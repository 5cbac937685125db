#pragma once
#include "Engine/Frame/Frame.h"

// The windows that tell how the mission and the character get on.

// The score of a match, the mission's clock, and what the party is waiting for.
intptr_t GmMissionStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 MISSION_STATUS_SHOW_BATTLE = 64;              // a: as that of UI_MSG_PARTY_BATTLE
// A bar for each of the mission's counters.
intptr_t GmMissionProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// The experience on the way to the next level, and a button when that is reached.
intptr_t GmLevelProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 LEVEL_PROGRESS_NOTIFY_CLICK = 6;

// The skills that have hurt the player of late.
intptr_t GmDmgMonitorProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Celebrates UI_MSG_QUEST_COMPLETE and the four events behind it, which its parent passes on. Goes when that is over.
intptr_t GmQuestCompleteProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 GM_COMPLETION_SHOW = 64;                      // a: CompletionMsg, b: the event

// Lets the party's leader choose a map and a way to play it, and goes. Create parameter: PartyEntryChoices.
intptr_t GmSelectMissionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 SELECT_MISSION_NOTIFY_CHOSEN = 6;             // a: PtMapChoice

// Introduces the teams, if this is a match.
void GmMatchShowIntro(HFrame parent, u32 childId);
