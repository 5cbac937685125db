#include "Engine/Sound/Snd.h"
#include "Base/Platform/OsSystemInfo.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Random.h"
#include "Base/rtl/Time.h"
#include "Engine/Sound/SndCache.h"
#include "Engine/Sound/SndFade.h"
#include "Engine/Sound/SndFilter.h"
#include "Engine/Sound/SndMusic.h"
#include "Engine/Sound/SndScript.h"
#include "Engine/Sound/SndSound.h"

namespace {

constexpr u32 MOST_QUALITY = 4, USUAL_QUALITY = 2;
constexpr SndQualityRow QUALITY_ROWS[MOST_QUALITY + 1] = {
    {6, 80, 200, 100, 4, 36 * 36, 0.97029573f, 28},        // 14 degrees
    {8, 60, 150, 50, 6, 30 * 30, 0.97437006f, 36},
    {10, 40, 100, 0, 8, 24 * 24, 0.97814763f, 44},
    {12, 30, 50, 0, 10, 18 * 18, 0.98162717f, 60},
    {14, 20, 25, 0, 12, 12 * 12, 0.98480773f, 92},         // 10 degrees
};

// Where sounds in space are mixed. Scarce: the player wants the hardware, which hasn't enough voices.
enum class Space { Hardware, Scarce, Software };

// How often a lost output is looked for. Most of them belong to a sound server that starts anew.
constexpr u32 RETURN_MS = 3000;

struct Channel {
    s32     level = 0;
    SndFade fade;
};

struct Engine {
    u32         output = SND_OUTPUT_AUTO;
    CSndDevice* device = &SndDevNone();
    Space       space = Space::Software;
    u32         quality = USUAL_QUALITY;
    u32         voices = 32;
    bool        wantsHardware = false, hasEffects = false, hasGlobalFocus = false, isActive = true, isStereo = false;
    Channel     channels[SndChannelCount];
    f32         headroom = 1;
    Vec3        position, facing = {0, 1, 0};
    bool        isListenerSet = false, isCommitDue = false;
    bool        isLost = false;         // the mute device plays until the real one is back
    u32         lostMs = 0;
    u32         commitMs = 0;
    u32         now = 0, previous = 0, elapsed = 0;
    SndDistanceModel distance;
    std::map<u32, u32> params;
    struct Callback { SndScriptCallback call; uintptr_t user; };
    std::multimap<u32, Callback> callbacks;
};
Engine& Get() {
    static Engine s_engine;
    return s_engine;
}

const u32 musicState = SndNameId("eventid"), musicFlags = SndNameId("evtparm"), musicMap = SndNameId("mission");

f32 Dot(const Vec3& a, const Vec3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

CSndDevice& ChooseDevice() {
    switch (Get().output) {
    case SND_OUTPUT_SOFTWARE: return SndDevSoftware();
    case SND_OUTPUT_HARDWARE: return SndDevHardware();
    case SND_OUTPUT_MUTE: return SndDevMute();
    case SND_OUTPUT_NONE: return SndDevNone();
    default: return Get().space == Space::Software ? SndDevSoftware() : SndDevHardware();
    }
}

void FindSpace() {
    constexpr u32 enough = 28;
    Engine& engine = Get();
    engine.space = !engine.wantsHardware                         ? Space::Software
                   : engine.device->Info().voices2d >= enough ? Space::Hardware
                                                                 : Space::Scarce;
    if (engine.space == Space::Software)
        SndSetEaxEnabled(false);
}

void CountVoices() {
    Engine& engine = Get();
    const u32 wanted = QUALITY_ROWS[engine.quality].voices;
    engine.voices = engine.space == Space::Hardware ? std::min(engine.device->Info().voices3d, wanted)
                    : engine.space == Space::Scarce ? QUALITY_ROWS[0].voices
                                                    : wanted;
}

bool OpenDevice(const char* step) {
    Engine& engine = Get();
    engine.device = &ChooseDevice();
    const char* failed = !engine.device->Open(engine.isStereo) ? "Sound"
                         : !SndThreadStart()                   ? "Sound decode thread"
                                                               : nullptr;
    if (failed) {
        LogPrintf(LOG_ERROR, "%s failed to %s", failed, step);
        SndShutdown();
    }
    return !failed;
}

void PlaceListener() {
    constexpr SndDistanceModel usual;
    CountVoices();
    SndSetDistanceModel(usual.rolloff, usual.minimumFactor, usual.maximumFactor, usual.range);
    SndEnvironmentForget();
    SndSetListener({}, {0, 1, 0});
    SndCommitSoon();
}

void CloseDevice() {
    SndCacheClear(true);
    SndSoundsRestart();
    SndMusicClear();
    SndThreadStop();
    Get().device->Close();
}

void FollowDevice() {
    Engine& engine = Get();
    const bool fails = engine.device->HasFailed();
    if (!fails && (!engine.isLost || engine.now - engine.lostMs < RETURN_MS))
        return;
    engine.lostMs = engine.now;
    if (!fails && !HostAudioIsAvailable())
        return;
    CSndDevice& next = fails ? SndDevMute() : ChooseDevice();
    if (fails)
        LogPrintf(LOG_ERROR, "A serious sound error occurred, turning off sound.");
    if (!next.Open(engine.isStereo))
        return;
    CloseDevice();
    engine.device = &next;
    engine.isLost = fails;
    if (!SndThreadStart())
        return SndShutdown();
    FindSpace();
    PlaceListener();
}

void SetGain() {
    SndSoundsSetGain();
    SndMusicSetGain();
}

void Commit() {
    Engine& engine = Get();
    const SndQualityRow& row = SndGetQuality();
    const bool isSoftware = engine.space == Space::Software;
    const u32 interval = isSoftware ? row.softwareCommitMs : row.hardwareCommitMs;
    engine.isCommitDue |= engine.now - engine.commitMs >= interval;
    if (isSoftware && engine.quality < USUAL_QUALITY && engine.now - engine.commitMs < interval)
        engine.isCommitDue = false;
    if (engine.device != &SndDevSoftware() && !(engine.isCommitDue && engine.isListenerSet))
        return;
    engine.isCommitDue = engine.isListenerSet = false;
    engine.commitMs = engine.now;
    engine.device->SetListener(engine.position, engine.facing);
    SndSoundsListen();
}

// How many more voices there could be. It grows slowly and shrinks quickly.
void UpdateHeadroom(u32 heard) {
    constexpr f32 tolerance = 0.1f, growth = 0.03f, loss = 0.5f;
    Engine& engine = Get();
    const f32 target = std::clamp(1 - f32(heard) / f32(engine.voices), 0.0f, 1.0f);
    const f32 seconds = f32(engine.elapsed) / 1000, missing = target - engine.headroom;
    if (std::abs(missing) > tolerance)
        engine.headroom += seconds * std::clamp(missing, -loss, growth);
    engine.headroom = std::clamp(engine.headroom, 0.0f, 1.0f);
}

}  // namespace

const SndQualityRow& SndGetQuality() { return QUALITY_ROWS[Get().quality]; }
CSndDevice& SndGetDevice() { return *Get().device; }
u32 SndGetNow() { return Get().now; }
u32 SndGetElapsed() { return Get().elapsed; }
const Vec3& SndGetListener() { return Get().position; }
const SndDistanceModel& SndGetDistanceModel() { return Get().distance; }
f32 SndGetHeadroom() { return Get().headroom; }
void SndCommitSoon() { Get().isCommitDue = true; }
bool SndIsFinite(const Vec3& p) { return std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z); }

