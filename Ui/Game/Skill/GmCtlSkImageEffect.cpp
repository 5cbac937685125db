/*
 * Draws the overlays that lie on top of a skill icon, each in a child frame of its own whose
 * window procedure stands near the end. Overlays with a value receive it through
 * SK_OVERLAY_SET_VALUE, then store it or hand it on to a bar or clock. Most of the pictures are
 * painted when the frame's content is built, so a changed value has to invalidate the frame. The
 * two sheet animations share a base class that counts the cells, the recharge clock takes ticks
 * only while it runs, and the capture effect moves three models and then destroys its frame. In
 * the rectangles, a greater y is higher up.
 */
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

constexpr ImgSize ICON_SIZE = {56, 56}, INDICATOR_SIZE = {32, 32};
constexpr UiSheet ORDER_ICONS = {157942, {64, 64}, INDICATOR_SIZE};
constexpr UiSheet FLAMES = {143772, {256, 256}, {64, 64}, UiSheet::SHADE};      // the top row of each cell is dark
constexpr UiSheet SHIMMER = {143774, {256, 256}, {64, 64}, UiSheet::GLOW};
constexpr UiSheet KEY_ICONS = {UI_FILE_SKILL_KEY_LABELS, {128, 128}, {24, 24}};
constexpr UiSheet TYPE_ICONS = {164476, {128, 64}, INDICATOR_SIZE}, TARGET_ICONS = {164477, {128, 64}, INDICATOR_SIZE};
constexpr UiSheet WEAPON_ICONS = {158160, {128, 128}, {21, 64}}, UNMET_REQUIREMENT = {158162, {64, 64}, ICON_SIZE};

// Indexed by SkStaticOverlay.
constexpr struct { UiSheet sheet; u32 cell; } STATIC_OVERLAYS[] = {
    {ORDER_ICONS, 3},
    {{122685, {64, 64}, ICON_SIZE}, 0},
    {{265557, {64, 64}, ICON_SIZE}, 0},
    {{144753, {64, 64}, {64, 64}, UiSheet::GLOW}, 0},
    {ORDER_ICONS, 1},
    {{143776, {64, 64}, {64, 64}, UiSheet::GLOW}, 0},
    {{265562, {64, 64}, ICON_SIZE}, 0},
    {{257172, {64, 64}, ICON_SIZE}, 0},
};

// The overlay's number is its index in STATIC_OVERLAYS, so that table and the enum SkStaticOverlay
// must keep the same order and length. Download inherits the drawing and relies on the initial
// value of m_overlay.
class StaticOverlay : public CUiCtl {
public:
    void OnCreate(FrameArg overlay) override {
        m_overlay = overlay.U32();
        if (m_overlay == SK_OVERLAY_UNAVAILABLE)
            FrameSetAlpha(frame, 0.5f);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            STATIC_OVERLAYS[m_overlay].sheet.Draw(frame, content.client, STATIC_OVERLAYS[m_overlay].cell, 0);
    }

protected:
    u32 m_overlay = SK_OVERLAY_DOWNLOADING;
};

// Shows the downloading picture until the archive has the icon's file. The create parameter is a
// file here, so OnCreate must not pass it on to StaticOverlay, which would take it for an index.
class Download : public StaticOverlay {
public:
    void OnCreate(FrameArg file) override {
        m_file = file.U32();
        FrameSetTimer(frame, 0, POLL_SECONDS);
    }
    void OnTimer(const FrameTimerMsg&) override {
        // The timer is set again after each miss, but not once the file is there. The overlay then
        // fades from 1 to 0 within 1.5 seconds.
        if (FileArchiveHasStream(nullptr, m_file, 0))
            FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, 1.5f);
        else
            FrameSetTimer(frame, 0, POLL_SECONDS);
    }

private:
    static constexpr f32 POLL_SECONDS = 1;
    u32 m_file = 0;
};

