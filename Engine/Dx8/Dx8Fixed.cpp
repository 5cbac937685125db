#include "Engine/Dx8/Dx8Fixed.h"
#include "Host/Direct3D/Direct3D8.h"

#include <bit>
#include <cstring>

namespace {

constexpr u32 MAX_SKINNED_MATRICES = 7;
constexpr u32 MAX_LIGHTS = 1 + 2 * DX9_MAX_LIGHTS_PER_TYPE;   // ambient, directional and point lights
constexpr f32 MAX_LIGHT_RANGE = 1e19f;            // its square still fits into a float
constexpr u32 TRANSFORMED = DX9_TEX_TRANSFORM_2D | DX9_TEX_TRANSFORM_3D;

D3DMATRIX ToD3dMatrix(const GrMatrix44& matrix) {
    D3DMATRIX out;
    std::memcpy(out.m, matrix.m, sizeof(out.m));
    return out;
}

D3DCOLORVALUE ToColor(const f32* values) { return {values[0], values[1], values[2], 1}; }
D3DVECTOR ToVector(const f32* values) { return {values[0], values[1], values[2]}; }

// Returns the source of a stage's texture coordinates, for D3DTSS_TEXCOORDINDEX.
DWORD GetCoordSource(u32 texWord) {
    switch (u32 source = texWord & DX9_TEX_SOURCE) {
        case DX9_TEX_POSITION: return D3DTSS_TCI_CAMERASPACEPOSITION;
        case DX9_TEX_NORMAL:   return D3DTSS_TCI_CAMERASPACENORMAL;
        case DX9_TEX_EYE:      return D3DTSS_TCI_CAMERASPACEREFLECTIONVECTOR;
        default:               return source;
    }
}

// Converts a directional or point light, without its ambient light.
D3DLIGHT8 ToD3dLight(const Dx9Light& light) {
    D3DLIGHT8 converted = {};
    converted.Diffuse = ToColor(light.diffuse);
    if (!light.isPoint) {
        converted.Type = D3DLIGHT_DIRECTIONAL;
        converted.Direction = ToVector(light.vector);
        return converted;
    }
    converted.Type = D3DLIGHT_POINT;
    converted.Position = ToVector(light.vector);
    // In a point light, the fourth component of the colour is the range, and that of the position is the brightness.
    const f32 range = light.diffuse[3], brightnessAtDistance1 = light.vector[3];
    if (light.isAttenuated) {
        converted.Range = range;
        converted.Attenuation1 = 1 / brightnessAtDistance1;
    } else {
        converted.Range = MAX_LIGHT_RANGE;
        converted.Attenuation0 = 1;
    }
    return converted;
}

}  // namespace

Dx8Fixed::Dx8Fixed(IDirect3DDevice8& device, const Dx9Scene& scene) : m_device(device), m_enabledLights(MAX_LIGHTS) {
    constexpr D3DMATERIAL8 white = {{1, 1, 1, 1}, {1, 1, 1, 1}, {}, {}, 0};
    device.SetMaterial(&white);
    device.SetRenderState(D3DRS_NORMALIZENORMALS, 1);
    device.SetRenderState(D3DRS_FOGVERTEXMODE, D3DFOG_LINEAR);
    if (scene.hasFog) {
        device.SetRenderState(D3DRS_FOGSTART, std::bit_cast<u32>(scene.fogParams[0]));
        device.SetRenderState(D3DRS_FOGEND, std::bit_cast<u32>(scene.fogParams[1]));
    }
}

DWORD Dx8Fixed::GetFvf(FvfWord format, u32 matrixCount) {
    const bool isSkinned = format & GR_FVF_BLEND_INDEX;
    if (format & (GR_FVF_TANGENT | GR_FVF_BINORMAL | GR_FVF_PACKED_FRAME) ||
        (isSkinned && matrixCount > MAX_SKINNED_MATRICES))
        return 0;
    DWORD fvf = isSkinned ? D3DFVF_XYZB1 | D3DFVF_LASTBETA_UBYTE4 : D3DFVF_XYZ;
    if (format & GR_FVF_NORMAL)
        fvf |= D3DFVF_NORMAL;
    if (format & GR_FVF_DIFFUSE)
        fvf |= D3DFVF_DIFFUSE;
    return fvf | GrFvfGetTexSetCount(format) << D3DFVF_TEXCOUNT_SHIFT;
}

void Dx8Fixed::SetEnabled(std::optional<bool>& current, bool isEnabled, D3DRENDERSTATETYPE state, DWORD value) {
    if (current == isEnabled)
        return;
    current = isEnabled;
    m_device.SetRenderState(state, isEnabled ? value : 0);
}

void Dx8Fixed::SetCamera(const GrMatrix44& view, const GrMatrix44& projection) {
    const D3DMATRIX matrices[] = {ToD3dMatrix(view), ToD3dMatrix(projection)};
    m_device.SetTransform(D3DTS_VIEW, &matrices[0]);
    m_device.SetTransform(D3DTS_PROJECTION, &matrices[1]);
}

