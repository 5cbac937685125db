#include "Ui/Options/UiOptions.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlPage.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Controls/Margins.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Text/Text.h"
#include "Game/Client/MsCliEvent.h"
#include "Game/Const/ConstKey.h"
#include "Ui/Controls/UiCtlPlace.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"
#include "Ui/UiPregame.h"
#include "Ui/UiRoot.h"
#include "Ui/UiSkin.h"

namespace {

enum : u32 { CHILD_OPTIONS, CHILD_LEAVE };        // children of the root
// Styles of the options window: it is opened outside the game, or shows the page for customising the interface.
enum : u32 { OPTIONS_OUTSIDE = 0x400, OPTIONS_CUSTOMISE = 0x800 };

enum : u32 { PAGE_GENERAL, PAGE_SOUND, PAGE_GRAPHICS, PAGE_KEYS, PAGE_CUSTOMISE, PAGE_COUNT };
u32 s_page = PAGE_GENERAL;                        // the page that the player has opened last

class COptions : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 versionText = 1346, titleText = 1345;
        const std::u16string name = StrFromUtf8(StrToUtf8(ProductGetShortName()).c_str());
        UiStyleText(AddText(CHILD_VERSION,
                            TextEncodeIdArgs(versionText, {{TextNum1, ProductGetBuildId()}, {TextStr1, name.c_str()}}),
                            CTL_TEXT_MIDDLE),
                    UI_FONT_BODY, {}, FONT_SHADOW);
        HFrame pages = FrameCreate(frame, 0, CHILD_PAGES, UiPageTabProc);
        AddPages(pages);
        FrameSetTitle(frame, TextEncodeId(titleText));
        UpdateHotkeyText();
        const u32 firstPage = HasStyle(OPTIONS_CUSTOMISE) ? u32(PAGE_CUSTOMISE) : s_page;
        if (FrameSendMessage(pages, CTL_PAGE_IS_ENABLED, firstPage))
            FrameSendMessage(pages, CTL_PAGE_SELECT, firstPage);
        RestorePlacement();
    }

    void OnKeyMapChanged() override { UpdateHotkeyText(); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CHILD_PAGES || notify.code != CTL_PAGE_NOTIFY_CHANGED)
            return;
        if (!HasStyle(OPTIONS_CUSTOMISE))
            s_page = notify.a.U32();
        FrameBroadcastMessage(UI_MSG_ARRANGING_SHOWN, notify.a.U32() == PAGE_CUSTOMISE);
    }

    // Gives the focus back to the frame that had it before, so that the player can continue typing.
    void OnDestroy() override {
        const HFrame focus = FrameGetFocus();
        if (FrameIsValid(m_focusBefore) && (!focus || FrameContains(frame, focus)))
            FrameSetFocus(m_focusBefore);
    }

    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        if (!client.width || !client.height)
            return;
        FrameRect remaining = {0, 0, client.width, client.height};
        constexpr u32 bottomLeft = MARGINS_BOTTOM | MARGINS_LEFT | MARGINS_TAKE_HEIGHT;
        MarginsPlaceFrame(Child(CHILD_VERSION), bottomLeft, remaining);
        MarginsShrink(MARGINS_BOTTOM, remaining, 4);
        MarginsPlaceFrame(Child(CHILD_PAGES), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT, remaining);
    }

    // Stores the window's position, measured from the parent's upper left corner.
    void OnMoved() {
        const FrameGeometry geometry = FrameGetGeometry(frame);
        const f32 parentHeight = geometry.parentSize.height;
        const u32 shownFlag = PrIsWindowVisible(GetPlacementIndex()) ? u32(PrPlacementShown) : 0;
        PrSetWindowPlacement(
            GetPlacementIndex(),
            {STORED | shownFlag, geometry.position.x, parentHeight - geometry.position.y - geometry.size.height,
             geometry.position.x + geometry.size.width, parentHeight - geometry.position.y});
    }
    static constexpr UiMessage<COptions> MESSAGES[] = {{FRAME_MSG_MOVE_END, &COptions::OnMoved},
                                                       {FRAME_MSG_SIZE_END, &COptions::OnMoved}};

