#include "Ui/Game/Item/GmDoll.h"

#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlTex.h"
#include "Game/Client/CharData.h"
#include "Ui/Game/Item/GmDollGlow.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiCharModel.h"

namespace {

constexpr f32 WIDE_ANGLE = 0.90757126f, NARROW_ANGLE = 0.17453294f;     // 52 and 10 degrees
constexpr f32 FIT_HEAD = 0;                         // instead of a field of view: the one that fits the head
constexpr f32 CAMERA_DISTANCE = 110, FAR_DISTANCE = 250;
constexpr f32 STANDARD_HEIGHT = 72, MIDDLE_HEIGHT = 34;    // of a character
constexpr Vec3 UP = {0, 0, -1};

struct Preset {
    u32  location;                                  // where the camera looks
    f32  heightAbove;                               // above that location
    f32  fieldOfView;
    f32  cameraHeight = 0;
    bool isFrontal = false;                         // rotates the doll to face the camera
};
// The row for each DollPreset.
constexpr Preset PRESETS[] = {
    {MODEL_AT_MIDDLE, 8.7f, 0.22f},               {MODEL_AT_MIDDLE, -13.5f, 0.51f, 0, true},
    {MODEL_AT_HEAD, -9.5f, 0.53f},                {MODEL_AT_HEAD, 0.1f, FIT_HEAD},
    {MODEL_AT_HEAD, 0, 0.09f},                    {MODEL_AT_HEAD, 0.1f, 0.18f, -27.7f},
    {MODEL_AT_GROUND, MIDDLE_HEIGHT, WIDE_ANGLE}, {MODEL_AT_RIGHT_HAND, 3.7f, 0.42f},
    {MODEL_AT_LEFT_HAND, 3.7f, 0.42f},            {MODEL_AT_MIDDLE, 0, 0.33f},
    {MODEL_AT_MIDDLE, -20, 0.5f},                 {MODEL_AT_HEAD, 0, 0.22f},
    {MODEL_AT_LEFT_FOOT, 12, 0.4f},               {MODEL_AT_LEFT_HAND, 0, 0.25f},
};
static_assert(std::size(PRESETS) == DOLL_VIEW_NONE, "each preset needs a row");

// A light. It shines in the direction in which the camera looks, turned by `yaw` and `pitch`.
struct Light {
    GrColor color;
    f32     intensity;
    GrColor ambientColor;
    f32     ambientIntensity;
    f32     yaw, pitch;
};
constexpr Light LIGHTS[] = {{0xFFD1A486, 0.347f, 0xFF626270, 1, 0.253866f, 0.507732f},
                            {0xFF7DCDFF, 0.323232f, 0, 0, 0, 0}};

class CDoll {
public:
    explicit CDoll(const FrameMsg& msg) : m_frame(msg.frame), m_style(msg.style) {
        constexpr u32 onlyZoneLights = 1;
        m_zone.reset(GrLightZoneCreate(onlyZoneLights));
        for (auto& light : m_lights) {
            light.reset(GrLightCreateInZone(m_zone.get(), GR_LIGHT_DIRECTIONAL, 0, 0));
            GrLightEnable(light.get());
        }
        if (m_style & DOLL_GLOW)
            m_glow = std::make_unique<GmDollGlow>();
        UpdateMouseFlags();
    }

    static void OnClassMessage(const FrameMsg& msg, FrameArg a) { UiCtlAnswerBase(msg, a, nullptr, FRAME_STYLE_VIEW); }

    static HComposite ToComposite(FrameArg a) { return a.Ptr<std::remove_pointer_t<HComposite>>(); }

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_SELF_DRAW: Draw(a.Ref<FrameSelfDrawMsg>().seconds); return 0;
        case FRAME_MSG_MOUSE_DOWN: OnMouseDown(a); break;
        case FRAME_MSG_MOUSE_OVER: FrameNotifyParent(m_frame, DOLL_NOTIFY_MOUSE_OVER, a); break;
        case FRAME_MSG_MOUSE_RELATIVE: OnMouseDragged(a.Ref<FrameMouseMsg>()); return 0;
        case FRAME_MSG_MOUSE_WHEEL: OnMouseWheel(a.Ref<FrameMouseMsg>()); return 0;

