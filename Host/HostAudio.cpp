#include "Host/HostAudio.h"
#include "Host/HostClock.h"
#include "Host/HostError.h"
#include "Host/HostInternal.h"

#define AL_ALEXT_PROTOTYPES
#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
#include <AL/efx.h>

#include <SDL.h>

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include <sys/mman.h>
#include <unistd.h>

// Only one thread at a time calls OpenAL. This is the feeder, a thread that calls HostAudio::Feed at regular intervals,
// or, with a loopback device, the caller of HostAudioRender. Functions such as HostSoundPlay only store a request,
// under a lock that is held briefly, so they never wait for the mixer.

std::atomic<bool> HostAudioIsGone;

namespace {

constexpr u32 MIX_RATE = 44100;
constexpr u32 MAX_SOURCES = 512;
constexpr u32 CHUNKS_AHEAD = 3;           // of 20 ms each
constexpr u32 RING_CHUNKS_AHEAD = 15;     // so that music continues if a busy machine delays the feeder
constexpr u32 CHUNKS_PER_SECOND = 50;
constexpr auto FEED_INTERVAL = std::chrono::milliseconds(8);
constexpr s32 SILENCE = -10000;
constexpr f32 METRES_PER_UNIT = 0.0254f;

struct SoundData {
    std::vector<s16> samples;             // freed once `buffer` contains them
    u32    channels, rate, bytes;
    bool   isStreamed;
    ALuint buffer = 0;                    // only used by the feeder; 0 for streamed sounds
    ~SoundData() {
        if (buffer)
            alDeleteBuffers(1, &buffer);
    }
};

struct Placement { f32 position[3] = {}; f32 minDistance = 1, maxDistance = FLT_MAX; };
struct Environment { bool isSet = false; s32 direct = 0, directHf = 0, room = 0, roomHf = 0, occlusion = 0; };

// The state of a voice, as requested by the program.
struct VoiceState {
    u32  startCount = 0;                  // counts the calls of HostSoundPlay
    bool isPlaying = false, isLooping = false;
    s32  volume = 0;
    f32  pan = 0;
    u32  rate = 0;
    Placement   placement;
    Environment environment;
};

struct Chunk { std::vector<s16> samples; u32 frameCount = 0; };
struct StereoGains { f32 left = 1, right = 1; };

// The listener and the acoustics.
struct Scene {
    f32        position[3] = {}, facing[3] = {0, 1, 0};           // of the listener
    f32        rolloff = 1;
    HostReverb reverb = {};
};

// Converts hundredths of a decibel to a factor.
f32 LevelToGain(s32 level) {
    return level <= SILENCE ? 0 : std::pow(10.0f, f32(level) / 2000);
}

f32 Square(f32 value) {
    return value * value;
}

void ConvertVector(f32 out[3], const f32 world[3]) {
    out[0] = world[0];
    out[1] = world[1];
    out[2] = -world[2];                   // OpenAL's world is right-handed
}

}  // namespace

struct HostSound {
    HostAudio*                 audio = nullptr;
    std::shared_ptr<SoundData> data;
    u32                        flags = 0;

    // Guarded by HostAudio::lock.
    u32         references = 1;
    VoiceState  requested;
    Placement   nextPlacement;            // used from the next commit on
    Environment nextEnvironment;
    u32         position = 0;             // in frames

    // Only used by the feeder.
    VoiceState  applied;                  // the last state that was applied
    ALuint      source = 0;
    std::vector<ALuint> queuedBuffers, idleBuffers;
    bool        isFinished = false;       // all of its chunks were read
    bool        hasGains = false;         // a chunk was read since the sound was started
    StereoGains gains;                    // at the end of the last chunk

    u32 FrameCount() const { return data->bytes / (data->channels * 2); }
    bool IsMono() const { return flags & HostSoundSpace; }       // OpenAL needs this for sounds with a position
};

struct HostAudio {
    ALCdevice*  device = nullptr;
    ALCcontext* context = nullptr;
    bool        linearPan = false;
    LPALCRENDERSAMPLESSOFT render = nullptr;

    std::mutex              lock;
    std::condition_variable wake;
    std::vector<HostSound*> sounds;
    u32                     playingCount = 0;
    bool                    shouldStop = false, shouldFeedNow = false;
    Scene                   nextScene, committedScene;
    bool                    isReverbNew = false, isListenerNew = true;

    // Only used by the feeder.
    Scene                   scene;
    std::vector<HostSound*> voices;       // those that have a source
    std::atomic<bool>       hasFailed = false;
    ALuint                  effectSlot = 0, effect = 0, filter = 0;
    std::thread             thread;

    void Feed();
    void Run();

private:
    // The changes that the feeder has to make to a voice, copied under the lock.
    struct VoiceUpdate {
        HostSound* sound;
        VoiceState requested;
        bool       isStarting;            // from the beginning, even if it was already playing
        std::vector<Chunk> chunks;        // to play next
        bool       isFinished = false;    // these are the last chunks
    };
    struct Requests {
        std::vector<VoiceUpdate> updates;
        std::vector<HostSound*>  released;
        bool hasNewListener = false, hasNewReverb = false;
    };
    enum class NextStep { Continue, Play, Stop };

