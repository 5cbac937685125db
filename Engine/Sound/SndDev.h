#pragma once
#include "Engine/Sound/Snd.h"
#include "Host/HostAudio.h"

#include <memory>
#include <span>

// What the engine plays on. Voices may be made, filled and let go on any thread, and outlive their device in silence.

struct SndFormat {                      // of 16-bit samples
    u32 channels = 0, rate = 0;
    u32 BlockBytes() const { return channels * 2; }
    u32 BytesPerSecond() const { return rate * channels * 2; }
};

// A sound in space is at full volume up to its range x the minimum factor, and silent beyond range x maximum factor.
struct SndDistanceModel { f32 rolloff = 1, minimumFactor = 0.3f, maximumFactor = 100, range = 1080; };

struct SndVoiceEnvironment {
    s32 direct = 0, directHf = 0, room = 0, roomHf = 0, occlusion = 0;
    bool operator==(const SndVoiceEnvironment&) const = default;
};

// Samples, either whole or as a ring that is filled while it plays, and their one player.
class CSndVoice {
public:
    virtual ~CSndVoice() = default;
    virtual std::shared_ptr<CSndVoice> MakeVoice() = 0;                  // another player of the same samples
    virtual void Play(const SndPlayRecord& record, s32 gain, const SndFormat& format) = 0;
    virtual void PlayOut() = 0;                                         // to the end of the samples, once
    virtual bool IsPlaying() = 0;
    virtual u32  GetPosition() = 0;                                     // bytes; what lies behind it may be written
    virtual bool Lock(u32 offset, u32 bytes, std::span<u8> (&parts)[2]) = 0;    // rings only
    virtual void Unlock() = 0;
    virtual void SetVolume(s32 level) = 0;
    virtual void SetPan(f32 pan) = 0;
    virtual void SetRate(u32 rate) = 0;
    virtual void SetPosition(const SndPlayRecord& record) = 0;
    virtual void SetEnvironment(const SndVoiceEnvironment& environment) = 0;
};
using SndVoicePtr = std::shared_ptr<CSndVoice>;

// As it stands this is the device that plays nothing: the one while sound is off.
class CSndDevice {
public:
    virtual ~CSndDevice() = default;
    virtual bool Open(bool) { return false; }                           // in stereo, whatever the speakers
    virtual void Close() {}
    virtual bool HasFailed() { return false; }
    virtual SndVoicePtr CreateBuffer(u32, const SndFormat&, u32, const void*) { return nullptr; }
    virtual void SetDistanceModel(const SndDistanceModel&) {}
    virtual void SetListener(const Vec3&, const Vec3&) {}
    virtual void SetEnvironment(const HostReverb&) {}
    virtual void Commit(u32) {}                                         // the frame's milliseconds
    const HostAudioInfo& Info() const { return m_info; }

protected:
    static constexpr HostAudioInfo UNKNOWN = {"Unknown Device", "Unknown Vendor", 0, 0, 0, 0, 0};
    HostAudioInfo m_info = UNKNOWN;
};

CSndDevice& SndDevNone();
CSndDevice& SndDevMute();               // keeps time like a real one
CSndDevice& SndDevSoftware();
CSndDevice& SndDevHardware();           // with reverb and walls

// Instead of an output, the next device that is opened mixes into memory when it is asked: stereo at 44,100 Hz.
void SndDevSetLoopback(bool on);
void SndDevRender(s16* stereo, u32 frames);
