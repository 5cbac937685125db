#include "Engine/Sound/SndFilter.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Profile.h"
#include "Base/rtl/Random.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Sound/SndFade.h"

#include <map>

namespace {

constexpr s32 silence = -10000;

// A value of a preset. Some keys have several values, which have an index.
struct PresetValue { const char16_t* key; u32 index; bool isInteger; f32 min, max, defaultValue; };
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

// The indices are those of PRESET_VALUES.
HostReverb PresetToReverb(const Preset& v) {
    return {.room = s32(v[0]), .roomHf = s32(v[1]), .roomLf = s32(v[2]), .reflections = s32(v[7]), .reverb = s32(v[16]),
            .roomRolloff = v[3], .decay = v[4], .decayHf = v[5], .decayLf = v[6], .reflectionsDelay = v[8],
            .reflectionsPan = {v[9], v[10], v[11]}, .echoTime = v[12], .echoDepth = v[13], .modulationTime = v[14],
            .modulationDepth = v[15], .reverbDelay = v[17], .reverbPan = {v[18], v[19], v[20]}, .diffusion = v[21],
            .airAbsorption = v[22]};
}

struct FilterState {
    std::map<u32, CSndCategory> categories;
    bool                        isCategoryFileMissing = false;
    std::vector<Preset>         presets;
    Preset                      current = {};
    SndFade                     reverbFade;
    u32                         wallTests = 0;    // in this frame
};
FilterState s_filter;

HProfile ReadProfile(const char16_t* name, const char* type) {
    HandlePtr<HProfile> profile(ProfileCreate());
    if (ProfileAddFile(profile.get(), name))
        return profile.release();
    LogPrintf(LOG_ERROR, "Sound: Failed to load %s init file %s", type, FileNameForLog(name));
    return nullptr;
}

CSndCategory& GetOrAddCategory(u32 id) {
    auto [item, isNew] = s_filter.categories.try_emplace(id);
    CSndCategory& category = item->second;
    if (isNew && s_filter.isCategoryFileMissing)
        category = {.maxVoicesUnderLoad = 4, .maxVoicesWithoutLoad = 12, .maxVoices = 8};
    return category;
}

std::string Narrow(const char16_t* text) { return StrFormat("%s", text); }

constexpr u32 MAX_NAME_LETTERS = 7;

// A letter as a digit. `radix` is the number of digits that are possible at its place.
struct Digit { u32 value, radix; };

Digit LetterToDigit(char c) {
    // There are only 23 digits for 26 letters: k, v and z have the same digits as j, q and x.
    constexpr u8 digits[] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  9,  10, 11,
                             12, 13, 14, 15, 16, 17, 18, 19, 15, 20, 21, 22, 21};
    if (c >= 'a' && c <= 'z')
        return {.value = digits[c - 'a'], .radix = 23};
    return {.value = 0, .radix = 1};
}

// Sets the category to the values in its section of the file (SndFilter.h).
void ReadCategory(CSndCategory& category, HProfile profile, const char16_t* section) {
    const auto readValue = [&](const char16_t* key, s32 defaultValue) {
        return ProfileGetSignedInt(profile, section, key, defaultValue);
    };
    const auto readValueBelow = [&](const char16_t* key, s32 limit) {
        const s32 value = readValue(key, 0);
        return value > 0 && value < limit ? u32(value) : 0;
    };
    category = {.volume = readValue(u"Volume", 0),
                .reverbLevel = readValue(u"Effects", silence),
                .maxVoicesUnderLoad = readValue(u"MinSounds", 4),
                .maxVoicesWithoutLoad = readValue(u"MaxSounds", 8),
                .soundType = readValueBelow(u"SoundType", SndChannelCount),
                .positionalMode = readValueBelow(u"3DMode", 3),
                .isSolo = readValue(u"Solo", 0) != 0,
                .isMute = readValue(u"Mute", 0) != 0,
                .voiceCount = category.voiceCount};
    category.maxVoices = category.maxVoicesWithoutLoad;
}

f32 ReadPresetValue(HProfile profile, const char16_t* section, const PresetValue& value) {
    if (value.isInteger)
        return f32(ProfileGetSignedInt(profile, section, value.key, s32(value.defaultValue), value.index));
    return ProfileGetFloat(profile, section, value.key, value.defaultValue, value.index);
}

}  // namespace

