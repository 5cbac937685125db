#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Host/Direct3D/HostD3d.h"

#include <algorithm>
#include <bit>
#include <cstring>

// Creates passes from the shaders in a material's file. Its chunk "DX9S" contains several techniques, each for devices
// with certain capabilities. The fields and their positions in bytes are:
//
//     chunk        0  u32 tag
//                  4  u32 size of the remaining chunk
//                  8  table of samplers
//                 16  table of programs
//                 24  table of techniques
//     sampler      0  u32 index in the texture set
//                  4  states
//     program      4  u32 size of the remaining record
//                  8  array with the code
//                 16  u32 number of constants
//                 20  offset of their registers, each as count << 16 | first
//                 24  offset of a list with the offsets of their names
//     technique    0  u32 "TECH"
//                  8  offset of the name
//                 16  table of passes
//                 24  u16 minimum pixel shader version, u16 minimum vertex shader version
//     pass         0  u32 "PASS"
//                  8  render states
//                 16  array of samplers, as indices
//                 24  u32 index of the pixel program
//                 28  u32 index of the vertex program; out of range if there is none
//                 32  array of texture words (Dx9TexWord)
//                 40  offset of the list of transform indices, one for each texture word: -1 for none,
//                     index + 0x100 for bump vectors
//                 44  u32 outputs (Dx9ShaderOutputs)
//                 48  u32 flags (Dx9PassFlags and PASS_CULL_...)
//
// - An offset is an s32 and relative to its own position.
// - An array is a u32 count, followed by the offset of that many u32.
// - A table is a u32 count, followed by the offset of a list with the offset of each record.
// - States are an array that begins with a bit mask of the states (two u32 for render states, one for samplers). Their
//   values follow in the order of the bits.

namespace {

// The positions of the fields, as listed above.
constexpr s64 CHUNK_SIZE = 4, CHUNK_SAMPLERS = 8, CHUNK_PROGRAMS = 16, CHUNK_TECHNIQUES = 24;
constexpr s64 SAMPLER_TEXTURE = 0, SAMPLER_STATES = 4;
constexpr s64 PROGRAM_CODE = 8, PROGRAM_CONSTANT_COUNT = 16, PROGRAM_REGISTERS = 20, PROGRAM_NAMES = 24;
constexpr s64 TECHNIQUE_NAME = 8, TECHNIQUE_PASSES = 16, TECHNIQUE_VERSIONS = 24;
constexpr s64 PASS_RENDER_STATES = 8, PASS_SAMPLERS = 16, PASS_PIXEL_PROGRAM = 24, PASS_VERTEX_PROGRAM = 28,
              PASS_TEX_WORDS = 32, PASS_TRANSFORMS = 40, PASS_OUTPUTS = 44, PASS_FLAGS = 48;

constexpr u32 TAG_CHUNK = 0x53395844, TAG_TECHNIQUE = 0x48434554, TAG_PASS = 0x53534150;
constexpr u32 PASS_CULL_BACK = 0x1, PASS_CULL_FRONT = 0x2;
constexpr u32 BUMP_TRANSFORM = 0x100, TRANSFORM_INDEX = 0xFF;

struct Sampler {
    u32 texture;
    Dx9StateSet states;
};
struct PassRecord {
    Dx9StateSet renderStates;
    std::vector<u32> samplers, texWords, transforms;
    u32 pixelProgram, vertexProgram, outputs, flags;
};
struct Technique {
    char level;                                   // the first letter of the name: 'h', 'm' or 'l'
    u16  pixelVersion, vertexVersion;
    std::vector<PassRecord> passes;
};
struct ShaderData {
    std::vector<Sampler> samplers;
    std::vector<Dx9ProgramSource> programs;
    std::vector<Technique> techniques;
};

// Reads a chunk, which may be corrupt. After the first invalid value, all values read as 0, and Read returns false.
// Leaves out the techniques that the back end doesn't support, such as those for newer shader versions.
class Reader {
public:
    explicit Reader(const u8* chunk) : m_chunk(chunk) {
        m_size = s64(ReadU32(CHUNK_SIZE)) + 8;
    }

    bool Read(ShaderData& out) {
        ReadTable(CHUNK_SAMPLERS, out.samplers, [&](s64 position, Sampler& sampler) {
            sampler.texture = ReadU32(position + SAMPLER_TEXTURE);
            sampler.states = ReadStates(position + SAMPLER_STATES, 1, Dx9StateType::Sampler);
        });
        ReadTable(CHUNK_PROGRAMS, out.programs,
                  [&](s64 position, Dx9ProgramSource& program) { ReadProgram(position, program); });
        ReadTable(CHUNK_TECHNIQUES, out.techniques,
                  [&](s64 position, Technique& technique) { ReadTechnique(position, technique); });
        Require(!out.techniques.empty());
        std::erase_if(out.techniques, [&](const Technique& technique) {
            return !std::ranges::all_of(technique.passes,
                                        [&](const PassRecord& pass) { return IsSupported(out, pass); });
        });
        return m_isValid;
    }

private:
    void Require(bool condition) { m_isValid = m_isValid && condition; }

