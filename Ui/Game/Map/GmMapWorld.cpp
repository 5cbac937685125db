#include "Ui/Game/Map/GmMapWorld.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/GuCli.h"
#include "Game/Const/ConstWorld.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/Game/Map/GmMapCtlLocationTag.h"
#include "Ui/Game/Map/GmMapInfo.h"
#include "Ui/Game/Map/GmMapMarks.h"
#include "Ui/Game/Map/GmMapView.h"
#include "Ui/Game/Map/GmMapWindow.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiGame.h"
#include "Ui/UiSkin.h"

#include <algorithm>

namespace {

constexpr u32 KEY_JUMP = EvtKeyA + 'T' - 'A';     // for developers
constexpr f32 ZOOM_SECONDS = 0.4f;
constexpr f32 HOLD_SECONDS = 0.5f;                // holding the button this long zooms out, like a click
constexpr f32 ICON_GAP = 28;                      // between an icon and the window that describes it

// The player's arrow, which rotates with the camera.
class CPlayerMarker : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        RegisterMessages({FRAME_MSG_DRAW});
    }
    void OnRender(f32) override { FrameInvalidate(frame); }
    void OnContentBuilt(const FrameContentMsg& content) override {
        const Vec2 half = Vec2{content.width, content.height} * 0.5f;
        const Vec2 direction = MapGetCameraDirection().value_or(Vec2{0, 1});
        UiMesh mesh;
        mesh.AddSprite(half, half, std::atan2(-direction.x, direction.y));
        if (UiIsBuilding(content, 0))
            mesh.Draw(frame, m_materials.File(MAP_FILE_PLAYER), 0);
    }

private:
    UiMaterialSet m_materials;
};
intptr_t PlayerMarkerProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPlayerMarker>(msg, a, b);
}

class CMapWorld : public CUiPage {
public:
    void OnCreate(FrameArg world) override {
        FrameSetHideWithUi(frame, false);
        m_world = std::min(world.U32(), WORLD_COUNT - 1);
        m_view.emplace(m_world, true);
        constexpr f32 maxSizeWithoutOverview = 2048;            // a smaller continent can't be zoomed out
        const Vec2 size = m_view->limits.GetSize();
        m_hasOverview = std::max(size.x, size.y) > maxSizeWithoutOverview;
        if (!MsCliIsObserving()) {
            m_view->mission = MapGetContinentRect();
            m_view->showsTrail = MapShowsTrail();
        }

        // Begin at the player's position or, without one, with the whole continent.
        m_view->player = GetPlayerPosition();
        m_requestedCentre = m_view->player.value_or(MapRectCentre(m_view->limits));
        m_centre.Set(m_requestedCentre);
        CreateChildren();
        HandleDialogKeys();
        EnterState(m_hasOverview && !m_view->player ? State::Overview : State::Detail);
        SetQuestMarker();

        RegisterMessages({FRAME_MSG_TICK});
        FrameSetMouseFlags(frame, MOUSE_FLAGS, 0);
        RegisterKeys();
        if (Child(CHILD_MISSION_BUTTON) && PrGetFlag(PrFlagShowsMissionMap))
            ToggleMissionMap();
    }

