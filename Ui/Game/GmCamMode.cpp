#include "Ui/Game/GmCamMode.h"
#include "Base/rtl/Str.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Map/Map.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliBuff.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliMove.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CommCli.h"
#include "Ui/Game/GmCam.h"

#include <algorithm>

bool CamHasBuff(const std::function<bool(u32 skill)>& isMatch) {
    const u32 ownAgent = CharCliGetOwnAgentId();
    u32 cursor = 0;
    while (const TargetBuff* buff = CharCliBuffNextTarget(ownAgent, cursor))
        if (isMatch(buff->skill))
            return true;
    return false;
}

// Dragging the mouse turns the camera or, if `zooms` is set, changes its distance.
void CCamController::OnDrag(Vec2 motion, bool zooms) {
    constexpr f32 turnPerUnit = -0.08f * CAM_DEGREE, zoomPerUnit = -0.75f, slowBelow = 375;
    if (!zooms) {
        if (motion.x)
            m_rig.TurnYaw(motion.x * m_shared.sensitivity * turnPerUnit, true);
        if (motion.y)
            m_rig.TurnPitch(motion.y * m_shared.sensitivity * turnPerUnit, true);
    } else if (motion.y) {
        // Zooming in gets slower close to the character.
        const f32 remaining = m_rig.distanceGoal - CCamRig::DEFAULT_MIN_DISTANCE;
        const f32 speed = motion.y < 0 ? 1 : std::clamp(remaining / slowBelow, 0.2f, 1.0f);
        m_rig.Zoom(motion.y * speed * zoomPerUnit, true);
        m_rig.sinceZoom = 0;
    }
}

void CCamController::OnWheel(f32 clicks) {
    constexpr f32 perClick = -93.75f;
    if (!clicks)
        return;
    m_rig.Zoom(clicks * perClick, true);
    m_rig.sinceZoom = 0;
}

namespace {

constexpr f32 EYE_LEVEL = 0.92f;                // fraction of a character's height

bool HasModel(u32 agent) { return agent && AgentViewGetKind(agent); }
u32  GetGroup(u32 agent) { return AgExists(agent) ? AgGetGroup(agent) : 0; }
Vec3 Raise(Vec3 point, f32 height) { return point.z -= height, point; }
f32  GetYaw(const CCamRig& rig) { return CamYaw(CamToVec2(rig.target.current - rig.eye.current)); }

// The base class of modes in which the character turns with the camera.
class CCamSteering : public CCamController {
public:
    explicit CCamSteering(CamShared& shared) : CCamController(shared) { m_rig.RestoreView(); }

    void OnDrag(Vec2 motion, bool zooms) override {
        CCamController::OnDrag(motion, zooms);
        if (!m_shared.isFreeLook)
            TurnCharacterToCamera();
    }

protected:
    void TurnCharacterToCamera() const {
        if (m_rig.yawGoal)
            CharCliSetWantedDirection(CamHeading(*m_rig.yawGoal));
    }
    bool HasNoRecentInput() const { return m_rig.sinceInput >= 0.25f && m_rig.sinceReset >= 0.25f; }
    bool WasLastTurnedByKeys() const { return m_rig.sinceTurn < std::min(m_rig.sinceInput, m_rig.sinceClickMove); }

    // Returns true if the camera should follow the character's turns. This is the case if it is behind the character,
    // or if it was there before and the player last turned with the keys.
    bool ShouldStayBehind(bool wasBehind) const {
        const f32 angle = CamWrap(m_rig.yawGoal.value_or(0) - CamYaw(CharCliGetOwnObjectPair()));
        return std::fabs(angle) <= CAM_DEGREE || (wasBehind && WasLastTurnedByKeys());
    }
};

// The base class of the three modes that look over the character's shoulder.
class CCamBehind : public CCamSteering {
public:
    using CCamSteering::CCamSteering;
    ~CCamBehind() override { SetLimits(false); }

    void OnWheel(f32 clicks) override {
        if (!m_shared.isFirstPerson)
            CCamController::OnWheel(clicks);
        else if (clicks < 0)
            m_shared.zoomOutClicks -= clicks;
    }

protected:
    // Leaves the first-person view after a few wheel clicks in a row, so that a single accidental click has no effect.
    void UpdateFirstPerson(f32 seconds) {
        if (m_shared.isFirstPerson && m_shared.zoomOutClicks > 2) {
            m_shared.zoomOutClicks = 0;
            m_shared.isFirstPerson = false;
            SetLimits(false);
            OnWheel(-1);
        } else {
            m_shared.zoomOutClicks = std::max(m_shared.zoomOutClicks - seconds / 2, 0.0f);
        }
    }

