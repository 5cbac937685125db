#include "Ui/UiPregameScene.h"
#include "Base/Platform/Param.h"
#include "Base/rtl/File.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Graphics/GrCaps.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Sound/Snd.h"
#include "Ui/Pregame/UiChModel.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiContentFiles.h"

namespace {

constexpr GrColor BACKGROUND = 0xFF111523;        // colour of the fog, and of the background where no model covers it
constexpr GrColor SUN_COLOR = 0xFF504946;
constexpr f32 FAR_DISTANCE = 48'000, FOG_START = 1190, FOG_END = 13'503, HAZE_START = 4999, HAZE_END = 5000;
constexpr Vec3 UP = {0, 0, -1};

constexpr f32 MIN_PITCH = -0.24504423f, MAX_PITCH = 0.9424779f;    // in radians
constexpr f32 MIN_DISTANCE = 85, MAX_DISTANCE = 250;
constexpr f32 WIDE_FIELD_OF_VIEW = 75 * PI / 180, NARROW_FIELD_OF_VIEW = 50 * PI / 180;
constexpr f32 DEFAULT_PITCH = 0.0190058f;         // looks down slightly
constexpr f32 DEFAULT_HEIGHT = 70;                // used while there is no character

// The default position of the camera in each mode.
constexpr struct { f32 pitch, distance, fieldOfView; } DEFAULT_POSITIONS[] = {
    {.pitch = 0, .distance = 100, .fieldOfView = WIDE_FIELD_OF_VIEW},                                 // AROUND
    {.pitch = DEFAULT_PITCH, .distance = 120, .fieldOfView = WIDE_FIELD_OF_VIEW},                     // STAGE_WIDE
    {.pitch = DEFAULT_PITCH, .distance = MIN_DISTANCE, .fieldOfView = NARROW_FIELD_OF_VIEW},          // STAGE_NEAR
    {.pitch = DEFAULT_PITCH, .distance = 100, .fieldOfView = WIDE_FIELD_OF_VIEW},                     // STAGE
};

enum : u32 { CAN_TILT = 0x1, CAN_ROTATE = 0x2, CAN_ZOOM = 0x4 };
// How the player can move the camera in each mode.
constexpr u32 ALLOWED_MOVEMENTS[] = {0, CAN_ROTATE, CAN_TILT | CAN_ROTATE | CAN_ZOOM,
                                     CAN_TILT | CAN_ROTATE | CAN_ZOOM};

Vec3 GetSunDirection() {
    constexpr f32 elevation = 0.278309f, azimuth = 1;
    return {std::cos(elevation) * std::cos(azimuth), std::cos(elevation) * std::sin(azimuth), std::sin(elevation)};
}

HModel LoadModel(u32 file, u32 extraFlags = 0) {
    return ModelCreate(FileIdToName(file), {}, MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR | extraFlags);
}

}  // namespace

UiPregameScene::UiPregameScene(HFrame frame)
    : m_frame(frame), m_sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, SUN_COLOR, 0.8f)),
      m_landscape(LoadModel(UI_FILE_SCENE_LAND)), m_sky(LoadModel(UI_FILE_SCENE_SKY, MODEL_BLIT_TEXTURES)),
      m_trees(LoadModel(UI_FILE_SCENE_TREES)), m_treesWithShaders(LoadModel(UI_FILE_SCENE_TREES_SHADERS)),
      m_overlay(LoadModel(UI_FILE_SCENE_OVERLAY)), m_extras{HandlePtr<HModel>(LoadModel(UI_FILE_SCENE_EXTRA_1)),
                                                            HandlePtr<HModel>(LoadModel(UI_FILE_SCENE_EXTRA_2))} {
    constexpr GrColor shadeColor = 0xFF344D63;
    GrLightSetAmbient(m_sun.get(), shadeColor, 0.35f);
    GrLightSetDirection(m_sun.get(), GetSunDirection(), false);
    GrLightEnable(m_sun.get());
    PostProcManagerReset();
    PostProcManagerSetEnvMode(1, 0.5f);

    // The characters have lights of their own, which don't affect the landscape.
    constexpr u32 onlyZoneLights = 1;
    m_characterZone.reset(GrLightZoneCreate(onlyZoneLights));
    m_characterLights[0].reset(GrLightCreateInZone(m_characterZone.get(), GR_LIGHT_DIRECTIONAL, 0xFFB79257, 0.553554f));
    GrLightSetAmbient(m_characterLights[0].get(), 0xFF2B558B, 0.503504f);
    GrLightSetDirection(m_characterLights[0].get(), {-0.263263f, -0.801802f, -0.177177f}, false);
    m_characterLights[1].reset(GrLightCreateInZone(m_characterZone.get(), GR_LIGHT_DIRECTIONAL, SUN_COLOR, 0.6182184f));
    GrLightSetDirection(m_characterLights[1].get(), GetSunDirection(), false);

    // A location in the landscape's model marks the position of the characters.
    std::vector<Vec3> stages, directions;
    ModelFindLocations(m_landscape.get(), MODEL_AT_MIDDLE, stages, &directions);
    if (!stages.empty()) {
        m_stage = stages[0];
        m_stageDirection = directions[0];
    }
    m_ring.reset(LoadModel(UI_FILE_STAGE_RING));
    m_marker.reset(LoadModel(UI_FILE_STAGE_MARKER));
    ModelSetPositionForward(m_ring.get(), m_stage, m_stageDirection);
    m_pitch.Set(0);
    m_distance.Set(100);
    m_fieldOfView.Set(WIDE_FIELD_OF_VIEW);
    m_lookAt.Set({-50, 75});
}

