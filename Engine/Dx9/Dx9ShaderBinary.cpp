#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrMatInt.h"
#include "Host/Direct3D/HostD3d.h"

#include <bit>
#include <cstring>

// Materials with programs of their own. Their file has a chunk "DX9S" with several techniques, each for some of the
// abilities of a device:
//
//     u32 tag, size         of the chunk; it ends `size` bytes behind these two
//     u32 count, table      of samplers, programs and techniques, one after the other
//
// A table, and each thing that a record names, is told as a signed offset from the place of the offset itself. Tables
// of records hold such offsets in turn.
//
//     sampler    u32 texture in the set, u32 word count and offset of its states
//     program    u32 -, u32 size of the rest, u32 word count and offset of its code, u32 constant count,
//                offset of their registers (count << 16 | first), offset of a table of their names
//     technique  u32 "TECH", u32 -, offset of its name, u32 -, u32 count and offset of its passes,
//                u16 least pixel and vertex shader version
//     pass       u32 "PASS", u32 -, u32 word count and offset of its render states, u32 count and offset of samplers
//                (indices), u32 pixel program, u32 vertex program (none: beyond the table), u32 count and offset of
//                texture words, offset of transforms (-1, or an index with 0x100 for bump vectors), u32 outputs,
//                u32 flags
//
// States are told as their masks (two words for render states, one for samplers), then the values by rising state.

namespace {

constexpr u32 TAG_CHUNK = 0x53395844, TAG_TECHNIQUE = 0x48434554, TAG_PASS = 0x53534150;
constexpr u32 PASS_CULL_BACK = 0x1, PASS_CULL_FRONT = 0x2;
constexpr u32 BUMP_TRANSFORM = 0x100, TRANSFORM_SLOT = 0xFF;

struct Sampler {
    u32 texture;
    Dx9StateSet states;
};
struct PassRecord {
    Dx9StateSet renderStates;
    std::vector<u32> samplers, words, transforms;
    u32 pixelProgram, vertexProgram, outputs, flags;
};
struct Technique {
    char level;                                   // the name's first letter
    u16  pixelVersion, vertexVersion;
    std::vector<PassRecord> passes;
};
struct ShaderData {
    std::vector<Sampler> samplers;
    std::vector<Dx9ProgramSource> programs;
    std::vector<Technique> techniques;
};

// Reads a chunk from a file that may be damaged. After the first place outside of it everything reads as 0, and the
// chunk counts as bad.
class Reader {
public:
    explicit Reader(const u8* chunk) : m_chunk(chunk) {
        m_size = s64(Word(4)) + 8;
    }

    bool Read(ShaderData& out) {
        ReadTable(8, out.samplers, [&](s64 at, Sampler& sampler) {
            sampler.texture = Word(at);
            sampler.states = States(at + 4, 1, Dx9StateKind::Sampler);
        });
        ReadTable(16, out.programs, [&](s64 at, Dx9ProgramSource& program) { ReadProgram(at, program); });
        ReadTable(24, out.techniques, [&](s64 at, Technique& technique) { ReadTechnique(at, technique); });
        Require(!out.techniques.empty());
        for (const Technique& technique : out.techniques)
            for (const PassRecord& pass : technique.passes)
                Check(out, pass);
        return m_isGood;
    }

private:
    void Require(bool condition) { m_isGood = m_isGood && condition; }

    bool Holds(s64 at, s64 size) {
        Require(at >= 0 && size <= m_size && at <= m_size - size);
        return m_isGood;
    }
    u32 Word(s64 at) {
        u32 value = 0;
        if (Holds(at, sizeof(value)))
            std::memcpy(&value, m_chunk + at, sizeof(value));
        return value;
    }
    s64 Follow(s64 at) { return at + s32(Word(at)); }

    // The count stands before the offset.
    std::vector<u32> Words(s64 countAt) { return Words(Follow(countAt + 4), Word(countAt)); }
    std::vector<u32> Words(s64 at, u32 count) {
        std::vector<u32> words;
        // Records may name the same words, but not so often that a small file fills the memory.
        m_copied += count;
        Require(m_copied <= MOST_COPIES * m_size);
        if (count > 0 && Holds(at, s64(count) * 4)) {
            words.resize(count);
            std::memcpy(words.data(), m_chunk + at, count * 4);
        }
        return words;
    }
    std::string Text(s64 at) {
        const void* end = Holds(at, 1) ? std::memchr(m_chunk + at, 0, size_t(m_size - at)) : nullptr;
        Require(end);
        return m_isGood ? reinterpret_cast<const char*>(m_chunk + at) : "";
    }

