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

bool s_isAllowed = true, s_isTracking = false;

void SetTracking(bool on) {
    if (std::exchange(s_isTracking, on) != on)
        on ? DnTrackStart(false, false) : DnTrackStop();
}

class CIndicator : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        FrameSetMouseFlags(frame, FRAME_MOUSE_HOVER, FRAME_MOUSE_DROP | FRAME_MOUSE_WHEEL);
        FrameSetTooltipPlacement(frame, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, FRAME_TIP_TOP | FRAME_TIP_RIGHT, {});
        RegisterMessages({FRAME_MSG_TICK});
        OnTimer({});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {16, 16}; }

    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 lingerSeconds = 3;
        if (s_isAllowed && DnIsActive())
            SetTracking(true);
        const u64 bytes = s_isTracking ? DnPoll() : 0;
        m_quietSeconds = std::exchange(m_bytes, bytes) == bytes && !DnIsActive() ? m_quietSeconds + tick.raw : 0;
        if (m_quietSeconds > lingerSeconds)
            SetTracking(false);
        if (std::exchange(m_showsDownload, s_isTracking) != s_isTracking)
            FrameInvalidate(frame);
    }

    void OnTimer(const FrameTimerMsg&) override {
        constexpr u32 slowMs = 250, badMs = 750, silenceMs = 1250;
        u32 latest = 0, mean = 0;
        GcGetLatency(&latest, &mean);
        if (latest && AgGetSilence() >= silenceMs)          // nobody measures a line that is dead
            latest = std::max(latest, AgGetSilence());
        const u32 level = !latest && !mean ? UNKNOWN : latest < slowMs ? 0 : latest < badMs ? 1 : 2;
        if (std::exchange(m_level, level) != level)
            FrameInvalidate(frame);
        UiTipSetText(frame, Describe(latest, mean));
        FrameSetTimer(frame, 0, 1);
    }

    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        UiMesh light;
        if (m_level != UNKNOWN)
            light.AddRect(content.client, UiTexels({16 * f32(m_level), 0}, {16, 16}, {64, 16}));
        light.Draw(frame, UiMaterialFromFile(GM_FILE_CONNECTION).get(), 0);
        if (m_showsDownload)
            UiDrawImage(frame, content.client, GM_FILE_DOWNLOADING, {16, 16}, 1);
    }

private:
    static constexpr u32 UNKNOWN = 3;

    const char16_t* Describe(u32 latest, u32 mean) const {
        enum : u32 { KILOBYTES = 47336, MEGABYTES, SERVER, LATENCY, FRAME_RATE = 47357, NEW_LINE = 2 };
        const char16_t* text =
            TextEncodeIdArgs(FRAME_RATE, {{TextNum1, GrPerfGet(GR_PERF_FRAMES, GR_PERF_PER_SECOND)}});
        const auto add = [&text](u32 id, TextArgs args) {
            text = TextAppendIdArgs(TextAppendId(TextAppendId(text, NEW_LINE), NEW_LINE), id, args);
        };
        if (latest || mean)
            add(LATENCY, {{TextNum1, latest}, {TextNum2, mean}});
        if (const std::u16string address = DnStatGetServerAddress(); !address.empty())
            add(SERVER, {{TextStr1, address.c_str()}});
        if (m_bytes >= DN_MEGABYTE)
            add(MEGABYTES, {{TextNum1, u32(m_bytes / DN_MEGABYTE)}, {TextNum2, u32(m_bytes * 10 / DN_MEGABYTE % 10)}});
        else if (m_bytes)
            add(KILOBYTES, {{TextNum1, u32(m_bytes / 1024)}});
        return text;
    }

    u32  m_level = UNKNOWN;
    u64  m_bytes = 0;
    f32  m_quietSeconds = 0;
    bool m_showsDownload = false;
};

}  // namespace

intptr_t DnStatProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CIndicator>(msg, a, b); }

void IndicatorSetDownloadAllowed(bool on) {
    s_isAllowed = on;
    if (!on)
        SetTracking(false);
}

std::u16string DnStatGetServerAddress() {
    HostAddress address;
    char16_t text[64] = {};
    MsCliGetServerAddress(&address);
    if (ExeAddrCompare(address, {}))
        ExeAddrToString(address, text, std::size(text), ExeAddrForm::Address);
    return text;
}
