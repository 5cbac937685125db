#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <vector>

namespace IAgentView {

// The health bar above a character.
class CCharBar {
public:
    static void Init();
    static void Shutdown();
    static void Advance(f32 seconds);

    // How the bar is drawn.
    struct Look {
        f32 fraction;
        GrColor color;
        bool isHighlighted, hasPointer;
    };
    void Draw(const Vec3& head, const Look& look, std::vector<HGrModel>& models);

private:
    void CreateModels();
    void Build(f32 fraction, bool isHighlighted);

    HandlePtr<HGrDynaset> m_geometry;                   // created when first drawn
    HandlePtr<HGrModel> m_model, m_pointer;
    f32  m_fraction = -1;
    bool m_isHighlighted = false;
};

}  // namespace IAgentView
