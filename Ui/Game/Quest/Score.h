#pragma once
#include "Engine/Frame/Frame.h"

// How a match stands.

// The window with the teams' scores over the time of the match.
intptr_t ScoreChartProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct ScoreChartLine {
    u32  index;
    bool isShown;
};
constexpr u32 SCORE_CHART_SHOW_LINE = 64;         // a: ScoreChartLine

// Both sides in their colours, or one plain line. Create parameter: ScoreSummaryMsg.
intptr_t ScoreSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 SCORE_SUMMARY_SET = 64;             // a: ScoreSummaryMsg

// Holds the up to six boxes that the server fills with icons, scores and timers.
intptr_t ScoreBoxHostProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 SCORE_FILE_ICONS = 918'004;         // 512 x 128: 18 of 52 x 52, to be tinted
