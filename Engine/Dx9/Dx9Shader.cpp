/*
 * Creates the passes of a material when they are first needed and sends their states, pixel shader
 * and constants to the device. The passes stay in the context, indexed by material id, until they
 * are released. The context also remembers the pixel shader, the fog colour and many of the
 * constants that were sent last, so that repeated values can be skipped. Code that changes these
 * on the device by another path has to keep the remembered values in step.
 */
#include "Engine/Dx9/Dx9Dev.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrId.h"
#include "Host/Direct3D/HostD3d.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr u32 VERTEX_REGISTERS = 256, PIXEL_REGISTERS = 32;

// A pass flag overrides the colour of the scene. If several are set, black wins over grey, and
// grey over white.
u32 GetFogColor(const DdiDeviceContext& context, u32 passFlags) {
    if (passFlags & DX9_PASS_FOG_BLACK)
        return 0;
    if (passFlags & DX9_PASS_FOG_GREY)
        return 0xFF7F7F7F;
    return passFlags & DX9_PASS_FOG_WHITE ? 0xFFFFFFFF : context.scene.fogColor;
}

}  // namespace

// Returns the passes of a material, which are created when it is first needed.
const Dx9Material& Dx9GetMaterialShader(DdiDeviceContext& context, u32 materialId) {
    auto& materials = context.materials;
    // Growing the list moves the pointers but not the materials, so references returned earlier
    // stay valid until their material is released.
    if (materials.size() <= materialId)
        materials.resize(materialId + 1);
    std::unique_ptr<Dx9Material>& material = materials[materialId];
    if (!material) {
        material = std::make_unique<Dx9Material>();
        if (GrMaterialIsFileBased(materialId))
            material->passes = Dx9ShaderBinaryCreate(context, materialId);
        // Texture stages are the fallback. If they yield nothing either, the empty material is
        // kept, so creation isn't tried again on each call.
        if (material->passes.empty())
            material->passes = Dx9ShaderStageCreate(context, materialId);
        GrIdMarkDevice(context.deviceId, GR_ID_MATERIAL, materialId);
    }
    return *material;
}

u32 Dx9ValidateMaterial(DdiDeviceContext& context, u32 materialId) {
    const std::vector<Dx9Pass>& passes = Dx9GetMaterialShader(context, materialId).passes;
    // The renderer calls this when it loads content. Compile the shaders now, or the first draw would have to wait for
    // them.
    for (const Dx9Pass& pass : passes) {
        Dx9ApplyPass(context, pass);
        // The call receives only the device, not the pass, so the pass has to be applied first.
        if (IDirect3DDevice8* device = Dx9DevGetDevice8(context))
            HostD3dPrepare(device);
        else
            HostD3dPrepare(context.device.Get());
    }
    return passes.empty() ? DDI_REFUSED : DDI_OK;
}

void Dx9ReleaseMaterialShader(DdiDeviceContext& context, u32 materialId) {
    // An id beyond the list has no passes to release. A released material is created again by the
    // next Dx9GetMaterialShader.
    if (materialId < context.materials.size())
        context.materials[materialId] = nullptr;
}

void Dx9ReleaseMaterialShaders(DdiDeviceContext& context) {
    context.materials.clear();
    // Releasing a single material leaves this cache alone.
    context.shaderCache = {};
}

