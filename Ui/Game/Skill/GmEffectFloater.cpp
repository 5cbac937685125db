/*
 * Plays a short keyframe animation of an image. On creation the parameters are copied into three
 * tracks, which are then all read at one shared clock. Each tick advances that clock, applies the
 * opacity to the frame and invalidates it, while position and scale are evaluated when the content
 * is built. Once the longest track has ended, ticks stop and the parent is notified.
 */
#include "Ui/Game/Skill/GmEffectFloater.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Ui/UiPage.h"

#include <cmath>

namespace {

// A value that changes over time.
template <typename T>
class Track {
public:
    // An empty track is only a placeholder until OnCreate assigns a real one, as both getters need
    // at least one key.
    Track() = default;
    explicit Track(std::span<const FloaterKey<T>> keys) : m_keys(keys.begin(), keys.end()) {
        ASSERT(!m_keys.empty());
        m_keys[0].seconds = 0;
        // Turns durations into times since the start: 0, 2, 3 becomes 0, 2, 5. Durations must not
        // be negative, because GetValue searches sorted times.
        for (size_t i = 1; i < m_keys.size(); ++i)
            m_keys[i].seconds += m_keys[i - 1].seconds;
    }
    f32 GetEndTime() const { return m_keys.back().seconds; }
    T GetValue(f32 time) const {
        const auto next = std::ranges::upper_bound(m_keys, time, {}, &FloaterKey<T>::seconds);
        if (next == m_keys.end())
            return m_keys.back().value;
        // The first key is at 0, so for any time from 0 on there is a previous key. Its time is at
        // most `time` and the next one's is later, so the divisor below isn't zero. With keys at 2
        // and 5, time 3 gives 1/3.
        const auto previous = next - 1;
        const f32 elapsed = (time - previous->seconds) / (next->seconds - previous->seconds);
        return previous->value + (next->value - previous->value) * ApplyCurve(next->curve, elapsed);
    }

private:
    static f32 ApplyCurve(FloaterCurve curve, f32 elapsed) {
        switch (curve) {
        case FLOATER_LINEAR: return elapsed;
        case FLOATER_SLOW_START: return elapsed * elapsed * elapsed;
        case FLOATER_SLOW_END: return std::cbrt(elapsed);
        // FLOATER_HOLD keeps the previous key's value until the next key is reached, then jumps.
        default: return 0;
        }
    }

    std::vector<FloaterKey<T>> m_keys;              // here, `seconds` is the time since the start
};

class Floater : public CUiCtl {
public:
    void OnCreate(FrameArg param) override {
        const auto& params = param.Ref<FloaterParams>();
        m_model.reset(HandleDuplicate(params.model));
        m_rect = params.modelRect;
        m_size = params.size;
        m_opacity = Track(params.opacity);
        m_position = Track(params.position);
        m_scale = Track(params.scale);
        FrameRegisterMessage(UiIgnoreMouse(frame), FRAME_MSG_TICK);
        // Applies the opacity at time 0 before the first tick, so the tracks must be set by now.
        Update();
    }
    void OnTimeTick(const FrameTickMsg& tick) override {
        m_time += tick.smoothed;
        Update();
        if (m_time < std::max({m_opacity.GetEndTime(), m_position.GetEndTime(), m_scale.GetEndTime()}))
            return;
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        // Comes last, as the parent may destroy the floater in response.
        FrameNotifyParent(frame, FLOATER_NOTIFY_DONE);
    }
    // Draws the image at its current position and size.
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 1;
        if (!UiIsBuilding(content, layer))
            return;
        const bool isRelative = FrameTestStyle(frame, FLOATER_RELATIVE);
        const Vec2 pixelsPerUnit = isRelative ? Vec2{content.width, content.height} : Vec2{1, 1};
        const Vec2 position = m_position.GetValue(m_time) * pixelsPerUnit;
        // Scales the model's rectangle to the requested size: 64 units wide at size 32 gives 0.5.
        // The rectangle must not have a zero side.
        const Vec2 modelScale = {m_size.width / m_rect.Width(), m_size.height / m_rect.Height()};
        const Vec2 scale = modelScale * pixelsPerUnit * m_scale.GetValue(m_time);
        const Vec2 modelCentre = {(m_rect.left + m_rect.right) / 2, (m_rect.bottom + m_rect.top) / 2};

        // The last transform applies first: centre the image on the origin, scale it, and move it to its position.
        const GrTransScope world(GR_TRANS_WORLD);
        GrTransTranslate(GR_TRANS_WORLD, {position.x, position.y, 0});
        GrTransScaleVec(GR_TRANS_WORLD, {scale.x, scale.y, 1});
        GrTransTranslate(GR_TRANS_WORLD, {-modelCentre.x, -modelCentre.y, 0});
        GrModelSetTransform(m_model.get(), 0);
        const HGrModel models[] = {m_model.get()};
        FrameAddModels(frame, 1, models, layer);
    }

private:
    void Update() {
        FrameSetAlpha(frame, std::clamp(m_opacity.GetValue(m_time), 0.f, 1.f));
        FrameInvalidate(frame);
    }

    HandlePtr<HGrModel> m_model;
    FrameRect m_rect;
    FrameSize m_size;
    Track<f32>  m_opacity, m_scale;
    Track<Vec2> m_position;
    f32 m_time = 0;
};

}  // namespace

intptr_t GmEffectFloaterProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Floater>(msg, a, b); }
