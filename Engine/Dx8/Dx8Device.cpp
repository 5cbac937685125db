#include "Engine/Dx8/Dx8Device.h"
#include "Engine/Dx8/Dx8Shader.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

D3DPRESENT_PARAMETERS8 Convert(const D3DPRESENT_PARAMETERS& in) {
    return {in.BackBufferWidth, in.BackBufferHeight, in.BackBufferFormat, in.BackBufferCount, in.MultiSampleType,
            in.SwapEffect, in.hDeviceWindow, in.Windowed, in.EnableAutoDepthStencil, in.AutoDepthStencilFormat,
            in.Flags, in.FullScreen_RefreshRateInHz,
            in.Windowed ? D3DPRESENT_INTERVAL_DEFAULT : in.PresentationInterval};
}

// 0 for none
DWORD StageStateOf(D3DSAMPLERSTATETYPE state) {
    switch (state) {
        case D3DSAMP_ADDRESSU:      return D3DTSS_ADDRESSU;
        case D3DSAMP_ADDRESSV:      return D3DTSS_ADDRESSV;
        case D3DSAMP_MAGFILTER:     return D3DTSS_MAGFILTER;
        case D3DSAMP_MINFILTER:     return D3DTSS_MINFILTER;
        case D3DSAMP_MIPFILTER:     return D3DTSS_MIPFILTER;
        case D3DSAMP_MIPMAPLODBIAS: return D3DTSS_MIPMAPLODBIAS;
        case D3DSAMP_MAXANISOTROPY: return D3DTSS_MAXANISOTROPY;
        default:                    return 0;
    }
}

template <typename Object, typename Interface>
HRESULT HandOut(Object* object, Interface** out) {
    *out = object;
    return object ? D3D_OK : D3DERR_INVALIDCALL;
}

class Dx8Device final : public Dx8Object<IDirect3DDevice9> {
public:
    explicit Dx8Device(DxRef<IDirect3DDevice8> device) : m_device(std::move(device)) {}
    IDirect3DDevice8& Get() const { return *m_device.Get(); }

    HRESULT TestCooperativeLevel() override { return m_device->TestCooperativeLevel(); }
    HRESULT Reset(D3DPRESENT_PARAMETERS* parameters) override {
        m_bound = {};
        D3DPRESENT_PARAMETERS8 converted = Convert(*parameters);
        return m_device->Reset(&converted);
    }
    HRESULT Present(const RECT* source, const RECT* target, HWND window, const void* dirtyRegion) override {
        return m_device->Present(source, target, window, dirtyRegion);
    }
    HRESULT GetDisplayMode(UINT, D3DDISPLAYMODE* out) override { return m_device->GetDisplayMode(out); }
    HRESULT GetBackBuffer(UINT, UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface9** out) override {
        return m_device->GetBackBuffer(index, type, out);
    }
    HRESULT SetDialogBoxMode(BOOL) override { return D3D_OK; }
    void SetGammaRamp(UINT, DWORD flags, const D3DGAMMARAMP* ramp) override { m_device->SetGammaRamp(flags, ramp); }
    void GetGammaRamp(UINT, D3DGAMMARAMP* out) override { m_device->GetGammaRamp(out); }
    HRESULT EvictManagedResources() override { return m_device->ResourceManagerDiscardBytes(0); }

    HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                          IDirect3DTexture9** out, void**) override {
        return m_device->CreateTexture(width, height, levels, usage, format, pool, out);
    }
    HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DCubeTexture9** out, void**) override {
        return m_device->CreateCubeTexture(edge, levels, usage, format, pool, out);
    }
    HRESULT CreateVertexBuffer(UINT bytes, DWORD usage, DWORD fvf, D3DPOOL pool, IDirect3DVertexBuffer9** out,
                               void**) override {
        return m_device->CreateVertexBuffer(bytes, usage, fvf, pool, out);
    }
    HRESULT CreateIndexBuffer(UINT bytes, DWORD usage, D3DFORMAT format, D3DPOOL pool, IDirect3DIndexBuffer9** out,
                              void**) override {
        return m_device->CreateIndexBuffer(bytes, usage, format, pool, out);
    }
    HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE samples, DWORD,
                               BOOL lockable, IDirect3DSurface9** out, void**) override {
        return m_device->CreateRenderTarget(width, height, format, samples, lockable, out);
    }
    HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE samples, DWORD,
                                      BOOL, IDirect3DSurface9** out, void**) override {
        return m_device->CreateDepthStencilSurface(width, height, format, samples, out);
    }
    HRESULT CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL, IDirect3DSurface9** out,
                                        void**) override {
        return m_device->CreateImageSurface(width, height, format, out);
    }

    HRESULT StretchRect(IDirect3DSurface9* source, const RECT*, IDirect3DSurface9* target, const RECT*,
                        D3DTEXTUREFILTERTYPE) override {
        return m_device->CopyRects(source, nullptr, 0, target, nullptr);
    }
    HRESULT GetRenderTargetData(IDirect3DSurface9* source, IDirect3DSurface9* systemTarget) override {
        return m_device->CopyRects(source, nullptr, 0, systemTarget, nullptr);
    }
    HRESULT UpdateTexture(IDirect3DBaseTexture9* systemSource, IDirect3DBaseTexture9* target) override {
        return m_device->UpdateTexture(systemSource, target);
    }

    // A new target has no depth surface until it is given one.
    HRESULT SetRenderTarget(DWORD, IDirect3DSurface9* target) override {
        return m_device->SetRenderTarget(target, nullptr);
    }
    HRESULT SetDepthStencilSurface(IDirect3DSurface9* depth) override {
        return m_device->SetRenderTarget(nullptr, depth);
    }
    HRESULT GetDepthStencilSurface(IDirect3DSurface9** out) override { return m_device->GetDepthStencilSurface(out); }
    HRESULT BeginScene() override { return m_device->BeginScene(); }
    HRESULT EndScene() override { return m_device->EndScene(); }
    HRESULT Clear(DWORD count, const void* rects, DWORD flags, D3DCOLOR colour, f32 z, DWORD stencil) override {
        return m_device->Clear(count, rects, flags, colour, z, stencil);
    }
    HRESULT SetViewport(const D3DVIEWPORT9* viewport) override { return m_device->SetViewport(viewport); }
    HRESULT SetMaterial(const D3DMATERIAL9* material) override { return m_device->SetMaterial(material); }
    HRESULT SetClipPlane(DWORD index, const f32* plane) override { return m_device->SetClipPlane(index, plane); }
    HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override {
        constexpr f32 depthSteps = 65535;         // it counts them towards the eye
        if (state == D3DRS_DEPTHBIAS)
            return m_device->SetRenderState(D3DRS_ZBIAS, DWORD(std::lround(-std::bit_cast<f32>(value) * depthSteps)));
        return m_device->SetRenderState(state, value);
    }
    HRESULT SetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD value) override {
        return m_device->SetTextureStageState(stage, state, value);
    }
    HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) override {
        const DWORD stageState = StageStateOf(state);
        return stageState ? m_device->SetTextureStageState(sampler, stageState, value) : D3DERR_INVALIDCALL;
    }
    HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture9* texture) override {
        return m_device->SetTexture(stage, texture);
    }

    HRESULT SetFVF(DWORD fvf) override {
        m_bound.isStale |= fvf != m_bound.fvf || m_bound.declaration;
        m_bound.fvf = fvf;
        m_bound.declaration.Reset();
        return D3D_OK;
    }
    HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) override {
        m_bound.declaration = Dx8Share(static_cast<Dx8Declaration*>(declaration));
        m_bound.isStale = true;
        return D3D_OK;
    }
    HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements, IDirect3DVertexDeclaration9** out) override {
        return HandOut(new Dx8Declaration(elements), out);
    }
    HRESULT CreateVertexShader(const DWORD* code, IDirect3DVertexShader9** out) override {
        return HandOut(Dx8VertexShader::Create(Get(), code), out);
    }
    HRESULT CreatePixelShader(const DWORD* code, IDirect3DPixelShader9** out) override {
        return HandOut(Dx8PixelShader::Create(Get(), code), out);
    }
    HRESULT SetVertexShader(IDirect3DVertexShader9* shader) override {
        m_bound.vertexShader = Dx8Share(static_cast<Dx8VertexShader*>(shader));
        m_bound.isStale = true;
        return D3D_OK;
    }
    HRESULT SetPixelShader(IDirect3DPixelShader9* shader) override {
        m_bound.pixelShader = Dx8Share(static_cast<Dx8PixelShader*>(shader));
        return m_device->SetPixelShader(shader ? m_bound.pixelShader->Handle() : 0);
    }
    // No shader that the device has taken names a register beyond its own.
    HRESULT SetVertexShaderConstantF(UINT first, const f32* data, UINT count) override {
        return first < DX8_VERTEX_CONSTANTS
            ? m_device->SetVertexShaderConstant(first, data, std::min(count, DX8_VERTEX_CONSTANTS - first)) : D3D_OK;
    }
    HRESULT SetPixelShaderConstantF(UINT first, const f32* data, UINT count) override {
        return first < DX8_PIXEL_CONSTANTS
            ? m_device->SetPixelShaderConstant(first, data, std::min(count, DX8_PIXEL_CONSTANTS - first)) : D3D_OK;
    }

    HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset, UINT stride) override {
        return offset ? D3DERR_INVALIDCALL : m_device->SetStreamSource(stream, buffer, stride);
    }
    HRESULT SetIndices(IDirect3DIndexBuffer9* buffer) override {
        m_bound.indices = buffer;
        return m_device->SetIndices(buffer, m_bound.baseVertex);
    }
    HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitives) override {
        return BindVertexShader() ? m_device->DrawPrimitive(type, firstVertex, primitives) : D3DERR_INVALIDCALL;
    }
    HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, s32 baseVertex, UINT minIndex, UINT vertices, UINT firstIndex,
                                 UINT primitives) override {
        if (baseVertex < 0 || !BindVertexShader())
            return D3DERR_INVALIDCALL;
        if (std::exchange(m_bound.baseVertex, UINT(baseVertex)) != UINT(baseVertex))
            m_device->SetIndices(m_bound.indices, m_bound.baseVertex);
        return m_device->DrawIndexedPrimitive(type, minIndex, vertices, firstIndex, primitives);
    }
    HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitives, const void* data, UINT stride) override {
        return BindVertexShader() ? m_device->DrawPrimitiveUP(type, primitives, data, stride) : D3DERR_INVALIDCALL;
    }