// Sets the states, the pixel shader and the fog colour of a pass.
void Dx9ApplyPass(DdiDeviceContext& context, const Dx9Pass& pass) {
    static const Dx9StateSet DEFAULTS;
    Dx9ApplyRenderStates(context, pass.renderStates);
    for (u32 i = 0; i < pass.stages.size(); ++i) {
        Dx9ApplyStageStates(context, i, pass.stages[i].states);
        Dx9ApplySamplerStates(context, i, pass.stages[i].samplers);
    }
    // The device processes texture stages up to the first one without an operation, so reset the next stage.
    if (pass.stages.size() < DX9_STAGE_COUNT)
        Dx9ApplyStageStates(context, u32(pass.stages.size()), DEFAULTS);
    Dx9SetPixelShader(context, pass.pixelProgram ? pass.pixelProgram->pixelShader.Get() : nullptr);
    u32 fogColor = GetFogColor(context, pass.flags);
    // While there is no fog, a new colour isn't sent. The first pass applied with fog finds the
    // difference and sends it.
    if (context.scene.hasFog && fogColor != context.drawState.fogColor) {
        context.drawState.fogColor = fogColor;
        Dx9DevCheck(context.device->SetRenderState(D3DRS_FOGCOLOR, fogColor));
    }
}

void Dx9SetPixelShader(DdiDeviceContext& context, IDirect3DPixelShader9* shader) {
    if (shader == context.drawState.pixelShader)
        return;
    Dx9DevCheck(context.device->SetPixelShader(shader));
    context.drawState.pixelShader = shader;
}

void Dx9SetVertexConstants(DdiDeviceContext& context, u32 first, u32 count, const f32* values) {
    // A range that passes the last register is dropped as a whole: 8 registers from 250 would end
    // at 258, so none are sent.
    if (first + count > VERTEX_REGISTERS)
        return;
    // Registers before the bones are only sent if they have changed. A range that continues into the bones is always
    // sent.
    if (first < DX9_BONE_REGISTER) {
        // For example, 5 registers that begin 2 before the bones: 2 are copied, but all 5 are
        // sent.
        const bool reachesBones = first + count > DX9_BONE_REGISTER;
        const u32 countBeforeBones = reachesBones ? DX9_BONE_REGISTER - first : count;
        f32* current = context.constants.vertex[first];
        const size_t size = countBeforeBones * sizeof(f32[4]);
        if (!reachesBones && std::memcmp(current, values, size) == 0)
            return;
        std::memcpy(current, values, size);
    }
    Dx9DevCheck(context.device->SetVertexShaderConstantF(first, values, count));
}

void Dx9SetPixelConstant(DdiDeviceContext& context, u32 index, const f32* value) {
    if (index >= PIXEL_REGISTERS)
        return;
    // Registers from PIXEL_COUNT up have no copy to compare with, so they are sent each time.
    if (index < Dx9Constants::PIXEL_COUNT) {
        f32* current = context.constants.pixel[index];
        if (std::memcmp(current, value, sizeof(f32[4])) == 0)
            return;
        std::memcpy(current, value, sizeof(f32[4]));
    }
    Dx9DevCheck(context.device->SetPixelShaderConstantF(index, value, 1));
}

// Restores only the registers that have a copy. Bones and the higher pixel registers have to be
// set again by their users.
void Dx9ResendConstants(DdiDeviceContext& context) {
    const Dx9Constants& current = context.constants;
    Dx9DevCheck(context.device->SetVertexShaderConstantF(0, current.vertex[0], DX9_BONE_REGISTER));
    Dx9DevCheck(context.device->SetPixelShaderConstantF(0, current.pixel[0], Dx9Constants::PIXEL_COUNT));
}

Dx9Filtering Dx9GetFiltering(const DdiDeviceContext& context) {
    u32 setting = 0, caps = context.adapter.caps;
    GrDevGetSettingById(context.deviceId, GR_SETTING_ANISOTROPIC, setting);
    u32 maxAnisotropy = 0;
    if (caps & DX_CAP_ANISOTROPY_16)
        maxAnisotropy = 16;
    else if (caps & DX_CAP_ANISOTROPY_8)
        maxAnisotropy = 8;
    else if (caps & DX_CAP_ANISOTROPY_4)
        maxAnisotropy = 4;
    // Anisotropy can be requested while the maximum is 0, so callers have to check both.
    return {context.isTrilinear, setting == 1, maxAnisotropy};
}
