#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>

// A picture of a character for a card, drawn anew whenever it has moved.
class UiPortrait {
public:
    struct Camera {
        Vec3 eye, target;
        f32  fieldOfView;                         // from side to side
    };
    UiPortrait(u32 width, u32 height) : m_size{width, height} {}

    // The material that shows it; null where the device cannot draw into pictures. Not while a frame is drawn.
    HGrMaterial Draw(std::span<const HGrModel> figure, const Camera& camera, HGrModel backdrop);
    static HandlePtr<HGrModel> CreateBackdrop(u32 file);

private:
    bool Prepare();

    ImgSize m_size;
    u32 m_resets = ~0u;                           // of the device, when the picture was made
    HandlePtr<HGrTexture>  m_target;
    HandlePtr<HGrMaterial> m_material;
};
