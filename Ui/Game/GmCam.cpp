#include "Ui/Game/GmCam.h"
#include "Base/rtl/Random.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ChCliMove.h"
#include "Game/Client/MsCli.h"
#include "Ui/Game/GmCamMode.h"

#include <algorithm>
#include <bitset>
#include <utility>

namespace {

Vec3 RandomOffset(f32 amplitude) {
    return Vec3{RandomFloat() - 0.5f, RandomFloat() - 0.5f, RandomFloat() - 0.5f} * amplitude;
}

// Shakes the camera. If `period` is 0, the offset is random in each frame. Otherwise, the offset follows a smooth curve
// that reaches a new random point after each period.
struct Shake {
    f32 remainingSeconds = 0, amplitude = 0, period = 0;
    f32 phase = 0;
    Vec3 points[3];

    void Advance(f32 seconds) {
        remainingSeconds = std::max(remainingSeconds - seconds, 0.0f);
        if (!remainingSeconds || !period)
            return;
        for (phase = std::min(phase + seconds / period, 4.0f); phase >= 1; --phase) {
            std::shift_left(points, std::end(points), 1);
            points[2] = RandomOffset(amplitude);
        }
    }
    Vec3 Sample() const {
        if (!remainingSeconds)
            return {};
        if (!period)
            return RandomOffset(amplitude);
        // Moves from points[1] at phase 0 to points[2] at phase 1.
        const f32 t = phase, bend = 0.75f * t * t - 0.25f * t * t * t;
        return points[0] * (bend - t / 2) + points[1] * (1 - 2 * bend) + points[2] * (bend + t / 2);
    }
};

// The state that is reset for each map.
struct Camera {
    std::bitset<GM_CAM_REQUEST_COUNT> requests;
    u32 mode = GM_CAM_REQUEST_COUNT;            // the request with the highest priority
    bool looksBehind = false, hasCannon = false;
    Shake shake;
    CameraView view = {{1, 1, 1}, {}};          // the last one that didn't look straight down
    u32 fadedAgent = 0, fadedAlpha = 255;
};
Camera s_camera;
CamShared s_shared;
bool s_invertsY = false;
// Owned, but not destroyed when the program ends: its destructor uses the map, which no longer exists then.
CCamController* s_controller = nullptr;

void DestroyController() { delete std::exchange(s_controller, nullptr); }

void RecreateController() {
    DestroyController();
    s_controller = CamCreateController(s_camera.mode, s_shared).release();
}

// Returns the view with the current shake. Keeps the previous position while the camera is exactly above the target,
// because a view needs a horizontal direction.
CameraView GetView(bool canLookBehind) {
    const CCamRig& rig = s_shared.rig;
    const Vec3 eye = (canLookBehind && s_camera.looksBehind ? rig.reverseEye : rig.eye).current;
    if (CamToVec2(eye) != CamToVec2(rig.target.current)) {
        const Vec3 offset = s_camera.shake.Sample();
        s_camera.view = {eye + offset, rig.target.current + offset};
    }
    s_camera.view.fieldOfView = rig.fieldOfView;
    return s_camera.view;
}

// Makes the followed character transparent while the camera is near or inside it.
void FadeFocusAgent(f32 distance) {
    constexpr f32 invisibleBelow = 55, opaqueFrom = 65;
    // 0 if the camera is far enough. AgentViewSetAlpha ignores agent 0.
    const u32 fadedAgent = distance < opaqueFrom ? AgentViewGetFocusAgent() : 0;
    const f32 opacity = std::clamp((distance - invisibleBelow) / (opaqueFrom - invisibleBelow), 0.0f, 1.0f);
    const u32 alpha = u32(std::lround(255 * opacity));
    if (fadedAgent == s_camera.fadedAgent && alpha == s_camera.fadedAlpha)
        return;
    if (fadedAgent != s_camera.fadedAgent)
        AgentViewSetAlpha(s_camera.fadedAgent, 255);
    AgentViewSetAlpha(fadedAgent, alpha);
    // While the character is invisible, it turns to the direction that the player has requested (see
    // CharCliSetWantedDirection) even if it is standing still.
    const bool isInvisible = fadedAgent && alpha == 0;
    CharCliSetAutoFacing(isInvisible);
    s_camera.fadedAgent = fadedAgent;
    s_camera.fadedAlpha = alpha;
}

// Returns true for the skills of cannons, which only exist on three maps.
bool IsCannonSkill(u32 skill) {
    const u32 map = MsCliGetMapId();
    return map >= 686 && map <= 688 &&
           ((skill >= 2310 && skill <= 2327) || (skill >= 2401 && skill <= 2408) || skill == 2410);
}

constexpr u32 KEY_SLOWER = 7, KEY_FASTER = 8;   // minus and equals
// Pressing a key clears the opposite bit.
constexpr struct { u32 key, bit, opposite; } FREE_KEYS[] = {
    {'W', CAM_KEY_FORWARD, CAM_KEY_BACK},           {'S', CAM_KEY_BACK, CAM_KEY_FORWARD},
    {'A', CAM_KEY_LEFT, CAM_KEY_RIGHT},             {'D', CAM_KEY_RIGHT, CAM_KEY_LEFT},
    {EvtKeyPageUp, CAM_KEY_UP, CAM_KEY_DOWN},       {EvtKeyPageDown, CAM_KEY_DOWN, CAM_KEY_UP},
    {'Q', CAM_KEY_TURN_LEFT, CAM_KEY_TURN_RIGHT},   {'E', CAM_KEY_TURN_RIGHT, CAM_KEY_TURN_LEFT},
    {'2', CAM_KEY_TILT_DOWN, CAM_KEY_TILT_UP},      {'Z', CAM_KEY_TILT_UP, CAM_KEY_TILT_DOWN},
    {EvtKeyAlt, CAM_KEY_REPORT, 0},
};

// Called when a key of the free camera is pressed or released. Returns true if the key was used.
bool SetFreeKey(u32 key, bool isDown) {
    for (const auto& entry : FREE_KEYS) {
        if (entry.key == key) {
            u32& keys = s_shared.freeKeys;
            keys = isDown ? (keys | entry.bit) & ~entry.opposite : keys & ~entry.bit;
            return key != EvtKeyAlt;            // Alt keeps its other functions
        }
    }
    return false;
}

}  // namespace