// Plays an image sheet at sixteen cells a second, from a random cell so that neighbouring icons aren't in step.
class Animation : public CUiPage {
public:
    void OnCreate(FrameArg) override { RegisterMessages({FRAME_MSG_TICK}); }
    // A subclass that overrides this has to call it, as Adrenaline does, or its cells stand still.
    void OnTimeTick(const FrameTickMsg& tick) override {
        m_time += tick.smoothed;
        if (m_time < CELL_SECONDS)
            return;
        // The rest isn't carried over, so a tick advances by one cell at most, even after a long
        // pause. With ticks of 0.025 seconds, a cell lasts for three of them, because 0.05 is
        // still below 0.0625.
        m_time = 0;
        m_cell = (m_cell + 1) % CELLS;
        FrameInvalidate(frame);
    }

protected:
    // FLAMES and SHIMMER measure 256 by 256 with cells of 64 by 64, which makes 4 * 4 = 16 cells.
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

// Flames that fill the icon from the bottom up to the current fraction. The fraction and the
// remaining time arrive in separate messages, and the time is counted down here in between. It is
// infinite until it has been set, which keeps the flames from blinking.
class Adrenaline : public Animation {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Adrenaline::SetValue>(SK_OVERLAY_SET_VALUE), On<&Adrenaline::SetRemainingTime>(SK_ADRENALINE_SET_TIME),
        };
    }

    // Sets how much of the needed adrenaline the character has, from 0 to 1.
    void SetValue(const f32& value) {
        const f32 fraction = std::clamp(value, 0.f, 1.f);
        if (m_fraction == fraction)
            return;
        m_fraction = fraction;
        // Without this, the flames would stay hidden, because OnTimeTick keeps them off for as
        // long as m_secondsLeft is 0 or less.
        if (m_secondsLeft <= 0) {                   // the last adrenaline has expired, so this is new
            m_secondsLeft = INFINITY;               // until SetRemainingTime is called
            m_isBlinkedOff = false;
        }
        FrameInvalidate(frame);
    }
    void SetRemainingTime(const f32& seconds) {
        m_secondsLeft = std::max(seconds, 0.f);
        // The first blink is due 4 seconds before the end, or at the next tick if there is less
        // time. For 10 seconds it is at 4, for 2 seconds at 2.
        m_nextBlink = std::min(m_secondsLeft, BLINK_SECONDS);
        // No redraw is requested here, since the animation invalidates the frame with its next
        // cell.
        m_isBlinkedOff = false;
    }

    // The flames blink during the last seconds before the adrenaline is lost, faster and faster. Then they stay off.
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 minInterval = 1.f / 16, maxInterval = 1.f / 3;
        Animation::OnTimeTick(tick);
        m_secondsLeft -= tick.smoothed;
        // The time counts down, so a blink is due when it has fallen to m_nextBlink. INFINITY
        // minus a tick is still INFINITY, so this returns each time if there is no limit.
        if (m_secondsLeft > m_nextBlink)
            return;
        // An eighth of the remaining time, within limits. At 4 seconds that is 0.5, cut to 1/3, so
        // the next blink is at about 3.67. At 1 second it is 0.125, and from half a second down it
        // is 1/16.
        const f32 interval = std::clamp(m_secondsLeft / 8, minInterval, maxInterval);
        m_nextBlink = std::max(m_secondsLeft - interval, 0.f);
        const bool isLost = m_secondsLeft <= 0;
        // Each blink flips the state, but lost adrenaline is off whatever the state was.
        const bool isOff = isLost || !m_isBlinkedOff;
        if (m_isBlinkedOff != isOff) {
            m_isBlinkedOff = isOff;
            FrameInvalidate(frame);
        }
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        const FrameRect& area = content.client;
        // With an area from 0 to 56 and a fraction of 0.25, the flames reach up to 14, and the
        // second rectangle covers 14 to 56. While the flames are blinked off, only the second one
        // is drawn, over the whole area.
        const f32 level = m_isBlinkedOff ? area.bottom : std::lerp(area.bottom, area.top, m_fraction);
        if (level > area.bottom)
            FLAMES.Draw(frame, {area.left, area.bottom, area.right, level}, m_cell, 0, m_fraction);
        FLAMES.Draw(frame, {area.left, level, area.right, area.top}, m_cell, 0, 0);
    }

