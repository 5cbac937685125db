#include "Ui/Game/Compass/Compass.h"
#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Compass/CompassAIControl.h"
#include "Ui/Game/Compass/CompassCanvas.h"
#include "Ui/Game/Compass/CompassMap.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/GmWalk.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/UiApi.h"
#include "Ui/UiPage.h"

#include <algorithm>

namespace {

constexpr f32 ASPECT = 1.1f;                      // the frame is higher than the square, for the buttons below
constexpr f32 MARKER_REACH = 3.f / 64;            // relative to the side of the square, like all lengths here
constexpr f32 FADE_RADIUS = CompassView::RADIUS / 4;      // nearer icons fade, so that the player stays visible
constexpr f32 MARKER_SIZE = 0.125f;                       // also of flags
constexpr f32 DOUBLE_PRESS_SECONDS = 0.2f;
constexpr f32 BURST_SIZE = 65;
constexpr f32 TIP_GAP = 12;
constexpr u32 CHILD_BURST = 0;

f32 GetMarkerOpacity(f32 distance) {
    constexpr f32 usual = 0.62f, onRim = 0.75f, rimStart = 0.328125f;
    if (distance < FADE_RADIUS)
        return usual * distance / FADE_RADIUS;
    return std::lerp(usual, onRim, std::clamp((distance - rimStart) / (CompassView::RADIUS - rimStart), 0.f, 1.f));
}

class Compass : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Compass::HitTest>(FRAME_MSG_HIT_CLIENT), On<&Compass::OnDropTarget>(FRAME_MSG_DROP_TARGET),
            On<&Compass::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&Compass::OnDrop>(FRAME_MSG_DROP),
            On<&Compass::OnDragMove>(FRAME_MSG_DRAG_MOVE), On<&Compass::OnDragEnd>(FRAME_MSG_DRAG_END),
            On<&Compass::PlaceAtScreenPoint>(COMPASS_MSG_PLACE_AT_SCREEN_POINT),
            On<&Compass::PlaceAtWorldPoint>(COMPASS_MSG_PLACE_AT_WORLD_POINT),
            On<&Compass::IsPlacing>(COMPASS_MSG_IS_PLACING), On<&Compass::ShowPath>(COMPASS_MSG_SHOW_PATH),
            On<&Compass::OnCommandKey>(COMPASS_MSG_COMMAND_KEY), On<&Compass::ClearFlags>(COMPASS_MSG_CLEAR_FLAGS),
            On<&Compass::GetCommand>(COMPASS_MSG_GET_COMMAND), On<&Compass::IsFlagPlaced>(COMPASS_MSG_IS_FLAG_PLACED),
            On<&Compass::OnDrawing>(UI_MSG_COMPASS_DRAWING), On<&Compass::OnPing>(UI_MSG_COMPASS_PING),
            On<&Compass::OnTargetCalled>(UI_MSG_PARTY_MEMBER_TARGET), On<&Compass::OnPartyFlag>(UI_MSG_PARTY_FLAG_SET),
            On<&Compass::OnHeroFlag>(UI_MSG_HERO_FLAG_SET),
            On<&Compass::OnQuest>(UI_MSG_QUEST_ADDED, UI_MSG_QUEST_ACTIVE, UI_MSG_QUEST_UPDATED,
                                  UI_MSG_QUEST_MARKER_MOVED, UI_MSG_QUEST_CLEARED, UI_MSG_QUEST_REMOVED),
        };
    }

    void OnCreate(FrameArg) override {
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
        RegisterMessages({FRAME_MSG_DRAW, FRAME_MSG_TICK});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        const f32 side = std::min(measure.width, measure.height / ASPECT);
        *measure.size = {side, side * ASPECT};
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        const f32 side = std::min(size.width, size.height / ASPECT);
        m_view.square = {0, size.height - side, side, size.height};
    }
    // Updates the flags in the world. They can change even if the player doesn't move them: when a hero leaves, that
    // hero's flag disappears, and the flags of the heroes further down the party list get new numbers.
    void OnTimeTick(const FrameTickMsg&) override {
        for (u32 flag = 0; flag < COMPASS_FLAGS; ++flag) {
            const MapPoint point = MapGetFlag(flag);
            if (std::exchange(m_flags[flag], point) == point)
                continue;
            if (MapPointToPosition(point))
                AgentViewPlaceFlag(flag, point);
            else
                AgentViewRemoveFlag(flag);
        }
    }
    // Called before the compass is drawn. Updates everything that moves.
    void OnRender(f32 seconds) override {
        if (std::exchange(m_beginsDrag, false) && m_flagToPlace != COMPASS_NO_FLAG)
            BeginFlagDrag();
        UpdateView(seconds);
        m_spin = std::fmod(m_spin + seconds * PI / 8, TURN);
        if (CompassIsFlagAvailable(0))
            m_hasButtons = true;                    // they stay when the companions leave
        m_canvas.Update(seconds);
        if (HFrame burst = Child(CHILD_BURST); burst && m_quest.position) {
            const Vec2 centre = m_view.ToFrame(*m_quest.position, CompassView::RADIUS);
            FrameSetRect(burst, centre - Vec2{BURST_SIZE, BURST_SIZE} * 0.5f, {BURST_SIZE, BURST_SIZE});
        }
        FrameInvalidateLayers(frame, 1u << COMPASS_LAYER);
    }

    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, COMPASS_LAYER) && m_view.Size() > 0)
            Draw();
    }
    void OnTimer(const FrameTimerMsg&) override { m_pressedKey = COMPASS_NO_FLAG; }

    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button == EvtButtonLeft && !IsOnRing(press.Point()))
            m_canvas.Begin(m_view.ToMap(press.Point()));
        m_pressedButton = FindButton(press.Point());
    }
    void OnMouseMove(const FrameMouseMsg& move) override {
        UpdateHover(move.Point(), false);
        m_canvas.Move(m_view.ToMap(move.Point()));
    }
    void OnMouseUp(const FrameMouseMsg& release) override {
        ResetPressedKey();
        const u32 button = FindButton(release.Point());
        if (button == std::exchange(m_pressedButton, COMPASS_NO_BUTTON))
            OnButton(button);
        m_canvas.End(m_view.ToMap(release.Point()));
    }
    void OnMouseOver(bool over) override {
        if (!over)
            SetHover(COMPASS_NO_BUTTON, {});
    }

    void HitTest(const FrameHitTestMsg& hit) {
        *hit.result = IsHit({hit.x, hit.y}) ? FRAME_HIT_CLIENT : FRAME_HIT_NOTHING;
    }
    void OnDropTarget(bool isTarget) { OnMouseOver(isTarget); }
    void OnDragOver(const FrameDragMsg& drag) {
        if (drag.kind == GM_DRAG_COMPASS_FLAG) {
            *drag.accept = GM_DROP_PLACE_FLAG;
            UpdateHover({drag.x, drag.y}, true);
        }
    }
    // A flag was dropped on a marker, on the map or on a button.
    void OnDrop(const FrameDragMsg& drop) {
        const u32 button = FindButton({drop.x, drop.y});
        if (button == COMPASS_NO_BUTTON) {
            DropOnMap({drop.x, drop.y});
        } else if (button == COMPASS_BUTTON_CLEAR) {
            CompassRemoveFlag(COMPASS_NO_FLAG);             // removes all
            m_flagToPlace = COMPASS_NO_FLAG;
        } else if (button == m_flagToPlace) {
            // The second click of a double click arrives as a drop, because the first one has begun a drag.
            if (drop.doubleClick)
                CompassRemoveFlag(button);
            m_flagToPlace = COMPASS_NO_FLAG;
        } else {
            // The player has clicked on the button of another flag, to place that one instead. OnRender begins its
            // drag.
            m_flagToPlace = CompassIsFlagAvailable(button) ? button : COMPASS_NO_FLAG;
            m_beginsDrag = true;
        }
    }
    void DropOnMap(FramePoint point) {
        if (const std::optional<MapMarker> marker = FindMarker(point))
            PlaceFlag(marker->point);
        else if (m_view.IsOnDisc(point))
            PlaceFlag({m_view.ToMap(point).x, m_view.ToMap(point).y});
        m_flagToPlace = COMPASS_NO_FLAG;
    }

    // Shows the flag at the pointer. Only the first flags have a cursor of their own.
    void OnDragMove(const FrameDragMsg& drag) {
        constexpr u32 cursorCount = 4, cursorOfOthers = 1;
        const u32 cursorIndex = m_flagToPlace < cursorCount ? m_flagToPlace : cursorOfOthers;
        FrameSetCursorByName(frame, FileIdToName(COMPASS_CURSOR_FLAG + 2 * cursorIndex), {});
        if (!drag.answer)
            FrameSetCursorName(frame, FileIdToName(MAP_CURSOR_REFUSED));
    }
    void OnDragEnd(const FrameDragMsg& drag) {
        FrameClearCursor(frame);
        SetHover(COMPASS_NO_BUTTON, {});
        if (!drag.answer)
            m_flagToPlace = COMPASS_NO_FLAG;
    }

    intptr_t PlaceAtScreenPoint(const Vec2& point, FrameArg b) {
        if (m_flagToPlace == COMPASS_NO_FLAG)
            return CtlAnswer(b, false);
        if (const std::optional<MapPoint> hit = GmWalkPickGround(point))
            PlaceFlag(*hit);
        m_flagToPlace = COMPASS_NO_FLAG;
        return CtlAnswer(b, true);
    }
    void PlaceAtWorldPoint(const Vec2& point) { PlaceFlag({point.x, point.y}); }
    intptr_t IsPlacing(FrameArg, FrameArg b) { return CtlAnswer(b, m_flagToPlace != COMPASS_NO_FLAG); }
    void ShowPath(const CompassPath& path) { m_canvas.ShowPath(path.points); }
    // Called when the player presses a flag's key. COMPASS_NO_FLAG only cancels the placement that is in progress.
    void OnCommandKey(u32 flag) {
        if (flag == COMPASS_NO_FLAG) {
            ResetPressedKey();
            EndPlacing();
        } else if (CompassIsFlagAvailable(flag)) {
            const bool isSecondPress = flag == m_pressedKey;
            ResetPressedKey();
            if (isSecondPress)
                OnSecondPress(flag);
            else
                OnFirstPress(flag);
        }
    }
    // Begins placing the flag, or stops if it is already being placed.
    void OnFirstPress(u32 flag) {
        m_pressedKey = flag;
        FrameSetTimer(frame, 0, DOUBLE_PRESS_SECONDS);
        if (flag == m_flagToPlace)
            return EndPlacing();
        // If another flag is being placed, its drag continues with this one.
        if (m_flagToPlace == COMPASS_NO_FLAG)
            m_beginsDrag = true;
        m_flagToPlace = flag;
    }
    // A quick second press removes the flag.
    void OnSecondPress(u32 flag) {
        if (CompassIsFlagPlaced(flag))
            RemoveAndEndPlacing(flag);
        else
            EndPlacing();
    }
    void ClearFlags() { RemoveAndEndPlacing(COMPASS_NO_FLAG); }
    intptr_t GetCommand(FrameArg, FrameArg b) { return CtlAnswer(b, m_flagToPlace); }
    intptr_t IsFlagPlaced(u32 flag, FrameArg b) { return CtlAnswer(b, CompassIsFlagPlaced(flag)); }

    void OnDrawing(const CompassDrawingMsg& drawing) { m_canvas.Receive(drawing); }
    void OnPing(const CompassPingMsg& ping) {
        m_canvas.Ping(Vec2{f32(ping.dot.x), f32(ping.dot.y)} * MAP_UNITS_PER_PIXEL, ping.color);
    }
    void OnTargetCalled(const PartyTargetCall& call) {
        if (call.target)
            m_canvas.Ping({}, CompassCanvas::PING_COLOR, call.target);
    }
    void OnPartyFlag(const MapPoint& point) { PlayFlagSound(point); }
    void OnHeroFlag(const AgentPointMsg& event) {
        for (u32 flag = 1; flag < COMPASS_FLAGS; ++flag)
            if (CompassHeroAgentId(flag) == event.agent)
                return PlayFlagSound(event.point);
    }
    void OnQuest() {
        if (!m_quest.Update())
            return;
        Close(CHILD_BURST);
        if (!m_quest.position)
            return;
        FrameSetPriority(FrameCreate(frame, 0, CHILD_BURST, CompassQuestEffectProc, &BURST_SIZE), 1);
        UiPlaySound(FileIdToName(COMPASS_SOUND_QUEST), false);
    }

