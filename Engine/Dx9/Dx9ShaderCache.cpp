/*
 * Keeps two sets of shaders for a device, and both avoid creating the same shader twice. Vertex
 * shaders for draws are looked up by key; a miss generates the code and retries with a simpler key
 * until the device accepts it or nothing is left to remove. Programs from materials are looked up
 * by a hash of their source, then compared in full. The cache owns the generated shaders but holds
 * programs weakly, so a program lives only as long as its users do. Constant names are resolved to
 * ids when a program is added.
 */
#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Log.h"
#include "Engine/Dx8/Dx8Program.h"
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrMat.h"

#include <algorithm>
#include <optional>

namespace {

// Removes the least noticeable feature from a shader. Returns false if none is left.
bool RemoveFeature(Dx9ShaderKey& key) {
    // Point lights go first, then directional lights, then fog. A key with 2 point lights, 1
    // directional light and fog can therefore be reduced 4 times, which allows 5 attempts.
    if (key.pointLights > 0)
        --key.pointLights;
    else if (key.directionalLights > 0)
        --key.directionalLights;
    else if (key.fog != Dx9Fog::None)
        key.fog = Dx9Fog::None;
    else
        return false;
    return true;
}

// Generates a shader. If the device rejects it, tries again with fewer features.
void Generate(DdiDeviceContext& context, Dx9ShaderKey key, Dx9VertexShader& out) {
    // `key` is a copy, so the reductions below don't change the key under which the caller stores
    // the result.
    std::vector<u32> tokens;
    std::optional<DxStoredProgram> stored;
    if (key.storedProgram >= 0) {
        stored = Dx8ProgramReadVertex(u32(key.storedProgram));
        GrIdMarkDevice(context.deviceId, GR_ID_VERTEX_PROGRAM, u32(key.storedProgram));
    }
    for (;;) {
        const bool isGenerated =
            Dx9ShaderGenerate(key, context.maxBones, tokens, out.constants, stored ? &*stored : nullptr);
        // If the constants don't fit into the registers, the device isn't asked at all, and the
        // key is reduced in the same way as after a rejection.
        if (isGenerated && SUCCEEDED(context.device->CreateVertexShader(tokens.data(), out.shader.Out())))
            return;
        if (!RemoveFeature(key))
            return;
        LogPrintf(LOG_ERROR, "Failed to create vertex shader, reducing complexity.\n");
    }
}

size_t HashWords(size_t hash, const u32* words, size_t count) {
    for (size_t i = 0; i < count; ++i)
        hash = (hash ^ words[i]) * 0x9E3779B97F4A7C15 >> 7;
    return hash;
}

// The register counts aren't hashed. Sources that differ only in these get the same hash, and the
// comparison in Dx9ShaderCacheAddProgram tells them apart.
size_t HashSource(const Dx9ProgramSource& source) {
    size_t hash = HashWords(source.code.size(), source.code.data(), source.code.size());
    for (const Dx9ProgramSource::Constant& constant : source.constants)
        hash = hash * 31 + std::hash<std::string>()(constant.name) + constant.first;
    return hash;
}

std::vector<Dx9ConstantBinding> CreateBindings(const Dx9ProgramSource& source) {
    std::vector<Dx9ConstantBinding> bindings;
    for (const Dx9ProgramSource::Constant& constant : source.constants) {
        u32 id = Dx9ShaderConstLookup(constant.name);
        const bool isBuiltIn = id != DX9_BUILT_IN_COUNT;
        if (!isBuiltIn)                           // the ids of the materials' own constants follow the built-in ones
            id = DX9_BUILT_IN_COUNT + GrMatConstRegister(constant.name.c_str(), constant.count);
        bindings.push_back({id, constant.first, constant.count});
    }
    std::sort(bindings.begin(), bindings.end(), [](const auto& a, const auto& b) { return a.id < b.id; });
    return bindings;
}

struct ConstantName {
    std::string_view name;
    u32  id;
    bool isNumbered = false;                      // a digit follows the name: the number of a light or texture stage
};
constexpr ConstantName CONSTANT_NAMES[] = {
    {"grProjection",      DX9_PROJECTION},
    {"grView",            DX9_VIEW},
    {"grViewProj",        DX9_VIEW_PROJ},
    {"grWorld",           DX9_WORLD},
    {"grWorldView",       DX9_WORLD_VIEW},
    {"grWorldViewProj",   DX9_WORLD_VIEW_PROJ},
    {"grLightAmbient",    DX9_LIGHT_AMBIENT},
    {"grLightDirDiffuse", DX9_LIGHT_DIR_DIFFUSE, true},
    {"grLightDirDir",     DX9_LIGHT_DIR_DIR,     true},
    {"grLightPtDiffuse",  DX9_LIGHT_PT_DIFFUSE,  true},
    {"grLightPtPos",      DX9_LIGHT_PT_POS,      true},
    {"grTexTrans",        DX9_TEX_TRANS,         true},
    {"grCameraPosition",  DX9_CAMERA_POSITION},
    {"grModelColor",      DX9_MODEL_COLOR},
    {"grTime",            DX9_TIME},
    {"grHazeColor",       DX9_HAZE_COLOR},
    {"grHazeHeight",      DX9_HAZE_HEIGHT},
    {"grHazeParams",      DX9_FOG_PARAMS},
    {"grBones",           DX9_BONES},
};

}  // namespace

