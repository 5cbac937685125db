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

constexpr GrColor GROUND = 0xFF111523;            // of fog and of what no model covers
constexpr GrColor SUN = 0xFF504946;
constexpr f32 FAR_DISTANCE = 48'000, FOG_START = 1190, FOG_END = 13'503, HAZE_START = 4999, HAZE_END = 5000;
constexpr Vec3 UP = {0, 0, -1};

constexpr f32 LOWEST = -0.24504423f, HIGHEST = 0.9424779f;        // pitch
constexpr f32 NEAREST = 85, FURTHEST = 250;
constexpr f32 WIDE = 75 * PI / 180, NARROW = 50 * PI / 180;       // fields of view
constexpr f32 LEVEL = 0.0190058f;                 // looks down a little
constexpr f32 CHARACTER_HEIGHT = 70;              // without a character

enum : u32 { MAY_TILT = 0x1, MAY_TURN = 0x2, MAY_ZOOM = 0x4 };
constexpr u32 FREEDOM[] = {0, MAY_TURN, MAY_TILT | MAY_TURN | MAY_ZOOM, MAY_TILT | MAY_TURN | MAY_ZOOM};

Vec3 SunDirection() {
    constexpr f32 height = 0.278309f, side = 1;
    return {std::cos(height) * std::cos(side), std::cos(height) * std::sin(side), std::sin(height)};
}

HModel Create(u32 file, u32 moreFlags = 0) {
    return ModelCreate(FileIdToName(file), {}, MODEL_SHOW_AT_ONCE | MODEL_NO_IMPOSTOR | moreFlags);
}

}  // namespace

UiPregameScene::UiPregameScene(HFrame frame)
    : m_frame(frame), m_sun(GrLightCreate(GR_LIGHT_DIRECTIONAL, SUN, 0.8f)), m_landscape(Create(UI_FILE_SCENE_LAND)),
      m_sky(Create(UI_FILE_SCENE_SKY, MODEL_BLIT_TEXTURES)), m_trees(Create(UI_FILE_SCENE_TREES)),
      m_treesWithShaders(Create(UI_FILE_SCENE_TREES_SHADERS)), m_overlay(Create(UI_FILE_SCENE_OVERLAY)),
      m_extras{HandlePtr<HModel>(Create(UI_FILE_SCENE_EXTRA_1)), HandlePtr<HModel>(Create(UI_FILE_SCENE_EXTRA_2))} {
    constexpr GrColor shade = 0xFF344D63;
    GrLightSetAmbient(m_sun.get(), shade, 0.35f);
    GrLightSetDirection(m_sun.get(), SunDirection(), false);
    GrLightEnable(m_sun.get());
    PostProcManagerReset();
    PostProcManagerSetEnvMode(1, 0.5f);

    constexpr u32 ONLY_OWN_LIGHTS = 1;
    m_characterZone.reset(GrLightZoneCreate(ONLY_OWN_LIGHTS));
    m_characterLights[0].reset(GrLightCreateInZone(m_characterZone.get(), GR_LIGHT_DIRECTIONAL, 0xFFB79257, 0.553554f));
    GrLightSetAmbient(m_characterLights[0].get(), 0xFF2B558B, 0.503504f);
    GrLightSetDirection(m_characterLights[0].get(), {-0.263263f, -0.801802f, -0.177177f}, false);
    m_characterLights[1].reset(GrLightCreateInZone(m_characterZone.get(), GR_LIGHT_DIRECTIONAL, SUN, 0.6182184f));
    GrLightSetDirection(m_characterLights[1].get(), SunDirection(), false);

    std::vector<Vec3> stages, directions;
    ModelFindLocations(m_landscape.get(), MODEL_AT_MIDDLE, stages, &directions);
    if (!stages.empty()) {
        m_stage = stages[0];
        m_stageDirection = directions[0];
    }
    m_ring.reset(Create(UI_FILE_STAGE_RING));
    m_marker.reset(Create(UI_FILE_STAGE_MARKER));
    ModelSetPositionForward(m_ring.get(), m_stage, m_stageDirection);
    m_pitch.Set(0);
    m_distance.Set(100);
    m_fieldOfView.Set(WIDE);
    m_lookAt.Set({-50, 75});
}

