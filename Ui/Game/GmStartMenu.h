#pragma once
#include "Engine/Frame/Frame.h"

// The game's menu: a button with a list of commands. A command can be dragged out of the list and stays as an icon.

enum GmMenuCommand : u32 {
    GM_MENU_BAGS, GM_MENU_HERO, GM_MENU_SKILLS, GM_MENU_LOG_OUT, GM_MENU_FRIENDS, GM_MENU_GUILD, GM_MENU_HELP,
    GM_MENU_INVENTORY, GM_MENU_WORLD_MAP, GM_MENU_MISSION_MAP, GM_MENU_OBSERVE, GM_MENU_STOP_OBSERVING,
    GM_MENU_OPTIONS, GM_MENU_PARTY, GM_MENU_PARTY_SEARCH, GM_MENU_QUESTS, GM_MENU_SCORES,
    GM_MENU_COUNT,
};
const char16_t* GmStartMenuGetText(u32 command);
bool GmStartMenuIsAvailable(u32 command);       // listed here
bool GmStartMenuIsEnabled(u32 command);
bool GmStartMenuCanActivate(u32 command);       // both, and it has something to show
u32  GmStartMenuGetAction(u32 command);         // of the key map

intptr_t GmStartMenuButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    GM_MENU_NOTIFY_DROPPED = 9,                 // a: GmMenuDrop
    GM_MENU_NOTIFY_CHOSEN = 10,                 // a: the command
};
struct GmMenuDrop {
    u32 command;
    FramePoint corner;                          // of its icon, in the parent
};
