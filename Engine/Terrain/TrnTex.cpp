#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Engine/Terrain/TrnInt.h"

namespace {

using Work = TrnTexturing::Work;

// For each level: how many rows of cells a step processes, and what it costs.
constexpr struct {
    u32 lightRows, lightCost, compressCost, composeRows, finishCost;
} STEPS[TRN_LEVEL_COUNT] = {
    {16, 1000, 1000, 1, 1300}, {32, 1000, 601, 4, 900}, {32, 210, 151, 16, 90}, {32, 125, 38, 32, 50}};
constexpr u32 SHADOW_COST = 300, COMPOSE_COST = 1000, MIPS_COST = 265, HIGH_DETAIL_FINISH_COST = 500;

// Returns the cost of the next step of a texture task.
u32 GetStepCost(const Work& work) {
    const auto& step = STEPS[work.level];
    switch (work.stage) {
    case Work::SHADOW:
        return SHADOW_COST;
    case Work::LIGHT:
        return step.lightCost;
    case Work::COMPRESS:
        return step.compressCost;
    case Work::COMPOSE:
        return COMPOSE_COST;
    case Work::MIPS:
        return MIPS_COST;
    case Work::FINISH:
        return work.isHighDetail ? HIGH_DETAIL_FINISH_COST : step.finishCost;
    }
    return 0;
}

HandlePtr<HGrTexture> CreateTexture(TrnImage image, ImgFormat format, u32 side) {
    return HandlePtr<HGrTexture>(GrTextureCreate(image.release(), format, {side, side}, MathHighBit(side) + 1,
                                                 GR_TEX_FIXED_DETAIL | GR_TEX_TAKE_PIXELS));
}

// Creates the chunk's new material from the finished images. With high detail, its colours come from the atlas.
void CreateMaterial(TrnTerrain& terrain, TrnChunk& chunk, Work& work) {
    chunk.light = CreateTexture(std::move(work.lightImage), IMG_DXT5, TRN_LIGHT_TEXTURE_SIDE >> work.level);
    chunk.lightLevel = work.level;
    HandlePtr<HGrTexture> colorTexture;
    if (!work.isHighDetail)
        colorTexture = CreateTexture(std::move(work.colorImage), IMG_DXT1, TRN_COLOR_TEXTURE_SIDE >> work.level);
    const HGrTexture colors = work.isHighDetail ? terrain.texturing.GetAtlas().GetTexture() : colorTexture.get();
    chunk.newMaterial = {TrnCreateMaterial(terrain, chunk.position, work.isHighDetail, colors, chunk.light.get()),
                         work.isHighDetail};
}

// Goes to the next rows of the chunk. Returns true after the last ones.
bool FinishRows(Work& work, u32 rows) {
    work.row = (work.row + rows) % TRN_CHUNK_CELLS;
    return work.row == 0;
}

// ---- The stages. Each function does one step, and goes to the next stage after the last step. ----

void DecodeShadows(const TrnMap& map, Work& work) {
    const std::vector<u8>& mask = map.shadows.At(work.chunk.column, work.chunk.row).mask;
    if (!mask.empty() && !TrnShadowDecode(mask, work.mask.emplace())) {
        LogPrintf(LOG_ERROR, "Shadow decompression failure");
        work.mask.reset();
    }
    const u32 lightSide = TRN_LIGHT_TEXTURE_SIDE >> work.level;
    work.light.resize(lightSide * lightSide);
    work.stage = Work::LIGHT;
}

void RenderLight(const TrnMap& map, Work& work) {
    const u32 rows = STEPS[work.level].lightRows;
    TrnLightRender(map, work.chunk, work.mask ? &*work.mask : nullptr, work.level, work.row, work.row + rows,
                   work.light);
    const bool isFinished = FinishRows(work, rows);
    if (isFinished)
        work.stage = Work::COMPRESS;
}

// With high detail, the chunk has no colour texture of its own.
void CompressLight(Work& work) {
    work.lightImage = TrnLightCompress(work.light, TRN_LIGHT_TEXTURE_SIDE >> work.level);
    work.stage = work.isHighDetail ? Work::FINISH : Work::COMPOSE;
}

void ComposeColors(TrnTerrain& terrain, Work& work) {
    if (!work.colorImage) {
        const u32 colorSide = TRN_COLOR_TEXTURE_SIDE >> work.level;
        work.cover = TrnGetChunkCover(terrain.map, work.chunk);
        work.colorImage.reset(GrImageAlloc(IMG_DXT1, {colorSide, colorSide}, 0, nullptr));
    }
    const u32 rows = STEPS[work.composedLevel].composeRows;
    TrnComposeRows(terrain.texturing.GetAtlas(), work.cover, work.composedLevel, work.row, work.row + rows,
                   work.colorImage.get()[work.composedLevel - work.level]);
    const bool isLevelFinished = FinishRows(work, rows);
    if (!isLevelFinished)
        return;
    ++work.composedLevel;
    if (work.composedLevel == TrnLayer::CELL_LEVELS)
        work.stage = Work::MIPS;
}

} // namespace

