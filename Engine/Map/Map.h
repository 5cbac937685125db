#pragma once
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Map/MapQuery.h"

#include <vector>

// A map consists of layers, which MapData.h lists. The names of their files begin with Pr (props), Zn (zones and their
// plants), St (obstacles to sight and sound) or Coll (walls). The terrain, the environment and the walkable areas have
// their own folders. Lengths are in world units. Heights are z values: a smaller z is higher.
//
// These functions use the current map of the calling thread's context. In each frame, update the map for the camera,
// draw the reflection in the water, then collect the models to draw:
//
//     MapLoad(FileIdToName(file));
//     ...
//     MapUpdateView(eye, target, seconds, up, direction);
//     MapRenderReflection(agents, seconds);
//     std::vector<HGrModel> models;
//     const GrColor fog = MapDraw(models, nullptr, seconds);
//     MapRelease();

// Loads a map. If that fails, an empty plain takes its place, so the result is always true. `name` is a path or a
// result of FileIdToName; "(null)" means the empty plain.
bool MapLoad(const char16_t* name, void (*progress)(void* user, f32 done) = nullptr, void* user = nullptr);
void MapRelease();
void MapSetMissionId(u32 id);
bool MapIsPathDataInSync();                       // true if client and server agree on the walkable areas

// Converts a map that the file server has sent into a bloated one (see MapData.h), and stores it next to the original.
bool MapBloatFile(u32 fileId, u32 size, const void* data);

// `direction` receives the camera's direction, with length 1.
void MapUpdateView(const Vec3& eye, const Vec3& target, f32 seconds, const Vec3& up, Vec3& direction);
void MapGetView(Vec3& eye, Vec3& target);                       // as last passed to MapUpdateView
void MapRenderReflection(const std::vector<HGrModel>& agents, f32 seconds);
// Collects the models of the current view, and returns the colour of the fog, which is also the background. `refracted`
// receives the models that show the scene behind them. They are in both lists: draw them again on top of the finished
// scene.
GrColor MapDraw(std::vector<HGrModel>& models, std::vector<HGrModel>* refracted, f32 seconds);
// Draws the whole map from another camera position, into a texture or, if `texture` is null, to the screen.
void MapRenderAlternateView(const Vec3& eye, const Vec3& target, const Vec3& up, HGrTexture texture);

enum MapViewMode : u32 {
    MAP_VIEW_FROM_ORIGIN = 0x1,                   // moves the camera to x = y = 0, for models that move with it
    MAP_VIEW_FROM_HEIGHT_0 = 0x2,                 // moves the camera to z = 0
    MAP_VIEW_MIRRORED = 0x4,                      // mirrors the camera at `mirrorHeight`
};
void MapSetViewTransform(u32 mode, const Vec3& eye, const Vec3& target, const Vec3& up, f32 mirrorHeight);

enum MapDetail : u32 {
    MAP_DETAIL_VISIBILITY_DISPLAY = 0,            // for developers: shows which squares are visible
    MAP_DETAIL_REFLECTIONS = 1,                   // 0 (none) to 3 (everything)
    MAP_DETAIL_TERRAIN = 2,                       // 0 to 4
    MAP_DETAIL_NO_LOD = 3,                        // full detail everywhere, and a longer view distance
};
void MapSetDetailSetting(u32 setting, u32 value);
u32  MapGetDetailSetting(u32 setting);
void MapApplyTerrainPrefs();
void MapSetTerrainUpdateMode(u32 mode);           // TrnUpdateMode: how much of the terrain may be built in a frame
void MapSetTerrainUpdatesEnabled(bool isEnabled);

// While a cinematic plays, objects in front of the camera don't fade, and sounds are heard from the camera's position.
void MapEnterCinematicMode();
void MapLeaveCinematicMode();

// See EnvFade and EnvFireworksStart.
void MapEnvFade(u32 target, u32 source);
void MapEnvStartFireworks(const struct EnvFireworksDesc& desc);
void MapEnvStopFireworks();

void MapUseLightZone(u32 zone);                   // MapLightZone
