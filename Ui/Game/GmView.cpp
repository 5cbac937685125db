#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Random.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/Map.h"
#include "Engine/Model/MdlApi.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Sound/Snd.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Game/Agent/GmAgentNameLabel.h"
#include "Ui/Game/Chat/GmPerson.h"
#include "Ui/Game/GmApi.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmCinematicEffects.h"
#include "Ui/Game/GmLabel.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/GmWalk.h"
#include "Ui/Game/Help/GmHelpGuide.h"
#include "Ui/UiCtl.h"
#include "Ui/UiIcon.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <map>

GmViewState g_view;

namespace {

constexpr Vec3 UP = {0, 0, -1};

// The part of the world that is drawn in the current frame. Other modules own the models.
struct VisibleWorld {
    std::vector<HGrModel> models, refracted;
    GrColor fog = 0;
    bool isReady = false;
};
VisibleWorld s_visibleWorld;

// The functions that the modules of the view have for each event
using HandlerTable = std::multimap<u32, decltype(GmViewHandler::handle)>;

HandlerTable BuildHandlerTable() {
    HandlerTable table;
    for (auto handlers : {GmViewWindowHandlers, GmViewWorldHandlers, GmViewNoticeHandlers, GmViewInputHandlers,
                          GmViewItemHandlers, GmViewDevHandlers}) {
        for (const GmViewHandler& handler : handlers)
            table.emplace(handler.event, handler.handle);
    }
    return table;
}

const HandlerTable& GetHandlers() {
    static const HandlerTable table = BuildHandlerTable();
    return table;
}

// Sets the view and the projection. Picking agents and placing labels over them depend on these.
void SetViewTransform() {
    constexpr f32 farDistance = 48'000;
    constexpr u32 exactAngle = 0, angleFor4To3 = 2;
    const CameraView& camera = g_view.camera;
    if (!camera.fieldOfView)
        return;
    GrTransIdentity(GR_TRANS_VIEW);
    GrTransLookAt(GR_TRANS_VIEW, camera.eye, camera.target, UP);
    const u32 mode = CiCliIsCinematicRunning() || ParamGetFlag(ParamOldFov) ? exactAngle : angleFor4To3;
    FrameSetPerspective(g_view.frame, mode, camera.fieldOfView, farDistance);
}

// Logs the camera and the corners of its view if one of them is too far away.
void LogInvalidFrustum() {
    constexpr f32 maxCoordinate = 1'000'000;
    // The bits of `i` select the side, the height, and the near or the far plane.
    Vec3 corners[8];
    bool isValid = true;
    for (u32 i = 0; i < std::size(corners); ++i) {
        GrTransUnproject(corners[i], i & 4, {i & 1 ? 1.0f : -1.0f, i & 2 ? 1.0f : -1.0f});
        for (f32 coordinate : {corners[i].x, corners[i].y, corners[i].z})
            isValid &= std::fabs(coordinate) <= maxCoordinate;
    }
    if (isValid)
        return;
    const auto& [eye, target, fieldOfView] = g_view.camera;
    LogPrintf(LOG_ERROR, "Invalid frustum:");
    LogPrintf(LOG_ERROR, "Fov = %f", fieldOfView);
    LogPrintf(LOG_ERROR, "Position = %f, %f, %f", eye.x, eye.y, eye.z);
    LogPrintf(LOG_ERROR, "Target = %f, %f, %f", target.x, target.y, target.z);
    for (u32 i = 0; i < std::size(corners); ++i)
        LogPrintf(LOG_ERROR, "Point %u: %f, %f, %f", i, corners[i].x, corners[i].y, corners[i].z);
}

void OnTick(f32 seconds) {
    GmWalkStep(seconds);
    AgentViewTick(seconds);
    MsCliTick(seconds);
    g_view.attackOrders = std::max(g_view.attackOrders - seconds, 0.0f);
}

void OnPreDraw(const FramePreDrawMsg& draw) {
    // The first frames wait for models, so that the world is complete when it appears.
    constexpr u32 synchronousFrames = 8;
    ModelEnableAsyncLoading(g_view.framesDrawn > synchronousFrames);
    GmCamUpdate(g_view.camera, draw.smoothed);
    SetViewTransform();
    if (g_view.size.width)
        LogInvalidFrustum();
    AgentViewSetCamera(g_view.camera.eye, g_view.camera.target);
    AtAvoidUpdate();
    GmPersonTick(draw.smoothed);
    *draw.check = {RandomU32(), 0};             // if a replay gets another number, it has diverged
}

// Adds the models of the agents. They are lit like the map and, in addition, by the fill light, which follows the
// camera.
void CollectAgents(std::vector<HGrModel>& models, f32 seconds) {
    MapUseLightZone(MAP_LIGHTS_FILL);
    const AvModelSpan agentModels = AgentViewCollectDrawModels(models, seconds);
    GrModelsUseCurrentLightZone(agentModels.count, models.data() + agentModels.first);
    MapUseLightZone(MAP_LIGHTS_DEFAULT);
}

// Updates the world for the next frame, and collects the models that DrawWorld needs.
void CollectWorld(f32 seconds) {
    constexpr u32 showsReflectedAgents = 0x20000;
    static const std::vector<HGrModel> noModels;
    const CameraView& camera = g_view.camera;
    ModelAdvanceTime(seconds);
    Vec3 direction;                             // of the camera
    MapUpdateView(camera.eye, camera.target, seconds, UP, direction);
    ModelViewChanged(camera.eye, direction);

    std::vector<HGrModel>& models = s_visibleWorld.models;
    models.clear();
    s_visibleWorld.refracted.clear();
    CollectAgents(models, seconds);
    GmViewUpdateHover();

    // At this point, `models` only has the agents. MapDraw adds the map.
    const bool reflectsAgents = MsCliGetInstanceType() == MS_COMBAT && MsCliGetMapFlags() & showsReflectedAgents;
    MapRenderReflection(reflectsAgents ? models : noModels, seconds);
    s_visibleWorld.fog = MapDraw(models, &s_visibleWorld.refracted, seconds);
    s_visibleWorld.isReady = true;
    GrDevEndScene(nullptr);                     // executes what was drawn so far, such as the reflection
}

void DrawWorld() {
    const bool isBehindMap = g_view.worldMap == GmViewState::WorldMap::Open && !g_view.hidden[GM_CHILD_WORLD_MAP];
    if (std::exchange(s_visibleWorld.isReady, false) && !isBehindMap && !g_view.awaitsCinematic)
        PostProcManagerApply(s_visibleWorld.models, &s_visibleWorld.refracted, s_visibleWorld.fog);
}

void OnLayout(FrameSize size) {
    if (HFrame score = GmViewChildFrame(GM_CHILD_SCORE)) {
        constexpr f32 relativeWidth = 0.4f, usualBottom = 95, bottomBeforeCinematic = 195;
        const f32 width = relativeWidth * size.width, height = FrameGetDesiredSize(score, {width, size.height}).height;
        const f32 bottom = g_view.awaitsCinematic ? bottomBeforeCinematic : usualBottom;
        FrameSetRect(score, {(size.width - width) / 2, bottom}, {width, height});
    }
    FrameApplyForm(g_view.frame,
                   GrDevGetProfile(nullptr) == GR_PROFILE_FULL_SCREEN ? u"GmView-FullScreen" : u"GmView-Windowed");
    GmViewArrangeBags();
    g_view.size = size;
}

// Resets the camera and the keyboard movement for a new map. Observers have no character to move.
void ResetCamera() {
    const bool isObserving = MsCliIsObserving();
    GmCamReset();
    GmWalkSetSubject(isObserving ? 0 : MsCliGetPlayerNumber());
    GmCamSetRequest(GM_CAM_WATCH, isObserving);
    GmCamSetRequest(GM_CAM_WATCH_GROUP, isObserving && PrGetFlag(PrFlagObserverCamera));
    GmCamSetRequest(GM_CAM_OUTPOST, MsCliGetInstanceType() == MS_OUTPOST);
    if (const u32 marker = AgentViewGetFocusPointId())
        GmCamSetFocusMarker(marker);
    else
        GmCamSetFocusAgent(AgentViewGetFocusAgent());
    MapGetView(g_view.camera.eye, g_view.camera.target);
    g_view.camera.fieldOfView = GmCamGetView().fieldOfView;
}

// Callbacks for the labels over agents
HFrameImageList CreateSkillIcons() { return UiIconCreateSkillImage(1, UI_ICON_PLAIN); }
void DrawSkillIcon(HFrameImageList icons, u32 cell, u32 skill) { UiIconDrawSkill(icons, cell, skill, 0); }
HFrame CreatePlayerLabel(HFrame parent, u32 style, u32 id, u32 player, GrColor color, u32 fontEffects) {
    const HFrame label = FrameCreate(parent, style | GM_NAME_LABEL_NO_NAME | GM_NAME_LABEL_CHARACTER, id,
                                     GmAgentNameLabelProc);
    FrameSendMessage(label, GM_NAME_LABEL_SET_PLAYER, player);
    FrameSendMessage(label, GM_NAME_LABEL_SET_COLOR, &color);
    FrameSendMessage(label, GM_NAME_LABEL_SET_EFFECTS, fontEffects);
    return label;
}

void RegisterMessages(HFrame frame) {
    // Register each event once, even if it has several handlers.
    const auto& handlers = GetHandlers();
    for (auto handler = handlers.begin(); handler != handlers.end(); handler = handlers.upper_bound(handler->first))
        FrameRegisterMessage(frame, handler->first);
    for (u32 message : {FRAME_MSG_TICK, FRAME_MSG_PRE_DRAW, FRAME_MSG_DRAW, FRAME_MSG_KEY_MAP})
        FrameRegisterMessage(frame, message);
}

// Creates the frame for the effects of cinematics. If the map begins with a cinematic, the screen stays black until it
// starts.
void CreateCinematicEffects() {
    const u32 style = FRAME_STYLE_FILL | (g_view.awaitsCinematic ? u32(CINEMATIC_BEGINS_BLACK) : 0);
    FrameSetPriority(GmViewCreateChild(GM_CHILD_CINEMATIC, style, GmCinematicEffectsProc), 5);
    if (g_view.awaitsCinematic)
        GmViewHideGroup(GM_HIDE_CINEMATIC, true);
    else
        GmViewOfferIntro();
}

void OnCreate(HFrame frame, u32 loadFlags) {
    constexpr u32 kindWithoutHelp = 14;
    ASSERT(!g_view.frame);
    g_view = {frame};
    g_view.awaitsCinematic = g_view.titleAwaitsCinematic = loadFlags & MAP_LOAD_ARRIVAL_CINEMATIC;
    FrameSetHideWithUi(frame, false);
    FrameSetMouseFlags(frame, FRAME_MOUSE_DEFAULT | FRAME_MOUSE_MIDDLE | FRAME_MOUSE_RIGHT | FRAME_MOUSE_DROP |
                                  FRAME_MOUSE_WHEEL | FRAME_MOUSE_WORLD, 0);
    // Start the module that shows names and other labels over agents. It uses these functions for the parts that belong
    // to the game's windows.
    UiIconCreateSkillFrameSheet();
    AtStartup({GmApiReadingTime, CreateSkillIcons, DrawSkillIcon, CreatePlayerLabel});
    ResetCamera();
    SetViewTransform();

    RegisterMessages(frame);
    GmViewApplyPrefs();
    GmViewCreatePlates();
    GmViewCreateHud();
    GmViewReopenWindows();
    GmViewRegisterKeys();

    CreateCinematicEffects();
    if (!g_view.titleAwaitsCinematic)
        GmLabelShowMapTitle(frame, GM_CHILD_TITLE);
    GmViewPostNotices();
    if (ConstMissionGet(MsCliGetMapId()).kind != kindWithoutHelp)
        GmHelpGuideNoteMission(MsCliGetMapId(), MsCliGetInstanceType());
}

void OnDestroy() {
    // Leaving a map sounds like a revival.
    if (!MsCliIsObserving())
        SndPlay(FileIdToName(GM_SOUND_REVIVAL), SND_BACKGROUND | SND_NO_HANDLE);
    if (g_view.hidesLabels)
        AgentViewShowAll();
    FrameDestroyChildren(g_view.frame);
    ModelEnableAsyncLoading(false);
    GmWalkSetSubject(0);
    GmCamReset();
    AtShutdown();
    UiIconRelease();
    s_visibleWorld = {};
    g_view = {};
}

// Calls the functions that the modules of the view have for this event.
void CallHandlers(u32 event, FrameArg a) {
    const auto [first, end] = GetHandlers().equal_range(event);
    for (auto handler = first; handler != end; ++handler) {
        if (!g_view.frame)                      // the last handler has destroyed the view
            return;
        handler->second(a);
    }
}

intptr_t OnChildNotify(const FrameNotify& notify) {
    if (FrameIsDestroying(g_view.frame) || GmViewOnItemNotify(notify))
        return 0;
    return GmViewOnWindowNotify(notify);
}

void OnTimer(u32 timer) {
    if (timer == GM_TIMER_ERROR)
        GmViewFadeError();
    else if (timer == GM_TIMER_WORLD_MAP)
        GmViewOnWorldMapOpened();
}

}  // namespace