void GmCamReset() {
    DestroyController();
    s_camera = {};
    s_shared.agent = s_shared.marker = s_shared.freeKeys = 0;
    s_shared.isFreeLook = false;
    s_shared.rig.Reset(s_shared.fieldOfView);
}

void GmCamSetRequest(u32 request, bool on) {
    static constexpr u32 byPriority[] = {GM_CAM_FREE, GM_CAM_WATCH_GROUP, GM_CAM_WATCH,         GM_CAM_CINEMATIC,
                                         GM_CAM_DEAD, GM_CAM_CANNON,      GM_CAM_WALK_BY_MOUSE, GM_CAM_WALK_BY_KEYS};
    ASSERT(request < GM_CAM_REQUEST_COUNT);
    s_camera.requests[request] = on;
    const auto* winner = std::ranges::find_if(byPriority, GmCamGetRequest);
    const u32 mode = winner != std::end(byPriority) ? *winner : u32(GM_CAM_REQUEST_COUNT);
    if (std::exchange(s_camera.mode, mode) != mode)
        RecreateController();
}

bool GmCamGetRequest(u32 request) {
    ASSERT(request < GM_CAM_REQUEST_COUNT);
    return s_camera.requests[request];
}

bool GmCamUpdate(CameraView& view, f32 seconds) {
    using Step = CCamController::Step;
    s_camera.shake.Advance(seconds);
    const bool hasCannon = CamHasBuff(IsCannonSkill);
    if (std::exchange(s_camera.hasCannon, hasCannon) != hasCannon)
        GmCamSetRequest(GM_CAM_CANNON, hasCannon);
    const Step step = s_controller ? s_controller->Update(seconds) : Step::NoSubject;
    // A cinematic has ended: another mode takes over in the next frame.
    if (step == Step::Ended)
        GmCamSetRequest(GM_CAM_CINEMATIC, false);
    if (step == Step::NoSubject || !s_shared.rig.eye.isSet)
        return false;
    view = GetView(true);
    // Mounted characters stay opaque.
    FadeFocusAgent(CamHasBuff(CAM_SKILL_MOUNTED) ? CAM_INFINITE : Vec3Length(view.target - view.eye));
    return true;
}

CameraView GmCamGetView() { return GetView(true); }

bool GmCamHasView() { return s_shared.rig.eye.isSet; }

