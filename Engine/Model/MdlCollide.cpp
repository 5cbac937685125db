#include "Engine/Model/MdlCollide.h"
#include "Base/rtl/Crc.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Riff.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Services/MsReader.h"

#include <functional>

// The collision stream is a chunk container of version 2 with these chunks:
//   4012  1, class flags, kind flags
//   4004  outlines (version 2)
//   4007  sizes (version 1)
//   4011  shapes (version 1): type, number of planes, planes
// Except for the first one, each chunk consists of a version, a count, and that many records. The records of outlines
// and sizes have 16 bytes.

namespace {

constexpr u8 CONTAINER_VERSION = 2;
constexpr f32 MAX_HEIGHT_ABOVE = 12'000;
constexpr Vec3 DOWN{0, 0, 1};

static_assert(sizeof(ModelCollisionPoint) == 16 && sizeof(ModelBounds) == 16 && sizeof(Plane) == 16);

// Calls `read` with a reader for each of the chunks that the file has.
void ReadChunks(HFile file, std::initializer_list<std::pair<MdlChunk, std::function<void(MsReader)>>> chunks) {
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

// Adds the records of a chunk, if it has the expected version.
template <typename T>
void Append(MsReader in, u32 version, std::vector<T>& records) {
    if (in.Get<u32>() != version)
        return;
    const std::vector<T> added = in.GetMany<T>(in.Get<u32>());
    records.insert(records.end(), added.begin(), added.end());
}

// Creates a geoset for each collision mesh that doesn't have one yet.
void CreateCollisionGeosets(ModelGeometry& geometry) {
    for (size_t i = geometry.collisionGeosets.size(); i < geometry.collisionMeshes.size(); ++i) {
        const MdlCollisionMesh& mesh = geometry.collisionMeshes[i];
        geometry.collisionGeosets.emplace_back(GrGeosetCreate(u32(mesh.positions.size()), GR_FVF_POSITION,
                                                              mesh.positions.data(), u32(mesh.indices.size()),
                                                              mesh.indices.data(), 0));
    }
}

// Returns a collision mesh, or null if there is none with this number. Numbers start at 1. Geosets are created when
// they are first needed, because part files never need them.
HGrGeoset GetMesh(CModel& model, u32 number) {
    ModelGeometry& geometry = *model.geometry;
    CreateCollisionGeosets(geometry);
    if (number == 0 || number > geometry.collisionGeosets.size())
        return nullptr;
    return geometry.collisionGeosets[number - 1].get();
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
    constexpr u32 headerVersion = 1, outlineVersion = 2, boundsVersion = 1;
    const auto readHeader = [&](MsReader in) {
        const u32 version = in.Get<u32>(), classFlags = in.Get<u32>(), kindFlags = in.Get<u32>();
        if (version == headerVersion && !in.HasFailed()) {
            out.classFlags = classFlags;
            out.kindFlags = kindFlags;
        }
    };
    ReadChunks(file, {
        {MDL_COLLISION_HEADER, readHeader},
        {MDL_OUTLINES, [&](MsReader in) { Append(in, outlineVersion, out.points); }},
        {MDL_BOUNDS, [&](MsReader in) { Append(in, boundsVersion, out.bounds); }},
    });
}

void ModelReadCollisionShapes(HFile file, ModelCollisionShapes& out) {
    auto readShapes = [&](MsReader in) {
        constexpr u32 version = 1, blocksBoth = MODEL_SHAPE_BLOCKS_CAMERA | MODEL_SHAPE_BLOCKS_SOUND;
        // The file gives each shape a type from 0 to 4, which stands for these flags.
        constexpr u32 flagsOfType[] = {blocksBoth, blocksBoth | MODEL_SHAPE_ONLY_IN_STATE_1,
                                       blocksBoth | MODEL_SHAPE_ONLY_IN_STATE_2, MODEL_SHAPE_BLOCKS_CAMERA,
                                       MODEL_SHAPE_BLOCKS_SOUND};
        if (in.Get<u32>() != version)
            return;
        for (u32 remaining = in.Get<u32>(); remaining > 0; --remaining) {
            const u32 type = in.Get<u32>(), count = in.Get<u32>();
            const std::vector<Plane> planes = in.GetMany<Plane>(count);
            if (in.HasFailed() || type >= std::size(flagsOfType))
                return;
            out.flags.push_back(flagsOfType[type]);
            out.planeCounts.push_back(count);
            out.planes.insert(out.planes.end(), planes.begin(), planes.end());
        }
    };
    ReadChunks(file, {{MDL_SHAPES, readShapes}});
}

bool ModelGetGroundHeight(HModel handle, const Vec3& point, u32 mesh, f32 radius, f32& height) {
    ASSERT(mesh >= 1);
    CModel* model = MdlGet(handle);
    const HGrGeoset geoset = GetMesh(*model, mesh);
    if (!geoset)
        return false;
    model->LoadWorldMatrix();                     // GrGeosetRayHeight applies it to the geoset
    f32 distance;
    const Vec3 start = point - DOWN * MAX_HEIGHT_ABOVE;
    if (!GrGeosetRayHeight(geoset, start, DOWN, radius, distance))
        return false;
    // z grows downwards, and `distance` is the distance to the sphere's centre. The result is the height of the
    // sphere's lowest point, which rests on the surface.
    height = start.z + distance + radius;
    return true;
}

// Returns false if the triangles haven't changed. If there are none, `geoset` becomes null.
bool ModelBuildSurfaceGeoset(HModel handle, const Vec3& point, u32 mesh, f32 radius, HGrGeoset& geoset, u32& hash) {
    CModel* model = MdlGet(handle);
    const HGrGeoset source = GetMesh(*model, mesh);
    ASSERT(source);
    model->LoadWorldMatrix();
    std::vector<Vec3> corners;
    GrGeosetCollectTriangles(source, point - DOWN * MAX_HEIGHT_ABOVE, DOWN, radius, corners);
    corners.resize(std::min<size_t>(corners.size(), 65'535));   // a whole number of triangles
    GrTransTransformPoints(GR_TRANS_WORLD, false, u32(corners.size()), corners.data());

    if (corners.empty()) {
        HandleCloseSafe(geoset);
        geoset = nullptr;
        hash = 0;
        return true;
    }
    const u32 newHash = Crc32(0, corners.data(), corners.size() * sizeof(Vec3));
    if (geoset && newHash == hash)
        return false;
    HandleCloseSafe(geoset);
    hash = newHash;
    std::vector<u16> indices(corners.size());
    for (u32 i = 0; i < indices.size(); ++i)
        indices[i] = u16(i);
    geoset =
        GrGeosetCreate(u32(corners.size()), GR_FVF_POSITION, corners.data(), u32(indices.size()), indices.data(), 0);
    return true;
}

u32 ModelIntersectRay(HModel handle, const Vec3& origin, const Vec3& direction, f32 radius, f32& distance) {
    CModel* model = MdlGet(handle);
    model->LoadWorldMatrix();
    u32 nearest = 0;
    for (u32 mesh = 1; HGrGeoset geoset = GetMesh(*model, mesh); ++mesh)
        if (GrGeosetIntersectRay(geoset, origin, direction, radius, distance))
            nearest = mesh;
    return nearest;
}
