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
    void OnCreate(FrameArg) override {
        enum : u32 { SUBMIT = 33, PASSWORD = 172, TITLE = 310, EMAIL = 312, AGAIN = 313 };
        char16_t account[GcAccountNameSize];
        GcGetAccountName(account, std::size(account));
        AddText(CHILD_TITLE, TextEncodeIdArgs(TITLE, {{TextStr1, account}}), 0, u"TxtTitle");
        CreateField(CHILD_EMAIL, u"EditEmail1", CHILD_EMAIL_LABEL, EMAIL, u"TxtEmail1", EMAIL_SIZE);
        CreateField(CHILD_AGAIN, u"EditEmail2", CHILD_AGAIN_LABEL, AGAIN, u"TxtEmail2", EMAIL_SIZE);
        CreateField(CHILD_PASSWORD, u"EditPass", CHILD_PASSWORD_LABEL, PASSWORD, u"TxtPass", PASSWORD_SIZE,
                    CTL_EDIT_MASKED);
        AddButton(CHILD_SUBMIT, SUBMIT, u32(CTL_BTN_DEFAULT) | FRAME_STYLE_DISABLED, u"BtnSubmit");
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL, u"BtnCancel");
        FrameApplyForm(frame, u"ActCtlChangeEmail");
        FrameSetFocus(Child(CHILD_EMAIL));
    }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.childId) {
        case CHILD_EMAIL:
        case CHILD_AGAIN:
        case CHILD_PASSWORD:
            if (notify.code == CTL_EDIT_NOTIFY_CHANGED)
                UpdateButton();
            break;
        case CHILD_SUBMIT:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                Submit();
            break;
        case CHILD_CANCEL:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                FrameNotifyParent(frame, ACT_EMAIL_NOTIFY_CANCELLED);
            break;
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
        Close(CHILD_WAIT);
        FrameUnregisterMessage(frame, FRAME_MSG_APP_EVENT);
        switch (static_cast<const GcAccountNameResult*>(event.data)->result) {
        case GcResultOk: FrameNotifyParent(frame, ACT_EMAIL_NOTIFY_CHANGED, event.data); break;
        case GcResultCancelled: FrameEnable(frame, true); break;
        default: UiErrorSetText(frame, CHILD_MESSAGE, GcEventAccountName, event.data);
        }
    }

private:
    enum : u32 {
        CHILD_TITLE, CHILD_EMAIL, CHILD_AGAIN, CHILD_PASSWORD, CHILD_EMAIL_LABEL, CHILD_AGAIN_LABEL,
        CHILD_PASSWORD_LABEL, CHILD_SUBMIT, CHILD_CANCEL, CHILD_WAIT, CHILD_MESSAGE,
    };
    static constexpr u32 EMAIL_SIZE = GcAccountNameSize, PASSWORD_SIZE = 102;

    void CreateField(u32 id, const char16_t* name, u32 labelId, u32 label, const char16_t* labelName, u32 size,
                     u32 style = 0) {
        HFrame text = AddText(labelId, TextEncodeId(label), 0, labelName);
        FrameSendMessage(text, CTL_TEXT_SET_COLOR, &UI_COLOR_LABEL);
        FrameSendMessage(FrameCreate(frame, style, id, UiEditBoxClass, {}, name), CTL_EDIT_SET_MAX_LENGTH, size);
    }
    void UpdateButton() {
        bool isComplete = true;
        for (u32 field : {CHILD_EMAIL, CHILD_AGAIN, CHILD_PASSWORD})
            isComplete &= Send(field, CTL_EDIT_GET_LENGTH) != 0;
        Enable(CHILD_SUBMIT, isComplete);
    }

    void Submit() {
        enum : u32 { NOT_THE_SAME = 316, NOT_ANOTHER = 317, NO_ADDRESS = 1276 };
        char16_t email[EMAIL_SIZE], again[EMAIL_SIZE], marked[EMAIL_SIZE], account[GcAccountNameSize];
        CtlEditGetText(Child(CHILD_EMAIL), EMAIL_SIZE, email);
        CtlEditGetText(Child(CHILD_AGAIN), EMAIL_SIZE, again);
        GcGetAccountName(account, std::size(account));
        if (GmNameValidateEmail(marked, email, EMAIL_SIZE, 0))
            return Refuse(TextEncodeIdArgs(NO_ADDRESS, {{TextStr1, marked}}));
        if (StrCompareNW(email, account) == 0)
            return Refuse(TextEncodeId(NOT_ANOTHER));
        if (StrCompareNW(email, again) != 0)
            return Refuse(TextEncodeId(NOT_THE_SAME));

        char16_t password[PASSWORD_SIZE];
        CtlEditGetText(Child(CHILD_PASSWORD), PASSWORD_SIZE, password);
        WaitForServer(CHILD_WAIT, GcTypeAccountName);
        GcChangeAccountName(email, password);
        explicit_bzero(password, sizeof password);
    }
    void Refuse(const char16_t* why) { UiMessageBoxCreate(frame, CHILD_MESSAGE, why); }

    void TryAgain() {
        CtlEditSetText(Child(CHILD_PASSWORD), u"");
        FrameEnable(frame, true);
        FrameSetFocus(Child(CHILD_PASSWORD));
        UpdateButton();
    }
};

}  // namespace

intptr_t ActCtlChangeEmailProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiDialog<CCtlChangeEmail>(msg, a, b);
}
