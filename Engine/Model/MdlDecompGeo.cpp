/*
 * Turns the packed geometry of a model into the expanded layout by walking through its sections in
 * file order. Most sections are copied with their counts checked, while cloths and geosets are
 * rebuilt with data that the packed form leaves out or compresses. One reader, one writer and one
 * working header are shared by all steps, so each step must consume exactly its own bytes before
 * the next one starts. For a geoset, the path goes from the packed arrays to vertices in the
 * renderer's format, then to coarser index lists computed from those vertices, and finally to the
 * output.
 */
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlFvf.h"
#include "Engine/Model/MeshReduce.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr f32 WELD_DISTANCE = 0.1f;
// Indices are 16 bits wide, so 65536 vertices (0 to 65535) are the most that they can address.
constexpr u32 MAX_VERTICES = 65536, MAX_TEX_SETS = 8, MAX_REDUCED = 65534;
constexpr f32 MAX_REDUCED_FRACTION = 0.9f;        // of the original indices; larger levels are not worth keeping

// The fixed part of a geoset, read in one piece. The fields from `indices` on are the lengths of
// the arrays that follow it, except `texSets`, which is multiplied by the vertex count.
struct PackedGeoset {
    u32 flags;
    u16 material, unused6;
    u32 indices, vertices, texSets, groups, groupBones, seams;
};
// The struct is filled straight from the file, so padding or another field size would shift
// everything that is read after it.
static_assert(sizeof(PackedGeoset) == 32);
// The tangent and binormal bits decide both whether the arrays are in the file and whether the
// vertex format has room for them.
enum : u32 {
    GEOSET_NO_SECOND = 0x2,                       // without the second level of detail
    GEOSET_NO_THIRD = 0x4,                        // without the third level of detail
    GEOSET_TANGENTS = 0x8,
    GEOSET_BINORMALS = 0x10,
    GEOSET_DETAIL = 0x20,
};

struct PackedVector { u16 x, y; };                // `y` has 15 bits; the highest bit is the sign of z
// Restores a unit vector from two coordinates, as z follows from x² + y² + z² = 1. For example, x
// = 65535 gives 1 and x = 0 gives -1.
Vec3 Unpack(const PackedVector& packed) {
    const f32 x = f32(packed.x) * (2 / 65535.0f) - 1, y = f32(packed.y & 0x7FFF) * (2 / 32767.0f) - 1;
    // Rounding or odd input can make the sum exceed 1: (0, 0) unpacks to (-1, -1) with the sum 2.
    // The limit then makes z 0, where the root would otherwise be NaN.
    const f32 z = std::sqrt(1 - std::min(x * x + y * y, 1.0f));
    return {x, y, packed.y & 0x8000 ? -z : z};
}
// An empty list gives an empty list, which is how missing tangents and binormals pass through.
std::vector<Vec3> Unpack(const std::vector<PackedVector>& packed) {
    std::vector<Vec3> vectors;
    for (const PackedVector& vector : packed)
        vectors.push_back(Unpack(vector));
    return vectors;
}

// A geoset as it is stored in the packed file.
struct GeosetContent {
    PackedGeoset header;
    std::vector<u16>  indices;
    std::vector<Vec3> positions;
    std::vector<PackedVector> normals, tangents, binormals;
    std::vector<Vec2> texCoords;
    std::vector<u16>  groupRuns;                  // for each bone group: how many of the next vertices belong to it
    // Stored as bytes here, but written as 32-bit values.
    std::vector<u8>   boneCounts, bones;
    std::vector<MdlSeam> seams;
};

// Decodes texture coordinates. Each one is the sum of a whole number and a fraction. Whole numbers are stored once for
// a run of coordinates.
class RunLengthValues {
public:
    // `lengths` and `bases` must have the same size, because one run index is used for both.
    RunLengthValues(std::vector<u16> lengths, std::vector<s16> bases)
        : m_lengths(std::move(lengths)), m_bases(std::move(bases)) {}
    bool IsOver() const { return m_runIndex >= m_bases.size(); }
    // Must not be called once IsOver returns true. With the lengths {2, 1} and the bases {0, 3},
    // the fraction 32768 gives about 0.5 for the first two calls and about 3.5 for the third,
    // after which the values are over.
    f32 Next(u16 fraction) {
        const f32 value = f32(m_bases[m_runIndex]) + f32(fraction) / 65535.0f;
        if (++m_usedInRun == m_lengths[m_runIndex]) {
            m_usedInRun = 0;
            ++m_runIndex;
        }
        return value;
    }

private:
    const std::vector<u16> m_lengths;
    const std::vector<s16> m_bases;
    u32 m_runIndex = 0, m_usedInRun = 0;
};

