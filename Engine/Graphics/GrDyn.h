/*
 * Lets callers fill a dynaset through its handle: create it, then lock, write and unlock its
 * vertices and indices, or copy the indices in directly.
 */
#pragma once
#include "Engine/Graphics/GrFvf.h"
#include "Engine/Graphics/GrTypes.h"

// Geometry that changes from frame to frame.

HGrDynaset GrDynasetCreate(FvfWord format, u32 transformSlot);
void* GrDynasetLockVertices(HGrDynaset dynaset, u32 count);
void GrDynasetUnlockVertices(HGrDynaset dynaset, const Vec3& min, const Vec3& max);
u16* GrDynasetLockIndices(HGrDynaset dynaset, u32 count);
void GrDynasetUnlockIndices(HGrDynaset dynaset);
void GrDynasetSetIndices(HGrDynaset dynaset, u32 count, const u16* indices);
