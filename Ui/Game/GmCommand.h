#pragma once
#include "Base/rtl/Types.h"

// The commands that keys can trigger during the game. They are codes of the key map, up to ConstKeyLastCommand. If
// there is a series of commands, only the first has a name, and its comment says how many there are.

enum GmCommand : u32 {
    GM_KEY_ACT = 128,
    GM_KEY_WEAPON_SET = 129,                    // 4
    GM_KEY_CLOSE_WINDOWS = 133, GM_KEY_NEXT_WEAPON_SET, GM_KEY_LOG_OUT, GM_KEY_CHAT, GM_KEY_SHOW_OTHERS, GM_KEY_HERO,
    GM_KEY_INVENTORY, GM_KEY_WORLD_MAP, GM_KEY_OPTIONS, GM_KEY_QUESTS, GM_KEY_SKILLS, GM_KEY_LOOK_BEHIND,
    GM_KEY_STRAFE_LEFT, GM_KEY_STRAFE_RIGHT, GM_KEY_NEAREST_FOE, GM_KEY_SHOW_TARGETS, GM_KEY_NEXT_FOE,
    GM_KEY_MEMBER = 150,                        // 8
    GM_KEY_PREVIOUS_FOE = 158, GM_KEY_CALLED_TARGET, GM_KEY_SELF, GM_KEY_TOGGLE_CHAT, GM_KEY_TURN_LEFT,
    GM_KEY_TURN_RIGHT,
    GM_KEY_SKILL = 164,                         // 8
    GM_KEY_BACKWARD = 172, GM_KEY_FORWARD, GM_KEY_SCREENSHOT, GM_KEY_CANCEL, GM_KEY_FREE_LOOK, GM_KEY_TURN_AROUND,
    GM_KEY_BAG = 178,                           // 4
    GM_KEY_MISSION_MAP = 182, GM_KEY_AUTORUN, GM_KEY_ALL_BAGS, GM_KEY_FRIENDS, GM_KEY_GUILD,
    GM_KEY_LANGUAGE_PEEK, GM_KEY_NEAREST_ALLY, GM_KEY_SCORES, GM_KEY_REPLY, GM_KEY_PARTY, GM_KEY_CHAT_COMMAND,
    GM_KEY_CUSTOMISE, GM_KEY_OBSERVE, GM_KEY_NEAREST_ITEM, GM_KEY_NEXT_ITEM, GM_KEY_PREVIOUS_ITEM,
    GM_KEY_MEMBER_9 = 198,                      // 4
    GM_KEY_NEXT_MEMBER = 202, GM_KEY_PREVIOUS_MEMBER, GM_KEY_FOLLOW, GM_KEY_DROP_BUNDLE, GM_KEY_ZOOM_IN,
    GM_KEY_ZOOM_OUT, GM_KEY_SUPPRESS,
    GM_KEY_TEMPLATES = 209,                     // 5: for the template windows, from GM_WINDOW_TEMPLATE_LOAD_EQUIP on
    GM_KEY_FLAG = 214,                          // 4: the party's and three heroes'
    GM_KEY_PVP_EQUIPMENT = 218, GM_KEY_CLEAR_FLAGS,
    GM_KEY_COMMAND_HERO = 220,                  // 3
    GM_KEY_COMMAND_PET = 223,                   // 4: the player's and three heroes'
    GM_KEY_CLEAR_TARGET = 227, GM_KEY_HELP,
    GM_KEY_HERO_SKILL = 229,                    // 3 x 8
    GM_KEY_MINIONS = 253,
    // Each of the other four heroes has eight commands for skills, and one of each other type.
    GM_KEY_COMMAND_PET_4 = 254, GM_KEY_FLAG_4 = 258, GM_KEY_HERO_SKILL_4 = 262, GM_KEY_COMMAND_HERO_4 = 294,
};

bool GmCommandIsHeld(u32 command);              // whether one of its keys is pressed
const char16_t* GmCommandGetKeyName(u32 command);       // encoded string; null if it has no key