s32 SndGetGain(const SndPlayRecord& record, const CSndCategory& category) {
    const Engine& engine = Get();
    constexpr s32 silence = -10000;
    if (!engine.isActive && !engine.hasGlobalFocus)
        return silence;
    const Channel& channel = engine.channels[record.flags & SND_CHANNEL_MASK];
    const s64 gain = s64(channel.level) + channel.fade.Level() + record.baseVolume + record.ownVolume + category.volume;
    return s32(std::clamp<s64>(gain, silence, 0));
}

s32 SndLinearToMb(f32 volume) {
    ASSERT(volume >= 0 && volume <= 1);
    constexpr f32 least = 0.01f;
    return volume < least ? -10000 : std::min(s32(2000 * std::log10(volume)), 0);
}
f32 SndMbToLinear(s32 level) { return std::pow(10.0f, f32(level) / 2000); }

void SndSetDeviceChoice(u32 output) {
    ASSERT(output <= SND_OUTPUT_NONE);
    Get().output = output;
}

void SndInit(u32 seed) {
    Engine& engine = Get();
    ASSERT(SndIsOff());
    engine.now = engine.previous = TimeGetMs();
    SndSetParam(SndNameId("dev"), 0);
    SndScriptSeed(seed ? seed : RandomU32());
    SndCacheStart();
    for (Channel& channel : engine.channels)
        channel.fade = {};
    if (engine.output == SND_OUTPUT_NONE || !OpenDevice("init"))
        return;
    FindSpace();
    PlaceListener();
    const HostAudioInfo& info = engine.device->Info();
    OsSetSoundDeviceInfo(info.name, info.vendor, info.voices2d, info.voices3d, info.effects);
    for (u32 key : {musicState, musicFlags, musicMap})
        SndSetParam(key, 0);
}

