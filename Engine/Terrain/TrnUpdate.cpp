#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Terrain/TrnInt.h"

#include <algorithm>

namespace {

constexpr u32 MAX_REFLECTIONS = 3, MAX_DETAIL = 4;
constexpr u32 ATLAS_DETAIL = 2;                   // from this detail on, the nearest chunks use the atlas

u32 s_reflections = 1, s_detail = 2, s_regionScale = 1;
f32 s_lodFactor = 1;

template <typename Visit>
void ForEachChunk(TrnTerrain& terrain, Visit visit) {
    terrain.update.region.ForEach([&](u32 column, u32 row) { visit(*terrain.Find(column, row)); });
}

TrnChunk* FindNeighbour(const TrnTerrain& terrain, const TrnChunk& chunk, u32 side) {
    const u32 step = side % 2 ? 1 : u32(-1);
    return side < TRN_NORTH ? terrain.Find(chunk.position.column + step, chunk.position.row)
                            : terrain.Find(chunk.position.column, chunk.position.row + step);
}

// Raises the budget for the next frame to at least `minimum`, in thousands of units.
void RaiseBudget(TrnUpdateState& update, u32 minimum) { update.frameBudget = std::max(update.frameBudget, minimum); }

// ---- Adding tasks ----

// A generation consists of all tasks that one change requires, such as a movement of the camera. Generations are run
// one after the other. Their results are only shown when the whole generation is finished, so that neighbouring chunks
// always fit together.
void BeginGeneration(TrnTerrain& terrain) { ++terrain.update.newGeneration; }

void QueueTasks(TrnTerrain& terrain, TrnChunk& chunk, std::initializer_list<TrnTaskKind> kinds) {
    for (TrnTaskKind kind : kinds)
        if (!chunk.queued[kind]) {
            chunk.queued.set(kind);
            terrain.update.tasks.Add({kind, terrain.update.newGeneration, chunk.position});
        }
}

// Queues a chunk's mesh to be rebuilt in the current generation. Only tasks may call this.
void QueueMesh(TrnTerrain& terrain, TrnChunk& chunk) {
    TrnUpdateState& update = terrain.update;
    if (chunk.isMeshQueued)
        return;
    chunk.isMeshQueued = true;
    if (update.queuedMeshes.empty())
        update.tasks.Add({TRN_TASK_DECIMATE, *update.currentGeneration, {}});
    update.queuedMeshes.push_back(chunk.position);
}

// Sets the detail that the chunk's distance to the camera requires.
void TrnChunkEvaluate(const TrnTerrain& terrain, TrnChunk& chunk) {
    // A chunk exactly at a limit gets the lower detail. The tolerance is about a ten-thousandth of a chunk: more than
    // any rounding error.
    constexpr f32 tolerance = 0.3071f;
    const Vec2 middle = terrain.map.ToWorld((f32(chunk.position.column) + 0.5f) * TRN_CHUNK_CELLS,
                                            (f32(chunk.position.row) + 0.5f) * TRN_CHUNK_CELLS);
    const Vec3& camera = *terrain.update.camera;
    const f32 distance = std::max(std::fabs(camera.x - middle.x), std::fabs(camera.y - middle.y)) - TRN_CHUNK / 2;
    const f32 nearDistance = (terrain.detail < ATLAS_DETAIL ? TRN_CHUNK / 2 : TRN_CHUNK) - tolerance;
    // Level 0 ends at `nearDistance`, and each further level after another chunk.
    chunk.level =
        u32(std::clamp(std::ceil((distance / s_lodFactor - nearDistance) / TRN_CHUNK), 0.f, TRN_LEVEL_COUNT - 1.f));
    chunk.isFullMesh = chunk.level == 0;
    chunk.isHighDetail = chunk.isFullMesh && terrain.detail >= ATLAS_DETAIL;
}

// Updates the detail of all chunks after the camera has moved, and queues what has to be built again.
void ReevaluateRegion(TrnTerrain& terrain) {
    terrain.update.hasMoved = false;
    ForEachChunk(terrain, [&](TrnChunk& chunk) {
        if (!chunk.roughness)                     // new chunks are evaluated by BuildStep
            return;
        const u32 previousLevel = chunk.level;
        const bool wasHighDetail = chunk.isHighDetail;
        TrnChunkEvaluate(terrain, chunk);
        if (chunk.isHighDetail != wasHighDetail)
            QueueTasks(terrain, chunk, {TRN_TASK_BUILD});
        if (chunk.level != previousLevel)
            QueueTasks(terrain, chunk, {TRN_TASK_TEXTURE});
        QueueTasks(terrain, chunk, {TRN_TASK_PREDECIMATE});
    });
}

// Removes the chunks outside the region, and creates those that are missing in it.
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
        chunk.reset(new TrnChunk{.position = {column, row}});
        QueueTasks(terrain, *chunk, {TRN_TASK_BUILD, TRN_TASK_PREDECIMATE, TRN_TASK_TEXTURE});
    });
}

