#include "Practice/WorldPictures.h"
#include "Base/rtl/Random.h"
#include "Practice/ArtPainting.h"
#include "Practice/WorldPlaces.h"

namespace {

template <typename ColorAt>
ArtFile DrawPixels(u32 width, u32 height, ColorAt colorAt) {
    return ArtCompute(width, height, colorAt).ToTga();
}

// Returns smooth noise from 0 to 1. It repeats at the edges of the texture.
f32 GetNoise(f32 u, f32 v) {
    f32 sum = 0, totalStrength = 0;
    for (u32 octave = 0; octave < 5; ++octave) {
        const f32 size = f32(4 << octave), x = u * size, y = v * size, strength = 1 / f32(1 << octave);
        const auto getCorner = [&](f32 column, f32 row) {
            const u32 cellColumn = u32(column) % u32(size), cellRow = u32(row) % u32(size);
            return CRandomLcg(1 + octave * 7919 + cellColumn * 104'729 + cellRow * 1299'709).NextU32() % 1024 / 1023.0f;
        };
        const f32 left = std::floor(x), top = std::floor(y);
        const auto ease = [](f32 t) { return t * t * (3 - 2 * t); };
        const f32 weightX = ease(x - left), weightY = ease(y - top);
        sum +=
            strength * std::lerp(std::lerp(getCorner(left, top), getCorner(left + 1, top), weightX),
                                 std::lerp(getCorner(left, top + 1), getCorner(left + 1, top + 1), weightX), weightY);
        totalStrength += strength;
    }
    return sum / totalStrength;
}

// Draws blades that grow from the lower edge. Every fourth one ends in a blossom, if that has a colour.
std::vector<u8> DrawBlades(u32 color, u32 blossom) {
    ArtCanvas canvas(64, 64);
    CRandomLcg random(color);
    for (u32 i = 0; i < 26; ++i) {
        const f32 footX = 8 + 48 * random.NextFloat(), tipOffset = 14 * (random.NextFloat() - 0.5f),
                  tipY = 6 + 26 * random.NextFloat();
        const ArtColor baseColor = ArtRgb(color),
                       bladeColor = ArtMix(baseColor, {1, 1, 0.7f, 1}, 0.25f * random.NextFloat());
        canvas.Polygon(bladeColor, {{footX + tipOffset, tipY}, {footX + 2.2f, 66}, {footX - 2.2f, 66}});
        if (blossom && i % 4 == 0)
            canvas.Line(ArtRgb(blossom), {footX + tipOffset, tipY}, {footX + tipOffset, tipY}, 8);
    }
    return canvas.ToTga();
}

} // namespace

void WorldAddTextures(std::vector<ContentFile>& files) {
    // The sky from the zenith down to the horizon, which has the colour of the fog
    for (const WorldPlace& place : {GREEN, CAMP, HALL, LANDING})
        files.push_back({{place.sky.file}, DrawPixels(16, 256, [&](f32, f32 v) {
            return v < 0.6f ? ArtMix(ArtRgb(place.sky.zenith), ArtRgb(place.sky.middle), v / 0.6f)
                            : ArtMix(ArtRgb(place.sky.middle), ArtRgb(place.fogColor), (v - 0.6f) / 0.35f);
        })});
    const auto makeClouds = [](f32 cover, f32 strength) {
        return [=](f32 u, f32 v) {
            return ArtRgb(0xFFFFFF, std::clamp((GetNoise(u, v) - cover) * 4, 0.f, 1.f) * strength);
        };
    };
    files.push_back({{HIGH_CLOUDS}, DrawPixels(256, 128, makeClouds(0.55f, 0.5f))});
    files.push_back({{CLOUDS}, DrawPixels(256, 256, makeClouds(0.5f, 0.9f))});
    files.push_back({{SUN}, DrawPixels(128, 128, [](f32 u, f32 v) {
        const f32 distance = std::hypot(u - 0.5f, v - 0.5f) * 2;
        const f32 glow = std::max(1 - distance, 0.f);
        return ArtRgb(0xFFF4D0, std::min(glow * glow * 0.8f + (distance < 0.22f ? 1.f : 0.f), 1.f));
    })});
    files.push_back({{GLOW}, DrawPixels(64, 64, [](f32 u, f32 v) {
        const f32 nearness = std::max(1 - std::hypot(u - 0.5f, v - 0.5f) * 2, 0.f), glow = 0.7f * nearness * nearness;
        return ArtColor{glow, 0.7f * glow, 0.35f * glow, 1};
    })});
    files.push_back({{GRASS_TEXTURE}, DrawBlades(0x5C7A38, 0)});
    files.push_back({{FLOWER_TEXTURE}, DrawBlades(0x54743A, 0xE8D860)});
    files.push_back({{FOAM_TEXTURE}, DrawPixels(128, 64, [](f32 u, f32 v) {
        const f32 crest = std::max(1 - std::fabs(v - 0.35f) * 5, 0.f) + std::max(0.5f - v, 0.f) * 0.6f;
        return ArtRgb(0xFFFFFF, std::clamp(crest * (0.4f + 1.2f * GetNoise(u, v / 2)), 0.f, 1.f));
    })});
    files.push_back({{WATER_TEXTURE}, DrawPixels(128, 128, [](f32 u, f32 v) {
        const f32 light = 0.85f + 0.15f * GetNoise(u, v);
        return ArtColor{light, light, light, 1};
    })});
    files.push_back({{RIPPLES}, DrawPixels(128, 128, [](f32 u, f32 v) {
        const f32 slope = 0.03f * std::sin(TURN * (12 * u + 0.4f * std::sin(TURN * v) + 2 * GetNoise(u, v)));
        return ArtColor{0.5f + slope, 0.5f + 0.1f * (GetNoise(v, u) - 0.5f), 1, 1};
    })});
    constexpr u32 colors[u32(WORLD_COLUMNS)] = {0x35562E, 0x5F7F34, 0x5C4532, 0x8C8A84, 0xD8CDB0,
                                          0x9A5238, 0x4A3A2C, 0x3C6478, 0xFFD890};
    CRandomLcg random(5);
    files.push_back({{PROP_IMAGE}, DrawPixels(512, 64, [&](f32 u, f32 v) {
        const ArtColor color = ArtRgb(colors[u32(u * WORLD_COLUMNS)]);
        const f32 light = 1.1f - 0.3f * v + 0.25f * (random.NextFloat() - 0.5f);
        return ArtColor{std::min(color.r * light, 1.f), std::min(color.g * light, 1.f), std::min(color.b * light, 1.f),
                        1};
    })});
}

void WorldAddWaves(std::vector<ContentFile>& files) {
    constexpr struct {
        f32 across, down, turns;
    } swell[] = {{1, 2, 1}, {-2, 1, 1}, {2, 3, -1}, {3, -2, 2}, {-1, -4, 2}};
    for (u32 i = 0; i < WAVES; ++i)
        files.push_back({{FIRST_WAVE + i}, DrawPixels(64, 64, [=, time = f32(i) / WAVES](f32 u, f32 v) {
            f32 waterHeight = 0;
            for (const auto& wave : swell)
                waterHeight += std::sin(TURN * (wave.across * u + wave.down * v + wave.turns * time));
            const f32 light = 0.38f + 0.6f / (1 + 4 * waterHeight * waterHeight);    // bright where the water is level
            return ArtColor{light, light, light, 1};
        })});
}