size_t Dx9ShaderCache::Hash::operator()(const Dx9ShaderKey& key) const {
    // With outputs 1, 1 directional light, 2 point lights, fog value 0 and 3 texture words, this
    // is 0x11203. Overlapping fields would only cause more collisions, because the map also
    // compares the keys.
    u32 packedFields =
        key.outputs << 16 | key.directionalLights << 12 | key.pointLights << 8 | u32(key.fog) << 4 | key.texWordCount;
    size_t hash = (size_t(key.format) << 32 | packedFields) * 0x9E3779B97F4A7C15;
    return HashWords(hash + u32(key.storedProgram), key.texWords, key.texWordCount);
}

const Dx9VertexShader* Dx9ShaderCacheGetVertexShader(DdiDeviceContext& context, const Dx9ShaderKey& key) {
    Dx9ShaderCache& cache = context.shaderCache;
    if (!cache.previousShader || !(cache.previousKey == key)) {
        // An entry whose generation failed stays in the map with a null shader, so later draws
        // with this key return null without trying again.
        auto [entry, isNew] = cache.generated.try_emplace(key);
        if (isNew)
            Generate(context, key, entry->second);
        // Pointers to the values of an unordered_map survive rehashing, so this one stays valid
        // until its entry is erased.
        cache.previousShader = &entry->second;
        cache.previousKey = key;
    }
    return cache.previousShader->shader ? cache.previousShader : nullptr;
}

void Dx9ShaderCacheReleaseProgram(DdiDeviceContext& context, u32 storedProgram) {
    Dx9ShaderCache& cache = context.shaderCache;
    std::erase_if(cache.generated, [&](const auto& entry) { return entry.first.storedProgram == s32(storedProgram); });
    // The previous shader may be among those just erased. The next lookup finds any remaining
    // shader in the map without generating it again.
    cache.previousShader = nullptr;
}

Dx9ProgramRef Dx9ShaderCacheAddProgram(DdiDeviceContext& context, Dx9ProgramSource source) {
    auto& programs = context.shaderCache.programs;
    size_t hash = HashSource(source);
    auto [first, last] = programs.equal_range(hash);
    // Return an equal program if there is one. Remove programs that no material uses any more.
    for (auto i = first; i != last;) {
        // The lock keeps the program alive during the comparison, even if its last user releases
        // it meanwhile.
        Dx9ProgramRef program = i->second.lock();
        if (program && program->source == source)
            return program;
        i = program ? std::next(i) : programs.erase(i);
    }

    auto program = std::make_shared<Dx9Program>();
    HRESULT result = source.IsPixel()
        ? context.device->CreatePixelShader(source.code.data(), program->pixelShader.Out())
        : context.device->CreateVertexShader(source.code.data(), program->shader.Out());
    // Failures aren't stored, so adding the same source again asks the device again.
    if (FAILED(result))
        return nullptr;
    program->constants = CreateBindings(source);
    // The source is moved last, because creating the shader and the bindings still reads it.
    program->source = std::move(source);
    programs.emplace(hash, program);
    return program;
}

u32 Dx9ShaderConstLookup(std::string_view name) {
    u32 number = 0;
    // "grTexTrans3" becomes "grTexTrans" with number 3 and returns DX9_TEX_TRANS + 3. "grTexTrans"
    // without a digit and "grTime3" match nothing, because the digit must be present exactly where
    // the table expects one.
    bool isNumbered = !name.empty() && name.back() >= '0' && name.back() <= '7';
    if (isNumbered) {
        number = u32(name.back() - '0');
        name.remove_suffix(1);
    }
    for (const ConstantName& candidate : CONSTANT_NAMES)
        if (candidate.name == name && candidate.isNumbered == isNumbered)
            return candidate.id + number;
    return DX9_BUILT_IN_COUNT;
}
