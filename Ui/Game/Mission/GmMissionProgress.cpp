/*
 * Shows progress bars that follow the game's state: one for each active mission counter, and one
 * for the character's experience. A container creates a child for each counter and uses the
 * counter's index as the child's id, so that a child finds its own data by its id and skips
 * messages about other counters. The experience bar has a notice that is tied to a flag: handlers
 * only set or clear the flag, and the flag's message then creates or closes the notice. The
 * container and the experience bar arrange their children by the quarter of the screen that they
 * are in. Vertical positions count upwards from the bottom.
 */
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliMission.h"
#include "Ui/Controls/UiCtlProgress.h"
#include "Ui/Controls/UiCtlTipButton.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/GmViewArt.h"
#include "Ui/Game/Mission/GmMission.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtlHelpers.h"

#include <cmath>

namespace {

// A frame that arranges its children depending on the quarter of the screen that it is in.
class CCornerPage : public CUiPage {
public:
    // Compares the centre of the frame with the middle of the screen. Since y grows upwards, a
    // small y means the bottom half: on a screen that is 800 high, a centre at y = 100 sets
    // m_isBottom.
    void OnLayout(const FramePlacedMsg& placed) override {
        const FramePoint centre = FrameMapPoint(frame, {placed.width / 2, placed.height / 2}, 0);
        const FrameSize screen = FrameGetScreenSize();
        m_isLeft = centre.x < screen.width / 2;
        m_isBottom = centre.y < screen.height / 2;
        FrameSetTooltipPlacement(frame, FRAME_TIP_TOP | (m_isLeft ? FRAME_TIP_RIGHT : FRAME_TIP_LEFT),
                                 FRAME_TIP_TOP | (m_isLeft ? FRAME_TIP_LEFT : FRAME_TIP_RIGHT), {});
        // The children may have been arranged with the previous values of the two flags.
        FrameInvalidateLayout(frame);
    }

protected:
    // Protected, so that the class can only serve as a base.
    ~CCornerPage() = default;
    // Until the first OnLayout, the frame counts as being in the bottom left quarter.
    bool m_isLeft = true, m_isBottom = true;
};

// The bar and label of one counter. The parent must create it with the counter's index as its
// child id, because every query uses that id.
class CCounter : public CCornerPage {
public:
    // The added message matters here too: CCounters keeps an existing child when its counter is
    // added again, so the child has to read the new state itself.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCounter::OnProgressChanged>(UI_MSG_PROGRESS_CHANGED, UI_MSG_PROGRESS_ADDED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 mapWithLargeSteps = 467;
        UiIgnoreMouse(FrameCreate(frame, 0, BAR, UiCtlProgressDualProc));
        Send(BAR, CTL_PROGRESS_SET_MAXIMUM, STEPS);
        AddText(LABEL, nullptr, CTL_TEXT_SINGLE_LINE);
        m_isSmoothed = MsCliGetMapId() == mapWithLargeSteps;
        m_fraction.smoothTime = 0.5f;
        // Other counters pass a speed to the bar in Update, and need no ticks here.
        if (m_isSmoothed)
            RegisterMessages({FRAME_MSG_TICK});
        Update();
    }
    void OnTimeTick(const FrameTickMsg& tick) override {
        m_fraction.Step(tick.smoothed);
        SetFraction(m_fraction.current);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 0, textureFlags = 26;
        if (UiIsBuilding(content, layer))
            FrameAddNineSlice(frame, content.frame, FileIdToName(GM_FILE_PROGRESS_BACKGROUND), {32, 32}, UI_ART_BLEND,
                              textureFlags, layer);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        // The long side takes the offered length but at least 150, even if the container is
        // shorter. Only a horizontal counter adds room for the label, which is hidden on a
        // vertical one.
        constexpr f32 thickness = 16, minLength = 150;
        if (m_isVertical)
            *measure.size = {thickness, std::max(measure.height, minLength)};
        else
            *measure.size = {std::max(measure.width, minLength), thickness + GetLabelHeight()};
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        constexpr f32 margin = 5, gap = 2;
        // Undoes the sum from OnMeasure. With a font height of 12, a horizontal counter is 16 + 19
        // = 35 high: the bar gets the lowest 16, and the label lies from 18 to 30, which leaves 5
        // above it.
        const f32 barHeight = client.height - GetLabelHeight();
        FrameSetRect(Child(BAR), {}, {client.width, barHeight});
        FrameSetRect(Child(LABEL), {margin, barHeight + gap}, {client.width - 2 * margin, FontHeight()});
    }

