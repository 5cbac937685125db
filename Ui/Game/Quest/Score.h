#pragma once
#include "Engine/Frame/Frame.h"

// Windows with the scores of a match.

// A chart of how the teams' scores have changed in the course of the match.
intptr_t ScoreChartProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct ScoreChartLine {
    u32  index;                                   // of the team, in the order of CharCliNextScoreEntry
    bool isShown;
};
constexpr u32 SCORE_CHART_SHOW_LINE = 64;         // a: ScoreChartLine

// The current scores: both sides in their colours, or a single line of text. Create parameter: ScoreSummaryMsg.
intptr_t ScoreSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 SCORE_SUMMARY_SET = 64;             // a: ScoreSummaryMsg

// Contains up to six boxes that the server fills with icons, scores and timers.
intptr_t ScoreBoxHostProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 SCORE_FILE_ICONS = 918'004;         // 512 x 128, 18 cells of 52 x 52: tinted in a team's colour
