#pragma once
#include "Ui/Game/Skill/GmCtlSkImage.h"

// What a skill image lays over itself, each as a child that fills it.

// One that never changes. Create parameter: an SkMark.
intptr_t SkMarkProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum SkMark : u32 {
    SK_MARK_SUPPRESSED, SK_MARK_UNAVAILABLE, SK_MARK_REPLACED, SK_MARK_HOVER, SK_MARK_ACTIVE, SK_MARK_USABLE,
    SK_MARK_SELECTED, SK_MARK_MISSING,
};

intptr_t SkPendingProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t SkDownloadProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // until the archive has the file given
intptr_t GmCtlSkCaptureProc(const FrameMsg& msg, FrameArg a, FrameArg b);   // goes by itself

// These get their value with this message.
constexpr u32 SK_OVERLAY_SET = 64;
intptr_t SkKeyProc(const FrameMsg& msg, FrameArg a, FrameArg b);            // key index
intptr_t SkAdrenalineProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // f32, how full it is
intptr_t SkDurationProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // SkTime
intptr_t SkRechargeProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // SkTime
intptr_t SkIndicatorProc(const FrameMsg& msg, FrameArg a, FrameArg b);      // SkIndicators
enum : u32 {
    SK_ADRENALINE_SET_TIME = 65,                    // a: f32; it blinks through the last seconds
    SK_DURATION_SET_COLOR = 65,                     // a: GrColor
    SK_RECHARGE_NOTIFY_OVER = 6,
};

// Cells of the three sheets of signs.
struct SkIndicators {
    static constexpr s32 NONE = -1;
    s32  nature = NONE;                             // what the skill is
    s32  target = NONE;                             // what its target must be
    s32  weapon = NONE;                             // hides the target's
    bool isUnmet = false;
    bool operator==(const SkIndicators&) const = default;
};

void SkDrawKey(HFrame frame, const FrameRect& rect, u32 key, u32 layer);    // only digits and function keys have a sign
u32  SkFindKey(u32 command);                        // the first that is bound to it, or EvtKeyCount
// Puts a bar that is a child along the lower edge of an icon.
void SkPlaceThinBar(HFrame bar, FrameSize icon);