    // Slowly moves closer to the character if the player only uses the keyboard and has never zoomed.
    void ApproachCharacter(f32 seconds) {
        constexpr f32 idleSeconds = 60, closeDistance = 275, speed = 5;
        const bool isMouseIdle = std::min(m_rig.sinceInteract, m_rig.sinceClickMove) >= idleSeconds;
        const bool hasZoomed = m_rig.sinceZoom != CAM_INFINITE;
        if (isMouseIdle && !hasZoomed && m_rig.distanceGoal > closeDistance)
            m_rig.Zoom(std::max(-speed * seconds, closeDistance - m_rig.distanceGoal), false);
    }

    Step Orbit(f32 seconds, f32 rate, Vec2 facing, f32 eyeLevel = EYE_LEVEL) {
        const Vec3 subject = FindSubject(m_shared.agent, eyeLevel);
        SetLimits(m_shared.isFirstPerson);
        m_rig.Update(seconds, rate, subject, facing, m_shared.fieldOfView);
        return Step::Done;
    }

private:
    // Returns the position of the character's head or, during a ride, a point above and ahead of the mount.
    static Vec3 FindSubject(u32 agent, f32 eyeLevel) {
        constexpr f32 aheadOfMount = 150, aboveMount = 180, lowHeight = 80;
        const Vec3 feet = AgentViewGetPosition(agent);
        if (CamHasBuff(CAM_SKILL_MOUNTED)) {
            const Vec2 ahead = AgentViewGetDirection(agent) * aheadOfMount;
            return feet + Vec3{ahead.x, ahead.y, -aboveMount};
        }
        if (CamHasBuff(CAM_SKILL_LOW))
            return Raise(feet, lowHeight);
        return Raise(feet, eyeLevel * AgentViewGetHeight(agent));
    }
    void SetLimits(bool isFirstPerson) {
        constexpr f32 minRidingDistance = 400;
        if (isFirstPerson)
            return m_rig.SetLimits(1, 2);
        if (CamHasBuff(CAM_SKILL_MOUNTED))
            return m_rig.SetLimits(minRidingDistance, 550);
        if (m_rig.minDistance == minRidingDistance)
            m_rig.RestoreView();                // to the distance from before the ride
        m_rig.SetLimits(CCamRig::DEFAULT_MIN_DISTANCE, CCamRig::DEFAULT_MAX_DISTANCE);
    }
};

// The normal mode.
class CCamFollow final : public CCamBehind {
public:
    explicit CCamFollow(CamShared& shared) : CCamBehind(shared) {
        if (HasNoRecentInput() && !shared.isFreeLook)
            m_rig.FaceDirection(CharCliGetOwnObjectPair());
    }

    // While the camera is behind the character, it stays there when the character turns towards a target. Otherwise,
    // the two turn independently.
    Step Update(f32 seconds) override {
        constexpr f32 sittingLevel = 0.33f;
        const u32 agent = m_shared.agent;
        if (!HasModel(agent))
            return Step::NoSubject;
        UpdateFirstPerson(seconds);
        const Vec2 facing = AgentViewGetDirection(agent);
        m_isBehind = ShouldStayBehind(m_isBehind);
        if (m_isBehind) {
            CharCliSetWantedDirection(facing);
            const bool hasTurnedToTarget = CharCliOwnObjectIsRecent();      // to attack it or to use a skill on it
            if (hasTurnedToTarget)
                m_rig.FaceDirection(facing);
        }
        const bool isSitting = AgentViewGetStateFlags(agent) & AV_STATE_RESTING;
        return Orbit(seconds, CCamRig::NORMAL_RATE, facing, isSitting ? sittingLevel : EYE_LEVEL);
    }

    void OnWheel(f32 clicks) override {
        CCamBehind::OnWheel(clicks);
        if (m_shared.isFirstPerson)
            return;
        TurnCharacterToCamera();
        m_shared.isFirstPerson = m_rig.distanceGoal == CCamRig::DEFAULT_MIN_DISTANCE;
    }

private:
    bool m_isBehind = true;                     // the camera is behind the character, and stays there when it turns
};

// Used while the player moves the character with the keys.
class CCamMoveFollow final : public CCamBehind {
public:
    using CCamBehind::CCamBehind;

