/*
 * Shows a map's loading image with its name, a progress bar and status labels while the download
 * system fetches files. Creating the screen changes global settings and starts the tracking of
 * downloads; destroying it restores the settings. In between, each tick polls the download state,
 * checks whether it is stuck and updates the labels at a limited rate. The close message ends the
 * tracking and the ticks early and starts a fade, so the settings stay changed until the frame is
 * destroyed.
 */
#include "Ui/Game/LdFrame.h"
#include "Base/Patcher/DnRequest.h"
#include "Base/rtl/Time.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Model/MdlTex.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/UiCtlProgress.h"
#include "Ui/Game/DnStat.h"
#include "Ui/Game/GmViewArt.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"

namespace {

// Text ids
enum : u32 { CONNECTING = 680, KILOBYTES, MEGABYTES, DECOMPRESSING, ENTERING, FAILED, REMAINING_FILES };

const char16_t* DescribeProgress(const DnLoad& load) {
    // Adding 512 rounds to the nearest kilobyte: 1535 bytes per second give 1, and 1536 give 2.
    const u32 kilobytesPerSecond = (load.rate + 512) / 1024;
    switch (load.phase) {
    case DnPhase::Downloading:
        if (load.bytes < DN_MEGABYTE)
            return TextEncodeIdArgs(KILOBYTES, {{TextNum1, u32(load.bytes / 1024)}, {TextNum2, kilobytesPerSecond}});
        // The whole megabytes and the decimal are separate arguments, and both are cut off, not
        // rounded. For 2.75 megabytes the first is 2; the second is 27 % 10 = 7, so the text gets
        // 2 and 7.
        return TextEncodeIdArgs(MEGABYTES, {{TextNum1, u32(load.bytes / DN_MEGABYTE)},
                                            {TextNum2, u32(load.bytes * 10 / DN_MEGABYTE % 10)},    // the first decimal
                                            {TextNum3, kilobytesPerSecond}});
    case DnPhase::Decompressing: return TextEncodeId(DECOMPRESSING);
    case DnPhase::Loading: return TextEncodeId(ENTERING);
    case DnPhase::Failed: return TextEncodeId(FAILED);
    default: return TextEncodeId(CONNECTING);
    }
}

class CLoadScreen : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CLoadScreen::FadeOut>(LD_FRAME_CLOSE)}; }

    void OnCreate(FrameArg map) override {
        constexpr u32 outlined = 8, lastImage = GM_LOADING_IMAGES, barStyle = 1;
        const MapRecord& record = ConstMissionGet(map.U32());
        // The images have consecutive file ids. A map whose image number is beyond the last one
        // gets the last image.
        m_image = UiMaterialFromFile(GM_FILE_LOADING + std::min(record.loadingImage, lastImage));
        FrameSetHideWithUi(frame, false);
        BeginLoading();

        // Starts hidden. OnTimeTick() takes its visibility as the sign that the address has been
        // found.
        UiStyleText(AddText(CHILD_ADDRESS, nullptr, FRAME_STYLE_HIDDEN, u"ServerIp"), UI_FONT_FAINT, 0xFF7F7F7F);
        const char16_t* name = record.name != TextIdNone ? TextEncodeId(record.name) : nullptr;
        UiStyleText(AddText(CHILD_NAME, name, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, u"Mission"), UI_FONT_HEADING,
                    UI_WHITE);
        FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, CHILD_BAR, UiCtlProgressSpriteProc);
        Send(CHILD_BAR, UI_WIDE_BAR_SET_STYLE, barStyle);
        // The download state is given in percent, so its values can be sent to the bar unchanged.
        Send(CHILD_BAR, CTL_PROGRESS_SET_MAXIMUM, 100);
        UiStyleText(AddText(CHILD_STATUS, TextEncodeId(CONNECTING), CTL_TEXT_SINGLE_LINE), UI_FONT_BODY, {}, outlined);
        UiStyleText(AddText(CHILD_REMAINING, nullptr, CTL_TEXT_SINGLE_LINE), UI_FONT_BODY, {}, outlined);
        FrameApplyForm(frame, u"Loading");
        // Comes last, because the tick handler uses the children created above.
        RegisterMessages({FRAME_MSG_TICK});
    }
    void OnDestroy() override {
        // Writes back what BeginLoading() has saved for each display mode.
        for (const auto [profile, limit] : m_frameLimits)
            GrDevSetProfileSetting(nullptr, profile, GR_SETTING_FRAME_LIMIT, limit);
        ModelForceImmediateMaterials(false);
        // FadeOut() has already stopped the tracking if the screen was closed by message. This
        // covers a screen that is destroyed without it.
        if (!m_isClosing)
            DnTrackStop();
    }

    // The map's image, with a band along the lower edge for the text.
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr f32 bandHeight = 100.0f / 768, imageAspect = 4.0f / 3;
        if (!UiIsBuilding(content, 0))
            return;
        CtlFillRect(frame, content.client, UI_BLACK, 0);
        // The image covers the screen. If their aspect ratios differ, only the middle of the image is visible.
        const f32 relativeAspect = content.width / content.height / imageAspect;
        // On a 16:9 screen the relative aspect is 1.33, so the full width and 0.75 of the height
        // are visible. On a 5:4 screen it is 0.94, so 0.94 of the width and the full height are
        // visible. The limit of 1 keeps the coordinates inside the image.
        const f32 visibleWidth = std::min(relativeAspect, 1.0f), visibleHeight = std::min(1 / relativeAspect, 1.0f);
        // A little less than half, so that the edges aren't blended with those on the opposite side.
        constexpr f32 almostHalf = 0.499f;
        const Vec2 halfSize = Vec2{visibleWidth, visibleHeight} * almostHalf;
        UiMesh image, band;
        // The texture coordinates are centred on 0.5, so the same amount is cut off on opposite
        // sides. A fully visible direction runs from 0.001 to 0.999.
        image.AddRect(content.client, {0.5f - halfSize.x, 0.5f - halfSize.y, 0.5f + halfSize.x, 0.5f + halfSize.y});
        image.Draw(frame, m_image.get(), 1);
        // The vertical axis points up, so the band starts at 0 and covers about 13% of the height.
        band.AddRect({0, 0, content.width, content.height * bandHeight});
        band.Draw(frame, UiMaterialFromFile(GM_FILE_LOADING_BAND).get(), 2);
    }

    // The two labels are above the ends of the bar. If there isn't enough space for both, only the status is shown.
    void OnLayoutChildren(const FrameClientSizeMsg& screen) override {
        constexpr f32 gap = 4, minBarHeight = 16;
        // On a screen of 1920 by 1080 the bar is 1536 wide and starts at 192 from the left and
        // 22.5 from the bottom.
        const f32 barWidth = 0.8f * screen.width, left = (screen.width - barWidth) / 2, bottom = screen.height / 48;
        const f32 barHeight = std::max(FrameGetDesiredSize(Child(CHILD_BAR), {barWidth, 0}).height, minBarHeight);
        FrameSetRect(Child(CHILD_BAR), {left, bottom}, {barWidth, barHeight});

        const FrameSize status = FrameGetDesiredSize(Child(CHILD_STATUS), screen.Size());
        const FrameSize remaining = FrameGetDesiredSize(Child(CHILD_REMAINING), screen.Size());
        const f32 textBottom = bottom + barHeight + gap;
        FrameSetRect(Child(CHILD_STATUS), {left, textBottom}, status);
        // Aligned to the right end of the bar, so its position depends on the width of its own
        // text.
        FrameSetRect(Child(CHILD_REMAINING), {left + barWidth - remaining.width, textBottom}, remaining);
        // With a bar of 1536, labels of 900 and 600 both fit, but with 900 and 700 the remaining
        // files are hidden.
        FrameShow(Child(CHILD_REMAINING), status.width + remaining.width <= barWidth);
    }

    // Shows the progress of the download, at most ten times per second.
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr u32 updateMs = 100;
        // The address may not be known when the screen opens, so each tick tries again until the
        // label is visible.
        if (!FrameIsShown(Child(CHILD_ADDRESS)))
            ShowAddressIfKnown();
        const DnLoad load = DnPollEx();
        // Has to run before the early return below, as it adds up the time of every tick.
        // Otherwise the ticks without a visible change, which are the ones that matter for a
        // stall, would not be counted.
        CheckProgress(load, tick.raw);
        // A change that comes too early isn't lost: m_shown keeps the old state, so a later tick
        // still sees the difference and shows the latest values.
        if (load == m_shown || TimeGetMs() - m_shownMs < updateMs)
            return;
        m_shown = load;
        m_shownMs = TimeGetMs();
        Send(CHILD_BAR, CTL_PROGRESS_SET_PERCENT, load.percent);
        CtlTextSetText(Child(CHILD_STATUS), DescribeProgress(load));
        const char16_t* remaining =
            load.filesLeft > 0 ? TextEncodeIdArgs(REMAINING_FILES, {{TextNum1, u32(load.filesLeft)}}) : nullptr;
        CtlTextSetText(Child(CHILD_REMAINING), remaining);
    }

    // Notifies the parent when the download gets stuck, and when it continues.
    void CheckProgress(const DnLoad& load, f32 seconds) {
        constexpr f32 maxStalledSeconds = 15;
        // Loading counts as progress even if no bytes arrive, so that phase is never reported as
        // stuck.
        const bool hasProgress =
            load.phase == DnPhase::Loading || load.bytes != m_bytes || load.filesLeft != m_filesLeft;
        m_bytes = load.bytes;
        m_filesLeft = load.filesLeft;
        // A single tick with progress starts the count again. With ticks of half a second, 30 of
        // them reach exactly 15 and aren't enough; the 31st makes it stuck.
        m_stalledSeconds = hasProgress ? 0 : m_stalledSeconds + seconds;
        const bool isStuck = m_stalledSeconds > maxStalledSeconds;
        // Notifies only when the state changes, so the parent gets one message when the stall
        // begins and one when it ends.
        if (std::exchange(m_isStuck, isStuck) != isStuck)
            FrameNotifyParent(frame, LD_NOTIFY_STUCK, isStuck);
    }

    void FadeOut() {
        // A second close message must not start the fade again. The flag also tells OnDestroy()
        // that the tracking has ended.
        if (std::exchange(m_isClosing, true))
            return;
        DnTrackStop();
        // Without this, the next tick could replace the final values set below with those of the
        // download.
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        Send(CHILD_BAR, CTL_PROGRESS_SET_PERCENT, 100);
        CtlTextSetText(Child(CHILD_STATUS), TextEncodeId(ENTERING));
        CtlTextSetText(Child(CHILD_REMAINING), nullptr);    // the remaining files are downloaded during the game
        // Fades from opaque to transparent and then destroys the frame, which is when OnDestroy()
        // restores the frame rate limits.
        FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, 1.5f);
    }

