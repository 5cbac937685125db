#include "Engine/Sound/SndFilter.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Profile.h"
#include "Base/rtl/Random.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Sound/SndFade.h"

namespace {

constexpr s32 silence = -10000;

struct PresetValue { const char16_t* key; u32 index; bool isWhole; f32 least, most, usual; };
constexpr PresetValue PRESET_VALUES[] = {
    {u"RoomEffect", 0, true, -10000, 0, -1000},
    {u"RoomEffectHF", 0, true, -10000, 0, -100},
    {u"RoomEffectLF", 0, true, -10000, 0, 0},
    {u"RoomRolloffFactor", 0, false, 0, 10, 0},
    {u"DecayTime", 0, false, 0.1f, 20.1f, 1.49f},
    {u"DecayHFRatio", 0, false, 0.1f, 2, 0.83f},
    {u"DecayLFRatio", 0, false, 0.1f, 2, 1},
    {u"Reflections", 0, true, -10000, 1000, -2602},
    {u"ReflectionsDelay", 0, false, 0, 0.3f, 0.007f},
    {u"ReflectionsPan", 0, false, -1, 1, 0},
    {u"ReflectionsPan", 1, false, -1, 1, 0},
    {u"ReflectionsPan", 2, false, -1, 1, 0},
    {u"EchoTime", 0, false, 0.075f, 0.25f, 0.25f},
    {u"EchoDepth", 0, false, 0, 1, 0},
    {u"ModulationTime", 0, false, 0.04f, 4, 0.25f},
    {u"ModulationDepth", 0, false, 0, 1, 0},
    {u"Reverb", 0, true, -10000, 2000, 200},
    {u"ReverbDelay", 0, false, 0, 1, 0.011f},
    {u"ReverbPan", 0, false, -1, 1, 1},
    {u"ReverbPan", 1, false, -1, 1, 0},
    {u"ReverbPan", 2, false, -1, 1, 0},
    {u"EnvironmentDiffusion", 0, false, 0, 1, 0},
    {u"AirAbsorptionHF", 0, false, -100, 0, -5},
};
using Preset = std::array<f32, std::size(PRESET_VALUES)>;

HostReverb ToReverb(const Preset& v) {
    return {.room = s32(v[0]), .roomHf = s32(v[1]), .roomLf = s32(v[2]), .reflections = s32(v[7]), .reverb = s32(v[16]),
            .roomRolloff = v[3], .decay = v[4], .decayHf = v[5], .decayLf = v[6], .reflectionsDelay = v[8],
            .reflectionsPan = {v[9], v[10], v[11]}, .echoTime = v[12], .echoDepth = v[13], .modulationTime = v[14],
            .modulationDepth = v[15], .reverbDelay = v[17], .reverbPan = {v[18], v[19], v[20]}, .diffusion = v[21],
            .airAbsorption = v[22]};
}

struct FilterState {
    std::map<u32, CSndCategory> categories;
    bool                        hasNoFile = false;
    std::vector<Preset>         presets;
    Preset                      current = {};
    SndFade                     level;
    u32                         tests = 0;        // for walls, in this frame
};
FilterState s_filter;

HProfile ReadProfile(const char16_t* name, const char* what) {
    HandlePtr<HProfile> profile(ProfileCreate());
    if (ProfileAddFile(profile.get(), name))
        return profile.release();
    LogPrintf(LOG_ERROR, "Sound: Failed to load %s init file %s", what, FileNameForLog(name));
    return nullptr;
}

CSndCategory& Make(u32 id) {
    auto [at, isNew] = s_filter.categories.try_emplace(id);
    if (isNew && s_filter.hasNoFile)
        at->second = {.fewest = 4, .most = 12, .allowed = 8};
    return at->second;
}

std::string Narrow(const char16_t* text) { return StrFormat("%s", text); }

}  // namespace

