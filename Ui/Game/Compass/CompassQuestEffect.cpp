#include "Base/rtl/SmoothedValue.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiMesh.h"

#include <algorithm>

namespace {

// Two stars that rotate in opposite directions while they grow and shrink.
class CQuestEffect : public CUiCtl {
public:
    void OnCreate(FrameArg radius) override {
        m_radius = radius.Ref<const f32>();
        FrameSetMouseFlags(frame, 0, ~0u);
        FrameRegisterMessage(frame, FRAME_MSG_DRAW);
    }
    void OnRender(f32 seconds) override {
        m_age += seconds;
        if (m_age > 1)
            return FrameDestroy(frame);
        m_scale.target = m_age < 0.5f;
        m_scale.Step(seconds);
        FrameInvalidate(frame);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layer = 9;                  // clipped to the parent, because the frame may have no size
        constexpr GrColor orange = 0xD8FF8019;
        constexpr f32 largerScale = 1.65f, fadeSpeed = 10;      // the burst fades in and out within a tenth of a second
        if (!(content.layers & 1u << layer))
            return;
        const Vec2 centre = Vec2{content.width, content.height} * 0.5f;
        const Vec2 halfSize = Vec2{m_radius, m_radius} * m_scale.current;
        UiMesh mesh;
        mesh.AddSprite(centre, halfSize, -0.9f * PI * m_age);
        mesh.AddSprite(centre, halfSize * largerScale, 1.5f * PI * m_age);
        const f32 opacity = fadeSpeed * std::min(m_age, 1 - m_age);
        mesh.Draw(frame, m_materials.File(MAP_FILE_BURST, UI_BLEND_ADD), layer, UiApplyOpacity(orange, opacity));
    }

private:
    UiMaterialSet m_materials;
    SmoothedValue<f32> m_scale = {0.5f};
    f32 m_radius = 0, m_age = 0;
};

}  // namespace

intptr_t CompassQuestEffectProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CQuestEffect>(msg, a, b);
}