    // Returns false if the range isn't in the chunk, or if the chunk has already been found invalid.
    bool IsInside(s64 position, s64 size) {
        Require(position >= 0 && size <= m_size && position <= m_size - size);
        return m_isValid;
    }
    u32 ReadU32(s64 position) {
        u32 value = 0;
        if (IsInside(position, sizeof(value)))
            std::memcpy(&value, m_chunk + position, sizeof(value));
        return value;
    }
    s64 FollowOffset(s64 position) { return position + s32(ReadU32(position)); }

    std::vector<u32> ReadArray(s64 position) { return ReadWords(FollowOffset(position + 4), ReadU32(position)); }
    std::vector<u32> ReadWords(s64 position, u32 count) {
        std::vector<u32> words;
        // Several records may refer to the same words, and each gets a copy of them. Limit the copies, or a small file
        // could use up the memory.
        m_copiedWords += count;
        Require(m_copiedWords <= MAX_COPIES * m_size);
        if (count > 0 && IsInside(position, s64(count) * 4)) {
            words.resize(count);
            std::memcpy(words.data(), m_chunk + position, count * 4);
        }
        return words;
    }
    std::string ReadText(s64 position) {
        const void* end =
            IsInside(position, 1) ? std::memchr(m_chunk + position, 0, size_t(m_size - position)) : nullptr;
        Require(end);
        return m_isValid ? reinterpret_cast<const char*>(m_chunk + position) : "";
    }

    // Calls readRecord(position, record) for each record of a table.
    template <typename Record, typename ReadRecord>
    void ReadTable(s64 position, std::vector<Record>& out, ReadRecord readRecord) {
        u32 count = ReadU32(position);
        s64 table = FollowOffset(position + 4);
        if (count == 0 || !IsInside(table, s64(count) * 4))
            return;
        // Limit the memory, as in ReadWords.
        m_copiedWords += s64(count * sizeof(Record) / 4);
        Require(m_copiedWords <= MAX_COPIES * m_size);
        if (!m_isValid)
            return;
        out.resize(count);
        for (u32 i = 0; i < count && m_isValid; ++i)
            readRecord(FollowOffset(table + 4 * i), out[i]);
    }

    // Reads a set of states: a bit mask of `maskWords` u32, which says which states are present, and then their values.
    Dx9StateSet ReadStates(s64 position, u32 maskWords, Dx9StateType type) {
        std::vector<u32> words = ReadArray(position);
        Dx9StateSet states;
        if (words.empty())
            return states;
        Require(words.size() >= maskWords);
        if (!m_isValid)
            return states;
        const u64 mask = maskWords == 1 ? words[0] : words[0] | u64(words[1]) << 32;
        Require(words.size() == maskWords + size_t(std::popcount(mask)));
        if (!m_isValid)
            return states;
        size_t valueIndex = maskWords;
        for (u32 state = 0; state < 64; ++state) {
            if (!(mask >> state & 1))
                continue;
            const u32 value = words[valueIndex++];
            if (type == Dx9StateType::Render && state == D3DRS_FOGCOLOR)
                continue;                         // set by the back end itself
            Require(Dx9StateHasDefault(type, state));
            states.Set(state, value);
        }
        return states;
    }

    void ReadProgram(s64 position, Dx9ProgramSource& out) {
        out.code = ReadArray(position + PROGRAM_CODE);
        // This removes the code of shaders whose version is unknown. IsSupported then rejects the techniques that use
        // them.
        out.code.resize(HostD3dShaderWords(out.code.data(), u32(out.code.size())));
        std::vector<u32> registers =
            ReadWords(FollowOffset(position + PROGRAM_REGISTERS), ReadU32(position + PROGRAM_CONSTANT_COUNT));
        s64 names = FollowOffset(position + PROGRAM_NAMES);
        for (size_t i = 0; i < registers.size() && m_isValid; ++i) {
            const u16 firstRegister = u16(registers[i]), registerCount = u16(registers[i] >> 16);
            Require(registerCount > 0);
            out.constants.push_back({ReadText(FollowOffset(names + s64(i) * 4)), firstRegister, registerCount});
        }
    }

