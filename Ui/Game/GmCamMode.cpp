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

bool CamHasBuff(const std::function<bool(u32 skill)>& isMeant) {
    const u32 own = CharCliGetOwnAgentId();
    u32 cursor = 0;
    while (const TargetBuff* buff = CharCliBuffNextTarget(own, cursor))
        if (isMeant(buff->skill))
            return true;
    return false;
}

void CCamController::OnDrag(Vec2 motion, bool zooms) {
    constexpr f32 turnPerUnit = -0.08f * CAM_DEGREE, zoomPerUnit = -0.75f, slowBelow = 375;
    if (!zooms) {
        if (motion.x)
            m_rig.TurnYaw(motion.x * m_shared.sensitivity * turnPerUnit, true);
        if (motion.y)
            m_rig.TurnPitch(motion.y * m_shared.sensitivity * turnPerUnit, true);
    } else if (motion.y) {
        const f32 pace = motion.y < 0 ? 1 : std::clamp((m_rig.distanceGoal - CCamRig::NEAREST) / slowBelow, 0.2f, 1.0f);
        m_rig.Zoom(motion.y * pace * zoomPerUnit, true);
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

constexpr f32 EYE_LEVEL = 0.92f;                // of a figure's height

bool HasFigure(u32 agent) { return agent && AgentViewGetKind(agent); }
u32  GroupOf(u32 agent) { return AgExists(agent) ? AgGetGroup(agent) : 0; }
Vec3 Raised(Vec3 point, f32 by) { return point.z -= by, point; }
f32  CurrentYaw(const CCamRig& rig) { return CamYaw(CamFlat(rig.target.current - rig.eye.current)); }

// Modes in which the character turns with the camera
class CCamSteering : public CCamController {
public:
    explicit CCamSteering(CamShared& shared) : CCamController(shared) { m_rig.RestoreView(); }

    void OnDrag(Vec2 motion, bool zooms) override {
        CCamController::OnDrag(motion, zooms);
        if (!m_shared.isFreeLook)
            PushHeading();
    }

protected:
    void PushHeading() const {
        if (m_rig.yawGoal)
            CharCliSetWantedDirection(CamHeading(*m_rig.yawGoal));
    }
    bool IsLeftAlone() const { return m_rig.sinceInput >= 0.25f && m_rig.sinceReset >= 0.25f; }
    bool TurnedByKeysLast() const { return m_rig.sinceTurn < std::min(m_rig.sinceInput, m_rig.sinceClickMove); }

    // Whether the camera stands behind the character, and is to stay there when that turns by itself.
    bool StaysBehind(bool didSoFar) const {
        const f32 off = CamWrap(m_rig.yawGoal.value_or(0) - CamYaw(CharCliGetOwnObjectPair()));
        return std::fabs(off) <= CAM_DEGREE || (didSoFar && TurnedByKeysLast());
    }
};

// The three that look over the character's shoulder
class CCamBehind : public CCamSteering {
public:
    using CCamSteering::CCamSteering;
    ~CCamBehind() override { SetLimits(false); }

    void OnWheel(f32 clicks) override {
        if (!m_shared.isFirstPerson)
            CCamController::OnWheel(clicks);
        else if (clicks < 0)
            m_shared.outwardClicks -= clicks;
    }

protected:
    // One stray click doesn't end first person; a few in a row do.
    void StepFirstPerson(f32 seconds) {
        if (m_shared.isFirstPerson && m_shared.outwardClicks > 2) {
            m_shared.outwardClicks = 0;
            m_shared.isFirstPerson = false;
            SetLimits(false);
            OnWheel(-1);
        } else {
            m_shared.outwardClicks = std::max(m_shared.outwardClicks - seconds / 2, 0.0f);
        }
    }

    // A player who only ever uses the keys is brought a little nearer.
    void CreepIn(f32 seconds) {
        constexpr f32 idleSeconds = 60, cosy = 275, speed = 5;
        if (std::min(m_rig.sinceInteract, m_rig.sinceClickMove) >= idleSeconds && m_rig.sinceZoom == CAM_NEVER &&
            m_rig.distanceGoal > cosy)
            m_rig.Zoom(std::max(-speed * seconds, cosy - m_rig.distanceGoal), false);
    }

    Step Orbit(f32 seconds, f32 rate, Vec2 facing, f32 eyeLevel = EYE_LEVEL) {
        const u32 agent = m_shared.agent;
        const Vec3 feet = AgentViewGetPosition(agent);
        const Vec2 ahead = AgentViewGetDirection(agent) * 150;
        const Vec3 subject = CamHasBuff(CAM_SKILL_MOUNTED) ? feet + Vec3{ahead.x, ahead.y, -180}
                             : CamHasBuff(CAM_SKILL_LOW)   ? Raised(feet, 80)
                                                                 : Raised(feet, eyeLevel * AgentViewGetHeight(agent));
        SetLimits(m_shared.isFirstPerson);
        m_rig.Update(seconds, rate, subject, facing, m_shared.fieldOfView);
        return Step::Done;
    }

private:
    void SetLimits(bool isFirstPerson) {
        constexpr f32 riding = 400;
        if (isFirstPerson)
            return m_rig.SetLimits(1, 2);
        if (CamHasBuff(CAM_SKILL_MOUNTED))
            return m_rig.SetLimits(riding, 550);
        if (m_rig.minDistance == riding)
            m_rig.RestoreView();                // the distance that only the ride has changed
        m_rig.SetLimits(CCamRig::NEAREST, CCamRig::FURTHEST);
    }
};

class CCamFollow final : public CCamBehind {
public:
    explicit CCamFollow(CamShared& shared) : CCamBehind(shared) {
        if (IsLeftAlone() && !shared.isFreeLook)
            m_rig.FaceDirection(CharCliGetOwnObjectPair());
    }

    Step Update(f32 seconds) override {
        constexpr f32 sittingLevel = 0.33f;
        const u32 agent = m_shared.agent;
        if (!HasFigure(agent))
            return Step::NoSubject;
        StepFirstPerson(seconds);
        const Vec2 facing = AgentViewGetDirection(agent);
        m_isAligned = StaysBehind(m_isAligned);
        if (m_isAligned)
            CharCliSetWantedDirection(facing);
        if (m_isAligned && CharCliOwnObjectIsRecent())
            m_rig.FaceDirection(facing);
        return Orbit(seconds, CCamRig::USUAL_RATE, facing,
                     AgentViewGetStateFlags(agent) & AV_STATE_RESTING ? sittingLevel : EYE_LEVEL);
    }

    void OnWheel(f32 clicks) override {
        CCamBehind::OnWheel(clicks);
        if (m_shared.isFirstPerson)
            return;
        PushHeading();
        m_shared.isFirstPerson = m_rig.distanceGoal == CCamRig::NEAREST;
    }

private:
    bool m_isAligned = true;
};

class CCamMoveFollow final : public CCamBehind {
public:
    using CCamBehind::CCamBehind;

    Step Update(f32 seconds) override {
        if (!HasFigure(m_shared.agent))
            return Step::NoSubject;
        StepFirstPerson(seconds);
        const Vec2 heading = CharCliGetOwnObjectPair();
        if (IsLeftAlone() && !m_shared.isFreeLook)
            m_rig.FaceDirection(heading);
        CreepIn(seconds);
        return Orbit(seconds, 8, heading);
    }
};

// While the character walks towards the pointer: any quick turn of the camera would move that too.
class CCamFacingFollow final : public CCamBehind {
public:
    using CCamBehind::CCamBehind;
    void OnDrag(Vec2, bool) override {}
    void OnWheel(f32) override {}

    Step Update(f32 seconds) override {
        if (!HasFigure(m_shared.agent))
            return Step::NoSubject;
        const Vec2 facing = AgentViewGetDirection(m_shared.agent);
        if (IsLeftAlone())
            m_rig.FaceDirection(facing);
        CreepIn(seconds);
        return Orbit(seconds, 0.8f, facing);
    }
};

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

// Drifts around the fallen, the short way towards where they look, until the player takes over.
class CCamOrbit final : public CCamController {
public:
    explicit CCamOrbit(CamShared& shared) : CCamController(shared) {
        constexpr f32 drift = 0.04f;
        const f32 yaw = CurrentYaw(m_rig);
        m_turn = CamWrap(CamYaw(AgentViewGetDirection(shared.agent)) - yaw) > 0 ? drift : -drift;
        m_rig.minDistance = 150;
        m_rig.SetView(yaw, 700);
        m_rig.SetPitchCurve({15 * CAM_DEGREE, 45 * CAM_DEGREE, 150, 700});
        m_rig.heightGoal = 0;
    }
    ~CCamOrbit() override {
        m_rig.minDistance = CCamRig::NEAREST;
        m_rig.heightGoal = 0;
    }

    Step Update(f32 seconds) override {
        const u32 agent = m_shared.agent;
        if (!HasFigure(agent))
            return Step::NoSubject;
        m_rig.TurnYaw(seconds * m_turn, false);
        const f32 height = AgentViewGetStateFlags(agent) & AV_STATE_DEAD ? 0 : -EYE_LEVEL * AgentViewGetHeight(agent);
        m_rig.heightGoal += std::clamp(height - m_rig.heightGoal, -100 * seconds, 100 * seconds);
        m_rig.Update(seconds, 0.2f, AgentViewGetPosition(agent), AgentViewGetDirection(agent), m_shared.fieldOfView);
        return Step::Done;
    }
    void OnDrag(Vec2 motion, bool zooms) override {
        Stop();
        CCamController::OnDrag(motion, zooms);
    }
    void OnWheel(f32 clicks) override {
        Stop();
        CCamController::OnWheel(clicks);
    }

private:
    void Stop() {
        m_turn = 0;
        m_rig.pitchFollowsDistance = false;
    }

    f32 m_turn;                                 // radians a second
};

class CCamFree final : public CCamSteering {
public:
    explicit CCamFree(CamShared& shared) : CCamSteering(shared), m_position(m_rig.eye.current) {
        m_rig.heightGoal = 0;
        SetFree(true);
    }
    ~CCamFree() override { SetFree(false); }

    void OnWheel(f32 clicks) override {
        CCamController::OnWheel(clicks);
        PushHeading();
    }

    Step Update(f32 seconds) override {
        constexpr f32 turnPerUnit = 0.05f * CAM_DEGREE, climb = 0.2f;
        constexpr u32 movingKeys = CAM_KEY_REPORT - 1, turningKeys = ~(CAM_KEY_TURN_LEFT - 1);
        if (!HasFigure(m_shared.agent))
            return Step::NoSubject;
        const u32 keys = m_shared.freeKeys;
        const auto axis = [keys](u32 plus, u32 minus) { return f32(bool(keys & plus)) - f32(bool(keys & minus)); };
        const f32 turn = m_turnSpeed * seconds * turnPerUnit;
        if (keys & turningKeys) {
            m_rig.TurnYaw(turn * axis(CAM_KEY_TURN_LEFT, CAM_KEY_TURN_RIGHT), true);
            m_rig.TurnPitch(turn * axis(CAM_KEY_TILT_DOWN, CAM_KEY_TILT_UP), true);
        }
        const Vec3 ahead = Vec3Normalize(m_rig.target.current - m_rig.eye.current);
        m_position +=
            (ahead * axis(CAM_KEY_FORWARD, CAM_KEY_BACK) + Vec3{0, 0, climb * axis(CAM_KEY_DOWN, CAM_KEY_UP)} +
             Vec3{-ahead.y, ahead.x, 0} * axis(CAM_KEY_LEFT, CAM_KEY_RIGHT)) *
            (m_moveSpeed * seconds);
        Accelerate(m_moveSpeed, keys & movingKeys, seconds);
        Accelerate(m_turnSpeed, keys & turningKeys, seconds);
        m_rig.SetLimits(CCamRig::NEAREST, CCamRig::FURTHEST);
        if (!std::exchange(m_hasReported, keys & CAM_KEY_REPORT) && m_hasReported)
            Report();
        m_rig.Update(seconds, CCamRig::USUAL_RATE, m_position, {1, 0}, 75 * CAM_DEGREE);
        return Step::Done;
    }

private:
    static constexpr f32 SLOWEST = 50, FASTEST = 5000;

    void SetFree(bool on) {
        MapSetTerrainUpdateMode(on);              // it is faster than anybody walks
        m_rig.collides = !on;
        m_rig.ground = on ? CCamRig::Ground::Ignores : CCamRig::Ground::LooksOver;
    }
    void Accelerate(f32& speed, bool isHeld, f32 seconds) const {
        const f32 scale = m_shared.freeSpeed;
        speed = std::clamp(speed + (isHeld ? 1750 : -3500) * scale * seconds, SLOWEST * scale, FASTEST * scale);
    }
    void Report() const {
        const Vec3 eye = m_rig.eye.current, target = m_rig.target.current, view = target - eye;
        const f32 heading = std::fmod(CamYaw(CamFlat(view)) / CAM_DEGREE + 180, 360.0f);
        const std::u16string text = StrFormatW(
            u"TargetPos: (%.0f, %.0f, %.0f)    CameraPos: (%.0f, %.0f, %.0f)    Angle: (%.0f, %.0f)    "
            u"ViewDistance: (%.0f)    Fov: (%.0f)",
            target.x, target.y, target.z, eye.x, eye.y, eye.z, heading,
            std::atan2(view.z, Vec2Length(CamFlat(view))) / CAM_DEGREE, Vec3Length(view),
            m_rig.fieldOfView / CAM_DEGREE);
        CommCliPostText(CHAT_NOTICE, TextEncodePlain(text.c_str()));
    }

    Vec3 m_position;
    f32  m_moveSpeed = SLOWEST, m_turnSpeed = SLOWEST;
    bool m_hasReported = false;
};

// For observers: glides after somebody, or to a marker, high over the ground.
class CCamWatch : public CCamController {
public:
    explicit CCamWatch(CamShared& shared,
                       const CCamRig::PitchCurve& curve = {15 * CAM_DEGREE, 36 * CAM_DEGREE, 150, 1400},
                       f32 distance = 700)
        : CCamController(shared) {
        m_rig.SetLimits(curve.nearDistance, curve.farDistance);
        m_rig.collides = false;
        m_rig.ground = CCamRig::Ground::KeepsAbove;
        if (m_rig.remembersView) {
            m_rig.SetView(CurrentYaw(m_rig), distance);
            m_rig.SetPitchCurve(curve);
            m_rig.heightGoal = 0;
        }
        MapMarker marker;
        Vec3 subject = AgentViewGetPosition(shared.agent);
        if (!shared.agent && CharCliGetMarker(shared.marker, marker))
            subject = {marker.point.x, marker.point.y, MapQueryAltitudeValue(marker.point)};
        m_point.Set(Raised(subject, ABOVE));
        if (m_rig.target.isSet)
            m_point.current = m_rig.target.current;
    }
    ~CCamWatch() override {
        m_rig.SetLimits(CCamRig::NEAREST, CCamRig::FURTHEST);
        m_rig.collides = true;
        m_rig.ground = CCamRig::Ground::LooksOver;
    }

    Step Update(f32 seconds) override {
        m_point.Approach(seconds, Subject(), 2.5f, false);
        return Orbit(seconds);
    }

protected:
    static constexpr f32 ABOVE = 100;

    Vec3 Subject() const {
        return HasFigure(m_shared.agent) ? Raised(AgentViewGetPosition(m_shared.agent), ABOVE) : m_point.goal;
    }
    Step Orbit(f32 seconds) {
        m_rig.Update(seconds, CCamRig::USUAL_RATE, m_point.current, {0, 1}, m_shared.fieldOfView);
        return Step::Done;
    }

    CCamSmoothPoint m_point;
};

// Keeps those who stand together in the middle, and looks past them at the other side.
class CCamGroupWatch final : public CCamWatch {
public:
    explicit CCamGroupWatch(CamShared& shared)
        : CCamWatch(shared, {22.5f * CAM_DEGREE, 45 * CAM_DEGREE, NEAR, FAR}, NEAR) {}

    Step Update(f32 seconds) override {
        constexpr f32 together = 168, apart = 1000, inSight = 2000, lead = 600, eighth = PI / 4;
        const Vec3 subject = Subject();
        const std::optional<Vec3> crowd = Centroid(subject, 0, together, 0);
        const Vec3 middle = crowd ? Raised(*crowd, ABOVE) : subject;
        const Vec2 toOthers =
            CamFlat(Centroid(middle, apart, inSight, GroupOf(m_shared.agent)).value_or(middle) - middle);
        Vec2 aim = CamFlat(middle - m_rig.eye.current);
        if (Vec2Length(toOthers) > apart)
            aim += CamHeading(std::round(CamYaw(toOthers) / eighth) * eighth) * lead;

        const f32 behind = Vec3Length(middle - m_point.current), distance = behind >= inSight ? FAR : NEAR;
        const f32 turn = CamWrap(CamYaw(aim) - m_rig.yawGoal.value_or(0));
        m_yawSpeed = std::clamp(m_yawSpeed + (std::fabs(turn) > PI / 16 ? seconds : -seconds), 0.0f, 2.0f);
        m_followSpeed = std::clamp(m_followSpeed + (behind > together ? seconds : -seconds), 0.0f, 2.0f);

        // It takes over again between two and seven seconds after the player's last touch.
        const f32 grip = std::clamp((m_rig.sinceInput - 2) / 5, 0.0f, 1.0f) * seconds;
        m_rig.TurnYaw(std::min(grip * m_yawSpeed, 1.0f) * turn, false);
        m_rig.TurnPitch(std::min(grip, 1.0f) * (m_rig.PitchForDistance(distance) - m_rig.pitchGoal), false);
        m_rig.Zoom(std::min(grip, 1.0f) * (distance - m_rig.distanceGoal), false);
        const f32 zoom = m_rig.distanceGoal / NEAR;
        m_point.Approach(seconds, middle, m_followSpeed * 0.8f, false, std::min(zoom * zoom, 6.0f) * 300);
        return Orbit(seconds);
    }

private:
    static constexpr f32 NEAR = 500, FAR = 2250;

    static std::optional<Vec3> Centroid(const Vec3& at, f32 inner, f32 outer, u32 withoutGroup) {
        std::vector<u32> agents;
        AgentViewCollectInRect({at.x - outer, at.y - outer, at.x + outer, at.y + outer}, AV_ENEMIES | AV_RESIDENTS,
                               agents);
        Vec3 sum;
        f32 count = 0;
        for (u32 agent : agents) {
            const Vec3 position = AgentViewGetPosition(agent);
            const f32 away = Vec2Length(CamFlat(position - at));
            if (away >= inner && away <= outer && (!withoutGroup || GroupOf(agent) != withoutGroup)) {
                sum += position;
                ++count;
            }
        }
        return count ? std::optional(sum * (1 / count)) : std::nullopt;
    }

    f32 m_yawSpeed = 1, m_followSpeed = 1;
};

// For a duel: shows the character and its opponent, a little from the side.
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

    Step Update(f32 seconds) override {
        constexpr f32 aside = -11.5f * CAM_DEGREE;
        const u32 agent = m_shared.agent, partner = FindPartner();
        if (!HasFigure(agent))
            return Step::NoSubject;
        Vec3 subject = AgentViewGetPosition(agent);
        Vec2 facing = AgentViewGetDirection(agent);
        m_isAligned = StaysBehind(m_isAligned);
        if (partner) {
            const Vec3 across = AgentViewGetPosition(partner) - subject;
            subject += across * 0.5f;
            facing = CamHeading(CamYaw(CamFlat(across)) + aside);
            m_rig.SetLimits(600, 800);
            if (TurnedByKeysLast() && IsLeftAlone())
                m_rig.FaceDirection(facing);
        } else {
            m_rig.SetLimits(CCamRig::NEAREST, CCamRig::FURTHEST);
            if (m_isAligned)
                CharCliSetWantedDirection(facing);
        }
        m_rig.Update(seconds, CCamRig::USUAL_RATE, Raised(subject, EYE_LEVEL * AgentViewGetHeight(agent)), facing,
                     m_shared.fieldOfView);
        return Step::Done;
    }

private:
    static u32 FindPartner() {
        constexpr u32 nonCombatants = 0x6E6F6E63;
        std::vector<u32> agents;
        AgentViewCollectAgents(AV_RESIDENTS, agents);
        std::erase_if(agents, [](u32 agent) { return GroupOf(agent) != nonCombatants; });
        AgentViewCollectAgents(AV_ENEMIES, agents);
        return agents.empty() ? 0 : agents[0];
    }

    bool m_isAligned = false;
};

}  // namespace

std::unique_ptr<CCamController> CamMakeController(u32 request, CamShared& shared) {
    const bool watches = request == GM_CAM_WATCH || request == GM_CAM_WATCH_GROUP;
    if (watches && !shared.agent && !shared.marker)
        return nullptr;
    if (!watches && request != GM_CAM_FREE && !HasFigure(shared.agent))
        request = GM_CAM_REQUESTS;
    switch (request) {
    case GM_CAM_FREE: return std::make_unique<CCamFree>(shared);
    case GM_CAM_WATCH_GROUP: return std::make_unique<CCamGroupWatch>(shared);
    case GM_CAM_WATCH: return std::make_unique<CCamWatch>(shared);
    case GM_CAM_CINEMATIC: return std::make_unique<CCamCinematic>(shared);
    case GM_CAM_DEAD: return std::make_unique<CCamOrbit>(shared);
    case GM_CAM_CANNON: return std::make_unique<CCamCannon>(shared);
    case GM_CAM_WALK_BY_MOUSE: return std::make_unique<CCamFacingFollow>(shared);
    case GM_CAM_WALK_BY_KEYS: return std::make_unique<CCamMoveFollow>(shared);
    default: return std::make_unique<CCamFollow>(shared);
    }
}
