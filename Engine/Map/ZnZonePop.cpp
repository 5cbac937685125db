#include "Engine/Map/ZnInt.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Model/MdlDraw.h"

#include <array>

namespace {

constexpr u32 SURFACE_BARE = 0x2, SURFACE_SPECIAL = 0x40;
constexpr f32 DEEP = 120, ABOVE_WATER = 16;
constexpr f32 WIDEST_SHADED = 76.8f;              // larger plants rise out of the shadow on the ground

// Where the plants of a cell may stand, as parts of its width
constexpr Vec2 SLOTS[ZN_SLOTS] = {{0.6f, 0.8f}, {0.8f, 0.2f}, {0.4f, 0.4f}, {0, 0.6f}, {0.2f, 0}};
constexpr f32 SLOT_WIDTH = 0.4f;

// Smooth noise from a table that repeats every 16 units
f32 Noise(f32 x, f32 y) {
    static const auto table = [] {
        std::array<f32, 256> values;
        CRandomLcg random(1);
        for (f32& value : values)
            value = random.NextFloat();
        return values;
    }();
    const f32 column = std::floor(x), row = std::floor(y), s = x - column, t = y - row;
    const auto at = [&](s32 dx, s32 dy) {
        return table[u32(s32(column) + dx) % 16 + 16 * (u32(s32(row) + dy) % 16)];
    };
    return std::lerp(std::lerp(at(0, 0), at(1, 0), s), std::lerp(at(0, 1), at(1, 1), s), t);
}

f32 SampleNoise(u8 kind, s32 x, s32 y, CRandomLcg& random) {
    const auto n = [&](f32 scale) { return Noise(f32(x) * scale, f32(y) * scale); };
    switch (kind) {
    case ZN_NOISE_LIGHT: return n(0.5f) + n(0.125f);
    case ZN_NOISE_MEDIUM: return 2 * n(0.5f);
    case ZN_NOISE_HEAVY: return 2.5f * n(0.5f);
    case ZN_NOISE_CROP: return 1;
    default: return random.NextFloat();
    }
}

bool AcceptsSurface(u32 surface, u32 flags) {
    return !(surface & SURFACE_BARE && !(flags & ZN_ALSO_BARE)) &&
        !(flags & ZN_ONLY_SPECIAL && !(surface & SURFACE_SPECIAL));
}
bool AcceptsHeight(f32 ground, f32 water, u32 flags) {
    if (flags & ZN_ANY_WATER)
        return true;
    return flags & ZN_DEEP_WATER                   ? ground >= water + DEEP
           : flags & (ZN_FLOATS | ZN_ONLY_WATER) ? ground >= water
                                                   : ground <= water - ABOVE_WATER;
}

// Whether the ground under the plant suits it
bool AcceptsGround(TrnTerrain& terrain, const Rect& map, const Vec2& p, f32 radius, f32 water, u32 flags) {
    constexpr f32 FLAT = 2.9929001f, steep = 0.332929f;         // squared tangents of 60 and 30 degrees
    if (p.x < map.left || p.y < map.top || p.x >= map.right || p.y >= map.bottom)
        return false;
    // The corners of all cells that the plant touches
    const TrnCells cells = TrnQueryCells(terrain);
    const auto first = [](f32 distance) { return u32(std::max(distance / TRN_CELL, 0.0f)); };
    const auto end = [](f32 distance, u32 most) { return u32(std::ceil(std::min(distance / TRN_CELL, f32(most)))); };
    const u32 left = first(p.x - radius - map.left), right = end(p.x + radius + TRN_CELL - map.left, cells.columns);
    const u32 high = first(map.bottom - p.y - radius), low = end(map.bottom - p.y + radius + TRN_CELL, cells.rows);
    for (u32 row = high; row < low; ++row)
        for (u32 column = left; column < right; ++column)
            if (!AcceptsSurface(TrnMapSurfaceKindAt(terrain, column, row), flags) ||
                !AcceptsHeight(TrnHeightAt(terrain, column, row), water, flags))
                return false;
    if (!(flags & (ZN_ONLY_FLAT | ZN_ONLY_STEEP)))
        return true;
    const Vec3 n = TrnQueryNormalDisc(terrain, p, 0);
    const f32 flat = n.x * n.x + n.y * n.y, up = n.z * n.z;
    return flags & ZN_ONLY_FLAT ? up >= FLAT * flat : steep * flat >= up;
}

void Orient(ZnPlant& plant, u32 flags, f32 heading, const Vec3& normal) {
    plant.forward = {std::cos(heading), std::sin(heading), 0};
    plant.up = {0, 0, -1};
    if (flags & ZN_ONLY_STEEP) {
        if (Vec3 down = {normal.x, normal.y, 0}; down.Normalize())
            plant.forward = down;
        return;
    }
    if (!(flags & (ZN_TILTS | ZN_TILTS_A_LITTLE)))
        return;
    constexpr f32 aLittle = 0.35f;
    const Vec3 n = flags & ZN_TILTS ? normal : Vec3Normalize(normal * aLittle + Vec3{0, 0, aLittle - 1});
    Vec3 u = Vec3Cross(n, plant.forward);
    if (!u.Normalize())
        return;
    const Vec3 w = Vec3Cross(u, n);
    plant.forward = {w.y, u.y, n.y};              // as ModelSetPosition wants them
    plant.up = {w.z, u.z, n.z};
}

s32 Half(s32 value) { return value >> 1; }        // also towards smaller numbers below 0

// Larger plants stand in the cells of all coarser grids that hold this one, and some reach in from beside them: one in
// slot 0 from below, one in slot 1 from the left.
bool KeepsClear(Zones& zones, u32 level, s32 column, s32 row, const Vec2& p, f32 radius) {
    const auto isClear = [&](const ZnPlant& other) {
        const f32 room = radius + other.layer->radiusForSmaller;
        return Vec2LengthSq(p - Vec2{other.position.x, other.position.y}) >= room * room;
    };
    for (u32 coarser = level + 1; coarser < ZN_LEVELS; ++coarser) {
        const bool isRight = column & 1, isUpper = row & 1;
        column = Half(column);
        row = Half(row);
        ZnLevel& grid = zones.levels[coarser];
        if (const ZnCell* cell = grid.Find(column, row); cell && !std::ranges::all_of(cell->plants, isClear))
            return false;
        if (isUpper)
            continue;
        const ZnCell* beside = isRight ? grid.Find(column, row - 1) : grid.Find(column - 1, row);
        if (const u32 slot = isRight ? 0 : 1; beside && beside->slots >> slot & 1)
            if (!isClear(beside->plants[slot && beside->slots & 1]))
                return false;
    }
    return true;
}

} // namespace

