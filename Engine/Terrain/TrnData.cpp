#include "Base/rtl/Log.h"
#include "Engine/Services/MsChunk.h"
#include "Engine/Terrain/TrnInt.h"

#include <algorithm>

// The terrain chunk of a map consists of a u32 signature, a u32 version, and the parts below. Published maps contain
// the stripped format; the bloated one is for TrnImport. Grids are stored chunk after chunk, and row after row within a
// chunk. They don't contain the last column and row of vertices, which are the same as the ones before.
//
//     tag   bloated                                     stripped
//     0     u32 columns, rows; f32 view distance, sun   u32, from the lowest bit: view distance in chunks (6 bits),
//           angle; u16; f32 ambient, diffuse            always 2 (2 bits), then a byte each: cell size (always 96),
//                                                       chunk rows - 1, chunk columns - 1; u8 angle; u16; u8 ambient,
//                                                       diffuse
//     1     f32 heights                                 for TrnCodecHeightDecode
//     2     u8 textures                                 the same
//     4     u8 count, u8 priorities                     8 bits count, 3 bits width, the values, padding to a whole byte
//     5     u8 count, u8 surface kinds                  like part 4
//     3     variations, 2 bits for each cell            the same
//     9     u8 intensities                              -
//     7     for each chunk: u32 size, shadow mask,      the same
//           128 bytes of dark cells
//     3     optional: u8, TrnShine                      the same
//     255   end

