#include "Engine/Controls/CtlDef.h"

#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlEdit.h"

namespace {

bool IsUsable(HFrame frame) { return FrameIsShown(frame) && FrameIsEnabled(frame); }

// Visits what a frame holds in the order of creation, without what is hidden or disabled, until `visit` returns true.
template <typename Visit>
HFrame Find(HFrame frame, const Visit& visit) {
    for (HFrame child = FrameGetRelative(frame, FRAME_FIRST); child;
         child = FrameGetRelative(frame, FRAME_NEXT, child)) {
        if (!IsUsable(child))
            continue;
        if (visit(child))
            return child;
        if (const HFrame found = Find(child, visit))
            return found;
    }
    return 0;
}

bool ClickButton(HFrame dialog, u32 style) {
    for (HFrame around = dialog; around; around = FrameGetParent(around)) {
        const HFrame button = Find(around, [style](HFrame frame) {
            return FrameHasProc(frame, CtlBtnProc) && FrameTestStyle(frame, style);
        });
        if (button) {
            if (FrameWasShownLongEnough(button))
                FrameSendMessage(button, CTL_BTN_CLICK);
            return true;
        }
        if (FrameTestStyle(around, FRAME_STYLE_WINDOW))
            return false;
    }
    return false;
}

bool FocusNextEdit(HFrame dialog, bool isBackwards) {
    std::vector<HFrame> edits;
    Find(dialog, [&edits](HFrame frame) {
        if (FrameHasProc(frame, CtlEditProc))
            edits.push_back(frame);
        return false;
    });
    if (edits.empty())
        return false;
    if (isBackwards)
        std::ranges::reverse(edits);
    const auto current = std::ranges::find(edits, FrameGetFocus());
    FrameSetFocus(current == edits.end() || current + 1 == edits.end() ? edits.front() : current[1]);
    return true;
}

} // namespace

bool CtlDefHandleKey(HFrame dialog, u32 key, u32 modifiers) {
    switch (key) {
    case EvtKeyEnter:
    case EvtKeyKeypadEnter: return ClickButton(dialog, CTL_BTN_DEFAULT | CTL_BTN_ALSO_DEFAULT);
    case EvtKeyEscape: return ClickButton(dialog, CTL_BTN_CANCEL);
    case EvtKeyTab: return FocusNextEdit(dialog, modifiers & EvtModShift);
    }
    return false;
}

intptr_t CtlDefProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_KEY_DOWN) {
        const auto& key = a.Ref<FrameKeyMsg>();
        if (key.repeat == 0 && CtlDefHandleKey(msg.frame, key.code, key.modifiers))
            return 0;
    }
    return FrameDefaultProc(msg, a, b);
}
