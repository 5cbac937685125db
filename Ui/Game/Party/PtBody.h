#pragma once
#include "Engine/Frame/Frame.h"

// The content of the party window in an outpost and for an observer. Only that window creates these pages. They handle
// the messages that are sent to the window, and send notifications on its behalf.

intptr_t PtFormationProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // in an outpost
intptr_t PtObserveProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // for an observer

enum : u32 { PT_BODY_GET_VIEW = 68 };               // returns the frame that scrolls the members
enum : u32 { PT_OBSERVE_NOTIFY_TEAM = 9 };          // a: the team that is now shown