namespace {

constexpr u32 SIGNATURE = 0x87821134, VERSION = 17;
enum Tag : u8 { HEADER = 0, HEIGHTS = 1, TEXTURES = 2, VARIATIONS = 3, SHINE = 3, PRIORITIES = 4, SURFACES = 5,
                SHADOWS = 7, INTENSITIES = 9, END = 255 };
constexpr u32 SHINE_BYTES = 1 + sizeof(TrnShine);
constexpr f32 QUARTER_TURN = TURN / 4;
constexpr u32 VARIATIONS_PER_BYTE = 4;

bool ReadSignature(MsReader& reader) { return reader.Get<u32>() == SIGNATURE && reader.Get<u32>() == VERSION; }

bool IsValidSize(const TrnCells& cells, const Rect& rect) {
    constexpr u64 maxCells = 1 << 24;
    const u64 count = u64(cells.columns) * cells.rows;
    return count > 0 && count <= maxCells && cells.columns % TRN_CHUNK_CELLS == 0 &&
           cells.rows % TRN_CHUNK_CELLS == 0 && rect.Width() == TRN_CELL * f32(cells.columns) &&
           rect.Height() == TRN_CELL * f32(cells.rows);
}

// Calls visit(first value) for each row of each chunk, in the order of the file. `width` is the number of values in a
// row.
template <typename T, typename Visit>
void ForEachChunkRow(const TrnMap& map, TrnGrid<T>& grid, u32 width, Visit visit) {
    map.Chunks().ForEach([&](u32 column, u32 row) {
        for (u32 y = 0; y < TRN_CHUNK_CELLS; ++y)
            visit(&grid.At(column * width, row * TRN_CHUNK_CELLS + y));
    });
}

template <typename T>
bool ReadChunkRows(MsReader reader, const TrnMap& map, TrnGrid<T>& grid, u32 width) {
    ForEachChunkRow(map, grid, width, [&](T* values) {
        std::ranges::copy(reader.Take(width * sizeof(T)), reinterpret_cast<u8*>(values));
    });
    return !reader.HasFailed();
}

// Reads a value for each vertex, and repeats the last column and row.
template <typename T>
bool ReadVertices(const MsReader& reader, const TrnMap& map, TrnGrid<T>& grid) {
    const auto [columns, rows] = map.cells;
    const bool isComplete = ReadChunkRows(reader, map, grid, TRN_CHUNK_CELLS);
    for (u32 row = 0; row < rows; ++row)
        grid.At(columns, row) = grid.At(columns - 1, row);
    std::copy_n(&grid.At(0, rows - 1), columns + 1, &grid.At(0, rows));
    return isComplete;
}

bool ReadShadows(MsReader& reader, TrnMap& map) {
    for (TrnShadowRecord& record : map.shadows) {
        record.mask = reader.GetMany<u8>(reader.Get<u32>());
        record.darkCells = reader.Get<decltype(record.darkCells)>();
    }
    return !reader.HasFailed();
}

// Returns a reader for the content of the next part. If the part has a different tag, the returned reader has failed.
MsReader ReadPart(MsReader& reader, u8 tag) {
    u32 length = 0;
    MsChunkExpectTag(MAP_BLOATED, reader, tag, &length);
    MsReader part(reader.Take(length));
    if (reader.HasFailed())
        part.Fail();
    return part;
}

bool IsNextTag(MsReader reader, u8 tag) { return reader.Get<u8>() == tag && !reader.HasFailed(); }

// Sets the names of the textures, and repairs inconsistent texture data. Afterwards, each vertex has a texture with a
// name, a priority and a surface kind. If there are no names, all vertices have texture 0.
void FinishTextures(TrnTerrain& terrain, u32 flags, std::span<const std::u16string> names) {
    TrnMap& map = terrain.map;
    if (flags & MAP_FLAG_SHINE && !names.empty()) {             // the list begins with the texture of the ripples
        terrain.texturing.rippleName = names.front();
        names = names.subspan(1);
    }
    names = names.first(std::min<size_t>(names.size(), TRN_MAX_LAYERS));
    terrain.texturing.names.assign(names.begin(), names.end());
    const size_t count = std::max({map.priorities.size(), map.surfaceKinds.size(), names.size(), size_t(1)});
    map.priorities.resize(count);
    map.surfaceKinds.resize(count);
    constexpr u8 surfaceKindMask = 0x7F;          // the highest bit has no meaning
    for (u8& kind : map.surfaceKinds)
        kind &= surfaceKindMask;
    for (u8& texture : map.textures)
        texture = texture < names.size() ? texture : 0;
}

// Reads the header and creates a terrain of that size. Returns null if the header is invalid.
TrnPtr CreateFromHeader(const Rect& rect, u32 flags, MsReader& reader) {
    constexpr f32 minViewChunks = 3, maxViewChunks = 1000;
    MsReader header = ReadPart(reader, HEADER);
    const auto cells = header.Get<TrnCells>();
    // The angle is only checked. The light at the vertices, which the file contains, was computed with it.
    const f32 viewDistance = header.Get<f32>(), sunAngle = header.Get<f32>();
    header.Skip(sizeof(u16) + 2 * sizeof(f32));   // the environment sets the light instead
    // The heights follow. Check their size now, so that a corrupt header can't create a huge terrain.
    if (header.HasFailed() || !IsValidSize(cells, rect) ||
        !(viewDistance >= 0 && sunAngle >= 0 && sunAngle <= QUARTER_TURN) ||
        reader.BytesLeft() < u64(cells.columns) * cells.rows * sizeof(f32))
        return nullptr;
    TrnPtr terrain(new TrnTerrain(rect, cells, flags));
    terrain->update.viewRadius = MathRoundU(std::clamp(viewDistance / TRN_CHUNK, minViewChunks, maxViewChunks));
    return terrain;
}

bool ReadList(MsReader& reader, u8 tag, std::vector<u8>& list) {
    MsReader part = ReadPart(reader, tag);
    list = part.GetMany<u8>(part.Get<u8>());
    return !part.HasFailed();
}

bool ReadShine(MsReader& reader, TrnShine& shine) {
    MsReader part = ReadPart(reader, SHINE);
    part.Skip(1);
    shine = part.Get<TrnShine>();
    return !part.HasFailed();
}

// Returns null if the data is invalid.
TrnPtr TrnDataImport(const Rect& rect, u32 flags, MsReader reader, const MapNames& names, MsProgress& progress) {
    constexpr f32 maxHeight = 2'000'000;
    TrnPtr terrain = ReadSignature(reader) ? CreateFromHeader(rect, flags, reader) : nullptr;
    if (!terrain)
        return nullptr;
    TrnMap& map = terrain->map;
    {
        const MsProgress::Step step(progress, 0.5f);
        if (!ReadVertices(ReadPart(reader, HEIGHTS), map, map.heights) ||
            !std::ranges::all_of(map.heights, [](f32 height) { return std::fabs(height) <= maxHeight; }))
            return nullptr;
        map.ComputeHeightRanges();
    }
    const MsProgress::Step step(progress, 0.5f);
    if (!ReadVertices(ReadPart(reader, TEXTURES), map, map.textures))
        return nullptr;
    if (!ReadList(reader, PRIORITIES, map.priorities))
        return nullptr;
    if (!ReadList(reader, SURFACES, map.surfaceKinds))
        return nullptr;
    if (!ReadChunkRows(ReadPart(reader, VARIATIONS), map, map.variations, TRN_CHUNK_CELLS / VARIATIONS_PER_BYTE))
        return nullptr;
    if (!ReadVertices(ReadPart(reader, INTENSITIES), map, map.intensities))
        return nullptr;
    if (MsReader part = ReadPart(reader, SHADOWS); !ReadShadows(part, map))
        return nullptr;
    if (IsNextTag(reader, SHINE) && !ReadShine(reader, terrain->texturing.shine))
        return nullptr;
    FinishTextures(*terrain, flags, names);
    return ReadPart(reader, END).HasFailed() ? nullptr : std::move(terrain);
}

// Converts the stripped format to the bloated one. Each function converts one part, and returns false if it is invalid.
class Bloater {
public:
    Bloater(std::span<const u8> stripped, TArray<u8>& out) : m_reader(stripped), m_out(out) {}