// Moves the camera to the default position of the new mode. When the player returns from the character creation to the
// selection, only the field of view changes.
void UiPregameScene::SetMode(Mode mode) {
    const bool returnsToSelection = mode == STAGE && m_mode != AROUND;
    m_mode = mode;
    m_fieldOfView.target = DEFAULT_POSITIONS[mode].fieldOfView;
    if (!returnsToSelection) {
        m_pitch.target = DEFAULT_POSITIONS[mode].pitch;
        m_distance.target = DEFAULT_POSITIONS[mode].distance;
        if (mode == STAGE_NEAR || mode == STAGE)
            m_yaw.target = 0;                     // the front of the character
    }
    AimCamera();
}

void UiPregameScene::RotateCamera(f32 horizontal, f32 vertical) {
    constexpr f32 radiansPerUnit = 0.0013962634f;
    if (ALLOWED_MOVEMENTS[m_mode] & CAN_ROTATE)
        m_yaw.Set(std::remainder(m_yaw.current + horizontal * radiansPerUnit, TURN));
    if (ALLOWED_MOVEMENTS[m_mode] & CAN_TILT)
        m_pitch.Set(std::clamp(m_pitch.current - vertical * radiansPerUnit, MIN_PITCH, MAX_PITCH));
}

void UiPregameScene::ZoomCamera(f32 distance) {
    if (ALLOWED_MOVEMENTS[m_mode] & CAN_ZOOM)
        m_distance.Set(std::clamp(m_distance.current + distance, MIN_DISTANCE, MAX_DISTANCE));
}

void UiPregameScene::PlaceCharacter(UiChModel& character) const {
    character.SetPlacement(m_stage, m_stageDirection);
    character.RequestRandomStart();
    character.Show(true);
}

void UiPregameScene::LightCharacter(const UiChModel& character) const {
    if (const auto& parts = character.Rendered(); !parts.empty())
        GrModelsSetLightZone(u32(parts.size()), parts.data(), m_characterZone.get());
}

void UiPregameScene::SetCharacter(std::shared_ptr<UiChModel> character, bool isShown) {
    m_character = std::move(character);
    m_isCharacterShown = m_character && isShown;
    AimCamera();
}

// Moves the camera and advances everything that is animated.
void UiPregameScene::Update(f32 seconds) {
    if (m_character && std::abs(m_character->GetHeight() - m_height) > 1)
        AimCamera();
    constexpr f32 rotationPerSecond = 0.01f;
    if (m_mode == AROUND)
        m_yaw.Set(std::remainder(m_yaw.current + rotationPerSecond * seconds, TURN));
    for (SmoothedValue<f32>* value : {&m_pitch, &m_distance, &m_fieldOfView, &m_yaw})
        value->Step(seconds);
    m_lookAt.Step(seconds);
    CompositePollPending();
    ModelAdvanceTime(seconds);
    PostProcManagerUpdate(seconds);
}

UiPregameScene::Camera UiPregameScene::GetCamera(f32 yaw, f32 pitch, f32 distance, const Vec2& lookAt) const {
    const Vec3 horizontal = {std::sin(yaw), std::cos(yaw), 0};
    const Vec3 target = m_stage + Vec3{0, 0, -lookAt.y} + horizontal * lookAt.x;
    return {target + distance * Vec3{horizontal.x * std::cos(pitch), horizontal.y * std::cos(pitch), -std::sin(pitch)},
            target};
}

