#pragma once
#include "Engine/Map/MapQuery.h"

#include <array>
#include <memory>

// Determines which parts of the ground the camera sees (see MapGetVisibilityBits). Lines of sight run from the camera
// over a grid with the ground's heights, until they are above everything.

class TrnTerrain;

// The heights of the objects on a map's ground. A tower, for example, may be visible behind a hill that hides the
// ground at its foot.
class MapVisData {
public:
    static constexpr u32 BLOCK = 16;              // width and height in squares
    using Tops = std::array<f32, BLOCK * BLOCK>;  // infinity if nothing is there

    bool Import(const Rect& mapRect, std::span<const u8> data);
    const Tops* Find(u32 column, u32 row) const;  // of a block, or null
    f32  Margin() const { return m_margin; }

private:
    f32 m_margin = 0;
    u32 m_columns = 0;
    std::vector<std::unique_ptr<Tops>> m_blocks;
};

void MapVisReset();                               // call this when the map changes
struct MapVisResult {
    bool hasChanged;
    bool isWaterVisible;
};
// Updates the visibility for the current view. Without `data`, objects of a standard height are assumed everywhere.
MapVisResult MapVisUpdate(const Rect& mapRect, const TrnTerrain& terrain, const MapVisData* data, const Vec3& eye,
                          f32 waterHeight);
void MapVisMarkAllVisible();

// For developers: adds a model of the squares around the camera, where visible ones are green, and a chart of all
// squares in a corner of the screen. Don't call GrModelsCaptureView for these models: it has already been done.
struct MapRecord;
void MapVisDrawDisplay(MapRecord& map, std::vector<HGrModel>& models);
