/*
 * Implements the Direct3D 8 interfaces on top of a core that takes Direct3D 9 states.
 * Direct3DCreate8 makes the factory, whose CreateDevice makes a Device8, and that passes state and
 * draws on to m_core. What differs between the two versions is translated on the way:
 * texture-stage states that became sampler states, the depth bias, vertex declarations given as
 * tokens, and shaders identified by numbers. Device8 itself keeps the tables from number to
 * shader, the current numbers and the base vertex. A shader has to be created before its number
 * can be set, and SetIndices supplies the base vertex that later indexed draws use.
 */
#include "Host/Direct3D/Direct3D8.h"
#include "Host/Direct3D/Device.h"
#include "Host/Direct3D/HostD3d.h"

#include <bit>

namespace {

// Returns the sampler state of Direct3D 9 that replaces a texture-stage state of Direct3D 8, or 0 if there is none.
DWORD SamplerStateFromStageState(DWORD state) {
    // 0 can stand for "none" because the sampler states of Direct3D 9 start at 1. A state that
    // isn't listed here stays a texture-stage state for both the setter and the getter below.
    switch (state) {
    case D3DTSS_ADDRESSU: return D3DSAMP_ADDRESSU;
    case D3DTSS_ADDRESSV: return D3DSAMP_ADDRESSV;
    case D3DTSS_MAGFILTER: return D3DSAMP_MAGFILTER;
    case D3DTSS_MINFILTER: return D3DSAMP_MINFILTER;
    case D3DTSS_MIPFILTER: return D3DSAMP_MIPFILTER;
    case D3DTSS_MIPMAPLODBIAS: return D3DSAMP_MIPMAPLODBIAS;
    case D3DTSS_MAXANISOTROPY: return D3DSAMP_MAXANISOTROPY;
    }
    // Both callers test for this 0 to choose between the sampler states and the stage states of
    // the core.
    return 0;
}

// Converts a vertex declaration, see Direct3D8.h. Returns false if anything in it isn't supported.
bool ReadDeclaration(const DWORD* declaration, VertexLayout& layout) {
    // The first token has to select stream 0, the only stream that SetStreamSource accepts.
    if (!declaration || declaration[0] != D3DVSD_STREAM(0))
        return false;
    // The array carries no length, so the loop runs until the end mark or the first token that
    // isn't supported. A declaration with no registers between stream and end mark is accepted.
    for (const DWORD* token = declaration + 1; *token != D3DVSD_END(); ++token) {
        // For example, 0x40020003 gives number 3 and type 2, a normal of three floats. Only four
        // bits of the type are kept, so 0x40100003 gives type 0, is rebuilt as 0x40000003 and is
        // therefore refused below.
        const DWORD number = *token & 0xFFFF, type = *token >> 16 & 0xF;
        // A register token consists of only these two values. So if they are enough to rebuild the token, it is a
        // register token.
        const bool isRegister = *token == D3DVSD_REG(number, type);
        // The number is checked before Add sees it. Passing the layout's current size places a
        // register after those already added, so the order of the tokens matters. After a failure
        // the layout can hold the earlier registers, and the caller has to drop it.
        if (!isRegister || number >= VertexLocationCount || !layout.Add(number, u8(type), layout.size))
            return false;
    }
    return true;
}

// The device that programs draw with. Functions of IDirect3DDevice8 that aren't overridden here
// come from the Device template. Interface pointers passed in are cast to the concrete resource
// classes without a check, so they must come from this implementation.
class Device8 final : public Device<IDirect3DDevice8> {
public:
    using Device::Device;

