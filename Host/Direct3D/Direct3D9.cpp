/*
 * Implements the Direct3D 9 interfaces as a thin layer over the shared templates Device and
 * DeviceFactory. Direct3DCreate9 makes a Direct3D9 object, its CreateDevice makes a Device9, and
 * the device passes its state, copies and indexed draws on to m_core. The methods here mainly
 * check and rearrange arguments, and turn down with D3DERR_INVALIDCALL what isn't supported, such
 * as a second swap chain, vertex stream or render target. Resource pointers are cast to the
 * concrete classes without a check, so they must come from this implementation. Where
 * RETURN_TEST_FAILURE appears it is the first statement, so a requested failure comes before any
 * other effect.
 */
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/Device.h"
#include "Host/Direct3D/HostD3d.h"

namespace {

// The only state kept here is the last FVF code and its layout; the rest is in m_core or the base
// class. The overrides take the arguments in their Direct3D 9 form, drop the unnamed ones and call
// the base class helpers or m_core.
class Device9 final : public Device<IDirect3DDevice9> {
public:
    using Device::Device;

    HRESULT Reset(D3DPRESENT_PARAMETERS* parameters) override {
        RETURN_TEST_FAILURE();
        // The interval is passed separately, so it has to be read here, before DeviceOpen sees the
        // parameters. The null check is needed for that read; null gives an interval of 0.
        return DeviceOpen(m_core, parameters, m_core.Setup().window,
                          parameters ? parameters->PresentationInterval : 0);
    }

    HRESULT GetDisplayMode(UINT swapChain, D3DDISPLAYMODE* mode) override {
        if (swapChain || !mode)
            return D3DERR_INVALIDCALL;
        *mode = DisplayMode();
        return D3D_OK;
    }
    HRESULT GetBackBuffer(UINT swapChain, UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface9** surface) override {
        // The swap chain is tested here and the other arguments are left to GetBackBufferSurface.
        return swapChain ? D3DERR_INVALIDCALL : GetBackBufferSurface(index, type, surface);
    }
    HRESULT SetDialogBoxMode(BOOL) override { return D3D_OK; }
    // There is no result to return, so a call for another swap chain or with a null ramp is
    // ignored and the current ramp stays.
    void SetGammaRamp(UINT swapChain, DWORD, const D3DGAMMARAMP* ramp) override {
        if (!swapChain && ramp)
            m_core.SetGamma(*ramp);
    }
    // For another swap chain the caller's ramp isn't written, so it keeps its previous contents.
    void GetGammaRamp(UINT swapChain, D3DGAMMARAMP* ramp) override {
        if (!swapChain && ramp)
            *ramp = m_core.Gamma();
    }
    HRESULT EvictManagedResources() override { return D3D_OK; }

    HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                          IDirect3DTexture9** texture, void**) override {
        RETURN_TEST_FAILURE();
        return MakeTexture<Texture2D>({false, width, height, levels, usage, pool, nullptr}, format, texture);
    }
    HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DCubeTexture9** texture, void**) override {
        RETURN_TEST_FAILURE();
        // The first value, true, marks a cube, where CreateTexture passes false. A cube has square
        // faces, so the edge is both width and height.
        return MakeTexture<CubeTexture>({true, edge, edge, levels, usage, pool, nullptr}, format, texture);
    }
    HRESULT CreateVertexBuffer(UINT bytes, DWORD, DWORD, D3DPOOL pool, IDirect3DVertexBuffer9** buffer,
                               void**) override {
        RETURN_TEST_FAILURE();
        return MakeBuffer<VertexBuffer>(bytes, pool, buffer);
    }
    HRESULT CreateIndexBuffer(UINT bytes, DWORD, D3DFORMAT format, D3DPOOL pool, IDirect3DIndexBuffer9** buffer,
                              void**) override {
        RETURN_TEST_FAILURE();
        // Only 16-bit indices are accepted. A request for D3DFMT_INDEX32 fails here, before any
        // buffer is made.
        return format == D3DFMT_INDEX16 ? MakeBuffer<IndexBuffer>(bytes, pool, buffer) : D3DERR_INVALIDCALL;
    }
    HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE sampleCount, DWORD, BOOL,
                               IDirect3DSurface9** surface, void**) override {
        RETURN_TEST_FAILURE();
        return MakeSurface(width, height, format, sampleCount, D3DUSAGE_RENDERTARGET, surface);
    }
    HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE sampleCount, DWORD,
                                      BOOL, IDirect3DSurface9** surface, void**) override {
        RETURN_TEST_FAILURE();
        return MakeSurface(width, height, format, sampleCount, D3DUSAGE_DEPTHSTENCIL, surface);
    }
    HRESULT CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool,
                                        IDirect3DSurface9** surface, void**) override {
        RETURN_TEST_FAILURE();
        // Plain surfaces exist only in system memory; any other pool is refused.
        return pool == D3DPOOL_SYSTEMMEM ? MakeMemorySurface(width, height, format, surface) : D3DERR_INVALIDCALL;
    }

    HRESULT StretchRect(IDirect3DSurface9* source, const RECT* sourceRect, IDirect3DSurface9* target,
                        const RECT* targetRect, D3DTEXTUREFILTERTYPE) override {
        RETURN_TEST_FAILURE();
        // Even a rectangle that covers the whole surface is refused: both pointers must be null.
        // The filter is ignored.
        if (!source || !target || sourceRect || targetRect)
            return D3DERR_INVALIDCALL;
        return m_core.Copy(*static_cast<Surface*>(source), *static_cast<Surface*>(target));
    }
    HRESULT GetRenderTargetData(IDirect3DSurface9* source, IDirect3DSurface9* systemTarget) override {
        RETURN_TEST_FAILURE();
        if (!source || !systemTarget)
            return D3DERR_INVALIDCALL;
        return m_core.ReadBack(*static_cast<Surface*>(source), *static_cast<Surface*>(systemTarget));
    }

    HRESULT SetRenderTarget(DWORD index, IDirect3DSurface9* target) override {
        RETURN_TEST_FAILURE();
        Surface* surface = static_cast<Surface*>(target);
        // Unlike the depth surface, the colour target can't be null. A refused call returns before
        // SetTarget, so the previous target stays set.
        if (index || !surface || !surface->IsTarget())
            return D3DERR_INVALIDCALL;
        m_core.SetTarget(*surface);
        return D3D_OK;
    }
    HRESULT SetDepthStencilSurface(IDirect3DSurface9* depthOrNull) override {
        Surface* surface = static_cast<Surface*>(depthOrNull);
        // Null skips this check and is passed on to SetDepth, which is how a caller works without
        // a depth surface.
        if (surface && !surface->IsDepth())
            return D3DERR_INVALIDCALL;
        m_core.SetDepth(surface);
        return D3D_OK;
    }
    HRESULT GetDepthStencilSurface(IDirect3DSurface9** surface) override { return GetDepthSurface(surface); }

    HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override {
        return m_core.SetRenderState(state, value);
    }
    HRESULT SetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD value) override {
        return m_core.SetStageState(stage, state, value);
    }
    HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) override {
        return m_core.SetSamplerState(sampler, state, value);
    }

    HRESULT SetFVF(DWORD fvf) override {
        // 0 must be refused before the comparison below: m_fvf starts as 0, so it would count as
        // already registered and select layout 0.
        if (!fvf)
            return D3DERR_INVALIDCALL;
        // Only a change of code builds and registers a layout, so repeated calls with one code are
        // cheap. If the conversion fails, m_fvf and m_fvfLayoutId still describe the last valid
        // code.
        if (fvf != m_fvf) {
            VertexLayout layout;
            if (!VertexLayoutFromFvf(fvf, layout))
                return D3DERR_INVALIDCALL;
            m_fvf = fvf;
            m_fvfLayoutId = m_core.RegisterLayout(layout);
        }
        // Needed even if the code is unchanged, because SetVertexDeclaration may have selected
        // another layout. After SetFVF(a), SetVertexDeclaration(b), SetFVF(a), the last call skips
        // the registration but must still switch back to a's layout.
        m_core.SetLayout(m_fvfLayoutId);
        return D3D_OK;
    }
    HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) override {
        // Null selects layout 0. m_fvf isn't touched, so a later SetFVF with the same code can
        // reuse its layout.
        m_core.SetLayout(declaration ? static_cast<VertexDeclaration*>(declaration)->layoutId : 0);
        return D3D_OK;
    }
    HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements,
                                    IDirect3DVertexDeclaration9** declaration) override {
        RETURN_TEST_FAILURE();
        if (!elements || !declaration)
            return D3DERR_INVALIDCALL;
        VertexLayout layout;
        // Only the stream number 0xFF ends the list, so the array must contain D3DDECL_END;
        // without it the loop would read past the end.
        for (; elements->Stream != D3DDECL_END.Stream; ++elements) {
            s32 location = VertexLocation(elements->Usage, elements->UsageIndex);
            // The order matters: a negative location has to be caught before the conversion to
            // u32, where -1 would become 4294967295. Nothing has been registered or allocated yet,
            // so a bad element leaves no trace and *declaration stays unwritten.
            if (elements->Stream || location < 0 || elements->Method != D3DDECLMETHOD_DEFAULT ||
                !layout.Add(u32(location), elements->Type, elements->Offset))
                return D3DERR_INVALIDCALL;
        }
        *declaration = new VertexDeclaration(m_core.RegisterLayout(layout));
        return D3D_OK;
    }

    HRESULT CreateVertexShader(const DWORD* code, IDirect3DVertexShader9** shader) override {
        RETURN_TEST_FAILURE();
        if (!shader)
            return D3DERR_INVALIDCALL;
        // The result is null for code that can't be compiled, and then *shader isn't written.
        // Otherwise the shared pointer is moved into the new shader object. CreatePixelShader
        // works the same way.
        std::shared_ptr<CompiledVertexShader> compiled = m_core.GetPrograms().CompileVertexShader(code);
        if (!compiled)
            return D3DERR_INVALIDCALL;
        *shader = new VertexShader(std::move(compiled));
        return D3D_OK;
    }
    HRESULT CreatePixelShader(const DWORD* code, IDirect3DPixelShader9** shader) override {
        RETURN_TEST_FAILURE();
        if (!shader)
            return D3DERR_INVALIDCALL;
        std::shared_ptr<CompiledPixelShader> compiled = m_core.GetPrograms().CompilePixelShader(code);
        if (!compiled)
            return D3DERR_INVALIDCALL;
        *shader = new PixelShader(std::move(compiled));
        return D3D_OK;
    }
    HRESULT SetVertexShader(IDirect3DVertexShader9* shader) override {
        // The cast keeps a null pointer null, so null reaches m_core as "no shader".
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
        // Only stream 0 with offset 0 exists, which matches CreateVertexDeclaration, where
        // elements of other streams are refused. A null buffer is passed on.
        if (stream || offset)
            return D3DERR_INVALIDCALL;
        m_core.SetStream(static_cast<VertexBuffer*>(buffer), stride);
        return D3D_OK;
    }
    HRESULT SetIndices(IDirect3DIndexBuffer9* buffer) override {
        m_core.SetIndices(static_cast<IndexBuffer*>(buffer));
        return D3D_OK;
    }
    HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, s32 baseVertex, UINT minIndex, UINT vertices, UINT firstIndex,
                                 UINT primitiveCount) override {
        RETURN_TEST_FAILURE();
        return m_core.DrawIndexed(type, baseVertex, minIndex, vertices, firstIndex, primitiveCount);
    }

