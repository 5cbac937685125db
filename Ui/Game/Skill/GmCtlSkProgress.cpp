/*
 * Shows the progress of a skill with an optional icon, a bar and glows that are short-lived
 * children in front of the icon. The parent drives it with messages: SetSkill fills the icon,
 * tooltip and caption, Start lets the bar run, and Succeed, ShowInstant or Interrupt show the
 * result. The bar advances by itself at the speed it was given, and OnChildNotify tells the parent
 * when it reaches the end. The layout depends on the shape of the frame and on the half of the
 * screen it is in, which OnLayout stores for GetBarPlacement and PlaceTooltip.
 */
#include "Ui/Game/Skill/GmCtlSkProgress.h"
#include "Base/rtl/File.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Controls/UiCtlProgress.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmTipSkill.h"
#include "Ui/UiPage.h"

namespace {

// AddFlare turns these ids into priorities, so BAR has to stay the last one. With BAR at 4, the
// flares get 4, 3 and 2, which are all above the icon's 1.
enum : u32 { ICON, FLARE_SUCCEEDED, FLARE_INTERRUPTED, FLARE_AFTERGLOW, BAR };
enum BarStyle : u32 { BAR_INTERRUPTED = 0, BAR_SUCCEEDED = 2, BAR_RUNNING = 3 };

// A glow around the icon that fades in and out.
struct SkFlareRecord {
    u32 child, file;
    f32 fadeInSeconds, maxOpacity, fadeOutSeconds;
};
constexpr SkFlareRecord SUCCEEDED = {FLARE_SUCCEEDED, 155927, 0.2f, 0.8f, 1.1f};
constexpr SkFlareRecord INTERRUPTED = {FLARE_INTERRUPTED, 155929, 0.2f, 1, 0.7f};
constexpr SkFlareRecord AFTERGLOW = {FLARE_AFTERGLOW, 155931, 1.3f, 0.7f, 2.5f};

class Flare : public CUiCtl {
public:
    void OnCreate(FrameArg record) override {
        m_record = record.Ref<SkFlareRecord>();
        FrameAnimateAlpha(UiIgnoreMouse(frame), FRAME_FADE_FROM_START, 0, m_record.maxOpacity, m_record.fadeInSeconds);
        // The timer expires when the fade-in is complete, and OnTimer then begins the fade-out.
        FrameSetTimer(frame, 0, m_record.fadeInSeconds);
    }
    void OnTimer(const FrameTimerMsg&) override {
        // Starts from the current opacity so that the glow doesn't jump. The end of the fade
        // destroys the frame, so a flare that has run its course needs no Close.
        FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, FrameGetAlpha(frame), 0, m_record.fadeOutSeconds);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 5, additive = 4, textureFlags = 0x12;
        if (UiIsBuilding(content, layer))
            FrameAddNineSliceEx(frame, content.client, {8, 4, 8, 4}, FileIdToName(m_record.file), {16, 16}, additive,
                                textureFlags, layer);
    }

private:
    SkFlareRecord m_record = {};
};

class SkProgress : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&SkProgress::Start>(SK_PROGRESS_START), On<&SkProgress::ShowInstant>(SK_PROGRESS_INSTANT),
            On<&SkProgress::Succeed>(SK_PROGRESS_SUCCEED), On<&SkProgress::Interrupt>(SK_PROGRESS_INTERRUPT),
            On<&SkProgress::GetSkill>(SK_PROGRESS_GET_SKILL), On<&SkProgress::SetSkill>(SK_PROGRESS_SET_SKILL),
            On<&SkProgress::HideName>(SK_PROGRESS_HIDE_NAME),
        };
    }

    void ShowInstant() {
        // The unit doesn't matter here, because the value equals the maximum. The speed is 0 so
        // that a bar that was running stops.
        SetBar({.maximum = 1, .value = 1, .speed = 0});
        Succeed();
    }
    void GetSkill(FrameArg, FrameArg answer) { CtlAnswer(answer, m_skill); }
    // Sends no text, so the bar loses its caption. A later SetSkill with a different skill sets
    // one again.
    void HideName() { Send(BAR, CTL_PROGRESS_SET_CAPTION); }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        if (!HasStyle(SK_PROGRESS_NO_ICON))
            FrameSetPriority(FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, ICON, GmCtlSkImageProc), 1);
        UiIgnoreMouse(FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, BAR, UiCtlProgressSpriteProc));
        Send(BAR, UI_WIDE_BAR_SET_STYLE, BAR_RUNNING);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // The bar and the flares ignore the mouse, so a press comes from the icon.
        if (notify.code == FRAME_NOTIFY_MOUSE_DOWN)
            FrameNotifyParent(frame, SK_PROGRESS_NOTIFY_CLICKED, notify.a, notify.b);
        else if (notify.Is(BAR, CTL_PROGRESS_NOTIFY_END))
            FrameNotifyParent(frame, SK_PROGRESS_NOTIFY_FULL);
    }
    void OnLayout(const FramePlacedMsg& placed) override {
        // Y grows upwards, so the lower half has the smaller values. The middle of the frame's
        // height decides.
        const bool isInLowerHalf = FrameMapPoint(frame, {0, placed.height / 2}, 0).y < FrameGetScreenSize().height / 2;
        if (m_isInLowerHalf != isInLowerHalf) {
            m_isInLowerHalf = isInLowerHalf;
            FrameInvalidateLayout(frame);
        }
    }

    // Places the bar next to the icon. If there is no space, the bar is above or below the icon, on the side that faces
    // the middle of the screen.
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        const f32 iconSize = Child(ICON) ? std::min(size.width, size.height) : 0;
        const FramePoint icon = {0, size.height - iconSize};
        const Placement bar = GetBarPlacement(size, iconSize);
        FrameSetRect(Child(BAR), bar.position, bar.size);
        CtlForEachChild(frame, [&](HFrame child) {
            if (child != Child(BAR))
                FrameSetRect(child, icon, {iconSize, iconSize});
        });
        if (Child(ICON))
            PlaceTooltip(icon, bar);
    }

