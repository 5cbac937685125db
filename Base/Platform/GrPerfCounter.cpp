#include "Base/Platform/GrPerfCounter.h"

#include "Base/Platform/ExeTime.h"

#include <algorithm>

namespace {

struct Second {
    u32 sum = 0, maximum = 0;
};

struct Counters {
    u32    frame[GR_PERF_COUNTERS] = {};          // the running frame
    u32    lastFrame[GR_PERF_COUNTERS] = {};
    Second running[GR_PERF_COUNTERS], last[GR_PERF_COUNTERS];
    u32    frames = 0, lastFrames = 0;            // of the running and of the last second
    u32    secondStart = 0;
};
Counters s_counters;

constexpr u32 SECOND_MS = 1000;

}  // namespace

void GrPerfAdd(u32 counter, u32 value) {
    ASSERT(counter < GR_PERF_COUNTERS);
    s_counters.frame[counter] += value;
}

u32 GrPerfGet(u32 counter, u32 mode) {
    ASSERT(counter < GR_PERF_COUNTERS);
    const Counters& c = s_counters;
    switch (mode) {
        case GR_PERF_THIS_FRAME:    return c.frame[counter];
        case GR_PERF_LAST_FRAME:    return c.lastFrame[counter];
        case GR_PERF_FRAME_AVERAGE: return c.last[counter].sum / std::max(c.lastFrames, 1u);
        case GR_PERF_PER_SECOND:    return c.last[counter].sum;
        case GR_PERF_FRAME_MAXIMUM: return c.last[counter].maximum;
    }
    FATAL("mode <= GR_PERF_FRAME_MAXIMUM");
}

void GrPerfEndFrame() {
    Counters& c = s_counters;
    GrPerfAdd(GR_PERF_FRAMES, 1);
    for (u32 i = 0; i < GR_PERF_COUNTERS; ++i) {
        c.running[i].sum += c.frame[i];
        c.running[i].maximum = std::max(c.running[i].maximum, c.frame[i]);
        c.lastFrame[i] = c.frame[i];
        c.frame[i] = 0;
    }
    ++c.frames;

    u32 now = ExeTimeGetMs();
    if (now - c.secondStart < SECOND_MS)
        return;
    std::copy(std::begin(c.running), std::end(c.running), c.last);
    std::fill(std::begin(c.running), std::end(c.running), Second{});
    c.lastFrames = c.frames;
    c.frames = 0;
    c.secondStart = now;
}