private:
    // Layout and shader are one thing to the device; only a draw tells that both are set.
    bool BindVertexShader() {
        if (m_bound.isStale) {
            const DWORD handle = !m_bound.vertexShader ? m_bound.fvf
                                 : m_bound.declaration ? m_bound.vertexShader->HandleFor(m_bound.declaration->elements)
                                                       : 0;
            m_bound.isStale = !handle || FAILED(m_device->SetVertexShader(handle));
        }
        return !m_bound.isStale;
    }

    DxRef<IDirect3DDevice8> m_device;
    struct {
        DWORD fvf = 0;
        DxRef<Dx8Declaration>  declaration;
        DxRef<Dx8VertexShader> vertexShader;
        bool isStale = true;                      // the device hasn't heard of these three
        DxRef<Dx8PixelShader>  pixelShader;
        IDirect3DIndexBuffer9* indices = nullptr; // the device keeps it alive
        UINT baseVertex = 0;
    } m_bound;
};

class Dx8Direct3D final : public Dx8Object<IDirect3D9> {
public:
    explicit Dx8Direct3D(IDirect3D8* direct3d) : m_direct3d(direct3d) {}

    UINT GetAdapterCount() override { return m_direct3d->GetAdapterCount(); }
    HRESULT GetAdapterIdentifier(UINT adapter, DWORD flags, D3DADAPTER_IDENTIFIER9* out) override {
        D3DADAPTER_IDENTIFIER8 in = {};
        const HRESULT result = m_direct3d->GetAdapterIdentifier(adapter, flags | D3DENUM_NO_WHQL_LEVEL, &in);
        *out = {{}, {}, {}, in.DriverVersion, in.VendorId, in.DeviceId, in.SubSysId, in.Revision, {}, in.WHQLLevel};
        std::ranges::copy(in.Driver, out->Driver);
        std::ranges::copy(in.Description, out->Description);
        std::ranges::copy(in.DeviceIdentifier, out->DeviceIdentifier);
        return result;
    }
    UINT GetAdapterModeCount(UINT adapter, D3DFORMAT) override { return m_direct3d->GetAdapterModeCount(adapter); }
    HRESULT EnumAdapterModes(UINT adapter, D3DFORMAT, UINT mode, D3DDISPLAYMODE* out) override {
        return m_direct3d->EnumAdapterModes(adapter, mode, out);
    }
    HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* out) override {
        return m_direct3d->GetAdapterDisplayMode(adapter, out);
    }
    HRESULT GetDeviceCaps(UINT adapter, D3DDEVTYPE type, D3DCAPS9* out) override {
        return m_direct3d->GetDeviceCaps(adapter, type, out);
    }
    HRESULT CheckDeviceFormat(UINT adapter, D3DDEVTYPE type, D3DFORMAT adapterFormat, DWORD usage,
                              D3DRESOURCETYPE resource, D3DFORMAT format) override {
        return m_direct3d->CheckDeviceFormat(adapter, type, adapterFormat, usage, resource, format);
    }
    HRESULT CheckDepthStencilMatch(UINT adapter, D3DDEVTYPE type, D3DFORMAT adapterFormat, D3DFORMAT targetFormat,
                                   D3DFORMAT depthFormat) override {
        return m_direct3d->CheckDepthStencilMatch(adapter, type, adapterFormat, targetFormat, depthFormat);
    }
    HRESULT CheckDeviceMultiSampleType(UINT adapter, D3DDEVTYPE type, D3DFORMAT format, BOOL windowed,
                                       D3DMULTISAMPLE_TYPE samples, DWORD*) override {
        return samples == D3DMULTISAMPLE_NONMASKABLE
            ? D3DERR_NOTAVAILABLE : m_direct3d->CheckDeviceMultiSampleType(adapter, type, format, windowed, samples);
    }
    HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD behaviour,
                         D3DPRESENT_PARAMETERS* parameters, IDirect3DDevice9** out) override {
        D3DPRESENT_PARAMETERS8 converted = Convert(*parameters);
        DxRef<IDirect3DDevice8> device;
        const HRESULT result =
            m_direct3d->CreateDevice(adapter, type, focusWindow, behaviour, &converted, device.Out());
        return FAILED(result) ? result : HandOut(new Dx8Device(std::move(device)), out);
    }

private:
    DxRef<IDirect3D8> m_direct3d;
};

}  // namespace

IDirect3D9* Dx8Create() {
    IDirect3D8* direct3d = Direct3DCreate8(D3D8_SDK_VERSION);
    return direct3d ? new Dx8Direct3D(direct3d) : nullptr;
}

IDirect3DDevice8& Dx8GetDevice(IDirect3DDevice9& device) {
    return static_cast<Dx8Device&>(device).Get();
}
