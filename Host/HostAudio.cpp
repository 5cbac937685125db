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

#include <cfloat>
#include <condition_variable>
#include <thread>

#include <sys/mman.h>
#include <unistd.h>

// OpenAL is spoken to by one thread, the feeder (or by HostAudioRender). The calls of the program only note what they
// want under a lock that is held for moments, so that they never wait for the mixer.

std::atomic<bool> HostAudioIsGone;

namespace {

constexpr u32 MIX_RATE = 44100;
constexpr u32 SOURCES = 512;
constexpr u32 PIECES_AHEAD = 3;           // of 20 ms each
constexpr u32 RING_PIECES_AHEAD = 15;     // so that music goes on when a busy machine lets the feeder wait
constexpr u32 PIECES_PER_SECOND = 50;
constexpr auto FEED_EVERY = std::chrono::milliseconds(8);
constexpr s32 SILENCE = -10000;
constexpr f32 METRES_PER_UNIT = 0.0254f;

struct Data {
    std::vector<s16> samples;             // given back once a shared buffer holds them
    u32    channels, rate, bytes;
    bool   isFed;
    ALuint buffer = 0;                    // feeder
    ~Data() {
        if (buffer)
            alDeleteBuffers(1, &buffer);
    }
};

struct Space { f32 position[3] = {}; f32 minimum = 1, maximum = FLT_MAX; };
struct Environment { bool set = false; s32 direct = 0, directHf = 0, room = 0, roomHf = 0, occlusion = 0; };

// What the program asked of a voice.
struct Wish {
    u32  start = 0;                       // counts the calls of play
    bool play = false, loop = false;
    s32  volume = 0;
    f32  pan = 0;
    u32  rate = 0;
    Space       space;
    Environment environment;
};

struct Piece { std::vector<s16> samples; u32 frames = 0; };

// What surrounds the sounds.
struct Scene {
    f32        position[3] = {}, facing[3] = {0, 1, 0};           // of the listener
    f32        rolloff = 1;
    HostReverb reverb = {};
};

f32 Factor(s32 level) {
    return level <= SILENCE ? 0 : std::pow(10.0f, f32(level) / 2000);
}

void SetVector(f32 out[3], const f32 world[3]) {
    out[0] = world[0];
    out[1] = world[1];
    out[2] = -world[2];                   // OpenAL's world is right-handed
}

}  // namespace

struct HostSound {
    HostAudio*            audio = nullptr;
    std::shared_ptr<Data> data;
    u32                   flags = 0;

    // Under the lock of the audio.
    u32  references = 1;
    Wish wish;
    Space       nextSpace;                // until the commit
    Environment nextEnvironment;
    u32  position = 0;                    // frames

    // The feeder's own.
    Wish   done;                          // what it took over last
    ALuint source = 0;
    std::vector<ALuint> queued, idle;
    bool   ended = false;                 // no piece is left to come
    f32    levels[2] = {-1, -1};          // of the last piece

    u32 Frames() const { return data->bytes / (data->channels * 2); }
    bool IsMono() const { return flags & HostSoundSpace; }
};

struct HostAudio {
    ALCdevice*  device = nullptr;
    ALCcontext* context = nullptr;
    bool        linearPan = false;
    LPALCRENDERSAMPLESSOFT render = nullptr;

    std::mutex              lock;
    std::condition_variable wake;
    std::vector<HostSound*> sounds;
    u32                     playing = 0;
    bool                    stop = false, hurry = false;
    Scene                   nextScene, committed;
    bool                    newReverb = false, newListener = true;

    // The feeder's own.
    Scene                   scene;
    std::vector<HostSound*> voices;       // with a source
    std::atomic<bool>       failed = false;
    ALuint                  slot = 0, effect = 0, filter = 0;
    std::thread             thread;

    void Feed();
    void Run();

private:
    struct Order {
        HostSound* sound;
        Wish       wish;
        std::vector<Piece> pieces;
        bool       ended = false;
    };

