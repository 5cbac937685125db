#include "Engine/Terrain/TrnTexBlend.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTexInt.h"

#include <algorithm>

namespace {

struct Corner { u8 number, layer, priority; };

// Returns the corners of a cell, sorted by priority.
std::array<Corner, 4> GetSortedCorners(const TrnMap& map, u32 column, u32 row) {
    std::array<Corner, 4> corners;
    for (u8 k = 0; k < 4; ++k) {
        const u8 layer = map.textures.At(column + k % 2, row + k / 2);
        corners[k] = {k, layer, map.priorities[layer]};
    }
    // Maps rely on the order in which this algorithm leaves corners of equal priority.
    for (u32 i = 0; i < 3; ++i)
        for (u32 j = i + 1; j < 4; ++j)
            if (corners[i].priority > corners[j].priority)
                std::swap(corners[i], corners[j]);
    return corners;
}

// Finds the layers of a cell and the corners that each covers. Corners with the same priority belong to the same layer.
// Each layer's texture has four quadrants (see TrnTexFile.h): `variation` is the one that the lowest layer uses.
TrnCellCover GetCellCover(const TrnMap& map, u32 column, u32 row, u32 variation) {
    const std::array<Corner, 4> corners = GetSortedCorners(map, column, row);
    size_t next = 0;                              // the first corner that doesn't belong to a layer yet
    const auto takeLayer = [&] {
        const Corner& first = corners[next];
        TrnCellCover::Part part = {first.layer, 0};
        for (; next < corners.size() && corners[next].priority == first.priority; ++next)
            part.corners |= u8(1 << corners[next].number);
        return part;
    };
    // The lowest layer is under the whole cell, so it is drawn with a full quadrant instead of its corners.
    const TrnCellCover::Part lowest = takeLayer();
    TrnCellCover cover = {{{lowest.layer, TRN_CORNERS_OF_QUADRANT[variation]}}, 1};
    // If all four corners have different priorities, the layer of the highest one isn't drawn.
    while (next < corners.size() && cover.count < TRN_MAX_CELL_LAYERS)
        cover.parts[cover.count++] = takeLayer();
    return cover;
}

// Copies a square of blocks into a larger image. `side` is the width of the square, and `pitch` that of the image, in
// blocks.
void CopySquare(const TrnLayerBlock* source, u32 side, TrnLayerBlock* target, u32 pitch) {
    for (u32 row = 0; row < side; ++row)
        std::copy_n(source + row * side, side, target + row * pitch);
}

} // namespace

TrnChunkCover TrnGetChunkCover(const TrnMap& map, const TrnVertex& chunk) {
    const TrnRange vertices = TrnChunkToVertices(chunk);
    CRandomLcg random(chunk.row ^ chunk.column << 16);
    TrnChunkCover cover;
    for (u32 i = 0; i < cover.size(); ++i) {
        const u32 column = vertices.c0 + i % TRN_CHUNK_CELLS, row = vertices.r0 + i / TRN_CHUNK_CELLS;
        // A variation of 0 means a random one. Draw a random number for every cell, even if its variation is fixed, so
        // that the numbers of later cells don't depend on it.
        const u32 randomVariation = random.NextU32() % 4, variation = map.Variation(column, row);
        cover[i] = GetCellCover(map, column, row, variation ? variation : randomVariation);
    }
    return cover;
}

TrnAtlas::TrnAtlas(const MapNames& names) : m_names(names) {
    ASSERT(names.size() <= TRN_MAX_LAYERS);
    for (const std::u16string& name : names) {
        const size_t firstIndex = size_t(std::ranges::find(names, name) - names.begin());
        const bool isLoaded = firstIndex < m_layers.size();     // layers with the same name share their content
        m_layers.push_back(isLoaded ? m_layers[firstIndex] : std::make_shared<TrnLayer>(TrnLayerLoad(name.c_str())));
        if (m_layers.back()->isMissing)
            m_missing.Add(FileNameToId(name.c_str()));
    }
    if (names.empty())
        m_layers.push_back(std::make_shared<TrnLayer>(TrnLayerCreateWhite()));
    for (const auto& layer : m_layers)
        m_colors.push_back(layer->color);
    // The number of tiles is the smallest power of two that has space for all layers and the transparent tile. The
    // atlas is a square of tiles, or twice as wide as high.
    const u32 tileCountLog2 = u32(std::bit_width(m_layers.size()));
    const u32 tileRowsLog2 = tileCountLog2 / 2, tileColumnsLog2 = tileCountLog2 - tileRowsLog2;
    m_size = {TrnLayer::SIDE << tileColumnsLog2, TrnLayer::SIDE << tileRowsLog2};
}

