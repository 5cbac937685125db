#pragma once
#include "Engine/Frame/Frame.h"

// Windows that show the progress of the mission and of the character.

// The score of a match, the mission's clock, and what the party is waiting for.
intptr_t GmMissionStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 MISSION_STATUS_SHOW_BATTLE = 64;              // a: the same as for UI_MSG_PARTY_BATTLE
// A bar for each of the mission's counters.
intptr_t GmMissionProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A bar that shows the experience towards the next level, and a button that appears when the character has gained a
// level.
intptr_t GmLevelProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 LEVEL_PROGRESS_NOTIFY_CLICK = 6;

// The skills that have recently damaged the player.
intptr_t GmDmgMonitorProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Shows an animation and text for one of the events from UI_MSG_QUEST_COMPLETE to UI_MSG_VANQUISH_COMPLETE, then
// destroys itself. The parent passes these events on.
intptr_t GmQuestCompleteProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 GM_COMPLETION_SHOW = 64;                      // a: CompletionMsg, b: the event

// Lets the party's leader select a map and how to play it, then closes. Create parameter: PartyEntryChoices.
intptr_t GmSelectMissionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 SELECT_MISSION_NOTIFY_CHOSEN = 6;             // a: PtMapChoice

// Introduces the teams if the current map is for a match between teams.
void GmMatchShowIntro(HFrame parent, u32 childId);
