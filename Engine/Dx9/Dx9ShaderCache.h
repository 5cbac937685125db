#pragma once
#include "Engine/Dx9/Dx9ShaderGen.h"
#include "Engine/Dx9/DxRef.h"
#include "Host/Direct3D/Direct3D9.h"

#include <memory>
#include <span>
#include <string>
#include <unordered_map>

struct DdiDeviceContext;

// The shaders of a device: generated vertex shaders, and programs from material files. Materials with equal programs
// share them.

struct Dx9VertexShader {
    DxRef<IDirect3DVertexShader9> shader;
    std::vector<Dx9ConstantBinding> constants;    // in programs, sorted by id
};

// The content of a program in a material file, which is a vertex or pixel shader.
struct Dx9ProgramSource {
    std::vector<u32> code;
    struct Constant {
        std::string name;
        u16 first, count;                         // registers
        bool operator==(const Constant&) const = default;
    };
    std::vector<Constant> constants;

    // Both return false if there is no code.
    bool IsPixel() const { return !code.empty() && code[0] >= 0xFFFF0000; }
    bool IsVertex() const { return !code.empty() && !IsPixel(); }
    bool operator==(const Dx9ProgramSource&) const = default;
};

struct Dx9Program : Dx9VertexShader {
    Dx9ProgramSource source;
    DxRef<IDirect3DPixelShader9> pixelShader;
};
using Dx9ProgramRef = std::shared_ptr<const Dx9Program>;

struct Dx9ShaderCache {
    struct Hash { size_t operator()(const Dx9ShaderKey& key) const; };
    std::unordered_map<Dx9ShaderKey, Dx9VertexShader, Hash> generated;
    std::unordered_multimap<size_t, std::weak_ptr<const Dx9Program>> programs;    // by hash of their source

    // The result of the previous lookup. Most draws need the same shader as the previous one.
    const Dx9VertexShader* previousShader = nullptr;
    Dx9ShaderKey previousKey;
};

// Returns the generated shader for a draw. If the device rejects it, the shader has fewer lights or, as a last resort,
// no fog. Returns null if the device rejects all of these.
const Dx9VertexShader* Dx9ShaderCacheGetVertexShader(DdiDeviceContext& context, const Dx9ShaderKey& key);

// Releases all generated shaders that include this stored program.
void Dx9ShaderCacheReleaseProgram(DdiDeviceContext& context, u32 storedProgram);

// Returns null if the device rejects the program.
Dx9ProgramRef Dx9ShaderCacheAddProgram(DdiDeviceContext& context, Dx9ProgramSource source);

// Returns the Dx9Constant with this name, or DX9_BUILT_IN_COUNT if there is none.
u32 Dx9ShaderConstLookup(std::string_view name);
