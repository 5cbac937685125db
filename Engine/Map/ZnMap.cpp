#include "Engine/Map/MapQuery.h"
#include "Engine/Map/TargetFade.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Model/MdlDraw.h"

namespace {

constexpr u32 PARTITION_FACTOR = 16;
constexpr s32 MARGIN[ZN_LEVEL_COUNT] = {4, 1, 1, 1, 1};         // cells that are filled beyond the draw distance

constexpr f32 MIN_FADING_RADIUS = 36;             // smaller plants can't hide a character

enum VisibleSet : u32 { SEEN_DIRECTLY, SEEN_IN_WATER };         // for MapGetVisibilityBits

u32 s_detail = 1;

f32 GetCellWidth(u32 level) { return TRN_CELL * f32(1 << level); }
s32 GetHalfWindowSize(u32 level, u32 detail) {
    return MARGIN[level] + s32(ZnGetDrawDistance(level, detail) / GetCellWidth(level));
}

ZnCellRange Intersect(const ZnCellRange& a, const ZnCellRange& b) {
    const ZnCellRange common = {std::max(a.c0, b.c0), std::max(a.r0, b.r0), std::min(a.c1, b.c1), std::min(a.r1, b.r1)};
    return common.c0 < common.c1 && common.r0 < common.r1 ? common : ZnCellRange{};
}
bool Contains(const ZnCellRange& range, s32 column, s32 row) {
    return column >= range.c0 && column < range.c1 && row >= range.r0 && row < range.r1;
}

} // namespace

Zones::Zones(const Rect& rect) : mapRect(rect), detail(s_detail) {
    partition.Init(rect, PARTITION_FACTOR);
    for (u32 level = 0; level < ZN_LEVEL_COUNT; ++level) {
        const auto getCell = [&](f32 edge) { return s32(std::round(edge / GetCellWidth(level))); };
        levels[level].mapRange = {getCell(rect.left), getCell(rect.top), getCell(rect.right), getCell(rect.bottom)};
    }
}

void ZonesCloser::operator()(Zones* zones) const { delete zones; }
ZonesPtr ZnCreate(const Rect& mapRect) { return ZonesPtr(new Zones(mapRect)); }
void ZnSetSeeThrough(Zones& zones, bool isEnabled) { zones.canFade = isEnabled; }
bool ZnIsComplete(const Zones& zones) { return zones.isComplete; }
void ZnSetDetail(u32 level) { s_detail = std::max(1u, level); }

// Builds the blocks of ground cover whose first cell is in the window, except for those whose first cell was already in
// the previous window.
static void BuildNewClusters(Zones& zones, const ZnCellRange& window, const ZnCellRange& previousWindow) {
    for (s32 row = window.r0; row < window.r1; row += ZN_BLOCK)
        for (s32 column = window.c0; column < window.c1; column += ZN_BLOCK)
            if (!Contains(previousWindow, column, row))
                zones.BuildCluster(column, row);
}

// Moves the window of a level: removes the plants outside it, and fills the cells that are new.
void Zones::SetWindow(TrnTerrain& terrain, u32 index, const ZnCellRange& newWindow, bool withModels) {
    ZnLevel& level = levels[index];
    const bool isGroundCover = index == 0;        // drawn in blocks, the clusters
    const ZnCellRange previousWindow = level.window, window = Intersect(newWindow, level.mapRange);
    if (previousWindow == window)
        return;
    const auto isOutside = [&](const auto& entry) {             // a cell or a cluster, with its position
        const auto& [column, row] = entry.first;
        return !Contains(window, column, row);
    };
    std::erase_if(level.cells, isOutside);
    if (isGroundCover)
        std::erase_if(clusters, isOutside);

    level.window = window;
    if (list.empty())
        return;
    for (s32 row = window.r0; row < window.r1; ++row)
        for (s32 column = window.c0; column < window.c1; ++column)
            if (!Contains(previousWindow, column, row))
                FillCell(terrain, index, column, row, withModels);
    if (isGroundCover && withModels)
        BuildNewClusters(*this, window, previousWindow);
}

