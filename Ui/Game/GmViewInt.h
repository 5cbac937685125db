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

// What the modules of the game view share. All of it needs the view to exist.

// Of the map's record
constexpr u32 GM_SOUND_REVIVAL = 265626;        // also when a map is left
bool GmViewIsStoryMap();                        // the character plays somebody else there, with what that one has

enum GmHideReason : u8 { GM_HIDE_OWN = 0x1, GM_HIDE_CINEMATIC = 0x2, GM_HIDE_WORLD_MAP = 0x4, GM_HIDE_PLAYER = 0x8 };
enum GmViewTimer : u32 { GM_TIMER_ERROR, GM_TIMER_WORLD_MAP };

struct GmViewState {
    HFrame frame = 0;
    FrameSize size;
    CameraView camera;                          // the map's own until there is something to look at
    std::array<u8, GM_CHILD_MORE_PARTIES> hidden = {};      // GmHideReason, by child

    bool awaitsCinematic = false;               // the one of the arrival
    bool titleAwaitsCinematic = false, titleAwaitsGuild = false;
    bool hidesLabels = false;                   // those of the agents, for a cinematic
    bool hasOfferedIntro = false;
    enum class WorldMap { Closed, Opening, Open } worldMap = WorldMap::Closed;

    Vec2 pointer;                               // -1 to 1
    bool hasPointerMoved = false, isDraggedOver = false;    // the first: since the light last followed it
    u32  labelUnderPointer = 0;                 // its agent
    u32  clickedAgent = 0;                      // the last click's; 0: on the ground, or one that only selects
    u32  pointerFile = 0;                       // of its image; 0: the usual one
    u32  framesDrawn = 0;
    bool suppressesActions = false;             // these three while their keys are held
    bool flipsOthersNames = false, flipsTargetNames = false;
    f32  attackOrders = 0;                      // of late: one fades each second

    ScreenEffectMsg screenEffect = {};          // the server's last

    u32 talkingTo = 0;
    std::optional<u32> tradeEnded;              // TimeGetMs
    UpgradeRequest upgrade = {};                // the last one that was begun
    u32 upgradeResult = 0;
    TPendingChange<bool> upgradeBegun{[] {}};    // until the server shows what comes of it, or doesn't

    bool examines = false, logsSkills = false, flipsSkillTexts = false;     // for developers
};
extern GmViewState g_view;

// The game events that a module answers
struct GmViewHandler {
    u32 event;
    void (*handle)(FrameArg a, FrameArg b);
};
extern const std::span<const GmViewHandler> GmViewWindowHandlers, GmViewWorldHandlers, GmViewNoticeHandlers,
    GmViewInputHandlers, GmViewItemHandlers, GmViewDevHandlers;

// Children
inline HFrame GmViewChildFrame(u32 child) { return FrameGetChild(g_view.frame, child); }
HFrame GmViewCreateChild(u32 child, u32 style, FrameProc procedure, FrameArg param = {},
                         const char16_t* name = nullptr);
HFrame GmViewReplaceChild(u32 child, u32 style, FrameProc procedure, FrameArg param = {},
                          const char16_t* name = nullptr);
void   GmViewDestroyChildren(u32 child);        // all with that id
intptr_t GmViewTell(u32 child, u32 message, FrameArg a = {}, FrameArg b = {});      // 0 when it isn't there
void GmViewAsk(u32 child, const char16_t* question, u32 style = 0);    // with "Yes" and "No"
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
void GmViewLabelWindows();                      // with their keys
void GmViewCloseWindows();                      // all that can be
void GmViewCloseNpcWindows();
void GmViewArrangeBags();                       // and what stands beside them
bool GmViewToggleByCommand(u32 command);        // false: no window has that key
void GmViewRunMenuCommand(u32 command);
void GmViewToggleWorldMap();
void GmViewOnWorldMapOpened();
intptr_t GmViewOnWindowNotify(const FrameNotify& notify);

// GmViewWorld.cpp
void GmViewApplyPrefs();
void GmViewShowNames();
void GmViewCreatePlates();
void GmViewShowTitle();                         // unless it still waits for something
void GmViewOfferIntro();
void GmViewSetScreenEffect(u32 preset, f32 intensity);
constexpr u32 GM_SCREEN_EFFECTS = 9;

// GmViewNotices.cpp
void GmViewGreet();                             // what the player should know when a map begins
void GmViewFadeError();
void GmViewNoteMet(u32 player, u32 friendType);

// GmViewInput.cpp
bool GmViewOnMouse(u32 message, FrameArg a);    // false: it is no message of the mouse
void GmViewUpdateHover();
void GmViewActOn(u32 agent, u32 selectKind, bool onlyMoves = false);

// GmViewKeys.cpp
void GmViewRegisterKeys();
void GmViewOnKeyDown(const FrameKeyMsg& key);
void GmViewOnKeyUp(u32 command);

// GmViewItems.cpp
s32  GmViewAnswerItemDrag(const FrameDragMsg& drag);        // GmDropAnswer
void GmViewDropOnGround(const FrameDragMsg& drag);
void GmViewUpdateTradeButton();
bool GmViewOnItemNotify(const FrameNotify& notify);         // false: not from one of its children

// GmViewDev.cpp
void GmViewRegisterDevKeys();
bool GmViewOnDevKeyDown(const FrameKeyMsg& key);
void GmViewOnDevKeyUp(u32 code);
void GmViewExamine();
