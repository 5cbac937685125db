#include "Ui/Game/GmCamRig.h"
#include "Engine/Map/MapQuery.h"

#include <algorithm>

namespace {

constexpr f32 SMOOTHING = 10;                   // rate for the camera's position, its target and the field of view
constexpr f32 MAX_PITCH = 54 * CAM_DEGREE;

f32 StepFraction(f32 rate, f32 seconds) { return std::clamp(rate * seconds, 0.0f, 1.0f); }
f32 ApproachAngle(f32 current, f32 goal, f32 fraction) { return CamWrap(current + CamWrap(goal - current) * fraction); }

bool IsJump(const CCamSmoothPoint& point, const Vec3& next) {
    constexpr f32 far = 500;
    return Vec3LengthSq(next - point.goal) >= far * far;
}

// Lowers a sphere until it touches the edge from `a` to `b`. `centre` is where the sphere is, seen from above. Returns
// the z of the sphere's centre, or infinity if it misses the edge. Up is negative.
f32 DropOnEdge(Vec2 centre, f32 radius, const Vec3& a, const Vec3& b) {
    // The centre's position relative to the edge, seen from above: how far it is along the edge, and how far beside it.
    const f32 length = Vec2Length(CamToVec2(b - a));
    const Vec2 along = CamToVec2(b - a) * (1 / length), offset = centre - CamToVec2(a);
    const f32 edgePosition = Vec2Dot(offset, along);
    const f32 sideDistance = offset.x * along.y - offset.y * along.x;
    // The vertical plane through the edge cuts the sphere in a circle.
    const f32 circleRadiusSq = radius * radius - sideDistance * sideDistance;
    if (circleRadiusSq < 0)
        return CAM_INFINITE;
    // On a slope, the circle doesn't touch the edge with its lowest point. The two points are apart by the radius times
    // the sine of the slope's angle. The circle can't touch anything beyond the ends of the edge.
    const f32 slope = (b.z - a.z) / length;
    const f32 shift = std::sqrt(circleRadiusSq) * slope / std::hypot(1.0f, slope);
    const f32 touch = std::clamp(edgePosition - shift, 0.0f, length);
    const f32 touchZ = a.z + slope * touch;
    const f32 heightSq = circleRadiusSq - (touch - edgePosition) * (touch - edgePosition);
    return heightSq < 0 ? CAM_INFINITE : touchZ - std::sqrt(heightSq);
}

// Returns true if the point is on the left of the line from `from` to `to`, seen from above.
bool IsLeftOfLine(Vec2 point, const Vec3& from, const Vec3& to) {
    return (to.x - from.x) * (point.y - from.y) >= (to.y - from.y) * (point.x - from.x);
}

// Lowers a sphere until it touches the triangle. `centre` is where the sphere is, seen from above. Returns the z of the
// sphere's centre, or infinity if it misses the triangle.
f32 DropOnTriangle(Vec2 centre, f32 radius, const Vec3& a, const Vec3& b, const Vec3& c) {
    Vec3 up = Vec3Normalize(Vec3Cross(b - a, c - a));
    if (up.z > 0)
        up = -up;
    // The sphere would touch the triangle's plane here. If that is outside the triangle, it touches an edge instead.
    const Vec2 touch = centre - CamToVec2(up) * radius;
    const bool isLeftOfAB = IsLeftOfLine(touch, a, b), isLeftOfBC = IsLeftOfLine(touch, b, c),
               isLeftOfCA = IsLeftOfLine(touch, c, a);
    const bool isInside = isLeftOfAB == isLeftOfBC && isLeftOfBC == isLeftOfCA;
    if (isInside) {
        const f32 planeZ = a.z - Vec2Dot(CamToVec2(up), touch - CamToVec2(a)) / up.z;
        return planeZ + up.z * radius;
    }
    return std::min(
        {DropOnEdge(centre, radius, a, b), DropOnEdge(centre, radius, b, c), DropOnEdge(centre, radius, c, a)});
}

// Used by FindClearSlope for the last segment of the terrain's profile, which crosses the sphere that the camera moves
// on. If the segment blocks a line of sight with this slope, returns the slope to that crossing, otherwise `slope`
// itself.
f32 AvoidLastSegment(Vec2 begin, Vec2 end, f32 slope, f32 radiusSq) {
    const f32 m = (end.y - begin.y) / (end.x - begin.x), c = end.y - m * end.x;     // the segment is y = m * x + c
    const f32 crossingX = m == slope ? end.x : c / (slope - m);     // of the segment and the line of sight
    const bool isBlocked = end.y < slope * end.x && Vec2LengthSq({crossingX, slope * crossingX}) < radiusSq;
    // The segment leaves the sphere where x^2 + (m * x + c)^2 = radiusSq.
    const f32 discriminant = c * m * c * m - (m * m + 1) * (c * c - radiusSq);
    if (!isBlocked || discriminant < 0)
        return slope;
    const f32 exitX = (std::sqrt(discriminant) - c * m) / (m * m + 1);
    return exitX > 0 ? m + c / exitX : slope;
}

// Returns the slope of a line of sight that begins at `lookAt` and passes over the terrain. This is `slope` itself if
// the terrain doesn't block it. `profile` has the terrain's points from the target to the camera.
//
// All of this is calculated in the vertical plane through the target: x is the distance from the target, and y is the
// change of z. A higher position has a lower z, so a line that rises more has a lower slope.
f32 FindClearSlope(const std::vector<Vec3>& profile, const Vec3& lookAt, f32 distance, f32 slope) {
    constexpr f32 clearance = 40;               // above the terrain, at the camera; it decreases towards the target
    constexpr f32 ignored = 25;                 // terrain closer to the target is under the character
    const f32 reachSq = distance * distance;    // the camera moves on a sphere with this radius
    Vec2 lastWithinReach;
    for (const Vec3& point : profile) {
        const f32 x = Vec2Length(CamToVec2(point - lookAt));
        const f32 terrainY = point.z - x * clearance / distance - lookAt.z;
        const f32 sightY = std::min(slope * x, terrainY);           // of a line of sight that passes over this point
        const bool isWithinReach = Vec2LengthSq({x, sightY}) < reachSq;
        if (isWithinReach) {
            if (x >= ignored)
                slope = std::min(slope, terrainY / x);
            lastWithinReach = {x, terrainY};
        } else if (x > lastWithinReach.x) {
            // The sphere crosses the terrain between the last point within reach and this one.
            return AvoidLastSegment(lastWithinReach, {x, terrainY}, slope, reachSq);
        }
    }
    return slope;
}

// Returns the greatest z, and so the lowest position, of the camera. It is far enough above the sea, or above a lake in
// which the character is wading, that the near plane doesn't clip the water.
f32 GetMaxZAboveWater(f32 head) {
    constexpr f32 clearance = 36;
    const f32 water = MapGetWaterHeight();
    return (head < water ? std::min(water, 0.0f) : 0) - clearance;
}

// Returns the position of the camera after moving it in front of what blocks the view.
Vec3 AvoidObstacles(const Vec3& lookAt, const Vec3& position) {
    constexpr f32 cameraRadius = 50;
    constexpr u32 solidProps = 0x4;
    f32 visibleFraction = 1;
    const bool isBlocked = MapTestLineOfSight(lookAt, position, solidProps, &visibleFraction);
    return CamTerrainPushOut(isBlocked ? lookAt + (position - lookAt) * visibleFraction : position, cameraRadius);
}

constexpr f32 TERRAIN_CELL = 96;                // the side of a cell of the terrain's grid

// Returns a corner of the terrain's grid. Row 0 has the highest y.
Vec3 GetTerrainCorner(const Rect& map, s32 column, s32 row) {
    constexpr f32 margin = 0.01f;               // keeps the point inside the map
    const f32 x = map.left + TERRAIN_CELL * f32(column), y = map.bottom - TERRAIN_CELL * f32(row);
    const Vec2 insideMap = {std::clamp(x, map.left + margin, map.right - margin),
                            std::clamp(y, map.top + margin, map.bottom - margin)};
    return {x, y, MapGetTerrainAltitude(insideMap)};
}

// Returns the columns or rows of the grid that a sphere covers. `position` is that of its centre, from the first column
// or row, and `mapSize` is the size of the map in the same direction.
struct CellRange { s32 first, end; };
CellRange FindCells(f32 position, f32 radius, f32 mapSize) {
    return {s32(std::max(position - radius, 0.0f) / TERRAIN_CELL),
            s32(std::ceil(std::min(position + radius, mapSize) / TERRAIN_CELL))};
}

}  // namespace