    Step Update(f32 seconds) override {
        if (!HasModel(m_shared.agent))
            return Step::NoSubject;
        UpdateFirstPerson(seconds);
        const Vec2 heading = CharCliGetOwnObjectPair();
        if (HasNoRecentInput() && !m_shared.isFreeLook)
            m_rig.FaceDirection(heading);
        ApproachCharacter(seconds);
        return Orbit(seconds, 8, heading);
    }
};

// Used while the character walks towards the pointer. It ignores the mouse: quickly turning the camera would also move
// the point that the character walks to.
class CCamFacingFollow final : public CCamBehind {
public:
    using CCamBehind::CCamBehind;
    void OnDrag(Vec2, bool) override {}
    void OnWheel(f32) override {}

    Step Update(f32 seconds) override {
        if (!HasModel(m_shared.agent))
            return Step::NoSubject;
        const Vec2 facing = AgentViewGetDirection(m_shared.agent);
        if (HasNoRecentInput())
            m_rig.FaceDirection(facing);
        ApproachCharacter(seconds);
        return Orbit(seconds, 0.8f, facing);
    }
};

// Shows the view that a cinematic requests.
class CCamCinematic final : public CCamController {
public:
    using CCamController::CCamController;
    void OnWheel(f32) override {}

    Step Update(f32 seconds) override {
        const CinematicCamera camera = CiCliGetCinematicCamera();
        if (camera.fieldOfView > 0)
            m_rig.SetDirect(seconds, camera.eye, camera.target, camera.fieldOfView, camera.blends);
        return camera.hasEnded ? Step::Ended : Step::Done;
    }
};

// Used when the character is dead. Slowly circles around it, towards the direction in which it is looking, until the
// player moves the camera.
class CCamOrbit final : public CCamController {
public:
    explicit CCamOrbit(CamShared& shared) : CCamController(shared) {
        constexpr f32 drift = 0.04f;
        const f32 yaw = GetYaw(m_rig);
        m_driftSpeed = CamWrap(CamYaw(AgentViewGetDirection(shared.agent)) - yaw) > 0 ? drift : -drift;
        m_rig.minDistance = 150;
        m_rig.SetView(yaw, 700);
        m_rig.SetPitchCurve({15 * CAM_DEGREE, 45 * CAM_DEGREE, 150, 700});
        m_rig.heightGoal = 0;
    }
    ~CCamOrbit() override {
        m_rig.minDistance = CCamRig::DEFAULT_MIN_DISTANCE;
        m_rig.heightGoal = 0;
    }

    Step Update(f32 seconds) override {
        const u32 agent = m_shared.agent;
        if (!HasModel(agent))
            return Step::NoSubject;
        m_rig.TurnYaw(seconds * m_driftSpeed, false);
        // While the character lies on the ground, the camera looks at the ground. Otherwise, it looks at the eyes. Up
        // is negative.
        const bool isDead = AgentViewGetStateFlags(agent) & AV_STATE_DEAD;
        const f32 wantedHeight = isDead ? 0 : -EYE_LEVEL * AgentViewGetHeight(agent);
        const f32 maxChange = 100 * seconds;
        m_rig.heightGoal += std::clamp(wantedHeight - m_rig.heightGoal, -maxChange, maxChange);
        m_rig.Update(seconds, 0.2f, AgentViewGetPosition(agent), AgentViewGetDirection(agent), m_shared.fieldOfView);
        return Step::Done;
    }
    void OnDrag(Vec2 motion, bool zooms) override {
        StopDrift();
        CCamController::OnDrag(motion, zooms);
    }
    void OnWheel(f32 clicks) override {
        StopDrift();
        CCamController::OnWheel(clicks);
    }

private:
    void StopDrift() {
        m_driftSpeed = 0;
        m_rig.pitchFollowsDistance = false;
    }

    f32 m_driftSpeed;                           // radians per second
};

// The free camera for developers. It flies without the character.
class CCamFree final : public CCamSteering {
public:
    explicit CCamFree(CamShared& shared) : CCamSteering(shared), m_position(m_rig.eye.current) {
        m_rig.heightGoal = 0;
        SetFree(true);
    }
    ~CCamFree() override { SetFree(false); }

