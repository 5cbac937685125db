#include "Engine/Sound/SndSound.h"
#include "Base/rtl/Log.h"
#include "Engine/Sound/SndCache.h"
#include "Engine/Sound/SndFilter.h"
#include "Engine/Sound/SndScript.h"

#include <optional>

// A sound, which plays one file. It waits until the file is loaded, then plays to its end. Loops with a position are
// suspended while they are too far away. If the file is a script, the sound lasts as long as the script.
class CSoundImp {
public:
    enum class State { Waiting, Playing, Suspended, Script, Over };

    bool IsOver() const { return state == State::Over; }
    bool IsAudible() const { return state == State::Waiting || state == State::Playing; }
    bool IsLoopInSpace() const { return record.flags & SND_SPACE && record.flags & SND_LOOP; }

    // If too many sounds are audible, those with the lowest priority are ended first.
    u32 Priority() const {
        const u32 channel = record.flags & SND_CHANNEL_MASK;
        if (record.flags & SND_LOOP)
            return 6;
        if (channel == SND_DIALOG)
            return 5;
        if (channel == SND_MUSIC)
            return 4;
        if (channel == SND_UI)
            return 3;
        if (record.flags & SND_HAS_PRIORITY)        // over other effects
            return 2;
        return channel == SND_EFFECT ? 1 : 0;
    }