Vec3 CamTerrainPushOut(const Vec3& centre, f32 radius) {
    const Rect map = MapGetRect();
    if (centre.x < map.left || centre.x >= map.right || centre.y < map.top || centre.y >= map.bottom)
        return centre;
    const CellRange columns = FindCells(centre.x - map.left, radius, map.Width());
    const CellRange rows = FindCells(map.bottom - centre.y, radius, map.Height());
    const Vec2 position = CamToVec2(centre);
    f32 z = centre.z;
    for (s32 row = rows.first; row < rows.end; ++row) {
        for (s32 column = columns.first; column < columns.end; ++column) {
            // Each cell consists of two triangles. The highest position, which has the lowest z, is above all of them.
            const Vec3 a = GetTerrainCorner(map, column, row), b = GetTerrainCorner(map, column + 1, row);
            const Vec3 c = GetTerrainCorner(map, column, row + 1), d = GetTerrainCorner(map, column + 1, row + 1);
            z = std::min({z, DropOnTriangle(position, radius, a, b, c), DropOnTriangle(position, radius, c, b, d)});
        }
    }
    return {centre.x, centre.y, z};
}

void CCamSmoothPoint::Approach(f32 seconds, const Vec3& next, f32 rate, bool mayJump, f32 maxSpeed) {
    if (!isSet || (mayJump && IsJump(*this, next)))
        return Set(next);
    goal = next;
    const Vec3 step = (goal - current) * StepFraction(rate, seconds);
    current += Vec3Length(step) > maxSpeed * seconds ? Vec3Normalize(step) * (maxSpeed * seconds) : step;
}