// Centres the region on the camera.
void MoveRegion(TrnTerrain& terrain) {
    constexpr u32 maxRadius = 12;                 // limited by the map's visibility grid
    TrnUpdateState& update = terrain.update;
    const s32 radius = s32(std::min(update.viewRadius * s_regionScale, maxRadius));
    const s32 column = update.cameraHalfChunk.x >> 1, row = update.cameraHalfChunk.y >> 1;
    const TrnRange chunks = terrain.map.Chunks();
    const auto clampTo = [](s32 value, u32 maximum) { return u32(std::clamp(value, 0, s32(maximum))); };
    BeginGeneration(terrain);
    SetRegion(terrain, {clampTo(column - radius, chunks.c1), clampTo(row - radius, chunks.r1),
                        clampTo(column + radius + 1, chunks.c1), clampTo(row + radius + 1, chunks.r1)});
    update.hasMoved = true;
}

void QueueRefresh(TrnTerrain& terrain, std::initializer_list<TrnTaskKind> kinds) {
    BeginGeneration(terrain);
    ForEachChunk(terrain, [&](TrnChunk& chunk) { QueueTasks(terrain, chunk, kinds); });
}

// ---- Running tasks. These functions return false if the budget is spent before the task is finished. ----

// Builds the vertices of a chunk. The first time, also computes its roughness.
bool BuildStep(TrnTerrain& terrain, TrnChunk& chunk, TrnBudget& budget) {
    constexpr u32 standardCost = 220, highDetailCost = 1130, roughnessCost = 870;
    const bool isFirstTime = !chunk.roughness;
    if (isFirstTime)
        TrnChunkEvaluate(terrain, chunk);
    if (!budget.Spend((chunk.isHighDetail ? highDetailCost : standardCost) + (isFirstTime ? roughnessCost : 0)))
        return false;
    if (isFirstTime)
        chunk.roughness = TrnComputeRoughness(terrain.map, chunk.position);
    if (chunk.isHighDetail)
        chunk.newGeoset = {TrnBuildHighDetail(terrain.map, terrain.texturing.GetAtlas(), chunk.position), true};
    else
        chunk.newGeoset = {TrnBuildStandard(terrain.map, chunk.position), false};
    return true;
}

// Chooses how fine the mesh has to be. If that has changed, the mesh is queued.
bool PredecimateStep(TrnTerrain& terrain, TrnChunk& chunk, TrnBudget& budget) {
    constexpr u32 cost = 45;
    if (!budget.Spend(cost))
        return false;
    TrnSplits splits;
    if (chunk.isFullMesh)
        splits.set();
    else
        splits = TrnChunkRefine(terrain.map, chunk.position, *chunk.roughness, *terrain.update.camera, s_lodFactor);
    if (chunk.splits != splits || !chunk.mesh) {
        chunk.splits = splits;
        QueueMesh(terrain, chunk);
    }
    return true;
}

// Returns the vertices that the neighbours of a chunk require on the common borders.
TrnBorders GetNeighbourBorders(const TrnTerrain& terrain, const TrnChunk& chunk) {
    TrnBorders borders{};
    for (u32 side = 0; side < TRN_SIDE_COUNT; ++side)
        if (const TrnChunk* neighbour = FindNeighbour(terrain, chunk, side); neighbour && neighbour->mesh)
            borders[side] = neighbour->mesh->Borders()[TrnOppositeSide(side)];
    return borders;
}

