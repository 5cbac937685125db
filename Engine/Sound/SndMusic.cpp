/*
 * Plays music from a queue of tracks. SndMusicPlay appends a track, and SndMusicUpdate advances
 * only the front one: it opens the file, waits for loading and decoding, plays, pauses and then
 * removes the track. A track and its handle point to each other without ownership, and whichever
 * is destroyed first clears the other's pointer. Stopping a track only changes its state; the next
 * updates remove it from the queue.
 */
#include "Engine/Sound/SndMusic.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Riff.h"
#include "Engine/Sound/SndCache.h"
#include "Engine/Sound/SndFilter.h"
#include "Engine/Sound/SndScript.h"

#include <list>

struct CMusicTrack {
    enum class State { Missing, Waiting, Loading, Playing, Stopping, Over };

    ~CMusicTrack();

    State            state = State::Waiting;
    std::u16string   name;
    SndPlayRecord    record;
    CMusicHandle*    handle = nullptr;
    HandlePtr<HFile> file;
    SndDecodedPtr    stream;
    SndVoicePtr      voice;
    s32              gain = 0;
    u32              startMs = 0, stepMs = 0, stopMs = 0;
};

class CMusicHandle final : public CRefObject {
public:
    ~CMusicHandle() override;
    CMusicTrack* track = nullptr;
};

namespace {

using State = CMusicTrack::State;

constexpr u32 HANDLE_KEY = HandleKey("amus");
// Handles keep pointers to tracks, which a list leaves valid when other tracks are added or
// removed.
std::list<CMusicTrack> s_tracks;        // the first one is playing

// A track whose file was missing goes back to Waiting, so that its next step opens the file again.
MissingFiles s_missingFiles([](u32 fileId) {
    for (CMusicTrack& track : s_tracks)
        if (track.state == State::Missing && FileNameToId(track.name.c_str()) == fileId)
            track.state = State::Waiting;
});

void UpdateGain(CMusicTrack& track) {
    static const u32 s_category = SndNameId("music");
    const s32 gain = SndGetGain(track.record, SndGetCategory(s_category));
    // The gain is stored even without a voice. Load passes it to Play later.
    if (std::exchange(track.gain, gain) != gain && track.voice)
        track.voice->SetVolume(gain);
}

void Stop(CMusicTrack& track) {
    // A second call must not restart the pause by setting `stopMs` again.
    if (track.state == State::Stopping || track.state == State::Over)
        return;
    if (track.record.duration && track.voice && track.voice->IsPlaying())
        SndFadeStart(track.voice, std::min(track.record.duration, SndMaxStreamFadeMs), track.gain);
    track.voice.reset();
    // Must come before the stream is released. A track that hasn't begun decoding has made no
    // sound, so it is over at once, without the pause.
    track.state = track.stream ? State::Stopping : State::Over;
    track.stream.reset();
    track.stopMs = SndGetNow();
}

void Stop(CMusicTrack& track, u32 fadeMs) {
    if (!track.record.duration)
        track.record.duration = fadeMs;
    Stop(track);
}

State Open(CMusicTrack& track) {
    u32 error = 0;
    track.file.reset(FileOpen(track.name.c_str(), ExeFileLoad, &error));
    if (track.file)
        return State::Loading;
    LogPrintf(LOG_ERROR, "Music '%s' failed to open (%u)", FileNameForLog(track.name.c_str()), error);
    const u32 fileId = FileNameToId(track.name.c_str());
    s_missingFiles.Add(fileId, FILE_USE_SOUND);
    // Without an id, the callback of `s_missingFiles` could never find this track, and it would
    // block the queue.
    return fileId ? State::Missing : State::Over;
}

// Called when the file has been loaded. Starts decoding it, and returns false if it can't be played.
bool StartDecoding(CMusicTrack& track) {
    const SndData data = SndReadFile(track.file.get());
    track.file.reset();
    if (data->empty())
        return false;
    const bool isScript = RiffGetVersion(u32(data->size()), data->data()) == SndScriptVersion;
    if (isScript)
        return false;
    track.stream = SndDecodeStart(data, track.record.flags);
    return true;
}

// Called in each frame until the track plays. Returns its new state.
State Load(CMusicTrack& track) {
    // The stream tells the two phases apart: without one, the file is still loading. Once it is
    // ready, decoding starts and the file is closed.
    if (!track.stream) {
        if (!FileIsReady(track.file.get()))
            return State::Loading;
        if (!StartDecoding(track))
            return State::Over;
    }
    if (!track.stream->isDone)
        return State::Loading;
    track.voice = track.stream->voice;
    // Decoding is done but has left no voice, so the track is given up and the queue can go on.
    if (!track.voice) {
        SndReportFault(track.name);
        return State::Over;
    }
    // Volumes may have changed while the track was waiting, so the gain is calculated again just
    // before Play uses it.
    UpdateGain(track);
    track.startMs = track.stepMs = SndGetNow();
    track.voice->Play(track.record, track.gain, track.stream->format);
    return State::Playing;
}

void StepVolume(CMusicTrack& track) {
    constexpr u32 interval = 50;
    if (!(track.record.flags & SND_VOLUME_ENVELOPE) || SndGetNow() - track.stepMs < interval)
        return;
    track.stepMs = SndGetNow();
    const u32 passed = SndGetNow() - track.startMs;
    track.record.baseVolume = track.record.volumeEnvelope.ValueAt(passed);
    // The flag goes only after the last value has been read, so the track keeps the final volume
    // of the envelope.
    if (track.record.volumeEnvelope.IsOver(passed))
        track.record.flags &= ~u32(SND_VOLUME_ENVELOPE);
    UpdateGain(track);
}

void Step(CMusicTrack& track) {
    // The pause before the next track. If several tracks are requested during it, only the last one is played.
    constexpr u32 pauseMs = 166;
    switch (track.state) {
    case State::Waiting: track.state = Open(track); break;
    case State::Loading: track.state = Load(track); break;
    case State::Playing:
        StepVolume(track);
        // The music has reached its end. As the voice is silent, Stop skips the fade, but the
        // pause still follows.
        if (!track.voice->IsPlaying())
            Stop(track);
        break;
    case State::Stopping:
        // Counts from the call of Stop, not from the end of the fade. With frames of 16 ms, the
        // track is over after 176 ms.
        if (SndGetNow() - track.stopMs >= pauseMs)
            track.state = State::Over;
        break;
    case State::Missing:
    case State::Over: break;
    }
}

}  // namespace

