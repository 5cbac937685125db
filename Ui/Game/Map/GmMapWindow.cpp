#include "Ui/Game/Map/GmMapWindow.h"
#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/AgentView/AtApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/Game/Map/GmMapMarks.h"
#include "Ui/Game/Map/GmMapView.h"
#include "Ui/UiPage.h"

#include <algorithm>

namespace {

constexpr f32 LEAST_ZOOM = 1, MOST_ZOOM = 3.5f, LOCAL_ZOOM = 2.5f;
constexpr f32 DOT_RADIUS = 7, MARKER_REACH = 13, SIGN_RADIUS = 16;        // units of the frame

class MapWindow : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { TITLE = 699, TITLE_WITH_NAME = 55784 };
        const MapRecord& map = MapGetCurrentRecord();
        FrameSetTitle(frame, map.name == TextIdNone
                                   ? TextEncodeId(TITLE)
                                   : TextEncodeIdArgs(TITLE_WITH_NAME, {{TextCoded1, TextEncodeId(TITLE)},
                                                                        {TextCoded2, TextEncodeId(map.name)}}));
        if (MapIsLocalMapMode()) {
            m_picture = MapLoadLocalImage(map.localImage, m_missing);
            GmContextGet().mapZoom = LOCAL_ZOOM;
        } else {
            // Caves and the like lie on the picture beside the continent.
            const Rect world = MapRectToFloat(MapGetWorldRect(map.world));
            if (m_limits.left < world.right && m_limits.top < world.bottom && m_limits.right > world.left &&
                m_limits.bottom > world.top)
                m_limits = world;
            m_continent.emplace(map.world, false);
            m_continent->limits = m_limits;
            m_continent->mission = m_mission;
            m_continent->showsTrail = MapShowsTrail();
            SetQuestMarker();
        }
        m_followed = FollowPoint();
        FrameSetContentOffset(frame, {});       // clips the map to the frame
        FrameSetMouseFlags(frame, FRAME_MOUSE_MIDDLE | FRAME_MOUSE_WHEEL | FRAME_MOUSE_DROP, 0);
        RegisterMessages({FRAME_MSG_DRAW});
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        m_size = size.Size();
        SetCentre(m_isPlaced ? m_wanted : m_followed, true);
        m_isPlaced = true;
    }
    // An observer's map rests until the action nears its edge; a player's keeps the player in the middle.
    void OnRender(f32 seconds) override {
        const bool isObserving = MsCliIsObserving();
        const Vec2 followed = m_followed = FollowPoint();
        const bool hasMoved = Vec2Length(followed - m_movedFrom) > 0.02f;
        if (hasMoved)
            m_movedFrom = followed;
        m_restSeconds = std::max(m_restSeconds - seconds, 0.f);
        m_centre.Step(seconds);
        if (m_dragPoint) {
            if (isObserving || hasMoved)
                m_restSeconds = isObserving ? 6 : 1;
        } else if (m_restSeconds == 0) {
            const f32 margins = std::min(ViewSize().x, ViewSize().y) / 4;
            const Rect middle = MapRectAround(m_centre.current, ViewSize() - Vec2{margins, margins});
            if (isObserving ? !MapRectContains(middle, followed) : hasMoved)
                SetCentre(followed, false);
        }
        if (m_continent && HasRoom()) {
            m_continent->player = followed;
            m_continent->Step(seconds, Viewport().visible);
        }
        FrameInvalidateLayers(frame, 1u << MAP_LAYER);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (IsEmbedded())
            MapDrawWedge(frame, content, m_anchor);
        if (UiIsBuilding(content, MAP_LAYER) && HasRoom())
            Draw();
    }

    void OnMouseDown(const FrameMouseMsg& press) override {
        constexpr u32 jumpKeys = EvtModControl | EvtModShift;
        if (MsCliHasMapFlag4() && (press.modifiers & jumpKeys) == jumpKeys)
            return CharCliSendMapPoint({ToPlace(press.Point()).x, ToPlace(press.Point()).y});
        const Hit hit = HitAt(press.Point());
        if (hit.agent) {
            m_hasChosenFocus = true;
            const u32 kind =
                press.doubleClick ? u32(SELECT_REQUEST_DOUBLE_CLICK) : SELECT_REQUEST_CLICK | SELECT_REQUEST_ONLY;
            const SelectRequestMsg request = {kind, hit.agent};
            FrameBroadcastMessage(UI_MSG_SELECT_REQUEST, &request);
        } else if (!hit.marker) {
            m_dragPoint = press.Point();
            FrameSetCursorByName(frame, FileIdToName(MAP_CURSOR_DRAG), {6, 6});
        } else if (MsCliIsObserving()) {
            CharCliSendRequest73(hit.marker);
        }
    }
    void OnMouseMove(const FrameMouseMsg& move) override {
        if (HasRoom())
            m_dragPoint ? Drag(move) : Hover(move.Point());
    }
    void OnMouseUp(const FrameMouseMsg&) override {
        if (std::exchange(m_dragPoint, std::nullopt))
            FrameClearCursor(frame);
    }
    void OnMouseWheel(FrameArg a) { Zoom(f32(s32(a.Ref<FrameMouseMsg>().button)) / 240); }
    void OnDragOver(FrameArg a) {
        const auto& drag = a.Ref<FrameDragMsg>();
        if (drag.kind == GM_DRAG_COMPASS_FLAG)
            *drag.accept =
                MapRectContains(MapGetRect(), ToPlace({drag.x, drag.y})) ? GM_DROP_PLACE_FLAG : GM_DROP_REFUSE;
    }
    void OnDrop(FrameArg a) {
        const Vec2 place = ToPlace({a.Ref<FrameDragMsg>().x, a.Ref<FrameDragMsg>().y});
        FrameNotifyParent(frame, MAP_WINDOW_NOTIFY_FLAG, &place);
    }

    void SetAnchor(FrameArg a) {
        m_anchor = a.Ref<const FramePoint>();
        FrameInvalidateLayers(frame, 1);
    }
    void OnExplored() {
        if (m_continent)
            m_continent->RefreshExplored();
    }
    void OnFrontier() {
        if (m_continent)
            m_continent->RebuildFrontier();
    }
    void OnFocusAgent() {
        if (MsCliIsObserving() && !std::exchange(m_hasChosenFocus, false))
            SetCentre(FollowPoint(), false);
    }
    void OnQuest() {
        if (m_quest.Update())
            SetQuestMarker();
    }
    static constexpr UiMessage<MapWindow> MESSAGES[] = {
        {FRAME_MSG_MOUSE_WHEEL, &MapWindow::OnMouseWheel}, {FRAME_MSG_DRAG_OVER, &MapWindow::OnDragOver},
        {FRAME_MSG_DROP, &MapWindow::OnDrop}, {MAP_WINDOW_SET_ANCHOR, &MapWindow::SetAnchor},
        {UI_MSG_EXPLORED_CHANGED, &MapWindow::OnExplored}, {UI_MSG_FRONTIER_CHANGED, &MapWindow::OnFrontier},
        {UI_MSG_FOCUS_AGENT_CHANGED, &MapWindow::OnFocusAgent},
        UI_MSG_QUEST_ADDED, UI_MSG_QUEST_ACTIVE, UI_MSG_QUEST_UPDATED, UI_MSG_QUEST_MARKER_MOVED, UI_MSG_QUEST_CLEARED,
        {UI_MSG_QUEST_REMOVED, &MapWindow::OnQuest},
    };

