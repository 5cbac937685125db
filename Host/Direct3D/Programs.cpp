#include "Host/Direct3D/Programs.h"
#include "Host/Direct3D/HostD3d.h"

#include <atomic>

static std::atomic<u32> s_compiled;

u32 HostD3dProgramsCompiled() {
    return s_compiled;
}

void RegisterArray::Find(GLuint program, const char* name, u32 size) {
    // Compilers cut an array behind the last element that matters.
    GLint last = -1;
    for (count = size; count; --count) {
        last = gl.GetUniformLocation(program, TextOf("%s[%u]", name, count - 1).c_str());
        if (last >= 0)
            break;
    }
    location = gl.GetUniformLocation(program, name);
    inOrder = last == location + GLint(count) - 1;
}

void Programs::Close() {
    for (const auto& [key, pipeline] : m_pipelines)
        gl.DeleteProgramPipelines(1, &pipeline);
    for (const auto& program : m_vertexPrograms)
        gl.DeleteProgram(program->name);
    for (const auto& [key, program] : m_fragments)
        gl.DeleteProgram(program->name);
}

static std::string LogOf(GLuint object, auto get, auto getLog) {
    GLint length = 0;
    get(object, GL_INFO_LOG_LENGTH, &length);
    std::string text(size_t(length) + 1, '\0');
    getLog(object, length + 1, nullptr, text.data());
    return text;
}

GLuint Programs::Build(GLenum stage, const std::string& text) {
    GLuint program = gl.CreateProgram();
    gl.ProgramParameteri(program, GL_PROGRAM_SEPARABLE, GL_TRUE);
    gl.ProgramParameteri(program, GL_PROGRAM_BINARY_RETRIEVABLE_HINT, GL_TRUE);
    ProgramStore::Key key = ProgramStore::KeyOf(stage, text);
    if (m_store.Load(key, program))
        return program;

    ++s_compiled;
    GLuint shader = gl.CreateShader(stage);
    const char* source = text.c_str();
    gl.ShaderSource(shader, 1, &source, nullptr);
    gl.CompileShader(shader);
    GLint fine = 0;
    gl.GetShaderiv(shader, GL_COMPILE_STATUS, &fine);
    if (!fine)
        GlLog("A shader wasn't compiled: %s\n%s", LogOf(shader, gl.GetShaderiv, gl.GetShaderInfoLog).c_str(), source);
    if (fine) {
        gl.AttachShader(program, shader);
        gl.LinkProgram(program);
        gl.DetachShader(program, shader);
        gl.GetProgramiv(program, GL_LINK_STATUS, &fine);
        if (!fine)
            GlLog("A program wasn't linked: %s\n%s", LogOf(program, gl.GetProgramiv, gl.GetProgramInfoLog).c_str(),
                  source);
    }
    gl.DeleteShader(shader);
    if (!fine) {
        gl.DeleteProgram(program);
        return 0;
    }
    m_store.Save(key, program);
    return program;
}

VertexProgram* Programs::MakeVertex(const VertexText& text) {
    auto program = std::make_unique<VertexProgram>();
    program->name = Build(GL_VERTEX_SHADER, text.text);
    program->writes = text.writes;
    program->fixed = text.fixed;
    if (program->name) {
        program->constants.Find(program->name, "vc", text.constants);
        program->system.Find(program->name, "vs", VertexSystemCount);
    }
    m_vertexPrograms.push_back(std::move(program));
    return m_vertexPrograms.back().get();
}

static std::vector<DWORD> CodeOf(const DWORD* code) {
    // The caller has measured code that may lack its end (HostD3dShaderWords).
    u32 words = code ? HostD3dShaderWords(code, 1 << 24) : 0;
    return {code, code + words};
}

