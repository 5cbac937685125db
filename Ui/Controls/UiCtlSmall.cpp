#include "Ui/Controls/UiCtlSmall.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Text/Text.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"

// An edit box that gives up the keyboard focus after Enter, Escape or Tab, unless its flags exclude that key.
intptr_t UiCtlEditReleaseFocusProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        a.Ref<FrameProcQuery>().baseProc = UiEditBoxClass;
        return 0;
    }
    if (msg.message == FRAME_MSG_NOTIFY_SELF) {
        const u32 code = a.Ref<FrameNotify>().code;
        const bool isKey = code >= CTL_EDIT_NOTIFY_ENTER && code <= CTL_EDIT_NOTIFY_TAB;
        if (isKey) {
            // The flags are in the order of the notifications.
            const u32 keepFocusFlag = UI_EDIT_KEEP_ON_ENTER << (code - CTL_EDIT_NOTIFY_ENTER);
            if (!(msg.procFlags & keepFocusFlag))
                FrameSetFocus(0);
        }
    }
    return FrameDefaultProc(msg, a, b);
}

// Makes a frame slightly transparent while the pointer isn't over it.
intptr_t UiHoverFadeProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr f32 idleAlpha = 0.7f, fadeSeconds = 0.2f;
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        FrameSetAlpha(msg.frame, idleAlpha);
        FrameRegisterMessage(msg.frame, FRAME_MSG_MOUSE_OVER_CHANGED);
        break;
    case FRAME_MSG_MOUSE_OVER_CHANGED: {
        const auto& mouse = a.Ref<FrameMouseOverMsg>();
        const bool isOver = mouse.frame && FrameContains(msg.frame, mouse.frame);
        const bool wasOver = mouse.previous && FrameContains(msg.frame, mouse.previous);
        if (isOver && !wasOver)
            FrameAnimateAlpha(msg.frame, 0, idleAlpha, 1, fadeSeconds);
        else if (!isOver && wasOver)
            FrameAnimateAlpha(msg.frame, 0, 1, idleAlpha, fadeSeconds);
        break;
    }
    }
    return FrameDefaultProc(msg, a, b);
}