    Requests CollectRequests();
    void ReadNextChunks(VoiceUpdate& update);
    void ReadChunks(VoiceUpdate& update, u32 count);
    NextStep ApplyUpdate(VoiceUpdate& update);
    void StartSource(VoiceUpdate& update);
    void ApplyState(VoiceUpdate& update);
    void ApplyPlacement(const HostSound& sound, const Placement& placement);
    void ApplyEnvironment(const HostSound& sound, const Environment& environment);
    f32  GetListenerDistance(const f32 position[3]) const;
    void QueueChunks(VoiceUpdate& update);
    void ReleaseSource(HostSound& sound);
    void CollectPlayedBuffers();
    void SetListener();
    void SetReverb();
};

namespace {

// Makes a context current on this thread while the object exists.
class ContextScope {
public:
    explicit ContextScope(ALCcontext* context) : m_previous(alcGetThreadContext()) { alcSetThreadContext(context); }
    ~ContextScope() { alcSetThreadContext(m_previous); }
    ContextScope(const ContextScope&) = delete;
    ContextScope& operator=(const ContextScope&) = delete;

private:
    ALCcontext* m_previous;
};

// Appends a frame in the mixer's format: one channel for sounds with a position, otherwise two. Mono sounds ignore the
// gains.
void AppendFrame(std::vector<s16>& out, const s16* frame, u32 channels, bool isMono, const StereoGains& gains) {
    s32 first = frame[0], second = frame[channels - 1];
    if (isMono) {
        out.push_back(s16((first + second) / 2));
        return;
    }
    out.push_back(s16(std::lround(f32(first) * gains.left)));
    out.push_back(s16(std::lround(f32(second) * gains.right)));
}

// A pan from -1 (left) to 1 (right) lowers only the opposite channel.
StereoGains GetPanGains(f32 requestedPan, bool isLinear) {
    const f32 pan = std::clamp(requestedPan, -1.0f, 1.0f);
    const f32 farGain = isLinear ? 1 - std::fabs(pan) : LevelToGain(s32(-std::fabs(pan) * 10000));
    return {pan > 0 ? farGain : 1, pan < 0 ? farGain : 1};
}

StereoGains Interpolate(const StereoGains& from, const StereoGains& to, f32 fraction) {
    return {from.left + (to.left - from.left) * fraction, from.right + (to.right - from.right) * fraction};
}

// Reads the next `maxFrames` frames of the sound, or fewer if it ends. During the chunk, the gains change from the
// sound's current ones to the new ones, so that a new pan doesn't click.
Chunk ReadChunk(HostSound& sound, u32 maxFrames, const StereoGains& newGains, bool isLooping) {
    const SoundData& data = *sound.data;
    const u32 soundFrameCount = sound.FrameCount();
    Chunk chunk;
    for (; chunk.frameCount < maxFrames; ++chunk.frameCount) {
        if (sound.position >= soundFrameCount) {
            sound.position = 0;
            if (!isLooping)
                break;
        }
        const s16* frame = &data.samples[size_t(sound.position) * data.channels];
        const f32 fraction = f32(chunk.frameCount) / f32(maxFrames);
        AppendFrame(chunk.samples, frame, data.channels, sound.IsMono(), Interpolate(sound.gains, newGains, fraction));
        ++sound.position;
    }
    sound.gains = newGains;
    return chunk;
}

// Creates the OpenAL buffer with all samples of a sound that isn't streamed, and frees the samples.
void CreateSoundBuffer(SoundData& data, bool isMono) {
    std::vector<s16> samples;
    for (size_t i = 0; i + data.channels <= data.samples.size(); i += data.channels)
        AppendFrame(samples, &data.samples[i], data.channels, isMono, {});
    alGenBuffers(1, &data.buffer);
    alBufferData(data.buffer, isMono ? AL_FORMAT_MONO16 : AL_FORMAT_STEREO16, samples.data(),
                 ALsizei(samples.size() * 2), ALsizei(data.rate));
    data.samples = {};
}

}  // namespace

// Adds up to `count` chunks of the sound to the update, panned as requested. The caller holds the lock.
void HostAudio::ReadChunks(VoiceUpdate& update, u32 count) {
    HostSound& sound = *update.sound;
    const VoiceState& requested = update.requested;
    const StereoGains gains = GetPanGains(requested.pan, linearPan);
    if (!sound.hasGains)
        sound.gains = gains;
    sound.hasGains = true;
    if (!sound.FrameCount()) {
        update.isFinished = true;
        return;
    }
    const u32 framesPerChunk = std::max(requested.rate / CHUNKS_PER_SECOND, 1u);
    for (u32 i = 0; i < count && !update.isFinished; ++i) {
        Chunk chunk = ReadChunk(sound, framesPerChunk, gains, requested.isLooping);
        update.isFinished = chunk.frameCount < framesPerChunk;
        update.chunks.push_back(std::move(chunk));
    }
}