    void OnWheel(f32 clicks) override {
        CCamController::OnWheel(clicks);
        TurnCharacterToCamera();
    }

    // The keys accelerate the camera for as long as they are held.
    Step Update(f32 seconds) override {
        constexpr Vec2 initialDirection = {1, 0};
        constexpr f32 fieldOfView = 75 * CAM_DEGREE;
        if (!HasModel(m_shared.agent))
            return Step::NoSubject;
        const u32 keys = m_shared.freeKeys;
        if (keys & CAM_KEYS_TURN)
            TurnByKeys(keys, seconds);
        MoveByKeys(keys, seconds);
        Accelerate(m_moveSpeed, keys & CAM_KEYS_MOVE, seconds);
        Accelerate(m_turnSpeed, keys & CAM_KEYS_TURN, seconds);
        m_rig.SetLimits(CCamRig::DEFAULT_MIN_DISTANCE, CCamRig::DEFAULT_MAX_DISTANCE);
        const bool wasReportKeyHeld = std::exchange(m_isReportKeyHeld, bool(keys & CAM_KEY_REPORT));
        if (m_isReportKeyHeld && !wasReportKeyHeld)
            PostPosition();
        m_rig.Update(seconds, CCamRig::NORMAL_RATE, m_position, initialDirection, fieldOfView);
        return Step::Done;
    }

private:
    static constexpr f32 SLOWEST = 50, FASTEST = 5000;

    // Returns 1 if only `plus` is held, -1 if only `minus` is held, and otherwise 0.
    static f32 GetAxis(u32 keys, u32 plus, u32 minus) { return f32(bool(keys & plus)) - f32(bool(keys & minus)); }

    void TurnByKeys(u32 keys, f32 seconds) {
        constexpr f32 turnPerUnit = 0.05f * CAM_DEGREE;
        const f32 angle = m_turnSpeed * seconds * turnPerUnit;
        m_rig.TurnYaw(angle * GetAxis(keys, CAM_KEY_TURN_LEFT, CAM_KEY_TURN_RIGHT), true);
        m_rig.TurnPitch(angle * GetAxis(keys, CAM_KEY_TILT_DOWN, CAM_KEY_TILT_UP), true);
    }

    void MoveByKeys(u32 keys, f32 seconds) {
        constexpr f32 climbSpeed = 0.2f;            // relative to the speed in the other directions
        const Vec3 ahead = Vec3Normalize(m_rig.target.current - m_rig.eye.current);
        const Vec3 left = {-ahead.y, ahead.x, 0}, down = {0, 0, climbSpeed};
        const Vec3 direction = ahead * GetAxis(keys, CAM_KEY_FORWARD, CAM_KEY_BACK) +
                               down * GetAxis(keys, CAM_KEY_DOWN, CAM_KEY_UP) +
                               left * GetAxis(keys, CAM_KEY_LEFT, CAM_KEY_RIGHT);
        m_position += direction * (m_moveSpeed * seconds);
    }

    void SetFree(bool on) {
        MapSetTerrainUpdateMode(on);              // the camera is faster than any character
        m_rig.collides = !on;
        m_rig.ground = on ? CCamRig::Ground::Ignores : CCamRig::Ground::LooksOver;
    }
    // Speeds up while a key is held, and slows down afterwards.
    void Accelerate(f32& speed, bool isHeld, f32 seconds) const {
        constexpr f32 speedUp = 1750, slowDown = -3500;
        const f32 scale = m_shared.freeSpeed;
        speed = std::clamp(speed + (isHeld ? speedUp : slowDown) * scale * seconds, SLOWEST * scale, FASTEST * scale);
    }
    void PostPosition() const {
        const Vec3 eye = m_rig.eye.current, target = m_rig.target.current, view = target - eye;
        const f32 heading = std::fmod(CamYaw(CamToVec2(view)) / CAM_DEGREE + 180, 360.0f);
        const std::u16string text = StrFormatW(
            u"TargetPos: (%.0f, %.0f, %.0f)    CameraPos: (%.0f, %.0f, %.0f)    Angle: (%.0f, %.0f)    "
            u"ViewDistance: (%.0f)    Fov: (%.0f)",
            target.x, target.y, target.z, eye.x, eye.y, eye.z, heading,
            std::atan2(view.z, Vec2Length(CamToVec2(view))) / CAM_DEGREE, Vec3Length(view),
            m_rig.fieldOfView / CAM_DEGREE);
        CommCliPostText(CHAT_NOTICE, TextEncodePlain(text.c_str()));
    }

