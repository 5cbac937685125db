#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Client/MsCli.h"

// The frame "Game", which contains all screens from the login to the world.
intptr_t UiGameProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Requests from clients and windows.
enum : u32 {
    UI_MSG_RESUME = 0x1000008C,
    UI_MSG_PLAY_CURRENT = 0x1000016D,             // the character that the auth server has selected

    UI_MSG_TRAVEL_LOBBY = 0x10000174,             // to the lobby of PvP characters
    UI_MSG_TRAVEL_GUILD_HALL = 0x10000175,        // a: MsCliKey
    UI_MSG_TRAVEL_RETURN = 0x10000176,            // to the map that the server has named for returning
    UI_MSG_TRAVEL_OTHER = 0x10000177,             // back to the last outpost
    UI_MSG_TRAVEL_MAP = 0x10000178,               // a: UiLocation
};
struct UiLocation {
    u32 map;
    s32 region = -3;                              // the current one
    s32 language = -1;
    u32 district = 0;                             // 0: any
    bool operator==(const UiLocation&) const = default;
};