// The modules of the view handle its notifications, the keys, the mouse and the game's events.
intptr_t GmViewProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE)            // sent before FRAME_MSG_CREATE, so nothing else handles it
        *a.Ref<FrameProcQuery>().style |= FRAME_STYLE_VIEW;
    if (msg.message == FRAME_MSG_CREATE)
        OnCreate(msg.frame, a.Ref<FrameArg>().U32());
    // Ignore messages from before OnCreate and from after OnDestroy.
    if (!g_view.frame || msg.frame != g_view.frame)
        return 0;
    if (msg.message == FRAME_MSG_CHILD_NOTIFY)
        return OnChildNotify(a.Ref<const FrameNotify>());

    SetViewTransform();                         // handlers may pick agents or convert positions on the screen
    switch (msg.message) {
    case FRAME_MSG_DESTROY: OnDestroy(); break;
    case FRAME_MSG_TICK: OnTick(a.Ref<const FrameTickMsg>().smoothed); break;
    case FRAME_MSG_PRE_DRAW: OnPreDraw(a.Ref<const FramePreDrawMsg>()); break;
    case FRAME_MSG_DRAW: CollectWorld(a.Ref<const f32>()); break;
    case FRAME_MSG_SELF_DRAW: DrawWorld(); break;
    case FRAME_MSG_CLIENT_SIZE: OnLayout(a.Ref<const FrameClientSizeMsg>().Size()); break;
    case FRAME_MSG_KEY_DOWN: GmViewOnKeyDown(a.Ref<const FrameKeyMsg>()); return 0;
    case FRAME_MSG_KEY_UP: GmViewOnKeyUp(a.Ref<const FrameKeyMsg>().code); return 0;
    case FRAME_MSG_KEY_MAP: GmViewUpdateHotkeyTexts(); break;
    case FRAME_MSG_TIMER: OnTimer(a.Ref<const FrameTimerMsg>().id); break;
    default:
        if (GmViewOnMouse(msg.message, a))
            return 0;
        CallHandlers(msg.message, a);
    }
    return FrameIsValid(msg.frame) ? FrameDefaultProc(msg, a, b) : 0;
}