    void CutPieces(Order& order, u32 count);
    void Start(Order& order);
    void Adjust(Order& order);
    void Queue(Order& order);
    void Silence(HostSound& sound);
    void SetListener();
    void SetReverb();
};

namespace {

// Makes a context the thread's own for as long as the object lives.
class UseContext {
public:
    explicit UseContext(ALCcontext* context) : m_before(alcGetThreadContext()) { alcSetThreadContext(context); }
    ~UseContext() { alcSetThreadContext(m_before); }
    UseContext(const UseContext&) = delete;
    UseContext& operator=(const UseContext&) = delete;

private:
    ALCcontext* m_before;
};

// One frame as the mixer gets it: one channel for sounds in space, else two.
void PutFrame(std::vector<s16>& out, const s16* frame, u32 channels, bool mono, f32 left, f32 right) {
    s32 first = frame[0], second = frame[channels - 1];
    if (mono) {
        out.push_back(s16((first + second) / 2));
        return;
    }
    out.push_back(s16(std::lround(f32(first) * left)));
    out.push_back(s16(std::lround(f32(second) * right)));
}

}  // namespace

// Copies what the voice plays next, in pieces of 20 ms, with the levels of its pan. Under the lock.
void HostAudio::CutPieces(Order& order, u32 count) {
    HostSound& sound = *order.sound;
    const Data& data = *sound.data;
    f32 pan = std::clamp(order.wish.pan, -1.0f, 1.0f);
    f32 far = linearPan ? 1 - std::fabs(pan) : Factor(s32(-std::fabs(pan) * 10000));
    f32 to[2] = {pan > 0 ? far : 1, pan < 0 ? far : 1};
    if (sound.levels[0] < 0)
        std::copy(to, to + 2, sound.levels);
    u32 frames = sound.Frames(), length = std::max(order.wish.rate / PIECES_PER_SECOND, 1u);
    while (count-- && !order.ended && frames) {
        Piece& piece = order.pieces.emplace_back();
        for (; piece.frames < length; ++piece.frames) {
            if (sound.position >= frames) {
                sound.position = 0;
                if (!order.wish.loop) {
                    order.ended = true;
                    break;
                }
            }
            // A new pan is reached in the course of a piece, so that it doesn't click.
            f32 part = f32(piece.frames) / f32(length);
            PutFrame(piece.samples, &data.samples[size_t(sound.position) * data.channels], data.channels,
                     sound.IsMono(), sound.levels[0] + (to[0] - sound.levels[0]) * part,
                     sound.levels[1] + (to[1] - sound.levels[1]) * part);
            ++sound.position;
        }
        std::copy(to, to + 2, sound.levels);
    }
    order.ended = order.ended || !frames;
}

void HostAudio::Silence(HostSound& sound) {
    if (!sound.source)
        return;
    alSourceStop(sound.source);
    alSourcei(sound.source, AL_BUFFER, 0);
    sound.idle.insert(sound.idle.end(), sound.queued.begin(), sound.queued.end());
    sound.queued.clear();
    alDeleteSources(1, &sound.source);
    alDeleteBuffers(ALsizei(sound.idle.size()), sound.idle.data());
    sound.idle.clear();
    sound.source = 0;
}

void HostAudio::Start(Order& order) {
    HostSound& sound = *order.sound;
    Data& data = *sound.data;
    Silence(sound);
    sound.ended = false;
    alGetError();
    alGenSources(1, &sound.source);
    if (alGetError() != AL_NO_ERROR) {
        sound.source = 0;
        return;
    }
    bool inSpace = sound.flags & HostSoundSpace;
    alSourcei(sound.source, AL_SOURCE_RELATIVE, !inSpace);
    alSourcei(sound.source, AL_DIRECT_CHANNELS_SOFT, !inSpace);
    alSourcef(sound.source, AL_ROLLOFF_FACTOR, inSpace ? scene.rolloff : 0);
    if (data.isFed)
        return;
    if (!data.buffer) {
        std::vector<s16> samples;
        for (size_t i = 0; i + data.channels <= data.samples.size(); i += data.channels)
            PutFrame(samples, &data.samples[i], data.channels, inSpace, 1, 1);
        alGenBuffers(1, &data.buffer);
        alBufferData(data.buffer, inSpace ? AL_FORMAT_MONO16 : AL_FORMAT_STEREO16, samples.data(),
                     ALsizei(samples.size() * 2), ALsizei(data.rate));
        data.samples = {};
    }
    alSourcei(sound.source, AL_BUFFER, ALint(data.buffer));
}

