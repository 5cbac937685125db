#pragma once
#include "Host/Direct3D/Programs.h"

// The transforms, lights and linear fog that Direct3D 8 applies to vertices without a shader. Converts them to the
// constant registers of the vertex programs that replace the shader (FixedVertexTextMake).
class FixedVertices {
public:
    void Clear();
    bool SetTransform(DWORD state, const D3DMATRIX& matrix);         // false: unknown state
    bool SetLight(u32 index, const D3DLIGHT8& light);
    bool EnableLight(u32 index, bool isEnabled);
    // Called when a render state has changed that the registers depend on.
    void MarkChanged() { m_isChanged = true; }
    const Registers<FixedVertexRegisterCount>& Update(const DWORD* renderStates);

private:
    D3DVECTOR GetCameraVector(const D3DLIGHT8& light) const;
    void UpdateMatrices();
    void UpdateLights();

    D3DMATRIX m_view, m_projection, m_worlds[FixedVertexWorldCount], m_textures[8];
    D3DLIGHT8 m_lights[FixedVertexLightCount];
    u32  m_enabledLights;                    // a bit for each light
    u32  m_worldCount;                       // the matrices after these were never set
    bool m_isChanged;
    Registers<FixedVertexRegisterCount> m_registers;
};
