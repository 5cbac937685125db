#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Random.h"
#include "Engine/Map/ZnApi.h"
#include "Engine/Services/Partition.h"

#include <map>
#include <unordered_map>

// Internals of the zones. There are five grids, called levels, for plants of different sizes. The cells of level 0 are
// those of the terrain, and the cells of each further level are twice as wide as those of the previous one. A cell has
// slots for five plants.

constexpr u32 ZN_LEVEL_COUNT = 5, ZN_SLOT_COUNT = 5;
constexpr s32 ZN_BLOCK = 4;                       // ground cover is drawn in blocks of 4 by 4 cells

// ---- Plants ----

enum ZnPlacementFlags : u32 {
    ZN_ANY_WATER = 0x1,                           // above or below the water
    ZN_NOT_COLLECTED = 0x2,                       // ZnCollectInstances leaves it out
    ZN_TILTS = 0x4,                               // with the slope of the ground
    ZN_ONLY_STEEP = 0x8,                          // facing down the slope
    ZN_ONLY_FLAT = 0x10,
    ZN_TILTS_A_LITTLE = 0x20,                     // with a part of the slope
    ZN_FLOATS = 0x40,
    ZN_ONLY_WATER = 0x80,
    ZN_DEEP_WATER = 0x100,
    ZN_ALSO_BARE = 0x200,                         // also on ground where other plants don't grow
    ZN_ONLY_SPECIAL = 0x400,
    ZN_ONLY_SHRINKS = 0x800,                      // the random scale is at most 1
};

struct ZnModelInfo {                              // properties of a model file
    f32  radius = 0, blockingRadius = 0, impostorDistance = 3000;
    bool neverFades = false;
};
struct ZnModel {
    std::u16string name;
    u32  flags;                                   // ZnPlacementFlags
    f32  weight;                                  // cumulative probability from 0 to 1, in the order of the models
    s32  cluster = -1;                            // index in `Zones::clusterModels`, for ground cover
};
enum ZnNoise : u8 { ZN_NOISE_NONE, ZN_NOISE_LIGHT, ZN_NOISE_MEDIUM, ZN_NOISE_HEAVY, ZN_NOISE_CROP, ZN_NOISE_COUNT };
struct ZnLayer {
    u32  level;
    f32  fadeDistance;
    f32  radius, radiusForSmaller;                // of the plant, and of the area that it keeps free of smaller plants
    f32  density;                                 // probability that a slot is filled
    f32  scaleSpread;                             // maximum deviation of the scale from 1, from 0 to 0.5
    u8   noise;
    std::vector<ZnModel> models;
};
using ZnDefinition = std::vector<ZnLayer>;

f32 ZnGetDrawDistance(u32 level, u32 detail);     // for the plants of a level
u32 ZnDefLevelForRadius(f32 radius);
f32 ZnDefFadeDistance(u32 level, u32 band, u32 detail);

// ---- Areas ----

struct ZnCellRange {                              // rows count towards larger y
    s32 c0 = 0, r0 = 0, c1 = 0, r1 = 0;
    bool operator==(const ZnCellRange&) const = default;
};

// An area with plants. The lines through its edges divide it into parts, which form a tree. The servers use the same
// tree to decide where a plant fits. Since the larger plants block characters, the client must divide the area in
// exactly the same way.
struct Zone : IPartition::Member {
    enum Cover : u8 { OUTSIDE = 0, CROSSED = 1, INSIDE = 3 };
    static constexpr f32 COVER_CELL = 192;

    void SetOutline(std::vector<Vec2> corners);   // clockwise if y points up
    // Determines which cells of the map the area covers.
    void BuildCover(const Rect& mapRect);
    Cover Classify(const ZnCellRange& range) const;             // `range` consists of cells that are COVER_CELL wide
    // Returns true if the circle is inside the area. Like the servers, this is too strict near inward corners. A circle
    // that touches the line through an edge is rejected if the tree has no further edges on one side of that line, even
    // if the edge itself is far away.
    bool ContainsCircle(const Vec2& centre, f32 radius) const;
    Rect Bounds() const;

    const ZnDefinition* definition = nullptr;
    u32  definitionId = 0;
    u8   seed = 0;
    f32  waterLevel = 0;                          // z value of the surface
    std::vector<Vec2> outline;
    ZnCellRange coverRange;
    std::vector<u8> coverBits;                    // two bits for each cell, from the highest bits of each byte down

private:
    // No child: everything in front of the edge is inside the area, and everything behind it is outside.
    static constexpr u32 NONE = 0xFFFFFFFF;
    struct Edge {
        Vec2 start, vector;
        u32  front = NONE, back = NONE;
        // Returns a positive value if the point is in front of the edge.
        f32  Side(const Vec2& p) const { return (p.x - start.x) * vector.y - (p.y - start.y) * vector.x; }
    };
    struct Parts { bool isAnyInside = false, isAllInside = true; };