void Dx8Fixed::SetWorldMatrices(const GrMatrixRows* matrices, u32 count, bool isSkinned) {
    SetEnabled(m_isBlended, isSkinned, D3DRS_VERTEXBLEND, D3DVBF_0WEIGHTS);
    SetEnabled(m_isIndexed, isSkinned, D3DRS_INDEXEDVERTEXBLENDENABLE);
    for (u32 i = 0; i < (isSkinned ? count : 1); ++i) {
        const f32* m = matrices[i];
        const D3DMATRIX world = {
            {{m[0], m[4], m[8], 0}, {m[1], m[5], m[9], 0}, {m[2], m[6], m[10], 0}, {m[3], m[7], m[11], 1}}};
        m_device.SetTransform(D3DTS_WORLD + i, &world);
    }
}

void Dx8Fixed::SetLights(const Dx9DrawLights* lights) {
    SetEnabled(m_isLit, lights != nullptr, D3DRS_LIGHTING);
    if (!lights || *lights == m_lights)
        return;
    m_lights = *lights;
    u32 count = 0;
    const auto addLight = [&](const D3DLIGHT8& light) {
        m_device.SetLight(count, &light);
        m_device.LightEnable(count, 1);
        ++count;
    };
    // Add the sum of all ambient light as a separate light. This gives the same result as the shaders.
    D3DLIGHT8 ambient = {};
    ambient.Type = D3DLIGHT_DIRECTIONAL;
    ambient.Ambient = ToColor(lights->ambient);
    ambient.Direction = {0, 0, 1};
    addLight(ambient);
    for (const Dx9Light* directional : std::span(lights->directional, lights->directionalCount))
        addLight(ToD3dLight(*directional));
    for (const Dx9Light* point : std::span(lights->point, lights->pointCount)) {
        const D3DLIGHT8 light = ToD3dLight(*point);
        const bool reachesAnything = light.Range > 0;
        if (reachesAnything)
            addLight(light);
    }
    for (u32 i = count; i < m_enabledLights; ++i)
        m_device.LightEnable(i, 0);
    m_enabledLights = count;
}

// Every draw of a pass calls this, but only the first one has to set the states.
void Dx8Fixed::BeginPass(const Dx9Pass& pass) {
    const bool hasBegun = m_pass != nullptr;
    if (hasBegun)
        return;
    m_pass = &pass;
    for (u32 stage = 0; stage < pass.texWordCount; ++stage) {
        const u32 texWord = pass.texWords[stage];
        if (texWord == DX9_TEX_NONE)
            continue;
        m_device.SetTextureStageState(stage, D3DTSS_TEXCOORDINDEX, GetCoordSource(texWord));
        if (texWord & TRANSFORMED)
            m_device.SetTextureStageState(stage, D3DTSS_TEXTURETRANSFORMFLAGS,
                                          texWord & DX9_TEX_PROJECTED ? D3DTTFF_COUNT3 | D3DTTFF_PROJECTED
                                                                      : D3DTTFF_COUNT2);
    }
}

void Dx8Fixed::EndPass() {
    if (!m_pass)
        return;
    const Dx9Pass& pass = *m_pass;
    m_pass = nullptr;
    for (u32 stage = 0; stage < pass.texWordCount; ++stage) {
        const u32 texWord = pass.texWords[stage];
        if (texWord == DX9_TEX_NONE)
            continue;
        m_device.SetTextureStageState(stage, D3DTSS_TEXCOORDINDEX, stage);
        // Vertex shaders transform their coordinates themselves, but the device still has to divide the projected ones.
        if (texWord & TRANSFORMED)
            m_device.SetTextureStageState(stage, D3DTSS_TEXTURETRANSFORMFLAGS,
                                          texWord & DX9_TEX_PROJECTED ? D3DTTFF_PROJECTED : D3DTTFF_DISABLE);
    }
}

// The renderer makes a texture matrix for certain coordinates, but the device multiplies it by different ones. Adjusts
// the third and fourth rows of the matrix so that the result is still the same:
//
//                          renderer        device
//     2D, from the vertex  (x, y, 1, 1)    (x, y, 1, 0)
//     2D, generated        (x, y, 1, 1)    (x, y, z, 1)
//     3D, from the vertex  (x, y, 0, 1)    (x, y, 1, 0)
//     3D, generated        (x, y, z, 1)    (x, y, z, 1)
void Dx8Fixed::SetTextureMatrix(u32 stage, GrMatrix44 matrix) {
    const u32 texWord = m_pass->texWords[stage];
    const bool isFromVertex = (texWord & DX9_TEX_SOURCE) < DX9_TEX_EYE, is2D = texWord & DX9_TEX_TRANSFORM_2D;
    for (u32 column = 0; column < 4; ++column) {
        f32 &third = matrix.m[2][column], &fourth = matrix.m[3][column];
        // The amount that the renderer's constant coordinates add to the result
        const f32 translation = is2D ? fourth + third : fourth;
        if (isFromVertex)
            third = translation;                  // the device's third coordinate is 1, and its fourth one is 0
        else if (is2D)
            third = 0;                            // the device's third coordinate is z, which must have no effect
        fourth = translation;
    }
    const D3DMATRIX converted = ToD3dMatrix(matrix);
    m_device.SetTransform(D3DTS_TEXTURE0 + stage, &converted);
}
