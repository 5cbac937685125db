#include "Engine/Dx8/Dx8Fixed.h"
#include "Host/Direct3D/Direct3D8.h"

#include <bit>
#include <cstring>

namespace {

constexpr u32 WORLDS = 7;                         // that skinned vertices choose from
constexpr u32 LIGHTS = 1 + 2 * DX9_LIGHTS_OF_A_KIND;
constexpr u32 TRANSFORMED = DX9_TEX_TRANSFORM_2D | DX9_TEX_TRANSFORM_3D;

D3DMATRIX Convert(const GrMatrix44& matrix) {
    D3DMATRIX out;
    std::memcpy(out.m, matrix.m, sizeof(out.m));
    return out;
}

D3DCOLORVALUE ColorOf(const f32* values) { return {values[0], values[1], values[2], 1}; }
D3DVECTOR VectorOf(const f32* values) { return {values[0], values[1], values[2]}; }

DWORD IndexOf(u32 word) {
    switch (u32 source = word & DX9_TEX_SOURCE) {
        case DX9_TEX_POSITION: return D3DTSS_TCI_CAMERASPACEPOSITION;
        case DX9_TEX_NORMAL:   return D3DTSS_TCI_CAMERASPACENORMAL;
        case DX9_TEX_EYE:      return D3DTSS_TCI_CAMERASPACEREFLECTIONVECTOR;
        default:               return source;
    }
}

}  // namespace

Dx8Fixed::Dx8Fixed(IDirect3DDevice8& device, const Dx9Scene& scene) : m_device(device), m_lightsOn(LIGHTS) {
    constexpr D3DMATERIAL8 white = {{1, 1, 1, 1}, {1, 1, 1, 1}, {}, {}, 0};
    device.SetMaterial(&white);
    device.SetRenderState(D3DRS_NORMALIZENORMALS, 1);
    device.SetRenderState(D3DRS_FOGVERTEXMODE, D3DFOG_LINEAR);
    if (scene.hasFog) {
        device.SetRenderState(D3DRS_FOGSTART, std::bit_cast<u32>(scene.fog[0]));
        device.SetRenderState(D3DRS_FOGEND, std::bit_cast<u32>(scene.fog[1]));
    }
}

DWORD Dx8Fixed::FormatOf(FvfWord format, u32 matrixCount) {
    const bool isSkinned = format & GR_FVF_BLEND_INDEX;
    if (format & (GR_FVF_TANGENT | GR_FVF_BINORMAL | GR_FVF_PACKED_FRAME) || (isSkinned && matrixCount > WORLDS))
        return 0;
    return (isSkinned ? D3DFVF_XYZB1 | D3DFVF_LASTBETA_UBYTE4 : D3DFVF_XYZ) |
           (format & GR_FVF_NORMAL ? D3DFVF_NORMAL : 0) | (format & GR_FVF_DIFFUSE ? D3DFVF_DIFFUSE : 0) |
           GrFvfGetTexSetCount(format) << D3DFVF_TEXCOUNT_SHIFT;
}

void Dx8Fixed::SetSwitch(std::optional<bool>& held, bool on, D3DRENDERSTATETYPE state, DWORD value) {
    if (std::exchange(held, on) != on)
        m_device.SetRenderState(state, on ? value : 0);
}

void Dx8Fixed::SetCamera(const GrMatrix44& view, const GrMatrix44& projection) {
    const D3DMATRIX matrices[] = {Convert(view), Convert(projection)};
    m_device.SetTransform(D3DTS_VIEW, &matrices[0]);
    m_device.SetTransform(D3DTS_PROJECTION, &matrices[1]);
}

void Dx8Fixed::SetWorld(const f32 (*matrices)[12], u32 count, bool isSkinned) {
    SetSwitch(m_isBlended, isSkinned, D3DRS_VERTEXBLEND, D3DVBF_0WEIGHTS);
    SetSwitch(m_isIndexed, isSkinned, D3DRS_INDEXEDVERTEXBLENDENABLE);
    for (u32 i = 0; i < (isSkinned ? count : 1); ++i) {
        const f32* m = matrices[i];
        const D3DMATRIX world = {
            {{m[0], m[4], m[8], 0}, {m[1], m[5], m[9], 0}, {m[2], m[6], m[10], 0}, {m[3], m[7], m[11], 1}}};
        m_device.SetTransform(D3DTS_WORLD + i, &world);
    }
}

