/*
 * Asks for a new e-mail address twice and for the password, and sends them to the server as a
 * change of the account's name. Submit becomes available once the three boxes have text; it checks
 * the address locally, then either shows a message or waits for the answer. The answer arrives as
 * an application event and leads to a notification to the parent or back to the form. When the
 * player closes an error message, the addresses stay and the password is emptied.
 */
#include "Ui/Pregame/ActCtlChangeEmail.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Text/Text.h"
#include "Game/Client/GmName.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiPage.h"

namespace {

class CCtlChangeEmail : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    void OnCreate(FrameArg) override {
        enum : u32 {
            TEXT_SUBMIT = 33, TEXT_PASSWORD = 172, TEXT_TITLE = 310, TEXT_EMAIL = 312, TEXT_EMAIL_AGAIN = 313,
        };
        char16_t account[GcAccountNameSize];
        GcGetAccountName(account, std::size(account));
        AddText(CHILD_TITLE, TextEncodeIdArgs(TEXT_TITLE, {{TextStr1, account}}), 0, u"TxtTitle");
        CreateField(CHILD_EMAIL, u"EditEmail1", CHILD_EMAIL_LABEL, TEXT_EMAIL, u"TxtEmail1", EMAIL_CAPACITY);
        CreateField(CHILD_EMAIL_AGAIN, u"EditEmail2", CHILD_EMAIL_AGAIN_LABEL, TEXT_EMAIL_AGAIN, u"TxtEmail2",
                    EMAIL_CAPACITY);
        CreateField(CHILD_PASSWORD, u"EditPass", CHILD_PASSWORD_LABEL, TEXT_PASSWORD, u"TxtPass", PASSWORD_CAPACITY,
                    CTL_EDIT_MASKED);
        AddButton(CHILD_SUBMIT, TEXT_SUBMIT, u32(CTL_BTN_DEFAULT) | FRAME_STYLE_DISABLED, u"BtnSubmit");
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL, u"BtnCancel");
        FrameApplyForm(frame, u"ActCtlChangeEmail");
        FrameSetFocus(Child(CHILD_EMAIL));
    }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.childId) {
        case CHILD_EMAIL:
        case CHILD_EMAIL_AGAIN:
        case CHILD_PASSWORD:
            if (notify.code == CTL_EDIT_NOTIFY_CHANGED)
                UpdateSubmitButton();
            break;
        case CHILD_SUBMIT:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                Submit();
            break;
        case CHILD_CANCEL:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                FrameNotifyParent(frame, ACT_EMAIL_NOTIFY_CANCELLED);
            break;
        // Agreeing in the message repeats the request with what is still in the boxes, and goes
        // through the checks again. Closing it leads back to the form.
        case CHILD_MESSAGE:
            if (notify.code == UI_ERROR_NOTIFY_AGREED)
                Submit();
            else if (notify.code == UI_ERROR_NOTIFY_CLOSED)
                TryAgain();
            break;
        }
    }

    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code != GcEventAccountName)
            return;
        // The wait is over whatever the result, so both steps come before the switch. Submit calls
        // WaitForServer again if there is another attempt.
        Close(CHILD_WAIT);
        FrameUnregisterMessage(frame, FRAME_MSG_APP_EVENT);
        switch (GcEventAccountName.Read(event.data).result) {
        case GcResultOk: FrameNotifyParent(frame, ACT_EMAIL_NOTIFY_CHANGED, event.data); break;
        case GcResultCancelled: TryAgain(); break;
        default: UiErrorSetText(frame, CHILD_MESSAGE, event);
        }
    }

