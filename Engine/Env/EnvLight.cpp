/*
 * Lights a map with one directional sun for the world and two light zones, each with a directional
 * light of its own, for models that choose them. Create makes all the handles that Update and
 * EnvLightZoneUse rely on, so it has to run first. Update then carries changes in the settings
 * over to the lights.
 */
#include "Engine/Env/EnvInt.h"
#include "Engine/Graphics/GrLight.h"

namespace {

constexpr f32 FILL_INTENSITY = 0.35f;             // relative to the sun
constexpr f32 FILL_ANGLE = PI / 3;
constexpr GrColor WHITE = 0xFFFFFFFF;
constexpr u32 LAMP_CELLS = 32;                    // terrain cells per cell of the grid for lamps

// The direction in which the light travels, always in the x-z plane: angle 0 gives {1, 0, 0}, and
// PI / 2 gives about {0, 0, 1}, straight down.
Vec3 GetSunDirection(const EnvLightPart& light) { return {std::cos(light.sunAngle), 0, std::sin(light.sunAngle)}; }

// Rotates a vector about an axis of length 1.
Vec3 Rotate(const Vec3& v, const Vec3& axis, f32 angle) {
    const f32 cosine = std::cos(angle), sine = std::sin(angle);
    // The last term is 0 if the axis is perpendicular to the vector, as it is in Update.
    return v * cosine + Vec3Cross(axis, v) * sine + axis * (Vec3Dot(axis, v) * (1 - cosine));
}

} // namespace

// Creates the sun, and the light zones for models that are drawn with MAP_LIGHTS_FILL or MAP_LIGHTS_SUN.
void EnvLightState::Create(const Rect& mapRect, const EnvLightPart& light) {
    sunDirection = GetSunDirection(light);
    sun.reset(GrLightCreate(GR_LIGHT_DIRECTIONAL, light.sunColor, light.sunIntensity));
    fillZone.reset(GrLightZoneCreate(0));
    fillLight.reset(
        GrLightCreateInZone(fillZone.get(), GR_LIGHT_DIRECTIONAL, WHITE, light.sunIntensity * FILL_INTENSITY));
    sunZone.reset(GrLightZoneCreate(0));
    sunZoneLight.reset(GrLightCreateInZone(sunZone.get(), GR_LIGHT_DIRECTIONAL, light.sunColor, light.sunIntensity));
    // The fill light gets no direction here; it has none of its own until the first Update.
    for (HGrLight sunLight : {sun.get(), sunZoneLight.get()}) {
        GrLightSetDirection(sunLight, sunDirection, false);
        GrLightSetAmbient(sunLight, light.ambientColor, light.ambientIntensity);
    }
    for (HGrLight handle : {sun.get(), fillLight.get(), sunZoneLight.get()})
        GrLightEnable(handle);
    GrLightZoneSetPartition(nullptr, mapRect, LAMP_CELLS);
}

// Only changes what is different from the previous settings, except for the fill light, which follows the camera.
void EnvLightState::Update(const Vec3& viewDirection, const EnvLightPart& previous, const EnvLightPart& current) {
    // Set even if the angle is unchanged; EnvSky::Update compares it with the direction its sun
    // was built for.
    sunDirection = GetSunDirection(current);
    // `previous` must be what the lights were last set from, or a change is missed.
    if (current.sunColor != previous.sunColor || current.sunIntensity != previous.sunIntensity) {
        for (HGrLight light : {sun.get(), sunZoneLight.get()})
            GrLightSetDiffuse(light, current.sunColor, current.sunIntensity);
        GrLightSetDiffuse(fillLight.get(), WHITE, current.sunIntensity * FILL_INTENSITY);
    }
    for (HGrLight light : {sun.get(), sunZoneLight.get()}) {
        if (current.ambientColor != previous.ambientColor || current.ambientIntensity != previous.ambientIntensity)
            GrLightSetAmbient(light, current.ambientColor, current.ambientIntensity);
        if (current.sunAngle != previous.sunAngle)
            GrLightSetDirection(light, sunDirection, false);
    }
    const Vec3 axis = EnvGetHorizontalAxis(viewDirection);
    // For a view along {1, 0, 0}, this gives about {-0.5, 0, -0.87}: back towards the camera and
    // upwards.
    GrLightSetDirection(fillLight.get(), Rotate(-viewDirection, axis, FILL_ANGLE), false);
}

void EnvLightZoneUse(EnvManager& env, u32 zone) {
    switch (zone) {
    case MAP_LIGHTS_DEFAULT: return GrLightZoneResetCurrent();
    case MAP_LIGHTS_FILL: return GrLightZoneSetCurrent(env.lights.fillZone.get());
    case MAP_LIGHTS_SUN: return GrLightZoneSetCurrent(env.lights.sunZone.get());
    }
    // Every valid zone has returned by now.
    FATAL("Invalid light zone");
}
