#include "Ui/Game/Agent/GmAgentDialogue.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Time.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/CommCli.h"
#include "Ui/Controls/UiFrameQueue.h"
#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Notice/GmNotice.h"
#include "Ui/UiApi.h"
#include "Ui/UiSkin.h"

namespace {

class CDialogue : public CGmNotice {
public:
    static constexpr auto Messages() {
        return UiMessages{On<&CDialogue::OnFollowed>(UI_QUEUE_CHILD_FOLLOWED), CGmNotice::Messages()};
    }

    void OnCreate(FrameArg param) override {
        const auto& speech = param.Ref<const AgentSpeechMsg>();
        m_agent = speech.agent;
        m_name = speech.name;
        m_text = speech.text;
        m_seconds = f32(speech.durationMs) / 1000;
        FrameSetAlpha(frame, 0);
        FrameSetFont(FrameCreate(frame, SIZES, NAME, CtlTextMlProc, speech.name), UI_FONT_HEADING);
        FrameSetFont(FrameCreate(frame, SIZES, TEXT, CtlTextMlProc, speech.text), UI_FONT_LABEL);
        CreatePortrait();
        // Add the line to the chat immediately: this box may be shown late, or never if the player travels.
        const ChatMsg line = {.channel = CHAT_TEAM, .text = m_text.c_str(), .name = m_name.c_str(), .agent = m_agent,
                              .isCopy = true};
        NotifyWindows(UI_MSG_CHAT_AGENT, line);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(TEXT, CTL_TEXT_ML_NOTIFY_SHOWN))
            SetReadingTime(notify.frame);
    }
    void OnTimeTick(const FrameTickMsg&) override { UpdatePortraitOpacity(); }
    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button == EvtButtonLeft && press.doubleClick)
            FrameDestroy(frame);
    }

    // Called when another box is waiting in the queue. Shortens the time for which this one is shown.
    void OnFollowed() {
        if (m_shownAtMs && m_seconds + FADE_SECONDS > BRIEF_SECONDS &&
            FrameNotifyParent(frame, UI_QUEUE_NOTIFY_IS_SHOWN))
            LimitShownTime();
    }

private:
    enum : u32 { NAME, TEXT, PORTRAIT };
    static constexpr f32 BRIEF_SECONDS = 4;

    void LimitShownTime() {
        FrameSetTimer(frame, 0, std::max(BRIEF_SECONDS - f32(TimeGetMs() - *m_shownAtMs) / 1000, 0.f));
    }
    void OnShown() override {
        m_shownAtMs = TimeGetMs();
        CreatePortrait();
        if (m_seconds > BRIEF_SECONDS && FrameNotifyParent(frame, UI_QUEUE_NOTIFY_IS_FOLLOWED))
            LimitShownTime();
        UiPlaySound(FileIdToName(GM_FILE_DIALOGUE_SOUND), false);
    }

    // Does nothing if there is a portrait already, or if the agent isn't a character.
    void CreatePortrait() {
        constexpr DollMouse noMouse = {false, false, DOLL_VIEW_NONE};
        constexpr DollFocus portrait = {DOLL_VIEW_PORTRAIT, true};
        if (Child(PORTRAIT) || AgentViewGetKind(m_agent) != AV_KIND_CHARACTER)
            return;
        u32 style = SIZES | DOLL_GLOW_APART;
        if (AgentViewGetPlayerNumber(m_agent))
            style |= DOLL_FROZEN;                   // a player's portrait keeps its equipment
        const HFrame doll = FrameCreate(frame, style, PORTRAIT, GmDollProc);
        if (!GmDollShowOverride(doll, m_agent) && !GmDollShowModel(doll, m_agent))
            return FrameDestroy(doll);
        FrameAddProc(doll, UiWindowFrameProc, UI_FRAME_OVERLAY);
        UiIgnoreMouse(doll);
        FrameSendMessage(doll, DOLL_SET_MOUSE, &noMouse);
        FrameSendMessage(doll, DOLL_FOCUS, &portrait);
        UpdatePortraitOpacity();
        FrameUpdateSize(doll);
        RegisterMessages({FRAME_MSG_TICK});         // OnTimeTick fades the portrait
    }

    // The portrait is a doll, and dolls don't fade along with their parent.
    void UpdatePortraitOpacity() const {
        const f32 alpha = FrameGetAlpha(frame);
        Send(PORTRAIT, DOLL_SET_ALPHA, &alpha);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 side = 70, gap = 4;
        const u32 edge = FrameTestStyle(frame, GM_DIALOGUE_PORTRAIT_RIGHT) ? MARGINS_RIGHT : MARGINS_LEFT;
        // Place the portrait with a copy of the placer, so that it takes no height away from the text next to it.
        const FrameSize portrait = UiPlacer(placer).Place(Child(PORTRAIT), edge | MARGINS_TOP,
                                                          {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, side, side});
        const f32 fullWidth = placer.remaining.Width();
        placer.AddGap(edge, Child(PORTRAIT) ? side + gap : 0);
        placer.Place(Child(NAME), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, FontHeight());
        placer.Place(Child(TEXT), UiPlacer::STACK_WIDE);
        // The name and the text fill the width. The portrait may be taller than they are.
        placer.totalSize = {fullWidth, std::max(placer.totalSize.height, portrait.height)};
    }

    u32 m_agent = 0;
    std::u16string m_name, m_text;                  // encoded strings
    std::optional<u32> m_shownAtMs;
};

}  // namespace

intptr_t GmAgentDialogueProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        a.Ref<FrameProcQuery>().baseProc = UiCtlTipProc;
        a.Ref<FrameProcQuery>().baseFlags = UI_TIP_CLOSABLE;
    }
    return UiCtlInstance<CDialogue>(msg, a, b);
}
