#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/GmApi.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmCoreAction.h"
#include "Ui/Game/GmViewArt.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/GmWalk.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"

// Mouse input in the world, and the actions that follow when an agent is selected.

namespace {

constexpr u32 LEFT = 1 << EvtButtonLeft, MIDDLE = 1 << EvtButtonMiddle, RIGHT = 1 << EvtButtonRight;

bool IsWorldCovered() { return g_view.worldMap == GmViewState::WorldMap::Open || CiCliIsCinematicRunning(); }

// Dead enemies are ignored, so that the player can click on what is under them.
u32 Pick(u32 kinds) {
    constexpr u32 noDeadEnemies = AV_NO_DEAD_ALLIES << 2;
    return AgentViewPick(kinds | noDeadEnemies | AV_DEAD_LAST | (MsCliIsObserving() ? 0 : u32(AV_NO_FOCUS)),
                         g_view.pointer);
}
u32 PickAnything() { return Pick(AV_KIND_CHARACTER | AV_KIND_GADGET | AV_KIND_ITEM); }

// Returns true if a single click is enough to act on the agent. Other agents need a double click.
bool ActsOnSingleClick(u32 agent) {
    if (!PrGetFlag(PrFlagClickActs))
        return false;
    if (AgentViewGetKind(agent) != AV_KIND_CHARACTER)
        return true;
    const u32 relation = AgentViewGetAllegiance(agent);
    return relation == CHAR_RELATION_ENEMY || relation == CHAR_RELATION_RESIDENT;
}

// Requests that the camera follows an agent, if the player may do that. `player` is 0 if the agent isn't a player.
void FollowWithCamera(u32 agent, u32 player) {
    if (player && GmApiCanFollowPlayer(player))
        CharCliObservePlayer(player);
    else if (GmApiCanFollowAgent(agent))
        CharCliSendRequest72(agent);
}

// Performs an agent's default action after a click. `previousAgent` is the agent of the previous click, or 0.
void ActOnClick(u32 kind, u32 agent, u32 previousAgent) {
    const bool isSecondClick = kind == SELECT_REQUEST_DOUBLE_CLICK && previousAgent;
    const bool wasFirstOnOtherAgent = isSecondClick && previousAgent != agent;
    if (wasFirstOnOtherAgent)
        return GmViewActOn(agent, SELECT_REQUEST_CLICK);
    // If a single click is enough, the first one has performed the action already. Performing it twice could, for
    // example, switch a lever back.
    const bool hasActed = isSecondClick && ActsOnSingleClick(agent);
    if (!hasActed)
        GmViewActOn(agent, kind);
}

// Selects an agent, follows it with the camera if the player may do that, and performs its default action. `kind` is a
// SelectRequestKind, SELECT_REQUEST_ONLY or both. `player` is 0 if the agent isn't a player.
void Select(u32 kind, u32 agent, u32 player) {
    const bool onlySelects = kind & SELECT_REQUEST_ONLY;
    const bool isAnyClick = kind & SELECT_REQUEST_CLICK;            // a double click includes this bit
    if (SelectIsSelectable(agent))
        AgentViewSelect(agent);
    if (!g_view.suppressesActions)
        FollowWithCamera(agent, player);
    const u32 previousAgent = isAnyClick ? g_view.clickedAgent : 0;
    if (isAnyClick) {
        GmCamMarkInteract();
        // A request that only selects doesn't count as the first click of a double click.
        g_view.clickedAgent = onlySelects ? 0 : agent;
    }
    if (!onlySelects)
        ActOnClick(kind, agent, previousAgent);
}

// Shows a hint to beginners who click on an enemy repeatedly, although once is enough.
void CountAttackOrder() {
    constexpr u32 beginnersRegions[] = {7, 11};
    constexpr u32 hintKey = 0x10000000, hintText = 2243, shownMs = 15'000, noControl = 18;
    constexpr f32 tooMany = 5;                  // in a short time: the number decreases by 1 per second
    const MapRecord& map = ConstMissionGet(MsCliGetMapId());
    const bool isForBeginners = std::ranges::count(beginnersRegions, map.region) && !(map.flags & MAP_PVP);
    if (!isForBeginners)
        return;
    ++g_view.attackOrders;
    if (g_view.attackOrders < tooMany)
        return;
    g_view.attackOrders = 0;
    const HintMsg hint = {hintKey, TextEncodeId(hintText), 0, shownMs, noControl};
    NotifyWindows(UI_MSG_HINT, hint);
}

// A click selects what is under the pointer or, on the ground, moves the character there.
void OnWorldClick(const FrameMouseMsg& mouse) {
    constexpr u32 mapWithoutWalking = 467;
    GmViewCloseNpcWindows();
    FrameSetFocus(0);
    // Developers can make the camera follow any character.
    if (mouse.modifiers == (EvtModAlt | EvtModControl | EvtModShift) && MsCliHasMapFlag4()) {
        if (const u32 agent = AgentViewPick(AV_KIND_CHARACTER, g_view.pointer))
            GmCamSetFocusAgent(agent);
        return;
    }
    if (const u32 agent = PickAnything()) {
        const SelectRequestMsg request = {mouse.doubleClick ? SELECT_REQUEST_DOUBLE_CLICK : SELECT_REQUEST_CLICK,
                                          agent};
        NotifyWindows(UI_MSG_SELECT_REQUEST, request);
        return;
    }
    const bool canWalk = !MsCliIsObserving() && MsCliGetMapId() != mapWithoutWalking;
    if (!canWalk || g_view.suppressesActions || !PrGetFlag(PrFlagClickWalks))
        return;
    g_view.clickedAgent = 0;
    GmCamMarkClickMove();
    GmWalkClickTo(g_view.pointer);
}

void OnButtonDown(const FrameMouseMsg& mouse) {
    if (IsWorldCovered())
        return;
    // Do this before handling the click: it resumes keyboard movement, which a click on an enemy then suspends again.
    GmWalkButtons(mouse.held, true);
    const bool hasPosition = std::isfinite(mouse.x + mouse.y);      // false while the view has no size
    const bool isOnlyLeft = mouse.held == LEFT;
    const bool areBothCameraButtonsHeld = (mouse.held & MIDDLE) && (mouse.held & RIGHT);
    if (isOnlyLeft && hasPosition) {
        g_view.pointer = mouse.Point();
        OnWorldClick(mouse);
    } else if (mouse.button == EvtButtonLeft) {             // another button is also held, or there is no position
        GmViewCloseNpcWindows();
        GmWalkBothButtons();
    } else if (!areBothCameraButtonsHeld) {                 // otherwise, the camera is turning already
        GmCamSetRequest(GM_CAM_DRAGGED, true);
        FrameCaptureMouseButton(mouse.button);
    }
}

void OnButtonUp(const FrameMouseMsg& mouse) {
    if (mouse.button == EvtButtonLeft)
        GmWalkLeftUp();
    else
        GmCamSetRequest(GM_CAM_DRAGGED, false);
    GmWalkButtons(mouse.held, false);
}

void MovePointer(Vec2 position, bool isDrag) {
    if (!std::isfinite(position.x + position.y))
        return;
    g_view.hasPointerMoved |= std::exchange(g_view.pointer, position) != position;
    g_view.isDraggedOver = isDrag;
}

// Returns true if the pointer is over the world, to which the names of agents belong, and not over a window.
bool IsPointerOverWorld() {
    const HFrame target = FrameGetUnderPointer();
    if (!target)
        return false;
    const u32 mouseFlags = FrameSetMouseFlags(target, 0, 0);        // only reads them
    return mouseFlags & FRAME_MOUSE_WORLD;
}

// Returns a GmDropAnswer. Objects that are dropped on a window aren't meant for the world behind it, even if the window
// doesn't accept them.
s32 GetDropAnswer(const FrameDragMsg& drag, bool isOverWorld) {
    constexpr u32 takesItems = 0x4;             // a flag of AgentViewGadgetGetType
    switch (drag.kind) {
    case GM_DRAG_COMPASS_FLAG: return isOverWorld ? GM_DROP_PLACE_FLAG : GM_DROP_REFUSE;
    case GM_DRAG_CART_ITEM: return GM_DROP_REMOVE;
    case GM_DRAG_MENU_COMMAND: return GM_DROP_MENU;
    case GM_DRAG_MENU_ICON: return GM_DROP_ICON;
    case GM_DRAG_SKILL: {
        const bool isFromBar = static_cast<const GmSkillDrag*>(drag.payload)->slot != SKILL_FROM_LIST;
        return isFromBar && MsCliGetInstanceType() == MS_OUTPOST ? GM_DROP_REMOVE : GM_DROP_REFUSE;
    }
    case GM_DRAG_USE: {
        const bool canUse = isOverWorld && AgentViewGadgetGetType(AgentViewGetHighlightTarget()) & takesItems;
        return canUse ? GM_DROP_USE : GM_DROP_REFUSE;
    }
    default: return isOverWorld ? GmViewGetItemDropAnswer(drag) : GM_DROP_REFUSE;
    }
}

// Called while something is dragged over the view, and when it is dropped. Returns a GmDropAnswer.
s32 UpdateDrag(const FrameDragMsg& drag) {
    const bool isOverWorld = IsPointerOverWorld();
    if (drag.kind == GM_DRAG_USE)
        MovePointer({drag.x, drag.y}, isOverWorld);     // so that the agent under the pointer is highlighted
    return GetDropAnswer(drag, isOverWorld);
}

void OnDrop(const FrameDragMsg& drag) {
    const Vec2 point = {drag.x, drag.y};
    const s32 answer = UpdateDrag(drag);
    if (drag.accept)
        *drag.accept = answer;
    if (answer == GM_DROP_PLACE_FLAG)
        GmViewSendToChild(GM_CHILD_COMPASS, COMPASS_MSG_PLACE_AT_SCREEN_POINT, &point);
    else if (answer == GM_DROP_USE)
        CharCliSendAgentRequest88(AgentViewGetHighlightTarget(), GmItemGetDragged(drag));    // uses the item on it
    else if (answer == GM_DROP_REMOVE)
        GmViewDropOnGround(drag);
}

// Returns the agent under the pointer, or 0.
u32 PickHoveredAgent() {
    if (CiCliIsCinematicRunning())
        return 0;
    if (g_view.isDraggedOver)
        return Pick(AV_KIND_GADGET);
    if (FrameIsMouseOver(g_view.frame))
        return PickAnything();
    return Pick(0);                             // hides the name of the last agent
}

// Highlights an agent once the pointer has moved, unless a button is held to turn the camera.
void HighlightHoveredAgent(u32 agent) {
    const bool isHeld =
        EvtIsButtonDown(EvtButtonLeft) || EvtIsButtonDown(EvtButtonMiddle) || EvtIsButtonDown(EvtButtonRight);
    const bool canHighlight = !g_view.labelUnderPointer && (!isHeld || g_view.isDraggedOver);
    if (canHighlight && std::exchange(g_view.hasPointerMoved, false))
        AgentViewSetHighlightTarget(agent);
}

void UpdateCursor(u32 hoveredAgent) {
    const bool isEnemy = AgentViewGetAllegiance(hoveredAgent) == CHAR_RELATION_ENEMY;
    const u32 file = !hoveredAgent ? 0 : u32(isEnemy ? GM_FILE_POINTER_FOE : GM_FILE_POINTER_OTHER);
    if (std::exchange(g_view.cursorFile, file) == file)
        return;
    if (file)
        FrameSetCursorByName(g_view.frame, FileIdToName(file), {});
    else
        FrameClearCursor(g_view.frame);
}

constexpr GmViewHandler HANDLERS[] = {
    {UI_MSG_SELECT_REQUEST,
     [](const SelectRequestMsg& request) {
         const auto& [kind, agent] = request;
         Select(kind, agent, AgentViewGetPlayerNumber(agent));
     }},
    {UI_MSG_SELECT_PLAYER_REQUEST,
     [](const SelectRequestMsg& request) {
         const auto& [kind, player] = request;
         Select(kind, CharCliGetPlayerAgentId(player), player);
     }},
    {UI_MSG_LABEL_HOVERED,
     [](u32 agent) {
         g_view.labelUnderPointer = agent;
         if (agent)
             AgentViewSetHighlightTarget(agent);
     }},
    {UI_MSG_SELECTION_CHANGED,
     [](const SelectionMsg& selection) {
         GmViewUpdateTradeButton();
         if (!selection.targetChanged)
             return;
         g_view.hasPointerMoved = false;  // the pointer must not take the highlight back before it moves
         AgentViewSetHighlightTarget(selection.target);
         if (g_view.examines)
             GmViewExamine();
     }},
    {UI_MSG_MOVEMENT_CANCELLED,
     [] {
         if (AgentViewGetSelection() != g_view.talkingAgent)
             GmViewCloseNpcWindows();
         GmWalkSuspend();
     }},
    {UI_MSG_IS_SUPPRESS_KEY_HELD, [](bool& isHeld) { isHeld = g_view.suppressesActions; }},
};

}  // namespace

