/*
 * Keeps the latest sample of each performance graph. Callers address a graph by its handle, and
 * device back ends by its numeric id. Creation copies the names and colours into the graph. Each
 * new sample overwrites the previous one and, if a device is initialised, goes out in a packet
 * with the graph's id, by which GrPerfGraphGetInfo() finds the names, colours and range.
 */
#include "Engine/Graphics/GrPerf.h"
#include "Base/Platform/Prop.h"
#include "Engine/Graphics/GrDevInt.h"
#include "Engine/Graphics/GrServices.h"

#include <algorithm>

class CGrPerfGraph final : public CGrIdObject {
public:
    CGrPerfGraph() { Register(GR_ID_PERF_GRAPH); }

    std::u16string name;
    std::vector<std::u16string> seriesNames;
    // Points into the strings of `seriesNames`, which must stay unchanged after creation.
    std::vector<const char16_t*> seriesNamePointers;
    std::vector<GrColor> colors;
    GrPerfRange range{};
    u32 toggles = 0;
    std::vector<f32> sample;
};

HGrPerfGraph GrPerfGraphCreate(const char16_t* name, u32 seriesCount, const char16_t* const* seriesNames,
                               const GrColor* colors, const GrPerfRange& range) {
    ASSERT(PropIsInteractive());
    ASSERT(seriesCount >= 1 && seriesCount <= 32);
    auto* graph = new CGrPerfGraph;
    graph->name = name;
    graph->seriesNames.assign(seriesNames, seriesNames + seriesCount);
    // The vector has to be complete here: growing it later could move short strings, whose
    // characters may lie inside the string objects.
    for (const std::u16string& series : graph->seriesNames)
        graph->seriesNamePointers.push_back(series.c_str());
    graph->colors.assign(colors, colors + seriesCount);
    graph->range = range;
    graph->sample.resize(seriesCount);
    return HandleCreate(graph, "HGrPerfGraph", HandleKey("grpg"));
}

void GrPerfGraphAddSample(HGrPerfGraph handle, const f32* values) {
    auto* graph = static_cast<CGrPerfGraph*>(GrHandleDeref(GR_ID_PERF_GRAPH, handle));
    // Reads one value for each series, so `values` must have at least that many. The sample is
    // kept even if there is no device to send it to.
    std::copy(values, values + graph->sample.size(), graph->sample.begin());
    if (!GrDevExists() || !GrDevGet(nullptr)->isInitialised)
        return;
    DdiPerfSample packet{};                       // sent immediately, because `values` only points to the sample
    packet.size = sizeof(packet);
    packet.code = DDI_PERF_SAMPLE;
    packet.graphId = graph->Id();
    packet.values = graph->sample.data();
    GrDdiSend(GrDevGetCurrentId(), packet);
}

void GrPerfGraphGetInfo(u32 graphId, GrPerfGraphInfo& info) {
    info = {};
    // For an unknown id, `info` stays cleared, and its `seriesCount` of 0 tells the caller that
    // there is no graph.
    if (!GrIdIsValid(GR_ID_PERF_GRAPH, graphId))
        return;
    auto* graph = GrIdDeref<CGrPerfGraph>(GR_ID_PERF_GRAPH, graphId);
    info.name = graph->name.c_str();
    info.seriesCount = u32(graph->sample.size());
    info.seriesNames = graph->seriesNamePointers.data();
    info.colors = graph->colors.data();
    info.minimum = graph->range.minimum;
    info.maximum = graph->range.maximum;
    // No graph has named toggles, so `toggleCount` stays 0.
    info.toggles = graph->toggles;
}

void GrPerfGraphSetToggles(u32 graphId, u32 toggles) {
    GrIdDeref<CGrPerfGraph>(GR_ID_PERF_GRAPH, graphId)->toggles = toggles;
}
