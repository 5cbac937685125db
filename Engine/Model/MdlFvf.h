#pragma once
#include "Engine/Graphics/GrFvf.h"

#include <span>

// Model files have a vertex format word of their own: bits 0 to 3 are the renderer's, 4 to 11 the texture-coordinate
// sets, 12 the tangent and 13 the binormal.

using MdlFvfWord = u32;

FvfWord MdlFvfToRenderer(MdlFvfWord word);
MdlFvfWord MdlFvfBuild(bool withNormal, bool withTangent, bool withBinormal, bool withGroups, u32 texSets);

struct MdlFvfSource {
    std::span<const Vec3> positions, normals, tangents, binormals;
    std::span<const Vec2> texCoords;              // all of set 0, then of set 1 and so on
    std::span<const u16>  groupRuns;              // how many vertices in a row each bone group has
};
// Makes whole vertices of their components.
void MdlFvfWriteVertices(u8* out, FvfWord word, u32 vertexCount, const MdlFvfSource& source);

// Whether two vertices show the same place of every texture, to a 256th.
bool MdlFvfTexCoordsEqual(FvfWord word, const u8* a, const u8* b);
