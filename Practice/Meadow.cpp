#include "Practice/Meadow.h"
#include "Base/rtl/File.h"
#include "Engine/Terrain/TrnApi.h"
#include "Practice/World.h"

#include <algorithm>

namespace {

constexpr u32 FIRST_TEXTURE = 911'500;
// The textures of the ground. Where two of them meet, the one that is later in this list covers the other.
enum Texture : u8 { EARTH, ROCK, GRASS, FLOWERS, MOSS, TEXTURES };

// Returns a smooth transition from 0 at `start` to 1 at `end`.
f32 SmoothStep(f32 start, f32 end, f32 value) {
    const f32 t = std::clamp((value - start) / (end - start), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

// Returns a random number from 0 to 1 that only depends on the arguments.
f32 GetRandom(s32 x, s32 y, u32 seed) {
    u32 hash = u32(x) * 0x9E3779B1 ^ u32(y) * 0x85EBCA77 ^ seed * 0xC2B2AE3D;
    hash = (hash ^ hash >> 15) * 0x2C1B3C6D;
    hash = (hash ^ hash >> 12) * 0x297A2D39;
    return f32(hash >> 8) / (1 << 24);
}

// Returns smooth noise from 0 to 1 with a random value at each whole number. It repeats after the period.
f32 GetNoise(const Vec2& position, u32 seed, Vec2i period = {1 << 20, 1 << 20}) {
    const s32 x = MathFloorI(position.x), y = MathFloorI(position.y);
    const auto getCorner = [&](s32 dx, s32 dy) { return GetRandom((x + dx) % period.x, (y + dy) % period.y, seed); };
    const f32 weightX = SmoothStep(0, 1, position.x - f32(x));
    const f32 weightY = SmoothStep(0, 1, position.y - f32(y));
    const f32 firstRow = std::lerp(getCorner(0, 0), getCorner(1, 0), weightX);
    const f32 secondRow = std::lerp(getCorner(0, 1), getCorner(1, 1), weightX);
    return std::lerp(firstRow, secondRow, weightY);
}

// ---- Textures ----

Vec3 Rgb(u32 color) { return {f32(color >> 16), f32(color >> 8 & 0xFF), f32(color & 0xFF)}; }
Vec3 Mix(const Vec3& from, const Vec3& to, f32 amount) { return from + (to - from) * std::clamp(amount, 0.0f, 1.0f); }

// Round spots. Each square of a grid has at most one of them, at a random position.
struct Spots {
    s32 grid;                                     // squares on each side of a terrain cell
    f32 fraction;                                 // of the squares have a spot
    f32 radius;                                   // the largest one, in squares
    u32 seed;
};

// A point in a terrain cell, for one of the variations of a texture. All variations are the same at the edges of the
// cell.
struct Patch {
    Vec2 position;
    u32  variation;

    // Returns noise from 0 to 1 that has `columns` x `rows` random values in the cell.
    f32 GetGrain(s32 columns, s32 rows, u32 seed) const {
        const Vec2 point = position * Vec2{f32(columns), f32(rows)};
        const f32 edgeDistance = std::min({position.x, position.y, 1 - position.x, 1 - position.y});
        const f32 common = GetNoise(point, seed, {columns, rows});
        const f32 own = GetNoise(point, seed + 100 * (variation + 1), {columns, rows});
        return std::lerp(common, own, SmoothStep(0, 0.15f, edgeDistance));
    }
    // Returns 1 inside the spots, and 0 outside.
    f32 GetSpots(const Spots& spots) const {
        const Vec2 point = position * f32(spots.grid);
        const s32 x = s32(point.x), y = s32(point.y);          // the square
        const u32 seed = spots.seed + 100 * variation;
        if (GetRandom(x, y, seed) >= spots.fraction)
            return 0;
        const f32 radius = spots.radius * (0.6f + 0.4f * GetRandom(x, y, seed + 3));
        const f32 freeSpace = 1 - 2 * radius;     // how far the spot can move within its square
        const Vec2 centre = {f32(x) + radius + freeSpace * GetRandom(x, y, seed + 1),
                             f32(y) + radius + freeSpace * GetRandom(x, y, seed + 2)};
        return SmoothStep(radius, radius * 0.5f, Vec2Length(point - centre));
    }
    // Returns the colour of grass. The blades are made of two layers of fine noise, one stretched along each axis.
    Vec3 GetBladeColor(u32 dark, u32 light) const {
        const f32 blades = std::max(GetGrain(56, 19, 1), GetGrain(21, 52, 2));
        const f32 brightness = 0.62f * blades + 0.3f * GetGrain(11, 11, 3) + 0.22f * GetGrain(4, 4, 4) - 0.17f;
        return Mix(Rgb(dark), Rgb(light), brightness);
    }
};

// Returns the colour of soil with pebbles and small hollows.
Vec3 GetEarthColor(const Patch& patch) {
    constexpr Spots pebbles = {.grid = 11, .fraction = 0.22f, .radius = 0.24f, .seed = 8};
    constexpr Spots hollows = {.grid = 19, .fraction = 0.15f, .radius = 0.3f, .seed = 12};
    const f32 grain =
        0.35f * patch.GetGrain(5, 5, 5) + 0.3f * patch.GetGrain(17, 17, 6) + 0.35f * patch.GetGrain(53, 53, 7);
    Vec3 color = Mix(Rgb(0x7C6648), Rgb(0xB09A74), grain);
    color = Mix(color, Rgb(0xBDB5A2), 0.8f * patch.GetSpots(pebbles));
    return Mix(color, Rgb(0x655540), 0.6f * patch.GetSpots(hollows));
}

// Returns the colour of stone with cracks.
Vec3 GetRockColor(const Patch& patch) {
    const f32 grain = 0.6f * patch.GetGrain(4, 6, 20) + 0.4f * patch.GetGrain(31, 31, 21);
    const Vec3 stone = Mix(Rgb(0x6C6C66), Rgb(0xA8A59A), grain);
    // Cracks run where the value of a second layer of noise is close to 0.5.
    const f32 fromCrack = std::fabs(patch.GetGrain(4, 5, 22) - 0.5f);
    return Mix(stone, Rgb(0x4A4A44), 0.7f * SmoothStep(0.035f, 0, fromCrack));
}

// Returns the colour of grass with flowers in three colours.
Vec3 GetFlowersColor(const Patch& patch) {
    constexpr Spots white = {.grid = 12, .fraction = 0.16f, .radius = 0.19f, .seed = 30};
    constexpr Spots yellow = {.grid = 10, .fraction = 0.15f, .radius = 0.15f, .seed = 34};
    constexpr Spots violet = {.grid = 7, .fraction = 0.12f, .radius = 0.11f, .seed = 38};
    Vec3 color = patch.GetBladeColor(0x50702C, 0x94AC50);
    color = Mix(color, Rgb(0xF4F2E4), patch.GetSpots(white));
    color = Mix(color, Rgb(0xF0D048), patch.GetSpots(yellow));
    return Mix(color, Rgb(0x9C88D8), patch.GetSpots(violet));
}

// Returns the colour of moss with dry leaves.
Vec3 GetMossColor(const Patch& patch) {
    constexpr Spots dryLeaves = {.grid = 14, .fraction = 0.14f, .radius = 0.28f, .seed = 42};
    return Mix(patch.GetBladeColor(0x345226, 0x6C8C40), Rgb(0x7C6C3C), 0.6f * patch.GetSpots(dryLeaves));
}

Vec3 GetColor(Texture texture, const Patch& patch) {
    switch (texture) {
    case EARTH: return GetEarthColor(patch);
    case ROCK: return GetRockColor(patch);
    case FLOWERS: return GetFlowersColor(patch);
    case MOSS: return GetMossColor(patch);
    default: return patch.GetBladeColor(0x44662A, 0x86A44A);
    }
}

// ---- The land ----

// Returns true if the ground is too steep for grass.
bool IsSteep(MeadowHeightFunction* height, const Vec2& position) {
    constexpr f32 maxSlope = 0.5f, distance = 2 * TRN_CELL;
    const auto getRise = [&](const Vec2& step) { return height(position + step) - height(position - step); };
    const Vec2 rise = {getRise({TRN_CELL, 0}), getRise({0, TRN_CELL})};
    return Vec2Length(rise) > maxSlope * distance;
}

// Returns the texture for a point on the ground.
Texture ChooseTexture(MeadowHeightFunction* height, const Vec2& position) {
    constexpr f32 beach = LANDING_WATER - 8;
    const bool isBeachOrLake = height == MeadowLandingHeight && height(position) > beach;      // z points down
    if (MeadowIsOnPath(position, 62) || isBeachOrLake)
        return EARTH;
    // Grass surrounds the paths. If earth met rock, moss or flowers, more cells would have to blend three textures.
    if (MeadowIsOnPath(position, 180))
        return GRASS;
    if (IsSteep(height, position))
        return ROCK;
    // Moss grows in the forest, and flowers in some places outside of it.
    const f32 forest =
        SmoothStep(1100, 2300, Vec2Length(position)) * 0.75f + 0.6f * GetNoise(position * (1 / 420.f), 50);
    if (forest > 0.88f)
        return MOSS;
    if (forest < 0.62f && GetNoise(position * (1 / 330.f), 51) > 0.6f)
        return FLOWERS;
    return GRASS;
}

// Returns true if the ground at `position` is in the shadow of an object. `base` is the height of the ground below the
// object, and `lengthPerHeight` says how long shadows are. They fall towards +x. The object is treated as a stack of
// discs, each of which has a round shadow.
bool IsInShadow(const MeadowShadow& shadow, f32 base, const Vec2& position, f32 ground, f32 lengthPerHeight) {
    constexpr u32 slices = 12;
    const f32 drop = ground - base;               // how much lower the ground is than the object's; z points down
    // Reject positions that are too far away for any disc.
    const f32 maxRadius = std::max(shadow.lowRadius, shadow.highRadius);
    const f32 maxLength = std::max(drop + std::max(shadow.low, shadow.high), 0.0f) * lengthPerHeight;
    const bool isBeside = std::fabs(position.y - shadow.position.y) > maxRadius;
    const bool isBefore = position.x < shadow.position.x - maxRadius;
    const bool isBeyond = position.x > shadow.position.x + maxLength + maxRadius;
    if (isBeside || isBefore || isBeyond)
        return false;

    const Vec2 fromObject = position - shadow.position;
    for (u32 i = 0; i <= slices; ++i) {
        const f32 fraction = f32(i) / slices;
        const f32 altitude = drop + std::lerp(shadow.low, shadow.high, fraction);
        const f32 radius = std::lerp(shadow.lowRadius, shadow.highRadius, fraction);
        const Vec2 shadowOffset = {std::max(altitude, 0.0f) * lengthPerHeight, 0};
        if (Vec2Length(fromObject - shadowOffset) < radius)
            return true;
    }
    return false;
}

// Returns the height of the hills around the green. They are gentle, because characters can't climb steep slopes, and
// the camera behind them would be inside the hill.
f32 GetHillHeight(const Vec2& position) {
    constexpr f32 greenRadius = 1150;                 // level up to here
    const f32 distance = Vec2Length(position), edge = std::max(std::fabs(position.x), std::fabs(position.y));
    const f32 rolling = 170 * GetNoise(position * (1 / 900.f), 60) + 30 * GetNoise(position * (1 / 380.f), 61) - 40;
    // Higher hills near the edges of the map. They form a ring whose shape is between a circle and a square.
    const f32 rimHeight = 130 + 200 * GetNoise(position * (1 / 750.f), 62);
    const f32 rim = SmoothStep(2000, 3000, 0.75f * edge + 0.25f * distance) * rimHeight;
    return SmoothStep(greenRadius, greenRadius + 900, distance) * rolling + rim;
}

// Returns the height of the cliffs at the edge of the map. They begin one step beyond the walkable area.
f32 GetCliffHeight(const Vec2& position) {
    constexpr f32 start = WORLD_EDGE + TRN_CELL, end = WORLD_EDGE + 3 * TRN_CELL;
    const f32 edge = std::max(std::fabs(position.x), std::fabs(position.y));
    return 260 * SmoothStep(start, end, edge);
}

// The distances of a position from the near shore, the far shore and the middle of the islet. The first two are
// negative on land.
struct LakeDistances { f32 shore, farShore, islet; };

// Returns the height of the lake's floor, which is shallow near the land, and deep beyond a drop.
f32 GetLakeFloor(const LakeDistances& distances) {
    constexpr f32 shallow = LANDING_WATER + WADING_DEPTH, deep = LANDING_WATER + 140;
    const f32 drop = std::min({distances.shore - 420, distances.islet - 450, distances.farShore - 250});
    return std::lerp(shallow, deep, SmoothStep(0, 250, drop));
}

// Returns the height of the land around the lake. Its hills rise with the distance from the water.
f32 GetLakesideHeight(const Vec2& position, const LakeDistances& distances) {
    constexpr f32 farHillScale = 0.35f;               // low enough to see the sunset
    const f32 nearHills = SmoothStep(100, -700, distances.shore);
    const f32 farHills = farHillScale * SmoothStep(0, -400, distances.farShore);
    const f32 hills = std::max(nearHills, farHills);
    return WORLD_GROUND - GetHillHeight(position) * hills - GetCliffHeight(position) * std::max(hills, farHillScale);
}

} // namespace

f32 MeadowHeight(const Vec2& position) { return WORLD_GROUND - GetHillHeight(position) - GetCliffHeight(position); }

// There is a lake in the west with land all around it. Characters can wade in up to the chest, but not beyond the drop.
f32 MeadowLandingHeight(const Vec2& position) {
    constexpr f32 shore = LANDING_BRIDGE.x + 140, farShore = 2250;
    const f32 bays = 90 * std::sin((position.y - LANDING_ISLET.y) / 350);
    const f32 farBays = 150 * GetNoise(position * (1 / 500.f), 63);
    const LakeDistances distances = {.shore = shore - position.x - bays,
                                     .farShore = farShore + farBays - Vec2Length(position),
                                     .islet = Vec2Length(position - LANDING_ISLET)};
    // 1 in the lake, 0 on land, and in between on the slopes
    const f32 lakeWeight = SmoothStep(0, 200, distances.shore) * SmoothStep(180, 420, distances.islet) *
                           SmoothStep(0, 200, distances.farShore);
    return std::lerp(GetLakesideHeight(position, distances), GetLakeFloor(distances), lakeWeight);
}

// Returns true on footpaths, and in the round yards at the well and in the clearing.
bool MeadowIsOnPath(const Vec2& position, f32 halfWidth) {
    // Textures are chosen at the corners of terrain cells. The clearing's centre is the middle of a cell, so that all
    // four corners of the cell are equally far away, and the clearing looks round.
    constexpr Vec2 well = {0, 170}, clearing = {-2.5f * TRN_CELL, -21.5f * TRN_CELL};
    constexpr f32 yard = 110;
    static const std::vector<Vec2> paths[] = {
        {well, {-20, -400}, {170, -900}, {120, -1500}, {-200, -2100}},
        {well, {-190, 290}, {-440, 370}},
        {well, {170, 380}, {350, 560}},
        {well, {-70, 560}, {-110, 920}},
        {{170, 380}, {700, 400}, {1300, 640}, {1900, 560}}};
    for (const std::vector<Vec2>& path : paths)
        for (size_t i = 1; i < path.size(); ++i)
            if (MathDistSqPointSegment2d(position, path[i - 1], path[i]) < halfWidth * halfWidth)
                return true;
    return std::min(Vec2Length(position - well), Vec2Length(position - clearing)) < yard + halfWidth;
}

GroundFile MeadowDescribe(const Rect& rect, MeadowHeightFunction* height, f32 sunAngle,
                          std::vector<MeadowShadow> shadows) {
    constexpr u8 soft = 4, hard = 8, stone = 12, bare = 0x2;
    const bool hasLake = height == MeadowLandingHeight;
    std::vector<f32> bases;                       // the heights of the ground below the objects
    for (const MeadowShadow& shadow : shadows)
        bases.push_back(height(shadow.position));
    const auto isInShadow = [=, lengthPerHeight = 1 / std::tan(sunAngle)](const Vec2& position) {
        const f32 ground = height(position);
        for (size_t i = 0; i < shadows.size(); ++i)
            if (IsInShadow(shadows[i], bases[i], position, ground, lengthPerHeight))
                return true;
        return false;
    };
    const auto chooseTexture = [=](const Vec2& position) { return ChooseTexture(height, position); };
    return {
        .rect = rect,
        .height = height,
        .texture = chooseTexture,
        .isInShadow = isInShadow,
        .priorities = {EARTH, ROCK, GRASS, FLOWERS, MOSS},
        .surfaceKinds = {hard | bare, stone | bare, soft, soft, soft},
        .sunAngle = sunAngle,
        .wetUpTo = hasLake ? 6 - LANDING_WATER : 0,
        .shine = 0.25f,
    };
}

MapNames MeadowTextureNames() {
    MapNames names;
    for (u32 i = 0; i < TEXTURES; ++i)
        names.push_back(FileIdToName(FIRST_TEXTURE + i).text);
    return names;
}

void MeadowAddTextures(std::vector<ContentFile>& files) {
    // Noise that makes the borders between textures ragged
    const auto getFray = [](const Vec2& position) {
        return 0.5f * GetNoise(position * 7, 70, {7, 7}) + 0.5f * GetNoise(position * 29, 71, {29, 29});
    };
    for (u8 i = 0; i < TEXTURES; ++i) {
        const auto getColor = [&](const Vec2& position, u32 variation) {
            return GetColor(Texture(i), {position, variation});
        };
        files.push_back({{FIRST_TEXTURE + i}, GroundWriteTexture(getColor, getFray)});
    }
}
