/*
 * Plays the engine's voices by passing each call on to the host's audio functions. A device opens
 * the host's audio, creates sounds in it and wraps each one in a voice, which then controls its
 * sound without going back to the device. The software and hardware devices share one audio
 * handle, so one must be closed before the other is opened. Loopback has to be chosen before
 * opening, because the setting is read only then.
 */
#include "Base/Platform/EdError.h"
#include "Base/rtl/Str.h"
#include "Engine/Sound/SndDev.h"

// Both audible devices use the same mixer of the host. The hardware device also has reverb, and pans more strongly.

namespace {

bool       s_isLoopback = false;
HostAudio* s_audio = nullptr;           // of the open device

// Owns one host sound and releases it when the last reference to the voice goes away.
class CHostVoice final : public CSndVoice {
public:
    CHostVoice(HostSound* sound, const SndDistanceModel& distanceModel, bool hasEnvironment)
        : m_sound(sound), m_distance(distanceModel), m_hasEnvironment(hasEnvironment) {}
    ~CHostVoice() override { HostSoundRelease(m_sound); }

    SndVoicePtr MakeVoice() override {
        HostSound* voice = HostSoundVoice(m_sound);
        // The new voice releases its own handle, and takes over this voice's distance model rather
        // than the device's current one.
        return voice ? std::make_shared<CHostVoice>(voice, m_distance, m_hasEnvironment) : nullptr;
    }
    void Play(const SndPlayRecord& record, s32 gain, const SndFormat& format) override {
        // The levels, rate and position are set before the start, so that the first samples are
        // already played with them.
        SetVolume(gain);
        if (record.flags & SND_PAN)
            SetPan(record.pan);
        if (record.flags & SND_PITCH)
            SetRate(u32(f32(format.rate) * record.pitch));
        if (record.flags & SND_SPACE)
            SetPosition(record);
        // Streams must loop even if the sound itself doesn't, because their ring buffer is
        // refilled behind the playback position. PlayOut ends this.
        HostSoundPlay(m_sound, (record.flags & (SND_LOOP | SND_TIMED | SND_STREAMED)) != 0);
    }
    void PlayOut() override { HostSoundStopLooping(m_sound); }
    bool IsPlaying() override { return HostSoundIsPlaying(m_sound); }
    u32  GetPosition() override { return HostSoundGetPosition(m_sound); }
    bool Lock(u32 offset, u32 bytes, std::span<u8> (&parts)[2]) override {
        // The zeros give an empty second span if the host sets only the first part. On failure,
        // the caller's spans stay unchanged.
        void* data[2] = {};
        u32 sizes[2] = {};
        if (!HostSoundLock(m_sound, offset, bytes, data[0], sizes[0], data[1], sizes[1]))
            return false;
        for (u32 i = 0; i < 2; ++i)
            parts[i] = {static_cast<u8*>(data[i]), sizes[i]};
        return true;
    }
    void Unlock() override { HostSoundUnlock(m_sound); }
    void SetVolume(s32 level) override {
        // Levels only attenuate: 0 is full volume and -10000 the lowest level passed on. This also
        // applies to the gain given to Play.
        ASSERT(level <= 0);
        HostSoundSetVolume(m_sound, std::max(level, -10000));
    }
    void SetPan(f32 pan) override { HostSoundSetPan(m_sound, pan); }
    void SetRate(u32 rate) override { HostSoundSetRate(m_sound, rate); }
    void SetPosition(const SndPlayRecord& record) override {
        const f32 position[] = {record.position.x, record.position.y, record.position.z};
        // A sound's own range replaces only the base value; the factors still apply. With the
        // default model, 1080 gives distances of 324 and 108,000.
        const f32 range = record.flags & SND_RANGE ? record.range : m_distance.range;
        HostSoundSetSpace(m_sound, position, range * m_distance.minimumFactor, range * m_distance.maximumFactor);
    }
    void SetEnvironment(const SndVoiceEnvironment& e) override {
        if (m_hasEnvironment)
            HostSoundSetEnvironment(m_sound, e.direct, e.directHf, e.room, e.roomHf, e.occlusion);
    }

private:
    HostSound*       m_sound;
    SndDistanceModel m_distance;        // as it was when the voice was created
    const bool       m_hasEnvironment;
};

class CHostDevice final : public CSndDevice {
public:
    explicit CHostDevice(bool isHardware) : m_isHardware(isHardware) {}

