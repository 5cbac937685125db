#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>

// An animated portrait of a character, for a card. Each call of Draw renders it again.
class UiPortrait {
public:
    struct Camera {
        Vec3 eye, target;
        f32  fieldOfView;                         // horizontal, in radians
    };
    UiPortrait(u32 width, u32 height) : m_size{width, height} {}

    // Returns the material that displays the portrait, or null if the device can't render to textures. Don't call this
    // while a frame is being drawn.
    HGrMaterial Draw(std::span<const HGrModel> characterModels, const Camera& camera, HGrModel backdrop);
    static HandlePtr<HGrModel> CreateBackdrop(u32 file);

private:
    // Creates the texture and its material if the device was reset. Returns false if that isn't possible.
    bool PrepareTarget();
    void ApplyCamera(std::span<const HGrModel> models, const Camera& camera) const;

    ImgSize m_size;
    u32 m_resetCount = ~0u;                       // of the device, when the texture was created
    HandlePtr<HGrTexture>  m_target;
    HandlePtr<HGrMaterial> m_material;
};
