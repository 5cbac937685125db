#include "Host/Direct3D/FixedVertices.h"

#include <bit>
#include <cmath>

static_assert(FixedVertexLightCount == 32);

static constexpr D3DMATRIX Identity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

// Multiplies two matrices with the precision that the renderer uses for its shaders. Callers also have to keep the
// renderer's order: world by view, then by projection. Otherwise, a vertex could get a different depth with and without
// a shader.
static D3DMATRIX Multiply(const D3DMATRIX& a, const D3DMATRIX& b) {
    D3DMATRIX result;
    for (u32 i = 0; i < 4; ++i) {
        for (u32 j = 0; j < 4; ++j)
            result.m[i][j] =
                a.m[i][0] * b.m[0][j] + a.m[i][1] * b.m[1][j] + a.m[i][2] * b.m[2][j] + a.m[i][3] * b.m[3][j];
    }
    return result;
}

void FixedVertices::Clear() {
    m_view = m_projection = Identity;
    for (D3DMATRIX& matrix : m_worlds)
        matrix = Identity;
    for (D3DMATRIX& matrix : m_textures)
        matrix = Identity;
    D3DLIGHT8 defaultLight = {};
    defaultLight.Type = D3DLIGHT_DIRECTIONAL;
    defaultLight.Diffuse = {1, 1, 1, 0};
    defaultLight.Direction = {0, 0, 1};
    for (D3DLIGHT8& light : m_lights)
        light = defaultLight;
    m_enabledLights = 0;
    m_worldCount = 1;
    m_isChanged = true;
}

bool FixedVertices::SetTransform(DWORD state, const D3DMATRIX& matrix) {
    m_isChanged = true;
    if (state == D3DTS_VIEW) {
        m_view = matrix;
    } else if (state == D3DTS_PROJECTION) {
        m_projection = matrix;
    } else if (state >= D3DTS_TEXTURE0 && state <= D3DTS_TEXTURE7) {
        m_textures[state - D3DTS_TEXTURE0] = matrix;
    } else if (state >= D3DTS_WORLD && state < D3DTS_WORLD + FixedVertexWorldCount) {
        m_worlds[state - D3DTS_WORLD] = matrix;
        m_worldCount = std::max(m_worldCount, state - D3DTS_WORLD + 1);
    } else {
        return false;
    }
    return true;
}

bool FixedVertices::SetLight(u32 index, const D3DLIGHT8& light) {
    if (index >= FixedVertexLightCount || (light.Type != D3DLIGHT_POINT && light.Type != D3DLIGHT_DIRECTIONAL))
        return false;
    m_lights[index] = light;
    m_isChanged = true;
    return true;
}

bool FixedVertices::EnableLight(u32 index, bool isEnabled) {
    if (index >= FixedVertexLightCount)
        return false;
    m_enabledLights = (m_enabledLights & ~(1u << index)) | u32(isEnabled) << index;
    m_isChanged = true;
    return true;
}

// Sets the registers of all matrices. Each register holds one column.
void FixedVertices::UpdateMatrices() {
    auto setColumns = [&](u32 first, const D3DMATRIX& matrix, u32 count) {
        const auto& m = matrix.m;
        for (u32 i = 0; i < count; ++i)
            m_registers.Set(first + i, m[0][i], m[1][i], m[2][i], m[3][i]);
    };
    for (u32 i = 0; i < m_worldCount; ++i) {
        D3DMATRIX worldView = Multiply(m_worlds[i], m_view);
        setColumns(FixedVertexView + i * 3, worldView, 3);
        setColumns(FixedVertexClip + i * 4, Multiply(worldView, m_projection), 4);
    }
    for (u32 i = 0; i < 8; ++i)
        setColumns(FixedVertexTextures + i * 4, m_textures[i], 4);
}

// Returns the registers, after calculating them again if anything has changed.
const Registers<FixedVertexRegisterCount>& FixedVertices::Update(const DWORD* renderStates) {
    if (!m_isChanged)
        return m_registers;
    m_isChanged = false;
    UpdateMatrices();

    // The fourth component of the ambient colour is free, so it contains the number of lights.
    D3DCOLOR ambient = renderStates[D3DRS_AMBIENT];
    const f32 lightCount = f32(std::popcount(m_enabledLights));
    m_registers.Set(FixedVertexAmbient, f32(ambient >> 16 & 0xFF) / 255, f32(ambient >> 8 & 0xFF) / 255,
                    f32(ambient & 0xFF) / 255, lightCount);

    const f32 fogStart = std::bit_cast<f32>(renderStates[D3DRS_FOGSTART]);
    const f32 fogEnd = std::bit_cast<f32>(renderStates[D3DRS_FOGEND]);
    const f32 fogRange = fogEnd == fogStart ? 0.001f : fogEnd - fogStart;
    m_registers.Set(FixedVertexFog, fogEnd, 1 / fogRange, 0, 0);
    UpdateLights();
    return m_registers;
}

// Returns the position of a point light, or the direction towards any other light, in camera space.
D3DVECTOR FixedVertices::GetCameraVector(const D3DLIGHT8& light) const {
    const bool isPoint = light.Type == D3DLIGHT_POINT;
    const D3DVECTOR& source = isPoint ? light.Position : light.Direction;
    f32 vector[3];
    for (u32 i = 0; i < 3; ++i) {
        const f32 translation = isPoint ? m_view.m[3][i] : 0;        // only changes positions
        vector[i] =
            source.x * m_view.m[0][i] + source.y * m_view.m[1][i] + source.z * m_view.m[2][i] + translation;
    }
    if (isPoint)
        return {vector[0], vector[1], vector[2]};
    // Direct3D stores the direction in which the light shines, so reverse it.
    const f32 length = std::hypot(vector[0], vector[1], vector[2]);
    if (!(length > 0))
        return {0, 0, 0};
    return {-vector[0] / length, -vector[1] / length, -vector[2] / length};
}

// Sets the four registers of each enabled light, see FixedVertexLight0.
void FixedVertices::UpdateLights() {
    u32 index = FixedVertexLight0;
    // Each step handles the lowest bit and clears it.
    for (u32 remaining = m_enabledLights; remaining; remaining &= remaining - 1) {
        const D3DLIGHT8& light = m_lights[std::countr_zero(remaining)];
        const D3DVECTOR vector = GetCameraVector(light);
        const bool isPoint = light.Type == D3DLIGHT_POINT;
        m_registers.Set(index, vector.x, vector.y, vector.z, isPoint);
        m_registers.Set(index + 1, light.Diffuse.r, light.Diffuse.g, light.Diffuse.b, light.Range);
        m_registers.Set(index + 2, light.Ambient.r, light.Ambient.g, light.Ambient.b, light.Attenuation0);
        m_registers.Set(index + 3, light.Attenuation1, light.Attenuation2, 0, 0);
        index += 4;
    }
}