        case DOLL_PAUSE: m_pause = a.Ref<f32>(); return 0;
        case DOLL_SET_GLOW: SetGlow(a.Ref<DollGlow>()); return 0;
        case DOLL_SET_COMPOSITE:
            m_isNarrow = false;
            SetComposite(ToComposite(a));
            return 0;
        case DOLL_SET_COMPOSITE_NARROW:
            m_isNarrow = true;
            SetComposite(ToComposite(a));
            return 0;
        case DOLL_SET_SLOT: SetSlot(a.Ref<DollSlot>()); return 0;
        case DOLL_SET_MOUSE: SetMouse(a.Ref<DollMouse>()); return 0;
        case DOLL_SET_ALPHA: SetAlpha(a.Ref<f32>()); return 0;
        case DOLL_SET_DISPLAY: SetDisplay(a.Ref<DollDisplayChange>()); return 0;
        case DOLL_FOCUS: Focus(a.Ref<DollFocus>()); return 0;
        case DOLL_SET_APPEARANCE:
        case DOLL_HIDE_PARTS:
        case DOLL_SET_CAPE:
        case DOLL_SET_CAPE_COLOR:
        case DOLL_SET_PIECE:
            if (!m_isExternal)
                ChangeOwnCharacter(msg.message, a);
            return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void SetGlow(const DollGlow& glow) {
        ASSERT(m_glow);
        m_glow->SetColor(glow.color, glow.isImmediate);
    }

    // The character

    // Handles the messages that change the doll's own character. Creates the character if there is none yet.
    void ChangeOwnCharacter(u32 message, FrameArg a) {
        if (message == DOLL_SET_APPEARANCE) {
            SetAppearance(a.U32());                 // this also creates the character
            return;
        }
        if (!m_composite)
            CreateOwnCharacter();
        switch (message) {
        case DOLL_HIDE_PARTS: HideParts(a.U32()); break;
        case DOLL_SET_CAPE:
            m_cape = a ? std::optional(a.Ref<CompositeEmblemDesign>()) : std::nullopt;
            UpdateCape();
            break;
        case DOLL_SET_CAPE_COLOR:
            m_capeColor = a.U32();
            UpdateCape();
            break;
        case DOLL_SET_PIECE: SetPiece(a.Ref<DollPiece>()); break;
        }
    }
    void HideParts(u32 hiddenParts) {
        if (m_hiddenParts == hiddenParts)
            return;
        m_hiddenParts = hiddenParts;
        UpdateHiddenParts();
    }
    void SetPiece(const DollPiece& piece) {
        if (m_composite && CompositeIsItem(piece.composite))
            CompositePlayerSetItem(m_composite.get(), piece.composite, piece.color, piece.dyeMaterial);
    }

    // Creates the doll's own character with its appearance, cape and items. The previous model stays visible until the
    // new one is loaded.
    void CreateOwnCharacter() {
        u32 flags = COMPOSITE_FULL_DETAIL | COMPOSITE_LOADED_ITEMS_ONLY;
        if (m_style & DOLL_SECOND_SKELETON)
            flags |= COMPOSITE_SECOND_SKELETON;
        const CompositeResolution resolution = m_style & DOLL_HALF_RESOLUTION ? COMPOSITE_HALF : COMPOSITE_FULL;
        constexpr u32 firstProfession = 1;
        const u32 defaultAppearance = CharCliPackAppearance(CHAR_PROFESSION, firstProfession);
        const u32 appearance = m_appearance ? m_appearance : defaultAppearance;
        HModel model = nullptr;
        f32 scale = 1;
        m_composite.reset(CompositePlayerCreate(flags, resolution, appearance, {}, &model, &scale));
        if (IsLoaded())
            m_previousModel = std::move(m_model);
        m_model.reset(model);
        if (!m_model) {
            m_composite.reset();
            return;
        }
        ModelIsolate(model);
        ModelSetScale(model, scale);
        SetAlpha(m_alpha);
        UpdateCape();
        if (m_hiddenParts)
            UpdateHiddenParts();
        UpdateAllSlots();
    }

