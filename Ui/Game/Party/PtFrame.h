#pragma once
#include "Engine/Frame/FrEvent.h"

// The party window. It creates its own dialog frame. Its content depends on the situation in which it is created: in an
// outpost, the player forms a party in it; in a combat instance, it lists the members; an observer can select any of
// the teams.
intptr_t PtFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum PtFrameState : u32 {
    PT_STATE_MEMBERS, PT_STATE_OBSERVING, PT_STATE_FORMING, PT_STATE_NO_FORMING, PT_STATE_INVITED,
};
struct PtMapChoice { u32 map, value; };
struct PtObserveRequest {
    FrameRect button;                               // the clicked button, in screen coordinates
    u32 team;
};
enum : u32 {
    PT_FRAME_GET_STATE = 64,                        // returns a PtFrameState
    PT_FRAME_ENTER_MAP = 65,                        // a: PtMapChoice
    PT_FRAME_OBSERVE = 66,                          // a: PtObserveRequest
    PT_FRAME_SET_CHOOSING = 67,                     // a: bool, whether the player is choosing a mission
};
enum : u32 {
    PT_FRAME_NOTIFY_QUERY_CLOSE = 6,                // b: u32, set it to non-zero to refuse
    PT_FRAME_NOTIFY_NEW_WINDOW = 7,                 // a: PtObserveRequest
    PT_FRAME_NOTIFY_CHOOSE_MAP = 8,                 // a: PartyEntryChoices
};
constexpr FrameEvent<u32> UI_MSG_PARTY_JOIN_BATTLE = 0x100001A0;    // the battle's key
constexpr FrameEvent<> UI_MSG_PARTY_RANDOM_TINT = 0x100001A7;       // gives the window a random team colour

// The window with the minions of the player's party. It also sends PT_FRAME_NOTIFY_QUERY_CLOSE.
intptr_t PtMinionWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A page that tells the party that it can travel to a district chosen by the server. Only the leader gets a button for
// this.
intptr_t PtRedirectProc(const FrameMsg& msg, FrameArg a, FrameArg b);