const std::span<const GmViewHandler> GmViewInputHandlers = HANDLERS;

bool GmViewOnMouse(u32 message, FrameArg a) {
    constexpr f32 wheelClick = 120;
    const auto* mouse = a.Ptr<const FrameMouseMsg>();
    switch (message) {
    case FRAME_MSG_MOUSE_DOWN: OnButtonDown(*mouse); break;
    case FRAME_MSG_MOUSE_UP: OnButtonUp(*mouse); break;
    case FRAME_MSG_MOUSE_RELATIVE: GmCamDrag(mouse->Point(), !(mouse->held & RIGHT)); break;
    case FRAME_MSG_MOUSE_MOVE:
        MovePointer(mouse->Point(), false);
        GmWalkMouseMove(g_view.pointer);
        break;
    case FRAME_MSG_MOUSE_OVER: g_view.hasPointerMoved = true; return false;     // the pointer may be over a window now
    case FRAME_MSG_MOUSE_WHEEL:
        if (!IsWorldCovered())
            GmCamZoom(f32(s32(mouse->button)) / wheelClick);    // for the wheel, `button` is its rotation
        break;
    case FRAME_MSG_DRAG_OVER: *a.Ref<const FrameDragMsg>().accept = UpdateDrag(a.Ref<const FrameDragMsg>()); break;
    case FRAME_MSG_DROP: OnDrop(a.Ref<const FrameDragMsg>()); break;
    default: return false;
    }
    return true;
}

