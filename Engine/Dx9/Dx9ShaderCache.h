#pragma once
#include "Engine/Dx9/Dx9ShaderGen.h"
#include "Engine/Dx9/DxRef.h"
#include "Host/Direct3D/Direct3D9.h"

#include <memory>
#include <span>
#include <string>
#include <unordered_map>

struct DdiDeviceContext;

// The shaders of a device: vertex shaders written for what a draw needs, and the programs that materials bring along,
// shared by content.

struct Dx9VertexShader {
    DxRef<IDirect3DVertexShader9> shader;
    std::vector<Dx9ConstantBinding> constants;    // in the order of their ids for programs
};

// A program of a material: a vertex or a pixel shader.
struct Dx9ProgramSource {
    std::vector<u32> code;
    struct Constant {
        std::string name;
        u16 first, count;             // registers
        bool operator==(const Constant&) const = default;
    };
    std::vector<Constant> constants;

    bool IsPixel() const { return code[0] >= 0xFFFF0000; }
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
    std::unordered_multimap<size_t, std::weak_ptr<const Dx9Program>> programs;    // by content

    const Dx9VertexShader* latest = nullptr;      // most draws need the shader of the one before
    Dx9ShaderKey latestKey;
};

// A shader that the device refuses is made with fewer lights, at last without fog. Null when it takes none.
const Dx9VertexShader* Dx9ShaderCacheGetVertexShader(DdiDeviceContext& context, const Dx9ShaderKey& key);

void Dx9ShaderCacheReleaseProgram(DdiDeviceContext& context, u32 storedProgram);          // all made around it

// Null when the device refuses the program.
Dx9ProgramRef Dx9ShaderCacheAddProgram(DdiDeviceContext& context, Dx9ProgramSource source);

// One of the constants that the back end sets, or DX9_CONSTANTS for other names.
u32 Dx9ShaderConstLookup(std::string_view name);