void HostAudio::ReleaseSource(HostSound& sound) {
    if (!sound.source)
        return;
    alSourceStop(sound.source);
    alSourcei(sound.source, AL_BUFFER, 0);
    sound.idleBuffers.insert(sound.idleBuffers.end(), sound.queuedBuffers.begin(), sound.queuedBuffers.end());
    sound.queuedBuffers.clear();
    alDeleteSources(1, &sound.source);
    alDeleteBuffers(ALsizei(sound.idleBuffers.size()), sound.idleBuffers.data());
    sound.idleBuffers.clear();
    sound.source = 0;
}

// Creates an OpenAL source for the sound. If there are already too many sources, the sound gets none.
void HostAudio::StartSource(VoiceUpdate& update) {
    HostSound& sound = *update.sound;
    SoundData& data = *sound.data;
    ReleaseSource(sound);
    sound.isFinished = false;
    alGetError();
    alGenSources(1, &sound.source);
    if (alGetError() != AL_NO_ERROR) {
        sound.source = 0;
        return;
    }
    bool hasPosition = sound.flags & HostSoundSpace;
    alSourcei(sound.source, AL_SOURCE_RELATIVE, !hasPosition);
    alSourcei(sound.source, AL_DIRECT_CHANNELS_SOFT, !hasPosition);
    alSourcef(sound.source, AL_ROLLOFF_FACTOR, hasPosition ? scene.rolloff : 0);
    if (data.isStreamed)
        return;
    if (!data.buffer)
        CreateSoundBuffer(data, sound.IsMono());
    alSourcei(sound.source, AL_BUFFER, ALint(data.buffer));
}

f32 HostAudio::GetListenerDistance(const f32 position[3]) const {
    f32 squaredDistance = 0;
    for (u32 axis = 0; axis < 3; ++axis)
        squaredDistance += Square(position[axis] - scene.position[axis]);
    return std::sqrt(squaredDistance);
}

void HostAudio::ApplyPlacement(const HostSound& sound, const Placement& placement) {
    f32 position[3];
    ConvertVector(position, placement.position);
    alSourcefv(sound.source, AL_POSITION, position);
    alSourcef(sound.source, AL_REFERENCE_DISTANCE, std::max(placement.minDistance, 0.001f));
    alSourcef(sound.source, AL_MAX_DISTANCE, FLT_MAX);
    alSourcef(sound.source, AL_ROLLOFF_FACTOR, scene.rolloff);
}

// Sets how walls and rooms damp the sound: once for the sound itself, and once for its reverb.
void HostAudio::ApplyEnvironment(const HostSound& sound, const Environment& environment) {
    // A quarter of the occlusion damps all frequencies, and the other three quarters only the high ones. OpenAL copies
    // the filter, so it can be used twice.
    auto setFilter = [&](s32 level, s32 levelHf) {
        alFilterf(filter, AL_LOWPASS_GAIN, std::min(LevelToGain(level + environment.occlusion / 4), 1.0f));
        alFilterf(filter, AL_LOWPASS_GAINHF, std::min(LevelToGain(levelHf + environment.occlusion * 3 / 4), 1.0f));
    };
    setFilter(environment.direct, environment.directHf);
    alSourcei(sound.source, AL_DIRECT_FILTER, ALint(filter));
    setFilter(environment.room, environment.roomHf);
    alSource3i(sound.source, AL_AUXILIARY_SEND_FILTER, ALint(effectSlot), 0, ALint(filter));
}

// Sets the properties of the sound's source, except for its samples.
void HostAudio::ApplyState(VoiceUpdate& update) {
    HostSound& sound = *update.sound;
    const VoiceState& requested = update.requested;
    f32 gain = LevelToGain(requested.volume);
    if (sound.flags & HostSoundSpace) {
        const Placement& placement = requested.placement;
        ApplyPlacement(sound, placement);
        if (GetListenerDistance(placement.position) > placement.maxDistance)
            gain = 0;
    }
    alSourcef(sound.source, AL_GAIN, gain);
    alSourcef(sound.source, AL_PITCH, f32(requested.rate) / f32(sound.data->rate));
    if (!sound.data->isStreamed)
        alSourcei(sound.source, AL_LOOPING, requested.isLooping);
    if (filter && requested.environment.isSet)
        ApplyEnvironment(sound, requested.environment);
}

void HostAudio::QueueChunks(VoiceUpdate& update) {
    HostSound& sound = *update.sound;
    for (const Chunk& chunk : update.chunks) {
        if (!chunk.frameCount)
            continue;
        ALuint buffer = 0;
        if (sound.idleBuffers.empty()) {
            alGenBuffers(1, &buffer);
        } else {
            buffer = sound.idleBuffers.back();
            sound.idleBuffers.pop_back();
        }
        alBufferData(buffer, sound.IsMono() ? AL_FORMAT_MONO16 : AL_FORMAT_STEREO16, chunk.samples.data(),
                     ALsizei(chunk.samples.size() * 2), ALsizei(sound.data->rate));
        alSourceQueueBuffers(sound.source, 1, &buffer);
        sound.queuedBuffers.push_back(buffer);
    }
    sound.isFinished = sound.isFinished || update.isFinished;
}

void HostAudio::SetListener() {
    f32 position[3], orientation[6] = {0, 0, 0, 0, 0, 1};
    ConvertVector(position, scene.position);
    ConvertVector(orientation, scene.facing);
    alListenerfv(AL_POSITION, position);
    alListenerfv(AL_ORIENTATION, orientation);
}