    void ReadTechnique(s64 position, Technique& out) {
        Require(ReadU32(position) == TAG_TECHNIQUE);
        const std::string name = ReadText(FollowOffset(position + TECHNIQUE_NAME));
        out.level = name.empty() ? '\0' : name[0];            // the name begins with the letter of the level
        out.pixelVersion = u16(ReadU32(position + TECHNIQUE_VERSIONS));
        out.vertexVersion = u16(ReadU32(position + TECHNIQUE_VERSIONS) >> 16);
        ReadTable(position + TECHNIQUE_PASSES, out.passes, [&](s64 pass, PassRecord& record) {
            Require(ReadU32(pass) == TAG_PASS);
            record.renderStates = ReadStates(pass + PASS_RENDER_STATES, 2, Dx9StateType::Render);
            record.samplers = ReadArray(pass + PASS_SAMPLERS);
            record.pixelProgram = ReadU32(pass + PASS_PIXEL_PROGRAM);
            record.vertexProgram = ReadU32(pass + PASS_VERTEX_PROGRAM);
            record.texWords = ReadArray(pass + PASS_TEX_WORDS);
            Require(record.texWords.size() <= DX9_MAX_TEX_WORDS);
            record.transforms = ReadWords(FollowOffset(pass + PASS_TRANSFORMS), u32(record.texWords.size()));
            record.outputs = ReadU32(pass + PASS_OUTPUTS);
            record.flags = ReadU32(pass + PASS_FLAGS);
        });
    }

    // DX9_TEX_DEPTH can't be combined with other flags.
    static bool IsKnownCoordinate(u32 texWord) {
        return texWord == DX9_TEX_NONE || texWord == DX9_TEX_DEPTH || (texWord & DX9_TEX_SOURCE) < DX9_TEX_DEPTH;
    }

    static bool IsSupported(const ShaderData& data, const PassRecord& pass) {
        const std::vector<Dx9ProgramSource>& programs = data.programs;
        if (pass.pixelProgram >= programs.size() || !programs[pass.pixelProgram].IsPixel())
            return false;
        if (pass.samplers.size() > DX9_STAGE_COUNT)
            return false;
        for (u32 sampler : pass.samplers)
            if (sampler >= data.samplers.size())
                return false;
        const bool hasVertexProgram = pass.vertexProgram < programs.size();
        if (hasVertexProgram)
            return programs[pass.vertexProgram].IsVertex();
        // The shader is generated from the texture words. Vertex programs don't use them.
        return std::ranges::all_of(pass.texWords, IsKnownCoordinate);
    }

    static constexpr s64 MAX_COPIES = 16;         // limits m_copiedWords, in relation to the size

