#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Terrain/TrnInt.h"

#include <algorithm>

namespace {

constexpr u32 MOST_REFLECTIONS = 3, MOST_DETAIL = 4;
constexpr u32 ATLAS_DETAIL = 2;                   // from here on the nearest chunks have high detail
constexpr u32 UNITS_PER_BUDGET = 1000;

u32 s_reflections = 1, s_detail = 2, s_regionScale = 1;
f32 s_lodFactor = 1;

template <typename Visit>
void ForEachChunk(TrnTerrain& terrain, Visit visit) {
    terrain.update.region.ForEach([&](u32 column, u32 row) { visit(*terrain.Find(column, row)); });
}

TrnChunk* Neighbour(const TrnTerrain& terrain, const TrnChunk& chunk, u32 side) {
    const u32 step = side % 2 ? 1 : u32(-1);
    return side < TRN_NORTH ? terrain.Find(chunk.at.column + step, chunk.at.row)
                            : terrain.Find(chunk.at.column, chunk.at.row + step);
}

// ---- What there is to do ----

void Queue(TrnTerrain& terrain, TrnChunk& chunk, std::initializer_list<TrnTaskKind> kinds) {
    for (TrnTaskKind kind : kinds)
        if (!chunk.queued[kind]) {
            chunk.queued.set(kind);
            terrain.update.tasks.Add({kind, terrain.update.generation, chunk.at});
        }
}

void QueueMesh(TrnTerrain& terrain, TrnChunk& chunk) {
    TrnUpdateState& update = terrain.update;
    if (std::exchange(chunk.isMeshQueued, true))
        return;
    if (update.meshes.empty())
        update.tasks.Add({TRN_TASK_DECIMATE, *update.served, {}});
    update.meshes.push_back(chunk.at);
}

void TrnChunkEvaluate(const TrnTerrain& terrain, TrnChunk& chunk) {
    constexpr f32 slack = 0.3071f;
    const Vec2 middle = terrain.map.ToWorld((f32(chunk.at.column) + 0.5f) * TRN_CHUNK_CELLS,
                                            (f32(chunk.at.row) + 0.5f) * TRN_CHUNK_CELLS);
    const Vec3& eye = *terrain.update.eye;
    const f32 distance = std::max(std::fabs(eye.x - middle.x), std::fabs(eye.y - middle.y)) - TRN_CHUNK / 2;
    const f32 near = (terrain.detail < ATLAS_DETAIL ? TRN_CHUNK / 2 : TRN_CHUNK) - slack;
    chunk.level =
        u32(std::clamp(std::ceil((distance / s_lodFactor - near) / TRN_CHUNK), 0.f, TRN_DISTANCE_LEVELS - 1.f));
    chunk.isFull = chunk.level == 0;
    chunk.isHigh = chunk.isFull && terrain.detail >= ATLAS_DETAIL;
}

void ReevaluateRegion(TrnTerrain& terrain) {
    terrain.update.hasMoved = false;
    ForEachChunk(terrain, [&](TrnChunk& chunk) {
        if (!chunk.roughness)
            return;
        const u32 level = chunk.level;
        const bool wasHigh = chunk.isHigh;
        TrnChunkEvaluate(terrain, chunk);
        if (chunk.isHigh != wasHigh)
            Queue(terrain, chunk, {TRN_TASK_BUILD});
        if (chunk.level != level)
            Queue(terrain, chunk, {TRN_TASK_TEXTURE});
        Queue(terrain, chunk, {TRN_TASK_PREDECIMATE});
    });
}

void SetRegion(TrnTerrain& terrain, const TrnRange& region) {
    TrnUpdateState& update = terrain.update;
    update.region.ForEach([&](u32 column, u32 row) {
        if (region.Contains(column, row))
            return;
        if (const auto& work = terrain.texturing.work; work && work->chunk == TrnVertex{column, row})
            terrain.texturing.work.reset();
        update.tasks.RemoveChunk({column, row});
        terrain.chunks.At(column, row).reset();
    });
    update.region = region;
    region.ForEach([&](u32 column, u32 row) {
        std::unique_ptr<TrnChunk>& chunk = terrain.chunks.At(column, row);
        if (chunk)
            return;
        chunk.reset(new TrnChunk{.at = {column, row}});
        Queue(terrain, *chunk, {TRN_TASK_BUILD, TRN_TASK_PREDECIMATE, TRN_TASK_TEXTURE});
    });
}

void MoveRegion(TrnTerrain& terrain) {
    constexpr u32 mostRadius = 12;                // as far as the map's visibility grid reaches
    TrnUpdateState& update = terrain.update;
    const s32 radius = s32(std::min(update.viewRadius * s_regionScale, mostRadius));
    const s32 column = update.eyeHalfChunk.x >> 1, row = update.eyeHalfChunk.y >> 1;
    const TrnRange all = terrain.map.Chunks();
    const auto within = [](s32 value, u32 most) { return u32(std::clamp(value, 0, s32(most))); };
    ++update.generation;
    SetRegion(terrain, {within(column - radius, all.c1), within(row - radius, all.r1),
                        within(column + radius + 1, all.c1), within(row + radius + 1, all.r1)});
    update.hasMoved = true;
}

void QueueRefresh(TrnTerrain& terrain, std::initializer_list<TrnTaskKind> kinds) {
    ++terrain.update.generation;
    ForEachChunk(terrain, [&](TrnChunk& chunk) { Queue(terrain, chunk, kinds); });
}

// ---- Doing it. A step is false when the budget has ended before it. ----

bool BuildStep(TrnTerrain& terrain, TrnChunk& chunk, TrnBudget& budget) {
    constexpr u32 standardCost = 220, highCost = 1130, roughnessCost = 870;
    if (!chunk.roughness)
        TrnChunkEvaluate(terrain, chunk);
    if (!budget.Spend((chunk.isHigh ? highCost : standardCost) + (chunk.roughness ? 0 : roughnessCost)))
        return false;
    if (!chunk.roughness)
        chunk.roughness = TrnComputeRoughness(terrain.map, chunk.at);
    chunk.newGeoset = {chunk.isHigh ? TrnBuildHighDetail(terrain.map, terrain.texturing.Atlas(), chunk.at)
                                    : TrnBuildStandard(terrain.map, chunk.at), chunk.isHigh};
    return true;
}

bool PredecimateStep(TrnTerrain& terrain, TrnChunk& chunk, TrnBudget& budget) {
    constexpr u32 cost = 45;
    if (!budget.Spend(cost))
        return false;
    const TrnSplits splits = chunk.isFull ? TrnSplits().set()
                           : TrnChunkRefine(terrain.map, chunk.at, *chunk.roughness, *terrain.update.eye, s_lodFactor);
    if (std::exchange(chunk.splits, splits) != splits || !chunk.mesh)
        QueueMesh(terrain, chunk);
    return true;
}

bool DecimateStep(TrnTerrain& terrain, TrnBudget& budget) {
    constexpr u32 leastCost = 300, splitCost = 7, mostCost = 2000;
    for (auto& meshes = terrain.update.meshes; !meshes.empty(); meshes.pop_front()) {
        TrnChunk* chunk = terrain.Find(meshes.front().column, meshes.front().row);
        if (!chunk || !chunk->isMeshQueued)       // it has left the region
            continue;
        if (!budget.Spend(std::min(leastCost + splitCost * u32(chunk->splits.count()), mostCost)))
            return false;
        TrnBorders asked{};
        for (u32 side = 0; side < TRN_SIDES; ++side)
            if (const TrnChunk* neighbour = Neighbour(terrain, *chunk, side); neighbour && neighbour->mesh)
                asked[side] = neighbour->mesh->Borders()[TrnFacing(side)];
        const std::optional<TrnMesh> before = std::exchange(chunk->mesh, TrnMesh(chunk->splits, asked));
        chunk->isMeshQueued = false;
        for (u32 side = 0; side < TRN_SIDES; ++side)
            if (TrnChunk* neighbour = Neighbour(terrain, *chunk, side);
                neighbour && neighbour->mesh && (!before || before->Borders()[side] != chunk->mesh->Borders()[side]))
                QueueMesh(terrain, *neighbour);
    }
    return true;
}

bool LightStep(TrnTerrain& terrain, TrnChunk& chunk, TrnBudget& budget) {
    constexpr u32 cost = 1000;
    if (!budget.Spend(cost))
        return false;
    terrain.map.ComputeIntensities(TrnVerticesOf(chunk.at), terrain.texturing.sunAngle);
    return true;
}

bool Serve(TrnTerrain& terrain, const TrnTask& task, TrnBudget& budget) {
    if (task.kind == TRN_TASK_DECIMATE)
        return DecimateStep(terrain, budget);
    TrnChunk& chunk = *terrain.Find(task.chunk.column, task.chunk.row);
    if (task.kind == TRN_TASK_TEXTURE)
        return TrnTextureStep(terrain, chunk, budget);
    const auto step = task.kind == TRN_TASK_BUILD   ? BuildStep
                      : task.kind == TRN_TASK_LIGHT ? LightStep
                                                    : PredecimateStep;
    chunk.queued[task.kind] = !step(terrain, chunk, budget);
    return !chunk.queued[task.kind];
}

// The path texture lies over the whole map, with the middle of a texel on each cell's first vertex.
void PlacePathTexture(const TrnTerrain& terrain, const TrnChunk& chunk) {
    constexpr f32 halfCell = 0.5f / TRN_CHUNK_CELLS;
    const TrnRange all = terrain.map.Chunks();
    const GrTransScope texture(GR_TRANS_TEXTURE);
    GrTransScaleVec(GR_TRANS_TEXTURE, {1 / f32(all.c1), 1 / f32(all.r1), 1});
    GrTransTranslate(GR_TRANS_TEXTURE, {f32(chunk.at.column) - halfCell, f32(chunk.at.row) - halfCell, 0});
    GrModelSetTexTransform(chunk.model.handle.get(), 0);
}

void TrnChunkInstallModel(const TrnTerrain& terrain, TrnChunk& chunk) {
    auto& geoset = chunk.newGeoset;
    auto& material = chunk.newMaterial;
    if (!chunk.mesh)
        return;
    const bool isNew = geoset.handle && material.handle && geoset.isHigh == material.isHigh;
    if (isNew)
        chunk.model = {GrPlainModel(geoset.handle.get(), material.handle.get(), GR_LAYER_TERRAIN), geoset.isHigh};
    const HGrModel model = chunk.model.handle.get();
    if (!model)
        return;
    if (geoset.handle && geoset.isHigh == chunk.model.isHigh) {
        chunk.geoset = std::move(geoset.handle);
        chunk.shownMesh.reset();
        GrModelSetPartGeoset(model, 0, chunk.geoset.get());
    }
    if (material.handle && material.isHigh == chunk.model.isHigh) {
        GrModelSetMaterial(model, std::exchange(material.handle, nullptr).get());
        if (terrain.texturing.pathTexture)
            PlacePathTexture(terrain, chunk);
    }
    if (chunk.model.isHigh) {
        chunk.shownMesh = TrnMesh::Full();
    } else if (chunk.shownMesh != chunk.mesh) {
        chunk.shownMesh = chunk.mesh;
        std::vector<u16> indices = chunk.mesh->BuildIndices();
        GrGeosetSetIndices(chunk.geoset.get(), u32(indices.size()), indices.data(), std::ranges::max(indices) + 1u,
                           false);
    }
}

void Run(TrnTerrain& terrain, u32 thousands) {
    TrnUpdateState& update = terrain.update;
    TrnBudget budget(u64(thousands) * UNITS_PER_BUDGET);
    for (;;) {
        std::optional<TrnTask> task = update.tasks.Next();
        if (!task || task->generation != update.served) {
            if (std::exchange(update.served, std::nullopt))
                ForEachChunk(terrain, [&](TrnChunk& chunk) { TrnChunkInstallModel(terrain, chunk); });
            if (update.hasMoved)
                ReevaluateRegion(terrain);
            if (!(task = update.tasks.Next()))
                return;
            update.served = task->generation;
        }
        if (!Serve(terrain, *task, budget))
            return;
        update.tasks.Pop(task->kind);
    }
}

void Flush(TrnTerrain& terrain) {
    if (terrain.update.isEnabled)
        Run(terrain, TrnUpdateState::JUMP_BUDGET);
}

// One of the four chunks nearest to the eye still waits for its high detail.
bool HasNearWork(const TrnTerrain& terrain) {
    const Vec2i half = terrain.update.eyeHalfChunk;
    for (s32 dy : {-1, 1})
        for (s32 dx : {-1, 1})
            if (const TrnChunk* chunk = terrain.Find(u32((half.x + dx) >> 1), u32((half.y + dy) >> 1)))
                if (chunk->isHigh && !chunk->model.isHigh)
                    return true;
    return false;
}

} // namespace

