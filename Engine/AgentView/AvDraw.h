#pragma once
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"

// For the little things that the agent view draws without a model file.

namespace IAgentView {

enum : u32 {
    LAYER_FADED = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA,       // by the model's colour
    LAYER_TINTED = LAYER_FADED | GR_LAYER_CONSTANT_COLOR,
};

HandlePtr<HGrMaterial> MaterialOfFile(u32 file, u32 layerFlags, u32 flags, u32 sortOrder = 0);     // blended by alpha
void ModelSetUniformScale(HGrModel model, f32 scale);                               // at the origin
// From now on the square from (0, 0) to (1, 1) of the model fills whatever it is drawn into; y points up.
void ModelFillTarget(HGrModel model);

// A box that grows around points.
struct Box {
    Vec3 min = {1e30f, 1e30f, 1e30f}, max = {-1e30f, -1e30f, -1e30f};
    bool IsEmpty() const { return min.x > max.x; }
    void Add(const Vec3& p) {
        min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
        max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
    }
};

// A smooth way from `last` (0) to `now` (1) for what was at `before` one step earlier.
inline Vec3 BlendThreePoints(const Vec3& now, const Vec3& last, const Vec3& before, f32 m) {
    const f32 curve = m * m * (0.75f - 0.25f * m);
    return now * (curve + 0.5f * m) + last * (1 - 2 * curve) + before * (curve - 0.5f * m);
}
// Nothing moves so far in the time: it was set there, or comes back into view. What it leaves behind begins anew.
inline bool HasJumped(const Vec3& from, const Vec3& to, f32 seconds) {
    constexpr f32 jolt = 60, fastest = 5000;
    return Vec3Length(to - from) > jolt + fastest * seconds;
}

}  // namespace IAgentView
