#pragma once
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Map/MapOverlay.h"

namespace IAgentView {

// The shadow of a character. The characters that are nearest to the player have one of a few textures, into which their
// model is drawn in each frame as seen from the sun. The others have a dark blob. The shadow fades out and in when it
// changes between the two.
class CShadow {
public:
    CShadow(HModel model, const Vec3& position, bool hasPriority);
    ~CShadow();

    static void Init();
    static void Shutdown();
    static void SetQuality(u32 quality);
    static void Reassign(const Vec3& centre);           // call this in each frame
    static f32  GetMaxDistance();                       // the maximum distance from the camera

    // Returns true if the model was drawn for the shadow. That has also advanced its animation.
    bool Update(HModel model, const Vec3& position, u32 plane, f32 seconds, f32 speed, f32 distance);
    void SetFade(f32 seconds);                          // fades out in that time; 0 shows it again
    bool HasTexture() const { return m_texture != nullptr; }

private:
    struct Extent { f32 radius = 0, height = 0; };

    static void AssignTextures(const Vec3& centre, bool isImmediate);
    static void ApplyPending(bool hasTexture);
    f32  StepFades(f32 seconds, f32 distance);
    void SetHasTexture(bool on);
    void DrawModel(HModel model, f32 seconds);
    void CreateBlob(HModel model);
    bool UpdateExtent(const Extent& newExtent);
    void Measure(std::span<const HGrModel> parts);
    void UpdateOverlay();
    void CaptureFromSun(std::span<const HGrModel> parts) const;
    void Draw(std::span<const HGrModel> parts);

    const bool m_hasPriority;
    Vec3 m_position;
    HandlePtr<HMapOverlay> m_overlay;
    HandlePtr<HGrTexture> m_texture;                    // from the pool
    // Set while the shadow fades out, because it will get a texture (true) or lose the one that it has (false).
    std::optional<bool> m_pendingHasTexture;
    f32  m_switchFade = 1;                              // opacity during this change
    f32  m_fade = 1, m_fadeRate = 0;
    Extent m_extent;                                    // the area that the texture covers
    Extent m_largestSinceChange;                        // of the model, since `m_extent` was set
    u32  m_steadyFrames = 0;                            // since then
};

}  // namespace IAgentView
