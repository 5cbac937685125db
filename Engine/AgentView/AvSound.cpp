#include "Engine/AgentView/AvSound.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Engine/AgentView/AvAction.h"
#include "Engine/Sound/Snd.h"
#include "Game/Const/ConstTable.h"

#include <algorithm>
#include <deque>

namespace IAgentView {

namespace {

constexpr struct { u32 kind, material, file; } HITS[] = {
#include "Game/Const/Data/HitSounds.txt"
};
// Additional sounds while there are many hits, by type of weapon
constexpr u32 CROWD_HITS[15] = {0, 0, 78952, 78953, 175227, 205545, 0, 35027};
constexpr u32 ARROW = 79815, AXE = 78310, SWORD = 79085;
// The sounds of hits on materials that aren't in HITS, by type of weapon. Types 1 to 7 are bow, axe, hammer, daggers,
// scythe, spear and sword. The others are rods and staffs. Types without sounds of their own use those of a similar
// type.
constexpr u32 PLAIN_HITS[15] = {0,      ARROW,  AXE,    AXE,    SWORD,  SWORD,  ARROW, SWORD,
                                111858, 107746, 111859, 107738, 111861, 107742, 111860};
constexpr u32 HIT_BLUNT = 3;
// The keys of a model's own hit sounds, by material
constexpr u32 MODEL_HITS[10][2] = {
    {0x301369CE, 0x314AC299}, {0x34BCBF43, 0x33D97C67}, {0x3002959E, 0x314AC299}, {0x32F8E42D, 0x4C0EC2AB},
    {0x3732DB6D, 0x32F8E42D}, {0x33D97C67, 0x34BCBF43}, {0x4C0EC2AB, 0x32F8E42D}, {0x314AC299, 0x301369CE},
    {0x300F55E9, 0x314AC299}, {0x4C0EC2AB, 0x32F8E42D},
};
constexpr u32 MODEL_HIT_ANY = 0x371374D6;

std::deque<f64> s_hitTimes;             // of the last few hits

u32 GetSoundFlags(bool isOwn) { return SND_EFFECT | (isOwn ? SND_HAS_PRIORITY : 0u); }

std::u16string ModelSoundLookup(HModel model, u32 key) {
    std::vector<std::u16string> names;
    if (model && key)
        ModelGetSoundFiles(model, key, names);
    return names.empty() ? u"" : names[RandomU32() % names.size()];
}

struct Variable { u32 key, value; };
void PlayScript(const char16_t* name, const Vec3& position, f32 range, bool isOwn,
                std::initializer_list<Variable> variables) {
    const HandlePtr<HSound> sound(SndPlayAt(name, GetSoundFlags(isOwn), position, range));
    if (!sound)
        return;
    for (const Variable& variable : variables)
        SndSetScriptVariable(sound.get(), variable.key, variable.value);
    SndDetach(sound.get());
}

// Returns one of the bits that are set, chosen at random.
u32 RandomSetBit(u32 mask) {
    ASSERT(mask);
    for (u32 skipped = RandomU32() % u32(std::popcount(mask)); skipped; --skipped)
        mask &= mask - 1;                               // clears the lowest bit
    return mask & -mask;
}

// Records a hit. Returns true if there have been many in the last few seconds.
bool RecordHit() {
    constexpr size_t hitCount = 16;
    constexpr f64 windowSeconds = 6;
    s_hitTimes.push_back(ClockNow());
    if (s_hitTimes.size() > hitCount)
        s_hitTimes.pop_front();
    return s_hitTimes.size() == hitCount && ClockNow() - s_hitTimes.front() < windowSeconds;
}

// Returns a hit sound of the attacker's own model, or an empty name if it has none for this material.
std::u16string FindModelHitSound(HModel attacker, u32 material) {
    const auto& keys = MODEL_HITS[MathHighBit(material)];
    for (u32 key : {keys[0], keys[1], MODEL_HIT_ANY}) {
        if (const std::u16string name = ModelSoundLookup(attacker, key); !name.empty())
            return name;
    }
    return {};
}

// Returns the sound that a type of weapon makes on a material, or 0.
u32 GetWeaponHitFile(u32 kind, u32 material) {
    const auto isRow = [&](const auto& row) { return row.kind == kind && row.material == material; };
    const auto row = std::ranges::find_if(HITS, isRow);
    return row != std::end(HITS) ? row->file : PLAIN_HITS[kind];
}

// Returns the sound of a hit, or an empty name if there is none. Hits of type 0 have the sounds of the attacker's model
// or, without any, those of a blunt weapon.
std::u16string FindHitSound(const HitSound& hit, u32 material) {
    u32 kind = hit.kind;
    if (kind == 0) {
        const std::u16string name = FindModelHitSound(hit.attacker, material);
        if (!name.empty())
            return name;
        kind = HIT_BLUNT;
    }
    const u32 file = GetWeaponHitFile(kind, material);
    return file ? FileIdToName(file).text : u"";
}

}  // namespace

void AvSoundReset() { s_hitTimes.clear(); }

u32 MaterialsFromClassFlags(u32 classFlags) {
    constexpr u32 CLASS_FLAGS[] = {0x1, 0x800, 0x400, 0, 0x2000, 0x10, 0x8, 0x80, 0x100, 0x4000}, flesh = 0x8;
    u32 materials = 0;
    for (u32 bit = 0; bit < std::size(CLASS_FLAGS); ++bit)
        materials |= classFlags & CLASS_FLAGS[bit] ? 1u << bit : 0;
    return materials ? materials : flesh;
}

u32 HitKindForDamage(u32 damageType) {
    constexpr u32 kinds[] = {3, 3, 3, 9, 12, 13, 8, 10, 14, 3, 3, 11};
    return damageType < std::size(kinds) ? kinds[damageType] : HIT_BLUNT;
}

void AvSoundPlayHit(const HitSound& hit) {
    constexpr u32 IS_CRITICAL = 0xD2064289, IS_DEADLY = 0xD204D98E;     // variables of the sound's script
    constexpr u32 crowdSoundInterval = 6;               // about every sixth hit of a crowd
    ASSERT(hit.kind < std::size(PLAIN_HITS));
    const bool isCrowded = RecordHit();
    if (isCrowded && CROWD_HITS[hit.kind] && RandomU32() % crowdSoundInterval == 0)
        SndPlayAt(FileIdToName(CROWD_HITS[hit.kind]), SND_EFFECT | SND_NO_HANDLE, hit.position, hit.range);

    const std::u16string name = FindHitSound(hit, RandomSetBit(hit.materials));
    if (name.empty())
        return;
    PlayScript(name.c_str(), hit.position, hit.range, hit.isOwn,
               {{IS_CRITICAL, hit.isCritical}, {IS_DEADLY, hit.isDeadly}});
}

void AvSoundPlayScripted(u32 kind, u32 materials, u32 outcome, const Vec3& position, bool isOwn) {
    constexpr u32 FILE = 276806, KIND = 0x590BA63D, OUTCOME = 0x590BC47E, material = 0x590BC668;
    PlayScript(FileIdToName(FILE), position, 0, isOwn,
               {{KIND, kind}, {OUTCOME, outcome}, {material, MathHighBit(materials)}});
}

// Plays the sound of a projectile near its target, shortly before it arrives.
void AvSoundPlayFlight(const Vec3& from, const Vec3& to, f32 seconds, bool isOwn) {
    constexpr u32 FILE = 301114, delayMs = 0xF604410C;
    PlayScript(FileIdToName(FILE), from + (to - from) * 0.9f, 0, isOwn,
               {{delayMs, u32(std::max(100.0f, (seconds - 0.22f) * 1000))}});
}

void AvSoundPlayStep(u32 materials, const Vec3& position, bool isOwn) {
    constexpr struct { u32 material, file; } steps[] = {{0x20, 230139}, {0x2, 230040}, {0x200, 230106}, {0x40, 230073}};
    const auto step = std::ranges::find_if(steps, [&](auto& row) { return materials & row.material; });
    if (step != std::end(steps) && SndGetQualityLevel() >= (isOwn ? 1 : 2))
        AvSoundPlayFile(step->file, position, isOwn);
}

void AvSoundPlayMaterial(HModel model, u32 foot, u32 profession, u32 ground, const Vec3& position, bool isOwn) {
    constexpr u32 KEYS = 240;
    struct Key { u32 key = 0; };
    static const ConstTable<Key, KEYS> keys{
#include "Game/Const/Data/StepSoundKeys.txt"
    };
    // The keys are in groups of 20 for each ground: two feet for each of the ten professions.
    constexpr u32 defaultProfession = 2;
    const u32 professionIndex = (profession ? profession : defaultProfession) - 1;
    const u32 index = 20 * (ground - 1) + 2 * professionIndex + foot;
    if (index < KEYS)
        AvSoundPlayModelSlot(model, keys[index].key, position, isOwn);
}

void AvSoundPlayFizzle(const Vec3& position, bool isOwn) { AvSoundPlayFile(230194, position, isOwn); }

void AvSoundPlayFile(u32 file, const Vec3& position, bool isOwn) {
    SndPlayAt(FileIdToName(file), GetSoundFlags(isOwn) | SND_NO_HANDLE, position, 0);
}

void AvSoundPlayModelSlot(HModel model, u32 key, const Vec3& position, bool isOwn) {
    if (const std::u16string name = ModelSoundLookup(model, key); !name.empty())
        SndPlayAt(name.c_str(), GetSoundFlags(isOwn) | SND_NO_HANDLE, position, 0);
}

}  // namespace IAgentView