    template <typename Record, typename ReadRecord>
    void ReadTable(s64 countAt, std::vector<Record>& out, ReadRecord read) {
        u32 count = Word(countAt);
        s64 table = Follow(countAt + 4);
        if (count == 0 || !Holds(table, s64(count) * 4))
            return;
        m_copied += s64(count * sizeof(Record) / 4);
        Require(m_copied <= MOST_COPIES * m_size);
        if (!m_isGood)
            return;
        out.resize(count);
        for (u32 i = 0; i < count && m_isGood; ++i)
            read(Follow(table + 4 * i), out[i]);
    }

    Dx9StateSet States(s64 countAt, u32 maskWords, Dx9StateKind kind) {
        std::vector<u32> words = Words(countAt);
        Dx9StateSet states;
        if (words.empty())
            return states;
        Require(words.size() >= maskWords);
        u64 mask = !m_isGood ? 0 : maskWords == 1 ? words[0] : words[0] | u64(words[1]) << 32;
        Require(words.size() == maskWords + size_t(std::popcount(mask)));
        for (size_t next = maskWords; mask && m_isGood; mask &= mask - 1, ++next) {
            u32 state = u32(std::countr_zero(mask));
            if (kind == Dx9StateKind::Render && state == D3DRS_FOGCOLOR)
                continue;                         // the back end's own
            Require(Dx9StateHasDefault(kind, state));
            states.Add(state, words[next]);
        }
        return states;
    }

    void ReadProgram(s64 at, Dx9ProgramSource& out) {
        out.code = Words(at + 8);
        u32 length = out.code.empty() ? 0 : HostD3dShaderWords(out.code.data(), u32(out.code.size()));
        Require(length > 0);
        out.code.resize(length);
        std::vector<u32> registers = Words(Follow(at + 20), Word(at + 16));
        s64 names = Follow(at + 24);
        for (size_t i = 0; i < registers.size() && m_isGood; ++i) {
            Require(registers[i] >> 16 > 0);
            out.constants.push_back({Text(Follow(names + s64(i) * 4)), u16(registers[i]), u16(registers[i] >> 16)});
        }
    }

    void ReadTechnique(s64 at, Technique& out) {
        Require(Word(at) == TAG_TECHNIQUE);
        out.level = Text(Follow(at + 8)).c_str()[0];
        out.pixelVersion = u16(Word(at + 24));
        out.vertexVersion = u16(Word(at + 24) >> 16);
        ReadTable(at + 16, out.passes, [&](s64 pass, PassRecord& record) {
            Require(Word(pass) == TAG_PASS);
            record.renderStates = States(pass + 8, 2, Dx9StateKind::Render);
            record.samplers = Words(pass + 16);
            record.pixelProgram = Word(pass + 24);
            record.vertexProgram = Word(pass + 28);
            record.words = Words(pass + 32);
            record.transforms = Words(Follow(pass + 40), u32(record.words.size()));
            record.outputs = Word(pass + 44);
            record.flags = Word(pass + 48);
        });
    }

    void Check(const ShaderData& data, const PassRecord& pass) {
        Require(pass.samplers.size() <= DX9_STAGES && pass.words.size() <= DX9_TEX_WORDS);
        Require(pass.pixelProgram < data.programs.size() && data.programs[pass.pixelProgram].IsPixel());
        Require(pass.vertexProgram >= data.programs.size() || !data.programs[pass.vertexProgram].IsPixel());
        for (u32 sampler : pass.samplers)
            Require(sampler < data.samplers.size());
        for (u32 word : pass.words) {
            u32 source = word & DX9_TEX_SOURCE;
            Require(word == DX9_TEX_NONE || source < DX9_TEX_DEPTH || word == DX9_TEX_DEPTH);
        }
    }

    static constexpr s64 MOST_COPIES = 16;