void UiPregameScene::SetView(const Camera& camera) const {
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransLookAt(GR_TRANS_VIEW, camera.position, camera.target, UP);
}

// The direction of the wind changes all the time, but its speed doesn't.
void UiPregameScene::UpdateWind(f32 seconds) {
    constexpr f32 windSpeed = 5.6f;
    m_windClock += seconds;
    const Vec3 wind = {f32(std::sin(2.223 * m_windClock)), f32(std::sin(3.223 * m_windClock + 0.1243123)), 0};
    ModelSetWind(Vec3Normalize(wind) * windSpeed);
}

// Renders a model if it is loaded, and adds the result to `rendered`.
static void RenderModel(const HandlePtr<HModel>& model, f32 seconds, std::vector<HGrModel>& rendered) {
    if (ModelIsLoaded(model.get()))
        ModelRender(model.get(), &rendered, seconds, 0);
}

// Renders the landscape and the character.
std::vector<HGrModel> UiPregameScene::RenderScene(f32 seconds) const {
    std::vector<HGrModel> rendered;
    RenderModel(m_landscape, seconds, rendered);
    RenderModel(m_extras[0], seconds, rendered);
    RenderModel(m_extras[1], seconds, rendered);
    constexpr u32 shadersForTrees = 2;
    const bool hasSimpleTrees = !(GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_PIXEL_SHADERS_14) ||
                                GrDevGetSetting(nullptr, GR_SETTING_SHADER_LEVEL) < shadersForTrees;
    RenderModel(hasSimpleTrees ? m_trees : m_treesWithShaders, seconds, rendered);
    if (m_isCharacterShown) {
        RenderModel(m_ring, seconds, rendered);
        RenderModel(m_marker, seconds, rendered);
        rendered.insert(rendered.end(), m_character->Rendered().begin(), m_character->Rendered().end());
    }
    return rendered;
}

// Renders the overlay, which covers the scene with a transparent copy of the scene's own image.
std::vector<HGrModel> UiPregameScene::RenderOverlay(f32 seconds) {
    const HGrTexture sceneTexture = PostProcGetTarget(POST_PROC_SCENE);
    if (!sceneTexture || !ModelIsLoaded(m_overlay.get()))
        return {};
    constexpr u32 sceneSlot = 5;
    if (m_overlayTexture != sceneTexture) {
        m_overlayTexture = sceneTexture;
        ModelSetTexture(m_overlay.get(), sceneSlot, sceneTexture);
    }
    std::vector<HGrModel> rendered;
    ModelRender(m_overlay.get(), &rendered, seconds, 0);
    GrModelsCaptureView(u32(rendered.size()), rendered.data());
    return rendered;
}

// Renders the sky, which never gets closer: it is drawn as if the camera were above the origin.
std::vector<HGrModel> UiPregameScene::RenderSky(const Camera& camera, f32 seconds) const {
    std::vector<HGrModel> rendered;
    RenderModel(m_sky, seconds, rendered);
    const Vec3 horizontal = {camera.position.x, camera.position.y, 0};
    SetView({camera.position - horizontal, camera.target - horizontal});
    GrModelsCaptureView(u32(rendered.size()), rendered.data());
    return rendered;
}

// `fieldOfView` is the angle for a 4:3 screen. With the option for the old field of view, it is used for every screen.
static void SetPerspective(HFrame frame, f32 fieldOfView) {
    enum : u32 { SAME_ANGLE = 0, ADJUST_ANGLE = 2 };
    FrameSetPerspective(frame, ParamGetFlag(ParamOldFov) ? SAME_ANGLE : ADJUST_ANGLE, fieldOfView, FAR_DISTANCE);
}

// Draws the landscape and the character, then the overlay, and the sky behind everything.
void UiPregameScene::Draw(f32 seconds) {
    UpdateWind(seconds);

    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    SetPerspective(m_frame, m_fieldOfView.current);
    const Camera camera = GetCamera(m_yaw.current, m_pitch.current, m_distance.current, m_lookAt.current);
    SetView(camera);
    const Vec3 direction = Vec3Normalize(camera.target - camera.position);
    ModelViewChanged(camera.position, direction);
    SndSetListener(camera.position, direction);

    std::vector<HGrModel> models = RenderScene(seconds);
    GrModelsCaptureView(u32(models.size()), models.data());
    std::vector<HGrModel> overlays = RenderOverlay(seconds);
    const std::vector<HGrModel> sky = RenderSky(camera, seconds);
    models.insert(models.end(), sky.begin(), sky.end());

    GrDevPushFog(nullptr);
    GrDevSetFog(nullptr, BACKGROUND, FOG_START, FOG_END);
    GrDevSetHaze(nullptr, HAZE_START, HAZE_END);
    PostProcManagerApply(models, &overlays, BACKGROUND);
    GrDevPopFog(nullptr);
}

