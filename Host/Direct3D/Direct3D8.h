/*
 * Declares the part of Direct3D 8 that programs use here: its structures, the tokens of vertex
 * declarations, and the interfaces of the factory and the device. Resources, viewports, materials
 * and capabilities are aliases of the types for Direct3D 9, so one set of resource classes serves
 * both versions. A program calls Direct3DCreate8, then CreateDevice, and does everything else
 * through IDirect3DDevice8. Calls that return an HRESULT report bad arguments that way, while
 * Direct3DCreate8 returns null.
 */
#pragma once
#include "Host/Direct3D/D3DResources.h"

// Direct3D 8, implemented with the same device as Direct3D 9 (Core.h). Functions that Direct3D9.h also declares behave
// as described there.

using D3DVIEWPORT8 = D3DVIEWPORT9;
using D3DMATERIAL8 = D3DMATERIAL9;
using D3DCAPS8 = D3DCAPS9;
using IDirect3DSurface8 = IDirect3DSurface;
using IDirect3DBaseTexture8 = IDirect3DBaseTexture;
using IDirect3DTexture8 = IDirect3DTexture;
using IDirect3DCubeTexture8 = IDirect3DCubeTexture;
using IDirect3DVertexBuffer8 = IDirect3DVertexBuffer;
using IDirect3DIndexBuffer8 = IDirect3DIndexBuffer;
// Declared early because IDirect3D8::CreateDevice returns a pointer to it.
class IDirect3DDevice8;

// Direct3DCreate8 accepts exactly this value.
inline constexpr UINT D3D8_SDK_VERSION = 120;

// Not an alias, because the structure of Direct3D 9 has an additional field for the device name.
struct D3DADAPTER_IDENTIFIER8 {
    char Driver[512];
    char Description[512];
    u64 DriverVersion;
    DWORD VendorId, DeviceId, SubSysId, Revision;
    u8 DeviceIdentifier[16];
    DWORD WHQLLevel;
};

// Not an alias either: Direct3D 9 adds a multisample quality and names the interval differently.
// Code shared by both versions therefore gets the interval as a separate argument.
struct D3DPRESENT_PARAMETERS8 {
    UINT BackBufferWidth, BackBufferHeight;
    D3DFORMAT BackBufferFormat;
    UINT BackBufferCount;
    D3DMULTISAMPLE_TYPE MultiSampleType;
    DWORD SwapEffect;
    HWND hDeviceWindow;
    BOOL Windowed;
    BOOL EnableAutoDepthStencil;
    D3DFORMAT AutoDepthStencilFormat;
    DWORD Flags;
    UINT FullScreen_RefreshRateInHz;
    UINT FullScreen_PresentationInterval;            // 0 in windows
};

// A vertex declaration consists of a stream, the input registers in the order of the vertex data, and an end mark. The
// registers are: 0 position, 1 blend weight, 2 blend indices, 3 normal, 4 tangent, 5 and 6 colours, 7 to 14 texture
// coordinates, 15 binormal.
inline constexpr DWORD D3DVSDT_FLOAT1 = 0, D3DVSDT_FLOAT2 = 1, D3DVSDT_FLOAT3 = 2, D3DVSDT_FLOAT4 = 3,
                       D3DVSDT_D3DCOLOR = 4, D3DVSDT_UBYTE4 = 5;
// The high bits tell the kinds of token apart: 0x20000000 for a stream, 0x40000000 for a register.
// Only stream 0 is accepted when a shader is created.
constexpr DWORD D3DVSD_STREAM(DWORD stream) { return 0x20000000 + stream; }
// Two floats for register 7, for example, give 0x40010007. Neither argument is masked, so a type
// above 15 gives a token that CreateVertexShader refuses.
constexpr DWORD D3DVSD_REG(DWORD number, DWORD type) { return 0x40000000 + (type << 16) + number; }
// Every declaration needs this mark, since nothing else tells the reader where the array ends.
constexpr DWORD D3DVSD_END() { return 0xFFFFFFFF; }

