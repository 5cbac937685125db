/*
 * Keeps the engine's shared state in one Engine object and runs the sound system from it. SndInit
 * opens a device and starts the decode thread. After that, SndUpdate must run in each frame: it
 * reads the clock, then advances the listener, sounds, music, fades and cache, and finally commits
 * to the device. Most setters only store a value that a later frame or the next opening of a
 * device uses. A device that fails is swapped for the mute one until a real one opens again.
 */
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

constexpr u32 MAX_QUALITY = 4, DEFAULT_QUALITY = 2;
// The index is the quality level. The squares and cosines let SndSetListener compare without a
// root or an arc cosine. In row 0 the listener must move more than 36 units or turn more than 14
// degrees to count, in row 4 only 12 units or 10 degrees.
constexpr SndQualityRow QUALITY_ROWS[MAX_QUALITY + 1] = {
    {6, 80, 200, 100, 4, 36 * 36, 0.97029573f, 28},        // cos(14 degrees)
    {8, 60, 150, 50, 6, 30 * 30, 0.97437006f, 36},
    {10, 40, 100, 0, 8, 24 * 24, 0.97814763f, 44},
    {12, 30, 50, 0, 10, 18 * 18, 0.98162717f, 60},
    {14, 20, 25, 0, 12, 12 * 12, 0.98480773f, 92},         // cos(10 degrees)
};

// Where sounds with a position are mixed. LimitedHardware has few voices, so it always gets the voice limit of the
// lowest quality.
enum class Mixer { Hardware, LimitedHardware, Software };

// How often the engine checks whether a lost output is available again. Most outputs are lost because the sound server
// restarts.
constexpr u32 RETRY_MS = 3000;

// `level` is the player's volume and `fade` comes on top of it. SndGetGain adds the two, so a fade
// never overwrites the player's setting.
struct Channel {
    s32     level = 0;
    SndFade fade;
};

struct Engine {
    u32         output = SND_OUTPUT_AUTO;
    // Never null: SndDevNone means that sound is off, and SndIsOff tests for exactly that.
    CSndDevice* device = &SndDevNone();
    Mixer       mixer = Mixer::Software;
    u32         quality = DEFAULT_QUALITY;
    u32         maxVoices = 32;
    bool        wantsHardware = false, isEaxEnabled = false, hasGlobalFocus = false, isActive = true;
    bool        isStereoForced = false;
    Channel     channels[SndChannelCount];
    f32         headroom = 1;
    Vec3        position, facing = {0, 1, 0};
    // `isListenerSet` means that SndSetListener was called since the last commit, `isCommitDue`
    // that a commit may happen now. Devices other than the software one need both.
    bool        isListenerSet = false, isCommitDue = false;
    bool        isLost = false;         // the output is lost, and the mute device replaces it
    u32         lastRetryMs = 0;
    u32         commitMs = 0;
    u32         now = 0, previous = 0, elapsed = 0;
    SndDistanceModel distance;
    std::map<u32, u32> params;
    struct Callback { SndScriptCallback call; uintptr_t user; };
    // A key can have several callbacks. Equal keys stay in the order of insertion, so lower_bound
    // finds the oldest, and that is the only one that firing or unregistering touches.
    std::multimap<u32, Callback> callbacks;
};
// Created on first use, so options can be set before SndInit.
Engine& Get() {
    static Engine s_engine;
    return s_engine;
}

const u32 devKey = SndNameId("dev");
const u32 musicStateKey = SndNameId("eventid");
const u32 musicFlagsKey = SndNameId("evtparm");
const u32 musicMapKey = SndNameId("mission");