void HostAudio::Adjust(Order& order) {
    HostSound& sound = *order.sound;
    const Wish& wish = order.wish;
    f32 gain = Factor(wish.volume);
    if (sound.flags & HostSoundSpace) {
        const Space& space = wish.space;
        f32 position[3];
        SetVector(position, space.position);
        f32 distance = 0;
        for (u32 axis = 0; axis < 3; ++axis)
            distance += (space.position[axis] - scene.position[axis]) * (space.position[axis] - scene.position[axis]);
        if (std::sqrt(distance) > space.maximum)
            gain = 0;
        alSourcefv(sound.source, AL_POSITION, position);
        alSourcef(sound.source, AL_REFERENCE_DISTANCE, std::max(space.minimum, 0.001f));
        alSourcef(sound.source, AL_MAX_DISTANCE, FLT_MAX);
        alSourcef(sound.source, AL_ROLLOFF_FACTOR, scene.rolloff);
    }
    alSourcef(sound.source, AL_GAIN, gain);
    alSourcef(sound.source, AL_PITCH, f32(wish.rate) / f32(sound.data->rate));
    if (!sound.data->isFed)
        alSourcei(sound.source, AL_LOOPING, wish.loop);
    if (filter && wish.environment.set) {
        const Environment& e = wish.environment;
        auto set = [&](s32 level, s32 high) {
            alFilterf(filter, AL_LOWPASS_GAIN, std::min(Factor(level + e.occlusion / 4), 1.0f));
            alFilterf(filter, AL_LOWPASS_GAINHF, std::min(Factor(high + e.occlusion * 3 / 4), 1.0f));
        };
        set(e.direct, e.directHf);
        alSourcei(sound.source, AL_DIRECT_FILTER, ALint(filter));
        set(e.room, e.roomHf);
        alSource3i(sound.source, AL_AUXILIARY_SEND_FILTER, ALint(slot), 0, ALint(filter));
    }
}

void HostAudio::Queue(Order& order) {
    HostSound& sound = *order.sound;
    for (const Piece& piece : order.pieces) {
        if (!piece.frames)
            continue;
        ALuint buffer = 0;
        if (sound.idle.empty()) {
            alGenBuffers(1, &buffer);
        } else {
            buffer = sound.idle.back();
            sound.idle.pop_back();
        }
        alBufferData(buffer, sound.IsMono() ? AL_FORMAT_MONO16 : AL_FORMAT_STEREO16, piece.samples.data(),
                     ALsizei(piece.samples.size() * 2), ALsizei(sound.data->rate));
        alSourceQueueBuffers(sound.source, 1, &buffer);
        sound.queued.push_back(buffer);
    }
    sound.ended = sound.ended || order.ended;
}

void HostAudio::SetListener() {
    f32 position[3], orientation[6] = {0, 0, 0, 0, 0, 1};
    SetVector(position, scene.position);
    SetVector(orientation, scene.facing);
    alListenerfv(AL_POSITION, position);
    alListenerfv(AL_ORIENTATION, orientation);
}

