#pragma once
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Frame/FrInput.h"

#include <utility>

// Of a button that may be about something else when the second press of a double click comes: that one doesn't count.
class UiMeantClick {
public:
    // For each notification of the button; subject: what a click would be about now.
    bool Hears(const FrameNotify& notify, u64 subject) {
        if (notify.code == FRAME_NOTIFY_MOUSE_DOWN) {
            const bool isSecond = notify.a.Ref<FrameMouseMsg>().doubleClick;
            m_isStray = isSecond && subject != m_subject;
            if (!isSecond)
                m_subject = subject;
        }
        return notify.code == CTL_BTN_NOTIFY_CLICK && !std::exchange(m_isStray, false);
    }

private:
    u64 m_subject = 0;
    bool m_isStray = false;
};
