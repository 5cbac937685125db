#pragma once
#include "Practice/ModelFile.h"

// Shapes for building practice models.

struct ShapeRing { Vec3 centre; f32 width, depth; };            // half of the width and of the depth
struct ShapeSquare { f32 left = 0, top = 0, right = 1, bottom = 1; };       // a part of the texture

// Adds a surface through a stack of horizontal rings, from top to bottom. The texture goes around the surface once,
// starting at +x and continuing to the front, which is +y. `rounding` is the number of steps that round off the ends.
// If it is 0, the ends are open.
void ShapeAddRound(ModelMesh& mesh, u32 bone, std::vector<ShapeRing> rings, const ShapeSquare& square, u32 sides,
                   u32 rounding);
