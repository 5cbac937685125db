#pragma once
#include "Engine/Frame/Frame.h"

// The party window. It brings its own dialog frame, and is one of three for as long as it stands: in an outpost the
// party is put together in it, in a combat instance it shows the members, and for an observer any of the teams.
intptr_t PtFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum PtFrameState : u32 {
    PT_STATE_MEMBERS, PT_STATE_OBSERVING, PT_STATE_FORMING, PT_STATE_NO_FORMING, PT_STATE_INVITED,
};
struct PtMapChoice { u32 map, value; };
struct PtObserveRequest {
    FrameRect button;                               // on the screen: the one that asked
    u32 team;
};
enum : u32 {
    PT_FRAME_GET_STATE = 64,                        // answers a PtFrameState
    PT_FRAME_ENTER_MAP = 65,                        // a: PtMapChoice
    PT_FRAME_OBSERVE = 66,                          // a: PtObserveRequest
    PT_FRAME_SET_CHOOSING = 67,                     // a: bool, the player is choosing a mission
};
enum : u32 {
    PT_FRAME_NOTIFY_QUERY_CLOSE = 6,                // b: u32, non-zero refuses
    PT_FRAME_NOTIFY_NEW_WINDOW = 7,                 // a: PtObserveRequest
    PT_FRAME_NOTIFY_CHOOSE_MAP = 8,                 // a: PartyEntryChoices
};
enum PtFrameEvent : u32 {
    UI_MSG_PARTY_JOIN_BATTLE = 0x100001A0,          // u32: the battle's key
    UI_MSG_PARTY_RANDOM_TINT = 0x100001A7,
};

// The window of the own party's minions. It asks PT_FRAME_NOTIFY_QUERY_CLOSE too.
intptr_t PtMinionWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Offers the leader to take the party elsewhere.
intptr_t PtRedirectProc(const FrameMsg& msg, FrameArg a, FrameArg b);
