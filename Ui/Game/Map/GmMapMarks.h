#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Game/Client/ChCliMap.h"
#include "Ui/Game/Map/GmMapHelpers.h"
#include "Ui/UiMesh.h"

#include <functional>

// The parts of the current map that both the compass and the map window show. Positions are in the map's units.

constexpr u32 MARKER_ALWAYS = 0x1, MARKER_ON_COMPASS = 0x2;       // flags of MapMarker
// Returns the server's markers that have these flags. Markers in unexplored areas also need MARKER_ALWAYS.
std::vector<MapMarker> MapGetShownMarkers(u32 requiredFlags = 0);

// Returns the position of the agent or marker that the camera follows.
std::optional<Vec2> MapGetFocusPoint();
std::optional<Vec2> MapGetCameraDirection(bool canLookBehind = false);      // normalised; nothing if it looks down

// Draws agents as dots in the colours of their sides, the living over the dead, with a ring around `ringedAgent`.
// `toFrame` converts an agent's position to a point in the frame, or returns nothing to leave the agent out.
void MapDrawAgentDots(HFrame frame, UiMaterialSet& materials, u32 layer, f32 radius, u32 ringedAgent,
                      const std::function<std::optional<Vec2>(Vec2)>& toFrame);
std::vector<u32> MapGetDottedAgents();            // the agents that have a dot

// Flags that companions walk to, numbered as in Compass.h.
u32 CompassHeroAgentId(u32 flag);                 // 0: no such hero
MapPoint MapGetFlag(u32 flag);
bool MapHasCompanions();                          // heroes, or others that the player commands as the party's leader
Rect MapGetFlagCell(u32 flag, bool isOnMarker);   // a cell of MAP_FILE_FLAGS

// The quest that the maps guide the player to.
class MapQuestMark {
public:
    MapQuestMark();
    bool Update();                                // call it after events of the quest log; returns true after a change
    bool operator==(const MapQuestMark&) const = default;

    u32 quest = 0;                                // 0: none
    std::optional<Vec2> position;                 // on the current map: the objective, or the exit that leads to it
    u32 map = MAP_NONE;
};

struct MapPixels {
    ImgSize size;
    std::vector<u8> argb;                         // empty: the image is missing or can't be read
};
MapPixels MapLoadPixels(u32 fileId);
// The image that belongs to a single map, at its original size.
struct MapLocalImage {
    UiMaterial material;                          // from UiMaterialSet::Make; null: there is no image
    Vec2 size, textureSize;                       // in texels
};
// If the file hasn't been downloaded yet, adds it to `missing`.
MapLocalImage MapLoadLocalImage(u32 fileId, MissingFiles& missing);
