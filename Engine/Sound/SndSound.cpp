#include "Engine/Sound/SndSound.h"
#include "Base/rtl/Log.h"
#include "Engine/Sound/SndCache.h"
#include "Engine/Sound/SndFilter.h"
#include "Engine/Sound/SndScript.h"

#include <optional>

// One playing file. It waits for its data, plays, and is over; a loop in space can be too far away to be heard and
// comes back later; a script lives as long as it wants something.
class CSoundImp {
public:
    enum class State { Waiting, Playing, Far, Script, Over };

    bool IsOver() const { return state == State::Over; }
    bool IsHeard() const { return state == State::Waiting || state == State::Playing; }
    bool IsLoopInSpace() const { return record.flags & SND_SPACE && record.flags & SND_LOOP; }

    // Which sounds make room for others when there are too many.
    u32 Class() const {
        const u32 channel = record.flags & SND_CHANNEL_MASK;
        if (record.flags & SND_LOOP)
            return 6;
        if (channel >= SND_UI)
            return channel == SND_DIALOG ? 5 : channel == SND_MUSIC ? 4 : 3;
        return record.flags & SND_CLASS2 ? 2 : channel == SND_EFFECT ? 1 : 0;
    }

    State                       state = State::Waiting;
    SndPlayRecord               record;
    CSoundHandle*               handle = nullptr;
    bool                        isAbandoned = false;    // its handle was closed while it waited
    u32                         scriptDepth = 0;        // how many scripts led to it
    SndCachePtr                 entry;
    CSndCategory*               category = nullptr;
    bool                        hasPlace = false;       // in its category
    SndVoicePtr                 voice;
    SndDecodedPtr               stream;
    std::shared_ptr<CSndLoudness> speech;
    SndFormat                   format;
    std::unique_ptr<CSndScript> script;
    std::vector<std::pair<u32, u32>> variables;         // of the script, set before its file was there
    u32                         scriptDue = 0;
    u32                         startMs = 0, stepMs = 0;
    s32                         gain = 0;
    f32                         loudness = 0;
    f32                         distanceSquared = 0;
    SndOcclusion                occlusion;
    SndVoiceEnvironment         environment;
};

class CSoundHandle final : public CRefObject {
public:
    ~CSoundHandle() override;
    CSoundImp* sound = nullptr;
};