    HRESULT Reset(D3DPRESENT_PARAMETERS8* parameters) override {
        RETURN_TEST_FAILURE();
        // Only the current numbers are cleared. Both shader tables stay, so numbers handed out
        // before a reset can still be set or deleted after it.
        m_vertexShader = m_pixelShader = 0;
        // The interval is passed separately because its field has a different name in the
        // parameters of Direct3D 9. The test for null only protects this read; DeviceOpen receives
        // the null pointer itself.
        return DeviceOpen(m_core, parameters, m_core.Setup().window,
                          parameters ? parameters->FullScreen_PresentationInterval : 0);
    }
    HRESULT GetDisplayMode(D3DDISPLAYMODE* mode) override {
        if (!mode)
            return D3DERR_INVALIDCALL;
        *mode = DisplayMode();
        return D3D_OK;
    }
    HRESULT GetBackBuffer(UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface8** surface) override {
        return GetBackBufferSurface(index, type, surface);
    }
    void SetGammaRamp(DWORD, const D3DGAMMARAMP* ramp) override {
        if (ramp)
            m_core.SetGamma(*ramp);
    }
    void GetGammaRamp(D3DGAMMARAMP* ramp) override {
        if (ramp)
            *ramp = m_core.Gamma();
    }
    // There is nothing to discard on request, so the call has no effect and reports success.
    HRESULT ResourceManagerDiscardBytes(DWORD) override { return D3D_OK; }

    HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                          IDirect3DTexture8** texture) override {
        RETURN_TEST_FAILURE();
        return MakeTexture<Texture2D>({false, width, height, levels, usage, pool, nullptr}, format, texture);
    }
    HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DCubeTexture8** texture) override {
        RETURN_TEST_FAILURE();
        // The faces of a cube are square, so the edge serves as both width and height. The leading
        // true is what sets this description apart from the one in CreateTexture.
        return MakeTexture<CubeTexture>({true, edge, edge, levels, usage, pool, nullptr}, format, texture);
    }
    // Usage and vertex format are ignored; only the size and the pool reach the buffer.
    HRESULT CreateVertexBuffer(UINT bytes, DWORD, DWORD, D3DPOOL pool, IDirect3DVertexBuffer8** buffer) override {
        RETURN_TEST_FAILURE();
        return MakeBuffer<VertexBuffer>(bytes, pool, buffer);
    }
    HRESULT CreateIndexBuffer(UINT bytes, DWORD, D3DFORMAT format, D3DPOOL pool,
                              IDirect3DIndexBuffer8** buffer) override {
        RETURN_TEST_FAILURE();
        // Only 16-bit indices are supported. Any other format, such as D3DFMT_INDEX32, fails
        // before a buffer is made.
        return format == D3DFMT_INDEX16 ? MakeBuffer<IndexBuffer>(bytes, pool, buffer) : D3DERR_INVALIDCALL;
    }
    HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE sampleCount, BOOL,
                               IDirect3DSurface8** surface) override {
        RETURN_TEST_FAILURE();
        // Render targets and depth surfaces share MakeSurface and differ only in the usage passed.
        return MakeSurface(width, height, format, sampleCount, D3DUSAGE_RENDERTARGET, surface);
    }
    HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE sampleCount,
                                      IDirect3DSurface8** surface) override {
        RETURN_TEST_FAILURE();
        return MakeSurface(width, height, format, sampleCount, D3DUSAGE_DEPTHSTENCIL, surface);
    }
    HRESULT CreateImageSurface(UINT width, UINT height, D3DFORMAT format, IDirect3DSurface8** surface) override {
        RETURN_TEST_FAILURE();
        return MakeMemorySurface(width, height, format, surface);
    }

    HRESULT CopyRects(IDirect3DSurface8* source, const RECT*, UINT count, IDirect3DSurface8* target,
                      const POINT*) override {
        RETURN_TEST_FAILURE();
        // A count of 0 means the whole surface in Direct3D 8. Lists of rectangles aren't
        // supported, which is why the rectangle and point arguments have no names.
        if (!source || !target || count)
            return D3DERR_INVALIDCALL;
        Surface& sourceSurface = *static_cast<Surface*>(source);
        Surface& targetSurface = *static_cast<Surface*>(target);
        // The target decides the direction: a surface in memory is filled by reading back, any
        // other by a copy within the core.
        return targetSurface.IsInMemory() ? m_core.ReadBack(sourceSurface, targetSurface)
                                          : m_core.Copy(sourceSurface, targetSurface);
    }

    HRESULT SetRenderTarget(IDirect3DSurface8* target, IDirect3DSurface8* depth) override {
        RETURN_TEST_FAILURE();
        Surface* surface = static_cast<Surface*>(target);
        Surface* depthSurface = static_cast<Surface*>(depth);
        // Both surfaces are checked before either is set, so a depth surface of the wrong kind
        // leaves the current target unchanged. Null passes the check for both.
        if ((surface && !surface->IsTarget()) || (depthSurface && !depthSurface->IsDepth()))
            return D3DERR_INVALIDCALL;
        if (surface)
            m_core.SetTarget(*surface);
        // Unlike a null target, a null depth surface is passed on and doesn't mean "keep the
        // current one".
        m_core.SetDepth(depthSurface);
        return D3D_OK;
    }
    HRESULT GetRenderTarget(IDirect3DSurface8** surface) override {
        // On failure the caller's pointer isn't written. On success the surface gets a reference
        // that the caller has to release.
        if (!surface || !m_core.Target())
            return D3DERR_INVALIDCALL;
        *surface = m_core.Target();
        (*surface)->AddRef();
        return D3D_OK;
    }
    HRESULT GetDepthStencilSurface(IDirect3DSurface8** surface) override { return GetDepthSurface(surface); }

    HRESULT SetTransform(DWORD state, const D3DMATRIX* matrix) override {
        // The null test comes first, so the matrix is dereferenced only if there is one. A state
        // that the fixed vertex stage refuses is reported as an invalid call.
        return matrix && m_core.GetFixedVertices().SetTransform(state, *matrix) ? D3D_OK : D3DERR_INVALIDCALL;
    }
    HRESULT SetLight(DWORD index, const D3DLIGHT8* light) override {
        return light && m_core.GetFixedVertices().SetLight(index, *light) ? D3D_OK : D3DERR_INVALIDCALL;
    }
    HRESULT LightEnable(DWORD index, BOOL isEnabled) override {
        return m_core.GetFixedVertices().EnableLight(index, isEnabled) ? D3D_OK : D3DERR_INVALIDCALL;
    }
    // Render states are DWORDs, but D3DRS_DEPTHBIAS expects a float, so the bits of the float are
    // passed. A D3DRS_ZBIAS of 16, for example, becomes -16 / 65535, about -0.000244.
    HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override {
        // The bias is in steps of a 16-bit depth buffer, towards the camera.
        if (state == D3DRS_ZBIAS)
            return m_core.SetRenderState(D3DRS_DEPTHBIAS, std::bit_cast<DWORD>(-f32(value) / 65535));
        return m_core.SetRenderState(state, value);
    }
    HRESULT SetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD value) override {
        if (DWORD sampler = SamplerStateFromStageState(state))
            return m_core.SetSamplerState(stage, sampler, value);
        return m_core.SetStageState(stage, state, value);
    }
    HRESULT GetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD* value) override {
        // Stages 0 to 7 and states 0 to 31 can be read; anything else fails without writing the
        // value.
        if (!value || stage >= 8 || state >= 32)
            return D3DERR_INVALIDCALL;
        // The lookup has to be the same as in SetTextureStageState, or a value would be read from
        // a different place than it was written to.
        DWORD sampler = SamplerStateFromStageState(state);
        *value = sampler ? m_core.SamplerState(stage, sampler) : m_core.StageState(stage, state);
        return D3D_OK;
    }
    HRESULT ValidateDevice(DWORD* passes) override {
        RETURN_TEST_FAILURE();
        // The answer is one pass whatever the current state is, and a null pointer is accepted.
        if (passes)
            *passes = 1;
        return D3D_OK;
    }

    HRESULT CreateVertexShader(const DWORD* declaration, const DWORD* code, DWORD* number, DWORD) override {
        RETURN_TEST_FAILURE();
        VertexLayout layout;
        if (!number || !ReadDeclaration(declaration, layout))
            return D3DERR_INVALIDCALL;
        // The number is written only after both the declaration and the code were accepted, so a
        // failed call uses up no number.
        std::shared_ptr<CompiledVertexShader> compiled = m_core.GetPrograms().CompileVertexShader(code);
        if (!compiled)
            return D3DERR_INVALIDCALL;
        *number = MakeShaderNumber();
        // The layout is registered once here and its id kept beside the program, so that
        // SetVertexShader can set the two together.
        m_vertexShaders[*number] = {RefFromNew(new VertexShader(std::move(compiled))), m_core.RegisterLayout(layout)};
        return D3D_OK;
    }
    HRESULT SetVertexShader(DWORD shaderOrFormat) override {
        const bool isShader = shaderOrFormat & 1;    // see MakeShaderNumber
        if (isShader) {
            // The lookup comes before any change, so an unknown number leaves the current shader
            // and layout in place.
            auto found = m_vertexShaders.find(shaderOrFormat);
            if (found == m_vertexShaders.end())
                return D3DERR_INVALIDCALL;
            m_core.SetLayout(found->second.layoutId);
            m_core.SetVertexShader(found->second.shader.Get());
        } else if (shaderOrFormat) {
            // A vertex format, such as D3DFVF_XYZ | D3DFVF_NORMAL | D3DFVF_TEX1 = 0x112, supplies
            // only a layout. The vertex shader is cleared.
            VertexLayout layout;
            if (!VertexLayoutFromFvf(shaderOrFormat, layout))
                return D3DERR_INVALIDCALL;
            m_core.SetLayout(m_core.RegisterLayout(layout));
            m_core.SetVertexShader(nullptr);
        } else {                                     // neither a shader nor a format
            m_core.SetLayout(0);
            m_core.SetVertexShader(nullptr);
        }
        // Reached only on success, so this names what the core was last given. DeleteVertexShader
        // relies on it.
        m_vertexShader = shaderOrFormat;
        return D3D_OK;
    }
    HRESULT DeleteVertexShader(DWORD shader) override {
        // The result of erase is the number of entries removed, so 0 means that the shader doesn't
        // exist.
        if (!m_vertexShaders.erase(shader))
            return D3DERR_INVALIDCALL;
        // Setting 0 takes the branch that needs no table entry, so it works although the entry is
        // already gone.
        if (m_vertexShader == shader)
            SetVertexShader(0);
        return D3D_OK;
    }
    HRESULT SetVertexShaderConstant(DWORD first, const void* data, DWORD count) override {
        // The count is tested first so that the subtraction can't wrap. With a count of 6, first
        // may be at most 90. Testing first + count instead would let first = 0xFFFFFFFF with a
        // count of 2 wrap to 1 and pass.
        if (count > VertexConstantCount || first > VertexConstantCount - count)
            return D3DERR_INVALIDCALL;
        return m_core.SetVertexConstants(first, static_cast<const f32*>(data), count);
    }

    HRESULT CreatePixelShader(const DWORD* code, DWORD* number) override {
        RETURN_TEST_FAILURE();
        if (!number)
            return D3DERR_INVALIDCALL;
        std::shared_ptr<CompiledPixelShader> compiled = m_core.GetPrograms().CompilePixelShader(code);
        if (!compiled)
            return D3DERR_INVALIDCALL;
        *number = MakeShaderNumber();
        m_pixelShaders[*number] = RefFromNew(new PixelShader(std::move(compiled)));
        return D3D_OK;
    }
    HRESULT SetPixelShader(DWORD shader) override {
        auto found = m_pixelShaders.find(shader);
        // 0 is never a key, so the search fails for it too, but it is valid and means no pixel
        // shader. The iterator is used below only for other numbers.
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
        // Same order of tests as for vertex constants: with a count of 3, first may be at most 5.
        if (count > PixelConstantCount || first > PixelConstantCount - count)
            return D3DERR_INVALIDCALL;
        return m_core.SetPixelConstants(first, static_cast<const f32*>(data), count);
    }

    HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer8* buffer, UINT stride) override {
        if (stream)
            return D3DERR_INVALIDCALL;
        m_core.SetStream(static_cast<VertexBuffer*>(buffer), stride);
        return D3D_OK;
    }
    HRESULT SetIndices(IDirect3DIndexBuffer8* buffer, UINT baseVertex) override {
        m_core.SetIndices(static_cast<IndexBuffer*>(buffer));
        // Direct3D 8 gives the base vertex together with the indices, while the core wants it with
        // each draw, so it is kept until then.
        m_baseVertex = baseVertex;
        return D3D_OK;
    }
    HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, UINT minIndex, UINT vertices, UINT firstIndex,
                                 UINT primitiveCount) override {
        RETURN_TEST_FAILURE();
        // The core takes a signed base vertex, so 0xFFFFFFFF arrives as -1.
        return m_core.DrawIndexed(type, s32(m_baseVertex), minIndex, vertices, firstIndex, primitiveCount);
    }

    // Public because Direct3D8::AddVersionCaps reports the vertex count to programs.
    static constexpr u32 VertexConstantCount = 96, PixelConstantCount = 8;

