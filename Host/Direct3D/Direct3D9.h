#pragma once
#include "Host/Direct3D/D3DResources.h"

// Direct3D 9, implemented with OpenGL 3.3. It has only the functions that the renderer calls, with their official
// names, arguments and values. Direct3DCreate9 and the functions of IDirect3D9 can be called from any thread.
// Everything else must be called on the thread that created the device. A call fails only if its arguments are invalid,
// for a reason that is given in its comment, or because a test has requested it (HostD3dFail).

using D3DSURFACE_DESC = D3DSURFACE_DESC9;
using IDirect3DSurface9 = IDirect3DSurface;
using IDirect3DBaseTexture9 = IDirect3DBaseTexture;
using IDirect3DTexture9 = IDirect3DTexture;
using IDirect3DCubeTexture9 = IDirect3DCubeTexture;
using IDirect3DVertexBuffer9 = IDirect3DVertexBuffer;
using IDirect3DIndexBuffer9 = IDirect3DIndexBuffer;
using IDirect3DVertexDeclaration9 = IDirect3DVertexDeclaration;
using IDirect3DVertexShader9 = IDirect3DVertexShader;
using IDirect3DPixelShader9 = IDirect3DPixelShader;
class IDirect3DDevice9;

inline constexpr UINT D3D_SDK_VERSION = 32;

struct D3DADAPTER_IDENTIFIER9 {
    char Driver[512];
    char Description[512];
    char DeviceName[32];
    u64 DriverVersion;               // four 16-bit numbers, the first one in the highest bits
    DWORD VendorId, DeviceId, SubSysId, Revision;
    u8 DeviceIdentifier[16];
    DWORD WHQLLevel;
};

struct D3DPRESENT_PARAMETERS {
    UINT BackBufferWidth, BackBufferHeight;
    D3DFORMAT BackBufferFormat;
    UINT BackBufferCount;
    D3DMULTISAMPLE_TYPE MultiSampleType;
    DWORD MultiSampleQuality;
    DWORD SwapEffect;
    HWND hDeviceWindow;
    BOOL Windowed;
    BOOL EnableAutoDepthStencil;
    D3DFORMAT AutoDepthStencilFormat;
    DWORD Flags;
    UINT FullScreen_RefreshRateInHz;
    UINT PresentationInterval;
};

struct D3DVERTEXELEMENT9 { u16 Stream, Offset; u8 Type, Method, Usage, UsageIndex; };
inline constexpr D3DVERTEXELEMENT9 D3DDECL_END = {0xFF, 0, D3DDECLTYPE_UNUSED, 0, 0, 0};

class IDirect3D9 : public IDirect3DObject {
public:
    virtual UINT GetAdapterCount() = 0;
    virtual HRESULT GetAdapterIdentifier(UINT adapter, DWORD flags, D3DADAPTER_IDENTIFIER9* identifier) = 0;
    virtual UINT GetAdapterModeCount(UINT adapter, D3DFORMAT format) = 0;
    virtual HRESULT EnumAdapterModes(UINT adapter, D3DFORMAT format, UINT index, D3DDISPLAYMODE* mode) = 0;
    virtual HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) = 0;
    virtual HRESULT GetDeviceCaps(UINT adapter, D3DDEVTYPE type, D3DCAPS9* caps) = 0;
    virtual HRESULT CheckDeviceFormat(UINT adapter, D3DDEVTYPE type, D3DFORMAT adapterFormat, DWORD usage,
                                      D3DRESOURCETYPE resource, D3DFORMAT format) = 0;
    virtual HRESULT CheckDepthStencilMatch(UINT adapter, D3DDEVTYPE type, D3DFORMAT adapterFormat,
                                           D3DFORMAT targetFormat, D3DFORMAT depthFormat) = 0;
    virtual HRESULT CheckDeviceMultiSampleType(UINT adapter, D3DDEVTYPE type, D3DFORMAT format, BOOL windowed,
                                               D3DMULTISAMPLE_TYPE sampleCount, DWORD* qualityLevels) = 0;
    virtual HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD behaviour,
                                 D3DPRESENT_PARAMETERS* parameters, IDirect3DDevice9** device) = 0;

protected:
    ~IDirect3D9() = default;
};

// Returns null if OpenGL 3.3 isn't available.
IDirect3D9* Direct3DCreate9(UINT version);

class IDirect3DDevice9 : public IDirect3DObject {
public:
    virtual HRESULT TestCooperativeLevel() = 0;
    virtual HRESULT Reset(D3DPRESENT_PARAMETERS* parameters) = 0;
    virtual HRESULT Present(const RECT* source, const RECT* target, HWND window, const void* dirtyRegion) = 0;
    virtual HRESULT GetDisplayMode(UINT swapChain, D3DDISPLAYMODE* mode) = 0;
    virtual HRESULT GetBackBuffer(UINT swapChain, UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface9** surface) = 0;
    virtual HRESULT SetDialogBoxMode(BOOL on) = 0;
    virtual void SetGammaRamp(UINT swapChain, DWORD flags, const D3DGAMMARAMP* ramp) = 0;
    virtual void GetGammaRamp(UINT swapChain, D3DGAMMARAMP* ramp) = 0;
    virtual HRESULT EvictManagedResources() = 0;

