#pragma once
#include "Engine/Model/MdlApi.h"

// The sounds of figures. Those that are `own` have to do with whom the player follows, and are rather heard than
// others.

namespace IAgentView {

void AvSoundReset();

// What a blow or a step meets: a bit for each material, and at least one.
u32 MaterialsFromClassFlags(u32 classFlags);
u32 HitKindForDamage(u32 damageType);

struct HitSound {
    HModel attacker;
    u32  kind;                          // of the weapon; 0: as the attacker's model says
    u32  materials;
    Vec3 position;
    f32  range;
    bool isCritical, isDeadly, isOwn;
};
void AvSoundPlayHit(const HitSound& hit);
void AvSoundPlayScripted(u32 kind, u32 materials, u32 outcome, const Vec3& position, bool isOwn);      // without harm
void AvSoundPlayFlight(const Vec3& from, const Vec3& to, f32 seconds, bool isOwn);
void AvSoundPlayStep(u32 materials, const Vec3& position, bool isOwn);                                 // of the armour
void AvSoundPlayMaterial(HModel model, u32 foot, u32 profession, u32 ground, const Vec3& position, bool isOwn);
void AvSoundPlayFizzle(const Vec3& position, bool isOwn);
void AvSoundPlayFile(u32 file, const Vec3& position, bool isOwn);

// Keys under which a model's file lists sounds
enum ModelSound : u32 {
    SOUND_IMPACT = 0x300F0AA8, SOUND_PAIN = 0x9D240AA8, SOUND_GREAT_PAIN = 0x4FA575C2, SOUND_AGONY = 0x7F99CF5D,
    SOUND_SWING = 0x3282286F,
};
void AvSoundPlayModelSlot(HModel modelOrNull, u32 key, const Vec3& position, bool isOwn);

}  // namespace IAgentView
