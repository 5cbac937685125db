#pragma once
#include "Base/rtl/MapPoint.h"
#include "Game/Const/ConstMission.h"

#include <optional>
#include <vector>

// Where things are on the maps. A place on a continent is a pixel of its picture, whose y grows to the south; a place
// on the current map is in the units of its agents, whose y grows to the north.

constexpr f32 MAP_UNITS_PER_PIXEL = 96;
constexpr u32 MAP_TILE = 512, MAP_CELL = 32;      // pixels of a piece of the picture, and of what is explored at once

// Kinds and flags of a map's record that the maps treat in their own way.
constexpr u32 MAP_PORT = MAP_ALWAYS_KNOWN;        // leads to other continents

constexpr bool MapRectIsEmpty(const MapRectangle& r) { return r.left >= r.right || r.top >= r.bottom; }
constexpr bool MapRectIsZero(const MapRectangle& r) { return !(r.left | r.top | r.right | r.bottom); }
constexpr Rect MapRectToFloat(const MapRectangle& r) { return {f32(r.left), f32(r.top), f32(r.right), f32(r.bottom)}; }
constexpr Vec2 MapRectMiddle(const Rect& r) { return {(r.left + r.right) / 2, (r.top + r.bottom) / 2}; }
constexpr Rect MapRectAround(Vec2 middle, Vec2 size) { return Rect::FromPosSize(middle - size * 0.5f, size); }
constexpr bool MapRectContains(const Rect& r, Vec2 p) {
    return p.x >= r.left && p.x < r.right && p.y >= r.top && p.y < r.bottom;
}
// The middle nearest to the wanted one of a view of that size inside the limits; their middle where they are smaller.
Vec2 MapClampCentre(Vec2 wanted, Vec2 viewSize, const Rect& limits);

// Places come from the server: none for one that is not set or lies beyond any map.
std::optional<Vec2> MapPlace(const MapPoint& point);

// `mission` is where the current map lies on the picture.
Vec2 MapWorldToContinent(const MapRectangle& mission, Vec2 point);
Vec2 MapContinentToWorld(const MapRectangle& mission, Vec2 pixel);

constexpr bool MapHasIcon(const MapRecord& map) { return map.iconX || map.iconY; }
std::span<const u32> MapGetWorldMaps(u32 world);
const MapRecord& MapGetCurrentRecord();           // an empty one between two maps
MapRectangle MapGetMissionRect(u32 map);
MapRectangle MapGetWorldRect(u32 world);
// Where the current map lies on the picture that shows it: its own, or the continent's. Without a rectangle: its icon.
MapRectangle MapGetPictureRect();
MapRectangle MapGetContinentRect();               // where it lies on the continent
Vec2 MapWorldAnchor(u32 map);                     // its icon, or else its middle
// Where a quest on that map is marked; none when that is on another continent.
std::optional<Vec2> MapGetMissionAnchor(const MapRectangle& viewer, u32 map);

bool MapIsLocalMapMode();                         // the current map has a picture of its own
bool MapShowsTrail();
bool MapIsCellExplored(s32 column, s32 row);
bool MapIsExplored(Vec2 pixel);

std::vector<u32> MapGetOutpostList(u32 world);    // where its ports lead
constexpr u32 MAP_NO_FRONTIER = 4;
u32 MapGetGuildMapState(u32 map);                 // the side that it belongs to, 0 or 1, or MAP_NO_FRONTIER
u32 MapFollowRedirect(u32 map);

struct MapLocationState {
    bool canTravel, hasIcon, hasLabel;
};
MapLocationState MapGetLocationState(u32 map);
u32 MapGetActiveQuestMap();                       // or MAP_NONE