void TrnAtlas::Load(u32 fileId) {
    for (size_t i = 0; i < m_names.size(); ++i)
        if (FileNameToId(m_names[i].c_str()) == fileId) {
            if (m_layers[i]->isMissing)           // layers with the same name are loaded only once
                *m_layers[i] = TrnLayerLoad(m_names[i].c_str());
            m_colors[i] = m_layers[i]->color;
        }
    m_texture.reset();
    m_hasChanged = true;
}

bool TrnAtlas::IsComplete() const {
    return std::ranges::none_of(m_layers, [](const auto& layer) { return layer->isMissing; });
}

GrPointU TrnAtlas::TileCorner(u32 tile) const {
    const u32 tilesPerRow = m_size.width / TrnLayer::SIDE;
    return {tile % tilesPerRow * TrnLayer::SIDE, tile / tilesPerRow * TrnLayer::SIDE};
}

// Fills one level of the atlas with the textures of the layers. The rest of the atlas becomes transparent.
void TrnAtlas::FillLevel(u32 level, TrnLayerBlock* blocks) const {
    constexpr TrnLayerBlock transparentGrey = {0, {0x8410, 0x8410, 0}};
    const u32 shift = level + 2;                  // from texels of level 0 to blocks of this level
    const u32 pitch = m_size.width >> shift, layerBlocks = TrnLayer::SIDE >> shift;
    std::fill_n(blocks, pitch * (m_size.height >> shift), transparentGrey);
    for (u32 i = 0; i < m_layers.size(); ++i) {
        const GrPointU corner = TileCorner(i + 1);              // tile 0 stays transparent
        const auto* source = reinterpret_cast<const TrnLayerBlock*>(m_layers[i]->texture.get()[level]);
        CopySquare(source, layerBlocks, blocks + (corner.y >> shift) * pitch + (corner.x >> shift), pitch);
    }
}

// Creates the atlas from the textures of all layers, unless it exists already.
HGrTexture TrnAtlas::GetTexture() {
    constexpr u32 levels = 6;                     // at the last one, a quadrant is a single block
    if (m_texture)
        return m_texture.get();
    const TrnImage image(GrImageAlloc(IMG_DXT3, m_size, levels, nullptr));
    for (u32 level = 0; level < levels; ++level)
        FillLevel(level, reinterpret_cast<TrnLayerBlock*>(image.get()[level]));
    if (IsComplete())
        for (const auto& layer : m_layers)        // no longer needed, because the atlas won't change again
            layer->texture.reset();
    m_texture.reset(GrTextureCreate(image.get(), IMG_DXT3, m_size, levels,
                                    GR_TEX_FIXED_DETAIL | GR_TEX_KEEP_LEVELS | GR_TEX_HIGH_PRIORITY));
    return m_texture.get();
}

