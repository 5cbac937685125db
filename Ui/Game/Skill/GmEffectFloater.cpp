#include "Ui/Game/Skill/GmEffectFloater.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Ui/UiPage.h"

#include <cmath>

namespace {

template <typename T>
class Track {
public:
    Track() = default;
    explicit Track(std::span<const FloaterKey<T>> keys) : m_keys(keys.begin(), keys.end()) {
        ASSERT(!m_keys.empty());
        m_keys[0].seconds = 0;
        for (size_t i = 1; i < m_keys.size(); ++i)
            m_keys[i].seconds += m_keys[i - 1].seconds;
    }
    f32 End() const { return m_keys.back().seconds; }
    T At(f32 time) const {
        const auto to = std::ranges::upper_bound(m_keys, time, {}, &FloaterKey<T>::seconds);
        if (to == m_keys.end())
            return m_keys.back().value;
        const auto from = to - 1;
        const f32 f = (time - from->seconds) / (to->seconds - from->seconds);
        const f32 weight = to->curve == FLOATER_LINEAR       ? f
                           : to->curve == FLOATER_SLOW_START ? f * f * f
                           : to->curve == FLOATER_SLOW_END   ? std::cbrt(f)
                                                             : 0;
        return from->value + (to->value - from->value) * weight;
    }

private:
    std::vector<FloaterKey<T>> m_keys;              // with the seconds since the start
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
        Show();
    }
    void OnTimeTick(const FrameTickMsg& tick) override {
        m_time += tick.smoothed;
        Show();
        if (m_time < std::max({m_opacity.End(), m_position.End(), m_scale.End()}))
            return;
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        FrameNotifyParent(frame, FLOATER_NOTIFY_DONE);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 1;
        if (!UiIsBuilding(content, layer))
            return;
        const Vec2 unit = FrameTestStyle(frame, FLOATER_RELATIVE) ? Vec2{content.width, content.height} : Vec2{1, 1};
        const Vec2 centre = m_position.At(m_time) * unit;
        const Vec2 scale = Vec2{m_size.width / m_rect.Width(), m_size.height / m_rect.Height()} * unit *
                           m_scale.At(m_time);
        const GrTransScope world(GR_TRANS_WORLD);
        GrTransTranslate(GR_TRANS_WORLD, {centre.x, centre.y, 0});
        GrTransScaleVec(GR_TRANS_WORLD, {scale.x, scale.y, 1});
        GrTransTranslate(GR_TRANS_WORLD, {-(m_rect.left + m_rect.right) / 2, -(m_rect.bottom + m_rect.top) / 2, 0});
        GrModelSetTransform(m_model.get(), 0);
        const HGrModel models[] = {m_model.get()};
        FrameAddModels(frame, 1, models, layer);
    }

private:
    void Show() {
        FrameSetAlpha(frame, std::clamp(m_opacity.At(m_time), 0.f, 1.f));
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