private:
    enum : u32 { CHILD_VERSION, CHILD_PAGES };
    static constexpr u32 STORED = PrPlacementLeft | PrPlacementTop;
    const HFrame m_focusBefore = FrameGetFocus();

    // Adds all pages. Those that are only for the game are disabled outside it.
    void AddPages(HFrame pages) {
        // A page scrolls if it is a view whose only item is the actual page.
        static constexpr struct { u32 title; FrameProc procedure; bool scrolls, inGame; } definitions[PAGE_COUNT] = {
            {38697, DlgOptGeneralProc, true, false}, {38700, DlgOptSoundProc, true, false},
            {38701, DlgOptGrProc, true, false},      {38699, DlgOptKeysProc, false, true},
            {38698, DlgOptCustomizeProc, false, true},
        };
        for (u32 index = 0; index < PAGE_COUNT; ++index) {
            const auto& page = definitions[index];
            const bool isAvailable = !(page.inGame && HasStyle(OPTIONS_OUTSIDE));
            const CtlContent items = {0, CtlFrameListProc, {}};
            FrameProc procedure = nullptr;        // a page without a procedure is disabled
            if (isAvailable)
                procedure = page.scrolls ? UiViewProc : page.procedure;
            HFrame pageFrame = CtlPageAdd(pages, TextEncodeId(page.title), page.scrolls ? u32(CTL_VIEW_VERTICAL) : 0,
                                          index, procedure, page.scrolls ? FrameArg(&items) : FrameArg());
            if (isAvailable && page.scrolls)
                CtlFrameListAddItem(CtlViewGetContent(pageFrame), 0, 0, page.procedure);
        }
    }

    // Restores the position that the player has given the window.
    void RestorePlacement() {
        PrWindowPlacement placement;
        PrGetWindowPlacement(GetPlacementIndex(), &placement);
        if ((placement.flags & ~PrPlacementShown) == STORED) {
            FrameAnchors anchors;
            PrPlacementToFrameLayout(placement, &anchors);
            FrameSetAnchors(frame, anchors);
        }
    }

    // Displays in the title bar which key opens and closes the window.
    void UpdateHotkeyText() const {
        u32 iterator = 0, key;
        const bool hasKey = FrameKeyMapFind(GM_KEY_OPTIONS, &iterator, &key);
        FrameSetHotkeyText(frame, hasKey ? ConstKeyGetName(key) : TextEncodeId(UI_TEXT_EMPTY));
    }

    u32 GetPlacementIndex() const {
        constexpr u32 inGame = 68, outside = 69;
        return HasStyle(OPTIONS_OUTSIDE) ? outside : inGame;
    }
};
intptr_t OptionsWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<COptions>(msg, a, b); }

void Close(HFrame root, u32 child) {
    if (HFrame frame = FrameGetChild(root, child))
        FrameDestroy(frame);
}

// Opens the options window, or closes it if it is already open.
void ToggleOptions(HFrame root, bool customise) {
    const UiScreenKind screen = UiApiGetScreenKind();
    const bool inGame = screen == UI_SCREEN_GAME;
    if (screen == UI_SCREEN_LOADING || screen == UI_SCREEN_NONE || (customise && !inGame))
        return;
    if (FrameGetChild(root, CHILD_OPTIONS))
        return Close(root, CHILD_OPTIONS);
    u32 style = FRAME_STYLE_WINDOW;
    if (!inGame)
        style |= OPTIONS_OUTSIDE;
    else if (customise)
        style |= OPTIONS_CUSTOMISE;
    HFrame window = FrameCreate(root, style, CHILD_OPTIONS, OptionsWindowProc, {}, u"Options");
    FrameAddProc(window, UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y | UI_DIALOG_TITLE);
    FrameApplyForm(root, u"UiOptions");
    FrameActivate(window);                        // its first page may have opened windows in front of it
    if (!inGame)                                  // in the game, the player may be walking or typing
        FrameSetFocus(window);
}

