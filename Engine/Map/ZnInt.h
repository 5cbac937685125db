#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Random.h"
#include "Engine/Map/ZnApi.h"
#include "Engine/Services/Partition.h"

#include <map>
#include <unordered_map>

// Within the zones. Each kind of plant belongs to one of five grids by the room it takes. The finest has the terrain's
// cells, each next one has cells twice as wide. A cell holds up to five plants.

constexpr u32 ZN_LEVELS = 5, ZN_SLOTS = 5;
constexpr s32 ZN_BLOCK = 4;                       // cells of ground cover that are drawn as one, either way

// ---- What grows ----

enum ZnPlacementFlags : u32 {
    ZN_ANY_WATER = 0x1,                           // above or below the water
    ZN_NOT_COLLECTED = 0x2,
    ZN_TILTS = 0x4,                               // as the ground does
    ZN_ONLY_STEEP = 0x8,                          // and looks down the slope
    ZN_ONLY_FLAT = 0x10,
    ZN_TILTS_A_LITTLE = 0x20,
    ZN_FLOATS = 0x40,
    ZN_ONLY_WATER = 0x80,
    ZN_DEEP_WATER = 0x100,
    ZN_ALSO_BARE = 0x200,                         // on ground where nothing grows else
    ZN_ONLY_SPECIAL = 0x400,
    ZN_ONLY_SMALLER = 0x800,
};

struct ZnSingle {                                 // what the population knows of a model file
    f32  radius = 0, blockingRadius = 0, impostorDistance = 3000;
    bool neverFades = false;
};
struct ZnModel {
    std::u16string name;
    u32  flags;                                   // ZnPlacementFlags
    f32  weight;                                  // up to this and from the one before on it is chosen, from 0 to 1
    s32  cluster = -1;                            // in the list of ground cover
};
enum ZnNoise : u8 { ZN_NOISE_NONE, ZN_NOISE_LIGHT, ZN_NOISE_MEDIUM, ZN_NOISE_HEAVY, ZN_NOISE_CROP, ZN_NOISES };
struct ZnLayer {
    u32  level;
    f32  fadeDistance;
    f32  radius, radiusForSmaller;                // which it keeps free for itself, and of smaller plants
    f32  density;                                 // chance of a place to be taken
    f32  scaleSpread;                             // 0 to 0.5
    u8   noise;
    std::vector<ZnModel> models;
};
using ZnDefinition = std::vector<ZnLayer>;

f32 ZnReach(u32 level, u32 detail);               // as far as plants of the level are drawn
u32 ZnDefLevelForRadius(f32 radius);
f32 ZnDefFadeDistance(u32 level, u32 band, u32 detail);

// ---- Where ----

struct ZnCellRange {                              // rows count towards larger y
    s32 c0 = 0, r0 = 0, c1 = 0, r1 = 0;
    bool operator==(const ZnCellRange&) const = default;
};

// An area, cut into parts by the lines of its edges. Servers ask the same tree whether there is room for a plant, and
// the larger plants are in everybody's way: so it must be theirs to the last split.
struct Zone : IPartition::Member {
    enum Cover : u8 { OUTSIDE = 0, CROSSED = 1, INSIDE = 3 };
    static constexpr f32 COVER_CELL = 192;

    void SetOutline(std::vector<Vec2> corners);   // clockwise, seen with y up
    // The cells of the map that it covers, worked out once
    void BuildCover(const Rect& mapRect);
    Cover Classify(const ZnCellRange& range) const;             // of cells that wide
    // Also false when it touches the line of an edge, beyond its ends, with nothing of the area on one side of that
    bool ContainsCircle(const Vec2& centre, f32 radius) const;
    Rect Bounds() const;

    const ZnDefinition* definition = nullptr;
    u32  definitionId = 0;
    u8   seed = 0;
    f32  waterLevel = 0;                          // a height: larger ones lie deeper
    std::vector<Vec2> outline;
    ZnCellRange cover;
    std::vector<u8> coverBits;                    // two for each cell, four cells to a byte from the highest bits on

private:
    static constexpr u32 NONE = 0xFFFFFFFF;       // behind an edge: all outside; before it: all inside
    struct Edge {
        Vec2 from, way;
        u32  before = NONE, behind = NONE;
        // Positive before it
        f32  Side(const Vec2& p) const { return (p.x - from.x) * way.y - (p.y - from.y) * way.x; }
    };
    struct Parts { bool isAnyInside = false, isAllInside = true; };

