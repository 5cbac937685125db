#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/MapPoint.h"

// What the server says about maps: what was explored, which ones are open, what is marked on them. And a few lists and
// single values besides.

// The explored cells of the continent, row by row, the lowest bit first. A cell is 32 pixels of its picture wide.
struct CellMapSize { u32 width, height; };
CellMapSize CharCliGetCellMapSize();
const TArray<u32>& CharCliGetCellMap();

// Sets of maps: 1 and 2 the missions done with their bonus, 3 and 4 the same in hard mode, 5 the maps that are open.
const TBitArray& CharCliGetIdSet(u32 set);
const TBitArray& CharCliGetFlagSet();                       // maps that were cleared of all enemies
u32  CharCliGetIdStateA(u32 map);                           // 2: in set 1, + 1: in set 2
u32  CharCliGetIdStateB(u32 map);                           // 2: in set 3, + 1: in set 4

struct MapMarker {
    u32 number = 0;
    MapPoint point;
    u32 tint = 0;
    u32 flags = 0;                                          // 0x1: shown in any case
    u32 iconFile = 0;
    const char16_t* text = nullptr;
};
bool CharCliNextMarker(u32& cursor, MapMarker& out);
bool CharCliGetMarker(u32 number, MapMarker& out);
MapPoint CharCliGetMapPosition();                           // the flag of the whole party

// The mission's objectives
constexpr u32 OBJECTIVE_NONE = ~0u;
enum ObjectiveFlag : u32 { OBJECTIVE_BULLET = 0x1, OBJECTIVE_DONE = 0x2 };
struct Objective { const char16_t* text; u32 flags; };
u32  CharCliNextTitledEntry(u32& cursor);                   // OBJECTIVE_NONE at the end
Objective CharCliGetTitledEntry(u32 objective);             // it must be there

struct BlurbLine { const char16_t* text = nullptr; u32 flags = 0; };
bool CharCliNextNamedValue(u32& cursor, BlurbLine& out);

u32  CharCliNextWatchedAgent(u32& cursor);                  // agents that can be hired here; 0 at the end
u32  CharCliGetKeyedValue(u32 agent);                       // 0: none

// A name and six values that the server keeps for the player.
struct NpcDialog {
    const char16_t* text;
    u32 values[6];
};
const NpcDialog* CharCliGetOpenDialog();                    // null: none yet

u32  CharCliGetServerWord1();                               // not 0: the party's mode can be chosen
u32  CharCliGetServerWord2();
struct PairValue { u32 first, second; };                    // enemies left and defeated
PairValue CharCliGetPairValue();
