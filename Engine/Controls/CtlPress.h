#pragma once
#include "Engine/Frame/FrInput.h"

// Tracks the left mouse button on a frame. Pressing and releasing the button over the frame is a click, even if the
// pointer left the frame in between.
class CtlPress {
public:
    enum Change { NONE, CHANGED, CLICKED };    // CHANGED: IsPressed() has changed, so the frame looks different

    Change OnMessage(const FrameMsg& msg, FrameArg a) {
        const bool wasPressed = IsPressed();
        switch (msg.message) {
        case FRAME_MSG_MOUSE_DOWN: {
            const auto& mouse = a.Ref<FrameMouseMsg>();
            if (mouse.button == EvtButtonLeft)
                m_isHeld = true;
            m_isInside = mouse.inside;
            break;
        }
        case FRAME_MSG_MOUSE_MOVE:
            m_isInside = a.Ref<FrameMouseMsg>().inside;
            break;
        case FRAME_MSG_MOUSE_UP: {
            const auto& mouse = a.Ref<FrameMouseMsg>();
            if (mouse.button != EvtButtonLeft)
                return NONE;
            const bool isClick = m_isHeld && mouse.inside;
            m_isHeld = false;
            m_isInside = mouse.inside;
            if (isClick)
                return CLICKED;
            break;
        }
        }
        return IsPressed() != wasPressed ? CHANGED : NONE;
    }
    bool IsHeld() const { return m_isHeld; }
    bool IsPressed() const { return m_isHeld && m_isInside; }

private:
    bool m_isHeld = false;
    bool m_isInside = false;
};
