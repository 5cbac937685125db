#pragma once
#include "Engine/Graphics/GrTypes.h"

enum GrPerfCounter : u32 {
    GR_PERF_DRAW_CALLS = 2,
    GR_PERF_FRAMES = 4,
    GR_PERF_LIGHTS = 5,               // largest selection of the frame
    GR_PERF_TEXTURE_SETS_FIRST_PASS = 6,
    GR_PERF_TEXTURE_SETS = 7,
    GR_PERF_TRIANGLES = 12,
    GR_PERF_VERTICES = 14,
    GR_PERF_VERTICES_SKINNED = 15,
    GR_PERF_TEXTURE_BYTES = 16,
    GR_PERF_VIDEO_BYTES = 17,         // with render targets
    GR_PERF_COUNTERS,
};

enum GrPerfMode : u32 {
    GR_PERF_THIS_FRAME,
    GR_PERF_LAST_FRAME,
    GR_PERF_FRAME_AVERAGE,            // over the last second
    GR_PERF_PER_SECOND,
    GR_PERF_FRAME_MAXIMUM,            // of the last second
};

void GrPerfAdd(u32 counter, u32 value);
u32  GrPerfGet(u32 counter, u32 mode);

struct GrPerfRange { f32 minimum, maximum; };
HGrPerfGraph GrPerfGraphCreate(const char16_t* name, u32 seriesCount, const char16_t* const* seriesNames,
                               const GrColor* colors, const GrPerfRange& range);
void GrPerfGraphAddSample(HGrPerfGraph graph, const f32* values);             // one for each series
