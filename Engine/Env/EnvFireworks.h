#pragma once
#include "Engine/Env/EnvApi.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Sound/Snd.h"

// Rockets and flashes on a dome that goes along with the eye, over the half of the sky with the smaller y. One burst
// at a time lights the world in its colour.
class FireworksShow {
public:
    explicit FireworksShow(const EnvFireworksDesc& desc);

    void Update(f32 seconds, const Vec3& viewDirection);
    void CollectModels(std::vector<HGrModel>& models) const { models.push_back(m_model.get()); }

private:
    enum Kind : u32 { FLASH, RING_ROCKET, ROCKET, KINDS };
    struct Effect {
        Kind kind;
        Vec3 target;
        f32  age = 0, sinceTrail = 0;
    };
    struct Particle {
        Vec3 position, velocity;
        f32  lifetime, startSize, endSize;
        GrColor color;
        f32  fadeIn, hold;                        // of the lifetime; then it fades out
        f32  age = 0;
        bool isLight = false;
    };
    enum BatchIndex : u32 { FLASHES, SPARKS, TRAILS, BATCHES };
    struct Batch {
        std::vector<Particle> particles;
        HandlePtr<HGrDynaset> geometry;
    };

    void Spawn(f32 seconds);
    void Move(Batch& batch, f32 seconds);
    bool Advance(Effect& effect, f32 seconds);    // false when it is over
    void Burst(const Effect& rocket);
    void AddLight(BatchIndex batch, Particle particle);
    void Draw(Batch& batch, const Vec3& right, const Vec3& up);

    const u32 m_colorSet;
    f32   m_countdowns[KINDS] = {};
    std::vector<Effect> m_effects;
    Batch m_batches[BATCHES];
    HandlePtr<HGrLight> m_light;
    bool  m_isLightTaken = false;
    HandlePtr<HGrModel> m_model;
    HandlePtr<HSound>   m_sound;
};
