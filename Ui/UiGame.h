#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/MsCli.h"

// The frame "Game", which contains all screens from the login to the world.
intptr_t UiGameProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct UiLocation {
    u32 map;
    s32 region = -3;                              // the current one
    s32 language = -1;
    u32 district = 0;                             // 0: any
    bool operator==(const UiLocation&) const = default;
};

// Requests from clients and windows.
constexpr FrameEvent<> UI_MSG_RESUME = 0x1000008C;
constexpr FrameEvent<> UI_MSG_PLAY_CURRENT = 0x1000016D;    // the character that the auth server has selected

constexpr FrameEvent<> UI_MSG_TRAVEL_LOBBY = 0x10000174;        // to the lobby of PvP characters
constexpr FrameEvent<MsCliKey> UI_MSG_TRAVEL_GUILD_HALL = 0x10000175;
constexpr FrameEvent<> UI_MSG_TRAVEL_RETURN = 0x10000176;       // to the map that the server has named for returning
constexpr FrameEvent<> UI_MSG_TRAVEL_OTHER = 0x10000177;        // back to the last outpost
constexpr FrameEvent<UiLocation> UI_MSG_TRAVEL_MAP = 0x10000178;
