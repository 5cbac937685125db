#include "Practice/WorldPictures.h"
#include "Base/rtl/Random.h"
#include "Practice/ArtPainting.h"
#include "Practice/WorldPlaces.h"

namespace {

template <typename ColorAt>
ArtFile DrawPixels(u32 width, u32 height, ColorAt colorAt) {
    return ArtCompute(width, height, colorAt).ToTga();
}

// Returns a random value from 0 to 1 for a corner of the noise's grid. It is always the same for the same corner: the
// large primes only give each corner a seed of its own.
f32 GetCornerValue(u32 octave, u32 column, u32 row) {
    return CRandomLcg(1 + octave * 7919 + column * 104'729 + row * 1299'709).NextU32() % 1024 / 1023.0f;
}

f32 Ease(f32 t) { return t * t * (3 - 2 * t); }

// Returns smooth noise from 0 to 1. It repeats at the edges of the texture. Each octave has a grid that is twice as
// fine as the one before, and half the strength.
f32 GetNoise(f32 u, f32 v) {
    constexpr u32 octaves = 5;
    f32 sum = 0, totalStrength = 0;
    for (u32 octave = 0; octave < octaves; ++octave) {
        const u32 size = 4 << octave;
        const f32 strength = 1 / f32(1 << octave);
        const f32 x = u * f32(size), y = v * f32(size);
        const f32 left = std::floor(x), top = std::floor(y);
        const u32 column = u32(left) % size, row = u32(top) % size;
        const u32 nextColumn = u32(left + 1) % size, nextRow = u32(top + 1) % size;
        const f32 weightX = Ease(x - left), weightY = Ease(y - top);
        const f32 upper =
            std::lerp(GetCornerValue(octave, column, row), GetCornerValue(octave, nextColumn, row), weightX);
        const f32 lower =
            std::lerp(GetCornerValue(octave, column, nextRow), GetCornerValue(octave, nextColumn, nextRow), weightX);
        sum += strength * std::lerp(upper, lower, weightY);
        totalStrength += strength;
    }
    return sum / totalStrength;
}

// Draws blades that grow from the lower edge. Every fourth one ends in a blossom of the colour `blossom`, unless that
// is 0.
std::vector<u8> DrawBlades(u32 color, u32 blossom) {
    constexpr u32 bladeCount = 26;
    constexpr f32 bottom = 66, halfWidth = 2.2f, blossomSize = 8;
    ArtCanvas canvas(64, 64);
    CRandomLcg random(color);
    for (u32 i = 0; i < bladeCount; ++i) {
        const f32 footX = 8 + 48 * random.NextFloat();
        const f32 tipOffset = 14 * (random.NextFloat() - 0.5f);
        const ArtPoint tip = {footX + tipOffset, 6 + 26 * random.NextFloat()};
        const ArtColor bladeColor = ArtMix(ArtRgb(color), {1, 1, 0.7f, 1}, 0.25f * random.NextFloat());
        canvas.Polygon(bladeColor, {tip, {footX + halfWidth, bottom}, {footX - halfWidth, bottom}});
        const bool hasBlossom = blossom && i % 4 == 0;
        if (hasBlossom)
            canvas.Line(ArtRgb(blossom), tip, tip, blossomSize);        // a line without length is a dot
    }
    return canvas.ToTga();
}

// Draws the sky from the zenith down to the horizon, which has the colour of the fog.
ArtFile DrawSky(const WorldPlace& place) {
    return DrawPixels(16, 256, [&](f32, f32 v) {
        if (v < 0.6f)
            return ArtMix(ArtRgb(place.sky.zenith), ArtRgb(place.sky.middle), v / 0.6f);
        return ArtMix(ArtRgb(place.sky.middle), ArtRgb(place.fogColor), (v - 0.6f) / 0.35f);
    });
}

// Draws clouds where the noise is above `cover`.
ArtFile DrawClouds(u32 height, f32 cover, f32 strength) {
    return DrawPixels(256, height, [=](f32 u, f32 v) {
        const f32 density = std::clamp((GetNoise(u, v) - cover) * 4, 0.f, 1.f);
        return ArtRgb(0xFFFFFF, density * strength);
    });
}

// Returns the distance from the middle of the texture. It is 1 at the edges.
f32 GetDistanceFromMiddle(f32 u, f32 v) { return std::hypot(u - 0.5f, v - 0.5f) * 2; }

ArtFile DrawSun() {
    return DrawPixels(128, 128, [](f32 u, f32 v) {
        const f32 distance = GetDistanceFromMiddle(u, v);
        const f32 glow = std::max(1 - distance, 0.f);
        const f32 disc = distance < 0.22f ? 1.f : 0.f;
        return ArtRgb(0xFFF4D0, std::min(glow * glow * 0.8f + disc, 1.f));
    });
}

// Draws the yellow light around a lamp.
ArtFile DrawGlow() {
    return DrawPixels(64, 64, [](f32 u, f32 v) {
        const f32 nearness = std::max(1 - GetDistanceFromMiddle(u, v), 0.f);
        const f32 glow = 0.7f * nearness * nearness;
        return ArtColor{glow, 0.7f * glow, 0.35f * glow, 1};
    });
}

// Draws a bright crest, with thinner foam behind it.
ArtFile DrawFoam() {
    return DrawPixels(128, 64, [](f32 u, f32 v) {
        const f32 crest = std::max(1 - std::fabs(v - 0.35f) * 5, 0.f) + std::max(0.5f - v, 0.f) * 0.6f;
        return ArtRgb(0xFFFFFF, std::clamp(crest * (0.4f + 1.2f * GetNoise(u, v / 2)), 0.f, 1.f));
    });
}

ArtFile DrawWater() {
    return DrawPixels(128, 128, [](f32 u, f32 v) {
        const f32 light = 0.85f + 0.15f * GetNoise(u, v);
        return ArtColor{light, light, light, 1};
    });
}

// Draws a normal map: red is the slope to the side, and green the slope downwards. 0.5 means level.
ArtFile DrawRipples() {
    return DrawPixels(128, 128, [](f32 u, f32 v) {
        const f32 slope = 0.03f * std::sin(TURN * (12 * u + 0.4f * std::sin(TURN * v) + 2 * GetNoise(u, v)));
        return ArtColor{0.5f + slope, 0.5f + 0.1f * (GetNoise(v, u) - 0.5f), 1, 1};
    });
}

// Draws a column for each WorldColumn. The columns are grainy, and get darker towards the bottom.
ArtFile DrawPropImage() {
    constexpr u32 colors[u32(WORLD_COLUMNS)] = {0x35562E, 0x5F7F34, 0x5C4532, 0x8C8A84, 0xD8CDB0,
                                                0x9A5238, 0x4A3A2C, 0x3C6478, 0xFFD890};
    CRandomLcg random(5);
    return DrawPixels(512, 64, [&](f32 u, f32 v) {
        const ArtColor color = ArtRgb(colors[u32(u * WORLD_COLUMNS)]);
        const f32 light = 1.1f - 0.3f * v + 0.25f * (random.NextFloat() - 0.5f);
        return ArtColor{std::min(color.r * light, 1.f), std::min(color.g * light, 1.f), std::min(color.b * light, 1.f),
                        1};
    });
}

} // namespace