    Vec3 m_position;
    f32  m_moveSpeed = SLOWEST, m_turnSpeed = SLOWEST;
    bool m_isReportKeyHeld = false;
};

// For observers: smoothly follows an agent or moves to a marker, high above the ground.
class CCamWatch : public CCamController {
public:
    explicit CCamWatch(CamShared& shared,
                       const CCamRig::PitchCurve& curve = {15 * CAM_DEGREE, 36 * CAM_DEGREE, 150, 1400},
                       f32 distance = 700)
        : CCamController(shared) {
        m_rig.SetLimits(curve.nearDistance, curve.farDistance);
        m_rig.collides = false;
        m_rig.ground = CCamRig::Ground::KeepsAbove;
        if (m_rig.savesView) {                      // the previous mode wasn't for observers
            m_rig.SetView(GetYaw(m_rig), distance);
            m_rig.SetPitchCurve(curve);
            m_rig.heightGoal = 0;
        }
        MapMarker marker;
        Vec3 subject = AgentViewGetPosition(shared.agent);
        if (!shared.agent && CharCliGetMarker(shared.marker, marker))
            subject = {marker.point.x, marker.point.y, MapQueryAltitudeValue(marker.point)};
        m_point.Set(Raise(subject, HEIGHT));
        if (m_rig.target.isSet)
            m_point.current = m_rig.target.current;
    }
    ~CCamWatch() override {
        m_rig.SetLimits(CCamRig::DEFAULT_MIN_DISTANCE, CCamRig::DEFAULT_MAX_DISTANCE);
        m_rig.collides = true;
        m_rig.ground = CCamRig::Ground::LooksOver;
    }

    Step Update(f32 seconds) override {
        m_point.Approach(seconds, FindSubject(), 2.5f, false);
        return Orbit(seconds);
    }

protected:
    static constexpr f32 HEIGHT = 100;

    Vec3 FindSubject() const {
        return HasModel(m_shared.agent) ? Raise(AgentViewGetPosition(m_shared.agent), HEIGHT) : m_point.goal;
    }
    Step Orbit(f32 seconds) {
        m_rig.Update(seconds, CCamRig::NORMAL_RATE, m_point.current, {0, 1}, m_shared.fieldOfView);
        return Step::Done;
    }

    CCamSmoothPoint m_point;
};

// Keeps a group of characters in the middle of the view, and looks past it towards the opponents.
class CCamGroupWatch final : public CCamWatch {
public:
    explicit CCamGroupWatch(CamShared& shared)
        : CCamWatch(shared, {22.5f * CAM_DEGREE, 45 * CAM_DEGREE, NEAR, FAR}, NEAR) {}

    // Turns and moves the view towards the group. Both become faster while the view is far from where it should be.
    Step Update(f32 seconds) override {
        constexpr f32 largeAngle = PI / 16, followRate = 0.8f;
        const Vec3 groupCentre = FindGroupCentre();
        const f32 turn = CamWrap(CamYaw(FindViewDirection(groupCentre)) - m_rig.yawGoal.value_or(0));
        const bool isTurnLarge = std::fabs(turn) > largeAngle;
        m_yawSpeed = ChangeSpeed(m_yawSpeed, isTurnLarge, seconds);

        const f32 distanceToGroup = Vec3Length(groupCentre - m_point.current);
        const bool isGroupOffCentre = distanceToGroup > GROUP_RADIUS;
        m_followSpeed = ChangeSpeed(m_followSpeed, isGroupOffCentre, seconds);

        // Zoom out if the group is very far away.
        const bool isGroupFar = distanceToGroup >= MAX_OPPONENT_DISTANCE;
        Steer(seconds, turn, isGroupFar ? FAR : NEAR);

        constexpr bool mayJump = false;
        m_point.Approach(seconds, groupCentre, m_followSpeed * followRate, mayJump, GetMaxSpeed());
        return Orbit(seconds);
    }

private:
    static constexpr f32 NEAR = 500, FAR = 2250;
    static constexpr f32 GROUP_RADIUS = 168, MIN_OPPONENT_DISTANCE = 1000, MAX_OPPONENT_DISTANCE = 2000;
    static constexpr f32 MAX_SPEED = 2;         // of m_yawSpeed and m_followSpeed

