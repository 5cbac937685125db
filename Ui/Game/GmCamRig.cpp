#include "Ui/Game/GmCamRig.h"
#include "Engine/Map/MapQuery.h"

#include <algorithm>
#include <utility>

namespace {

constexpr f32 SMOOTHING = 10;                   // rate for the camera's position, its target and the field of view
constexpr f32 MAX_PITCH = 54 * CAM_DEGREE;

f32 StepFraction(f32 rate, f32 seconds) { return std::clamp(rate * seconds, 0.0f, 1.0f); }
f32 ApproachAngle(f32 current, f32 goal, f32 fraction) { return CamWrap(current + CamWrap(goal - current) * fraction); }

bool IsJump(const CCamSmoothPoint& point, const Vec3& next) {
    constexpr f32 far = 500;
    return Vec3LengthSq(next - point.goal) >= far * far;
}

// An edge of the terrain, seen from the side. Positions along it are horizontal distances from its start.
struct EdgeProfile { f32 length, startZ, endZ; };

// Lowers an upright circle until it touches the edge. `centreAlong` is the position of its centre along the edge.
// Returns the z of the centre, or infinity if the circle misses the edge. Up is negative.
f32 DropCircleOnEdge(f32 centreAlong, f32 radiusSq, const EdgeProfile& edge) {
    // On a slope, the circle doesn't touch the edge below its centre but further up the slope, by the radius times the
    // sine of the slope's angle. It can't touch anything beyond the ends of the edge.
    const f32 slope = (edge.endZ - edge.startZ) / edge.length;
    const f32 touchOffset = std::sqrt(radiusSq) * slope / std::hypot(1.0f, slope);
    const f32 touchAlong = std::clamp(centreAlong - touchOffset, 0.0f, edge.length);
    const f32 touchZ = edge.startZ + slope * touchAlong;
    const f32 heightSq = radiusSq - (touchAlong - centreAlong) * (touchAlong - centreAlong);
    return heightSq < 0 ? CAM_INFINITE : touchZ - std::sqrt(heightSq);
}

// Lowers a sphere until it touches the edge from `a` to `b`. `centre` is where the sphere is, seen from above. Returns
// the z of the sphere's centre, or infinity if it misses the edge. Up is negative.
f32 DropOnEdge(Vec2 centre, f32 radius, const Vec3& a, const Vec3& b) {
    // The centre's position relative to the edge, seen from above: how far it is along the edge, and how far beside it.
    const f32 length = Vec2Length(CamToVec2(b - a));
    const Vec2 direction = CamToVec2(b - a) * (1 / length), offset = centre - CamToVec2(a);
    const f32 centreAlong = Vec2Dot(offset, direction);
    const f32 sideDistance = offset.x * direction.y - offset.y * direction.x;
    // The vertical plane through the edge cuts the sphere in a circle.
    const f32 circleRadiusSq = radius * radius - sideDistance * sideDistance;
    if (circleRadiusSq < 0)
        return CAM_INFINITE;
    return DropCircleOnEdge(centreAlong, circleRadiusSq, {length, a.z, b.z});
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

// The next functions find a line of sight from the camera's target that passes over the terrain. They calculate in the
// vertical plane through the target and the camera: x is the distance from the target, and y is the change of z. A
// higher position has a lower z, so a line that rises more has a lower slope. The camera moves on a sphere around the
// target.

// The line y = slope * x + offset
struct Line { f32 slope, offset; };

// Returns the x at which a line leaves the sphere. If it misses the sphere, the result isn't positive.
f32 FindSphereExit(const Line& line, f32 radiusSq) {
    const auto [m, c] = line;
    // The solution of x^2 + (m * x + c)^2 = radiusSq
    const f32 discriminant = c * m * c * m - (m * m + 1) * (c * c - radiusSq);
    return discriminant < 0 ? 0 : (std::sqrt(discriminant) - c * m) / (m * m + 1);
}

// Returns true if a segment of the terrain that ends at `end` crosses the line of sight inside the sphere.
bool BlocksSight(const Line& terrain, Vec2 end, f32 sightSlope, f32 radiusSq) {
    const bool isEndAboveSight = end.y < sightSlope * end.x;
    const bool isParallel = terrain.slope == sightSlope;
    const f32 crossingX = isParallel ? end.x : terrain.offset / (sightSlope - terrain.slope);
    return isEndAboveSight && Vec2LengthSq({crossingX, sightSlope * crossingX}) < radiusSq;
}

// Handles the last segment of the terrain's profile, which begins inside the sphere and ends outside. If it blocks the
// line of sight with this slope, returns the slope of a line to the point where the segment leaves the sphere.
// Otherwise, returns `slope`.
f32 AvoidLastSegment(Vec2 begin, Vec2 end, f32 slope, f32 radiusSq) {
    const f32 terrainSlope = (end.y - begin.y) / (end.x - begin.x);
    const Line terrain = {terrainSlope, end.y - terrainSlope * end.x};
    if (!BlocksSight(terrain, end, slope, radiusSq))
        return slope;
    const f32 exitX = FindSphereExit(terrain, radiusSq);
    return exitX > 0 ? terrain.slope + terrain.offset / exitX : slope;      // y / x at the exit
}

// Returns the slope of a line of sight that begins at `lookAt` and passes over the terrain. This is `slope` itself if
// the terrain doesn't block it. `profile` has the terrain's points from the target to the camera.
f32 FindClearSlope(const std::vector<Vec3>& profile, const Vec3& lookAt, f32 distance, f32 slope) {
    constexpr f32 clearance = 40;               // above the terrain, at the camera; it decreases towards the target
    constexpr f32 ignored = 25;                 // terrain closer to the target is under the character
    const f32 radiusSq = distance * distance;   // of the sphere
    // Lower the slope for each point of the terrain inside the sphere that is above the line of sight.
    Vec2 lastPointInside;
    for (const Vec3& point : profile) {
        const f32 x = Vec2Length(CamToVec2(point - lookAt));
        const f32 clearY = point.z - x * clearance / distance - lookAt.z;       // the lowest position above this point
        const f32 sightY = std::min(slope * x, clearY);
        const bool isInside = Vec2LengthSq({x, sightY}) < radiusSq;
        if (isInside) {
            if (x >= ignored)
                slope = std::min(slope, clearY / x);
            lastPointInside = {x, clearY};
        } else if (x > lastPointInside.x) {
            return AvoidLastSegment(lastPointInside, {x, clearY}, slope, radiusSq);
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

// Returns the columns or rows of the grid that a sphere covers. `position` is the distance of its centre from the edge
// of the map where the first column or row begins, and `mapSize` is the size of the map in that direction.
struct CellRange { s32 first, end; };
CellRange FindCells(f32 position, f32 radius, f32 mapSize) {
    return {s32(std::max(position - radius, 0.0f) / TERRAIN_CELL),
            s32(std::ceil(std::min(position + radius, mapSize) / TERRAIN_CELL))};
}

}  // namespace

Vec3 CamTerrainPushOut(const Vec3& centre, f32 radius) {
    const Rect map = MapGetRect();
    if (!map.Contains(CamToVec2(centre)))
        return centre;
    const CellRange columns = FindCells(centre.x - map.left, radius, map.Width());
    const CellRange rows = FindCells(map.bottom - centre.y, radius, map.Height());
    const Vec2 position = CamToVec2(centre);
    f32 z = centre.z;
    for (s32 row = rows.first; row < rows.end; ++row) {
        for (s32 column = columns.first; column < columns.end; ++column) {
            // Lower the sphere onto both triangles of the cell, and keep the highest result, which has the lowest z.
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

// Unlike std::clamp, this also works if the minimum is greater than the maximum.
static f32 ClampDistance(f32 distance, f32 min, f32 max) { return std::min(std::max(distance, min), max); }

void CCamRig::Zoom(f32 change, bool isImmediate) {
    distanceGoal = ClampDistance(distanceGoal + change, minDistance, maxDistance);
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
    distanceGoal = ClampDistance(distanceGoal, minDistance, maxDistance);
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

    // If one of the two camera positions is too close to the water, raise both of them and the target by the same
    // height. Up is negative.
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
    // In the first update, the camera looks in the direction that the subject faces.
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
