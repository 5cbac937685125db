#pragma once
#include "Base/rtl/MapPoint.h"
#include "Game/Const/ConstMission.h"

#include <optional>
#include <vector>

// Positions on the maps. A position on a continent is a pixel of its image, with y pointing south. A position on the
// current map is in the units of its agents, with y pointing north.

constexpr f32 MAP_UNITS_PER_PIXEL = 96;
constexpr u32 MAP_TILE = 512;                     // size of a part of the image, in pixels
constexpr u32 MAP_CELL = 32;                      // size of an area that is explored as a whole, in pixels

constexpr u32 MAP_PORT = MAP_ALWAYS_KNOWN;        // flag of maps that lead to other continents

constexpr bool MapRectIsEmpty(const MapRectangle& r) { return r.left >= r.right || r.top >= r.bottom; }
constexpr bool MapRectIsZero(const MapRectangle& r) { return !(r.left | r.top | r.right | r.bottom); }
constexpr Rect MapRectToFloat(const MapRectangle& r) { return {f32(r.left), f32(r.top), f32(r.right), f32(r.bottom)}; }
constexpr Vec2 MapRectCentre(const Rect& r) { return {(r.left + r.right) / 2, (r.top + r.bottom) / 2}; }
constexpr Rect MapRectAround(Vec2 centre, Vec2 size) { return Rect::FromPosSize(centre - size * 0.5f, size); }
constexpr bool MapRectsOverlap(const Rect& a, const Rect& b) {
    return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}
// Returns the centre nearest to `wanted` at which a view of that size stays within the limits. If the view is too wide
// or too high for them, it is centred in that direction.
Vec2 MapClampCentre(Vec2 wanted, Vec2 viewSize, const Rect& limits);

// Converts a point that the server has sent. Returns nothing if the point isn't set or is beyond any map.
std::optional<Vec2> MapPointToPosition(const MapPoint& point);

// `mission` is the current map's rectangle on the continent's image.
Vec2 MapWorldToContinent(const MapRectangle& mission, Vec2 point);
Vec2 MapContinentToWorld(const MapRectangle& mission, Vec2 pixel);

constexpr bool MapHasIcon(const MapRecord& map) { return map.iconX || map.iconY; }
std::span<const u32> MapGetWorldMaps(u32 world);
const MapRecord& MapGetCurrentRecord();           // an empty record while no map is loaded
MapRectangle MapGetMissionRect(u32 map);
MapRectangle MapGetWorldRect(u32 world);
// Returns the current map's rectangle on the image that shows it, which is either its own or the continent's. If the
// map has no rectangle, returns the position of its icon.
MapRectangle MapGetImageRect();
MapRectangle MapGetContinentRect();               // the same, but always on the continent's image
Vec2 MapWorldAnchor(u32 map);                     // the position of its icon, or else the map's centre
// Returns where to mark a quest that leads to `map`, or nothing if that map is on another continent.
std::optional<Vec2> MapGetMissionAnchor(const MapRectangle& viewer, u32 map);

bool MapIsLocalMapMode();                         // the current map has its own image
bool MapShowsTrail();
bool MapIsCellExplored(s32 column, s32 row);
bool MapIsExplored(Vec2 pixel);

std::vector<u32> MapGetOutpostList(u32 world);    // the maps that the world's ports lead to
constexpr u32 MAP_NO_FRONTIER = 4;
u32 MapGetGuildMapState(u32 map);                 // the map's side, 0 or 1, or MAP_NO_FRONTIER
u32 MapFollowRedirect(u32 map);

struct MapLocationState {
    bool canTravel = false, hasIcon = false, hasLabel = false;
};
MapLocationState MapGetLocationState(u32 map);
u32 MapGetActiveQuestMap();                       // or MAP_NONE
