/*
 * Asks for the second login code and passes it to the login portal. OnCreate makes the controls,
 * Arrange stacks them, and OnChildNotify handles the clicks. Sending a code neither closes the
 * dialog nor tells the parent: CFrLogin closes it when GcEventLogin arrives. Cancelling only
 * notifies the parent, which then closes the dialog and cancels the login request.
 */
#include "Ui/Pregame/ActDlgSecondaryAuth.h"
#include "Base/Platform/OsUrl.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Text/Text.h"
#include "Net/Conn/GcPortal.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

constexpr u32 URL_ACCOUNT = 10;                   // where players choose how they receive codes

// The second step of a login: when the account's name and password were correct, asks for the code that the player has
// received by e-mail or from a device.
class CDlgSecondaryAuth : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;

    // The parameter says how the player receives the code.
    void OnCreate(FrameArg param) override {
        enum : u32 {
            TEXT_SEND = 173, TEXT_FROM_DEVICE = 88922, TEXT_BY_MAIL = 99707, TEXT_CODE = 100276, TEXT_REMEMBER = 100277,
        };
        // The parameter is compared with this one value, so anything other than 4 gets the text
        // about a device.
        constexpr u32 sentByMail = 4, codeCapacity = 9;
        AddMarkup(CHILD_MESSAGE, TextEncodeId(param.U32() == sentByMail ? TEXT_BY_MAIL : TEXT_FROM_DEVICE));
        AddSettingsLink();
        AddText(CHILD_LABEL, TextEncodeId(TEXT_CODE));
        HFrame code = FrameCreate(frame, CTL_EDIT_SELECT_ON_FOCUS, CHILD_CODE, UiEditBoxClass);
        FrameSendMessage(code, CTL_EDIT_SET_MAX_LENGTH, codeCapacity);
        // The box starts checked, so the portal is told to remember unless the player clears it.
        Add(CHILD_REMEMBER, UiCtlBtnProc, CTL_BTN_CHECK | CTL_BTN_CHECKED, TextEncodeId(TEXT_REMEMBER));
        AddButton(CHILD_SEND, TEXT_SEND, CTL_BTN_DEFAULT);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL);
        FrameSetFocus(code);
        // Half sizes, measured from the centre: the dialog is 400 wide and 240 high.
        constexpr f32 halfWidth = 200, halfHeight = 120;
        FrameSetAnchors(frame, {0, halfWidth, halfHeight, halfWidth, halfHeight});      // centred; it has no form
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_SETTINGS, CTL_TEXT_ML_NOTIFY_CLICK))
            return UiApiOpenUrl(URL_ACCOUNT);
        const bool isButton = notify.childId == CHILD_SEND || notify.childId == CHILD_CANCEL;
        if (!isButton || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        // Disabled before anything is sent, so that a second click can't send the code twice. If
        // the portal asks again, CFrLogin replaces the whole dialog, and the new one has an
        // enabled button.
        Enable(notify.childId, false);
        if (notify.childId == CHILD_CANCEL) {
            FrameNotifyParent(frame, ACT_CODE_NOTIFY_CANCELLED);
            return;
        }
        std::u16string code = CtlEditGetText(Child(CHILD_CODE));
        std::erase(code, u' ');                       // copied codes may contain spaces
        GcPortalSecondaryAuth(code.c_str(), Send(CHILD_REMEMBER, CTL_BTN_IS_CHECKED) != 0);
    }

private:
    enum : u32 { CHILD_MESSAGE, CHILD_SETTINGS, CHILD_LABEL, CHILD_CODE, CHILD_REMEMBER, CHILD_SEND, CHILD_CANCEL };

    void AddSettingsLink() {
        constexpr u32 textSettings = 100278;
        char address[256];
        // The link shows this formatted address, but a click opens URL_ACCOUNT by its number. Both
        // places have to use the same constant, or the text and the page would differ.
        OsUrlFormat(URL_ACCOUNT, sizeof address, address);
        AddMarkup(CHILD_SETTINGS, TextEncodeIdArgs(textSettings, {{TextStr1, StrFromUtf8(address).c_str()}}));
    }
    // The stack follows the order of these calls and not that of the child ids: the settings link
    // is created second but placed last. The gaps are multiples of the line height, so they grow
    // with the font.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 codeWidth = 100, minButtonWidth = 100;
        const f32 lineHeight = FontHeight();
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_SEND)}, minButtonWidth);
        placer.Place(Child(CHILD_MESSAGE), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, lineHeight);
        placer.Place(Child(CHILD_LABEL), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, lineHeight / 2);
        placer.Place(Child(CHILD_CODE), UiPlacer::STACK, {MARGINS_WIDTH_EXACT, codeWidth});
        placer.AddGap(MARGINS_TOP, lineHeight);
        placer.Place(Child(CHILD_REMEMBER), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, lineHeight);
        placer.Place(Child(CHILD_SETTINGS), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, lineHeight);
    }
};

}  // namespace

intptr_t ActDlgSecondaryAuthProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CDlgSecondaryAuth>(msg, a, b);
}
