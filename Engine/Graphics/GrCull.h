#pragma once
#include "Base/rtl/Math.h"

#include <span>

// Finds the cells of a horizontal grid that the current view can show, whatever the height of the objects in them.

struct GrSpan { s32 first, end; };                // columns; empty if both are equal
// `origin` is a corner of the grid. If the height of the cells is negative, the rows continue towards smaller y.
void GrCullGroundGrid(const Vec2& origin, const Vec2& cellSize, std::span<GrSpan> rows);