void UiPregameScene::SetFinalView(const Camera& camera) const {
    SetPerspective(m_frame, m_fieldOfView.target);
    SetView(camera);
}

// Returns the height at which the current view shows a point, from -1 at the bottom of the window to 1 at the top.
static f32 ProjectToWindowHeight(Vec3 point) {
    GrTransTransformPoints(GR_TRANS_VIEW, false, 1, &point);
    f32 projected[4] = {point.x, point.y, point.z, 1};
    GrTransProjectVectors(1, &projected);
    return projected[1] / projected[3];
}

// Returns where the top of the character would be in the window, from -1 to 1, at its smallest and at its largest size,
// or zeros if there is no character. Uses the position that the camera is moving to, so that the result doesn't change
// during the movement.
Vec2 UiPregameScene::GetCharacterExtent() const {
    if (!IsHeightRangeKnown())
        return {};
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    SetFinalView(GetCamera(m_yaw.target, m_pitch.target, m_distance.target, m_lookAt.target));
    return {ProjectToWindowHeight(m_stage + UP * m_minHeight), ProjectToWindowHeight(m_stage + UP * m_maxHeight)};
}

// Returns the height that the window shows at the distance of the stage, once the camera has reached its target.
f32 UiPregameScene::GetVisibleHeight() const {
    constexpr Vec2 lookAt = {0, DEFAULT_HEIGHT / 2};
    const Camera camera = GetCamera(m_yaw.target, m_pitch.target, m_distance.target, lookAt);
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    SetFinalView(camera);
    // The points of the near plane, just in front of the camera, that are at the lower and upper edge of the window
    constexpr bool isFarPlane = false;
    Vec3 lowerPoint, upperPoint;
    GrTransUnproject(lowerPoint, isFarPlane, {0, -1});
    GrTransUnproject(upperPoint, isFarPlane, {0, 1});
    // Follow the lines of sight through both points as far as the stage, and compare their heights there. The lines are
    // nearly horizontal, so the horizontal distance of one point to the stage is accurate enough for both.
    const f32 stageDistance = Vec2Length({lowerPoint.x - m_stage.x, lowerPoint.y - m_stage.y});
    const auto getHeightAtStage = [&](const Vec3& point) {
        const Vec3 pointAtStage = point + Vec3Normalize(point - camera.position) * stageDistance;
        return -pointAtStage.z;                   // up is negative z
    };
    return getHeightAtStage(upperPoint) - getHeightAtStage(lowerPoint);
}

// Fits the ring to the character's size, and puts the marker at its head.
void UiPregameScene::FitRingAndMarker() {
    ModelSetScale(m_ring.get(), m_character->GetScale());
    const UiChModel::Location defaultLocation = {m_stage + UP * 60, m_stageDirection};
    const auto head = m_character->FindLocation(MODEL_AT_HEAD).value_or(defaultLocation);
    ModelSetPositionForward(m_marker.get(), head.position, head.direction);
}

// Aims the camera at the character, whose size may have changed, and puts the ring and the marker in position.
void UiPregameScene::AimCamera() {
    m_height = m_minHeight = m_maxHeight = 0;
    if (m_character) {
        m_height = m_character->GetHeight();
        const UiChModel::HeightRange range = m_character->MeasureRange();
        m_minHeight = range.lowest;
        m_maxHeight = range.highest;
        FitRingAndMarker();
    }
    m_lookAt.target = m_mode == AROUND ? Vec2{-50, 75} : Vec2{0, ChooseLookAtHeight()};
}

// Returns the height of the point that the camera looks at: the middle of the character or, if its head would be
// outside the window, a higher point.
f32 UiPregameScene::ChooseLookAtHeight() const {
    // While the player chooses the character's size, the camera doesn't move, and leaves space for the tallest one.
    f32 height = m_mode == STAGE_WIDE ? m_maxHeight : m_height;
    if (!m_height)
        height = DEFAULT_HEIGHT;

    // The upper half of the window, or a little less so that there is a margin.
    const f32 usablePart = m_mode == STAGE_WIDE ? 0.4f : 0.5f;
    const f32 maxHeightAboveCentre = usablePart * GetVisibleHeight();
    const bool isHeadOutside = height > 2 * maxHeightAboveCentre;
    return isHeadOutside ? height - maxHeightAboveCentre : height / 2;
}
