#include "Ui/UiRoot.h"
#include "Base/Patcher/DnRequest.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/OsUrl.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Str.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Sound/Snd.h"
#include "Engine/Text/Text.h"
#include "Game/Client/MsCli.h"
#include "Host/HostWindow.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcGame.h"
#include "Net/Msg/MsgPerf.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Options/UiOptions.h"
#include "Ui/UiApi.h"
#include "Ui/UiChatKeeper.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiCtl.h"
#include "Ui/UiDevice.h"
#include "Ui/UiGame.h"
#include "Ui/UiLanguage.h"
#include "Ui/UiPage.h"
#include "Ui/UiPregame.h"
#include "Ui/UiReminder.h"
#include "Ui/UiScreen.h"
#include "Ui/UiSkin.h"

#include <cmath>

namespace {

constexpr u32 NOTIFY_CLICK = FRAME_NOTIFY_USER;
constexpr u32 KEY_HIDE_UI = EvtKeyA + 'H' - 'A', KEY_PERFORMANCE = EvtKeyF1 + 9;      // Ctrl+Shift+H, Shift+F10
constexpr f32 GRAPH_SECONDS = 1;

struct RootState {
    HFrame frame = 0;
    bool isUiHidden = false, isPerformanceShown = false, hasCaptionButtons = false;
    HandlePtr<HGrPerfGraph> traffic, ping;
    std::string pendingUrl;                       // the address that the open question is about
};
RootState s_root;

// The window

bool IsBorderless() {
    return GrDevGetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_BORDERLESS) != 0;
}

// Stores the window's position. A borderless window fills the screen, so the previous position is kept for later.
void OnWindowMoved(const EvtDispatchInfo&, const void*) {
    if (GrDevGetProfile(nullptr) != GR_PROFILE_WINDOWED || IsBorderless())
        return;
    PrSetInt(PrIntWindowPosX, s32(GrDevGetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_X)));
    PrSetInt(PrIntWindowPosY, s32(GrDevGetProfileSetting(nullptr, GR_PROFILE_WINDOWED, GR_SETTING_Y)));
}

// Without a title bar, the client draws the window's buttons itself.
bool NeedsCaptionButtons() { return GrDevGetProfile(nullptr) != GR_PROFILE_WINDOWED || IsBorderless(); }

void UpdateCaptionButtons(HFrame root) {
    s_root.hasCaptionButtons = NeedsCaptionButtons();
    for (u32 id : {UI_ROOT_EXIT, UI_ROOT_RESTORE, UI_ROOT_MINIMISE})
        if (HFrame button = FrameGetChild(root, id))
            FrameShow(button, s_root.hasCaptionButtons);
}

// Stores the window mode and the window's size. In full screen, stores the size of the screen instead, unless it only
// replaces the size that the player has chosen.
void StoreWindowMode() {
    const u32 profile = GrDevGetProfile(nullptr);
    const bool isWindowed = profile == GR_PROFILE_WINDOWED;
    PrSetFlag(PrFlagWindowed, isWindowed);
    PrSetFlag(PrFlagWindowedFullscreen, IsBorderless());
    if (isWindowed && IsBorderless())
        return;                                   // it has the size of the screen
    if (isWindowed) {
        PrSetInt(PrIntWindowSizeX, s32(GrDevGetProfileSetting(nullptr, profile, GR_SETTING_WIDTH)));
        PrSetInt(PrIntWindowSizeY, s32(GrDevGetProfileSetting(nullptr, profile, GR_SETTING_HEIGHT)));
        return;
    }
    const AdapterSize screenSize = UiGetScreenMode();
    if (!UiIsReplacedSize(screenSize)) {
        PrSetInt(PrIntScreenSizeX, s32(screenSize.width));
        PrSetInt(PrIntScreenSizeY, s32(screenSize.height));
    }
}

void OnWindowModeChanged(HFrame root) {
    UpdateCaptionButtons(root);
    StoreWindowMode();
}

void RestoreWindow() {
    if (GrDevGetProfile(nullptr) == GR_PROFILE_WINDOWED)
        UiSetBorderless(false);
    else
        GrDevSetProfile(nullptr, GR_PROFILE_WINDOWED);
}

