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

enum : u32 { CHILD_OPTIONS, CHILD_LEAVE };        // of the root
enum : u32 { OPTIONS_OUTSIDE = 0x400, OPTIONS_CUSTOMISE = 0x800 };            // styles: no game; the last page

enum : u32 { PAGE_GENERAL, PAGE_SOUND, PAGE_GRAPHICS, PAGE_KEYS, PAGE_CUSTOMISE, PAGE_COUNT };
u32 s_page = PAGE_GENERAL;                        // that the player chose last

class COptions : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 version = 1346, title = 1345;
        const std::u16string name = StrFromUtf8(StrToUtf8(ProductGetShortName()).c_str());
        UiStyleText(AddText(CHILD_VERSION,
                            TextEncodeIdArgs(version, {{TextNum1, ProductGetBuildId()}, {TextStr1, name.c_str()}}),
                            CTL_TEXT_MIDDLE),
                    UI_FONT_BODY, {}, FONT_SHADOW);
        HFrame pages = FrameCreate(frame, 0, CHILD_PAGES, UiPageTabProc);
        static constexpr struct { u32 title; FrameProc procedure; bool scrolls, inGame; } list[PAGE_COUNT] = {
            {38697, DlgOptGeneralProc, true, false}, {38700, DlgOptSoundProc, true, false},
            {38701, DlgOptGrProc, true, false},      {38699, DlgOptKeysProc, false, true},
            {38698, DlgOptCustomizeProc, false, true},
        };
        for (u32 key = 0; key < PAGE_COUNT; ++key) {
            const auto& page = list[key];
            const bool isThere = !(page.inGame && HasStyle(OPTIONS_OUTSIDE));
            const CtlContent items = {0, CtlFrameListProc, {}};
            HFrame made = CtlPageAdd(pages, TextEncodeId(page.title), page.scrolls ? u32(CTL_VIEW_VERTICAL) : 0, key,
                                     !isThere ? nullptr : page.scrolls ? UiViewProc : page.procedure,
                                     page.scrolls ? FrameArg(&items) : FrameArg());
            if (isThere && page.scrolls)
                CtlFrameListAddItem(CtlViewGetContent(made), 0, 0, page.procedure);
        }
        FrameSetTitle(frame, TextEncodeId(title));
        ShowKey();
        const u32 first = HasStyle(OPTIONS_CUSTOMISE) ? u32(PAGE_CUSTOMISE) : s_page;
        if (FrameSendMessage(pages, CTL_PAGE_IS_ENABLED, first))
            FrameSendMessage(pages, CTL_PAGE_SELECT, first);

        PrWindowPlacement placement;
        PrGetWindowPlacement(Placement(), &placement);
        if ((placement.flags & ~PrPlacementShown) == STORED) {
            FrameAnchors anchors;
            PrPlacementToFrameLayout(placement, &anchors);
            FrameSetAnchors(frame, anchors);
        }
    }

    void OnKeyMapChanged() override { ShowKey(); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CHILD_PAGES || notify.code != CTL_PAGE_NOTIFY_CHANGED)
            return;
        if (!HasStyle(OPTIONS_CUSTOMISE))
            s_page = notify.a.U32();
        FrameBroadcastMessage(UI_MSG_ARRANGING_SHOWN, notify.a.U32() == PAGE_CUSTOMISE);
    }

    // Who was typing goes on.
    void OnDestroy() override {
        const HFrame focus = FrameGetFocus();
        if (FrameIsValid(m_focusBefore) && (!focus || FrameContains(frame, focus)))
            FrameSetFocus(m_focusBefore);
    }

    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        if (!client.width || !client.height)
            return;
        FrameRect left = {0, 0, client.width, client.height};
        constexpr u32 below = MARGINS_BOTTOM | MARGINS_LEFT | MARGINS_TAKE_HEIGHT;
        MarginsPlaceFrame(Child(CHILD_VERSION), below, left);
        MarginsShrink(MARGINS_BOTTOM, left, 4);
        MarginsPlaceFrame(Child(CHILD_PAGES), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT, left);
    }

    void OnMoved() {
        const FrameGeometry at = FrameGetGeometry(frame);
        const f32 top = at.parentSize.height;
        const u32 shown = PrIsWindowVisible(Placement()) ? u32(PrPlacementShown) : 0;
        PrSetWindowPlacement(Placement(), {STORED | shown, at.position.x, top - at.position.y - at.size.height,
                                           at.position.x + at.size.width, top - at.position.y});
    }
    static constexpr UiMessage<COptions> MESSAGES[] = {{FRAME_MSG_MOVE_END, &COptions::OnMoved},
                                                       {FRAME_MSG_SIZE_END, &COptions::OnMoved}};