    // Speeds up while the camera is far from its goal, and slows down when it is close.
    static f32 ChangeSpeed(f32 speed, bool isFar, f32 seconds) {
        return std::clamp(speed + (isFar ? seconds : -seconds), 0.0f, MAX_SPEED);
    }

    // Returns how fast the point in the middle of the view may move. When zoomed out, it may be faster.
    f32 GetMaxSpeed() const {
        constexpr f32 normalSpeed = 300, maxFactor = 6;
        const f32 zoom = m_rig.distanceGoal / NEAR;
        return std::min(zoom * zoom, maxFactor) * normalSpeed;
    }

    // Returns the centre of the group of characters around the followed one.
    Vec3 FindGroupCentre() const {
        const Vec3 subject = FindSubject();
        const std::optional<Vec3> group = FindCentroid(subject, 0, GROUP_RADIUS, 0);
        return group ? Raise(*group, HEIGHT) : subject;
    }

    // Returns the direction from the camera to the group, turned towards the opponents if there are any. The opponents
    // have more influence when the camera is close to the group, because `direction` is short then.
    Vec2 FindViewDirection(const Vec3& groupCentre) const {
        constexpr f32 opponentWeight = 600, eighth = PI / 4;
        const std::optional<Vec3> opponents =
            FindCentroid(groupCentre, MIN_OPPONENT_DISTANCE, MAX_OPPONENT_DISTANCE, GetGroup(m_shared.agent));
        const Vec2 toOpponents = CamToVec2(opponents.value_or(groupCentre) - groupCentre);
        Vec2 direction = CamToVec2(groupCentre - m_rig.eye.current);
        // Round the angle, so that the camera doesn't follow each step of the opponents.
        if (Vec2Length(toOpponents) > MIN_OPPONENT_DISTANCE)
            direction += CamHeading(std::round(CamYaw(toOpponents) / eighth) * eighth) * opponentWeight;
        return direction;
    }

    // Turns the camera by `turn` and moves it to `distance`. The player's input takes priority: this starts two seconds
    // after it, and only reaches its full strength after seven.
    void Steer(f32 seconds, f32 turn, f32 distance) {
        constexpr f32 delaySeconds = 2, blendSeconds = 5;
        const f32 control = std::clamp((m_rig.sinceInput - delaySeconds) / blendSeconds, 0.0f, 1.0f) * seconds;
        const f32 fraction = std::min(control, 1.0f), turnFraction = std::min(control * m_yawSpeed, 1.0f);
        m_rig.TurnYaw(turnFraction * turn, false);
        m_rig.TurnPitch(fraction * (m_rig.PitchForDistance(distance) - m_rig.pitchGoal), false);
        m_rig.Zoom(fraction * (distance - m_rig.distanceGoal), false);
    }

    // Returns the centre of all characters in this range of distances, except those in `excludedGroup`.
    static std::optional<Vec3> FindCentroid(const Vec3& centre, f32 minDistance, f32 maxDistance, u32 excludedGroup) {
        std::vector<u32> agents;
        const Rect area = {centre.x - maxDistance, centre.y - maxDistance, centre.x + maxDistance,
                           centre.y + maxDistance};
        AgentViewCollectInRect(area, AV_ENEMIES | AV_RESIDENTS, agents);
        Vec3 sum;
        f32 count = 0;
        for (u32 agent : agents) {
            const Vec3 position = AgentViewGetPosition(agent);
            const f32 distance = Vec2Length(CamToVec2(position - centre));
            const bool isInRange = distance >= minDistance && distance <= maxDistance;
            if (isInRange && (!excludedGroup || GetGroup(agent) != excludedGroup)) {
                sum += position;
                ++count;
            }
        }
        return count ? std::optional(sum * (1 / count)) : std::nullopt;
    }

    f32 m_yawSpeed = 1, m_followSpeed = 1;
};

// For the fights with cannons: shows the character and its opponent, slightly from the side.
class CCamCannon final : public CCamSteering {
public:
    using CCamSteering::CCamSteering;

