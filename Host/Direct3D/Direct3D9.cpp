#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/Adapter.h"
#include "Host/Direct3D/Core.h"
#include "Host/Direct3D/HostD3d.h"

#include <cstring>
#include <mutex>

// Failures that a test has asked for. They are looked up only while there are any.
struct AskedFailure { std::string method; HRESULT result; u32 times; };
static std::atomic<bool> s_failing;
static std::vector<AskedFailure> s_failures;
static std::mutex s_failuresLock;

void HostD3dFail(const char* method, HRESULT result, u32 times) {
    std::lock_guard guard(s_failuresLock);
    s_failures.push_back({method, result, times});
    s_failing = true;
}

// The result that the method is to return without acting; 0: none
static HRESULT Asked(const char* method) {
    if (!s_failing) [[likely]]
        return D3D_OK;
    std::lock_guard guard(s_failuresLock);
    for (size_t i = 0; i < s_failures.size(); ++i) {
        if (s_failures[i].method != method)
            continue;
        HRESULT result = s_failures[i].result;
        if (!s_failures[i].times || !--s_failures[i].times)
            s_failures.erase(s_failures.begin() + ptrdiff_t(i));
        s_failing = !s_failures.empty();
        return result;
    }
    return D3D_OK;
}

#define RETURN_ASKED() \
    if (HRESULT asked = Asked(__func__)) \
        return asked

namespace {

bool OffersFormat(DWORD usage, D3DRESOURCETYPE type, D3DFORMAT format) {
    if (usage & D3DUSAGE_DEPTHSTENCIL)
        return format == D3DFMT_D24S8 || format == D3DFMT_D16;
    const FormatInfo* info = FormatFind(format);
    if (!info || (info->blocks && !AdapterGet().compressedTextures))
        return false;
    return usage & D3DUSAGE_RENDERTARGET || type == D3DRTYPE_SURFACE ? info->target : info->texture;
}

// The number of samples of a surface for what the caller asks; false when it isn't offered
bool OffersSamples(D3DMULTISAMPLE_TYPE type) {
    return type == D3DMULTISAMPLE_NONE || (type < std::size(AdapterGet().samples) && AdapterGet().samples[type] == type);
}

class Device9 final : public IDirect3DDevice9 {
public:
    explicit Device9(Core& core) : m_core(core) {}

    u32 AddRef() override { return ++m_references; }
    u32 Release() override {
        u32 left = --m_references;
        if (!left) {
            m_core.Close();
            delete this;
        }
        return left;
    }

    // A device is never lost by itself, only when a test wants it.
    HRESULT TestCooperativeLevel() override {
        RETURN_ASKED();
        return D3D_OK;
    }

    static HRESULT Open(Core& core, D3DPRESENT_PARAMETERS* parameters, HWND focusWindow) {
        if (!parameters)
            return D3DERR_INVALIDCALL;
        const D3DPRESENT_PARAMETERS& p = *parameters;
        HWND window = p.hDeviceWindow ? p.hDeviceWindow : focusWindow;
        bool format = p.BackBufferFormat == D3DFMT_X8R8G8B8 || p.BackBufferFormat == D3DFMT_A8R8G8B8 ||
                      p.BackBufferFormat == D3DFMT_R5G6B5 || p.BackBufferFormat == D3DFMT_UNKNOWN;
        bool depth = !p.EnableAutoDepthStencil || OffersFormat(D3DUSAGE_DEPTHSTENCIL, D3DRTYPE_SURFACE, p.AutoDepthStencilFormat);
        if (!window || !p.BackBufferWidth || !p.BackBufferHeight || !format || !depth)
            return D3DERR_INVALIDCALL;
        if (!OffersSamples(p.MultiSampleType))
            return D3DERR_NOTAVAILABLE;
        return core.Open({p.BackBufferWidth, p.BackBufferHeight,
                          p.BackBufferFormat ? p.BackBufferFormat : D3DFMT_X8R8G8B8, p.MultiSampleType, window,
                          p.Windowed != 0, p.EnableAutoDepthStencil ? p.AutoDepthStencilFormat : D3DFMT_UNKNOWN,
                          p.PresentationInterval});
    }