    // Shows a composite that belongs to another window. Pass null to show the doll's own character again, which is
    // rebuilt without the items that were set with DOLL_SET_PIECE.
    void SetComposite(HComposite composite) {
        const bool wasExternal = m_isExternal;
        m_isExternal = composite;
        m_model.reset();
        m_previousModel.reset();
        m_composite.reset(composite ? HandleDuplicate(composite) : nullptr);
        if (!composite) {
            if (wasExternal)
                CreateOwnCharacter();
            return;
        }
        m_model.reset(CompositeGetModel(composite));
        ModelIsolate(m_model.get());
        UpdateAllSlots();
    }

    // Changes the current character if possible, and otherwise creates a new one.
    void SetAppearance(u32 appearance) {
        const u32 previousAppearance = m_appearance;
        m_appearance = appearance;
        f32 scale = 1;
        if (m_composite && appearance && CompositePlayerSetAppearance(m_composite.get(), appearance, &scale))
            ScaleModel(scale);
        else
            CreateOwnCharacter();

        const auto hasChanged = [=](u32 field) {
            return CharCliUnpackAppearance(field, previousAppearance) != CharCliUnpackAppearance(field, appearance);
        };
        // The camera's target depends on the character's size.
        const bool hasSameProfession = !hasChanged(CHAR_PROFESSION);
        if (IsLoaded() && hasChanged(CHAR_SIZE) && hasSameProfession) {
            Pose();
            AimForZoom();
        }
    }

    void ScaleModel(f32 defaultScale) {
        const ModelExtent size = ModelGetFileVector(m_model.get(), m_isNarrow);
        const f32 height = size.top - size.bottom;
        const bool hasStandardHeight = m_style & DOLL_SAME_HEIGHT && height > 0;
        ModelSetScale(m_model.get(), hasStandardHeight ? STANDARD_HEIGHT / height : defaultScale);
    }

    void UpdateHiddenParts() {
        constexpr u32 allParts = 0xFFFF;
        const u32 visibleParts = ~m_hiddenParts & allParts;
        if (m_composite)
            CompositePlayerSetVisibility(m_composite.get(), visibleParts, allParts, visibleParts, allParts);
    }

    void UpdateCape() {
        if (!m_composite || m_isExternal)
            return;
        const bool isShown = !(m_display & DOLL_NO_CAPE);
        if (isShown && m_cape)
            CompositePlayerSetEmblem(m_composite.get(), &*m_cape, m_capeColor);
        else if (isShown && m_capeColor)
            CompositePlayerSetEmblemColor(m_composite.get(), m_capeColor);
        else
            CompositePlayerClearEmblem(m_composite.get());
    }

    // Sets the item that the character wears in a slot.
    void SetSlot(const DollSlot& change) {
        ASSERT(change.slot < COMPOSITE_SLOTS);
        m_items[change.slot] = change.item;
        m_dyes[change.slot] = change.dye;
        UpdateSlot(change.slot);
    }

    // Shows on the model what the character wears in the slot. `extraFlags` (UI_CHAR_MODEL_...) are combined with the
    // flags that hide clothes.
    void UpdateSlot(u32 slot, u32 extraFlags = 0) {
        if (!m_model || m_style & DOLL_FROZEN)
            return;
        u32 items[COMPOSITE_SLOTS] = {};            // both hands are always set together, so all items are needed
        for (u32 i = 0; i < COMPOSITE_SLOTS; ++i) {
            // The composite of another window keeps its armour, and only gets weapons.
            const bool canWear = !m_isExternal || GmItemHasWeaponSlot(1u << i);
            if (ItCliItemExists(m_items[i]) && canWear)
                items[i] = m_items[i];
        }
        UiCharModelSetSlot(m_composite.get(), m_model.get(), items, m_dyes, slot, extraFlags | GetHideFlags());
    }
    u32 GetHideFlags() const {
        u32 flags = 0;
        if (m_display & DOLL_NO_HEAD)
            flags |= UI_CHAR_MODEL_HIDE_HELM;
        if (m_display & DOLL_NO_COSTUME)
            flags |= UI_CHAR_MODEL_HIDE_COSTUME;
        if (m_display & DOLL_NO_COSTUME_HEAD)
            flags |= UI_CHAR_MODEL_HIDE_HEAD_COSTUME;
        return flags;
    }

