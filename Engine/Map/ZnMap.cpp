#include "Engine/Map/MapQuery.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Model/MdlDraw.h"

namespace {

constexpr u32 PARTITION_FACTOR = 16;
constexpr s32 MARGIN[ZN_LEVELS] = {4, 1, 1, 1, 1};              // cells around what is drawn

// As with props that hide the target of the view
constexpr f32 MIN_FADING_RADIUS = 36, FADED_ALPHA = 0.2f, FADE_OUT_RATE = 2, FADE_IN_RATE = 4;
constexpr f32 PATIENCE_OPAQUE = 1.5f, PATIENCE_FADED = 0.5f;

u32 s_detail = 1;

f32 CellWidth(u32 level) { return TRN_CELL * f32(1 << level); }
s32 HalfWindow(u32 level, u32 detail) { return MARGIN[level] + s32(ZnReach(level, detail) / CellWidth(level)); }

ZnCellRange Both(const ZnCellRange& a, const ZnCellRange& b) {
    const ZnCellRange both = {std::max(a.c0, b.c0), std::max(a.r0, b.r0), std::min(a.c1, b.c1), std::min(a.r1, b.r1)};
    return both.c0 < both.c1 && both.r0 < both.r1 ? both : ZnCellRange{};
}
bool Contains(const ZnCellRange& range, s32 column, s32 row) {
    return column >= range.c0 && column < range.c1 && row >= range.r0 && row < range.r1;
}

} // namespace

Zones::Zones(const Rect& rect) : mapRect(rect), detail(s_detail) {
    partition.Init(rect, PARTITION_FACTOR);
    for (u32 level = 0; level < ZN_LEVELS; ++level) {
        const auto cell = [&](f32 edge) { return s32(std::round(edge / CellWidth(level))); };
        levels[level].mapRange = {cell(rect.left), cell(rect.top), cell(rect.right), cell(rect.bottom)};
    }
}

void ZonesCloser::operator()(Zones* zones) const { delete zones; }
ZonesPtr ZnCreate(const Rect& mapRect) { return ZonesPtr(new Zones(mapRect)); }
void ZnSetSeeThrough(Zones& zones, bool on) { zones.isSeenThrough = on; }
bool ZnIsComplete(const Zones& zones) { return zones.isComplete; }
void ZnSetDetail(u32 level) { s_detail = std::max(1u, level); }

void Zones::SetWindow(TrnTerrain& terrain, u32 index, const ZnCellRange& wanted, bool withModels) {
    ZnLevel& level = levels[index];
    const ZnCellRange before = level.window, after = Both(wanted, level.mapRange);
    if (before == after)
        return;
    std::erase_if(level.cells, [&](const auto& cell) { return !Contains(after, cell.first.first, cell.first.second); });
    if (index == 0)
        std::erase_if(clusters, [&](const auto& block) {
            return !Contains(after, block.first.first, block.first.second);
        });
    level.window = after;
    if (list.empty())
        return;
    for (s32 row = after.r0; row < after.r1; ++row)
        for (s32 column = after.c0; column < after.c1; ++column)
            if (!Contains(before, column, row))
                FillCell(terrain, index, column, row, withModels);
    if (index == 0 && withModels)
        for (s32 row = after.r0; row < after.r1; row += ZN_BLOCK)
            for (s32 column = after.c0; column < after.c1; column += ZN_BLOCK)
                if (!Contains(before, column, row))
                    BuildCluster(column, row);
}

void Zones::Recentre(TrnTerrain& terrain, u32 level, s32 column, s32 row) {
    const s32 half = HalfWindow(level, detail);
    SetWindow(terrain, level, {column - half, row - half, column + half, row + half}, true);
}

