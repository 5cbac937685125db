#include "Host/Direct3D/Direct3D8.h"
#include "Host/Direct3D/Device.h"
#include "Host/Direct3D/HostD3d.h"

#include <bit>

namespace {

// Sampler states are texture-stage states here; 0: not one of them.
DWORD SamplerStateOf(DWORD state) {
    switch (state) {
    case D3DTSS_ADDRESSU: return D3DSAMP_ADDRESSU;
    case D3DTSS_ADDRESSV: return D3DSAMP_ADDRESSV;
    case D3DTSS_MAGFILTER: return D3DSAMP_MAGFILTER;
    case D3DTSS_MINFILTER: return D3DSAMP_MINFILTER;
    case D3DTSS_MIPFILTER: return D3DSAMP_MIPFILTER;
    case D3DTSS_MIPMAPLODBIAS: return D3DSAMP_MIPMAPLODBIAS;
    case D3DTSS_MAXANISOTROPY: return D3DSAMP_MAXANISOTROPY;
    }
    return 0;
}

bool ReadDeclaration(const DWORD* declaration, VertexLayout& layout) {
    if (!declaration || *declaration++ != D3DVSD_STREAM(0))
        return false;
    for (; *declaration != D3DVSD_END(); ++declaration) {
        DWORD number = *declaration & 0xFFFF, type = *declaration >> 16 & 0xF;
        if (*declaration != D3DVSD_REG(number, type) || number >= VertexLocations ||
            !layout.Add(number, u8(type), layout.size))
            return false;
    }
    return true;
}

class Device8 final : public Device<IDirect3DDevice8> {
public:
    using Device::Device;

    HRESULT Reset(D3DPRESENT_PARAMETERS8* parameters) override {
        RETURN_ASKED();
        m_vertexShader = m_pixelShader = 0;
        return DeviceOpen(m_core, parameters, m_core.Setup().window,
                          parameters ? parameters->FullScreen_PresentationInterval : 0);
    }
    HRESULT GetDisplayMode(D3DDISPLAYMODE* out) override {
        if (!out)
            return D3DERR_INVALIDCALL;
        *out = DisplayMode();
        return D3D_OK;
    }
    HRESULT GetBackBuffer(UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface8** out) override {
        return BackBuffer(index, type, out);
    }
    void SetGammaRamp(DWORD, const D3DGAMMARAMP* ramp) override {
        if (ramp)
            m_core.SetGamma(*ramp);
    }
    void GetGammaRamp(D3DGAMMARAMP* out) override {
        if (out)
            *out = m_core.Gamma();
    }
    HRESULT ResourceManagerDiscardBytes(DWORD) override { return D3D_OK; }

    HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                          IDirect3DTexture8** out) override {
        RETURN_ASKED();
        return MakeTexture<FlatTexture>({false, width, height, levels, usage, pool, nullptr}, format, out);
    }
    HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DCubeTexture8** out) override {
        RETURN_ASKED();
        return MakeTexture<CubeTexture>({true, edge, edge, levels, usage, pool, nullptr}, format, out);
    }
    HRESULT CreateVertexBuffer(UINT bytes, DWORD, DWORD, D3DPOOL pool, IDirect3DVertexBuffer8** out) override {
        RETURN_ASKED();
        return MakeBuffer<VertexBuffer>(bytes, pool, out);
    }
    HRESULT CreateIndexBuffer(UINT bytes, DWORD, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DIndexBuffer8** out) override {
        RETURN_ASKED();
        return format == D3DFMT_INDEX16 ? MakeBuffer<IndexBuffer>(bytes, pool, out) : D3DERR_INVALIDCALL;
    }
    HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE samples, BOOL,
                               IDirect3DSurface8** out) override {
        RETURN_ASKED();
        return MakeSurface(width, height, format, samples, D3DUSAGE_RENDERTARGET, out);
    }
    HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE samples,
                                      IDirect3DSurface8** out) override {
        RETURN_ASKED();
        return MakeSurface(width, height, format, samples, D3DUSAGE_DEPTHSTENCIL, out);
    }
    HRESULT CreateImageSurface(UINT width, UINT height, D3DFORMAT format, IDirect3DSurface8** out) override {
        RETURN_ASKED();
        return MakeMemorySurface(width, height, format, out);
    }

    HRESULT CopyRects(IDirect3DSurface8* source, const RECT*, UINT count, IDirect3DSurface8* target,
                      const POINT*) override {
        RETURN_ASKED();
        if (!source || !target || count)
            return D3DERR_INVALIDCALL;
        Surface& from = *static_cast<Surface*>(source);
        Surface& to = *static_cast<Surface*>(target);
        return to.InMemory() ? m_core.Read(from, to) : m_core.Copy(from, to);
    }

    HRESULT SetRenderTarget(IDirect3DSurface8* target, IDirect3DSurface8* depth) override {
        RETURN_ASKED();
        Surface* surface = static_cast<Surface*>(target);
        Surface* depthSurface = static_cast<Surface*>(depth);
        if ((surface && !surface->IsTarget()) || (depthSurface && !depthSurface->IsDepth()))
            return D3DERR_INVALIDCALL;
        if (surface)
            m_core.SetTarget(*surface);
        m_core.SetDepth(depthSurface);
        return D3D_OK;
    }
    HRESULT GetRenderTarget(IDirect3DSurface8** out) override {
        if (!out || !m_core.Target())
            return D3DERR_INVALIDCALL;
        *out = m_core.Target();
        (*out)->AddRef();
        return D3D_OK;
    }
    HRESULT GetDepthStencilSurface(IDirect3DSurface8** out) override { return DepthSurface(out); }

    HRESULT SetTransform(DWORD state, const D3DMATRIX* matrix) override {
        return matrix && m_core.Fixed().SetTransform(state, *matrix) ? D3D_OK : D3DERR_INVALIDCALL;
    }
    HRESULT SetLight(DWORD index, const D3DLIGHT8* light) override {
        return light && m_core.Fixed().SetLight(index, *light) ? D3D_OK : D3DERR_INVALIDCALL;
    }
    HRESULT LightEnable(DWORD index, BOOL on) override {
        return m_core.Fixed().EnableLight(index, on) ? D3D_OK : D3DERR_INVALIDCALL;
    }
    HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override {
        // Whole steps of a depth buffer of 16 bits, towards the eye
        if (state == D3DRS_ZBIAS)
            return m_core.SetRenderState(D3DRS_DEPTHBIAS, std::bit_cast<DWORD>(-f32(value) / 65535));
        return m_core.SetRenderState(state, value);
    }
    HRESULT SetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD value) override {
        if (DWORD sampler = SamplerStateOf(state))
            return m_core.SetSamplerState(stage, sampler, value);
        return m_core.SetStageState(stage, state, value);
    }
    HRESULT GetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD* out) override {
        if (!out || stage >= 8 || state >= 32)
            return D3DERR_INVALIDCALL;
        DWORD sampler = SamplerStateOf(state);
        *out = sampler ? m_core.SamplerState(stage, sampler) : m_core.StageState(stage, state);
        return D3D_OK;
    }
    HRESULT ValidateDevice(DWORD* passes) override {
        RETURN_ASKED();
        if (passes)
            *passes = 1;
        return D3D_OK;
    }

    HRESULT CreateVertexShader(const DWORD* declaration, const DWORD* code, DWORD* out, DWORD) override {
        RETURN_ASKED();
        VertexLayout layout;
        std::shared_ptr<VertexSource> source;
        if (out && ReadDeclaration(declaration, layout))
            source = m_core.GetPrograms().ReadVertex(code);
        if (!source)
            return D3DERR_INVALIDCALL;
        *out = m_next += 2;
        VertexShader* shader = new VertexShader(std::move(source));
        m_vertexShaders[*out] = {shader, m_core.LayoutNumber(layout)};
        shader->Release();
        return D3D_OK;
    }
    HRESULT SetVertexShader(DWORD shaderOrFormat) override {
        if (shaderOrFormat & 1) {
            auto found = m_vertexShaders.find(shaderOrFormat);
            if (found == m_vertexShaders.end())
                return D3DERR_INVALIDCALL;
            m_core.SetLayout(found->second.layout);
            m_core.SetVertexShader(found->second.shader.Get());
        } else {
            VertexLayout layout;
            if (shaderOrFormat && !VertexLayoutOfFormat(shaderOrFormat, layout))
                return D3DERR_INVALIDCALL;
            m_core.SetLayout(shaderOrFormat ? m_core.LayoutNumber(layout) : 0);
            m_core.SetVertexShader(nullptr);
        }
        m_vertexShader = shaderOrFormat;
        return D3D_OK;
    }
    HRESULT DeleteVertexShader(DWORD shader) override {
        if (!m_vertexShaders.erase(shader))
            return D3DERR_INVALIDCALL;
        if (m_vertexShader == shader)
            SetVertexShader(0);
        return D3D_OK;
    }
    HRESULT SetVertexShaderConstant(DWORD first, const void* data, DWORD count) override {
        return count > VertexConstants || first > VertexConstants - count
            ? D3DERR_INVALIDCALL : m_core.SetVertexConstants(first, static_cast<const f32*>(data), count);
    }

    HRESULT CreatePixelShader(const DWORD* code, DWORD* out) override {
        RETURN_ASKED();
        std::shared_ptr<PixelSource> source = out ? m_core.GetPrograms().ReadPixel(code) : nullptr;
        if (!source)
            return D3DERR_INVALIDCALL;
        *out = m_next += 2;
        PixelShader* shader = new PixelShader(std::move(source));
        m_pixelShaders[*out] = shader;
        shader->Release();
        return D3D_OK;
    }
    HRESULT SetPixelShader(DWORD shader) override {
        auto found = m_pixelShaders.find(shader);
        if (shader && found == m_pixelShaders.end())
            return D3DERR_INVALIDCALL;
        m_core.SetPixelShader(shader ? found->second.Get() : nullptr);
        m_pixelShader = shader;
        return D3D_OK;
    }
    HRESULT DeletePixelShader(DWORD shader) override {
        if (!m_pixelShaders.erase(shader))
            return D3DERR_INVALIDCALL;
        if (m_pixelShader == shader)
            SetPixelShader(0);
        return D3D_OK;
    }
    HRESULT SetPixelShaderConstant(DWORD first, const void* data, DWORD count) override {
        return count > 8 || first > 8 - count ? D3DERR_INVALIDCALL
                                              : m_core.SetPixelConstants(first, static_cast<const f32*>(data), count);
    }

    HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer8* buffer, UINT stride) override {
        if (stream)
            return D3DERR_INVALIDCALL;
        m_core.SetStream(static_cast<VertexBuffer*>(buffer), stride);
        return D3D_OK;
    }
    HRESULT SetIndices(IDirect3DIndexBuffer8* buffer, UINT baseVertex) override {
        m_core.SetIndices(static_cast<IndexBuffer*>(buffer));
        m_baseVertex = baseVertex;
        return D3D_OK;
    }
    HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, UINT, UINT, UINT firstIndex, UINT primitives) override {
        RETURN_ASKED();
        return m_core.DrawIndexed(type, s32(m_baseVertex), firstIndex, primitives);
    }

    static constexpr u32 VertexConstants = 96;