void Zones::FillCell(TrnTerrain& terrain, u32 level, s32 column, s32 row, bool withModels) {
    const f32 width = TRN_CELL * f32(1 << level);
    const Vec2 corner = {f32(column) * width, f32(row) * width};
    std::vector<Zone*> around;
    partition.QueryCells(partition.GetCellRange({corner.x, corner.y, corner.x + width, corner.y + width}));
    partition.GatherObjects(around);
    // The cells of their cover; ground cover has four cells to one.
    const s32 size = level ? 1 << (level - 1) : 1;
    const s32 coverColumn = level ? column * size : Half(column), coverRow = level ? row * size : Half(row);
    const ZnCellRange range = {coverColumn, coverRow, coverColumn + size, coverRow + size};

    ZnCell cell;
    for (const Zone* zone : around) {
        const Zone::Cover cover = zone->definition ? zone->Classify(range) : Zone::OUTSIDE;
        if (cover == Zone::OUTSIDE)
            continue;
        for (const ZnLayer& layer : *zone->definition) {
            if (layer.level != level || layer.models.empty())
                continue;
            // The same for each visit
            CRandomLcg random(zone->seed ^ ((((u32(column) << 4 ^ u32(row)) << 8) ^ level) << 12));
            const f32 jitter = SLOT_WIDTH * width - 2 * layer.radius;
            for (u32 slot = 0; slot < ZN_SLOTS; ++slot) {
                if (cell.slots >> slot & 1)
                    continue;
                const f32 noise = SampleNoise(layer.noise, zone->seed ^ column, zone->seed ^ row, random);
                if (noise > 1 || !(random.NextFloat() <= noise * layer.density))
                    continue;
                const bool isCrop = layer.noise == ZN_NOISE_CROP;
                const f32 dx = layer.radius + (isCrop ? 1 : random.NextFloat()) * jitter;
                const f32 dy = layer.radius + (isCrop ? 1 : random.NextFloat()) * jitter;
                const Vec2 p = corner + SLOTS[slot] * width + Vec2{dx, dy};
                if ((cover != Zone::INSIDE && !zone->ContainsCircle(p, layer.radius)) ||
                    !KeepsClear(*this, level, column, row, p, layer.radius))
                    continue;
                const f32 choice = random.NextFloat();
                u32 index = 0;
                while (index + 1 < layer.models.size() && !(choice <= layer.models[index].weight))
                    ++index;
                const ZnModel& model = layer.models[index];
                if (!AcceptsGround(terrain, mapRect, p, layer.radius, zone->waterLevel, model.flags))
                    continue;

                ZnPlant& plant = cell.plants.emplace_back(ZnPlant{&layer, u8(index), {p.x, p.y, zone->waterLevel}, {},
                                                                  {}});
                cell.slots |= 1u << slot;
                if (!(model.flags & ZN_FLOATS))
                    TrnQueryAltitude(terrain, p, 0, &plant.position.z);
                plant.isUnderWater = plant.position.z > zone->waterLevel;
                Orient(plant, model.flags, random.NextFloat() * TURN, TrnQueryNormalDisc(terrain, p, 0));
                if (level == 0)
                    continue;
                if (layer.scaleSpread > 0) {
                    constexpr f32 steps = 250;
                    const f32 t = random.NextFloat() * (model.flags & ZN_ONLY_SMALLER ? 1 : 2);
                    plant.scale = std::round(((t - 1) * layer.scaleSpread + 1) * steps) / steps;
                }
                if (!withModels)
                    continue;
                const bool isShaded = layer.radius <= WIDEST_SHADED && TrnQueryLightOpaque(terrain, p);
                plant.handle.reset(
                    ModelCreate(model.name.c_str(), plant.position, isShaded ? u32(MODEL_PLAIN_LIGHT) : 0));
                const HModel handle = plant.handle.get();
                ModelSetLayer(handle, GR_LAYER_GROUND_COVER);
                ModelSetPosition(handle, plant.position, plant.forward, plant.up);
                if (plant.scale != 1)
                    ModelSetScale(handle, plant.scale);
                SetImpostorDistance(plant);
                plant.alpha = AlphaAt(layer, Vec2Length(p - Vec2{eye.x, eye.y}));
                ModelSetAlpha(handle, MathRoundU(plant.alpha * 255));
            }
        }
    }
    if (!cell.plants.empty())
        levels[level].cells.emplace(std::pair(column, row), std::move(cell));
}