namespace {

using State = CSoundImp::State;

constexpr u32 HANDLE_KEY = HandleKey("asnd");
constexpr u32 MOST_HEARD = 256;
constexpr u32 DEEPEST_SCRIPT = 8;
constexpr u32 envelopes = SND_VOLUME_ENVELOPE | SND_PITCH_ENVELOPE | SND_PAN_ENVELOPE;

// Those that are over stay until the next frame begins: any step may end any sound.
std::vector<std::unique_ptr<CSoundImp>> s_sounds;
u32 s_scriptDepth = 0;                  // of the script that runs

CSoundImp* Get(HSound handle) {
    const CSoundHandle* object = HandleGet(handle, HANDLE_KEY);
    return object ? object->sound : nullptr;
}

void Silence(CSoundImp& sound) {
    if (std::exchange(sound.hasPlace, false)) {
        ASSERT(sound.category->count > 0);
        --sound.category->count;
    }
    sound.voice.reset();
    sound.stream.reset();
}

void End(CSoundImp& sound) {
    if (sound.IsOver())
        return;
    sound.state = State::Over;
    if (sound.handle)
        std::exchange(sound.handle, nullptr)->sound = nullptr;
    Silence(sound);
    sound.entry.reset();
    if (sound.script)
        sound.script->End();            // may end others, and may be running: it goes with the sound
}

// Those that come while it runs are left for the next frame.
template <typename Visit>
void ForEach(Visit visit) {
    for (size_t i = 0, count = s_sounds.size(); i < count && i < s_sounds.size(); ++i) {
        if (!s_sounds[i]->IsOver())
            visit(*s_sounds[i]);
    }
}

void SetGain(CSoundImp& sound) {
    const s32 gain = SndGetGain(sound.record, *sound.category);
    if (std::exchange(sound.gain, gain) != gain && sound.voice)
        sound.voice->SetVolume(gain);
}

bool IsInRange(CSoundImp& sound) {
    const Vec3 way = sound.record.position - SndGetListener();
    sound.distanceSquared = way.x * way.x + way.y * way.y + way.z * way.z;
    const SndDistanceModel& model = SndGetDistanceModel();
    const f32 most = (sound.record.flags & SND_RANGE ? sound.record.range : model.range) * model.maximumFactor;
    return sound.distanceSquared < most * most;
}

bool MakeRoom(const CSoundImp& sound) {
    u32 heard = 0;
    CSoundImp* lowest = nullptr;
    ForEach([&](CSoundImp& other) {
        if (!other.IsHeard())
            return;
        ++heard;
        if (!lowest || other.Class() < lowest->Class())
            lowest = &other;
    });
    if (heard < MOST_HEARD)
        return true;
    if (lowest->Class() >= sound.Class())
        return false;
    End(*lowest);
    return true;
}

void PlayVoice(CSoundImp& sound) {
    SetGain(sound);
    if (sound.record.flags & SND_SPACE) {
        sound.environment = SndOcclude(sound.occlusion, sound.record.position, *sound.category);
        sound.voice->SetEnvironment(sound.environment);
        SndCommitSoon();
    }
    SndPlayRecord record = sound.record;
    if (sound.stream)
        record.flags |= SND_STREAMED;
    sound.voice->Play(record, sound.gain, sound.format);
    sound.state = State::Playing;
}

// A long file is decoded for each of its sounds. False while there is nothing yet; without a voice there never will be.
bool TakeVoice(CSoundImp& sound) {
    if (sound.entry->GetState() != CSndCacheImp::State::Streaming) {
        sound.voice = sound.entry->MakeVoice();
        sound.speech = sound.entry->Loudness();
        sound.format = sound.entry->Format();
        return true;
    }
    if (!sound.stream) {
        sound.speech = sound.record.flags & SND_LOUDNESS ? std::make_shared<CSndLoudness>() : nullptr;
        sound.stream = SndDecodeStart(sound.entry->Data(), sound.record.flags | SND_STREAMED, sound.speech);
    }
    if (!sound.stream->isDone)
        return false;
    sound.voice = sound.stream->voice;
    if (!sound.voice)
        SndReportFault(sound.entry->Name());
    sound.format = sound.stream->format;
    return true;
}

bool DropSpaceInStereo(CSoundImp& sound) {
    if (!(sound.record.flags & (SND_SPACE | SND_MOVES)) || sound.format.channels <= 1)
        return false;
    LogPrintf(LOG_ERROR, "CSoundImp: 3d sound not mono (%s)", FileNameForLog(sound.entry->Name().c_str()));
    sound.record.flags &= ~(SND_SPACE | SND_MOVES);
    return true;
}

void Start(CSoundImp& sound) {
    sound.startMs = sound.stepMs = SndGetNow();
    const bool isStream = sound.entry->GetState() == CSndCacheImp::State::Streaming;
    sound.format = sound.entry->Format();
    DropSpaceInStereo(sound);
    if (sound.IsLoopInSpace()) {
        sound.state = State::Far;       // until the listener's surroundings are looked at
        SndCommitSoon();
        return;
    }
    if (sound.record.flags & SND_SPACE && !isStream && !IsInRange(sound))
        return End(sound);
    if (!TakeVoice(sound))
        return;
    if (isStream)
        DropSpaceInStereo(sound);
    if (!sound.voice || sound.category->count >= sound.category->allowed || !MakeRoom(sound))
        return End(sound);
    ++sound.category->count;
    sound.hasPlace = true;
    PlayVoice(sound);
}

void StartScript(CSoundImp& sound) {
    if (sound.isAbandoned || sound.scriptDepth >= DEEPEST_SCRIPT)
        return End(sound);
    sound.state = State::Script;
    sound.script = std::make_unique<CSndScript>(sound.entry->Script(), sound.record);
    for (const auto& [key, value] : std::exchange(sound.variables, {}))
        sound.script->SetVariable(key, value);
    sound.scriptDue = SndGetNow();
}

void Advance(CSoundImp& sound) {
    if (sound.state != State::Waiting)
        return;
    switch (sound.entry->Advance()) {
    case CSndCacheImp::State::Loading:
    case CSndCacheImp::State::Decoding: return;
    case CSndCacheImp::State::Script: return StartScript(sound);
    case CSndCacheImp::State::Missing:
        if (sound.record.flags & SND_LOOP)
            return;                     // it will still be wanted when its file comes
        return End(sound);
    case CSndCacheImp::State::Gone: return End(sound);
    case CSndCacheImp::State::Ready:
    case CSndCacheImp::State::Streaming: return Start(sound);
    }
}

bool HasEnded(const CSoundImp& sound) {
    if (sound.state != State::Playing || sound.record.flags & SND_LOOP)
        return false;
    if (sound.record.flags & SND_TIMED)
        return SndGetNow() - sound.startMs >= sound.record.duration;
    return !sound.voice->IsPlaying();
}

void RunScript(CSoundImp& sound) {
    if (sound.state != State::Script || TimeBefore(SndGetNow(), sound.scriptDue))
        return;
    s_scriptDepth = sound.scriptDepth + 1;
    const u32 delay = sound.script->Run();
    s_scriptDepth = 0;
    if (!delay)
        End(sound);
    else
        sound.scriptDue = SndGetNow() + delay;
}

void SetFar(CSoundImp& sound) {
    sound.voice.reset();
    sound.stream.reset();
    sound.state = State::Far;
}

void SetNear(CSoundImp& sound) {
    if (sound.state == State::Playing)
        return;
    if (!TakeVoice(sound))
        return SndCommitSoon();
    if (!sound.voice)
        return End(sound);
    DropSpaceInStereo(sound);
    PlayVoice(sound);
}

void StepEnvelopes(CSoundImp& sound) {
    SndPlayRecord& record = sound.record;
    if (!(record.flags & envelopes) || SndGetNow() - sound.stepMs < SndGetQuality().stepMs)
        return;
    sound.stepMs = SndGetNow();
    const u32 passed = SndGetNow() - sound.startMs;
    auto step = [&](u32 flag, const auto& envelope, auto apply) {
        if (!(record.flags & flag))
            return;
        apply(envelope.At(passed));
        if (envelope.IsOver(passed))
            record.flags &= ~flag;
    };
    step(SND_VOLUME_ENVELOPE, record.volumeEnvelope, [&](s32 level) {
        record.baseVolume = level;
        SetGain(sound);
    });
    // In the record, too: a loop that the listener comes back to goes on from there.
    step(SND_PITCH_ENVELOPE, record.pitchEnvelope, [&](f32 pitch) {
        record.pitch = pitch;
        sound.voice->SetRate(u32(pitch * f32(sound.format.rate)));
    });
    step(SND_PAN_ENVELOPE, record.panEnvelope, [&](f32 pan) {
        record.pan = pan;
        sound.voice->SetPan(pan);
    });
}

void Step(CSoundImp& sound) {
    if (sound.state != State::Playing)
        return;
    StepEnvelopes(sound);
    if (sound.record.flags & SND_LOUDNESS && sound.speech)
        sound.loudness = sound.speech->At(SndGetNow() - sound.startMs);
    if (sound.record.flags & SND_SPACE) {
        const SndVoiceEnvironment now = SndOcclude(sound.occlusion, sound.record.position, *sound.category);
        if (std::exchange(sound.environment, now) != now)
            sound.voice->SetEnvironment(now);
    }
}

// What the record says of itself, with everything in it that doesn't fit together put right.
void Prepare(CSoundImp& sound, const SndPlayRecord& from) {
    SndPlayRecord& record = sound.record = from;
    if (record.range <= 0)
        record.flags &= ~SND_RANGE;
    if (record.flags & SND_PAN)
        record.flags &= ~SND_SPACE;
    if (!(record.flags & SND_BASE_VOLUME))
        record.baseVolume = 0;
    if (record.flags & SND_VOLUME_ENVELOPE)
        record.baseVolume = record.volumeEnvelope.At(0);
    if (record.flags & SND_PITCH_ENVELOPE)
        record.pitch = record.pitchEnvelope.At(0);
    if (record.flags & SND_PAN_ENVELOPE)
        record.pan = record.panEnvelope.At(0);
    sound.category = &SndCategoryFind(record.category);
    if (!(record.flags & SND_CHANNEL_MASK))
        record.flags |= sound.category->soundType;
    ASSERT((record.flags & SND_CHANNEL_MASK) < SndChannelCount);
}

}  // namespace

