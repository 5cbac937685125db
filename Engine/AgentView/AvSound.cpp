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
// By the kind of weapon
constexpr u32 CROWD_HITS[15] = {0, 0, 78952, 78953, 175227, 205545, 0, 35027};
constexpr u32 ARROW = 79815, AXE = 78310, SWORD = 79085;
// For any other material: from 1 on bow, axe, hammer, daggers, scythe, spear and sword, then rods and staffs. A kind
// without any sound takes the nearest one's.
constexpr u32 PLAIN_HITS[15] = {0,      ARROW,  AXE,    AXE,    SWORD,  SWORD,  ARROW, SWORD,
                                111858, 107746, 111859, 107738, 111861, 107742, 111860};
constexpr u32 HIT_BLUNT = 3;
// What a model may list for its blows, by the material
constexpr u32 OWN_HITS[10][2] = {
    {0x301369CE, 0x314AC299}, {0x34BCBF43, 0x33D97C67}, {0x3002959E, 0x314AC299}, {0x32F8E42D, 0x4C0EC2AB},
    {0x3732DB6D, 0x32F8E42D}, {0x33D97C67, 0x34BCBF43}, {0x4C0EC2AB, 0x32F8E42D}, {0x314AC299, 0x301369CE},
    {0x300F55E9, 0x314AC299}, {0x4C0EC2AB, 0x32F8E42D},
};
constexpr u32 OWN_HIT_ANY = 0x371374D6;

std::deque<f64> s_hitTimes;             // of the last few

u32 FlagsOf(bool isOwn) { return SND_EFFECT | (isOwn ? SND_CLASS2 : 0u); }

std::u16string ModelSoundLookup(HModel model, u32 key) {
    std::vector<std::u16string> names;
    if (model && key)
        ModelGetSoundFiles(model, key, names);
    return names.empty() ? u"" : names[RandomU32() % names.size()];
}

struct Variable { u32 key, value; };
void PlayScript(const char16_t* name, const Vec3& position, f32 range, bool isOwn,
                std::initializer_list<Variable> variables) {
    const HandlePtr<HSound> sound(SndPlayAt(name, FlagsOf(isOwn), position, range));
    if (!sound)
        return;
    for (const Variable& variable : variables)
        SndSetScriptVariable(sound.get(), variable.key, variable.value);
    SndDetach(sound.get());
}

u32 RandomSetBit(u32 mask) {
    ASSERT(mask);
    for (u32 skipped = RandomU32() % u32(std::popcount(mask)); skipped; --skipped)
        mask &= mask - 1;
    return mask & -mask;
}

// Counts a blow, and tells whether there have been many of late.
bool IsCrowded() {
    constexpr size_t many = 16;
    constexpr f64 window = 6;
    s_hitTimes.push_back(ClockNow());
    if (s_hitTimes.size() > many)
        s_hitTimes.pop_front();
    return s_hitTimes.size() == many && ClockNow() - s_hitTimes.front() < window;
}

}  // namespace

void AvSoundReset() { s_hitTimes.clear(); }

u32 MaterialsFromClassFlags(u32 classFlags) {
    constexpr u32 CLASS_FLAGS[] = {0x1, 0x800, 0x400, 0, 0x2000, 0x10, 0x8, 0x80, 0x100, 0x4000}, flesh = 0x8;
    u32 word = 0;
    for (u32 bit = 0; bit < std::size(CLASS_FLAGS); ++bit)
        word |= classFlags & CLASS_FLAGS[bit] ? 1u << bit : 0;
    return word ? word : flesh;
}

u32 HitKindForDamage(u32 damageType) {
    constexpr u32 kinds[] = {3, 3, 3, 9, 12, 13, 8, 10, 14, 3, 3, 11};
    return damageType < std::size(kinds) ? kinds[damageType] : HIT_BLUNT;
}

void AvSoundPlayHit(const HitSound& hit) {
    constexpr u32 IS_CRITICAL = 0xD2064289, IS_DEADLY = 0xD204D98E;
    ASSERT(hit.kind < std::size(PLAIN_HITS));
    if (IsCrowded() && CROWD_HITS[hit.kind] && RandomU32() % 6 == 0)
        SndPlayAt(FileIdToName(CROWD_HITS[hit.kind]), SND_EFFECT | SND_NO_HANDLE, hit.position, hit.range);
    const u32 material = RandomSetBit(hit.materials);
    std::u16string name;
    for (u32 key : {OWN_HITS[MathHighBit(material)][0], OWN_HITS[MathHighBit(material)][1], OWN_HIT_ANY})
        if (hit.kind == 0 && name.empty())
            name = ModelSoundLookup(hit.attacker, key);
    if (name.empty()) {
        const u32 kind = hit.kind ? hit.kind : HIT_BLUNT;
        const auto row = std::ranges::find_if(HITS, [&](auto& r) { return r.kind == kind && r.material == material; });
        const u32 file = row != std::end(HITS) ? row->file : PLAIN_HITS[kind];
        if (!file)
            return;
        name = FileIdToName(file).text;
    }
    PlayScript(name.c_str(), hit.position, hit.range, hit.isOwn,
               {{IS_CRITICAL, hit.isCritical}, {IS_DEADLY, hit.isDeadly}});
}

void AvSoundPlayScripted(u32 kind, u32 materials, u32 outcome, const Vec3& position, bool isOwn) {
    constexpr u32 FILE = 276806, KIND = 0x590BA63D, OUTCOME = 0x590BC47E, material = 0x590BC668;
    PlayScript(FileIdToName(FILE), position, 0, isOwn,
               {{KIND, kind}, {OUTCOME, outcome}, {material, MathHighBit(materials)}});
}

// Heard shortly before it arrives, and near where it does.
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
    const u32 index = 20 * (ground - 1) + 2 * ((profession ? profession : 2) - 1) + foot;
    if (index < KEYS)
        AvSoundPlayModelSlot(model, keys[index].key, position, isOwn);
}

void AvSoundPlayFizzle(const Vec3& position, bool isOwn) { AvSoundPlayFile(230194, position, isOwn); }

void AvSoundPlayFile(u32 file, const Vec3& position, bool isOwn) {
    SndPlayAt(FileIdToName(file), FlagsOf(isOwn) | SND_NO_HANDLE, position, 0);
}

void AvSoundPlayModelSlot(HModel model, u32 key, const Vec3& position, bool isOwn) {
    if (const std::u16string name = ModelSoundLookup(model, key); !name.empty())
        SndPlayAt(name.c_str(), FlagsOf(isOwn) | SND_NO_HANDLE, position, 0);
}

}  // namespace IAgentView