void HostAudio::SetReverb() {
    const HostReverb& reverb = scene.reverb;
    auto setParameter = [&](ALenum parameter, f32 value, f32 minimum, f32 maximum) {
        alEffectf(effect, parameter, std::clamp(value, minimum, maximum));
    };
    setParameter(AL_EAXREVERB_GAIN, LevelToGain(reverb.room), 0, 1);
    setParameter(AL_EAXREVERB_GAINHF, LevelToGain(reverb.roomHf), 0, 1);
    setParameter(AL_EAXREVERB_GAINLF, LevelToGain(reverb.roomLf), 0, 1);
    setParameter(AL_EAXREVERB_DIFFUSION, reverb.diffusion, 0, 1);
    setParameter(AL_EAXREVERB_DECAY_TIME, reverb.decay, 0.1f, 20);
    setParameter(AL_EAXREVERB_DECAY_HFRATIO, reverb.decayHf, 0.1f, 2);
    setParameter(AL_EAXREVERB_DECAY_LFRATIO, reverb.decayLf, 0.1f, 2);
    setParameter(AL_EAXREVERB_REFLECTIONS_GAIN, LevelToGain(reverb.reflections), 0, 3.16f);
    setParameter(AL_EAXREVERB_REFLECTIONS_DELAY, reverb.reflectionsDelay, 0, 0.3f);
    setParameter(AL_EAXREVERB_LATE_REVERB_GAIN, LevelToGain(reverb.reverb), 0, 10);
    setParameter(AL_EAXREVERB_LATE_REVERB_DELAY, reverb.reverbDelay, 0, 0.1f);
    setParameter(AL_EAXREVERB_ECHO_TIME, reverb.echoTime, 0.075f, 0.25f);
    setParameter(AL_EAXREVERB_ECHO_DEPTH, reverb.echoDepth, 0, 1);
    setParameter(AL_EAXREVERB_MODULATION_TIME, reverb.modulationTime, 0.04f, 4);
    setParameter(AL_EAXREVERB_MODULATION_DEPTH, reverb.modulationDepth, 0, 1);
    setParameter(AL_EAXREVERB_AIR_ABSORPTION_GAINHF, std::pow(10.0f, reverb.airAbsorption / 2000), 0.892f, 1);
    setParameter(AL_EAXREVERB_HFREFERENCE, 5000, 1000, 20000);
    setParameter(AL_EAXREVERB_LFREFERENCE, 250, 20, 1000);
    setParameter(AL_EAXREVERB_ROOM_ROLLOFF_FACTOR, reverb.roomRolloff, 0, 10);
    auto setPan = [&](ALenum parameter, const f32 (&vector)[3]) {
        f32 pan[3];
        ConvertVector(pan, vector);
        // OpenAL rejects vectors that are longer than 1, even if that is only due to rounding.
        f32 length = std::max(std::hypot(pan[0], pan[1], pan[2]), 1.0f);
        for (f32& axis : pan)
            axis /= length * 1.0001f;
        alEffectfv(effect, parameter, pan);
    };
    setPan(AL_EAXREVERB_REFLECTIONS_PAN, reverb.reflectionsPan);
    setPan(AL_EAXREVERB_LATE_REVERB_PAN, reverb.reverbPan);
    alAuxiliaryEffectSloti(effectSlot, AL_EFFECTSLOT_EFFECT, ALint(effect));
}

void HostAudio::CollectPlayedBuffers() {
    for (HostSound* sound : voices) {
        ALint played = 0;
        if (sound->data->isStreamed)
            alGetSourcei(sound->source, AL_BUFFERS_PROCESSED, &played);
        for (; played > 0; --played) {
            ALuint buffer = 0;
            alSourceUnqueueBuffers(sound->source, 1, &buffer);
            std::erase(sound->queuedBuffers, buffer);
            sound->idleBuffers.push_back(buffer);
        }
    }
}

// Copies everything that the feeder needs for a cycle: the requested states and the next samples. Doesn't call OpenAL,
// because the lock must only be held briefly.
HostAudio::Requests HostAudio::CollectRequests() {
    Requests requests;
    std::lock_guard guard(lock);
    // Move released sounds from `sounds` to the requests.
    std::erase_if(sounds, [&](HostSound* sound) {
        if (!sound->references)
            requests.released.push_back(sound);
        return !sound->references;
    });
    for (HostSound* sound : sounds) {
        const VoiceState& requested = sound->requested;
        const bool isStarting = requested.isPlaying && requested.startCount != sound->applied.startCount;
        if (!sound->source && !isStarting)
            continue;
        VoiceUpdate& update = requests.updates.emplace_back(VoiceUpdate{sound, requested, isStarting, {}, false});
        if (isStarting)
            sound->hasGains = false;
        if (requested.isPlaying && sound->data->isStreamed)
            ReadNextChunks(update);
    }
    scene = committedScene;
    requests.hasNewListener = isListenerNew;
    requests.hasNewReverb = isReverbNew;
    isListenerNew = isReverbNew = false;
    return requests;
}

