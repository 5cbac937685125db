#pragma once
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Frame/Frame.h"

// The coloured disc behind a doll. Its colour changes smoothly, and clouds drift across it.
class GmDollGlow {
public:
    GmDollGlow();
    void SetColor(GrColor color, bool isImmediate);
    void Draw(HFrame frame, f32 seconds, f32 alpha);            // changes the view and projection transforms

private:
    HandlePtr<HGrModel> m_model;
    SmoothedValue<Vec3> m_color = {0.25f};          // red, green and blue, 0 to 255
    f32 m_phase = 0;
};
