/*
 * Implements the Direct3D 9 interfaces on top of Direct3D 8. Most calls are passed straight on,
 * without the arguments that the older version doesn't have. Where Direct3D 8 wants several
 * settings in one call, the device collects them in m_bound: the vertex shader and layout are sent
 * by the next draw call, and the index buffer is sent together with the base vertex. Dx8Create
 * returns the root object, whose CreateDevice wraps the real device, and Dx8GetDevice gives access
 * to that device again.
 */
#include "Engine/Dx8/Dx8Device.h"
#include "Engine/Dx8/Dx8Shader.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

// Converts the presentation parameters to those of Direct3D 8. The fields are the same, but in a window, Direct3D 8
// accepts only the default presentation interval.
D3DPRESENT_PARAMETERS8 ConvertParameters(const D3DPRESENT_PARAMETERS& parameters) {
    // The values are matched by position, so their order must stay that of the fields in
    // D3DPRESENT_PARAMETERS8.
    return {parameters.BackBufferWidth,
            parameters.BackBufferHeight,
            parameters.BackBufferFormat,
            parameters.BackBufferCount,
            parameters.MultiSampleType,
            parameters.SwapEffect,
            parameters.hDeviceWindow,
            parameters.Windowed,
            parameters.EnableAutoDepthStencil,
            parameters.AutoDepthStencilFormat,
            parameters.Flags,
            parameters.FullScreen_RefreshRateInHz,
            parameters.Windowed ? D3DPRESENT_INTERVAL_DEFAULT : parameters.PresentationInterval};
}

// Returns the texture-stage state that replaces a sampler state, or 0 if there is none.
DWORD ToStageState(D3DSAMPLERSTATETYPE state) {
    // Direct3D 8 has no separate samplers and keeps these settings among the texture-stage states.
    // Those are numbered from 1, which leaves 0 free to mean "none".
    switch (state) {
        case D3DSAMP_ADDRESSU:      return D3DTSS_ADDRESSU;
        case D3DSAMP_ADDRESSV:      return D3DTSS_ADDRESSV;
        case D3DSAMP_MAGFILTER:     return D3DTSS_MAGFILTER;
        case D3DSAMP_MINFILTER:     return D3DTSS_MINFILTER;
        case D3DSAMP_MIPFILTER:     return D3DTSS_MIPFILTER;
        case D3DSAMP_MIPMAPLODBIAS: return D3DTSS_MIPMAPLODBIAS;
        case D3DSAMP_MAXANISOTROPY: return D3DTSS_MAXANISOTROPY;
        // D3DSAMP_SRGBTEXTURE ends up here, for example, and SetSamplerState then fails without
        // calling the device.
        default:                    return 0;
    }
}

// Returns a new object through `out`. `objectOrNull` is null if creating it has failed.
template <typename Object, typename Interface>
HRESULT ReturnObject(Object* objectOrNull, Interface** out) {
    *out = objectOrNull;
    // After a failure, the caller's pointer is null rather than left with an old value.
    return objectOrNull ? D3D_OK : D3DERR_INVALIDCALL;
}

// Textures, buffers and surfaces are handed out just as Direct3D 8 creates them. Only vertex
// declarations and shaders are objects of this layer, which is why their setters cast the
// interface back to the Dx8 class.
class Dx8Device final : public Dx8Object<IDirect3DDevice9> {
public:
    explicit Dx8Device(DxRef<IDirect3DDevice8> device) : m_device(std::move(device)) {}
    IDirect3DDevice8& Get() const { return *m_device.Get(); }

    HRESULT TestCooperativeLevel() override { return m_device->TestCooperativeLevel(); }
    HRESULT Reset(D3DPRESENT_PARAMETERS* parameters) override {
        // A reset device loses its state, so the remembered state must go as well. This also makes
        // the vertex shader stale again, so the next draw call sends it anew.
        m_bound = {};
        D3DPRESENT_PARAMETERS8 converted = ConvertParameters(*parameters);
        return m_device->Reset(&converted);
    }
    HRESULT Present(const RECT* source, const RECT* target, HWND window, const void* dirtyRegion) override {
        return m_device->Present(source, target, window, dirtyRegion);
    }
    HRESULT GetDisplayMode(UINT, D3DDISPLAYMODE* mode) override { return m_device->GetDisplayMode(mode); }
    HRESULT GetBackBuffer(UINT, UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface9** surface) override {
        // The first argument selects a swap chain, which the Direct3D 8 method doesn't offer.
        return m_device->GetBackBuffer(index, type, surface);
    }
    // Direct3D 8 has no such mode, so the call reports success and changes nothing.
    HRESULT SetDialogBoxMode(BOOL) override { return D3D_OK; }
    void SetGammaRamp(UINT, DWORD flags, const D3DGAMMARAMP* ramp) override { m_device->SetGammaRamp(flags, ramp); }
    void GetGammaRamp(UINT, D3DGAMMARAMP* ramp) override { m_device->GetGammaRamp(ramp); }
    // A byte count of 0 asks the resource manager to discard everything, which is what evicting
    // means in Direct3D 9.
    HRESULT EvictManagedResources() override { return m_device->ResourceManagerDiscardBytes(0); }

    HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                          IDirect3DTexture9** texture, void**) override {
        return m_device->CreateTexture(width, height, levels, usage, format, pool, texture);
    }
    HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DCubeTexture9** texture, void**) override {
        return m_device->CreateCubeTexture(edge, levels, usage, format, pool, texture);
    }
    HRESULT CreateVertexBuffer(UINT bytes, DWORD usage, DWORD fvf, D3DPOOL pool, IDirect3DVertexBuffer9** buffer,
                               void**) override {
        return m_device->CreateVertexBuffer(bytes, usage, fvf, pool, buffer);
    }
    HRESULT CreateIndexBuffer(UINT bytes, DWORD usage, D3DFORMAT format, D3DPOOL pool, IDirect3DIndexBuffer9** buffer,
                              void**) override {
        return m_device->CreateIndexBuffer(bytes, usage, format, pool, buffer);
    }
    HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE sampleCount, DWORD,
                               BOOL lockable, IDirect3DSurface9** surface, void**) override {
        return m_device->CreateRenderTarget(width, height, format, sampleCount, lockable, surface);
    }
    HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE sampleCount, DWORD,
                                      BOOL, IDirect3DSurface9** surface, void**) override {
        return m_device->CreateDepthStencilSurface(width, height, format, sampleCount, surface);
    }
    HRESULT CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL, IDirect3DSurface9** surface,
                                        void**) override {
        // Image surfaces are always in system memory, so the requested pool plays no part.
        return m_device->CreateImageSurface(width, height, format, surface);
    }

    HRESULT StretchRect(IDirect3DSurface9* source, const RECT*, IDirect3DSurface9* target, const RECT*,
                        D3DTEXTUREFILTERTYPE) override {
        // CopyRects neither scales nor converts formats. With null rectangles it copies the whole
        // source, so callers need surfaces of the same format and a target that is at least as
        // large.
        return m_device->CopyRects(source, nullptr, 0, target, nullptr);
    }
    HRESULT GetRenderTargetData(IDirect3DSurface9* source, IDirect3DSurface9* systemTarget) override {
        // Direct3D 8 has no special call for reading back a target. An ordinary copy to a surface
        // in system memory does it.
        return m_device->CopyRects(source, nullptr, 0, systemTarget, nullptr);
    }
    HRESULT UpdateTexture(IDirect3DBaseTexture9* systemSource, IDirect3DBaseTexture9* target) override {
        return m_device->UpdateTexture(systemSource, target);
    }

    // The new target has no depth surface until SetDepthStencilSurface is called.
    HRESULT SetRenderTarget(DWORD, IDirect3DSurface9* target) override {
        return m_device->SetRenderTarget(target, nullptr);
    }
    HRESULT SetDepthStencilSurface(IDirect3DSurface9* depth) override {
        // A null target makes Direct3D 8 keep the current one, so just the depth surface changes.
        // Call this after SetRenderTarget, which removes the depth surface.
        return m_device->SetRenderTarget(nullptr, depth);
    }
    HRESULT GetDepthStencilSurface(IDirect3DSurface9** surface) override {
        return m_device->GetDepthStencilSurface(surface);
    }
    HRESULT BeginScene() override { return m_device->BeginScene(); }
    HRESULT EndScene() override { return m_device->EndScene(); }
    HRESULT Clear(DWORD count, const void* rects, DWORD flags, D3DCOLOR color, f32 z, DWORD stencil) override {
        return m_device->Clear(count, rects, flags, color, z, stencil);
    }
    HRESULT SetViewport(const D3DVIEWPORT9* viewport) override { return m_device->SetViewport(viewport); }
    HRESULT SetMaterial(const D3DMATERIAL9* material) override { return m_device->SetMaterial(material); }
    HRESULT SetClipPlane(DWORD index, const f32* plane) override { return m_device->SetClipPlane(index, plane); }
    HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override {
        if (state != D3DRS_DEPTHBIAS)
            return m_device->SetRenderState(state, value);
        // Direct3D 9 takes the bias as a fraction of the depth range, Direct3D 8 as a whole number of depth steps
        // towards the camera.
        constexpr f32 depthSteps = 65535;
        // Render states are passed as DWORDs, so the caller has stored the bits of a float in
        // `value`.
        const f32 bias = std::bit_cast<f32>(value);
        // The sign flips because a negative bias means closer to the camera in Direct3D 9. A bias
        // of -2/65535 becomes 2. D3DRS_ZBIAS takes values from 0 to 16, so the bias should lie
        // between -16/65535 and 0.
        return m_device->SetRenderState(D3DRS_ZBIAS, DWORD(std::lround(-bias * depthSteps)));
    }
    HRESULT SetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD value) override {
        return m_device->SetTextureStageState(stage, state, value);
    }
    HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) override {
        // In Direct3D 8, each texture stage has its own sampler settings, so the sampler number
        // serves as the stage number.
        const DWORD stageState = ToStageState(state);
        return stageState ? m_device->SetTextureStageState(sampler, stageState, value) : D3DERR_INVALIDCALL;
    }
    HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture9* texture) override {
        return m_device->SetTexture(stage, texture);
    }

    HRESULT SetFVF(DWORD fvf) override {
        // Has to compare before the next two lines overwrite the old values. Setting the same
        // format again costs nothing, unless a declaration was in use. The |= keeps an earlier
        // change that no draw call has sent yet.
        m_bound.isVertexShaderStale |= fvf != m_bound.fvf || m_bound.declaration;
        m_bound.fvf = fvf;
        m_bound.declaration.Reset();
        return D3D_OK;
    }
    HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) override {
        // The added reference keeps the declaration alive while it is bound, even if the caller
        // releases it. The cast requires an object from CreateVertexDeclaration.
        m_bound.declaration = Dx8AddRef(static_cast<Dx8Declaration*>(declaration));
        m_bound.isVertexShaderStale = true;
        return D3D_OK;
    }
    HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements,
                                    IDirect3DVertexDeclaration9** declaration) override {
        return ReturnObject(new Dx8Declaration(elements), declaration);
    }
    HRESULT CreateVertexShader(const DWORD* code, IDirect3DVertexShader9** shader) override {
        // Create returns null for a shader that can't be used, which the caller sees as
        // D3DERR_INVALIDCALL.
        return ReturnObject(Dx8VertexShader::Create(Get(), code), shader);
    }
    HRESULT CreatePixelShader(const DWORD* code, IDirect3DPixelShader9** shader) override {
        return ReturnObject(Dx8PixelShader::Create(Get(), code), shader);
    }
    HRESULT SetVertexShader(IDirect3DVertexShader9* shader) override {
        m_bound.vertexShader = Dx8AddRef(static_cast<Dx8VertexShader*>(shader));
        // The device isn't told yet, because the handle also depends on the vertex declaration,
        // which may still change before the draw call.
        m_bound.isVertexShaderStale = true;
        return D3D_OK;
    }
    HRESULT SetPixelShader(IDirect3DPixelShader9* shader) override {
        m_bound.pixelShader = Dx8AddRef(static_cast<Dx8PixelShader*>(shader));
        // A pixel shader doesn't depend on the vertex layout, so it is sent at once. Handle 0
        // switches back to the fixed texture stages.
        return m_device->SetPixelShader(shader ? m_bound.pixelShader->Handle() : 0);
    }
    // The next two functions ignore registers that Direct3D 8 doesn't have. This is safe, because it rejects shaders
    // that use them.
    HRESULT SetVertexShaderConstantF(UINT first, const f32* data, UINT count) override {
        // Checking `first` beforehand also keeps the unsigned subtraction from wrapping around.
        return first < DX8_VERTEX_CONSTANTS
            ? m_device->SetVertexShaderConstant(first, data, std::min(count, DX8_VERTEX_CONSTANTS - first)) : D3D_OK;
    }
    HRESULT SetPixelShaderConstantF(UINT first, const f32* data, UINT count) override {
        // If there are 8 registers, a call with `first` 6 and `count` 4 sets registers 6 and 7 and
        // drops the other two.
        return first < DX8_PIXEL_CONSTANTS
            ? m_device->SetPixelShaderConstant(first, data, std::min(count, DX8_PIXEL_CONSTANTS - first)) : D3D_OK;
    }

    HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset, UINT stride) override {
        // Direct3D 8 streams always begin at the start of the buffer. An offset is refused, since
        // ignoring it would draw the wrong vertices.
        return offset ? D3DERR_INVALIDCALL : m_device->SetStreamSource(stream, buffer, stride);
    }
    HRESULT SetIndices(IDirect3DIndexBuffer9* buffer) override {
        m_bound.indices = buffer;
        // Direct3D 8 takes the base vertex here and not in the draw call. The last one used is
        // sent along, so that m_bound.baseVertex still describes the device.
        return m_device->SetIndices(buffer, m_bound.baseVertex);
    }
    HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitiveCount) override {
        return BindVertexShader() ? m_device->DrawPrimitive(type, firstVertex, primitiveCount) : D3DERR_INVALIDCALL;
    }
    HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, s32 baseVertex, UINT minIndex, UINT vertices, UINT firstIndex,
                                 UINT primitiveCount) override {
        // The base vertex is unsigned in Direct3D 8, so a negative one can't be expressed.
        if (baseVertex < 0 || !BindVertexShader())
            return D3DERR_INVALIDCALL;
        // Binds the indices again only when the base vertex changes. For draws with the bases 0,
        // 100 and 100 on a new device, only the second one calls SetIndices.
        if (m_bound.baseVertex != UINT(baseVertex)) {
            m_bound.baseVertex = UINT(baseVertex);
            m_device->SetIndices(m_bound.indices, m_bound.baseVertex);
        }
        return m_device->DrawIndexedPrimitive(type, minIndex, vertices, firstIndex, primitiveCount);
    }
    HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitiveCount, const void* data, UINT stride) override {
        // Direct3D clears vertex stream 0 after such a draw, so callers must set their vertex
        // buffer again before the next DrawPrimitive.
        return BindVertexShader() ? m_device->DrawPrimitiveUP(type, primitiveCount, data, stride) : D3DERR_INVALIDCALL;
    }