f32 Dot(const Vec3& a, const Vec3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

// A forced output wins. With SND_OUTPUT_AUTO the mixer decides, so ChooseMixer must run before a
// change of the hardware option can lead to another device.
CSndDevice& ChooseDevice() {
    switch (Get().output) {
    case SND_OUTPUT_SOFTWARE: return SndDevSoftware();
    case SND_OUTPUT_HARDWARE: return SndDevHardware();
    case SND_OUTPUT_MUTE: return SndDevMute();
    case SND_OUTPUT_NONE: return SndDevNone();
    default: return Get().mixer == Mixer::Software ? SndDevSoftware() : SndDevHardware();
    }
}

// Judges the hardware by the voices of the current device, so `engine.device` must be up to date.
// For example, 27 voices give LimitedHardware and 28 give Hardware.
void ChooseMixer() {
    constexpr u32 enoughVoices = 28;
    Engine& engine = Get();
    if (!engine.wantsHardware)
        engine.mixer = Mixer::Software;
    else if (engine.device->Info().voices2d >= enoughVoices)
        engine.mixer = Mixer::Hardware;
    else
        engine.mixer = Mixer::LimitedHardware;
    // This clears the option itself. Going back to hardware mixing later doesn't turn it on again.
    if (engine.mixer == Mixer::Software)
        SndSetEaxEnabled(false);
}

// Depends on the quality, the mixer and the device, so it must run again after a change to one of
// them.
void UpdateMaxVoices() {
    Engine& engine = Get();
    engine.maxVoices = QUALITY_ROWS[engine.quality].voices;
    if (engine.mixer == Mixer::Hardware)
        engine.maxVoices = std::min(engine.device->Info().voices3d, engine.maxVoices);
    else if (engine.mixer == Mixer::LimitedHardware)
        engine.maxVoices = QUALITY_ROWS[0].voices;
}

// `action` is for the log: what failed.
bool OpenDevice(const char* action) {
    Engine& engine = Get();
    // Set before Open, so that on failure SndShutdown closes this device and puts SndDevNone in
    // its place.
    engine.device = &ChooseDevice();
    const char* failedPart = nullptr;
    if (!engine.device->Open(engine.isStereoForced))
        failedPart = "Sound";
    else if (!SndThreadStart())
        failedPart = "Sound decode thread";
    if (!failedPart)
        return true;
    LogPrintf(LOG_ERROR, "%s failed to %s", failedPart, action);
    SndShutdown();
    return false;
}

// Brings a newly opened device up to date with the distance model, the environment and the
// listener. The call of SndSetListener also sets `isListenerSet`, without which CommitListener
// would send nothing to a hardware device.
void ResetListener() {
    constexpr SndDistanceModel defaults;
    UpdateMaxVoices();
    SndSetDistanceModel(defaults.rolloff, defaults.minimumFactor, defaults.maximumFactor, defaults.range);
    SndEnvironmentInvalidate();
    SndSetListener({}, {0, 1, 0});
    SndCommitSoon();
}

// The order matters: cached buffers, sounds and music go first and the decode thread stops before
// the device closes, so that nothing uses its voices afterwards. Compiled scripts stay in the
// cache.
void CloseDevice() {
    constexpr bool keepScripts = true;
    SndCacheClear(keepScripts);
    SndSoundsRestart();
    SndMusicClear();
    SndThreadStop();
    Get().device->Close();
}

// Replaces the device. Keeps the old one if the new one can't be opened. Turns sound off if the decode thread doesn't
// start.
void SwitchDevice(CSndDevice& newDevice, bool isLost) {
    Engine& engine = Get();
    // The new device is opened while the old one still runs, so a failure here changes nothing.
    if (!newDevice.Open(engine.isStereoForced))
        return;
    CloseDevice();
    engine.device = &newDevice;
    engine.isLost = isLost;
    if (!SndThreadStart())
        return SndShutdown();
    // ChooseMixer reads the voices of the new device, and ResetListener derives the voice limit
    // from the mixer, so they must run in this order.
    ChooseMixer();
    ResetListener();
}

// Replaces a device that has failed with the mute one, and later tries to open a real one again.
void ReplaceLostDevice() {
    Engine& engine = Get();
    if (engine.device->HasFailed()) {
        // Starts the waiting time at the loss. If the device fails at 10000 ms, the first attempt
        // comes at 13000 and, if that fails, the next at about 16000.
        engine.lastRetryMs = engine.now;
        LogPrintf(LOG_ERROR, "A serious sound error occurred, turning off sound.");
        SwitchDevice(SndDevMute(), true);
    } else if (engine.isLost && engine.now - engine.lastRetryMs >= RETRY_MS) {
        engine.lastRetryMs = engine.now;
        if (HostAudioIsAvailable())
            SwitchDevice(ChooseDevice(), false);
    }
}

void UpdateGain() {
    SndSoundsUpdateGain();
    SndMusicUpdateGain();
}

// Decides whether to send the listener's position now, for devices that only get it at intervals. It is due when the
// interval is over, or earlier if SndCommitSoon was called. At low quality, the software mixer ignores SndCommitSoon.
void UpdateCommitDue() {
    Engine& engine = Get();
    const SndQualityRow& row = SndGetQuality();
    // The mixer can be Software although the device isn't, for example when the output is forced
    // to hardware or mute.
    const bool hasSoftwareMixer = engine.mixer == Mixer::Software;
    const u32 interval = hasSoftwareMixer ? row.softwareCommitMs : row.hardwareCommitMs;
    if (engine.now - engine.commitMs >= interval)
        engine.isCommitDue = true;
    else if (hasSoftwareMixer && engine.quality < DEFAULT_QUALITY)
        engine.isCommitDue = false;
}

// Sends the listener's position to the device. The software device gets it in each frame, others only when it is due
// and has been set.
void CommitListener() {
    Engine& engine = Get();
    if (engine.device != &SndDevSoftware()) {
        UpdateCommitDue();
        // A due commit stays due until the listener is set, so it normally goes out in the first
        // frame after that.
        if (!engine.isCommitDue || !engine.isListenerSet)
            return;
    }
    engine.isCommitDue = engine.isListenerSet = false;
    engine.commitMs = engine.now;
    engine.device->SetListener(engine.position, engine.facing);
    SndSoundsOnListenerMoved();
}

void StepChannelFades() {
    Engine& engine = Get();
    bool hasFaded = false;
    // Unlike ||, |= has no short circuit, so each channel's fade advances even if an earlier one
    // has already changed.
    for (Channel& channel : engine.channels)
        hasFaded |= channel.fade.Step(engine.now);
    if (hasFaded)
        UpdateGain();
}

// Updates the fraction of voices that are free. It grows slowly and shrinks quickly.
void UpdateHeadroom(u32 voiceCount) {
    // The limits are rates per second. With 16 of 32 voices in use the target is 0.5. From 1, the
    // difference is -0.5, so a frame of 100 ms lowers the headroom by 0.05 to 0.95. On the way
    // back up it gains at most 0.03 per second. Differences up to the tolerance are ignored, so
    // the value doesn't jitter.
    constexpr f32 tolerance = 0.1f, growth = 0.03f, loss = 0.5f;
    Engine& engine = Get();
    const f32 load = f32(voiceCount) / f32(engine.maxVoices);
    const f32 target = std::clamp(1 - load, 0.0f, 1.0f);
    const f32 difference = target - engine.headroom;
    const f32 seconds = f32(engine.elapsed) / 1000;
    if (std::abs(difference) > tolerance)
        engine.headroom += seconds * std::clamp(difference, -loss, growth);
    engine.headroom = std::clamp(engine.headroom, 0.0f, 1.0f);
}

}  // namespace

