#pragma once
#include "Engine/Frame/Frame.h"

// What stands in the party window, for that window alone. Both take its messages and tell its notifications.

intptr_t PtFormationProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // in an outpost
intptr_t PtObserveProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // for an observer

enum : u32 { PT_BODY_GET_VIEW = 68 };               // answers the frame that scrolls the members
enum : u32 { PT_OBSERVE_NOTIFY_TEAM = 9 };          // a: the team that it shows now