private:
    static constexpr f32 BLINK_SECONDS = 4;
    f32  m_fraction = 1;
    f32  m_secondsLeft = INFINITY;
    f32  m_nextBlink = 0;                           // value of m_secondsLeft at which the flames blink next
    bool m_isBlinkedOff = false;
};

class Key : public CUiCtl {
public:
    static constexpr auto Messages() { return UiMessages{On<&Key::SetValue>(SK_OVERLAY_SET_VALUE)}; }

    void OnContentBuilt(const FrameContentMsg& content) override {
        // The label is a square in the lower right corner. It has the size of a cell, 24, unless
        // the frame is smaller.
        const f32 side = std::min({content.width, content.height, f32(KEY_ICONS.cell.width)});
        if (UiIsBuilding(content, 0))
            SkDrawKey(frame, {content.width - side, 0, content.width, side}, m_key, 0);
    }
    void SetValue(u32 key) {
        if (m_key != key) {
            m_key = key;
            FrameInvalidate(frame);
        }
    }

private:
    u32 m_key = EvtKeyCount;
};

// A thin progress bar along the icon's lower edge. This class only converts times into the bar's
// value and speed.
class Duration : public CUiCtl {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Duration::SetValue>(SK_OVERLAY_SET_VALUE), On<&Duration::SetColor>(SK_DURATION_SET_COLOR),
        };
    }

    void OnCreate(FrameArg) override {
        m_bar = UiIgnoreMouse(FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, 0, UiCtlProgressThinProc));
        FrameSendMessage(m_bar, CTL_PROGRESS_SET_MAXIMUM, FULL);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override { SkPlaceThinBar(m_bar, size.Size()); }
    void SetColor(GrColor color) { FrameSendMessage(m_bar, UI_THIN_BAR_SET_COLOR, color); }
    // Shows how much time is left, and flashes if that is more than before. Endless effects have a full bar. Otherwise,
    // the bar moves by itself.
    void SetValue(const SkTime& time) {
        const auto [remaining, total] = time;
        u32 value = 0;
        f32 speed = 0;                              // per second
        if (std::isinf(remaining)) {
            value = FULL;
        } else if (total > 0) {
            // With 5 of 20 seconds left, the value is 2,500 and the speed is -500 per second,
            // which reaches 0 after 5 seconds. More time than the total gives a full bar. If the
            // total is 0 and the time is finite, both stay 0.
            value = u32(std::min(remaining / total, 1.f) * FULL);
            speed = -f32(FULL) / total;
        }
        // Has to be read before the new value is set, because the comparison decides whether the
        // bar flashes.
        const u32 previousValue = u32(CtlQuery(m_bar, CTL_PROGRESS_GET_VALUE));
        if (previousValue < value)
            FrameSendMessage(m_bar, UI_THIN_BAR_FLASH);
        FrameSendMessage(m_bar, CTL_PROGRESS_SET_VALUE, value);
        // Sent even if it is 0, to stop a bar that an earlier value has set in motion.
        FrameSendMessage(m_bar, CTL_PROGRESS_SET_SPEED, &speed);
    }

private:
    static constexpr u32 FULL = 10'000;
    HFrame m_bar = 0;
};

