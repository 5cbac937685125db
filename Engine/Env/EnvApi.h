#pragma once
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Services/MapTypes.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

// The environment of a map: fog, light, sky, clouds, water and wind. A map has a default environment, and any number of
// local ones that replace it inside a circle or an outline. Near its border, a local environment is mixed with the
// default one.

struct EnvManager;
struct EnvCloser {
    void operator()(EnvManager* env) const;
};
using EnvPtr = std::unique_ptr<EnvManager, EnvCloser>;

// File names are empty if there is no file.
struct EnvCloudPart {
    f32 opacity = 1;
    f32 fadeBand = 0;                             // mountains above `height * (1 - 2 * fadeBand)` fade the clouds
    f32 height = 1600;
    f32 textureScale = 4;
    f32 scrollSpeed = 0.5f;
    std::u16string texture;
};
struct EnvPostPart {
    f32     bloom = 0;
    f32     saturation = 1, tintAmount = 0;
    GrColor tint = 0xFFFFFFFF;
};
struct EnvFogPart {
    GrColor color = 0xFF608080;
    f32     start = 5000, end = 15000;
    f32     hazeStart = -1000, hazeEnd = -1000;   // heights where the haze starts and ends
};
struct EnvLightPart {
    GrColor ambientColor = 0xFFC8C8FF;
    f32     ambientIntensity = 0.7f;
    GrColor sunColor = 0xFFFFFF80;
    f32     sunIntensity = 0.8f;
    f32     sunAngle = 0.7853982f;                // above the horizon in the west, in radians
};
struct EnvSkyPart {
    f32 upperDomeScale = 1;
    f32 hazeBias = 0, hazeHeight = 0;
    std::u16string layers[3];                     // background, clouds in front of it, clouds on the upper dome
    f32 scrollSpeed = 0, upperScrollSpeed = 0;
    f32 sunSize = 0;
    std::u16string sunTexture;
};
struct EnvWaterPart {
    u32 kind = 1;                                 // 0 to 3
    u32 reflectionFlags = 7;                      // EnvReflectionFlags
    f32 level = 0;
    f32 waveHeight = 1, detailScale = 1, bumpStrength = 1, detailScrollSpeed = 1, patternScale = 1,
        patternScrollSpeed = 1, fresnel = 0.5f, specularStrength = 0, spotSize = 0.5f;
    GrColor absorption = 0xC080B0D0, pattern = 0x60808080;
    std::u16string baseTexture, bumpTexture;
};
enum EnvReflectionFlags : u32 { ENV_REFLECT_AGENTS = 0x1, ENV_REFLECT_PROPS = 0x2, ENV_REFLECT_TERRAIN = 0x4 };
struct EnvWindPart {
    f32 azimuth = 0, elevation = 0;               // radians
    f32 gust = 0;                                 // 0 (steady) to 1 (random)
    f32 speed = 0;
};
struct EnvSettings {
    EnvCloudPart clouds;
    EnvPostPart  post;
    EnvFogPart   fog;
    EnvLightPart light;
    EnvSkyPart   sky;
    EnvWaterPart water;
    EnvWindPart  wind;
};

class TrnTerrain;
EnvPtr EnvCreateDefault(const Rect& mapRect);
// Returns null if the chunk is corrupt. If `terrain` isn't null, clouds fade where mountains rise into them.
EnvPtr EnvImport(const Rect& mapRect, std::span<const u8> data, const MapNames& names, const TrnTerrain* terrain);

// Mixes the settings for a position, and applies fog, light and wind to the renderer.
void EnvUpdate(EnvManager& env, f32 seconds, const Vec3& position, const Vec3& viewDirection);
void EnvCollectModels(EnvManager& env, const Vec3& eye, std::vector<HGrModel>& models);

const EnvSettings& EnvGetSettings(const EnvManager& env);       // as mixed by the last EnvUpdate
const EnvSettings& EnvGetDefaultSettings(const EnvManager& env);
Vec3 EnvGetSunDirection(const EnvManager& env);                 // direction in which the light travels
Vec2 EnvGetWindDirection(const EnvManager& env);
f32  EnvGetWindFactor(const EnvManager& env);                   // how strongly plants sway
f32  EnvGetPropDistance(const EnvManager& env);                 // distance from which fog hides props

// Copies the settings of the environment with the tag `source` to the one with the tag `target`, or to the default
// environment if there is no such target. In spite of the function's name, nothing fades: the new settings apply
// immediately.
void EnvFade(EnvManager& env, u32 target, u32 source);

// A fireworks show. While it runs, the default environment is set to night. EnvFireworksStart does nothing if a show is
// already running.
struct EnvFireworksDesc {
    const char16_t* textures[3];                  // flashes and rings, sparks, smoke
    const char16_t* sky;                          // `sky` and `sound` may be null
    const char16_t* sound;
    u32 colorSet;                                 // 0 or 1
};
void EnvFireworksStart(EnvManager& env, const EnvFireworksDesc& desc);
void EnvFireworksStop(EnvManager& env);

void EnvSetFogScale(f32 scale);                                 // applies to all maps
void EnvLightZoneUse(EnvManager& env, u32 zone);                // MapLightZone
