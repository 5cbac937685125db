#pragma once
#include "Base/rtl/Math.h"

#include <span>

// Which cells of a grid over the ground the current view can show at all, whatever stands on them.

struct GrSpan { s32 first, end; };                // columns; empty when equal
// The grid's corner lies at the origin. With a negative cell height its rows go towards smaller y.
void GrCullGroundGrid(const Vec2& origin, const Vec2& cell, std::span<GrSpan> rows);