void ZnUpdateView(Zones& zones, TrnTerrain& terrain, const Vec3& eye, const Vec3& target) {
    if (!zones.hasView)
        zones.LoadClusterModels();
    zones.hasView = true;
    zones.eye = eye;
    zones.toTarget = target - eye;
    if (Vec3LengthSq(zones.toTarget) > 0)
        zones.direction = Vec3Normalize(zones.toTarget);
    const s32 column = s32(std::floor(eye.x / TRN_CELL)), row = s32(std::floor(eye.y / TRN_CELL));
    // The largest first: smaller plants keep clear of them.
    for (u32 level = ZN_LEVELS - 1; level > 0; --level)
        zones.Recentre(terrain, level, column >> level, row >> level);
    zones.Recentre(terrain, 0, column & ~(ZN_BLOCK - 1), row & ~(ZN_BLOCK - 1));
    zones.ReplaceCards();
    zones.LightClusters(terrain);
}

f32 Zones::AlphaAt(const ZnLayer& layer, f32 distance) const {
    const f32 reach = f32(HalfWindow(layer.level, detail) - 1) * CellWidth(layer.level);
    if (distance >= reach)
        return 0;
    return distance <= layer.fadeDistance ? 1 : (reach - distance) / (reach - layer.fadeDistance);
}

void Zones::UpdateAlpha(ZnPlant& plant, const HGrModel* rendered, size_t renderedCount, f32 seconds) {
    const f32 before = plant.alpha;
    const Vec2 at = {plant.position.x, plant.position.y};
    const f32 distance = Vec2Length(at - Vec2{eye.x, eye.y});
    if (std::exchange(plant.pass, pass) != pass - 1) {          // comes into view
        plant.alpha = 1;
        plant.patience = PATIENCE_OPAQUE;
    }
    if (distance > plant.layer->fadeDistance || plant.layer->level == 1) {
        plant.alpha = AlphaAt(*plant.layer, distance);
    } else {
        const ZnSingle& single = GetSingle(plant.layer->models[plant.model].name);
        const f32 radius = single.radius * plant.scale;
        bool hides = false;
        f32 from, to;
        if (isSeenThrough && !single.neverFades && radius > MIN_FADING_RADIUS &&
            MathSegmentCircleIntersect2d({at.x, at.y, radius}, {eye.x, eye.y}, {toTarget.x, toTarget.y}, &from, &to))
            for (size_t i = 0; i < renderedCount && !hides; ++i) {
                f32 reach = Vec3Length(toTarget);
                hides = GrModelIntersectRay(rendered[i], eye, direction, 0, reach);
            }
        if (hides) {
            if (plant.patience > 0)
                plant.patience = std::max(plant.patience - seconds, 0.0f);
            else
                plant.alpha = std::max(plant.alpha - FADE_OUT_RATE * seconds, FADED_ALPHA);
        } else if (plant.patience < PATIENCE_FADED) {
            plant.patience = std::min(plant.patience + seconds, PATIENCE_FADED);
        } else if (plant.alpha < 1) {
            plant.alpha = std::min(plant.alpha + FADE_IN_RATE * seconds, 1.0f);
            if (plant.alpha == 1)
                plant.patience = PATIENCE_OPAQUE;
        }
    }
    if (plant.alpha != before)
        ModelSetAlpha(plant.handle.get(), MathRoundU(plant.alpha * 255));
}

// Moves a plant on, once in each frame. The phase tells neighbours apart, so that equal ones don't sway in step.
static f32 SecondsFor(ZnPlant& plant, u32 frame, u32& phase, f32 seconds) {
    constexpr f32 speeds[] = {1, 1.01f, 0.99f, 1.005f};
    return std::exchange(plant.frame, frame) == frame ? 0 : seconds * speeds[++phase % std::size(speeds)];
}

// Plants reach beyond the cells that they belong to, which may lie beside the picture.
static bool IsSeen(const Rect& map, const MapVisibilityBits& bits, f32 width, const Vec2& at, f32 reach) {
    const auto cell = [=](f32 distance) { return s32(std::floor(distance / width)); };
    for (s32 row = cell(map.bottom - at.y - reach); row <= cell(map.bottom - at.y + reach); ++row)
        for (s32 column = cell(at.x - map.left - reach); column <= cell(at.x - map.left + reach); ++column)
            if (bits.Test(column, row))
                return true;
    return false;
}

