/*
 * Checks the arguments of Direct3D calls and passes the valid ones to Core, which holds the state
 * and does the drawing. The factory starts the chain: MakeDevice creates a Core, opens it through
 * DeviceOpen, and wraps it in a device object whose methods forward to it. The two class templates
 * take the interface as a parameter, so both versions of Direct3D share one set of checks. Objects
 * are handed out with a reference that the caller must release. Tests can make chosen methods fail
 * before these do any work.
 */
#pragma once
#include "Host/Direct3D/Adapter.h"
#include "Host/Direct3D/Core.h"

#include <algorithm>
#include <bit>

// The shared part of the devices of Direct3D 8 and 9: the functions with the same name and arguments, and the checks
// before an object is created.

// Returns the result that a test has requested for the next calls of a method (HostD3dFail), or D3D_OK.
HRESULT DeviceGetTestFailure(const char* method);

// `__func__` is the bare method name, so a failure requested for "Present" applies to the method
// of that name in whichever class uses the macro. It belongs at the top of a method, so that a
// requested failure leaves the state untouched. D3D_OK is 0, so any other result makes the method
// return.
#define RETURN_TEST_FAILURE() \
    if (HRESULT failure = DeviceGetTestFailure(__func__)) \
        return failure

// Depth formats are decided by the usage alone, without the format table. Otherwise a render
// target or a plain surface needs a format that can be drawn to, and a texture without that usage
// needs one that can be sampled.
bool IsFormatSupported(DWORD usage, D3DRESOURCETYPE type, D3DFORMAT format);
// The adapter's table is indexed by the sample count, and an entry counts as supported if it holds
// its own index: 4 samples pass if entry 4 is 4. Counts beyond the table fail, and no
// multisampling always passes.
bool IsSampleCountSupported(D3DMULTISAMPLE_TYPE type);

// In pixels, for the longer edge. It also bounds the levels: 16384 gives 15, numbered 0 to 14,
// which fit into the 4 bits that Surface::MakeFramebufferKey has for a level. With 65536, level 16
// would spill into the resource id.
constexpr u32 DeviceMaxSurfaceEdge = 16384;

// Creates or resets a device, if the parameters are valid. `Parameters` is the D3DPRESENT_PARAMETERS of Direct3D 8 or
// 9.
template <typename Parameters>
HRESULT DeviceOpen(Core& core, const Parameters* parameters, HWND focusWindow, UINT interval) {
    if (!parameters)
        return D3DERR_INVALIDCALL;
    const Parameters& p = *parameters;
    // The focus window is only the fallback for parameters that don't name a window.
    HWND window = p.hDeviceWindow ? p.hDeviceWindow : focusWindow;
    bool isFormatValid = p.BackBufferFormat == D3DFMT_X8R8G8B8 || p.BackBufferFormat == D3DFMT_A8R8G8B8 ||
                         p.BackBufferFormat == D3DFMT_R5G6B5 || p.BackBufferFormat == D3DFMT_UNKNOWN;
    // The depth format is ignored, and may hold anything, while the automatic depth surface is
    // off.
    bool isDepthValid = !p.EnableAutoDepthStencil ||
                        IsFormatSupported(D3DUSAGE_DEPTHSTENCIL, D3DRTYPE_SURFACE, p.AutoDepthStencilFormat);
    if (!window || !p.BackBufferWidth || !p.BackBufferHeight || !isFormatValid || !isDepthValid)
        return D3DERR_INVALIDCALL;
    if (!IsSampleCountSupported(p.MultiSampleType))
        return D3DERR_NOTAVAILABLE;
    // An unknown back buffer format is 0 and becomes X8R8G8B8 here, so the core gets a definite
    // one. For the depth format, 0 stays and means that no depth surface is wanted.
    return core.Open({
        .width = p.BackBufferWidth,
        .height = p.BackBufferHeight,
        .format = p.BackBufferFormat ? p.BackBufferFormat : D3DFMT_X8R8G8B8,
        .sampleCount = p.MultiSampleType,
        .window = window,
        .isWindowed = p.Windowed != 0,
        .depthFormat = p.EnableAutoDepthStencil ? p.AutoDepthStencilFormat : D3DFMT_UNKNOWN,
        .interval = interval,
    });
}

