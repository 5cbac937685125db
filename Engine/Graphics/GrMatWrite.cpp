#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrAsm.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr u32 Tag(const char (&text)[5]) {
    return u32(u8(text[0])) | u32(u8(text[1])) << 8 | u32(u8(text[2])) << 16 | u32(u8(text[3])) << 24;
}

// A chunk of 32-bit values. Offsets are in bytes, relative to the field that contains them.
class Chunk {
public:
    explicit Chunk(u32 tag) : m_words{tag, 0} {}

    u32  Add(const std::vector<u32>& words) {     // returns the index of the first one
        u32 index = u32(m_words.size());
        m_words.insert(m_words.end(), words.begin(), words.end());
        return index;
    }
    u32  AddText(const char* text) {
        std::vector<u32> words(std::strlen(text) / 4 + 1);
        std::memcpy(words.data(), text, std::strlen(text));
        return Add(words);
    }
    void SetOffset(u32 field, u32 target) { m_words[field] = 4 * (target - field); }
    // Adds a table of offsets to the values at these indices. `field` receives the offset of the table.
    void AddOffsetTable(u32 field, const std::vector<u32>& indices) {
        u32 table = Add(std::vector<u32>(indices.size()));
        SetOffset(field, table);
        for (u32 index : indices)
            SetOffset(table++, index);
    }
    // Adds an array. `field` receives its offset, and the field before that its length.
    void AddArray(u32 field, const std::vector<u32>& words) {
        m_words[field - 1] = u32(words.size());
        SetOffset(field, Add(words));
    }
    u32& operator[](u32 index) { return m_words[index]; }
    u32  GetSize() const { return u32(m_words.size()); }

    void WriteTo(std::vector<u8>& file) {
        m_words[1] = u32(m_words.size() - 2) * 4;
        auto* bytes = reinterpret_cast<const u8*>(m_words.data());
        file.insert(file.end(), bytes, bytes + m_words.size() * 4);
    }

private:
    std::vector<u32> m_words;
};

// Returns one bit for each state that is set, followed by their values in the order of the states.
std::vector<u32> GetStateWords(GrMatWriteStates states, u32 maskCount) {
    std::sort(states.begin(), states.end());
    std::vector<u32> words(maskCount);
    for (const auto& [state, value] : states) {
        ASSERT(state < 32 * maskCount);
        words[state / 32] |= 1u << state % 32;
        words.push_back(value);
    }
    return words;
}

std::vector<u32> Assemble(const GrMatWriteProgram& program) {
    std::vector<u32> code;
    std::string error;
    if (!GrAsmShader(program.text, code, error))
        FATAL(error.c_str());
    return code;
}

// Writes the chunk of shaders. Dx9ShaderBinary.cpp describes the fields of its records, with positions in bytes. Here,
// the fields are indices of 32-bit values.
class ShaderChunk {
public:
    void Write(const std::vector<GrMatWriteTechnique>& techniques, std::vector<u8>& file) {
        // The chunk begins with the size and the offset of three tables.
        constexpr u32 tableCount = 3, fieldsPerTable = 2;
        u32 sizeField = m_chunk.Add(std::vector<u32>(tableCount * fieldsPerTable));
        for (const GrMatWriteTechnique& technique : techniques)
            m_techniques.push_back(WriteTechnique(technique));
        for (const std::vector<u32>* table : {&m_samplers, &m_programs, &m_techniques}) {
            const u32 offsetField = sizeField + 1;
            m_chunk[sizeField] = u32(table->size());
            m_chunk.AddOffsetTable(offsetField, *table);
            sizeField += fieldsPerTable;
        }
        m_chunk.WriteTo(file);
    }

private:
    static constexpr u32 NO_PROGRAM = 0xFFFFFFFF;
    static constexpr u16 LOWEST_VERTEX_VERSION = 0x0101;
    // An array's field contains its offset. The field before it contains the length.
    enum SamplerField : u32 { SAMPLER_TEXTURE = 0, SAMPLER_STATES = 2, SAMPLER_FIELDS = 3 };
    enum ProgramField : u32 {
        PROGRAM_SIZE = 1, PROGRAM_CODE = 3, PROGRAM_REGISTERS = 5, PROGRAM_NAMES = 6, PROGRAM_FIELDS = 7,
    };
    enum TechniqueField : u32 {
        TECHNIQUE_TAG = 0, TECHNIQUE_NAME = 2, TECHNIQUE_PASS_COUNT = 4, TECHNIQUE_PASSES = 5, TECHNIQUE_VERSIONS = 6,
        TECHNIQUE_FIELDS = 7,
    };
    enum PassField : u32 {
        PASS_TAG = 0, PASS_RENDER_STATES = 3, PASS_SAMPLERS = 5, PASS_PIXEL_PROGRAM = 6, PASS_VERTEX_PROGRAM = 7,
        PASS_TEX_WORDS = 9, PASS_TRANSFORMS = 10, PASS_OUTPUTS = 11, PASS_FLAGS = 12, PASS_FIELDS = 13,
    };

    // Returns the index of the record, like WritePass.
    u32 WriteTechnique(const GrMatWriteTechnique& technique) {
        // WritePass raises these to the versions of the programs.
        u16 pixelVersion = 0, vertexVersion = LOWEST_VERTEX_VERSION;
        std::vector<u32> passes;
        for (const GrMatWritePass& pass : technique.passes)
            passes.push_back(WritePass(pass, pixelVersion, vertexVersion));
        const u32 record = m_chunk.Add(std::vector<u32>(TECHNIQUE_FIELDS));
        m_chunk[record + TECHNIQUE_TAG] = Tag("TECH");
        m_chunk[record + TECHNIQUE_PASS_COUNT] = u32(passes.size());
        m_chunk[record + TECHNIQUE_VERSIONS] = pixelVersion | u32(vertexVersion) << 16;
        m_chunk.SetOffset(record + TECHNIQUE_NAME, m_chunk.AddText(technique.name));
        m_chunk.AddOffsetTable(record + TECHNIQUE_PASSES, passes);
        return record;
    }

