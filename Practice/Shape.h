#pragma once
#include "Practice/ModelFile.h"

// Shapes that practice models are made of.

struct ShapeRing { Vec3 centre; f32 width, depth; };            // half of each
struct ShapeSquare { f32 left = 0, top = 0, right = 1, bottom = 1; };       // of the texture

// A surface through rings that lie around a line from top to bottom. The texture goes once around it, from the side by
// the front. Without steps for rounding its ends are open.
void ShapeAddRound(ModelMesh& mesh, u32 bone, std::vector<ShapeRing> rings, const ShapeSquare& square, u32 sides,
                   u32 rounding);