    // Dresses the character from scratch after its model has been replaced.
    void UpdateAllSlots() {
        if (!m_model)
            return;
        for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot)
            UpdateSlot(slot);
        FitHeight();
        UpdateSlot(EQUIP_MAIN_HAND, UI_CHAR_MODEL_NO_BLEND);
    }
    void FitHeight() {
        ScaleModel(ModelGetScale(m_model.get()));
        m_isHeightFitted = IsLoaded();
    }

    void SetDisplay(const DollDisplayChange& change) {
        const u32 previousDisplay = m_display;
        m_display = change.set | (m_display & ~change.clear);
        const u32 changed = previousDisplay ^ m_display;
        if (changed & DOLL_NO_CAPE)
            UpdateCape();
        if (changed & DOLL_NO_HEAD)
            UpdateSlot(EQUIP_HEAD);
        if (changed & DOLL_NO_COSTUME)
            UpdateSlot(EQUIP_COSTUME);
        if (changed & DOLL_NO_COSTUME_HEAD)
            UpdateSlot(EQUIP_COSTUME_HEAD);
    }

    void SetAlpha(f32 alpha) {
        m_alpha = std::clamp(alpha, 0.f, 1.f);
        if (m_model)
            ModelSetAlpha(m_model.get(), u32(m_alpha * 255));
    }

    bool IsLoaded() const { return m_model && ModelIsLoaded(m_model.get()); }
    // Updates the model's pose without showing it. The game's camera may be so far from the doll that an impostor would
    // replace the model, but impostors have no pose.
    void Pose() {
        std::vector<HGrModel> ignoredModels;
        ModelSuppressImpostors(true);
        ModelRender(m_model.get(), &ignoredModels, 0, MODEL_DRAW_NO_EFFECTS);
        ModelSuppressImpostors(false);
    }

    // The camera

    struct View {
        Vec3 focus;
        f32  fieldOfView, cameraHeight;
        std::optional<f32> yaw;
    };
    // Returns the camera's view for a preset, or nothing while the model is loading.
    std::optional<View> FindView(u32 index) {
        if (!IsLoaded() || index >= DOLL_VIEW_NONE)
            return {};
        if (!ModelIsPosed(m_model.get()))
            Pose();
        const Preset& preset = PRESETS[index];
        const Location location = FindLocation(preset.location);
        View view = {location.point + UP * preset.heightAbove, preset.fieldOfView, preset.cameraHeight};
        if (preset.isFrontal)
            view.yaw = std::atan2(-location.direction.y, -location.direction.x);
        const std::optional<PortraitMarker> marker = FindPortraitMarker();
        if (marker)
            view.focus = marker->position;
        if (preset.fieldOfView == FIT_HEAD)
            view.fieldOfView = GetHeadAngle(marker ? marker->height : EstimateHeadHeight(location.point));
        return view;
    }

    struct Location { Vec3 point, direction; };
    Location FindLocation(u32 location) const {
        std::vector<Vec3> points, directions;
        ModelFindLocations(m_model.get(), location, points, &directions);
        return {
            .point = points.empty() ? Vec3{} : points[0],
            .direction = directions.empty() ? Vec3{0, 1, 0} : directions[0],
        };
    }

    // Some creatures have no head at the usual location. Their models have a marker for the camera instead.
    struct PortraitMarker { Vec3 position; f32 height; };
    std::optional<PortraitMarker> FindPortraitMarker() const {
        constexpr u32 portraitMarker = 2;
        Vec3 position;
        f32 height = 0;                             // before the model is scaled
        if (!ModelGetMarkerPoint(m_model.get(), portraitMarker, position, height))
            return {};
        return PortraitMarker{position, ModelGetScale(m_model.get()) * height};
    }

