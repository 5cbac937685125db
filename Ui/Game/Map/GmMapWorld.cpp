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

class CMapWorld : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CMapWorld::SetShown>(MAP_WORLD_SET_SHOWN), On<&CMapWorld::OnExploredChanged>(UI_MSG_EXPLORED_CHANGED),
            On<&CMapWorld::OnFrontierChanged>(UI_MSG_FRONTIER_CHANGED),
            On<&CMapWorld::InvalidateTags>(UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT, UI_MSG_GUILD_LEVEL_CHANGED,
                                           UI_MSG_ACCOUNT_CAMPAIGNS, UI_MSG_MAP_SETS_CHANGED, UI_MSG_MAP_UNLOCKED),
            On<&CMapWorld::OnQuestChanged>(UI_MSG_QUEST_ADDED, UI_MSG_QUEST_ACTIVE, UI_MSG_QUEST_UPDATED,
                                           UI_MSG_QUEST_MARKER_MOVED, UI_MSG_QUEST_CLEARED, UI_MSG_QUEST_REMOVED),
        };
    }

    void OnCreate(FrameArg world) override {
        FrameSetHideWithUi(frame, false);
        m_world = std::min(world.U32(), WORLD_COUNT - 1);
        CreateView();
        StartAtPlayer();
        CreateChildren();
        HandleDialogKeys();
        // Begin with the player's surroundings or, without a player, with the whole continent.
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
        std::optional<Rect> detailedPart;         // empty while the whole continent is shown: that needs no tiles
        if (m_detail > 0)
            detailedPart = MapRectAround(m_centre.current, {m_size.width, m_size.height});
        m_view->Step(tick.smoothed, detailedPart);
        PlacePlayerMarker();
        PlaceMissionMap();
        FrameInvalidateLayers(frame, 1u << MAP_LAYER);
    }

    // When zoomed out, a click zooms in. When zoomed in, both buttons can drag the map, and a click with the left one
    // zooms out. OnMouseMove, OnMouseUp and the timer tell a left click from a drag.
    void OnMouseDown(const FrameMouseMsg& press) override {
        m_pointer = press.Point();
        m_pressPoint = press.Point();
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
        constexpr f32 minDragDistance = 3;
        const bool isLeftHeld = move.held & 1u << EvtButtonLeft;
        const bool isDrag = isLeftHeld && Vec2Length(move.Point() - m_pressPoint) >= minDragDistance;
        if (m_state == State::Detail && isDrag)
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
        if (notify.childId >= CHILD_TAG)
            OnTagNotify(notify.childId - CHILD_TAG, notify.code);
        else if (notify.Is(CHILD_MISSION_MAP, FRAME_NOTIFY_CLOSE))
            PrSetFlag(PrFlagShowsMissionMap, 0);
        else if (notify.Is(CHILD_INFO, MAP_INFO_NOTIFY_TRAVEL))
            Travel(notify.a.Ref<const UiLocation>());
        else if (notify.code == CTL_BTN_NOTIFY_CLICK)
            OnButton(notify.childId);
    }

    void SetShown(bool isShown) {
        if (isShown) {
            FrameSetMouseFlags(frame, MOUSE_FLAGS, 0);
        } else {
            Close(CHILD_INFO);
            FrameSetMouseFlags(frame, 0, MOUSE_FLAGS);
        }
    }
    void OnExploredChanged() { m_view->RefreshExplored(); }
    void OnFrontierChanged() { m_view->RebuildFrontier(); }
    void InvalidateTags() { m_taggedPart = {}; }
    void OnQuestChanged() {
        if (m_quest.Update())
            SetQuestMarker();
    }

