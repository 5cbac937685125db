#pragma once
#include "Host/Direct3D/ProgramStore.h"
#include "Host/Direct3D/ShaderText.h"

#include <cstring>
#include <map>
#include <memory>
#include <unordered_map>

// Shader registers of four floats each. Each change increases the version. Registers store the version of their last
// change, and programs the version that they have received, so a draw only sends what has changed since.
template <u32 N>
class Registers {
public:
    void Set(u32 first, const f32* data, u32 count) {
        if (!memcmp(m_values[first], data, count * sizeof m_values[0]))
            return;
        memcpy(m_values[first], data, count * sizeof m_values[0]);
        ++m_version;
        for (u32 i = first; i < first + count; ++i)
            m_changeVersions[i] = m_version;
    }
    void Set(u32 index, f32 x, f32 y, f32 z, f32 w) {
        const f32 value[4] = {x, y, z, w};
        Set(index, value, 1);
    }
    void Clear() {
        static constexpr f32 zero[N][4] = {};
        Set(0, zero[0], N);
    }
    u64 Version() const { return m_version; }
    // Finds the range that has changed since a version, among the first `count` registers. Returns false if none has.
    bool FindChanges(u64 sinceVersion, u32 count, u32& first, u32& last) const {
        for (first = 0; first < count && m_changeVersions[first] <= sinceVersion; ++first) {
        }
        if (first == count)
            return false;
        for (last = count - 1; m_changeVersions[last] <= sinceVersion; --last) {
        }
        return true;
    }
    const f32* operator[](u32 i) const { return m_values[i]; }

private:
    alignas(16) f32 m_values[N][4] = {};
    u64 m_changeVersions[N] = {};
    u64 m_version = 1;                       // new programs have version 0, in which all registers are 0
};

// The array in an OpenGL program that receives the values of Registers.
struct UniformArray {
    GLint location = -1;
    u32   count = 0;
    u64   sentVersion = 0;
    bool  isContiguous = true;               // the elements have consecutive locations, which OpenGL doesn't guarantee

    void Find(GLuint program, const char* name, u32 declaredCount);
    template <u32 N>
    void Send(GLuint program, const Registers<N>& registers) {
        if (sentVersion == registers.Version())
            return;
        u32 first, last;
        if (registers.FindChanges(sentVersion, count, first, last)) {
            first = isContiguous ? first : 0;
            gl.ProgramUniform4fv(program, location + GLint(first), GLsizei(last - first + 1), registers[first]);
        }
        sentVersion = registers.Version();
    }
};

struct VertexProgram {
    GLuint name = 0;                         // 0: the driver couldn't compile it
    u32 outputs = 0;    // Link... bits
    bool isFixedFunction = false;            // its constants come from FixedVertices
    UniformArray constants, systemValues;
};

struct FragmentProgram {
    GLuint name = 0;
    u32 units = 0;                           // a bit for each texture unit that is read
    u32 cubes = 0;                           // a bit for each texture unit that reads a cube texture
    UniformArray constants, systemValues;
};

struct CompiledVertexShader {
    VertexText text;
    VertexProgram* program = nullptr;
};

struct CompiledPixelShader {
    u32 id = 0;                              // see FragmentKey::shader
    ShaderCode code;
    FragmentInputs inputs;
    u8  likelyCubes = 0;                     // the units that probably read cube textures
};

// The programs of an OpenGL context. They exist as long as the context, so that a shader that is created again gets its
// existing program.
class Programs {
public:
    void Open() { m_store.Open(); }
    void Close();

    // Return null if the code can't be translated or compiled. The programs are built here, while content is loading,
    // rather than at the first draw.
    std::shared_ptr<CompiledVertexShader> CompileVertexShader(const DWORD* code);
    std::shared_ptr<CompiledPixelShader> CompilePixelShader(const DWORD* code);

    VertexProgram* GetFixedVertexProgram(const FixedVertexKey& key);
    FragmentProgram* GetFragmentProgram(const FragmentKey& key);
    GLuint GetPipeline(const VertexProgram& vertex, const FragmentProgram& fragment);
    GLuint Build(GLenum shaderType, const std::string& text);        // 0 if it fails

private:
    struct FragmentKeyHash { size_t operator()(const FragmentKey& key) const; };
    using Code = std::vector<DWORD>;

    VertexProgram* CreateVertexProgram(const VertexText& text);

    ProgramStore m_store;
    std::map<Code, std::shared_ptr<CompiledVertexShader>> m_vertexShaders;
    std::map<Code, std::shared_ptr<CompiledPixelShader>> m_pixelShaders;
    std::vector<std::shared_ptr<CompiledPixelShader>> m_pixelShadersById;    // index: id - 1
    std::vector<std::unique_ptr<VertexProgram>> m_vertexPrograms;
    std::vector<std::pair<FixedVertexKey, VertexProgram*>> m_fixedVertexPrograms;
    std::unordered_map<FragmentKey, std::unique_ptr<FragmentProgram>, FragmentKeyHash> m_fragmentPrograms;
    std::unordered_map<u64, GLuint> m_pipelines;
};
