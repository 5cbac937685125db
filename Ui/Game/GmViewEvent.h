#pragma once
#include "Engine/AgentView/AtApi.h"
#include "Engine/Frame/FrEvent.h"

// Events with which windows send requests to the game view. Those of the template windows are in
// Ui/Game/Template/Templates.h, and those for travelling in Ui/UiGame.h.

struct GmHudTable;                                  // in GmView.h

constexpr u32 SELECT_REQUEST_ONLY = 4;              // combined with a SelectRequestKind, or alone: no action follows
struct SmoothShakeMsg { f32 strength, period, seconds; };
struct DyeRequest { u32 dye, target; };
struct EquipRequest { u32 item, agent; };
struct ItemMoveRequest { u32 item, bag, slot; bool splits; };       // slot 255: any
struct UpgradeRequest { u32 grade, target, component; };

// Agents
constexpr FrameEvent<bool&> UI_MSG_IS_SUPPRESS_KEY_HELD = 0x10000199;       // the key that suppresses actions
constexpr FrameEvent<u32> UI_MSG_TRADE_REQUESTED = 0x1000019E;              // the agent
constexpr FrameEvent<const char16_t*> UI_MSG_WHISPER_TO = 0x1000008F;       // the name
constexpr FrameEvent<> UI_MSG_EXAMINE = 0x1000018F;                         // for developers: examines the target
constexpr FrameEvent<> UI_MSG_EXAMINE_TOGGLE = 0x10000190;                  // turns examining each new target on or off
constexpr FrameEvent<SmoothShakeMsg> UI_MSG_CAMERA_SHAKE_SMOOTH = 0x10000071;
// Like UI_MSG_SELECT_REQUEST, with the number of a player instead of an agent.
constexpr FrameEvent<SelectRequestMsg> UI_MSG_SELECT_PLAYER_REQUEST = 0x100000B1;

// Windows
constexpr FrameEvent<> UI_MSG_TOGGLE_TOURNAMENTS = 0x10000168;
constexpr FrameEvent<u32> UI_MSG_OPEN_TOURNAMENT = 0x10000185;          // the tournament
constexpr FrameEvent<> UI_MSG_OPEN_CREDITS = 0x10000169;
constexpr FrameEvent<u32> UI_MSG_TOGGLE_DECK_BUILDER = 0x1000018B;      // the agent, the window's create parameter
constexpr FrameEvent<DyeRequest> UI_MSG_OPEN_DYE = 0x1000018E;          // the window's create parameter
constexpr FrameEvent<> UI_MSG_OPEN_HAIR_STYLE = 0x10000191;
constexpr FrameEvent<> UI_MSG_OPEN_HELP = 0x10000194;
constexpr FrameEvent<bool> UI_MSG_SHOW_PARTY_BATTLE = 0x100001A1;       // true opens the window, false closes it
constexpr FrameEvent<> UI_MSG_TOGGLE_PARTY_SEARCH = 0x100001A6;
constexpr FrameEvent<GmHudTable&> UI_MSG_GET_HUD = 0x10000167;

// Commanders
constexpr FrameEvent<u32> UI_MSG_HERO_COMMANDER_CLOSE = 0x10000195;     // the hero
constexpr FrameEvent<u32> UI_MSG_HERO_COMMANDER_OPEN = 0x10000196;
constexpr FrameEvent<u32> UI_MSG_HERO_COMMANDER_TOGGLE = 0x10000197;
constexpr FrameEvent<u32> UI_MSG_PET_COMMANDER_CLOSE = 0x100001A8;      // the pet's agent
constexpr FrameEvent<u32> UI_MSG_PET_COMMANDER_OPEN = 0x100001AB;
constexpr FrameEvent<u32> UI_MSG_PET_COMMANDER_TOGGLE = 0x100001AD;

// Items. If something could be lost, the view asks the player first.
constexpr FrameEvent<EquipRequest> UI_MSG_EQUIP_REQUESTED = 0x1000019B;
constexpr FrameEvent<ItemMoveRequest> UI_MSG_MOVE_REQUESTED = 0x1000019C;
constexpr FrameEvent<UpgradeRequest> UI_MSG_UPGRADE_REQUESTED = 0x1000019F;

// Types of objects that can be dragged from one window to another, and what the window under the pointer would do with
// them.
enum GmDragKind : u32 {
    GM_DRAG_COMPASS_FLAG = 0, GM_DRAG_DYE = 2, GM_DRAG_GOLD = 3, GM_DRAG_STORED_GOLD = 4,
    GM_DRAG_ITEM = 5,                               // the payloads of these three begin with the item, a u32
    GM_DRAG_BAG = 6,
    GM_DRAG_CART_ITEM = 7,
    GM_DRAG_SKILL = 8,                              // GmSkillDrag
    GM_DRAG_MENU_COMMAND = 9, GM_DRAG_MENU_ICON = 10,
    GM_DRAG_USE_UPGRADE = 11, GM_DRAG_USE_DYE = 12, GM_DRAG_USE_KIT = 13, GM_DRAG_USE_SALVAGE_KIT = 14,
    GM_DRAG_USE = 15,                               // u32, an item that is used on something
};
enum GmDropAnswer : s32 {
    GM_DROP_REFUSE = 0, GM_DROP_PLACE_FLAG = 1, GM_DROP_MOVE = 3, GM_DROP_REMOVE = 5, GM_DROP_EQUIP = 6,
    GM_DROP_MENU = 9, GM_DROP_ICON = 10, GM_DROP_USE = 15,
    GM_DROP_UPGRADE = 2, GM_DROP_DESTROY = 4, GM_DROP_DYE = 7, GM_DROP_OVER_BAG = 8, GM_DROP_SALVAGE_PARTS = 11,
    GM_DROP_SALVAGE = 12, GM_DROP_KIT = 13,
};
struct GmSkillDrag { u32 skill, agent, slot; };     // slot 8: not from a skill bar
