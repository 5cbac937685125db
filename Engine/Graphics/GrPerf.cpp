#include "Engine/Graphics/GrPerf.h"
#include "Base/Platform/ExeTime.h"
#include "Base/Platform/Prop.h"
#include "Engine/Graphics/GrDevInt.h"
#include "Engine/Graphics/GrServices.h"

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

class CGrPerfGraph final : public CGrIdObject {
public:
    CGrPerfGraph() { Register(GR_ID_PERF_GRAPH); }

    std::u16string name;
    std::vector<std::u16string> seriesNames;
    std::vector<const char16_t*> seriesNamePointers;
    std::vector<GrColor> colors;
    GrPerfRange range{};
    u32 toggles = 0;
    std::vector<f32> sample;
};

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

HGrPerfGraph GrPerfGraphCreate(const char16_t* name, u32 seriesCount, const char16_t* const* seriesNames,
                               const GrColor* colors, const GrPerfRange& range) {
    ASSERT(PropIsInteractive());
    ASSERT(seriesCount >= 1 && seriesCount <= 32);
    auto* graph = new CGrPerfGraph;
    graph->name = name;
    graph->seriesNames.assign(seriesNames, seriesNames + seriesCount);
    for (const std::u16string& series : graph->seriesNames)
        graph->seriesNamePointers.push_back(series.c_str());
    graph->colors.assign(colors, colors + seriesCount);
    graph->range = range;
    graph->sample.resize(seriesCount);
    return HandleCreate(graph, "HGrPerfGraph", HandleKey("grpg"));
}

void GrPerfGraphAddSample(HGrPerfGraph handle, const f32* values) {
    auto* graph = static_cast<CGrPerfGraph*>(GrHandleDeref(GR_ID_PERF_GRAPH, handle));
    std::copy(values, values + graph->sample.size(), graph->sample.begin());
    if (!GrDevExists() || !GrDevGet(nullptr)->initialised)
        return;
    DdiPerfSample packet{};
    packet.size = sizeof(packet);
    packet.code = DDI_PERF_SAMPLE;
    packet.graphId = graph->Id();
    packet.values = graph->sample.data();
    GrDdiSend(GrDevGetCurrentId(), packet);
}

void GrPerfGraphGetInfo(u32 graphId, GrPerfGraphInfo& out) {
    out = {};
    if (!GrIdIsValid(GR_ID_PERF_GRAPH, graphId))
        return;
    auto* graph = GrIdDeref<CGrPerfGraph>(GR_ID_PERF_GRAPH, graphId);
    out.name = graph->name.c_str();
    out.seriesCount = u32(graph->sample.size());
    out.seriesNames = graph->seriesNamePointers.data();
    out.colors = graph->colors.data();
    out.minimum = graph->range.minimum;
    out.maximum = graph->range.maximum;
    out.toggles = graph->toggles;
}

void GrPerfGraphSetToggles(u32 graphId, u32 toggles) {
    GrIdDeref<CGrPerfGraph>(GR_ID_PERF_GRAPH, graphId)->toggles = toggles;
}
