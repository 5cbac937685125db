#pragma once
#include "Engine/Map/MapQuery.h"

#include <array>
#include <memory>

// What of the ground can be seen from the eye: see MapGetVisibilityBits. Sight lines run from the eye over a grid of
// the ground's heights until they rise above everything.

class TrnTerrain;

// How high things stand on the ground of a map: towers are seen over a hill that hides their foot.
class MapVisData {
public:
    static constexpr u32 BLOCK = 16;              // squares either way
    using Tops = std::array<f32, BLOCK * BLOCK>;  // infinite where nothing stands

    bool Import(const Rect& mapRect, std::span<const u8> data);
    const Tops* Find(u32 column, u32 row) const;  // of a block, or null
    f32  Margin() const { return m_margin; }

private:
    f32 m_margin = 0;
    u32 m_columns = 0;
    std::vector<std::unique_ptr<Tops>> m_blocks;
};

void MapVisReset();                               // for another map
struct MapVisResult {
    bool hasChanged;
    bool isWaterVisible;
};
// For the current view. Without data of the map only its ground counts.
MapVisResult MapVisUpdate(const Rect& mapRect, const TrnTerrain& terrain, const MapVisData* data, const Vec3& eye,
                          f32 waterHeight);
void MapVisMarkAllVisible();

// For developers: adds the squares around the eye, green where they are seen, and a chart of them in a corner of the
// screen. It has captured the views of both.
struct MapRecord;
void MapVisDrawDisplay(MapRecord& map, std::vector<HGrModel>& models);
