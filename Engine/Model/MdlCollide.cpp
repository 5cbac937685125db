#include "Engine/Model/MdlCollide.h"
#include "Base/rtl/Crc.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Riff.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Services/MsReader.h"

// The collision stream: a chunk container of version 2. Chunk 4012 is {1, class flags, kind flags}; the others are a
// version, a count and that many records of 16 bytes: 4004 (version 2) outlines, 4007 (version 1) sizes, 4011 (version
// 1) shapes, each of them a kind, a count and its planes.

namespace {

constexpr u8 CONTAINER_VERSION = 2;
constexpr f32 ABOVE = 12'000;
constexpr Vec3 DOWN{0, 0, 1};

static_assert(sizeof(ModelCollisionPoint) == 16 && sizeof(ModelBounds) == 16 && sizeof(Plane) == 16);

// Calls read(a reader for the chunk) for each chunk that is there.
template <typename Read>
void ReadChunks(HFile file, std::initializer_list<std::pair<MdlChunk, Read>> chunks) {
    u32 size = 0;
    void* data = FileLoad(file, &size);
    if (RiffGetVersion(size, data) == CONTAINER_VERSION) {
        HandlePtr<HRiff> riff(RiffOpen(RiffInPlace, size, data));
        for (const auto& [id, read] : chunks) {
            u32 length = 0;
            if (const u8* bytes = RiffLockChunk(riff.get(), id, &length)) {
                read(MsReader({bytes, length}));
                RiffUnlockChunk(riff.get(), id);
            }
        }
    }
    FileFreeLoaded(file, data);
}

template <typename T>
void Append(MsReader in, u32 version, std::vector<T>& out) {
    if (in.Get<u32>() != version)
        return;
    const std::vector<T> records = in.GetMany<T>(in.Get<u32>());
    out.insert(out.end(), records.begin(), records.end());
}

// Geosets are made when somebody first asks; parts for other models never need them.
HGrGeoset MeshOf(CModel& model, u32 mesh) {
    ModelGeometry& geometry = *model.geometry;
    while (geometry.collisionGeosets.size() < geometry.collisionMeshes.size()) {
        const MdlCollisionMesh& from = geometry.collisionMeshes[geometry.collisionGeosets.size()];
        geometry.collisionGeosets.emplace_back(GrGeosetCreate(u32(from.positions.size()), GR_FVF_POSITION,
                                                              from.positions.data(), u32(from.indices.size()),
                                                              from.indices.data(), 0));
    }
    return mesh >= 1 && mesh <= geometry.collisionGeosets.size() ? geometry.collisionGeosets[mesh - 1].get() : nullptr;
}

}  // namespace

HFile ModelOpenCollision(const char16_t* name, u32* error) {
    u32 reason = 0;
    HFile file = MdlOpenStream(name, MDL_STREAM_COLLISION, &reason);
    if (!file)
        LogPrintf(LOG_ERROR, "Model: collision data for model file '%S' could not be opened (%u)", FileNameForLog(name),
                  reason);
    if (error)
        *error = reason;
    return file;
}

void ModelReadCollisionData(HFile file, ModelCollisionData& out) {
    using Read = void (*)(MsReader, ModelCollisionData&);
    auto with = [&](Read read) { return [&out, read](MsReader in) { read(in, out); }; };
    ReadChunks(file, {
        std::pair(MDL_COLLISION_HEADER, with([](MsReader in, ModelCollisionData& data) {
            const u32 version = in.Get<u32>(), classFlags = in.Get<u32>(), kindFlags = in.Get<u32>();
            if (version == 1 && !in.HasFailed()) {
                data.classFlags = classFlags;
                data.kindFlags = kindFlags;
            }
        })),
        std::pair(MDL_OUTLINES, with([](MsReader in, ModelCollisionData& data) { Append(in, 2, data.points); })),
        std::pair(MDL_BOUNDS, with([](MsReader in, ModelCollisionData& data) { Append(in, 1, data.bounds); })),
    });
}

void ModelReadCollisionShapes(HFile file, ModelCollisionShapes& out) {
    auto read = [&](MsReader in) {
        constexpr u32 FLAGS[] = {12, 13, 14, 4, 8};
        if (in.Get<u32>() != 1)
            return;
        for (u32 left = in.Get<u32>(); left > 0; --left) {
            const u32 kind = in.Get<u32>(), count = in.Get<u32>();
            const std::vector<Plane> planes = in.GetMany<Plane>(count);
            if (in.HasFailed() || kind >= std::size(FLAGS))
                return;
            out.flags.push_back(FLAGS[kind]);
            out.planeCounts.push_back(count);
            out.planes.insert(out.planes.end(), planes.begin(), planes.end());
        }
    };
    ReadChunks(file, {std::pair(MDL_SHAPES, read)});
}

bool ModelGetGroundHeight(HModel handle, const Vec3& point, u32 mesh, f32 radius, f32& height) {
    ASSERT(mesh >= 1);
    CModel* model = MdlGet(handle);
    const HGrGeoset geoset = MeshOf(*model, mesh);
    if (!geoset)
        return false;
    model->LoadWorldMatrix(false);
    f32 distance;
    const Vec3 from = point - DOWN * ABOVE;
    if (!GrGeosetRayHeight(geoset, from, DOWN, radius, distance))
        return false;
    height = from.z + distance + radius;        // the foot of the sphere, which rests on the surface
    return true;
}

bool ModelBuildSurfaceGeoset(HModel handle, const Vec3& point, u32 mesh, f32 radius, HGrGeoset& geoset, u32& hash) {
    CModel* model = MdlGet(handle);
    const HGrGeoset source = MeshOf(*model, mesh);
    ASSERT(source);
    model->LoadWorldMatrix(false);
    std::vector<Vec3> corners;
    GrGeosetCollectTriangles(source, point - DOWN * ABOVE, DOWN, radius, corners);
    corners.resize(std::min<size_t>(corners.size(), 65'535));   // a whole number of triangles
    GrTransTransformPoints(GR_TRANS_WORLD, false, u32(corners.size()), corners.data());

    const u32 fresh = Crc32(0, corners.data(), corners.size() * sizeof(Vec3));
    if (!corners.empty() && geoset && fresh == hash)
        return false;
    HandleCloseSafe(std::exchange(geoset, nullptr));
    hash = fresh;
    if (corners.empty())
        return true;
    std::vector<u16> indices(corners.size());
    for (u32 i = 0; i < indices.size(); ++i)
        indices[i] = u16(i);
    geoset =
        GrGeosetCreate(u32(corners.size()), GR_FVF_POSITION, corners.data(), u32(indices.size()), indices.data(), 0);
    return true;
}

u32 ModelIntersectRay(HModel handle, const Vec3& origin, const Vec3& direction, f32 radius, f32& distance) {
    CModel* model = MdlGet(handle);
    model->LoadWorldMatrix(false);
    u32 nearest = 0;
    for (u32 mesh = 1; HGrGeoset geoset = MeshOf(*model, mesh); ++mesh)
        if (GrGeosetIntersectRay(geoset, origin, direction, radius, distance))
            nearest = mesh;
    return nearest;
}