    const u8* m_chunk;
    s64  m_size = 8;
    s64  m_copied = 0;                            // words
    bool m_isGood = true;
};

// The player's wish for anisotropic filtering, up to the first sampler that needs its own way.
void AddAnisotropy(const Dx9Filtering& filtering, std::vector<Dx9Pass::Stage>& stages) {
    if (!filtering.isAnisotropic || !filtering.anisotropy)
        return;
    for (Dx9Pass::Stage& stage : stages) {
        auto value = [&](u32 state, u32 otherwise) {
            u64 bit = u64(1) << state, mask = stage.samplers.mask;
            return mask & bit ? stage.samplers.values[size_t(std::popcount(mask & (bit - 1)))] : otherwise;
        };
        if (value(D3DSAMP_MINFILTER, D3DTEXF_LINEAR) == D3DTEXF_POINT ||
            value(D3DSAMP_MIPFILTER, D3DTEXF_LINEAR) < D3DTEXF_LINEAR ||
            value(D3DSAMP_MAXANISOTROPY, 0) > filtering.anisotropy)
            return;
        stage.samplers.Add(D3DSAMP_MINFILTER, D3DTEXF_ANISOTROPIC);
        stage.samplers.Add(D3DSAMP_MIPFILTER, D3DTEXF_LINEAR);
        stage.samplers.Add(D3DSAMP_MAXANISOTROPY, filtering.anisotropy);
    }
}

struct MaterialInfo {
    u32 flags, transformCount;
    const s32* transforms;
};

// False when the device refuses a program.
bool LoadPass(DdiDeviceContext& context, const ShaderData& data, const PassRecord& record, const MaterialInfo& material,
              Dx9Pass& out) {
    out.pixelProgram = Dx9ShaderCacheAddProgram(context, data.programs[record.pixelProgram]);
    if (record.vertexProgram < data.programs.size())
        out.vertexProgram = Dx9ShaderCacheAddProgram(context, data.programs[record.vertexProgram]);
    if (!out.pixelProgram || (record.vertexProgram < data.programs.size() && !out.vertexProgram))
        return false;

    out.flags = record.flags;
    out.outputs = (record.outputs & DX9_OUT_FROM_FILES) | (material.flags & GR_MAT_HALVED ? u32(DX9_OUT_HALVE) : 0);
    out.renderStates = record.renderStates;
    u32 cull = material.flags & GR_MAT_CULL_BACK   ? D3DCULL_CCW
             : material.flags & GR_MAT_CULL_FRONT  ? D3DCULL_CW
             : material.flags & GR_MAT_NO_CULL     ? D3DCULL_NONE
             : record.flags & PASS_CULL_BACK       ? D3DCULL_CCW
             : record.flags & PASS_CULL_FRONT      ? D3DCULL_CW : D3DCULL_NONE;
    out.renderStates.Add(D3DRS_CULLMODE, cull);

    for (u32 word : record.words) {
        u32 i = out.wordCount++, transform = record.transforms[i], slot = transform & TRANSFORM_SLOT;
        bool exists = transform != 0xFFFFFFFF && slot < material.transformCount;
        out.words[i] = word;
        out.transforms[i] = exists ? material.transforms[slot] : -1;
        out.isCameraSpace[i] = word & DX9_TEX_TRANSFORM_3D;
        out.bumpStages |= exists && transform & BUMP_TRANSFORM ? 1u << i : 0;
    }
    for (u32 sampler : record.samplers) {
        u32 i = u32(out.stages.size());
        Dx9Pass::Stage& stage = out.stages.emplace_back();
        stage.texture = s32(data.samplers[sampler].texture);
        stage.samplers = data.samplers[sampler].states;
        if (i < record.words.size() && record.words[i] != DX9_TEX_NONE && record.words[i] & DX9_TEX_PROJECTED)
            stage.states.Add(D3DTSS_TEXTURETRANSFORMFLAGS, D3DTTFF_PROJECTED);
    }
    AddAnisotropy(Dx9GetFiltering(context), out.stages);
    return true;
}

bool IsCompatible(const Dx9Adapter& adapter, const Technique& technique) {
    return technique.pixelVersion <= u16(adapter.pixelShaderVersion) &&
           technique.vertexVersion <= u16(adapter.vertexShaderVersion);
}

// Names begin with "h", "m" or "l" for the player's high, medium or low level. When none suits it, the last one that
// the device can draw does.
size_t ChooseTechnique(const DdiDeviceContext& context, const ShaderData& data, u32 materialId) {
    size_t last = data.techniques.size();
    for (size_t i = 0; i < data.techniques.size(); ++i) {
        if (!IsCompatible(context.adapter, data.techniques[i]))
            continue;
        last = i;
        char level = data.techniques[i].level;
        u32 needed = level == 'h' ? 3 : level == 'm' ? 2 : level == 'l' ? 1 : 0;
        if (!needed)
            LogPrintf(LOG_ERROR, "Invalid shader technique name for %u.", materialId);
        if (context.shaderLevel >= needed)
            return i;
    }
    return last;
}

}  // namespace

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
