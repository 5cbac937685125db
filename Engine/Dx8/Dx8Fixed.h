#pragma once
#include "Engine/Dx9/Dx9Draw.h"
#include "Engine/Dx9/Dx9Scene.h"

#include <optional>

class IDirect3DDevice8;

// Direct3D 8 moves, lights and fogs vertices without a shader where it can. One of these serves one batch; it sends
// only what has changed since it began.
class Dx8Fixed {
public:
    Dx8Fixed(IDirect3DDevice8& device, const Dx9Scene& scene);
    ~Dx8Fixed() { EndPass(); }
    Dx8Fixed(const Dx8Fixed&) = delete;

    // 0 for vertices that need a shader
    static DWORD FormatOf(FvfWord format, u32 matrixCount);

    void SetCamera(const GrMatrix44& view, const GrMatrix44& projection);
    void SetWorld(const f32 (*matrices)[12], u32 count, bool isSkinned);
    void SetLights(const Dx9Lights* lights);      // null: the vertices keep their own colour
    // Texture stages know where their coordinates come from until the pass ends; shaders want it otherwise.
    void BeginPass(const Dx9Pass& pass);
    void EndPass();
    void SetTextureMatrix(u32 stage, GrMatrix44 matrix);

private:
    void SetSwitch(std::optional<bool>& held, bool on, D3DRENDERSTATETYPE state, DWORD value = 1);

    IDirect3DDevice8& m_device;
    const Dx9Pass* m_pass = nullptr;
    std::optional<bool> m_isLit, m_isBlended, m_isIndexed;
    std::optional<Dx9Lights> m_lights;
    u32 m_lightsOn;                               // at most
};
