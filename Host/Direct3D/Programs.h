#pragma once
#include "Host/Direct3D/ProgramStore.h"
#include "Host/Direct3D/ShaderText.h"

#include <cstring>
#include <map>
#include <memory>
#include <unordered_map>

// A register file of four floats each. Every register remembers when it was last changed and every program when it
// last took them, so that a draw sends only what is new to its program.
template <u32 N>
class Registers {
public:
    void Set(u32 first, const f32* data, u32 count) {
        if (!memcmp(m_values[first], data, count * sizeof m_values[0]))
            return;
        memcpy(m_values[first], data, count * sizeof m_values[0]);
        ++m_now;
        for (u32 i = first; i < first + count; ++i)
            m_changed[i] = m_now;
    }
    void Set(u32 index, f32 x, f32 y, f32 z, f32 w) {
        const f32 value[4] = {x, y, z, w};
        Set(index, value, 1);
    }
    void Clear() {
        static constexpr f32 zero[N][4] = {};
        Set(0, zero[0], N);
    }
    u64 Now() const { return m_now; }
    // The range of the first count registers that changed after the given time; false: none
    bool Changed(u64 since, u32 count, u32& first, u32& last) const {
        for (first = 0; first < count && m_changed[first] <= since; ++first) {
        }
        if (first == count)
            return false;
        for (last = count - 1; m_changed[last] <= since; --last) {
        }
        return true;
    }
    const f32* operator[](u32 i) const { return m_values[i]; }

private:
    alignas(16) f32 m_values[N][4] = {};
    u64 m_changed[N] = {};
    u64 m_now = 1;                           // programs start at time 0, and OpenGL starts them with zeros
};

// The array of registers inside a program
struct RegisterArray {
    GLint location = -1;
    u32   count = 0;
    u64   taken = 0;
    bool  inOrder = true;                    // each location follows the one before, which isn't promised

    void Find(GLuint program, const char* name, u32 size);
    template <u32 N>
    void Send(GLuint program, const Registers<N>& registers) {
        if (taken == registers.Now())
            return;
        u32 first, last;
        if (registers.Changed(taken, count, first, last)) {
            first = inOrder ? first : 0;
            gl.ProgramUniform4fv(program, location + GLint(first), GLsizei(last - first + 1), registers[first]);
        }
        taken = registers.Now();
    }
};

struct VertexProgram {
    GLuint name = 0;                         // 0: the driver refused it
    u32 writes = 0;
    bool fixed = false;                      // its constants are FixedVertices' registers
    RegisterArray constants, system;
};

struct FragmentProgram {
    GLuint name = 0;
    u32 units = 0, cubes = 0;                // a bit for each texture unit: it is read; what is read is a cube
    RegisterArray constants, system;
};

struct VertexSource {
    VertexText text;
    VertexProgram* program = nullptr;
};

struct PixelSource {
    u32 number = 0;                          // FragmentKey::shader
    ShaderCode code;
    FragmentUse use;
    u8  cubes = 0;                           // the units that read cubes when no texture says otherwise
};

// The programs of one context. They stay until it goes: shaders that are made again find theirs.
class Programs {
public:
    void Open() { m_store.Open(); }
    void Close();

    // Null for code that the translation or the driver refuses. The programs are built here, when content loads.
    std::shared_ptr<VertexSource> ReadVertex(const DWORD* code);
    std::shared_ptr<PixelSource> ReadPixel(const DWORD* code);

    VertexProgram* FixedVertex(const FixedVertexKey& key);
    FragmentProgram* Fragment(const FragmentKey& key);
    GLuint Pipeline(const VertexProgram& vertex, const FragmentProgram& fragment);
    GLuint Build(GLenum stage, const std::string& text);             // 0 when it fails

private:
    struct FragmentKeyHash { size_t operator()(const FragmentKey& key) const; };
    using Code = std::vector<DWORD>;

    VertexProgram* MakeVertex(const VertexText& text);

    ProgramStore m_store;
    std::map<Code, std::shared_ptr<VertexSource>> m_vertexSources;
    std::map<Code, std::shared_ptr<PixelSource>> m_pixelSources;
    std::vector<std::shared_ptr<PixelSource>> m_pixelByNumber;
    std::vector<std::unique_ptr<VertexProgram>> m_vertexPrograms;
    std::vector<std::pair<FixedVertexKey, VertexProgram*>> m_fixedVertices;
    std::unordered_map<FragmentKey, std::unique_ptr<FragmentProgram>, FragmentKeyHash> m_fragments;
    std::unordered_map<u64, GLuint> m_pipelines;
};
