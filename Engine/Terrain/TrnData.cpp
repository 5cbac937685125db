#include "Base/rtl/Log.h"
#include "Engine/Services/MsChunk.h"
#include "Engine/Terrain/TrnInt.h"

#include <algorithm>

// The terrain chunk of a map: u32 signature, u32 version, then these parts. Grids come chunk after chunk, each row
// after row, and lack the last column and row of vertices, which repeat those before them.
//
//     tag   bloated                                     as it is shipped
//     0     u32 columns, rows; f32 view distance, sun   u32 of: view distance in chunks (6 bits), 2 (2 bits), 96, chunk
//           angle; u16; f32 ambient, diffuse            rows - 1, chunk columns - 1; u8 angle; u16; u8 ambient, diffuse
//     1     f32 heights                                 for TrnCodecHeightDecode
//     2     u8 textures                                 the same
//     4, 5  u8 count, u8 priorities; surface kinds      8 bits count, 3 bits width, the values, up to a whole byte
//     3     2 bits a cell: variations                   the same
//     9     u8 intensities                              not there
//     7     a chunk: u32 size, shadows, 128 dark cells  the same
//     3     perhaps: u8, TrnShine                       the same
//     255

namespace {

constexpr u32 SIGNATURE = 0x87821134, VERSION = 17;
enum Tag : u8 { HEADER = 0, HEIGHTS = 1, TEXTURES = 2, VARIATIONS = 3, SHINE = 3, PRIORITIES = 4, SURFACES = 5,
                SHADOWS = 7, INTENSITIES = 9, END = 255 };
constexpr u32 N = TRN_CHUNK_CELLS, SHINE_BYTES = 1 + sizeof(TrnShine);
constexpr f32 QUARTER_TURN = TURN / 4;

bool ReadSignature(MsReader& reader) { return reader.Get<u32>() == SIGNATURE && reader.Get<u32>() == VERSION; }

bool Fits(const TrnCells& cells, const Rect& rect) {
    constexpr u64 mostCells = 1 << 24;
    const u64 count = u64(cells.columns) * cells.rows;
    return count > 0 && count <= mostCells && cells.columns % N == 0 && cells.rows % N == 0 &&
           rect.Width() == TRN_CELL * f32(cells.columns) &&
           rect.Height() == TRN_CELL * f32(cells.rows);
}

// visit(first value) for the rows of all chunks in the file's order; a row has `width` values.
template <typename T, typename Visit>
void ForEachRun(const TrnMap& map, TrnGrid<T>& grid, u32 width, Visit visit) {
    map.Chunks().ForEach([&](u32 column, u32 row) {
        for (u32 y = 0; y < N; ++y)
            visit(&grid.At(column * width, row * N + y));
    });
}

template <typename T>
bool ReadRuns(MsReader reader, const TrnMap& map, TrnGrid<T>& grid, u32 width) {
    ForEachRun(map, grid, width, [&](T* run) {
        std::ranges::copy(reader.Take(width * sizeof(T)), reinterpret_cast<u8*>(run));
    });
    return !reader.HasFailed();
}

template <typename T>
bool ReadVertices(const MsReader& reader, const TrnMap& map, TrnGrid<T>& grid) {
    const auto [columns, rows] = map.cells;
    const bool isWhole = ReadRuns(reader, map, grid, N);
    for (u32 row = 0; row < rows; ++row)
        grid.At(columns, row) = grid.At(columns - 1, row);
    std::copy_n(&grid.At(0, rows - 1), columns + 1, &grid.At(0, rows));
    return isWhole;
}

bool ReadShadows(MsReader& reader, TrnMap& map) {
    for (TrnShadowRecord& record : map.shadows) {
        record.mask = reader.GetMany<u8>(reader.Get<u32>());
        record.darkCells = reader.Get<decltype(record.darkCells)>();
    }
    return !reader.HasFailed();
}

// The next part alone; it has failed when that has another tag.
MsReader Part(MsReader& reader, u8 tag) {
    u32 length = 0;
    MsChunkExpectTag(MAP_BLOATED, reader, tag, &length);
    MsReader part(reader.Take(length));
    if (reader.HasFailed())
        part.Fail();
    return part;
}

bool ComesNext(MsReader reader, u8 tag) { return reader.Get<u8>() == tag && !reader.HasFailed(); }

// Every vertex must have a texture, a priority and a surface kind.
void SettleTextures(TrnTerrain& terrain, u32 flags, std::span<const std::u16string> names) {
    TrnMap& map = terrain.map;
    if (flags & MAP_FLAG_SHINE && !names.empty()) {
        terrain.texturing.shineName = names.front();
        names = names.subspan(1);
    }
    names = names.first(std::min<size_t>(names.size(), TRN_MOST_LAYERS));
    terrain.texturing.names.assign(names.begin(), names.end());
    const size_t count = std::max({map.priorities.size(), map.surfaceKinds.size(), names.size(), size_t(1)});
    map.priorities.resize(count);
    map.surfaceKinds.resize(count);
    for (u8& kind : map.surfaceKinds)
        kind &= 0x7F;
    for (u8& texture : map.textures)
        texture = texture < names.size() ? texture : 0;
}

TrnPtr TrnDataImport(const Rect& rect, u32 flags, MsReader reader, const MapNames& names, MsProgress& progress) {
    constexpr f32 highest = 2'000'000, leastRadius = 3, mostRadius = 1000;
    if (!ReadSignature(reader))
        return nullptr;
    MsReader header = Part(reader, HEADER);
    const auto cells = header.Get<TrnCells>();
    const f32 distance = header.Get<f32>(), angle = header.Get<f32>();
    header.Skip(sizeof(u16) + 2 * sizeof(f32));   // the light comes from the environment
    if (header.HasFailed() || !Fits(cells, rect) || !(distance >= 0 && angle >= 0 && angle <= QUARTER_TURN) ||
        reader.BytesLeft() < u64(cells.columns) * cells.rows * sizeof(f32))
        return nullptr;
    TrnPtr terrain(new TrnTerrain(rect, cells, flags));
    TrnMap& map = terrain->map;
    terrain->update.viewRadius = MathRoundU(std::clamp(distance / TRN_CHUNK, leastRadius, mostRadius));
    terrain->texturing.sunAngle = angle;
    {
        const MsProgress::Step share(progress, 0.5f);
        if (!ReadVertices(Part(reader, HEIGHTS), map, map.heights) ||
            !std::ranges::all_of(map.heights, [](f32 height) { return std::fabs(height) <= highest; }))
            return nullptr;
        map.ComputeHeightRanges();
    }
    const MsProgress::Step share(progress, 0.5f);
    const auto readList = [&](u8 tag, std::vector<u8>& list) {
        MsReader part = Part(reader, tag);
        list = part.GetMany<u8>(part.Get<u8>());
        return !part.HasFailed();
    };
    if (!ReadVertices(Part(reader, TEXTURES), map, map.textures) || !readList(PRIORITIES, map.priorities) ||
        !readList(SURFACES, map.surfaceKinds) || !ReadRuns(Part(reader, VARIATIONS), map, map.variations, N / 4) ||
        !ReadVertices(Part(reader, INTENSITIES), map, map.intensities))
        return nullptr;
    if (MsReader part = Part(reader, SHADOWS); !ReadShadows(part, map))
        return nullptr;
    if (ComesNext(reader, SHINE)) {
        MsReader part = Part(reader, SHINE);
        part.Skip(1);
        terrain->texturing.shine = part.Get<TrnShine>();
        if (part.HasFailed())
            return nullptr;
    }
    SettleTextures(*terrain, flags, names);
    return Part(reader, END).HasFailed() ? nullptr : std::move(terrain);
}

class Bloater {
public:
    Bloater(std::span<const u8> stripped, TArray<u8>& out) : m_reader(stripped), m_out(out) {}

