#include "Ui/Game/GmWalk.h"
#include "Base/rtl/Time.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/EvtOs.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ChCliMove.h"
#include "Game/Client/ChCliPlayer.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmCamRig.h"
#include "Ui/Game/GmCommand.h"

namespace {

constexpr f32 STRIDE = 768;                     // how far ahead the goal of the keys lies
constexpr u32 CAMERA_BUTTONS = 1 << EvtButtonMiddle | 1 << EvtButtonRight;

struct Input {
    s32 forward = 0, right = 0;                 // -1 to 1
    f32 turn = 0;                               // to the left
    bool Moves() const { return forward || right; }
    bool IsIdle() const { return !Moves() && !turn; }
};

// Times are those of TimeGetMs.
struct HeldMouse {
    u32 buttons = 0;                            // of CAMERA_BUTTONS
    bool byMouse = false;                       // the left one went down on the ground, or with another
    Vec2 pointer;
    std::optional<u32> aimed;
};
struct Held : HeldMouse {
    s32 forwardKeys = 0, rightKeys = 0, turnKeys = 0;
    Input last;                                 // what he does by them, which ends with them
};

struct Walk : Held {
    bool autoruns = false, isSuspended = false;
    std::optional<u32> forwardTap, backwardTap;
    bool followsPointer = false;                // the left button was held for long enough

    bool turnsAround = false;
    std::optional<u32> turnedAround;

