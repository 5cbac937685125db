#pragma once
#include "Base/rtl/Riff.h"
#include "Practice/ModelFile.h"

#include <array>

// What both forms of a model file have in common.

class ModelChunkWriter {
public:
    ModelChunkWriter(HRiff riff, u32 chunk) : m_riff(riff), m_chunk(chunk), m_out(RiffBeginChunkWrite(riff, chunk)) {}
    ~ModelChunkWriter() { RiffEndChunkWrite(m_riff, m_chunk); }
    ModelChunkWriter(const ModelChunkWriter&) = delete;
    ModelChunkWriter& operator=(const ModelChunkWriter&) = delete;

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

bool ModelHasSlots(const ModelFile& model);
void ModelWriteMaterials(ModelChunkWriter& out, const ModelFile& model);
void ModelWriteNames(HRiff riff, u32 chunk, const std::vector<u32>& files);
std::vector<u32> ModelTextureFiles(const ModelFile& model);
// The first 44 bytes
void ModelWriteDefinitionHeader(ModelChunkWriter& out, const ModelFile& model, u32 sections);
void ModelWriteSizes(ModelChunkWriter& out, const ModelFile& model);
u32  ModelCountEvents(const ModelFile& model, size_t sequences = SIZE_MAX);      // of so many from the first on
void ModelWriteEvents(ModelChunkWriter& out, const ModelFile& model);
void ModelWriteSequence(ModelChunkWriter& out, const ModelFile& model, u32 number);
void ModelWriteLocations(ModelChunkWriter& out, const ModelFile& model);
u32  ModelClassFlags(const ModelFile& model);
void ModelWriteSurfaces(ModelChunkWriter& out, const ModelFile& model);
u32  ModelEmitterBytes(const ModelFile& model);
void ModelWriteEmitters(ModelChunkWriter& out, const ModelFile& model);
void ModelWriteColorTracks(ModelChunkWriter& out, const ModelFile& model);      // of the emitters, as the next one
void ModelWriteSizeTracks(ModelChunkWriter& out, const ModelFile& model);
std::vector<u32> ModelSoundFiles(const ModelFile& model);

struct ModelSkeleton {
    explicit ModelSkeleton(const ModelFile& model);
    std::vector<u32> words;                       // of each bone, then the one behind them all
};

using ModelQuaternion = std::array<f32, 4>;
struct ModelKeys {
    ModelKeys(const ModelFile& model, u32 bone);
    std::vector<u32>  times;
    std::vector<Vec3> moves;
    std::vector<ModelQuaternion> turns;
};
struct ModelSpan { u32 start, end; };             // of each sequence on the file's time line
std::vector<ModelSpan> ModelTimeLine(const ModelFile& model);