private:
    enum class State { Dragging, Detail, Overview, ZoomingIn, ZoomingOut };
    enum : u32 {
        CHILD_CLOSE, CHILD_LEAVE_HALL, CHILD_MISSION_BUTTON, CHILD_PLAYER = 4, CHILD_INFO, CHILD_MISSION_MAP,
        CHILD_TITLE,
        CHILD_TAG,                                // for each location: CHILD_TAG + its map
    };
    enum : u32 { TIMER_CLOSE, TIMER_HOLD };
    static constexpr u32 MOUSE_FLAGS = FRAME_MOUSE_DEFAULT | FRAME_MOUSE_RIGHT;
    enum Priority : s32 { ABOVE_TAGS = 1, ABOVE_MAP = 2 };

    void CreateView() {
        constexpr bool hasClouds = true;
        m_view.emplace(m_world, hasClouds);
        constexpr f32 maxSizeWithoutOverview = 2048;            // a smaller continent can't be zoomed out
        const Vec2 size = m_view->limits.GetSize();
        m_hasOverview = std::max(size.x, size.y) > maxSizeWithoutOverview;
        if (!MsCliIsObserving()) {
            m_view->mission = MapGetContinentRect();
            m_view->showsTrail = MapShowsTrail();
        }
    }
    void StartAtPlayer() {
        m_view->player = GetPlayerPosition();
        m_requestedCentre = m_view->player.value_or(MapRectCentre(m_view->limits));
        m_centre.Set(m_requestedCentre);
    }

    void CreateChildren() {
        enum : u32 { TEXT_CLOSE = 40, TEXT_LEAVE_HALL = 512, TEXT_MISSION_MAP = 699 };
        const MapRecord& map = MapGetCurrentRecord();
        const HFrame playerMarker = FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_PLAYER, UiCtlInstance<CPlayerMarker>);
        FrameSetPriority(playerMarker, ABOVE_TAGS);
        HFrame title = AddText(CHILD_TITLE, GetTitleText(map), CTL_TEXT_CENTRE);
        FrameAddProc(title, UiCtlTipProc);
        FrameSetFont(title, UI_FONT_HEADING);
        AddButton(CHILD_CLOSE, TEXT_CLOSE, CTL_BTN_CANCEL);
        if (map.kind == MAP_KIND_GUILD_HALL)
            AddButton(CHILD_LEAVE_HALL, TEXT_LEAVE_HALL);
        if (IsBelowContinent() && MapHasIcon(map))
            AddButton(CHILD_MISSION_BUTTON, TEXT_MISSION_MAP);
        for (u32 id : {CHILD_TITLE, CHILD_CLOSE, CHILD_LEAVE_HALL, CHILD_MISSION_BUTTON})
            if (Child(id))
                FrameSetPriority(Child(id), ABOVE_MAP);
    }
    // Says where the player is, and how to use the map.
    static const char16_t* GetTitleText(const MapRecord& map) {
        enum : u32 { TEXT_NEW_LINE = 2, TEXT_YOU_ARE_IN = 688, TEXT_OBSERVING = 689, TEXT_HOW_TO = 698 };
        const bool isKnown = !MsCliIsObserving() && map.name != TextIdNone;
        const char16_t* text = TextEncodeId(TEXT_OBSERVING);
        if (isKnown)
            text = TextEncodeIdArgs(TEXT_YOU_ARE_IN, {{TextEncoded1, TextEncodeId(map.name)}});
        text = TextAppendId(text, TEXT_NEW_LINE);
        return TextAppendId(text, TEXT_HOW_TO);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 margin = 4, buttonWidth = 120;
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT | MARGINS_BOTTOM, margin);
        const FrameRect whole = placer.remaining;
        placer.Place(Child(CHILD_MISSION_BUTTON), MARGINS_LEFT | MARGINS_BOTTOM, {MARGINS_WIDTH_MIN, buttonWidth});
        placer.PlaceButtons({Child(CHILD_CLOSE), Child(CHILD_LEAVE_HALL)}, buttonWidth);
        // If there is enough space between the buttons, the title is in the same row. Otherwise, it is above them.
        const f32 buttonCount = Child(CHILD_LEAVE_HALL) ? 2 : 1;
        const f32 buttonsWidth = buttonCount * (buttonWidth + 2 * margin);
        const f32 titleWidth = FrameGetDesiredSize(Child(CHILD_TITLE), whole.Size()).width;
        const bool titleFitsBetween = titleWidth <= whole.Width() - 2 * buttonsWidth;
        if (titleFitsBetween)
            placer.remaining = whole;
        placer.Place(Child(CHILD_TITLE), MARGINS_BOTTOM | MARGINS_CENTRE);
        PlaceTags();
    }

    void OnButton(u32 id) {
        switch (id) {
        case CHILD_CLOSE: FrameNotifyParent(frame, MAP_WORLD_NOTIFY_CLOSE); break;
        case CHILD_LEAVE_HALL: NotifyWindows(UI_MSG_TRAVEL_OTHER); break;       // to the last outpost
        case CHILD_MISSION_BUTTON: ToggleMissionMap(); break;
        }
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

    // Enters a state, and shows or hides the children accordingly.
    void EnterState(State state) {
        m_state = state;
        m_isPressed = false;
        m_progress = 0;
        FrameKillTimer(frame, TIMER_HOLD);
        if (state != State::Detail)
            Close(CHILD_INFO);
        // While zooming, Zoom() changes these values instead.
        const bool isAtRest = state == State::Detail || state == State::Overview;
        if (isAtRest) {
            const bool isZoomedIn = state == State::Detail;
            m_detail = isZoomedIn ? 1 : 0;
            m_playerOpacity = m_detail;
            m_tagOpacity = 1;
            m_tagsAreSmall = !isZoomedIn;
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
        // `zoom` goes from 0 when zoomed out to 1 when zoomed in. m_detail follows it, but eases in and out.
        const f32 zoom = isZoomingIn ? m_progress : 1 - m_progress;
        m_detail = zoom * zoom * (3 - 2 * zoom);
        // Small tags are visible below 0.4, and large ones above 0.8, like the player's marker.
        constexpr f32 smallTagsEnd = 0.4f, sizeChange = 0.6f, largeTagsBegin = 0.8f, largeTagsFade = 0.2f;
        m_tagsAreSmall = zoom < sizeChange;
        m_playerOpacity = std::max((zoom - largeTagsBegin) / largeTagsFade, 0.f);
        m_tagOpacity = std::max(1 - zoom / smallTagsEnd, m_playerOpacity);
    }

    // Returns true if the current map is drawn below the continent instead of on it, as caves are.
    bool IsBelowContinent() const { return f32(m_view->mission.top) > m_view->limits.bottom; }

    // Returns the position of the player's character on the continent. If the current map is drawn outside the
    // continent, this is the position of the map's icon.
    std::optional<Vec2> GetPlayerPosition() const {
        if (MsCliIsObserving() || MsCliGetMapId() == MAP_NONE)
            return {};
        Vec2 position;
        if (IsBelowContinent()) {
            position = MapWorldAnchor(MsCliGetMapId());
        } else {
            const u32 agent = CharCliGetOwnAgentId();
            if (!AgentViewGetKind(agent))
                return {};
            const Vec3 agentPosition = AgentViewGetPosition(agent);
            position = MapWorldToContinent(m_view->mission, {agentPosition.x, agentPosition.y});
        }
        const bool isKnown = position.x && position.y;
        return isKnown ? std::optional(position) : std::nullopt;
    }

    // The player's arrow moves with the continent. The window with the current map has an arrow of its own.
    void PlacePlayerMarker() const {
        constexpr f32 markerSize = 32;
        const HFrame marker = Child(CHILD_PLAYER);
        const bool hasPosition = m_view->player && !MapRectIsEmpty(m_view->mission);
        FrameShow(marker, hasPosition && !IsShown(CHILD_MISSION_MAP));
        FrameSetAlpha(marker, m_playerOpacity);
        if (m_view->player)
            FrameSetRect(marker, GetViewport().ToFrame(*m_view->player) - Vec2{markerSize, markerSize} * 0.5f,
                         {markerSize, markerSize});
    }

    // If it is open, the window with the current map moves with the continent, too.
    void PlaceMissionMap() const {
        const HFrame missionMap = Child(CHILD_MISSION_MAP);
        if (!missionMap)
            return;
        const MapViewport viewport = GetViewport();
        const FramePoint icon = viewport.ToFrame(MapWorldAnchor(MsCliGetMapId()));
        const Rect rect = GetMissionMapRect();
        FrameSendMessage(missionMap, MAP_WINDOW_SET_ANCHOR, &icon);
        FrameSetRect(missionMap, viewport.ToFrame({rect.left, rect.bottom}), {rect.GetSize().x, rect.GetSize().y});
    }

    // The mission map is next to its icon, towards the centre of the continent.
    Rect GetMissionMapRect() const {
        const Vec2 size = MapGetRect().GetSize() * (1 / MAP_UNITS_PER_PIXEL);
        const Vec2 icon = MapWorldAnchor(MsCliGetMapId());
        const Vec2 centre = MapRectCentre(m_view->limits);
        return Rect::FromPosSize({PlaceTowards(centre.x, icon.x, size.x), PlaceTowards(centre.y, icon.y, size.y)},
                                 size);
    }
    // Returns where a window of this size begins on the x or y axis. The window is beside the icon, on the side that
    // faces the centre.
    static f32 PlaceTowards(f32 centre, f32 icon, f32 windowSize) {
        return icon >= centre ? icon - windowSize - ICON_GAP : icon + ICON_GAP;
    }

    // Opens or closes the window with the current map, which is next to its icon. Scrolls there if it isn't visible.
    void ToggleMissionMap() {
        const bool isOpening = !Child(CHILD_MISSION_MAP);
        PrSetFlag(PrFlagShowsMissionMap, isOpening);
        if (!isOpening)
            return Close(CHILD_MISSION_MAP);
        HFrame window = FrameCreate(frame, MAP_WINDOW_EMBEDDED, CHILD_MISSION_MAP, MapWindowProc);
        FrameAddProc(window, UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_NO_ESCAPE | UI_DIALOG_SILENT);
        FrameSetPriority(window, ABOVE_TAGS);
        const Vec2 centre = MapRectCentre(GetMissionMapRect());
        if (HasSize() && !GetViewport().visible.Contains(centre))
            MoveTo(centre, false);
    }

    void SetQuestMarker() {
        // The quest leads to this position on the current map: to its objective or, if that is on another map, to the
        // exit on the way there. A map that the player observes isn't on the continent, so it has no such position.
        std::optional<Vec2> position;
        if (m_quest.position && !MsCliIsObserving())
            position = MapWorldToContinent(m_view->mission, *m_quest.position);
        const bool isOnThisMap = m_quest.map == MAP_NONE || m_quest.map == MsCliGetMapId();
        std::optional<Vec2> exit, objective;
        if (isOnThisMap) {
            objective = position;
        } else {
            exit = position;
            objective = MapGetMissionAnchor(m_view->mission, m_quest.map);
        }
        m_view->SetQuestMarker(exit, objective);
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
        // Characters who can't travel to any outpost can't travel to the PvP lobby either. On the lobby's continent,
        // they only see their guild hall.
        const bool isPvpCharacter = CharCliIsOwnFlag800();
        const bool showsOnlyHall = m_world == lobbyWorld && !isPvpCharacter && !hasOutposts;
        return !showsOnlyHall;
    }

    // Creates the tags of the locations in the visible part of the map, updates them, and removes the others.
    void UpdateTags() {
        constexpr Vec2 maxTagSize = {400, 200};   // part of a tag may be visible if its location isn't
        const MapViewport viewport = GetViewport();
        const Vec2 margin = maxTagSize * viewport.Scale();
        const Rect taggedRect = MapRectAround(MapRectCentre(viewport.visible), viewport.visible.GetSize() + margin);
        const bool hasOutposts = !MapGetOutpostList(m_world).empty();
        for (u32 map : MapGetWorldMaps(m_world)) {
            const bool isVisible = HasTag(map, hasOutposts) && taggedRect.Contains(MapWorldAnchor(map));
            if (isVisible)
                ShowTag(map);
            else
                FrameDestroy(Child(CHILD_TAG + map));           // accepts tags that don't exist
        }
    }
    void ShowTag(u32 map) {
        HFrame tag = Child(CHILD_TAG + map);
        if (!tag)
            tag = FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_TAG + map, LocationTagProc, map);
        FrameSendMessage(tag, LOCATION_TAG_SET_OVERVIEW, m_tagsAreSmall);
        FrameEnable(tag, m_state == State::Detail || m_state == State::Overview);
        FrameSetAlpha(tag, m_tagOpacity);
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
            const FramePoint centre = viewport.ToFrame(MapWorldAnchor(id - CHILD_TAG));
            FrameSetRect(child, centre - Vec2{size.width, size.height} * 0.5f, size);
        });
    }

    // A click on a tag shows information about the location, and a double click travels there. A port has several
    // destinations, so the player has to choose one.
    void OnTagNotify(u32 map, u32 code) {
        const bool isClick = code >= FRAME_NOTIFY_USER;       // tags have no other notifications of their own
        if (!isClick || !MapGetLocationState(map).canTravel)
            return;
        const bool isPort = ConstMissionGet(map).flags & MAP_PORT;
        if (code != LOCATION_TAG_NOTIFY_DOUBLE_CLICK || isPort)
            return ShowInfo(map);
        UiLocation destination = {map};
        UiApiGetDistrict(map, &destination.region, &destination.language);
        Travel(destination);
    }
    // The information is beside the location's icon, towards the centre of the window.
    void ShowInfo(u32 map) {
        Close(CHILD_INFO);
        const FramePoint icon = GetViewport().ToFrame(MapWorldAnchor(map));
        const MapInfoLocation location = {map, icon};
        HFrame info = FrameCreate(frame, 0, CHILD_INFO, MapInfoProc, &location);
        const FrameSize size = FrameGetDesiredSize(info, m_size);
        FrameSetRect(info, GetInfoPosition(icon, size), size);
    }
    FramePoint GetInfoPosition(FramePoint icon, FrameSize size) const {
        FramePoint lowerLeft = {icon.x + ICON_GAP, icon.y + ICON_GAP};
        if (icon.x >= m_size.width / 2)
            lowerLeft.x = icon.x - ICON_GAP - size.width;
        if (icon.y >= m_size.height / 2)
            lowerLeft.y = icon.y - ICON_GAP - size.height;
        return lowerLeft;
    }

    void Travel(UiLocation destination) {
        constexpr f32 closeSeconds = 0.5f;
        destination.map = MapFollowRedirect(destination.map);
        Close(CHILD_INFO);
        FrameSetTimer(frame, TIMER_CLOSE, closeSeconds);
        const GuildKey hall = GuCliGetOwnHallLocation();
        if (ConstMissionGet(destination.map).kind == MAP_KIND_GUILD_HALL)
            NotifyWindows(UI_MSG_TRAVEL_GUILD_HALL, hall);
        else
            NotifyWindows(UI_MSG_TRAVEL_MAP, destination);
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

intptr_t MapWorldProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CMapWorld>(msg, a, b); }
