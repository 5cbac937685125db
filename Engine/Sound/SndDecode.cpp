#include "Engine/Sound/SndDecode.h"
#include "Base/Platform/ExeThread.h"
#include "Base/rtl/Time.h"
#include "Engine/Sound/SndInt.h"
#include "Host/HostMp3.h"

#include <cstring>
#include <mutex>

namespace {

class CTask {
public:
    virtual ~CTask() = default;
    virtual u32 Step() = 0;             // returns the ms until the next step, or 0 if the task is finished
};

std::mutex                          s_lock;     // protects the tasks; isn't held while a task works
auto& s_tasks = *new std::vector<std::shared_ptr<CTask>>;       // the thread may outlive static objects
std::atomic<bool>                   s_isRunning = false;
std::atomic<u32>                    s_decodeCount = 0, s_fullDecodeCount = 0;
HostWaitable*                       s_wake = nullptr;
HostWaitable*                       s_thread = nullptr;

constexpr u32 AMP_BYTES = 11;

// The numbers of samples to remove at the start and at the end (SndDecode.h).
struct AmpHeader { u32 start = 0, end = 0; bool exists = false; };
AmpHeader ReadAmpHeader(const std::vector<u8>& data) {
    AmpHeader header;
    if (data.size() < AMP_BYTES || std::memcmp(data.data(), "AMP", 3))
        return header;
    header.exists = true;
    std::memcpy(&header.start, &data[3], 4);
    std::memcpy(&header.end, &data[7], 4);
    return header;
}

class Mp3Reader {
public:
    explicit Mp3Reader(SndData data) : m_data(std::move(data)), m_amp(ReadAmpHeader(*m_data)) {}
    ~Mp3Reader() { Close(); }

    bool Open() {
        Close();
        const size_t headerBytes = m_amp.exists ? AMP_BYTES : 0;
        m_mp3 =
            HostMp3Open(m_data->data() + headerBytes, m_data->size() - headerBytes, m_format.rate, m_format.channels);
        return m_mp3 != nullptr;
    }
    u32 ReadFrame(u8* out, u32 capacity) { return u32(std::max(HostMp3Next(m_mp3, out, capacity), 0)); }
    u32 FrameBytes() const { return (m_format.rate < 32000 ? 576 : 1152) * m_format.BlockBytes(); }
    const SndFormat& Format() const { return m_format; }
    const AmpHeader& SilenceToRemove() const { return m_amp; }

private:
    void Close() {
        if (m_mp3)
            HostMp3Close(std::exchange(m_mp3, nullptr));
    }

    SndData         m_data;
    const AmpHeader m_amp;
    HostMp3*        m_mp3 = nullptr;
    SndFormat       m_format;
};

class CDecodeTask : public CTask {
public:
    CDecodeTask(const SndDecodedPtr& result, SndData data, u32 flags, std::shared_ptr<CSndLoudness> loudness)
        : m_result(result), m_mp3(std::move(data)), m_flags(flags), m_loudness(std::move(loudness)) {
        ++s_decodeCount;
    }
    ~CDecodeTask() override { --s_decodeCount; }

protected:
    void AnalyseLoudness(const u8* data, size_t bytes) {
        if (m_loudness)
            m_loudness->Analyse({reinterpret_cast<const s16*>(data), bytes / 2}, m_mp3.Format().channels,
                                m_mp3.Format().rate);
    }
    // Sets the result, which the requesting thread can use from now on. Without a voice, the file can't be played.
    void SetResult(SndDecoded& result, SndVoicePtr voice, size_t bytes) {
        result.voice = std::move(voice);
        result.bytes = u32(bytes);
        result.format = m_mp3.Format();
        result.isDone = true;
    }

    std::weak_ptr<SndDecoded> m_result;
    Mp3Reader                 m_mp3;
    const u32                 m_flags;

private:
    std::shared_ptr<CSndLoudness> m_loudness;
};

class CFullDecode final : public CDecodeTask {
public:
    template <typename... Args>
    explicit CFullDecode(Args&&... args) : CDecodeTask(std::forward<Args>(args)...) {
        ++s_fullDecodeCount;
    }
    ~CFullDecode() override { --s_fullDecodeCount; }