void HostAudio::SetReverb() {
    const HostReverb& reverb = scene.reverb;
    auto set = [&](ALenum what, f32 value, f32 least, f32 most) {
        alEffectf(effect, what, std::clamp(value, least, most));
    };
    set(AL_EAXREVERB_GAIN, Factor(reverb.room), 0, 1);
    set(AL_EAXREVERB_GAINHF, Factor(reverb.roomHf), 0, 1);
    set(AL_EAXREVERB_GAINLF, Factor(reverb.roomLf), 0, 1);
    set(AL_EAXREVERB_DIFFUSION, reverb.diffusion, 0, 1);
    set(AL_EAXREVERB_DECAY_TIME, reverb.decay, 0.1f, 20);
    set(AL_EAXREVERB_DECAY_HFRATIO, reverb.decayHf, 0.1f, 2);
    set(AL_EAXREVERB_DECAY_LFRATIO, reverb.decayLf, 0.1f, 2);
    set(AL_EAXREVERB_REFLECTIONS_GAIN, Factor(reverb.reflections), 0, 3.16f);
    set(AL_EAXREVERB_REFLECTIONS_DELAY, reverb.reflectionsDelay, 0, 0.3f);
    set(AL_EAXREVERB_LATE_REVERB_GAIN, Factor(reverb.reverb), 0, 10);
    set(AL_EAXREVERB_LATE_REVERB_DELAY, reverb.reverbDelay, 0, 0.1f);
    set(AL_EAXREVERB_ECHO_TIME, reverb.echoTime, 0.075f, 0.25f);
    set(AL_EAXREVERB_ECHO_DEPTH, reverb.echoDepth, 0, 1);
    set(AL_EAXREVERB_MODULATION_TIME, reverb.modulationTime, 0.04f, 4);
    set(AL_EAXREVERB_MODULATION_DEPTH, reverb.modulationDepth, 0, 1);
    set(AL_EAXREVERB_AIR_ABSORPTION_GAINHF, std::pow(10.0f, reverb.airAbsorption / 2000), 0.892f, 1);
    set(AL_EAXREVERB_HFREFERENCE, 5000, 1000, 20000);
    set(AL_EAXREVERB_LFREFERENCE, 250, 20, 1000);
    set(AL_EAXREVERB_ROOM_ROLLOFF_FACTOR, reverb.roomRolloff, 0, 10);
    f32 pan[3];
    for (const auto& [what, from] : {std::pair(AL_EAXREVERB_REFLECTIONS_PAN, reverb.reflectionsPan),
                                     std::pair(AL_EAXREVERB_LATE_REVERB_PAN, reverb.reverbPan)}) {
        SetVector(pan, from);
        // OpenAL takes no vector longer than 1.
        f32 length = std::max(std::hypot(pan[0], pan[1], pan[2]), 1.0f);
        for (f32& axis : pan)
            axis /= length * 1.0001f;
        alEffectfv(effect, what, pan);
    }
    alAuxiliaryEffectSloti(slot, AL_EFFECTSLOT_EFFECT, ALint(effect));
}

