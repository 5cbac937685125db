/*
 * Draws a small light for the quality of the connection and an icon over it while a download is
 * tracked, with the figures in a tooltip. Two clocks drive the page: each tick polls the byte
 * count of the download, and a timer grades the latency and rebuilds the tooltip from the count
 * that the last tick left in m_bytes. The tracking state belongs to the file and not to the page,
 * so IndicatorSetDownloadAllowed can end tracking from outside, and the page picks that up on its
 * next tick.
 */
#include "Ui/Game/DnStat.h"
#include "Base/Patcher/DnRequest.h"
#include "Base/Platform/ExeAddr.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Graphics/GrPerf.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/GmViewArt.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"

namespace {

bool s_isDownloadAllowed = true, s_isTrackingDownload = false;

void SetTrackingDownload(bool on) {
    // An active download asks for tracking on every tick, so only a change of state may reach
    // DnTrackStart and DnTrackStop.
    if (s_isTrackingDownload == on)
        return;
    s_isTrackingDownload = on;
    if (on)
        DnTrackStart(false, false);
    else
        DnTrackStop();
}

class CIndicator : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        FrameSetMouseFlags(frame, FRAME_MOUSE_HOVER, FRAME_MOUSE_DROP | FRAME_MOUSE_WHEEL);
        FrameSetTooltipPlacement(frame, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, FRAME_TIP_TOP | FRAME_TIP_RIGHT, {});
        RegisterMessages({FRAME_MSG_TICK});
        // Called directly so that the light and the tooltip are filled in at once; the call also
        // sets the first timer.
        OnTimer({});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {16, 16}; }

    // Shows the download icon from the start of a download until no data has arrived for a few seconds.
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 lingerSeconds = 3;
        if (s_isDownloadAllowed && DnIsActive())
            SetTrackingDownload(true);
        const u64 bytes = s_isTrackingDownload ? DnPoll() : 0;
        // A stalled download that is still active isn't idle, so its icon stays. When tracking
        // ends, the count falls to 0, which differs from m_bytes once and restarts the idle time.
        const bool isIdle = bytes == m_bytes && !DnIsActive();
        m_bytes = bytes;
        m_idleSeconds = isIdle ? m_idleSeconds + tick.raw : 0;
        if (m_idleSeconds > lingerSeconds)
            SetTrackingDownload(false);
        if (std::exchange(m_showsDownload, s_isTrackingDownload) != s_isTrackingDownload)
            FrameInvalidate(frame);
    }

    // Updates the quality of the connection and the tooltip, once per second.
    void OnTimer(const FrameTimerMsg&) override {
        constexpr u32 slowMs = 250, badMs = 750, silenceMs = 1250;
        u32 latestMs = 0, meanMs = 0;
        GcGetLatency(&latestMs, &meanMs);
        // Such a silence is above badMs, so it gives BAD: a latency of 90 with a silence of 2000
        // counts as 2000. A latency of 0 stays 0, which keeps UNKNOWN possible.
        if (latestMs && AgGetServerSilenceMs() >= silenceMs)    // without answers, no latency is measured
            latestMs = std::max(latestMs, AgGetServerSilenceMs());
        u32 quality = GOOD;
        if (!latestMs && !meanMs)
            quality = UNKNOWN;
        else if (latestMs >= badMs)
            quality = BAD;
        else if (latestMs >= slowMs)
            quality = SLOW;
        if (std::exchange(m_quality, quality) != quality)
            FrameInvalidate(frame);
        UiTipSetText(frame, DescribeConnection(latestMs, meanMs));
        FrameSetTimer(frame, 0, 1);
    }

    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        UiMesh light;
        if (m_quality != UNKNOWN)
            light.AddRect(content.client, UiTexels({16 * f32(m_quality), 0}, {16, 16}, {64, 16}));
        light.Draw(frame, UiMaterialFromFile(GM_FILE_CONNECTION).get(), 0);
        if (m_showsDownload)
            UiDrawImage(frame, content.client, GM_FILE_DOWNLOADING, {16, 16}, 1);
    }

private:
    // The order matters: OnContentBuilt multiplies the value by 16 to find the image, so SLOW
    // starts at texel 16.
    enum : u32 { GOOD, SLOW, BAD, UNKNOWN };    // index of the image; none for UNKNOWN

    // Returns the tooltip: the frame rate, then the state of the connection and of the download.
    const char16_t* DescribeConnection(u32 latestMs, u32 meanMs) const {
        // Text ids
        enum : u32 { KILOBYTES = 47336, MEGABYTES, SERVER, LATENCY, FRAME_RATE = 47357, NEW_LINE = 2 };
        const char16_t* text =
            TextEncodeIdArgs(FRAME_RATE, {{TextNum1, GrPerfGet(GR_PERF_FRAMES, GR_PERF_PER_SECOND)}});
        const auto append = [&text](u32 id, TextArgs args) {        // after an empty line
            text = TextAppendId(text, NEW_LINE);
            text = TextAppendId(text, NEW_LINE);
            text = TextAppendIdArgs(text, id, args);
        };
        if (latestMs || meanMs)
            append(LATENCY, {{TextNum1, latestMs}, {TextNum2, meanMs}});
        if (const std::u16string address = DnStatGetServerAddress(); !address.empty())
            append(SERVER, {{TextStr1, address.c_str()}});
        if (m_bytes >= DN_MEGABYTE) {
            // Both values are cut off, not rounded: 2,560,000 bytes give 2 and 25 % 10 = 5 tenths.
            // Below DN_MEGABYTE, the other branch shows at most 999 kilobytes.
            const u32 megabytes = u32(m_bytes / DN_MEGABYTE), tenths = u32(m_bytes * 10 / DN_MEGABYTE % 10);
            append(MEGABYTES, {{TextNum1, megabytes}, {TextNum2, tenths}});
        } else if (m_bytes) {
            append(KILOBYTES, {{TextNum1, u32(m_bytes / 1024)}});
        }
        return text;
    }

    u32  m_quality = UNKNOWN;
    u64  m_bytes = 0;
    f32  m_idleSeconds = 0;
    bool m_showsDownload = false;
};

}  // namespace

intptr_t DnStatProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CIndicator>(msg, a, b); }

// Switching it off ends tracking without the idle delay. Switching it on starts nothing by itself;
// the next tick does, if a download is active.
void IndicatorSetDownloadAllowed(bool on) {
    s_isDownloadAllowed = on;
    if (!on)
        SetTrackingDownload(false);
}

std::u16string DnStatGetServerAddress() {
    HostAddress address;
    // Zero-filled, so the result is an empty string if no address is written, and the tooltip then
    // leaves out the server.
    char16_t text[64] = {};
    MsCliGetServerAddress(&address);
    if (ExeAddrCompare(address, {}))
        ExeAddrToString(address, text, std::size(text), ExeAddrForm::Address);
    return text;
}