void TrnUpdateView(TrnTerrain& terrain, const Vec3& eye) {
    constexpr f32 HALF_CHUNK = TRN_CHUNK / 2, farthest = 1e8f;
    constexpr u32 nearBudget = 10, lateBudget = 30;
    TrnUpdateState& update = terrain.update;
    if (!(Vec3Length(eye) < farthest))
        return;
    const std::optional<Vec3> before = std::exchange(update.eye, eye);
    const Vec2 cells = terrain.map.ToGrid({eye.x, eye.y}) * (TRN_CELL / HALF_CHUNK);
    const Vec2i halfChunk = {s32(std::floor(cells.x)), s32(std::floor(cells.y))};
    if (std::exchange(update.eyeHalfChunk, halfChunk) != halfChunk || !before)
        MoveRegion(terrain);

    // After a jump the new surroundings are there at once.
    const bool hasJumped = !before || Vec2Length({eye.x - before->x, eye.y - before->y}) > HALF_CHUNK;
    update.frameBudget = std::max(update.frameBudget, hasJumped              ? TrnUpdateState::JUMP_BUDGET
                                                      : HasNearWork(terrain) ? nearBudget : 0);
    // What has come of the textures is shown once all else is: one round for all that came meanwhile. With the last one
    // a round begins at once, and is over soon: the player has waited long enough.
    const bool isIdle = !update.tasks.Next();
    if (isIdle)
        update.isLate = false;
    if (auto& atlas = terrain.texturing.atlas; atlas && (isIdle || atlas->IsComplete()) && atlas->TakeChange()) {
        QueueRefresh(terrain, {TRN_TASK_TEXTURE});
        update.isLate = atlas->IsComplete();
    }
    if (update.isLate)
        update.frameBudget = std::max(update.frameBudget, lateBudget);
    if (update.isEnabled)
        Run(terrain, std::max(std::exchange(update.frameBudget, TrnUpdateState::LEAST_BUDGET), update.modeBudget));
}