// Rebuilds the queued meshes. If the borders of a mesh change, the neighbours have to be rebuilt, too.
bool DecimateStep(TrnTerrain& terrain, TrnBudget& budget) {
    constexpr u32 minCost = 300, splitCost = 7, maxCost = 2000;
    for (auto& queued = terrain.update.queuedMeshes; !queued.empty(); queued.pop_front()) {
        TrnChunk* chunk = terrain.Find(queued.front().column, queued.front().row);
        if (!chunk || !chunk->isMeshQueued)       // the chunk that was queued has left the region
            continue;
        if (!budget.Spend(std::min(minCost + splitCost * u32(chunk->splits.count()), maxCost)))
            return false;
        const std::optional<TrnMesh> previousMesh = chunk->mesh;
        chunk->mesh = TrnMesh(chunk->splits, GetNeighbourBorders(terrain, *chunk));
        chunk->isMeshQueued = false;

        // Queue the neighbours whose common border has changed.
        for (u32 side = 0; side < TRN_SIDE_COUNT; ++side) {
            if (previousMesh && previousMesh->Borders()[side] == chunk->mesh->Borders()[side])
                continue;
            if (TrnChunk* neighbour = FindNeighbour(terrain, *chunk, side); neighbour && neighbour->mesh)
                QueueMesh(terrain, *neighbour);
        }
    }
    return true;
}

// Returns false if the budget is spent before the task is finished.
bool RunTask(TrnTerrain& terrain, const TrnTask& task, TrnBudget& budget) {
    if (task.kind == TRN_TASK_DECIMATE)           // has no chunk
        return DecimateStep(terrain, budget);
    TrnChunk& chunk = *terrain.Find(task.chunk.column, task.chunk.row);
    bool isFinished = false;
    switch (task.kind) {
    case TRN_TASK_BUILD:
        isFinished = BuildStep(terrain, chunk, budget);
        break;
    case TRN_TASK_PREDECIMATE:
        isFinished = PredecimateStep(terrain, chunk, budget);
        break;
    case TRN_TASK_TEXTURE:                        // clears its queued flag itself, as soon as it begins
        return TrnTextureStep(terrain, chunk, budget);
    case TRN_TASK_DECIMATE:
    case TRN_TASK_KIND_COUNT:
        break;
    }
    chunk.queued[task.kind] = !isFinished;
    return isFinished;
}

// The path texture covers the whole map. The centre of each texel is at the first vertex of a cell.
void PlacePathTexture(const TrnTerrain& terrain, const TrnChunk& chunk) {
    constexpr f32 halfCell = 0.5f / TRN_CHUNK_CELLS;
    const TrnRange chunks = terrain.map.Chunks();
    const GrTransScope texture(GR_TRANS_TEXTURE);
    GrTransScaleVec(GR_TRANS_TEXTURE, {1 / f32(chunks.c1), 1 / f32(chunks.r1), 1});
    GrTransTranslate(GR_TRANS_TEXTURE, {f32(chunk.position.column) - halfCell, f32(chunk.position.row) - halfCell, 0});
    GrModelSetTexTransform(chunk.model.handle.get(), 0);
}

// Shows the chunk's current mesh. Geosets with high detail have their triangles already.
void UpdateShownMesh(TrnChunk& chunk) {
    if (chunk.model.isHighDetail) {
        chunk.shownMesh = TrnMesh::Full();
    } else if (chunk.shownMesh != chunk.mesh) {
        chunk.shownMesh = chunk.mesh;
        std::vector<u16> indices = chunk.mesh->BuildIndices();
        GrGeosetSetIndices(chunk.geoset.get(), u32(indices.size()), indices.data(), std::ranges::max(indices) + 1u,
                           false);
    }
}

// Moves the new geoset and the new material into the chunk's model, if they have the same level of detail as the model.
static void UpdateModelParts(const TrnTerrain& terrain, TrnChunk& chunk) {
    auto& geoset = chunk.newGeoset;
    auto& material = chunk.newMaterial;
    const HGrModel model = chunk.model.handle.get();
    const auto fitsModel = [&](const auto& part) {
        return part.handle && part.isHighDetail == chunk.model.isHighDetail;
    };
    if (fitsModel(geoset)) {
        chunk.geoset = std::move(geoset.handle);
        chunk.shownMesh.reset();
        GrModelSetPartGeoset(model, 0, chunk.geoset.get());
    }
    if (fitsModel(material)) {
        GrModelSetMaterial(model, material.handle.get());         // the model keeps its own reference
        material.handle.reset();
        if (terrain.texturing.pathTexture)
            PlacePathTexture(terrain, chunk);
    }
    UpdateShownMesh(chunk);
}

