#include "Engine/Env/EnvInt.h"
#include "Engine/Graphics/GrLight.h"

namespace {

constexpr f32 FILL_INTENSITY = 0.35f;             // of the sun's
constexpr f32 FILL_ANGLE = PI / 3;
constexpr GrColor WHITE = 0xFFFFFFFF;
constexpr u32 LAMP_CELLS = 32;                    // times 96 units

Vec3 SunDirection(const EnvLightPart& light) { return {std::cos(light.sunAngle), 0, std::sin(light.sunAngle)}; }

// Turns a vector about an axis of length 1.
Vec3 Turn(const Vec3& v, const Vec3& axis, f32 angle) {
    const f32 c = std::cos(angle), s = std::sin(angle);
    return v * c + Vec3Cross(axis, v) * s + axis * (Vec3Dot(axis, v) * (1 - c));
}

} // namespace

void EnvLightState::Create(const Rect& mapRect, const EnvLightPart& light) {
    sunDirection = SunDirection(light);
    sun.reset(GrLightCreate(GR_LIGHT_DIRECTIONAL, light.sunColor, light.sunIntensity));
    fillZone.reset(GrLightZoneCreate(0));
    fill.reset(GrLightCreateInZone(fillZone.get(), GR_LIGHT_DIRECTIONAL, WHITE, light.sunIntensity * FILL_INTENSITY));
    sunZone.reset(GrLightZoneCreate(0));
    zoneSun.reset(GrLightCreateInZone(sunZone.get(), GR_LIGHT_DIRECTIONAL, light.sunColor, light.sunIntensity));
    for (HGrLight each : {sun.get(), zoneSun.get()}) {
        GrLightSetDirection(each, sunDirection, false);
        GrLightSetAmbient(each, light.ambientColor, light.ambientIntensity);
    }
    for (HGrLight each : {sun.get(), fill.get(), zoneSun.get()})
        GrLightEnable(each);
    GrLightZoneSetPartition(nullptr, mapRect, LAMP_CELLS);
}

void EnvLightState::Update(const Vec3& viewDirection, const EnvLightPart& before, const EnvLightPart& now) {
    sunDirection = SunDirection(now);
    if (now.sunColor != before.sunColor || now.sunIntensity != before.sunIntensity) {
        for (HGrLight each : {sun.get(), zoneSun.get()})
            GrLightSetDiffuse(each, now.sunColor, now.sunIntensity);
        GrLightSetDiffuse(fill.get(), WHITE, now.sunIntensity * FILL_INTENSITY);
    }
    for (HGrLight each : {sun.get(), zoneSun.get()}) {
        if (now.ambientColor != before.ambientColor || now.ambientIntensity != before.ambientIntensity)
            GrLightSetAmbient(each, now.ambientColor, now.ambientIntensity);
        if (now.sunAngle != before.sunAngle)
            GrLightSetDirection(each, sunDirection, false);
    }
    Vec3 axis = {viewDirection.y, -viewDirection.x, 0};
    if (!axis.Normalize())
        axis = {1, 0, 0};                         // straight up or down any will do
    GrLightSetDirection(fill.get(), Turn(-viewDirection, axis, FILL_ANGLE), false);
}

void EnvLightZoneUse(EnvManager& env, u32 zone) {
    switch (zone) {
    case MAP_LIGHTS_DEFAULT: return GrLightZoneResetCurrent();
    case MAP_LIGHTS_FILL: return GrLightZoneSetCurrent(env.lights.fillZone.get());
    case MAP_LIGHTS_SUN: return GrLightZoneSetCurrent(env.lights.sunZone.get());
    }
    FATAL("No such light zone");
}
