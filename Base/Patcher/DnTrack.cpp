#include "Base/Patcher/DnTrack.h"

#include <algorithm>

DnProgress::DnProgress(const FcProgress& baseline, u32 nowMs)
    : m_baseline(baseline), m_updatedMs(nowMs), m_destroyed(baseline.destroyed) {}

DnLoad DnProgress::Update(FcState state, const FcProgress& progress, bool isOpen, u32 nowMs) {
    isOpen = isOpen || progress.isOpen;
    if (!isOpen)
        Estimate(progress, nowMs);
    DnLoad load;
    load.fraction = m_fraction;
    load.percent = m_fraction * 100 / FULL;
    if (state == FcState::Failed) {
        load.phase = DnPhase::Failed;
    } else if (state == FcState::Connected || state == FcState::Done) {
        load.bytes = Received(progress);
        load.rate = Rate(load.bytes, nowMs);
        load.phase = progress.finished != progress.created    ? DnPhase::Downloading
                     : progress.destroyed != progress.created ? DnPhase::Decompressing
                     : m_fraction == FULL                     ? DnPhase::Loading
                                                              : DnPhase::Connecting;
        load.filesLeft = isOpen ? -1 : s32(progress.created - progress.destroyed);
    }
    return load;
}

// Nobody knows how large the files are that are still to come: the ones so far tell what to expect. The fraction only
// moves on when the bytes for the next step of it are there, and never beyond the share of the files that are done.
void DnProgress::Estimate(const FcProgress& progress, u32 nowMs) {
    constexpr u64 usualSize = 15'360, trustedCount = 32, reserve = 131'072;
    constexpr u32 msPerFile = 10;

    if (progress.destroyed == progress.created) {
        m_fraction = FULL;
        return;
    }
    const u64 received = Received(progress);
    const u64 downloaded = (progress.finished - progress.finishedWithoutDownload) -
                           (m_baseline.finished - m_baseline.finishedWithoutDownload);
    u64 size = usualSize;
    if (downloaded) {
        size = (received - std::min<u64>(received, progress.fileReceived)) / downloaded;
        if (downloaded < trustedCount)
            size = (size * downloaded + usualSize * (trustedCount - downloaded)) / trustedCount;
    }
    const u64 filesToCome = progress.created - progress.finished - progress.isReceiving;
    const u64 bytesToCome = filesToCome * size + (filesToCome ? reserve : 0) +
                            (progress.fileSize - progress.fileReceived);

    const u32 expected = (nowMs - m_updatedMs) / msPerFile, done = progress.destroyed - m_destroyed;
    const u32 kept = progress.finishedWithoutDownload - m_baseline.finishedWithoutDownload;
    m_credited = std::min(m_credited + (done > expected ? done - expected : 0), kept);
    m_updatedMs = nowMs;
    m_destroyed = progress.destroyed;

    const u64 before = m_credited + m_baseline.destroyed;
    const u64 files = progress.created > before ? progress.created - before : 0;
    const u64 filesDone = progress.destroyed > before ? progress.destroyed - before : 0;
    const u64 highest = files ? ((filesDone + 1) * FULL + files / 2) / files : FULL;
    while (m_fraction < FULL - 1 && m_fraction < highest) {
        const u64 left = FULL - 1 - m_fraction;
        const u64 unused = received - m_consumed;
        const u64 step = (unused + bytesToCome + left - 1) / left;
        if (unused < step)
            break;
        ++m_fraction;
        m_consumed += step;
    }
}

// Over the last samples; a pause counts once it is longer than usual.
u32 DnProgress::Rate(u64 received, u32 nowMs) {
    if (received > m_samples[0].bytes) {
        std::shift_right(std::begin(m_samples), std::end(m_samples), 1);
        m_samples[0] = {received, nowMs};
        m_sampleCount = std::min<u32>(m_sampleCount + 1, std::size(m_samples));
    }
    if (m_sampleCount < 2)
        return 0;
    const Sample &newest = m_samples[0], &oldest = m_samples[m_sampleCount - 1];
    u64 ms = newest.ms - oldest.ms;
    const u64 usualPause = 2 * ms / (m_sampleCount - 1), pause = nowMs - newest.ms;
    if (pause > usualPause)
        ms += pause - usualPause;
    return ms ? u32((ms / 2 + (newest.bytes - oldest.bytes) * 1'000) / ms) : 0;
}