// One turn of the feeder: looks what the mixer has played, takes over what the program wants, and brings the next
// pieces.
void HostAudio::Feed() {
    for (HostSound* sound : voices) {
        ALint played = 0;
        if (sound->data->isFed)
            alGetSourcei(sound->source, AL_BUFFERS_PROCESSED, &played);
        for (; played > 0; --played) {
            ALuint buffer = 0;
            alSourceUnqueueBuffers(sound->source, 1, &buffer);
            std::erase(sound->queued, buffer);
            sound->idle.push_back(buffer);
        }
    }

    std::vector<Order> orders;
    std::vector<HostSound*> released;
    bool setListener, setReverb;
    {
        std::lock_guard guard(lock);
        std::erase_if(sounds, [&](HostSound* sound) {
            if (!sound->references)
                released.push_back(sound);
            return !sound->references;
        });
        for (HostSound* sound : sounds) {
            const Wish& wish = sound->wish;
            bool starts = wish.play && wish.start != sound->done.start;
            if (!sound->source && !starts)
                continue;
            Order& order = orders.emplace_back(Order{sound, wish, {}, false});
            if (starts)
                sound->levels[0] = -1;
            if (wish.play && sound->data->isFed && (starts || !sound->ended)) {
                const u32 ahead = sound->flags & HostSoundRing ? RING_PIECES_AHEAD : PIECES_AHEAD;
                CutPieces(order, starts ? ahead : ahead - std::min(u32(sound->queued.size()), ahead));
            }
        }
        scene = committed;
        setListener = std::exchange(newListener, false);
        setReverb = std::exchange(newReverb, false);
    }

    alDeferUpdatesSOFT();
    if (setListener)
        SetListener();
    if (setReverb && effect)
        SetReverb();
    std::vector<HostSound*> ended, starting;
    for (Order& order : orders) {
        HostSound& sound = *order.sound;
        bool starts = order.wish.play && order.wish.start != sound.done.start;
        if (starts)
            Start(order);
        sound.done = order.wish;
        if (!order.wish.play || !sound.source) {
            Silence(sound);
            ended.push_back(&sound);
            continue;
        }
        Adjust(order);
        Queue(order);
        ALint state = AL_INITIAL;
        alGetSourcei(sound.source, AL_SOURCE_STATE, &state);
        if (starts || (state == AL_STOPPED && !sound.queued.empty())) {
            starting.push_back(&sound);
        } else if (state == AL_STOPPED) {
            Silence(sound);
            ended.push_back(&sound);
        } else if (!sound.data->isFed) {
            ALint at = 0;
            alGetSourcei(sound.source, AL_SAMPLE_OFFSET, &at);
            std::lock_guard guard(lock);
            sound.position = u32(at);
        }
    }
    alProcessUpdatesSOFT();
    for (HostSound* sound : starting)
        alSourcePlay(sound->source);

    for (HostSound* sound : released) {
        Silence(*sound);
        delete sound;
    }
    std::lock_guard guard(lock);
    for (HostSound* sound : ended) {
        if (sound->wish.play && sound->wish.start == sound->done.start) {
            sound->wish.play = false;
            --playing;
        }
    }
    voices.clear();
    for (HostSound* sound : sounds)
        if (sound->source)
            voices.push_back(sound);
}

void HostAudio::Run() {
    alcSetThreadContext(context);
    auto checked = std::chrono::steady_clock::now();
    std::unique_lock guard(lock);
    while (!stop) {
        guard.unlock();
        Feed();
        auto now = std::chrono::steady_clock::now();
        if (now - checked > std::chrono::milliseconds(500)) {
            checked = now;
            ALCint connected = ALC_TRUE;
            alcGetIntegerv(device, ALC_CONNECTED, 1, &connected);
            failed = !connected;
        }
        guard.lock();
        wake.wait_for(guard, voices.empty() ? std::chrono::milliseconds(500) : FEED_EVERY,
                      [this] { return stop || hurry; });
        hurry = false;
    }
    guard.unlock();
    alcSetThreadContext(nullptr);
}

// The file with OpenAL's settings, which it reads when the first device is opened.
static int s_settings = -1;

void HostAudioSetEnvironment() {
    s_settings = memfd_create("alsoft.conf", MFD_CLOEXEC);
    if (s_settings >= 0)
        HostProcessSetOwn("ALSOFT_CONF", ("/proc/self/fd/" + std::to_string(s_settings)).c_str());
}

// How many the usual output has; 0 where nobody can tell. A sound server that hangs takes half a minute.
static u32 CountLoudspeakers() {
    const char* drivers = std::getenv("ALSOFT_DRIVERS");
    if (drivers && std::string(drivers) == "null")
        return 0;                                     // there is no device, and SDL would write what it misses
    SDL_AudioSpec output = {};
    if (SDL_AudioInit(nullptr) == 0) {
        SDL_GetDefaultAudioInfo(nullptr, &output, false);
        SDL_AudioQuit();
    }
    return output.channels;
}