std::shared_ptr<VertexSource> Programs::ReadVertex(const DWORD* code) {
    Code words = CodeOf(code);
    if (words.empty())
        return nullptr;
    if (auto found = m_vertexSources.find(words); found != m_vertexSources.end())
        return found->second;
    ShaderCode shader;
    auto source = std::make_shared<VertexSource>();
    if (!ShaderRead(code, false, shader) || !VertexTextMake(shader, source->text))
        return nullptr;
    source->program = MakeVertex(source->text);
    if (!source->program->name)
        return nullptr;
    return m_vertexSources[std::move(words)] = source;
}

// The units that most likely read cube textures. Version 2.0 says so; before that, reflections look into cubes.
static u8 LikelyCubes(const ShaderCode& code) {
    u32 cubes = code.cubes;
    for (const ShaderInstruction& instruction : code.instructions) {
        if (instruction.opcode >= OpTexm3x3tex && instruction.opcode <= OpTexm3x3vspec)
            cubes |= 1u << instruction.to.number;
    }
    return u8(cubes);
}

std::shared_ptr<PixelSource> Programs::ReadPixel(const DWORD* code) {
    Code words = CodeOf(code);
    if (words.empty())
        return nullptr;
    if (auto found = m_pixelSources.find(words); found != m_pixelSources.end())
        return found->second;
    auto source = std::make_shared<PixelSource>();
    if (!ShaderRead(code, true, source->code))
        return nullptr;
    source->use = PixelUse(source->code);
    source->cubes = LikelyCubes(source->code);
    source->number = u32(m_pixelByNumber.size()) + 1;
    m_pixelByNumber.push_back(source);

    FragmentKey key;
    key.shader = source->number;
    key.cubes = source->cubes;
    if (!Fragment(key)->name)
        return nullptr;
    return m_pixelSources[std::move(words)] = source;
}

VertexProgram* Programs::FixedVertex(const FixedVertexKey& key) {
    for (const auto& [known, program] : m_fixedVertices) {
        if (known == key)
            return program;
    }
    m_fixedVertices.emplace_back(key, MakeVertex(FixedVertexTextMake(key)));
    return m_fixedVertices.back().second;
}

size_t Programs::FragmentKeyHash::operator()(const FragmentKey& key) const {
    static_assert(sizeof key % 8 == 4 && std::has_unique_object_representations_v<FragmentKey>);
    u32 words[sizeof key / 4];
    memcpy(words, &key, sizeof key);
    u64 hash = 0;
    for (u32 word : words)
        hash = (hash ^ word) * 0x9E3779B97F4A7C15 ^ hash >> 32;
    return hash ^ hash >> 32;
}

FragmentProgram* Programs::Fragment(const FragmentKey& key) {
    std::unique_ptr<FragmentProgram>& program = m_fragments[key];
    if (program)
        return program.get();
    program = std::make_unique<FragmentProgram>();
    const PixelSource* source = key.shader ? m_pixelByNumber[key.shader - 1].get() : nullptr;
    FragmentUse use = source ? source->use : StageUse(key.stages);
    program->name = Build(GL_FRAGMENT_SHADER, source ? PixelTextMake(source->code, key) : StageTextMake(key));
    if (!program->name)
        return program.get();
    program->units = use.units;
    program->cubes = key.cubes;
    for (u32 i = 0; i < 8; ++i) {
        if (!(use.units >> i & 1))
            continue;
        GLint location = gl.GetUniformLocation(program->name, TextOf("S%u", i).c_str());
        if (location >= 0)
            gl.ProgramUniform1i(program->name, location, GLint(i));
    }
    program->constants.Find(program->name, "pc", use.constants);
    program->system.Find(program->name, "ps", PixelSystemCount);
    return program.get();
}

GLuint Programs::Pipeline(const VertexProgram& vertex, const FragmentProgram& fragment) {
    GLuint& pipeline = m_pipelines[u64(vertex.name) << 32 | fragment.name];
    if (!pipeline) {
        gl.GenProgramPipelines(1, &pipeline);
        gl.UseProgramStages(pipeline, GL_VERTEX_SHADER_BIT, vertex.name);
        gl.UseProgramStages(pipeline, GL_FRAGMENT_SHADER_BIT, fragment.name);
    }
    return pipeline;
}