private:
    struct Placement { FramePoint position; FrameSize size; };
    // Returns where the bar is. If the frame isn't wide enough, it is outside the frame.
    Placement GetBarPlacement(const FrameClientSizeMsg& client, f32 iconSize) const {
        constexpr f32 minAspectRatio = 1.2f;        // of a wide frame
        const f32 desiredHeight = FrameGetDesiredSize(Child(BAR), {}).height;
        // A frame of 200 x 40 is wide, because 200 >= 48: the icon takes 40 and the bar the other
        // 160, centred vertically. A frame of 40 x 40 isn't, so the bar gets the icon's width and
        // its own desired height.
        if (client.width >= minAspectRatio * client.height) {
            const f32 height = std::min(desiredHeight, client.height);
            return {{iconSize, (client.height - height) / 2}, {client.width - iconSize, height}};
        }
        // For a 40 x 40 frame and a bar height of 20, this is 40, directly above the icon, or 40 -
        // 40 - 20 = -20, directly below it.
        const f32 bottom = m_isInLowerHalf ? client.height : client.height - iconSize - desiredHeight;
        return {{0, bottom}, {iconSize, desiredHeight}};
    }

    void SetSkill(u32 skill) {
        // m_skill begins as 0, so setting 0 on a new control sends nothing.
        if (m_skill == skill)
            return;
        m_skill = skill;
        if (Child(ICON)) {
            Send(ICON, SK_IMAGE_SET_SKILL, skill);
            GmTipSkillSet(Child(ICON), {skill});
        }
        Send(BAR, CTL_PROGRESS_SET_CAPTION, TextEncodeId(ConstSkillGet(skill).name));
    }
    // The icon's tooltip begins at the left edge of the bar. In the lower half of the screen, it is above the bar,
    // otherwise below it.
    void PlaceTooltip(FramePoint icon, const Placement& bar) const {
        // The offset is relative to the icon. For a bar at (40, 10) with a height of 20 and an
        // icon at (0, 0), it is (40, 10), or (40, 30) in the lower half.
        FramePoint offset = {bar.position.x - icon.x, bar.position.y - icon.y};
        u32 tooltipCorner = FRAME_TIP_LEFT | FRAME_TIP_TOP;
        if (m_isInLowerHalf) {
            offset.y += bar.size.height;
            tooltipCorner = FRAME_TIP_LEFT | FRAME_TIP_BOTTOM;
        }
        FrameSetTooltipPlacement(Child(ICON), FRAME_TIP_LEFT | FRAME_TIP_BOTTOM, tooltipCorner, offset);
    }

    // The bar's value is in milliseconds.
    void Start(const f32& seconds) {
        constexpr f32 msPerSecond = 1000, maxSeconds = 3600;
        // 1.5 seconds give a maximum of 1500 at a speed of 1000 per second. Negative input counts
        // as 0, and the limit of an hour keeps the maximum at 3,600,000 or less, which fits in a
        // u32.
        const f32 duration = seconds > 0 ? std::min(seconds, maxSeconds) : 0;
        SetBar({.maximum = u32(std::ceil(duration * msPerSecond)), .value = 0, .speed = msPerSecond});
        // An earlier skill may have left the style for success or interruption.
        Send(BAR, UI_WIDE_BAR_SET_STYLE, BAR_RUNNING);
    }
    void Succeed() {
        AddFlare(SUCCEEDED);
        Send(BAR, UI_WIDE_BAR_SET_STYLE, BAR_SUCCEEDED);
        Send(BAR, UI_WIDE_BAR_PULSE_SUCCESS);
    }
    void Interrupt() {
        // Stops the bar where it is, so that it still shows how far the skill got.
        SetSpeed(0);
        AddFlare(INTERRUPTED);
        AddFlare(AFTERGLOW);
        Send(BAR, UI_WIDE_BAR_SET_STYLE, BAR_INTERRUPTED);
        Send(BAR, UI_WIDE_BAR_PULSE_FAILURE);
    }

    struct BarState {
        u32 maximum, value;
        f32 speed;                                  // per second
    };
    void SetSpeed(f32 speed) { Send(BAR, CTL_PROGRESS_SET_SPEED, &speed); }
    void SetBar(const BarState& state) {
        Send(BAR, CTL_PROGRESS_SET_MAXIMUM, state.maximum);
        Send(BAR, CTL_PROGRESS_SET_VALUE, state.value);
        // The speed comes last, so the bar already has its new range and value when it begins to
        // move.
        SetSpeed(state.speed);
    }
    // Adds a flare in front of the icon. If there are several, the one with the lowest id is on top.
    void AddFlare(const SkFlareRecord& flare) {
        if (!Child(ICON))
            return;
        // A flare of the same kind may still be fading, and the new one takes over its id.
        Close(flare.child);
        FrameSetPriority(FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, flare.child, UiCtlInstance<Flare>, &flare),
                         s32(BAR + 1 - flare.child));
    }

    u32  m_skill = 0;
    bool m_isInLowerHalf = false;                   // of the screen
};

}  // namespace

intptr_t GmCtlSkProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<SkProgress>(msg, a, b);
}
