#include "Engine/Controls/CtlDef.h"

#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlEdit.h"

#include <algorithm>

namespace {

bool IsUsable(HFrame frame) { return FrameIsShown(frame) && FrameIsEnabled(frame); }

// Returns the first descendant, in the order of creation, for which `isMatch` returns true, or 0. Skips hidden and
// disabled frames with everything in them.
template <typename Match>
HFrame FindUsableDescendant(HFrame frame, const Match& isMatch) {
    for (HFrame child = FrameGetRelative(frame, FRAME_FIRST); child;
         child = FrameGetRelative(frame, FRAME_NEXT, child)) {
        if (!IsUsable(child))
            continue;
        if (isMatch(child))
            return child;
        if (const HFrame descendant = FindUsableDescendant(child, isMatch))
            return descendant;
    }
    return 0;
}

// Clicks the nearest button with this style: in the dialog, then around it, up to the top-level window. Returns false
// if there is none. A button that has just appeared isn't clicked, since the player can't have meant it.
bool ClickButton(HFrame dialog, u32 style) {
    for (HFrame ancestor = dialog; ancestor; ancestor = FrameGetParent(ancestor)) {
        const HFrame button = FindUsableDescendant(ancestor, [style](HFrame frame) {
            return FrameHasProc(frame, CtlBtnProc) && FrameTestStyle(frame, style);
        });
        if (button) {
            if (FrameWasShownLongEnough(button))
                FrameSendMessage(button, CTL_BTN_CLICK);
            return true;
        }
        if (FrameTestStyle(ancestor, FRAME_STYLE_WINDOW))
            return false;
    }
    return false;
}

// Adds all edit boxes in the frame, in the order of creation. Skips hidden and disabled frames with everything in them.
void CollectUsableEdits(HFrame frame, std::vector<HFrame>& edits) {
    CtlForEachChild(frame, [&edits](HFrame child) {
        if (!IsUsable(child))
            return;
        if (FrameHasProc(child, CtlEditProc))
            edits.push_back(child);
        CollectUsableEdits(child, edits);
    });
}

// Sets the focus to the edit box after the current one, or to the first one. Returns false if there is none.
bool FocusNextEdit(HFrame dialog, bool isBackwards) {
    std::vector<HFrame> edits;
    CollectUsableEdits(dialog, edits);
    if (edits.empty())
        return false;
    if (isBackwards)
        std::ranges::reverse(edits);
    const auto current = std::ranges::find(edits, FrameGetFocus());
    const bool hasNext = current != edits.end() && current + 1 != edits.end();
    FrameSetFocus(hasNext ? current[1] : edits.front());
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