// Picking is slow, so this only happens in every fourth frame.
void GmViewUpdateHover() {
    constexpr u32 framesPerUpdate = 4;
    if (++g_view.framesDrawn % framesPerUpdate)
        return;
    const u32 agent = PickHoveredAgent();
    HighlightHoveredAgent(agent);
    UpdateCursor(agent);
}

// Returns true if the player may act on the agent now. `isSingleClick` is false for a double click or a key.
static bool CanActOn(u32 agent, bool isSingleClick) {
    const u32 ownAgent = CharCliGetOwnAgentId();
    const bool isPlayerDead = AgentViewGetStateFlags(ownAgent) & AV_STATE_DEAD;
    if (g_view.suppressesActions || agent == ownAgent || isPlayerDead)
        return false;
    return !isSingleClick || ActsOnSingleClick(agent);
}

// Performs the default action on an agent, or only moves there. `selectKind` is the click that caused this, or 0 for a
// key.
void GmViewActOn(u32 agent, u32 selectKind, bool onlyMoves) {
    if (!AgentViewGetKind(agent) || MsCliIsObserving())
        return;
    const bool isSingleClick = selectKind == SELECT_REQUEST_CLICK;
    const bool isAnyClick = selectKind & SELECT_REQUEST_CLICK;      // a double click includes this bit
    // While GM_KEY_SHOW_TARGETS is held, a single click announces the target to the party, whatever else it does.
    if (isSingleClick && GmCommandIsHeld(GM_KEY_SHOW_TARGETS))
        GmCoreActionCall(agent);
    if (!CanActOn(agent, isSingleClick))
        return;
    const GmCoreAction action = onlyMoves ? GM_ACTION_MOVE_TO : GmCoreActionDefault(agent);
    if (action == GM_ACTION_NONE)
        return;
    if (isAnyClick)
        GmCamMarkClickMove();
    if (action == GM_ACTION_ATTACK)
        CountAttackOrder();
    const bool neverCalls = isSingleClick;      // it has announced the target above already
    GmCoreActionPerform(action, agent, neverCalls);
}
