#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Net/Conn/GcEvent.h"

// Guides the player through the creation of a character. The client is connected to a game server, which provides the
// character's outfit. Create parameter: CharCreateOptions. The parent destroys the window after any notification.
intptr_t CharCreateProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct CharCreateOptions {
    bool isPvp;
    HFrame pregame;                               // displays the new character
};
struct CharCreateRecord {
    u8  key[16];
    char16_t name[GcNameSize];
    u32 map;                                      // where the character starts
    u32 size;
    u8  summary[GcCharacterDataSize];
};
enum : u32 {
    CHAR_CREATE_NOTIFY_FAILED = 6,                // the player has already seen the error
    CHAR_CREATE_NOTIFY_CANCELLED = 7,
    CHAR_CREATE_NOTIFY_CREATED = 8,               // a: CharCreateRecord; now the account's current character
};

// Questions to this window. Pass a variable that is false: if the window doesn't exist, nobody answers.
constexpr FrameEvent<bool&> UI_MSG_IS_CREATION_CANCELLED = 0x10000165;
// Has the character been created, and is the auth server selecting it now?
constexpr FrameEvent<bool&> UI_MSG_IS_CREATION_ENDING = 0x10000166;

// The previous screen, on which the player chooses between a role-playing and a PvP character.
intptr_t CharCreateKindProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    CHAR_KIND_NOTIFY_BACK = 6,
    CHAR_KIND_NOTIFY_NEXT = 7,                    // a: 0 for role-playing, 1 for PvP, -1 if neither is selected
};
