/*
 * Offers a button with which the player drops the item that the character is carrying. OnCreate()
 * and the two bundle messages all go through UpdateButton(), which decides whether the button is
 * enabled and visible. A click only sends the request; the button disappears when the message
 * about the drop arrives.
 */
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
    static constexpr auto Messages() {
        return UiMessages{
            On<&CBundle::OnBundleTaken>(UI_MSG_BUNDLE_TAKEN), On<&CBundle::OnBundleDropped>(UI_MSG_BUNDLE_DROPPED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textDropItem = 762;
        UiIgnoreMouse(frame);
        // Starts disabled and transparent, which is the state that UpdateButton() expects for a
        // character without a bundle.
        const u32 style = CTL_BTN_BACKGROUND | SIZES | FRAME_STYLE_FILL | FRAME_STYLE_DISABLED;
        FrameSetAlpha(FrameCreate(frame, style, BUTTON, UiCtlTipButtonProc, TextEncodeId(textDropItem)), 0);
        const u32 agent = CharCliGetOwnAgentId();
        // Covers a bundle that was taken before this frame existed. Without an agent, the result
        // is false and nothing changes.
        UpdateButton(agent, agent && CharCliGetAgentBundle(agent));
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_BTN_NOTIFY_CLICK)
            CharCliSendDropBundle();
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        UiCtlMeasureChild(frame, BUTTON, measure);
        measure.size->width = std::max(measure.size->width, measure.width);
    }

    void OnBundleTaken(const AgentValueMsg& bundle) { UpdateButton(bundle.agent, bundle.value != 0); }
    void OnBundleDropped(u32 agent) { UpdateButton(agent, false); }

private:
    enum : u32 { BUTTON };

    // Ignores other agents, and also a state that is already shown, which would restart the fade.
    // Taking a bundle fades from 0 to 1, dropping it from 1 to 0.
    void UpdateButton(u32 agent, bool isCarrying) {
        HFrame button = Child(BUTTON);
        if (agent == CharCliGetOwnAgentId() && isCarrying != FrameIsEnabled(button)) {
            FrameEnable(button, isCarrying);
            FrameAnimateAlpha(button, 0, f32(!isCarrying), f32(isCarrying), 0.15f);
        }
    }
};

}  // namespace

intptr_t GmBundleProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CBundle>(msg, a, b); }