// The entry point for choosing an adapter and creating a device. Only adapter 0 has display modes.
class IDirect3D8 : public IDirect3DObject {
public:
    virtual UINT GetAdapterCount() = 0;
    virtual HRESULT GetAdapterIdentifier(UINT adapter, DWORD flags, D3DADAPTER_IDENTIFIER8* identifier) = 0;
    virtual UINT GetAdapterModeCount(UINT adapter) = 0;
    virtual HRESULT EnumAdapterModes(UINT adapter, UINT index, D3DDISPLAYMODE* mode) = 0;
    virtual HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) = 0;
    virtual HRESULT GetDeviceCaps(UINT adapter, D3DDEVTYPE type, D3DCAPS8* caps) = 0;
    virtual HRESULT CheckDeviceFormat(UINT adapter, D3DDEVTYPE type, D3DFORMAT adapterFormat, DWORD usage,
                                      D3DRESOURCETYPE resource, D3DFORMAT format) = 0;
    virtual HRESULT CheckDepthStencilMatch(UINT adapter, D3DDEVTYPE type, D3DFORMAT adapterFormat,
                                           D3DFORMAT targetFormat, D3DFORMAT depthFormat) = 0;
    virtual HRESULT CheckDeviceMultiSampleType(UINT adapter, D3DDEVTYPE type, D3DFORMAT format, BOOL windowed,
                                               D3DMULTISAMPLE_TYPE sampleCount) = 0;
    // The focus window and the parameters are used; the behaviour flags are ignored.
    virtual HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD behaviour,
                                 D3DPRESENT_PARAMETERS8* parameters, IDirect3DDevice8** device) = 0;

protected:
    // Protected and not virtual, so the object can't be deleted through the interface; its
    // lifetime is managed by counting references.
    ~IDirect3D8() = default;
};

// Returns null if the version isn't D3D8_SDK_VERSION or the adapter isn't usable, so the result
// has to be checked.
IDirect3D8* Direct3DCreate8(UINT version);

// Draws, holds the current state and creates resources and shaders. State set here stays in effect
// for the draws that follow.
class IDirect3DDevice8 : public IDirect3DObject {
public:
    virtual HRESULT TestCooperativeLevel() = 0;
    // Shaders created before keep their numbers, but none counts as current afterwards.
    virtual HRESULT Reset(D3DPRESENT_PARAMETERS8* parameters) = 0;
    virtual HRESULT Present(const RECT* source, const RECT* target, HWND window, const void* dirtyRegion) = 0;
    virtual HRESULT GetDisplayMode(D3DDISPLAYMODE* mode) = 0;
    virtual HRESULT GetBackBuffer(UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface8** surface) = 0;
    // The flags are ignored, and a null ramp changes nothing.
    virtual void SetGammaRamp(DWORD flags, const D3DGAMMARAMP* ramp) = 0;
    virtual void GetGammaRamp(D3DGAMMARAMP* ramp) = 0;
    virtual HRESULT ResourceManagerDiscardBytes(DWORD bytes) = 0;

