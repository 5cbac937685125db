#include "Ui/Controls/UiCtlTipButton.h"
#include "Engine/Frame/FrInput.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

// A button with the border of a tooltip around it.
intptr_t UiCtlTipButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, UiCtlTipProc))
        return 0;
    // These messages are for the button.
    if (msg.message >= FRAME_MSG_USER)
        return FrameSendMessage(FrameGetChild(msg.frame, 0), msg.message, a, b);
    switch (msg.message) {
    case FRAME_MSG_CREATE: {
        constexpr u32 generalStyles = 0x3FF;      // the others are for the button
        FrameCreate(msg.frame, (msg.style & ~generalStyles) | FRAME_STYLE_FILL | FRAME_STYLE_RESIZE_PARENT, 0,
                    UiCtlBtnProc, a.Ref<FrameArg>());
        break;
    }
    case FRAME_MSG_ENABLE: {
        const bool isEnabled = bool(a);
        const HFrame button = FrameGetChild(msg.frame, 0);
        FrameEnable(button, isEnabled);
        // While the button is disabled, neither frame reacts to the mouse.
        constexpr u32 allFlags = ~0u;
        for (HFrame frame : {msg.frame, button}) {
            if (isEnabled)
                FrameSetMouseFlags(frame, FRAME_MOUSE_DEFAULT, 0);
            else
                FrameSetMouseFlags(frame, 0, allFlags);
        }
        break;
    }
    case FRAME_MSG_GET_INSETS: {
        FrameDefaultProc(msg, a, b);
        FrameRect& insets = b.Ref<FrameRect>();
        constexpr f32 overlap = 2;                // of the button and the inner edge of the border
        insets = {insets.left - overlap, insets.bottom - overlap, insets.right - overlap, insets.top - overlap};
        return 0;
    }
    case FRAME_MSG_CHILD_NOTIFY: {
        const auto& notify = a.Ref<FrameNotify>();
        return notify.code >= FRAME_NOTIFY_USER ? FrameNotifyParent(msg.frame, notify.code, notify.a, notify.b) : 0;
    }
    case FRAME_MSG_MEASURE: UiCtlMeasureChild(msg.frame, 0, a.Ref<FrameMeasureMsg>()); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}
