#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/MapPoint.h"

// The server's data about maps: explored areas, available maps, markers and objectives. The end of this file
// also has agents for hire, the account's record, and counts such as that of defeated enemies.

// The explored cells of the continent, row by row, with the first cell of each word in its lowest bit. A cell is 32
// pixels wide in the image of the continent.
struct CellMapSize { u32 width, height; };
CellMapSize CharCliGetCellMapSize();
const TArray<u32>& CharCliGetCellMap();

// Sets of maps. 1: the mission is completed, 2: completed with the bonus, 3 and 4: the same in hard mode, 5: the map is
// available.
const TBitArray& CharCliGetIdSet(u32 set);
const TBitArray& CharCliGetFlagSet();                       // maps on which all enemies were defeated
u32  CharCliGetIdStateA(u32 map);                           // 2 if the map is in set 1, plus 1 if it is in set 2
u32  CharCliGetIdStateB(u32 map);                           // the same for sets 3 and 4

struct MapMarker {
    u32 number = 0;
    MapPoint point;
    u32 tint = 0;
    u32 flags = 0;                                          // 0x1: always visible
    u32 iconFile = 0;
    const char16_t* text = nullptr;
};
bool CharCliNextMarker(u32& cursor, MapMarker& marker);
bool CharCliGetMarker(u32 number, MapMarker& marker);
MapPoint CharCliGetMapPosition();                           // position of the whole party's flag

// The mission's objectives
constexpr u32 OBJECTIVE_NONE = ~0u;
enum ObjectiveFlag : u32 { OBJECTIVE_BULLET = 0x1, OBJECTIVE_DONE = 0x2 };
struct Objective { const char16_t* text; u32 flags; };
u32  CharCliNextTitledEntry(u32& cursor);                   // OBJECTIVE_NONE after the last
Objective CharCliGetTitledEntry(u32 objective);             // the objective must exist

struct BlurbLine { const char16_t* text = nullptr; u32 flags = 0; };
bool CharCliNextNamedValue(u32& cursor, BlurbLine& line);

u32  CharCliNextWatchedAgent(u32& cursor);                  // agents that can be hired here; 0 after the last
u32  CharCliGetKeyedValue(u32 agent);                       // 0 if the server hasn't sent one

// The server's record of the player's account: a name and six values. Despite its name, CharCliGetOpenDialog has
// nothing to do with dialogues.
struct AccountRecord {
    const char16_t* text;
    u32 values[6];
};
const AccountRecord* CharCliGetOpenDialog();                // null until it is received

u32  CharCliGetServerWord1();                               // not 0: the party's mode can be changed
u32  CharCliGetServerWord2();
struct EnemyCounts { u32 remaining, defeated; };
EnemyCounts CharCliGetPairValue();
