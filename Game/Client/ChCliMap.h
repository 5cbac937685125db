#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/MapPoint.h"

// The server's information about maps: explored areas, available maps and markers. Also a few lists and single values.

// The explored cells of the continent, row by row, lowest bit first. A cell is 32 pixels of the continent's image wide.
struct CellMapSize { u32 width, height; };
CellMapSize CharCliGetCellMapSize();
const TArray<u32>& CharCliGetCellMap();

// Sets of maps: missions completed (1) and completed with the bonus (2), the same in hard mode (3 and 4), and available
// maps (5).
const TBitArray& CharCliGetIdSet(u32 set);
const TBitArray& CharCliGetFlagSet();                       // maps on which all enemies were defeated
u32  CharCliGetIdStateA(u32 map);                           // 2: in set 1, + 1: in set 2
u32  CharCliGetIdStateB(u32 map);                           // 2: in set 3, + 1: in set 4

struct MapMarker {
    u32 number = 0;
    MapPoint point;
    u32 tint = 0;
    u32 flags = 0;                                          // 0x1: always visible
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
Objective CharCliGetTitledEntry(u32 objective);             // must exist

struct BlurbLine { const char16_t* text = nullptr; u32 flags = 0; };
bool CharCliNextNamedValue(u32& cursor, BlurbLine& out);

u32  CharCliNextWatchedAgent(u32& cursor);                  // agents that can be hired here; 0 at the end
u32  CharCliGetKeyedValue(u32 agent);                       // 0: none

// A name and six values that the server stores for the player.
struct NpcDialog {
    const char16_t* text;
    u32 values[6];
};
const NpcDialog* CharCliGetOpenDialog();                    // null until received

u32  CharCliGetServerWord1();                               // not 0: the party's mode can be changed
u32  CharCliGetServerWord2();
struct PairValue { u32 first, second; };                    // enemies remaining and defeated
PairValue CharCliGetPairValue();
