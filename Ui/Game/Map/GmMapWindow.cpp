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
    static constexpr auto Messages() {
        return UiMessages{
            On<&MapWindow::OnMouseWheel>(FRAME_MSG_MOUSE_WHEEL), On<&MapWindow::OnDragOver>(FRAME_MSG_DRAG_OVER),
            On<&MapWindow::OnDrop>(FRAME_MSG_DROP), On<&MapWindow::SetAnchor>(MAP_WINDOW_SET_ANCHOR),
            On<&MapWindow::OnExploredChanged>(UI_MSG_EXPLORED_CHANGED),
            On<&MapWindow::OnFrontierChanged>(UI_MSG_FRONTIER_CHANGED),
            On<&MapWindow::OnFocusAgentChanged>(UI_MSG_FOCUS_AGENT_CHANGED),
            On<&MapWindow::OnQuestChanged>(UI_MSG_QUEST_ADDED, UI_MSG_QUEST_ACTIVE, UI_MSG_QUEST_UPDATED,
                                           UI_MSG_QUEST_MARKER_MOVED, UI_MSG_QUEST_CLEARED, UI_MSG_QUEST_REMOVED),
        };
    }

    void OnCreate(FrameArg) override {
        FrameSetTitle(frame, GetTitle());
        if (MapIsLocalMapMode()) {
            m_localImage = MapLoadLocalImage(MapGetCurrentRecord().localImage, m_missing);
            GmContextGet().mapZoom = LOCAL_ZOOM;
        } else {
            CreateContinent();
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
    void OnRender(f32 seconds) override {
        constexpr f32 noticeableDistance = 0.02f;
        m_followedPoint = GetFollowedPoint();
        const bool hasMoved = Vec2Length(m_followedPoint - m_lastMovePoint) > noticeableDistance;
        if (hasMoved)
            m_lastMovePoint = m_followedPoint;
        m_followDelay = std::max(m_followDelay - seconds, 0.f);
        m_centre.Step(seconds);
        // After a drag, the map stays where it is until the player moves.
        if (MsCliIsObserving())
            FollowForObserver();
        else if (hasMoved)
            FollowPlayer();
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

    // Observers can click an agent or a marker to watch it. A click anywhere else starts to drag the map.
    void OnMouseDown(const FrameMouseMsg& press) override {
        constexpr u32 jumpKeys = EvtModControl | EvtModShift;
        const bool isDeveloper = MsCliHasMapFlag4();
        if (isDeveloper && (press.modifiers & jumpKeys) == jumpKeys) {
            const Vec2 position = ToPosition(press.Point());
            CharCliSendMapPoint({position.x, position.y});      // moves the character there
            return;
        }
        const Hit hit = FindHit(press.Point());
        if (hit.agent)
            SelectAgent(hit.agent, press.doubleClick);
        else if (!hit.marker)
            BeginDrag(press.Point());
        else if (MsCliIsObserving())
            CharCliSendRequest73(hit.marker);    // the camera shows the marker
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
    void OnMouseWheel(const FrameMouseMsg& wheel) {
        constexpr f32 unitsPerZoom = 240;         // two notches of the wheel
        Zoom(f32(s32(wheel.button)) / unitsPerZoom);    // for the wheel, `button` is its rotation
    }
    void OnDragOver(const FrameDragMsg& drag) {
        if (drag.kind != GM_DRAG_COMPASS_FLAG)
            return;
        const bool isOnMap = MapGetRect().Contains(ToPosition({drag.x, drag.y}));
        *drag.accept = isOnMap ? GM_DROP_PLACE_FLAG : GM_DROP_REFUSE;
    }
    void OnDrop(const FrameDragMsg& drag) {
        const Vec2 position = ToPosition({drag.x, drag.y});
        FrameNotifyParent(frame, MAP_WINDOW_NOTIFY_FLAG, &position);
    }

    void SetAnchor(const FramePoint& point) {
        m_anchor = point;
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

private:
    static const char16_t* GetTitle() {
        enum : u32 { TEXT_TITLE = 699, TEXT_TITLE_WITH_NAME = 55784 };
        const char16_t* title = TextEncodeId(TEXT_TITLE);
        const u32 mapName = MapGetCurrentRecord().name;
        if (mapName == TextIdNone)
            return title;
        return TextEncodeIdArgs(TEXT_TITLE_WITH_NAME, {{TextEncoded1, title}, {TextEncoded2, TextEncodeId(mapName)}});
    }

    void CreateContinent() {
        const u32 world = MapGetCurrentRecord().world;
        // Some maps, such as caves, are beside the continent on its image. For these, only the map itself is shown.
        const Rect worldRect = MapRectToFloat(MapGetWorldRect(world));
        const bool isOnContinent = MapRectsOverlap(MapRectToFloat(m_mission), worldRect);
        if (isOnContinent)
            m_limits = worldRect;
        constexpr bool hasClouds = false;
        m_continent.emplace(world, hasClouds);
        m_continent->limits = m_limits;
        m_continent->mission = m_mission;
        m_continent->showsTrail = MapShowsTrail();
        SetQuestMarker();
    }
    void SetQuestMarker() {
        if (!m_continent)
            return;
        std::optional<Vec2> objective;
        if (m_quest.position)
            objective = ToPixel(*m_quest.position);
        m_continent->SetQuestMarker({}, objective);
    }

    // The map follows the player or, for observers, whatever the camera follows. After a drag, it stays where it is for
    // a while.

    // An observer's map only moves when the followed point is near its edge.
    void FollowForObserver() {
        constexpr f32 delaySeconds = 6;
        if (m_dragPoint) {
            m_followDelay = delaySeconds;
            return;
        }
        if (m_followDelay > 0)
            return;
        const f32 margin = std::min(GetViewSize().x, GetViewSize().y) / 4;
        const Rect innerRect = MapRectAround(m_centre.current, GetViewSize() - Vec2{margin, margin});
        if (!innerRect.Contains(m_followedPoint))
            SetCentre(m_followedPoint, false);
    }
    // Called when the player has moved. Keeps the player in the centre.
    void FollowPlayer() {
        constexpr f32 delaySeconds = 1;
        if (m_dragPoint)
            m_followDelay = delaySeconds;
        else if (m_followDelay == 0)
            SetCentre(m_followedPoint, false);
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

    // Draws everything from bottom to top.
    void Draw() {
        constexpr f32 fullDetail = 1;
        const MapViewport viewport = GetViewport();
        const std::vector<MapMarker> markers = MapGetShownMarkers();
        if (m_continent)
            m_continent->Draw(frame, viewport, fullDetail);
        else
            DrawLocalImage(viewport);
        DrawFlags(markers);
        DrawMarkers(markers);
        if (MsCliIsObserving())
            MapDrawAgentDots(frame, m_materials, MAP_LAYER, DOT_RADIUS, AgentViewGetFocusAgent(),
                             [&](Vec2 position) { return ToFrame(position); });
        if (m_continent)
            m_continent->DrawQuestMarker(frame, viewport, fullDetail);
        if (!MapRectIsEmpty(m_mission))
            DrawArrow();
    }

    void DrawIcon(HGrMaterial material, FramePoint centre, const Rect& uv = UI_WHOLE_TEXTURE, f32 angle = 0) const {
        UiMesh mesh;
        mesh.AddSprite(centre, {ICON_RADIUS, ICON_RADIUS}, angle, uv);
        mesh.Draw(frame, material, MAP_LAYER);
    }

    void DrawLocalImage(const MapViewport& viewport) {
        constexpr f32 edgeWidth = 32;
        UiMesh mesh;
        mesh.AddRect({0, m_localImage.textureSize.y, m_localImage.textureSize.x, 0});
        if (m_localImage.material)
            mesh.Draw(frame, m_localImage.material.get(), MAP_LAYER, UI_WHITE, viewport.GetTransform());
        MapDrawEdgeBand(frame, m_materials, viewport, m_limits, edgeWidth);
    }

    // The marker that the camera follows has a glow behind its icon.
    void DrawMarkers(std::span<const MapMarker> markers) {
        for (const MapMarker& marker : markers) {
            const FramePoint centre = ToFrame(marker.point.Flat());
            if (marker.number == AgentViewGetFocusPointId())
                DrawIcon(m_materials.File(MAP_FILE_MARKER_GLOW, UI_BLEND_ADD), centre);
            if (marker.iconFile)
                DrawIcon(m_materials.Tinted(marker.iconFile, marker.tint), centre);
        }
    }

    // Draws the flags that have images of their own: the party's and those of the first three heroes. A flag on a
    // marker looks different from one on the ground.
    void DrawFlags(std::span<const MapMarker> markers) {
        constexpr u32 flagCount = 4;
        constexpr f32 markerRadius = 384;         // in units of the map
        for (u32 flag = 0; flag < flagCount; ++flag) {
            const std::optional<Vec2> position = MapPointToPosition(MapGetFlag(flag));
            if (!position)
                continue;
            const bool isOnMarker = std::ranges::any_of(markers, [&](const MapMarker& marker) {
                return Vec2Length(marker.point.Flat() - *position) < markerRadius;
            });
            DrawIcon(m_materials.File(MAP_FILE_FLAGS), ToFrame(*position), MapGetFlagCell(flag, isOnMarker));
        }
    }

    // Draws an arrow for the player or, for observers, the camera. It points in the direction of the view.
    void DrawArrow() {
        constexpr f32 offset = 4.5f;              // from the position to the centre of the arrow's image
        const bool isObserving = MsCliIsObserving();
        const Vec2 direction = MapGetCameraDirection(isObserving).value_or(Vec2{0, 1});
        const f32 angle = std::atan2(-direction.x, direction.y);
        if (isObserving) {
            const Vec3 camera = GmCamGetView().eye;
            const FramePoint position = ToFrame({camera.x, camera.y});
            DrawIcon(m_materials.File(MAP_FILE_OBSERVER), position + direction * offset, UI_WHOLE_TEXTURE, angle);
        } else {
            const FramePoint position = GetViewport().ToFrame(m_followedPoint);    // a point on the continent's image
            DrawIcon(m_materials.File(MAP_FILE_PLAYER), position + direction * offset, UI_WHOLE_TEXTURE, angle);
        }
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

    // Returns the number of the marker closest to the point, or 0 if none is close enough.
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

    void SelectAgent(u32 agent, bool isDoubleClick) {
        m_isFocusFromClick = true;
        const u32 requestKind =
            isDoubleClick ? u32(SELECT_REQUEST_DOUBLE_CLICK) : SELECT_REQUEST_CLICK | SELECT_REQUEST_ONLY;
        const SelectRequestMsg request = {requestKind, agent};
        NotifyWindows(UI_MSG_SELECT_REQUEST, request);
    }

    void BeginDrag(FramePoint point) {
        m_dragPoint = point;
        FrameSetCursorByName(frame, FileIdToName(MAP_CURSOR_DRAG), {6, 6});
    }
    // The left button moves the map, and the middle one zooms.
    void Drag(const FrameMouseMsg& move) {
        const FramePoint previousPoint = *m_dragPoint;
        m_dragPoint = move.Point();
        if (move.held & 1u << EvtButtonLeft) {
            constexpr bool isImmediate = true;
            const MapViewport viewport = GetViewport();
            const Vec2 distance = viewport.FromFrame(previousPoint) - viewport.FromFrame(move.Point());
            SetCentre(m_centre.current + distance, isImmediate);
            m_requestedCentre = m_centre.target;  // where the limits have stopped the drag; Zoom keeps this centre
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
        // The tooltip is to the lower right of the pointer. Its offset is measured from the frame's top-left corner.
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