private:
    enum : u32 { CHILD_VERSION, CHILD_PAGES };
    static constexpr u32 STORED = PrPlacementLeft | PrPlacementTop;
    const HFrame m_focusBefore = FrameGetFocus();

    // That opens and closes the window.
    void ShowKey() const {
        u32 iterator = 0, key;
        const bool hasKey = FrameKeyMapFind(GM_KEY_OPTIONS, &iterator, &key);
        FrameSetHotkeyText(frame, hasKey ? ConstKeyGetName(key) : TextEncodeId(UI_TEXT_EMPTY));
    }

    u32 Placement() const {
        constexpr u32 inGame = 68, outside = 69;
        return HasStyle(OPTIONS_OUTSIDE) ? outside : inGame;
    }
};
intptr_t OptionsWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<COptions>(msg, a, b); }

void Close(HFrame root, u32 child) {
    if (HFrame frame = FrameGetChild(root, child))
        FrameDestroy(frame);
}

// The same command closes it.
void ToggleOptions(HFrame root, bool customise) {
    const UiScreenKind screen = UiApiGetScreenKind();
    const bool inGame = screen == UI_SCREEN_GAME;
    if (screen == UI_SCREEN_LOADING || screen == UI_SCREEN_NONE || (customise && !inGame))
        return;
    if (FrameGetChild(root, CHILD_OPTIONS))
        return Close(root, CHILD_OPTIONS);
    HFrame window = FrameCreate(root,
                                FRAME_STYLE_WINDOW |
                                    (!inGame     ? u32(OPTIONS_OUTSIDE)
                                       : customise ? u32(OPTIONS_CUSTOMISE)
                                                   : 0),
                                CHILD_OPTIONS, OptionsWindowProc, {}, u"Options");
    FrameAddProc(window, UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y | UI_DIALOG_TITLE);
    FrameApplyForm(root, u"UiOptions");
    FrameActivate(window);                        // its first page may have opened others
    if (!inGame)                                  // there he walks on, or types on
        FrameSetFocus(window);
}

// In the game "Yes" goes to the login screen, and there is a way to the other characters.
void AskToLeave(HFrame root) {
    const UiScreenKind screen = UiApiGetScreenKind();
    if (screen == UI_SCREEN_ACCOUNT || screen == UI_SCREEN_LOGIN || screen == UI_SCREEN_LOADING ||
        screen == UI_SCREEN_GAME_LEAVING || FrameGetChild(root, CHILD_LEAVE))
        return;
    enum : u32 { REALLY_LEAVE = 1145, TO_CHARACTERS = 58772 };
    const bool inGame = screen == UI_SCREEN_GAME;
    const HFrame box = UiAsk(root, CHILD_LEAVE, TextEncodeId(REALLY_LEAVE),
                             UI_ASK_YES_NO | (inGame ? u32(DLG_MSG_HAS_CANCEL) : 0));
    if (inGame) {
        FrameSendMessage(box, DLG_MSG_LABEL_NO, TextEncodeId(TO_CHARACTERS));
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
