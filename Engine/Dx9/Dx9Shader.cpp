#include "Engine/Dx9/Dx9Dev.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrId.h"
#include "Host/Direct3D/HostD3d.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr u32 VERTEX_REGISTERS = 256, PIXEL_REGISTERS = 32;

u32 FogColor(const DdiDeviceContext& context, u32 passFlags) {
    return passFlags & DX9_PASS_FOG_BLACK ? 0 : passFlags & DX9_PASS_FOG_GREY ? 0xFF7F7F7F
         : passFlags & DX9_PASS_FOG_WHITE ? 0xFFFFFFFF : context.scene.fogColor;
}

}  // namespace

const Dx9Material& Dx9GetMaterialShader(DdiDeviceContext& context, u32 materialId) {
    auto& materials = context.materials;
    if (materials.size() <= materialId)
        materials.resize(materialId + 1);
    std::unique_ptr<Dx9Material>& material = materials[materialId];
    if (!material) {
        material = std::make_unique<Dx9Material>();
        if (GrMaterialIsFileBased(materialId))
            material->passes = Dx9ShaderBinaryCreate(context, materialId);
        if (material->passes.empty())
            material->passes = Dx9ShaderStageCreate(context, materialId);
        GrIdMarkDevice(context.deviceId, GR_ID_MATERIAL, materialId);
    }
    return *material;
}

u32 Dx9ValidateMaterial(DdiDeviceContext& context, u32 materialId) {
    const std::vector<Dx9Pass>& passes = Dx9GetMaterialShader(context, materialId).passes;
    // This is asked when content loads. The first draw would have to wait for the passes' programs.
    for (const Dx9Pass& pass : passes) {
        Dx9ApplyPass(context, pass);
        if (IDirect3DDevice8* device = Dx9DevGetDevice8(context))
            HostD3dPrepare(device);
        else
            HostD3dPrepare(context.device.Get());
    }
    return passes.empty() ? DDI_REFUSED : DDI_OK;
}

void Dx9ReleaseMaterialShader(DdiDeviceContext& context, u32 materialId) {
    if (materialId < context.materials.size())
        context.materials[materialId] = nullptr;
}

void Dx9ReleaseMaterialShaders(DdiDeviceContext& context) {
    context.materials.clear();
    context.shaderCache = {};
}

void Dx9ApplyPass(DdiDeviceContext& context, const Dx9Pass& pass) {
    static const Dx9StateSet DEFAULTS;
    Dx9ApplyRenderStates(context, pass.renderStates);
    for (u32 i = 0; i < pass.stages.size(); ++i) {
        Dx9ApplyStageStates(context, i, pass.stages[i].states);
        Dx9ApplySamplerStates(context, i, pass.stages[i].samplers);
    }
    // The first stage without an operation ends what texture stages do.
    if (pass.stages.size() < DX9_STAGES)
        Dx9ApplyStageStates(context, u32(pass.stages.size()), DEFAULTS);
    Dx9SetPixelShader(context, pass.pixelProgram ? pass.pixelProgram->pixelShader.Get() : nullptr);
    u32 fog = FogColor(context, pass.flags);
    if (context.scene.hasFog && fog != context.draw.fogColor) {
        context.draw.fogColor = fog;
        Dx9DevCheck(context.device->SetRenderState(D3DRS_FOGCOLOR, fog));
    }
}

void Dx9SetPixelShader(DdiDeviceContext& context, IDirect3DPixelShader9* shader) {
    if (shader == context.draw.pixelShader)
        return;
    Dx9DevCheck(context.device->SetPixelShader(shader));
    context.draw.pixelShader = shader;
}

void Dx9SetVertexConstants(DdiDeviceContext& context, u32 first, u32 count, const f32* values) {
    if (first + count > VERTEX_REGISTERS)
        return;
    if (first < DX9_BONE_REGISTER) {
        f32* held = context.constants.vertex[first];
        size_t size = std::min(count, DX9_BONE_REGISTER - first) * sizeof(f32[4]);
        if (first + count <= DX9_BONE_REGISTER && std::memcmp(held, values, size) == 0)
            return;
        std::memcpy(held, values, size);
    }
    Dx9DevCheck(context.device->SetVertexShaderConstantF(first, values, count));
}

void Dx9SetPixelConstant(DdiDeviceContext& context, u32 index, const f32* value) {
    if (index >= PIXEL_REGISTERS)
        return;
    if (index < Dx9Constants::PIXEL_COUNT) {
        f32* held = context.constants.pixel[index];
        if (std::memcmp(held, value, sizeof(f32[4])) == 0)
            return;
        std::memcpy(held, value, sizeof(f32[4]));
    }
    Dx9DevCheck(context.device->SetPixelShaderConstantF(index, value, 1));
}

void Dx9ResetConstants(DdiDeviceContext& context) {
    const Dx9Constants& held = context.constants;
    Dx9DevCheck(context.device->SetVertexShaderConstantF(0, held.vertex[0], DX9_BONE_REGISTER));
    Dx9DevCheck(context.device->SetPixelShaderConstantF(0, held.pixel[0], Dx9Constants::PIXEL_COUNT));
}

Dx9Filtering Dx9GetFiltering(const DdiDeviceContext& context) {
    u32 setting = 0, caps = context.adapter.caps;
    GrDevGetSettingById(context.deviceId, GR_SETTING_ANISOTROPIC, setting);
    return {context.isTrilinear, setting == 1,
            caps & DX_CAP_ANISOTROPY_16 ? 16u : caps & DX_CAP_ANISOTROPY_8 ? 8u : caps & DX_CAP_ANISOTROPY_4 ? 4u : 0u};
}
