#pragma once
#include "Engine/Env/EnvApi.h"
#include "Engine/Services/MapTypes.h"

// The water of a map: one plane without end at its level, seen wherever the ground lies lower. It mirrors what stands
// above it: before a frame is drawn, the mirrored view goes into a picture.
class WaterSurface {
public:
    bool Import(std::span<const u8> data, const MapNames& waves);

    // For the current view
    void Update(const EnvSettings& settings, const Vec3& eye, f32 seconds, const Vec3& sunDirection, const Vec2& wind);
    f32  Height() const { return m_height; }
    bool WantsReflection() const { return m_reflection && m_isVisible && m_mirrors; }
    void RenderReflection(const std::vector<HGrModel>& models, GrColor background);
    // In the view that goes along with the eye
    void CollectModels(std::vector<HGrModel>& models);

private:
    void PrepareReflection();
    void Build(const EnvWaterPart& water);
    void ShowNextWave(f32 seconds);
    void SetTransforms(const EnvWaterPart& water, const Vec3& eye, f32 seconds, const Vec2& wind);
    void SetSun(const EnvWaterPart& water, const Vec3& eye, const Vec3& direction);
    void SetHaze(const EnvFogPart& fog);

    bool m_isFine = false;                        // mirrors in twice as many pixels
    f32  m_height = 0;
    f64  m_time = 0;
    bool m_isVisible = false, m_mirrors = false;
    struct Layer {                                // how a texture lies on the map
        Vec2 offset;                              // in its widths, 0 to 1 either way
        f32  scale = 0;                           // 0: not laid yet
    };
    Layer m_pattern, m_ripples;

    std::u16string m_baseName, m_bumpName;        // with which it was built
    MapNames m_waveNames;
    bool m_hasWaves = false;                      // painted, instead of ripples
    f32  m_wave = 0;                              // which of them is seen
    std::vector<HandlePtr<HGrMaterial>> m_materials;            // one for each
    HandlePtr<HGrTexture> m_reflection;
    GrPointU m_reflectionSize{};
    HandlePtr<HGrModel> m_model;
};