    bool Run(const Rect& rect, MsProgress& progress) {
        if (!Header(rect))
            return false;
        TrnMap map({rect.left, rect.bottom}, m_cells);
        const u32 count = m_cells.columns * m_cells.rows;
        {
            const MsProgress::Step share(progress, 0.3f);
            if (!Heights(map) || !Copy(TEXTURES, count) || !List(PRIORITIES) || !List(SURFACES) ||
                !Copy(VARIATIONS, count / 4))
                return false;
        }
        const MsProgress::Step share(progress, 0.62f);
        map.ComputeIntensities(map.Vertices(), m_angle);
        Write(INTENSITIES, [&] { ForEachRun(map, map.intensities, N, [&](u8* run) { m_out.AddMany(run, N); }); });
        return Shadows(map) && (!ComesNext(m_reader, SHINE) || Copy(SHINE, SHINE_BYTES)) && Copy(END, 0);
    }

private:
    template <typename Content>
    void Write(u8 tag, Content content) { MsChunkWrite(MAP_BLOATED, tag, m_out, content); }
    bool Expect(u8 tag) { return MsChunkExpectTag(MAP_STRIPPED, m_reader, tag); }
    TrnBitStore Bits() const { return TrnBitStore(MsReader(m_reader).Take(m_reader.BytesLeft())); }

