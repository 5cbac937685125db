#pragma once
#include "Base/rtl/Math.h"

#include <limits>
#include <optional>
#include <vector>

// The camera as it orbits a point: yaw, pitch and distance follow their goals, and the eye keeps out of the ground.
// Angles are radians, a pitch above 0 looks down; z grows downward.

constexpr f32 CAM_DEGREE = PI / 180;
constexpr f32 CAM_NEVER = std::numeric_limits<f32>::infinity();
inline Vec2 CamHeading(f32 yaw) { return {std::cos(yaw), std::sin(yaw)}; }
inline f32  CamYaw(Vec2 heading) { return std::atan2(heading.y, heading.x); }
inline f32 CamWrap(f32 angle) { return std::remainder(angle, TURN); }
inline Vec2 CamFlat(const Vec3& v) { return {v.x, v.y}; }

// A point that follows a goal. It jumps to the first one and, where it may, to one that is far from the last.
struct CCamSmoothPoint {
    Vec3 current, goal;
    bool isSet = false;

    void Set(const Vec3& point) { *this = {point, point, true}; }
    void Approach(f32 seconds, const Vec3& next, f32 rate, bool mayJump, f32 maxSpeed = CAM_NEVER);
    void ApproachAround(f32 seconds, const Vec3& next, const Vec3& pivot);
};

struct CCamRig {
    static constexpr f32 USUAL_RATE = 6, NEAREST = 25, FURTHEST = 900;
    struct PitchCurve { f32 nearPitch, farPitch, nearDistance, farDistance; };

    void Reset(f32 usualFieldOfView);           // keeps pitch, distance, their limits and the switches
    void Update(f32 seconds, f32 rate, const Vec3& subject, Vec2 facing, f32 wantedFieldOfView);
    void SetDirect(f32 seconds, const Vec3& newEye, const Vec3& newTarget, f32 newFieldOfView, bool blends);

    void SetYaw(f32 angle, bool atOnce = false);
    void TurnYaw(f32 by, bool atOnce);
    void FaceDirection(Vec2 heading);           // none changes nothing
    void TurnPitch(f32 by, bool atOnce);        // from now on the distance no longer chooses it
    void Zoom(f32 by, bool atOnce);
    void SetLimits(f32 nearest, f32 furthest) { minDistance = nearest, maxDistance = furthest; }
    void SetPitchCurve(const PitchCurve& next) { curve = next, pitchFollowsDistance = true; }
    f32  PitchForDistance(f32 at) const;

    // A mode with a view of its own leaves the player's to come back to.
    void SetView(f32 angle, f32 at);
    void RestoreView();

    std::optional<f32> yaw, yawGoal;            // not set until the first update
    f32 pitch = 0, pitchGoal = 0.224f;
    f32 distance = 400, distanceGoal = 400, minDistance = NEAREST, maxDistance = FURTHEST;
    f32 height = 0, heightGoal = 0;             // added to the subject's z
    PitchCurve curve = {-22.5f * CAM_DEGREE, 30 * CAM_DEGREE, NEAREST, FURTHEST};
    bool pitchFollowsDistance = false;
    bool remembersView = false;

    bool collides = true;                       // with what stands between the target and the eye
    enum class Ground { LooksOver, KeepsAbove, Ignores } ground = Ground::LooksOver;

    // Seconds since the player did this
    f32 sinceTurn = CAM_NEVER, sinceInput = CAM_NEVER, sinceClickMove = CAM_NEVER, sinceInteract = CAM_NEVER;
    f32 sinceZoom = CAM_NEVER, sinceReset = 0;

    CCamSmoothPoint eye, reverseEye, target;    // the second looks back
    f32 fieldOfView = 75 * CAM_DEGREE;

private:
    f32 TerrainPitch(Vec2 heading, const Vec3& lookAt);

    std::optional<f32> m_savedYaw;
    f32 m_savedDistance = 400;
    struct SavedPitch { f32 goal; bool followsDistance; PitchCurve curve; };
    std::optional<SavedPitch> m_savedPitch;
    f32 m_rate = USUAL_RATE;
    std::vector<Vec3> m_profile;
};

// Lifts a ball that is in the terrain, or under it, until it lies on it.
Vec3 CamTerrainPushOut(const Vec3& centre, f32 radius);
