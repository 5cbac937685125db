#pragma once
#include "Engine/Frame/Frame.h"
#include "Ui/Game/GmViewEvent.h"

#include <span>

// The game view fills the window while the player is in a map. It draws the world, and the game's windows are its
// children. It gets the input that none of them handles. There is at most one game view.
// Create parameter: the map's MapLoadFlag.
intptr_t GmViewProc(const FrameMsg& msg, FrameArg a, FrameArg b);

HFrame GmViewGetFrame();                        // 0: there is no game view
FrameSize GmViewGetLayoutSize();                // zero if there is no game view

// The windows that the player or the server opens
enum GmWindow : u32 {
    GM_WINDOW_HERO_COMMANDER = 0,               // + the hero's slot, 0 to 6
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
static_assert(GM_WINDOW_PARTY_SEARCH == 29);    // the explicit values above must continue the numbering

// If the window is already open, it is activated or, with a parameter, created again.
HFrame GmViewOpenWindow(u32 window, FrameArg param = {});
void   GmViewCloseWindow(u32 window);
void   GmViewToggleWindow(u32 window, FrameArg param = {});
HFrame GmViewGetWindow(u32 window);             // 0: not open

// Child ids of the game view. Never store them: adding a window renumbers those after it.
enum GmViewChild : u32 {
    GM_CHILD_TITLE, GM_CHILD_CINEMATIC, GM_CHILD_CREDITS_ROLL, GM_CHILD_CREDITS, GM_CHILD_ERROR, GM_CHILD_ANIM_MONITOR,
    GM_CHILD_PARTY_QUESTION, GM_CHILD_PERFORMANCE, GM_CHILD_COMPLETION, GM_CHILD_FLASH,
    // Cinematics hide the children from here to GM_CHILD_WORLD_MAP.
    GM_CHILD_BOOK, GM_CHILD_BUNDLE, GM_CHILD_CHAT, GM_CHILD_COMPASS, GM_CHILD_DAMAGE, GM_CHILD_DEV_SOUND,
    GM_CHILD_DEV_TEXT,
    GM_CHILD_WINDOW,                            // + GmWindow
    GM_CHILD_EFFECTS = GM_CHILD_WINDOW + u32(GM_WINDOW_COUNT),
    GM_CHILD_DISTRICT, GM_CHILD_CONNECTION, GM_CHILD_MATCH_INTRO, GM_CHILD_LEVEL, GM_CHILD_CONFIRM_DROP,
    GM_CHILD_CONFIRM_EQUIP, GM_CHILD_CONFIRM_MOVE, GM_CHILD_CONFIRM_SPLIT, GM_CHILD_MISSION_PROGRESS,
    GM_CHILD_MISSION_STATUS, GM_CHILD_OBSERVE_AUTO, GM_CHILD_ASK_LEAVE, GM_CHILD_OBSERVED_PARTIES, GM_CHILD_PARTY,
    GM_CHILD_REDIRECT, GM_CHILD_ASK_DROP, GM_CHILD_DIALOGUE_1, GM_CHILD_DIALOGUE_2, GM_CHILD_BLURB, GM_CHILD_HINTS,
    GM_CHILD_NOTICES, GM_CHILD_UNLOCKS, GM_CHILD_ASK_SALVAGE, GM_CHILD_ASK_SALVAGE_RARE, GM_CHILD_SCORE,
    GM_CHILD_SKILL_BAR, GM_CHILD_SKILL_MONITOR, GM_CHILD_UPKEEP, GM_CHILD_WARMUP, GM_CHILD_DROP_GOLD,
    GM_CHILD_DROP_SOME, GM_CHILD_MOVE_SOME, GM_CHILD_ENERGY, GM_CHILD_HEALTH, GM_CHILD_START_MENU, GM_CHILD_TARGET,
    GM_CHILD_TRADE_BUTTON, GM_CHILD_WEAPON_BAR,
    GM_CHILD_MENU_ICON,                         // + the command of the start menu, at most 19
    GM_CHILD_WORLD_MAP = GM_CHILD_MENU_ICON + 19, GM_CHILD_MORE_PARTIES,
    GM_CHILD_FREE,                              // and the next 128: for the window that arranges the HUD
    GM_CHILD_PROMOTION = GM_CHILD_FREE + 129,
    // + an agent
    GM_CHILD_AGENT_NUMBERS = 0x1000000, GM_CHILD_AGENT_BUBBLE = 0x2000000, GM_CHILD_AGENT_NAME = 0x3000000,
    GM_CHILD_AGENT_PLATE = 0x4000000,
};

// The permanent children, which the player can arrange.
struct GmHudRow {
    u32  child;
    bool isLocked;                              // can't be hidden
    u32  placement;                             // window index in the preferences
};
struct GmHudTable {
    HFrame view = 0;
    std::span<const GmHudRow> rows;
};
