#include "Ui/Game/Skill/GmCtlSkImageEffect.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Ui/Controls/GmClock.h"
#include "Ui/Controls/GmKeyLabel.h"
#include "Ui/Controls/UiCtlProgress.h"
#include "Ui/UiPage.h"
#include "Ui/UiSheet.h"

namespace {

constexpr ImgSize ICON = {56, 56}, SIGN = {32, 32};
constexpr UiSheet ORDERS = {157942, {64, 64}, SIGN};
constexpr UiSheet FLAMES = {143772, {256, 256}, {64, 64}, UiSheet::SHADE};      // the first row of a cell is dark
constexpr UiSheet SHIMMER = {143774, {256, 256}, {64, 64}, UiSheet::GLOW};
constexpr UiSheet KEYS = {UI_FILE_SKILL_KEY_LABELS, {128, 128}, {24, 24}};
constexpr UiSheet NATURES = {164476, {128, 64}, SIGN}, TARGETS = {164477, {128, 64}, SIGN};
constexpr UiSheet WEAPONS = {158160, {128, 128}, {21, 64}}, UNMET = {158162, {64, 64}, ICON};

constexpr struct { UiSheet sheet; u32 cell; } MARKS[] = {
    {ORDERS, 3},
    {{122685, {64, 64}, ICON}, 0},
    {{265557, {64, 64}, ICON}, 0},
    {{144753, {64, 64}, {64, 64}, UiSheet::GLOW}, 0},
    {ORDERS, 1},
    {{143776, {64, 64}, {64, 64}, UiSheet::GLOW}, 0},
    {{265562, {64, 64}, ICON}, 0},
    {{257172, {64, 64}, ICON}, 0},
};

class Mark : public CUiCtl {
public:
    void OnCreate(FrameArg mark) override {
        m_mark = mark.U32();
        if (m_mark == SK_OVERLAY_UNAVAILABLE)
            FrameSetAlpha(frame, 0.5f);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            MARKS[m_mark].sheet.Draw(frame, content.client, MARKS[m_mark].cell, 0);
    }

protected:
    u32 m_mark = SK_OVERLAY_DOWNLOADING;
};

class Download : public Mark {
public:
    void OnCreate(FrameArg file) override {
        m_file = file.U32();
        FrameSetTimer(frame, 0, POLL_SECONDS);
    }
    void OnTimer(const FrameTimerMsg&) override {
        if (FileArchiveHasStream(nullptr, m_file, 0))
            FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, 1.5f);
        else
            FrameSetTimer(frame, 0, POLL_SECONDS);
    }

private:
    static constexpr f32 POLL_SECONDS = 1;
    u32 m_file = 0;
};

// Sixteen cells a second. It begins anywhere, so that neighbours are out of step.
class Animation : public CUiPage {
public:
    void OnCreate(FrameArg) override { RegisterMessages({FRAME_MSG_TICK}); }
    void OnTimeTick(const FrameTickMsg& tick) override {
        m_time += tick.smoothed;
        if (m_time < CELL_SECONDS)
            return;
        m_time = 0;
        m_cell = (m_cell + 1) % CELLS;
        FrameInvalidate(frame);
    }

protected:
    static constexpr u32 CELLS = 16;
    static constexpr f32 CELL_SECONDS = 1.f / CELLS;
    u32 m_cell = RandomRange(0, CELLS);
    f32 m_time = RandomFloatRange(0, CELL_SECONDS);
};

class Pending : public Animation {
public:
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            SHIMMER.Draw(frame, content.client, m_cell, 0);
    }
};

class Adrenaline : public Animation {
public:
    void Set(FrameArg a) {
        const f32 fraction = std::clamp(a.Ref<f32>(), 0.f, 1.f);
        if (std::exchange(m_fraction, fraction) == fraction)
            return;
        if (m_secondsLeft <= 0) {                   // what was there has faded, and this is new
            m_secondsLeft = INFINITY;
            m_isOff = false;
        }
        FrameInvalidate(frame);
    }
    void SetTime(FrameArg a) {
        m_secondsLeft = std::max(a.Ref<f32>(), 0.f);
        m_nextBlink = std::min(m_secondsLeft, BLINK_SECONDS);
        m_isOff = false;
    }
    static constexpr UiMessage<Adrenaline> MESSAGES[] = {{SK_OVERLAY_SET_VALUE, &Adrenaline::Set},
                                                         {SK_ADRENALINE_SET_TIME, &Adrenaline::SetTime}};