// Expands one packed file and is used for a single call of Run. Steps report corrupt input either
// by returning false or through the failure state of the reader, and Run checks both after each
// section.
class GeometryExpander {
public:
    GeometryExpander(std::span<const u8> packed, MdlWriter& out) : m_in(packed), m_out(out) {}

    bool Run() {
        const auto header = m_in.Take(MDL_PACKED_GEOMETRY_HEADER);
        if (m_in.HasFailed())
            return false;
        // The packed header covers only the leading bytes. Fields behind it keep their zeros until
        // a section sets them, so counts of absent sections stay 0.
        std::memcpy(&m_header, header.data(), header.size());
        const size_t headerOffset = m_out.Size();
        m_out.Put(m_header);                      // replaced below, because the sections add their counts to it

        // The order is that of the sections in the file, and also that of the output. Moving an
        // entry would make its function read the bytes of another section.
        constexpr struct { u32 flag; bool (GeometryExpander::*expand)(); } sections[] = {
            {MDL_SECTION_LIGHTS, &GeometryExpander::ExpandLights},
            {MDL_SECTION_LIGHT_ANIMATIONS, &GeometryExpander::ExpandLightAnimations},
            {0, &GeometryExpander::ExpandMaterials},
            {0, &GeometryExpander::ExpandPrograms},
            {MDL_SECTION_CLOTHS, &GeometryExpander::ExpandCloths},
            {MDL_SECTION_LIGHTNING, &GeometryExpander::ExpandLightning},
            {MDL_SECTION_GEOSETS, &GeometryExpander::ExpandGeosets},
            {MDL_SECTION_COLLISION, &GeometryExpander::ExpandCollisionMeshes},
            {MDL_SECTION_SECOND_MESHES, &GeometryExpander::ExpandSecondMeshes},
            {MDL_SECTION_STREAKS, &GeometryExpander::ExpandStreaks},
            {MDL_SECTION_VIS_GROUPS, &GeometryExpander::ExpandVisGroups},
            {MDL_SECTION_PARTICLES, &GeometryExpander::ExpandParticles},
        };
        // Sections without a flag are in every file.
        for (const auto& section : sections)
            if (!section.flag || m_header.sections & section.flag)
                if (!(this->*section.expand)() || m_in.HasFailed())
                    return false;
        m_out.Replace(headerOffset, m_header);
        // Bytes left over mean that some section was read with the wrong size, so the result is
        // rejected.
        return m_in.BytesLeft() == 0;
    }

private:
    void Copy(u64 size) { m_out.PutBytes(m_in.Take(size)); }
    u32 CopyWord() {
        const u32 value = m_in.Get<u32>();
        m_out.Put(value);
        return value;
    }
    // Copies records of variable size. `copy` copies one of them. Returns false if there are too many for the header.
    template <typename Count, typename CopyRecord>
    bool CopyMany(Count& countOut, CopyRecord copy) {
        // The count is taken out of the stream and goes to the header instead of the output.
        const u32 count = m_in.Get<u32>();
        // Stopping at the first failed read keeps a corrupt count from causing billions of useless
        // rounds.
        for (u32 i = 0; i < count && !m_in.HasFailed(); ++i)
            copy();
        countOut = Count(count);
        // The conversion may cut off high bits, which this comparison detects. In an 8-bit field,
        // 300 would become 44 and the file would be rejected.
        return countOut == count;
    }

    bool ExpandLights() {
        const u32 count = m_in.Get<u32>();
        Copy(u64(count) * sizeof(MdlLight));
        m_header.lights = u8(count);
        return count <= MDL_MAX_LIGHTS;
    }

    bool ExpandLightAnimations() {
        return CopyMany(m_header.lightAnimations, [&] {
            Copy(8);
            // The variables are initialized from left to right, so the four words are copied in
            // file order. They are 64 bits wide to keep the size below from overflowing. A color
            // entry has one float in addition to the color, and the other entries have two floats
            // each.
            const u64 colors = CopyWord(), intensities = CopyWord(), starts = CopyWord(), ends = CopyWord();
            Copy(colors * (sizeof(f32) + sizeof(MdlColor3)) + (intensities + starts + ends) * 2 * sizeof(f32));
        });
    }