    u32 Step() override {
        constexpr u32 isFinished = 0, nextStepMs = 1;
        constexpr u32 maxFrameBytes = 4608;         // 1152 samples with two channels of 16 bits
        constexpr size_t maxBytes = 256 << 20;      // 256 MB: larger files can't be played
        const SndDecodedPtr result = m_result.lock();
        if (!result)
            return isFinished;
        if (m_pcm.empty() && !m_mp3.Open()) {
            SetResult(*result, nullptr, 0);
            return isFinished;
        }
        for (u32 i = 0; i < m_framesPerStep; ++i) {
            const size_t size = m_pcm.size();
            m_pcm.resize(size + maxFrameBytes);
            const u32 bytes = m_mp3.ReadFrame(&m_pcm[size], maxFrameBytes);
            m_pcm.resize(size + bytes);
            if (m_pcm.size() > maxBytes) {
                SetResult(*result, nullptr, 0);
                return isFinished;
            }
            if (!bytes) {
                CreateVoice(*result);
                return isFinished;
            }
        }
        return nextStepMs;
    }

private:
    // Creates the voice from all samples, without the silence that the encoder has added.
    void CreateVoice(SndDecoded& result) {
        const size_t start = GetSilenceBytes(m_mp3.SilenceToRemove().start, m_pcm.size());
        const size_t end = m_pcm.size() - GetSilenceBytes(m_mp3.SilenceToRemove().end, m_pcm.size() - start);
        const size_t bytes = end - start;
        if (!bytes)
            return SetResult(result, nullptr, 0);
        AnalyseLoudness(&m_pcm[start], bytes);
        SndVoicePtr voice = SndGetDevice().CreateBuffer(m_flags, m_mp3.Format(), u32(bytes), &m_pcm[start]);
        SetResult(result, std::move(voice), bytes);
    }

    // Returns the size in bytes of this many samples, at most `maxBytes`. It is rounded down so that all channels have
    // the same number of samples.
    size_t GetSilenceBytes(u64 samples, u64 maxBytes) const {
        constexpr u64 bytesPerSample = 2;
        const u64 blockBytes = m_mp3.Format().BlockBytes();
        const u64 bytes = std::min(samples * bytesPerSample, maxBytes);
        return size_t(bytes / blockBytes * blockBytes);
    }

    std::vector<u8> m_pcm;
    const u32       m_framesPerStep = SndGetQuality().framesPerStep;    // read on the requesting thread
};

// Decodes a long file into the ring buffer of a voice while the voice plays. Stops when the sound that requested it
// releases the result.
class CStreamDecode final : public CDecodeTask {
public:
    using CDecodeTask::CDecodeTask;

    u32 Step() override {
        constexpr u32 isFinished = 0, nextStepMs = 166;
        const SndDecodedPtr result = m_result.lock();
        if (!result)
            return isFinished;
        if (!m_ringBytes)
            return Start(*result) ? nextStepMs : isFinished;
        CSndVoice& voice = *result->voice;
        const u32 position = voice.GetPosition();
        // The samples end at the write offset or, if that is 0, at the end of the buffer. `PlayRest` plays only up to
        // the end of the buffer. If the samples continue at its start, wait until the playback has got there, too.
        const bool isRestInOnePiece = !m_writeOffset || position < m_writeOffset;
        if (m_hasEnded && voice.IsPlaying() && isRestInOnePiece) {
            PlayRest(voice);
            return isFinished;
        }
        ReplacePlayedFrames(voice, position);
        return nextStepMs;
    }

private:
    // Fills the whole buffer. From then on the sound can be played while decoding goes on.
    bool Start(SndDecoded& result) {
        constexpr u32 frameCount = 152;     // four seconds
        SndVoicePtr voice;
        if (m_mp3.Open()) {
            m_ringBytes = frameCount * m_mp3.FrameBytes();
            voice = SndGetDevice().CreateBuffer(m_flags, m_mp3.Format(), m_ringBytes, nullptr);
        }
        if (!voice || !Write(*voice, m_ringBytes)) {
            SetResult(result, nullptr, 0);
            return false;
        }
        SetResult(result, voice, m_ringBytes);
        return true;
    }

    // Called after the end of the file, when the remaining samples are between the playback position and the end of the
    // buffer. Fills the buffer up with silence and plays it to its end.
    void PlayRest(CSndVoice& voice) {
        if (m_writeOffset)
            Write(voice, m_ringBytes - m_writeOffset);
        voice.PlayOut();
    }

    // The buffer is played in a loop. The part from the write offset to the playback position has already been played
    // and can be overwritten.
    void ReplacePlayedFrames(CSndVoice& voice, u32 position) {
        constexpr u32 minDistance = 32;     // between the playback position and the data that is written
        const u32 frameBytes = m_mp3.FrameBytes();
        const u32 playedBytes = (position + m_ringBytes - m_writeOffset) % m_ringBytes;
        if (playedBytes > frameBytes + minDistance)
            Write(voice, (playedBytes - minDistance) / frameBytes * frameBytes);
    }

    // Writes the next frames at the write offset.
    bool Write(CSndVoice& voice, u32 bytes) {
        std::span<u8> parts[2];     // the second part is at the start of the buffer
        if (!voice.Lock(m_writeOffset, bytes, parts))
            return false;
        for (std::span<u8> part : parts)
            Fill(part);
        voice.Unlock();
        m_writeOffset = (m_writeOffset + bytes) % m_ringBytes;
        return true;
    }