static void WriteSettings(int file, u32 loudspeakers) {
    // Debian's forbids the desktop to move its sound to headphones.
    std::string settings = "[pulse]\nallow-moves = true\n";
    // With a single loudspeaker, such as a headset's during a call, it would drop what is mixed for two. The sound
    // server makes one of both, and two again after the call.
    if (loudspeakers == 1 || loudspeakers == 2)
        settings = "channels = stereo\n" + settings;
    if (write(file, settings.data(), settings.size()) < 0)
        HostDebugText("The settings for sound can't be written.");
}

HostAudio* HostAudioOpen(const HostAudioOptions& options, HostAudioInfo& info) {
    info = {};
    if (HostAudioIsGone)
        return nullptr;
    auto audio = std::make_unique<HostAudio>();
    audio->linearPan = options.linearPan;
    std::vector<ALCint> attributes = {
        ALC_MONO_SOURCES, SOURCES / 2, ALC_STEREO_SOURCES, SOURCES / 2, ALC_MAX_AUXILIARY_SENDS, 1};
    if (options.loopback) {
        auto open =
            reinterpret_cast<LPALCLOOPBACKOPENDEVICESOFT>(alcGetProcAddress(nullptr, "alcLoopbackOpenDeviceSOFT"));
        audio->render = reinterpret_cast<LPALCRENDERSAMPLESSOFT>(alcGetProcAddress(nullptr, "alcRenderSamplesSOFT"));
        audio->device = open && audio->render ? open(nullptr) : nullptr;
        attributes.insert(attributes.end(), {ALC_FORMAT_CHANNELS_SOFT, ALC_STEREO_SOFT, ALC_FORMAT_TYPE_SOFT,
                                             ALC_SHORT_SOFT, ALC_FREQUENCY, ALCint(MIX_RATE), ALC_HRTF_SOFT, ALC_FALSE,
                                             ALC_OUTPUT_LIMITER_SOFT, ALC_FALSE});
    } else {
        if (const int file = std::exchange(s_settings, -1); file >= 0) {
            constexpr u32 patienceMs = 10'000;
            const u32 askedMs = HostClockMs();
            const u32 loudspeakers = CountLoudspeakers();
            // When the sound server hangs, OpenAL would wait for it twice more, and there would be no sound either.
            if (!loudspeakers && HostClockMs() - askedMs > patienceMs)
                return nullptr;
            WriteSettings(file, loudspeakers);
        }
        audio->device = alcOpenDevice(nullptr);
    }
    attributes.push_back(0);
    if (!audio->device)
        return nullptr;
    audio->context = alcCreateContext(audio->device, attributes.data());
    if (!audio->context) {
        alcCloseDevice(audio->device);
        return nullptr;
    }

    UseContext use(audio->context);
    alDistanceModel(AL_INVERSE_DISTANCE_CLAMPED);
    alDopplerFactor(0);
    if (alcIsExtensionPresent(audio->device, "ALC_EXT_EFX")) {
        alListenerf(AL_METERS_PER_UNIT, METRES_PER_UNIT);
        alGetError();
        alGenFilters(1, &audio->filter);
        alFilteri(audio->filter, AL_FILTER_TYPE, AL_FILTER_LOWPASS);
        alGenEffects(1, &audio->effect);
        alEffecti(audio->effect, AL_EFFECT_TYPE, AL_EFFECT_EAXREVERB);
        alGenAuxiliaryEffectSlots(1, &audio->slot);
        if (alGetError() == AL_NO_ERROR)
            info.effects = 3;
        else
            audio->filter = audio->effect = audio->slot = 0;
    }
    auto name = [](char (&out)[48], const char* text) { std::snprintf(out, sizeof(out), "%s", text ? text : ""); };
    name(info.name, alcGetString(audio->device, options.loopback ? ALC_DEVICE_SPECIFIER : ALC_ALL_DEVICES_SPECIFIER));
    name(info.vendor, alGetString(AL_VENDOR));
    info.voices2d = info.voices3d = 256;
    info.devices = 1;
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
            audio->stop = true;
        }
        audio->wake.notify_all();
        audio->thread.join();
    }
    {
        UseContext use(audio->context);
        // What is still held keeps its memory, but plays no more.
        for (HostSound* sound : audio->sounds)
            sound->wish.play = false;
        audio->Feed();
        for (HostSound* sound : audio->sounds) {
            if (sound->data->buffer)
                alDeleteBuffers(1, &sound->data->buffer);
            sound->data->buffer = 0;
            sound->audio = nullptr;
        }
        if (audio->slot) {
            alDeleteAuxiliaryEffectSlots(1, &audio->slot);
            alDeleteEffects(1, &audio->effect);
            alDeleteFilters(1, &audio->filter);
        }
    }
    alcDestroyContext(audio->context);
    alcCloseDevice(audio->device);
    delete audio;
}