CSoundHandle::~CSoundHandle() {
    if (!sound)
        return;
    CSoundImp& left = *std::exchange(sound, nullptr);
    left.handle = nullptr;
    left.isAbandoned = true;
    if (left.script || left.record.flags & SND_LOOP)
        End(left);
}

HSound SndPlay(const char16_t* name, u32 flags) {
    constexpr u32 needsRecord = 0xF0001F80;
    ASSERT(!(flags & needsRecord));
    SndPlayRecord record;
    record.flags = flags;
    return SndPlayEx(name, record);
}

HSound SndPlayAt(const char16_t* name, u32 flags, const Vec3& position, f32 range) {
    constexpr u32 needsRecord = 0xF0000380;
    ASSERT(!(flags & needsRecord));
    SndPlayRecord record;
    record.flags = flags | SND_SPACE | SND_RANGE;
    record.position = position;
    record.range = range;
    return SndPlayEx(name, record);
}

HSound SndPlayEx(const char16_t* name, const SndPlayRecord& record) {
    ASSERT(!(record.flags & SND_NO_HANDLE && record.flags & SND_LOOP));
    CSoundHandle* handle = record.flags & SND_NO_HANDLE ? nullptr : new CSoundHandle;
    const HSound result = handle ? HandleCreate(handle, "HSound", HANDLE_KEY) : nullptr;
    if (SndIsOff() || !name || !*name || !SndIsFinite(record.position) || !std::isfinite(record.range))
        return result;

    auto sound = std::make_unique<CSoundImp>();
    Prepare(*sound, record);
    sound->entry = SndCacheFind(name, sound->record.flags);
    if (record.flags & SND_ONCE) {
        bool isThere = false;
        ForEach([&](const CSoundImp& other) { isThere |= other.entry == sound->entry; });
        if (isThere)
            return result;
    }
    if (handle) {
        sound->handle = handle;
        handle->sound = sound.get();
    } else {
        sound->record.flags |= SND_UNOWNED;
    }
    sound->scriptDepth = s_scriptDepth;
    s_sounds.push_back(std::move(sound));
    Advance(*s_sounds.back());
    return result;
}