void Zones::CentreWindow(TrnTerrain& terrain, u32 level, s32 column, s32 row) {
    const s32 halfSize = GetHalfWindowSize(level, detail);
    SetWindow(terrain, level, {column - halfSize, row - halfSize, column + halfSize, row + halfSize}, true);
}

// Fills the surroundings of the camera with plants.
void ZnUpdateView(Zones& zones, TrnTerrain& terrain, const Vec3& eye, const Vec3& target) {
    if (!zones.hasView)
        zones.LoadClusterModels();
    zones.hasView = true;
    zones.eye = eye;
    zones.toTarget = target - eye;
    if (Vec3LengthSq(zones.toTarget) > 0)
        zones.direction = Vec3Normalize(zones.toTarget);
    const s32 column = s32(std::floor(eye.x / TRN_CELL)), row = s32(std::floor(eye.y / TRN_CELL));
    // Begin with the largest plants, since smaller ones keep their distance from them.
    for (u32 level = ZN_LEVEL_COUNT - 1; level > 0; --level)
        zones.CentreWindow(terrain, level, column >> level, row >> level);
    // The window of the ground cover consists of whole blocks.
    zones.CentreWindow(terrain, 0, column & ~(ZN_BLOCK - 1), row & ~(ZN_BLOCK - 1));
    zones.RebuildOutdatedClusters();
    zones.LightClusters(terrain);
}

// Returns the opacity of a plant at this distance from the camera.
f32 Zones::GetAlpha(const ZnLayer& layer, f32 distance) const {
    const f32 maxDistance = f32(GetHalfWindowSize(layer.level, detail) - 1) * GetCellWidth(layer.level);
    if (distance >= maxDistance)
        return 0;
    return distance <= layer.fadeDistance ? 1 : (maxDistance - distance) / (maxDistance - layer.fadeDistance);
}

// Returns true if the plant is between the camera and its target, and may fade. `rendered` has the plant's models.
static bool HidesTarget(Zones& zones, const ZnPlant& plant, std::span<const HGrModel> rendered) {
    const ZnModelInfo& info = zones.GetModelInfo(plant.layer->models[plant.modelIndex].name);
    const f32 radius = info.radius * plant.scale;
    if (!zones.canFade || info.neverFades || !(radius > MIN_FADING_RADIUS))
        return false;

    // Test the plant's circle on the ground first: testing its models takes much longer.
    f32 ignoredStart, ignoredEnd;
    if (!MathSegmentCircleIntersect2d({plant.position.x, plant.position.y, radius}, {zones.eye.x, zones.eye.y},
                                      {zones.toTarget.x, zones.toTarget.y}, &ignoredStart, &ignoredEnd))
        return false;
    return std::ranges::any_of(rendered, [&](HGrModel model) {
        f32 maxDistance = Vec3Length(zones.toTarget);
        return GrModelIntersectRay(model, zones.eye, zones.direction, 0, maxDistance);
    });
}

