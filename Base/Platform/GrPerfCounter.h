#pragma once
#include "Base/rtl/Types.h"

// The renderer's statistics, for the performance graphs and for the game server, which asks for the frame rate.

enum GrPerfCounter : u32 {
    GR_PERF_DRAW_CALLS = 2,
    GR_PERF_FRAMES = 4,
    GR_PERF_LIGHTS = 5,               // maximum number of lights that affect one model in the frame
    GR_PERF_TEXTURE_SETS_FIRST_PASS = 6,
    GR_PERF_TEXTURE_SETS = 7,
    GR_PERF_TRIANGLES = 12,
    GR_PERF_VERTICES = 14,
    GR_PERF_VERTICES_SKINNED = 15,
    GR_PERF_TEXTURE_BYTES = 16,
    GR_PERF_VIDEO_BYTES = 17,         // including render targets
    GR_PERF_COUNTER_COUNT,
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
void GrPerfEndFrame();                          // called by the renderer after each frame
