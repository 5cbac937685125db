#include "Host/Direct3D/Adapter.h"
#include "Host/Direct3D/GlApi.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostDesktop.h"
#include "Host/HostInternal.h"
#include "Host/HostWindow.h"

#include <SDL2/SDL.h>
#include <fcntl.h>
#include <malloc.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <fstream>
#include <mutex>
#include <utility>

static constexpr u32 DEFAULT_VIDEO_MEMORY = 1u << 30;
static std::atomic<u32> s_videoMemory = DEFAULT_VIDEO_MEMORY;

u32 HostVideoMemoryBytes() {
    return s_videoMemory;
}

void HostVideoMemorySet(u32 bytes) {
    s_videoMemory = bytes;
}

// Returns the size at which the client draws by default: the desktop's, or a smaller one with the same proportions if
// text would be too small, or if the processor has to do the drawing and is too slow for the full size.
AdapterSize AdapterDefaultSize(AdapterSize desktop, f64 desktopScale, bool isSoftware) {
    constexpr u32 minHalvedHeight = 2160;            // with that many rows, even large text would be hard to read
    constexpr f64 softwarePixels = 1280 * 720;       // an ordinary processor draws these 60 times per second
    constexpr f64 minWidth = 800, minHeight = 600;
    AdapterSize size = desktop;
    if (desktop.height >= minHalvedHeight || HostD3dUsesHalfResolution(desktopScale, s32(desktop.height)))
        size = {desktop.width / 2, desktop.height / 2};
    if (!isSoftware)
        return size;

    // The processor has to do the drawing. Reduce the size until that is fast enough, but not below the minimum that
    // the user interface needs.
    const f64 width = size.width, height = size.height;
    const f64 minScale = std::max(minWidth / width, minHeight / height);
    const f64 scale = std::max(std::sqrt(softwarePixels / (width * height)), minScale);
    if (scale >= 1)
        return size;
    // Round the width to a multiple of 8, like the usual screen widths. The height follows from the proportions.
    const f64 roundedWidth = std::round(width * scale / 8) * 8;
    return {u32(roundedWidth), u32(std::lround(height * roundedWidth / width))};
}

// Adds a display mode unless it is already listed or larger than the desktop.
static void AddMode(Adapter& adapter, u32 width, u32 height) {
    const bool isListed = std::ranges::any_of(
        adapter.modes, [&](const D3DDISPLAYMODE& mode) { return mode.Width == width && mode.Height == height; });
    if (!isListed && width <= adapter.desktopMode.Width && height <= adapter.desktopMode.Height)
        adapter.modes.push_back({width, height, adapter.desktopMode.RefreshRate, D3DFMT_X8R8G8B8});
}

// Lists the display modes: the desktop's, the one that the client uses by default, and common sizes that fit on the
// desktop.
static void ReadModes(Adapter& adapter) {
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    const u32 refresh = monitor.refresh ? monitor.refresh : 60;
    adapter.desktopMode = {u32(std::max(monitor.bounds.Width(), 1)), u32(std::max(monitor.bounds.Height(), 1)), refresh,
                           D3DFMT_X8R8G8B8};
    adapter.defaultSize =
        AdapterDefaultSize({adapter.desktopMode.Width, adapter.desktopMode.Height}, monitor.scale, adapter.isSoftware);

    static constexpr u32 commonSizes[][2] = {{640, 480},   {800, 600},   {1024, 768},  {1280, 720},
                                             {1280, 1024}, {1366, 768},  {1600, 900},  {1600, 1200},
                                             {1920, 1080}, {1920, 1200}, {2560, 1440}, {3840, 2160}};
    AddMode(adapter, adapter.desktopMode.Width, adapter.desktopMode.Height);
    AddMode(adapter, adapter.defaultSize.width, adapter.defaultSize.height);
    for (const auto& [width, height] : commonSizes)
        AddMode(adapter, width, height);
    std::sort(adapter.modes.begin(), adapter.modes.end(), [](const D3DDISPLAYMODE& a, const D3DDISPLAYMODE& b) {
        return a.Width != b.Width ? a.Width < b.Width : a.Height < b.Height;
    });
}