const SndQualityRow& SndGetQuality() { return QUALITY_ROWS[Get().quality]; }
CSndDevice& SndGetDevice() { return *Get().device; }
// The time of the last SndUpdate, not of the call, so all code that runs within a frame sees the
// same time.
u32 SndGetNow() { return Get().now; }
u32 SndGetElapsed() { return Get().elapsed; }
const Vec3& SndGetListener() { return Get().position; }
const SndDistanceModel& SndGetDistanceModel() { return Get().distance; }
f32 SndGetHeadroom() { return Get().headroom; }
void SndCommitSoon() { Get().isCommitDue = true; }
bool SndIsFinite(const Vec3& p) { return std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z); }

// Adding levels multiplies volumes: two factors of one half are -602 each, together -1204, which
// is a quarter. The sum is 64 bits wide so that it can't overflow before it is clamped. The
// channel in `flags` must be below SndChannelCount.
s32 SndGetGain(const SndPlayRecord& record, const CSndCategory& category) {
    const Engine& engine = Get();
    constexpr s32 silence = -10000;
    if (!engine.isActive && !engine.hasGlobalFocus)
        return silence;
    const Channel& channel = engine.channels[record.flags & SND_CHANNEL_MASK];
    const s64 gain =
        s64(channel.level) + channel.fade.Level() + record.baseVolume + record.handleVolume + category.volume;
    return s32(std::clamp<s64>(gain, silence, 0));
}

// One half gives 2000 * log10(0.5) = -602. Volumes below 0.01 go straight to silence, which also
// keeps log10 away from zero, where it is minus infinity.
s32 SndLinearToMb(f32 volume) {
    ASSERT(volume >= 0 && volume <= 1);
    constexpr f32 minVolume = 0.01f;
    return volume < minVolume ? -10000 : std::min(s32(2000 * std::log10(volume)), 0);
}
f32 SndMbToLinear(s32 level) { return std::pow(10.0f, f32(level) / 2000); }

// Only stores the choice. It takes effect when a device is next opened.
void SndSetDeviceChoice(u32 output) {
    ASSERT(output <= SND_OUTPUT_NONE);
    Get().output = output;
}