HFrame GmViewGetFrame() { return g_view.frame; }
FrameSize GmViewGetLayoutSize() { return g_view.size; }

bool GmViewIsStoryMap() {
    constexpr u32 storyCampaign = 5;
    return MsCliGetMapId() < MAP_COUNT && ConstMissionGet(MsCliGetMapId()).campaign == storyCampaign;
}

// Children

HFrame GmViewCreateChild(u32 child, u32 style, FrameProc procedure, FrameArg param, const char16_t* name) {
    // A modal window behind the world map would get the keyboard without being visible, so close the map.
    if (style & FRAME_STYLE_MODAL && child < GM_CHILD_WORLD_MAP && g_view.worldMap != GmViewState::WorldMap::Closed)
        GmViewToggleWorldMap();
    const bool isHidden = child < g_view.hidden.size() && g_view.hidden[child];
    const HFrame frame = FrameCreate(g_view.frame, style, child, procedure, param, name);
    if (isHidden && FrameIsValid(frame))
        FrameShow(frame, false);
    return frame;
}

HFrame GmViewReplaceChild(u32 child, u32 style, FrameProc procedure, FrameArg param, const char16_t* name) {
    GmViewDestroyChildren(child);
    return GmViewCreateChild(child, style, procedure, param, name);
}

void GmViewDestroyChildren(u32 child) {
    for (HFrame frame; (frame = GmViewChildFrame(child)) && !FrameIsDestroying(frame);)
        FrameDestroy(frame);
}