// Reads the name as a number whose digits are its letters. The first letter is the lowest digit. Other characters don't
// count. The content files refer to names by these ids, so `firstId` can't be changed.
u32 SndNameId(const char* name) {
    constexpr u32 firstId = 0x30000000;
    u32 id = 0;
    u32 placeValue = 1;
    for (u32 i = 0; i < MAX_NAME_LETTERS && name[i]; ++i) {
        const Digit digit = LetterToDigit(name[i]);
        id += placeValue * digit.value;
        placeValue *= digit.radix;
    }
    return firstId + id;
}

void SndSetCategoryFile(const char16_t* name) {
    HandlePtr<HProfile> profile(name && *name ? ReadProfile(name, "category") : nullptr);
    s_filter.isCategoryFileMissing = !profile;
    if (!profile)
        return;
    HandlePtr<HProfSectionEnum> sections(ProfileEnumSections(profile.get()));
    while (const char16_t* section = ProfileSectionEnumNext(sections.get())) {
        const std::string categoryName = Narrow(section);
        if (categoryName.size() > MAX_NAME_LETTERS) {
            LogPrintf(LOG_ERROR, "Sound: Category name '%s' is longer than seven characters",
                      categoryName.c_str());
            continue;
        }
        ReadCategory(GetOrAddCategory(SndNameId(categoryName.c_str())), profile.get(), section);
    }
}

CSndCategory& SndGetCategory(u32 id) {
    static const u32 s_defaultId = SndNameId("default");
    const auto item = s_filter.categories.find(id);
    return item != s_filter.categories.end() ? item->second : GetOrAddCategory(s_defaultId);
}

// Updates the maximum number of voices of each category, which depends on the load.
void SndCategoriesUpdate() {
    const bool hasSolo = std::any_of(s_filter.categories.begin(), s_filter.categories.end(),
                                     [](const auto& item) { return item.second.isSolo; });
    for (auto& [id, category] : s_filter.categories) {
        if (category.isMute || (hasSolo && !category.isSolo)) {
            category.maxVoices = 0;
            continue;
        }
        // With a headroom of 1, there is no load.
        const f32 minimum = f32(category.maxVoicesUnderLoad);
        const f32 additionalVoices = f32(category.maxVoicesWithoutLoad - category.maxVoicesUnderLoad);
        const s32 maxVoices = s32(std::lround(minimum + SndGetHeadroom() * additionalVoices));
        // Ignore small changes, so that the limit doesn't go up and down all the time.
        if (std::abs(maxVoices - category.maxVoices) > 1)
            category.maxVoices = maxVoices;
    }
}

bool SndLoadEnvironmentFile(const char16_t* name) {
    s_filter.reverbFade = {};
    s_filter.presets.clear();
    HandlePtr<HProfile> profile(ReadProfile(name, "eax"));
    if (!profile)
        return false;
    HandlePtr<HProfSectionEnum> sections(ProfileEnumSections(profile.get()));
    while (const char16_t* section = ProfileSectionEnumNext(sections.get())) {
        Preset& preset = s_filter.presets.emplace_back();
        for (size_t i = 0; i < preset.size(); ++i)
            preset[i] = ReadPresetValue(profile.get(), section, PRESET_VALUES[i]);
    }
    return !s_filter.presets.empty();
}

u32 SndEnvironmentCount() { return u32(s_filter.presets.size()); }

void SndEnvironmentFade(u32 ms, f32 volume) { s_filter.reverbFade.Start(SndGetNow(), ms, volume); }

// Mixes the presets. Each one adds its distance from the minimum, multiplied by its weight.
void SndEnvironmentBlend(std::span<const SndWeightedPreset> presets) {
    if (s_filter.presets.empty())
        return;
    Preset blend;
    for (size_t i = 0; i < blend.size(); ++i) {
        const PresetValue& value = PRESET_VALUES[i];
        f32 sum = value.min;
        for (const auto& [preset, weight] : presets)
            sum += weight * (s_filter.presets[preset][i] - value.min);
        if (value.isInteger)
            sum = std::trunc(sum);
        blend[i] = sum > value.min ? std::min(sum, value.max) : value.min;      // unlike std::clamp, also replaces NaN
    }
    if (blend == s_filter.current)
        return;
    s_filter.current = blend;
    if (SndGetEaxEnabled())
        SndGetDevice().SetEnvironment(PresetToReverb(blend));
}

