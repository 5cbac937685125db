#pragma once
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Frame/Frame.h"

// The disc behind a doll: a colour that changes softly, with clouds that drift across it.
class GmDollGlow {
public:
    GmDollGlow();
    void SetColor(GrColor color, bool atOnce);
    void Draw(HFrame frame, f32 seconds, f32 alpha);            // sets the view and the projection

private:
    HandlePtr<HGrModel> m_model;
    SmoothedValue<Vec3> m_color = {0.25f};          // red, green and blue, 0 to 255
    f32 m_phase = 0;
};
