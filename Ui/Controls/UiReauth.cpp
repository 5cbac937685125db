/*
 * Places a login button and an explanation in its frame, and opens the login page as a child that
 * fills the frame when the button is clicked. The button stays disabled until that page reports
 * that it was closed, so the player can then try again.
 */
#include "Ui/Controls/UiReauth.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Text/Text.h"
#include "Ui/UiError.h"
#include "Ui/UiPage.h"

namespace {

class CReauth : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 textExplanation = 484, textLogIn = 485;
        AddButton(CHILD_BUTTON, textLogIn, CTL_BTN_DEFAULT);
        AddText(CHILD_LABEL, TextEncodeId(textExplanation), CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_BUTTON, CTL_BTN_NOTIFY_CLICK)) {
            // A second click would otherwise create another child with the id CHILD_PAGE.
            Enable(CHILD_BUTTON, false);
            FrameCreate(frame, FRAME_STYLE_FILL, CHILD_PAGE, UiReauthPageProc);
        } else if (notify.Is(CHILD_PAGE, UI_ERROR_NOTIFY_CLOSED)) {
            Enable(CHILD_BUTTON, true);
        }
    }
    void OnMeasure(const FrameMeasureMsg&) override {}        // the parent determines the size
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        const FrameSize size = client.Size();
        // The label leaves an eighth of the width free on both sides and spans 45% to 95% of the
        // height.
        FrameSetRect(Child(CHILD_LABEL), {size.width / 8, size.height * 0.45f}, {size.width * 0.75f, size.height / 2});
        const FrameSize button = FrameGetDesiredSize(Child(CHILD_BUTTON), size);
        FrameSetRect(Child(CHILD_BUTTON), {(size.width - button.width) / 2, size.height / 4}, button);
    }

private:
    enum : u32 { CHILD_BUTTON, CHILD_LABEL, CHILD_PAGE };
};

}  // namespace

intptr_t UiReauthProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CReauth>(msg, a, b); }