    bool Run(const Rect& rect, MsProgress& progress) {
        if (!ConvertHeader(rect))
            return false;
        TrnMap map({rect.left, rect.bottom}, m_cells);
        const u32 cellCount = m_cells.columns * m_cells.rows;
        {
            const MsProgress::Step step(progress, 0.3f);
            if (!ConvertHeights(map))
                return false;
            if (!CopyPart(TEXTURES, cellCount))
                return false;
            if (!ConvertList(PRIORITIES) || !ConvertList(SURFACES))
                return false;
            if (!CopyPart(VARIATIONS, cellCount / VARIATIONS_PER_BYTE))
                return false;
        }
        const MsProgress::Step step(progress, 0.62f);
        map.ComputeIntensities(m_sunAngle);
        WritePart(INTENSITIES, [&] {
            ForEachChunkRow(map, map.intensities, TRN_CHUNK_CELLS,
                            [&](u8* values) { m_out.AddMany(values, TRN_CHUNK_CELLS); });
        });
        if (!ConvertShadows(map))
            return false;
        const bool hasShine = IsNextTag(m_reader, SHINE);
        if (hasShine && !CopyPart(SHINE, SHINE_BYTES))
            return false;
        return CopyPart(END, 0);
    }

private:
    template <typename Content>
    void WritePart(u8 tag, Content content) { MsChunkWrite(MAP_BLOATED, tag, m_out, content); }
    bool ExpectTag(u8 tag) { return MsChunkExpectTag(MAP_STRIPPED, m_reader, tag); }
    TrnBitStore RemainingBits() const { return TrnBitStore(MsReader(m_reader).Take(m_reader.BytesLeft())); }

    bool CopyPart(u8 tag, u32 size) {
        ExpectTag(tag);
        WritePart(tag, [&] { m_out.AddMany(m_reader.Take(size)); });
        return !m_reader.HasFailed();
    }