class Recharge : public CUiCtl {
public:
    static constexpr auto Messages() { return UiMessages{On<&Recharge::SetValue>(SK_OVERLAY_SET_VALUE)}; }

    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        const HandlePtr<HGrModel> model(m_clock.CreateModel({0, 0, content.width, content.height}));
        const HGrModel models[] = {model.get()};
        FrameAddModels(frame, 1, models, 0);
    }
    void OnTimeTick(const FrameTickMsg& tick) override {
        // Advance returns false when the time is up. If the message stayed registered, the parent
        // would be notified again with later ticks.
        if (m_clock.Advance(tick.smoothed))
            return;
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        FrameNotifyParent(frame, SK_RECHARGE_NOTIFY_DONE);
    }
    void SetValue(const SkTime& time) {
        const auto [remaining, total] = time;
        // The clock takes the elapsed and the total time. With 3 of 10 seconds left, it gets 7 and
        // 10. If more is left than the total, such as 12 of 10, it gets 0 and 12, so the elapsed
        // time is never negative.
        m_clock.Set(total > remaining ? total - remaining : 0, std::max(total, remaining));
        FrameRegisterMessage(frame, FRAME_MSG_TICK);
    }

private:
    GmClock m_clock;
};

class Indicator : public CUiCtl {
public:
    static constexpr auto Messages() { return UiMessages{On<&Indicator::SetValue>(SK_OVERLAY_SET_VALUE)}; }

    // The type is in the upper right corner, and a required weapon or target is on the left.
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        // In an icon of 56, these are 32 and 21, and the weapon is 56 + 56 / 7 = 64 high, so the
        // pictures keep the size of their cells. The type then covers {24, 24, 56, 56} and the
        // weapon {0, -8, 21, 56}.
        constexpr f32 iconSize = 4.f / 7, weaponWidth = 0.375f;         // fractions of the content
        const f32 width = content.width, height = content.height;
        const f32 iconBottom = height - height * iconSize;
        const FrameRect typeRect = {width - width * iconSize, iconBottom, width, height};
        const FrameRect targetRect = {0, iconBottom, width * iconSize, height};
        const FrameRect weaponRect = {0, -height / 7, width * weaponWidth, height};     // extends below the image
        if (m_indicators.hasUnmetRequirement)
            UNMET_REQUIREMENT.Draw(frame, content.client, 0, 0);
        // NONE is -1 and must not reach Draw as a cell number.
        if (m_indicators.typeIcon != SkIndicators::NONE)
            TYPE_ICONS.Draw(frame, typeRect, m_indicators.typeIcon, 0);
        if (m_indicators.weaponIcon != SkIndicators::NONE)
            WEAPON_ICONS.Draw(frame, weaponRect, m_indicators.weaponIcon, 0);
        else if (m_indicators.targetIcon != SkIndicators::NONE)
            TARGET_ICONS.Draw(frame, targetRect, m_indicators.targetIcon, 0);
    }
    void SetValue(const SkIndicators& indicators) {
        if (m_indicators != indicators) {
            m_indicators = indicators;
            FrameInvalidate(frame);
        }
    }

private:
    SkIndicators m_indicators;
};

// Two stars that rotate in opposite directions, and a ring that shrinks around them.
class Capture : public CUiCtl {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 file = 85012, add = GR_BLEND_ADD_BY_ALPHA, tinted = 0x19A, flat = GR_MATERIAL_FLAT;
        const HandlePtr<HGrTexture> texture(GrTextureCreateFromFile(FileIdToName(file), 0));
        const auto material = GrPlainMaterial(texture.get(), add, tinted, flat);
        // Each part is a quad from -1 to 1 around the origin, so UpdateModels can scale it to any
        // frame size.
        for (u32 i = 0; i < std::size(PARTS); ++i)
            m_models[i].reset(SkImageMakeQuadModel({-1, -1, 1, 1}, material.get(), PARTS[i].origin,
                                                   {PARTS[i].extent, PARTS[i].extent}));
        FrameRegisterMessage(frame, FRAME_MSG_DRAW);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        const HGrModel models[] = {m_models[0].get(), m_models[1].get(), m_models[2].get()};
        if (UiIsBuilding(content, 0))
            FrameAddModels(frame, std::size(models), models, 0);
        // Also done if nothing is being built, so that the models fit the frame's current size
        // without waiting for OnRender.
        UpdateModels();
    }
    void OnRender(f32 seconds) override {
        m_elapsed += seconds;
        // UpdateModels isn't called once the time is up, so its progress never exceeds 1 and the
        // opacity can't become negative.
        if (m_elapsed > SECONDS)
            FrameDestroy(frame);
        else
            UpdateModels();
    }