bool SndIsPlaying(HSound sound) { return Get(sound) != nullptr; }

bool SndSetPosition(HSound handle, const Vec3& position) {
    CSoundImp* sound = Get(handle);
    if (!sound)
        return false;
    const Vec3 way = position - sound->record.position;
    if (!(sound->record.flags & SND_MOVES) || !SndIsFinite(position) ||
        way.x * way.x + way.y * way.y + way.z * way.z < SndGetQuality().moveSquared)
        return true;
    sound->record.position = position;
    SndCommitSoon();
    if (sound->voice)
        sound->voice->SetPosition(sound->record);
    if (sound->script)
        sound->script->Move(position);
    return true;
}

void SndSetVolume(HSound handle, f32 volume) {
    CSoundImp* sound = Get(handle);
    if (!sound)
        return;
    sound->record.ownVolume = SndLinearToMb(volume);
    SetGain(*sound);
    if (sound->script)
        sound->script->SetVolume(volume);
}

static void Stop(CSoundImp& sound, u32 fadeMs) {
    if (sound.script)
        sound.script->Stop(fadeMs);
    if (fadeMs && sound.voice && sound.state == State::Playing)
        SndFadeStart(sound.voice, sound.stream ? std::min(fadeMs, SndLongestStreamFade) : fadeMs, sound.gain);
    End(sound);
}

