#pragma once
#include "Engine/Env/EnvApi.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Sound/Snd.h"

// Rockets and flashes on a dome around the camera, in the half of the sky towards smaller y. One burst at a time lights
// the world in its colour.
class FireworksShow {
public:
    explicit FireworksShow(const EnvFireworksDesc& desc);

    void Update(f32 seconds, const Vec3& viewDirection);
    void CollectModels(std::vector<HGrModel>& models) const { models.push_back(m_model.get()); }

private:
    enum Kind : u32 { FLASH, RING_ROCKET, ROCKET, KIND_COUNT };
    struct Effect {
        Kind kind;
        Vec3 target;
        f32  age = 0, secondsSinceTrail = 0;
    };
    struct Particle {
        Vec3 position, velocity{};
        f32  lifetime, startSize = 0, endSize = 0;
        GrColor color;
        f32  fadeIn, hold;                        // fractions of the lifetime; the particle fades out afterwards
        f32  age = 0;
        bool isLight = false;                     // controls `m_light`

        f32 Opacity() const;
    };
    enum BatchIndex : u32 { FLASHES, SPARKS, TRAILS, BATCH_COUNT };
    struct Batch {
        std::vector<Particle> particles;
        HandlePtr<HGrDynaset> geometry;
    };

    void StartEffects(f32 seconds);
    void MoveParticles(Batch& batch, f32 seconds);
    bool Advance(Effect& effect, f32 seconds);    // false when the effect has ended
    void AddFlash(const Vec3& position);
    void LeaveSmoke(const Effect& rocket);
    void Explode(const Effect& rocket);
    void ExplodeBall(const Vec3& centre);
    void ExplodeRing(const Vec3& centre, const Vec3& axis, f32 strength);
    GrColor RandomColor() const;
    void AddSpark(BatchIndex batch, const Vec3& position, const Vec3& velocity, f32 endSize, GrColor color);
    void AddGlow(BatchIndex batch, const Vec3& centre, GrColor color);
    void AddLightParticle(BatchIndex batch, Particle particle);
    void Draw(Batch& batch, const Vec3& right, const Vec3& up);
    void UpdateLight(const Particle& particle);

    const u32 m_colorSet;
    f32   m_countdowns[KIND_COUNT] = {};          // seconds until the next effect of each kind starts
    std::vector<Effect> m_effects;
    Batch m_batches[BATCH_COUNT];
    HandlePtr<HGrLight> m_light;
    bool  m_isLightInUse = false;
    HandlePtr<HGrModel> m_model;
    HandlePtr<HSound>   m_sound;
};
