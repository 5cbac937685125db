#include "Base/Patcher/DnTrack.h"

#include <algorithm>

DnProgress::DnProgress(const FcProgress& baseline, u32 nowMs)
    : m_baseline(baseline), m_updatedMs(nowMs), m_destroyed(baseline.destroyed) {}

DnLoad DnProgress::Update(FcState state, const FcProgress& progress, bool isOpen, u32 nowMs) {
    isOpen = isOpen || progress.isOpen;
    if (!isOpen)
        UpdateFraction(progress, nowMs);
    DnLoad load;
    load.fraction = m_fraction;
    load.percent = m_fraction * 100 / FULL;
    if (state == FcState::Failed) {
        load.phase = DnPhase::Failed;
    } else if (state == FcState::Connected || state == FcState::Done) {
        load.bytes = GetReceivedBytes(progress);
        load.rate = UpdateRate(load.bytes, nowMs);
        if (progress.finished != progress.created)
            load.phase = DnPhase::Downloading;
        else if (progress.destroyed != progress.created)
            load.phase = DnPhase::Decompressing;
        else if (m_fraction == FULL)
            load.phase = DnPhase::Loading;
        load.filesLeft = isOpen ? -1 : s32(progress.created - progress.destroyed);
    }
    return load;
}

// The sizes of the remaining files are unknown, so this assumes the average size of those downloaded so far.
u64 DnProgress::EstimateRemainingBytes(const FcProgress& progress) const {
    constexpr u64 usualSize = 15'360, trustedCount = 32;
    constexpr u64 reserve = 131'072;                // in case the remaining files are larger than the average
    const u64 received = GetReceivedBytes(progress);
    const u64 downloadedFiles = (progress.finished - progress.finishedWithoutDownload) -
                                (m_baseline.finished - m_baseline.finishedWithoutDownload);
    u64 averageSize = usualSize;
    if (downloadedFiles) {
        averageSize = (received - std::min<u64>(received, progress.fileReceived)) / downloadedFiles;
        // The average of only a few files says little, so the usual size still has some weight.
        if (downloadedFiles < trustedCount)
            averageSize =
                (averageSize * downloadedFiles + usualSize * (trustedCount - downloadedFiles)) / trustedCount;
    }
    const u64 remainingFiles = progress.created - progress.finished - progress.isReceiving;
    return remainingFiles * averageSize + (remainingFiles ? reserve : 0) + (progress.fileSize - progress.fileReceived);
}

// Estimates how many files an earlier run had already downloaded: they are completed faster than any download.
void DnProgress::UpdateInstantFiles(const FcProgress& progress, u32 nowMs) {
    constexpr u32 msPerFile = 10;
    const u32 expectedFiles = (nowMs - m_updatedMs) / msPerFile, completedFiles = progress.destroyed - m_destroyed;
    const u32 maxInstantFiles = progress.finishedWithoutDownload - m_baseline.finishedWithoutDownload;
    if (completedFiles > expectedFiles)
        m_instantFiles += completedFiles - expectedFiles;
    m_instantFiles = std::min(m_instantFiles, maxInstantFiles);
    m_updatedMs = nowMs;
    m_destroyed = progress.destroyed;
}

void DnProgress::UpdateFraction(const FcProgress& progress, u32 nowMs) {
    if (progress.destroyed == progress.created) {
        m_fraction = FULL;
        return;
    }
    UpdateInstantFiles(progress, nowMs);

    // The fraction never gets ahead of the files that are complete.
    const u64 ignoredFiles = m_instantFiles + m_baseline.destroyed;
    const u64 fileCount = progress.created > ignoredFiles ? progress.created - ignoredFiles : 0;
    const u64 completeCount = progress.destroyed > ignoredFiles ? progress.destroyed - ignoredFiles : 0;
    const u64 maxFraction = fileCount ? ((completeCount + 1) * FULL + fileCount / 2) / fileCount : FULL;

    // Spread the remaining bytes evenly over the remaining steps of the fraction. Each step is taken when its bytes
    // have arrived.
    const u64 received = GetReceivedBytes(progress), remainingBytes = EstimateRemainingBytes(progress);
    while (m_fraction < FULL - 1 && m_fraction < maxFraction) {
        const u64 remainingSteps = FULL - 1 - m_fraction;
        const u64 uncountedBytes = received - m_countedBytes;
        const u64 bytesPerStep = (uncountedBytes + remainingBytes + remainingSteps - 1) / remainingSteps;
        if (uncountedBytes < bytesPerStep)
            break;
        ++m_fraction;
        m_countedBytes += bytesPerStep;
    }
}

// Returns the bytes per second over the last samples. If the next sample is overdue, the delay is included, so the rate
// drops when the download stalls.
u32 DnProgress::UpdateRate(u64 received, u32 nowMs) {
    if (received > m_samples[0].bytes) {
        std::shift_right(std::begin(m_samples), std::end(m_samples), 1);
        m_samples[0] = {received, nowMs};
        m_sampleCount = std::min<u32>(m_sampleCount + 1, std::size(m_samples));
    }
    if (m_sampleCount < 2)
        return 0;
    const Sample &newest = m_samples[0], &oldest = m_samples[m_sampleCount - 1];
    u64 elapsedMs = newest.ms - oldest.ms;
    const u64 toleratedPauseMs = 2 * elapsedMs / (m_sampleCount - 1);    // twice the average time between two samples
    const u64 pauseMs = nowMs - newest.ms;
    if (pauseMs > toleratedPauseMs)
        elapsedMs += pauseMs - toleratedPauseMs;
    return elapsedMs ? u32((elapsedMs / 2 + (newest.bytes - oldest.bytes) * 1'000) / elapsedMs) : 0;
}
