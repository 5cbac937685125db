#pragma once
#include "Engine/Controls/CtlInstance.h"
#include "Ui/UiPage.h"

// A page with many messages of its own, which it sorts in one switch. For TCtlInstance; its OnMessage ends with this.
class CUiPanel : public CUiPage {
public:
    explicit CUiPanel(const FrameMsg& msg) { frame = msg.frame; }
    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        Hear(msg, a, b);
        return FrameDefaultProc(msg, a, b);
    }

protected:
    ~CUiPanel() = default;
    bool HasStyle(u32 mask) const { return FrameTestStyle(frame, mask); }
};

// Of a frame that only shows something: the mouse goes through it.
inline HFrame UiIgnoreMouse(HFrame frame) {
    FrameSetMouseFlags(frame, 0, ~0u);
    return frame;
}