// In a small window or screen mode, the interface is always small.
void UpdateScale() {
    constexpr u32 smallWidth = 800, smallHeight = 600;
    const u32 profile = GrDevGetProfile(nullptr);
    const bool isSmall = GrDevGetProfileSetting(nullptr, profile, GR_SETTING_WIDTH) <= smallWidth ||
                         GrDevGetProfileSetting(nullptr, profile, GR_SETTING_HEIGHT) <= smallHeight;
    const s32 scale = isSmall ? -1 : PrGetEnum(PrEnumUiScale);
    if (scale != FrameGetTextSize())
        FrameSetTextSize(scale);
}

// The performance display

// Called every second while the graphs exist.
void AddGraphSamples(const EvtDispatchInfo&, const void*) {
    const f32 rates[] = {f32(MsgPerfGetRate(0)), f32(MsgPerfGetRate(1))};
    GrPerfGraphAddSample(s_root.traffic.get(), rates);
    if (s_root.ping) {
        u32 current = 0, average = 0;
        GcGetLatency(&current, &average);
        const f32 latencies[] = {f32(current), f32(average)};
        GrPerfGraphAddSample(s_root.ping.get(), latencies);
    }
    EvtSetTimer(AddGraphSamples, 0, GRAPH_SECONDS);
}