private:
    struct Shader { Ref<VertexShader> shader; u32 layout = 0; };

    std::unordered_map<DWORD, Shader> m_vertexShaders;
    std::unordered_map<DWORD, Ref<PixelShader>> m_pixelShaders;
    DWORD m_next = 0xFFFFFFFF;                       // the last number given; they are odd
    DWORD m_vertexShader = 0, m_pixelShader = 0;
    UINT  m_baseVertex = 0;
};

class Direct3D8 final : public DeviceMaker<IDirect3D8> {
public:
    HRESULT GetAdapterIdentifier(UINT adapter, DWORD, D3DADAPTER_IDENTIFIER8* out) override {
        RETURN_ASKED();
        return Identify(adapter, out);
    }
    UINT GetAdapterModeCount(UINT adapter) override { return adapter ? 0 : UINT(AdapterGet().modes.size()); }
    HRESULT EnumAdapterModes(UINT adapter, UINT mode, D3DDISPLAYMODE* out) override {
        return Mode(adapter, mode, out);
    }
    HRESULT CheckDeviceMultiSampleType(UINT adapter, D3DDEVTYPE type, D3DFORMAT, BOOL,
                                       D3DMULTISAMPLE_TYPE samples) override {
        RETURN_ASKED();
        return CheckSamples(adapter, type, samples);
    }
    HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD, D3DPRESENT_PARAMETERS8* parameters,
                         IDirect3DDevice8** out) override {
        RETURN_ASKED();
        return Make<Device8>(adapter, type, focusWindow, parameters,
                             parameters ? parameters->FullScreen_PresentationInterval : 0, out);
    }

private:
    void AddVersionCaps(D3DCAPS9& caps) const override {
        caps.Caps2 = D3DCAPS2_FULLSCREENGAMMA | D3DCAPS2_CANRENDERWINDOWED;
        caps.VertexProcessingCaps = 0x3B;            // and vertices may have indices of four bytes
        caps.VertexShaderVersion = 0xFFFE0101;
        caps.MaxVertexShaderConst = Device8::VertexConstants;
        caps.PixelShaderVersion = 0xFFFF0104;
    }
};

} // namespace

IDirect3D8* Direct3DCreate8(UINT version) {
    return version == D3D8_SDK_VERSION && AdapterGet().usable ? new Direct3D8 : nullptr;
}

void HostD3dPrepare(IDirect3DDevice8* device) {
    static_cast<Device8*>(device)->GetCore().Prepare();
}
