#pragma once
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Frame/Frame.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Model/MdlApi.h"
#include "Engine/Model/MdlTex.h"

#include <memory>

class UiChModel;

// The scene behind the screens before the game: a landscape with a platform for characters, lit by an evening sun, and
// a camera that circles the platform. Up is negative z.
class UiPregameScene {
public:
    enum Mode : u32 {
        AROUND,                                   // login: the camera circles the platform automatically
        STAGE_WIDE, STAGE_NEAR,                   // character creation
        STAGE,                                    // character selection
    };

    explicit UiPregameScene(HFrame frame);

    void SetMode(Mode mode);
    void RotateCamera(f32 horizontal, f32 vertical);    // by a movement of the pointer, as far as the mode allows it
    void ZoomCamera(f32 distance);
    void Update(f32 seconds);
    void Draw(f32 seconds);
    void AimCamera();                             // call it after the size of the window or the character has changed

    void PlaceCharacter(UiChModel& character) const;          // in its idle pose
    void LightCharacter(const UiChModel& character) const;    // call it after each of its ticks
    // Sets the character that the camera is aimed at, or null.
    void SetCharacter(std::shared_ptr<UiChModel> character, bool isShown);
    f32  GetCharacterHeight() const { return IsHeightRangeKnown() ? m_height : 0; }
    // Returns where the top of the character would be on the screen, from -1 to 1, at its minimum and maximum size.
    Vec2 GetCharacterExtent() const;

private:
    struct Camera { Vec3 position, target; };
    Camera GetCamera(f32 yaw, f32 pitch, f32 distance, const Vec2& lookAt) const;
    void SetView(const Camera& camera) const;
    bool IsHeightRangeKnown() const { return m_minHeight || m_maxHeight; }
    void SetFinalView(const Camera& camera) const;
    f32  GetVisibleHeight() const;
    f32  ChooseLookAtHeight() const;
    void FitRingAndMarker();
    void UpdateWind(f32 seconds);
    std::vector<HGrModel> RenderScene(f32 seconds) const;
    std::vector<HGrModel> RenderOverlay(f32 seconds);
    std::vector<HGrModel> RenderSky(const Camera& camera, f32 seconds) const;

    // The models of the scene need brighter materials. All models created while this exists get them.
    struct BrightMaterials {
        BrightMaterials() { ModelSetAltMaterials(true); }
        ~BrightMaterials() { ModelSetAltMaterials(false); }
    };

    const HFrame m_frame;
    const BrightMaterials m_materials;            // must be created before the models
    Mode m_mode = AROUND;
    HandlePtr<HGrLight> m_sun;
    HandlePtr<HModel> m_landscape, m_sky, m_trees, m_treesWithShaders, m_overlay, m_extras[2];
    HGrTexture m_overlayTexture = nullptr;        // the texture that the overlay shows; only compared
    HandlePtr<HModel> m_ring, m_marker;
    HandlePtr<HGrLightZone> m_characterZone;
    HandlePtr<HGrLight> m_characterLights[2];
    Vec3 m_stage, m_stageDirection = {0, 1, 0};
    std::shared_ptr<UiChModel> m_character;
    bool m_isCharacterShown = false;
    f32  m_height = 0;                            // of the character when it was last measured
    f32  m_minHeight = 0, m_maxHeight = 0;        // at its smallest and its largest size; zeros if unknown
    f64  m_windClock = 0;

    SmoothedValue<f32> m_yaw, m_pitch, m_distance, m_fieldOfView;
    SmoothedValue<Vec2> m_lookAt;                 // position relative to the platform
};