// Fades the plant with the distance or, if it is near the camera, while it hides the camera's target. A plant that has
// just come into view begins opaque.
void Zones::UpdateAlpha(ZnPlant& plant, const HGrModel* rendered, size_t renderedCount, f32 seconds) {
    // Plants of level 1 are too small to hide the target. Level 0 is ground cover, which doesn't fade plant by plant.
    constexpr u32 smallestLevel = 1;
    const f32 previousAlpha = plant.alpha;
    const Vec2 position = {plant.position.x, plant.position.y};
    const f32 distance = Vec2Length(position - Vec2{eye.x, eye.y});
    const bool wasVisible = plant.pass == pass - 1;
    plant.pass = pass;
    if (!wasVisible) {
        plant.alpha = 1;
        plant.fadeDelay = FADE_OUT_DELAY;
    }
    // Leave an opaque plant alone if at least FADE_IN_DELAY of its delay is left. FadeInAfterTarget would reset the
    // delay to FADE_OUT_DELAY, as it does for props. But a plant that has hidden the target too briefly to fade out
    // keeps the shorter delay.
    const bool isFadedIn = plant.alpha >= 1 && plant.fadeDelay >= FADE_IN_DELAY;
    const bool dependsOnDistance = distance > plant.layer->fadeDistance || plant.layer->level == smallestLevel;
    if (dependsOnDistance)
        plant.alpha = GetAlpha(*plant.layer, distance);
    else if (HidesTarget(*this, plant, {rendered, renderedCount}))
        FadeOutForTarget(plant.alpha, plant.fadeDelay, seconds);
    else if (!isFadedIn)
        FadeInAfterTarget(plant.alpha, plant.fadeDelay, seconds);
    if (plant.alpha != previousAlpha)
        ModelSetAlpha(plant.handle.get(), MathRoundU(plant.alpha * 255));
}

// Returns the seconds by which a plant's animation advances: 0 if it has been animated in this frame. The speeds differ
// slightly, so that identical plants next to each other don't sway in step. `speedIndex` selects the speed, and is
// increased for each plant.
static f32 AdvanceAnimation(ZnPlant& plant, u32 frame, u32& speedIndex, f32 seconds) {
    constexpr f32 speeds[] = {1, 1.01f, 0.99f, 1.005f};
    if (plant.frame == frame)
        return 0;
    plant.frame = frame;
    ++speedIndex;
    return seconds * speeds[speedIndex % std::size(speeds)];
}

// Returns true if a plant or a block of ground cover touches any visible square. The visibility bits divide the map
// into these squares. A plant can also touch squares outside the cell that it belongs to.
static bool IsAnySquareVisible(const Rect& map, const MapVisibilityBits& bits, f32 squareSize, const Vec2& position,
                               f32 radius) {
    const auto getSquare = [=](f32 distance) { return s32(std::floor(distance / squareSize)); };
    const s32 firstRow = getSquare(map.bottom - position.y - radius);
    const s32 lastRow = getSquare(map.bottom - position.y + radius);
    const s32 firstColumn = getSquare(position.x - map.left - radius);
    const s32 lastColumn = getSquare(position.x - map.left + radius);
    for (s32 row = firstRow; row <= lastRow; ++row)
        for (s32 column = firstColumn; column <= lastColumn; ++column)
            if (bits.Test(column, row))
                return true;
    return false;
}

// Calls visit(plant) for each visible plant, except for ground cover.
template <typename Visit>
static void ForEachVisiblePlant(Zones& zones, VisibleSet set, Visit&& visit) {
    for (u32 level = 1; level < ZN_LEVEL_COUNT; ++level) {
        const MapVisibilityBits bits = MapGetVisibilityBits(set, level - 1);       // with squares as wide as the cells
        for (auto& [position, cell] : zones.levels[level].cells)
            for (ZnPlant& plant : cell.plants)
                if (IsAnySquareVisible(zones.mapRect, bits, GetCellWidth(level), {plant.position.x, plant.position.y},
                                       plant.layer->radius))
                    visit(plant);
    }
}

// Adds the models of a block of ground cover, unless the block is too far away. Sets their opacity if it has changed.
static void AddCluster(const Zones& zones, ZnCluster& cluster, std::vector<HGrModel>& models) {
    constexpr f32 fadeBand = 768;
    constexpr f32 centreToCorner = 3 * TRN_CELL;                // of a block, rounded up
    const f32 maxDistance = ZnGetDrawDistance(0, zones.detail) + centreToCorner;
    const f32 distance = Vec2Length(cluster.centre - Vec2{zones.eye.x, zones.eye.y});
    const u32 alpha = MathRoundU(std::clamp((maxDistance - distance) / fadeBand, 0.0f, 1.0f) * 255);
    for (const ZnCluster::Part& part : cluster.parts) {
        if (alpha != cluster.alpha)
            GrModelSetColor(part.model.get(), 0xFFFFFF | alpha << 24);
        if (alpha)
            models.push_back(part.model.get());
    }
    cluster.alpha = alpha;
}