    State                       state = State::Waiting;
    SndPlayRecord               record;
    CSoundHandle*               handle = nullptr;
    bool                        isHandleClosed = false; // before the file was loaded
    u32                         scriptDepth = 0;        // the number of scripts that led to this sound
    SndCachePtr                 entry;
    CSndCategory*               category = nullptr;
    bool                        isCounted = false;      // as a voice of its category
    SndVoicePtr                 voice;
    SndDecodedPtr               stream;
    std::shared_ptr<CSndLoudness> speech;
    SndFormat                   format;
    std::unique_ptr<CSndScript> script;
    std::vector<std::pair<u32, u32>> variables;         // of the script, set before the file was loaded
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
constexpr u32 MAX_AUDIBLE_SOUNDS = 256;
constexpr u32 MAX_SCRIPT_DEPTH = 8;
constexpr u32 ENVELOPE_FLAGS = SND_VOLUME_ENVELOPE | SND_PITCH_ENVELOPE | SND_PAN_ENVELOPE;

// Sounds that are over are removed at the beginning of the next frame, because any step of a frame can end any sound.
std::vector<std::unique_ptr<CSoundImp>> s_sounds;
u32 s_scriptDepth = 0;                  // of the sounds that the running script starts

CSoundImp* Get(HSound handle) {
    const CSoundHandle* object = HandleGet(handle, HANDLE_KEY);
    return object ? object->sound : nullptr;
}

void ReleaseVoice(CSoundImp& sound) {
    if (sound.isCounted) {
        ASSERT(sound.category->voiceCount > 0);
        --sound.category->voiceCount;
        sound.isCounted = false;
    }
    sound.voice.reset();
    sound.stream.reset();
}

void End(CSoundImp& sound) {
    if (sound.IsOver())
        return;
    sound.state = State::Over;
    if (sound.handle)
        sound.handle->sound = nullptr;
    sound.handle = nullptr;
    ReleaseVoice(sound);
    sound.entry.reset();
    // This can end other sounds. The script may be running, so it is only destroyed together with the sound.
    if (sound.script)
        sound.script->End();
}

// Calls visit(sound) for each sound that isn't over. Sounds that are added by these calls have to wait for the next
// frame.
template <typename Visit>
void ForEach(Visit visit) {
    for (size_t i = 0, count = s_sounds.size(); i < count && i < s_sounds.size(); ++i) {
        if (!s_sounds[i]->IsOver())
            visit(*s_sounds[i]);
    }
}

void UpdateGain(CSoundImp& sound) {
    const s32 gain = SndGetGain(sound.record, *sound.category);
    if (gain == sound.gain)
        return;
    sound.gain = gain;
    if (sound.voice)
        sound.voice->SetVolume(gain);
}

// Also updates the sound's distance.
bool IsInRange(CSoundImp& sound) {
    const Vec3 offset = sound.record.position - SndGetListener();
    sound.distanceSquared = offset.x * offset.x + offset.y * offset.y + offset.z * offset.z;
    const SndDistanceModel& model = SndGetDistanceModel();
    const f32 maxDistance = (sound.record.flags & SND_RANGE ? sound.record.range : model.range) * model.maximumFactor;
    return sound.distanceSquared < maxDistance * maxDistance;
}

// If too many sounds are audible, ends one that is less important than this sound. Returns false if there is none.
bool MakeRoomFor(const CSoundImp& sound) {
    u32 audibleCount = 0;
    CSoundImp* lowest = nullptr;
    ForEach([&](CSoundImp& other) {
        if (!other.IsAudible())
            return;
        ++audibleCount;
        if (!lowest || other.Priority() < lowest->Priority())
            lowest = &other;
    });
    if (audibleCount < MAX_AUDIBLE_SOUNDS)
        return true;
    if (lowest->Priority() >= sound.Priority())
        return false;
    End(*lowest);
    return true;
}

void PlayVoice(CSoundImp& sound) {
    UpdateGain(sound);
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

// Waiting: the voice isn't available yet, so try again in a later frame. Failed: the file can't be played.
enum class VoiceResult { Waiting, Failed, Created };

// Gives a voice to a sound with a long file. Such files are decoded while they play, separately for each sound that
// uses them. The voice is available as soon as enough has been decoded to start playing.
VoiceResult CreateStreamVoice(CSoundImp& sound) {
    if (!sound.stream) {
        sound.speech = sound.record.flags & SND_LOUDNESS ? std::make_shared<CSndLoudness>() : nullptr;
        sound.stream = SndDecodeStart(sound.entry->Data(), sound.record.flags | SND_STREAMED, sound.speech);
    }
    if (!sound.stream->isDone)
        return VoiceResult::Waiting;
    sound.voice = sound.stream->voice;
    if (!sound.voice)
        SndReportFault(sound.entry->Name());
    sound.format = sound.stream->format;
    return sound.voice ? VoiceResult::Created : VoiceResult::Failed;
}

VoiceResult CreateVoice(CSoundImp& sound) {
    if (sound.entry->GetState() == CSndCacheImp::State::Streaming)
        return CreateStreamVoice(sound);
    sound.voice = sound.entry->MakeVoice();
    sound.speech = sound.entry->Loudness();
    sound.format = sound.entry->Format();
    return sound.voice ? VoiceResult::Created : VoiceResult::Failed;
}

void RemovePositionIfStereo(CSoundImp& sound) {
    if (!(sound.record.flags & (SND_SPACE | SND_MOVES)) || sound.format.channels <= 1)
        return;
    LogPrintf(LOG_ERROR, "CSoundImp: 3d sound not mono (%s)", FileNameForLog(sound.entry->Name().c_str()));
    sound.record.flags &= ~(SND_SPACE | SND_MOVES);
}

// Plays a sound that has just got its voice, or ends it if there are too many others.
void OnVoiceCreated(CSoundImp& sound) {
    const bool isCategoryFull = sound.category->voiceCount >= sound.category->maxVoices;
    if (isCategoryFull || !MakeRoomFor(sound))
        return End(sound);
    ++sound.category->voiceCount;
    sound.isCounted = true;
    PlayVoice(sound);
}

// Starts a sound whose file is loaded, or ends it if it can't be played or heard. Called in each frame until the sound
// has a voice.
void Start(CSoundImp& sound) {
    sound.startMs = sound.stepMs = SndGetNow();     // the last call counts, because the voice starts then
    sound.format = sound.entry->Format();
    RemovePositionIfStereo(sound);
    if (sound.IsLoopInSpace()) {
        sound.state = State::Suspended; // SndSoundsOnListenerMoved resumes it if it is near
        SndCommitSoon();
        return;
    }
    // Streams are long, so the listener may still come near while they play.
    const bool isStream = sound.entry->GetState() == CSndCacheImp::State::Streaming;
    if (sound.record.flags & SND_SPACE && !isStream && !IsInRange(sound))
        return End(sound);
    const VoiceResult result = CreateVoice(sound);
    if (result == VoiceResult::Waiting)
        return;
    if (isStream)
        RemovePositionIfStereo(sound);  // again, because the format of a stream isn't available earlier
    if (result == VoiceResult::Failed)
        return End(sound);
    OnVoiceCreated(sound);
}

void StartScript(CSoundImp& sound) {
    if (sound.isHandleClosed || sound.scriptDepth >= MAX_SCRIPT_DEPTH)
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
            return;                     // the loop starts when its file has been downloaded
        return End(sound);
    case CSndCacheImp::State::Failed: return End(sound);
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
    s_scriptDepth = sound.scriptDepth + 1;          // for the sounds that the script starts now
    const u32 delay = sound.script->Run();
    s_scriptDepth = 0;
    if (!delay)
        End(sound);
    else
        sound.scriptDue = SndGetNow() + delay;
}

void Suspend(CSoundImp& sound) {
    sound.voice.reset();
    sound.stream.reset();
    sound.state = State::Suspended;
}

void Resume(CSoundImp& sound) {
    if (sound.state == State::Playing)
        return;
    const VoiceResult result = CreateVoice(sound);
    if (result == VoiceResult::Waiting)
        return SndCommitSoon();
    if (result == VoiceResult::Failed)
        return End(sound);
    RemovePositionIfStereo(sound);
    PlayVoice(sound);
}

// Changes the volume, pitch and pan of a sound that has envelopes. Also changes the record, so that a suspended loop
// resumes with the same pitch and pan.
void StepEnvelopes(CSoundImp& sound) {
    SndPlayRecord& record = sound.record;
    if (!(record.flags & ENVELOPE_FLAGS) || SndGetNow() - sound.stepMs < SndGetQuality().stepMs)
        return;
    sound.stepMs = SndGetNow();
    const u32 passed = SndGetNow() - sound.startMs;
    if (record.flags & SND_VOLUME_ENVELOPE) {
        record.baseVolume = record.volumeEnvelope.ValueAt(passed);
        UpdateGain(sound);
    }
    if (record.flags & SND_PITCH_ENVELOPE) {
        record.pitch = record.pitchEnvelope.ValueAt(passed);
        sound.voice->SetRate(u32(record.pitch * f32(sound.format.rate)));
    }
    if (record.flags & SND_PAN_ENVELOPE) {
        record.pan = record.panEnvelope.ValueAt(passed);
        sound.voice->SetPan(record.pan);
    }
    // Stop applying envelopes that have ended.
    if (record.volumeEnvelope.IsOver(passed))
        record.flags &= ~SND_VOLUME_ENVELOPE;
    if (record.pitchEnvelope.IsOver(passed))
        record.flags &= ~SND_PITCH_ENVELOPE;
    if (record.panEnvelope.IsOver(passed))
        record.flags &= ~SND_PAN_ENVELOPE;
}

void Step(CSoundImp& sound) {
    if (sound.state != State::Playing)
        return;
    StepEnvelopes(sound);
    if (sound.record.flags & SND_LOUDNESS && sound.speech)
        sound.loudness = sound.speech->LevelAt(SndGetNow() - sound.startMs);
    if (sound.record.flags & SND_SPACE) {
        const SndVoiceEnvironment environment = SndOcclude(sound.occlusion, sound.record.position, *sound.category);
        if (environment != sound.environment) {
            sound.environment = environment;
            sound.voice->SetEnvironment(environment);
        }
    }
}

// Copies the record to the sound, corrects settings that contradict each other, and sets the initial values.
void InitFromRecord(CSoundImp& sound, const SndPlayRecord& source) {
    sound.record = source;
    SndPlayRecord& record = sound.record;
    if (record.range <= 0)
        record.flags &= ~SND_RANGE;
    if (record.flags & SND_PAN)         // the position would also determine the pan
        record.flags &= ~SND_SPACE;

    if (!(record.flags & SND_BASE_VOLUME))
        record.baseVolume = 0;
    if (record.flags & SND_VOLUME_ENVELOPE)
        record.baseVolume = record.volumeEnvelope.ValueAt(0);
    if (record.flags & SND_PITCH_ENVELOPE)
        record.pitch = record.pitchEnvelope.ValueAt(0);
    if (record.flags & SND_PAN_ENVELOPE)
        record.pan = record.panEnvelope.ValueAt(0);

    sound.category = &SndGetCategory(record.category);
    if (!(record.flags & SND_CHANNEL_MASK))
        record.flags |= sound.category->soundType;
    ASSERT((record.flags & SND_CHANNEL_MASK) < SndChannelCount);
}

bool IsFilePlaying(const SndCachePtr& entry) {
    bool isPlaying = false;
    ForEach([&](const CSoundImp& sound) { isPlaying |= sound.entry == entry; });
    return isPlaying;
}

}  // namespace

CSoundHandle::~CSoundHandle() {
    if (!sound)
        return;
    sound->handle = nullptr;
    sound->isHandleClosed = true;
    if (sound->script || sound->record.flags & SND_LOOP)
        End(*sound);
}

HSound SndPlay(const char16_t* name, u32 flags) {
    constexpr u32 recordFlags = 0xF0001F80;    // only allowed in a record
    ASSERT(!(flags & recordFlags));
    SndPlayRecord record;
    record.flags = flags;
    return SndPlayEx(name, record);
}

HSound SndPlayAt(const char16_t* name, u32 flags, const Vec3& position, f32 range) {
    constexpr u32 recordFlags = 0xF0000380;    // only allowed in a record
    ASSERT(!(flags & recordFlags));
    SndPlayRecord record;
    record.flags = flags | SND_SPACE | SND_RANGE;
    record.position = position;
    record.range = range;
    return SndPlayEx(name, record);
}

// Returns a handle even if nothing is played, unless the caller doesn't want one.
HSound SndPlayEx(const char16_t* name, const SndPlayRecord& record) {
    ASSERT(!(record.flags & SND_NO_HANDLE && record.flags & SND_LOOP));
    CSoundHandle* handle = record.flags & SND_NO_HANDLE ? nullptr : new CSoundHandle;
    const HSound result = handle ? HandleCreate(handle, "HSound", HANDLE_KEY) : nullptr;
    if (SndIsOff() || !name || !*name)
        return result;
    if (!SndIsFinite(record.position) || !std::isfinite(record.range))
        return result;

    auto sound = std::make_unique<CSoundImp>();
    InitFromRecord(*sound, record);
    sound->entry = SndCacheFind(name, sound->record.flags);
    if (record.flags & SND_ONCE && IsFilePlaying(sound->entry))
        return result;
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

// Ignores small movements. Returns false if the sound has ended.
bool SndSetPosition(HSound handle, const Vec3& position) {
    CSoundImp* sound = Get(handle);
    if (!sound)
        return false;
    if (!(sound->record.flags & SND_MOVES) || !SndIsFinite(position))
        return true;
    const Vec3 movement = position - sound->record.position;
    const f32 lengthSquared = movement.x * movement.x + movement.y * movement.y + movement.z * movement.z;
    if (lengthSquared < SndGetQuality().moveSquared)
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
    sound->record.handleVolume = SndLinearToMb(volume);
    UpdateGain(*sound);
    if (sound->script)
        sound->script->SetVolume(volume);
}

static void Stop(CSoundImp& sound, u32 fadeMs) {
    if (sound.script)
        sound.script->Stop(fadeMs);
    if (fadeMs && sound.voice && sound.state == State::Playing)
        SndFadeStart(sound.voice, sound.stream ? std::min(fadeMs, SndMaxStreamFadeMs) : fadeMs, sound.gain);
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
    sound->handle->sound = nullptr;
    sound->handle = nullptr;
    sound->record.flags |= SND_UNOWNED;
    if (sound->script)
        sound->script->Disown();
}

f32 SndGetLoudness(HSound handle) {
    const CSoundImp* sound = Get(handle);
    if (!sound)
        return 0;
    return sound->script ? sound->script->GetLoudness() : sound->loudness;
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

// Plays the nearest loops of each category, as many as it may have, and suspends the others.
static void PlayNearestLoops(std::vector<CSoundImp*>& loops) {
    const auto getOrder = [](const CSoundImp* sound) { return std::pair(sound->category, sound->distanceSquared); };
    std::ranges::sort(loops, {}, getOrder);
    const CSndCategory* category = nullptr;
    s32 rank = 0;
    for (CSoundImp* sound : loops) {
        rank = sound->category == category ? rank + 1 : 0;
        category = sound->category;
        if (rank < sound->category->maxVoices)
            Resume(*sound);
        else
            Suspend(*sound);
    }
}

// Suspends the loops that are too far away. Returns those that are near enough to be heard.
static std::vector<CSoundImp*> SuspendDistantLoops() {
    std::vector<CSoundImp*> nearLoops;
    ForEach([&](CSoundImp& sound) {
        const bool hasStarted = sound.state == State::Playing || sound.state == State::Suspended;
        if (!sound.IsLoopInSpace() || !hasStarted)
            return;
        if (IsInRange(sound))
            nearLoops.push_back(&sound);
        else
            Suspend(sound);
    });
    return nearLoops;
}

// Mixes the reverb of the places that scripts describe. The volume of a script is also the weight of its reverb.
static void BlendEnvironment() {
    constexpr size_t maxPresets = 4;
    std::vector<SndWeightedPreset> presets;
    ForEach([&](const CSoundImp& sound) {
        const std::optional<u32> preset = sound.script ? sound.script->Preset() : std::nullopt;
        if (preset && *preset < SndEnvironmentCount() && presets.size() < maxPresets)
            presets.push_back({*preset, SndMbToLinear(sound.record.handleVolume)});
    });
    SndEnvironmentBlend(presets);
}

void SndSoundsOnListenerMoved() {
    std::vector<CSoundImp*> nearLoops = SuspendDistantLoops();
    BlendEnvironment();
    PlayNearestLoops(nearLoops);
}

void SndSoundsStep() { ForEach(Step); }
void SndSoundsUpdateGain() { ForEach(UpdateGain); }

void SndSoundsStop(u32 fadeMs) {
    ForEach([&](CSoundImp& sound) { Stop(sound, fadeMs); });
}

// Called after the output has changed. Scripts run from the start, and start their loops again themselves.
void SndSoundsRestart() {
    ForEach([](CSoundImp& sound) {
        const bool wasStartedByScript = sound.scriptDepth > 0;
        if (sound.script) {
            sound.script->Restart();
            sound.scriptDue = SndGetNow();
        } else if (sound.record.flags & SND_LOOP && !wasStartedByScript) {
            ReleaseVoice(sound);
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
        counts.heard += sound.IsAudible() && !sound.stream;
        counts.waiting += sound.state == State::Waiting;
        counts.streams += sound.stream != nullptr;
        counts.scripts += sound.script != nullptr;
        if (sound.stream && sound.stream->isDone)
            counts.streamBytes += sound.stream->bytes;
    });
    return counts;
}