CMusicTrack::~CMusicTrack() {
    if (handle)
        handle->track = nullptr;
}

CMusicHandle::~CMusicHandle() {
    if (!track)
        return;
    // The track stays in the list until its fade and pause are handled, so it must forget this
    // handle first.
    track->handle = nullptr;
    Stop(*track);
}

HMusic SndMusicPlay(const char16_t* name, const SndPlayRecord& record) {
    ASSERT(!(record.flags & SND_NO_HANDLE));
    auto* handle = new CMusicHandle;
    const HMusic result = HandleCreate(handle, "HMusic", HANDLE_KEY);
    // The handle is valid but has no track. The functions below accept that and treat it as music
    // that is over.
    if (SndIsOff())
        return result;
    if (!s_tracks.empty()) {
        // The new track waits until the current one is over. SND_FINISH_MUSIC lets that play to its end.
        CMusicTrack& current = s_tracks.front();
        // A missing track would never finish, so SND_FINISH_MUSIC doesn't protect it.
        const bool mayFinish = current.record.flags & SND_FINISH_MUSIC && current.state != State::Missing;
        if (!mayFinish)
            Stop(current);
    }
    CMusicTrack& track = s_tracks.emplace_back();
    track.name = name;
    track.record = record;
    track.record.flags = (record.flags & ~u32(SND_CHANNEL_MASK)) | SND_MUSIC | SND_STREAMED | SND_HAS_CATEGORY;
    if (!(record.flags & SND_BASE_VOLUME))
        track.record.baseVolume = 0;
    // Comes after the reset above, because an envelope sets the base volume even without
    // SND_BASE_VOLUME.
    if (record.flags & SND_VOLUME_ENVELOPE)
        track.record.baseVolume = track.record.volumeEnvelope.ValueAt(0);
    track.handle = handle;
    handle->track = &track;
    return result;
}

void SndMusicSetVolume(HMusic music, f32 volume) {
    if (CMusicTrack* track = HandleGet(music, HANDLE_KEY)->track) {
        track->record.handleVolume = SndLinearToMb(volume);
        UpdateGain(*track);
    }
}

// Also true while the track is waiting, loading, missing or in its final pause, since the pointer
// is cleared only when the track is destroyed.
bool SndMusicIsPlaying(HMusic music) { return HandleGet(music, HANDLE_KEY)->track != nullptr; }

bool SndMusicIsLoading() {
    return !s_tracks.empty() && (s_tracks.front().state == State::Waiting || s_tracks.front().state == State::Loading);
}

void SndMusicEnd(HMusic music, u32 fadeMs) {
    if (CMusicTrack* track = HandleGet(music, HANDLE_KEY)->track)
        Stop(*track, fadeMs);
}

void SndMusicStop(u32 fadeMs) {
    if (s_tracks.empty())
        return;
    // Drops the waiting tracks, whose destructors detach their handles. The list must not be empty
    // here, or this would add a track.
    s_tracks.resize(1);
    Stop(s_tracks.front(), fadeMs);
}

void SndMusicFade(u32 ms) {
    // Set before the stop, which keeps a duration that isn't 0. If `ms` is 0, the music ends
    // without a fade.
    if (!s_tracks.empty())
        s_tracks.front().record.duration = ms;
    SndMusicStop(0);
}

void SndMusicUpdate() {
    if (s_tracks.empty())
        return;
    Step(s_tracks.front());
    if (s_tracks.front().state != State::Over)
        return;
    s_tracks.pop_front();
    // If B, C and D wait behind A, then B and C are dropped once A is over, and D opens in the
    // next update.
    while (s_tracks.size() > 1)         // of the waiting tracks, only the last one is played
        s_tracks.pop_front();
}

void SndMusicUpdateGain() {
    // Waiting tracks need no update, as Load calculates their gain before they play.
    if (!s_tracks.empty())
        UpdateGain(s_tracks.front());
}

void SndMusicClear() { s_tracks.clear(); }