bool HostAudioFailed(HostAudio* audio) {
    return audio->failed || HostAudioIsGone;
}

// In a thread of its own, which nobody waits for: a sound server that hangs takes half a minute to be given up.
bool HostAudioIsAvailable() {
    enum { Unknown, Asked, Back };
    static std::atomic<u32> s_answer = Unknown;
    // The libraries would abort when they are taken down while the thread is still in them.
    [[maybe_unused]] static const int s_atEnd = on_exit(
        [](int code, void*) {
            if (s_answer == Asked)
                _exit(code);
        },
        nullptr);
    const u32 answer = s_answer;
    if (answer == Asked || HostAudioIsGone)
        return false;
    s_answer = answer == Back ? Unknown : Asked;
    if (answer == Unknown)
        std::thread([] {
            ALCdevice* device = alcOpenDevice(nullptr);
            if (device)
                alcCloseDevice(device);
            s_answer = device ? Back : Unknown;
        }).detach();
    return answer == Back;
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
    if (std::memcmp(&audio->committed.reverb, &audio->nextScene.reverb, sizeof(HostReverb)) != 0)
        audio->newReverb = true;
    audio->committed = audio->nextScene;
    audio->newListener = true;
    for (HostSound* sound : audio->sounds) {
        sound->wish.space = sound->nextSpace;
        sound->wish.environment = sound->nextEnvironment;
    }
}

void HostAudioRender(HostAudio* audio, s16* stereo, u32 frames) {
    constexpr u32 mostAtOnce = 441;
    UseContext use(audio->context);
    while (frames) {
        u32 step = std::min(frames, mostAtOnce);
        audio->Feed();
        audio->render(audio->device, stereo, ALCsizei(step));
        stereo += step * 2;
        frames -= step;
    }
}

namespace {

HostSound* MakeVoice(HostAudio* audio, std::shared_ptr<Data> data, u32 flags) {
    auto sound = std::make_unique<HostSound>();
    sound->audio = audio;
    sound->data = std::move(data);
    sound->flags = flags;
    sound->wish.rate = sound->data->rate;
    std::lock_guard guard(audio->lock);
    audio->sounds.push_back(sound.get());
    return sound.release();
}

// Runs the change under the lock; nothing happens once the audio is closed.
template <typename Act>
void Change(HostSound* sound, bool hurry, Act act) {
    HostAudio* audio = sound->audio;
    if (!audio)
        return;
    {
        std::lock_guard guard(audio->lock);
        act(*audio);
        audio->hurry = audio->hurry || hurry;
    }
    if (hurry)
        audio->wake.notify_one();
}

}  // namespace

HostSound* HostSoundCreate(HostAudio* audio, u32 flags, u32 channels, u32 rate, u32 bytes, const void* data) {
    if (channels < 1 || channels > 2 || !rate)
        return nullptr;
    auto made = std::make_shared<Data>();
    made->channels = channels;
    made->rate = rate;
    made->bytes = bytes - bytes % (channels * 2);
    made->isFed = flags & (HostSoundRing | HostSoundPan);
    made->samples.resize(made->bytes / 2);
    if (data)
        std::memcpy(made->samples.data(), data, made->bytes);
    return MakeVoice(audio, std::move(made), flags);
}

