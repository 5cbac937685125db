#include "Host/Direct3D/Programs.h"
#include "Host/Direct3D/HostD3d.h"

#include <atomic>

static std::atomic<u32> s_compiled;

u32 HostD3dProgramsCompiled() {
    return s_compiled;
}

// Finds out where the elements of an array are. Compilers can remove unused ones from its end, so this looks for the
// last element that still exists.
void UniformArray::Find(GLuint program, const char* name, u32 declaredCount) {
    GLint lastLocation = -1;
    u32 remainingCount = declaredCount;
    while (remainingCount > 0) {
        const std::string lastElement = GlslText("%s[%u]", name, remainingCount - 1);
        lastLocation = gl.GetUniformLocation(program, lastElement.c_str());
        if (lastLocation >= 0)
            break;
        --remainingCount;
    }
    count = remainingCount;
    location = gl.GetUniformLocation(program, name);
    // If the locations are consecutive, Send can calculate the location of any element, and start there.
    isContiguous = lastLocation == location + GLint(count) - 1;
}

void Programs::Close() {
    for (const auto& [key, pipeline] : m_pipelines)
        gl.DeleteProgramPipelines(1, &pipeline);
    for (const auto& program : m_vertexPrograms)
        gl.DeleteProgram(program->name);
    for (const auto& [key, program] : m_fragmentPrograms)
        gl.DeleteProgram(program->name);
}

static std::string GetInfoLog(GLuint object, auto get, auto getLog) {
    GLint length = 0;
    get(object, GL_INFO_LOG_LENGTH, &length);
    std::string text(size_t(length) + 1, '\0');
    getLog(object, length + 1, nullptr, text.data());
    return text;
}

// Compiles a shader and links the program with it. Logs the driver's message and returns false if that fails.
static bool CompileAndLink(GLuint program, GLenum shaderType, const std::string& text) {
    GLuint shader = gl.CreateShader(shaderType);
    const char* source = text.c_str();
    gl.ShaderSource(shader, 1, &source, nullptr);
    gl.CompileShader(shader);
    GLint isCompiled = 0, isLinked = 0;
    gl.GetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    if (isCompiled) {
        gl.AttachShader(program, shader);
        gl.LinkProgram(program);
        gl.DetachShader(program, shader);
        gl.GetProgramiv(program, GL_LINK_STATUS, &isLinked);
        if (!isLinked)
            GlLog("Can't link an OpenGL program: %s\n%s",
                  GetInfoLog(program, gl.GetProgramiv, gl.GetProgramInfoLog).c_str(), source);
    } else {
        GlLog("Can't compile an OpenGL shader: %s\n%s", GetInfoLog(shader, gl.GetShaderiv, gl.GetShaderInfoLog).c_str(),
              source);
    }
    gl.DeleteShader(shader);
    return isLinked;
}

GLuint Programs::Build(GLenum shaderType, const std::string& text) {
    GLuint program = gl.CreateProgram();
    gl.ProgramParameteri(program, GL_PROGRAM_SEPARABLE, GL_TRUE);
    gl.ProgramParameteri(program, GL_PROGRAM_BINARY_RETRIEVABLE_HINT, GL_TRUE);
    ProgramStore::Key key = ProgramStore::MakeKey(shaderType, text);
    if (m_store.Load(key, program))
        return program;

    ++s_compiled;
    if (!CompileAndLink(program, shaderType, text)) {
        gl.DeleteProgram(program);
        return 0;
    }
    m_store.Save(key, program);
    return program;
}

VertexProgram* Programs::CreateVertexProgram(const VertexText& text) {
    auto program = std::make_unique<VertexProgram>();
    program->name = Build(GL_VERTEX_SHADER, text.text);
    program->outputs = text.outputs;
    program->isFixedFunction = text.isFixedFunction;
    if (program->name) {
        program->constants.Find(program->name, "vc", text.constantCount);
        program->systemValues.Find(program->name, "vs", VertexSystemCount);
    }
    m_vertexPrograms.push_back(std::move(program));
    return m_vertexPrograms.back().get();
}

static std::vector<DWORD> CopyCode(const DWORD* code) {
    // This limit is never reached: if the end token might be missing, the caller has already checked the code with
    // HostD3dShaderWords.
    constexpr u32 maxWords = 1 << 24;
    u32 words = code ? HostD3dShaderWords(code, maxWords) : 0;
    return {code, code + words};
}