    void SetVertical(bool isVertical) {
        m_isVertical = isVertical;
        FrameShow(Child(LABEL), !m_isVertical);
        FrameUpdateSize(frame);
    }
    void OnProgressChanged(const ProgressMsg& counter) {
        if (counter.index == FrameGetChildId(frame))
            Update();
    }

private:
    enum : u32 { BAR, LABEL };
    static constexpr u32 STEPS = 2048;          // of a bar

    static f32 GetFiniteOr0(f32 value) { return std::isfinite(value) ? value : 0; }
    f32 GetLabelHeight() const { return m_isVertical ? 0 : FontHeight() + 7; }
    // Converts a fraction to steps of the bar. Negative values and NaN fail the comparison and
    // give 0, and values above 1 fill the bar. 0.3 gives 614.4 + 0.5, cut to 614.
    void SetFraction(f32 fraction) {
        u32 value = 0;
        if (fraction > 0)
            value = u32(std::min(fraction, 1.0f) * STEPS + 0.5f);       // rounded
        Send(BAR, CTL_PROGRESS_SET_VALUE, value);
    }

    // Shows the state of the counter. On maps where it changes in large steps, the bar moves to the new value smoothly.
    void Update() {
        MissionProgress counter;
        // Without data for this index, the bar and the label keep what they last showed.
        if (!MsCliGetProgress(FrameGetChildId(frame), &counter))
            return;
        CtlTextSetText(Child(LABEL), counter.label);
        if (counter.tooltip)
            UiTipSetText(frame, counter.tooltip);
        if (m_isSmoothed) {
            // Only the target changes here. OnTimeTick moves the current value towards it and
            // updates the bar.
            m_fraction.target = GetFiniteOr0(counter.fraction);
        } else {
            // The counter's speed is in fractions of the bar, so 0.01 becomes 20.48 steps.
            const f32 stepsPerSecond = GetFiniteOr0(counter.speed * STEPS);
            SetFraction(counter.fraction);
            Send(BAR, CTL_PROGRESS_SET_SPEED, &stepsPerSecond);
        }
        Send(BAR, UI_DUAL_BAR_SET_MARKS, counter.style);
        Send(BAR, UI_DUAL_BAR_SET_FILL, &counter.color1);
        Send(BAR, UI_DUAL_BAR_SET_BORDER, &counter.color2);
    }

    bool m_isVertical = false, m_isSmoothed = false;
    SmoothedValue<f32> m_fraction;
};