intptr_t GmViewSendToChild(u32 child, u32 message, FrameArg a, FrameArg b) {
    const HFrame frame = GmViewChildFrame(child);
    return frame ? FrameSendMessage(frame, message, a, b) : 0;
}

void GmViewAsk(u32 child, const char16_t* question, u32 style) {
    UiLabelButtons(GmViewReplaceChild(child, UI_ASK_YES_NO | style, UiDlgFrameProc, question));
}

void GmViewSetHidden(u32 child, GmHideReason reason, bool hide) {
    u8& reasons = g_view.hidden.at(child);
    const bool wasShown = !reasons;
    reasons = hide ? reasons | reason : reasons & ~reason;
    const bool isShown = !reasons;
    if (isShown == wasShown)
        return;
    CtlForEachChild(g_view.frame, [child, isShown](HFrame frame) {
        const u32 id = FrameGetChildId(frame);
        if (id == child || (child == GM_CHILD_PARTY && id == GM_CHILD_MORE_PARTIES))
            FrameShow(frame, isShown);
    });
}

void GmViewHideGroup(GmHideReason reason, bool hide) {
    // Only a cinematic hides the book and the world map, which are the first and the last child in the range.
    const bool isCinematic = reason == GM_HIDE_CINEMATIC;
    const u32 first = isCinematic ? GM_CHILD_BOOK : GM_CHILD_BUNDLE, end = GM_CHILD_WORLD_MAP + isCinematic;
    for (u32 child = first; child < end; ++child)
        GmViewSetHidden(child, reason, hide);
}

// Restores a window's position and, in the directions in which the player can resize it, its size. It may have been
// placed on a larger screen, so it is moved into the current one.
void GmViewApplyPlacement(HFrame window, u32 placement, u32 dialogFlags) {
    PrWindowPlacement stored;
    FrameAnchors anchors;
    PrGetWindowPlacement(placement, &stored);
    PrPlacementToFrameLayout(stored, &anchors);
    if (anchors.flags & FRAME_PLACE_BY_FORM)
        return FrameSetAnchors(window, anchors);
    anchors.flags |= FRAME_KEEP_ON_SCREEN;
    FrameSetAnchors(window, anchors);
    // With a size of 0, the window is as large as its content.
    if (!(dialogFlags & UI_DIALOG_SIZE_X))
        FrameSetWidth(window, 0);
    if (!(dialogFlags & UI_DIALOG_SIZE_Y))
        FrameSetHeight(window, 0);
}