// Moves on an arc around `pivot`. In a straight line, the point would come closer to the pivot on its way.
void CCamSmoothPoint::ApproachAround(f32 seconds, const Vec3& next, const Vec3& pivot) {
    const Vec3 currentOffset = current - pivot, nextOffset = next - pivot;
    if (!isSet || IsJump(*this, next) || currentOffset == Vec3() || nextOffset == Vec3())
        return Set(next);
    goal = next;
    const f32 fraction = StepFraction(SMOOTHING, seconds);
    const auto getPitch = [](const Vec3& v) { return std::atan2(v.z, Vec2Length(CamToVec2(v))); };
    const f32 radius = std::lerp(Vec3Length(currentOffset), Vec3Length(nextOffset), fraction);
    const f32 pitch = std::lerp(getPitch(currentOffset), getPitch(nextOffset), fraction);
    const f32 yaw = ApproachAngle(CamYaw(CamToVec2(currentOffset)), CamYaw(CamToVec2(nextOffset)), fraction);
    const Vec2 flat = CamHeading(yaw) * std::cos(pitch);
    current = pivot + Vec3{flat.x, flat.y, std::sin(pitch)} * radius;
}

void CCamRig::Reset(f32 usualFieldOfView) {
    yaw = yawGoal = m_savedYaw = std::nullopt;
    eye = reverseEye = target = {};
    m_rate = NORMAL_RATE;
    sinceReset = heightGoal = 0;
    fieldOfView = usualFieldOfView;
}

void CCamRig::SetYaw(f32 angle, bool isImmediate) {
    yawGoal = CamWrap(angle);
    if (savesView)
        m_savedYaw = yawGoal;
    if (isImmediate)
        yaw = yawGoal;
}

void CCamRig::TurnYaw(f32 angle, bool isImmediate) {
    if (yawGoal)
        SetYaw(*yawGoal + angle, isImmediate);
}

void CCamRig::FaceDirection(Vec2 heading) {
    if (heading != Vec2())
        SetYaw(CamYaw(heading));
}

void CCamRig::TurnPitch(f32 angle, bool isImmediate) {
    pitchFollowsDistance = false;
    pitchGoal = std::clamp(pitchGoal + angle, -MAX_PITCH, MAX_PITCH);
    if (isImmediate)
        pitch = pitchGoal;
}

void CCamRig::Zoom(f32 change, bool isImmediate) {
    distanceGoal = std::min(std::max(distanceGoal + change, minDistance), maxDistance);
    if (savesView)
        m_savedDistance = distanceGoal;
    if (isImmediate)
        distance = distanceGoal;
}

void CCamRig::SetView(f32 angle, f32 orbitDistance) {
    if (savesView)
        m_savedPitch = {pitchGoal, pitchFollowsDistance, curve};
    savesView = false;
    yawGoal = angle;
    distanceGoal = orbitDistance;
}

void CCamRig::RestoreView() {
    savesView = true;
    yawGoal = m_savedYaw;
    distanceGoal = m_savedDistance;
    if (const auto saved = std::exchange(m_savedPitch, {})) {
        pitchGoal = saved->goal;
        pitchFollowsDistance = saved->followsDistance;
        curve = saved->curve;
    }
}

f32 CCamRig::PitchForDistance(f32 orbitDistance) const {
    const auto bend = [this](f32 d) { return std::pow(std::max(d - curve.nearDistance, 0.0f) + 1, 0.35f) - 1; };
    const f32 fraction = std::min(bend(orbitDistance) / bend(curve.farDistance), 1.0f);
    return std::lerp(curve.nearPitch, curve.farPitch, fraction);
}

// Returns the smallest pitch at which the terrain doesn't block the line of sight.
f32 CCamRig::TerrainPitch(Vec2 heading, const Vec3& lookAt) {
    m_profile.clear();
    if (ground != Ground::LooksOver || distance <= 0)
        return pitch;
    const Vec2 begin = CamToVec2(lookAt), end = begin - heading * distance;
    if (!MapQueryTerrainLine(begin, end, m_profile))
        return pitch;
    const f32 slope = -std::tan(pitch), clearSlope = FindClearSlope(m_profile, lookAt, distance, slope);
    return clearSlope == slope ? pitch : -std::atan(clearSlope);
}