// Counts its own references instead of deriving from RefCounted, because the last Release has to
// close the core before the device is deleted.
template <typename Interface>
class Device : public Interface {
public:
    // Doesn't call AddUser, because the core's user count already starts at 1 for the device.
    explicit Device(Core& core) : m_core(core) {}

    u32 AddRef() override { return ++m_references; }
    u32 Release() override {
        u32 remaining = --m_references;
        if (!remaining) {
            // Treat `m_core` as gone after this call: the core is deleted with its last user, and
            // the device is one of them. Resources that the program still holds can keep the core
            // alive longer than the device.
            m_core.Close();
            delete this;
        }
        return remaining;
    }

    // The device is never lost, except if a test requests it.
    HRESULT TestCooperativeLevel() override {
        RETURN_TEST_FAILURE();
        return D3D_OK;
    }
    // The rectangles, the other window and the dirty region are ignored. The core presents to the
    // window from its setup.
    HRESULT Present(const RECT*, const RECT*, HWND, const void*) override {
        RETURN_TEST_FAILURE();
        m_core.Present();
        return D3D_OK;
    }

    HRESULT UpdateTexture(IDirect3DBaseTexture* systemSource, IDirect3DBaseTexture* target) override {
        RETURN_TEST_FAILURE();
        Texture* sourceTexture = TextureFromInterface(systemSource);
        Texture* targetTexture = TextureFromInterface(target);
        if (!sourceTexture || !targetTexture)
            return D3DERR_INVALIDCALL;
        const Texture::Shape& sourceShape = sourceTexture->GetShape();
        const Texture::Shape& targetShape = targetTexture->GetShape();
        // Pixels go only from system memory to the default pool, and the shapes must match in
        // everything but usage, so that each face and level of the source has a counterpart of the
        // same size.
        const bool arePoolsValid = sourceShape.pool == D3DPOOL_SYSTEMMEM && targetShape.pool == D3DPOOL_DEFAULT;
        const bool isTypeEqual = sourceShape.format == targetShape.format && sourceShape.isCube == targetShape.isCube;
        const bool isSizeEqual = sourceShape.width == targetShape.width && sourceShape.height == targetShape.height &&
                                 sourceShape.levelCount == targetShape.levelCount;
        if (!arePoolsValid || !isTypeEqual || !isSizeEqual)
            return D3DERR_INVALIDCALL;
        targetTexture->UploadChangesFrom(*sourceTexture);
        return D3D_OK;
    }

    HRESULT BeginScene() override {
        RETURN_TEST_FAILURE();
        return D3D_OK;
    }
    HRESULT EndScene() override { return D3D_OK; }

    HRESULT Clear(DWORD count, const void*, DWORD flags, D3DCOLOR color, f32 z, DWORD stencil) override {
        // Lists of rectangles are rejected, because Core::Clear has no parameter for them. So are
        // calls without flags or with unknown ones.
        if (count || !flags || flags & ~(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL))
            return D3DERR_INVALIDCALL;
        m_core.Clear(flags, color, z, stencil);
        return D3D_OK;
    }
    HRESULT SetViewport(const D3DVIEWPORT9* viewport) override {
        // The fields are unsigned, so a negative number that was converted arrives as a huge one
        // and fails here. The limit also keeps sums such as X + Width at 2^21 or less, far from
        // overflowing.
        if (!viewport || std::max({viewport->X, viewport->Y, viewport->Width, viewport->Height}) > 1u << 20)
            return D3DERR_INVALIDCALL;
        m_core.SetViewport(*viewport);
        return D3D_OK;
    }

    // The engine uses only white materials and no clip planes, so these functions only check their arguments.
    HRESULT SetMaterial(const D3DMATERIAL9* material) override { return material ? D3D_OK : D3DERR_INVALIDCALL; }
    HRESULT SetClipPlane(DWORD index, const f32* plane) override {
        return plane && index < 6 ? D3D_OK : D3DERR_INVALIDCALL;
    }
    HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture* texture) override {
        return m_core.SetTexture(stage, texture);
    }

    HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT firstVertex, UINT primitiveCount) override {
        RETURN_TEST_FAILURE();
        return m_core.Draw(type, firstVertex, primitiveCount);
    }
    HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitiveCount, const void* data, UINT stride) override {
        RETURN_TEST_FAILURE();
        return m_core.DrawFromMemory(type, primitiveCount, data, stride);
    }

    Core& GetCore() const { return m_core; }

