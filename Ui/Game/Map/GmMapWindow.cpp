#include "Ui/Game/Map/GmMapWindow.h"
#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/AgentView/AtApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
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

#include <algorithm>

namespace {

constexpr f32 LEAST_ZOOM = 1, MOST_ZOOM = 3.5f, LOCAL_ZOOM = 2.5f;
constexpr f32 DOT_RADIUS = 7, MARKER_REACH = 13, SIGN_RADIUS = 16;        // units of the frame

class MapWindow {
public:
    explicit MapWindow(const FrameMsg& msg)
        : m_frame(msg.frame), m_isEmbedded(msg.style & MAP_WINDOW_EMBEDDED), m_mission(MapGetPictureRect()),
          m_limits(MapRectToFloat(m_mission)), m_followed(MapRectMiddle(m_limits)), m_movedFrom(m_followed) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        if (m_quest.Hear(msg.message, a))
            SetQuestMarker();
        switch (msg.message) {
        case FRAME_MSG_CREATE: Create(); break;
        case FRAME_MSG_CLIENT_SIZE:
            m_size = a.Ref<FrameClientSizeMsg>().Size();
            SetCentre(m_isPlaced ? m_wanted : m_followed, true);
            m_isPlaced = true;
            break;
        case FRAME_MSG_DRAW: Update(a.Ref<f32>()); break;
        case FRAME_MSG_CONTENT_BUILT:
            if (m_isEmbedded)
                MapDrawWedge(m_frame, a.Ref<FrameContentMsg>(), m_anchor);
            if (a.Ref<FrameContentMsg>().layers & 1u << MAP_LAYER && HasRoom())
                Draw();
            break;
        case MAP_WINDOW_SET_ANCHOR:
            m_anchor = a.Ref<const FramePoint>();
            FrameInvalidateLayers(m_frame, 1);
            break;
        case UI_MSG_EXPLORED_CHANGED:
            if (m_continent)
                m_continent->RefreshExplored();
            break;
        case UI_MSG_FRONTIER_CHANGED:
            if (m_continent)
                m_continent->RebuildFrontier();
            break;
        case UI_MSG_FOCUS_AGENT_CHANGED:
            if (MsCliIsObserving() && !std::exchange(m_hasChosenFocus, false))
                SetCentre(FollowPoint(), false);
            break;
        default:
            if (HasRoom())
                OnPointer(msg.message, a);
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void Create() {
        enum : u32 { TITLE = 699, TITLE_WITH_NAME = 55784 };
        const MapRecord& map = MapGetCurrentRecord();
        FrameSetTitle(m_frame, map.name == TextIdNone
                                   ? TextEncodeId(TITLE)
                                   : TextEncodeIdArgs(TITLE_WITH_NAME, {{TextCoded1, TextEncodeId(TITLE)},
                                                                        {TextCoded2, TextEncodeId(map.name)}}));
        if (MapIsLocalMapMode()) {
            m_picture = MapLoadLocalPicture(map.localPicture);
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
        FrameSetContentOffset(m_frame, {});       // clips the map to the frame
        FrameSetMouseFlags(m_frame, FRAME_MOUSE_MIDDLE | FRAME_MOUSE_WHEEL | FRAME_MOUSE_DROP, 0);
        for (u32 message : std::initializer_list<u32>{FRAME_MSG_DRAW, UI_MSG_EXPLORED_CHANGED, UI_MSG_FRONTIER_CHANGED,
                                                      UI_MSG_FOCUS_AGENT_CHANGED})
            FrameRegisterMessage(m_frame, message);
        MapQuestMark::Register(m_frame);
    }

    void SetQuestMarker() {
        if (m_continent)
            m_continent->SetQuestMarker({}, m_quest.place ? std::optional(ToPixel(*m_quest.place)) : std::nullopt);
    }

    // What is seen

    bool HasRoom() const { return m_size.width > 0 && m_size.height > 0; }
    Vec2 ViewSize() const {
        return Vec2{m_size.width, m_size.height} * (m_isEmbedded ? 1 : 1 / GmContextGet().mapZoom);
    }
    MapViewport Viewport() const { return {MapRectAround(m_centre.current, ViewSize()), m_size}; }
    Vec2 ToPixel(Vec2 place) const { return MapWorldToContinent(m_mission, place); }
    FramePoint ToFrame(Vec2 place) const { return Viewport().ToFrame(ToPixel(place)); }
    Vec2 ToPlace(FramePoint point) const { return MapContinentToWorld(m_mission, Viewport().FromFrame(point)); }
    Vec2 FollowPoint() const {
        const std::optional<Vec2> focus = MapGetFocusPlace();
        return focus ? ToPixel(*focus) : m_followed;
    }

    void SetCentre(Vec2 wanted, bool atOnce) {
        m_wanted = wanted;
        m_centre.target = MapClampCentre(m_isEmbedded ? MapRectMiddle(MapRectToFloat(m_mission)) : wanted, ViewSize(),
                                         m_limits);
        if (atOnce || m_isEmbedded)
            m_centre.Set(m_centre.target);
    }

    void Zoom(f32 change) {
        if (m_isEmbedded)
            return;
        GmContextGet().mapZoom = std::clamp(GmContextGet().mapZoom + change, LEAST_ZOOM, MOST_ZOOM);
        SetCentre(m_wanted, true);
    }

    // An observer's map rests until the action nears its edge; a player's keeps the player in the middle.
    void Update(f32 seconds) {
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
        FrameInvalidateLayers(m_frame, 1u << MAP_LAYER);
    }

    void Draw() {
        const MapViewport viewport = Viewport();
        if (m_continent)
            m_continent->Draw(m_frame, viewport, 1);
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
            MapDrawAgentDots(m_frame, m_materials, MAP_LAYER, DOT_RADIUS, AgentViewGetFocusAgent(),
                             [&](Vec2 place) { return ToFrame(place); });
        if (m_continent)
            m_continent->DrawQuestMarker(m_frame, viewport, 1);
        if (!MapRectIsEmpty(m_mission))
            DrawArrow();
    }

    void DrawSign(HGrMaterial material, FramePoint at, const Rect& uv = UI_WHOLE_TEXTURE, f32 angle = 0) const {
        UiMesh mesh;
        mesh.AddSprite(at, {SIGN_RADIUS, SIGN_RADIUS}, angle, uv);
        mesh.Draw(m_frame, material, MAP_LAYER);
    }

    void DrawLocalPicture(const MapViewport& viewport) {
        UiMesh mesh;
        mesh.AddRect({0, m_picture.textureSize.y, m_picture.textureSize.x, 0});
        if (m_picture.material)
            mesh.Draw(m_frame, m_picture.material.get(), MAP_LAYER, UI_WHITE, viewport.Place());
        MapDrawEdgeBand(m_frame, m_materials, viewport, m_limits, 32);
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

    void OnPointer(u32 message, FrameArg a) {
        switch (message) {
        case FRAME_MSG_MOUSE_DOWN: return Press(a.Ref<FrameMouseMsg>());
        case FRAME_MSG_MOUSE_MOVE:
            return m_dragPoint ? Drag(a.Ref<FrameMouseMsg>()) : Hover(a.Ref<FrameMouseMsg>().Point());
        case FRAME_MSG_MOUSE_UP:
            if (std::exchange(m_dragPoint, std::nullopt))
                FrameClearCursor(m_frame);
            return;
        case FRAME_MSG_MOUSE_WHEEL: return Zoom(f32(s32(a.Ref<FrameMouseMsg>().button)) / 240);
        case FRAME_MSG_DRAG_OVER: {
            const auto& drag = a.Ref<FrameDragMsg>();
            if (drag.kind == GM_DRAG_COMPASS_FLAG)
                *drag.accept = MapRectContains(MapGetRect(), ToPlace({drag.x, drag.y})) ? GM_DROP_PLACE_FLAG
                                                                                        : GM_DROP_REFUSE;
            return;
        }
        case FRAME_MSG_DROP: {
            const Vec2 place = ToPlace({a.Ref<FrameDragMsg>().x, a.Ref<FrameDragMsg>().y});
            FrameNotifyParent(m_frame, MAP_WINDOW_NOTIFY_FLAG, &place);
        }
        }
    }

    void Press(const FrameMouseMsg& press) {
        constexpr u32 jumpKeys = EvtModControl | EvtModShift;
        if (MsCliHasMapFlag4() && (press.modifiers & jumpKeys) == jumpKeys)
            return CharCliSendMapPoint({ToPlace(press.Point()).x, ToPlace(press.Point()).y});
        const Hit hit = HitAt(press.Point());
        if (hit.agent) {
            m_hasChosenFocus = true;
            const u32 kind = press.doubleClick ? u32(SELECT_REQUEST_DOUBLE_CLICK)
                                               : SELECT_REQUEST_CLICK | SELECT_REQUEST_ONLY;
            const SelectRequestMsg request = {kind, hit.agent};
            FrameBroadcastMessage(UI_MSG_SELECT_REQUEST, &request);
        } else if (!hit.marker) {
            m_dragPoint = press.Point();
            FrameSetCursorByName(m_frame, FileIdToName(MAP_CURSOR_DRAG), {6, 6});
        } else if (MsCliIsObserving()) {
            CharCliSendRequest73(hit.marker);
        }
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
            return FrameClearTooltip(m_frame);
        constexpr f32 gap = 32;
        UiTipSetText(m_frame, name);
        FrameSetTooltipPlacement(m_frame, FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_TOP,
                                 {point.x + gap, point.y - m_size.height - gap});
    }

    const HFrame m_frame;
    const bool m_isEmbedded;
    const MapRectangle m_mission;
    Rect m_limits;                                // that the view keeps within
    Vec2 m_followed;
    Vec2 m_movedFrom;                             // where he last counted as moving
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
    MapLocalPicture m_picture;
    MapQuestMark m_quest;
    UiMaterialSet m_materials;
};

}  // namespace

intptr_t MapWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<MapWindow>::Proc(msg, a, b); }
