#pragma once
#include "Host/Direct3D/Programs.h"

// What Direct3D 8 has for vertices that no shader places: matrices, lights and linear fog. They reach the program as
// registers, ready to use.
class FixedVertices {
public:
    void Clear();
    bool SetTransform(DWORD state, const D3DMATRIX& matrix);         // false: an unknown one
    bool SetLight(u32 index, const D3DLIGHT8& light);
    bool EnableLight(u32 index, bool on);
    void Changed() { m_changed = true; }                             // a render state that counts here
    const Registers<FixedVertexCount>& Update(const DWORD* renderStates);

private:
    void UpdateLights();

    D3DMATRIX m_view, m_projection, m_worlds[FixedVertexWorlds], m_textures[8];
    D3DLIGHT8 m_lights[FixedVertexLights];
    u32  m_lightsOn;                         // a bit for each
    u32  m_worldsUsed;                       // those behind were never set
    bool m_changed;
    Registers<FixedVertexCount> m_registers;
};