    void OnTimeTick(const FrameTickMsg& tick) override {
        Animation::OnTimeTick(tick);
        m_secondsLeft -= tick.smoothed;
        if (m_secondsLeft > m_nextBlink)
            return;
        const bool isOff = m_secondsLeft <= 0 || !m_isOff;
        m_nextBlink = std::max(m_secondsLeft - std::clamp(m_secondsLeft / 8, 1.f / 16, 1.f / 3), 0.f);
        if (std::exchange(m_isOff, isOff) != isOff)
            FrameInvalidate(frame);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        const FrameRect& all = content.client;
        const f32 level = m_isOff ? all.bottom : std::lerp(all.bottom, all.top, m_fraction);
        if (level > all.bottom)
            FLAMES.Draw(frame, {all.left, all.bottom, all.right, level}, m_cell, 0, m_fraction);
        FLAMES.Draw(frame, {all.left, level, all.right, all.top}, m_cell, 0, 0);
    }

private:
    static constexpr f32 BLINK_SECONDS = 4;
    f32  m_fraction = 1;
    f32  m_secondsLeft = INFINITY, m_nextBlink = 0;
    bool m_isOff = false;
};

class Key : public CUiCtl {
public:
    void OnContentBuilt(const FrameContentMsg& content) override {
        const f32 side = std::min({content.width, content.height, f32(KEYS.cell.width)});
        if (UiIsBuilding(content, 0))
            SkDrawKey(frame, {content.width - side, 0, content.width, side}, m_key, 0);
    }
    void Set(FrameArg key) {
        if (std::exchange(m_key, key.U32()) != key.U32())
            FrameInvalidate(frame);
    }
    static constexpr UiMessage<Key> MESSAGES[] = {{SK_OVERLAY_SET_VALUE, &Key::Set}};

private:
    u32 m_key = EvtKeyCount;
};

class Duration : public CUiCtl {
public:
    void OnCreate(FrameArg) override {
        m_bar = UiIgnoreMouse(FrameCreate(frame, FRAME_STYLE_SIZE_PARENT, 0, UiCtlProgressThinProc));
        FrameSendMessage(m_bar, CTL_PROGRESS_SET_MAXIMUM, FULL);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override { SkPlaceThinBar(m_bar, size.Size()); }
    intptr_t SetColor(FrameArg color, FrameArg) { return FrameSendMessage(m_bar, UI_THIN_BAR_SET_COLOR, color); }
    intptr_t Set(FrameArg a, FrameArg) {
        const auto [remaining, total] = a.Ref<SkTime>();
        const bool lasts = std::isinf(remaining), runs = !lasts && total > 0;
        const u32 value = lasts ? FULL : runs ? u32(std::min(remaining / total, 1.f) * FULL) : 0;
        const f32 speed = runs ? -f32(FULL) / total : 0;
        if (u32(CtlGetMsg(m_bar, CTL_PROGRESS_GET_VALUE)) < value)
            FrameSendMessage(m_bar, UI_THIN_BAR_FLASH);
        FrameSendMessage(m_bar, CTL_PROGRESS_SET_VALUE, value);
        return FrameSendMessage(m_bar, CTL_PROGRESS_SET_SPEED, &speed);
    }
    static constexpr UiMessage<Duration> MESSAGES[] = {{SK_OVERLAY_SET_VALUE, &Duration::Set},
                                                       {SK_DURATION_SET_COLOR, &Duration::SetColor}};

private:
    static constexpr u32 FULL = 10'000;
    HFrame m_bar = 0;
};

class Recharge : public CUiCtl {
public:
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        const HandlePtr<HGrModel> model(m_clock.CreateModel({0, 0, content.width, content.height}));
        const HGrModel models[] = {model.get()};
        FrameAddModels(frame, 1, models, 0);
    }
    void OnTimeTick(const FrameTickMsg& tick) override {
        if (m_clock.Advance(tick.smoothed))
            return;
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        FrameNotifyParent(frame, SK_RECHARGE_NOTIFY_DONE);
    }
    void Set(FrameArg a) {
        const auto [remaining, total] = a.Ref<SkTime>();
        m_clock.Set(total > remaining ? total - remaining : 0, std::max(total, remaining));
        FrameRegisterMessage(frame, FRAME_MSG_TICK);
    }
    static constexpr UiMessage<Recharge> MESSAGES[] = {{SK_OVERLAY_SET_VALUE, &Recharge::Set}};

private:
    GmClock m_clock;
};

