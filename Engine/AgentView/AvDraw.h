#pragma once
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"

// For small objects that the agent view draws without a model file.

namespace IAgentView {

enum : u32 {
    LAYER_FADED = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA,       // the model's colour sets the opacity
    LAYER_TINTED = LAYER_FADED | GR_LAYER_CONSTANT_COLOR,
};

// Creates a material that is blended by the texture's alpha.
HandlePtr<HGrMaterial> MaterialFromFile(u32 file, u32 layerFlags, u32 flags, u32 sortOrder = 0);
void ModelSetUniformScale(HGrModel model, f32 scale);                               // and moves it to the origin
// Makes the square from (0, 0) to (1, 1) of the model fill the render target. y points up.
void ModelFillTarget(HGrModel model);

// A bounding box that grows with each point.
struct Box {
    Vec3 min = {1e30f, 1e30f, 1e30f}, max = {-1e30f, -1e30f, -1e30f};
    bool IsEmpty() const { return min.x > max.x; }
    void Add(const Vec3& p) {
        min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
        max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
    }
};

// Interpolates smoothly between two positions, from `previous` to `current`. `beforePrevious` is the position before
// these.
inline Vec3 BlendThreePoints(const Vec3& current, const Vec3& previous, const Vec3& beforePrevious, f32 fraction) {
    const f32 curve = fraction * fraction * (0.75f - 0.25f * fraction);
    return current * (curve + 0.5f * fraction) + previous * (1 - 2 * curve) +
           beforePrevious * (curve - 0.5f * fraction);
}
// Returns true if an object can't have moved that far in the time. It was repositioned or has just become visible, so
// its trail has to start again.
inline bool HasJumped(const Vec3& from, const Vec3& to, f32 seconds) {
    constexpr f32 tolerance = 60, maxSpeed = 5000;
    return Vec3Length(to - from) > tolerance + maxSpeed * seconds;
}

}  // namespace IAgentView