    void  Insert(const Edge& edge, u32 node);
    void  InsertIntoChild(const Edge& edge, u32 node, bool isInFront);
    Parts Clip(const Vec2& start, const Vec2& end, u32 node) const;
    bool  ContainsPoint(const Vec2& point) const;
    bool  ContainsCircle(const Vec2& centre, f32 radius, u32 node) const;
    Cover ClassifyCell(const Vec2& corner) const;

    std::vector<Edge> m_edges;                    // the first one is the root
};

struct ZnPlant {
    const ZnLayer* layer;
    u8   modelIndex;                              // in `layer->models`
    Vec3 position, forward, up;
    f32  scale = 1;
    bool isUnderWater = false;

    HandlePtr<HModel> handle;                     // null for ground cover
    f32  alpha = 1, fadeDelay = 1.5f;             // see TargetFade.h
    u32  frame = u32(-1);                         // last frame that animated the plant
    u32  pass = 0;                                // last pass that drew the plant, except for reflections
};
struct ZnCell {
    u32 usedSlots = 0;                            // one bit for each slot
    std::vector<ZnPlant> plants;
};
struct ZnLevel {
    ZnCell* Find(s32 column, s32 row) {
        const auto at = cells.find({column, row});
        return at == cells.end() ? nullptr : &at->second;
    }
    ZnCellRange mapRange, window;                 // `window` is the part of the map that is filled with plants
    std::map<std::pair<s32, s32>, ZnCell> cells;  // only cells with plants, by column and row
};

struct ZnCluster {                                // a block of ground cover
    Vec2 centre;
    u32  alpha = 255;
    struct Part { HandlePtr<HGrModel> model; u32 texture; bool isUnderWater; };
    std::vector<Part> parts;
    bool usesGroundLight = false;                 // has the light texture of the ground below it
};

struct Zones {
    explicit Zones(const Rect& mapRect);
    ~Zones() { partition.Clear(); }

    // Defined in ZnZonePop.cpp and ZnDef.cpp.
    void FillCell(TrnTerrain& terrain, u32 level, s32 column, s32 row, bool withModels);
    ZnModelInfo& GetModelInfo(const std::u16string& name);
    void OnModelArrival(u32 fileId);
    void CreateModel(TrnTerrain& terrain, ZnPlant& plant);
    void SetImpostorDistance(const ZnPlant& plant);
    // Defined in ZnMap.cpp.
    void CentreWindow(TrnTerrain& terrain, u32 level, s32 column, s32 row);
    void SetWindow(TrnTerrain& terrain, u32 level, const ZnCellRange& window, bool withModels);
    f32  GetAlpha(const ZnLayer& layer, f32 distance) const;
    void UpdateAlpha(ZnPlant& plant, const HGrModel* rendered, size_t renderedCount, f32 seconds);
    // Defined in ZnMapCluster.cpp.
    void LoadClusterModels();
    void LoadClusterModelFiles(std::span<const std::u16string> names, u32 first);
    void OnClusterArrival(u32 fileId);
    void RebuildOutdatedClusters();               // some in each frame
    void BuildCluster(s32 column, s32 row);       // for the block that begins at this cell
    void LightClusters(const TrnTerrain& terrain);              // those whose ground has its light texture by now

    const Rect mapRect;
    const u32  detail;
    std::map<u32, ZnDefinition> definitions;
    std::map<std::u16string, ZnModelInfo> modelInfos;
    MissingFiles missingModels{[this](u32 fileId) { OnModelArrival(fileId); }};
    bool isComplete = true;                       // false if a file was missing
    std::vector<std::unique_ptr<Zone>> list;
    IPartition::CPartition partition;

    ZnLevel levels[ZN_LEVEL_COUNT];
    std::map<std::pair<s32, s32>, ZnCluster> clusters;          // by column and row of their first cell
    struct ClusterModel { HandlePtr<HGrGeoset> geoset; u32 texture; bool sways; };
    std::vector<std::u16string> clusterNames;
    std::vector<ClusterModel> clusterModels;
    MissingFiles missingClusters{[this](u32 fileId) { OnClusterArrival(fileId); }};
    std::vector<std::pair<s32, s32>> outdatedClusters;          // still show placeholders for models that have arrived
    std::vector<HandlePtr<HGrTexture>> clusterTextures;
    bool canLightClusters = true;
    f64  swayPhase = 0;

    u32  pass = 1;                                // counts the frames; reflections belong to the same pass
    bool canFade = true, hasView = false;
    Vec3 eye, toTarget, direction{0, 1, 0};
};