    // Fills a part of the buffer with the next frames, and with silence after the end of the file. Loops start again
    // instead.
    void Fill(std::span<u8> part) {
        const bool loops = m_flags & (SND_LOOP | SND_TIMED);
        bool isAtStart = false;         // the file has been opened again, and no frame has been read since
        while (!part.empty() && !m_hasEnded) {
            const u32 bytes = m_mp3.ReadFrame(part.data(), u32(part.size()));
            AnalyseLoudness(part.data(), bytes);
            part = part.subspan(bytes);
            if (bytes) {
                isAtStart = false;
            } else if (!loops || isAtStart) {       // a file that ends at its start has no frames
                m_hasEnded = true;
            } else {
                m_hasEnded = !m_mp3.Open();
                isAtStart = true;
            }
        }
        std::fill(part.begin(), part.end(), u8(0));
    }

    u32  m_ringBytes = 0, m_writeOffset = 0;
    bool m_hasEnded = false;
};

class CFade final : public CTask {
public:
    CFade(SndVoicePtr voice, u32 ms, s32 level)
        : m_voice(std::move(voice)), m_startMs(TimeGetRealMs()), m_durationMs(ms), m_startLevel(level) {}

    u32 Step() override {
        constexpr u32 interval = 50;
        const u32 passed = TimeGetRealMs() - m_startMs;
        const f32 volume = passed < m_durationMs ? 1 - f32(passed) / f32(m_durationMs) : 0;
        m_voice->SetVolume(std::clamp(SndLinearToMb(volume) + m_startLevel, -10000, 0));
        return volume > 0 ? interval : 0;
    }

private:
    SndVoicePtr m_voice;
    const u32   m_startMs, m_durationMs;
    const s32   m_startLevel;
};

void Queue(std::shared_ptr<CTask> task) {
    const std::lock_guard guard(s_lock);
    if (!s_isRunning)
        return;
    s_tasks.push_back(std::move(task));
    HostEventSet(s_wake);
}

// Runs one step of each task. Returns the ms until the next step is due.
u32 StepTasks() {
    // Work on a copy of the list, because other threads can add tasks meanwhile.
    std::vector<std::shared_ptr<CTask>> tasks;
    {
        const std::lock_guard guard(s_lock);
        tasks = s_tasks;
    }
    u32 wait = HostForever;
    for (std::shared_ptr<CTask>& task : tasks) {
        if (!s_isRunning)
            break;
        const u32 interval = task->Step();
        if (interval) {
            wait = std::min(wait, interval);
        } else {
            const std::lock_guard guard(s_lock);
            std::erase(s_tasks, task);
        }
    }
    return wait;
}

u32 RunDecodeThread(ExeThreadRecord&) {
    for (u32 wait = HostForever; s_isRunning; wait = StepTasks())
        HostWait(&s_wake, 1, wait);
    return 0;
}

}  // namespace

bool SndThreadStart() {
    ASSERT(!s_thread);
    s_wake = HostEventCreate(false, false);
    s_isRunning = true;
    s_thread = ExeThreadCreate(RunDecodeThread, nullptr, u"DsDecodeThread");
    return s_thread != nullptr;
}

void SndThreadStop() {
    if (!s_wake)
        return;
    s_isRunning = false;
    HostEventSet(s_wake);
    if (s_thread) {
        HostWait(&s_thread, 1, HostForever);
        HostWaitableClose(std::exchange(s_thread, nullptr));
    }
    s_tasks.clear();
    HostWaitableClose(std::exchange(s_wake, nullptr));
}

bool SndShouldStream(const std::vector<u8>& data, u32 flags) {
    constexpr size_t maxFullDecodeBytes = 0x40000;
    const AmpHeader header = ReadAmpHeader(data);
    const bool hasSilenceToRemove = flags & (SND_LOOP | SND_TIMED) && (header.start || header.end);
    return data.size() > maxFullDecodeBytes && !hasSilenceToRemove;
}

SndDecodedPtr SndDecodeStart(SndData data, u32 flags, std::shared_ptr<CSndLoudness> loudness) {
    auto result = std::make_shared<SndDecoded>();
    if (flags & SND_STREAMED)
        Queue(std::make_shared<CStreamDecode>(result, std::move(data), flags, std::move(loudness)));
    else
        Queue(std::make_shared<CFullDecode>(result, std::move(data), flags, std::move(loudness)));
    return result;
}

void SndFadeStart(SndVoicePtr voice, u32 ms, s32 level) {
    Queue(std::make_shared<CFade>(std::move(voice), ms, level));
}

u32 SndDecodeCount() { return s_decodeCount; }
u32 SndFullDecodeCount() { return s_fullDecodeCount; }