    // Estimates the height of the head from the distance between `headPoint` and the top of the model.
    f32 EstimateHeadHeight(const Vec3& headPoint) const {
        constexpr f32 headSizeFactor = 0.7f;
        HModel model = m_model.get();
        const f32 modelTop = -ModelGetScale(model) * ModelGetFileVector(model, 1).top;
        return headSizeFactor * std::abs(modelTop - headPoint.z);
    }
    // Returns the field of view in which the head fills the picture.
    static f32 GetHeadAngle(f32 headHeight) {
        return std::max(2 * std::atan2(headHeight, CAMERA_DISTANCE), NARROW_ANGLE);
    }

    // Moves the camera to a preset, smoothly or immediately. If the model is still loading, it happens afterwards.
    void Focus(DollFocus request) {
        m_pendingFocus.reset();
        const std::optional<View> view = FindView(request.preset);
        if (!view) {
            m_pendingFocus = request;
            return;
        }
        m_preset = request.preset;
        m_cameraHeight = view->cameraHeight;
        // If the player can zoom between the whole body and another preset, a request for DOLL_VIEW_BODY just zooms
        // out, and leaves the camera's other targets alone.
        const bool canZoom = m_zoomPreset != DOLL_VIEW_BODY && m_zoomPreset != DOLL_VIEW_NONE;
        if (m_preset == DOLL_VIEW_BODY && canZoom)
            ZoomOut();
        else
            SetCameraTargets(*view);
        if (request.isImmediate)
            FinishCameraMovement();
    }
    void ZoomOut() {
        constexpr f32 nearlyZoomedIn = 0.9f;        // a lower zoom stays: the player has set it with the mouse
        if (m_zoom.target > nearlyZoomedIn)
            m_zoom.target = 0;
    }
    void SetCameraTargets(const View& view) {
        m_zoom.target = m_preset == m_zoomPreset;
        m_fieldOfView.target = m_isNarrow ? NARROW_ANGLE : view.fieldOfView;
        m_focus.target = view.focus;
        if (view.yaw) {
            // Rotate in the shorter direction.
            m_yaw.current = std::remainder(m_yaw.current, TURN);
            m_yaw.target = m_yaw.current + std::remainder(*view.yaw - m_yaw.current, TURN);
        }
    }
    void FinishCameraMovement() {
        for (SmoothedValue<f32>* value : {&m_fieldOfView, &m_yaw, &m_zoom})
            value->Set(value->target);
        m_focus.Set(m_focus.target);
    }

    // Places the camera between the view of the whole character and that of the zoom preset, in proportion to the zoom.
    void AimForZoom() {
        const std::optional<View> zoomed = FindView(m_zoomPreset);
        if (!zoomed)
            return;
        m_cameraHeight = zoomed->cameraHeight;
        const Vec3 middle = UP * (m_style & DOLL_SAME_HEIGHT ? MIDDLE_HEIGHT : MIDDLE_HEIGHT * 1.18f);
        m_fieldOfView.Set(std::lerp(WIDE_ANGLE, zoomed->fieldOfView, m_zoom.current));
        m_focus.Set(middle + (zoomed->focus - middle) * m_zoom.current);
    }