    HRESULT Reset(D3DPRESENT_PARAMETERS* parameters) override {
        RETURN_ASKED();
        return Open(m_core, parameters, m_core.Setup().window);
    }

    HRESULT Present(const RECT*, const RECT*, HWND, const void*) override {
        RETURN_ASKED();
        m_core.Present();
        return D3D_OK;
    }

    HRESULT GetDisplayMode(UINT swapChain, D3DDISPLAYMODE* out) override {
        if (swapChain || !out)
            return D3DERR_INVALIDCALL;
        const PresentSetup& setup = m_core.Setup();
        *out = AdapterGet().desktop;
        if (!setup.windowed) {
            out->Width = setup.width;
            out->Height = setup.height;
        }
        out->Format = setup.format == D3DFMT_R5G6B5 ? D3DFMT_R5G6B5 : D3DFMT_X8R8G8B8;
        return D3D_OK;
    }

    HRESULT GetBackBuffer(UINT swapChain, UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface9** out) override {
        if (swapChain || index || type || !out || !m_core.BackBuffer())
            return D3DERR_INVALIDCALL;
        *out = m_core.BackBuffer();
        (*out)->AddRef();
        return D3D_OK;
    }

    HRESULT SetDialogBoxMode(BOOL) override { return D3D_OK; }

    void SetGammaRamp(UINT swapChain, DWORD, const D3DGAMMARAMP* ramp) override {
        if (!swapChain && ramp)
            m_core.SetGamma(*ramp);
    }

    void GetGammaRamp(UINT swapChain, D3DGAMMARAMP* out) override {
        if (!swapChain && out)
            *out = m_core.Gamma();
    }

    HRESULT EvictManagedResources() override { return D3D_OK; }

    template <typename Kind, typename Face>
    HRESULT MakeTexture(Texture::Shape shape, D3DFORMAT format, Face** out) {
        DWORD known = D3DUSAGE_RENDERTARGET | D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY;
        u32 full = 1;
        while (std::max(shape.width, shape.height) >> full)
            ++full;
        shape.levels = shape.levels ? shape.levels : full;
        shape.format = FormatFind(format);
        if (!out || !shape.width || !shape.height || std::max(shape.width, shape.height) > 16384 || shape.levels > full ||
            shape.usage & ~known || shape.pool > D3DPOOL_SYSTEMMEM || !OffersFormat(shape.usage, D3DRTYPE_TEXTURE, format) ||
            (shape.usage & D3DUSAGE_RENDERTARGET && shape.pool != D3DPOOL_DEFAULT))
            return D3DERR_INVALIDCALL;
        *out = new Kind(m_core, shape);
        return D3D_OK;
    }

    HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                          IDirect3DTexture9** out, void**) override {
        RETURN_ASKED();
        return MakeTexture<FlatTexture>({false, width, height, levels, usage, pool, nullptr}, format, out);
    }

    HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DCubeTexture9** out, void**) override {
        RETURN_ASKED();
        return MakeTexture<CubeTexture>({true, edge, edge, levels, usage, pool, nullptr}, format, out);
    }

    template <typename Kind, typename Face>
    HRESULT MakeBuffer(UINT bytes, D3DPOOL pool, Face** out) {
        if (!out || !bytes || pool > D3DPOOL_SYSTEMMEM)
            return D3DERR_INVALIDCALL;
        Kind* made = new Kind(m_core, bytes);
        if (!made->buffer.Make()) {
            made->Release();
            return E_OUTOFMEMORY;
        }
        *out = made;
        return D3D_OK;
    }

    HRESULT CreateVertexBuffer(UINT bytes, DWORD, DWORD, D3DPOOL pool, IDirect3DVertexBuffer9** out, void**) override {
        RETURN_ASKED();
        return MakeBuffer<VertexBuffer>(bytes, pool, out);
    }

    HRESULT CreateIndexBuffer(UINT bytes, DWORD, D3DFORMAT format, D3DPOOL pool, IDirect3DIndexBuffer9** out,
                              void**) override {
        RETURN_ASKED();
        return format == D3DFMT_INDEX16 ? MakeBuffer<IndexBuffer>(bytes, pool, out) : D3DERR_INVALIDCALL;
    }

    HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE samples, DWORD quality,
                               BOOL, IDirect3DSurface9** out, void**) override {
        RETURN_ASKED();
        bool known = OffersFormat(D3DUSAGE_RENDERTARGET, D3DRTYPE_SURFACE, format) || format == m_core.Setup().format;
        return known ? MakeSurface(width, height, format, samples, D3DUSAGE_RENDERTARGET, out) : D3DERR_INVALIDCALL;
    }

    HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE samples, DWORD quality,
                                      BOOL, IDirect3DSurface9** out, void**) override {
        RETURN_ASKED();
        return OffersFormat(D3DUSAGE_DEPTHSTENCIL, D3DRTYPE_SURFACE, format)
            ? MakeSurface(width, height, format, samples, D3DUSAGE_DEPTHSTENCIL, out) : D3DERR_INVALIDCALL;
    }

    HRESULT MakeSurface(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE samples, DWORD usage,
                        IDirect3DSurface9** out) {
        if (!out || !width || !height || std::max(width, height) > 16384)
            return D3DERR_INVALIDCALL;
        if (!OffersSamples(samples))
            return D3DERR_NOTAVAILABLE;
        *out = m_core.MakeSurface(format, width, height, samples, usage);
        return *out ? D3D_OK : D3DERR_OUTOFVIDEOMEMORY;
    }

    HRESULT CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool, IDirect3DSurface9** out,
                                        void**) override {
        RETURN_ASKED();
        if (!out || !width || !height || std::max(width, height) > 16384 || pool != D3DPOOL_SYSTEMMEM || !FormatFind(format))
            return D3DERR_INVALIDCALL;
        Surface* surface = new Surface(m_core, {format, D3DRTYPE_SURFACE, 0, pool, D3DMULTISAMPLE_NONE, 0, width, height});
        surface->Make();
        *out = surface;
        return D3D_OK;
    }

    HRESULT StretchRect(IDirect3DSurface9* source, const RECT* sourceRect, IDirect3DSurface9* target, const RECT* targetRect,
                        D3DTEXTUREFILTERTYPE) override {
        RETURN_ASKED();
        if (!source || !target || sourceRect || targetRect)
            return D3DERR_INVALIDCALL;
        return m_core.Copy(*static_cast<Surface*>(source), *static_cast<Surface*>(target));
    }

    HRESULT GetRenderTargetData(IDirect3DSurface9* source, IDirect3DSurface9* systemTarget) override {
        RETURN_ASKED();
        if (!source || !systemTarget)
            return D3DERR_INVALIDCALL;
        return m_core.Read(*static_cast<Surface*>(source), *static_cast<Surface*>(systemTarget));
    }

    HRESULT UpdateTexture(IDirect3DBaseTexture9* systemSource, IDirect3DBaseTexture9* target) override {
        RETURN_ASKED();
        Texture* from = TextureOf(systemSource);
        Texture* to = TextureOf(target);
        if (!from || !to)
            return D3DERR_INVALIDCALL;
        const Texture::Shape& a = from->GetShape();
        const Texture::Shape& b = to->GetShape();
        if (a.pool != D3DPOOL_SYSTEMMEM || b.pool != D3DPOOL_DEFAULT || a.format != b.format || a.cubic != b.cubic ||
            a.width != b.width || a.height != b.height || a.levels != b.levels)
            return D3DERR_INVALIDCALL;
        to->TakeFrom(*from);
        return D3D_OK;
    }

    HRESULT SetRenderTarget(DWORD index, IDirect3DSurface9* target) override {
        RETURN_ASKED();
        Surface* surface = static_cast<Surface*>(target);
        if (index || !surface || !(surface->Desc().Usage & D3DUSAGE_RENDERTARGET))
            return D3DERR_INVALIDCALL;
        m_core.SetTarget(*surface);
        return D3D_OK;
    }

    HRESULT SetDepthStencilSurface(IDirect3DSurface9* depth) override {
        Surface* surface = static_cast<Surface*>(depth);
        if (surface && !surface->IsDepth())
            return D3DERR_INVALIDCALL;
        m_core.SetDepth(surface);
        return D3D_OK;
    }

    HRESULT GetDepthStencilSurface(IDirect3DSurface9** out) override {
        if (!out)
            return D3DERR_INVALIDCALL;
        *out = m_core.Depth();
        if (!*out)
            return D3DERR_NOTFOUND;
        (*out)->AddRef();
        return D3D_OK;
    }

    HRESULT BeginScene() override {
        RETURN_ASKED();
        return D3D_OK;
    }
    HRESULT EndScene() override { return D3D_OK; }

    HRESULT Clear(DWORD count, const void*, DWORD flags, D3DCOLOR colour, f32 z, DWORD stencil) override {
        if (count || !flags || flags & ~(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL))
            return D3DERR_INVALIDCALL;
        m_core.Clear(flags, colour, z, stencil);
        return D3D_OK;
    }

    HRESULT SetViewport(const D3DVIEWPORT9* viewport) override {
        if (!viewport || std::max({viewport->X, viewport->Y, viewport->Width, viewport->Height}) > 1u << 20)
            return D3DERR_INVALIDCALL;
        m_core.SetViewport(*viewport);
        return D3D_OK;
    }

    // Lighting and clip planes are the vertex shaders' work here; what is set has no effect.
    HRESULT SetMaterial(const D3DMATERIAL9* material) override { return material ? D3D_OK : D3DERR_INVALIDCALL; }
    HRESULT SetClipPlane(DWORD index, const f32* plane) override {
        return plane && index < 6 ? D3D_OK : D3DERR_INVALIDCALL;
    }

    HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override { return m_core.SetRenderState(state, value); }
    HRESULT SetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD value) override {
        return m_core.SetStageState(stage, state, value);
    }
    HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) override {
        return m_core.SetSamplerState(sampler, state, value);
    }
    HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture9* texture) override { return m_core.SetTexture(stage, texture); }

    HRESULT SetFVF(DWORD fvf) override {
        if (!fvf || fvf != m_fvf) {
            VertexLayout layout;
            if (!VertexLayoutOfFormat(fvf, layout))
                return D3DERR_INVALIDCALL;
            m_fvf = fvf;
            m_fvfLayout = m_core.LayoutNumber(layout);
        }
        m_core.SetLayout(m_fvfLayout);
        return D3D_OK;
    }

    HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) override {
        m_core.SetLayout(declaration ? static_cast<VertexDeclaration*>(declaration)->layout : 0);
        return D3D_OK;
    }

    HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements, IDirect3DVertexDeclaration9** out) override {
        RETURN_ASKED();
        if (!elements || !out)
            return D3DERR_INVALIDCALL;
        static constexpr u32 sizes[] = {4, 8, 12, 16, 4, 4};
        VertexLayout layout;
        for (; elements->Stream != D3DDECL_END.Stream; ++elements) {
            s32 location = VertexLocation(elements->Usage, elements->UsageIndex);
            if (layout.elements.size() == VertexLocations || elements->Stream || location < 0 ||
                elements->Type >= std::size(sizes) || elements->Method != D3DDECLMETHOD_DEFAULT)
                return D3DERR_INVALIDCALL;
            layout.elements.push_back({u8(location), elements->Type, elements->Offset});
            layout.size = std::max(layout.size, elements->Offset + sizes[elements->Type]);
        }
        *out = new VertexDeclaration(m_core.LayoutNumber(layout));
        return D3D_OK;
    }

    HRESULT CreateVertexShader(const DWORD* code, IDirect3DVertexShader9** out) override {
        RETURN_ASKED();
        std::shared_ptr<VertexSource> source = out ? m_core.GetPrograms().ReadVertex(code) : nullptr;
        if (!source)
            return D3DERR_INVALIDCALL;
        *out = new VertexShader(std::move(source));
        return D3D_OK;
    }

    HRESULT CreatePixelShader(const DWORD* code, IDirect3DPixelShader9** out) override {
        RETURN_ASKED();
        std::shared_ptr<PixelSource> source = out ? m_core.GetPrograms().ReadPixel(code) : nullptr;
        if (!source)
            return D3DERR_INVALIDCALL;
        *out = new PixelShader(std::move(source));
        return D3D_OK;
    }

    HRESULT SetVertexShader(IDirect3DVertexShader9* shader) override {
        m_core.SetVertexShader(static_cast<VertexShader*>(shader));
        return D3D_OK;
    }
    HRESULT SetPixelShader(IDirect3DPixelShader9* shader) override {
        m_core.SetPixelShader(static_cast<PixelShader*>(shader));
        return D3D_OK;
    }
    HRESULT SetVertexShaderConstantF(UINT first, const f32* data, UINT count) override {
        return m_core.SetVertexConstants(first, data, count);
    }
    HRESULT SetPixelShaderConstantF(UINT first, const f32* data, UINT count) override {
        return m_core.SetPixelConstants(first, data, count);
    }

    HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset, UINT stride) override {
        if (stream || offset)
            return D3DERR_INVALIDCALL;
        m_core.SetStream(static_cast<VertexBuffer*>(buffer), stride);
        return D3D_OK;
    }
    HRESULT SetIndices(IDirect3DIndexBuffer9* buffer) override {
        m_core.SetIndices(static_cast<IndexBuffer*>(buffer));
        return D3D_OK;
    }
    HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitives) override {
        RETURN_ASKED();
        return m_core.Draw(type, firstVertex, primitives);
    }
    HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, s32 baseVertex, UINT, UINT, UINT firstIndex,
                                 UINT primitives) override {
        RETURN_ASKED();
        return m_core.DrawIndexed(type, baseVertex, firstIndex, primitives);
    }
    HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitives, const void* data, UINT stride) override {
        RETURN_ASKED();
        return m_core.DrawMemory(type, primitives, data, stride);
    }

    Core& GetCore() const { return m_core; }

