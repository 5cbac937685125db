#pragma once
#include "Host/Direct3D/Adapter.h"
#include "Host/Direct3D/Core.h"

// What the faces of Direct3D 8 and 9 have in common: the calls that both know by the same name and arguments, and the
// checks before something is made.

// The result that a test wants from the method's next calls, without acting; D3D_OK: none
HRESULT DeviceAsked(const char* method);

#define RETURN_ASKED() \
    if (HRESULT asked = DeviceAsked(__func__)) \
        return asked

bool OffersFormat(DWORD usage, D3DRESOURCETYPE type, D3DFORMAT format);
bool OffersSamples(D3DMULTISAMPLE_TYPE type);

template <typename Parameters>
HRESULT DeviceOpen(Core& core, const Parameters* parameters, HWND focusWindow, UINT interval) {
    if (!parameters)
        return D3DERR_INVALIDCALL;
    const Parameters& p = *parameters;
    HWND window = p.hDeviceWindow ? p.hDeviceWindow : focusWindow;
    bool format = p.BackBufferFormat == D3DFMT_X8R8G8B8 || p.BackBufferFormat == D3DFMT_A8R8G8B8 ||
                  p.BackBufferFormat == D3DFMT_R5G6B5 || p.BackBufferFormat == D3DFMT_UNKNOWN;
    bool depth =
        !p.EnableAutoDepthStencil || OffersFormat(D3DUSAGE_DEPTHSTENCIL, D3DRTYPE_SURFACE, p.AutoDepthStencilFormat);
    if (!window || !p.BackBufferWidth || !p.BackBufferHeight || !format || !depth)
        return D3DERR_INVALIDCALL;
    if (!OffersSamples(p.MultiSampleType))
        return D3DERR_NOTAVAILABLE;
    return core.Open({p.BackBufferWidth, p.BackBufferHeight, p.BackBufferFormat ? p.BackBufferFormat : D3DFMT_X8R8G8B8,
                      p.MultiSampleType, window, p.Windowed != 0,
                      p.EnableAutoDepthStencil ? p.AutoDepthStencilFormat : D3DFMT_UNKNOWN, interval});
}

template <typename Interface>
class Device : public Interface {
public:
    explicit Device(Core& core) : m_core(core) {}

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
    HRESULT Present(const RECT*, const RECT*, HWND, const void*) override {
        RETURN_ASKED();
        m_core.Present();
        return D3D_OK;
    }

    HRESULT UpdateTexture(IDirect3DBaseTexture* systemSource, IDirect3DBaseTexture* target) override {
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

    // Nobody sets a material that isn't white, or draws with clip planes: they are taken and have no effect.
    HRESULT SetMaterial(const D3DMATERIAL9* material) override { return material ? D3D_OK : D3DERR_INVALIDCALL; }
    HRESULT SetClipPlane(DWORD index, const f32* plane) override {
        return plane && index < 6 ? D3D_OK : D3DERR_INVALIDCALL;
    }
    HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture* texture) override {
        return m_core.SetTexture(stage, texture);
    }

    HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitives) override {
        RETURN_ASKED();
        return m_core.Draw(type, firstVertex, primitives);
    }
    HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitives, const void* data, UINT stride) override {
        RETURN_ASKED();
        return m_core.DrawMemory(type, primitives, data, stride);
    }

    Core& GetCore() const { return m_core; }

protected:
    virtual ~Device() = default;

    D3DDISPLAYMODE DisplayMode() const {
        const PresentSetup& setup = m_core.Setup();
        D3DDISPLAYMODE mode = AdapterGet().desktop;
        if (!setup.windowed) {
            mode.Width = setup.width;
            mode.Height = setup.height;
        }
        mode.Format = setup.format == D3DFMT_R5G6B5 ? D3DFMT_R5G6B5 : D3DFMT_X8R8G8B8;
        return mode;
    }

    HRESULT BackBuffer(UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface** out) const {
        if (index || type || !out || !m_core.BackBuffer())
            return D3DERR_INVALIDCALL;
        *out = m_core.BackBuffer();
        (*out)->AddRef();
        return D3D_OK;
    }

    HRESULT DepthSurface(IDirect3DSurface** out) const {
        if (!out)
            return D3DERR_INVALIDCALL;
        *out = m_core.Depth();
        if (!*out)
            return D3DERR_NOTFOUND;
        (*out)->AddRef();
        return D3D_OK;
    }

    template <typename Kind, typename Face>
    HRESULT MakeTexture(Texture::Shape shape, D3DFORMAT format, Face** out) {
        DWORD known = D3DUSAGE_RENDERTARGET | D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY;
        u32 full = 1;
        while (std::max(shape.width, shape.height) >> full)
            ++full;
        shape.levels = shape.levels ? shape.levels : full;
        shape.format = FormatFind(format);
        if (!out || !shape.width || !shape.height || std::max(shape.width, shape.height) > 16384 ||
            shape.levels > full || shape.usage & ~known || shape.pool > D3DPOOL_SYSTEMMEM ||
            !OffersFormat(shape.usage, D3DRTYPE_TEXTURE, format) ||
            (shape.usage & D3DUSAGE_RENDERTARGET && shape.pool != D3DPOOL_DEFAULT))
            return D3DERR_INVALIDCALL;
        *out = new Kind(m_core, shape);
        return D3D_OK;
    }

    template <typename Kind, typename Face>
    HRESULT MakeBuffer(UINT bytes, D3DPOOL pool, Face** out) {
        if (!out || !bytes || pool > D3DPOOL_SYSTEMMEM)
            return D3DERR_INVALIDCALL;
        Kind* made = new Kind(m_core, bytes, pool);
        if (!made->buffer.Make()) {
            made->Release();
            return E_OUTOFMEMORY;
        }
        *out = made;
        return D3D_OK;
    }

    HRESULT MakeSurface(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE samples, DWORD usage,
                        IDirect3DSurface** out) {
        bool ownFormat = usage & D3DUSAGE_RENDERTARGET && format == m_core.Setup().format;
        if (!out || !width || !height || std::max(width, height) > 16384 ||
            (!ownFormat && !OffersFormat(usage, D3DRTYPE_SURFACE, format)))
            return D3DERR_INVALIDCALL;
        if (!OffersSamples(samples))
            return D3DERR_NOTAVAILABLE;
        *out = m_core.MakeSurface(format, width, height, samples, usage);
        return *out ? D3D_OK : D3DERR_OUTOFVIDEOMEMORY;
    }

    HRESULT MakeMemorySurface(UINT width, UINT height, D3DFORMAT format, IDirect3DSurface** out) {
        if (!out || !width || !height || std::max(width, height) > 16384 || !FormatFind(format))
            return D3DERR_INVALIDCALL;
        Surface* surface = new Surface(
            m_core, {format, D3DRTYPE_SURFACE, 0, D3DPOOL_SYSTEMMEM, D3DMULTISAMPLE_NONE, 0, width, height});
        surface->Make();
        *out = surface;
        return D3D_OK;
    }

    Core& m_core;

