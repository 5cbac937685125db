#pragma once
#include "Engine/Frame/Frame.h"

// The start menu: a button that opens a list of commands. Commands can be dragged out of the list to place their icons
// on the screen.

enum GmMenuCommand : u32 {
    GM_MENU_BAGS, GM_MENU_HERO, GM_MENU_SKILLS, GM_MENU_LOG_OUT, GM_MENU_FRIENDS, GM_MENU_GUILD, GM_MENU_HELP,
    GM_MENU_INVENTORY, GM_MENU_WORLD_MAP, GM_MENU_MISSION_MAP, GM_MENU_OBSERVE, GM_MENU_STOP_OBSERVING,
    GM_MENU_OPTIONS, GM_MENU_PARTY, GM_MENU_PARTY_SEARCH, GM_MENU_QUESTS, GM_MENU_SCORES,
    GM_MENU_COUNT,
};
const char16_t* GmStartMenuGetText(u32 command);
bool GmStartMenuIsAvailable(u32 command);       // listed in the current instance
bool GmStartMenuIsEnabled(u32 command);
bool GmStartMenuCanActivate(u32 command);       // available, enabled, and its window has something to show
u32  GmStartMenuGetAction(u32 command);         // a GmCommand

intptr_t GmStartMenuButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    GM_MENU_NOTIFY_DROPPED = 9,                 // a: GmMenuDrop
    GM_MENU_NOTIFY_CHOSEN = 10,                 // a: the command
};
struct GmMenuDrop {
    u32 command;
    FramePoint corner;                          // of the icon, in the parent's coordinates
};
