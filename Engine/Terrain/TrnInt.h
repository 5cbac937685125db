#pragma once
#include "Engine/Terrain/TrnApi.h"
#include "Engine/Terrain/TrnChunkLod.h"
#include "Engine/Terrain/TrnTask.h"
#include "Engine/Terrain/TrnTexBlend.h"
#include "Engine/Terrain/TrnTexLight.h"

// The inside of the terrain. The chunks around the eye have a record, whose vertices, mesh and textures are made by
// tasks; what one generation of them has made comes on the screen together.

constexpr u32 TRN_DISTANCE_LEVELS = 4;

// Vertices and material are of one of two kinds and only go with their like: those of high detail have four vertices
// for each cell, which draw from the atlas.
template <typename Handle>
struct TrnMade {
    HandlePtr<Handle> handle;
    bool isHigh = false;
};

struct TrnChunk {
    TrnVertex at;                                 // in chunks
    std::bitset<TRN_TASK_KINDS> queued;

    // What it is to be
    u32  level = 0;                               // of distance, which is the detail of its pictures
    bool isHigh = false;
    bool isFull = false;                          // every cell has its two triangles

    std::optional<TrnRoughness> roughness;        // from its first vertices on: then the chunk is present
    TrnSplits splits;
    std::optional<TrnMesh> mesh;
    bool isMeshQueued = false;

    // What waits to be shown
    TrnMade<HGrGeoset>   newGeoset;
    TrnMade<HGrMaterial> newMaterial;

    // What is shown
    TrnMade<HGrModel>     model;
    HandlePtr<HGrGeoset>  geoset;
    std::optional<TrnMesh> shownMesh;
    HandlePtr<HGrTexture> light;
    u32 lightLevel = 0;
    HandlePtr<HGrModel>   border;
};

struct TrnShine {                                 // wet ground mirrors the surroundings
    f32 normalScale = 1;
    f32 height = 0;                               // up to which it is wet
    f32 scale = 0;                                // after how many units the texture repeats
    f32 strength = 0;
};

struct TrnTexturing {
    MapNames names;                               // of the layers, which are read when they are first needed
    std::optional<TrnAtlas> atlas;
    f32 sunAngle = 0.6981317f;                    // 40 degrees
    TrnShine shine;
    std::u16string shineName;
    HandlePtr<HGrTexture> shineTexture, pathTexture;

    // The Texture task that has begun
    struct Work {
        enum Stage { SHADOW, LIGHT, COMPRESS, COMPOSE, MIPS, FINISH };
        TrnVertex chunk;
        u32   level;
        bool  isHigh;
        Stage stage = SHADOW;
        u32   row = 0, detail = level;
        std::optional<TrnShadowMask> mask;
        std::vector<u8> light;
        TrnChunkCover cover;
        TrnImage lightImage, picture;
    };
    std::unique_ptr<Work> work;

    TrnAtlas& Atlas() { return atlas ? *atlas : atlas.emplace(names); }
};

struct TrnUpdateState {
    static constexpr u32 LEAST_BUDGET = 3, JUMP_BUDGET = 5000;  // thousands of units

    TrnTaskQueue tasks;
    u32  generation = 0;
    std::optional<u32> served;                    // the generation that is being worked on
    std::deque<TrnVertex> meshes;                 // chunks whose mesh is to be made again

    u32  viewRadius = 8;                          // in chunks
    TrnRange region;
    std::optional<Vec3> eye;
    Vec2i eyeHalfChunk;
    bool hasMoved = false;                        // since the chunks were last asked what they are to be
    bool isEnabled = true;
    bool isLate = false;                          // all textures have come, but aren't seen everywhere yet
    u32  frameBudget = LEAST_BUDGET, modeBudget = LEAST_BUDGET;
};

class TrnTerrain {
public:
    TrnTerrain(const Rect& rect, const TrnCells& cells, u32 flags);

    TrnChunk* Find(u32 column, u32 row) const {
        return map.Chunks().Contains(column, row) ? chunks.At(column, row).get() : nullptr;
    }

    TrnMap map;
    const bool hasFloor;                          // at height 0, below which nothing sinks
    const bool takesLightTwice;                   // as the models on maps of later types do
    u32  detail;                                  // the preference that it was built for
    bool showsBorders = false;
    TrnTexturing   texturing;
    TrnGrid<std::unique_ptr<TrnChunk>> chunks;
    TrnUpdateState update;
};

// TrnUpdate.cpp
// The triangles that are drawn, or about to be. Null for a chunk that is too far from the eye.
const TrnMesh* TrnWaitForChunk(TrnTerrain& terrain, u32 column, u32 row);

// TrnUpdateGeo.cpp
HandlePtr<HGrGeoset> TrnBuildStandard(const TrnMap& map, const TrnVertex& chunk);     // without triangles
HandlePtr<HGrGeoset> TrnBuildHighDetail(const TrnMap& map, const TrnAtlas& atlas, const TrnVertex& chunk);
HandlePtr<HGrModel>  TrnChunkBorderOverlay(const TrnMap& map, const TrnVertex& chunk);

// TrnTex.cpp
// Goes on with the chunk's textures. False when the budget ended before they were done.
bool TrnTextureStep(TrnTerrain& terrain, TrnChunk& chunk, TrnBudget& budget);

// TrnTexMaterial.cpp
// The colours are the atlas for high detail, else the chunk's picture.
HandlePtr<HGrMaterial> TrnCreateMaterial(TrnTerrain& terrain, const TrnVertex& chunk, bool isHigh, HGrTexture colors,
                                         HGrTexture light);