private:
    // The last code that SetFVF converted, or 0 before the first one. It changes together with
    // m_fvfLayoutId, which has no meaning while this is 0.
    DWORD m_fvf = 0;
    u32   m_fvfLayoutId = 0;
};

// Answers questions about the adapter and creates devices. The base class does the shared work;
// the overrides add the arguments and capabilities that belong to version 9.
class Direct3D9 final : public DeviceFactory<IDirect3D9> {
public:
    HRESULT GetAdapterIdentifier(UINT adapter, DWORD, D3DADAPTER_IDENTIFIER9* identifier) override {
        RETURN_TEST_FAILURE();
        return GetIdentifier(adapter, identifier);
    }
    UINT GetAdapterModeCount(UINT adapter, D3DFORMAT format) override {
        // The result is a count, not an error code, so an unknown adapter or format simply has 0
        // modes. EnumAdapterModes accepts the same single format, so a loop up to this count stays
        // consistent with it.
        return adapter || format != D3DFMT_X8R8G8B8 ? 0 : UINT(AdapterGet().modes.size());
    }
    HRESULT EnumAdapterModes(UINT adapter, D3DFORMAT format, UINT index, D3DDISPLAYMODE* mode) override {
        return format != D3DFMT_X8R8G8B8 ? D3DERR_INVALIDCALL : GetMode(adapter, index, mode);
    }
    HRESULT CheckDeviceMultiSampleType(UINT adapter, D3DDEVTYPE type, D3DFORMAT, BOOL, D3DMULTISAMPLE_TYPE sampleCount,
                                       DWORD* qualityLevels) override {
        RETURN_TEST_FAILURE();
        HRESULT result = CheckSampleCount(adapter, type, sampleCount);
        // One quality level means that 0 is the only valid quality, which fits the create
        // functions, as they ignore that argument. The count is optional and is written only on
        // success.
        if (result == D3D_OK && qualityLevels)
            *qualityLevels = 1;
        return result;
    }
    HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD, D3DPRESENT_PARAMETERS* parameters,
                         IDirect3DDevice9** device) override {
        RETURN_TEST_FAILURE();
        return MakeDevice<Device9>(adapter, type, focusWindow, parameters,
                                   parameters ? parameters->PresentationInterval : 0, device);
    }

private:
    void AddVersionCaps(D3DCAPS9& caps) const override {
        // This assigns and doesn't combine, so it replaces any Caps2 flags set earlier.
        caps.Caps2 = D3DCAPS2_FULLSCREENGAMMA | D3DCAPS2_DYNAMICTEXTURES;
        // The low 16 bits hold the version, major before minor: 0x0200 is 2.0. The high half is
        // 0xFFFE for vertex shaders and 0xFFFF for pixel shaders.
        caps.VertexShaderVersion = 0xFFFE0200;
        // Must agree with the number of registers that SetVertexShaderConstantF accepts.
        caps.MaxVertexShaderConst = 256;
        caps.PixelShaderVersion = 0xFFFF0200;
    }
};

} // namespace

IDirect3D9* Direct3DCreate9(UINT version) {
    // A wrong version returns null without asking for the adapter, since && stops at the first
    // false operand. Each successful call makes a new object.
    return version == D3D_SDK_VERSION && AdapterGet().usable ? new Direct3D9 : nullptr;
}

// The device must not be null and must have been made by CreateDevice above, because the cast to
// Device9 isn't checked.
void HostD3dPrepare(IDirect3DDevice9* device) {
    static_cast<Device9*>(device)->GetCore().Prepare();
}