// Asks whether to leave. In the game, "Yes" leads to the login screen, and another button to the character selection.
void AskToLeave(HFrame root) {
    const UiScreenKind screen = UiApiGetScreenKind();
    if (screen == UI_SCREEN_ACCOUNT || screen == UI_SCREEN_LOGIN || screen == UI_SCREEN_LOADING ||
        screen == UI_SCREEN_GAME_LEAVING || FrameGetChild(root, CHILD_LEAVE))
        return;
    enum : u32 { TEXT_REALLY_LEAVE = 1145, TEXT_TO_CHARACTERS = 58772 };
    const bool inGame = screen == UI_SCREEN_GAME;
    const HFrame box = UiAsk(root, CHILD_LEAVE, TextEncodeId(TEXT_REALLY_LEAVE),
                             UI_ASK_YES_NO | (inGame ? u32(DLG_MSG_HAS_CANCEL) : 0));
    if (inGame) {
        FrameSendMessage(box, DLG_MSG_LABEL_NO, TextEncodeId(TEXT_TO_CHARACTERS));
        FrameSendMessage(box, DLG_MSG_LABEL_CANCEL, TextEncodeId(UI_TEXT_NO));
    }
}

void OnLeaveAnswer(HFrame root, u32 code) {
    const bool toCharacters = code == DLG_MSG_NOTIFY_NO && UiApiGetScreenKind() == UI_SCREEN_GAME;
    if (code != DLG_MSG_NOTIFY_YES && !toCharacters)
        return;
    Close(root, CHILD_OPTIONS);
    const UiLeaveRequest request = {1, toCharacters};
    FrameBroadcastMessage(UI_MSG_LEAVE_TO_LOGIN, &request);
}

void OnCommand(HFrame root, u32 command) {
    switch (command) {
    case GM_KEY_LOG_OUT: return AskToLeave(root);
    case GM_KEY_OPTIONS: return ToggleOptions(root, false);
    case GM_KEY_CUSTOMISE: return ToggleOptions(root, true);
    }
}

}  // namespace

// Handles the keys and events that open the options or ask whether to leave. This is added to the root window.
intptr_t UiOptionsProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        for (u32 command : {GM_KEY_CUSTOMISE, GM_KEY_OPTIONS, GM_KEY_LOG_OUT})
            FrameRegisterHotkey(msg.frame, command, FRAME_HOTKEY_ANY);
        for (u32 event : {u32(UI_MSG_MAP_ENTERING), u32(UI_MSG_LEFT_GAME), UI_MSG_EXIT_DIALOG, UI_MSG_OPTIONS})
            FrameRegisterMessage(msg.frame, event);
        break;
    case FRAME_MSG_KEY_DOWN: OnCommand(msg.frame, a.Ref<const FrameKeyMsg>().code); break;
    case FRAME_MSG_CHILD_NOTIFY:
        if (a.Ref<const FrameNotify>().childId == CHILD_LEAVE)
            OnLeaveAnswer(msg.frame, a.Ref<const FrameNotify>().code);
        break;
    case UI_MSG_MAP_ENTERING:
    case UI_MSG_LEFT_GAME:
        Close(msg.frame, CHILD_LEAVE);
        Close(msg.frame, CHILD_OPTIONS);
        break;
    case UI_MSG_EXIT_DIALOG: OnCommand(msg.frame, GM_KEY_LOG_OUT); break;
    case UI_MSG_OPTIONS: OnCommand(msg.frame, GM_KEY_OPTIONS); break;
    }
    return FrameDefaultProc(msg, a, b);
}