private:
    enum : u32 { CHILD_ADDRESS, CHILD_BAR, CHILD_NAME, CHILD_STATUS, CHILD_REMAINING };

    void ShowAddressIfKnown() const {
        const std::u16string address = DnStatGetServerAddress();
        if (address.empty())
            return;
        CtlTextSetLiteral(Child(CHILD_ADDRESS), address.c_str());
        FrameShow(Child(CHILD_ADDRESS), true);
    }

    void BeginLoading() {
        constexpr u32 loadingFrameRate = 60;
        // Drawing fewer frames leaves more time for loading. The player's own limits are restored afterwards.
        for (auto& [profile, limit] : m_frameLimits) {
            // Has to be read before it is overwritten, or OnDestroy() would restore the loading
            // rate instead of the player's limit.
            limit = GrDevGetProfileSetting(nullptr, profile, GR_SETTING_FRAME_LIMIT);
            GrDevSetProfileSetting(nullptr, profile, GR_SETTING_FRAME_LIMIT, loadingFrameRate);
        }
        ModelForceImmediateMaterials(true);                 // the world is complete when it becomes visible
        // Old requests are dropped before the tracking starts. The request for the manifest has to
        // follow, or it would be cancelled with them.
        DnCancelPending();
        constexpr bool expectsMoreRequests = false, forbidsLowPriority = true;
        DnTrackStart(expectsMoreRequests, forbidsLowPriority);
        DnRequestManifest1();                               // the files that every map needs
    }

    UiMaterial m_image;
    // The frame rate limits for both display modes, which are restored when loading has finished.
    struct { u32 profile, limit; } m_frameLimits[2] = {{GR_PROFILE_FULL_SCREEN, 0}, {GR_PROFILE_WINDOWED, 0}};
    // The state that the labels show now. It can lag behind m_bytes and m_filesLeft, which are
    // updated on every tick.
    DnLoad m_shown;
    u32  m_shownMs = 0;
    u64  m_bytes = 0;
    s32  m_filesLeft = 0;
    // The time since the last progress, summed from the lengths of the ticks.
    f32  m_stalledSeconds = 0;
    bool m_isStuck = false, m_isClosing = false;
};

}  // namespace

intptr_t LdFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CLoadScreen>(msg, a, b); }
