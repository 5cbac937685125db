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

#include <algorithm>
#include <utility>

namespace {

constexpr f32 STRIDE = 768;                     // distance to the destination when walking by keys
constexpr u32 CAMERA_BUTTONS = 1 << EvtButtonMiddle | 1 << EvtButtonRight;

struct Input {
    s32 forward = 0, right = 0;                 // -1 to 1
    f32 turn = 0;                               // positive: to the left
    bool Moves() const { return forward || right; }
    bool IsIdle() const { return !Moves() && !turn; }
    bool MovesLike(const Input& other) const { return forward == other.forward && right == other.right; }
};

// Times are from TimeGetMs.
struct HeldMouse {
    u32 cameraButtons = 0;                      // those of CAMERA_BUTTONS that are held
    bool walksByMouse = false;                  // the left button was pressed on the ground, or with another one
    Vec2 pointer;
    std::optional<u32> aimMs;                   // when the pointer last set the destination, if it does
};
struct Held : HeldMouse {
    s32 forwardKeys = 0, rightKeys = 0, turnKeys = 0;
    Input previousInput;                        // the movement that the keys last caused
};

struct Walk : Held {
    bool autoruns = false, isSuspended = false;
    std::optional<u32> forwardTap, backwardTap;
    bool followsPointer = false;                // the left button was held long enough

    bool shouldTurnAround = false;              // with the next step
    std::optional<u32> turnAroundMs;            // when this was requested; none: the camera has followed