HostSound* HostSoundVoice(HostSound* sound) {
    return sound->audio ? MakeVoice(sound->audio, sound->data, sound->flags) : nullptr;
}

u32 HostSoundAddRef(HostSound* sound) {
    u32 references = 0;
    if (!sound->audio)
        return ++sound->references;
    Change(sound, false, [&](HostAudio&) { references = ++sound->references; });
    return references;
}

u32 HostSoundRelease(HostSound* sound) {
    if (!sound->audio) {
        u32 left = --sound->references;
        if (!left)
            delete sound;
        return left;
    }
    u32 left = 0;
    Change(sound, true, [&](HostAudio& audio) {
        left = --sound->references;
        if (!left && std::exchange(sound->wish.play, false))
            --audio.playing;
    });
    return left;                          // the feeder deletes it
}

bool HostSoundLock(HostSound* sound, u32 offset, u32 bytes, void*& data1, u32& bytes1, void*& data2, u32& bytes2) {
    Data& data = *sound->data;
    if (!(sound->flags & HostSoundRing) || offset >= data.bytes || bytes > data.bytes)
        return false;
    u8* memory = reinterpret_cast<u8*>(data.samples.data());
    data1 = memory + offset;
    bytes1 = std::min(bytes, data.bytes - offset);
    bytes2 = bytes - bytes1;
    data2 = bytes2 ? memory : nullptr;
    return true;
}

// The lock lets the feeder see what was written.
void HostSoundUnlock(HostSound* sound) {
    Change(sound, false, [](HostAudio&) {});
}

void HostSoundPlay(HostSound* sound, bool loop) {
    Change(sound, true, [&](HostAudio& audio) {
        Wish& wish = sound->wish;
        if (!wish.play && audio.playing >= SOURCES)
            return;
        audio.playing += !wish.play;
        wish.play = true;
        wish.loop = loop;
        ++wish.start;
        wish.space = sound->nextSpace;
        wish.environment = sound->nextEnvironment;
        sound->position = 0;
    });
}

void HostSoundStopLooping(HostSound* sound) {
    Change(sound, true, [&](HostAudio&) { sound->wish.loop = false; });
}

bool HostSoundIsPlaying(HostSound* sound) {
    bool is = false;
    Change(sound, false, [&](HostAudio&) { is = sound->wish.play; });
    return is;
}

u32 HostSoundGetPosition(HostSound* sound) {
    u32 frames = 0;
    Change(sound, false, [&](HostAudio&) { frames = sound->position; });
    return frames % std::max(sound->Frames(), 1u) * sound->data->channels * 2;
}

void HostSoundSetVolume(HostSound* sound, s32 level) {
    Change(sound, false, [&](HostAudio&) { sound->wish.volume = std::clamp(level, SILENCE, 0); });
}

void HostSoundSetPan(HostSound* sound, f32 pan) {
    Change(sound, false, [&](HostAudio&) { sound->wish.pan = pan; });
}

void HostSoundSetRate(HostSound* sound, u32 rate) {
    Change(sound, false, [&](HostAudio&) { sound->wish.rate = std::max(rate, 1u); });
}

void HostSoundSetSpace(HostSound* sound, const f32 position[3], f32 minimum, f32 maximum) {
    Change(sound, false, [&](HostAudio&) {
        std::copy(position, position + 3, sound->nextSpace.position);
        sound->nextSpace.minimum = minimum;
        sound->nextSpace.maximum = maximum;
    });
}

void HostSoundSetEnvironment(HostSound* sound, s32 direct, s32 directHf, s32 room, s32 roomHf, s32 occlusion) {
    Change(sound, false,
           [&](HostAudio&) { sound->nextEnvironment = {true, direct, directHf, room, roomHf, occlusion}; });
}
