#pragma once
#include "Host/Direct3D/D3DTypes.h"

// The surfaces, textures, buffers and shaders of Direct3D 8 and 9. Each object starts with one reference. An object
// that is bound to the device can be released, and stays alive until it is unbound.

struct D3DSURFACE_DESC9 {
    D3DFORMAT Format;
    D3DRESOURCETYPE Type;
    DWORD Usage;
    D3DPOOL Pool;
    D3DMULTISAMPLE_TYPE MultiSampleType;
    DWORD MultiSampleQuality;
    UINT Width, Height;
};

struct D3DSURFACE_DESC8 {
    D3DFORMAT Format;
    D3DRESOURCETYPE Type;
    DWORD Usage;
    D3DPOOL Pool;
    UINT Size;                       // bytes
    D3DMULTISAMPLE_TYPE MultiSampleType;
    UINT Width, Height;
};

class IDirect3DObject {
public:
    virtual u32 AddRef() = 0;        // returns the new count
    virtual u32 Release() = 0;

protected:
    ~IDirect3DObject() = default;
};

class IDirect3DSurface : public IDirect3DObject {
public:
    virtual HRESULT GetDesc(D3DSURFACE_DESC9* desc) = 0;
    virtual HRESULT GetDesc(D3DSURFACE_DESC8* desc) = 0;
    virtual HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) = 0;     // system memory only
    virtual HRESULT UnlockRect() = 0;

protected:
    ~IDirect3DSurface() = default;
};

class IDirect3DBaseTexture : public IDirect3DObject {
public:
    virtual D3DRESOURCETYPE GetType() = 0;           // D3DRTYPE_TEXTURE or D3DRTYPE_CUBETEXTURE
    virtual DWORD SetLOD(DWORD level) = 0;           // managed textures only; returns the previous level
    virtual DWORD SetPriority(DWORD priority) = 0;
    virtual void PreLoad() = 0;

protected:
    ~IDirect3DBaseTexture() = default;
};

class IDirect3DTexture : public IDirect3DBaseTexture {
public:
    virtual HRESULT LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) = 0;
    virtual HRESULT UnlockRect(UINT level) = 0;
    virtual HRESULT AddDirtyRect(const RECT* rect) = 0;      // pixels of level 0; null: the whole texture
    virtual HRESULT GetSurfaceLevel(UINT level, IDirect3DSurface** surface) = 0;

protected:
    ~IDirect3DTexture() = default;
};

class IDirect3DCubeTexture : public IDirect3DBaseTexture {
public:
    // The faces are +x, -x, +y, -y, +z and -z.
    virtual HRESULT LockRect(D3DCUBEMAP_FACES face, UINT level, D3DLOCKED_RECT* locked, const RECT* rect,
                             DWORD flags) = 0;
    virtual HRESULT UnlockRect(D3DCUBEMAP_FACES face, UINT level) = 0;

protected:
    ~IDirect3DCubeTexture() = default;
};

class IDirect3DVertexBuffer : public IDirect3DObject {
public:
    virtual HRESULT Lock(UINT offset, UINT bytes, void** data, DWORD flags) = 0;     // 0, 0: the whole buffer
    virtual HRESULT Unlock() = 0;

protected:
    ~IDirect3DVertexBuffer() = default;
};

class IDirect3DIndexBuffer : public IDirect3DObject {
public:
    virtual HRESULT Lock(UINT offset, UINT bytes, void** data, DWORD flags) = 0;
    virtual HRESULT Unlock() = 0;

protected:
    ~IDirect3DIndexBuffer() = default;
};

class IDirect3DVertexDeclaration : public IDirect3DObject { protected: ~IDirect3DVertexDeclaration() = default; };
class IDirect3DVertexShader : public IDirect3DObject { protected: ~IDirect3DVertexShader() = default; };
class IDirect3DPixelShader : public IDirect3DObject { protected: ~IDirect3DPixelShader() = default; };
