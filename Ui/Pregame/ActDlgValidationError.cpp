/*
 * Offers the ways to go on with an account whose e-mail address isn't confirmed. Changing the
 * address, continuing and cancelling are only reported to the parent, where CFrLogin::OnValidation
 * closes the dialog and takes the next step. Sending the mail again is handled here: SendAgain
 * starts the request, OnEvent gets its result, and an error box lets the player try again or go
 * back to the links.
 */
#include "Ui/Pregame/ActDlgValidationError.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Controls/Margins.h"
#include "Engine/Text/Text.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiPage.h"

namespace {

// Tells the player that the e-mail address isn't confirmed yet, with a link for each way to continue.
class CDlgValidationError : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_NOT_CONFIRMED = 334, TEXT_CHANGE = 335, TEXT_SEND_AGAIN = 336, TEXT_CONTINUE = 337 };
        const auto& login = param.Ref<const GcLoginResult>();
        AddText(CHILD_TITLE, TextEncodeIdArgs(TEXT_NOT_CONFIRMED, {{TextStr1, login.accountName}}));
        // Only the first pair names its type. The element type of the list is deduced from it, and
        // the other braces are converted to that type, so each pair needs values of the same two
        // enums.
        for (const auto& [child, text] : {std::pair{CHILD_CHANGE, TEXT_CHANGE}, {CHILD_SEND_AGAIN, TEXT_SEND_AGAIN},
                                          {CHILD_CONTINUE, TEXT_CONTINUE}}) {
            HFrame line = AddMarkup(child, TextEncodeId(text));
            CtlTextMlSetColor(line, UI_COLOR_TEXT);
        }
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL);
        AddButton(CHILD_NEXT, UI_TEXT_NEXT, CTL_BTN_DEFAULT);       // the keyboard can't reach the links
    }

    // The next button does the same as the continue link. The error box has two answers: agreeing
    // sends the request again, and closing it makes the page usable again.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_CHANGE, CTL_TEXT_ML_NOTIFY_CLICK))
            FrameNotifyParent(frame, ACT_VALIDATION_NOTIFY_CHANGE);
        else if (notify.Is(CHILD_CONTINUE, CTL_TEXT_ML_NOTIFY_CLICK) || notify.Is(CHILD_NEXT, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, ACT_VALIDATION_NOTIFY_CONTINUE);
        else if (notify.Is(CHILD_CANCEL, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, ACT_VALIDATION_NOTIFY_CANCELLED);
        else if (notify.Is(CHILD_SEND_AGAIN, CTL_TEXT_ML_NOTIFY_CLICK) ||
                 notify.Is(CHILD_ERROR, UI_ERROR_NOTIFY_AGREED))
            SendAgain();
        else if (notify.Is(CHILD_ERROR, UI_ERROR_NOTIFY_CLOSED))
            FrameEnable(frame, true);
    }

    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code != GcEventValidation)
            return;
        // Each request has one result, so the page stops listening as soon as it has it.
        FrameUnregisterMessage(frame, FRAME_MSG_APP_EVENT);
        Close(CHILD_WAIT);
        switch (GcEventValidation.Read(event.data).result) {
        // The page isn't enabled again here, because the parent closes it in response. Don't use
        // any members after this call.
        case GcResultOk: FrameNotifyParent(frame, ACT_VALIDATION_NOTIFY_SENT); break;
        case GcResultCancelled: FrameEnable(frame, true); break;
        default: UiErrorSetText(frame, CHILD_ERROR, event);
        }
    }

private:
    enum : u32 { CHILD_TITLE, CHILD_CHANGE, CHILD_SEND_AGAIN, CHILD_CONTINUE, CHILD_CANCEL, CHILD_ERROR, CHILD_WAIT,
                 CHILD_NEXT };

    void Arrange(UiPlacer& placer) override {
        for (u32 child : {CHILD_TITLE, CHILD_CHANGE, CHILD_SEND_AGAIN, CHILD_CONTINUE}) {
            placer.Place(Child(child), UiPlacer::STACK_WIDE);
            placer.AddGap(MARGINS_TOP, FontHeight());
        }
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_NEXT)}, 100);
    }

    void SendAgain() {
        // The wait starts before the request, so that the page is ready when the result comes.
        WaitForServer(CHILD_WAIT, GcTypeValidation);
        GcValidationRequest();
    }
};

}  // namespace

intptr_t ActDlgValidationErrorProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CDlgValidationError>(msg, a, b);
}