    const u8* m_chunk;
    s64  m_size = 8;
    s64  m_copiedWords = 0;
    bool m_isValid = true;
};

// Enables anisotropic filtering if the player wants it, but only for the samplers before the first one that requires a
// different filter. All others keep the filters of the material.
void AddAnisotropy(const Dx9Filtering& filtering, std::vector<Dx9Pass::Stage>& stages) {
    if (!filtering.isAnisotropic || !filtering.maxAnisotropy)
        return;
    for (Dx9Pass::Stage& stage : stages) {
        const Dx9StateSet& current = stage.samplers;
        if (current.Get(D3DSAMP_MINFILTER, D3DTEXF_LINEAR) == D3DTEXF_POINT ||
            current.Get(D3DSAMP_MIPFILTER, D3DTEXF_LINEAR) < D3DTEXF_LINEAR ||
            current.Get(D3DSAMP_MAXANISOTROPY, 0) > filtering.maxAnisotropy)
            return;
        stage.samplers.Set(D3DSAMP_MINFILTER, D3DTEXF_ANISOTROPIC);
        stage.samplers.Set(D3DSAMP_MIPFILTER, D3DTEXF_LINEAR);
        stage.samplers.Set(D3DSAMP_MAXANISOTROPY, filtering.maxAnisotropy);
    }
}

struct MaterialInfo {
    u32 flags, transformCount;
    const s32* transforms;
};

// The material's own setting takes precedence over that of the pass.
u32 GetCullMode(u32 materialFlags, u32 passFlags) {
    if (materialFlags & GR_MAT_CULL_BACK)
        return D3DCULL_CCW;
    if (materialFlags & GR_MAT_CULL_FRONT)
        return D3DCULL_CW;
    if (materialFlags & GR_MAT_NO_CULL)
        return D3DCULL_NONE;
    if (passFlags & PASS_CULL_BACK)
        return D3DCULL_CCW;
    return passFlags & PASS_CULL_FRONT ? D3DCULL_CW : D3DCULL_NONE;
}

// Creates the programs of a pass and sets its states. Returns false if the device rejects a program.
bool LoadPass(DdiDeviceContext& context, const ShaderData& data, const PassRecord& record, const MaterialInfo& material,
              Dx9Pass& out) {
    const bool hasVertexProgram = record.vertexProgram < data.programs.size();
    out.pixelProgram = Dx9ShaderCacheAddProgram(context, data.programs[record.pixelProgram]);
    if (hasVertexProgram)
        out.vertexProgram = Dx9ShaderCacheAddProgram(context, data.programs[record.vertexProgram]);
    if (!out.pixelProgram || (hasVertexProgram && !out.vertexProgram))
        return false;

    out.flags = record.flags;
    out.outputs = (record.outputs & DX9_OUT_FROM_FILES) | (material.flags & GR_MAT_HALVED ? u32(DX9_OUT_HALVE) : 0);
    out.renderStates = record.renderStates;
    out.renderStates.Set(D3DRS_CULLMODE, GetCullMode(material.flags, record.flags));

    out.texWordCount = u8(record.texWords.size());
    for (u32 i = 0; i < out.texWordCount; ++i) {
        const u32 transform = record.transforms[i], transformIndex = transform & TRANSFORM_INDEX;
        const bool hasTransform = transform != 0xFFFFFFFF && transformIndex < material.transformCount;
        out.texWords[i] = record.texWords[i];
        out.transforms[i] = hasTransform ? material.transforms[transformIndex] : -1;
        out.isCameraSpace[i] = record.texWords[i] & DX9_TEX_TRANSFORM_3D;
        if (hasTransform && transform & BUMP_TRANSFORM)
            out.bumpStages |= 1u << i;
    }
    for (u32 sampler : record.samplers) {
        const u32 i = u32(out.stages.size());
        Dx9Pass::Stage& stage = out.stages.emplace_back();
        stage.texture = s32(data.samplers[sampler].texture);
        stage.samplers = data.samplers[sampler].states;
        if (i < out.texWordCount && out.texWords[i] != DX9_TEX_NONE && out.texWords[i] & DX9_TEX_PROJECTED)
            stage.states.Set(D3DTSS_TEXTURETRANSFORMFLAGS, D3DTTFF_PROJECTED);
    }
    AddAnisotropy(Dx9GetFiltering(context), out.stages);
    return true;
}

bool IsCompatible(const Dx9Adapter& adapter, const Technique& technique) {
    return technique.pixelVersion <= u16(adapter.pixelShaderVersion) &&
           technique.vertexVersion <= u16(adapter.vertexShaderVersion);
}

// Returns the shader level for which a technique is meant: 1 low, 2 medium, 3 high, 0 unknown.
u32 GetTechniqueLevel(const Technique& technique) {
    switch (technique.level) {
        case 'h': return 3;
        case 'm': return 2;
        case 'l': return 1;
        default:  return 0;
    }
}

// Returns the index of the first technique that the device supports and that doesn't exceed the player's shader level.
// If all of them exceed it, returns the last one that the device supports.
size_t ChooseTechnique(const DdiDeviceContext& context, const ShaderData& data, u32 materialId) {
    size_t lastSupported = data.techniques.size();
    for (size_t i = 0; i < data.techniques.size(); ++i) {
        if (!IsCompatible(context.adapter, data.techniques[i]))
            continue;
        lastSupported = i;
        const u32 level = GetTechniqueLevel(data.techniques[i]);
        if (!level)
            LogPrintf(LOG_ERROR, "Invalid shader technique name for %u.", materialId);
        if (context.shaderLevel >= level)
            return i;
    }
    return lastSupported;
}

}  // namespace

// Returns the passes of the best technique that the device accepts.
std::vector<Dx9Pass> Dx9ShaderBinaryCreate(DdiDeviceContext& context, u32 materialId) {
    MaterialInfo material;
    const u8* chunk =
        GrMaterialGetChunk(materialId, TAG_CHUNK, material.flags, material.transformCount, material.transforms);
    if (!chunk || context.shaderLevel == 0)
        return {};
    ShaderData data;
    if (!Reader(chunk).Read(data)) {
        LogPrintf(LOG_ERROR, "Invalid shader data for %u.", materialId);
        return {};
    }
    // If the device rejects a technique's programs, try the next one.
    for (size_t i = ChooseTechnique(context, data, materialId); i < data.techniques.size(); ++i) {
        const Technique& technique = data.techniques[i];
        if (!IsCompatible(context.adapter, technique))
            continue;
        std::vector<Dx9Pass> passes(technique.passes.size());
        bool isLoaded = true;
        for (size_t p = 0; p < passes.size() && isLoaded; ++p)
            isLoaded = LoadPass(context, data, technique.passes[p], material, passes[p]);
        if (isLoaded)
            return passes;
    }
    return {};
}