    std::optional<f32> turn = 0;                // that the server knows
    std::optional<Vec2> goal;                   // that the server knows
    u32 sent = 0, corrected = 0;
    Vec2 direction;                             // of the last move, reported or not
    f32 turningSeconds = 0;
    bool isFast = false;                        // he is dead, knocked down or held
};
Walk s_walk;
u32  s_player = 0;
bool s_hasDoubleTap = false;

constexpr struct { u32 plus, minus; s32 Held::*keys; } KEY_PAIRS[] = {
    {GM_KEY_STRAFE_RIGHT, GM_KEY_STRAFE_LEFT, &Held::rightKeys},
    {GM_KEY_TURN_LEFT, GM_KEY_TURN_RIGHT, &Held::turnKeys},
    {GM_KEY_FORWARD, GM_KEY_BACKWARD, &Held::forwardKeys},
};

u32  Since(u32 time) { return TimeGetMs() - time; }
u32  Subject() { return s_player ? CharCliGetPlayerAgentId(s_player) : 0; }
Vec2 Position() { return CamToVec2(AgentViewGetPosition(Subject())); }
Vec2 ViewDirection() { return Vec2Normalize(CamToVec2(GmCamGetViewVector(false))); }

// The server hears only of some moves: small corrections are the client's alone.
void Move(Vec2 direction, f32 distance, const Input& input, bool reports) {
    if (!direction.Normalize())
        return;
    if (reports) {
        s_walk.goal = Position() + direction * distance;
        s_walk.sent = TimeGetMs();
    }
    s_walk.corrected = TimeGetMs();
    s_walk.direction = direction;
    if (!CharCliMoveDirection(direction, input.forward, distance, input.right, reports))
        s_walk.goal.reset();                    // tries again with each step
}

void Stop() {
    s_walk.goal.reset();
    CharCliReportPosition();
}

void SetFollowsPointer(bool on) {
    if (std::exchange(s_walk.followsPointer, on) == on)
        return;
    GmCamSetRequest(GM_CAM_WALK_BY_MOUSE, on);
    if (!on && !s_walk.isSuspended)
        Stop();
}

void StepPointer() {
    constexpr u32 firstMs = 750, againMs = 250;
    if (s_walk.isSuspended || Since(*s_walk.aimed) < (s_walk.followsPointer ? againMs : firstMs))
        return;
    if (const std::optional<MapPoint> point = GmWalkPickGround(s_walk.pointer)) {
        const Vec2 direction = Vec2Normalize(point->Flat() - Position());
        CharCliSetWantedDirection(direction);
        Move(direction, STRIDE, {1}, true);
        SetFollowsPointer(true);
    }
    s_walk.aimed = TimeGetMs();
}

void TurnAround() {
    constexpr f32 onTheSpot = 2;
    const Vec2 direction = -ViewDirection();
    s_walk.turn.reset();                        // this ends it; a key that is still held begins it anew
    Move(direction, onTheSpot, {1}, true);
    CharCliSetWantedDirection(direction);
}

Input ReadKeys() {
    for (const auto& [plus, minus, keys] : KEY_PAIRS)           // nobody heard those that went up between two maps
        if (s32& key = s_walk.*keys; key && !GmCommandIsHeld(key > 0 ? plus : minus))
            key = 0;
    if (s_walk.isSuspended)
        return {};
    const bool steers = s_walk.buttons & 1 << EvtButtonRight;
    const bool runs = s_walk.autoruns || (s_walk.byMouse && steers);
    Input input = {std::min(s_walk.forwardKeys + runs, 1), s_walk.rightKeys, f32(s_walk.turnKeys)};
    if (steers && !GmCamIsFreeLook()) {
        input.right = std::clamp(input.right - s_walk.turnKeys, -1, 1);
        input.turn = 0;
    }
    // Turning on the spot doesn't end a walk that something else has begun.
    if (!input.Moves() && s_walk.last.IsIdle() &&
        (AgentViewGetVelocity(Subject()) != Vec3() || CharCliOwnObjectFlag1()))
        return {};
    return input;
}

// A runner turns slowly at first, so that a short press corrects his course finely.
f32 RampTurn(const Input& input, f32 seconds) {
    f32& time = s_walk.turningSeconds;
    const f32 before = time;
    time = !input.turn ? 0 : input.Moves() ? time + seconds : CAM_INFINITE;
    return input.turn * (!input.Moves() || before >= 1 ? 1 : before < 0.5f ? 0.425f : before < 0.75f ? 0.565f : 0.752f);
}

void StepKeys(f32 seconds) {
    constexpr f32 turnSpeed = 120 * CAM_DEGREE, nearGoal = 256;
    constexpr u32 standingMs = 500;                                 // until he is told again to go
    constexpr f32 slightly = 0.0003f, sharply = 0.268f;             // 1 and 30 degrees, as squared chords
    Input input = ReadKeys();
    const Input last = s_walk.last;
    if (input.IsIdle() && last.IsIdle())
        return;
    if (input.turn && !last.turn)
        GmCamMarkTurn();
    input.turn = RampTurn(input, seconds);
    s_walk.last = input;

    Vec2 facing = CharCliGetOwnObjectPair();
    if (input.Moves() && !GmCamGetRequest(GM_CAM_WALK_BY_KEYS) && !GmCamIsFreeLook())
        facing = ViewDirection();
    else if (facing == Vec2())
        facing = AgentViewGetDirection(Subject());
    facing = CamHeading(CamYaw(facing) + input.turn * seconds * turnSpeed);
    if (!input.IsIdle())
        CharCliSetWantedDirection(facing);
    const bool turnsAnew = s_walk.turn != input.turn;
    if (turnsAnew)
        CharCliTurn(*(s_walk.turn = input.turn));

    if (!input.Moves()) {
        if (last.Moves() || (last.turn && !input.turn))
            Stop();
        return;
    }
    const f32 ahead = input.forward > 0 && input.right ? 2 : f32(input.forward);
    const Vec2 direction = Vec2Normalize(facing * ahead + Vec2{facing.y, -facing.x} * f32(input.right));
    const Vec2 toGoal = s_walk.goal.value_or(Position()) - Position();
    const f32 off = Vec2LengthSq(direction - Vec2Normalize(toGoal));
    const bool stands = !s_walk.isFast && AgentViewGetVelocity(Subject()) == Vec3();
    const bool isDue = input.forward != last.forward || input.right != last.right || turnsAnew ||
                       Vec2Length(toGoal) < nearGoal || (off >= sharply && Since(s_walk.sent) >= 250) ||
                       (off >= slightly && Since(s_walk.sent) >= 500) || (stands && Since(s_walk.sent) >= standingMs);
    // A correction would end a detour around another character, so it needs a new direction, not just a new position.
    const bool hasTurned = Vec2LengthSq(direction - s_walk.direction) >= slightly;
    if (isDue || (hasTurned && Since(s_walk.corrected) >= 50))
        Move(direction, STRIDE, input, isDue);
}

bool IsSecondTap(std::optional<u32>& tap) {
    constexpr u32 withinMs = 200;
    const bool isSecond = s_hasDoubleTap && tap && Since(*tap) < withinMs;
    tap = isSecond ? std::nullopt : std::optional(TimeGetMs());
    return isSecond;
}

void AskToTurnAround() {
    s_walk.backwardTap.reset();
    if (s_walk.byMouse || s_walk.buttons)
        return;
    s_walk.turnsAround = true;
    s_walk.turnedAround = TimeGetMs();
}

}  // namespace

void GmWalkSetSubject(u32 player) {
    if (!player)
        static_cast<HeldMouse&>(s_walk) = {};
    GmWalkReset();
    s_player = player;
}

void GmWalkReset() {
    if (s_walk.turn != 0.0f)
        CharCliTurn(0);                         // else nobody would know of it when the key goes up
    s_walk = {static_cast<const Held&>(s_walk)};
    GmCamSetRequest(GM_CAM_WALK_BY_KEYS, false);
    GmCamSetRequest(GM_CAM_WALK_BY_MOUSE, false);
}

void GmWalkSetDoubleTap(bool on) { s_hasDoubleTap = on; }
void GmWalkStopAutorun() { s_walk.autoruns = false; }

