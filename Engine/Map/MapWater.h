#pragma once
#include "Engine/Env/EnvApi.h"
#include "Engine/Services/MapTypes.h"

// The water of a map: an infinite plane, which is visible wherever the ground is lower. The scene above it is
// reflected: before each frame, the mirrored view is drawn to a texture.
class WaterSurface {
public:
    bool Import(std::span<const u8> data, const MapNames& waves);

    // For the current view.
    void Update(const EnvSettings& settings, const Vec3& eye, f32 seconds, const Vec3& sunDirection, const Vec2& wind);
    f32  Height() const { return m_height; }
    bool NeedsReflection() const { return m_reflection && m_isVisible && m_isReflective; }
    void RenderReflection(const std::vector<HGrModel>& models, GrColor background);
    // The models are built around the world's origin. Draw them with the camera there (MAP_VIEW_FROM_ORIGIN).
    void CollectModels(std::vector<HGrModel>& models);

private:
    struct Layer {                                // position of a texture on the map
        Vec2 offset;                              // in texture widths, 0 to 1
        f32  scale = 0;                           // 0 before the first update
    };
    GrPointU GetReflectionSize() const;
    void PrepareReflection();
    std::vector<HandlePtr<HGrTexture>> LoadSurfaces() const;
    void Build(const EnvWaterPart& water);
    void AdvanceWaves(f32 seconds);
    void SetTransforms(const EnvWaterPart& water, const Vec3& eye, f32 seconds, const Vec2& wind);
    void PlaceLayer(Layer& layer, u32 transform, f32 scale, const Vec3& eye);
    void PlaceReflection();
    void SetShaderConstants(const EnvSettings& settings, const Vec3& eye, const Vec3& sunDirection);
    void SetSun(const EnvWaterPart& water, const Vec3& eye, const Vec3& direction);
    void SetHaze(const EnvFogPart& fog);

    bool m_hasFineReflection = false;             // twice as wide and high
    f32  m_height = 0;
    f64  m_time = 0;
    bool m_isVisible = false, m_isReflective = false;
    Layer m_pattern, m_ripples;

    std::u16string m_baseName, m_bumpName;        // that the current model was built with
    MapNames m_waveNames;
    bool m_hasWaves = false;                      // shows wave textures instead of ripples
    f32  m_wave = 0;                              // index of the current one; the fraction is the time shown so far
    std::vector<HandlePtr<HGrMaterial>> m_materials;            // one for each wave texture
    HandlePtr<HGrTexture> m_reflection;
    GrPointU m_reflectionSize{};
    HandlePtr<HGrModel> m_model;
};
