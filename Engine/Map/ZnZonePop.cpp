#include "Engine/Map/ZnInt.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Model/MdlDraw.h"

#include <array>

namespace {

constexpr u32 SURFACE_BARE = 0x2, SURFACE_SPECIAL = 0x40;
constexpr f32 MIN_DEPTH = 120;                    // for plants in deep water
constexpr f32 MIN_HEIGHT = 16;                    // above the water, for plants on land
constexpr f32 MAX_SHADED_RADIUS = 76.8f;          // larger plants are taller than the shadow on the ground

// Positions of the slots in a cell, relative to its width.
constexpr Vec2 SLOTS[ZN_SLOT_COUNT] = {{0.6f, 0.8f}, {0.8f, 0.2f}, {0.4f, 0.4f}, {0, 0.6f}, {0.2f, 0}};
constexpr f32 SLOT_WIDTH = 0.4f;

// Returns smooth noise, which repeats every 16 units.
f32 Noise(f32 x, f32 y) {
    static const auto table = [] {
        std::array<f32, 256> values;
        CRandomLcg random(1);
        for (f32& value : values)
            value = random.NextFloat();
        return values;
    }();
    const f32 column = std::floor(x), row = std::floor(y);
    const f32 fractionX = x - column, fractionY = y - row;
    const auto getValue = [&](s32 dx, s32 dy) {
        return table[u32(s32(column) + dx) % 16 + 16 * (u32(s32(row) + dy) % 16)];
    };
    return std::lerp(std::lerp(getValue(0, 0), getValue(1, 0), fractionX),
                     std::lerp(getValue(0, 1), getValue(1, 1), fractionX), fractionY);
}

// Returns how densely plants grow in a cell. Layers without noise get a random value.
f32 SampleNoise(u8 kind, s32 x, s32 y, CRandomLcg& random) {
    const auto getNoise = [&](f32 scale) { return Noise(f32(x) * scale, f32(y) * scale); };
    switch (kind) {
    case ZN_NOISE_LIGHT: return getNoise(0.5f) + getNoise(0.125f);
    case ZN_NOISE_MEDIUM: return 2 * getNoise(0.5f);
    case ZN_NOISE_HEAVY: return 2.5f * getNoise(0.5f);
    case ZN_NOISE_CROP: return 1;
    default: return random.NextFloat();
    }
}

bool AcceptsSurface(u32 surfaceFlags, u32 flags) {
    if (surfaceFlags & SURFACE_BARE && !(flags & ZN_ALSO_BARE))
        return false;
    return surfaceFlags & SURFACE_SPECIAL || !(flags & ZN_ONLY_SPECIAL);
}

// `ground` and `water` are z values: the smaller, the higher.
bool AcceptsHeight(f32 ground, f32 water, u32 flags) {
    if (flags & ZN_ANY_WATER)
        return true;
    if (flags & ZN_DEEP_WATER)
        return ground >= water + MIN_DEPTH;
    if (flags & (ZN_FLOATS | ZN_ONLY_WATER))
        return ground >= water;
    return ground <= water - MIN_HEIGHT;
}

// Expects ZN_ONLY_FLAT or ZN_ONLY_STEEP. Flat means up to 30 degrees, and steep means at least 60 degrees.
bool AcceptsSlope(const Vec3& normal, u32 flags) {
    // The ratio of the normal's squared vertical part to its squared horizontal part, at these two slopes
    constexpr f32 ratioAt30Degrees = 2.9929001f, ratioAt60Degrees = 0.332929f;
    const f32 horizontalSq = normal.x * normal.x + normal.y * normal.y, verticalSq = normal.z * normal.z;
    if (flags & ZN_ONLY_FLAT)
        return verticalSq >= ratioAt30Degrees * horizontalSq;
    return ratioAt60Degrees * horizontalSq >= verticalSq;
}

// Returns the vertices at the corners of all cells that a disc touches, without the terrain's last column and row of
// vertices: these are copies of the previous ones.
TrnRange GetTouchedVertices(const TrnTerrain& terrain, const Rect& map, const Vec2& centre, f32 radius) {
    const TrnCells cells = TrnQueryCells(terrain);
    const auto getFirst = [](f32 distance) { return u32(std::max(distance / TRN_CELL, 0.0f)); };
    const auto getEnd = [](f32 distance, u32 count) {
        return u32(std::ceil(std::min(distance / TRN_CELL, f32(count))));
    };
    // Add one cell to include the vertices on the far sides of the last cells.
    return {.c0 = getFirst(centre.x - radius - map.left),
            .r0 = getFirst(map.bottom - centre.y - radius),
            .c1 = getEnd(centre.x + radius + TRN_CELL - map.left, cells.columns),
            .r1 = getEnd(map.bottom - centre.y + radius + TRN_CELL, cells.rows)};
}

// Returns true if a plant with these flags can grow on the ground below a disc.
bool AcceptsGround(TrnTerrain& terrain, const Rect& map, const Vec2& centre, f32 radius, f32 water, u32 flags) {
    if (!map.Contains(centre))
        return false;
    const TrnRange vertices = GetTouchedVertices(terrain, map, centre, radius);
    for (u32 row = vertices.r0; row < vertices.r1; ++row)
        for (u32 column = vertices.c0; column < vertices.c1; ++column) {
            if (!AcceptsSurface(TrnMapSurfaceKindAt(terrain, column, row), flags))
                return false;
            if (!AcceptsHeight(TrnHeightAt(terrain, column, row), water, flags))
                return false;
        }
    // Only the slope at the centre counts, because that is where the plant stands.
    const bool acceptsAnySlope = !(flags & (ZN_ONLY_FLAT | ZN_ONLY_STEEP));
    return acceptsAnySlope || AcceptsSlope(TrnQueryNormalDisc(terrain, centre, 0), flags);
}

struct Rotation { Vec3 rows[3]; };

// Returns the inverse of a rotation, which is its transpose.
Rotation GetInverse(const Rotation& rotation) {
    const auto& [a, b, c] = rotation.rows;
    return {{{a.x, b.x, c.x}, {a.y, b.y, c.y}, {a.z, b.z, c.z}}};
}

// Gives a tilted plant this rotation. ModelSetPosition stores `forward` and `up` as rows of the model's matrix instead
// of columns. This makes no difference for upright plants, but tilted ones would lean the wrong way. So they are given
// the rows of the inverse rotation.
void SetTiltedRotation(ZnPlant& plant, const Rotation& rotation) {
    const Rotation inverse = GetInverse(rotation);
    plant.forward = inverse.rows[1];              // ModelSetPosition stores `forward` in row 1 and `up` in row 2
    plant.up = inverse.rows[2];
}

// Turns a plant by the angle `heading`. Depending on the flags, it also faces down the slope or tilts with the ground,
// whose normal is `normal`.
void Orient(ZnPlant& plant, u32 flags, f32 heading, const Vec3& normal) {
    constexpr Vec3 upright = {0, 0, -1};
    plant.forward = {std::cos(heading), std::sin(heading), 0};
    plant.up = upright;
    if (flags & ZN_ONLY_STEEP) {
        if (Vec3 down = {normal.x, normal.y, 0}; down.Normalize())
            plant.forward = down;
        return;
    }
    if (!(flags & (ZN_TILTS | ZN_TILTS_A_LITTLE)))
        return;
    constexpr f32 partialTilt = 0.35f;
    const Vec3 up =
        flags & ZN_TILTS ? normal : Vec3Normalize(normal * partialTilt + upright * (1 - partialTilt));
    Vec3 right = Vec3Cross(up, plant.forward);
    if (!right.Normalize())
        return;
    const Vec3 forward = Vec3Cross(right, up);
    SetTiltedRotation(plant, {{forward, right, up}});
}

s32 FloorHalf(s32 value) { return value >> 1; }   // rounds down, also for negative values

// Returns the plant in slot 0 or 1, or null if the slot is free. Plants are stored without gaps, in the order in which
// their slots were filled. Like the servers, this assumes that slot 0 was filled first. If a second layer fills it
// after other slots, the result is the wrong plant, but the client and the servers still agree.
const ZnPlant* FindPlantInSlot(const ZnCell& cell, u32 slot) {
    const bool isUsed = cell.usedSlots >> slot & 1;
    if (!isUsed)
        return nullptr;
    const bool isAfterSlot0 = slot == 1 && cell.usedSlots & 1;
    return &cell.plants[isAfterSlot0 ? 1 : 0];
}

// Returns the plant of a neighbouring cell that reaches into this quarter of a cell, or null. This is where the slots
// of a cell are:
//
//     +-------0-+
//     | 3       |
//     |     2   |
//     |         1
//     |   4     |
//     +---------+
//
// So slot 0 of the cell below reaches into the lower right quarter of a cell, and slot 1 of the cell to the left into
// the lower left one.
const ZnPlant* FindPlantOnBorder(ZnLevel& grid, s32 column, s32 row, bool isRight, bool isUpper) {
    if (isUpper)
        return nullptr;
    const ZnCell* neighbour = isRight ? grid.Find(column, row - 1) : grid.Find(column - 1, row);
    return neighbour ? FindPlantInSlot(*neighbour, isRight ? 0 : 1) : nullptr;
}

// Returns true if a plant is far enough from all larger ones. The larger ones are in the cells of the coarser levels
// that contain the plant's cell, or on the border of such a cell.
bool IsClearOfLargerPlants(Zones& zones, u32 level, s32 column, s32 row, const Vec2& position, f32 radius) {
    const auto isFarEnough = [&](const ZnPlant& other) {
        const f32 minDistance = radius + other.layer->radiusForSmaller;
        return Vec2LengthSq(position - Vec2{other.position.x, other.position.y}) >= minDistance * minDistance;
    };
    for (u32 coarser = level + 1; coarser < ZN_LEVEL_COUNT; ++coarser) {
        // The quarter of the coarser cell that contains the plant's cell. A plant on the border of the coarser cell
        // only matters if it reaches into this quarter.
        const bool isRight = column & 1, isUpper = row & 1;
        column = FloorHalf(column);
        row = FloorHalf(row);
        ZnLevel& grid = zones.levels[coarser];
        if (const ZnCell* cell = grid.Find(column, row); cell && !std::ranges::all_of(cell->plants, isFarEnough))
            return false;
        const ZnPlant* plantOnBorder = FindPlantOnBorder(grid, column, row, isRight, isUpper);
        if (plantOnBorder && !isFarEnough(*plantOnBorder))
            return false;
    }
    return true;
}

// Returns a random position within a slot where the plant has enough space. Crops have the same position in each slot,
// so that they grow in rows.
Vec2 ChoosePosition(const ZnLayer& layer, const Vec2& slotCorner, f32 slotWidth, CRandomLcg& random) {
    const f32 freeSpace = slotWidth - 2 * layer.radius;
    const bool isCrop = layer.noise == ZN_NOISE_CROP;
    const f32 offsetX = layer.radius + (isCrop ? 1 : random.NextFloat()) * freeSpace;
    const f32 offsetY = layer.radius + (isCrop ? 1 : random.NextFloat()) * freeSpace;
    return slotCorner + Vec2{offsetX, offsetY};
}

// Returns the index of a random model, chosen by the probabilities of the layer's models.
u32 ChooseModel(const ZnLayer& layer, CRandomLcg& random) {
    const f32 choice = random.NextFloat();
    u32 index = 0;
    while (index + 1 < layer.models.size() && !(choice <= layer.models[index].weight))
        ++index;
    return index;
}

f32 ChooseScale(const ZnLayer& layer, const ZnModel& model, CRandomLcg& random) {
    constexpr f32 steps = 250;
    const f32 spread = random.NextFloat() * (model.flags & ZN_ONLY_SHRINKS ? 1 : 2) - 1;
    return std::round((spread * layer.scaleSpread + 1) * steps) / steps;
}

struct CellIndex { u32 level; s32 column, row; };

// Fills the free slots of a cell with plants of a layer, where there is enough space and the ground is suitable.
// `isInside` is true if the whole cell is inside the zone.
void FillSlots(Zones& zones, TrnTerrain& terrain, const CellIndex& index, const Zone& zone, const ZnLayer& layer,
               bool isInside, bool withModels, ZnCell& cell) {
    const auto [level, column, row] = index;
    const f32 width = TRN_CELL * f32(1 << level);
    const Vec2 corner = {f32(column) * width, f32(row) * width};
    // Always use the same random numbers for a cell, so that its plants are the same each time.
    CRandomLcg random(zone.seed ^ ((((u32(column) << 4 ^ u32(row)) << 8) ^ level) << 12));
    for (u32 slot = 0; slot < ZN_SLOT_COUNT; ++slot) {
        if (cell.usedSlots >> slot & 1)
            continue;
        const f32 noise = SampleNoise(layer.noise, zone.seed ^ column, zone.seed ^ row, random);
        if (noise > 1 || !(random.NextFloat() <= noise * layer.density))
            continue;
        const Vec2 position = ChoosePosition(layer, corner + SLOTS[slot] * width, SLOT_WIDTH * width, random);
        if (!isInside && !zone.ContainsCircle(position, layer.radius))
            continue;
        if (!IsClearOfLargerPlants(zones, level, column, row, position, layer.radius))
            continue;
        const u32 modelIndex = ChooseModel(layer, random);
        const ZnModel& model = layer.models[modelIndex];
        if (!AcceptsGround(terrain, zones.mapRect, position, layer.radius, zone.waterLevel, model.flags))
            continue;

        const Vec3 waterPosition = {position.x, position.y, zone.waterLevel};
        ZnPlant& plant = cell.plants.emplace_back(ZnPlant{&layer, u8(modelIndex), waterPosition, {}, {}});
        cell.usedSlots |= 1u << slot;
        if (!(model.flags & ZN_FLOATS))
            TrnQueryAltitude(terrain, position, 0, &plant.position.z);
        plant.isUnderWater = plant.position.z > zone.waterLevel;
        Orient(plant, model.flags, random.NextFloat() * TURN, TrnQueryNormalDisc(terrain, position, 0));
        if (level == 0)                           // ground cover has no models of its own
            continue;
        if (layer.scaleSpread > 0)
            plant.scale = ChooseScale(layer, model, random);
        if (withModels)
            zones.CreateModel(terrain, plant);
    }
}

} // namespace