    bool Open(bool) override {           // the system's mixer adapts to the speakers
        ASSERT(!s_audio);
        HostAudioInfo info = {};
        s_audio = HostAudioOpen({!m_isHardware, s_isLoopback}, info);
        if (!s_audio)
            return false;
        static bool s_hasAddedNote = false;
        // Static, so the note is added once per run, for whichever device opens successfully
        // first.
        if (!std::exchange(s_hasAddedNote, true)) {
            const auto note =
                StrFormat("Description  = %s\r\nCompany      = %s\r\n3D channels  = %u\r\n2D channels  = %u\r\n"
                          "EAX support  = %s\r\nDevice count = %u\r\n",
                          info.name, info.vendor, info.voices3d, info.voices2d, info.effects ? "EAX 3" : "None",
                          info.devices);
            EdErrorAddNote("DirectSound Device Info", note.c_str());
        }
        m_info = info;
        return true;
    }
    void Close() override {
        // Clearing the handle makes a second call harmless and lets the next Open pass its
        // assertion.
        if (s_audio)
            HostAudioClose(std::exchange(s_audio, nullptr));
        m_info = UNKNOWN;
    }
    bool HasFailed() override { return s_audio && HostAudioFailed(s_audio); }
    SndVoicePtr CreateBuffer(u32 flags, const SndFormat& format, u32 bytes, const void* data) override {
        u32 soundFlags = flags & SND_STREAMED ? u32(HostSoundRing) : 0;
        // Panning takes precedence: a sound with both flags is created without a position.
        if (flags & SND_PAN)
            soundFlags |= HostSoundPan;
        else if (flags & SND_SPACE && format.channels == 1)         // stereo files play without a position
            soundFlags |= HostSoundSpace;
        // Streams pass null data here and fill the buffer through Lock afterwards.
        HostSound* sound = HostSoundCreate(s_audio, soundFlags, format.channels, format.rate, bytes, data);
        return sound ? std::make_shared<CHostVoice>(sound, m_distance, m_isHardware) : nullptr;
    }
    void SetDistanceModel(const SndDistanceModel& distance) override {
        // Voices copy the model when they are created, so new distances affect only later voices,
        // while the rolloff is set for the whole device.
        m_distance = distance;
        HostAudioSetRolloff(s_audio, distance.rolloff);
    }
    void SetListener(const Vec3& position, const Vec3& facing) override {
        const f32 listenerPosition[] = {position.x, position.y, position.z};
        const f32 listenerFacing[] = {facing.x, facing.y, facing.z};
        HostAudioSetListener(s_audio, listenerPosition, listenerFacing);
    }
    void SetEnvironment(const HostReverb& reverb) override {
        if (m_isHardware)
            HostAudioSetReverb(s_audio, reverb);
    }
    void Commit(u32) override { HostAudioCommit(s_audio); }

private:
    const bool       m_isHardware;
    SndDistanceModel m_distance;
};

}  // namespace

CSndDevice& SndDevNone() {
    static CSndDevice s_device;
    return s_device;
}
CSndDevice& SndDevSoftware() {
    static CHostDevice s_device(false);
    return s_device;
}
CSndDevice& SndDevHardware() {
    static CHostDevice s_device(true);
    return s_device;
}

void SndDevSetLoopback(bool isEnabled) { s_isLoopback = isEnabled; }
// Needs an open device, as it mixes from the shared handle.
void SndDevRender(s16* stereo, u32 frames) { HostAudioRender(s_audio, stereo, frames); }
