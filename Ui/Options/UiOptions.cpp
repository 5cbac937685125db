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

// The window with all options. Each page is a procedure of its own.
class COptions : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&COptions::OnMoved>(FRAME_MSG_MOVE_END, FRAME_MSG_SIZE_END),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 titleText = 1345;
        AddVersionText();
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
        if (!notify.Is(CHILD_PAGES, CTL_PAGE_NOTIFY_CHANGED))
            return;
        const u32 page = notify.a.U32();
        if (!HasStyle(OPTIONS_CUSTOMISE))
            s_page = page;
        NotifyWindows(UI_MSG_ARRANGING_SHOWN, page == PAGE_CUSTOMISE);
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
        const f32 left = geometry.position.x;
        const f32 right = geometry.position.x + geometry.size.width;
        const f32 top = geometry.parentSize.height - geometry.position.y - geometry.size.height;
        const f32 bottom = geometry.parentSize.height - geometry.position.y;
        u32 flags = STORED;
        if (PrIsWindowVisible(GetPlacementIndex()))
            flags |= PrPlacementShown;
        PrSetWindowPlacement(GetPlacementIndex(), {flags, left, top, right, bottom});
    }

private:
    enum : u32 { CHILD_VERSION, CHILD_PAGES };
    static constexpr u32 STORED = PrPlacementLeft | PrPlacementTop;
    const HFrame m_focusBefore = FrameGetFocus();

    void AddVersionText() {
        constexpr u32 versionText = 1346;
        const char16_t* version =
            TextEncodeIdArgs(versionText, {{TextNum1, ProductGetBuildId()}, {TextStr1, ProductGetShortName()}});
        UiStyleText(AddText(CHILD_VERSION, version, CTL_TEXT_MIDDLE), UI_FONT_BODY, {}, FONT_SHADOW);
    }

    // Adds all pages. Those that are only for the game are disabled outside it.
    void AddPages(HFrame pages) {
        static constexpr struct {
            u32 title;
            FrameProc procedure;
            bool isScrolling = false, isOnlyForGame = false;
        } definitions[PAGE_COUNT] = {
            {.title = 38697, .procedure = DlgOptGeneralProc, .isScrolling = true},
            {.title = 38700, .procedure = DlgOptSoundProc, .isScrolling = true},
            {.title = 38701, .procedure = DlgOptGrProc, .isScrolling = true},
            {.title = 38699, .procedure = DlgOptKeysProc, .isOnlyForGame = true},
            {.title = 38698, .procedure = DlgOptCustomizeProc, .isOnlyForGame = true},
        };
        for (u32 index = 0; index < PAGE_COUNT; ++index) {
            const auto& page = definitions[index];
            const char16_t* title = TextEncodeId(page.title);
            if (page.isOnlyForGame && HasStyle(OPTIONS_OUTSIDE))
                CtlPageAdd(pages, title, 0, index, nullptr);      // a page without a procedure is disabled
            else if (page.isScrolling)
                AddScrollingPage(pages, title, index, page.procedure);
            else
                CtlPageAdd(pages, title, 0, index, page.procedure);
        }
    }
    // Adds a view whose only item is the actual page.
    static void AddScrollingPage(HFrame pages, const char16_t* title, u32 index, FrameProc procedure) {
        const CtlContent items = {.procedure = CtlFrameListProc};
        HFrame view = CtlPageAdd(pages, title, CTL_VIEW_VERTICAL, index, UiViewProc, &items);
        CtlFrameListAddItem(CtlViewGetContent(view), 0, 0, procedure);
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
    HFrame window = FrameCreate(root, style, CHILD_OPTIONS, UiCtlInstance<COptions>, {}, u"Options");
    FrameAddProc(window, UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y | UI_DIALOG_TITLE);
    FrameApplyForm(root, u"UiOptions");
    FrameActivate(window);                        // its first page may have opened windows in front of it
    if (!inGame)                                  // in the game, the player may be walking or typing
        FrameSetFocus(window);
}

bool CanAskToLeave(UiScreenKind screen) {
    switch (screen) {
    case UI_SCREEN_ACCOUNT:
    case UI_SCREEN_LOGIN:
    case UI_SCREEN_LOADING:
    case UI_SCREEN_GAME_LEAVING: return false;
    default: return true;
    }
}

// Asks whether to leave, or brings the open question to the front. In the game, "Yes" leads to the login screen, and
// another button to the character selection.
void AskToLeave(HFrame root) {
    enum : u32 { TEXT_REALLY_LEAVE = 1145, TEXT_TO_CHARACTERS = 58772 };
    const UiScreenKind screen = UiApiGetScreenKind();
    if (!CanAskToLeave(screen))
        return;
    if (const HFrame openBox = FrameGetChild(root, CHILD_LEAVE))
        return FrameActivate(openBox);
    const char16_t* question = TextEncodeId(TEXT_REALLY_LEAVE);
    if (screen != UI_SCREEN_GAME) {
        UiAsk(root, CHILD_LEAVE, question, UI_ASK_YES_NO);
        return;
    }
    // The box has only three buttons. Its No button leads to the characters, so the Cancel button is labelled "No".
    const HFrame box = UiAsk(root, CHILD_LEAVE, question, UI_ASK_YES_NO | DLG_MSG_HAS_CANCEL);
    FrameSendMessage(box, DLG_MSG_LABEL_NO, TextEncodeId(TEXT_TO_CHARACTERS));
    FrameSendMessage(box, DLG_MSG_LABEL_CANCEL, TextEncodeId(UI_TEXT_NO));
}

void OnLeaveAnswer(HFrame root, u32 code) {
    const bool toCharacters = code == DLG_MSG_NOTIFY_NO && UiApiGetScreenKind() == UI_SCREEN_GAME;
    if (code != DLG_MSG_NOTIFY_YES && !toCharacters)
        return;
    Close(root, CHILD_OPTIONS);
    const UiLeaveRequest request = {1, toCharacters};
    NotifyWindows(UI_MSG_LEAVE_TO_LOGIN, request);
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
        for (u32 event :
             std::initializer_list<u32>{UI_MSG_MAP_ENTERING, UI_MSG_LEFT_GAME, UI_MSG_EXIT_DIALOG, UI_MSG_OPTIONS})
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
