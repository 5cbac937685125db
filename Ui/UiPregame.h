#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Net/Conn/GcEvent.h"

// The screens before the game (login, character selection, character creation) and the scene behind them. Create
// parameter: true to start with the login, false to start with the character selection.
intptr_t UiPregameProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    UI_PREGAME_CANCEL_CREATION = 64,              // back to the choice of the character's type
    UI_PREGAME_BEGIN_CREATION = 65,               // the pages make space for a new character in the scene
    UI_PREGAME_GET_HEIGHT = 66,                   // a: f32, receives that character's height
    UI_PREGAME_GET_EXTENT = 67,                   // a: Vec2, receives UiPregameScene::GetCharacterExtent
    UI_PREGAME_SET_APPEARANCE = 68,               // a: the character's appearance
    UI_PREGAME_SET_ITEM = 69,                     // a: item, b: slot
    UI_PREGAME_SHOW_CREATION = 70,                // a: whether the character is visible
    UI_PREGAME_GET_CREATION_SLOT = 71,            // returns the new character's index in the selection, or -1
    UI_PREGAME_GET_PAGE = 72,                     // returns a UiScreenKind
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
    UI_PREGAME_NOTIFY_CREATE_CHARACTER = 14,      // a: the type of the character
};

struct UiPlayRecord {
    u8  key[16];
    char16_t name[GcNameSize];
    u32 size;
    u8  summary[GcCharacterDataSize];
    u32 status;                                   // shown to friends, 0 to 3
};

// Returns to the login, or from the game to the character selection if `toCharacters` is set. If `leave` is 0, the
// player stays, and the only effect is that of MsCliResume: a disconnect is no longer expected, so it ends the game.
struct UiLeaveRequest { u32 leave, toCharacters; };
constexpr FrameEvent<UiLeaveRequest> UI_MSG_LEAVE_TO_LOGIN = 0x1000009A;
constexpr FrameEvent<> UI_MSG_CHARACTERS_SHOWN = 0x10000140;
constexpr FrameEvent<> UI_MSG_LOGIN_SHOWN = 0x10000141;
constexpr FrameEvent<> UI_MSG_CANCELLED = 0x1000016F;
