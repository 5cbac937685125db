/*
 * Creates graphs with 1 to 32 series and passes samples to them, whose values are copied during
 * the call.
 */
#pragma once
#include "Base/Platform/GrPerfCounter.h"
#include "Engine/Graphics/GrTypes.h"

struct GrPerfRange { f32 minimum, maximum; };
HGrPerfGraph GrPerfGraphCreate(const char16_t* name, u32 seriesCount, const char16_t* const* seriesNames,
                               const GrColor* colors, const GrPerfRange& range);
void GrPerfGraphAddSample(HGrPerfGraph graph, const f32* values);             // one for each series