void SndReinit() {
    if (SndIsOff() || Get().isLost)     // one that comes back is opened with the new options
        return;
    CloseDevice();
    if (OpenDevice("re-initialize"))
        PlaceListener();
}

void SndShutdown() {
    Engine& engine = Get();
    engine.callbacks.clear();
    engine.params.clear();
    SndSoundsClear();
    SndMusicClear();
    SndThreadStop();
    SndCacheClear(false);
    engine.device->Close();
    engine.device = &SndDevNone();
    engine.isLost = false;
    SndFilterShutdown();
}

bool SndIsOff() { return Get().device == &SndDevNone(); }

void SndUpdate() {
    Engine& engine = Get();
    if (SndIsOff())
        return;
    constexpr u32 longest = 200;        // a frame that took longer counts as this
    engine.now = TimeGetMs();
    engine.elapsed = std::min(engine.now - std::exchange(engine.previous, engine.now), longest);

    SndSoundsAdvance();
    Commit();
    SndFilterStep();
    SndSoundsStep();
    SndMusicUpdate();
    bool hasFaded = false;
    for (Channel& channel : engine.channels)
        hasFaded |= channel.fade.Step(engine.now);
    if (hasFaded)
        SetGain();
    const SndSoundCounts counts = SndSoundsCount();
    SndCacheUpdate(counts.streamBytes);
    UpdateHeadroom(counts.heard);
    SndCategoriesUpdate();
    engine.device->Commit(engine.elapsed);
    FollowDevice();
}

void SndStopAll(u32 fadeMs) {
    SndSoundsStop(fadeMs);
    SndMusicStop(fadeMs);
    // What a script has lowered nobody else would raise again.
    for (u32 channel = 0; channel < SndChannelCount; ++channel)
        SndFadeChannelVolume(channel, 0, 1);
    SndEnvironmentFade(0, 1);
}

void SndSetChannelVolume(u32 channel, f32 volume) {
    ASSERT(channel < SndChannelCount);
    const s32 level = SndLinearToMb(std::clamp(volume, 0.0f, 1.0f));
    if (std::exchange(Get().channels[channel].level, level) != level)
        SetGain();
}
f32 SndGetChannelVolume(u32 channel) {
    ASSERT(channel < SndChannelCount);
    return SndMbToLinear(Get().channels[channel].level);
}
void SndFadeChannelVolume(u32 channel, u32 ms, f32 volume) {
    ASSERT(channel < SndChannelCount);
    Get().channels[channel].fade.Start(Get().now, ms, volume);
}