// Sound must be off. Options and channel volumes set earlier are kept, but fades and music
// parameters start afresh, so set the music state after this call.
void SndInit(u32 seed) {
    Engine& engine = Get();
    ASSERT(SndIsOff());
    engine.now = engine.previous = TimeGetMs();
    SndSetParam(devKey, 0);
    SndScriptSeed(seed ? seed : RandomU32());
    SndCacheStart();
    for (Channel& channel : engine.channels)
        channel.fade = {};
    if (engine.output == SND_OUTPUT_NONE || !OpenDevice("init"))
        return;
    // The device was chosen with the previous mixer. Only now that it is open are its voices
    // known.
    ChooseMixer();
    ResetListener();
    const HostAudioInfo& info = engine.device->Info();
    OsSetSoundDeviceInfo(info.name, info.vendor, info.voices2d, info.voices3d, info.effects);
    for (u32 key : {musicStateKey, musicFlagsKey, musicMapKey})
        SndSetParam(key, 0);
}

void SndReinit() {
    if (SndIsOff() || Get().isLost)     // a lost device gets the new options when it is opened again
        return;
    // Closes first, because the same device may be opened again with other options. If that fails,
    // OpenDevice shuts sound down, and it stays off until the next SndInit.
    CloseDevice();
    if (OpenDevice("re-initialize"))
        ResetListener();
}

// Scripts' parameters and callbacks are lost, but the player's options and volumes stay in Engine
// for the next SndInit. OpenDevice and SwitchDevice also call this after a failure, when the
// decode thread may not be running.
void SndShutdown() {
    constexpr bool keepScripts = false;
    Engine& engine = Get();
    engine.callbacks.clear();
    engine.params.clear();
    SndSoundsClear();
    SndMusicClear();
    SndThreadStop();
    SndCacheClear(keepScripts);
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
    constexpr u32 maxElapsedMs = 200;
    engine.now = TimeGetMs();
    // After a stall of 5 seconds, `elapsed` is only 200, so steps that use it don't jump. `now`
    // still advances by the full time.
    engine.elapsed = std::min(engine.now - engine.previous, maxElapsedMs);
    engine.previous = engine.now;

    SndSoundsAdvance();
    // This starts the loops that the listener can hear now, so it comes before SndSoundsStep.
    CommitListener();
    SndFilterStep();
    SndSoundsStep();
    SndMusicUpdate();
    StepChannelFades();
    // The number of sounds decides how many each category may have in the next frame.
    const SndSoundCounts counts = SndSoundsCount();
    SndCacheUpdate(counts.streamBytes);
    UpdateHeadroom(counts.heard);
    SndCategoriesUpdate();
    engine.device->Commit(engine.elapsed);
    // Comes last because it may replace the device or shut sound down, which no step of the same
    // frame should meet halfway.
    ReplaceLostDevice();
}

void SndStopAll(u32 fadeMs) {
    SndSoundsStop(fadeMs);
    SndMusicStop(fadeMs);
    // Restore the volumes that scripts have faded, because the scripts can't do it any more.
    for (u32 channel = 0; channel < SndChannelCount; ++channel)
        SndFadeChannelVolume(channel, 0, 1);
    SndEnvironmentFade(0, 1);
}

void SndSetChannelVolume(u32 channel, f32 volume) {
    ASSERT(channel < SndChannelCount);
    const s32 level = SndLinearToMb(std::clamp(volume, 0.0f, 1.0f));
    // Compares levels, not volumes: 0.5 and 0.50001 both give -602, so the second call doesn't
    // update the gains.
    if (std::exchange(Get().channels[channel].level, level) != level)
        UpdateGain();
}
f32 SndGetChannelVolume(u32 channel) {
    ASSERT(channel < SndChannelCount);
    return SndMbToLinear(Get().channels[channel].level);
}
void SndFadeChannelVolume(u32 channel, u32 ms, f32 volume) {
    ASSERT(channel < SndChannelCount);
    // The fade starts at the time of the last SndUpdate.
    Get().channels[channel].fade.Start(Get().now, ms, volume);
}

void SndSetQualityLevel(s32 level) {
    Get().quality = u32(std::clamp(level, 0, s32(MAX_QUALITY)));
    UpdateMaxVoices();
}
u32 SndGetQualityLevel() { return Get().quality; }

