#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Random.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Services/MapTypes.h"
#include "Engine/Terrain/TrnMap.h"
#include "Engine/Terrain/TrnTexFile.h"

// How the textures at the corners of a cell come together. Near the eye each cell is drawn from up to three places of
// an atlas; a chunk farther away gets one picture, put together from the same pieces.

constexpr u32 TRN_MOST_LAYERS = 63;
constexpr u32 TRN_CELL_LAYERS = 3;

struct TrnCellCover {
    struct Part { u8 layer, corners; };
    Part parts[TRN_CELL_LAYERS];                  // the lowest first, which fills the cell with one of its quadrants
    u8   count;
};
using TrnChunkCover = std::array<TrnCellCover, TRN_CHUNK_CELLS * TRN_CHUNK_CELLS>;
TrnChunkCover TrnPrepareCorners(const TrnMap& map, const TrnVertex& chunk);

class TrnAtlas {
public:
    explicit TrnAtlas(const MapNames& names);     // without names it has one white layer

    HGrTexture Texture();
    bool TakeChange() { return std::exchange(m_hasChanged, false); }    // a missing layer has come since
    bool IsComplete() const;                      // no layer is missing any more
    const TrnLayer& Layer(u32 index) const { return *m_layers[index]; }
    std::span<const u16> Colors() const { return m_colors; }
    // For each set of texture coordinates: top left, top right, bottom left, bottom right
    using Coordinates = std::array<std::array<Vec2, 4>, TRN_CELL_LAYERS>;
    Coordinates CellCoordinates(const TrnCellCover& cover) const;

private:
    void Load(u32 fileId);
    GrPointU TileCorner(u32 tile) const;          // tile 0 is transparent, the layers follow

    const MapNames m_names;
    MissingFiles m_missing{[this](u32 fileId) { Load(fileId); }};
    bool m_hasChanged = false;
    std::vector<std::shared_ptr<TrnLayer>> m_layers;
    std::vector<u16> m_colors;
    ImgSize m_size;
    HandlePtr<HGrTexture> m_texture;
};

// A picture in DXT1 of a chunk has 1024 >> detail pixels either way. These are the details that have pieces; the
// smaller levels of the picture are made by halving.
constexpr u32 TRN_PICTURE_SIDE = 1024;
void TrnComposeRows(const TrnAtlas& atlas, const TrnChunkCover& cover, u32 detail, u32 firstRow, u32 endRow,
                    u8* picture);
void TrnFinishMips(u8* const* levels, u32 detail);              // of the first level