void GmWalkStep(f32 seconds) {
    constexpr u32 turnAroundMs = 500;           // for the camera to come along
    if (!AgentViewGetKind(Subject()) || !GmCamHasView())        // the keys lead where the camera looks
        return;
    if (std::exchange(s_walk.isFast, !CharCliCanWalk()) && !s_walk.isFast) {
        s_walk.last = {};                       // what is held begins anew
        s_walk.turn.reset();
    }
    if (s_walk.byMouse && !s_walk.buttons && s_walk.aimed)
        StepPointer();
    else if (std::exchange(s_walk.turnsAround, false))
        TurnAround();
    else
        StepKeys(seconds);
    if (s_walk.turnedAround && Since(*s_walk.turnedAround) >= turnAroundMs)
        s_walk.turnedAround.reset();
    GmCamSetRequest(GM_CAM_WALK_BY_KEYS, !s_walk.last.IsIdle() || s_walk.turnedAround);
}

bool GmWalkKeyDown(u32 command) {
    switch (command) {
    case GM_KEY_STRAFE_LEFT: s_walk.rightKeys = -1; break;
    case GM_KEY_STRAFE_RIGHT: s_walk.rightKeys = 1; break;
    case GM_KEY_TURN_LEFT: s_walk.turnKeys = 1; break;
    case GM_KEY_TURN_RIGHT: s_walk.turnKeys = -1; break;
    case GM_KEY_TURN_AROUND: AskToTurnAround(); break;
    case GM_KEY_FORWARD:
        s_walk.autoruns = IsSecondTap(s_walk.forwardTap);
        s_walk.forwardKeys = !s_walk.autoruns;
        break;
    case GM_KEY_BACKWARD:
        if (IsSecondTap(s_walk.backwardTap)) {
            AskToTurnAround();
        } else {
            s_walk.forwardKeys = -1;
            s_walk.autoruns = false;
        }
        break;
    case GM_KEY_AUTORUN:
        s_walk.autoruns = !s_walk.autoruns;
        s_walk.forwardKeys = 0;
        break;
    default: return false;
    }
    s_walk.isSuspended = false;
    return true;
}

bool GmWalkKeyUp(u32 command) {
    for (const auto& [plus, minus, keys] : KEY_PAIRS) {
        if (command != plus && command != minus)
            continue;
        if (!GmCommandIsHeld(command))          // by another key
            s_walk.*keys = command == plus ? -s32(GmCommandIsHeld(minus)) : s32(GmCommandIsHeld(plus));
        return true;
    }
    return false;
}

void GmWalkReadHeldKeys() {
    if (!FrameGetFocus())                       // else they were typed
        for (const auto& [plus, minus, keys] : KEY_PAIRS)
            s_walk.*keys = s32(GmCommandIsHeld(plus)) - s32(GmCommandIsHeld(minus));
}

void GmWalkSuspend() {
    s_walk.isSuspended = true;
    s_walk.autoruns = false;
    GmWalkStep(0);
}

void GmWalkTo(const MapPoint& point) {
    if (!s_player)
        return;
    GmWalkSuspend();
    CharCliWalkTo(point);
}

void GmWalkClickTo(Vec2 screen) {
    if (!s_player)
        return;
    GmWalkSuspend();
    GmWalkBothButtons();
    s_walk.isSuspended = false;
    s_walk.pointer = screen;
    s_walk.aimed = TimeGetMs();
    if (const std::optional<MapPoint> point = GmWalkPickGround(screen)) {
        AgentViewPlaceMoveMarker(*point);
        CharCliWalkTo(*point);
    }
}

void GmWalkBothButtons() {
    s_walk.byMouse = true;
    s_walk.aimed.reset();
    s_walk.turnsAround = s_walk.autoruns = false;
}

void GmWalkLeftUp() {
    s_walk.byMouse = false;
    s_walk.aimed.reset();
    SetFollowsPointer(false);
}

void GmWalkButtons(u32 held, bool isPress) {
    s_walk.buttons = held & CAMERA_BUTTONS;
    if (isPress)
        s_walk.isSuspended = false;
    if (s_walk.buttons)
        SetFollowsPointer(false);
}

void GmWalkMouseMove(Vec2 screen) {
    constexpr f32 trembleSq = 0.001f;
    if (Vec2LengthSq(screen - s_walk.pointer) < trembleSq)
        return;
    s_walk.pointer = screen;
    if (!s_walk.byMouse)
        return;
    s_walk.aimed = s_walk.aimed.value_or(TimeGetMs());
    s_walk.isSuspended = s_walk.autoruns = false;
}

std::optional<MapPoint> GmWalkPickGround(Vec2 screen) {
    Vec3 from, direction, hit;
    u32 plane = 0;
    GrTransUnproject(from, false, screen);
    GrTransScreenDirection(direction, screen);
    if (!MapPickPoint(from, direction, hit, plane))
        return std::nullopt;
    return MapPoint{hit.x, hit.y, plane};
}