private:
    void SetQuestMarker() {
        if (m_continent)
            m_continent->SetQuestMarker({}, m_quest.place ? std::optional(ToPixel(*m_quest.place)) : std::nullopt);
    }

    // What is seen

    bool IsEmbedded() const { return HasStyle(MAP_WINDOW_EMBEDDED); }
    bool HasRoom() const { return m_size.width > 0 && m_size.height > 0; }
    Vec2 ViewSize() const {
        return Vec2{m_size.width, m_size.height} * (IsEmbedded() ? 1 : 1 / GmContextGet().mapZoom);
    }
    MapViewport Viewport() const { return {MapRectAround(m_centre.current, ViewSize()), m_size}; }
    Vec2 ToPixel(Vec2 place) const { return MapWorldToContinent(m_mission, place); }
    FramePoint ToFrame(Vec2 place) const { return Viewport().ToFrame(ToPixel(place)); }
    Vec2 ToPlace(FramePoint point) const { return MapContinentToWorld(m_mission, Viewport().FromFrame(point)); }
    Vec2 FollowPoint() const {
        const std::optional<Vec2> focus = MapGetFocusPoint();
        return focus ? ToPixel(*focus) : m_followed;
    }

    void SetCentre(Vec2 wanted, bool atOnce) {
        m_wanted = wanted;
        m_centre.target = MapClampCentre(IsEmbedded() ? MapRectMiddle(MapRectToFloat(m_mission)) : wanted, ViewSize(),
                                         m_limits);
        if (atOnce || IsEmbedded())
            m_centre.Set(m_centre.target);
    }

    void Zoom(f32 change) {
        if (IsEmbedded())
            return;
        GmContextGet().mapZoom = std::clamp(GmContextGet().mapZoom + change, LEAST_ZOOM, MOST_ZOOM);
        SetCentre(m_wanted, true);
    }

    void Draw() {
        const MapViewport viewport = Viewport();
        if (m_continent)
            m_continent->Draw(frame, viewport, 1);
        else
            DrawLocalPicture(viewport);
        const std::vector<MapMarker> markers = MapGetShownMarkers();
        DrawFlags(markers);
        for (const MapMarker& marker : markers) {
            if (marker.number == AgentViewGetFocusPointId())
                DrawSign(m_materials.File(MAP_FILE_MARKER_GLOW, UI_BLEND_ADD), ToFrame(marker.point.Flat()));
            if (marker.iconFile)
                DrawSign(m_materials.Tinted(marker.iconFile, marker.tint), ToFrame(marker.point.Flat()));
        }
        if (MsCliIsObserving())
            MapDrawAgentDots(frame, m_materials, MAP_LAYER, DOT_RADIUS, AgentViewGetFocusAgent(),
                             [&](Vec2 place) { return ToFrame(place); });
        if (m_continent)
            m_continent->DrawQuestMarker(frame, viewport, 1);
        if (!MapRectIsEmpty(m_mission))
            DrawArrow();
    }

    void DrawSign(HGrMaterial material, FramePoint at, const Rect& uv = UI_WHOLE_TEXTURE, f32 angle = 0) const {
        UiMesh mesh;
        mesh.AddSprite(at, {SIGN_RADIUS, SIGN_RADIUS}, angle, uv);
        mesh.Draw(frame, material, MAP_LAYER);
    }

    void DrawLocalPicture(const MapViewport& viewport) {
        UiMesh mesh;
        mesh.AddRect({0, m_picture.textureSize.y, m_picture.textureSize.x, 0});
        if (m_picture.material)
            mesh.Draw(frame, m_picture.material.get(), MAP_LAYER, UI_WHITE, viewport.Place());
        MapDrawEdgeBand(frame, m_materials, viewport, m_limits, 32);
    }

    void DrawFlags(std::span<const MapMarker> markers) {
        constexpr u32 shownFlags = 4;
        constexpr f32 onMarker = 384;
        for (u32 flag = 0; flag < shownFlags; ++flag)
            if (const std::optional<Vec2> place = MapPlace(MapGetFlag(flag))) {
                auto isNear = [&](const MapMarker& marker) {
                    return Vec2Length(marker.point.Flat() - *place) < onMarker;
                };
                DrawSign(m_materials.File(MAP_FILE_FLAGS), ToFrame(*place),
                         MapGetFlagCell(flag, std::ranges::any_of(markers, isNear)));
            }
    }

    void DrawArrow() {
        constexpr f32 ahead = 4.5f;               // of the picture's middle before the place
        const bool isObserving = MsCliIsObserving();
        const Vec3 eye = GmCamGetView().eye;
        const Vec2 direction = MapGetCameraDirection(isObserving).value_or(Vec2{0, 1});
        const FramePoint at = isObserving ? ToFrame({eye.x, eye.y}) : Viewport().ToFrame(m_followed);
        DrawSign(m_materials.File(isObserving ? MAP_FILE_OBSERVER : MAP_FILE_PLAYER), at + direction * ahead,
                 UI_WHOLE_TEXTURE, std::atan2(-direction.x, direction.y));
    }

    // The pointer

    struct Hit {
        u32 agent = 0, marker = 0;
        bool operator==(const Hit&) const = default;
    };
    Hit HitAt(FramePoint point) const {
        Hit hit;
        f32 least = DOT_RADIUS;
        auto isNearer = [&](Vec2 place) {
            const f32 distance = Vec2Length(ToFrame(place) - point);
            return distance < least && (least = distance, true);
        };
        if (MsCliIsObserving())
            for (u32 agent : MapGetDottedAgents())
                if (isNearer({AgentViewGetPosition(agent).x, AgentViewGetPosition(agent).y}))
                    hit.agent = agent;
        if (hit.agent)
            return hit;
        least = MARKER_REACH;
        for (const MapMarker& marker : MapGetShownMarkers())
            if (isNearer(marker.point.Flat()))
                hit.marker = marker.number;
        return hit;
    }

    void Drag(const FrameMouseMsg& move) {
        const FramePoint from = *std::exchange(m_dragPoint, move.Point());
        if (move.held & 1u << EvtButtonLeft) {
            SetCentre(m_centre.current + Viewport().FromFrame(from) - Viewport().FromFrame(move.Point()), true);
            m_wanted = m_centre.target;           // not beyond the edge that the drag has reached
        } else if (move.held & 1u << EvtButtonMiddle) {
            Zoom((move.y - from.y) / m_size.height / 2);
        }
    }

    void Hover(FramePoint point) {
        const Hit hit = HitAt(point);
        if (std::exchange(m_hovered, hit) == hit)
            return;
        MapMarker marker;
        const char16_t* name = hit.agent ? CharCliGetAgentName(hit.agent)
                             : hit.marker && CharCliGetMarker(hit.marker, marker) ? marker.text : nullptr;
        if (!name || !*name)
            return FrameClearTooltip(frame);
        constexpr f32 gap = 32;
        UiTipSetText(frame, name);
        FrameSetTooltipPlacement(frame, FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_TOP,
                                 {point.x + gap, point.y - m_size.height - gap});
    }

    const MapRectangle m_mission = MapGetPictureRect();
    Rect m_limits = MapRectToFloat(m_mission);    // that the view keeps within
    Vec2 m_followed = MapRectMiddle(m_limits);
    Vec2 m_movedFrom = m_followed;                // where he last counted as moving
    Vec2 m_wanted;                                // the middle, before the limits were kept
    FrameSize m_size;
    bool m_isPlaced = false;
    SmoothedValue<Vec2> m_centre;
    f32  m_restSeconds = 0;                       // after a drag, before it follows again
    std::optional<FramePoint> m_dragPoint;
    FramePoint m_anchor;
    Hit  m_hovered;
    bool m_hasChosenFocus = false;                // by a click on a dot, which is in view then

    std::optional<MapView> m_continent;           // or else the picture
    MapLocalImage m_picture;
    MissingFiles m_missing{[this](u32 file) { m_picture = MapLoadLocalImage(file, m_missing); }};
    MapQuestMark m_quest;
    UiMaterialSet m_materials;
};

}  // namespace

intptr_t MapWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<MapWindow>(msg, a, b); }