    void OnDrag(Vec2 motion, bool zooms) override {
        m_rig.pitchFollowsDistance = false;
        CCamController::OnDrag(motion, zooms);
    }
    void OnWheel(f32 clicks) override {
        m_rig.pitchFollowsDistance = false;
        CCamController::OnWheel(clicks);
    }

    // Without an opponent, this is similar to the normal mode.
    Step Update(f32 seconds) override {
        const u32 agent = m_shared.agent, opponent = FindOpponent();
        if (!HasModel(agent))
            return Step::NoSubject;
        m_isBehind = ShouldStayBehind(m_isBehind);
        if (opponent)
            ShowBoth(seconds, opponent);
        else
            ShowCharacter(seconds);
        return Step::Done;
    }

private:
    // Looks at the point halfway between the character and the opponent, from behind the character and slightly from
    // the side.
    void ShowBoth(f32 seconds, u32 opponent) {
        constexpr f32 sideAngle = -11.5f * CAM_DEGREE;
        const Vec3 position = AgentViewGetPosition(m_shared.agent);
        const Vec3 toOpponent = AgentViewGetPosition(opponent) - position;
        const Vec2 facing = CamHeading(CamYaw(CamToVec2(toOpponent)) + sideAngle);
        m_rig.SetLimits(600, 800);
        if (WasLastTurnedByKeys() && HasNoRecentInput())
            m_rig.FaceDirection(facing);
        UpdateRig(seconds, position + toOpponent * 0.5f, facing);
    }

    void ShowCharacter(f32 seconds) {
        const Vec2 facing = AgentViewGetDirection(m_shared.agent);
        m_rig.SetLimits(CCamRig::DEFAULT_MIN_DISTANCE, CCamRig::DEFAULT_MAX_DISTANCE);
        if (m_isBehind)
            CharCliSetWantedDirection(facing);
        UpdateRig(seconds, AgentViewGetPosition(m_shared.agent), facing);
    }

    // Points the camera at the height of the character's eyes above `ground`.
    void UpdateRig(f32 seconds, const Vec3& ground, Vec2 facing) {
        const Vec3 subject = Raise(ground, EYE_LEVEL * AgentViewGetHeight(m_shared.agent));
        m_rig.Update(seconds, CCamRig::NORMAL_RATE, subject, facing, m_shared.fieldOfView);
    }

    // Returns the opponent in a fight with cannons, or 0 if there is none. Residents in the group of non-combatants
    // also count as opponents, and take priority over enemies.
    static u32 FindOpponent() {
        constexpr u32 nonCombatants = 0x6E6F6E63;       // 'nonc'
        std::vector<u32> agents;
        AgentViewCollectAgents(AV_RESIDENTS, agents);
        std::erase_if(agents, [](u32 agent) { return GetGroup(agent) != nonCombatants; });
        AgentViewCollectAgents(AV_ENEMIES, agents);
        return agents.empty() ? 0 : agents[0];
    }

    bool m_isBehind = false;                    // the camera is behind the character
};

}  // namespace

std::unique_ptr<CCamController> CamCreateController(u32 request, CamShared& shared) {
    const bool isObserverMode = request == GM_CAM_WATCH || request == GM_CAM_WATCH_GROUP;
    if (isObserverMode && !shared.agent && !shared.marker)
        return nullptr;
    // A mode that follows a character needs its model. Until it is loaded, the normal mode waits for it.
    const bool needsModel = !isObserverMode && request != GM_CAM_FREE;
    if (needsModel && !HasModel(shared.agent))
        return std::make_unique<CCamFollow>(shared);
    switch (request) {
    case GM_CAM_FREE: return std::make_unique<CCamFree>(shared);
    case GM_CAM_WATCH_GROUP: return std::make_unique<CCamGroupWatch>(shared);
    case GM_CAM_WATCH: return std::make_unique<CCamWatch>(shared);
    case GM_CAM_CINEMATIC: return std::make_unique<CCamCinematic>(shared);
    case GM_CAM_DEAD: return std::make_unique<CCamOrbit>(shared);
    case GM_CAM_CANNON: return std::make_unique<CCamCannon>(shared);
    case GM_CAM_WALK_BY_MOUSE: return std::make_unique<CCamFacingFollow>(shared);
    case GM_CAM_WALK_BY_KEYS: return std::make_unique<CCamMoveFollow>(shared);
    }
    return std::make_unique<CCamFollow>(shared);    // the normal mode
}
