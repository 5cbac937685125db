#pragma once
#include "Base/rtl/Math.h"

#include <limits>
#include <optional>
#include <vector>

// The rig moves the camera in an orbit around a target. Yaw, pitch and distance smoothly approach their goals, and the
// camera stays above the terrain. Angles are in radians, and a positive pitch looks down. The z axis points down. A
// rate is a speed relative to the remaining distance: at a rate of 6, the speed is 6 times that distance per second.

constexpr f32 CAM_DEGREE = PI / 180;
constexpr f32 CAM_INFINITE = std::numeric_limits<f32>::infinity();
// Conversions between a yaw and a direction. CamWrap returns an equivalent angle from -PI to PI.
inline Vec2 CamHeading(f32 yaw) { return {std::cos(yaw), std::sin(yaw)}; }
inline f32  CamYaw(Vec2 heading) { return std::atan2(heading.y, heading.x); }
inline f32 CamWrap(f32 angle) { return std::remainder(angle, TURN); }
inline Vec2 CamToVec2(const Vec3& v) { return {v.x, v.y}; }

// A point that smoothly follows a goal. It jumps to the first goal. If jumps are allowed, it also jumps to a new goal
// that is far from the previous one.
struct CCamSmoothPoint {
    Vec3 current, goal;
    bool isSet = false;

    void Set(const Vec3& point) { *this = {point, point, true}; }
    void Approach(f32 seconds, const Vec3& next, f32 rate, bool mayJump, f32 maxSpeed = CAM_INFINITE);
    // Moves around the pivot instead of in a straight line, and may jump.
    void ApproachAround(f32 seconds, const Vec3& next, const Vec3& pivot);
};

struct CCamRig {
    static constexpr f32 NORMAL_RATE = 6, DEFAULT_MIN_DISTANCE = 25, DEFAULT_MAX_DISTANCE = 900;
    struct PitchCurve { f32 nearPitch, farPitch, nearDistance, farDistance; };

    void Reset(f32 usualFieldOfView);           // keeps pitch, distance, limits and flags
    void Update(f32 seconds, f32 rate, const Vec3& subject, Vec2 facing, f32 wantedFieldOfView);
    // Places the camera at `newEye`, independently of the angles and the distance. If `blends` is set, it moves there
    // smoothly. Otherwise, it jumps.
    void SetDirect(f32 seconds, const Vec3& newEye, const Vec3& newTarget, f32 newFieldOfView, bool blends);

    void SetYaw(f32 angle, bool isImmediate = false);
    void TurnYaw(f32 angle, bool isImmediate);
    void FaceDirection(Vec2 heading);               // ignores a zero vector
    void TurnPitch(f32 angle, bool isImmediate);    // afterwards, the pitch no longer depends on the distance
    void Zoom(f32 change, bool isImmediate);
    void SetLimits(f32 nearest, f32 furthest) { minDistance = nearest, maxDistance = furthest; }
    void SetPitchCurve(const PitchCurve& next) { curve = next, pitchFollowsDistance = true; }
    f32  PitchForDistance(f32 orbitDistance) const;

    // SetView is for modes with a view of their own. It saves the player's view, which RestoreView restores.
    void SetView(f32 angle, f32 orbitDistance);
    void RestoreView();

    std::optional<f32> yaw, yawGoal;            // not set before the first update
    f32 pitch = 0, pitchGoal = 0.224f;
    f32 distance = 400, distanceGoal = 400, minDistance = DEFAULT_MIN_DISTANCE, maxDistance = DEFAULT_MAX_DISTANCE;
    f32 height = 0, heightGoal = 0;             // added to the subject's z
    PitchCurve curve = {-22.5f * CAM_DEGREE, 30 * CAM_DEGREE, DEFAULT_MIN_DISTANCE, DEFAULT_MAX_DISTANCE};
    bool pitchFollowsDistance = false;          // along `curve`, until the player changes the pitch
    bool savesView = false;                     // the yaw and distance are the player's, so changes are saved

    bool collides = true;                       // moves closer if something blocks the view of the target
    // LooksOver: tilts until the terrain doesn't block the view of the target. KeepsAbove: only stays above it.
    enum class Ground { LooksOver, KeepsAbove, Ignores } ground = Ground::LooksOver;

    // Seconds since these events
    f32 sinceTurn = CAM_INFINITE, sinceInput = CAM_INFINITE, sinceClickMove = CAM_INFINITE;
    f32 sinceInteract = CAM_INFINITE, sinceZoom = CAM_INFINITE, sinceReset = 0;

    CCamSmoothPoint eye, reverseEye, target;    // `reverseEye` is the camera position for looking behind
    f32 fieldOfView = 75 * CAM_DEGREE;

private:
    struct View { Vec3 eye, reverseEye, target; };

    void ApproachGoals(f32 fraction);
    f32  TerrainPitch(Vec2 heading, const Vec3& lookAt);
    Vec3 FindEyePosition(Vec2 heading, const Vec3& lookAt);
    View FindView(const Vec3& subject);

    std::optional<f32> m_savedYaw;
    f32 m_savedDistance = 400;
    struct SavedPitch { f32 goal; bool followsDistance; PitchCurve curve; };
    std::optional<SavedPitch> m_savedPitch;
    f32 m_rate = NORMAL_RATE;
    std::vector<Vec3> m_profile;
};

// Raises a sphere that intersects the terrain or is below it, until it rests on the surface. Returns the new centre.
Vec3 CamTerrainPushOut(const Vec3& centre, f32 radius);