    // Returns the index of the record. Raises both versions to those of the pass's programs, if these are higher.
    u32 WritePass(const GrMatWritePass& pass, u16& pixelVersion, u16& vertexVersion) {
        std::vector<u32> samplers, transforms = pass.transforms;
        for (const GrMatWriteStage& stage : pass.stages) {
            samplers.push_back(u32(m_samplers.size()));
            const u32 sampler = m_chunk.Add(std::vector<u32>(SAMPLER_FIELDS));
            m_chunk[sampler + SAMPLER_TEXTURE] = stage.texture;
            m_chunk.AddArray(sampler + SAMPLER_STATES, GetStateWords(stage.samplers, 1));
            m_samplers.push_back(sampler);
        }
        constexpr u32 noTransform = 0xFFFFFFFF;
        transforms.resize(pass.words.size(), noTransform);
        const u32 pixelProgram = WriteProgram(pass.pixel, pixelVersion);
        const u32 vertexProgram = pass.vertex.text ? WriteProgram(pass.vertex, vertexVersion) : NO_PROGRAM;

        const u32 record = m_chunk.Add(std::vector<u32>(PASS_FIELDS));
        m_chunk[record + PASS_TAG] = Tag("PASS");
        m_chunk[record + PASS_PIXEL_PROGRAM] = pixelProgram;
        m_chunk[record + PASS_VERTEX_PROGRAM] = vertexProgram;
        m_chunk[record + PASS_OUTPUTS] = pass.outputs;
        m_chunk[record + PASS_FLAGS] = pass.flags;
        m_chunk.AddArray(record + PASS_RENDER_STATES, GetStateWords(pass.renderStates, 2));
        m_chunk.AddArray(record + PASS_SAMPLERS, samplers);
        m_chunk.AddArray(record + PASS_TEX_WORDS, pass.words);
        m_chunk.SetOffset(record + PASS_TRANSFORMS, m_chunk.Add(transforms));
        return record;
    }

    // Returns the number of the program. Raises `version` to that of the program, if this is higher.
    u32 WriteProgram(const GrMatWriteProgram& program, u16& version) {
        std::vector<u32> code = Assemble(program), registers, names;
        version = std::max(version, u16(code[0]));
        for (const GrMatWriteConstant& constant : program.constants)
            registers.push_back(constant.first | u32(constant.count) << 16);
        u32 record = m_chunk.Add(std::vector<u32>(PROGRAM_FIELDS));
        m_chunk.AddArray(record + PROGRAM_CODE, code);
        m_chunk.AddArray(record + PROGRAM_REGISTERS, registers);
        for (const GrMatWriteConstant& constant : program.constants)
            names.push_back(m_chunk.AddText(constant.name));
        m_chunk.AddOffsetTable(record + PROGRAM_NAMES, names);
        // The size is in bytes, and includes everything that follows this field and belongs to the program.
        const u32 contentStart = record + PROGRAM_SIZE + 1;
        m_chunk[record + PROGRAM_SIZE] = (m_chunk.GetSize() - contentStart) * 4;
        m_programs.push_back(record);
        return u32(m_programs.size() - 1);
    }

    Chunk m_chunk{Tag("DX9S")};
    std::vector<u32> m_samplers, m_programs, m_techniques;
};

// The chunk has the number of layers, then the offsets of five arrays with one value for each layer.
void WriteLayers(const std::vector<GrMatWriteLayer>& layers, std::vector<u8>& file) {
    constexpr u32 arrayCount = 5;
    std::vector<u32> arrays[arrayCount];
    for (const GrMatWriteLayer& layer : layers) {
        u32 values[arrayCount] = {layer.op, u32(layer.texArray), u32(layer.transform), layer.flags, u32(layer.texture)};
        for (u32 i = 0; i < arrayCount; ++i)
            arrays[i].push_back(values[i]);
    }
    Chunk chunk(Tag("GRSN"));
    u32 head = chunk.Add(std::vector<u32>(1 + arrayCount));
    chunk[head] = u32(layers.size());
    for (const auto& array : arrays)
        chunk.SetOffset(++head, chunk.Add(array));
    chunk.WriteTo(file);
}

}  // namespace

std::vector<u8> GrMaterialWriteData(const GrMatWriteDesc& desc) {
    constexpr u8 version = 4;
    std::vector<u8> file = {'A', 'M', 'A', 'T', version, 0, 0, 0};
    // These words combine smaller numbers: four of one byte, and two of two bytes.
    const u32 counts =
        desc.texArrayCount | u32(desc.textureCount) << 8 | u32(desc.transformCount) << 16 | u32(desc.sortOrder) << 24;
    const u32 flagsAndCubes = desc.flags | u32(desc.cubes) << 16;
    Chunk head(Tag("GRMT"));
    head.Add({counts, flagsAndCubes});
    head.Add({desc.textureMasks, desc.textureMasks + 4});
    head.WriteTo(file);
    WriteLayers(desc.layers, file);
    if (!desc.techniques.empty())
        ShaderChunk().Write(desc.techniques, file);
    return file;
}