protected:
    // Protected, so that outside code has to use Release, and virtual, so that `delete this` also
    // destroys the derived device.
    virtual ~Device() = default;

    // A windowed device reports the desktop's size, a fullscreen one its back buffer's. The format
    // never has alpha: fullscreen at 800 x 600 with A8R8G8B8 gives 800 x 600 with X8R8G8B8. The
    // other fields stay those of the desktop.
    D3DDISPLAYMODE DisplayMode() const {
        const PresentSetup& setup = m_core.Setup();
        D3DDISPLAYMODE mode = AdapterGet().desktopMode;
        if (!setup.isWindowed) {
            mode.Width = setup.width;
            mode.Height = setup.height;
        }
        mode.Format = setup.format == D3DFMT_R5G6B5 ? D3DFMT_R5G6B5 : D3DFMT_X8R8G8B8;
        return mode;
    }

    HRESULT GetBackBufferSurface(UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface** surface) const {
        // There is a single back buffer, so only index 0 and type 0 are valid.
        if (index || type || !surface || !m_core.BackBuffer())
            return D3DERR_INVALIDCALL;
        *surface = m_core.BackBuffer();
        (*surface)->AddRef();
        return D3D_OK;
    }

    HRESULT GetDepthSurface(IDirect3DSurface** surface) const {
        if (!surface)
            return D3DERR_INVALIDCALL;
        *surface = m_core.Depth();
        // Without a depth surface the caller gets null along with the error, and AddRef must not
        // be reached.
        if (!*surface)
            return D3DERR_NOTFOUND;
        (*surface)->AddRef();
        return D3D_OK;
    }

    // The following functions check the arguments and create an object.
    template <typename Object, typename ObjectInterface>
    HRESULT MakeTexture(Texture::Shape shape, D3DFORMAT format, ObjectInterface** texture) {
        // For 256 x 64 the longer edge gives bit_width(256) = 9 levels, from 256 down to 1. For an
        // edge of 100 it gives 7: 100, 50, 25, 12, 6, 3, 1.
        const u32 longerEdge = std::max(shape.width, shape.height);
        const u32 maxLevelCount = u32(std::bit_width(longerEdge));       // each level halves the edge, down to 1
        if (!shape.levelCount)                       // 0 requests all levels
            shape.levelCount = maxLevelCount;
        // Can be null at this point. IsFormatSupported below rejects such formats, as the depth
        // usage that would skip its table lookup isn't in `supportedUsage`. A texture that gets
        // created therefore has a format.
        shape.format = FormatFind(format);

        const DWORD supportedUsage = D3DUSAGE_RENDERTARGET | D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY;
        const bool isSizeValid =
            shape.width && shape.height && longerEdge <= DeviceMaxSurfaceEdge && shape.levelCount <= maxLevelCount;
        const bool isUsageValid =
            !(shape.usage & ~supportedUsage) && IsFormatSupported(shape.usage, D3DRTYPE_TEXTURE, format);
        // Render targets must be in the default pool. Other textures can use any pool up to system
        // memory, the last one accepted.
        const bool isPoolValid =
            shape.usage & D3DUSAGE_RENDERTARGET ? shape.pool == D3DPOOL_DEFAULT : shape.pool <= D3DPOOL_SYSTEMMEM;
        if (!texture || !isSizeValid || !isUsageValid || !isPoolValid)
            return D3DERR_INVALIDCALL;
        *texture = new Object(m_core, shape);
        // Unlike MakeBuffer, this doesn't allocate OpenGL storage, so success doesn't mean that
        // the graphics card has room. Texture::Upload reports that later.
        return D3D_OK;
    }

    template <typename Object, typename ObjectInterface>
    HRESULT MakeBuffer(UINT bytes, D3DPOOL pool, ObjectInterface** buffer) {
        if (!buffer || !bytes || pool > D3DPOOL_SYSTEMMEM)
            return D3DERR_INVALIDCALL;
        Object* object = new Object(m_core, bytes, pool);
        if (!object->buffer.Allocate()) {
            // The new object has just one reference, so this deletes it. The caller's pointer is
            // written only on success.
            object->Release();
            return E_OUTOFMEMORY;
        }
        *buffer = object;
        return D3D_OK;
    }

    HRESULT MakeSurface(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE sampleCount, DWORD usage,
                        IDirect3DSurface** surface) {
        // A render target in the back buffer's format is accepted even if the format table doesn't
        // list that format as drawable.
        bool hasBackBufferFormat = usage & D3DUSAGE_RENDERTARGET && format == m_core.Setup().format;
        if (!surface || !width || !height || std::max(width, height) > DeviceMaxSurfaceEdge ||
            (!hasBackBufferFormat && !IsFormatSupported(usage, D3DRTYPE_SURFACE, format)))
            return D3DERR_INVALIDCALL;
        if (!IsSampleCountSupported(sampleCount))
            return D3DERR_NOTAVAILABLE;
        *surface = m_core.CreateSurface(format, width, height, sampleCount, usage);
        return *surface ? D3D_OK : D3DERR_OUTOFVIDEOMEMORY;
    }

    HRESULT MakeMemorySurface(UINT width, UINT height, D3DFORMAT format, IDirect3DSurface** surface) {
        // Any format in the table will do, even one that can't be drawn to, since the surface is
        // only an image in memory.
        if (!surface || !width || !height || std::max(width, height) > DeviceMaxSurfaceEdge || !FormatFind(format))
            return D3DERR_INVALIDCALL;
        // The pool is what makes Surface::IsInMemory true. The values follow the order of the
        // fields in D3DSURFACE_DESC9.
        Surface* object = new Surface(
            m_core, {format, D3DRTYPE_SURFACE, 0, D3DPOOL_SYSTEMMEM, D3DMULTISAMPLE_NONE, 0, width, height});
        object->Allocate();
        *surface = object;
        return D3D_OK;
    }

    Core& m_core;