class Indicator : public CUiCtl {
public:
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        const f32 w = content.width, h = content.height, corner = 4.f / 7;
        if (m_shown.isUnmet)
            UNMET.Draw(frame, content.client, 0, 0);
        if (m_shown.nature != SkIndicators::NONE)
            NATURES.Draw(frame, {w - w * corner, h - h * corner, w, h}, m_shown.nature, 0);
        if (m_shown.weapon != SkIndicators::NONE)
            WEAPONS.Draw(frame, {0, -h / 7, w * 0.375f, h}, m_shown.weapon, 0);
        else if (m_shown.target != SkIndicators::NONE)
            TARGETS.Draw(frame, {0, h - h * corner, w * corner, h}, m_shown.target, 0);
    }
    void Set(FrameArg a) {
        if (std::exchange(m_shown, a.Ref<SkIndicators>()) != a.Ref<SkIndicators>())
            FrameInvalidate(frame);
    }
    static constexpr UiMessage<Indicator> MESSAGES[] = {{SK_OVERLAY_SET_VALUE, &Indicator::Set}};

private:
    SkIndicators m_shown;
};

// Two stars that turn against each other, and a ring that closes in on them.
class Capture : public CUiCtl {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 file = 85012, add = GR_BLEND_ADD_BY_ALPHA, tinted = 0x19A, flat = GR_MATERIAL_FLAT;
        const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), 0));
        const auto material = GrPlainMaterial(texture.get(), add, tinted, flat);
        for (u32 i = 0; i < std::size(PARTS); ++i)
            m_models[i].reset(SkImageMakeQuadModel({-1, -1, 1, 1}, material.get(), PARTS[i].origin,
                                                   {PARTS[i].extent, PARTS[i].extent}));
        FrameRegisterMessage(frame, FRAME_MSG_DRAW);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        const HGrModel models[] = {m_models[0].get(), m_models[1].get(), m_models[2].get()};
        if (UiIsBuilding(content, 0))
            FrameAddModels(frame, std::size(models), models, 0);
        Place();
    }
    void OnRender(f32 seconds) override {
        m_elapsed += seconds;
        if (m_elapsed > SECONDS)
            FrameDestroy(frame);
        else
            Place();
    }

private:
    static constexpr f32 SECONDS = 3;
    static constexpr struct { Vec2 origin; f32 extent, firstSize, lastSize, turn; } PARTS[] = {
        {{-0.0078125f, 0.0234375f}, 0.40625f, 1, 0.75f, PI},
        {{-0.0078125f, 0.0234375f}, 0.40625f, 1, 0.75f, -0.6f * PI},
        {{0.390625f, 0.375f}, 0.625f, 1.5f, 0.75f, PI / 2},
    };

    void Place() {
        const f32 done = m_elapsed / SECONDS;
        const u32 strength = u32(std::min({10 * done, 10 * (1 - done), 1.f}) * 255);
        const auto [width, height] = FrameGetGeometry(frame).size;
        for (u32 i = 0; i < std::size(PARTS); ++i) {
            const f32 scale = (width + height) / 2 * std::lerp(PARTS[i].firstSize, PARTS[i].lastSize, done) * 0.8f;
            const GrTransScope world(GR_TRANS_WORLD);
            GrTransScaleTranslate(GR_TRANS_WORLD, {scale, scale, scale}, {width / 2, height / 2, 0});
            GrTransRotate(GR_TRANS_WORLD, {0, 0, -1}, PARTS[i].turn * done);
            GrModelSetTransform(m_models[i].get(), 0);
            GrModelSetColor(m_models[i].get(), strength * 0x01010101);
        }
    }

    HandlePtr<HGrModel> m_models[std::size(PARTS)];
    f32 m_elapsed = 0;
};

}  // namespace

intptr_t SkStaticOverlayProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Mark>(msg, a, b); }
intptr_t SkDownloadProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Download>(msg, a, b); }
intptr_t SkPendingProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Pending>(msg, a, b); }
intptr_t SkKeyProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Key>(msg, a, b); }
intptr_t SkDurationProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Duration>(msg, a, b); }
intptr_t SkRechargeProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Recharge>(msg, a, b); }
intptr_t SkIndicatorProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Indicator>(msg, a, b); }
intptr_t GmCtlSkCaptureProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Capture>(msg, a, b); }
intptr_t SkAdrenalineProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Adrenaline>(msg, a, b); }

void SkDrawKey(HFrame frame, const FrameRect& rect, u32 key, u32 layer) {
    if (const auto cell = GmKeyLabelCell(key))
        KEYS.Draw(frame, rect, *cell, layer);
}

u32 SkFindKey(u32 command) {
    u32 codes[EvtKeyCount];
    FrameGetKeyMap(EvtKeyCount, codes);
    return u32(std::ranges::find(codes, command) - codes);
}

void SkPlaceThinBar(HFrame bar, FrameSize icon) {
    const f32 width = icon.width * 0.85f, pixel = FrameGetPixelSize();
    FrameSetRect(bar, {(icon.width - width) / 2, std::floor(icon.height * 0.04f / pixel) * pixel},
                 {width, FrameGetDesiredSize(bar, icon).height});
}