// Reads enough chunks of a streamed sound to fill up its queue. The caller holds the lock.
void HostAudio::ReadNextChunks(VoiceUpdate& update) {
    const HostSound& sound = *update.sound;
    const u32 maxQueued = sound.flags & HostSoundRing ? RING_CHUNKS_AHEAD : CHUNKS_AHEAD;
    if (update.isStarting)                            // the queue will be empty
        ReadChunks(update, maxQueued);
    else if (!sound.isFinished)
        ReadChunks(update, maxQueued - std::min(u32(sound.queuedBuffers.size()), maxQueued));
}

// Passes an update to OpenAL. Returns what has to happen to the sound next.
HostAudio::NextStep HostAudio::ApplyUpdate(VoiceUpdate& update) {
    HostSound& sound = *update.sound;
    if (update.isStarting)
        StartSource(update);
    sound.applied = update.requested;
    if (!update.requested.isPlaying || !sound.source)
        return NextStep::Stop;
    ApplyState(update);
    QueueChunks(update);
    if (update.isStarting)
        return NextStep::Play;
    // A source also stops if its queue becomes empty because the feeder was late. In that case, play it again.
    ALint state = AL_INITIAL;
    alGetSourcei(sound.source, AL_SOURCE_STATE, &state);
    if (state == AL_STOPPED)
        return sound.queuedBuffers.empty() ? NextStep::Stop : NextStep::Play;
    if (!sound.data->isStreamed) {
        ALint position = 0;
        alGetSourcei(sound.source, AL_SAMPLE_OFFSET, &position);
        std::lock_guard guard(lock);
        sound.position = u32(position);
    }
    return NextStep::Continue;
}

// Runs one cycle of the feeder: applies what the program has requested since the last cycle, and queues the next
// chunks.
void HostAudio::Feed() {
    CollectPlayedBuffers();
    Requests requests = CollectRequests();

    // OpenAL applies the changes together.
    alDeferUpdatesSOFT();
    if (requests.hasNewListener)
        SetListener();
    if (requests.hasNewReverb && effect)
        SetReverb();
    std::vector<HostSound*> starting, stopped;
    for (VoiceUpdate& update : requests.updates) {
        const NextStep nextStep = ApplyUpdate(update);
        if (nextStep == NextStep::Play) {
            starting.push_back(update.sound);
        } else if (nextStep == NextStep::Stop) {
            ReleaseSource(*update.sound);
            stopped.push_back(update.sound);
        }
    }
    alProcessUpdatesSOFT();
    for (HostSound* sound : starting)
        alSourcePlay(sound->source);

    for (HostSound* sound : requests.released) {
        ReleaseSource(*sound);
        delete sound;
    }
    std::lock_guard guard(lock);
    // Report the end of a sound, unless the program has started it again in the meantime.
    for (HostSound* sound : stopped) {
        if (sound->requested.isPlaying && sound->requested.startCount == sound->applied.startCount) {
            sound->requested.isPlaying = false;
            --playingCount;
        }
    }
    voices.clear();
    for (HostSound* sound : sounds)
        if (sound->source)
            voices.push_back(sound);
}

void HostAudio::Run() {
    alcSetThreadContext(context);
    auto lastCheck = std::chrono::steady_clock::now();
    std::unique_lock guard(lock);
    while (!shouldStop) {
        guard.unlock();
        Feed();
        auto now = std::chrono::steady_clock::now();
        if (now - lastCheck > std::chrono::milliseconds(500)) {
            lastCheck = now;
            ALCint connected = ALC_TRUE;
            alcGetIntegerv(device, ALC_CONNECTED, 1, &connected);
            hasFailed = !connected;
        }
        guard.lock();
        wake.wait_for(guard, voices.empty() ? std::chrono::milliseconds(500) : FEED_INTERVAL,
                      [this] { return shouldStop || shouldFeedNow; });
        shouldFeedNow = false;
    }
    guard.unlock();
    alcSetThreadContext(nullptr);
}

// The file with OpenAL's settings, which OpenAL reads when it opens the first device.
static int s_settingsFile = -1;

void HostAudioSetEnvironment() {
    s_settingsFile = memfd_create("alsoft.conf", MFD_CLOEXEC);
    if (s_settingsFile >= 0)
        HostProcessSetVariable("ALSOFT_CONF", ("/proc/self/fd/" + std::to_string(s_settingsFile)).c_str());
}

// Returns the number of speakers of the default output, or 0 if it is unknown. If the sound server hangs, this takes
// half a minute.
static u32 CountSpeakers() {
    const char* drivers = std::getenv("ALSOFT_DRIVERS");
    if (drivers && std::string(drivers) == "null")
        return 0;                                     // there is no device, and SDL would log errors
    SDL_AudioSpec output = {};
    if (SDL_AudioInit(nullptr) == 0) {
        SDL_GetDefaultAudioInfo(nullptr, &output, false);
        SDL_AudioQuit();
    }
    return output.channels;
}

