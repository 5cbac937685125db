#pragma once
#include "Engine/Model/MdlApi.h"

// The sounds of characters. Those with `isOwn` involve the character that the camera follows, and have precedence.

namespace IAgentView {

void AvSoundReset();

// Returns the materials of a model, on which the sounds of hits and steps depend. At least one bit is set.
u32 MaterialsFromClassFlags(u32 classFlags);
u32 HitKindForDamage(u32 damageType);

struct HitSound {
    HModel attacker;
    u32  kind;                          // the type of weapon; 0 for the sounds of the attacker's model
    u32  materials;
    Vec3 position;
    f32  range;
    bool isCritical, isDeadly, isOwn;
};
void AvSoundPlayHit(const HitSound& hit);
// Plays the sound of an attack that does no damage, for example because it is blocked. `outcome` is the reason.
void AvSoundPlayScripted(u32 kind, u32 materials, u32 outcome, const Vec3& position, bool isOwn);
void AvSoundPlayFlight(const Vec3& from, const Vec3& to, f32 seconds, bool isOwn);
// A step has two sounds. `AvSoundPlayStep` plays the armour, and `AvSoundPlayMaterial` the foot on the ground.
void AvSoundPlayStep(u32 materials, const Vec3& position, bool isOwn);
void AvSoundPlayMaterial(HModel model, u32 foot, u32 profession, u32 ground, const Vec3& position, bool isOwn);
void AvSoundPlayFizzle(const Vec3& position, bool isOwn);
void AvSoundPlayFile(u32 file, const Vec3& position, bool isOwn);

// Keys of the sounds in a model's file
enum ModelSound : u32 {
    SOUND_IMPACT = 0x300F0AA8, SOUND_PAIN = 0x9D240AA8, SOUND_GREAT_PAIN = 0x4FA575C2, SOUND_AGONY = 0x7F99CF5D,
    SOUND_SWING = 0x3282286F,
};
void AvSoundPlayModelSlot(HModel modelOrNull, u32 key, const Vec3& position, bool isOwn);

}  // namespace IAgentView
