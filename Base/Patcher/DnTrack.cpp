#include "Base/Patcher/DnTrack.h"

#include <algorithm>

DnProgress::DnProgress(const FcProgress& baseline, u32 nowMs)
    : m_baseline(baseline), m_updatedMs(nowMs), m_readyFiles(baseline.ready) {}

// Returns the phase while a server is connected.
static DnPhase GetPhase(const FcProgress& progress, bool isComplete) {
    if (progress.finished != progress.requested)
        return DnPhase::Downloading;
    if (progress.ready != progress.requested)
        return DnPhase::Decompressing;
    if (isComplete)
        return DnPhase::Loading;
    return DnPhase::Connecting;                     // all files are ready, but more will be requested
}

DnLoad DnProgress::Update(FcState state, const FcProgress& progress, bool isTotalUnknown, u32 nowMs) {
    const bool isTotalKnown = !isTotalUnknown && !progress.isOpen;
    if (isTotalKnown)
        UpdateFraction(progress, nowMs);
    DnLoad load;
    load.fraction = m_fraction;
    load.percent = m_fraction * 100 / FULL;
    if (state == FcState::Failed) {
        load.phase = DnPhase::Failed;
    } else if (state == FcState::Connected || state == FcState::Done) {
        load.bytes = GetReceivedBytes(progress);
        AddSample(load.bytes, nowMs);
        load.rate = GetRate(nowMs);
        load.phase = GetPhase(progress, m_fraction == FULL);
        load.filesLeft = isTotalKnown ? s32(progress.requested - progress.ready) : -1;
    }
    return load;
}

// The sizes of the remaining files are unknown, so this returns the average size of those downloaded so far.
u64 DnProgress::EstimateFileSize(const FcProgress& progress) const {
    constexpr u64 usualSize = 15'360, trustedCount = 32;
    const u64 downloadedFiles = (progress.finished - progress.finishedWithoutDownload) -
                                (m_baseline.finished - m_baseline.finishedWithoutDownload);
    if (!downloadedFiles)
        return usualSize;
    const u64 received = GetReceivedBytes(progress);
    const u64 receivedOfCurrentFile = std::min<u64>(received, progress.fileReceived);
    const u64 averageSize = (received - receivedOfCurrentFile) / downloadedFiles;
    if (downloadedFiles >= trustedCount)
        return averageSize;
    // The average of only a few files says little, so the usual size still has some weight.
    return (averageSize * downloadedFiles + usualSize * (trustedCount - downloadedFiles)) / trustedCount;
}

u64 DnProgress::EstimateRemainingBytes(const FcProgress& progress) const {
    constexpr u64 reserve = 131'072;                // in case the remaining files are larger than the average
    const u64 remainingOfCurrentFile = progress.fileSize - progress.fileReceived;
    const u64 remainingFiles = progress.requested - progress.finished - progress.isReceiving;
    if (!remainingFiles)
        return remainingOfCurrentFile;
    return remainingFiles * EstimateFileSize(progress) + reserve + remainingOfCurrentFile;
}

// Estimates how many files an earlier run had already downloaded: they are completed faster than any download.
void DnProgress::UpdateInstantFiles(const FcProgress& progress, u32 nowMs) {
    constexpr u32 msPerFile = 10;
    const u32 expectedFiles = (nowMs - m_updatedMs) / msPerFile, completedFiles = progress.ready - m_readyFiles;
    const u32 maxInstantFiles = progress.finishedWithoutDownload - m_baseline.finishedWithoutDownload;
    if (completedFiles > expectedFiles)
        m_instantFiles += completedFiles - expectedFiles;
    m_instantFiles = std::min(m_instantFiles, maxInstantFiles);
    m_updatedMs = nowMs;
    m_readyFiles = progress.ready;
}

// Returns the fraction of the files that are ready. The file in progress counts as ready, so that the fraction can also
// rise while that file arrives.
u64 DnProgress::GetMaxFraction(const FcProgress& progress) const {
    const u64 ignoredFiles = m_instantFiles + m_baseline.ready;
    const u64 fileCount = progress.requested > ignoredFiles ? progress.requested - ignoredFiles : 0;
    const u64 readyCount = progress.ready > ignoredFiles ? progress.ready - ignoredFiles : 0;
    if (!fileCount)
        return FULL;
    const u64 rounding = fileCount / 2;
    return ((readyCount + 1) * FULL + rounding) / fileCount;
}

// Spreads the bytes evenly over the progress bar's remaining steps, and returns how many the next step needs.
static u64 GetBytesOfNextStep(u64 bytesToSpread, u64 fraction) {
    const u64 remainingSteps = DnProgress::FULL - 1 - fraction;
    return (bytesToSpread + remainingSteps - 1) / remainingSteps;       // rounded up
}

// Moves the progress bar by as many steps as the received bytes allow: each step needs a certain number of bytes. The
// bar never gets ahead of the files that are ready.
void DnProgress::UpdateFraction(const FcProgress& progress, u32 nowMs) {
    if (progress.ready == progress.requested) {
        m_fraction = FULL;
        return;
    }
    UpdateInstantFiles(progress, nowMs);
    const u64 maxFraction = GetMaxFraction(progress);

    // The estimate of the remaining bytes changes with every call, but the bar never goes back. So only the bytes that
    // it doesn't include yet are spread over the remaining steps.
    const u64 received = GetReceivedBytes(progress), remainingBytes = EstimateRemainingBytes(progress);
    while (m_fraction < FULL - 1 && m_fraction < maxFraction) {
        const u64 newBytes = received - m_bytesInFraction;
        const u64 bytesOfNextStep = GetBytesOfNextStep(newBytes + remainingBytes, m_fraction);
        if (newBytes < bytesOfNextStep)
            break;
        ++m_fraction;
        m_bytesInFraction += bytesOfNextStep;
    }
}

// Adds a sample if more bytes have arrived since the newest one.
void DnProgress::AddSample(u64 received, u32 nowMs) {
    if (received <= m_samples[0].bytes)
        return;
    std::shift_right(std::begin(m_samples), std::end(m_samples), 1);
    m_samples[0] = {received, nowMs};
    m_sampleCount = std::min<u32>(m_sampleCount + 1, std::size(m_samples));
}

// Returns the bytes per second over the last samples. If the next sample is overdue, the delay is included, so the rate
// drops when the download stalls.
u32 DnProgress::GetRate(u32 nowMs) const {
    if (m_sampleCount < 2)
        return 0;
    const Sample &newest = m_samples[0], &oldest = m_samples[m_sampleCount - 1];
    u64 elapsedMs = newest.ms - oldest.ms;
    const u64 toleratedPauseMs = 2 * elapsedMs / (m_sampleCount - 1);    // twice the average time between two samples
    const u64 pauseMs = nowMs - newest.ms;
    if (pauseMs > toleratedPauseMs)
        elapsedMs += pauseMs - toleratedPauseMs;
    if (!elapsedMs)
        return 0;
    const u64 bytes = newest.bytes - oldest.bytes, rounding = elapsedMs / 2;
    return u32((bytes * 1'000 + rounding) / elapsedMs);
}