private:
    // Sends the vertex shader and the vertex layout. Direct3D 8 needs both in one call, so this has to wait until
    // something is drawn. Returns false if there is no shader for this layout.
    bool BindVertexShader() {
        if (m_bound.isVertexShaderStale) {
            const DWORD handle = GetVertexShaderHandle();
            // A handle of 0 never reaches the device. After a failure the shader stays stale, so
            // the next draw call tries again instead of drawing with an old shader.
            m_bound.isVertexShaderStale = !handle || FAILED(m_device->SetVertexShader(handle));
        }
        return !m_bound.isVertexShaderStale;
    }

    // Returns the handle for the device's SetVertexShader, or 0 if the shader can't be used with the current layout.
    // Without a shader, this is the vertex format, which Direct3D 8 accepts in place of a handle.
    DWORD GetVertexShaderHandle() const {
        // If no format has been set either, this is 0 and nothing is drawn.
        if (!m_bound.vertexShader)
            return m_bound.fvf;
        // A shader's handle is made for the elements of a declaration, so a vertex format isn't
        // enough. After SetFVF, which drops the declaration, draws with a shader fail until a
        // declaration is set again.
        return m_bound.declaration ? m_bound.vertexShader->GetHandle(m_bound.declaration->elements) : 0;
    }

    DxRef<IDirect3DDevice8> m_device;
    // Holds what Direct3D 8 can't take piece by piece, and keeps the bound shaders and declaration
    // alive. The defaults describe a device that was just created or reset, so Reset can simply
    // restore them.
    struct {
        DWORD fvf = 0;
        DxRef<Dx8Declaration>  declaration;
        DxRef<Dx8VertexShader> vertexShader;
        bool isVertexShaderStale = true;          // the device doesn't have these three yet
        DxRef<Dx8PixelShader>  pixelShader;
        IDirect3DIndexBuffer9* indices = nullptr; // the device keeps it alive
        UINT baseVertex = 0;
    } m_bound;
};