// Creates the model of a plant that isn't ground cover. Where the ground is in shadow, plants that are small enough to
// be in the shadow as well get plain light.
void Zones::CreateModel(TrnTerrain& terrain, ZnPlant& plant) {
    const ZnLayer& layer = *plant.layer;
    const Vec2 position = {plant.position.x, plant.position.y};
    const bool isShaded = layer.radius <= MAX_SHADED_RADIUS && TrnQueryLightOpaque(terrain, position);
    plant.handle.reset(ModelCreate(layer.models[plant.modelIndex].name.c_str(), plant.position,
                                   isShaded ? u32(MODEL_PLAIN_LIGHT) : 0));
    const HModel handle = plant.handle.get();
    ModelSetLayer(handle, GR_LAYER_GROUND_COVER);
    ModelSetPosition(handle, plant.position, plant.forward, plant.up);
    if (plant.scale != 1)
        ModelSetScale(handle, plant.scale);
    SetImpostorDistance(plant);
    plant.alpha = GetAlpha(layer, Vec2Length(position - Vec2{eye.x, eye.y}));
    ModelSetAlpha(handle, MathRoundU(plant.alpha * 255));
}

// Converts a cell of the given level to a range for Zone::Classify. The cells of that range have the width COVER_CELL,
// like the cells of level 1.
static ZnCellRange GetCoverRange(u32 level, s32 column, s32 row) {
    if (level == 0) {                             // four cells of this level are in the same cell of the range
        const s32 coverColumn = FloorHalf(column), coverRow = FloorHalf(row);
        return {coverColumn, coverRow, coverColumn + 1, coverRow + 1};
    }
    const s32 size = 1 << (level - 1);            // in cells of the range
    return {column * size, row * size, column * size + size, row * size + size};
}

// Fills a cell with the plants of all zones that touch it.
void Zones::FillCell(TrnTerrain& terrain, u32 level, s32 column, s32 row, bool withModels) {
    const f32 width = TRN_CELL * f32(1 << level);
    const Vec2 corner = {f32(column) * width, f32(row) * width};
    std::vector<Zone*> nearbyZones;
    partition.QueryCells(partition.GetCellRange({corner.x, corner.y, corner.x + width, corner.y + width}));
    partition.GatherObjects(nearbyZones);

    const ZnCellRange coverRange = GetCoverRange(level, column, row);
    ZnCell cell;
    for (const Zone* zone : nearbyZones) {
        if (!zone->definition)
            continue;
        const Zone::Cover cover = zone->Classify(coverRange);
        if (cover == Zone::OUTSIDE)
            continue;
        const bool isInside = cover == Zone::INSIDE;
        const CellIndex index = {level, column, row};
        for (const ZnLayer& layer : *zone->definition)
            if (layer.level == level && !layer.models.empty())
                FillSlots(*this, terrain, index, *zone, layer, isInside, withModels, cell);
    }
    if (!cell.plants.empty())
        levels[level].cells.emplace(std::pair(column, row), std::move(cell));
}
