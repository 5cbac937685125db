#pragma once
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Frame/Frame.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Model/MdlApi.h"
#include "Engine/Model/MdlTex.h"

#include <memory>

class UiChModel;

// The place behind the screens before the game: a landscape with a stage, lit by an evening sun, and a camera that
// circles the stage. Up is negative z.
class UiPregameScene {
public:
    enum Mode : u32 {
        AROUND,                                   // the login: the camera turns by itself
        STAGE_WIDE, STAGE_NEAR,                   // a character is being made
        STAGE,                                    // one is being chosen
    };

    explicit UiPregameScene(HFrame frame);

    void SetMode(Mode mode);
    void Turn(f32 dx, f32 dy);                    // by the pointer, as far as the mode allows
    void Zoom(f32 distance);
    void Update(f32 seconds);
    void Draw(f32 seconds);
    void Frame();                                 // the window or the figure has another shape

    void Enter(UiChModel& figure) const;          // puts it on the stage, in its idle pose
    void Light(const UiChModel& figure) const;    // after each of its ticks
    // The one that the camera is set for, or null.
    void SetCharacter(std::shared_ptr<UiChModel> figure, bool isShown);
    f32  GetCharacterHeight() const { return m_range == Vec2{} ? 0 : m_height; }
    Vec2 GetCharacterExtent() const;                 // on the screen, -1 to 1: its top when smallest and when tallest

private:
    struct Camera { Vec3 eye, target; };
    Camera GetCamera(f32 yaw, f32 pitch, f32 distance, const Vec2& lookAt) const;
    void SetView(const Camera& camera) const;
    void SetRestingView(const Camera& camera) const;
    f32  GetVisibleHeight() const;

    // Its models are made for stronger light, which the materials of all models made meanwhile give.
    struct BrightMaterials {
        BrightMaterials() { ModelSetAltMaterials(true); }
        ~BrightMaterials() { ModelSetAltMaterials(false); }
    };

    const HFrame m_frame;
    const BrightMaterials m_materials;            // before the models
    Mode m_mode = AROUND;
    HandlePtr<HGrLight> m_sun;
    HandlePtr<HModel> m_landscape, m_sky, m_trees, m_treesWithShaders, m_overlay, m_extras[2];
    HGrTexture m_overlaid = nullptr;              // the picture that the overlay shows; only compared
    HandlePtr<HModel> m_ring, m_marker;
    HandlePtr<HGrLightZone> m_characterZone;
    HandlePtr<HGrLight> m_characterLights[2];
    Vec3 m_stage, m_stageDirection = {0, 1, 0};
    std::shared_ptr<UiChModel> m_character;
    bool m_isCharacterShown = false;
    f32  m_height = 0;                            // of the figure when it was last measured
    Vec2 m_range;                                 // at its smallest and its largest size; zeros: not known
    f64  m_windClock = 0;

    SmoothedValue<f32> m_yaw, m_pitch, m_distance, m_fieldOfView;
    SmoothedValue<Vec2> m_lookAt;                 // beside the stage, and above it
};
