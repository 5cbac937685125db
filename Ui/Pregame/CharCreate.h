#pragma once
#include "Engine/Frame/Frame.h"
#include "Net/Conn/GcEvent.h"

// Leads through the making of a character, on a game server that dresses its figure. Create parameter:
// CharCreateOptions. The owner destroys it after any of the notifications.
intptr_t CharCreateProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct CharCreateOptions {
    bool isPvp;
    HFrame pregame;                               // shows the figure
};
struct CharCreateRecord {
    u8  key[16];
    char16_t name[GcNameSize];
    u32 map;                                      // where it begins
    u32 size;
    u8  summary[GcCharacterDataSize];
};
enum : u32 {
    CHAR_CREATE_NOTIFY_FAILED = 6,                // the player has been told
    CHAR_CREATE_NOTIFY_CANCELLED = 7,
    CHAR_CREATE_NOTIFY_CREATED = 8,               // a: CharCreateRecord; it is the account's current character now
};

// Asked of everybody; a: u32, preset to 0.
enum : u32 {
    UI_MSG_IS_CREATION_CANCELLED = 0x10000165,
    UI_MSG_IS_CREATION_ENDING = 0x10000166,       // the character is made, and the auth server is being told
};

// Before it: role-playing or PvP.
intptr_t CharCreateKindProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { CHAR_KIND_NOTIFY_BACK = 6, CHAR_KIND_NOTIFY_NEXT = 7 };      // a of the second: 0, 1 for PvP, -1 none