private:
    static constexpr f32 SECONDS = 3;
    // The sizes are factors at the start and at the end, and the rotation is the whole turn in
    // radians over the three seconds. The stars turn by 180 and -108 degrees.
    static constexpr struct { Vec2 origin; f32 extent, firstSize, lastSize, rotation; } PARTS[] = {
        {{-0.0078125f, 0.0234375f}, 0.40625f, 1, 0.75f, PI},
        {{-0.0078125f, 0.0234375f}, 0.40625f, 1, 0.75f, -0.6f * PI},
        {{0.390625f, 0.375f}, 0.625f, 1.5f, 0.75f, PI / 2},
    };

    // Rotates, scales and fades the parts according to the time that has passed. They fade in during the first tenth of
    // the animation, and out during the last tenth.
    void UpdateModels() {
        constexpr f32 sizeFactor = 0.8f;            // of the frame
        const f32 progress = m_elapsed / SECONDS;
        // After 0.15 seconds, the progress is 0.05 and the opacity 0.5, which gives a byte of 127
        // and the colour 0x7F7F7F7F.
        const f32 opacity = std::min({10 * progress, 10 * (1 - progress), 1.f});
        const u32 opacityByte = u32(opacity * 255);
        const auto [width, height] = FrameGetGeometry(frame).size;
        const f32 frameSize = (width + height) / 2;
        for (u32 i = 0; i < std::size(PARTS); ++i) {
            // A quad is two units wide, so its side is twice the scale. In a frame of 56 by 56,
            // the ring's scale goes from 56 * 1.5 * 0.8 = 67.2 down to 33.6.
            const f32 scale = frameSize * std::lerp(PARTS[i].firstSize, PARTS[i].lastSize, progress) * sizeFactor;
            // Lives for one pass of the loop, so the transform of one part doesn't carry over to
            // the next.
            const GrTransScope world(GR_TRANS_WORLD);
            GrTransScaleTranslate(GR_TRANS_WORLD, {scale, scale, scale}, {width / 2, height / 2, 0});
            GrTransRotate(GR_TRANS_WORLD, {0, 0, -1}, PARTS[i].rotation * progress);
            GrModelSetTransform(m_models[i].get(), 0);
            GrModelSetColor(m_models[i].get(), opacityByte * 0x01010101);   // the same value in all four bytes
        }
    }

    HandlePtr<HGrModel> m_models[std::size(PARTS)];
    f32 m_elapsed = 0;
};

}  // namespace

intptr_t SkStaticOverlayProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<StaticOverlay>(msg, a, b);
}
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
        KEY_ICONS.Draw(frame, rect, *cell, layer);
}

u32 SkFindKey(u32 command) {
    u32 commands[EvtKeyCount];
    FrameGetKeyMap(EvtKeyCount, commands);
    // If no key has the command, `find` returns the end of the array, and the difference is
    // EvtKeyCount.
    return u32(std::ranges::find(commands, command) - commands);
}

void SkPlaceThinBar(HFrame bar, FrameSize iconSize) {
    constexpr f32 barWidth = 0.85f, distanceFromBottom = 0.04f;         // fractions of the icon's size
    const f32 pixel = FrameGetPixelSize();
    const f32 width = iconSize.width * barWidth;
    const f32 left = (iconSize.width - width) / 2;
    // For an icon of 56 by 56 and a pixel size of 1, the bar is 47.6 wide and starts at 4.2, and
    // its lower edge is rounded down from 2.24 to 2.
    const f32 bottom = std::floor(iconSize.height * distanceFromBottom / pixel) * pixel;    // on a whole pixel
    FrameSetRect(bar, {left, bottom}, {width, FrameGetDesiredSize(bar, iconSize).height});
}
