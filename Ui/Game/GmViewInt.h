#pragma once
#include "Engine/Frame/FrInput.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/CiCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PendingChange.h"
#include "Ui/Game/GmView.h"

#include <array>
#include <map>
#include <optional>
#include <vector>

// Shared by the modules of the game view. All of it requires that the view exists.

constexpr u32 GM_SOUND_REVIVAL = 265626;        // also played when the player leaves a map
bool GmViewIsStoryMap();                        // the player controls another character there, with its equipment

enum GmHideReason : u8 {
    GM_HIDE_INACTIVE = 0x1,                     // not in use at the moment
    GM_HIDE_CINEMATIC = 0x2, GM_HIDE_WORLD_MAP = 0x4,
    GM_HIDE_PLAYER = 0x8,                       // the player has turned it off
};
enum GmViewTimer : u32 { GM_TIMER_ERROR, GM_TIMER_WORLD_MAP };

struct GmViewState {
    HFrame frame = 0;
    FrameSize size;
    CameraView camera;                          // the map's default view until there is something to look at
    std::array<u8, GM_CHILD_MORE_PARTIES> hidden = {};      // GmHideReason, by child

    bool awaitsCinematic = false;               // the cinematic for the player's arrival hasn't begun yet
    bool titleAwaitsCinematic = false;
    bool hidesLabels = false;                   // hides the names of agents, for a cinematic
    bool hasOfferedIntro = false;
    enum class WorldMap { Closed, Opening, Open } worldMap = WorldMap::Closed;

    Vec2 pointer;                               // -1 to 1
    bool hasPointerMoved = false, isDraggedOver = false;    // hasPointerMoved: since the highlight last followed it
    u32  labelUnderPointer = 0;                 // the agent of the name label
    u32  clickedAgent = 0;                      // by the last click; 0: on the ground, or only selected
    u32  cursorFile = 0;                        // image of the cursor; 0: the normal one
    u32  framesDrawn = 0;
    bool suppressesActions = false;             // these three are true while their keys are held
    bool flipsOthersNames = false, flipsTargetNames = false;
    f32  attackOrders = 0;                      // recent attack orders; decreases by 1 per second

    ScreenEffectMsg screenEffect = {};          // the last one from the server

    u32 talkingAgent = 0;                       // agent that has offered a talk or a service
    std::optional<u32> tradeEndMs;              // time from TimeGetMs
    UpgradeRequest upgrade = {};                // the last requested one
    u32 upgradeResult = 0;                      // the server's copy of the target, with the upgrade
    TPendingChange<bool> pendingUpgrade{[] {}};    // until the server shows the result or refuses

    bool examines = false, logsSkills = false, flipsSkillTexts = false;     // for developers
};
extern GmViewState g_view;

// An event that a module of the view handles, and its handler: a lambda without captures that takes the event's data,
// or nothing. Such a lambda can be created again from its type, so only the type is needed.
struct GmViewHandler {
    template <typename Data, typename Handler>
    constexpr GmViewHandler(FrameEvent<Data> event, Handler) : event(event), handle(Handle<Data, Handler>) {}

    u32 event;
    void (*handle)(FrameArg a);

private:
    template <typename Data, typename Handler>
    static void Handle(FrameArg a) {
        if constexpr (std::is_invocable_v<Handler>)
            Handler()();
        else
            Handler()(FrameEvent<Data>::Read(a));
    }
};
extern const std::span<const GmViewHandler> GmViewWindowHandlers, GmViewWorldHandlers, GmViewNoticeHandlers,
    GmViewInputHandlers, GmViewItemHandlers, GmViewDevHandlers;

// Children
inline HFrame GmViewChildFrame(u32 child) { return FrameGetChild(g_view.frame, child); }
HFrame GmViewCreateChild(u32 child, u32 style, FrameProc procedure, FrameArg param = {},
                         const char16_t* name = nullptr);
HFrame GmViewReplaceChild(u32 child, u32 style, FrameProc procedure, FrameArg param = {},
                          const char16_t* name = nullptr);
void   GmViewDestroyChildren(u32 child);        // all children with this id
// Returns 0 if there is no such child.
intptr_t GmViewSendToChild(u32 child, u32 message, FrameArg a = {}, FrameArg b = {});
void GmViewAsk(u32 child, const char16_t* question, u32 style = 0);                 // with buttons for "Yes" and "No"
void   GmViewSetHidden(u32 child, GmHideReason reason, bool hide);
void   GmViewHideGroup(GmHideReason reason, bool hide);                             // for a cinematic or the world map
void   GmViewApplyPlacement(HFrame window, u32 placement, u32 dialogFlags);

// GmViewHud.cpp
void GmViewCreateHud();
void GmViewPlaceHud(std::optional<u32> onlyPlacement = {});
void GmViewCreateMenuIcons();
std::span<const GmHudRow> GmViewGetHudRows();

// GmViewWindows.cpp
void GmViewReopenWindows();
void GmViewUpdateHotkeyTexts();                 // in the titles of the open windows
void GmViewCloseWindows();                      // except the trade window
void GmViewCloseNpcWindows();
void GmViewArrangeBags();                       // and the windows next to them
bool GmViewToggleByCommand(u32 command);        // false: the command doesn't belong to a window
void GmViewRunMenuCommand(u32 command);
void GmViewToggleWorldMap();
void GmViewOnWorldMapOpened();
intptr_t GmViewOnWindowNotify(const FrameNotify& notify);

// GmViewWorld.cpp
void GmViewApplyPrefs();
void GmViewShowNames();
void GmViewCreatePlates();
void GmViewOfferIntro();
void GmViewSetScreenEffect(u32 preset, f32 intensity);
constexpr u32 GM_SCREEN_EFFECT_COUNT = 9;

// GmViewNotices.cpp
void GmViewPostNotices();                       // posts what is new when the player arrives in a map
void GmViewFadeError();
void GmViewAddRecentContact(u32 player, u32 friendType);    // adds the player to the list of recent contacts

// GmViewInput.cpp
bool GmViewOnMouse(u32 message, FrameArg a);    // false: not a mouse message
void GmViewUpdateHover();
void GmViewActOn(u32 agent, u32 selectKind, bool onlyMoves = false);

// GmViewKeys.cpp
void GmViewRegisterKeys();
void GmViewOnKeyDown(const FrameKeyMsg& key);
void GmViewOnKeyUp(u32 command);

// GmViewItems.cpp
s32  GmViewGetItemDropAnswer(const FrameDragMsg& drag);     // returns a GmDropAnswer
void GmViewDropOnGround(const FrameDragMsg& drag);
void GmViewUpdateTradeButton();
bool GmViewOnItemNotify(const FrameNotify& notify);         // false: the other modules handle it, too

// GmViewDev.cpp
void GmViewRegisterDevKeys();
bool GmViewOnDevKeyDown(const FrameKeyMsg& key);
void GmViewOnDevKeyUp(u32 code);
void GmViewExamine();