    // The turn and the destination that the server last received. If one is unset, the next step sends it again.
    std::optional<f32> turn = 0;
    std::optional<Vec2> goal;
    u32 sentMs = 0, movedMs = 0;                // time of the last reported move; time of the last move
    Vec2 direction;                             // of the last move, whether it was sent or not
    f32 turningSeconds = 0;
    bool cannotWalk = false;                    // dead, knocked down or held
};
Walk s_walk;
u32  s_player = 0;
bool s_hasDoubleTap = false;

constexpr struct { u32 plus, minus; s32 Held::*keys; } KEY_PAIRS[] = {
    {GM_KEY_STRAFE_RIGHT, GM_KEY_STRAFE_LEFT, &Held::rightKeys},
    {GM_KEY_TURN_LEFT, GM_KEY_TURN_RIGHT, &Held::turnKeys},
    {GM_KEY_FORWARD, GM_KEY_BACKWARD, &Held::forwardKeys},
};

u32  MsSince(u32 time) { return TimeGetMs() - time; }
u32  GetSubject() { return s_player ? CharCliGetPlayerAgentId(s_player) : 0; }
Vec2 GetPosition() { return CamToVec2(AgentViewGetPosition(GetSubject())); }
Vec2 GetViewDirection() { return Vec2Normalize(CamToVec2(GmCamGetViewVector(false))); }

// Moves the character. Only moves with `isReported` are sent to the server: the client makes small corrections on its
// own.
void Move(Vec2 direction, f32 distance, const Input& input, bool isReported) {
    if (!direction.Normalize())
        return;
    if (isReported) {
        s_walk.goal = GetPosition() + direction * distance;
        s_walk.sentMs = TimeGetMs();
    }
    s_walk.movedMs = TimeGetMs();
    s_walk.direction = direction;
    if (!CharCliMoveDirection(direction, input.forward, distance, input.right, isReported))
        s_walk.goal.reset();                    // so each step tries again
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

// While the left button is held, updates the destination several times per second. The first update takes longer, so
// that a click isn't treated as holding the button.
void WalkTowardsPointer() {
    constexpr u32 firstMs = 750, nextMs = 250;
    const u32 intervalMs = s_walk.followsPointer ? nextMs : firstMs;
    if (s_walk.isSuspended || MsSince(*s_walk.aimMs) < intervalMs)
        return;
    if (const std::optional<MapPoint> point = GmWalkPickGround(s_walk.pointer)) {
        const Vec2 direction = Vec2Normalize(point->Flat() - GetPosition());
        CharCliSetWantedDirection(direction);
        Move(direction, STRIDE, {.forward = 1}, true);
        SetFollowsPointer(true);
    }
    s_walk.aimMs = TimeGetMs();
}

void TurnAround() {
    constexpr f32 distance = 2;
    const Vec2 direction = -GetViewDirection();
    s_walk.turn.reset();                        // turning around ends it; a key that is still held starts it again
    Move(direction, distance, {.forward = 1}, true);
    CharCliSetWantedDirection(direction);
}

// Forgets keys whose release was missed between two maps.
void ReleaseMissedKeys() {
    for (const auto& [plus, minus, keys] : KEY_PAIRS) {
        const s32 key = s_walk.*keys;
        const u32 command = key > 0 ? plus : minus;
        if (key && !GmCommandIsHeld(command))
            s_walk.*keys = 0;
    }
}

// Returns true if the input would start a turn on the spot that has to be ignored: either something else, such as a
// click on the ground, is moving the character, or the server prevents it from moving.
bool IsTurnIgnored(const Input& input) {
    const bool isTurnOnSpot = !input.Moves() && s_walk.previousInput.IsIdle();
    const bool isMovedByOthers = AgentViewGetVelocity(GetSubject()) != Vec3(), isHeldInPlace = CharCliOwnObjectFlag1();
    return isTurnOnSpot && (isMovedByOthers || isHeldInPlace);
}

// Returns the movement that the held keys and mouse buttons request.
Input ReadKeys() {
    ReleaseMissedKeys();
    if (s_walk.isSuspended)
        return {};
    Input input = {.forward = s_walk.forwardKeys, .right = s_walk.rightKeys, .turn = f32(s_walk.turnKeys)};
    const bool isSteering = s_walk.cameraButtons & 1 << EvtButtonRight;
    const bool walksAhead = s_walk.autoruns || (s_walk.walksByMouse && isSteering);
    if (walksAhead)
        input.forward = std::min(input.forward + 1, 1);     // with the backward key, the character stands still
    // While the mouse turns the character, the keys for turning make it walk sideways.
    if (isSteering && !GmCamIsFreeLook()) {
        input.right = std::clamp(input.right - s_walk.turnKeys, -1, 1);
        input.turn = 0;
    }
    return IsTurnIgnored(input) ? Input{} : input;
}

// Returns the fraction of the full speed at which a moving character turns. It turns slowly at first, so that a short
// press only corrects the direction a little.
f32 GetTurnFraction(f32 turningSeconds) {
    static constexpr struct { f32 untilSeconds, fraction; } steps[] = {{0.5f, 0.425f}, {0.75f, 0.565f}, {1, 0.752f}};
    for (const auto& step : steps)
        if (turningSeconds < step.untilSeconds)
            return step.fraction;
    return 1;
}

// Records for how long the character has been turning.
void UpdateTurningTime(const Input& input, f32 seconds) {
    if (!input.turn)
        s_walk.turningSeconds = 0;
    else if (input.Moves())
        s_walk.turningSeconds += seconds;
    else
        s_walk.turningSeconds = CAM_INFINITE;   // stays at full speed, even if the character starts to move
}

// The deviation of a direction from another one: the squared distance between the ends of the two unit vectors.
f32 GetDeviation(Vec2 a, Vec2 b) { return Vec2LengthSq(a - b); }
constexpr f32 SLIGHT_DEVIATION = 0.0003f, SHARP_DEVIATION = 0.268f;        // for 1 degree, and for 30 degrees

// Returns true if the server should get a move in this direction although the keys haven't changed: the character is
// close to its destination, off its course, or doesn't move at all.
bool ShouldReportMove(Vec2 direction) {
    constexpr f32 nearGoal = 256;
    constexpr u32 minSharpMs = 250, minMs = 500;    // between two reports
    const Vec2 toGoal = s_walk.goal.value_or(GetPosition()) - GetPosition();
    if (Vec2Length(toGoal) < nearGoal)
        return true;
    const f32 deviation = GetDeviation(direction, Vec2Normalize(toGoal));
    const u32 sinceSentMs = MsSince(s_walk.sentMs);
    if (deviation >= SHARP_DEVIATION && sinceSentMs >= minSharpMs)
        return true;
    const bool isStuck = !s_walk.cannotWalk && AgentViewGetVelocity(GetSubject()) == Vec3();
    return (deviation >= SLIGHT_DEVIATION || isStuck) && sinceSentMs >= minMs;
}

// Moves the character forwards, backwards or sideways. `facing` is its direction.
void WalkRelativeTo(Vec2 facing, const Input& input, bool hasInputChanged) {
    constexpr u32 minCorrectionMs = 50;         // between two moves that the server doesn't get
    // A diagonal is closer to the forward direction than to the side.
    const f32 forward = input.forward > 0 && input.right ? 2 : f32(input.forward);
    const Vec2 rightOfFacing = {facing.y, -facing.x};
    const Vec2 direction = Vec2Normalize(facing * forward + rightOfFacing * f32(input.right));
    if (hasInputChanged || ShouldReportMove(direction)) {
        Move(direction, STRIDE, input, true);
        return;
    }
    // Between two reports, only correct the course if the direction has changed: a correction would end a detour around
    // another character.
    const bool hasTurned = GetDeviation(direction, s_walk.direction) >= SLIGHT_DEVIATION;
    if (hasTurned && MsSince(s_walk.movedMs) >= minCorrectionMs)
        Move(direction, STRIDE, input, false);
}

// Returns the direction in which the character faces before the keys turn it.
Vec2 GetDirectionBeforeTurn(const Input& input) {
    // A character that starts to walk aligns with the camera.
    if (input.Moves() && !GmCamGetRequest(GM_CAM_WALK_BY_KEYS) && !GmCamIsFreeLook())
        return GetViewDirection();
    const Vec2 requestedDirection = CharCliGetOwnObjectPair();
    return requestedDirection == Vec2() ? AgentViewGetDirection(GetSubject()) : requestedDirection;
}

// Returns the direction of the character after the keys have turned it for a moment.
Vec2 GetDirectionAfterTurn(const Input& input, f32 seconds) {
    constexpr f32 fullTurnSpeed = 120 * CAM_DEGREE;
    return CamHeading(CamYaw(GetDirectionBeforeTurn(input)) + input.turn * seconds * fullTurnSpeed);
}

// Reports to the server how fast the keys turn the character. Returns false if the server already has this value.
bool ReportTurn(f32 turn) {
    if (s_walk.turn == turn)
        return false;
    s_walk.turn = turn;
    CharCliTurn(turn);
    return true;
}

// Returns how fast the character turns now: a moving character turns slowly at first. Also records the turning time.
f32 LimitTurn(const Input& input, f32 seconds) {
    const f32 turnFraction = input.Moves() ? GetTurnFraction(s_walk.turningSeconds) : 1;
    UpdateTurningTime(input, seconds);
    return input.turn * turnFraction;
}

// Turns and moves the character according to the held keys.
void WalkByKeys(f32 seconds) {
    const Input previousInput = s_walk.previousInput;
    Input input = ReadKeys();
    if (input.IsIdle() && previousInput.IsIdle())
        return;
    if (input.turn && !previousInput.turn)
        GmCamMarkTurn();
    input.turn = LimitTurn(input, seconds);
    s_walk.previousInput = input;

    const Vec2 facing = GetDirectionAfterTurn(input, seconds);
    if (!input.IsIdle())
        CharCliSetWantedDirection(facing);
    const bool hasTurnChanged = ReportTurn(input.turn);
    if (input.Moves()) {
        const bool hasInputChanged = hasTurnChanged || !input.MovesLike(previousInput);
        WalkRelativeTo(facing, input, hasInputChanged);
    } else if (previousInput.Moves() || (previousInput.turn && !input.turn)) {
        Stop();                                 // the last key was released
    }
}

// Returns true if the key was already pressed a moment ago. `tap` is the time of the first press.
bool IsSecondTap(std::optional<u32>& tap) {
    constexpr u32 withinMs = 200;
    const bool isSecond = s_hasDoubleTap && tap && MsSince(*tap) < withinMs;
    tap = isSecond ? std::nullopt : std::optional(TimeGetMs());
    return isSecond;
}

void RequestTurnAround() {
    s_walk.backwardTap.reset();
    if (s_walk.walksByMouse || s_walk.cameraButtons)
        return;
    s_walk.shouldTurnAround = true;
    s_walk.turnAroundMs = TimeGetMs();
}

// While the character turns around, the camera follows as if keys were held.
void UpdateCameraRequest() {
    constexpr u32 followMs = 500;               // the camera needs this time to turn around
    if (s_walk.turnAroundMs && MsSince(*s_walk.turnAroundMs) >= followMs)
        s_walk.turnAroundMs.reset();
    const bool walksByKeys = !s_walk.previousInput.IsIdle();
    GmCamSetRequest(GM_CAM_WALK_BY_KEYS, walksByKeys || s_walk.turnAroundMs);
}

}  // namespace

void GmWalkSetSubject(u32 player) {
    if (!player)
        static_cast<HeldMouse&>(s_walk) = {};   // also forgets the mouse buttons, which GmWalkReset keeps
    GmWalkReset();
    s_player = player;
}

void GmWalkReset() {
    if (s_walk.turn != 0.0f)
        CharCliTurn(0);                         // otherwise, the turn wouldn't end when the key is released
    s_walk = {static_cast<const Held&>(s_walk)};    // keeps what the player holds, and resets the remaining state
    GmCamSetRequest(GM_CAM_WALK_BY_KEYS, false);
    GmCamSetRequest(GM_CAM_WALK_BY_MOUSE, false);
}

void GmWalkSetDoubleTap(bool on) { s_hasDoubleTap = on; }
void GmWalkStopAutorun() { s_walk.autoruns = false; }

void GmWalkStep(f32 seconds) {
    if (!AgentViewGetKind(GetSubject()) || !GmCamHasView())     // the keys use the camera's direction
        return;
    const bool couldNotWalk = std::exchange(s_walk.cannotWalk, !CharCliCanWalk());
    if (couldNotWalk && !s_walk.cannotWalk) {
        s_walk.previousInput = {};              // held keys start again
        s_walk.turn.reset();
    }
    const bool isAiming = s_walk.walksByMouse && !s_walk.cameraButtons && s_walk.aimMs;
    if (isAiming)
        WalkTowardsPointer();
    else if (std::exchange(s_walk.shouldTurnAround, false))
        TurnAround();
    else
        WalkByKeys(seconds);
    UpdateCameraRequest();
}

bool GmWalkKeyDown(u32 command) {
    switch (command) {
    case GM_KEY_STRAFE_LEFT: s_walk.rightKeys = -1; break;
    case GM_KEY_STRAFE_RIGHT: s_walk.rightKeys = 1; break;
    case GM_KEY_TURN_LEFT: s_walk.turnKeys = 1; break;
    case GM_KEY_TURN_RIGHT: s_walk.turnKeys = -1; break;
    case GM_KEY_TURN_AROUND: RequestTurnAround(); break;
    case GM_KEY_FORWARD:
        s_walk.autoruns = IsSecondTap(s_walk.forwardTap);
        s_walk.forwardKeys = !s_walk.autoruns;
        break;
    case GM_KEY_BACKWARD:
        if (IsSecondTap(s_walk.backwardTap)) {
            RequestTurnAround();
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
        if (!GmCommandIsHeld(command))          // another key for this command may still be held
            s_walk.*keys = command == plus ? -s32(GmCommandIsHeld(minus)) : s32(GmCommandIsHeld(plus));
        return true;
    }
    return false;
}

void GmWalkReadHeldKeys() {
    if (!FrameGetFocus())                       // otherwise, the player was typing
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

// Ends the current movement. From now on, the character follows the mouse.
static void BeginWalkingByMouse() {
    GmWalkSuspend();
    GmWalkBothButtons();
    s_walk.isSuspended = false;
}

void GmWalkClickTo(Vec2 screen) {
    if (!s_player)
        return;
    BeginWalkingByMouse();
    // If the button is held, the next steps continue towards the pointer.
    s_walk.pointer = screen;
    s_walk.aimMs = TimeGetMs();
    if (const std::optional<MapPoint> point = GmWalkPickGround(screen)) {
        AgentViewPlaceMoveMarker(*point);
        CharCliWalkTo(*point);
    }
}

void GmWalkBothButtons() {
    s_walk.walksByMouse = true;
    s_walk.aimMs.reset();
    s_walk.shouldTurnAround = s_walk.autoruns = false;
}

void GmWalkLeftUp() {
    s_walk.walksByMouse = false;
    s_walk.aimMs.reset();
    SetFollowsPointer(false);
}

void GmWalkButtons(u32 held, bool isPress) {
    s_walk.cameraButtons = held & CAMERA_BUTTONS;
    if (isPress)
        s_walk.isSuspended = false;
    if (s_walk.cameraButtons)
        SetFollowsPointer(false);
}

void GmWalkMouseMove(Vec2 screen) {
    constexpr f32 minMotionSq = 0.001f;
    if (Vec2LengthSq(screen - s_walk.pointer) < minMotionSq)
        return;
    s_walk.pointer = screen;
    if (!s_walk.walksByMouse)
        return;
    s_walk.aimMs = s_walk.aimMs.value_or(TimeGetMs());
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
