#pragma once
#include "Engine/Frame/Frame.h"
#include "Ui/Game/GmViewEvent.h"

#include <span>

// The game view fills the window while the player is in a map. The world is drawn into it, the windows of the game
// are its children, and it gets the input that none of them takes. There is at most one.
// Create parameter: the map's MapLoadFlag.
intptr_t GmViewProc(const FrameMsg& msg, FrameArg a, FrameArg b);

HFrame GmViewGetFrame();                        // 0: there is none
FrameSize GmViewGetLayoutSize();                // zeros then

// The windows that the player or the server opens
enum GmWindow : u32 {
    GM_WINDOW_HERO_COMMANDER = 0,               // + its slot, 0 to 6
    GM_WINDOW_ANNOUNCEMENT = 7, GM_WINDOW_ATTRIBUTES, GM_WINDOW_TOURNAMENTS, GM_WINDOW_DECK_BUILDER, GM_WINDOW_DYE,
    GM_WINDOW_FEATS, GM_WINDOW_FRIENDS, GM_WINDOW_GUILD, GM_WINDOW_HAIR_STYLE, GM_WINDOW_HELP, GM_WINDOW_INVENTORY,
    GM_WINDOW_STORAGE, GM_WINDOW_BAGS, GM_WINDOW_UNCLAIMED_ITEMS, GM_WINDOW_EQUIP_SETS, GM_WINDOW_UPGRADE,
    GM_WINDOW_MISSION_MAP, GM_WINDOW_MERCENARIES, GM_WINDOW_NPC, GM_WINDOW_OBSERVE, GM_WINDOW_PARTY_BATTLE,
    GM_WINDOW_MINIONS, GM_WINDOW_PARTY_SEARCH,
    GM_WINDOW_PET_COMMANDER = 30,               // the player's; + 1 + a hero's slot
    GM_WINDOW_PVP_EQUIPMENT = 38, GM_WINDOW_QUESTS, GM_WINDOW_SALVAGE, GM_WINDOW_SCORE_CHART, GM_WINDOW_SELECT_MISSION,
    GM_WINDOW_SKILL_CAPTURE, GM_WINDOW_SKILL_PLACE, GM_WINDOW_SKILL_TOME, GM_WINDOW_TEMPLATE_CODE_EQUIP,
    GM_WINDOW_TEMPLATE_CODE_SKILL, GM_WINDOW_TEMPLATE_LOAD_EQUIP, GM_WINDOW_TEMPLATE_LOAD_SKILL,
    GM_WINDOW_TEMPLATE_MANAGE, GM_WINDOW_TEMPLATE_SAVE_EQUIP, GM_WINDOW_TEMPLATE_SAVE_SKILL, GM_WINDOW_TRADE,
    GM_WINDOW_VENDOR, GM_WINDOW_VENDOR_TALK, GM_WINDOW_VOTE,
    GM_WINDOW_COUNT,
};
static_assert(GM_WINDOW_PARTY_SEARCH == 29);    // the numbers with a value of their own fit those before them

// An open one comes to the front or, with a parameter, begins anew.
HFrame GmViewOpenWindow(u32 window, FrameArg param = {});
void   GmViewCloseWindow(u32 window);
void   GmViewToggleWindow(u32 window, FrameArg param = {});
HFrame GmViewGetWindow(u32 window);             // 0: not open

enum GmViewChild : u32 {
    GM_CHILD_TITLE = 0, GM_CHILD_CINEMATIC = 1, GM_CHILD_CREDITS_ROLL = 2, GM_CHILD_CREDITS = 3, GM_CHILD_ERROR = 4,
    GM_CHILD_ANIM_MONITOR = 5, GM_CHILD_PARTY_QUESTION = 6, GM_CHILD_PERFORMANCE = 7, GM_CHILD_COMPLETION = 8,
    GM_CHILD_FLASH = 9, GM_CHILD_MATCH_INTRO = 77,
    GM_CHILD_BOOK = 10, GM_CHILD_BUNDLE = 11, GM_CHILD_CHAT = 12, GM_CHILD_COMPASS = 13, GM_CHILD_DAMAGE = 14,
    GM_CHILD_DEV_SOUND = 15, GM_CHILD_DEV_TEXT = 16,
    GM_CHILD_WINDOW = 17,                       // + GmWindow
    GM_CHILD_EFFECTS = 74, GM_CHILD_DISTRICT = 75, GM_CHILD_CONNECTION = 76, GM_CHILD_LEVEL = 78,
    GM_CHILD_CONFIRM_DROP = 79, GM_CHILD_CONFIRM_EQUIP = 80, GM_CHILD_CONFIRM_MOVE = 81, GM_CHILD_CONFIRM_SPLIT = 82,
    GM_CHILD_MISSION_PROGRESS = 83, GM_CHILD_MISSION_STATUS = 84, GM_CHILD_OBSERVE_AUTO = 85, GM_CHILD_ASK_LEAVE = 86,
    GM_CHILD_OBSERVED_PARTIES = 87, GM_CHILD_PARTY = 88, GM_CHILD_REDIRECT = 89, GM_CHILD_ASK_DROP = 90,
    GM_CHILD_DIALOGUE_1 = 91, GM_CHILD_DIALOGUE_2 = 92, GM_CHILD_BLURB = 93, GM_CHILD_HINTS = 94, GM_CHILD_NOTICES = 95,
    GM_CHILD_UNLOCKS = 96, GM_CHILD_ASK_SALVAGE = 97, GM_CHILD_ASK_SALVAGE_RARE = 98, GM_CHILD_SCORE = 99,
    GM_CHILD_SKILL_BAR = 100, GM_CHILD_SKILL_MONITOR = 101, GM_CHILD_UPKEEP = 102, GM_CHILD_WARMUP = 103,
    GM_CHILD_DROP_GOLD = 104, GM_CHILD_DROP_SOME = 105, GM_CHILD_MOVE_SOME = 106, GM_CHILD_ENERGY = 107,
    GM_CHILD_HEALTH = 108, GM_CHILD_START_MENU = 109, GM_CHILD_TARGET = 110, GM_CHILD_TRADE_BUTTON = 111,
    GM_CHILD_WEAPON_BAR = 112,
    GM_CHILD_MENU_ICON = 113,                   // + the start menu's command
    GM_CHILD_WORLD_MAP = 132, GM_CHILD_MORE_PARTIES = 133,
    GM_CHILD_FREE = 134,                        // and the next 128: for whoever arranges the others
    GM_CHILD_PROMOTION = 268,
    // + an agent
    GM_CHILD_AGENT_NUMBERS = 0x1000000, GM_CHILD_AGENT_BUBBLE = 0x2000000, GM_CHILD_AGENT_NAME = 0x3000000,
    GM_CHILD_AGENT_PLATE = 0x4000000,
};
static_assert(GM_CHILD_WINDOW + u32(GM_WINDOW_COUNT) <= GM_CHILD_EFFECTS,
              "The last window would have the number of the effects: the row of windows is full");

// The children that are always there, and that the player can arrange.
struct GmHudRow {
    u32  child;
    bool isLocked;                              // can't be hidden
    u32  placement;                             // of the preferences
};
struct GmHudTable {
    HFrame view = 0;
    std::span<const GmHudRow> rows;
};
