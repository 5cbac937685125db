#include "Host/Direct3D/FixedVertices.h"

#include <bit>
#include <cmath>

static_assert(FixedVertexLights == 32);

static constexpr D3DMATRIX Identity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

// In this order and precision the renderer also multiplies the matrices for its shaders, so that both give one depth.
static D3DMATRIX Product(const D3DMATRIX& a, const D3DMATRIX& b) {
    D3DMATRIX out;
    for (u32 i = 0; i < 4; ++i) {
        for (u32 j = 0; j < 4; ++j)
            out.m[i][j] =
                a.m[i][0] * b.m[0][j] + a.m[i][1] * b.m[1][j] + a.m[i][2] * b.m[2][j] + a.m[i][3] * b.m[3][j];
    }
    return out;
}

void FixedVertices::Clear() {
    m_view = m_projection = Identity;
    for (D3DMATRIX& matrix : m_worlds)
        matrix = Identity;
    for (D3DMATRIX& matrix : m_textures)
        matrix = Identity;
    for (D3DLIGHT8& light : m_lights)
        light = {D3DLIGHT_DIRECTIONAL, {1, 1, 1, 0}, {}, {}, {}, {0, 0, 1}, 0, 0, 0, 0, 0, 0, 0};
    m_lightsOn = 0;
    m_worldsUsed = 1;
    m_changed = true;
}

bool FixedVertices::SetTransform(DWORD state, const D3DMATRIX& matrix) {
    m_changed = true;
    if (state == D3DTS_VIEW) {
        m_view = matrix;
    } else if (state == D3DTS_PROJECTION) {
        m_projection = matrix;
    } else if (state >= D3DTS_TEXTURE0 && state <= D3DTS_TEXTURE7) {
        m_textures[state - D3DTS_TEXTURE0] = matrix;
    } else if (state >= D3DTS_WORLD && state < D3DTS_WORLD + FixedVertexWorlds) {
        m_worlds[state - D3DTS_WORLD] = matrix;
        m_worldsUsed = std::max(m_worldsUsed, state - D3DTS_WORLD + 1);
    } else {
        return false;
    }
    return true;
}

bool FixedVertices::SetLight(u32 index, const D3DLIGHT8& light) {
    if (index >= FixedVertexLights || (light.Type != D3DLIGHT_POINT && light.Type != D3DLIGHT_DIRECTIONAL))
        return false;
    m_lights[index] = light;
    m_changed = true;
    return true;
}

bool FixedVertices::EnableLight(u32 index, bool on) {
    if (index >= FixedVertexLights)
        return false;
    m_lightsOn = (m_lightsOn & ~(1u << index)) | u32(on) << index;
    m_changed = true;
    return true;
}

const Registers<FixedVertexCount>& FixedVertices::Update(const DWORD* renderStates) {
    if (!std::exchange(m_changed, false))
        return m_registers;
    auto setColumns = [&](u32 first, const D3DMATRIX& matrix, u32 count) {
        const auto& m = matrix.m;
        for (u32 i = 0; i < count; ++i)
            m_registers.Set(first + i, m[0][i], m[1][i], m[2][i], m[3][i]);
    };
    for (u32 i = 0; i < m_worldsUsed; ++i) {
        D3DMATRIX worldView = Product(m_worlds[i], m_view);
        setColumns(FixedVertexView + i * 3, worldView, 3);
        setColumns(FixedVertexClip + i * 4, Product(worldView, m_projection), 4);
    }
    for (u32 i = 0; i < 8; ++i)
        setColumns(FixedVertexTextures + i * 4, m_textures[i], 4);

    D3DCOLOR ambient = renderStates[D3DRS_AMBIENT];
    m_registers.Set(FixedVertexAmbient, f32(ambient >> 16 & 0xFF) / 255, f32(ambient >> 8 & 0xFF) / 255,
                    f32(ambient & 0xFF) / 255, f32(std::popcount(m_lightsOn)));
    f32 start = std::bit_cast<f32>(renderStates[D3DRS_FOGSTART]), end = std::bit_cast<f32>(renderStates[D3DRS_FOGEND]);
    m_registers.Set(FixedVertexFog, end, 1 / (end == start ? 0.001f : end - start), 0, 0);
    UpdateLights();
    return m_registers;
}

void FixedVertices::UpdateLights() {
    u32 at = FixedVertexLight0;
    for (u32 left = m_lightsOn; left; left &= left - 1) {
        const D3DLIGHT8& light = m_lights[std::countr_zero(left)];
        bool point = light.Type == D3DLIGHT_POINT;
        // Where it is, or the way to it, as the eye sees it
        const D3DVECTOR& from = point ? light.Position : light.Direction;
        f32 place[3];
        for (u32 i = 0; i < 3; ++i)
            place[i] = from.x * m_view.m[0][i] + from.y * m_view.m[1][i] + from.z * m_view.m[2][i] +
                       (point ? m_view.m[3][i] : 0);
        if (!point) {
            f32 length = std::hypot(place[0], place[1], place[2]);
            for (f32& value : place)
                value = length > 0 ? -value / length : 0;
        }
        m_registers.Set(at++, place[0], place[1], place[2], point);
        m_registers.Set(at++, light.Diffuse.r, light.Diffuse.g, light.Diffuse.b, light.Range);
        m_registers.Set(at++, light.Ambient.r, light.Ambient.g, light.Ambient.b, light.Attenuation0);
        m_registers.Set(at++, light.Attenuation1, light.Attenuation2, 0, 0);
    }
}