void WorldAddTextures(std::vector<ContentFile>& files) {
    for (const WorldPlace& place : {GREEN, CAMP, HALL, LANDING})
        files.push_back({{place.sky.file}, DrawSky(place)});
    files.push_back({{HIGH_CLOUDS}, DrawClouds(128, 0.55f, 0.5f)});
    files.push_back({{CLOUDS}, DrawClouds(256, 0.5f, 0.9f)});
    files.push_back({{SUN}, DrawSun()});
    files.push_back({{GLOW}, DrawGlow()});
    files.push_back({{GRASS_TEXTURE}, DrawBlades(0x5C7A38, 0)});
    files.push_back({{FLOWER_TEXTURE}, DrawBlades(0x54743A, 0xE8D860)});
    files.push_back({{FOAM_TEXTURE}, DrawFoam()});
    files.push_back({{WATER_TEXTURE}, DrawWater()});
    files.push_back({{RIPPLES}, DrawRipples()});
    files.push_back({{PROP_IMAGE}, DrawPropImage()});
}

// Draws the light on still water at a time from 0 to 1.
static ArtFile DrawWave(f32 time) {
    // How often each wave repeats across the texture, down the texture, and until the animation starts again. These are
    // whole numbers, so that there are no seams.
    constexpr struct { f32 across, down, turns; } swell[] = {
        {1, 2, 1}, {-2, 1, 1}, {2, 3, -1}, {3, -2, 2}, {-1, -4, 2}};
    return DrawPixels(64, 64, [=](f32 u, f32 v) {
        f32 waterHeight = 0;
        for (const auto& wave : swell)
            waterHeight += std::sin(TURN * (wave.across * u + wave.down * v + wave.turns * time));
        const f32 light = 0.38f + 0.6f / (1 + 4 * waterHeight * waterHeight);    // bright where the water is level
        return ArtColor{light, light, light, 1};
    });
}

void WorldAddWaves(std::vector<ContentFile>& files) {
    for (u32 i = 0; i < WAVES; ++i)
        files.push_back({{FIRST_WAVE + i}, DrawWave(f32(i) / WAVES)});
}