// Calls it for each plant, and for each block of ground cover, that the set of the visibility grid shows.
template <typename Plants, typename Blocks>
static void ForEachVisible(Zones& zones, u32 set, Plants&& onPlant, Blocks&& onBlock) {
    for (u32 index = 1; index < ZN_LEVELS; ++index) {
        const MapVisibilityBits bits = MapGetVisibilityBits(set, index - 1);
        for (auto& [place, cell] : zones.levels[index].cells)
            for (ZnPlant& plant : cell.plants)
                if (IsSeen(zones.mapRect, bits, CellWidth(index), {plant.position.x, plant.position.y},
                           plant.layer->radius))
                    onPlant(plant);
    }
    constexpr f32 block = ZN_BLOCK * TRN_CELL, beyond = 40;
    const MapVisibilityBits bits = MapGetVisibilityBits(set, 1);
    for (auto& [place, cluster] : zones.clusters)
        if (IsSeen(zones.mapRect, bits, block, cluster.centre, block / 2 + beyond))
            onBlock(cluster);
}

static void AddCluster(const Zones& zones, ZnCluster& cluster, std::vector<HGrModel>& models) {
    constexpr f32 fadeBand = 768;
    const f32 reach = ZnReach(0, zones.detail) + 3 * TRN_CELL;
    const f32 distance = Vec2Length(cluster.centre - Vec2{zones.eye.x, zones.eye.y});
    const u32 alpha = MathRoundU(std::clamp((reach - distance) / fadeBand, 0.0f, 1.0f) * 255);
    for (const ZnCluster::Part& part : cluster.parts) {
        if (alpha != cluster.alpha)
            GrModelSetColor(part.model.get(), 0xFFFFFF | alpha << 24);
        if (alpha)
            models.push_back(part.model.get());
    }
    cluster.alpha = alpha;
}

void ZnDraw(Zones& zones, f32 seconds, u32 frame, std::vector<HGrModel>& models) {
    u32 phase = frame;
    ++zones.pass;
    ForEachVisible(zones, 0, [&](ZnPlant& plant) {
        if (zones.AlphaAt(*plant.layer, Vec2Length({plant.position.x - zones.eye.x,
                                                    plant.position.y - zones.eye.y})) == 0)
            return;
        const size_t first = models.size();
        ModelRender(plant.handle.get(), &models, SecondsFor(plant, frame, phase, seconds), 0);
        zones.UpdateAlpha(plant, models.data() + first, models.size() - first, seconds);
    }, [&](ZnCluster& cluster) { AddCluster(zones, cluster, models); });
}

void ZnDrawReflection(Zones& zones, f32 seconds, u32 frame, std::vector<HGrModel>& models) {
    u32 phase = frame;
    ForEachVisible(zones, 1, [&](ZnPlant& plant) {
        ModelRender(plant.handle.get(), &models, SecondsFor(plant, frame, phase, seconds), MODEL_DRAW_KEEP_DETAIL);
    }, [&](ZnCluster& cluster) { AddCluster(zones, cluster, models); });
}

void ZnCollectInstances(Zones& zones, TrnTerrain& terrain, u32 finestLevel, bool onlyBlocking,
                        std::vector<ZnPlacement>& out) {
    ASSERT(finestLevel < ZN_LEVELS);
    // The whole map at once; what stood around the eye comes back with the next view.
    for (u32 index = ZN_LEVELS; index-- > finestLevel;) {
        ZnLevel& level = zones.levels[index];
        level.cells.clear();
        level.window = {};
        zones.SetWindow(terrain, index, level.mapRange, false);
        for (const auto& [place, cell] : level.cells)
            for (const ZnPlant& plant : cell.plants) {
                const ZnModel& model = plant.layer->models[plant.model];
                const f32 blockingRadius = zones.GetSingle(model.name).blockingRadius * plant.scale;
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