private:
    ~Device9() = default;

    u32   m_references = 1;
    Core& m_core;
    DWORD m_fvf = 0;
    u32   m_fvfLayout = 0;
};

class Direct3D9 final : public Counted<IDirect3D9> {
public:
    UINT GetAdapterCount() override { return 1; }

    HRESULT GetAdapterIdentifier(UINT adapter, DWORD, D3DADAPTER_IDENTIFIER9* out) override {
        RETURN_ASKED();
        if (adapter || !out)
            return D3DERR_INVALIDCALL;
        // A card that no driver rule knows a fault of.
        *out = {};
        snprintf(out->Description, sizeof out->Description, "%s", AdapterGet().name.c_str());
        out->VendorId = 0x10DE;
        out->DeviceId = 0x0092;
        out->DriverVersion = 0x000A000000000001;
        return D3D_OK;
    }

    UINT GetAdapterModeCount(UINT adapter, D3DFORMAT format) override {
        return adapter || format != D3DFMT_X8R8G8B8 ? 0 : UINT(AdapterGet().modes.size());
    }

    HRESULT EnumAdapterModes(UINT adapter, D3DFORMAT format, UINT mode, D3DDISPLAYMODE* out) override {
        if (!out || mode >= GetAdapterModeCount(adapter, format))
            return D3DERR_INVALIDCALL;
        *out = AdapterGet().modes[mode];
        return D3D_OK;
    }

    HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* out) override {
        RETURN_ASKED();
        if (adapter || !out)
            return D3DERR_INVALIDCALL;
        *out = AdapterGet().desktop;
        return D3D_OK;
    }

    HRESULT GetDeviceCaps(UINT adapter, D3DDEVTYPE type, D3DCAPS9* out) override {
        RETURN_ASKED();
        if (adapter || !out)
            return D3DERR_INVALIDCALL;
        if (type != D3DDEVTYPE_HAL)
            return D3DERR_NOTAVAILABLE;
        bool anisotropic = AdapterGet().anisotropy > 1;
        *out = {};
        out->DeviceType = type;
        out->Caps2 = D3DCAPS2_FULLSCREENGAMMA | D3DCAPS2_DYNAMICTEXTURES;
        out->DevCaps = D3DDEVCAPS_HWTRANSFORMANDLIGHT | D3DDEVCAPS_HWRASTERIZATION | D3DDEVCAPS_PUREDEVICE;
        out->TextureCaps = D3DPTEXTURECAPS_PERSPECTIVE | D3DPTEXTURECAPS_ALPHA | D3DPTEXTURECAPS_PROJECTED |
                           D3DPTEXTURECAPS_CUBEMAP | D3DPTEXTURECAPS_MIPMAP | D3DPTEXTURECAPS_MIPCUBEMAP;
        out->CubeTextureFilterCaps = D3DPTFILTERCAPS_MINFPOINT | D3DPTFILTERCAPS_MINFLINEAR | D3DPTFILTERCAPS_MIPFPOINT |
                                     D3DPTFILTERCAPS_MIPFLINEAR | D3DPTFILTERCAPS_MAGFPOINT | D3DPTFILTERCAPS_MAGFLINEAR;
        out->TextureFilterCaps = out->CubeTextureFilterCaps | (anisotropic ? D3DPTFILTERCAPS_MINFANISOTROPIC : 0);
        out->MaxAnisotropy = DWORD(AdapterGet().anisotropy);
        out->MaxTextureBlendStages = out->MaxSimultaneousTextures = 8;
        out->MaxUserClipPlanes = 6;
        out->VertexShaderVersion = 0xFFFE0200;
        out->MaxVertexShaderConst = 256;
        out->PixelShaderVersion = 0xFFFF0200;
        return D3D_OK;
    }

    HRESULT CheckDeviceFormat(UINT adapter, D3DDEVTYPE type, D3DFORMAT, DWORD usage, D3DRESOURCETYPE resource,
                              D3DFORMAT format) override {
        RETURN_ASKED();
        if (adapter)
            return D3DERR_INVALIDCALL;
        return type == D3DDEVTYPE_HAL && OffersFormat(usage, resource, format) ? D3D_OK : D3DERR_NOTAVAILABLE;
    }

    HRESULT CheckDepthStencilMatch(UINT adapter, D3DDEVTYPE type, D3DFORMAT, D3DFORMAT targetFormat,
                                   D3DFORMAT depthFormat) override {
        RETURN_ASKED();
        if (adapter)
            return D3DERR_INVALIDCALL;
        bool offered = type == D3DDEVTYPE_HAL && OffersFormat(D3DUSAGE_RENDERTARGET, D3DRTYPE_TEXTURE, targetFormat) &&
                       OffersFormat(D3DUSAGE_DEPTHSTENCIL, D3DRTYPE_SURFACE, depthFormat);
        return offered ? D3D_OK : D3DERR_NOTAVAILABLE;
    }

    HRESULT CheckDeviceMultiSampleType(UINT adapter, D3DDEVTYPE type, D3DFORMAT, BOOL, D3DMULTISAMPLE_TYPE samples,
                                       DWORD* qualityLevels) override {
        RETURN_ASKED();
        if (adapter)
            return D3DERR_INVALIDCALL;
        if (type != D3DDEVTYPE_HAL || !OffersSamples(samples))
            return D3DERR_NOTAVAILABLE;
        if (qualityLevels)
            *qualityLevels = 1;
        return D3D_OK;
    }

    HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD, D3DPRESENT_PARAMETERS* parameters,
                         IDirect3DDevice9** out) override {
        RETURN_ASKED();
        if (adapter || !out)
            return D3DERR_INVALIDCALL;
        if (type != D3DDEVTYPE_HAL)
            return D3DERR_NOTAVAILABLE;
        Core* core = new Core;
        HRESULT result = Device9::Open(*core, parameters, focusWindow);
        if (FAILED(result)) {
            core->Close();
            return result;
        }
        *out = new Device9(*core);
        return D3D_OK;
    }
};

} // namespace

IDirect3D9* Direct3DCreate9(UINT version) {
    return version == D3D_SDK_VERSION && AdapterGet().usable ? new Direct3D9 : nullptr;
}

void HostD3dPrepare(IDirect3DDevice9* device) {
    static_cast<Device9*>(device)->GetCore().Prepare();
}