const TrnMesh* TrnWaitForChunk(TrnTerrain& terrain, u32 column, u32 row) {
    const TrnChunk* chunk = terrain.Find(column, row);
    if (!chunk)
        return nullptr;
    while (!chunk->mesh)
        Run(terrain, terrain.update.frameBudget);
    return chunk->shownMesh ? &*chunk->shownMesh : &*chunk->mesh;
}

void TrnCollectModels(TrnTerrain& terrain, u32 set, std::vector<HGrModel>& models) {
    constexpr u32 levelOfChunks = 4;
    const MapVisibilityBits visible = MapGetVisibilityBits(set, levelOfChunks);
    ForEachChunk(terrain, [&](TrnChunk& chunk) {
        if (!chunk.model.handle || !visible.Test(s32(chunk.at.column), s32(chunk.at.row)))
            return;
        models.push_back(chunk.model.handle.get());
        if (terrain.showsBorders && !chunk.border)
            chunk.border = TrnChunkBorderOverlay(terrain.map, chunk.at);
        if (chunk.border)
            models.push_back(chunk.border.get());
    });
}

void TrnToggleChunkBorders(TrnTerrain& terrain) {
    terrain.showsBorders = !terrain.showsBorders;
    ForEachChunk(terrain, [](TrnChunk& chunk) { chunk.border.reset(); });
}

