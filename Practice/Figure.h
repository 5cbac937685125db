#pragma once
#include "Practice/ModelFile.h"

// A figure 72 units tall that stands at the origin, looks along y and breathes or runs, put together from rounded pieces
// like a painter's wooden model.

enum FigureColor : u32 { FIGURE_SKIN, FIGURE_CLOTH, FIGURE_LEATHER, FIGURE_HAIR, FIGURE_METAL, FIGURE_COLORS };
std::vector<u8> FigureDrawTexture(const u32 (&colors)[FIGURE_COLORS]);       // 0xRRGGBB; a picture file

enum class FigurePiece { Head, Torso, Arms, Legs, Feet };
ModelMesh FigureMakePiece(FigurePiece piece);

constexpr u32 FIGURE_IDLE = 0x8985FC38, FIGURE_RUN = 0xC2420D5A;             // sequences that the client asks for
// Bones, sequences and the places where things are held.
void FigureAddSkeleton(ModelFile& model);
