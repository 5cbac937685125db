/*
 * Collects counts for the running frame and sums them up over intervals of about a second.
 * GrPerfAdd changes only the running frame. GrPerfEndFrame closes that frame and, when the
 * interval is over, stores its totals, from which GrPerfGet answers the per-second modes. All of
 * them share one static object.
 */
#include "Base/Platform/GrPerfCounter.h"

#include "Base/Platform/ExeTime.h"

#include <algorithm>
#include <iterator>

namespace {

// The values of a counter in the frames of one second.
struct SecondTotals {
    u32 sum = 0, maximum = 0;
};

struct Counters {
    u32          currentFrame[GR_PERF_COUNTER_COUNT] = {};
    u32          previousFrame[GR_PERF_COUNTER_COUNT] = {};
    SecondTotals currentSecond[GR_PERF_COUNTER_COUNT], previousSecond[GR_PERF_COUNTER_COUNT];
    u32          currentSecondFrames = 0, previousSecondFrames = 0;      // number of frames
    u32          secondStartMs = 0;
};
Counters s_counters;

constexpr u32 SECOND_MS = 1000;

}  // namespace

void GrPerfAdd(u32 counter, u32 value) {
    ASSERT(counter < GR_PERF_COUNTER_COUNT);
    s_counters.currentFrame[counter] += value;
}

u32 GrPerfGet(u32 counter, u32 mode) {
    ASSERT(counter < GR_PERF_COUNTER_COUNT);
    const Counters& counters = s_counters;
    switch (mode) {
    case GR_PERF_THIS_FRAME: return counters.currentFrame[counter];
    case GR_PERF_LAST_FRAME: return counters.previousFrame[counter];
    case GR_PERF_FRAME_AVERAGE:
        // The division rounds down: a sum of 1000 over 60 frames gives 16. The minimum of 1 avoids
        // a division by zero before the first totals are stored.
        return counters.previousSecond[counter].sum / std::max(counters.previousSecondFrames, 1u);
    case GR_PERF_PER_SECOND: return counters.previousSecond[counter].sum;
    case GR_PERF_FRAME_MAXIMUM: return counters.previousSecond[counter].maximum;
    }
    FATAL("mode <= GR_PERF_FRAME_MAXIMUM");
}

void GrPerfEndFrame() {
    Counters& counters = s_counters;
    // This must come before the loop, which adds the frame's values to the totals and then clears
    // them.
    GrPerfAdd(GR_PERF_FRAMES, 1);
    for (u32 i = 0; i < GR_PERF_COUNTER_COUNT; ++i) {
        SecondTotals& totals = counters.currentSecond[i];
        totals.sum += counters.currentFrame[i];
        totals.maximum = std::max(totals.maximum, counters.currentFrame[i]);
        counters.previousFrame[i] = counters.currentFrame[i];
        counters.currentFrame[i] = 0;
    }
    ++counters.currentSecondFrames;

    // At the end of each second, store its totals for GrPerfGet.
    u32 nowMs = ExeTimeGetMs();
    // The unsigned difference stays correct when the clock wraps around. An interval ends only
    // with a frame, so it can exceed a second: frames of 400 ms close it after 1200 ms.
    if (nowMs - counters.secondStartMs < SECOND_MS)
        return;
    std::copy(std::begin(counters.currentSecond), std::end(counters.currentSecond), counters.previousSecond);
    std::fill(std::begin(counters.currentSecond), std::end(counters.currentSecond), SecondTotals{});
    counters.previousSecondFrames = counters.currentSecondFrames;
    counters.currentSecondFrames = 0;
    counters.secondStartMs = nowMs;
}