// Answers questions about the adapters and creates the devices. It keeps no state besides the
// Direct3D 8 object.
class Dx8Direct3D final : public Dx8Object<IDirect3D9> {
public:
    explicit Dx8Direct3D(IDirect3D8* direct3d) : m_direct3d(direct3d) {}

    UINT GetAdapterCount() override { return m_direct3d->GetAdapterCount(); }
    HRESULT GetAdapterIdentifier(UINT adapter, DWORD flags, D3DADAPTER_IDENTIFIER9* identifier) override {
        D3DADAPTER_IDENTIFIER8 identifier8 = {};
        // Direct3D 8 looks up the driver's certification unless told otherwise, which can take a
        // second or more. Direct3D 9 skips this by default, so the flag gives callers the
        // behaviour they expect.
        const HRESULT result = m_direct3d->GetAdapterIdentifier(adapter, flags | D3DENUM_NO_WHQL_LEVEL, &identifier8);
        *identifier = {};
        // Copied field by field because the two structures differ. Whatever has no source here,
        // such as DeviceName, stays zero.
        identifier->DriverVersion = identifier8.DriverVersion;
        identifier->VendorId = identifier8.VendorId;
        identifier->DeviceId = identifier8.DeviceId;
        identifier->SubSysId = identifier8.SubSysId;
        identifier->Revision = identifier8.Revision;
        identifier->WHQLLevel = identifier8.WHQLLevel;
        // Copies the entire array, so the target array must be at least as long as the source.
        std::ranges::copy(identifier8.Driver, identifier->Driver);
        std::ranges::copy(identifier8.Description, identifier->Description);
        std::ranges::copy(identifier8.DeviceIdentifier, identifier->DeviceIdentifier);
        return result;
    }
    // Direct3D 8 lists the modes of all formats together. EnumAdapterModes ignores the format as
    // well, so its indices match this count, and callers must check the format of each mode they
    // get.
    UINT GetAdapterModeCount(UINT adapter, D3DFORMAT) override { return m_direct3d->GetAdapterModeCount(adapter); }
    HRESULT EnumAdapterModes(UINT adapter, D3DFORMAT, UINT index, D3DDISPLAYMODE* mode) override {
        return m_direct3d->EnumAdapterModes(adapter, index, mode);
    }
    HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) override {
        return m_direct3d->GetAdapterDisplayMode(adapter, mode);
    }
    HRESULT GetDeviceCaps(UINT adapter, D3DDEVTYPE type, D3DCAPS9* caps) override {
        return m_direct3d->GetDeviceCaps(adapter, type, caps);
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
                                       D3DMULTISAMPLE_TYPE sampleCount, DWORD*) override {
        // This sample type is new in Direct3D 9. Reporting it as unavailable keeps its value from
        // reaching Direct3D 8, which doesn't know it.
        return sampleCount == D3DMULTISAMPLE_NONMASKABLE
                   ? D3DERR_NOTAVAILABLE
                   : m_direct3d->CheckDeviceMultiSampleType(adapter, type, format, windowed, sampleCount);
    }
    HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD behaviour,
                         D3DPRESENT_PARAMETERS* parameters, IDirect3DDevice9** device) override {
        // Direct3D 8 gets a converted copy, so anything it writes there doesn't reach the caller's
        // parameters.
        D3DPRESENT_PARAMETERS8 converted = ConvertParameters(*parameters);
        DxRef<IDirect3DDevice8> device8;
        const HRESULT result =
            m_direct3d->CreateDevice(adapter, type, focusWindow, behaviour, &converted, device8.Out());
        // If creation fails, the error is passed on and `device` isn't written. Otherwise the
        // wrapper takes over the reference to the real device.
        return FAILED(result) ? result : ReturnObject(new Dx8Device(std::move(device8)), device);
    }

private:
    DxRef<IDirect3D8> m_direct3d;
};

}  // namespace

IDirect3D9* Dx8Create() {
    IDirect3D8* direct3d = Direct3DCreate8(D3D8_SDK_VERSION);
    // Null means that Direct3D 8 isn't available in the requested SDK version, so callers have to
    // check for it.
    return direct3d ? new Dx8Direct3D(direct3d) : nullptr;
}

IDirect3DDevice8& Dx8GetDevice(IDirect3DDevice9& device) {
    // The cast isn't checked, so the device must come from Dx8Direct3D::CreateDevice. The wrapper
    // still owns the result. Vertex shaders or indices that are set directly on it bypass m_bound,
    // and later draw calls won't notice the change.
    return static_cast<Dx8Device&>(device).Get();
}