    bool ExpandMaterials() {
        if (m_header.materials == MDL_INVALID_COUNT || m_header.stages > MDL_MAX_STAGE_COUNT ||
            m_header.blitLayout > MDL_MAX_BLIT_LAYOUT)
            return false;
        constexpr u32 materialSize = 8;
        // The stage records are one byte longer if there is a blit layout. Without one, 2
        // materials and 3 stages take 2 * 8 + 3 * 9 = 43 bytes.
        const u32 stageSize = m_header.blitLayout ? 10 : 9;
        Copy(materialSize * m_header.materials + m_header.stages * stageSize);
        return true;
    }

    bool ExpandPrograms() {
        constexpr u32 maxConstants = 255, maxParams = 255;
        if (m_header.programs == MDL_INVALID_COUNT || m_header.constants > maxConstants || m_header.params > maxParams)
            return false;
        constexpr u32 programSize = 9, constantSize = 8, paramSize = 8;
        const u32 stageSize = m_header.blitLayout ? 4 : 3;
        Copy(programSize * m_header.programs + m_header.programStages * stageSize + constantSize * m_header.constants);
        // The names stand between the constants and the parameters, one for each constant. Their
        // length isn't known in advance, so they are read one by one and written with their
        // terminating zero.
        for (u32 i = 0; i < m_header.constants && !m_in.HasFailed(); ++i) {
            const std::string name = m_in.GetText();
            m_out.PutBytes({reinterpret_cast<const u8*>(name.c_str()), name.size() + 1});
        }
        Copy(paramSize * m_header.params);
        return true;
    }

    bool ExpandCloths() {
        // The position of the size word is remembered here, since the final size is known only
        // after all cloths are written.
        const size_t sizeOffset = m_out.Size();   // the expanded section has another size
        const u32 size = CopyWord(), count = CopyWord();
        // A separate reader limits the cloths to their own section. MdlExpandCloths fails unless
        // it uses up exactly these bytes, and also if the count is 0.
        MsReader cloths(m_in.Take(size));
        const size_t start = m_out.Size();
        if (m_in.HasFailed() || !MdlExpandCloths(cloths, count, m_out))
            return false;
        // `start` lies behind both the size and the count, so neither word is included in the
        // size.
        m_out.Replace(sizeOffset, u32(m_out.Size() - start));
        return true;
    }

    bool ExpandLightning() {
        const u64 count = m_in.Get<u32>(), sources = m_in.Get<u32>(), targets = m_in.Get<u32>();
        Copy(count * sizeof(MdlLightning) + sources * sizeof(MdlLightningSource) +
             targets * sizeof(MdlLightningTarget));
        m_header.lightning = u16(count);
        // A count above 65535 no longer matches its 16-bit header field: 65536 would be stored as
        // 0.
        return count && sources && targets && count == m_header.lightning;
    }

    bool ExpandCollisionMeshes() {
        return CopyMany(m_header.collisionMeshes, [&] { CopyMesh(); });
    }
    bool ExpandSecondMeshes() {
        return CopyMany(m_header.secondMeshes, [&] {
            Copy(4);
            CopyMesh();
        });
    }
    void CopyMesh() {
        const u64 indices = CopyWord(), vertices = CopyWord();
        Copy(indices * sizeof(u16) + vertices * sizeof(Vec3));
        // The callbacks of CopyMany return nothing, so an empty mesh is reported through the
        // reader. This ends the loop in CopyMany and makes Run return false.
        if (!indices || !vertices)
            m_in.Fail();
    }

    bool ExpandStreaks() {
        const u64 streaks = m_in.Get<u32>(), segments = m_in.Get<u32>();
        Copy(streaks * sizeof(MdlStreak) + segments * sizeof(MdlStreakSegment));
        m_header.streaks = u8(streaks);
        m_header.streakSegments = u8(segments);
        return streaks >= 1 && streaks <= 32 && segments >= 1 && segments <= 255;
    }

    bool ExpandVisGroups() {
        return CopyMany(m_header.visGroups, [&] { Copy(u64(CopyWord()) * sizeof(MdlTarget)); });
    }

    bool ExpandParticles() {
        // These four values move from the stream to the header, and only the particle data itself
        // is copied. Planes may be absent, but emitters and sources may not.
        m_header.particleBytes = m_in.Get<u32>();
        m_header.emitters = m_in.Get<u32>();
        m_header.sources = m_in.Get<u32>();
        m_header.planes = m_in.Get<u32>();
        Copy(m_header.particleBytes);
        return m_header.emitters && m_header.sources;
    }

    // ---- Geosets ----