// Moves the angles, the distance and the height towards their goals.
void CCamRig::ApproachGoals(f32 fraction) {
    constexpr f32 maxDepthBelowTarget = 60;
    distanceGoal = std::min(std::max(distanceGoal, minDistance), maxDistance);
    if (pitchFollowsDistance)
        pitchGoal = PitchForDistance(distanceGoal);
    yaw = ApproachAngle(yaw.value_or(*yawGoal), *yawGoal, fraction);
    pitch = ApproachAngle(pitch, pitchGoal, fraction);
    distance = std::lerp(distance, distanceGoal, fraction);
    height = std::lerp(height, heightGoal, fraction);
    // A camera that looks up is below the target. It comes closer, so that it doesn't get too far below.
    if (!pitchFollowsDistance && pitch < 0) {
        const f32 depthPerDistance = std::max(-std::sin(pitch), 0.001f);
        const f32 allowedDistance = maxDepthBelowTarget / depthPerDistance;
        distance = std::max(std::min(allowedDistance, distance), minDistance);
    }
}

// Returns the position from which the camera looks at `lookAt` in the direction `heading`.
Vec3 CCamRig::FindEyePosition(Vec2 heading, const Vec3& lookAt) {
    constexpr f32 minHeight = 100;              // above the ground
    const f32 clearPitch = TerrainPitch(heading, lookAt);
    const Vec2 back = heading * (distance * std::cos(clearPitch));
    Vec3 position = lookAt - Vec3{back.x, back.y, distance * std::sin(clearPitch)};
    if (ground == Ground::KeepsAbove)
        position.z = std::min(position.z, MapQueryAltitudeValue({position.x, position.y, 0}) - minHeight);
    return position;
}

// Returns the positions that the camera and its target should have for the current angles and distance. `reverseEye` is
// the camera's position for looking behind.
CCamRig::View CCamRig::FindView(const Vec3& subject) {
    constexpr f32 minCollisionDistance = 55;
    const Vec2 heading = CamHeading(*yaw);
    const f32 head = subject.z + height, maxZ = GetMaxZAboveWater(head);
    const Vec3 lookAt = {subject.x, subject.y, std::min(head, maxZ)};
    View view = {.eye = FindEyePosition(heading, lookAt), .reverseEye = FindEyePosition(-heading, lookAt),
                 .target = lookAt};

    // If a camera position is too close to the water, raise all three by the same height. Up is negative.
    const f32 zChange = std::min({0.0f, maxZ - view.eye.z, maxZ - view.reverseEye.z});
    view.eye.z += zChange;
    view.reverseEye.z += zChange;
    view.target.z += zChange;

    if (collides && distance > minCollisionDistance) {
        view.eye = AvoidObstacles(view.target, view.eye);
        view.reverseEye = AvoidObstacles(view.target, view.reverseEye);
    }
    return view;
}

void CCamRig::Update(f32 seconds, f32 rate, const Vec3& subject, Vec2 facing, f32 wantedFieldOfView) {
    // The first update begins with the subject's direction.
    yawGoal = yawGoal.value_or(CamYaw(facing));
    m_savedYaw = m_savedYaw.value_or(*yawGoal);
    // The special rate of a mode applies immediately. The normal rate is restored gradually.
    m_rate = rate == NORMAL_RATE ? std::lerp(m_rate, rate, StepFraction(1, seconds)) : rate;
    ApproachGoals(StepFraction(m_rate, seconds));

    const View view = FindView(subject);
    eye.Approach(seconds, view.eye, SMOOTHING, true);
    reverseEye.Approach(seconds, view.reverseEye, SMOOTHING, true);
    target.Approach(seconds, view.target, SMOOTHING, true);
    fieldOfView = std::lerp(fieldOfView, wantedFieldOfView, StepFraction(SMOOTHING, seconds));
    for (f32* timer : {&sinceTurn, &sinceInput, &sinceClickMove, &sinceInteract, &sinceZoom, &sinceReset})
        *timer += seconds;
}

void CCamRig::SetDirect(f32 seconds, const Vec3& newEye, const Vec3& newTarget, f32 newFieldOfView, bool blends) {
    const Vec3 opposite = {2 * newTarget.x - newEye.x, 2 * newTarget.y - newEye.y, newEye.z};
    if (!blends)
        eye = reverseEye = target = {};
    eye.ApproachAround(seconds, newEye, newTarget);
    reverseEye.ApproachAround(seconds, opposite, newTarget);
    target.Approach(seconds, newTarget, SMOOTHING, true);
    fieldOfView = std::lerp(fieldOfView, newFieldOfView, blends ? StepFraction(SMOOTHING, seconds) : 1);
}
