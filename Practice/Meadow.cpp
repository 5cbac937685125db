#include "Practice/Meadow.h"
#include "Base/rtl/File.h"
#include "Engine/Terrain/TrnApi.h"
#include "Practice/World.h"

#include <algorithm>

namespace {

constexpr u32 FIRST_TEXTURE = 911'500;
enum Texture : u8 { EARTH, ROCK, GRASS, FLOWERS, MOSS, TEXTURES };            // the later ones lie on top

f32 Ease(f32 from, f32 to, f32 value) {
    const f32 t = std::clamp((value - from) / (to - from), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

f32 Chance(s32 x, s32 y, u32 seed) {
    u32 h = u32(x) * 0x9E3779B1 ^ u32(y) * 0x85EBCA77 ^ seed * 0xC2B2AE3D;
    h = (h ^ h >> 15) * 0x2C1B3C6D;
    h = (h ^ h >> 12) * 0x297A2D39;
    return f32(h >> 8) / (1 << 24);
}

// From 0 to 1, with a hump or a dip about every whole number; the same again after the period
f32 Noise(const Vec2& p, u32 seed, Vec2i period = {1 << 20, 1 << 20}) {
    const s32 x = MathFloorI(p.x), y = MathFloorI(p.y);
    const auto at = [&](s32 dx, s32 dy) { return Chance((x + dx) % period.x, (y + dy) % period.y, seed); };
    const f32 s = Ease(0, 1, p.x - f32(x)), t = Ease(0, 1, p.y - f32(y));
    return std::lerp(std::lerp(at(0, 0), at(1, 0), s), std::lerp(at(0, 1), at(1, 1), s), t);
}

// ---- Textures ----

Vec3 Rgb(u32 color) { return {f32(color >> 16), f32(color >> 8 & 0xFF), f32(color & 0xFF)}; }
Vec3 Mix(const Vec3& a, const Vec3& b, f32 t) { return a + (b - a) * std::clamp(t, 0.0f, 1.0f); }

// One cell of one variation. Towards its edges all variations become the same.
struct Patch {
    Vec2 at;
    u32  variation;

    f32 Grain(s32 across, s32 down, u32 seed) const {
        const Vec2 p = at * Vec2{f32(across), f32(down)};
        const f32 own = Ease(0, 0.15f, std::min({at.x, at.y, 1 - at.x, 1 - at.y}));
        return std::lerp(Noise(p, seed, {across, down}), Noise(p, seed + 100 * (variation + 1), {across, down}), own);
    }
    // 1 within round spots that are strewn over a grid
    f32 Spots(s32 grid, f32 share, f32 radius, u32 seed) const {
        const Vec2 p = at * f32(grid);
        const s32 x = s32(p.x), y = s32(p.y);
        seed += 100 * variation;
        const f32 size = radius * (0.6f + 0.4f * Chance(x, y, seed + 3)), room = 1 - 2 * size;
        const Vec2 centre = {f32(x) + size + room * Chance(x, y, seed + 1),
                             f32(y) + size + room * Chance(x, y, seed + 2)};
        return Chance(x, y, seed) < share ? Ease(size, size * 0.5f, Vec2Length(p - centre)) : 0;
    }
    Vec3 Blades(u32 dark, u32 light) const {
        const f32 fine = std::max(Grain(56, 19, 1), Grain(21, 52, 2));
        return Mix(Rgb(dark), Rgb(light), 0.62f * fine + 0.3f * Grain(11, 11, 3) + 0.22f * Grain(4, 4, 4) - 0.17f);
    }
};

Vec3 Paint(Texture texture, const Patch& p) {
    switch (texture) {
    case EARTH: {
        const Vec3 soil = Mix(Rgb(0x7C6648), Rgb(0xB09A74), 0.35f * p.Grain(5, 5, 5) + 0.3f * p.Grain(17, 17, 6) +
                                                            0.35f * p.Grain(53, 53, 7));
        return Mix(Mix(soil, Rgb(0xBDB5A2), 0.8f * p.Spots(11, 0.22f, 0.24f, 8)), Rgb(0x655540),
                   0.6f * p.Spots(19, 0.15f, 0.3f, 12));
    }
    case ROCK: {
        const Vec3 stone = Mix(Rgb(0x6C6C66), Rgb(0xA8A59A), 0.6f * p.Grain(4, 6, 20) + 0.4f * p.Grain(31, 31, 21));
        return Mix(stone, Rgb(0x4A4A44), 0.7f * Ease(0.035f, 0, std::fabs(p.Grain(4, 5, 22) - 0.5f)));
    }
    case FLOWERS:
        return Mix(Mix(Mix(p.Blades(0x50702C, 0x94AC50), Rgb(0xF4F2E4), p.Spots(12, 0.16f, 0.19f, 30)), Rgb(0xF0D048),
                       p.Spots(10, 0.15f, 0.15f, 34)), Rgb(0x9C88D8), p.Spots(7, 0.12f, 0.11f, 38));
    case MOSS:
        return Mix(p.Blades(0x345226, 0x6C8C40), Rgb(0x7C6C3C), 0.6f * p.Spots(14, 0.14f, 0.28f, 42));
    default:
        return p.Blades(0x44662A, 0x86A44A);
    }
}

// ---- The land ----

Texture TextureAt(MeadowHeightFunction* height, const Vec2& at) {
    constexpr f32 steep = 0.5f, beach = LANDING_WATER - 8;
    const auto rise = [&](const Vec2& step) { return height(at + step) - height(at - step); };
    if (MeadowIsOnPath(at, 62) || (height == MeadowLandingHeight && height(at) > beach))
        return EARTH;
    // Grass around the paths, so that few cells have three textures
    if (MeadowIsOnPath(at, 180))
        return GRASS;
    if (Vec2Length({rise({TRN_CELL, 0}), rise({0, TRN_CELL})}) > steep * 2 * TRN_CELL)
        return ROCK;
    const f32 wood = Ease(1100, 2300, Vec2Length(at)) * 0.75f + 0.6f * Noise(at * (1 / 420.f), 50);
    return wood > 0.88f ? MOSS : wood < 0.62f && Noise(at * (1 / 330.f), 51) > 0.6f ? FLOWERS : GRASS;
}

bool IsShaded(const MeadowShadow& shade, f32 base, const Vec2& at, f32 ground, f32 run) {
    constexpr u32 slices = 12;
    const f32 widest = std::max(shade.lowRadius, shade.highRadius);
    const f32 reach = std::max(ground - base + std::max(shade.low, shade.high), 0.0f) * run;
    if (std::fabs(at.y - shade.at.y) > widest || at.x < shade.at.x - widest || at.x > shade.at.x + reach + widest)
        return false;
    for (u32 i = 0; i <= slices; ++i) {
        const f32 t = f32(i) / slices, above = ground - base + std::lerp(shade.low, shade.high, t);
        if (Vec2Length(at - shade.at - Vec2{std::max(above, 0.0f) * run, 0}) <
            std::lerp(shade.lowRadius, shade.highRadius, t))
            return true;
    }
    return false;
}

// A bowl around the green. Nowhere is it steep: nobody could go on there, and his eye would be in the slope before him.
f32 Hills(const Vec2& at) {
    constexpr f32 green = 1150;                   // level up to here
    const f32 away = Vec2Length(at), edge = std::max(std::fabs(at.x), std::fabs(at.y));
    const f32 rolling = 170 * Noise(at * (1 / 900.f), 60) + 30 * Noise(at * (1 / 380.f), 61) - 40;
    const f32 rim = Ease(2000, 3000, 0.75f * edge + 0.25f * away) * (130 + 200 * Noise(at * (1 / 750.f), 62));
    return Ease(green, green + 900, away) * rolling + rim;
}

// Before the land's end, a step beyond where one can go
f32 Cliffs(const Vec2& at) {
    return 260 * Ease(WORLD_EDGE + TRN_CELL, WORLD_EDGE + 3 * TRN_CELL, std::max(std::fabs(at.x), std::fabs(at.y)));
}

} // namespace

f32 MeadowHeight(const Vec2& at) { return WORLD_GROUND - Hills(at) - Cliffs(at); }

// A lake in the west, with land all around it. One wades in up to the chest; where it falls off, nobody can go.
f32 MeadowLandingHeight(const Vec2& at) {
    constexpr f32 shallow = LANDING_WATER + WADING_DEPTH, deep = LANDING_WATER + 140, shore = LANDING_BRIDGE.x + 140;
    constexpr f32 farShore = 2250, farHills = 0.35f;            // low enough for the sunset
    const f32 away = Vec2Length(at), fromIslet = Vec2Length(at - LANDING_ISLET);
    const f32 fromShore = shore - at.x - 90 * std::sin((at.y - LANDING_ISLET.y) / 350);
    const f32 fromFarShore = farShore + 150 * Noise(at * (1 / 500.f), 63) - away;
    const f32 fallOff = std::min({fromShore - 420, fromIslet - 450, fromFarShore - 250});
    const f32 floor = std::lerp(shallow, deep, Ease(0, 250, fallOff));
    const f32 hills = std::max(Ease(100, -700, fromShore), farHills * Ease(0, -400, fromFarShore));
    const f32 land = WORLD_GROUND - Hills(at) * hills - Cliffs(at) * std::max(hills, farHills);
    return std::lerp(land, floor, Ease(0, 200, fromShore) * Ease(180, 420, fromIslet) * Ease(0, 200, fromFarShore));
}

bool MeadowIsOnPath(const Vec2& at, f32 halfWidth) {
    constexpr Vec2 well = {0, 170}, clearing = {-2.5f * TRN_CELL, -21.5f * TRN_CELL};    // round about a cell's middle
    constexpr f32 yard = 110;
    static const std::vector<Vec2> paths[] = {
        {well, {-20, -400}, {170, -900}, {120, -1500}, {-200, -2100}},
        {well, {-190, 290}, {-440, 370}},
        {well, {170, 380}, {350, 560}},
        {well, {-70, 560}, {-110, 920}},
        {{170, 380}, {700, 400}, {1300, 640}, {1900, 560}}};
    for (const std::vector<Vec2>& path : paths)
        for (size_t i = 1; i < path.size(); ++i)
            if (MathDistSqPointSegment2d(at, path[i - 1], path[i]) < halfWidth * halfWidth)
                return true;
    return std::min(Vec2Length(at - well), Vec2Length(at - clearing)) < yard + halfWidth;
}

GroundFile MeadowDescribe(const Rect& rect, MeadowHeightFunction* height, f32 sunAngle, std::vector<MeadowShadow> shades) {
    constexpr u8 soft = 4, hard = 8, stone = 12, bare = 0x2;
    std::vector<f32> bases;
    for (const MeadowShadow& shade : shades)
        bases.push_back(height(shade.at));
    const auto isInShadow = [=, run = 1 / std::tan(sunAngle)](const Vec2& at) {
        const f32 ground = height(at);
        for (size_t i = 0; i < shades.size(); ++i)
            if (IsShaded(shades[i], bases[i], at, ground, run))
                return true;
        return false;
    };
    return {rect, height, [=](const Vec2& at) { return TextureAt(height, at); }, isInShadow, {EARTH, ROCK, GRASS, FLOWERS, MOSS},
            {hard | bare, stone | bare, soft, soft, soft}, sunAngle,
            height == MeadowLandingHeight ? 6 - LANDING_WATER : 0, 0.25f};
}

MapNames MeadowTextureNames() {
    MapNames names;
    for (u32 i = 0; i < TEXTURES; ++i)
        names.push_back(FileIdToName(FIRST_TEXTURE + i).text);
    return names;
}

void MeadowAddTextures(std::vector<ContentFile>& files) {
    for (u8 i = 0; i < TEXTURES; ++i) {
        files.push_back({{FIRST_TEXTURE + i}, GroundWriteTexture(
            [&](const Vec2& at, u32 variation) { return Paint(Texture(i), {at, variation}); },
            [](const Vec2& at) { return 0.5f * Noise(at * 7, 70, {7, 7}) + 0.5f * Noise(at * 29, 71, {29, 29}); })});
    }
}
