#include "Engine/Terrain/TrnTexBlend.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTexInt.h"

#include <algorithm>

namespace {

TrnCellCover CoverOf(const TrnMap& map, u32 column, u32 row, u32 variation) {
    struct Corner { u8 number, layer, priority; } corners[4];
    for (u8 k = 0; k < 4; ++k) {
        const u8 layer = map.textures.At(column + k % 2, row + k / 2);
        corners[k] = {k, layer, map.priorities[layer]};
    }
    // Not a stable sort: maps count on which of two equal corners comes first.
    for (u32 a = 0; a < 3; ++a)
        for (u32 b = a + 1; b < 4; ++b)
            if (corners[a].priority > corners[b].priority)
                std::swap(corners[a], corners[b]);

    TrnCellCover cover = {{{corners[0].layer, TRN_CORNERS_OF_QUADRANT[variation]}}, 1};
    for (u32 k = 1; k < 4; ++k) {
        if (corners[k].priority != corners[k - 1].priority) {
            if (cover.count == TRN_CELL_LAYERS)
                break;
            cover.parts[cover.count++] = {corners[k].layer, 0};
        }
        if (cover.count > 1)
            cover.parts[cover.count - 1].corners |= u8(1 << corners[k].number);
    }
    return cover;
}

} // namespace

TrnChunkCover TrnPrepareCorners(const TrnMap& map, const TrnVertex& chunk) {
    const TrnRange vertices = TrnVerticesOf(chunk);
    CRandomLcg random(chunk.row ^ chunk.column << 16);
    TrnChunkCover out;
    for (u32 i = 0; i < out.size(); ++i) {
        const u32 column = vertices.c0 + i % TRN_CHUNK_CELLS, row = vertices.r0 + i / TRN_CHUNK_CELLS;
        const u32 any = random.NextU32() % 4, given = map.Variation(column, row);
        out[i] = CoverOf(map, column, row, given ? given : any);
    }
    return out;
}

TrnAtlas::TrnAtlas(const MapNames& names) : m_names(names) {
    ASSERT(names.size() <= TRN_MOST_LAYERS);
    for (const std::u16string& name : names) {
        const size_t first = size_t(std::ranges::find(names, name) - names.begin());
        m_layers.push_back(first < m_layers.size() ? m_layers[first]
                                                   : std::make_shared<TrnLayer>(TrnLayerLoad(name.c_str())));
        if (m_layers.back()->isMissing)
            m_missing.Add(FileNameToId(name.c_str()));
    }
    if (names.empty())
        m_layers.push_back(std::make_shared<TrnLayer>(TrnLayerCreateWhite()));
    for (const auto& layer : m_layers)
        m_colors.push_back(layer->color);
    const u32 doublings = u32(std::bit_width(m_layers.size()));
    m_size = {TrnLayer::SIDE << (doublings - doublings / 2), TrnLayer::SIDE << doublings / 2};
}

