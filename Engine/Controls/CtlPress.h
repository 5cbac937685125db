#pragma once
#include "Engine/Frame/FrInput.h"

// Tracks the left mouse button on a frame. Pressing and releasing the button over the frame is a click, even if the
// pointer left the frame in between.
class CtlPress {
public:
    enum Change { NONE, CHANGED, CLICKED };             // CHANGED: IsPressed() has changed

    Change OnMessage(const FrameMsg& msg, FrameArg a) {
        const bool wasPressed = IsPressed();
        bool isClick = false;
        switch (msg.message) {
        case FRAME_MSG_MOUSE_DOWN: m_isHeld |= a.Ref<FrameMouseMsg>().button == EvtButtonLeft; break;
        case FRAME_MSG_MOUSE_MOVE: break;
        case FRAME_MSG_MOUSE_UP:
            if (a.Ref<FrameMouseMsg>().button != EvtButtonLeft)
                return NONE;
            isClick = m_isHeld && a.Ref<FrameMouseMsg>().inside;
            m_isHeld = false;
            break;
        default: return NONE;
        }
        m_isInside = a.Ref<FrameMouseMsg>().inside;
        if (isClick)
            return CLICKED;
        return IsPressed() != wasPressed ? CHANGED : NONE;
    }
    bool IsHeld() const { return m_isHeld; }
    bool IsPressed() const { return m_isHeld && m_isInside; }

private:
    bool m_isHeld = false;
    bool m_isInside = false;
};