private:
    enum : u32 {
        CHILD_TITLE, CHILD_EMAIL, CHILD_EMAIL_AGAIN, CHILD_PASSWORD, CHILD_EMAIL_LABEL, CHILD_EMAIL_AGAIN_LABEL,
        CHILD_PASSWORD_LABEL, CHILD_SUBMIT, CHILD_CANCEL, CHILD_WAIT, CHILD_MESSAGE,
    };
    static constexpr u32 EMAIL_CAPACITY = GcAccountNameSize, PASSWORD_CAPACITY = 102;

    void CreateField(u32 id, const char16_t* name, u32 labelId, u32 labelText, const char16_t* labelName, u32 capacity,
                     u32 style = 0) {
        HFrame label = AddText(labelId, TextEncodeId(labelText), 0, labelName);
        CtlTextSetColor(label, UI_COLOR_LABEL);
        FrameSendMessage(FrameCreate(frame, style, id, UiEditBoxClass, {}, name), CTL_EDIT_SET_MAX_LENGTH, capacity);
    }
    // Runs after each change by the player and from TryAgain. One empty box is enough to disable
    // the button; whether the addresses are valid and equal is left to Submit.
    void UpdateSubmitButton() {
        bool isComplete = true;
        for (u32 field : {CHILD_EMAIL, CHILD_EMAIL_AGAIN, CHILD_PASSWORD})
            isComplete &= Send(field, CTL_EDIT_GET_LENGTH) != 0;
        Enable(CHILD_SUBMIT, isComplete);
    }

    // Checks the address before it sends the request.
    void Submit() {
        char16_t email[EMAIL_CAPACITY];
        CtlEditGetText(Child(CHILD_EMAIL), EMAIL_CAPACITY, email);
        if (const char16_t* error = FindError(email))
            return ShowError(error);
        // The password is read only after the address has passed, and this copy is wiped once the
        // request has been made. It takes explicit_bzero, since the compiler may drop a plain
        // memset of a buffer that is not read again.
        char16_t password[PASSWORD_CAPACITY];
        CtlEditGetText(Child(CHILD_PASSWORD), PASSWORD_CAPACITY, password);
        WaitForServer(CHILD_WAIT, GcTypeAccountName);
        GcChangeAccountName(email, password);
        explicit_bzero(password, sizeof password);
    }
    // Returns a message that says what is wrong with the new address, or null.
    const char16_t* FindError(const char16_t* email) const {
        // The order decides which message wins: an invalid address, then one equal to the current
        // name, then a second box that differs. With the current name in the first box and
        // something else in the second, the player is told that the address is unchanged. Only the
        // first box is validated, since the second has to equal it anyway.
        enum : u32 { TEXT_EMAILS_DIFFER = 316, TEXT_EMAIL_UNCHANGED = 317, TEXT_INVALID_EMAIL = 1276 };
        char16_t markedEmail[EMAIL_CAPACITY];
        const bool isInvalid = GmNameValidateEmail(markedEmail, email, EMAIL_CAPACITY, 0);
        if (isInvalid)
            return TextEncodeIdArgs(TEXT_INVALID_EMAIL, {{TextStr1, markedEmail}});
        char16_t currentEmail[GcAccountNameSize];
        GcGetAccountName(currentEmail, std::size(currentEmail));
        if (StrCompareNW(email, currentEmail) == 0)
            return TextEncodeId(TEXT_EMAIL_UNCHANGED);
        char16_t emailAgain[EMAIL_CAPACITY];
        CtlEditGetText(Child(CHILD_EMAIL_AGAIN), EMAIL_CAPACITY, emailAgain);
        if (StrCompareNW(email, emailAgain) != 0)
            return TextEncodeId(TEXT_EMAILS_DIFFER);
        return nullptr;
    }
    void ShowError(const char16_t* message) { UiMessageBoxCreate(frame, CHILD_MESSAGE, message); }

    // Setting text from code sends no change notification, so the button has to be updated
    // explicitly. With the password now empty, it ends up disabled until the player types one.
    void TryAgain() {
        CtlEditSetText(Child(CHILD_PASSWORD), u"");
        FrameEnable(frame, true);
        FrameSetFocus(Child(CHILD_PASSWORD));
        UpdateSubmitButton();
    }
};

}  // namespace

intptr_t ActCtlChangeEmailProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CCtlChangeEmail>(msg, a, b);
}
