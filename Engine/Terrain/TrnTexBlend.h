#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Random.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Services/MapTypes.h"
#include "Engine/Terrain/TrnMap.h"
#include "Engine/Terrain/TrnTexFile.h"

#include <utility>

// How the textures at the four corners of a cell are blended. Near the camera, each cell is drawn with up to three
// quadrants from an atlas of all layers. Each distant chunk has a single colour texture, composed of the same
// quadrants.

constexpr u32 TRN_MAX_LAYERS = 63;
constexpr u32 TRN_MAX_CELL_LAYERS = 3;

struct TrnCellCover {
    struct Part { u8 layer, corners; };           // which corners the layer covers, as for TrnGetQuadrants
    Part parts[TRN_MAX_CELL_LAYERS];              // from bottom to top; the lowest one fills the whole cell
    u8   count;
};
using TrnChunkCover = std::array<TrnCellCover, TRN_CHUNK_CELLS * TRN_CHUNK_CELLS>;
TrnChunkCover TrnGetChunkCover(const TrnMap& map, const TrnVertex& chunk);

class TrnAtlas {
public:
    explicit TrnAtlas(const MapNames& names);     // without names, it has one white layer

    HGrTexture GetTexture();
    bool TakeChange() { return std::exchange(m_hasChanged, false); }    // true if missing layers have been loaded since
    bool IsComplete() const;                      // no layer is missing
    const TrnLayer& Layer(u32 index) const { return *m_layers[index]; }
    std::span<const u16> Colors() const { return m_colors; }
    // The texture coordinates of a cell's corners (top left, top right, bottom left, bottom right) for each layer that
    // is drawn.
    using Coordinates = std::array<std::array<Vec2, 4>, TRN_MAX_CELL_LAYERS>;
    Coordinates GetCellCoordinates(const TrnCellCover& cover) const;

private:
    void Load(u32 fileId);
    void FillLevel(u32 level, TrnLayerBlock* blocks) const;
    GrPointU TileCorner(u32 tile) const;          // tile 0 is transparent, followed by the layers

    const MapNames m_names;
    MissingFiles m_missing{[this](u32 fileId) { Load(fileId); }};
    bool m_hasChanged = false;
    std::vector<std::shared_ptr<TrnLayer>> m_layers;
    std::vector<u16> m_colors;
    ImgSize m_size;
    HandlePtr<HGrTexture> m_texture;
};

// The colour texture of a distant chunk is a DXT1 image with 1024 >> level pixels on each side.
constexpr u32 TRN_COLOR_TEXTURE_SIDE = 1024;
// Composes some rows of cells at one of the first TrnLayer::CELL_LEVELS levels.
void TrnComposeRows(const TrnAtlas& atlas, const TrnChunkCover& cover, u32 level, u32 firstRow, u32 endRow, u8* image);
// Computes the smaller levels by halving. `images` begins with the image at `firstLevel`.
void TrnFinishMips(u8* const* images, u32 firstLevel);