class CCounters : public CCornerPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCounters::OnAdded>(UI_MSG_PROGRESS_ADDED), On<&CCounters::OnRemoved>(UI_MSG_PROGRESS_REMOVED),
        };
    }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        MissionProgress counter;
        // Picks up the counters that already exist. Later ones arrive through OnAdded.
        for (u32 index = 0; index < MISSION_PROGRESS_COUNT; ++index)
            if (MsCliGetProgress(index, &counter))
                ShowCounter(index);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = measure.Available(); }

    // Places the counters from the nearest corner of the screen inwards. Vertical ones are next to each other, and
    // horizontal ones are stacked.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        constexpr f32 columnGap = 2, rowGap = 3;
        const bool isVertical = client.width <= client.height;
        const FrameSize available = isVertical ? FrameSize{0, client.height} : FrameSize{client.width, 0};
        FramePoint offset = {};                     // of the next counter, from the corner
        for (u32 index = 0; index < MISSION_PROGRESS_COUNT; ++index) {
            const HFrame counter = Child(index);
            if (!counter)
                continue;
            // Has to come before the size is requested, because CCounter::OnMeasure depends on the
            // direction.
            UiCall(counter, &CCounter::SetVertical, isVertical);
            const FrameSize size = FrameGetDesiredSize(counter, available);
            // The offset is measured from the corner, so on the right it is subtracted from the
            // far edge. In a vertical container with a width of 60, counters with a width of 16 go
            // to x = 44 and then, with an offset of 18, to x = 26.
            const f32 x = m_isLeft ? offset.x : client.width - offset.x - size.width;
            const f32 y = m_isBottom ? offset.y : client.height - offset.y - size.height;
            FrameSetRect(counter, {x, y}, size);
            if (isVertical)
                offset.x += size.width + columnGap;
            else
                offset.y += size.height + rowGap;
        }
    }
    // A removed counter keeps its place while it fades out. The others close the gap once it is
    // being destroyed.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == FRAME_NOTIFY_DESTROYING)
            FrameInvalidateLayout(frame);
    }

    void OnAdded(const ProgressMsg& counter) { ShowCounter(counter.index); }
    void OnRemoved(const ProgressMsg& counter) {
        if (const HFrame child = Child(counter.index))
            FrameAnimateAlpha(child, FRAME_FADE_DESTROY, 1, 0, 0.3f);
    }

private:
    // Reuses the child if there is one, for example if the counter is added again while its frame
    // still fades out. A new child starts invisible, so that it doesn't flash before the
    // animation.
    void ShowCounter(u32 index) {
        if (!Child(index))
            FrameSetAlpha(FrameCreate(frame, 0, index, UiCtlInstance<CCounter>), 0);
        FrameAnimateAlpha(Child(index), 0, 0, 1, 0.2f);
        FrameInvalidateLayout(frame);
    }
};

