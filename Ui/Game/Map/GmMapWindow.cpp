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

constexpr f32 MIN_ZOOM = 1, MAX_ZOOM = 3.5f, LOCAL_ZOOM = 2.5f;
constexpr f32 DOT_RADIUS = 7, MARKER_CLICK_RADIUS = 13, ICON_RADIUS = 16;    // units of the frame

class MapWindow : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_TITLE = 699, TEXT_TITLE_WITH_NAME = 55784 };
        const MapRecord& map = MapGetCurrentRecord();
        FrameSetTitle(frame, map.name == TextIdNone
                                   ? TextEncodeId(TEXT_TITLE)
                                   : TextEncodeIdArgs(TEXT_TITLE_WITH_NAME, {{TextCoded1, TextEncodeId(TEXT_TITLE)},
                                                                             {TextCoded2, TextEncodeId(map.name)}}));
        if (MapIsLocalMapMode()) {
            m_localImage = MapLoadLocalImage(map.localImage, m_missing);
            GmContextGet().mapZoom = LOCAL_ZOOM;
        } else {
            // Maps such as caves are next to the continent on its image. Then only the map itself is shown.
            const Rect world = MapRectToFloat(MapGetWorldRect(map.world));
            const bool isOnContinent = m_limits.left < world.right && m_limits.top < world.bottom &&
                                       m_limits.right > world.left && m_limits.bottom > world.top;
            if (isOnContinent)
                m_limits = world;
            m_continent.emplace(map.world, false);
            m_continent->limits = m_limits;
            m_continent->mission = m_mission;
            m_continent->showsTrail = MapShowsTrail();
            SetQuestMarker();
        }
        m_followedPoint = GetFollowedPoint();
        FrameSetContentOffset(frame, {});       // clips the map to the frame
        FrameSetMouseFlags(frame, FRAME_MOUSE_MIDDLE | FRAME_MOUSE_WHEEL | FRAME_MOUSE_DROP, 0);
        RegisterMessages({FRAME_MSG_DRAW});
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        m_size = client.Size();
        SetCentre(m_isPlaced ? m_requestedCentre : m_followedPoint, true);
        m_isPlaced = true;
    }
    // An observer's map only moves when the followed point is near its edge. A player's map keeps the player in the
    // centre.
    void OnRender(f32 seconds) override {
        const bool isObserving = MsCliIsObserving();
        m_followedPoint = GetFollowedPoint();
        const bool hasMoved = Vec2Length(m_followedPoint - m_lastMovePoint) > 0.02f;
        if (hasMoved)
            m_lastMovePoint = m_followedPoint;
        m_followDelay = std::max(m_followDelay - seconds, 0.f);
        m_centre.Step(seconds);
        if (m_dragPoint) {
            constexpr f32 observerDelay = 6, playerDelay = 1;       // in seconds, after the end of the drag
            if (isObserving || hasMoved)
                m_followDelay = isObserving ? observerDelay : playerDelay;
        } else if (m_followDelay == 0) {
            const f32 margin = std::min(GetViewSize().x, GetViewSize().y) / 4;
            const Rect innerRect = MapRectAround(m_centre.current, GetViewSize() - Vec2{margin, margin});
            if (isObserving ? !MapRectContains(innerRect, m_followedPoint) : hasMoved)
                SetCentre(m_followedPoint, false);
        }
        if (m_continent && HasSize()) {
            m_continent->player = m_followedPoint;
            m_continent->Step(seconds, GetViewport().visible);
        }
        FrameInvalidateLayers(frame, 1u << MAP_LAYER);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (IsEmbedded())
            MapDrawWedge(frame, content, m_anchor);
        if (UiIsBuilding(content, MAP_LAYER) && HasSize())
            Draw();
    }

    // A click selects an agent or, for observers, a marker to watch. Elsewhere, it begins to drag the map.
    void OnMouseDown(const FrameMouseMsg& press) override {
        constexpr u32 jumpKeys = EvtModControl | EvtModShift;
        const bool isDeveloper = MsCliHasMapFlag4();
        if (isDeveloper && (press.modifiers & jumpKeys) == jumpKeys)            // moves the character to this point
            return CharCliSendMapPoint({ToPosition(press.Point()).x, ToPosition(press.Point()).y});
        const Hit hit = FindHit(press.Point());
        if (hit.agent) {
            m_isFocusFromClick = true;
            const u32 requestKind =
                press.doubleClick ? u32(SELECT_REQUEST_DOUBLE_CLICK) : SELECT_REQUEST_CLICK | SELECT_REQUEST_ONLY;
            const SelectRequestMsg request = {requestKind, hit.agent};
            FrameBroadcastMessage(UI_MSG_SELECT_REQUEST, &request);
        } else if (!hit.marker) {
            m_dragPoint = press.Point();
            FrameSetCursorByName(frame, FileIdToName(MAP_CURSOR_DRAG), {6, 6});
        } else if (MsCliIsObserving()) {
            CharCliSendRequest73(hit.marker);    // the camera shows the marker
        }
    }
    void OnMouseMove(const FrameMouseMsg& move) override {
        if (!HasSize())
            return;
        if (m_dragPoint)
            Drag(move);
        else
            Hover(move.Point());
    }
    void OnMouseUp(const FrameMouseMsg&) override {
        if (!m_dragPoint)
            return;
        m_dragPoint.reset();
        FrameClearCursor(frame);
    }
    void OnMouseWheel(FrameArg a) {
        constexpr f32 unitsPerZoom = 240;         // two notches of the wheel
        Zoom(f32(s32(a.Ref<FrameMouseMsg>().button)) / unitsPerZoom);    // for the wheel, `button` is its rotation
    }
    void OnDragOver(FrameArg a) {
        const auto& drag = a.Ref<FrameDragMsg>();
        if (drag.kind == GM_DRAG_COMPASS_FLAG)
            *drag.accept =
                MapRectContains(MapGetRect(), ToPosition({drag.x, drag.y})) ? GM_DROP_PLACE_FLAG : GM_DROP_REFUSE;
    }
    void OnDrop(FrameArg a) {
        const Vec2 position = ToPosition({a.Ref<FrameDragMsg>().x, a.Ref<FrameDragMsg>().y});
        FrameNotifyParent(frame, MAP_WINDOW_NOTIFY_FLAG, &position);
    }

    void SetAnchor(FrameArg a) {
        m_anchor = a.Ref<const FramePoint>();
        FrameInvalidateLayers(frame, 1);
    }
    void OnExploredChanged() {
        if (m_continent)
            m_continent->RefreshExplored();
    }
    void OnFrontierChanged() {
        if (m_continent)
            m_continent->RebuildFrontier();
    }
    void OnFocusAgentChanged() {
        if (!MsCliIsObserving())
            return;
        if (!m_isFocusFromClick)
            SetCentre(GetFollowedPoint(), false);
        m_isFocusFromClick = false;
    }
    void OnQuestChanged() {
        if (m_quest.Update())
            SetQuestMarker();
    }
    static constexpr UiMessage<MapWindow> MESSAGES[] = {
        {FRAME_MSG_MOUSE_WHEEL, &MapWindow::OnMouseWheel}, {FRAME_MSG_DRAG_OVER, &MapWindow::OnDragOver},
        {FRAME_MSG_DROP, &MapWindow::OnDrop}, {MAP_WINDOW_SET_ANCHOR, &MapWindow::SetAnchor},
        {UI_MSG_EXPLORED_CHANGED, &MapWindow::OnExploredChanged},
        {UI_MSG_FRONTIER_CHANGED, &MapWindow::OnFrontierChanged},
        {UI_MSG_FOCUS_AGENT_CHANGED, &MapWindow::OnFocusAgentChanged},
        UI_MSG_QUEST_ADDED, UI_MSG_QUEST_ACTIVE, UI_MSG_QUEST_UPDATED, UI_MSG_QUEST_MARKER_MOVED, UI_MSG_QUEST_CLEARED,
        {UI_MSG_QUEST_REMOVED, &MapWindow::OnQuestChanged},
    };