    bool ExpandGeosets() {
        m_header.geosets = m_in.Get<u32>();
        // The limit is part of the condition so that no geoset is read if the count is too high.
        for (u32 i = 0; i < m_header.geosets && m_header.geosets <= MDL_MAX_GEOSETS; ++i)
            if (!ExpandGeoset())
                return false;
        return m_header.geosets <= MDL_MAX_GEOSETS;
    }

    bool ExpandGeoset() {
        GeosetContent geoset;
        if (!ReadGeoset(geoset))
            return false;
        const PackedGeoset& header = geoset.header;
        // Several groups need group data in each vertex even if the section flag isn't set.
        const bool hasGroups = m_header.sections & MDL_SECTION_GROUPS || header.groups > 1;
        const MdlFvfWord format = MdlFvfBuild(true, header.flags & GEOSET_TANGENTS, header.flags & GEOSET_BINORMALS,
                                              hasGroups, header.texSets);
        WriteGeoset(geoset, format, BuildVertices(geoset, MdlFvfToRenderer(format)));
        return true;
    }

    static bool HasValidCounts(const PackedGeoset& header) {
        if (header.indices == 0 || header.indices % 3 != 0)
            return false;
        return header.vertices > 0 && header.vertices <= MAX_VERTICES && header.texSets <= MAX_TEX_SETS;
    }

    // Returns false if the geoset is corrupt.
    bool ReadGeoset(GeosetContent& geoset) {
        // The arrays have no markers between them, so they must be read in exactly this order,
        // with the lengths from the header.
        geoset.header = m_in.Get<PackedGeoset>();
        const PackedGeoset& header = geoset.header;
        if (!HasValidCounts(header))
            return false;
        geoset.indices = m_in.GetMany<u16>(header.indices);
        geoset.positions = m_in.GetMany<Vec3>(header.vertices);
        geoset.normals = m_in.GetMany<PackedVector>(header.vertices);
        geoset.tangents = m_in.GetMany<PackedVector>(header.flags & GEOSET_TANGENTS ? header.vertices : 0);
        geoset.binormals = m_in.GetMany<PackedVector>(header.flags & GEOSET_BINORMALS ? header.vertices : 0);
        // The product is at most 65536 * 8 = 524288, because the counts have been checked before.
        // The two run counts are in the file even if there are no texture sets.
        if (!ReadTexCoords(header.vertices * header.texSets, geoset.texCoords))
            return false;
        geoset.groupRuns = m_in.GetMany<u16>(header.groups);
        geoset.boneCounts = m_in.GetMany<u8>(header.groups);
        geoset.bones = m_in.GetMany<u8>(header.groupBones);
        geoset.seams = m_in.GetMany<MdlSeam>(header.seams);
        // Later steps use these numbers to access vertices without checking them again. The check
        // also ensures that a seam's vertex fits into 16 bits when Reduce locks it.
        const auto isVertex = [&](u32 index) { return index < header.vertices; };
        return !m_in.HasFailed() && std::ranges::all_of(geoset.indices, isVertex) &&
               std::ranges::all_of(geoset.seams, isVertex, &MdlSeam::vertex);
    }

    // Returns the vertices in the renderer's format.
    static std::vector<u8> BuildVertices(const GeosetContent& geoset, FvfWord format) {
        const std::vector<Vec3> normals = Unpack(geoset.normals), tangents = Unpack(geoset.tangents),
                                binormals = Unpack(geoset.binormals);
        std::vector<u8> vertices(size_t(geoset.header.vertices) * GrFvfGetVertexSize(format));
        MdlFvfWriteVertices(vertices.data(), format, geoset.header.vertices,
                            {geoset.positions, normals, tangents, binormals, geoset.texCoords, geoset.groupRuns});
        return vertices;
    }

