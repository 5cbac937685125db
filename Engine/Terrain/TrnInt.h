#pragma once
#include "Engine/Terrain/TrnApi.h"
#include "Engine/Terrain/TrnChunkLod.h"
#include "Engine/Terrain/TrnTask.h"
#include "Engine/Terrain/TrnTexBlend.h"
#include "Engine/Terrain/TrnTexLight.h"

// The internals of the terrain. Only the chunks around the camera exist. Tasks build their vertices, meshes and
// textures. The results of all tasks in a generation are shown at the same time.

constexpr u32 TRN_LEVEL_COUNT = 4;

// A geoset, material or model in one of two versions, which can't be combined. With high detail, geosets have four
// vertices for each cell, and materials use the atlas.
template <typename Handle>
struct TrnDetailed {
    HandlePtr<Handle> handle;
    bool isHighDetail = false;
};

struct TrnChunk {
    TrnVertex position;                           // in chunks
    std::bitset<TRN_TASK_KIND_COUNT> queued;

    // The detail that the distance to the camera requires
    u32  level = 0;                               // of the textures; each level halves their size
    bool isHighDetail = false;
    bool isFullMesh = false;                      // every cell has two triangles

    std::optional<TrnRoughness> roughness;        // computed together with the first vertices
    TrnSplits splits;
    std::optional<TrnMesh> mesh;
    bool isMeshQueued = false;

    // Objects that have been built, but aren't shown yet
    TrnDetailed<HGrGeoset>   newGeoset;
    TrnDetailed<HGrMaterial> newMaterial;

    // Objects that are shown
    TrnDetailed<HGrModel>  model;
    HandlePtr<HGrGeoset>   geoset;
    std::optional<TrnMesh> shownMesh;
    HandlePtr<HGrTexture>  light;
    u32 lightLevel = 0;
    HandlePtr<HGrModel>    border;
};

struct TrnShine {                                 // wet ground reflects its surroundings
    f32 normalScale = 1;
    f32 height = 0;                               // the ground is wet up to this height
    f32 scale = 0;                                // width of the ripple texture, in units
    f32 strength = 0;
};

struct TrnTexturing {
    MapNames names;                               // of the layers, which are loaded when the atlas is first needed
    std::optional<TrnAtlas> atlas;
    TrnShine shine;
    std::u16string rippleName;
    HandlePtr<HGrTexture> rippleTexture, pathTexture;

    // The texture task in progress
    struct Work {
        enum Stage { SHADOW, LIGHT, COMPRESS, COMPOSE, MIPS, FINISH };
        TrnVertex chunk;
        u32   level;
        bool  isHighDetail;
        Stage stage = SHADOW;
        u32   row = 0;                            // the next row of cells
        u32   composedLevel = level;              // the level of the colour texture that COMPOSE is working on
        std::optional<TrnShadowMask> mask;
        std::vector<u8> light;
        TrnChunkCover cover;
        TrnImage lightImage, colorImage;
    };
    std::unique_ptr<Work> work;

    TrnAtlas& GetAtlas() { return atlas ? *atlas : atlas.emplace(names); }
};

struct TrnUpdateState {
    static constexpr u32 MIN_BUDGET = 3, JUMP_BUDGET = 5000;    // thousands of units

    TrnTaskQueue tasks;
    u32  newGeneration = 0;                       // of the tasks that are added now
    std::optional<u32> currentGeneration;         // of the tasks that are being run
    std::deque<TrnVertex> queuedMeshes;           // chunks whose mesh has to be rebuilt

    u32  viewRadius = 8;                          // in chunks
    TrnRange region;                              // the chunks that exist
    std::optional<Vec3> camera;
    Vec2i cameraHalfChunk;                        // position of the camera, in half chunks
    bool hasMoved = false;                        // since the detail of all chunks was last evaluated
    bool isEnabled = true;
    bool isFinishingTextures = false;             // all texture files have arrived, but some chunks don't show them yet
    u32  frameBudget = MIN_BUDGET;                // for the next frame
    u32  modeBudget = MIN_BUDGET;                 // the minimum for each frame in the current TrnUpdateMode
};

class TrnTerrain {
public:
    TrnTerrain(const Rect& rect, const TrnCells& cells, u32 flags);

    TrnChunk* Find(u32 column, u32 row) const {
        return map.Chunks().Contains(column, row) ? chunks.At(column, row).get() : nullptr;
    }

    TrnMap map;
    const bool hasFloor;                          // the ground is never below height 0
    const bool hasDoubleLight;                    // as the models on maps of later types
    u32  detail;                                  // the value of TRN_PREF_DETAIL for which the chunks were built
    bool showsBorders = false;
    TrnTexturing   texturing;
    TrnGrid<std::unique_ptr<TrnChunk>> chunks;
    TrnUpdateState update;
};

// TrnUpdate.cpp
// Returns the triangles of a chunk that are shown or will be shown next, and builds them if necessary. Returns null if
// the chunk is too far from the camera.
const TrnMesh* TrnFindChunkMesh(TrnTerrain& terrain, u32 column, u32 row);

// TrnUpdateGeo.cpp
HandlePtr<HGrGeoset> TrnBuildStandard(const TrnMap& map, const TrnVertex& chunk);     // without triangles
HandlePtr<HGrGeoset> TrnBuildHighDetail(const TrnMap& map, const TrnAtlas& atlas, const TrnVertex& chunk);
HandlePtr<HGrModel>  TrnChunkBorderOverlay(const TrnMap& map, const TrnVertex& chunk);

// TrnTex.cpp
// Continues to build the textures of a chunk. Returns false if the budget is spent before they are finished.
bool TrnTextureStep(TrnTerrain& terrain, TrnChunk& chunk, TrnBudget& budget);

// TrnTexMaterial.cpp
// `colors` is the atlas for high detail, otherwise the chunk's colour texture.
HandlePtr<HGrMaterial> TrnCreateMaterial(TrnTerrain& terrain, const TrnVertex& chunk, bool isHighDetail,
                                         HGrTexture colors, HGrTexture light);
