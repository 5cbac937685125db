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
    virtual u32 Step() = 0;             // the milliseconds until the next one, 0: finished
};

std::mutex                          s_lock;     // over the tasks; never held while one of them works
auto& s_tasks = *new std::vector<std::shared_ptr<CTask>>;       // the thread may outlive static objects
std::atomic<bool>                   s_isRunning = false;
std::atomic<u32>                    s_decodes = 0, s_fullDecodes = 0;
HostWaitable*                       s_wake = nullptr;
HostWaitable*                       s_thread = nullptr;

constexpr u32 AMP_BYTES = 11;

struct AmpNote { u32 start = 0, end = 0; bool isThere = false; };
AmpNote ReadAmp(const std::vector<u8>& data) {
    AmpNote note;
    if (data.size() < AMP_BYTES || std::memcmp(data.data(), "AMP", 3))
        return note;
    note.isThere = true;
    std::memcpy(&note.start, &data[3], 4);
    std::memcpy(&note.end, &data[7], 4);
    return note;
}

class Mp3Reader {
public:
    explicit Mp3Reader(SndData data) : m_data(std::move(data)), m_amp(ReadAmp(*m_data)) {}
    ~Mp3Reader() { Close(); }

    bool Open() {
        Close();
        const size_t skip = m_amp.isThere ? AMP_BYTES : 0;
        m_mp3 = HostMp3Open(m_data->data() + skip, m_data->size() - skip, m_format.rate, m_format.channels);
        return m_mp3 != nullptr;
    }
    u32 Next(u8* out, u32 room) { return u32(std::max(HostMp3Next(m_mp3, out, room), 0)); }
    u32 FrameBytes() const { return (m_format.rate < 32000 ? 576 : 1152) * m_format.BlockBytes(); }
    const SndFormat& Format() const { return m_format; }
    const AmpNote& Amp() const { return m_amp; }
    size_t Size() const { return m_data->size(); }

private:
    void Close() {
        if (m_mp3)
            HostMp3Close(std::exchange(m_mp3, nullptr));
    }

    SndData       m_data;
    const AmpNote m_amp;
    HostMp3*      m_mp3 = nullptr;
    SndFormat     m_format;
};

class CDecodeTask : public CTask {
public:
    CDecodeTask(const SndDecodedPtr& result, SndData data, u32 flags, std::shared_ptr<CSndLoudness> loudness)
        : m_result(result), m_mp3(std::move(data)), m_flags(flags), m_loudness(std::move(loudness)) {
        ++s_decodes;
    }
    ~CDecodeTask() override { --s_decodes; }

protected:
    void Listen(const u8* data, size_t bytes) {
        if (m_loudness)
            m_loudness->Analyse({reinterpret_cast<const s16*>(data), bytes / 2}, m_mp3.Format().channels,
                                m_mp3.Format().rate);
    }
    u32 Finish(SndDecoded& result, SndVoicePtr voice, size_t bytes) {
        result.voice = std::move(voice);
        result.bytes = u32(bytes);
        result.format = m_mp3.Format();
        result.isDone = true;
        return 0;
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
        ++s_fullDecodes;
    }
    ~CFullDecode() override { --s_fullDecodes; }

    u32 Step() override {
        const SndDecodedPtr result = m_result.lock();
        if (!result)
            return 0;
        if (m_pcm.empty() && !m_mp3.Open())
            return Finish(*result, nullptr, 0);
        constexpr u32 frameMost = 4608;
        constexpr size_t most = 256 << 20;
        for (u32 i = 0; i < m_chunks; ++i) {
            const size_t size = m_pcm.size();
            m_pcm.resize(size + frameMost);
            const u32 bytes = m_mp3.Next(&m_pcm[size], frameMost);
            m_pcm.resize(size + bytes);
            if (m_pcm.size() > most)
                return Finish(*result, nullptr, 0);
            if (!bytes)
                return Deliver(*result);
        }
        return 1;
    }

private:
    u32 Deliver(SndDecoded& result) {
        const u64 block = m_mp3.Format().BlockBytes();
        auto toBytes = [&](u64 samples, u64 limit) { return size_t(std::min(samples * 2, limit) / block * block); };
        const size_t start = toBytes(m_mp3.Amp().start, m_pcm.size());
        const size_t bytes = m_pcm.size() - start - toBytes(m_mp3.Amp().end, m_pcm.size() - start);
        if (!bytes)
            return Finish(result, nullptr, 0);
        Listen(&m_pcm[start], bytes);
        return Finish(result, SndGetDevice().CreateBuffer(m_flags, m_mp3.Format(), u32(bytes), &m_pcm[start]), bytes);
    }

