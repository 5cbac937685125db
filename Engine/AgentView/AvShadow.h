#pragma once
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Map/MapOverlay.h"

namespace IAgentView {

// The shadow of a character. Those nearest to the player get one of a few textures, into which the model is drawn each
// frame as the sun sees it; the others are a dark blob. A change from one to the other fades out and in.
class CShadow {
public:
    CShadow(HModel model, const Vec3& position, bool hasPriority);
    ~CShadow();

    static void Init();
    static void Shutdown();
    static void SetQuality(u32 quality);
    static void Reassign(const Vec3& centre);           // once a frame
    static f32  Reach();                                // from the camera

    // True when the model was drawn for it, and has moved on by its speed.
    bool Update(HModel model, const Vec3& position, u32 plane, f32 seconds, f32 speed, f32 distance);
    void SetFade(f32 seconds);                          // it goes in that time; 0: it is there again
    bool HasTexture() const { return m_texture != nullptr; }

private:
    static void Assign(const Vec3& centre, bool isAtOnce);
    void Switch(bool toTexture);
    void Measure(std::span<const HGrModel> parts);
    void Draw(std::span<const HGrModel> parts);

    const bool m_hasPriority;
    Vec3 m_position;
    HandlePtr<HMapOverlay> m_overlay;
    HandlePtr<HGrTexture> m_texture;                    // from the pool
    std::optional<bool> m_switchesTo;                   // a texture or none, when it has faded
    f32  m_switchFade = 1;
    f32  m_fade = 1, m_fadeRate = 0;
    struct Extent { f32 radius = 0, height = 0; } m_extent, m_largest;
    u32  m_steadyFrames = 0;
};

}  // namespace IAgentView