// Shows what has been built for the chunk. If a new geoset and a new material are both ready and have the same detail,
// they become a new model. Otherwise, each of them goes into the current model if the detail matches, or waits for the
// other one.
void TrnChunkInstallModel(const TrnTerrain& terrain, TrnChunk& chunk) {
    const auto& geoset = chunk.newGeoset;
    const auto& material = chunk.newMaterial;
    if (!chunk.mesh)
        return;
    const bool isNewModelReady = geoset.handle && material.handle && geoset.isHighDetail == material.isHighDetail;
    if (isNewModelReady)
        chunk.model = {GrPlainModel(geoset.handle.get(), material.handle.get(), GR_LAYER_TERRAIN), geoset.isHighDetail};
    if (chunk.model.handle)
        UpdateModelParts(terrain, chunk);         // also for a new model, so that its parts don't count as new any more
}

// Shows what the current generation of tasks has built, and begins the next generation. Returns the first task of the
// new generation, or nothing if there are no more tasks.
std::optional<TrnTask> BeginNextGeneration(TrnTerrain& terrain) {
    TrnUpdateState& update = terrain.update;
    const bool hasBuilt = update.currentGeneration.has_value();
    update.currentGeneration.reset();
    if (hasBuilt)
        ForEachChunk(terrain, [&](TrnChunk& chunk) { TrnChunkInstallModel(terrain, chunk); });
    if (update.hasMoved)
        ReevaluateRegion(terrain);
    const std::optional<TrnTask> task = update.tasks.Next();
    if (task)
        update.currentGeneration = task->generation;
    return task;
}

// Runs queued tasks until the budget is spent, one generation after the other. The budget is in thousands of units.
void RunTasks(TrnTerrain& terrain, u32 thousands) {
    TrnUpdateState& update = terrain.update;
    TrnBudget budget(u64(thousands) * 1000);
    for (;;) {
        std::optional<TrnTask> task = update.tasks.Next();
        const bool isGenerationFinished = !task || task->generation != update.currentGeneration;
        if (isGenerationFinished)
            task = BeginNextGeneration(terrain);
        if (!task || !RunTask(terrain, *task, budget))
            return;
        update.tasks.Pop(task->kind);
    }
}

// Runs the queued tasks immediately, with the same large budget as after a jump.
void FinishTasks(TrnTerrain& terrain) {
    if (terrain.update.isEnabled)
        RunTasks(terrain, TrnUpdateState::JUMP_BUDGET);
}

// Returns true if one of the four chunks nearest to the camera doesn't show its high detail yet.
bool IsNearDetailMissing(const TrnTerrain& terrain) {
    const Vec2i halfChunk = terrain.update.cameraHalfChunk;
    for (s32 dy : {-1, 1})
        for (s32 dx : {-1, 1}) {
            const TrnChunk* chunk = terrain.Find(u32((halfChunk.x + dx) >> 1), u32((halfChunk.y + dy) >> 1));
            if (chunk && chunk->isHighDetail && !chunk->model.isHighDetail)
                return true;
        }
    return false;
}

// Refreshes the chunks if texture files have arrived. While others are still missing, this waits until there is nothing
// else to do, so that many files are shown in one go. When the last one has arrived, the refresh begins immediately and
// has a larger budget, because the player has waited long enough.
void ShowArrivedTextures(TrnTerrain& terrain) {
    constexpr u32 finishTexturesBudget = 30;
    TrnUpdateState& update = terrain.update;
    const bool isIdle = !update.tasks.Next();
    if (isIdle)
        update.isFinishingTextures = false;
    std::optional<TrnAtlas>& atlas = terrain.texturing.atlas;
    const bool canRefresh = atlas && (isIdle || atlas->IsComplete());
    if (canRefresh) {
        const bool hasChanged = atlas->TakeChange();            // only reported once
        if (hasChanged) {
            QueueRefresh(terrain, {TRN_TASK_TEXTURE});
            update.isFinishingTextures = atlas->IsComplete();
        }
    }
    if (update.isFinishingTextures)
        RaiseBudget(update, finishTexturesBudget);
}

} // namespace