    bool Copy(u8 tag, u32 size) {
        Expect(tag);
        Write(tag, [&] { m_out.AddMany(m_reader.Take(size)); });
        return !m_reader.HasFailed();
    }

    bool Header(const Rect& rect) {
        constexpr u32 format = 2;
        constexpr f32 angleStep = PI / 508, lightStep = 2.0f / 255;
        if (!ReadSignature(m_reader) || !Expect(HEADER))
            return false;
        const u32 word = m_reader.Get<u32>();
        m_cells = {((word >> 24) + 1) * N, u8((word >> 16) + 1) * N};
        m_angle = std::min(f32(m_reader.Get<u8>()) * angleStep, QUARTER_TURN);
        MsWrite(m_out, SIGNATURE);
        MsWrite(m_out, VERSION);
        Write(HEADER, [&] {
            MsWrite(m_out, m_cells);
            MsWrite(m_out, f32(word & 63) * TRN_CHUNK);
            MsWrite(m_out, m_angle);
            MsWrite(m_out, m_reader.Get<u16>());
            for (u32 i = 0; i < 2; ++i)
                MsWrite(m_out, f32(m_reader.Get<u8>()) * lightStep);
        });
        return (word >> 6 & 3) == format && f32(word >> 8 & 0xFF) == TRN_CELL && Fits(m_cells, rect) &&
               m_reader.BytesLeft() >= u64(m_cells.columns) * m_cells.rows;
    }

    bool Heights(TrnMap& map) {
        bool isGood = Expect(HEIGHTS);
        TrnBitStore store = Bits();
        const u32 size = m_cells.columns * m_cells.rows * u32(sizeof(f32));
        Write(HEIGHTS, [&] {
            map.Chunks().ForEach([&](u32, u32) {
                TrnHeightTile tile{};
                isGood = isGood && TrnCodecHeightDecode(store, tile);
                MsWrite(m_out, tile);
            });
        });
        m_reader.Skip(store.Consumed());
        return isGood && ReadVertices(MsReader({m_out.end() - size, size}), map, map.heights);
    }

    bool List(u8 tag) {
        Expect(tag);
        TrnBitStore store = Bits();
        if (const u32 count = store.Read(8)) {
            const u32 bits = store.Read(3);
            if (!bits)
                return false;
            Write(tag, [&] {
                MsWrite(m_out, u8(count));
                for (u32 i = 0; i < count; ++i)
                    MsWrite(m_out, u8(store.Read(bits)));
            });
        }
        m_reader.Skip(store.Consumed());
        return !m_reader.HasFailed();
    }

    bool Shadows(TrnMap& map) {
        if (m_reader.Get<u8>() == SHADOWS && !ReadShadows(m_reader, map))
            return false;
        Write(SHADOWS, [&] {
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
    f32         m_angle = 0;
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
