#pragma once
#include "Base/Archive/FcRequest.h"

// The progress of a download, for windows that show it.

enum class DnPhase : u32 { Connecting = 0, Downloading = 2, Decompressing = 3, Loading = 4, Failed = 5 };

struct DnLoad {
    DnPhase phase = DnPhase::Connecting;
    u32 percent = 0;
    u32 fraction = 0;                       // of 4,096; never decreases
    u64 bytes = 0;
    u32 rate = 0;                           // bytes per second
    s32 filesLeft = -1;                     // -1: not known yet
    bool operator==(const DnLoad&) const = default;
};

// Calculates the progress from the file cache's counters. Downloads before `baseline` aren't included.
class DnProgress {
public:
    static constexpr u32 FULL = 4'096;
    DnProgress() = default;
    DnProgress(const FcProgress& baseline, u32 nowMs);

    // `isTotalUnknown`: more files will be requested, so the number of files isn't known yet.
    DnLoad Update(FcState state, const FcProgress& progress, bool isTotalUnknown, u32 nowMs);
    u64 GetReceivedBytes(const FcProgress& progress) const { return progress.received - m_baseline.received; }

private:
    u64  EstimateFileSize(const FcProgress& progress) const;
    u64  EstimateRemainingBytes(const FcProgress& progress) const;
    u64  GetMaxFraction(const FcProgress& progress) const;
    void UpdateInstantFiles(const FcProgress& progress, u32 nowMs);
    void UpdateFraction(const FcProgress& progress, u32 nowMs);
    void AddSample(u64 received, u32 nowMs);
    u32  GetRate(u32 nowMs) const;

    FcProgress m_baseline;
    u32 m_fraction = 0;
    u32 m_updatedMs = 0;
    u32 m_readyFiles = 0;                   // at the last update
    u32 m_instantFiles = 0;                 // files that took no time, because an earlier run had downloaded them
    u64 m_bytesInFraction = 0;              // received bytes that `m_fraction` already includes

    struct Sample { u64 bytes; u32 ms; };
    Sample m_samples[8] = {};               // newest first
    u32 m_sampleCount = 0;
};
