#include "Practice/ModelFile.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Riff.h"
#include "Engine/Model/MdlLoad.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

namespace {

constexpr u32 CONTAINER_VERSION = 2;
constexpr f32 BETWEEN_SEQUENCES = 1;              // seconds on the file's time line

class Writer {
public:
    Writer(HRiff riff, u32 chunk) : m_riff(riff), m_chunk(chunk), m_out(RiffBeginChunkWrite(riff, chunk)) {}
    ~Writer() { RiffEndChunkWrite(m_riff, m_chunk); }

    template <typename T>
    void Put(const T& value) {
        static_assert(std::is_trivially_copyable_v<T>);
        m_out.AddMany(reinterpret_cast<const u8*>(&value), sizeof(T));
    }
    template <typename... T>
    void Words(T... values) { (Put(u32(values)), ...); }
    void Zeros(u32 bytes) {
        while (bytes--)
            Put(u8(0));
    }

private:
    HRiff m_riff;
    u32   m_chunk;
    TArray<u8>& m_out;
};

void WriteGeometry(HRiff riff, const ModelFile& model) {
    constexpr u32 GEOSETS = 0x8, POSITION_GROUP_NORMAL_TEXTURE = 0x17;
    constexpr u16 MODULATED_BY_LIGHT = 0x2 | 0x8;
    const u32 materials = u32(model.materials.size());        // with one texture each
    Writer out(riff, MDL_GEOMETRY);
    out.Words(MDL_FORMAT_VERSION, 0, GEOSETS, model.signature, model.signature, 0);
    out.Words(materials, materials, 1);           // materials, their textures, and that those have slots
    out.Zeros(32);
    out.Words(model.meshes.size(), 0, 0, 0);

    for (u32 i = 0; i < materials; ++i)
        out.Put(std::array<u8, 8>{0, 0, 0, 0, 0, 0, 0, 1});
    for (const ModelMaterial& material : model.materials)
        out.Put(u16(material.isLit ? MODULATED_BY_LIGHT : 0));
    out.Zeros(materials * 6);                     // coordinates, animation and operation
    for (u32 i = 0; i < materials; ++i)
        out.Put(u8(i));
    for (const ModelMaterial& material : model.materials)
        out.Put(u8(material.slot));

    for (const ModelMesh& mesh : model.meshes) {
        std::vector<u32> bones;                   // each makes a group of its own
        for (const ModelVertex& vertex : mesh.vertices)
            if (std::find(bones.begin(), bones.end(), vertex.bone) == bones.end())
                bones.push_back(vertex.bone);
        out.Words(mesh.material, mesh.indices.size(), mesh.indices.size(), mesh.indices.size(), mesh.vertices.size(),
                  POSITION_GROUP_NORMAL_TEXTURE, bones.size(), bones.size(), 0);
        for (u16 index : mesh.indices)
            out.Put(index);
        for (ModelVertex vertex : mesh.vertices) {
            vertex.bone = u32(std::find(bones.begin(), bones.end(), vertex.bone) - bones.begin());
            out.Put(vertex);
        }
        for (size_t i = 0; i < bones.size(); ++i)
            out.Words(1);
        for (u32 bone : bones)
            out.Words(bone);
    }
}

// The rotations around x, y and z as one quaternion, in the renderer's sense.
std::array<f32, 4> Quaternion(const Vec3& turn) {
    auto axis = [](f32 angle, u32 at) {
        std::array<f32, 4> q{0, 0, 0, std::cos(angle / 2)};
        q[at] = -std::sin(angle / 2);
        return q;
    };
    auto multiply = [](const std::array<f32, 4>& a, const std::array<f32, 4>& b) {
        return std::array<f32, 4>{a[3] * b[0] + a[0] * b[3] + a[1] * b[2] - a[2] * b[1],
                                  a[3] * b[1] - a[0] * b[2] + a[1] * b[3] + a[2] * b[0],
                                  a[3] * b[2] + a[0] * b[1] - a[1] * b[0] + a[2] * b[3],
                                  a[3] * b[3] - a[0] * b[0] - a[1] * b[1] - a[2] * b[2]};
    };
    return multiply(multiply(axis(turn.x, 0), axis(turn.y, 1)), axis(turn.z, 2));
}

// How many levels of the transform stack lie above each bone's parent; skeletons for parts name the parent itself.
std::vector<u32> Hierarchy(const ModelFile& model) {
    std::vector<u32> words;
    std::vector<s32> path;
    for (s32 i = 0; i < s32(model.bones.size()); ++i) {
        const s32 parent = model.bones[i].parent;
        u32 unwind = 0;
        for (; !path.empty() && path.back() != parent; path.pop_back())
            ++unwind;
        path.push_back(i);
        words.push_back(model.isForParts ? u32(parent + 1) : unwind);
    }
    words.push_back(u32(path.size()));
    return words;
}

void WriteDefinition(HRiff riff, const ModelFile& model) {
    auto ticks = [](f32 seconds) { return s32(std::lround(seconds * 100'000)); };
    std::vector<ModelLocation> locations = model.locations;
    std::stable_sort(locations.begin(), locations.end(), [](const auto& a, const auto& b) { return a.bone < b.bone; });
    const std::vector<u32> hierarchy = Hierarchy(model);

    Writer out(riff, MDL_DEFINITION);
    constexpr u32 HAS_PICTURE = 2;
    out.Words(MDL_FORMAT_VERSION, 0, model.isForParts | (model.pictureFrom ? HAS_PICTURE : 0), model.signature,
              model.signature, 1, model.sequences.size(), 0);
    out.Put(model.pictureFrom);
    out.Words(0, 0, model.bones.size(), hierarchy.back(), locations.size());
    out.Zeros(32);
    out.Words(0);
    out.Put(Vec3{model.radius, model.height, 0});
    for (const ModelLocation& location : locations) {
        out.Words(location.key);
        out.Put(location.position);
        out.Words(location.bone, 0);
    }
    for (u32 i = 0; i < model.bones.size(); ++i) {
        const auto carried =
            std::count_if(locations.begin(), locations.end(), [&](const auto& l) { return l.bone == i; });
        out.Put(model.bones[i].pivot);
        out.Words(hierarchy[i] | u32(carried) << 8);
    }
    for (u32 bone = 0; bone < model.bones.size(); ++bone) {
        std::vector<s32> times;
        std::vector<ModelPose> poses;
        f32 start = 0;
        for (const ModelSequence& sequence : model.sequences) {
            for (size_t i = 0; i < sequence.poses.size(); ++i) {
                times.push_back(ticks(start + sequence.seconds * f32(i) / f32(sequence.poses.size() - 1)));
                poses.push_back(sequence.poses[i][bone]);
            }
            start += sequence.seconds + BETWEEN_SEQUENCES;
        }
        for (u32 keys : {times.size(), times.size(), size_t(0)})
            out.Put(u16(keys));
        for (s32 time : times)
            out.Put(time);
        for (const ModelPose& pose : poses)
            out.Put(pose.move);
        for (s32 time : times)
            out.Put(time);
        for (const ModelPose& pose : poses)
            out.Put(Quaternion(pose.turn));
    }
    f32 start = 0;
    for (const ModelSequence& sequence : model.sequences) {
        out.Put(u8(0));
        out.Words(sequence.id, ticks(start), ticks(start + sequence.seconds));
        out.Put(u16(0));                          // events
        out.Words(0, 0);
        start += sequence.seconds + BETWEEN_SEQUENCES;
    }
}

}  // namespace

std::vector<u8> ModelWrite(const ModelFile& model) {
    HandlePtr<HRiff> riff(RiffCreate(CONTAINER_VERSION));
    if (!model.meshes.empty()) {
        WriteGeometry(riff.get(), model);
        Writer names(riff.get(), MDL_TEXTURES);
        names.Words(model.materials.size());
        for (const ModelMaterial& material : model.materials) {
            const FileStreamName name = FileIdToName(material.texture);
            for (u32 i = 0; i == 0 || name.text[i - 1]; ++i)
                names.Put(name.text[i]);
        }
    }
    if (!model.bones.empty())
        WriteDefinition(riff.get(), model);
    TArray<u8> bytes;
    RiffWrite(riff.get(), bytes);
    return {bytes.begin(), bytes.end()};
}
