#pragma once
#include "Engine/Frame/Frame.h"
#include "Net/Conn/GcEvent.h"

// The scene behind the screens before the game, and these screens: login, the account's characters, a new character.
// Create parameter: the account that the last run remembered, or null to begin with the characters.
intptr_t UiPregameProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    UI_PREGAME_CANCEL_CREATION = 64,              // back to the choice of the character's kind
    UI_PREGAME_BEGIN_CREATION = 65,               // the pages make way for a new figure on the stage
    UI_PREGAME_GET_HEIGHT = 66,                   // a: f32, of that figure
    UI_PREGAME_GET_EXTENT = 67,                   // a: Vec2; where on the screen it ends when smallest and tallest
    UI_PREGAME_SET_APPEARANCE = 68,               // a: its appearance
    UI_PREGAME_SET_ITEM = 69,                     // a: item, b: slot
    UI_PREGAME_SHOW_CREATION = 70,                // a: whether it is seen
    UI_PREGAME_GET_CREATION_SLOT = 71,            // answers its place among the characters, -1: none
    UI_PREGAME_GET_PAGE = 72,                     // answers a UiScreenKind
    UI_PREGAME_SUBMIT = 73,                       // a: the password
    UI_PREGAME_LOGGED_IN = 74,
    UI_PREGAME_SET_CAMERA = 75,                   // a: UiPregameScene::Mode
    UI_PREGAME_RELOAD = 76,                       // the account may have changed
    UI_PREGAME_SHOW_PAGE = 77,                    // a: 1 shows it, 0 hides it
};
enum : u32 {
    UI_PREGAME_NOTIFY_CREATE_ACCOUNT = 6,         // a: the territory
    UI_PREGAME_NOTIFY_ACCOUNT = 7,
    UI_PREGAME_NOTIFY_STORE = 10,                 // a: StoreOpening
    UI_PREGAME_NOTIFY_LOGIN = 11,                 // a: GcLoginResult
    UI_PREGAME_NOTIFY_PLAY = 12,                  // a: UiPlayRecord
    UI_PREGAME_NOTIFY_CREATE_CHARACTER = 14,      // a: its kind
};

struct UiPlayRecord {
    u8  key[16];
    char16_t name[GcNameSize];
    u32 size;
    u8  summary[GcCharacterDataSize];
    u32 status;                                   // that friends are to see, 0 to 3
};

// Told to everybody.
constexpr u32 UI_MSG_LEAVE_TO_LOGIN = 0x1000009A;         // a: UiLeaveRequest
struct UiLeaveRequest { u32 leave, toCharacters; };
constexpr u32 UI_MSG_CHARACTERS_SHOWN = 0x10000140, UI_MSG_LOGIN_SHOWN = 0x10000141;
constexpr u32 UI_MSG_CANCELLED = 0x1000016F;
