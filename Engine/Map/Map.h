#pragma once
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Map/MapQuery.h"

#include <vector>

// A map is made of layers, which MapData.h lists. Their files begin with Pr for props, Zn for zones and the plants in
// them, St for what hides and muffles, Coll for walls; the ground, the environment and the ways have folders of their
// own. Lengths are world units; heights are z, and a smaller z is higher.
//
// The current map of the calling thread's context. Each frame: update it for the camera, draw what the water mirrors,
// then collect what is to be drawn.
//
//     MapLoad(FileIdToName(file));
//     ...
//     MapUpdateView(eye, target, seconds, up, direction);
//     MapRenderReflection(agents, seconds);
//     std::vector<HGrModel> models;
//     const GrColor fog = MapDraw(models, nullptr, seconds);
//     MapRelease();

// There is always a map afterwards: in place of one that can't be loaded comes an empty plain. A name is what
// FileIdToName makes of a file number, or a path; "(null)" is the empty plain.
bool MapLoad(const char16_t* name, void (*progress)(void* user, f32 done) = nullptr, void* user = nullptr);
void MapRelease();
void MapSetMissionId(u32 id);
bool MapIsPathDataInSync();                       // one can walk just where the servers think

// Makes the client's own form of a map as soon as the file server has sent it, and keeps it beside the sent one.
bool MapBloatFile(u32 fileId, u32 size, const void* data);

// The direction is where the camera looks, of length 1.
void MapUpdateView(const Vec3& eye, const Vec3& target, f32 seconds, const Vec3& up, Vec3& direction);
void MapGetView(Vec3& eye, Vec3& target);                       // as last given
void MapRenderReflection(const std::vector<HGrModel>& agents, f32 seconds);
// `refracted` also gets what is drawn again over the picture of the frame. The result is the fog's colour, which
// belongs behind everything.
GrColor MapDraw(std::vector<HGrModel>& models, std::vector<HGrModel>* refracted, f32 seconds);
// The whole map from somewhere else, into a texture or, without one, onto the screen.
void MapRenderAlternateView(const Vec3& eye, const Vec3& target, const Vec3& up, HGrTexture picture);

enum MapViewMode : u32 {
    MAP_VIEW_AT_EYE = 0x1,                        // the eye stands over the middle of the world: for the sky
    MAP_VIEW_AT_HEIGHT = 0x2,                     // the eye is at height 0
    MAP_VIEW_MIRRORED = 0x4,                      // at a height
};
void MapSetViewTransform(u32 mode, const Vec3& eye, const Vec3& target, const Vec3& up, f32 height);

enum MapDetail : u32 {
    MAP_DETAIL_VISIBILITY_DISPLAY = 0,            // for developers
    MAP_DETAIL_REFLECTIONS = 1,                   // 0 none to 3 everything
    MAP_DETAIL_TERRAIN = 2,                       // 0 to 4
    MAP_DETAIL_NO_LOD = 3,                        // everything in full, and farther
};
void MapSetDetailSetting(u32 setting, u32 value);
u32  MapGetDetailSetting(u32 setting);
void MapApplyTerrainPrefs();
void MapSetTerrainUpdateMode(u32 mode);           // how much of the ground a frame may build: TrnUpdateMode
void MapSetTerrainUpdatesEnabled(bool on);

// While a cinematic plays nothing fades because it stands in the way, and one hears from where the camera is.
void MapEnterCinematicMode();
void MapLeaveCinematicMode();

// As EnvFade and EnvFireworksStart
void MapEnvFade(u32 target, u32 source);
void MapEnvStartFireworks(const struct EnvFireworksDesc& desc);
void MapEnvStopFireworks();

void MapUseLightZone(u32 zone);                   // MapLightZone