static void WriteSettings(int file, u32 speakers) {
    // Debian's default settings prevent the desktop from moving the sound to headphones.
    std::string settings = "[pulse]\nallow-moves = true\n";
    // On an output with a single speaker, such as a headset during a call, OpenAL would drop stereo sounds. If OpenAL
    // always uses stereo, the sound server mixes the two channels during the call.
    if (speakers == 1 || speakers == 2)
        settings = "channels = stereo\n" + settings;
    if (write(file, settings.data(), settings.size()) < 0)
        HostDebugText("Can't write the sound settings.");
}

// Writes OpenAL's settings before the first device is opened. Returns false if the sound server hangs.
static bool PrepareSettings() {
    constexpr u32 hangMs = 10'000;
    const int file = std::exchange(s_settingsFile, -1);
    if (file < 0)
        return true;
    const u32 startMs = HostClockMs();
    const u32 speakers = CountSpeakers();
    if (!speakers && HostClockMs() - startMs > hangMs)
        return false;
    WriteSettings(file, speakers);
    return true;
}

// Returns false if the device doesn't support effects.
static bool CreateEffects(HostAudio& audio) {
    if (!alcIsExtensionPresent(audio.device, "ALC_EXT_EFX"))
        return false;
    alListenerf(AL_METERS_PER_UNIT, METRES_PER_UNIT);
    alGetError();
    alGenFilters(1, &audio.filter);
    alFilteri(audio.filter, AL_FILTER_TYPE, AL_FILTER_LOWPASS);
    alGenEffects(1, &audio.effect);
    alEffecti(audio.effect, AL_EFFECT_TYPE, AL_EFFECT_EAXREVERB);
    alGenAuxiliaryEffectSlots(1, &audio.effectSlot);
    if (alGetError() == AL_NO_ERROR)
        return true;
    audio.filter = audio.effect = audio.effectSlot = 0;
    return false;
}

// Opens a device without hardware, whose output HostAudioRender returns. Adds the format of that output to the
// attributes of the device's context.
static void OpenLoopback(HostAudio& audio, std::vector<ALCint>& attributes) {
    auto open = reinterpret_cast<LPALCLOOPBACKOPENDEVICESOFT>(alcGetProcAddress(nullptr, "alcLoopbackOpenDeviceSOFT"));
    audio.render = reinterpret_cast<LPALCRENDERSAMPLESSOFT>(alcGetProcAddress(nullptr, "alcRenderSamplesSOFT"));
    audio.device = open && audio.render ? open(nullptr) : nullptr;
    attributes.insert(attributes.end(),
                      {ALC_FORMAT_CHANNELS_SOFT, ALC_STEREO_SOFT, ALC_FORMAT_TYPE_SOFT, ALC_SHORT_SOFT, ALC_FREQUENCY,
                       ALCint(MIX_RATE), ALC_HRTF_SOFT, ALC_FALSE, ALC_OUTPUT_LIMITER_SOFT, ALC_FALSE});
}

// Describes the device, whose context must be current.
static void FillInfo(const HostAudio& audio, bool isLoopback, bool hasEffects, HostAudioInfo& info) {
    auto copyText = [](char(&out)[48], const char* text) { std::snprintf(out, sizeof(out), "%s", text ? text : ""); };
    copyText(info.name, alcGetString(audio.device, isLoopback ? ALC_DEVICE_SPECIFIER : ALC_ALL_DEVICES_SPECIFIER));
    copyText(info.vendor, alGetString(AL_VENDOR));
    info.effects = hasEffects ? 3 : 0;                // the version of EAX that has the same effects
    info.voices2d = info.voices3d = MAX_SOURCES / 2;  // as HostAudioOpen has requested them
    info.devices = 1;
}

HostAudio* HostAudioOpen(const HostAudioOptions& options, HostAudioInfo& info) {
    info = {};
    if (HostAudioIsGone)
        return nullptr;
    auto audio = std::make_unique<HostAudio>();
    audio->linearPan = options.linearPan;
    std::vector<ALCint> attributes = {
        ALC_MONO_SOURCES, MAX_SOURCES / 2, ALC_STEREO_SOURCES, MAX_SOURCES / 2, ALC_MAX_AUXILIARY_SENDS, 1};
    if (options.loopback) {
        OpenLoopback(*audio, attributes);
    } else {
        // If the sound server hangs, give up: OpenAL would wait for it two more times, and there still wouldn't be any
        // sound.
        if (!PrepareSettings())
            return nullptr;
        audio->device = alcOpenDevice(nullptr);
    }
    attributes.push_back(0);                          // ends the list
    if (!audio->device)
        return nullptr;
    audio->context = alcCreateContext(audio->device, attributes.data());
    if (!audio->context) {
        alcCloseDevice(audio->device);
        return nullptr;
    }

    ContextScope scope(audio->context);
    alDistanceModel(AL_INVERSE_DISTANCE_CLAMPED);
    alDopplerFactor(0);
    const bool hasEffects = CreateEffects(*audio);
    FillInfo(*audio, options.loopback, hasEffects, info);
    if (!options.loopback)
        audio->thread = std::thread([a = audio.get()] { a->Run(); });
    return audio.release();
}