void TrnSetPathTexture(TrnTerrain& terrain, HGrTexture texture) {
    Flush(terrain);
    terrain.texturing.pathTexture.reset(texture ? HandleDuplicate(texture) : nullptr);
    QueueRefresh(terrain, {TRN_TASK_TEXTURE});
    Flush(terrain);
}

void TrnSetUpdatesEnabled(TrnTerrain& terrain, bool on) { terrain.update.isEnabled = on; }

void TrnSetUpdateMode(TrnTerrain& terrain, u32 mode) {
    constexpr u32 budgets[] = {TrnUpdateState::LEAST_BUDGET, 5000, 5'000'000};
    ASSERT(mode < std::size(budgets));
    terrain.update.modeBudget = budgets[mode];
}

void TrnSetRegionScale(u32 scale) { s_regionScale = std::max(scale, 1u); }

void TrnLodSetFactor(TrnTerrain* terrain, f32 factor) {
    s_lodFactor = std::max(factor, 0.1f);
    if (!terrain || !terrain->update.eye)
        return;
    MoveRegion(*terrain);
    Flush(*terrain);
}

void TrnPrefsSet(u32 kind, u32 value) {
    if (kind == TRN_PREF_REFLECTIONS)
        s_reflections = std::min(value, MOST_REFLECTIONS);
    else if (kind == TRN_PREF_DETAIL)
        s_detail = std::min(value, MOST_DETAIL);
}

u32 TrnPrefsGet(u32 kind) {
    ASSERT(kind == TRN_PREF_REFLECTIONS || kind == TRN_PREF_DETAIL);
    return kind == TRN_PREF_DETAIL ? s_detail : s_reflections;
}

void TrnPrefsApply(TrnTerrain& terrain) {
    if (std::exchange(terrain.detail, s_detail) == s_detail || !terrain.update.eye)
        return;
    SetRegion(terrain, {});
    MoveRegion(terrain);
    Flush(terrain);
}