Vec3 GmCamGetViewVector(bool canLookBehind) {
    const CameraView view = GetView(canLookBehind);
    return view.target - view.eye;
}

CameraView GmCamComputeSpawnView(Vec2 point, f32 yaw) {
    constexpr f32 targetHeight = 80, distance = 400, pitch = 0.224f;
    const Vec3 target = {point.x, point.y, MapGetTerrainAltitude(point) - targetHeight};
    const Vec2 flat = CamHeading(yaw) * std::cos(pitch);
    return {target - Vec3{flat.x, flat.y, std::sin(pitch)} * distance, target, s_shared.fieldOfView};
}

void GmCamSetFocusAgent(u32 agent) {
    s_shared.agent = agent;
    s_shared.marker = 0;
    RecreateController();
}

void GmCamSetFocusMarker(u32 marker) {
    s_shared.agent = 0;
    s_shared.marker = marker;
    RecreateController();
}

void GmCamOnAgentRemoved(u32 agent) {
    if (agent == s_camera.fadedAgent)
        s_camera.fadedAgent = 0;                // another agent with this id starts opaque
    if (agent != s_shared.agent)
        return;
    s_shared.agent = 0;
    if (s_camera.mode != GM_CAM_CINEMATIC)
        RecreateController();
}

void GmCamOnAgentAppeared(u32 agent) {
    if (!s_shared.agent && !s_shared.marker && agent == AgentViewGetFocusAgent())
        GmCamSetFocusAgent(agent);
}

void GmCamDrag(Vec2 motion, bool zooms) {
    if (s_controller)
        s_controller->OnDrag({motion.x, s_invertsY ? -motion.y : motion.y}, zooms);
    s_shared.rig.sinceInput = 0;
}

void GmCamZoom(f32 clicks) {
    if (s_controller)
        s_controller->OnWheel(clicks);
    s_shared.rig.sinceInput = 0;
}

void GmCamSetLookBehind(bool on) { s_camera.looksBehind = on && !GmCamGetRequest(GM_CAM_FREE); }
void GmCamSetFreeLook(bool on) { s_shared.isFreeLook = on; }
bool GmCamIsFreeLook() { return s_shared.isFreeLook; }
void GmCamMarkTurn() { s_shared.rig.sinceTurn = 0; }
void GmCamMarkClickMove() { s_shared.rig.sinceClickMove = 0; }
void GmCamMarkInteract() { s_shared.rig.sinceInteract = 0; }
void GmCamSetFov(f32 degrees) { s_shared.fieldOfView = std::clamp(degrees, 1.0f, 170.0f) * CAM_DEGREE; }
void GmCamSetSensitivity(f32 factor) { s_shared.sensitivity = std::max(factor, 0.001f); }
void GmCamSetInvertY(bool on) { s_invertsY = on; }
void GmCamShake(f32 amplitude, f32 seconds) {
    Shake& shake = s_camera.shake;
    if (!shake.remainingSeconds || !shake.period)
        GmCamShakeSmooth(amplitude, 0, seconds);
    else if (std::isfinite(seconds) && seconds >= 0)
        shake.remainingSeconds = seconds;       // a smooth shake continues for this time
}

void GmCamShakeSmooth(f32 amplitude, f32 period, f32 seconds) {
    constexpr f32 maxAmplitude = 1000;          // servers send these values
    if (std::isfinite(seconds) && std::fabs(amplitude) <= maxAmplitude && seconds >= 0 && period >= 0)
        s_camera.shake = {seconds, amplitude, period, 0, {{}, RandomOffset(amplitude), RandomOffset(amplitude)}};
}

void GmCamRegisterFreeKeys(HFrame frame) {
    for (const auto& entry : FREE_KEYS)
        FrameRegisterHotkey(frame, entry.key, FRAME_HOTKEY_ANY);
    for (u32 key : {KEY_SLOWER, KEY_FASTER})
        FrameRegisterHotkey(frame, key, FRAME_HOTKEY_ANY);
}

bool GmCamFreeKeyDown(u32 key) {
    if (key != KEY_SLOWER && key != KEY_FASTER)
        return SetFreeKey(key, true);
    s_shared.freeSpeed *= key == KEY_SLOWER ? 3.0f / 4 : 4.0f / 3;
    return true;
}

bool GmCamFreeKeyUp(u32 key) { return SetFreeKey(key, false); }