class CLevel : public CCornerPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CLevel::OnCounterChanged>(UI_MSG_COUNTER_CHANGED),
            On<&CLevel::OnFreePointsChanged>(UI_MSG_ATTRIBUTE_FREE_POINTS), On<&CLevel::UpdateNotice>(PrMessageFlag),
        };
    }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        const HFrame bar = FrameCreate(frame, u32(FRAME_STYLE_FILL) | UI_BAR_OPEN, BAR, UiCtlProgressStyleProc);
        FrameSetMouseFlags(bar, FRAME_MOUSE_DEFAULT, 0);
        Send(BAR, UI_BAR_SET_STYLE, UI_BAR_EXPERIENCE);
        // The flag may already be set when the bar is created, and then no message would announce
        // it.
        UpdateNotice();
        UpdateBar();
    }

    // The bar fills the longer side of the frame. Its thickness depends on its length.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        // A square frame counts as wide.
        const bool isTall = measure.height > measure.width;
        if (isTall)
            *measure.size = {GetThickness(measure.height, measure.width), measure.height};
        else
            *measure.size = {measure.width, GetThickness(measure.width, measure.height)};
    }
    // Places the notice above or below the bar, whichever is farther from the edge of the screen.
    void OnLayoutChildren(const FrameClientSizeMsg& bar) override {
        if (!Child(NOTICE))
            return;
        const bool isTall = bar.width < bar.height;
        FrameSize size = FrameGetDesiredSize(Child(NOTICE), {});
        f32 left;
        if (isTall) {
            left = (bar.width - size.width) / 2;
        } else {
            // The notice is at least as wide as the bar. If it is wider, it extends towards the
            // middle of the screen: on the right, a notice of 260 at a bar of 200 starts at -60,
            // so that their right edges meet.
            size.width = std::max(size.width, bar.width);
            left = m_isLeft ? 0 : bar.width - size.width;
        }
        const f32 bottom = m_isBottom ? bar.height + 1 : -size.height - 1;
        FrameSetRect(Child(NOTICE), {left, bottom}, size);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(NOTICE, CTL_BTN_NOTIFY_CLICK)) {
            FrameNotifyParent(frame, LEVEL_PROGRESS_NOTIFY_CLICK);
            PrSetFlag(PrFlagLevelGained, 0);
        } else if (notify.Is(BAR, FRAME_NOTIFY_MOUSE_DOWN)) {
            OnBarPressed();
        }
    }

    void OnCounterChanged(u32 counter) {
        if (counter == COUNTER_LEVEL)
            PrSetFlag(PrFlagLevelGained, 1);
        if (counter == COUNTER_LEVEL || counter == COUNTER_EXPERIENCE)
            UpdateBar();
    }
    // The notice also goes away without a click, when the player's own character has no free
    // attribute points left.
    void OnFreePointsChanged(const AgentValueMsg& points) {
        if (points.agent == CharCliGetOwnAgentId() && !points.value)
            PrSetFlag(PrFlagLevelGained, 0);
    }
    // Reads the flag instead of relying on the message, so it can run at any time and repeatedly:
    // a notice that is already there is kept.
    void UpdateNotice() {
        constexpr u32 style = u32(FRAME_STYLE_WINDOW) | FRAME_STYLE_RELAYOUT_PARENT | CTL_BTN_BACKGROUND;
        constexpr u32 textLevelGained = 822;
        if (!PrGetFlag(PrFlagLevelGained))
            Close(NOTICE);
        else if (!Child(NOTICE))
            FrameCreate(frame, style, NOTICE, UiCtlTipButtonProc, TextEncodeId(textLevelGained));
        FrameInvalidateLayout(frame);
    }

private:
    enum : u32 { NOTICE, BAR };

    // Returns 8% of the length, limited to the maximum, but never less than 4, even if the maximum
    // is smaller. With a maximum of 30, a length of 200 gives 16, 600 gives 30, and 40 gives 4.
    static f32 GetThickness(f32 length, f32 maximum) {
        constexpr f32 minimum = 4, fractionOfLength = 0.08f;
        return std::max(std::min(length * fractionOfLength, maximum), minimum);
    }

    // Selects the player's character. If the action key is held, also announces the character's level.
    void OnBarPressed() const {
        constexpr u32 announceLevel = 2;
        const u32 ownAgent = CharCliGetOwnAgentId();
        if (AgentViewIsLive(ownAgent))
            AgentViewSelect(ownAgent);
        if (IsActionKeyHeld())
            CharCliSendRequest40(announceLevel, ownAgent);
    }
    void UpdateBar() {
        constexpr u32 textLevel = 821;
        const u32 experience = CharCliGetCounter(COUNTER_EXPERIENCE);
        // The bar counts from the start of the current level: with bounds of 2000 and 4600, an
        // experience of 3300 shows 1300 of 2600. At the highest level there is no next bound, and
        // 1 of 1 shows a full bar.
        const auto [start, next] = CharCliGetLevelXpBounds(experience);
        const bool isMaxLevel = next == ~0u;
        Send(BAR, CTL_PROGRESS_SET_MAXIMUM, isMaxLevel ? 1 : next - start);
        Send(BAR, CTL_PROGRESS_SET_VALUE, isMaxLevel ? 1 : experience - start);
        Send(BAR, CTL_PROGRESS_SET_CAPTION,
             TextEncodeIdArgs(textLevel, {{TextNum1, CharCliGetCounter(COUNTER_LEVEL)}}));
    }
};

}  // namespace

intptr_t GmMissionProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CCounters>(msg, a, b);
}
intptr_t GmLevelProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CLevel>(msg, a, b); }