private:
    u32 m_references = 1;
};

// The base class of IDirect3D8 and IDirect3D9, which describe the adapter and create devices.
template <typename Interface>
class DeviceFactory : public RefCounted<Interface> {
public:
    // Adapter 0 is the only one, which is why the methods below reject other numbers.
    UINT GetAdapterCount() override { return 1; }

    HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) override {
        RETURN_TEST_FAILURE();
        if (adapter || !mode)
            return D3DERR_INVALIDCALL;
        *mode = AdapterGet().desktopMode;
        return D3D_OK;
    }

    HRESULT CheckDeviceFormat(UINT adapter, D3DDEVTYPE type, D3DFORMAT, DWORD usage, D3DRESOURCETYPE resource,
                              D3DFORMAT format) override {
        RETURN_TEST_FAILURE();
        if (adapter)
            return D3DERR_INVALIDCALL;
        // The display format has no influence on the answer.
        return type == D3DDEVTYPE_HAL && IsFormatSupported(usage, resource, format) ? D3D_OK : D3DERR_NOTAVAILABLE;
    }

    HRESULT CheckDepthStencilMatch(UINT adapter, D3DDEVTYPE type, D3DFORMAT, D3DFORMAT targetFormat,
                                   D3DFORMAT depthFormat) override {
        RETURN_TEST_FAILURE();
        if (adapter)
            return D3DERR_INVALIDCALL;
        // The two formats are checked separately, so any supported target goes with any supported
        // depth format. The render target usage decides which table column is read, so passing the
        // texture type makes no difference.
        bool isSupported = type == D3DDEVTYPE_HAL &&
                           IsFormatSupported(D3DUSAGE_RENDERTARGET, D3DRTYPE_TEXTURE, targetFormat) &&
                           IsFormatSupported(D3DUSAGE_DEPTHSTENCIL, D3DRTYPE_SURFACE, depthFormat);
        return isSupported ? D3D_OK : D3DERR_NOTAVAILABLE;
    }

    HRESULT GetDeviceCaps(UINT adapter, D3DDEVTYPE type, D3DCAPS9* caps) override {
        RETURN_TEST_FAILURE();
        if (adapter || !caps)
            return D3DERR_INVALIDCALL;
        if (type != D3DDEVTYPE_HAL)
            return D3DERR_NOTAVAILABLE;
        bool hasAnisotropy = AdapterGet().maxAnisotropy > 1;
        *caps = {};
        caps->DeviceType = type;
        caps->DevCaps = D3DDEVCAPS_HWTRANSFORMANDLIGHT | D3DDEVCAPS_HWRASTERIZATION | D3DDEVCAPS_PUREDEVICE;
        caps->TextureCaps = D3DPTEXTURECAPS_PERSPECTIVE | D3DPTEXTURECAPS_ALPHA | D3DPTEXTURECAPS_PROJECTED |
                            D3DPTEXTURECAPS_CUBEMAP | D3DPTEXTURECAPS_MIPMAP | D3DPTEXTURECAPS_MIPCUBEMAP;
        caps->CubeTextureFilterCaps = D3DPTFILTERCAPS_MINFPOINT | D3DPTFILTERCAPS_MINFLINEAR |
                                      D3DPTFILTERCAPS_MIPFPOINT | D3DPTFILTERCAPS_MIPFLINEAR |
                                      D3DPTFILTERCAPS_MAGFPOINT | D3DPTFILTERCAPS_MAGFLINEAR;
        // Anisotropic filtering is announced only for 2D textures, and only if the adapter offers
        // more than 1 sample.
        caps->TextureFilterCaps = caps->CubeTextureFilterCaps | (hasAnisotropy ? D3DPTFILTERCAPS_MINFANISOTROPIC : 0);
        caps->MaxAnisotropy = DWORD(AdapterGet().maxAnisotropy);
        // Must match the eight stages for which Core has arrays of states and textures.
        caps->MaxTextureBlendStages = caps->MaxSimultaneousTextures = 8;
        // The same limit as in Device::SetClipPlane.
        caps->MaxUserClipPlanes = 6;
        // Comes last, so that a version can add to the shared values or replace them. Clearing the
        // structure afterwards would lose its changes.
        AddVersionCaps(*caps);
        return D3D_OK;
    }