    // The settings are packed into a few bytes. The bloated header has a value for each.
    bool ConvertHeader(const Rect& rect) {
        constexpr u32 expectedFormat = 2;
        constexpr f32 angleUnit = PI / 508, lightUnit = 2.0f / 255;
        if (!ReadSignature(m_reader) || !ExpectTag(HEADER))
            return false;
        const u32 layout = m_reader.Get<u32>();
        const u32 viewChunks = layout & 63;                     // bits 0 to 5
        const u32 format = layout >> 6 & 3;                     // bits 6 and 7
        const u32 cellSize = layout >> 8 & 0xFF;                // bits 8 to 15
        const u32 chunkRows = u8((layout >> 16) + 1);           // bits 16 to 23; 256 rows become 0, which is invalid
        const u32 chunkColumns = (layout >> 24) + 1;            // bits 24 to 31
        m_cells = {chunkColumns * TRN_CHUNK_CELLS, chunkRows * TRN_CHUNK_CELLS};
        m_sunAngle = std::min(f32(m_reader.Get<u8>()) * angleUnit, QUARTER_TURN);
        MsWrite(m_out, SIGNATURE);
        MsWrite(m_out, VERSION);
        WritePart(HEADER, [&] {
            MsWrite(m_out, m_cells);
            MsWrite(m_out, f32(viewChunks) * TRN_CHUNK);
            MsWrite(m_out, m_sunAngle);
            MsWrite(m_out, m_reader.Get<u16>());
            for (u32 i = 0; i < 2; ++i)           // ambient and diffuse light
                MsWrite(m_out, f32(m_reader.Get<u8>()) * lightUnit);
        });
        return format == expectedFormat && f32(cellSize) == TRN_CELL && IsValidSize(m_cells, rect) &&
               m_reader.BytesLeft() >= u64(m_cells.columns) * m_cells.rows;
    }

    // Decompresses the heights of all chunks.
    bool ConvertHeights(TrnMap& map) {
        bool isValid = ExpectTag(HEIGHTS);
        TrnBitStore store = RemainingBits();
        const u32 size = m_cells.columns * m_cells.rows * u32(sizeof(f32));
        WritePart(HEIGHTS, [&] {
            map.Chunks().ForEach([&](u32, u32) {
                TrnHeightTile tile{};
                isValid = isValid && TrnCodecHeightDecode(store, tile);
                MsWrite(m_out, tile);
            });
        });
        m_reader.Skip(store.ConsumedBytes());
        // Read back what has just been written: the light and the shadows need the heights.
        return isValid && ReadVertices(MsReader({m_out.end() - size, size}), map, map.heights);
    }

    // All values of a stripped list have the same number of bits. In the bloated list, each has a byte.
    bool ConvertList(u8 tag) {
        ExpectTag(tag);                           // the reader remembers a failure until the end
        TrnBitStore store = RemainingBits();
        if (const u32 count = store.Read(8)) {    // an empty list ends here, and isn't written
            const u32 width = store.Read(3);
            if (!width)
                return false;
            WritePart(tag, [&] {
                MsWrite(m_out, u8(count));
                for (u32 i = 0; i < count; ++i)
                    MsWrite(m_out, u8(store.Read(width)));
            });
        }
        m_reader.Skip(store.ConsumedBytes());
        return !m_reader.HasFailed();
    }

    // Stripped terrain should always have this part. If another tag is in its place, the terrain gets no shadows, and
    // the next part is expected right after that tag.
    bool ConvertShadows(TrnMap& map) {
        if (m_reader.Get<u8>() == SHADOWS && !ReadShadows(m_reader, map))
            return false;
        WritePart(SHADOWS, [&] {
            for (const TrnShadowRecord& record : map.shadows) {
                MsWrite(m_out, u32(record.mask.size()));
                m_out.AddMany(record.mask);
                MsWrite(m_out, record.darkCells);
            }
        });
        return true;
    }

    MsReader    m_reader;
    TArray<u8>& m_out;
    TrnCells    m_cells{};
    f32         m_sunAngle = 0;
};

} // namespace

TrnPtr TrnImport(const Rect& rect, u32 flags, std::span<const u8> data, const MapNames& names, MsProgress& progress) {
    TrnPtr terrain = TrnDataImport(rect, flags, MsReader(data), names, progress);
    if (!terrain)
        LogPrintf(LOG_ERROR, "Terrain: Failed to import data.");
    return terrain;
}

bool TrnDataBloat(const Rect& rect, std::span<const u8> stripped, MsProgress& progress, TArray<u8>& out) {
    return Bloater(stripped, out).Run(rect, progress);
}
