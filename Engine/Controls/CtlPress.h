#pragma once
#include "Engine/Frame/FrInput.h"

// Tracks the left mouse button on a frame. Pressing and releasing the button over the frame is a click, even if the
// pointer left the frame in between.
class CtlPress {
public:
    enum Change { NONE, CHANGED, CLICKED };    // CHANGED: IsPressed() has changed, so the frame looks different

    Change OnMessage(const FrameMsg& msg, FrameArg a) {
        const bool isDown = msg.message == FRAME_MSG_MOUSE_DOWN, isUp = msg.message == FRAME_MSG_MOUSE_UP;
        if (!isDown && !isUp && msg.message != FRAME_MSG_MOUSE_MOVE)
            return NONE;
        const auto& mouse = a.Ref<FrameMouseMsg>();
        if (isUp && mouse.button != EvtButtonLeft)
            return NONE;
        const bool wasPressed = IsPressed();
        const bool isClick = isUp && m_isHeld && mouse.inside;
        if (isDown && mouse.button == EvtButtonLeft)
            m_isHeld = true;
        if (isUp)
            m_isHeld = false;
        m_isInside = mouse.inside;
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