// Returns the coordinates of the quadrants that the cell is drawn with, from the lowest layer to the highest.
TrnAtlas::Coordinates TrnAtlas::GetCellCoordinates(const TrnCellCover& cover) const {
    constexpr f32 quadrantSide = TrnLayer::SIDE / 2;
    constexpr f32 margin = 8.5f;                  // keeps neighbouring quadrants from bleeding in at smaller levels
    const Vec2 atlasSize = {f32(m_size.width), f32(m_size.height)};
    Coordinates coordinates;
    u32 count = 0;
    const auto addSquare = [&](const Vec2& corner, f32 side, bool isRotated) {
        if (count == TRN_MAX_CELL_LAYERS)         // any further quadrants aren't drawn
            return;
        for (u32 k = 0; k < 4; ++k) {
            const u32 cellCorner = isRotated ? 3 - k : k;       // half a turn reverses the order of the corners
            coordinates[count][cellCorner] = (corner + Vec2{f32(k % 2), f32(k / 2)} * side) / atlasSize;
        }
        ++count;
    };
    for (const TrnCellCover::Part& part : std::span(cover.parts, cover.count))
        for (const TrnQuadrant& quadrant : TrnGetQuadrants(part.corners)) {
            const GrPointU tile = TileCorner(part.layer + 1);
            addSquare({f32(tile.x) + f32(quadrant.index % 2) * quadrantSide + margin,
                       f32(tile.y) + f32(quadrant.index / 2) * quadrantSide + margin},
                      quadrantSide - 2 * margin, quadrant.isRotated);
        }
    // If the cell has fewer layers, the remaining squares show a single texel in the middle of the atlas's first tile,
    // which is transparent.
    while (count < TRN_MAX_CELL_LAYERS)
        addSquare({quadrantSide, quadrantSide}, 1, false);
    return coordinates;
}

// Each cell of the chunk consists of blocks. A block is blended from the blocks at the same position in the cell's
// layers.
void TrnComposeRows(const TrnAtlas& atlas, const TrnChunkCover& cover, u32 level, u32 firstRow, u32 endRow, u8* image) {
    // The widths of a cell and of the whole image, in blocks
    const u32 cellSide = TrnLayer::CELL_BLOCKS >> level, imageSide = cellSide * TRN_CHUNK_CELLS;
    auto* imageBlocks = reinterpret_cast<TrnDxtBlock*>(image);
    TrnRange{0, firstRow, TRN_CHUNK_CELLS, endRow}.ForEach([&](u32 column, u32 row) {
        const TrnCellCover& cell = cover[row * TRN_CHUNK_CELLS + column];
        const TrnLayerBlock* cellImages[TRN_MAX_CELL_LAYERS];   // of each layer
        for (u32 i = 0; i < cell.count; ++i)
            cellImages[i] = atlas.Layer(cell.parts[i].layer).GetCellBlocks(cell.parts[i].corners, level);
        TrnRange{0, 0, cellSide, cellSide}.ForEach([&](u32 x, u32 y) {
            const TrnLayerBlock* layers[TRN_MAX_CELL_LAYERS];
            for (u32 i = 0; i < cell.count; ++i)
                layers[i] = cellImages[i] + y * cellSide + x;
            const u32 imageX = column * cellSide + x, imageY = row * cellSide + y;
            imageBlocks[imageY * imageSide + imageX] = TrnDxtComposite({layers, cell.count});
        });
    });
}

void TrnFinishMips(u8* const* images, u32 firstLevel) {
    const u32 side = TRN_COLOR_TEXTURE_SIDE >> firstLevel;
    // TrnComposeRows has composed all levels before TrnLayer::CELL_LEVELS.
    const u32 firstMissing = TrnLayer::CELL_LEVELS - firstLevel;
    for (u32 i = firstMissing; side >> i; ++i) {
        // The widths of both images in blocks of 4 x 4 pixels. The smallest levels consist of a single block.
        const u32 sourceSide = std::max((side >> (i - 1)) / 4, 1u), targetSide = std::max(sourceSide / 2, 1u);
        const auto* source = reinterpret_cast<const TrnDxtBlock*>(images[i - 1]);
        auto* target = reinterpret_cast<TrnDxtBlock*>(images[i]);
        const auto getBlock = [&](u32 x, u32 y) {
            const u32 last = sourceSide - 1;
            return source[std::min(y, last) * sourceSide + std::min(x, last)];
        };
        TrnRange{0, 0, targetSide, targetSide}.ForEach([&](u32 x, u32 y) {
            target[y * targetSide + x] = TrnDxtHalve({getBlock(2 * x, 2 * y), getBlock(2 * x + 1, 2 * y),
                                                      getBlock(2 * x, 2 * y + 1), getBlock(2 * x + 1, 2 * y + 1)});
        });
    }
}
