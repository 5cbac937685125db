#include "Ui/Game/GmCamRig.h"
#include "Engine/Map/MapQuery.h"

#include <algorithm>

namespace {

constexpr f32 SMOOTHING = 10;                   // of eye, target and field of view
constexpr f32 STEEPEST = 54 * CAM_DEGREE;

f32 Share(f32 rate, f32 seconds) { return std::clamp(rate * seconds, 0.0f, 1.0f); }
f32 ApproachAngle(f32 current, f32 goal, f32 share) { return CamWrap(current + CamWrap(goal - current) * share); }

bool IsJump(const CCamSmoothPoint& point, const Vec3& next) {
    constexpr f32 far = 500;
    return Vec3LengthSq(next - point.goal) >= far * far;
}

// The z of a ball's centre that is let down over `at` until it lies on the edge; infinite when it passes it.
f32 DropOnEdge(Vec2 at, f32 radius, const Vec3& a, const Vec3& b) {
    const f32 length = Vec2Length(CamFlat(b - a));
    const Vec2 along = CamFlat(b - a) * (1 / length), offset = at - CamFlat(a);
    const f32 beside = offset.x * along.y - offset.y * along.x, middle = Vec2Dot(offset, along);
    const f32 cutSq = radius * radius - beside * beside;            // of the circle in the edge's upright plane
    if (cutSq < 0)
        return CAM_NEVER;
    const f32 slope = (b.z - a.z) / length;
    const f32 touch = std::clamp(middle - std::sqrt(cutSq) * slope / std::hypot(1.0f, slope), 0.0f, length);
    const f32 heightSq = cutSq - (touch - middle) * (touch - middle);
    return heightSq < 0 ? CAM_NEVER : a.z + slope * touch - std::sqrt(heightSq);
}

f32 DropOnTriangle(Vec2 at, f32 radius, const Vec3& a, const Vec3& b, const Vec3& c) {
    Vec3 up = Vec3Normalize(Vec3Cross(b - a, c - a));
    if (up.z > 0)
        up = -up;
    const Vec2 touch = at - CamFlat(up) * radius;
    const auto isLeftOf = [touch](const Vec3& from, const Vec3& to) {
        return (to.x - from.x) * (touch.y - from.y) >= (to.y - from.y) * (touch.x - from.x);
    };
    if (isLeftOf(a, b) == isLeftOf(b, c) && isLeftOf(b, c) == isLeftOf(c, a))
        return a.z - Vec2Dot(CamFlat(up), touch - CamFlat(a)) / up.z + up.z * radius;
    return std::min({DropOnEdge(at, radius, a, b), DropOnEdge(at, radius, b, c), DropOnEdge(at, radius, c, a)});
}

}  // namespace

Vec3 CamTerrainPushOut(const Vec3& centre, f32 radius) {
    constexpr f32 cell = 96;
    const Rect map = MapGetRect();
    if (centre.x < map.left || centre.x >= map.right || centre.y < map.top || centre.y >= map.bottom)
        return centre;
    const auto corner = [&map](s32 column, s32 row) {               // rows count down from the largest y
        constexpr f32 inside = 0.01f;
        const Vec2 at = {map.left + cell * f32(column), map.bottom - cell * f32(row)};
        return Vec3{at.x, at.y, MapGetTerrainAltitude({std::clamp(at.x, map.left + inside, map.right - inside),
                                                       std::clamp(at.y, map.top + inside, map.bottom - inside)})};
    };
    const auto cells = [radius](f32 offset, f32 size) {
        return std::pair(s32(std::max(offset - radius, 0.0f) / cell),
                         s32(std::ceil(std::min(offset + radius, size) / cell)));
    };
    const auto [firstColumn, endColumn] = cells(centre.x - map.left, map.Width());
    const auto [firstRow, endRow] = cells(map.bottom - centre.y, map.Height());
    f32 z = centre.z;
    for (s32 row = firstRow; row < endRow; ++row) {
        for (s32 column = firstColumn; column < endColumn; ++column) {
            const Vec3 b = corner(column + 1, row), c = corner(column, row + 1);
            z = std::min({z, DropOnTriangle(CamFlat(centre), radius, corner(column, row), b, c),
                          DropOnTriangle(CamFlat(centre), radius, c, b, corner(column + 1, row + 1))});
        }
    }
    return {centre.x, centre.y, z};
}

void CCamSmoothPoint::Approach(f32 seconds, const Vec3& next, f32 rate, bool mayJump, f32 maxSpeed) {
    if (!isSet || (mayJump && IsJump(*this, next)))
        return Set(next);
    goal = next;
    const Vec3 step = (goal - current) * Share(rate, seconds);
    current += Vec3Length(step) > maxSpeed * seconds ? Vec3Normalize(step) * (maxSpeed * seconds) : step;
}