private:
    // A program and the id of the layout it was created with. Direct3D 8 ties the declaration to
    // the shader.
    struct Shader { Ref<VertexShader> shader; u32 layoutId = 0; };

    // Returns 1, 3, 5 and so on. Shaders have odd numbers because SetVertexShader also accepts vertex formats, whose
    // values are even.
    DWORD MakeShaderNumber() {
        // Vertex and pixel shaders draw from the same counter, so a number is never in both tables
        // and a vertex shader's number is refused by SetPixelShader.
        m_lastNumber += 2;
        return m_lastNumber;
    }

    std::unordered_map<DWORD, Shader> m_vertexShaders;
    std::unordered_map<DWORD, Ref<PixelShader>> m_pixelShaders;
    DWORD m_lastNumber = 0xFFFFFFFF;                 // of a shader; adding 2 gives the first one, 1
    // The vertex value can also be a vertex format; 0 means none.
    DWORD m_vertexShader = 0, m_pixelShader = 0;
    UINT  m_baseVertex = 0;
};

// Creates devices and answers questions about the adapter. The work is done by DeviceFactory; this
// class adds the signatures and capabilities of Direct3D 8.
class Direct3D8 final : public DeviceFactory<IDirect3D8> {
public:
    HRESULT GetAdapterIdentifier(UINT adapter, DWORD, D3DADAPTER_IDENTIFIER8* identifier) override {
        RETURN_TEST_FAILURE();
        return GetIdentifier(adapter, identifier);
    }
    // Only adapter 0 has modes.
    UINT GetAdapterModeCount(UINT adapter) override { return adapter ? 0 : UINT(AdapterGet().modes.size()); }
    HRESULT EnumAdapterModes(UINT adapter, UINT index, D3DDISPLAYMODE* mode) override {
        return GetMode(adapter, index, mode);
    }
    HRESULT CheckDeviceMultiSampleType(UINT adapter, D3DDEVTYPE type, D3DFORMAT, BOOL,
                                       D3DMULTISAMPLE_TYPE sampleCount) override {
        RETURN_TEST_FAILURE();
        return CheckSampleCount(adapter, type, sampleCount);
    }
    HRESULT CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD, D3DPRESENT_PARAMETERS8* parameters,
                         IDirect3DDevice8** device) override {
        RETURN_TEST_FAILURE();
        return MakeDevice<Device8>(adapter, type, focusWindow, parameters,
                                   parameters ? parameters->FullScreen_PresentationInterval : 0, device);
    }

private:
    // These assignments replace whatever the fields held before.
    void AddVersionCaps(D3DCAPS9& caps) const override {
        caps.Caps2 = D3DCAPS2_FULLSCREENGAMMA | D3DCAPS2_CANRENDERWINDOWED;
        caps.VertexProcessingCaps = 0x3B;            // and D3DVTXPCAPS_NO_VSDT_UBYTE4 isn't set: vertices can have
                                                     // indices of four bytes
        caps.VertexShaderVersion = 0xFFFE0101;
        // This is the limit that SetVertexShaderConstant enforces, so the two can't disagree.
        caps.MaxVertexShaderConst = Device8::VertexConstantCount;
        caps.PixelShaderVersion = 0xFFFF0104;
    }
};

} // namespace

IDirect3D8* Direct3DCreate8(UINT version) {
    // The version is compared first, so a wrong one fails without asking for the adapter.
    return version == D3D8_SDK_VERSION && AdapterGet().usable ? new Direct3D8 : nullptr;
}

// The device must have been created by Direct3D8::CreateDevice, since the cast isn't checked.
void HostD3dPrepare(IDirect3DDevice8* device) {
    static_cast<Device8*>(device)->GetCore().Prepare();
}
