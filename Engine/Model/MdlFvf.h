#pragma once
#include "Engine/Graphics/GrFvf.h"

#include <span>

// The vertex format of model files. Bits 0 to 3 are the same as in the renderer's format, bits 4 to 11 are the sets of
// texture coordinates, bit 12 the tangent, and bit 13 the binormal.

using MdlFvfWord = u32;

FvfWord MdlFvfToRenderer(MdlFvfWord format);
MdlFvfWord MdlFvfBuild(bool withNormal, bool withTangent, bool withBinormal, bool withGroups, u32 texSets);

struct MdlFvfSource {
    std::span<const Vec3> positions, normals, tangents, binormals;
    std::span<const Vec2> texCoords;              // all coordinates of set 0, then those of set 1, and so on
    std::span<const u16>  groupRuns;              // for each bone group, how many consecutive vertices have it
};
// Writes the vertices from arrays of their components.
void MdlFvfWriteVertices(u8* out, FvfWord format, u32 vertexCount, const MdlFvfSource& source);

// Returns whether all texture coordinates of two vertices are equal, with a tolerance of 1/256.
bool MdlFvfTexCoordsEqual(FvfWord format, const u8* a, const u8* b);