void CCamSmoothPoint::ApproachAround(f32 seconds, const Vec3& next, const Vec3& pivot) {
    const Vec3 from = current - pivot, to = next - pivot;
    if (!isSet || IsJump(*this, next) || from == Vec3() || to == Vec3())
        return Set(next);
    goal = next;
    const f32 share = Share(SMOOTHING, seconds);
    const auto pitchOf = [](const Vec3& v) { return std::atan2(v.z, Vec2Length(CamFlat(v))); };
    const f32 radius = std::lerp(Vec3Length(from), Vec3Length(to), share);
    const f32 pitch = std::lerp(pitchOf(from), pitchOf(to), share);
    const Vec2 flat = CamHeading(ApproachAngle(CamYaw(CamFlat(from)), CamYaw(CamFlat(to)), share)) * std::cos(pitch);
    current = pivot + Vec3{flat.x, flat.y, std::sin(pitch)} * radius;
}

void CCamRig::Reset(f32 usualFieldOfView) {
    yaw = yawGoal = m_savedYaw = std::nullopt;
    eye = reverseEye = target = {};
    m_rate = USUAL_RATE;
    sinceReset = heightGoal = 0;
    fieldOfView = usualFieldOfView;
}

void CCamRig::SetYaw(f32 angle, bool atOnce) {
    yawGoal = CamWrap(angle);
    if (remembersView)
        m_savedYaw = yawGoal;
    if (atOnce)
        yaw = yawGoal;
}

void CCamRig::TurnYaw(f32 by, bool atOnce) {
    if (yawGoal)
        SetYaw(*yawGoal + by, atOnce);
}

void CCamRig::FaceDirection(Vec2 heading) {
    if (heading != Vec2())
        SetYaw(CamYaw(heading));
}

void CCamRig::TurnPitch(f32 by, bool atOnce) {
    pitchFollowsDistance = false;
    pitchGoal = std::clamp(pitchGoal + by, -STEEPEST, STEEPEST);
    if (atOnce)
        pitch = pitchGoal;
}

void CCamRig::Zoom(f32 by, bool atOnce) {
    distanceGoal = std::min(std::max(distanceGoal + by, minDistance), maxDistance);
    if (remembersView)
        m_savedDistance = distanceGoal;
    if (atOnce)
        distance = distanceGoal;
}

void CCamRig::SetView(f32 angle, f32 at) {
    if (remembersView)
        m_savedPitch = {pitchGoal, pitchFollowsDistance, curve};
    remembersView = false;
    yawGoal = angle;
    distanceGoal = at;
}

void CCamRig::RestoreView() {
    remembersView = true;
    yawGoal = m_savedYaw;
    distanceGoal = m_savedDistance;
    if (const auto saved = std::exchange(m_savedPitch, {})) {
        pitchGoal = saved->goal;
        pitchFollowsDistance = saved->followsDistance;
        curve = saved->curve;
    }
}

f32 CCamRig::PitchForDistance(f32 at) const {
    const auto bend = [this](f32 d) { return std::pow(std::max(d - curve.nearDistance, 0.0f) + 1, 0.35f) - 1; };
    return std::lerp(curve.nearPitch, curve.farPitch, std::min(bend(at) / bend(curve.farDistance), 1.0f));
}

// The least pitch at which the line of sight clears the ground. That is worked out in the upright plane through the
// target, where x is the way towards the eye and y is z.
f32 CCamRig::TerrainPitch(Vec2 heading, const Vec3& lookAt) {
    constexpr f32 clearance = 40;               // at the eye
    constexpr f32 ignored = 25;                 // ground so near the target is the character's own
    m_profile.clear();
    if (ground != Ground::LooksOver || distance <= 0 ||
        !MapQueryTerrainLine(CamFlat(lookAt), CamFlat(lookAt) - heading * distance, m_profile))
        return pitch;

    const f32 level = -std::tan(pitch), reachSq = distance * distance;
    f32 slope = level;
    Vec2 before;
    for (const Vec3& point : m_profile) {
        const f32 away = Vec2Length(CamFlat(point - lookAt));
        const Vec2 at = {away, point.z - away * clearance / distance - lookAt.z};
        if (Vec2LengthSq({at.x, std::min(slope * at.x, at.y)}) < reachSq) {
            if (at.x >= ignored)
                slope = std::min(slope, at.y / at.x);
            before = at;
        } else if (at.x > before.x) {
            // The eye goes where the last stretch of ground leaves its sphere, if that stretch is in the way.
            const f32 m = (at.y - before.y) / (at.x - before.x), c = at.y - m * at.x;
            const f32 crossing = m == slope ? at.x : c / (slope - m);
            const f32 root = c * m * c * m - (m * m + 1) * (c * c - reachSq);
            if (at.y < slope * at.x && Vec2LengthSq({crossing, slope * crossing}) < reachSq && root >= 0) {
                const f32 exit = (std::sqrt(root) - c * m) / (m * m + 1);
                if (exit > 0)
                    slope = m + c / exit;
            }
            break;
        }
    }
    return slope == level ? pitch : -std::atan(slope);
}