    virtual HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                  IDirect3DTexture8** texture) = 0;
    virtual HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DCubeTexture8** texture) = 0;
    // Usage and format have no effect. The layout of the vertices comes from SetVertexShader.
    virtual HRESULT CreateVertexBuffer(UINT bytes, DWORD usage, DWORD fvf, D3DPOOL pool,
                                       IDirect3DVertexBuffer8** buffer) = 0;
    // Only D3DFMT_INDEX16 is accepted.
    virtual HRESULT CreateIndexBuffer(UINT bytes, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DIndexBuffer8** buffer) = 0;
    // The lockable flag is ignored.
    virtual HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE sampleCount,
                                       BOOL lockable, IDirect3DSurface8** surface) = 0;
    virtual HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format,
                                              D3DMULTISAMPLE_TYPE sampleCount, IDirect3DSurface8** surface) = 0;
    // The surface lies in memory, so it can be the target of CopyRects to read back what was
    // drawn.
    virtual HRESULT CreateImageSurface(UINT width, UINT height, D3DFORMAT format, IDirect3DSurface8** surface) = 0;

    // Copies a whole surface to a texture's surface or to one in memory, which must have the same width and height.
    virtual HRESULT CopyRects(IDirect3DSurface8* source, const RECT* rects, UINT count, IDirect3DSurface8* target,
                              const POINT* points) = 0;
    virtual HRESULT UpdateTexture(IDirect3DBaseTexture8* systemSource, IDirect3DBaseTexture8* target) = 0;

    // If the target is null, the current one stays.
    virtual HRESULT SetRenderTarget(IDirect3DSurface8* targetOrNull, IDirect3DSurface8* depthOrNull) = 0;
    // Adds a reference to the surface, which the caller has to release. Fails if there is no
    // target.
    virtual HRESULT GetRenderTarget(IDirect3DSurface8** surface) = 0;
    virtual HRESULT GetDepthStencilSurface(IDirect3DSurface8** surface) = 0;
    virtual HRESULT BeginScene() = 0;
    virtual HRESULT EndScene() = 0;
    virtual HRESULT Clear(DWORD count, const void* rects, DWORD flags, D3DCOLOR color, f32 z, DWORD stencil) = 0;
    virtual HRESULT SetViewport(const D3DVIEWPORT8* viewport) = 0;
    virtual HRESULT SetMaterial(const D3DMATERIAL8* material) = 0;
    virtual HRESULT SetClipPlane(DWORD index, const f32* plane) = 0;
    virtual HRESULT SetTransform(DWORD state, const D3DMATRIX* matrix) = 0;
    virtual HRESULT SetLight(DWORD index, const D3DLIGHT8* light) = 0;               // up to 32
    virtual HRESULT LightEnable(DWORD index, BOOL isEnabled) = 0;
    // D3DRS_ZBIAS is converted to the depth bias of Direct3D 9; other states are passed on
    // unchanged.
    virtual HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) = 0;
    // Also takes the addressing, filter, mipmap bias and anisotropy states, which are sampler
    // states in Direct3D 9.
    virtual HRESULT SetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD value) = 0;
    // Fails for a null pointer, a stage above 7 or a state above 31.
    virtual HRESULT GetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD* value) = 0;
    virtual HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture8* textureOrNull) = 0;
    virtual HRESULT ValidateDevice(DWORD* passes) = 0;

    // Shaders are identified by numbers. SetVertexShader accepts both vertex shaders, whose numbers are odd, and vertex
    // formats, whose values are even.
    virtual HRESULT CreateVertexShader(const DWORD* declaration, const DWORD* code, DWORD* shader, DWORD usage) = 0;
    // 0 clears both shader and layout. An unknown number or an unsupported format fails and leaves
    // the current ones in place.
    virtual HRESULT SetVertexShader(DWORD shaderOrFormat) = 0;
    // Deleting the current shader has the same effect as setting 0 as well. A number can't be
    // deleted twice.
    virtual HRESULT DeleteVertexShader(DWORD shader) = 0;
    // Each register holds four floats, and the whole range has to fit: first 95 allows a count of
    // 1.
    virtual HRESULT SetVertexShaderConstant(DWORD first, const void* data, DWORD count) = 0;     // 96 registers
    virtual HRESULT CreatePixelShader(const DWORD* code, DWORD* shader) = 0;
    // The number must come from CreatePixelShader; that of a vertex shader fails.
    virtual HRESULT SetPixelShader(DWORD shaderOrZero) = 0;
    virtual HRESULT DeletePixelShader(DWORD shader) = 0;
    // A range that goes past the last register is refused as a whole, not cut short.
    virtual HRESULT SetPixelShaderConstant(DWORD first, const void* data, DWORD count) = 0;      // 8 registers

    // Any stream other than 0 fails.
    virtual HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer8* bufferOrNull, UINT stride) = 0;
    // The base vertex applies to each DrawIndexedPrimitive until the next call of SetIndices, so
    // changing only the base vertex means passing the buffer again.
    virtual HRESULT SetIndices(IDirect3DIndexBuffer8* bufferOrNull, UINT baseVertex) = 0;
    virtual HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitiveCount) = 0;
    // Unlike in Direct3D 9, there is no argument for the base vertex; it comes from SetIndices.
    virtual HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, UINT minIndex, UINT vertices, UINT firstIndex,
                                         UINT primitiveCount) = 0;
    virtual HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitiveCount, const void* data, UINT stride) = 0;

protected:
    ~IDirect3DDevice8() = default;
};