void SndEnvironmentInvalidate() { s_filter.current = {}; }

void SndEnvironmentReset() {
    for (size_t i = 0; i < s_filter.current.size(); ++i)
        s_filter.current[i] = PRESET_VALUES[i].defaultValue;
    // Switch off the reverb: RoomEffect, RoomEffectHF and RoomEffectLF.
    s_filter.current[0] = silence;
    s_filter.current[1] = s_filter.current[2] = 0;
    SndGetDevice().SetEnvironment(PresetToReverb(s_filter.current));
}

// Returns true if a wall is between the listener and the sound. A wall directly in front of the sound doesn't count.
static bool IsBehindWall(const Vec3& ear, const Vec3& position) {
    constexpr u32 sightMask = 0x1C;     // all kinds of objects that block the sight, and the ground
    constexpr f32 maxHit = 0.75f;
    f32 hit = 1;                        // from 0 at the ear to 1 at the sound
    return MapTestLineOfSight(ear, position, sightMask, &hit) && hit < maxHit;
}

// Returns the fraction of a sound that reaches the listener: 1 if no wall is in between. Only a few sounds are tested
// in each frame. The others also get 1 and try again in the next frame. As the gain changes slowly, that isn't audible.
static f32 GetGainThroughWalls(SndOcclusion& occlusion, const Vec3& position) {
    constexpr f32 earHeight = 120, nearSquared = 240 * 240;
    constexpr f32 inverseFarSquared = 2.7822294e-8f;    // 1 / (500 feet)^2: the gain is lowest from there on
    constexpr f32 gainBehindWall = 0.4f, lossByDistance = 0.2f;
    constexpr u32 maxTestsPerFrame = 3, minQuality = 3, retestMs = 1500, spreadMs = 500;
    if (!MapContextExists() || !SndGetEaxEnabled() || SndGetQualityLevel() < minQuality)
        return 1;
    const Vec3 ear = SndGetListener() - Vec3{0, 0, earHeight};
    const Vec3 offset = position - ear;
    const f32 distanceSquared = Vec3LengthSq(offset);
    if (distanceSquared <= nearSquared)
        return 1;
    // New sounds are always tested.
    if (s_filter.wallTests >= maxTestsPerFrame && occlusion.isTested)
        return 1;

    ++s_filter.wallTests;
    occlusion.nextTest = SndGetNow() + retestMs + RandomRange(0, spreadMs);
    if (!IsBehindWall(ear, position))
        return 1;
    return gainBehindWall - lossByDistance * std::min(distanceSquared * inverseFarSquared, 1.0f);
}

// Returns how walls and the room change a sound. When a wall comes or goes, the gain changes slowly.
SndVoiceEnvironment SndOcclude(SndOcclusion& occlusion, const Vec3& position, const CSndCategory& category) {
    constexpr f32 changePerSecond = 0.5f;
    const bool isTestDue = !TimeBefore(SndGetNow(), occlusion.nextTest);
    if (!occlusion.isTested) {
        occlusion.target = occlusion.gain = GetGainThroughWalls(occlusion, position);
        occlusion.isTested = true;
    } else if (isTestDue) {
        occlusion.target = GetGainThroughWalls(occlusion, position);
    }
    const f32 change = changePerSecond * f32(SndGetElapsed()) / 1000;
    occlusion.gain += std::clamp(occlusion.target - occlusion.gain, -change, change);

    SndVoiceEnvironment result;
    if (SndGetEaxEnabled()) {
        result.room = std::clamp(category.reverbLevel, silence, 1000);
        result.roomHf = std::clamp(category.reverbLevel, silence, 0);
    }
    // Fading out the reverb muffles the sounds, too. The stronger of the two effects counts.
    result.occlusion = std::min(SndLinearToMb(occlusion.gain), s_filter.reverbFade.Level());
    return result;
}

void SndFilterStep() {
    s_filter.reverbFade.Step(SndGetNow());
    s_filter.wallTests = 0;
}

void SndFilterShutdown() {
    s_filter.categories.clear();
    s_filter.presets.clear();
}