private:
    void BeginFlagDrag() {
        const u32 flag = m_flagToPlace;           // is reset if another drag ends now
        FrameDragBegin(frame, EvtButtonLeft, FRAME_DRAG_STICKY, GM_DRAG_COMPASS_FLAG, nullptr, 0);
        m_flagToPlace = flag;
    }

    // Follows the character and the camera. For observers, who can switch between characters, the map scrolls smoothly.
    void UpdateView(f32 seconds) {
        m_centre.target = MapGetFocusPoint().value_or(m_centre.target);
        if (MsCliIsObserving())
            m_centre.Step(seconds);
        else
            m_centre.Set(m_centre.target);
        m_view.centre = m_centre.current;
        m_view.direction = MapGetCameraDirection().value_or(m_view.direction);
    }

    static void PlayFlagSound(const MapPoint& point) {
        if (MapPointToPosition(point))
            UiPlaySound(FileIdToName(COMPASS_SOUND_FLAG), false);
    }

    // Drawing

    // Draws the parts of the compass from the background to the markers.
    void Draw() {
        if (m_hasButtons)
            CompassDrawButtons(frame, m_materials, m_view.Size(), m_hoveredButton, m_flagToPlace);
        m_map.Draw(frame, m_view);
        m_canvas.DrawStrokes(m_view, m_materials);
        DrawAgentDots();
        DrawIcon(m_materials.File(COMPASS_FILE_FACE), m_view.Middle(), 1);
        DrawIcon(m_materials.File(COMPASS_FILE_GLASS), m_view.Middle(), 1);
        DrawIcon(m_materials.File(COMPASS_FILE_ROSE, UI_BLEND_GLOW), m_view.Middle(), 1,
                 std::atan2(m_view.direction.x, m_view.direction.y));
        m_canvas.DrawPings(m_view, m_materials);
        const std::vector<MapMarker> markers = MapGetShownMarkers(MARKER_ON_COMPASS);
        DrawFlags(markers);
        DrawQuest();
        DrawMarkers(markers);
    }

    // Draws a dot for each agent in range.
    void DrawAgentDots() {
        const auto getDotPosition = [&](Vec2 position) -> std::optional<Vec2> {
            if (Vec2Length(position - m_view.centre) > CompassView::RANGE)
                return {};
            return m_view.ToFrame(position);
        };
        const f32 dotRadius = m_view.Size() * 3 / 128;
        const u32 ringedAgent = MsCliIsObserving() ? AgentViewGetFocusAgent() : AgentViewGetEffectiveTarget();
        MapDrawAgentDots(frame, m_materials, COMPASS_LAYER, dotRadius, ringedAgent, getDotPosition);
    }

    void DrawMarkers(const std::vector<MapMarker>& markers) {
        for (const MapMarker& marker : markers) {
            if (!marker.iconFile)
                continue;
            const Vec2 position = marker.point.Flat();
            const bool isHovered = marker.number == m_hoveredMarker;
            const f32 opacity = isHovered ? 1 : GetMarkerOpacity(Vec2Length(m_view.Offset(position)));
            DrawIcon(m_materials.Tinted(marker.iconFile, marker.tint), m_view.ToFrame(position, CompassView::RADIUS),
                     MARKER_SIZE, 0, UI_WHOLE_TEXTURE, opacity);
        }
    }

    // `size` is relative to the compass.
    void DrawIcon(HGrMaterial material, Vec2 position, f32 size, f32 angle = 0, const Rect& uv = UI_WHOLE_TEXTURE,
                  f32 opacity = 1) const {
        UiMesh mesh;
        mesh.AddSprite(position, Vec2{size, size} * (m_view.Size() / 2), angle, uv);
        mesh.Draw(frame, material, COMPASS_LAYER, UiApplyOpacity(UI_WHITE, opacity));
    }

    void DrawFlags(std::span<const MapMarker> markers) {
        for (u32 flag = 0; flag < COMPASS_FLAGS; ++flag) {
            const std::optional<Vec2> position = MapPointToPosition(MapGetFlag(flag));
            if (!position)
                continue;
            // A flag on a marker has another image, so that both can be seen.
            const bool isOnMarker = std::ranges::any_of(markers, [&](const MapMarker& marker) {
                return Vec2Length(m_view.Offset(marker.point.Flat()) - m_view.Offset(*position)) <= MARKER_REACH;
            });
            DrawIcon(m_materials.File(MAP_FILE_FLAGS), m_view.ToFrame(*position, CompassView::RADIUS), MARKER_SIZE, 0,
                     MapGetFlagCell(flag, isOnMarker));
        }
    }

    // Draws a rotating star at the quest's position or, if that is out of range, an arrow on the rim that points there.
    void DrawQuest() {
        if (!m_quest.position)
            return;
        constexpr f32 starSize = 0.0625f;
        const Vec2 offset = m_view.Offset(*m_quest.position),
                   position = m_view.ToFrame(*m_quest.position, CompassView::RADIUS);
        const f32 angle = std::atan2(offset.y, offset.x), distance = Vec2Length(offset);
        const HGrMaterial material = m_materials.File(MAP_FILE_QUEST);
        if (distance > CompassView::RADIUS) {
            const f32 pulse = 1.5f + 0.1f * std::sin(12 * m_spin);
            DrawIcon(material, position, starSize * pulse, angle, MAP_QUEST_ARROW);
        } else {
            const f32 pulse = 1 + 0.2f * std::sin(8 * m_spin);
            const f32 opacity = distance / FADE_RADIUS;     // the star fades near the player
            DrawIcon(material, position, starSize * pulse, angle - m_spin, MAP_QUEST_MARKER, opacity);
        }
    }

    // The mouse

    std::optional<MapMarker> FindMarker(FramePoint point) const {
        std::optional<MapMarker> nearest;
        f32 nearestDistance = MARKER_REACH * m_view.Size();
        for (const MapMarker& marker : MapGetShownMarkers(MARKER_ON_COMPASS)) {
            const f32 distance = Vec2Length(m_view.ToFrame(marker.point.Flat(), CompassView::RADIUS) - point);
            if (distance < nearestDistance) {
                nearest = marker;
                nearestDistance = distance;
            }
        }
        return nearest;
    }
    bool IsOnRing(FramePoint point) const { return m_hasButtons && CompassIsOnRing(point, m_view.Size()); }
    u32 FindButton(FramePoint point) const {
        return m_hasButtons ? CompassButtonAt(point, m_view.Size()) : COMPASS_NO_BUTTON;
    }
    bool IsHit(FramePoint point) const {
        return m_view.Size() > 0 && (m_view.IsOnDisc(point) || IsOnRing(point) || FindMarker(point));
    }

    void UpdateHover(FramePoint point, bool includesMarkers) {
        const u32 button = FindButton(point);
        SetHover(button, includesMarkers && button == COMPASS_NO_BUTTON ? FindMarker(point) : std::nullopt);
    }

    // Highlights a button or a marker, and shows its tooltip.
    void SetHover(u32 button, const std::optional<MapMarker>& marker) {
        const u32 number = marker ? marker->number : 0;
        if (button == m_hoveredButton && number == m_hoveredMarker)
            return;
        m_hoveredButton = button;
        m_hoveredMarker = number;
        const char16_t* tip = marker ? marker->text : CompassGetButtonTip(button);
        if (!tip || !*tip)
            return FrameClearTooltip(frame);
        UiTipSetText(frame, tip);
        const Vec2 aboveButtons = {m_view.Size() / 2, TIP_GAP};
        PlaceTooltip(marker ? m_view.ToFrame(marker->point.Flat(), CompassView::RADIUS) : aboveButtons);
    }

    // The tooltip opens from this position towards the middle of the screen.
    void PlaceTooltip(Vec2 position) const {
        const FramePoint onScreen = FrameMapPoint(frame, position, 0);
        const bool isInLeftHalf = onScreen.x < FrameGetScreenSize().width / 2,
                   isInLowerHalf = onScreen.y < FrameGetScreenSize().height / 2;
        const u32 tipCorner =
            (isInLeftHalf ? FRAME_TIP_LEFT : FRAME_TIP_RIGHT) | (isInLowerHalf ? FRAME_TIP_BOTTOM : FRAME_TIP_TOP);
        const Vec2 offset = {isInLeftHalf ? TIP_GAP : -TIP_GAP, isInLowerHalf ? TIP_GAP : -TIP_GAP};
        FrameSetTooltipPlacement(frame, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM, tipCorner, position + offset);
    }

    // Placing flags

    // A click on a flag's button starts the placement of that flag. Any other click cancels the placement.
    void OnButton(u32 button) {
        if (button == COMPASS_BUTTON_CLEAR)
            RemoveAndEndPlacing(COMPASS_NO_FLAG);
        else if (button == COMPASS_NO_BUTTON || !CompassIsFlagAvailable(button))
            EndPlacing();
        else {
            m_flagToPlace = button;
            m_beginsDrag = true;
        }
    }

    void ResetPressedKey() {
        m_pressedKey = COMPASS_NO_FLAG;
        FrameKillTimer(frame, 0);
    }

    void PlaceFlag(const MapPoint& point) { CompassSendFlag(std::exchange(m_flagToPlace, COMPASS_NO_FLAG), point); }

    void RemoveAndEndPlacing(u32 flag) {
        CompassRemoveFlag(flag);
        EndPlacing();
    }

    void EndPlacing() {
        if (std::exchange(m_flagToPlace, COMPASS_NO_FLAG) != COMPASS_NO_FLAG)
            FrameDragCancel();
    }

    CompassView m_view;
    SmoothedValue<Vec2> m_centre = {0.5f};
    UiMaterialSet m_materials;
    CompassMap m_map;
    CompassCanvas m_canvas{frame};
    MapQuestMark m_quest;
    f32 m_spin = 0;                               // the angle of the quest's marker

    MapPoint m_flags[COMPASS_FLAGS];              // as displayed in the world
    bool m_hasButtons = false;                    // stays true once there have been companions
    u32  m_hoveredButton = COMPASS_NO_BUTTON, m_pressedButton = COMPASS_NO_BUTTON;
    u32  m_hoveredMarker = 0;
    u32  m_flagToPlace = COMPASS_NO_FLAG;         // the flag that the player is placing
    u32  m_pressedKey = COMPASS_NO_FLAG;          // the flag whose key may be pressed again to remove it
    // Begins a drag when the next frame is drawn, because a drag can't begin while another one ends.
    bool m_beginsDrag = false;
};

}  // namespace

intptr_t CompassProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Compass>(msg, a, b); }