void HostAudioClose(HostAudio* audio) {
    if (!audio)
        return;
    if (audio->thread.joinable()) {
        {
            std::lock_guard guard(audio->lock);
            audio->shouldStop = true;
        }
        audio->wake.notify_all();
        audio->thread.join();
    }
    {
        ContextScope scope(audio->context);
        // Stop all sounds. Feed then releases their sources, and deletes the sounds that are no longer referenced. The
        // others keep their memory, but no longer play.
        for (HostSound* sound : audio->sounds)
            sound->requested.isPlaying = false;
        audio->Feed();
        for (HostSound* sound : audio->sounds) {
            if (sound->data->buffer)
                alDeleteBuffers(1, &sound->data->buffer);
            sound->data->buffer = 0;
            sound->audio = nullptr;
        }
        if (audio->effectSlot) {
            alDeleteAuxiliaryEffectSlots(1, &audio->effectSlot);
            alDeleteEffects(1, &audio->effect);
            alDeleteFilters(1, &audio->filter);
        }
    }
    alcDestroyContext(audio->context);
    alcCloseDevice(audio->device);
    delete audio;
}

bool HostAudioFailed(HostAudio* audio) {
    return audio->hasFailed || HostAudioIsGone;
}

enum class DeviceCheck { None, Running, Successful };
static std::atomic<DeviceCheck> s_deviceCheck = DeviceCheck::None;

// If the program exits while the device check is running, the audio libraries are unloaded while they are in use, and
// abort. So this ends the process first.
static void OnExitDuringCheck(int code, void*) {
    if (s_deviceCheck == DeviceCheck::Running)
        _exit(code);
}

// Returns true if a device could be opened. The first call returns false and starts the check on another thread, so
// call this again later: OpenAL needs half a minute to give up on a sound server that hangs.
bool HostAudioIsAvailable() {
    // The program must be able to exit while OpenAL is still waiting for the sound server.
    [[maybe_unused]] static const int s_exitHandler = on_exit(OnExitDuringCheck, nullptr);
    const DeviceCheck check = s_deviceCheck;
    if (check == DeviceCheck::Running || HostAudioIsGone)
        return false;
    if (check == DeviceCheck::Successful) {
        s_deviceCheck = DeviceCheck::None;            // the next call checks again
        return true;
    }
    s_deviceCheck = DeviceCheck::Running;
    std::thread([] {
        ALCdevice* device = alcOpenDevice(nullptr);
        if (device)
            alcCloseDevice(device);
        s_deviceCheck = device ? DeviceCheck::Successful : DeviceCheck::None;
    }).detach();
    return false;
}

void HostAudioSetListener(HostAudio* audio, const f32 position[3], const f32 facing[3]) {
    std::lock_guard guard(audio->lock);
    std::copy(position, position + 3, audio->nextScene.position);
    std::copy(facing, facing + 3, audio->nextScene.facing);
}

void HostAudioSetRolloff(HostAudio* audio, f32 rolloff) {
    std::lock_guard guard(audio->lock);
    audio->nextScene.rolloff = rolloff;
}

void HostAudioSetReverb(HostAudio* audio, const HostReverb& reverb) {
    std::lock_guard guard(audio->lock);
    audio->nextScene.reverb = reverb;
}

void HostAudioCommit(HostAudio* audio) {
    std::lock_guard guard(audio->lock);
    if (std::memcmp(&audio->committedScene.reverb, &audio->nextScene.reverb, sizeof(HostReverb)) != 0)
        audio->isReverbNew = true;
    audio->committedScene = audio->nextScene;
    audio->isListenerNew = true;
    for (HostSound* sound : audio->sounds) {
        sound->requested.placement = sound->nextPlacement;
        sound->requested.environment = sound->nextEnvironment;
    }
}

// A loopback device has no feeder thread, so the sounds are fed here. That has to happen about as often as on the
// thread (FEED_INTERVAL), or the queues of streamed sounds would run empty.
void HostAudioRender(HostAudio* audio, s16* stereo, u32 frames) {
    constexpr u32 framesPerFeed = MIX_RATE / 100;     // 10 ms
    ContextScope scope(audio->context);
    u32 remainingFrames = frames;
    while (remainingFrames) {
        const u32 frameCount = std::min(remainingFrames, framesPerFeed);
        audio->Feed();
        audio->render(audio->device, stereo, ALCsizei(frameCount));
        stereo += frameCount * 2;
        remainingFrames -= frameCount;
    }
}

namespace {

HostSound* CreateVoice(HostAudio* audio, std::shared_ptr<SoundData> data, u32 flags) {
    auto sound = std::make_unique<HostSound>();
    sound->audio = audio;
    sound->data = std::move(data);
    sound->flags = flags;
    sound->requested.rate = sound->data->rate;
    std::lock_guard guard(audio->lock);
    audio->sounds.push_back(sound.get());
    return sound.release();
}

// Calls `change` under the lock, unless the audio is closed. `feedNow` makes the feeder apply it immediately.
template <typename Function>
void ChangeUnderLock(HostSound* sound, bool feedNow, Function change) {
    HostAudio* audio = sound->audio;
    if (!audio)
        return;
    {
        std::lock_guard guard(audio->lock);
        change(*audio);
        audio->shouldFeedNow = audio->shouldFeedNow || feedNow;
    }
    if (feedNow)
        audio->wake.notify_one();
}

}  // namespace

