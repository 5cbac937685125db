#pragma once
#include "Engine/Frame/Frame.h"

#include <string>
#include <vector>

// The pages of the quest log that describe the selected quest or the mission.

intptr_t QuestChallengeProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // create parameter: the quest
intptr_t QuestMissionProc(const FrameMsg& msg, FrameArg a, FrameArg b);           // the mission's objectives

// The tasks in a quest's objective text. "{s}" begins an open task, "{sc}" a finished one.
struct QuestTask {
    std::u16string text;
    bool isDone;
    bool operator==(const QuestTask&) const = default;
};
std::vector<QuestTask> QuestParseTasks(const char16_t* objective);
