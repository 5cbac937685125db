#pragma once
#include "Engine/Sound/Snd.h"
#include "Host/HostAudio.h"

#include <memory>
#include <span>

// The audio devices that the engine plays on. Voices can be created, filled and destroyed on any thread. They may
// outlive their device, but are silent then.

struct SndFormat {                      // of 16-bit samples
    u32 channels = 0, rate = 0;
    u32 BlockBytes() const { return channels * 2; }
    u32 BytesPerSecond() const { return rate * channels * 2; }
};

// A sound with a position has full volume up to range * minimumFactor, and is silent beyond range * maximumFactor.
struct SndDistanceModel { f32 rolloff = 1, minimumFactor = 0.3f, maximumFactor = 100, range = 1080; };

// The levels of a voice. `direct` is for the sound itself and `room` for its reverb, each with a separate level for
// high frequencies (Hf). `occlusion` is the level at which walls let the sound through.
struct SndVoiceEnvironment {
    s32 direct = 0, directHf = 0, room = 0, roomHf = 0, occlusion = 0;
    bool operator==(const SndVoiceEnvironment&) const = default;
};

// Plays samples from a buffer, which either has a whole sound or is a ring buffer that is refilled while it plays.
class CSndVoice {
public:
    virtual ~CSndVoice() = default;
    virtual std::shared_ptr<CSndVoice> MakeVoice() = 0;                  // another voice for the same samples
    virtual void Play(const SndPlayRecord& record, s32 gain, const SndFormat& format) = 0;
    virtual void PlayOut() = 0;                                         // stops looping: ends with the last sample
    virtual bool IsPlaying() = 0;
    virtual u32  GetPosition() = 0;                                     // in bytes; the data before it can be replaced
    virtual bool Lock(u32 offset, u32 bytes, std::span<u8> (&parts)[2]) = 0;    // only for ring buffers
    virtual void Unlock() = 0;
    virtual void SetVolume(s32 level) = 0;
    virtual void SetPan(f32 pan) = 0;
    virtual void SetRate(u32 rate) = 0;
    virtual void SetPosition(const SndPlayRecord& record) = 0;
    virtual void SetEnvironment(const SndVoiceEnvironment& environment) = 0;
};
using SndVoicePtr = std::shared_ptr<CSndVoice>;

// An audio device. This base class plays nothing and is used while sound is off.
class CSndDevice {
public:
    virtual ~CSndDevice() = default;
    virtual bool Open(bool) { return false; }                           // true: use stereo even with more speakers
    virtual void Close() {}
    virtual bool HasFailed() { return false; }
    virtual SndVoicePtr CreateBuffer(u32, const SndFormat&, u32, const void*) { return nullptr; }
    virtual void SetDistanceModel(const SndDistanceModel&) {}
    virtual void SetListener(const Vec3&, const Vec3&) {}
    virtual void SetEnvironment(const HostReverb&) {}
    virtual void Commit(u32) {}                                         // once per frame, with its length in ms
    const HostAudioInfo& Info() const { return m_info; }

protected:
    static constexpr HostAudioInfo UNKNOWN = {"Unknown Device", "Unknown Vendor", 0, 0, 0, 0, 0};
    HostAudioInfo m_info = UNKNOWN;
};

CSndDevice& SndDevNone();
CSndDevice& SndDevMute();               // silent, but sounds last as long as on a real device
CSndDevice& SndDevSoftware();
CSndDevice& SndDevHardware();           // with reverb, and walls that muffle sounds

// Makes the next device that is opened mix into memory, without an audio output. SndDevRender mixes the next samples,
// in stereo at 44,100 Hz.
void SndDevSetLoopback(bool isEnabled);
void SndDevRender(s16* stereo, u32 frames);