void CCamRig::Update(f32 seconds, f32 rate, const Vec3& subject, Vec2 facing, f32 wantedFieldOfView) {
    constexpr f32 deepestBelowTarget = 60, aboveGround = 100, eyeRadius = 50, leastCollidingDistance = 55;
    constexpr u32 solidProps = 0x4;

    yawGoal = yawGoal.value_or(CamYaw(facing));
    m_savedYaw = m_savedYaw.value_or(*yawGoal);
    // A mode's own rate counts at once; the usual one comes back slowly.
    m_rate = rate == USUAL_RATE ? std::lerp(m_rate, rate, Share(1, seconds)) : rate;
    const f32 share = Share(m_rate, seconds);
    distanceGoal = std::min(std::max(distanceGoal, minDistance), maxDistance);
    if (pitchFollowsDistance)
        pitchGoal = PitchForDistance(distanceGoal);
    yaw = ApproachAngle(yaw.value_or(*yawGoal), *yawGoal, share);
    pitch = ApproachAngle(pitch, pitchGoal, share);
    distance = std::lerp(distance, distanceGoal, share);
    height = std::lerp(height, heightGoal, share);
    if (!pitchFollowsDistance && pitch < 0)
        distance = std::max(std::min(deepestBelowTarget / std::max(-std::sin(pitch), 0.001f), distance), minDistance);

    // So far over the sea, or over a lake that he wades through, that the near plane doesn't cut the water away
    constexpr f32 belowEye = 36;
    const f32 head = subject.z + height, water = MapGetWaterHeight();
    const f32 floor = (head < water ? std::min(water, 0.0f) : 0) - belowEye;
    Vec3 lookAt = {subject.x, subject.y, std::min(head, floor)};
    const auto placeEye = [&](Vec2 heading) {
        const f32 lifted = TerrainPitch(heading, lookAt);
        const Vec2 back = heading * (distance * std::cos(lifted));
        Vec3 at = lookAt - Vec3{back.x, back.y, distance * std::sin(lifted)};
        if (ground == Ground::KeepsAbove)
            at.z = std::min(at.z, MapQueryAltitudeValue({at.x, at.y, 0}) - aboveGround);
        return at;
    };
    Vec3 behind = placeEye(CamHeading(*yaw)), before = placeEye(-CamHeading(*yaw));
    const f32 lift = std::min({0.0f, floor - behind.z, floor - before.z});
    for (Vec3* point : {&behind, &before, &lookAt})
        point->z += lift;

    if (collides && distance > leastCollidingDistance) {
        for (Vec3* at : {&behind, &before}) {
            f32 fraction = 1;
            if (MapTestLineOfSight(lookAt, *at, solidProps, &fraction))
                *at = lookAt + (*at - lookAt) * fraction;
            *at = CamTerrainPushOut(*at, eyeRadius);
        }
    }
    eye.Approach(seconds, behind, SMOOTHING, true);
    reverseEye.Approach(seconds, before, SMOOTHING, true);
    target.Approach(seconds, lookAt, SMOOTHING, true);
    fieldOfView = std::lerp(fieldOfView, wantedFieldOfView, Share(SMOOTHING, seconds));
    for (f32* since : {&sinceTurn, &sinceInput, &sinceClickMove, &sinceInteract, &sinceZoom, &sinceReset})
        *since += seconds;
}

void CCamRig::SetDirect(f32 seconds, const Vec3& newEye, const Vec3& newTarget, f32 newFieldOfView, bool blends) {
    const Vec3 opposite = {2 * newTarget.x - newEye.x, 2 * newTarget.y - newEye.y, newEye.z};
    if (!blends)
        eye = reverseEye = target = {};
    eye.ApproachAround(seconds, newEye, newTarget);
    reverseEye.ApproachAround(seconds, opposite, newTarget);
    target.Approach(seconds, newTarget, SMOOTHING, true);
    fieldOfView = std::lerp(fieldOfView, newFieldOfView, blends ? Share(SMOOTHING, seconds) : 1);
}