protected:
    virtual void AddVersionCaps(D3DCAPS9& caps) const = 0;

    template <typename Identifier>
    static HRESULT GetIdentifier(UINT adapter, Identifier* identifier) {
        if (adapter || !identifier)
            return D3DERR_INVALIDCALL;
        // The ids of a graphics card for which the engine has no workarounds.
        *identifier = {};
        // Cuts off a name that is too long and still ends it with a zero. `Description` must be an
        // array for `sizeof` to give its capacity.
        snprintf(identifier->Description, sizeof identifier->Description, "%s", AdapterGet().name.c_str());
        identifier->VendorId = 0x10DE;
        identifier->DeviceId = 0x0092;
        identifier->DriverVersion = 0x000A000000000001;
        return D3D_OK;
    }

    static HRESULT GetMode(UINT adapter, UINT index, D3DDISPLAYMODE* mode) {
        // Callers can list the modes by counting up from 0 until this fails.
        if (adapter || !mode || index >= AdapterGet().modes.size())
            return D3DERR_INVALIDCALL;
        *mode = AdapterGet().modes[index];
        return D3D_OK;
    }

    static HRESULT CheckSampleCount(UINT adapter, D3DDEVTYPE type, D3DMULTISAMPLE_TYPE sampleCount) {
        if (adapter)
            return D3DERR_INVALIDCALL;
        return type == D3DDEVTYPE_HAL && IsSampleCountSupported(sampleCount) ? D3D_OK : D3DERR_NOTAVAILABLE;
    }

    template <typename DeviceObject, typename Parameters, typename DeviceInterface>
    static HRESULT MakeDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, Parameters* parameters, UINT interval,
                              DeviceInterface** device) {
        if (adapter || !device)
            return D3DERR_INVALIDCALL;
        if (type != D3DDEVTYPE_HAL)
            return D3DERR_NOTAVAILABLE;
        // Never deleted directly: the destructor is private, and the core deletes itself when its
        // last user is removed.
        Core* core = new Core;
        HRESULT result = DeviceOpen(*core, parameters, focusWindow, interval);
        if (FAILED(result)) {
            // On failure, closing takes the place of the device's last Release, and `*device`
            // isn't written.
            core->Close();
            return result;
        }
        *device = new DeviceObject(*core);
        return D3D_OK;
    }
};