private:
    u32 m_references = 1;
};

// The questions to the adapter, and making devices
template <typename Interface>
class DeviceMaker : public Counted<Interface> {
public:
    UINT GetAdapterCount() override { return 1; }

    HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* out) override {
        RETURN_ASKED();
        if (adapter || !out)
            return D3DERR_INVALIDCALL;
        *out = AdapterGet().desktop;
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

    HRESULT GetDeviceCaps(UINT adapter, D3DDEVTYPE type, D3DCAPS9* out) override {
        RETURN_ASKED();
        if (adapter || !out)
            return D3DERR_INVALIDCALL;
        if (type != D3DDEVTYPE_HAL)
            return D3DERR_NOTAVAILABLE;
        bool anisotropic = AdapterGet().anisotropy > 1;
        *out = {};
        out->DeviceType = type;
        out->DevCaps = D3DDEVCAPS_HWTRANSFORMANDLIGHT | D3DDEVCAPS_HWRASTERIZATION | D3DDEVCAPS_PUREDEVICE;
        out->TextureCaps = D3DPTEXTURECAPS_PERSPECTIVE | D3DPTEXTURECAPS_ALPHA | D3DPTEXTURECAPS_PROJECTED |
                           D3DPTEXTURECAPS_CUBEMAP | D3DPTEXTURECAPS_MIPMAP | D3DPTEXTURECAPS_MIPCUBEMAP;
        out->CubeTextureFilterCaps = D3DPTFILTERCAPS_MINFPOINT | D3DPTFILTERCAPS_MINFLINEAR |
                                     D3DPTFILTERCAPS_MIPFPOINT | D3DPTFILTERCAPS_MIPFLINEAR |
                                     D3DPTFILTERCAPS_MAGFPOINT | D3DPTFILTERCAPS_MAGFLINEAR;
        out->TextureFilterCaps = out->CubeTextureFilterCaps | (anisotropic ? D3DPTFILTERCAPS_MINFANISOTROPIC : 0);
        out->MaxAnisotropy = DWORD(AdapterGet().anisotropy);
        out->MaxTextureBlendStages = out->MaxSimultaneousTextures = 8;
        out->MaxUserClipPlanes = 6;
        AddVersionCaps(*out);
        return D3D_OK;
    }

protected:
    virtual void AddVersionCaps(D3DCAPS9& caps) const = 0;

    template <typename Identifier>
    static HRESULT Identify(UINT adapter, Identifier* out) {
        if (adapter || !out)
            return D3DERR_INVALIDCALL;
        // A card that no driver rule knows a fault of
        *out = {};
        snprintf(out->Description, sizeof out->Description, "%s", AdapterGet().name.c_str());
        out->VendorId = 0x10DE;
        out->DeviceId = 0x0092;
        out->DriverVersion = 0x000A000000000001;
        return D3D_OK;
    }

    static HRESULT Mode(UINT adapter, UINT mode, D3DDISPLAYMODE* out) {
        if (adapter || !out || mode >= AdapterGet().modes.size())
            return D3DERR_INVALIDCALL;
        *out = AdapterGet().modes[mode];
        return D3D_OK;
    }

    static HRESULT CheckSamples(UINT adapter, D3DDEVTYPE type, D3DMULTISAMPLE_TYPE samples) {
        if (adapter)
            return D3DERR_INVALIDCALL;
        return type == D3DDEVTYPE_HAL && OffersSamples(samples) ? D3D_OK : D3DERR_NOTAVAILABLE;
    }

    template <typename Made, typename Parameters, typename Face>
    static HRESULT Make(UINT adapter, D3DDEVTYPE type, HWND focusWindow, Parameters* parameters, UINT interval,
                        Face** out) {
        if (adapter || !out)
            return D3DERR_INVALIDCALL;
        if (type != D3DDEVTYPE_HAL)
            return D3DERR_NOTAVAILABLE;
        Core* core = new Core;
        HRESULT result = DeviceOpen(*core, parameters, focusWindow, interval);
        if (FAILED(result)) {
            core->Close();
            return result;
        }
        *out = new Made(*core);
        return D3D_OK;
    }
};
