#include "Ui/DlgTimeout.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Text/Text.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

#include <algorithm>
#include <cmath>

namespace {

class CTimeout : public CUiPage {
public:
    static constexpr UiBase BASE = {UiDlgFrameProc, DLG_MSG_HAS_NO | DLG_MSG_HAS_YES};
    void OnCreate(FrameArg param) override { m_text = param.Ptr<const char16_t>(); }

    // Called every second. The timer's id is the number of seconds that remained when it was set. The timer can be
    // late, so subtract the time that has really passed.
    void OnTimer(const FrameTimerMsg& timer) override {
        constexpr u32 textWithSeconds = 1416;
        const u32 elapsed = u32(std::lround(timer.seconds));
        const u32 remaining = timer.id > elapsed ? timer.id - elapsed : 0;
        const char16_t* text =
            TextEncodeIdArgs(textWithSeconds, {{TextEncoded1, m_text.c_str()}, {TextNum1, remaining}});
        FrameSendMessage(frame, DLG_MSG_SET_TEXT, text);
        if (remaining)
            return FrameSetTimer(frame, remaining, 1);
        // The player hasn't answered in time, which counts as No. The parent may destroy the dialog when notified.
        FrameNotifyParent(frame, DLG_MSG_NOTIFY_NO);
        if (FrameIsValid(frame))
            FrameDestroy(frame);
    }

private:
    std::u16string m_text;
};

}  // namespace

intptr_t DlgTimeoutProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTimeout>(msg, a, b); }

void DlgTimeoutStart(HFrame dialog, u32 seconds) { FrameSetTimer(dialog, seconds, 0); }