void TrnAtlas::Load(u32 fileId) {
    for (size_t i = 0; i < m_names.size(); ++i)
        if (FileNameToId(m_names[i].c_str()) == fileId) {
            if (m_layers[i]->isMissing)           // layers with one name share their content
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
    const u32 across = m_size.width / TrnLayer::SIDE;
    return {tile % across * TrnLayer::SIDE, tile / across * TrnLayer::SIDE};
}

HGrTexture TrnAtlas::Texture() {
    constexpr u32 levels = 6;                     // down to where a quadrant is one block
    constexpr TrnLayerBlock clearGrey = {0, {0x8410, 0x8410, 0}};
    if (m_texture)
        return m_texture.get();
    const TrnImage image(GrImageAlloc(IMG_DXT3, m_size, levels, nullptr));
    for (u32 level = 0; level < levels; ++level) {
        const u32 shift = level + 2, pitch = m_size.width >> shift, side = TrnLayer::SIDE >> shift;
        auto* blocks = reinterpret_cast<TrnLayerBlock*>(image.get()[level]);
        std::fill_n(blocks, pitch * (m_size.height >> shift), clearGrey);
        for (u32 i = 0; i < m_layers.size(); ++i) {
            const GrPointU corner = TileCorner(i + 1);
            const auto* source = reinterpret_cast<const TrnLayerBlock*>(m_layers[i]->high.get()[level]);
            for (u32 row = 0; row < side; ++row)
                std::copy_n(source + row * side, side,
                            blocks + ((corner.y >> shift) + row) * pitch + (corner.x >> shift));
        }
    }
    if (IsComplete())
        for (const auto& layer : m_layers)        // it will not be made again
            layer->high.reset();
    m_texture.reset(GrTextureCreate(image.get(), IMG_DXT3, m_size, levels,
                                    GR_TEX_FIXED_DETAIL | GR_TEX_KEEP_LEVELS | GR_TEX_HIGH_PRIORITY));
    return m_texture.get();
}

TrnAtlas::Coordinates TrnAtlas::CellCoordinates(const TrnCellCover& cover) const {
    constexpr f32 QUADRANT = TrnLayer::SIDE / 2, margin = 8.5f;               // keeps smaller levels from bleeding
    const Vec2 size = {f32(m_size.width), f32(m_size.height)};
    Coordinates out;
    u32 set = 0;
    const auto add = [&](const Vec2& corner, f32 side, bool isTurned) {
        for (u32 k = 0; k < 4; ++k)
            out[set][isTurned ? 3 - k : k] = (corner + Vec2{f32(k % 2), f32(k / 2)} * side) / size;
        ++set;
    };
    for (const TrnCellCover::Part& part : std::span(cover.parts, cover.count))
        for (const TrnPiece& piece : TrnPiecesOf(part.corners)) {
            const GrPointU tile = TileCorner(part.layer + 1);
            if (set < TRN_CELL_LAYERS)            // what finds no room is left out
                add({f32(tile.x) + f32(piece.quadrant % 2) * QUADRANT + margin,
                     f32(tile.y) + f32(piece.quadrant / 2) * QUADRANT + margin}, QUADRANT - 2 * margin, piece.isTurned);
        }
    while (set < TRN_CELL_LAYERS)
        add({QUADRANT, QUADRANT}, 1, false);
    return out;
}

void TrnComposeRows(const TrnAtlas& atlas, const TrnChunkCover& cover, u32 detail, u32 firstRow, u32 endRow,
                    u8* picture) {
    const u32 side = TrnLayer::PIECE_BLOCKS >> detail, pitch = side * TRN_CHUNK_CELLS;
    TrnRange{0, firstRow, TRN_CHUNK_CELLS, endRow}.ForEach([&](u32 column, u32 row) {
        const TrnCellCover& cell = cover[row * TRN_CHUNK_CELLS + column];
        const TrnLayerBlock* sources[TRN_CELL_LAYERS];
        for (u32 i = 0; i < cell.count; ++i)
            sources[i] = atlas.Layer(cell.parts[i].layer).LowPiece(cell.parts[i].corners, detail);
        TrnDxtBlock* target = reinterpret_cast<TrnDxtBlock*>(picture) + (row * pitch + column) * side;
        TrnRange{0, 0, side, side}.ForEach([&](u32 x, u32 y) {
            target[y * pitch + x] = TrnDxtComposite({sources, cell.count});
            for (u32 i = 0; i < cell.count; ++i)
                ++sources[i];
        });
    });
}

void TrnFinishMips(u8* const* levels, u32 detail) {
    const u32 side = TRN_PICTURE_SIDE >> detail;
    for (u32 level = TrnLayer::LOW_LEVELS - detail; side >> level; ++level) {
        const u32 pitch = std::max(side >> (level + 1), 1u), blocks = std::max(pitch / 2, 1u);
        const u32 next = pitch > 1;               // the smallest levels are one block each
        const auto* source = reinterpret_cast<const TrnDxtBlock*>(levels[level - 1]);
        TrnRange{0, 0, blocks, blocks}.ForEach([&](u32 x, u32 y) {
            const TrnDxtBlock* at = source + 2 * (y * pitch + x);
            reinterpret_cast<TrnDxtBlock*>(levels[level])[y * blocks + x] =
                TrnDxtHalve({at[0], at[next], at[next * pitch], at[next * (pitch + 1)]});
        });
    }
}
