#pragma once
#include "Engine/Env/EnvApi.h"
#include "Engine/Map/CollApi.h"
#include "Engine/Map/CubeMapApi.h"
#include "Engine/Map/LocApi.h"
#include "Engine/Map/MapLight.h"
#include "Engine/Map/MapMission.h"
#include "Engine/Map/MapParams.h"
#include "Engine/Map/MapSound.h"
#include "Engine/Map/MapVis.h"
#include "Engine/Map/MapWater.h"
#include "Engine/Map/Occluders.h"
#include "Engine/Map/PrApi.h"
#include "Engine/Map/Shore.h"
#include "Engine/Map/StApi.h"
#include "Engine/Map/ZnApi.h"
#include "Engine/Path/PathApi.h"
#include "Engine/Terrain/TrnApi.h"

// A map is a chunk file with a chunk for each of its layers. Published maps are stripped. The client converts each one
// once into a bloated map, which has all the data that is needed while playing. Only bloated maps can be loaded.

struct MapOverlayList {
    ~MapOverlayList() { ASSERT(overlays.empty()); }             // close all overlays before the map is destroyed
    std::vector<class MapOverlay*> overlays;
    f64  time = 0;                                // seconds since the first one was created
    bool isOutdated = false;                      // the camera has moved, so all overlays must be rebuilt
};

// The layers are in the order in which they are created. Each may use the ones before it.
struct MapRecord {
    MapParams  params;
    PropsPtr   props;
    ZonesPtr   zones;
    std::unique_ptr<Collision>   collision;
    std::unique_ptr<CubeMap>     cubeMap;
    TrnPtr     terrain;
    MapMission mission;
    std::unique_ptr<WaterSurface> water;
    PathPtr    path;
    EnvPtr     env;
    std::unique_ptr<Locations>   locations;
    std::unique_ptr<MapLightSet> lights;
    std::unique_ptr<Shore>       shore;
    std::unique_ptr<Sight>       sight;
    std::unique_ptr<MapSound>    sound;
    std::unique_ptr<MapVisData>  visData;         // may be null
    std::unique_ptr<Occluders>   occluders;

    MapOverlayList overlays;
    u32  missionId = 0;

    // The last view.
    u32  frame = 0;
    Vec3 eye, target, up{0, 0, -1}, direction{0, 1, 0};
    bool isCinematic = false;
    bool mustShowEverything = true;               // in the first view and in alternate views
    bool hasDefragmentedMemory = false;           // of the graphics card; done once after loading
    bool isWaterVisible = true;
    bool drawsOverlays = true;

    // For developers.
    bool showsPaths = false;
    HandlePtr<HGrModel> pathModel;
    HandlePtr<HGrModel> visibilitySquares, visibilityChart;     // of the current frame
};

constexpr Vec2 MAP_DEFAULT_EXTENT = {6144, 6144};
std::unique_ptr<MapRecord> MapDataCreateDefault(const Vec2& extent, MsProgress& progress);
// Returns null if a chunk is corrupt or missing. The log says which.
std::unique_ptr<MapRecord> MapDataLoad(const char16_t* name, std::span<const u8> file, MsProgress& progress);
enum class MapBloat {
    Failed,
    Incomplete,                                   // usable, but some of the files that it depends on are missing
    Done,
};
MapBloat MapDataBloat(const char16_t* name, std::span<const u8> file, MsProgress& progress, TArray<u8>& out);