    void RegisterKeys() {
        if (MsCliHasMapFlag8())
            FrameRegisterHotkey(frame, KEY_JUMP, FRAME_HOTKEY_FIRST | FRAME_HOTKEY_CONTROL | FRAME_HOTKEY_SHIFT);
        if (Child(CHILD_MISSION_BUTTON))
            FrameRegisterHotkey(frame, GM_KEY_MISSION_MAP, FRAME_HOTKEY_ANY);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = measure.Available(); }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        if (client.Size() != m_size) {
            m_size = client.Size();
            m_centre.Set(ClampCentre(m_requestedCentre));
            Close(CHILD_INFO);                    // the position of its location has changed
        }
        CUiPage::OnLayoutChildren(client);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, MAP_LAYER) || !HasSize())
            return;
        m_view->Draw(frame, GetViewport(), m_detail);
        m_view->DrawQuestMarker(frame, GetViewport(), m_detail);
    }
    void OnTimeTick(const FrameTickMsg& tick) override {
        if (!HasSize())
            return;
        m_centre.Step(tick.smoothed);
        if (m_state == State::ZoomingIn || m_state == State::ZoomingOut)
            Zoom(tick.smoothed);
        if (const std::optional<Vec2> player = GetPlayerPosition())
            m_view->player = player;
        // Create the tags first, so that their small images are requested before the map's large tiles.
        if (GetViewport().visible != m_taggedPart) {
            m_taggedPart = GetViewport().visible;
            UpdateTags();
            PlaceTags();
        }
        const Rect detailed = MapRectAround(m_centre.current, {m_size.width, m_size.height});
        m_view->Step(tick.smoothed, m_detail > 0 ? std::optional(detailed) : std::nullopt);
        UpdatePlayerMarker();
        FrameInvalidateLayers(frame, 1u << MAP_LAYER);
    }

    // When zoomed out, a click zooms in. When zoomed in, dragging moves the map, and a click zooms out.
    void OnMouseDown(const FrameMouseMsg& press) override {
        m_pointer = m_pressPoint = press.Point();
        if (m_state == State::Overview && press.button == EvtButtonLeft) {
            MoveTo(GetViewport().FromFrame(press.Point()), true);
            EnterState(State::ZoomingIn);
        } else if (m_state == State::Detail && press.button == EvtButtonRight) {
            EnterState(State::Dragging);
        } else if (m_state == State::Detail && press.button == EvtButtonLeft && m_hasOverview) {
            FrameSetTimer(frame, TIMER_HOLD, HOLD_SECONDS);
            m_isPressed = true;
        }
    }
    void OnMouseMove(const FrameMouseMsg& move) override {
        if (m_state == State::Detail && move.held & 1u << EvtButtonLeft && Vec2Length(move.Point() - m_pressPoint) >= 3)
            EnterState(State::Dragging);
        if (m_state == State::Dragging)
            MoveTo(m_centre.current + GetViewport().FromFrame(m_pointer) - GetViewport().FromFrame(move.Point()), true);
        m_pointer = move.Point();
    }
    void OnMouseUp(const FrameMouseMsg& release) override {
        if (m_state == State::Dragging && !release.held)
            EnterState(State::Detail);
        else if (m_state == State::Detail && m_isPressed && release.button == EvtButtonLeft)
            EnterState(State::ZoomingOut);
    }
    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_CLOSE)
            FrameNotifyParent(frame, MAP_WORLD_NOTIFY_CLOSE);
        else if (m_state == State::Detail)
            EnterState(State::ZoomingOut);
    }
    void OnKeyDown(const FrameKeyMsg& key) override {
        if (key.code == GM_KEY_MISSION_MAP && m_state == State::Detail && Child(CHILD_MISSION_BUTTON)) {
            ToggleMissionMap();
        } else if (key.code == KEY_JUMP && MsCliHasMapFlag8() && !MsCliIsObserving() && HasSize()) {
            const Vec2 position = MapContinentToWorld(m_view->mission, GetViewport().FromFrame(m_pointer));
            CharCliSendMapPoint({position.x, position.y});
        }
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId >= CHILD_TAG) {
            const u32 map = notify.childId - CHILD_TAG;
            if (notify.code >= FRAME_NOTIFY_USER && MapGetLocationState(map).canTravel)
                OnTagClicked(map, notify.code == LOCATION_TAG_NOTIFY_DOUBLE_CLICK);
        } else if (notify.childId == CHILD_MISSION_MAP && notify.code == FRAME_NOTIFY_CLOSE) {
            PrSetFlag(PrFlagShowsMissionMap, 0);
        } else if (notify.childId == CHILD_INFO && notify.code == MAP_INFO_NOTIFY_TRAVEL) {
            Travel(notify.a.Ref<const UiLocation>());
        } else if (notify.code == CTL_BTN_NOTIFY_CLICK) {
            switch (notify.childId) {
            case CHILD_CLOSE: FrameNotifyParent(frame, MAP_WORLD_NOTIFY_CLOSE); break;
            case CHILD_LEAVE_HALL: FrameBroadcastMessage(UI_MSG_TRAVEL_OTHER); break;
            case CHILD_MISSION_BUTTON: ToggleMissionMap(); break;
            }
        }
    }

    intptr_t SetShown(FrameArg a, FrameArg) {
        if (!a)
            Close(CHILD_INFO);
        return FrameSetMouseFlags(frame, a ? MOUSE_FLAGS : 0, a ? 0 : MOUSE_FLAGS);
    }
    void OnExploredChanged() { m_view->RefreshExplored(); }
    void OnFrontierChanged() { m_view->RebuildFrontier(); }
    void InvalidateTags() { m_taggedPart = {}; }
    void OnQuestChanged() {
        if (m_quest.Update())
            SetQuestMarker();
    }
    static constexpr UiMessage<CMapWorld> MESSAGES[] = {
        {MAP_WORLD_SET_SHOWN, &CMapWorld::SetShown},
        {UI_MSG_EXPLORED_CHANGED, &CMapWorld::OnExploredChanged},
        {UI_MSG_FRONTIER_CHANGED, &CMapWorld::OnFrontierChanged},
        UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT, UI_MSG_GUILD_LEVEL_CHANGED, UI_MSG_ACCOUNT_CAMPAIGNS,
        UI_MSG_MAP_SETS_CHANGED, {UI_MSG_MAP_UNLOCKED, &CMapWorld::InvalidateTags},
        UI_MSG_QUEST_ADDED, UI_MSG_QUEST_ACTIVE, UI_MSG_QUEST_UPDATED, UI_MSG_QUEST_MARKER_MOVED, UI_MSG_QUEST_CLEARED,
        {UI_MSG_QUEST_REMOVED, &CMapWorld::OnQuestChanged},
    };