// The software driver allocates and frees a lot of memory in each frame. Don't return that memory to the system,
// because the next frame would have to fetch it again page by page.
static void PrepareForSoftware() {
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_TOP_PAD, 64 << 20);
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    // The software driver keeps textures in the program's own memory, where they need several times as much space
    // because they are decompressed. Report only 256 MB of video memory, so that the engine loads less into it. If a
    // test has already set a size, keep that.
    u32 expected = DEFAULT_VIDEO_MEMORY;
    s_videoMemory.compare_exchange_strong(expected, 256u << 20);
}

// The driver's shader cache is a sparse file that is mapped into memory. If the disk is full, writing to one of the
// file's holes crashes the program. So allocate the whole file now. If there isn't enough space, disable the cache for
// all further contexts.
static void AllocateDriverCache() {
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) {
        if (line.find("/mesa_shader_cache") == line.npos)
            continue;
        const char* path = line.c_str() + line.find('/');
        const HostFd file = open(path, O_RDWR | O_CLOEXEC);
        struct stat status;
        if (file >= 0 && fstat(file, &status) == 0 && posix_fallocate(file, 0, status.st_size) != 0)
            HostProcessSetVariable("MESA_SHADER_CACHE_DISABLE", "true");
    }
}

// Finds out how many samples per pixel a surface gets if it is created with 2, 4 or 8. Drivers can round the requested
// number up, and report the result only for an existing surface, so this creates one for each number.
static void ReadSampleCounts(Adapter& adapter) {
    GLint maxSamples = 0;
    gl.GetIntegerv(GL_MAX_SAMPLES, &maxSamples);
    for (u32 requestedCount : {2u, 4u, 8u}) {
        if (GLint(requestedCount) > maxSamples)
            continue;
        GLuint renderbuffer = 0;
        GLint actualCount = 0;
        gl.GenRenderbuffers(1, &renderbuffer);
        gl.BindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
        gl.RenderbufferStorageMultisample(GL_RENDERBUFFER, GLsizei(requestedCount), GL_RGBA8, 8, 8);
        gl.GetRenderbufferParameteriv(GL_RENDERBUFFER, GL_RENDERBUFFER_SAMPLES, &actualCount);
        gl.DeleteRenderbuffers(1, &renderbuffer);
        adapter.sampleCounts[requestedCount] = u32(actualCount);
    }
}

// Returns the highest degree of anisotropic filtering to use, or 1 if it isn't supported or would be too slow.
static f32 ReadMaxAnisotropy(bool isSoftware) {
    // On the processor, anisotropic filtering takes longer than everything else in a frame.
    if (isSoftware)
        return 1;
    if (!GlHasExtension("GL_EXT_texture_filter_anisotropic") && !GlHasExtension("GL_ARB_texture_filter_anisotropic"))
        return 1;
    f32 maxAnisotropy = 1;
    gl.GetFloatv(GL_MAX_TEXTURE_MAX_ANISOTROPY, &maxAnisotropy);
    return std::min(maxAnisotropy, 16.0f);
}

// Finds out which features the current context's driver supports, and which of them are fast enough to use.
static void ReadDriver(Adapter& adapter) {
    adapter.name = reinterpret_cast<const char*>(gl.GetString(GL_RENDERER));
    // Ignore case: in a virtual machine, the name can contain the name of the host's driver in capitals.
    for (const char* software : {"llvmpipe", "softpipe", "Software Rasterizer"})
        adapter.isSoftware |= strcasestr(adapter.name.c_str(), software) != nullptr;
    // Software drivers decompress a whole block for each texel that they read.
    adapter.usesCompressedTextures = !adapter.isSoftware && GlHasExtension("GL_EXT_texture_compression_s3tc");
    if (adapter.isSoftware)
        PrepareForSoftware();
    adapter.maxAnisotropy = ReadMaxAnisotropy(adapter.isSoftware);
    ReadSampleCounts(adapter);
}