u32 SndNameId(const char* name) {
    struct Digit { u32 value, radix; };
    auto read = [](char c) -> Digit {
        // k, v, x and z share the digits of j, q, u and y, more or less: 23 digits for 26 letters.
        static constexpr u8 digits[] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  9,  10, 11,
                                        12, 13, 14, 15, 16, 17, 18, 19, 15, 20, 21, 22, 21};
        return c >= 'a' && c <= 'z' ? Digit{digits[c - 'a'], 23} : Digit{0, 1};
    };
    constexpr u32 letters = 7, base = 0x30000000;
    Digit digits[letters];
    for (u32 i = 0; i < letters; ++i)
        digits[i] = read(*name ? *name++ : '\0');
    u32 id = digits[letters - 1].value;
    for (u32 i = letters - 1; i--;)
        id = id * digits[i].radix + digits[i].value;
    return base + id;
}

void SndSetCategoryFile(const char16_t* name) {
    HandlePtr<HProfile> profile(name && *name ? ReadProfile(name, "category") : nullptr);
    s_filter.hasNoFile = !profile;
    if (!profile)
        return;
    HandlePtr<HProfSectionEnum> sections(ProfileEnumSections(profile.get()));
    while (const char16_t* section = ProfileSectionEnumNext(sections.get())) {
        const std::string id = Narrow(section);
        if (id.size() > 7) {
            LogPrintf(LOG_ERROR, "Sound: Category name '%s' is longer than seven characters", section);
            continue;
        }
        auto read = [&](const char16_t* key, s32 usual) {
            return ProfileGetSignedInt(profile.get(), section, key, usual);
        };
        auto readBelow = [&](const char16_t* key, s32 end) {
            const s32 value = read(key, 0);
            return value > 0 && value < end ? u32(value) : 0;
        };
        CSndCategory& category = Make(SndNameId(id.c_str()));
        const s32 count = category.count;
        category = {.volume = read(u"Volume", 0), .effects = read(u"Effects", silence), .fewest = read(u"MinSounds", 4),
                    .most = read(u"MaxSounds", 8), .soundType = readBelow(u"SoundType", SndChannelCount),
                    .positionalMode = readBelow(u"3DMode", 3), .isSolo = read(u"Solo", 0) != 0,
                    .isMute = read(u"Mute", 0) != 0, .count = count};
        category.allowed = category.most;
    }
}

CSndCategory& SndCategoryFind(u32 id) {
    static const u32 s_default = SndNameId("default");
    const auto at = s_filter.categories.find(id);
    return at != s_filter.categories.end() ? at->second : Make(s_default);
}

void SndCategoriesUpdate() {
    const bool hasSolo = std::any_of(s_filter.categories.begin(), s_filter.categories.end(),
                                     [](const auto& item) { return item.second.isSolo; });
    for (auto& [id, category] : s_filter.categories) {
        if (category.isMute || (hasSolo && !category.isSolo)) {
            category.allowed = 0;
            continue;
        }
        const s32 wanted =
            s32(std::lround(f32(category.fewest) + SndGetHeadroom() * f32(category.most - category.fewest)));
        if (std::abs(wanted - category.allowed) > 1)
            category.allowed = wanted;
    }
}

bool SndLoadEnvironmentFile(const char16_t* name) {
    s_filter.level = {};
    s_filter.presets.clear();
    HandlePtr<HProfile> profile(ReadProfile(name, "eax"));
    if (!profile)
        return false;
    HandlePtr<HProfSectionEnum> sections(ProfileEnumSections(profile.get()));
    while (const char16_t* section = ProfileSectionEnumNext(sections.get())) {
        Preset& preset = s_filter.presets.emplace_back();
        for (size_t i = 0; i < preset.size(); ++i) {
            const PresetValue& value = PRESET_VALUES[i];
            preset[i] = value.isWhole
                            ? f32(ProfileGetSignedInt(profile.get(), section, value.key, s32(value.usual), value.index))
                            : ProfileGetFloat(profile.get(), section, value.key, value.usual, value.index);
        }
    }
    return !s_filter.presets.empty();
}