void Dx8Fixed::SetLights(const Dx9Lights* lights) {
    SetSwitch(m_isLit, lights != nullptr, D3DRS_LIGHTING);
    if (!lights || *lights == m_lights)
        return;
    m_lights = *lights;
    u32 count = 0;
    const auto add = [&](const D3DLIGHT8& light) {
        m_device.SetLight(count, &light);
        m_device.LightEnable(count++, 1);
    };
    // The ambient parts of all come as one light, so that they are what the shaders make of them.
    D3DLIGHT8 ambient = {};
    ambient.Type = D3DLIGHT_DIRECTIONAL;
    ambient.Ambient = ColorOf(lights->ambient);
    ambient.Direction = {0, 0, 1};
    add(ambient);
    for (const Dx9Light* from : std::span(lights->directional, lights->directionalCount)) {
        D3DLIGHT8 light = {};
        light.Type = D3DLIGHT_DIRECTIONAL;
        light.Diffuse = ColorOf(from->diffuse);
        light.Direction = VectorOf(from->vector);
        add(light);
    }
    for (const Dx9Light* from : std::span(lights->point, lights->pointCount)) {
        D3DLIGHT8 light = {};
        light.Type = D3DLIGHT_POINT;
        light.Diffuse = ColorOf(from->diffuse);
        light.Position = VectorOf(from->vector);
        light.Range = from->isAttenuated ? from->diffuse[3] : 1e19f;
        (from->isAttenuated ? light.Attenuation1 : light.Attenuation0) = from->isAttenuated ? 1 / from->vector[3] : 1;
        if (light.Range > 0)
            add(light);
    }
    for (u32 i = count; i < m_lightsOn; ++i)
        m_device.LightEnable(i, 0);
    m_lightsOn = count;
}

void Dx8Fixed::BeginPass(const Dx9Pass& pass) {
    if (std::exchange(m_pass, &pass))
        return;
    for (u32 stage = 0; stage < pass.wordCount; ++stage) {
        const u32 word = pass.words[stage];
        if (word == DX9_TEX_NONE)
            continue;
        m_device.SetTextureStageState(stage, D3DTSS_TEXCOORDINDEX, IndexOf(word));
        if (word & TRANSFORMED)
            m_device.SetTextureStageState(stage, D3DTSS_TEXTURETRANSFORMFLAGS,
                                          word & DX9_TEX_PROJECTED ? D3DTTFF_COUNT3 | D3DTTFF_PROJECTED
                                                                   : D3DTTFF_COUNT2);
    }
}

void Dx8Fixed::EndPass() {
    const Dx9Pass* pass = std::exchange(m_pass, nullptr);
    for (u32 stage = 0; pass && stage < pass->wordCount; ++stage) {
        const u32 word = pass->words[stage];
        if (word == DX9_TEX_NONE)
            continue;
        m_device.SetTextureStageState(stage, D3DTSS_TEXCOORDINDEX, stage);
        if (word & TRANSFORMED)
            m_device.SetTextureStageState(stage, D3DTSS_TEXTURETRANSFORMFLAGS,
                                          word & DX9_TEX_PROJECTED ? D3DTTFF_PROJECTED : D3DTTFF_DISABLE);
    }
}

// The matrices are made for (x, y, 1, 1) or (x, y, z, 1). The device takes a set of the vertex as (x, y, 1, 0), and
// what it has made itself as (x, y, z, 1).
void Dx8Fixed::SetTextureMatrix(u32 stage, GrMatrix44 matrix) {
    const u32 word = m_pass->words[stage];
    const bool isSet = (word & DX9_TEX_SOURCE) < DX9_TEX_EYE, isFlat = word & DX9_TEX_TRANSFORM_2D;
    for (u32 column = 0; column < 4; ++column) {
        f32 &third = matrix.m[2][column], &fourth = matrix.m[3][column];
        if (isFlat)
            fourth += std::exchange(third, 0.0f);
        if (isSet)
            third = fourth;
    }
    const D3DMATRIX converted = Convert(matrix);
    m_device.SetTransform(D3DTS_TEXTURE0 + stage, &converted);
}
