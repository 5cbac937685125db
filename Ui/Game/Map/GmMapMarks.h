#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Game/Client/ChCliMap.h"
#include "Ui/Game/Map/GmMapHelpers.h"
#include "Ui/UiMesh.h"

#include <functional>

// What the compass and the map window both show of the current map. Places are in its units.

// The marks that the server has set and that the player knows of.
constexpr u32 MARKER_ALWAYS = 0x1, MARKER_ON_COMPASS = 0x2;
std::vector<MapMarker> MapGetShownMarkers(u32 neededFlags = 0);

// What the camera follows: an agent or a marker.
std::optional<Vec2> MapGetFocusPoint();
std::optional<Vec2> MapGetCameraDirection(bool canLookBehind = false);      // of length 1; none when it looks down

// The agents as dots in the colours of their sides, the living over the dead, and a ring around one of them.
// `place` gives where a dot stands in the frame, or leaves it out.
void MapDrawAgentDots(HFrame frame, UiMaterialSet& materials, u32 layer, f32 radius, u32 ringed,
                      const std::function<std::optional<Vec2>(Vec2)>& place);
std::vector<u32> MapGetDottedAgents();

// Flags of companions, by the numbers of Compass.h.
u32 CompassHeroAgentId(u32 flag);                 // 0: there is no such hero
MapPoint MapGetFlag(u32 flag);
bool MapHasCompanions();                          // heroes, or others whom the party's leader commands
Rect MapGetFlagCell(u32 flag, bool isOnMarker);   // of MAP_FILE_FLAGS

// The quest that the maps lead to.
class MapQuestMark {
public:
    MapQuestMark();
    bool Update();                                // after an event of the quest log; true: it has changed
    bool operator==(const MapQuestMark&) const = default;

    u32 quest = 0;                                // 0: none
    std::optional<Vec2> place;                    // on the current map: itself, or the way to its map
    u32 map = MAP_NONE;
};

struct MapPixels {
    ImgSize size;
    std::vector<u8> argb;                         // empty: it is missing or can't be read
};
MapPixels MapLoadPixels(u32 fileId);
// A map's picture of its own, of any size, with a texel for each pixel.
struct MapLocalImage {
    UiMaterial material;                          // of a UiMaterialSet's kind; null: there is none
    Vec2 size, textureSize;
};
// One that has yet to come is left with those who wait.
MapLocalImage MapLoadLocalImage(u32 fileId, MissingFiles& missing);