// Adds the models of all visible blocks of ground cover.
static void AddVisibleClusters(Zones& zones, VisibleSet set, std::vector<HGrModel>& models) {
    constexpr f32 blockSize = ZN_BLOCK * TRN_CELL, plantRadius = 40;
    const MapVisibilityBits bits = MapGetVisibilityBits(set, 1);                   // with squares as wide as the blocks
    for (auto& [position, cluster] : zones.clusters)
        if (IsAnySquareVisible(zones.mapRect, bits, blockSize, cluster.centre, blockSize / 2 + plantRadius))
            AddCluster(zones, cluster, models);
}

// Skips plants that are too far away to be visible.
void ZnDraw(Zones& zones, f32 seconds, u32 frame, std::vector<HGrModel>& models) {
    u32 speedIndex = frame;                       // each frame begins with another speed; AdvanceAnimation increases it
    ++zones.pass;
    const auto drawPlant = [&](ZnPlant& plant) {
        const Vec2 offset = {plant.position.x - zones.eye.x, plant.position.y - zones.eye.y};
        if (zones.GetAlpha(*plant.layer, Vec2Length(offset)) == 0)
            return;
        const size_t first = models.size();
        const f32 elapsed = AdvanceAnimation(plant, frame, speedIndex, seconds);
        ModelRender(plant.handle.get(), &models, elapsed, 0);
        zones.UpdateAlpha(plant, models.data() + first, models.size() - first, seconds);
    };
    ForEachVisiblePlant(zones, SEEN_DIRECTLY, drawPlant);
    AddVisibleClusters(zones, SEEN_DIRECTLY, models);
}

void ZnDrawReflection(Zones& zones, f32 seconds, u32 frame, std::vector<HGrModel>& models) {
    u32 speedIndex = frame;                       // as in ZnDraw
    const auto drawPlant = [&](ZnPlant& plant) {
        const f32 elapsed = AdvanceAnimation(plant, frame, speedIndex, seconds);
        ModelRender(plant.handle.get(), &models, elapsed, MODEL_DRAW_KEEP_DETAIL);
    };
    ForEachVisiblePlant(zones, SEEN_IN_WATER, drawPlant);
    AddVisibleClusters(zones, SEEN_IN_WATER, models);
}

void ZnCollectInstances(Zones& zones, TrnTerrain& terrain, u32 finestLevel, bool onlyBlocking,
                        std::vector<ZnPlacement>& out) {
    ASSERT(finestLevel < ZN_LEVEL_COUNT);
    // Fill the whole map at once. The next call of ZnUpdateView restores the plants around the camera.
    for (u32 index = ZN_LEVEL_COUNT; index-- > finestLevel;) {
        ZnLevel& level = zones.levels[index];
        level.cells.clear();
        level.window = {};
        zones.SetWindow(terrain, index, level.mapRange, false);
        for (const auto& [position, cell] : level.cells)
            for (const ZnPlant& plant : cell.plants) {
                const ZnModel& model = plant.layer->models[plant.modelIndex];
                const f32 blockingRadius = zones.GetModelInfo(model.name).blockingRadius * plant.scale;
                if (!(model.flags & ZN_NOT_COLLECTED) && !(onlyBlocking && blockingRadius == 0))
                    out.push_back({model.name.c_str(), plant.position, plant.forward, plant.up, blockingRadius,
                                   plant.scale});
            }
    }
    for (ZnLevel& level : zones.levels) {
        level.cells.clear();
        level.window = {};
    }
    zones.clusters.clear();
}
