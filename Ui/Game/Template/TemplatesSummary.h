#pragma once
#include "Engine/Frame/Frame.h"

// Shows one template: its professions, attributes and skills, or its items. Professions that the agent can't use are
// highlighted.
intptr_t TemplatesSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { SUMMARY_CODE_BUTTON = 0x400, SUMMARY_IN_TOOLTIP = 0x800 };     // style
enum : u32 {
    SUMMARY_SET_TITLE = 64,                         // a: encoded string or null
    SUMMARY_SET_AGENT = 66,                         // a: agent, or 0
    SUMMARY_SHOW = 67,                              // a: AnyTemplate
    SUMMARY_SHOW_STORED = 68,                       // a: id of a stored template, whose name becomes the title; 0: none
};

constexpr u32 TEMPLATE_TEXT_NONE = 3;               // for a missing name or profession

// The tooltip of a stored template. Its data is a TemplateTip.
intptr_t TemplatesTipProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct TemplateTip { u32 id, agent; };
