/*
 * Keeps time for sounds without any output. The device makes one MuteSound for a buffer, which
 * enters itself in a shared list, and Commit moves the listed sounds forward. Time passes only
 * there: IsPlaying and GetPosition just report the stored state.
 */
#include "Engine/Sound/SndDev.h"

#include <mutex>

// Plays nothing, but takes the usual time: sounds end and streams continue as on a real device.

namespace {

struct MuteSound;
std::mutex              s_lock;         // protects `s_sounds` and each sound in it
std::vector<MuteSound*> s_sounds;

struct MuteSound final : CSndVoice, std::enable_shared_from_this<MuteSound> {
    MuteSound(const SndFormat& format, u32 bytes) : format(format), bytes(bytes) {
        const std::lock_guard guard(s_lock);
        s_sounds.push_back(this);
    }
    ~MuteSound() override {
        // Waits for a running Commit, and removes the raw pointer before the memory goes.
        const std::lock_guard guard(s_lock);
        std::erase(s_sounds, this);
    }

    // Called with `s_lock` held, so it must not lock again: std::mutex isn't recursive.
    void Advance(u32 ms) {
        if (!isPlaying)
            return;
        // At 176400 bytes per second, 16 ms are 2822 bytes. In 32 bits, the product would overflow
        // after about 24 s.
        const u64 newPosition = position + u64(ms) * format.BytesPerSecond() / 1000;
        // `bytes` isn't 0 here, as Play doesn't start empty buffers. With 1000 bytes, 2822 wraps
        // to 822 in a loop; otherwise the sound ends and stays at 999.
        isPlaying = isLooping || newPosition < bytes;
        position = isLooping ? u32(newPosition % bytes) : u32(std::min<u64>(newPosition, bytes - 1));
    }

    SndVoicePtr MakeVoice() override { return shared_from_this(); }     // all voices of a buffer share its position
    void Play(const SndPlayRecord& record, s32, const SndFormat&) override {
        const std::lock_guard guard(s_lock);
        // Timed and streamed sounds also wrap around, so they outlast the buffer until PlayOut
        // ends the loop.
        isLooping = record.flags & (SND_LOOP | SND_TIMED | SND_STREAMED);
        position = 0;
        isPlaying = bytes != 0;
    }
    void PlayOut() override {
        const std::lock_guard guard(s_lock);
        isLooping = false;
    }
    bool IsPlaying() override {
        const std::lock_guard guard(s_lock);
        return isPlaying;
    }
    u32 GetPosition() override {
        const std::lock_guard guard(s_lock);
        return position;
    }
    bool Lock(u32, u32 byteCount, std::span<u8> (&parts)[2]) override {
        ASSERT(!isLocked);
        isLocked = true;
        // What the caller writes here is never played, so the offset is ignored and one part is
        // enough.
        scratch.resize(std::max<size_t>(scratch.size(), byteCount));
        parts[0] = {scratch.data(), byteCount};
        parts[1] = {};
        return true;
    }
    void Unlock() override {
        ASSERT(isLocked);
        isLocked = false;
    }
    void SetVolume(s32) override {}
    void SetPan(f32) override {}
    void SetRate(u32) override {}
    void SetPosition(const SndPlayRecord&) override {}
    void SetEnvironment(const SndVoiceEnvironment&) override {}

    const SndFormat format;
    const u32       bytes;
    u32             position = 0;
    bool            isLooping = false, isPlaying = false, isLocked = false;
    std::vector<u8> scratch;
};

class CMuteDevice final : public CSndDevice {
public:
    bool Open(bool) override { return true; }
    SndVoicePtr CreateBuffer(u32, const SndFormat& format, u32 bytes, const void*) override {
        return std::make_shared<MuteSound>(format, bytes);
    }
    void Commit(u32 ms) override {
        const std::lock_guard guard(s_lock);
        for (MuteSound* sound : s_sounds)
            sound->Advance(ms);
    }
};

}  // namespace

CSndDevice& SndDevMute() {
    static CMuteDevice s_device;
    return s_device;
}