    std::vector<u8> m_pcm;
    const u32       m_chunks = SndGetQuality().chunks;      // read by the thread that asks
};

// The voice belongs to whoever asked for it: it falls silent the moment it is let go.
class CStreamDecode final : public CDecodeTask {
public:
    using CDecodeTask::CDecodeTask;

    u32 Step() override {
        constexpr u32 interval = 166;
        const SndDecodedPtr result = m_result.lock();
        if (!result)
            return 0;
        if (!m_ring)
            return Start(*result) ? interval : 0;
        CSndVoice& voice = *result->voice;
        const u32 position = voice.GetPosition();
        if (m_hasEnded && voice.IsPlaying() && (!m_write || position < m_write)) {
            // What is left lies ahead in one piece.
            if (m_write)
                Write(voice, m_ring - m_write);
            voice.PlayOut();
            return 0;
        }
        constexpr u32 distance = 32;        // to what is being played
        const u32 frame = m_mp3.FrameBytes(), room = (position + m_ring - m_write) % m_ring;
        if (room > frame + distance)
            Write(voice, (room - distance) / frame * frame);
        return interval;
    }

private:
    bool Start(SndDecoded& result) {
        constexpr u32 frames = 152;         // four seconds
        if (!m_mp3.Open())
            return Finish(result, nullptr, 0);
        m_ring = frames * m_mp3.FrameBytes();
        const SndVoicePtr voice = SndGetDevice().CreateBuffer(m_flags, m_mp3.Format(), m_ring, nullptr);
        if (!voice || !Write(*voice, m_ring))
            return Finish(result, nullptr, 0);
        Finish(result, voice, m_ring);
        return true;
    }

    bool Write(CSndVoice& voice, u32 bytes) {
        std::span<u8> parts[2];
        if (!voice.Lock(m_write, bytes, parts))
            return false;
        for (std::span<u8> part : parts)
            Fill(part);
        voice.Unlock();
        m_write = (m_write + bytes) % m_ring;
        return true;
    }

    // Whole frames as long as there are any, silence behind them.
    void Fill(std::span<u8> part) {
        bool isFresh = false;
        while (!part.empty() && !m_hasEnded) {
            const u32 bytes = m_mp3.Next(part.data(), u32(part.size()));
            Listen(part.data(), bytes);
            part = part.subspan(bytes);
            if (bytes) {
                isFresh = false;
                continue;
            }
            // A loop without a single frame would go round for ever.
            const bool loops = m_flags & (SND_LOOP | SND_TIMED) && !isFresh;
            m_hasEnded = !loops || !m_mp3.Open();
            isFresh = true;
        }
        std::fill(part.begin(), part.end(), u8(0));
    }

    u32  m_ring = 0, m_write = 0;
    bool m_hasEnded = false;
};

class CFade final : public CTask {
public:
    CFade(SndVoicePtr voice, u32 ms, s32 level)
        : m_voice(std::move(voice)), m_start(TimeGetRealMs()), m_ms(ms), m_level(level) {}

    u32 Step() override {
        constexpr u32 interval = 50;
        const u32 passed = TimeGetRealMs() - m_start;
        const f32 part = passed < m_ms ? 1 - f32(passed) / f32(m_ms) : 0;
        m_voice->SetVolume(std::clamp(SndLinearToMb(part) + m_level, -10000, 0));
        return part > 0 ? interval : 0;
    }

private:
    SndVoicePtr m_voice;
    const u32   m_start, m_ms;
    const s32   m_level;
};

void Queue(std::shared_ptr<CTask> task) {
    const std::lock_guard guard(s_lock);
    if (!s_isRunning)
        return;
    s_tasks.push_back(std::move(task));
    HostEventSet(s_wake);
}

// The time until one of the tasks wants to go on.
u32 StepTasks() {
    std::vector<std::shared_ptr<CTask>> tasks;
    {
        const std::lock_guard guard(s_lock);
        tasks = s_tasks;
    }
    u32 wait = HostForever;
    for (std::shared_ptr<CTask>& task : tasks) {
        if (!s_isRunning)
            break;
        if (const u32 interval = task->Step()) {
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
    constexpr size_t longest = 0x40000;     // to be decoded whole
    const AmpNote amp = ReadAmp(data);
    return data.size() > longest && !(flags & (SND_LOOP | SND_TIMED) && (amp.start || amp.end));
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

u32 SndDecodeCount() { return s_decodes; }
u32 SndFullDecodeCount() { return s_fullDecodes; }