void SndSetQualityLevel(s32 level) {
    Get().quality = u32(std::clamp(level, 0, s32(MOST_QUALITY)));
    CountVoices();
}
u32 SndGetQualityLevel() { return Get().quality; }

static void Reopen(bool& option, bool value) {
    const bool changes = std::exchange(option, value) != value;
    FindSpace();
    if (changes)
        SndReinit();
}
void SndSetHardwareAccel(bool on) { Reopen(Get().wantsHardware, on); }
bool SndGetHardwareAccel() { return Get().wantsHardware; }
void SndSetForceStereo(bool on) { Reopen(Get().isStereo, on); }

void SndSetEaxEnabled(bool on) {
    Get().hasEffects = on;
    if (on)
        SndEnvironmentForget();
    else
        SndEnvironmentReset();
}
bool SndGetEaxEnabled() { return Get().hasEffects; }

void SndSetGlobalFocus(bool on) {
    Get().hasGlobalFocus = on;
    SetGain();
}
bool SndGetGlobalFocus() { return Get().hasGlobalFocus; }
void SndSetAppActive(bool active) {
    Get().isActive = active;
    SetGain();
}

void SndResetOptions() {
    SndSetGlobalFocus(false);
    SndSetHardwareAccel(false);
    SndSetEaxEnabled(false);
    SndSetQualityLevel(USUAL_QUALITY);
    SndSetForceStereo(false);
    for (u32 channel = 0; channel < SndChannelCount; ++channel)
        SndSetChannelVolume(channel, 0.9f);
}

bool SndHasHardware3D() { return Get().device->Info().voices3d > 15; }
bool SndHasEax() { return Get().device->Info().effects != 0; }

void SndSetListener(const Vec3& position, const Vec3& facing) {
    Engine& engine = Get();
    if (!SndIsFinite(position) || !SndIsFinite(facing))
        return;
    engine.isListenerSet = true;
    const Vec3 way = position - engine.position;
    const SndQualityRow& row = SndGetQuality();
    if (Dot(way, way) <= row.moveSquared && Dot(facing, engine.facing) >= row.turnCosine)
        return;
    engine.position = position;
    engine.facing = facing;
}

void SndSetDistanceModel(f32 rolloff, f32 minimumFactor, f32 maximumFactor, f32 range) {
    ASSERT(rolloff >= 0 && rolloff <= 10);
    Get().distance = {rolloff, minimumFactor, maximumFactor, range};
    Get().device->SetDistanceModel(Get().distance);
}

void SndSetParam(u32 key, u32 value) { Get().params[key] = value; }
u32 SndGetParam(u32 key) {
    const auto at = Get().params.find(key);
    return at != Get().params.end() ? at->second : 0;
}
void SndSetMusicState(u32 state, u32 flags) {
    SndSetParam(musicState, state);
    SndSetParam(musicFlags, flags);
}
u32 SndGetMusicState() { return SndGetParam(musicState); }
void SndSetMusicMap(u32 map) { SndSetParam(musicMap, map); }
u32 SndGetMusicLibraryState() { return 0; }

void SndRegisterScriptCallback(u32 key, SndScriptCallback callback, uintptr_t user) {
    ASSERT(callback);
    Get().callbacks.insert({key, {callback, user}});
}
void SndUnregisterScriptCallback(u32 key) {
    const auto at = Get().callbacks.lower_bound(key);
    if (at != Get().callbacks.end() && at->first == key)
        Get().callbacks.erase(at);
}
void SndFireScriptCallback(u32 key) {
    const auto at = Get().callbacks.lower_bound(key);
    if (at == Get().callbacks.end() || at->first != key)
        return;
    const auto callback = at->second;   // it may take itself away
    callback.call(callback.user);
}

u32 SndGetStat(u32 stat) {
    switch (stat) {
    case SND_STAT_SOUNDS: return SndSoundsCount().heard;
    case SND_STAT_STREAMS: return SndSoundsCount().streams;
    case SND_STAT_SCRIPTS: return SndSoundsCount().scripts;
    case SND_STAT_DECODES: return SndDecodeCount();
    default: return 0;
    }
}
