#pragma once
#include "Engine/Model/MdlChunks.h"
#include "Base/rtl/Riff.h"
#include "Practice/ModelFile.h"

#include <array>

// The parts that both versions of a model file have in common. Engine/Model/MdlChunks.h has the headers of the chunks.

class ModelChunkWriter {
public:
    ModelChunkWriter(HRiff riff, u32 chunk) : m_riff(riff), m_chunk(chunk), m_bytes(RiffBeginChunkWrite(riff, chunk)) {}
    ~ModelChunkWriter() { RiffEndChunkWrite(m_riff, m_chunk); }
    ModelChunkWriter(const ModelChunkWriter&) = delete;
    ModelChunkWriter& operator=(const ModelChunkWriter&) = delete;

    template <typename T>
    void Put(const T& value) {
        static_assert(std::is_trivially_copyable_v<T>);
        m_bytes.AddMany(reinterpret_cast<const u8*>(&value), sizeof(T));
    }
    // Writes each value as a u32.
    template <typename... T>
    void PutValues(T... values) { (Put(u32(values)), ...); }
    void PutZeros(u32 count) {
        while (count--)
            Put(u8(0));
    }
    // Writes only the first bytes of a header.
    template <typename T>
    void PutStart(const T& header, u32 size) { m_bytes.AddMany(reinterpret_cast<const u8*>(&header), size); }

private:
    HRiff m_riff;
    u32   m_chunk;
    TArray<u8>& m_bytes;
};

bool ModelHasSlots(const ModelFile& model);
void ModelWriteMaterials(ModelChunkWriter& out, const ModelFile& model);
void ModelWriteFileList(HRiff riff, u32 chunk, const std::vector<u32>& files);
std::vector<u32> ModelListTextureFiles(const ModelFile& model);
// In packed files, the header ends after the fields that this function sets.
MdlDefinitionHeader ModelMakeDefinitionHeader(const ModelFile& model, u32 sections);
void ModelWriteSizes(ModelChunkWriter& out, const ModelFile& model);
// Counts the events of the first `sequenceCount` sequences.
u32  ModelCountEvents(const ModelFile& model, size_t sequenceCount = SIZE_MAX);
void ModelWriteEvents(ModelChunkWriter& out, const ModelFile& model);
void ModelWriteSequence(ModelChunkWriter& out, const ModelFile& model, u32 index);
void ModelWriteLocations(ModelChunkWriter& out, const ModelFile& model);
u32  ModelGetClassFlags(const ModelFile& model);
void ModelWriteSurfaces(ModelChunkWriter& out, const ModelFile& model);
u32  ModelGetEmitterSize(const ModelFile& model);
void ModelWriteEmitters(ModelChunkWriter& out, const ModelFile& model);
// The tracks say how the colour and the size of the emitters' particles change over time.
void ModelWriteColorTracks(ModelChunkWriter& out, const ModelFile& model);
void ModelWriteSizeTracks(ModelChunkWriter& out, const ModelFile& model);
std::vector<u32> ModelListSoundFiles(const ModelFile& model);

struct ModelSkeleton {
    explicit ModelSkeleton(const ModelFile& model);
    // The MdlBoneFlags of each bone. One more element has the depth of the transform stack after the last bone.
    std::vector<u32> boneFlags;
};

using ModelQuaternion = std::array<f32, 4>;
// The keys of one bone in all sequences.
struct ModelKeys {
    ModelKeys(const ModelFile& model, u32 bone);
    std::vector<u32>  times;
    std::vector<Vec3> offsets;
    std::vector<ModelQuaternion> rotations;
};
// The ticks where a sequence starts and ends on the time line of the file.
struct ModelSpan { u32 start, end; };
// Returns an entry for each sequence.
std::vector<ModelSpan> ModelGetTimeLine(const ModelFile& model);