// Changes an option that a device gets when it is opened.
static void SetDeviceOption(bool& option, bool value) {
    const bool hasChanged = std::exchange(option, value) != value;
    // Must come before SndReinit, which picks the device by the mixer. It runs even if the value
    // is the same, so with the software mixer each call also turns EAX off.
    ChooseMixer();
    if (hasChanged)
        SndReinit();
}
void SndSetHardwareAccel(bool isEnabled) { SetDeviceOption(Get().wantsHardware, isEnabled); }
bool SndGetHardwareAccel() { return Get().wantsHardware; }
void SndSetForceStereo(bool isEnabled) { SetDeviceOption(Get().isStereoForced, isEnabled); }

// Choose hardware mixing first: the next ChooseMixer clears this option again if the mixer is
// Software.
void SndSetEaxEnabled(bool isEnabled) {
    Get().isEaxEnabled = isEnabled;
    if (isEnabled)
        SndEnvironmentInvalidate();
    else
        SndEnvironmentReset();
}
bool SndGetEaxEnabled() { return Get().isEaxEnabled; }

void SndSetGlobalFocus(bool isEnabled) {
    Get().hasGlobalFocus = isEnabled;
    UpdateGain();
}
bool SndGetGlobalFocus() { return Get().hasGlobalFocus; }
void SndSetAppActive(bool isActive) {
    Get().isActive = isActive;
    UpdateGain();
}

void SndResetOptions() {
    SndSetGlobalFocus(false);
    SndSetHardwareAccel(false);
    SndSetEaxEnabled(false);
    SndSetQualityLevel(DEFAULT_QUALITY);
    SndSetForceStereo(false);
    for (u32 channel = 0; channel < SndChannelCount; ++channel)
        SndSetChannelVolume(channel, 0.9f);
}

bool SndHasHardware3D() { return Get().device->Info().voices3d > 15; }
bool SndHasEax() { return Get().device->Info().effects != 0; }

// Ignores small moves and turns. How small depends on the quality.
void SndSetListener(const Vec3& position, const Vec3& facing) {
    Engine& engine = Get();
    if (!SndIsFinite(position) || !SndIsFinite(facing))
        return;
    // Set even if the move is then ignored, so that CommitListener can still send the last
    // accepted position.
    engine.isListenerSet = true;
    const SndQualityRow& row = SndGetQuality();
    // Measured from the last accepted position, not from the last call, so slow movement adds up.
    // At quality 2 the limit is 24 units: with steps of 10 in one direction, the first two are
    // ignored and the third, at 30, is accepted.
    const Vec3 movement = position - engine.position;
    const bool isSmallMove = Dot(movement, movement) <= row.moveSquared;
    // The dot product is the cosine of the angle only for unit vectors. A longer `facing` would
    // hide turns.
    const bool isSmallTurn = Dot(facing, engine.facing) >= row.turnCosine;
    if (isSmallMove && isSmallTurn)
        return;
    engine.position = position;
    engine.facing = facing;
}

// ResetListener restores the defaults whenever a device is opened, so a model set here must be set
// again after that.
void SndSetDistanceModel(f32 rolloff, f32 minimumFactor, f32 maximumFactor, f32 range) {
    ASSERT(rolloff >= 0 && rolloff <= 10);
    Get().distance = {rolloff, minimumFactor, maximumFactor, range};
    Get().device->SetDistanceModel(Get().distance);
}

void SndSetParam(u32 key, u32 value) { Get().params[key] = value; }
// Uses find rather than [], so that reading an unknown key doesn't add it.
u32 SndGetParam(u32 key) {
    const auto param = Get().params.find(key);
    return param != Get().params.end() ? param->second : 0;
}
void SndSetMusicState(u32 state, u32 flags) {
    SndSetParam(musicStateKey, state);
    SndSetParam(musicFlagsKey, flags);
}
u32 SndGetMusicState() { return SndGetParam(musicStateKey); }
void SndSetMusicMap(u32 map) { SndSetParam(musicMapKey, map); }
u32 SndGetMusicLibraryState() { return 0; }

void SndRegisterScriptCallback(u32 key, SndScriptCallback callback, uintptr_t user) {
    ASSERT(callback);
    Get().callbacks.insert({key, {callback, user}});
}
// Removes one callback per call. If the key has another, that one is fired from then on.
void SndUnregisterScriptCallback(u32 key) {
    const auto callback = Get().callbacks.lower_bound(key);
    if (callback != Get().callbacks.end() && callback->first == key)
        Get().callbacks.erase(callback);
}
void SndFireScriptCallback(u32 key) {
    const auto found = Get().callbacks.lower_bound(key);
    if (found == Get().callbacks.end() || found->first != key)
        return;
    const auto callback = found->second;    // a copy: the callback may unregister itself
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