    void  Insert(const Edge& edge, u32 at);
    Parts Clip(const Vec2& from, const Vec2& to, u32 at) const;
    bool  ContainsPoint(const Vec2& point) const;
    bool  ContainsCircle(const Vec2& centre, f32 radius, u32 at) const;
    Cover ClassifyCell(const Vec2& corner) const;

    std::vector<Edge> m_edges;                    // the first one is the root
};

struct ZnPlant {
    const ZnLayer* layer;
    u8   model;                                   // of the layer
    Vec3 position, forward, up;
    f32  scale = 1;
    bool isUnderWater = false;

    HandlePtr<HModel> handle;                     // not of ground cover
    f32  alpha = 1, patience = 1.5f;              // as of a prop
    u32  frame = u32(-1);                         // the last one that moved it on
    u32  pass = 0;                                // the last one that drew it, but for reflections
};
struct ZnCell {
    u32 slots = 0;                                // bits of those that are taken
    std::vector<ZnPlant> plants;
};
struct ZnLevel {
    ZnCell* Find(s32 column, s32 row) {
        const auto at = cells.find({column, row});
        return at == cells.end() ? nullptr : &at->second;
    }
    ZnCellRange mapRange, window;
    std::map<std::pair<s32, s32>, ZnCell> cells;  // those of the window in which something grows
};

struct ZnCluster {                                // a block of ground cover
    Vec2 centre;
    u32  alpha = 255;
    struct Part { HandlePtr<HGrModel> model; u32 texture; bool isUnderWater; };
    std::vector<Part> parts;
    bool isLit = false;                           // has the light of the ground below it
};

struct Zones {
    explicit Zones(const Rect& mapRect);
    ~Zones() { partition.Clear(); }

    // ZnZonePop
    void FillCell(TrnTerrain& terrain, u32 level, s32 column, s32 row, bool withModels);
    ZnSingle& GetSingle(const std::u16string& name);
    void OnSingleArrival(u32 fileId);
    void SetImpostorDistance(const ZnPlant& plant);
    // ZnMap
    void Recentre(TrnTerrain& terrain, u32 level, s32 column, s32 row);
    void SetWindow(TrnTerrain& terrain, u32 level, const ZnCellRange& window, bool withModels);
    f32  AlphaAt(const ZnLayer& layer, f32 distance) const;
    void UpdateAlpha(ZnPlant& plant, const HGrModel* rendered, size_t renderedCount, f32 seconds);
    // ZnMapCluster
    void LoadClusterModels();
    void LoadClusterModels(std::span<const std::u16string> names, u32 first);
    void OnClusterArrival(u32 fileId);
    void ReplaceCards();                          // a few in each frame
    void BuildCluster(s32 column, s32 row);       // of the block that begins at this cell
    void LightClusters(const TrnTerrain& terrain);              // as soon as their ground has its light

    const Rect mapRect;
    const u32  detail;
    std::map<u32, ZnDefinition> definitions;
    std::map<std::u16string, ZnSingle> singles;
    MissingFiles missingSingles{[this](u32 fileId) { OnSingleArrival(fileId); }};
    bool isComplete = true;                          // no file was missing
    std::vector<std::unique_ptr<Zone>> list;
    IPartition::CPartition partition;

    ZnLevel levels[ZN_LEVELS];
    std::map<std::pair<s32, s32>, ZnCluster> clusters;          // by the first cell
    struct ClusterModel { HandlePtr<HGrGeoset> geoset; u32 texture; bool sways; };
    std::vector<std::u16string> clusterNames;
    std::vector<ClusterModel> clusterModels;
    MissingFiles missingClusters{[this](u32 fileId) { OnClusterArrival(fileId); }};
    std::vector<std::pair<s32, s32>> outdatedClusters;          // which show cards for what has come since
    std::vector<HandlePtr<HGrTexture>> clusterTextures;
    bool canLightClusters = true;
    f64  swayPhase = 0;

    u32  pass = 1;                                // of drawing, but for reflections
    bool isSeenThrough = true, hasView = false;
    Vec3 eye, toTarget, direction{0, 1, 0};
};