    // The last argument, a shared handle, is always null. If `levels` is 0, the texture gets all levels down to 1 x 1.
    virtual HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                  IDirect3DTexture9** texture, void** shared) = 0;
    virtual HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DCubeTexture9** texture, void** shared) = 0;
    virtual HRESULT CreateVertexBuffer(UINT bytes, DWORD usage, DWORD fvf, D3DPOOL pool,
                                       IDirect3DVertexBuffer9** buffer, void** shared) = 0;
    virtual HRESULT CreateIndexBuffer(UINT bytes, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DIndexBuffer9** buffer, void** shared) = 0;
    virtual HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE sampleCount,
                                       DWORD quality, BOOL lockable, IDirect3DSurface9** surface, void** shared) = 0;
    virtual HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format,
                                              D3DMULTISAMPLE_TYPE sampleCount, DWORD quality, BOOL discard,
                                              IDirect3DSurface9** surface, void** shared) = 0;
    virtual HRESULT CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool,
                                                IDirect3DSurface9** surface, void** shared) = 0;

    // StretchRect and GetRenderTargetData copy whole surfaces of the same size. Multisampled sources are resolved.
    virtual HRESULT StretchRect(IDirect3DSurface9* source, const RECT* sourceRect, IDirect3DSurface9* target,
                                const RECT* targetRect, D3DTEXTUREFILTERTYPE filter) = 0;
    virtual HRESULT GetRenderTargetData(IDirect3DSurface9* source, IDirect3DSurface9* systemTarget) = 0;
    virtual HRESULT UpdateTexture(IDirect3DBaseTexture9* systemSource, IDirect3DBaseTexture9* target) = 0;

    // Also sets the viewport to the whole target.
    virtual HRESULT SetRenderTarget(DWORD index, IDirect3DSurface9* target) = 0;
    virtual HRESULT SetDepthStencilSurface(IDirect3DSurface9* depthOrNull) = 0;
    virtual HRESULT GetDepthStencilSurface(IDirect3DSurface9** surface) = 0;         // D3DERR_NOTFOUND if there is none
    virtual HRESULT BeginScene() = 0;
    virtual HRESULT EndScene() = 0;
    virtual HRESULT Clear(DWORD count, const void* rects, DWORD flags, D3DCOLOR color, f32 z, DWORD stencil) = 0;
    virtual HRESULT SetViewport(const D3DVIEWPORT9* viewport) = 0;
    virtual HRESULT SetMaterial(const D3DMATERIAL9* material) = 0;
    virtual HRESULT SetClipPlane(DWORD index, const f32* plane) = 0;
    virtual HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) = 0;
    virtual HRESULT SetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD value) = 0;
    virtual HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) = 0;
    virtual HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture9* textureOrNull) = 0;

    // SetFVF and SetVertexDeclaration both set the vertex format, so each call overrides the previous one.
    virtual HRESULT SetFVF(DWORD fvf) = 0;
    virtual HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) = 0;
    virtual HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements,
                                            IDirect3DVertexDeclaration9** declaration) = 0;
    // The code is read up to its end token: check code from files with HostD3dShaderWords first. Returns
    // D3DERR_INVALIDCALL for shaders that aren't supported.
    virtual HRESULT CreateVertexShader(const DWORD* code, IDirect3DVertexShader9** shader) = 0;
    virtual HRESULT CreatePixelShader(const DWORD* code, IDirect3DPixelShader9** shader) = 0;
    virtual HRESULT SetVertexShader(IDirect3DVertexShader9* shaderOrNull) = 0;
    virtual HRESULT SetPixelShader(IDirect3DPixelShader9* shaderOrNull) = 0;
    virtual HRESULT SetVertexShaderConstantF(UINT first, const f32* data, UINT count) = 0;   // 256 registers
    virtual HRESULT SetPixelShaderConstantF(UINT first, const f32* data, UINT count) = 0;    // 32 registers

    virtual HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer9* bufferOrNull, UINT offset, UINT stride) = 0;
    virtual HRESULT SetIndices(IDirect3DIndexBuffer9* bufferOrNull) = 0;
    virtual HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitiveCount) = 0;
    virtual HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, s32 baseVertex, UINT minIndex, UINT vertices,
                                         UINT firstIndex, UINT primitiveCount) = 0;
    virtual HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitiveCount, const void* data, UINT stride) = 0;

protected:
    ~IDirect3DDevice9() = default;
};