void UiPregameScene::SetMode(Mode mode) {
    const Mode before = std::exchange(m_mode, mode);
    m_fieldOfView.target = mode == STAGE_NEAR ? NARROW : WIDE;
    if (mode == AROUND) {
        m_pitch.target = 0;
        m_distance.target = 100;
    } else if (mode != STAGE || before == AROUND) {
        m_pitch.target = LEVEL;
        m_distance.target = mode == STAGE_WIDE ? 120 : mode == STAGE_NEAR ? NEAREST : 100;
        if (mode != STAGE_WIDE)
            m_yaw.target = 0;
    }
    Frame();
}

void UiPregameScene::Turn(f32 dx, f32 dy) {
    constexpr f32 perUnit = 0.0013962634f;
    if (FREEDOM[m_mode] & MAY_TURN)
        m_yaw.Set(std::remainder(m_yaw.current + dx * perUnit, TURN));
    if (FREEDOM[m_mode] & MAY_TILT)
        m_pitch.Set(std::clamp(m_pitch.current - dy * perUnit, LOWEST, HIGHEST));
}

void UiPregameScene::Zoom(f32 distance) {
    if (FREEDOM[m_mode] & MAY_ZOOM)
        m_distance.Set(std::clamp(m_distance.current + distance, NEAREST, FURTHEST));
}

void UiPregameScene::Enter(UiChModel& figure) const {
    figure.SetPlacement(m_stage, m_stageDirection);
    figure.RequestRandomStart();
    figure.Show(true);
}

void UiPregameScene::Light(const UiChModel& figure) const {
    if (const auto& parts = figure.Rendered(); !parts.empty())
        GrModelsSetLightZone(u32(parts.size()), parts.data(), m_characterZone.get());
}

void UiPregameScene::SetCharacter(std::shared_ptr<UiChModel> figure, bool isShown) {
    m_character = std::move(figure);
    m_isCharacterShown = m_character && isShown;
    Frame();
}

void UiPregameScene::Update(f32 seconds) {
    if (m_character && std::abs(m_character->GetHeight() - m_height) > 1)
        Frame();
    constexpr f32 turnPerSecond = 0.01f;
    if (m_mode == AROUND)
        m_yaw.Set(std::remainder(m_yaw.current + turnPerSecond * seconds, TURN));
    for (SmoothedValue<f32>* value : {&m_pitch, &m_distance, &m_fieldOfView, &m_yaw})
        value->Step(seconds);
    m_lookAt.Step(seconds);
    CompositePollPending();
    ModelAdvanceTime(seconds);
    PostProcManagerUpdate(seconds);
}

UiPregameScene::Camera UiPregameScene::GetCamera(f32 yaw, f32 pitch, f32 distance, const Vec2& lookAt) const {
    const Vec3 side = {std::sin(yaw), std::cos(yaw), 0};
    const Vec3 target = m_stage + Vec3{0, 0, -lookAt.y} + side * lookAt.x;
    return {target + distance * Vec3{side.x * std::cos(pitch), side.y * std::cos(pitch), -std::sin(pitch)}, target};
}

void UiPregameScene::SetView(const Camera& camera) const {
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransLookAt(GR_TRANS_VIEW, camera.eye, camera.target, UP);
}

