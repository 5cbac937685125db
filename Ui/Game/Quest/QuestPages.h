#pragma once
#include "Engine/Frame/Frame.h"

#include <string>
#include <vector>

// What the quest log shows of its selected item.

intptr_t QuestChallengeProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // create parameter: the quest
intptr_t QuestMissionProc(const FrameMsg& msg, FrameArg a, FrameArg b);           // the goals of the mission

// In a quest's objective "{s}" begins a task that is open and "{sc}" one that is done.
struct QuestTask {
    std::u16string text;
    bool isDone;
    bool operator==(const QuestTask&) const = default;
};
std::vector<QuestTask> QuestParseTasks(const char16_t* objective);