    // Writes the expanded geoset, with its coarser levels of detail.
    void WriteGeoset(const GeosetContent& geoset, MdlFvfWord format, const std::vector<u8>& vertices) {
        const PackedGeoset& header = geoset.header;
        std::optional<std::vector<u16>> levels[2];               // none: the same as the previous level
        // The reduction works on the finished vertices, so they must be built before this call.
        Reduce({MdlFvfToRenderer(format), vertices, geoset.indices}, geoset.seams, header.flags, levels);
        // With 3000 indices, no second level and a third level of 1200, the counts are 3000, 3000
        // and 1200, and only the third list is stored. With a second level of 1500 and no third,
        // they are 3000, 1500 and 1500.
        const u32 secondCount = levels[0] ? u32(levels[0]->size()) : header.indices;
        const u32 thirdCount = levels[1] ? u32(levels[1]->size()) : secondCount;
        m_out.Put(header.material);
        m_out.Put(u16(header.flags & GEOSET_DETAIL ? 1 : 0));
        for (u32 value : {header.indices, secondCount, thirdCount, header.vertices, format, header.groups,
                          header.groupBones, header.seams})
            m_out.Put(value);
        m_out.PutMany(geoset.indices);
        // A level is only stored if its index count differs from the previous level's. Readers rely on this.
        if (secondCount != header.indices)
            m_out.PutMany(*levels[0]);
        if (thirdCount != secondCount)
            m_out.PutMany(*levels[1]);
        m_out.PutMany(vertices);
        // The temporary vector widens each byte to 32 bits.
        m_out.PutMany(std::vector<u32>(geoset.boneCounts.begin(), geoset.boneCounts.end()));
        m_out.PutMany(std::vector<u32>(geoset.bones.begin(), geoset.bones.end()));
        m_out.PutMany(geoset.seams);
    }

    // Reads the runs of whole numbers for u and v, and then the fraction of each coordinate.
    bool ReadTexCoords(u32 count, std::vector<Vec2>& texCoords) {
        const u32 uRuns = m_in.Get<u16>(), vRuns = m_in.Get<u16>();
        // The lengths for u and v come first, and then the bases for u and v. Each coordinate has
        // runs of its own, so u can start a new run while v stays in the same one.
        std::vector<u16> uLengths = m_in.GetMany<u16>(uRuns), vLengths = m_in.GetMany<u16>(vRuns);
        std::vector<s16> uBases = m_in.GetMany<s16>(uRuns), vBases = m_in.GetMany<s16>(vRuns);
        if (m_in.HasFailed())
            return false;
        RunLengthValues uValues(std::move(uLengths), std::move(uBases));
        RunLengthValues vValues(std::move(vLengths), std::move(vBases));
        struct Fractions { u16 u, v; };
        const auto allFractions = m_in.GetMany<Fractions>(count);
        if (m_in.HasFailed())
            return false;
        for (const Fractions& fractions : allFractions) {
            // Next would read past the end of the runs, so too few of them for the number of
            // coordinates count as corruption.
            if (uValues.IsOver() || vValues.IsOver())
                return false;
            texCoords.push_back({uValues.Next(fractions.u), vValues.Next(fractions.v)});
        }
        return true;
    }

    // Creates the coarser levels of detail. Vertices on seams are kept, because other parts are attached there.
    void Reduce(const MeshView& mesh, const std::vector<MdlSeam>& seams, u32 flags,
                std::optional<std::vector<u16>> (&levels)[2]) {
        // A cost of 0 turns a level off, whether it comes from the geoset's flag or from the
        // header.
        const f32 maxCosts[] = {flags & GEOSET_NO_SECOND ? 0 : m_header.reduction[0],
                                flags & GEOSET_NO_THIRD ? 0 : m_header.reduction[1]};
        // Written as a negation so that NaN also counts as off. Returning early avoids building
        // the adjacency for nothing.
        if (!(maxCosts[0] > 0) && !(maxCosts[1] > 0))
            return;
        const MeshAdjacency adjacency = MeshReduceAdjBuild(mesh, WELD_DISTANCE);
        std::vector<u16> locked;
        for (const MdlSeam& seam : seams)
            locked.push_back(u16(seam.vertex));
        for (u32 i = 0; i < 2; ++i) {
            if (!(maxCosts[i] > 0))
                continue;
            // Both levels start from the full mesh, not from each other, so they can share the
            // adjacency and either one can exist alone.
            std::vector<u16> reduced = MeshReduceToError(mesh, locked, adjacency, maxCosts[i]);
            // A rejected level stays empty, and WriteGeoset then repeats the previous level's
            // count. Of 3000 indices, a result of 2697 is kept, but one of 2700 is not.
            if (reduced.size() <= MAX_REDUCED && f32(reduced.size()) < MAX_REDUCED_FRACTION * f32(mesh.indices.size()))
                levels[i] = std::move(reduced);
        }
    }

    MsReader m_in;
    MdlWriter& m_out;
    // A working copy: the sections read their counts and limits from it and add new ones, and Run
    // writes it over the placeholder at the end.
    MdlGeometryHeader m_header{};
};

}  // namespace

// If this returns false, `out` may already contain a part of the expanded data, so the caller must
// not use it.
bool MdlExpandGeometry(std::span<const u8> packed, MdlWriter& out) { return GeometryExpander(packed, out).Run(); }