void UiPregameScene::Draw(f32 seconds) {
    m_windClock += seconds;
    const Vec3 wind = {f32(std::sin(2.223 * m_windClock)), f32(std::sin(3.223 * m_windClock + 0.1243123)), 0};
    constexpr f32 windSpeed = 5.6f;
    ModelSetWind(Vec3Normalize(wind) * windSpeed);

    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    FrameSetPerspective(m_frame, ParamGetFlag(ParamOldFov) ? 0 : 2, m_fieldOfView.current, FAR_DISTANCE);
    Camera camera = GetCamera(m_yaw.current, m_pitch.current, m_distance.current, m_lookAt.current);
    SetView(camera);
    const Vec3 direction = Vec3Normalize(camera.target - camera.eye);
    ModelViewChanged(camera.eye, direction);
    SndSetListener(camera.eye, direction);

    std::vector<HGrModel> models;
    auto render = [&](const HandlePtr<HModel>& model) {
        if (ModelIsLoaded(model.get()))
            ModelRender(model.get(), &models, seconds, 0);
    };
    render(m_landscape);
    render(m_extras[0]);
    render(m_extras[1]);
    constexpr u32 goodShaders = 2;
    const bool isSimple = !(GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_PIXEL_SHADERS_14) ||
                          GrDevGetSetting(nullptr, GR_SETTING_SHADER_LEVEL) < goodShaders;
    render(isSimple ? m_trees : m_treesWithShaders);
    if (m_isCharacterShown) {
        render(m_ring);
        render(m_marker);
        models.insert(models.end(), m_character->Rendered().begin(), m_character->Rendered().end());
    }
    const u32 count = u32(models.size());
    GrModelsCaptureView(count, models.data());

    // Over all that lies a veil of the scene's own picture.
    std::vector<HGrModel> overlays;
    if (const HGrTexture scene = PostProcGetTarget(POST_PROC_SCENE); scene && ModelIsLoaded(m_overlay.get())) {
        constexpr u32 sceneSlot = 5;
        if (std::exchange(m_overlaid, scene) != scene)
            ModelSetTexture(m_overlay.get(), sceneSlot, scene);
        ModelRender(m_overlay.get(), &overlays, seconds, 0);
        GrModelsCaptureView(u32(overlays.size()), overlays.data());
    }

    // The sky never comes nearer.
    render(m_sky);
    const Vec3 across = {camera.eye.x, camera.eye.y, 0};
    SetView({camera.eye - across, camera.target - across});
    GrModelsCaptureView(u32(models.size()) - count, models.data() + count);

    GrDevPushFog(nullptr);
    GrDevSetFog(nullptr, GROUND, FOG_START, FOG_END);
    GrDevSetHaze(nullptr, HAZE_START, HAZE_END);
    PostProcManagerApply(models, &overlays, GROUND);
    GrDevPopFog(nullptr);
}

void UiPregameScene::SetRestingView(const Camera& camera) const {
    FrameSetPerspective(m_frame, ParamGetFlag(ParamOldFov) ? 0 : 2, m_fieldOfView.target, FAR_DISTANCE);
    SetView(camera);
}

Vec2 UiPregameScene::GetCharacterExtent() const {
    if (m_range == Vec2{})
        return {};
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    SetRestingView(GetCamera(m_yaw.target, m_pitch.target, m_distance.target, m_lookAt.target));
    const auto project = [&](f32 height) {
        Vec3 point = m_stage + UP * height;
        GrTransTransformPoints(GR_TRANS_VIEW, false, 1, &point);
        f32 vector[4] = {point.x, point.y, point.z, 1};
        GrTransProjectVectors(1, &vector);
        return vector[1] / vector[3];
    };
    return {project(m_range.x), project(m_range.y)};
}

// How much of the stage's height the window shows, when the camera has come to rest.
f32 UiPregameScene::GetVisibleHeight() const {
    constexpr Vec2 lookAt = {0, CHARACTER_HEIGHT / 2};
    const Camera camera = GetCamera(m_yaw.target, m_pitch.target, m_distance.target, lookAt);
    const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
    SetRestingView(camera);
    f32 heights[2], away = 0;
    for (u32 i = 0; i < 2; ++i) {
        Vec3 point;
        GrTransUnproject(point, false, {0, i ? 1.f : -1.f});
        if (i == 0)
            away = Vec2Length({point.x - m_stage.x, point.y - m_stage.y});
        heights[i] = (point + Vec3Normalize(point - camera.eye) * away).z;
    }
    return heights[0] - heights[1];
}

void UiPregameScene::Frame() {
    m_height = m_character ? m_character->GetHeight() : 0;
    m_range = m_character ? m_character->MeasureRange() : Vec2{};
    if (m_character) {
        ModelSetScale(m_ring.get(), m_character->GetScale());
        const auto head =
            m_character->FindLocation(MODEL_AT_HEAD).value_or(UiChModel::Location{m_stage + UP * 60, m_stageDirection});
        ModelSetPositionForward(m_marker.get(), head.position, head.direction);
    }
    if (m_mode == AROUND) {
        m_lookAt.target = {-50, 75};
        return;
    }
    const f32 visible = GetVisibleHeight();
    const f32 top = m_mode == STAGE_WIDE ? 0.4f * visible : 0.5f * visible;
    // While its size is chosen the camera stands still, with room for the tallest.
    const f32 height = !m_height ? CHARACTER_HEIGHT : m_mode == STAGE_WIDE ? m_range.y : m_height;
    m_lookAt.target = {0, height > 2 * top ? height - top : height / 2};
}