bool TrnTextureStep(TrnTerrain& terrain, TrnChunk& chunk, TrnBudget& budget) {
    TrnTexturing& texturing = terrain.texturing;
    if (!texturing.work) {
        texturing.work.reset(
            new Work{.chunk = chunk.position, .level = chunk.level, .isHighDetail = chunk.isHighDetail});
        chunk.queued.reset(TRN_TASK_TEXTURE);     // later changes need a new task
    }
    Work& work = *texturing.work;
    while (budget.Spend(GetStepCost(work))) {
        switch (work.stage) {
        case Work::SHADOW:
            DecodeShadows(terrain.map, work);
            break;
        case Work::LIGHT:
            RenderLight(terrain.map, work);
            break;
        case Work::COMPRESS:
            CompressLight(work);
            break;
        case Work::COMPOSE:
            ComposeColors(terrain, work);
            break;
        case Work::MIPS:
            TrnFinishMips(work.colorImage.get(), work.level);
            work.stage = Work::FINISH;
            break;
        case Work::FINISH:
            CreateMaterial(terrain, chunk, work);
            texturing.work.reset();
            return true;
        }
    }
    return false;
}

std::span<const u16> TrnGetLayerColors(TrnTerrain& terrain) { return terrain.texturing.GetAtlas().Colors(); }

HGrTexture TrnGetChunkTexture(const TrnTerrain& terrain, const TrnVertex& vertex, u32& level) {
    const TrnChunk* chunk = terrain.Find(vertex.column / TRN_CHUNK_CELLS, vertex.row / TRN_CHUNK_CELLS);
    level = chunk ? chunk->lightLevel : 0;
    return chunk && chunk->light ? HandleDuplicate(chunk->light.get()) : nullptr;
}

// Returns true if the point is in full shadow. The alpha value of the light texture is the darkness.
bool TrnQueryLightOpaque(const TrnTerrain& terrain, const Vec2& point) {
    constexpr u32 sampledLevel = 2;               // where a pixel covers half a cell in each direction
    const Vec2 cell = terrain.map.ToGrid(point);
    const TrnCells& cells = terrain.map.cells;
    if (!(cell.x >= 0 && cell.y >= 0 && cell.x < f32(cells.columns) && cell.y < f32(cells.rows)))
        return false;
    u32 firstLevel;                               // of the texture: that of a distant chunk lacks the largest images
    const HandlePtr<HGrTexture> light(TrnGetChunkTexture(terrain, {u32(cell.x), u32(cell.y)}, firstLevel));
    if (!light)
        return false;
    const auto toTexture = [](f32 position) { return std::fmod(position / TRN_CHUNK_CELLS, 1.0f); };
    const u32 sampledImage = sampledLevel - std::min(firstLevel, sampledLevel);
    return GrTextureSampleAlpha(light.get(), {toTexture(cell.x), toTexture(cell.y)}, sampledImage) == 255;
}