HostSound* HostSoundCreate(HostAudio* audio, u32 flags, u32 channels, u32 rate, u32 bytes, const void* data) {
    if (channels < 1 || channels > 2 || !rate)
        return nullptr;
    auto created = std::make_shared<SoundData>();
    created->channels = channels;
    created->rate = rate;
    created->bytes = bytes - bytes % (channels * 2);
    created->isStreamed = flags & (HostSoundRing | HostSoundPan);
    created->samples.resize(created->bytes / 2);
    if (data)
        std::memcpy(created->samples.data(), data, created->bytes);
    return CreateVoice(audio, std::move(created), flags);
}

HostSound* HostSoundVoice(HostSound* sound) {
    return sound->audio ? CreateVoice(sound->audio, sound->data, sound->flags) : nullptr;
}

u32 HostSoundAddRef(HostSound* sound) {
    u32 references = 0;
    if (!sound->audio)
        return ++sound->references;
    ChangeUnderLock(sound, false, [&](HostAudio&) { references = ++sound->references; });
    return references;
}

u32 HostSoundRelease(HostSound* sound) {
    if (!sound->audio) {                  // the audio is closed, so there is no feeder that could delete the sound
        u32 remaining = --sound->references;
        if (!remaining)
            delete sound;
        return remaining;
    }
    u32 remaining = 0;
    ChangeUnderLock(sound, true, [&](HostAudio& audio) {
        remaining = --sound->references;
        if (!remaining && sound->requested.isPlaying) {
            sound->requested.isPlaying = false;
            --audio.playingCount;
        }
    });
    return remaining;                     // the feeder deletes it
}

// Returns the requested part of the ring. If it reaches beyond the end of the memory, the rest is at the beginning and
// is returned as `data2`.
bool HostSoundLock(HostSound* sound, u32 offset, u32 bytes, void*& data1, u32& bytes1, void*& data2, u32& bytes2) {
    SoundData& data = *sound->data;
    if (!(sound->flags & HostSoundRing) || offset >= data.bytes || bytes > data.bytes)
        return false;
    u8* memory = reinterpret_cast<u8*>(data.samples.data());
    data1 = memory + offset;
    bytes1 = std::min(bytes, data.bytes - offset);
    bytes2 = bytes - bytes1;
    data2 = bytes2 ? memory : nullptr;
    return true;
}

// Taking the lock makes the new data visible to the feeder.
void HostSoundUnlock(HostSound* sound) {
    ChangeUnderLock(sound, false, [](HostAudio&) {});
}

void HostSoundPlay(HostSound* sound, bool isLooping) {
    ChangeUnderLock(sound, true, [&](HostAudio& audio) {
        VoiceState& requested = sound->requested;
        if (!requested.isPlaying && audio.playingCount >= MAX_SOURCES)
            return;                       // too many sounds are playing
        if (!requested.isPlaying)
            ++audio.playingCount;
        requested.isPlaying = true;
        requested.isLooping = isLooping;
        ++requested.startCount;
        requested.placement = sound->nextPlacement;
        requested.environment = sound->nextEnvironment;
        sound->position = 0;
    });
}

void HostSoundStopLooping(HostSound* sound) {
    ChangeUnderLock(sound, true, [&](HostAudio&) { sound->requested.isLooping = false; });
}

bool HostSoundIsPlaying(HostSound* sound) {
    bool isPlaying = false;
    ChangeUnderLock(sound, false, [&](HostAudio&) { isPlaying = sound->requested.isPlaying; });
    return isPlaying;
}

u32 HostSoundGetPosition(HostSound* sound) {
    u32 frames = 0;
    ChangeUnderLock(sound, false, [&](HostAudio&) { frames = sound->position; });
    return frames % std::max(sound->FrameCount(), 1u) * sound->data->channels * 2;
}

void HostSoundSetVolume(HostSound* sound, s32 level) {
    ChangeUnderLock(sound, false, [&](HostAudio&) { sound->requested.volume = std::clamp(level, SILENCE, 0); });
}

void HostSoundSetPan(HostSound* sound, f32 pan) {
    ChangeUnderLock(sound, false, [&](HostAudio&) { sound->requested.pan = pan; });
}

void HostSoundSetRate(HostSound* sound, u32 rate) {
    ChangeUnderLock(sound, false, [&](HostAudio&) { sound->requested.rate = std::max(rate, 1u); });
}

void HostSoundSetSpace(HostSound* sound, const f32 position[3], f32 minDistance, f32 maxDistance) {
    ChangeUnderLock(sound, false, [&](HostAudio&) {
        std::copy(position, position + 3, sound->nextPlacement.position);
        sound->nextPlacement.minDistance = minDistance;
        sound->nextPlacement.maxDistance = maxDistance;
    });
}

void HostSoundSetEnvironment(HostSound* sound, s32 direct, s32 directHf, s32 room, s32 roomHf, s32 occlusion) {
    ChangeUnderLock(sound, false,
           [&](HostAudio&) { sound->nextEnvironment = {true, direct, directHf, room, roomHf, occlusion}; });
}
