#pragma once
#include "Engine/Text/Text.h"

#include <span>

// The game's maps. Positions on a continent are pixels of its image.

constexpr u32 MAP_COUNT = 877;
constexpr u32 MAP_NONE = MAP_COUNT;

enum MapFlag : u32 {
    MAP_HIDDEN = 0x20,
    MAP_WARNS_SMALL_PARTY = 0x100,                  // asks before a party with less than MapRecord::minParty enters
    MAP_NEVER_RETURN = 0x400,                       // isn't stored as the place where a character continues
    MAP_ALWAYS_KNOWN = 0x10000,                     // shown even if the player hasn't unlocked it
    MAP_PVP = 0x40000,                              // has its own image and team colours, and no limited skills
    MAP_NO_PARTIES = 0x80000,
    MAP_NO_HEROES = 0x4000000,
    MAP_REDIRECTS = 0x8000000,                      // leads to MapRecord::redirect
    MAP_CAN_BE_CLEARED = 0x10000000,                // explorable areas whose enemies are counted in hard mode
};

enum : u32 {                                        // the values of MapRecord::kind that the client uses
    MAP_KIND_EXPLORABLE_AREA = 2,                   // explorable area
    MAP_KIND_GUILD_HALL = 4,
    MAP_KIND_MISSION = 5,
    MAP_KIND_CHALLENGES = 15,
    MAP_KIND_INTERNATIONAL = 19,
    MAP_KIND_UNREACHABLE = 21,
};

struct MapRectangle { u32 left = 0, top = 0, right = 0, bottom = 0; };
struct MapRecord {
    u32 campaign = 0;
    u32 world = 0;                                  // see ConstWorldGet
    u32 region = 0;
    u32 kind = 0;                                   // MAP_KIND_...
    u32 flags = 0;                                  // MapFlag
    u32 file = 0;
    u32 minParty = 1, maxParty = 1;
    u32 minPlayers = 1, maxPlayers = 1;
    u32 hallLevel = 0;                              // level that the guild's hall must have
    u32 frontierSide = 4;                           // the side that it belongs to, 0 or 1; 4: none
    u32 minLevel = 1, maxLevel = 20;
    u32 quest = 1440;                               // 1440: none
    u32 redirect = MAP_NONE;
    u32 iconX = 0, iconY = 0;                       // 0, 0: none
    MapRectangle first, second;                     // areas on the continent: of the outpost and of the mission
    u32 imageFile = 0;                              // a small image of the map
    u32 localImage = 0;                             // a file that replaces the continent's image on this map
    u32 loadingImage = 0;                           // 0 to 26; other values use the default one
    u32 name = TextIdNone;
    u32 description = TextIdNone;
};
const MapRecord& ConstMissionGet(u32 map);

struct MapGroup {                                   // the special maps of a campaign
    u32 outpost;                                    // where its characters start, or MAP_NONE
    u32 maps[2];
    std::span<const u32> list;
};
constexpr u32 MAP_GROUPS = 6;
const MapGroup& ConstMissionGetGroup(u32 group);
std::span<const u32> ConstMissionGetList(u32 list); // the maps of a world, 0 to 5
