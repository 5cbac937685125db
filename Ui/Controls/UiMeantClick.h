#pragma once
#include "Base/rtl/Time.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Frame/FrInput.h"

#include <utility>

// Of a button that may be about something else when the second press of a double click comes: that one doesn't count.
// Who goes on clicking means it.
class UiMeantClick {
public:
    // For each notification of the button; subject: what a click would be about now.
    bool Hears(const FrameNotify& notify, u64 subject) {
        if (notify.code == FRAME_NOTIFY_MOUSE_DOWN) {
            constexpr u32 quickMs = 500;
            const u32 now = TimeGetMs();
            const bool isQuick =
                notify.a.Ref<FrameMouseMsg>().doubleClick || (m_presses > 1 && now - m_pressMs <= quickMs);
            m_presses = isQuick ? m_presses + 1 : 1;
            m_isStray = m_presses == 2 && subject != m_subject;
            m_subject = subject;
            m_pressMs = now;
        }
        return notify.code == CTL_BTN_NOTIFY_CLICK && !std::exchange(m_isStray, false);
    }

private:
    u64  m_subject = 0;
    u32  m_pressMs = 0, m_presses = 0;              // the last press, and how many came quickly one after another
    bool m_isStray = false;
};
