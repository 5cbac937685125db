#pragma once
#include "Engine/Dx9/Dx9Draw.h"
#include "Engine/Dx9/Dx9Scene.h"

#include <optional>

class IDirect3DDevice8;

// Uses the fixed-function pipeline of Direct3D 8 instead of vertex shaders where possible: the device itself
// transforms, lights and fogs the vertices. Create one object for each batch: it remembers the states that it has set,
// and only sends those that change.
class Dx8Fixed {
public:
    Dx8Fixed(IDirect3DDevice8& device, const Dx9Scene& scene);
    ~Dx8Fixed() { EndPass(); }
    Dx8Fixed(const Dx8Fixed&) = delete;

    // Returns the vertex format for SetFVF, or 0 if these vertices need a shader.
    static DWORD GetFvf(FvfWord format, u32 matrixCount);

    void SetCamera(const GrMatrix44& view, const GrMatrix44& projection);
    void SetWorldMatrices(const GrMatrixRows* matrices, u32 count, bool isSkinned);
    void SetLights(const Dx9DrawLights* lights);  // null: unlit, with the colours of the vertices

    // Between BeginPass and EndPass, the texture stages generate and transform the texture coordinates. Call EndPass
    // before drawing with a vertex shader, which does this itself.
    void BeginPass(const Dx9Pass& pass);
    void EndPass();
    void SetTextureMatrix(u32 stage, GrMatrix44 matrix);

private:
    // Sets the render state to `value` or, if disabled, to 0. `current` is the last setting, if any.
    void SetEnabled(std::optional<bool>& current, bool isEnabled, D3DRENDERSTATETYPE state, DWORD value = 1);

    IDirect3DDevice8& m_device;
    const Dx9Pass* m_pass = nullptr;              // null outside of a pass
    std::optional<bool> m_isLit, m_isBlended, m_isIndexed;
    std::optional<Dx9DrawLights> m_lights;
    u32 m_enabledLights;                          // lights from this index on are off
};