private:
    void SetQuestMarker() {
        if (m_continent)
            m_continent->SetQuestMarker({},
                                        m_quest.position ? std::optional(ToPixel(*m_quest.position)) : std::nullopt);
    }

    // The visible part of the map

    bool IsEmbedded() const { return HasStyle(MAP_WINDOW_EMBEDDED); }
    bool HasSize() const { return m_size.width > 0 && m_size.height > 0; }
    Vec2 GetViewSize() const {
        return Vec2{m_size.width, m_size.height} * (IsEmbedded() ? 1 : 1 / GmContextGet().mapZoom);
    }
    MapViewport GetViewport() const { return {MapRectAround(m_centre.current, GetViewSize()), m_size}; }
    Vec2 ToPixel(Vec2 position) const { return MapWorldToContinent(m_mission, position); }
    FramePoint ToFrame(Vec2 position) const { return GetViewport().ToFrame(ToPixel(position)); }
    Vec2 ToPosition(FramePoint point) const { return MapContinentToWorld(m_mission, GetViewport().FromFrame(point)); }
    Vec2 GetFollowedPoint() const {
        const std::optional<Vec2> focus = MapGetFocusPoint();
        return focus ? ToPixel(*focus) : m_followedPoint;
    }

    void SetCentre(Vec2 requested, bool isImmediate) {
        m_requestedCentre = requested;
        m_centre.target = MapClampCentre(IsEmbedded() ? MapRectCentre(MapRectToFloat(m_mission)) : requested,
                                         GetViewSize(), m_limits);
        if (isImmediate || IsEmbedded())
            m_centre.Set(m_centre.target);
    }

    void Zoom(f32 change) {
        if (IsEmbedded())
            return;
        GmContextGet().mapZoom = std::clamp(GmContextGet().mapZoom + change, MIN_ZOOM, MAX_ZOOM);
        SetCentre(m_requestedCentre, true);
    }

    void Draw() {
        const MapViewport viewport = GetViewport();
        if (m_continent)
            m_continent->Draw(frame, viewport, 1);
        else
            DrawLocalImage(viewport);
        const std::vector<MapMarker> markers = MapGetShownMarkers();
        DrawFlags(markers);
        for (const MapMarker& marker : markers) {
            if (marker.number == AgentViewGetFocusPointId())
                DrawIcon(m_materials.File(MAP_FILE_MARKER_GLOW, UI_BLEND_ADD), ToFrame(marker.point.Flat()));
            if (marker.iconFile)
                DrawIcon(m_materials.Tinted(marker.iconFile, marker.tint), ToFrame(marker.point.Flat()));
        }
        if (MsCliIsObserving())
            MapDrawAgentDots(frame, m_materials, MAP_LAYER, DOT_RADIUS, AgentViewGetFocusAgent(),
                             [&](Vec2 position) { return ToFrame(position); });
        if (m_continent)
            m_continent->DrawQuestMarker(frame, viewport, 1);
        if (!MapRectIsEmpty(m_mission))
            DrawArrow();
    }

    void DrawIcon(HGrMaterial material, FramePoint centre, const Rect& uv = UI_WHOLE_TEXTURE, f32 angle = 0) const {
        UiMesh mesh;
        mesh.AddSprite(centre, {ICON_RADIUS, ICON_RADIUS}, angle, uv);
        mesh.Draw(frame, material, MAP_LAYER);
    }

    void DrawLocalImage(const MapViewport& viewport) {
        UiMesh mesh;
        mesh.AddRect({0, m_localImage.textureSize.y, m_localImage.textureSize.x, 0});
        if (m_localImage.material)
            mesh.Draw(frame, m_localImage.material.get(), MAP_LAYER, UI_WHITE, viewport.GetTransform());
        MapDrawEdgeBand(frame, m_materials, viewport, m_limits, 32);
    }

    // Draws the flags that have images of their own: that of the party and those of the first three heroes.
    void DrawFlags(std::span<const MapMarker> markers) {
        constexpr u32 flagCount = 4;
        constexpr f32 markerRadius = 384;
        for (u32 flag = 0; flag < flagCount; ++flag)
            if (const std::optional<Vec2> position = MapPointToPosition(MapGetFlag(flag))) {
                auto isNear = [&](const MapMarker& marker) {
                    return Vec2Length(marker.point.Flat() - *position) < markerRadius;
                };
                DrawIcon(m_materials.File(MAP_FILE_FLAGS), ToFrame(*position),
                         MapGetFlagCell(flag, std::ranges::any_of(markers, isNear)));
            }
    }

    void DrawArrow() {
        constexpr f32 offset = 4.5f;              // from the position to the centre of the arrow's image
        const bool isObserving = MsCliIsObserving();
        const Vec3 camera = GmCamGetView().eye;
        const Vec2 direction = MapGetCameraDirection(isObserving).value_or(Vec2{0, 1});
        const FramePoint position =
            isObserving ? ToFrame({camera.x, camera.y}) : GetViewport().ToFrame(m_followedPoint);
        DrawIcon(m_materials.File(isObserving ? MAP_FILE_OBSERVER : MAP_FILE_PLAYER), position + direction * offset,
                 UI_WHOLE_TEXTURE, std::atan2(-direction.x, direction.y));
    }

    struct Hit {
        u32 agent = 0, marker = 0;
        bool operator==(const Hit&) const = default;
    };
    // Returns the agent or marker at a point of the frame, if there is one. Only observers see agents.
    Hit FindHit(FramePoint point) const {
        if (const u32 agent = MsCliIsObserving() ? FindAgentAt(point) : 0)
            return {.agent = agent};
        return {.marker = FindMarkerAt(point)};
    }

    // Returns the agent whose dot is closest to the point, or 0 if the point isn't on a dot.
    u32 FindAgentAt(FramePoint point) const {
        u32 closestAgent = 0;
        f32 minDistance = DOT_RADIUS;
        for (u32 agent : MapGetDottedAgents()) {
            const Vec2 position = {AgentViewGetPosition(agent).x, AgentViewGetPosition(agent).y};
            const f32 distance = Vec2Length(ToFrame(position) - point);
            if (distance < minDistance) {
                minDistance = distance;
                closestAgent = agent;
            }
        }
        return closestAgent;
    }

    // Returns the number of the closest marker in the same way.
    u32 FindMarkerAt(FramePoint point) const {
        u32 closestMarker = 0;
        f32 minDistance = MARKER_CLICK_RADIUS;
        for (const MapMarker& marker : MapGetShownMarkers()) {
            const f32 distance = Vec2Length(ToFrame(marker.point.Flat()) - point);
            if (distance < minDistance) {
                minDistance = distance;
                closestMarker = marker.number;
            }
        }
        return closestMarker;
    }

    void Drag(const FrameMouseMsg& move) {
        const FramePoint previousPoint = *m_dragPoint;
        m_dragPoint = move.Point();
        if (move.held & 1u << EvtButtonLeft) {
            SetCentre(m_centre.current + GetViewport().FromFrame(previousPoint) - GetViewport().FromFrame(move.Point()),
                      true);
            m_requestedCentre = m_centre.target;  // the limits may have stopped the drag
        } else if (move.held & 1u << EvtButtonMiddle) {
            Zoom((move.y - previousPoint.y) / m_size.height / 2);
        }
    }

    // Shows the name of the agent or marker under the pointer.
    void Hover(FramePoint point) {
        const Hit hit = FindHit(point);
        if (hit == m_hovered)
            return;
        m_hovered = hit;
        const char16_t* name = nullptr;
        MapMarker marker;
        if (hit.agent)
            name = CharCliGetAgentName(hit.agent);
        else if (hit.marker && CharCliGetMarker(hit.marker, marker))
            name = marker.text;
        if (!name || !*name)
            return FrameClearTooltip(frame);
        constexpr f32 gap = 32;
        UiTipSetText(frame, name);
        FrameSetTooltipPlacement(frame, FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_TOP,
                                 {point.x + gap, point.y - m_size.height - gap});
    }

    const MapRectangle m_mission = MapGetImageRect();
    Rect m_limits = MapRectToFloat(m_mission);    // the view stays within them
    Vec2 m_followedPoint = MapRectCentre(m_limits);
    Vec2 m_lastMovePoint = m_followedPoint;       // where the followed point was when it last moved noticeably
    Vec2 m_requestedCentre;                       // before it was moved into the limits
    FrameSize m_size;
    bool m_isPlaced = false;
    SmoothedValue<Vec2> m_centre;
    f32  m_followDelay = 0;                       // in seconds; after a drag, before the map follows again
    std::optional<FramePoint> m_dragPoint;
    FramePoint m_anchor;
    Hit  m_hovered;
    bool m_isFocusFromClick = false;              // the player has clicked a dot, which is visible then

    std::optional<MapView> m_continent;           // empty if the map has its own image
    MapLocalImage m_localImage;
    MissingFiles m_missing{[this](u32 file) { m_localImage = MapLoadLocalImage(file, m_missing); }};
    MapQuestMark m_quest;
    UiMaterialSet m_materials;
};

}  // namespace

intptr_t MapWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<MapWindow>(msg, a, b); }