// Moves the chunks with the camera, and spends this frame's budget on them.
void TrnUpdateView(TrnTerrain& terrain, const Vec3& camera) {
    constexpr f32 halfChunkSize = TRN_CHUNK / 2, maxDistance = 1e8f;
    constexpr u32 nearDetailBudget = 10;
    TrnUpdateState& update = terrain.update;
    if (!(Vec3Length(camera) < maxDistance))
        return;
    const std::optional<Vec3> previousCamera = std::exchange(update.camera, camera);
    constexpr f32 cellsPerHalfChunk = TRN_CHUNK_CELLS / 2;
    const Vec2 position = terrain.map.ToGrid({camera.x, camera.y}) * (1 / cellsPerHalfChunk);
    const Vec2i halfChunk = {s32(std::floor(position.x)), s32(std::floor(position.y))};
    const bool hasLeftHalfChunk = !previousCamera || update.cameraHalfChunk != halfChunk;
    update.cameraHalfChunk = halfChunk;
    if (hasLeftHalfChunk)
        MoveRegion(terrain);

    // After a jump, complete the new surroundings in the same frame.
    const bool hasJumped =
        !previousCamera || Vec2Length({camera.x - previousCamera->x, camera.y - previousCamera->y}) > halfChunkSize;
    if (hasJumped)
        RaiseBudget(update, TrnUpdateState::JUMP_BUDGET);
    else if (IsNearDetailMissing(terrain))
        RaiseBudget(update, nearDetailBudget);

    ShowArrivedTextures(terrain);

    if (update.isEnabled) {
        const u32 budget = std::max(update.frameBudget, update.modeBudget);
        update.frameBudget = TrnUpdateState::MIN_BUDGET;
        RunTasks(terrain, budget);
    }
}

const TrnMesh* TrnFindChunkMesh(TrnTerrain& terrain, u32 column, u32 row) {
    const TrnChunk* chunk = terrain.Find(column, row);
    if (!chunk)
        return nullptr;
    while (!chunk->mesh)
        RunTasks(terrain, terrain.update.frameBudget);
    return chunk->shownMesh ? &*chunk->shownMesh : &*chunk->mesh;
}

// Adds the models of the chunks that are visible directly or in reflections (`set`, see MapGetVisibilityBits).
void TrnCollectModels(TrnTerrain& terrain, u32 set, std::vector<HGrModel>& models) {
    constexpr u32 chunkLevel = 4;                 // where each bit is a chunk
    const MapVisibilityBits visibleChunks = MapGetVisibilityBits(set, chunkLevel);
    ForEachChunk(terrain, [&](TrnChunk& chunk) {
        if (!chunk.model.handle || !visibleChunks.Test(s32(chunk.position.column), s32(chunk.position.row)))
            return;
        models.push_back(chunk.model.handle.get());
        if (terrain.showsBorders && !chunk.border)
            chunk.border = TrnChunkBorderOverlay(terrain.map, chunk.position);
        if (chunk.border)
            models.push_back(chunk.border.get());
    });
}

void TrnToggleChunkBorders(TrnTerrain& terrain) {
    terrain.showsBorders = !terrain.showsBorders;
    ForEachChunk(terrain, [](TrnChunk& chunk) { chunk.border.reset(); });
}

void TrnSetPathTexture(TrnTerrain& terrain, HGrTexture texture) {
    FinishTasks(terrain);
    terrain.texturing.pathTexture.reset(texture ? HandleDuplicate(texture) : nullptr);
    QueueRefresh(terrain, {TRN_TASK_TEXTURE});
    FinishTasks(terrain);
}

void TrnSetUpdatesEnabled(TrnTerrain& terrain, bool isEnabled) { terrain.update.isEnabled = isEnabled; }

void TrnSetUpdateMode(TrnTerrain& terrain, u32 mode) {
    constexpr u32 budgets[] = {TrnUpdateState::MIN_BUDGET, 5000, 5'000'000};
    ASSERT(mode < std::size(budgets));
    terrain.update.modeBudget = budgets[mode];
}

void TrnSetRegionScale(u32 scale) { s_regionScale = std::max(scale, 1u); }

void TrnLodSetFactor(TrnTerrain* terrain, f32 factor) {
    s_lodFactor = std::max(factor, 0.1f);
    if (!terrain || !terrain->update.camera)
        return;
    MoveRegion(*terrain);
    FinishTasks(*terrain);
}

void TrnPrefsSet(u32 pref, u32 value) {
    if (pref == TRN_PREF_REFLECTIONS)
        s_reflections = std::min(value, MAX_REFLECTIONS);
    else if (pref == TRN_PREF_DETAIL)
        s_detail = std::min(value, MAX_DETAIL);
}

u32 TrnPrefsGet(u32 pref) {
    ASSERT(pref == TRN_PREF_REFLECTIONS || pref == TRN_PREF_DETAIL);
    return pref == TRN_PREF_DETAIL ? s_detail : s_reflections;
}

void TrnPrefsApply(TrnTerrain& terrain) {
    if (terrain.detail == s_detail)
        return;
    terrain.detail = s_detail;
    if (!terrain.update.camera)
        return;
    SetRegion(terrain, {});                       // removes all chunks
    MoveRegion(terrain);
    FinishTasks(terrain);
}