static Adapter s_adapter;

bool HostD3dSetTextureCompression(bool isEnabled) {
    AdapterGet();
    return std::exchange(s_adapter.usesCompressedTextures, isEnabled);
}

bool HostD3dIsSoftware() { return AdapterGet().isSoftware; }

AdapterSize HostD3dDefaultSize(HostWindow* windowOrNull) {
    const Adapter& adapter = AdapterGet();
    HostMonitor monitor = {};
    if (!windowOrNull || !HostMonitorGet(windowOrNull, monitor))
        return adapter.defaultSize;
    const HostRect& bounds = monitor.bounds;
    return AdapterDefaultSize({u32(bounds.Width()), u32(bounds.Height())}, monitor.scale, adapter.isSoftware);
}

// Finds out what the driver supports. Returns the reason if the program can't draw with it, or an empty string.
static std::string CheckDriver(Adapter& adapter) {
    SDL_Window* previousWindow = SDL_GL_GetCurrentWindow();
    SDL_GLContext previousContext = SDL_GL_GetCurrentContext();
    HostD3dWindowAttributes();
    SDL_Window* window = SDL_CreateWindow("", 0, 0, 1, 1, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
    SDL_GLContext context = window ? SDL_GL_CreateContext(window) : nullptr;
    std::string error;
    if (context && gl.Load()) {
        adapter.usable = true;
        AllocateDriverCache();
        ReadDriver(adapter);
        ReadModes(adapter);
    } else {
        error = std::string("OpenGL 3.3 with separate shader objects isn't available: ") + SDL_GetError();
    }
    SDL_GL_MakeCurrent(previousWindow, previousContext);
    if (context)
        SDL_GL_DeleteContext(context);
    if (window)
        SDL_DestroyWindow(window);
    return error;
}

enum class ContextInterface { Glx, Egl };

// Restarts SDL's video subsystem so that it creates OpenGL contexts on X11 through this interface. Returns false if
// that fails.
static bool RestartVideo(ContextInterface interface) {
    // SDL reads the hint when its video subsystem starts.
    SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, interface == ContextInterface::Egl ? "1" : "0");
    HostVideoStop();
    return HostVideoStart();
}

// Looks for a driver that the program can draw with: first the usual one, then two alternatives. SDL's video subsystem
// must be running, and is stopped at the end.
static void FindDriver() {
    const std::string error = CheckDriver(s_adapter);
    bool isFound = error.empty();
    // A remote X server may support no OpenGL, or only an old version. With EGL, this machine draws and sends the
    // images to the server.
    if (!isFound && HostOnX11()) {
        if (!RestartVideo(ContextInterface::Egl))
            return;
        isFound = CheckDriver(s_adapter).empty();
    }
    // The drivers of old graphics cards only support old versions of OpenGL. Draw with Mesa's software driver instead.
    // The software driver presents faster through GLX than through EGL.
    if (!isFound) {
        HostProcessSetVariable("LIBGL_ALWAYS_SOFTWARE", "true");
        if (!RestartVideo(ContextInterface::Glx))
            return;
        isFound = CheckDriver(s_adapter).empty();
        // The first driver's error is the most helpful one.
        GlLog("%s%s", error.c_str(), isFound ? ". The processor draws instead" : "");
    }
    HostVideoStop();
}

const Adapter& AdapterGet() {
    static std::mutex s_lock;
    static bool s_isChecked = false, s_isMissingDisplayLogged = false;
    std::lock_guard guard(s_lock);
    if (s_isChecked)
        return s_adapter;
    if (!HostVideoStart()) {
        if (!s_isMissingDisplayLogged)
            GlLog("There is no display: %s", SDL_GetError());
        s_isMissingDisplayLogged = true;
        return s_adapter;
    }
    s_isChecked = true;
    FindDriver();
    return s_adapter;
}