    void SetMouse(const DollMouse& mouse) {
        m_canRotate = mouse.canRotate;
        m_zoomPreset = mouse.zoomPreset;
        UpdateMouseFlags();
        if (mouse.showsCursor)
            FrameSetCursorByName(m_frame, FileIdToName(ITEM_FILE_CURSOR_TURN), {16, 16});
        else
            FrameClearCursor(m_frame);
    }
    // Doesn't change whether the doll accepts drops: its owner decides that.
    void UpdateMouseFlags() {
        u32 flags = FRAME_MOUSE_DEFAULT;
        if (m_canRotate)
            flags |= FRAME_MOUSE_RIGHT;
        if (m_zoomPreset != DOLL_VIEW_NONE)
            flags |= FRAME_MOUSE_MIDDLE | FRAME_MOUSE_WHEEL;
        FrameSetMouseFlags(m_frame, flags, ~(flags | FRAME_MOUSE_DROP));
    }
    void OnMouseDown(FrameArg a) {
        const u32 button = a.Ref<FrameMouseMsg>().button;
        const bool isDragButton = button <= EvtButtonRight;         // left, middle or right
        if (m_canRotate && isDragButton)
            FrameCaptureMouseButton(button);
        FrameNotifyParent(m_frame, DOLL_NOTIFY_MOUSE_DOWN, a);
    }
    void OnMouseWheel(const FrameMouseMsg& wheel) {
        const s32 wheelDelta = s32(wheel.button);
        ZoomBy(f32(wheelDelta));
    }
    void OnMouseDragged(const FrameMouseMsg& motion) {
        constexpr f32 radiansPerUnit = 0.002f;
        if (!(motion.held & FRAME_MOUSE_MIDDLE))
            m_yaw.Set(m_yaw.current - motion.x * radiansPerUnit);
        ZoomBy(motion.y);
    }
    void ZoomBy(f32 units) {
        constexpr f32 zoomPerUnit = 0.002f;
        if (m_zoomPreset == DOLL_VIEW_NONE)
            return;
        m_zoom.Set(std::clamp(m_zoom.current + units * zoomPerUnit, 0.f, 1.f));
        AimForZoom();
    }

    // Called for each frame. Moves the camera towards its targets, or makes it follow the head of a portrait.
    void MoveCamera(f32 seconds) {
        if (!m_isHeightFitted && IsLoaded())
            FitHeight();                            // the height wasn't known before
        for (SmoothedValue<f32>* value : {&m_fieldOfView, &m_yaw, &m_zoom})
            value->Step(seconds);
        m_focus.Step(seconds);
        if (m_pendingFocus && IsLoaded())
            Focus(*m_pendingFocus);
        if (m_zoomPreset != DOLL_VIEW_NONE)
            AimForZoom();
        else if (m_preset == DOLL_VIEW_PORTRAIT)
            FollowHead();
    }
    void FollowHead() {
        if (const std::optional<View> portrait = FindView(DOLL_VIEW_PORTRAIT)) {
            m_cameraHeight = portrait->cameraHeight;
            m_focus.Set(portrait->focus);
        }
    }

    // Drawing

    // Makes the lights shine from the direction of the camera.
    void AimLights() {
        constexpr f32 gain = 1.5f;
        const f32 intensityScale = ModelGetAltMaterials() ? 0.5f : 1;       // the alternative materials are brighter
        for (size_t i = 0; i < std::size(LIGHTS); ++i) {
            const Light& light = LIGHTS[i];
            HGrLight target = m_lights[i].get();
            GrLightSetDiffuse(target, light.color, intensityScale * light.intensity * gain);
            GrLightSetAmbient(target, light.ambientColor, intensityScale * light.ambientIntensity);
            GrLightSetDirection(target, GetLightDirection(m_yaw.current - light.yaw, light.pitch), false);
        }
    }
    // Returns the direction in which a light shines. With a positive pitch, it comes from above: z points down.
    static Vec3 GetLightDirection(f32 yaw, f32 pitch) {
        const f32 horizontal = std::cos(pitch);
        return {-std::cos(yaw) * horizontal, -std::sin(yaw) * horizontal, std::sin(pitch)};
    }

    // Draws the disc and the character over it, without the fog of the game world.
    void Draw(f32 seconds) {
        if (!m_model)
            return;
        MoveCamera(seconds);
        AimLights();
        const GrTransScope view(GR_TRANS_VIEW), projection(GR_TRANS_PROJECTION);
        GrDevPushFog(nullptr);
        GrDevSetFog(nullptr, 0, 0, 0);
        GrDevSetHaze(nullptr, 0, 0);
        if (m_glow && !GrDevGetDebugMode(nullptr))
            m_glow->Draw(m_frame, seconds, m_alpha);
        GrDevClear(nullptr, DDI_CLEAR_DEPTH, 0);
        DrawCharacter(m_pause > 0 ? 0 : seconds);
        m_pause = std::max(m_pause - seconds, 0.f);
        GrDevPopFog(nullptr);
    }

