#pragma once
#include "Ui/Game/Skill/GmCtlSkImage.h"

// The overlays of a skill image. Each is a child that fills the image.

// An overlay that never changes. Create parameter: SkStaticOverlay.
intptr_t SkStaticOverlayProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum SkStaticOverlay : u32 {
    SK_OVERLAY_SUPPRESSED, SK_OVERLAY_UNAVAILABLE, SK_OVERLAY_REPLACED, SK_OVERLAY_HOVER, SK_OVERLAY_ACTIVE,
    SK_OVERLAY_USABLE, SK_OVERLAY_SELECTED, SK_OVERLAY_DOWNLOADING,
};

intptr_t SkPendingProc(const FrameMsg& msg, FrameArg a, FrameArg b);
// Create parameter: the icon's file. Closes when the archive contains it.
intptr_t SkDownloadProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GmCtlSkCaptureProc(const FrameMsg& msg, FrameArg a, FrameArg b);   // closes after three seconds

// These overlays display the value that SK_OVERLAY_SET_VALUE sets.
constexpr u32 SK_OVERLAY_SET_VALUE = 64;            // a: the type given below
intptr_t SkKeyProc(const FrameMsg& msg, FrameArg a, FrameArg b);            // key index
intptr_t SkAdrenalineProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // f32, the fraction that is full
intptr_t SkDurationProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // SkTime
intptr_t SkRechargeProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // SkTime
intptr_t SkIndicatorProc(const FrameMsg& msg, FrameArg a, FrameArg b);      // SkIndicators
enum : u32 {
    SK_ADRENALINE_SET_TIME = 65,                    // a: f32, remaining seconds; blinks during the last ones
    SK_DURATION_SET_COLOR = 65,                     // a: the colour itself
    SK_RECHARGE_NOTIFY_DONE = 6,
};

// Icons for a skill's type and requirements, as cells of three sheets.
struct SkIndicators {
    static constexpr s32 NONE = -1;
    s32  typeIcon = NONE;                           // the skill's type
    s32  targetIcon = NONE;                         // the state that the target must have
    s32  weaponIcon = NONE;                         // the weapon that is required; hides `targetIcon`
    bool hasUnmetRequirement = false;
    bool operator==(const SkIndicators&) const = default;
};

void SkDrawKey(HFrame frame, const FrameRect& rect, u32 key, u32 layer);    // only digits and function keys
u32  SkFindKey(u32 command);                        // the first key that is bound to the command, or EvtKeyCount
// Places a thin bar, which is a child of an icon, along the icon's lower edge.
void SkPlaceThinBar(HFrame bar, FrameSize iconSize);