void SndStop(HSound handle, u32 fadeMs) {
    if (CSoundImp* sound = Get(handle))
        Stop(*sound, fadeMs);
}

void SndDetach(HSound handle) {
    CSoundImp* sound = Get(handle);
    if (!sound)
        return;
    std::exchange(sound->handle, nullptr)->sound = nullptr;
    sound->record.flags |= SND_UNOWNED;
    if (sound->script)
        sound->script->Disown();
}

f32 SndGetLoudness(HSound handle) {
    const CSoundImp* sound = Get(handle);
    return !sound ? 0 : sound->script ? sound->script->GetLoudness() : sound->loudness;
}

void SndSetScriptVariable(HSound handle, u32 key, u32 value) {
    CSoundImp* sound = Get(handle);
    if (sound && sound->script)
        sound->script->SetVariable(key, value);
    else if (sound && sound->state == State::Waiting)
        sound->variables.emplace_back(key, value);
}

void SndSoundsAdvance() {
    std::erase_if(s_sounds, [](const auto& sound) { return sound->IsOver(); });
    ForEach([](CSoundImp& sound) {
        if (HasEnded(sound))
            End(sound);
        else
            Advance(sound);
    });
    ForEach(RunScript);
}

void SndSoundsListen() {
    std::vector<SndEnvironmentShare> echoes;
    std::vector<CSoundImp*> loops;
    constexpr size_t mostEchoes = 4;
    ForEach([&](CSoundImp& sound) {
        const std::optional<u32> preset = sound.script ? sound.script->Preset() : std::nullopt;
        if (preset && *preset < SndEnvironmentCount() && echoes.size() < mostEchoes)
            echoes.push_back({*preset, SndMbToLinear(sound.record.ownVolume)});
        if (!sound.IsLoopInSpace() || (sound.state != State::Playing && sound.state != State::Far))
            return;
        if (IsInRange(sound))
            loops.push_back(&sound);
        else
            SetFar(sound);
    });
    SndEnvironmentBlend(echoes);

    // Of each category the nearest ones are heard.
    std::sort(loops.begin(), loops.end(), [](const CSoundImp* a, const CSoundImp* b) {
        return a->category != b->category ? std::less<>()(a->category, b->category)
                                          : a->distanceSquared < b->distanceSquared;
    });
    const CSndCategory* category = nullptr;
    s32 rank = 0;
    for (CSoundImp* sound : loops) {
        rank = std::exchange(category, sound->category) == sound->category ? rank + 1 : 0;
        if (rank < sound->category->allowed)
            SetNear(*sound);
        else
            SetFar(*sound);
    }
}

void SndSoundsStep() { ForEach(Step); }
void SndSoundsSetGain() { ForEach(SetGain); }

void SndSoundsStop(u32 fadeMs) {
    ForEach([&](CSoundImp& sound) { Stop(sound, fadeMs); });
}

void SndSoundsRestart() {
    ForEach([](CSoundImp& sound) {
        if (sound.script) {
            sound.script->Restart();
            sound.scriptDue = SndGetNow();
        } else if (sound.record.flags & SND_LOOP && !sound.scriptDepth) {
            Silence(sound);
            sound.state = State::Waiting;
            sound.entry = SndCacheFind(sound.entry->Name().c_str(), sound.record.flags);
        } else {
            End(sound);
        }
    });
}

void SndSoundsClear() {
    ForEach(End);
    std::erase_if(s_sounds, [](const auto& sound) { return sound->IsOver(); });
}

SndSoundCounts SndSoundsCount() {
    SndSoundCounts counts;
    ForEach([&](const CSoundImp& sound) {
        counts.heard += sound.IsHeard() && !sound.stream;
        counts.waiting += sound.state == State::Waiting;
        counts.streams += sound.stream != nullptr;
        counts.scripts += sound.script != nullptr;
        if (sound.stream && sound.stream->isDone)
            counts.streamBytes += sound.stream->bytes;
    });
    return counts;
}
