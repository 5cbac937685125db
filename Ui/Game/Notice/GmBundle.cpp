#include "Ui/Game/Notice/GmBundle.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliLook.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Ui/Controls/UiCtlTipButton.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"

namespace {

class CBundle final : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 dropItem = 762;
        UiIgnoreMouse(frame);
        const u32 style = CTL_BTN_BACKGROUND | SIZES | FRAME_STYLE_FILL | FRAME_STYLE_DISABLED;
        FrameSetAlpha(FrameCreate(frame, style, BUTTON, UiCtlTipButtonProc, TextEncodeId(dropItem)), 0);
        const u32 agent = CharCliGetOwnAgentId();
        SetCarried(agent, agent && CharCliGetAgentBundle(agent));
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_BTN_NOTIFY_CLICK)
            CharCliSendDropBundle();
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        UiCtlMeasureChild(frame, BUTTON, measure);
        measure.size->width = std::max(measure.size->width, measure.width);
    }

    intptr_t OnTaken(FrameArg a, FrameArg) {
        const auto [agent, item] = a.Ref<const AgentValueMsg>();
        return SetCarried(agent, item != 0);
    }
    intptr_t OnDropped(FrameArg agent, FrameArg) { return SetCarried(agent.U32(), false); }
    static constexpr UiMessage<CBundle> MESSAGES[] = {{UI_MSG_BUNDLE_TAKEN, &CBundle::OnTaken},
                                                      {UI_MSG_BUNDLE_DROPPED, &CBundle::OnDropped}};

private:
    enum : u32 { BUTTON };

    intptr_t SetCarried(u32 agent, bool carries) {
        HFrame button = Child(BUTTON);
        if (agent == CharCliGetOwnAgentId() && carries != FrameIsEnabled(button)) {
            FrameEnable(button, carries);
            FrameAnimateAlpha(button, 0, f32(!carries), f32(carries), 0.15f);
        }
        return 0;
    }
};

}  // namespace

intptr_t GmBundleProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CBundle>(msg, a, b); }