std::shared_ptr<CompiledVertexShader> Programs::CompileVertexShader(const DWORD* code) {
    Code words = CopyCode(code);
    if (words.empty())
        return nullptr;
    if (auto found = m_vertexShaders.find(words); found != m_vertexShaders.end())
        return found->second;
    ShaderCode shader;
    auto compiled = std::make_shared<CompiledVertexShader>();
    if (!ShaderRead(code, false, shader) || !VertexTextMake(shader, compiled->text))
        return nullptr;
    compiled->program = CreateVertexProgram(compiled->text);
    if (!compiled->program->name)
        return nullptr;
    return m_vertexShaders[std::move(words)] = compiled;
}

// Returns the texture units that probably read cube textures. Shaders of version 2.0 declare them. Older shaders
// normally use a 3 x 3 matrix for reflections, which need a cube texture.
static u8 GuessCubeUnits(const ShaderCode& code) {
    u32 cubeUnits = code.cubeSamplers;
    for (const ShaderInstruction& instruction : code.instructions) {
        if (instruction.opcode >= OpTexm3x3tex && instruction.opcode <= OpTexm3x3vspec)
            cubeUnits |= 1u << instruction.destination.number;
    }
    return u8(cubeUnits);
}

std::shared_ptr<CompiledPixelShader> Programs::CompilePixelShader(const DWORD* code) {
    Code words = CopyCode(code);
    if (words.empty())
        return nullptr;
    if (auto found = m_pixelShaders.find(words); found != m_pixelShaders.end())
        return found->second;
    auto compiled = std::make_shared<CompiledPixelShader>();
    if (!ShaderRead(code, true, compiled->code))
        return nullptr;
    compiled->inputs = GetPixelShaderInputs(compiled->code);
    compiled->likelyCubes = GuessCubeUnits(compiled->code);
    compiled->id = u32(m_pixelShadersById.size()) + 1;
    m_pixelShadersById.push_back(compiled);

    // The shader becomes a different program for each FragmentKey. Build the one that will most likely be needed now,
    // to find out whether the shader compiles.
    FragmentKey key;
    key.shader = compiled->id;
    key.cubes = compiled->likelyCubes;
    if (!GetFragmentProgram(key)->name)
        return nullptr;
    return m_pixelShaders[std::move(words)] = compiled;
}

VertexProgram* Programs::GetFixedVertexProgram(const FixedVertexKey& key) {
    for (const auto& [existingKey, program] : m_fixedVertexPrograms) {
        if (existingKey == key)
            return program;
    }
    m_fixedVertexPrograms.emplace_back(key, CreateVertexProgram(FixedVertexTextMake(key)));
    return m_fixedVertexPrograms.back().second;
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

// Returns the program for a key, and builds it if it doesn't exist yet.
FragmentProgram* Programs::GetFragmentProgram(const FragmentKey& key) {
    std::unique_ptr<FragmentProgram>& program = m_fragmentPrograms[key];
    if (program)
        return program.get();
    program = std::make_unique<FragmentProgram>();
    FragmentInputs inputs;
    std::string text;
    if (key.shader) {
        const CompiledPixelShader& shader = *m_pixelShadersById[key.shader - 1];
        inputs = shader.inputs;
        text = PixelTextMake(shader.code, key);
    } else {
        inputs = GetStageInputs(key.stages);
        text = StageTextMake(key);
    }
    program->name = Build(GL_FRAGMENT_SHADER, text);
    if (!program->name)
        return program.get();
    program->units = inputs.units;
    program->cubes = key.cubes;
    // Each sampler reads the texture unit with its number.
    for (u32 i = 0; i < 8; ++i) {
        if (!(inputs.units >> i & 1))
            continue;
        GLint location = gl.GetUniformLocation(program->name, GlslText("S%u", i).c_str());
        if (location >= 0)
            gl.ProgramUniform1i(program->name, location, GLint(i));
    }
    program->constants.Find(program->name, "pc", inputs.constantCount);
    program->systemValues.Find(program->name, "ps", PixelSystemCount);
    return program.get();
}

GLuint Programs::GetPipeline(const VertexProgram& vertex, const FragmentProgram& fragment) {
    GLuint& pipeline = m_pipelines[u64(vertex.name) << 32 | fragment.name];
    if (!pipeline) {
        gl.GenProgramPipelines(1, &pipeline);
        gl.UseProgramStages(pipeline, GL_VERTEX_SHADER_BIT, vertex.name);
        gl.UseProgramStages(pipeline, GL_FRAGMENT_SHADER_BIT, fragment.name);
    }
    return pipeline;
}
