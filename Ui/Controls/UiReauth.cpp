#include "Ui/Controls/UiReauth.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Text/Text.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"

intptr_t UiReauthProc(const FrameMsg& msg, FrameArg a, FrameArg) {
    enum : u32 { BUTTON, LABEL, PAGE };
    auto child = [&](u32 id) { return FrameGetChild(msg.frame, id); };
    switch (msg.message) {
    case FRAME_MSG_CREATE: {
        constexpr u32 why = 484, logIn = 485;
        FrameCreate(msg.frame, CTL_BTN_BACKGROUND | CTL_BTN_DEFAULT | FRAME_STYLE_SIZE_PARENT, BUTTON, UiCtlBtnProc,
                    TextEncodeId(logIn));
        FrameCreate(msg.frame, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, LABEL, CtlTextProc, TextEncodeId(why));
        break;
    }
    case FRAME_MSG_CHILD_NOTIFY: {
        const auto& notify = a.Ref<FrameNotify>();
        if (notify.childId == BUTTON && notify.code == CTL_BTN_NOTIFY_CLICK) {
            FrameEnable(child(BUTTON), false);
            FrameCreate(msg.frame, FRAME_STYLE_FILL, PAGE, UiReauthPageProc);
        } else if (notify.childId == PAGE && notify.code == UI_ERROR_NOTIFY_CLOSED) {
            FrameEnable(child(BUTTON), true);
        }
        break;
    }
    case FRAME_MSG_CLIENT_SIZE: {
        const FrameSize size = a.Ref<FrameClientSizeMsg>().Size();
        FrameSetRect(child(LABEL), {size.width / 8, size.height * 0.45f}, {size.width * 0.75f, size.height / 2});
        const FrameSize button = FrameGetDesiredSize(child(BUTTON), size);
        FrameSetRect(child(BUTTON), {(size.width - button.width) / 2, size.height / 4}, button);
        break;
    }
    }
    return 0;
}