// The graphs are created when they are shown for the first time, and then always updated. Only developers get the one
// for the ping.
void ShowPerformance(bool show) {
    s_root.isPerformanceShown = show;
    GrDevSetDebugMode(nullptr, show);
    if (!show || s_root.traffic)
        return;
    constexpr GrColor yellow = 0xFFCDCD00, cyan = 0xFF00CDCD, brightYellow = 0xFFFFFF00;
    static const char16_t* const trafficLines[] = {u"Bytes in", u"Bytes out"};
    static constexpr GrColor trafficColors[] = {yellow, cyan};
    s_root.traffic.reset(GrPerfGraphCreate(u"Network Traffic", 2, trafficLines, trafficColors, {0, 10'000}));
    if (MsCliHasMapFlag8()) {
        static const char16_t* const pingLines[] = {u"Current", u"Average"};
        static constexpr GrColor pingColors[] = {cyan, brightYellow};
        s_root.ping.reset(GrPerfGraphCreate(u"Ping (ms)", 2, pingLines, pingColors, {0, 1'000}));
    }
    EvtSetTimer(AddGraphSamples, 0, 0);
}

// While the interface is hidden, Escape also shows it again, for players who don't remember which key does.
void HideUi(bool hide) {
    s_root.isUiHidden = hide;
    if (hide)
        FrameRegisterHotkey(s_root.frame, EvtKeyEscape, FRAME_HOTKEY_FIRST);
    else
        FrameUnregisterHotkey(s_root.frame, EvtKeyEscape, FRAME_HOTKEY_FIRST);
    FrameShowUi(!hide);
    hide ? AgentViewHideAll() : AgentViewShowAll();
}

void OnKeyDown(HFrame root, const FrameKeyMsg& key) {
    if (key.code == GM_KEY_SCREENSHOT) {
        UiScreenArm(!(key.modifiers & EvtModShift));
        FrameRegisterMessage(root, FRAME_MSG_DRAW_END);
    } else if (key.code == KEY_PERFORMANCE && key.modifiers == EvtModShift)
        ShowPerformance(!s_root.isPerformanceShown);
    else if (key.code == KEY_HIDE_UI && key.modifiers == (EvtModControl | EvtModShift))
        HideUi(!s_root.isUiHidden);
    else if (key.code == EvtKeyEscape && s_root.isUiHidden)
        HideUi(false);
    else if (key.code == GM_KEY_LANGUAGE_PEEK)
        UiLanguageOverride(TextEnglish, UiLanguageDefault(), UI_LANGUAGE_TEXT);
}

// Web pages

void OpenUrl(const char* address) {
    if (GrDevGetProfile(nullptr) == GR_PROFILE_FULL_SCREEN)
        HostWindowShow(GrDevGetWindow(nullptr), HostShow::Minimise);
    OsShellOpen(address);
    NotifyWindows(UI_MSG_URL_OPENED, address);
}

PrFlag GetUrlWarningFlag(const char* address) {
    return UiApiIsWikiUrl(address) ? PrFlagWarnOnUrlLaunchWiki : PrFlagWarnOnUrlLaunchGeneric;
}

// Asks the player before it opens a page, unless they have turned that off.
void OnUrlRequest(HFrame root, const char* address) {
    if (!PrGetFlag(GetUrlWarningFlag(address)))
        return OpenUrl(address);
    enum : u32 { TEXT_QUESTION = 68604, TEXT_NEVER_AGAIN = 68605, TEXT_WRITTEN_BY_PLAYERS = 69099 };
    s_root.pendingUrl = address;
    const char16_t* text = TextEncodeIdArgs(TEXT_QUESTION, {{TextStr1, CtlTextMlQuote(StrFromUtf8(address)).c_str()}});
    const HFrame box = UiAsk(root, UI_ROOT_URL_QUESTION,
                             UiApiIsWikiUrl(address) ? TextAppendId(text, TEXT_WRITTEN_BY_PLAYERS) : text,
                             DLG_MSG_HAS_OK | DLG_MSG_HAS_CANCEL | DLG_MSG_HAS_CHECK | DLG_MSG_ICON_0);
    FrameSendMessage(box, DLG_MSG_LABEL_CHECK, TextEncodeId(TEXT_NEVER_AGAIN));
}

void OnUrlAnswer(const FrameNotify& notify) {
    const std::string address = s_root.pendingUrl;
    if (notify.code == DLG_MSG_NOTIFY_CANCEL)
        NotifyWindows(UI_MSG_URL_DECLINED, address.c_str());
    if (notify.code != DLG_MSG_NOTIFY_OK)
        return;
    if (CtlQuery(notify.frame, DLG_MSG_IS_CHECKED))
        PrSetFlag(GetUrlWarningFlag(address.c_str()), 0);
    OpenUrl(address.c_str());
}

void SetUp(HFrame root) {
    // Only some versions of the content have this file. Crash reports say whether it exists.
    constexpr u32 markerFile = 4;
    ExeSetAppInfo(StrToUtf8(ProductGetName()).c_str(), FileArchiveHasStream(nullptr, markerFile, 0));
    EvtSetHandler(EvtTypeWindowMove, OnWindowMoved, 0);
    constexpr FrameHotspot hotspots[] = {{0, 0}, {8, 0}, {16, 16}, {16, 16}, {16, 16}, {16, 16}};
    for (u32 slot = 0; slot < std::size(hotspots); ++slot)
        FrameSetCursorImage(slot, FileIdToName(UI_FILE_CURSOR_0 + slot), hotspots[slot]);

    FrameRegisterHotkey(root, GM_KEY_SCREENSHOT, FRAME_HOTKEY_FIRST | FRAME_HOTKEY_ANY);
    FrameRegisterHotkey(root, GM_KEY_LANGUAGE_PEEK, FRAME_HOTKEY_FIRST | FRAME_HOTKEY_ANY);
    FrameRegisterHotkey(root, KEY_HIDE_UI, FRAME_HOTKEY_FIRST | FRAME_HOTKEY_CONTROL | FRAME_HOTKEY_SHIFT);
    FrameRegisterHotkey(root, KEY_PERFORMANCE, FRAME_HOTKEY_FIRST | FRAME_HOTKEY_SHIFT);

    FrameCreate(root, CTL_BTN_BACKGROUND, UI_ROOT_EXIT, UiCaptionButtonProc, {}, u"BtnExit");
    FrameCreate(root, CTL_BTN_BACKGROUND | UI_CAPTION_RESTORE, UI_ROOT_RESTORE, UiCaptionButtonProc, {},
                u"BtnRestore");
    FrameCreate(root, CTL_BTN_BACKGROUND | UI_CAPTION_MINIMISE, UI_ROOT_MINIMISE, UiCaptionButtonProc, {},
                u"BtnMin");
    FrameSetPriority(FrameCreate(root, 0, UI_ROOT_GAME, UiGameProc, {}, u"Game"), -1);
    FrameAddProc(root, UiOptionsProc);
    FrameAddProc(root, UiReminderProc);
    FrameAddProc(root, UiChatKeeperProc);
    FrameApplyForm(root, u"UiRoot");

    for (u32 message : std::initializer_list<u32>{FRAME_MSG_PRE_DRAW, FRAME_MSG_SCREEN_SIZE, UI_MSG_OPEN_URL,
                                                  UI_MSG_LOGIN_SHOWN, UI_MSG_CHARACTERS_SHOWN})
        FrameRegisterMessage(root, message);
}

void TearDown() {
    EvtRemoveHandler(EvtTypeWindowMove, OnWindowMoved);
    EvtKillTimer(AddGraphSamples, 0);
    s_root = {};
}

// Called before each frame is drawn. Updates everything that doesn't belong to a window.
void OnPreDraw(HFrame root, f32 seconds) {
    if (s_root.hasCaptionButtons != NeedsCaptionButtons())
        OnWindowModeChanged(root);                  // no size message arrives if full screen has the window's size
    DnUpdate();
    FileNotifyArrivals();
    TextTick(u32(std::lround(seconds * 1000)));
    TextTrimTempBuffers();
    GcFlushOutput();
    SndUpdate();
}

// Closes all windows, such as the options and message boxes. They were opened for the previous account or character.
void CloseWindows(HFrame root) {
    constexpr HFrame screen = 0;                  // the guild's message boxes are next to the root frame
    std::vector<HFrame> windows;
    for (HFrame parent : {root, screen})
        CtlForEachChild(parent, [&](HFrame child) {
            if (FrameTestStyle(child, FRAME_STYLE_WINDOW))
                windows.push_back(child);
        });
    std::ranges::for_each(windows, FrameDestroy);
}

void OnNotify(const FrameNotify& notify) {
    if (notify.childId == UI_ROOT_URL_QUESTION)
        return OnUrlAnswer(notify);
    if (notify.code != NOTIFY_CLICK)
        return;
    switch (notify.childId) {
    case UI_ROOT_EXIT: EvtRequestQuit(); break;
    case UI_ROOT_RESTORE: RestoreWindow(); break;
    case UI_ROOT_MINIMISE: HostWindowShow(GrDevGetWindow(nullptr), HostShow::Minimise); break;
    }
}

}  // namespace

void UiRootShowUi() {
    if (s_root.isUiHidden)
        HideUi(false);
}

intptr_t UiRootProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        ASSERT(!s_root.frame);
        s_root.frame = msg.frame;
        SetUp(msg.frame);
        UpdateScale();
        return 0;
    case FRAME_MSG_DESTROY: TearDown(); return 0;
    case FRAME_MSG_KEY_DOWN: OnKeyDown(msg.frame, a.Ref<const FrameKeyMsg>()); return 0;
    case FRAME_MSG_DRAW_END:
        UiScreenTake();
        FrameUnregisterMessage(msg.frame, FRAME_MSG_DRAW_END);
        return 0;
    case FRAME_MSG_KEY_UP:
        if (a.Ref<const FrameKeyMsg>().code == GM_KEY_LANGUAGE_PEEK)
            UiLanguageClearOverrides();
        return 0;
    case FRAME_MSG_CHILD_NOTIFY: OnNotify(a.Ref<const FrameNotify>()); return 0;
    case FRAME_MSG_CLIENT_SIZE: OnWindowModeChanged(msg.frame); return 0;
    case FRAME_MSG_PRE_DRAW: OnPreDraw(msg.frame, a.Ref<const FramePreDrawMsg>().smoothed); return 0;
    case FRAME_MSG_SCREEN_SIZE: UpdateScale(); return 0;
    case UI_MSG_OPEN_URL: OnUrlRequest(msg.frame, UI_MSG_OPEN_URL.Read(a)); return 0;
    case UI_MSG_LOGIN_SHOWN:
    case UI_MSG_CHARACTERS_SHOWN: CloseWindows(msg.frame); return 0;
    default: return FrameDefaultProc(msg, a, b);
    }
}