u32 SndEnvironmentCount() { return u32(s_filter.presets.size()); }

void SndEnvironmentFade(u32 ms, f32 level) { s_filter.level.Start(SndGetNow(), ms, level); }

void SndEnvironmentBlend(std::span<const SndEnvironmentShare> shares) {
    if (s_filter.presets.empty())
        return;
    Preset blend;
    for (size_t i = 0; i < blend.size(); ++i) {
        const PresetValue& value = PRESET_VALUES[i];
        f32 sum = value.least;
        for (const SndEnvironmentShare& share : shares)
            sum += share.weight * (s_filter.presets[share.preset][i] - value.least);
        if (value.isWhole)
            sum = std::trunc(sum);
        blend[i] = sum > value.least ? std::min(sum, value.most) : value.least;
    }
    if (blend == s_filter.current)
        return;
    s_filter.current = blend;
    if (SndGetEaxEnabled())
        SndGetDevice().SetEnvironment(ToReverb(blend));
}

void SndEnvironmentForget() { s_filter.current = {}; }

void SndEnvironmentReset() {
    for (size_t i = 0; i < s_filter.current.size(); ++i)
        s_filter.current[i] = PRESET_VALUES[i].usual;
    s_filter.current[0] = silence;
    s_filter.current[1] = s_filter.current[2] = 0;
    SndGetDevice().SetEnvironment(ToReverb(s_filter.current));
}

// How much of a sound comes past what stands between: 1 is all. Only a look at the map is put off until later.
static f32 TestWalls(SndOcclusion& occlusion, const Vec3& position) {
    constexpr f32 earHeight = 120, nearSquared = 240 * 240, behind = 0.75f;
    constexpr u32 mask = 0x1C, testsPerFrame = 3, goodQuality = 3, retestMs = 1500, spreadMs = 500;
    const Vec3 ear = SndGetListener() - Vec3{0, 0, earHeight};
    const Vec3 way = position - ear;
    const f32 squared = way.x * way.x + way.y * way.y + way.z * way.z;
    if (!MapContextExists() || !SndGetEaxEnabled() || squared <= nearSquared || SndGetQualityLevel() < goodQuality ||
        (s_filter.tests >= testsPerFrame && occlusion.isTested))
        return 1;
    ++s_filter.tests;
    occlusion.nextTest = SndGetNow() + retestMs + RandomRange(0, spreadMs);
    f32 hit = 1;
    if (!MapTestLineOfSight(ear, position, mask, &hit) || hit >= behind)
        return 1;
    return 0.4f - 0.2f * std::min(squared * 2.7822294e-8f, 1.0f);       // the least from 500 feet on
}

SndVoiceEnvironment SndOcclude(SndOcclusion& occlusion, const Vec3& position, const CSndCategory& category) {
    constexpr f32 changePerSecond = 0.5f;
    if (!occlusion.isTested || !TimeBefore(SndGetNow(), occlusion.nextTest)) {
        occlusion.target = TestWalls(occlusion, position);
        if (!std::exchange(occlusion.isTested, true))
            occlusion.gain = occlusion.target;
    }
    const f32 change = changePerSecond * f32(SndGetElapsed()) / 1000;
    occlusion.gain += std::clamp(occlusion.target - occlusion.gain, -change, change);

    SndVoiceEnvironment result;
    if (SndGetEaxEnabled()) {
        result.room = std::clamp(category.effects, silence, 1000);
        result.roomHf = std::clamp(category.effects, silence, 0);
    }
    result.occlusion = std::min(SndLinearToMb(occlusion.gain), s_filter.level.Level());
    return result;
}

void SndFilterStep() {
    s_filter.level.Step(SndGetNow());
    s_filter.tests = 0;
}

void SndFilterShutdown() {
    s_filter.categories.clear();
    s_filter.presets.clear();
}