private:
    enum class State { Dragging, Detail, Overview, ZoomingIn, ZoomingOut };
    enum : u32 {
        CHILD_CLOSE, CHILD_LEAVE_HALL, CHILD_MISSION_BUTTON, CHILD_PLAYER = 4, CHILD_INFO, CHILD_MISSION_MAP,
        CHILD_TITLE,
        CHILD_TAG,                                // for each location: CHILD_TAG + its map
    };
    enum : u32 { TIMER_CLOSE, TIMER_HOLD };
    static constexpr u32 MOUSE_FLAGS = FRAME_MOUSE_DEFAULT | FRAME_MOUSE_RIGHT;

    void CreateChildren() {
        enum : u32 {
            TEXT_NEW_LINE = 2, TEXT_CLOSE = 40, TEXT_LEAVE_HALL = 512, TEXT_YOU_ARE_IN = 688, TEXT_OBSERVING = 689,
            TEXT_HOW_TO = 698, TEXT_MISSION_MAP = 699,
        };
        const MapRecord& map = MapGetCurrentRecord();
        FrameSetPriority(FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_PLAYER, PlayerMarkerProc), 1);
        const char16_t* locationText = MsCliIsObserving() || map.name == TextIdNone
                                           ? TextEncodeId(TEXT_OBSERVING)
                                           : TextEncodeIdArgs(TEXT_YOU_ARE_IN, {{TextCoded1, TextEncodeId(map.name)}});
        HFrame title = AddText(CHILD_TITLE, TextAppendId(TextAppendId(locationText, TEXT_NEW_LINE), TEXT_HOW_TO),
                               CTL_TEXT_CENTRE | SIZES);
        FrameAddProc(title, UiCtlTipProc);
        FrameSetFont(title, UI_FONT_HEADING);
        AddButton(CHILD_CLOSE, TEXT_CLOSE, CTL_BTN_CANCEL | SIZES);
        if (map.kind == MAP_KIND_GUILD_HALL)
            AddButton(CHILD_LEAVE_HALL, TEXT_LEAVE_HALL, SIZES);
        if (IsBelowContinent() && MapHasIcon(map))
            AddButton(CHILD_MISSION_BUTTON, TEXT_MISSION_MAP, SIZES);
        for (u32 id : {CHILD_TITLE, CHILD_CLOSE, CHILD_LEAVE_HALL, CHILD_MISSION_BUTTON})
            if (Child(id))
                FrameSetPriority(Child(id), 2);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 margin = 4, buttonWidth = 120;
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT | MARGINS_BOTTOM, margin);
        const FrameRect whole = placer.remaining;
        placer.Place(Child(CHILD_MISSION_BUTTON), MARGINS_LEFT | MARGINS_BOTTOM, {MARGINS_WIDTH_MIN, buttonWidth});
        placer.PlaceButtons({Child(CHILD_CLOSE), Child(CHILD_LEAVE_HALL)}, buttonWidth);
        const f32 buttonsWidth = (Child(CHILD_LEAVE_HALL) ? 2 : 1) * (buttonWidth + 2 * margin);
        if (FrameGetDesiredSize(Child(CHILD_TITLE), whole.Size()).width <= whole.Width() - 2 * buttonsWidth)
            placer.remaining = whole;             // the title fits between the buttons
        placer.Place(Child(CHILD_TITLE), MARGINS_BOTTOM | MARGINS_CENTRE);
        PlaceTags();
    }

    // The visible part of the map

    bool HasSize() const { return m_size.width > 0 && m_size.height > 0; }
    MapViewport GetViewport() const {
        const Vec2 worldSize = m_view->limits.GetSize(), frameSize = {m_size.width, m_size.height};
        const f32 overviewScale = std::max(worldSize.x / m_size.width, worldSize.y / m_size.height);
        const Vec2 centre = MapRectCentre(m_view->limits) * (1 - m_detail) + m_centre.current * m_detail;
        return {MapRectAround(centre, frameSize * std::lerp(overviewScale, 1.f, m_detail)), m_size};
    }
    Vec2 ClampCentre(Vec2 pixel) const { return MapClampCentre(pixel, {m_size.width, m_size.height}, m_view->limits); }
    void MoveTo(Vec2 pixel, bool isImmediate) {
        m_centre.target = m_requestedCentre = ClampCentre(pixel);
        if (isImmediate)
            m_centre.Set(m_centre.target);
    }

    // Begins a state of the map, and shows or hides what belongs to it.
    void EnterState(State state) {
        m_state = state;
        m_isPressed = false;
        m_progress = 0;
        FrameKillTimer(frame, TIMER_HOLD);
        if (state != State::Detail)
            Close(CHILD_INFO);
        if (state == State::Detail || state == State::Overview) {
            m_detail = state == State::Detail;
            m_tagsAreSmall = state == State::Overview;
            m_tagOpacity = 1;
            m_playerOpacity = m_detail;
        }
        for (u32 id : {CHILD_MISSION_MAP, CHILD_MISSION_BUTTON})
            if (Child(id))
                FrameShow(Child(id), state == State::Detail || state == State::Dragging);
        SetCursor(state);
        InvalidateTags();
    }

    // The cursor shows what a click or the current movement of the mouse does.
    void SetCursor(State state) {
        if (state == State::Dragging) {
            FrameSetCursorByName(frame, FileIdToName(MAP_CURSOR_DRAG), {6, 6});
        } else if (m_hasOverview) {
            const u32 cursor = state == State::Detail ? MAP_CURSOR_ZOOM_OUT : MAP_CURSOR_ZOOM_IN;
            FrameSetCursorByName(frame, FileIdToName(cursor), {11, 11});
        } else {
            FrameClearCursor(frame);
        }
    }

    // Continues to zoom in or out. The tags fade out, and appear again in their other size.
    void Zoom(f32 seconds) {
        m_progress += seconds / ZOOM_SECONDS;
        const bool isZoomingIn = m_state == State::ZoomingIn;
        if (m_progress >= 1)
            return EnterState(isZoomingIn ? State::Detail : State::Overview);
        // Starts and ends slowly.
        const f32 zoom = isZoomingIn ? m_progress : 1 - m_progress;
        m_detail = zoom * zoom * (3 - 2 * zoom);
        m_tagsAreSmall = zoom < 0.6f;
        m_playerOpacity = std::max((zoom - 0.8f) / 0.2f, 0.f);
        m_tagOpacity = std::max(1 - zoom / 0.4f, m_playerOpacity);
    }

    // Returns true for maps such as caves, which are below the continent on its image.
    bool IsBelowContinent() const { return f32(m_view->mission.top) > m_view->limits.bottom; }

    // Returns where the player's character is on the continent. On a map that is next to the continent, it is at the
    // map's icon.
    std::optional<Vec2> GetPlayerPosition() const {
        if (MsCliIsObserving() || MsCliGetMapId() == MAP_NONE)
            return {};
        const u32 agent = CharCliGetOwnAgentId();
        if (!IsBelowContinent() && !AgentViewGetKind(agent))
            return {};
        const Vec3 agentPosition = AgentViewGetPosition(agent);
        const Vec2 position = IsBelowContinent()
                                  ? MapWorldAnchor(MsCliGetMapId())
                                  : MapWorldToContinent(m_view->mission, {agentPosition.x, agentPosition.y});
        return position.x && position.y ? std::optional(position) : std::nullopt;
    }

    // Places the player's arrow and, if it is open, the window with the current map. Both move with the continent.
    void UpdatePlayerMarker() {
        constexpr f32 markerSize = 32;
        HFrame marker = Child(CHILD_PLAYER), missionMap = Child(CHILD_MISSION_MAP);
        const MapViewport viewport = GetViewport();
        const bool hasPosition = m_view->player && !MapRectIsEmpty(m_view->mission);
        const bool isMissionMapShown = missionMap && FrameIsShown(missionMap);
        FrameShow(marker, hasPosition && !isMissionMapShown);
        FrameSetAlpha(marker, m_playerOpacity);
        if (m_view->player)
            FrameSetRect(marker, viewport.ToFrame(*m_view->player) - Vec2{markerSize, markerSize} * 0.5f,
                         {markerSize, markerSize});
        if (!missionMap)
            return;
        const FramePoint icon = viewport.ToFrame(MapWorldAnchor(MsCliGetMapId()));
        const Rect rect = GetMissionMapRect();
        FrameSendMessage(missionMap, MAP_WINDOW_SET_ANCHOR, &icon);
        FrameSetRect(missionMap, viewport.ToFrame({rect.left, rect.bottom}), {rect.GetSize().x, rect.GetSize().y});
    }

    // The mission map is next to its icon, towards the centre of the continent.
    Rect GetMissionMapRect() const {
        const Vec2 size = MapGetRect().GetSize() * (1 / MAP_UNITS_PER_PIXEL), icon = MapWorldAnchor(MsCliGetMapId());
        const Vec2 centre = MapRectCentre(m_view->limits);
        const auto moveTowardsCentre = [](f32 iconPosition, f32 centrePosition, f32 mapSize) {
            return iconPosition >= centrePosition ? iconPosition - mapSize - ICON_GAP : iconPosition + ICON_GAP;
        };
        const Vec2 corner = {moveTowardsCentre(icon.x, centre.x, size.x), moveTowardsCentre(icon.y, centre.y, size.y)};
        return Rect::FromPosSize(corner, size);
    }

    // Opens or closes the window with the current map, which is next to its icon. Scrolls there if it isn't visible.
    void ToggleMissionMap() {
        const bool isOpening = !Child(CHILD_MISSION_MAP);
        PrSetFlag(PrFlagShowsMissionMap, isOpening);
        if (!isOpening)
            return Close(CHILD_MISSION_MAP);
        HFrame window = FrameCreate(frame, MAP_WINDOW_EMBEDDED, CHILD_MISSION_MAP, MapWindowProc);
        FrameAddProc(window, UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_NO_ESCAPE | UI_DIALOG_SILENT);
        FrameSetPriority(window, 1);
        const Vec2 centre = MapRectCentre(GetMissionMapRect());
        if (HasSize() && !MapRectContains(GetViewport().visible, centre))
            MoveTo(centre, false);
    }

    void SetQuestMarker() {
        // On the current map: the objective, or the exit that leads to it. An observed map isn't on the continent.
        std::optional<Vec2> position;
        if (m_quest.position && !MsCliIsObserving())
            position = MapWorldToContinent(m_view->mission, *m_quest.position);
        if (m_quest.map == MAP_NONE || m_quest.map == MsCliGetMapId())
            m_view->SetQuestMarker({}, position);
        else
            m_view->SetQuestMarker(position, MapGetMissionAnchor(m_view->mission, m_quest.map));
        InvalidateTags();
    }

    // Returns true if the map's location has a tag on this continent. `hasOutposts` is true if MapGetOutpostList has
    // entries.
    bool HasTag(u32 map, bool hasOutposts) const {
        constexpr u32 lobbyWorld = 3;
        const MapRecord& record = ConstMissionGet(map);
        const MapLocationState state = MapGetLocationState(map);
        if (!state.hasIcon && !state.hasLabel)
            return false;
        const bool hasPosition = MapHasIcon(record) || !MapRectIsZero(MapGetMissionRect(map));
        if (!hasPosition)
            return false;
        if (record.flags & MAP_PORT && !hasOutposts)
            return false;
        if (record.kind == MAP_KIND_GUILD_HALL)
            return map == GuCliGetHallMapId();
        const bool showsOnlyHall = m_world == lobbyWorld && !CharCliIsOwnFlag800() && !hasOutposts;
        return !showsOnlyHall;
    }

    // Creates the tags of the locations in the visible part of the map, updates them, and removes the others.
    void UpdateTags() {
        const MapViewport viewport = GetViewport();
        const Vec2 margin = Vec2{400, 200} * viewport.Scale();    // part of a tag may be visible if its location isn't
        const Rect taggedRect = MapRectAround(MapRectCentre(viewport.visible), viewport.visible.GetSize() + margin);
        const bool hasOutposts = !MapGetOutpostList(m_world).empty();
        for (u32 map : MapGetWorldMaps(m_world)) {
            HFrame tag = Child(CHILD_TAG + map);
            if (!HasTag(map, hasOutposts) || !MapRectContains(taggedRect, MapWorldAnchor(map))) {
                FrameDestroy(tag);
                continue;
            }
            if (!tag)
                tag = FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_TAG + map, LocationTagProc, map);
            FrameSendMessage(tag, LOCATION_TAG_SET_OVERVIEW, m_tagsAreSmall);
            FrameEnable(tag, m_state == State::Detail || m_state == State::Overview);
            FrameSetAlpha(tag, m_tagOpacity);
        }
    }

    // Centres each tag on its location.
    void PlaceTags() {
        if (!HasSize())
            return;
        const MapViewport viewport = GetViewport();
        CtlForEachChild(frame, [&](HFrame child) {
            const u32 id = FrameGetChildId(child);
            if (id < CHILD_TAG)
                return;
            const FrameSize size = FrameGetDesiredSize(child, m_size);
            FrameSetRect(child, viewport.ToFrame(MapWorldAnchor(id - CHILD_TAG)) - Vec2{size.width, size.height} * 0.5f,
                         size);
        });
    }

    // Shows information about a location, or travels there after a double click.
    void OnTagClicked(u32 map, bool isDouble) {
        if (isDouble && !(ConstMissionGet(map).flags & MAP_PORT)) {
            UiLocation destination = {map};
            UiApiGetDistrict(map, &destination.region, &destination.language);
            return Travel(destination);
        }
        Close(CHILD_INFO);
        const MapInfoLocation location = {map, GetViewport().ToFrame(MapWorldAnchor(map))};
        HFrame info = FrameCreate(frame, 0, CHILD_INFO, MapInfoProc, &location);
        const FrameSize size = FrameGetDesiredSize(info, m_size);
        const FramePoint icon = location.icon;
        FrameSetRect(info, {icon.x >= m_size.width / 2 ? icon.x - ICON_GAP - size.width : icon.x + ICON_GAP,
                            icon.y >= m_size.height / 2 ? icon.y - ICON_GAP - size.height : icon.y + ICON_GAP}, size);
    }

    void Travel(UiLocation destination) {
        constexpr f32 closeSeconds = 0.5f;
        destination.map = MapFollowRedirect(destination.map);
        Close(CHILD_INFO);
        FrameSetTimer(frame, TIMER_CLOSE, closeSeconds);
        const GuildKey hall = GuCliGetOwnHallLocation();
        if (ConstMissionGet(destination.map).kind == MAP_KIND_GUILD_HALL)
            FrameBroadcastMessage(UI_MSG_TRAVEL_GUILD_HALL, &hall);
        else
            FrameBroadcastMessage(UI_MSG_TRAVEL_MAP, &destination);
    }

    u32  m_world = 0;
    bool m_hasOverview = false;                   // the continent is larger than one screen
    std::optional<MapView> m_view;
    MapQuestMark m_quest;

    State m_state = State::Detail;
    FrameSize m_size;
    SmoothedValue<Vec2> m_centre = {0.25f};       // when zoomed in
    Vec2 m_requestedCentre;                       // as the player wants it, for any size of the window
    f32  m_detail = 1;                            // 0: zoomed out, 1: zoomed in
    f32  m_progress = 0;                          // of zooming, 0 to 1
    bool m_tagsAreSmall = false;
    f32  m_tagOpacity = 1, m_playerOpacity = 1;
    Rect m_taggedPart;                            // the visible part when the tags were last updated
    FramePoint m_pressPoint, m_pointer;
    bool m_isPressed = false;                     // a click, if no drag follows
};

}  // namespace

intptr_t MapWorldProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CMapWorld>(msg, a, b); }