    void DrawCharacter(f32 seconds) {
        const Vec3 camera = GetCameraPosition();
        const Vec3 focus = m_focus.current;
        GrTransIdentity(GR_TRANS_PROJECTION);
        GrTransIdentity(GR_TRANS_VIEW);
        GrTransLookAt(GR_TRANS_VIEW, camera, focus, UP);
        FrameSetPerspective(m_frame, 0, m_fieldOfView.current, FAR_DISTANCE);
        ModelPushView();
        ModelViewChanged(camera, Vec3Normalize(focus - camera));
        RenderModel(seconds);
        ModelPopView();
    }

    // The camera looks down on the whole character. While it zooms in, it moves to the height of the focus.
    Vec3 GetCameraPosition() const {
        constexpr f32 lookDown = 7 * PI / 180;
        const Vec3 focus = m_focus.current;
        const Vec3 forward = {-std::cos(m_yaw.current), -std::sin(m_yaw.current), 0};
        const Vec3 highCamera =
            focus - forward * (CAMERA_DISTANCE * std::cos(lookDown)) + UP * (CAMERA_DISTANCE * std::sin(lookDown));
        const Vec3 levelCamera = focus - forward * CAMERA_DISTANCE - UP * m_cameraHeight;
        return highCamera + (levelCamera - highCamera) * m_zoom.current;
    }

    // Renders the model with the doll's own lights. The previous model is used until the new one is loaded.
    void RenderModel(f32 seconds) {
        constexpr u32 allParts = ~0u;
        std::vector<HGrModel> models;
        if (IsLoaded())
            m_previousModel.reset();
        const HModel model = m_previousModel ? m_previousModel.get() : m_model.get();
        if (m_hiddenParts != allParts)
            ModelRender(model, &models, seconds, 0);
        const u32 count = u32(models.size());
        if (!count)
            return;
        GrModelsCaptureView(count, models.data());
        GrModelsSetLightZone(count, models.data(), m_zone.get());
        GrDevRenderModels(nullptr, count, models.data(), 0);
    }

    const HFrame m_frame;
    const u32 m_style;
    HandlePtr<HGrLightZone> m_zone;
    HandlePtr<HGrLight> m_lights[std::size(LIGHTS)];
    std::unique_ptr<GmDollGlow> m_glow;

    HandlePtr<HComposite> m_composite;
    HandlePtr<HModel> m_model, m_previousModel;     // the second is shown while the first is loading
    bool m_isExternal = false;                      // m_composite belongs to another window
    bool m_isHeightFitted = false;
    u32 m_appearance = 0, m_hiddenParts = 0, m_display = 0;
    u32 m_items[COMPOSITE_SLOTS] = {}, m_dyes[COMPOSITE_SLOTS] = {};
    std::optional<CompositeEmblemDesign> m_cape;
    u32 m_capeColor = 0;
    f32 m_alpha = 1, m_pause = 0;

    SmoothedValue<Vec3> m_focus = {0.25f, {0, 0, -MIDDLE_HEIGHT}, {0, 0, -MIDDLE_HEIGHT}};
    SmoothedValue<f32> m_fieldOfView = {0.25f, WIDE_ANGLE, WIDE_ANGLE}, m_yaw = {0.25f, PI / 2, PI / 2},
                       m_zoom = {0.5f};
    f32 m_cameraHeight = 0;
    u32 m_preset = DOLL_VIEW_NONE;                  // what the camera shows
    u32 m_zoomPreset = DOLL_VIEW_NONE;              // what the player can zoom in to
    std::optional<DollFocus> m_pendingFocus;        // applied when the model is loaded
    bool m_canRotate = true, m_isNarrow = false;
};

}  // namespace

intptr_t GmDollProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CDoll>::Proc(msg, a, b); }
