#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Engine/Terrain/TrnInt.h"

namespace {

using Work = TrnTexturing::Work;

// By detail
constexpr struct {
    u32 lightRows, lightCost, compressCost, composeRows, finishCost;
} STEPS[TRN_DISTANCE_LEVELS] = {{16, 1000, 1000, 1, 1300}, {32, 1000, 601, 4, 900}, {32, 210, 151, 16, 90},
                                {32, 125, 38, 32, 50}};
constexpr u32 SHADOW_COST = 300, COMPOSE_COST = 1000, MIPS_COST = 265, HIGH_FINISH_COST = 500;

u32 CostOf(const Work& work) {
    const auto& steps = STEPS[work.level];
    const u32 costs[] = {SHADOW_COST,  steps.lightCost, steps.compressCost,
                         COMPOSE_COST, MIPS_COST,       work.isHigh ? HIGH_FINISH_COST : steps.finishCost};
    return costs[work.stage];
}

HandlePtr<HGrTexture> MakeTexture(TrnImage image, ImgFormat format, u32 side, u32 flags) {
    return HandlePtr<HGrTexture>(
        GrTextureCreate(image.release(), format, {side, side}, MathHighBit(side) + 1, flags | GR_TEX_TAKE_PIXELS));
}

void Finish(TrnTerrain& terrain, TrnChunk& chunk, Work& work) {
    chunk.light = MakeTexture(std::move(work.lightImage), IMG_DXT5, TRN_LIGHT_SIDE >> work.level,
                              GR_TEX_FIXED_DETAIL);
    chunk.lightLevel = work.level;
    HandlePtr<HGrTexture> picture;
    if (!work.isHigh)
        picture = MakeTexture(std::move(work.picture), IMG_DXT1, TRN_PICTURE_SIDE >> work.level, GR_TEX_FIXED_DETAIL);
    const HGrTexture colors = work.isHigh ? terrain.texturing.Atlas().Texture() : picture.get();
    chunk.newMaterial = {TrnCreateMaterial(terrain, chunk.at, work.isHigh, colors, chunk.light.get()), work.isHigh};
}

// Takes the next rows of the chunk; true when they were its last ones.
bool NextRows(Work& work, u32 rows) {
    work.row = (work.row + rows) % TRN_CHUNK_CELLS;
    return work.row == 0;
}

} // namespace

bool TrnTextureStep(TrnTerrain& terrain, TrnChunk& chunk, TrnBudget& budget) {
    TrnTexturing& texturing = terrain.texturing;
    if (!texturing.work) {
        texturing.work.reset(new Work{.chunk = chunk.at, .level = chunk.level, .isHigh = chunk.isHigh});
        chunk.queued.reset(TRN_TASK_TEXTURE);     // what changes from now on needs another task
    }
    Work& work = *texturing.work;
    const u32 lightSide = TRN_LIGHT_SIDE >> work.level, pictureSide = TRN_PICTURE_SIDE >> work.level;
    while (budget.Spend(CostOf(work))) {
        switch (work.stage) {
        case Work::SHADOW:
            if (const auto& data = terrain.map.shadows.At(chunk.at.column, chunk.at.row).mask;
                !data.empty() && !TrnShadowDecode(data, work.mask.emplace())) {
                LogPrintf(LOG_ERROR, "Shadow decompression failure");
                work.mask.reset();
            }
            work.light.resize(lightSide * lightSide);
            work.stage = Work::LIGHT;
            break;
        case Work::LIGHT:
            TrnLightRender(terrain.map, chunk.at, work.mask ? &*work.mask : nullptr, work.level, work.row,
                           work.row + STEPS[work.level].lightRows, work.light);
            if (NextRows(work, STEPS[work.level].lightRows))
                work.stage = Work::COMPRESS;
            break;
        case Work::COMPRESS:
            work.lightImage = TrnLightCompress(work.light, lightSide);
            work.stage = work.isHigh ? Work::FINISH : Work::COMPOSE;
            break;
        case Work::COMPOSE:
            if (!work.picture) {
                work.cover = TrnPrepareCorners(terrain.map, chunk.at);
                work.picture.reset(GrImageAlloc(IMG_DXT1, {pictureSide, pictureSide}, 0, nullptr));
            }
            TrnComposeRows(texturing.Atlas(), work.cover, work.detail, work.row,
                           work.row + STEPS[work.detail].composeRows, work.picture.get()[work.detail - work.level]);
            if (NextRows(work, STEPS[work.detail].composeRows) && ++work.detail == TrnLayer::LOW_LEVELS)
                work.stage = Work::MIPS;
            break;
        case Work::MIPS:
            TrnFinishMips(work.picture.get(), work.level);
            work.stage = Work::FINISH;
            break;
        case Work::FINISH:
            Finish(terrain, chunk, work);
            texturing.work.reset();
            return true;
        }
    }
    return false;
}

std::span<const u16> TrnGetLayerColors(TrnTerrain& terrain) { return terrain.texturing.Atlas().Colors(); }

HGrTexture TrnGetChunkTexture(const TrnTerrain& terrain, const TrnVertex& vertex, u32& level) {
    const TrnChunk* chunk = terrain.Find(vertex.column / TRN_CHUNK_CELLS, vertex.row / TRN_CHUNK_CELLS);
    level = chunk ? chunk->lightLevel : 0;
    return chunk && chunk->light ? HandleDuplicate(chunk->light.get()) : nullptr;
}

bool TrnQueryLightOpaque(const TrnTerrain& terrain, const Vec2& point) {
    constexpr u32 sampledDetail = 2;
    const Vec2 at = terrain.map.ToGrid(point);
    if (!(at.x >= 0 && at.y >= 0 && at.x < f32(terrain.map.cells.columns) && at.y < f32(terrain.map.cells.rows)))
        return false;
    u32 level;
    const HandlePtr<HGrTexture> light(TrnGetChunkTexture(terrain, {u32(at.x), u32(at.y)}, level));
    const auto within = [](f32 cells) { return std::fmod(cells / TRN_CHUNK_CELLS, 1.0f); };
    return light && GrTextureSampleAlpha(light.get(), {within(at.x), within(at.y)},
                                         sampledDetail - std::min(level, sampledDetail)) == 255;
}
