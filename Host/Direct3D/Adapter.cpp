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

static constexpr u32 USUAL_VIDEO_MEMORY = 1u << 30;
static std::atomic<u32> s_videoMemory = USUAL_VIDEO_MEMORY;

u32 HostVideoMemoryBytes() {
    return s_videoMemory;
}

void HostVideoMemorySet(u32 bytes) {
    s_videoMemory = bytes;
}

AdapterSize AdapterDefaultSize(AdapterSize desktop, f64 desktopScale, bool isSoftware) {
    constexpr u32 tinyTexts = 2160;                  // at so many rows even large ones are hard to read
    constexpr f64 fluent = 1280 * 720;               // pixels that a usual processor draws 60 times a second
    constexpr f64 minWidth = 800, leastHeight = 600;
    if (desktop.height >= tinyTexts || HostD3dUsesHalfResolution(desktopScale, s32(desktop.height)))
        desktop = {desktop.width / 2, desktop.height / 2};
    const f64 width = desktop.width, height = desktop.height;
    const f64 least = std::max(minWidth / width, leastHeight / height);
    const f64 scale = std::max(std::sqrt(fluent / (width * height)), least);
    if (!isSoftware || scale >= 1)
        return desktop;
    const f64 rounded = std::round(width * scale / 8) * 8;
    return {u32(rounded), u32(std::lround(height * rounded / width))};
}

static void ReadModes(Adapter& adapter) {
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    const u32 refresh = monitor.refresh ? monitor.refresh : 60;
    adapter.desktop = {u32(std::max(monitor.bounds.Width(), 1)), u32(std::max(monitor.bounds.Height(), 1)), refresh,
                       D3DFMT_X8R8G8B8};

    static constexpr u32 sizes[][2] = {{640, 480}, {800, 600}, {1024, 768}, {1280, 720}, {1280, 1024}, {1366, 768},
                                       {1600, 900}, {1600, 1200}, {1920, 1080}, {1920, 1200}, {2560, 1440},
                                       {3840, 2160}};
    auto add = [&](u32 width, u32 height) {
        const bool isThere = std::ranges::any_of(
            adapter.modes, [&](const D3DDISPLAYMODE& other) { return other.Width == width && other.Height == height; });
        if (!isThere && width <= adapter.desktop.Width && height <= adapter.desktop.Height)
            adapter.modes.push_back({width, height, refresh, D3DFMT_X8R8G8B8});
    };
    adapter.first =
        AdapterDefaultSize({adapter.desktop.Width, adapter.desktop.Height}, monitor.scale, adapter.isSoftware);
    add(adapter.desktop.Width, adapter.desktop.Height);
    add(adapter.first.width, adapter.first.height);
    for (const auto& [width, height] : sizes)
        add(width, height);
    std::sort(adapter.modes.begin(), adapter.modes.end(), [](const D3DDISPLAYMODE& a, const D3DDISPLAYMODE& b) {
        return a.Width != b.Width ? a.Width < b.Width : a.Height < b.Height;
    });
}

// The driver takes and frees much memory in each frame. Given back to the system, it has to be fetched again page by
// page.
static void PrepareForSoftware() {
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_TOP_PAD, 64 << 20);
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    // It is the program's own, and unpacked textures take several times theirs. What somebody has set stays.
    u32 usual = USUAL_VIDEO_MEMORY;
    s_videoMemory.compare_exchange_strong(usual, 256u << 20);
}

// The driver finds the shaders that it has kept by a mapped file with holes, and a write to one of them ends the program
// when the disk is full. So they are filled now. Without room for that, it keeps none in the contexts that follow.
static void FillDriverCache() {
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) {
        struct stat status;
        if (line.find("/mesa_shader_cache") == line.npos)
            continue;
        const HostFd file = open(line.c_str() + line.find('/'), O_RDWR | O_CLOEXEC);
        if (file >= 0 && fstat(file, &status) == 0 && posix_fallocate(file, 0, status.st_size) != 0)
            HostProcessSetOwn("MESA_SHADER_CACHE_DISABLE", "true");
    }
}

static void ReadDriver(Adapter& adapter) {
    adapter.name = reinterpret_cast<const char*>(gl.GetString(GL_RENDERER));
    // In a virtual machine the host's driver may stand there in capitals.
    for (const char* software : {"llvmpipe", "softpipe", "Software Rasterizer"})
        adapter.isSoftware |= strcasestr(adapter.name.c_str(), software) != nullptr;
    // A software driver unpacks a whole block for each texel that it reads.
    adapter.readsBlocks = !adapter.isSoftware && GlHasExtension("GL_EXT_texture_compression_s3tc");
    // Anisotropic filtering takes it longer than all the rest of a frame.
    if (adapter.isSoftware)
        PrepareForSoftware();
    else if (GlHasExtension("GL_EXT_texture_filter_anisotropic") || GlHasExtension("GL_ARB_texture_filter_anisotropic"))
        gl.GetFloatv(GL_MAX_TEXTURE_MAX_ANISOTROPY, &adapter.anisotropy);
    adapter.anisotropy = std::min(adapter.anisotropy, 16.0f);

    GLint most = 0;
    gl.GetIntegerv(GL_MAX_SAMPLES, &most);
    for (u32 samples : {2u, 4u, 8u}) {
        if (GLint(samples) > most)
            continue;
        GLuint surface = 0;
        GLint given = 0;
        gl.GenRenderbuffers(1, &surface);
        gl.BindRenderbuffer(GL_RENDERBUFFER, surface);
        gl.RenderbufferStorageMultisample(GL_RENDERBUFFER, GLsizei(samples), GL_RGBA8, 8, 8);
        gl.GetRenderbufferParameteriv(GL_RENDERBUFFER, GL_RENDERBUFFER_SAMPLES, &given);
        gl.DeleteRenderbuffers(1, &surface);
        adapter.samples[samples] = u32(given);
    }
}

static Adapter s_adapter;

bool HostD3dKeepBlocks(bool on) {
    AdapterGet();
    return std::exchange(s_adapter.readsBlocks, on);
}

bool HostD3dIsSoftware() { return AdapterGet().isSoftware; }

AdapterSize HostD3dDefaultSize(HostWindow* windowOrNull) {
    const Adapter& adapter = AdapterGet();
    HostMonitor monitor = {};
    if (!windowOrNull || !HostMonitorGet(windowOrNull, monitor))
        return adapter.first;
    const HostRect& whole = monitor.bounds;
    return AdapterDefaultSize({u32(whole.Width()), u32(whole.Height())}, monitor.scale, adapter.isSoftware);
}

// What keeps the program from drawing, or nothing.
static std::string Ask(Adapter& adapter) {
    SDL_Window* formerWindow = SDL_GL_GetCurrentWindow();
    SDL_GLContext formerContext = SDL_GL_GetCurrentContext();
    HostD3dWindowAttributes();
    SDL_Window* window = SDL_CreateWindow("", 0, 0, 1, 1, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
    SDL_GLContext context = window ? SDL_GL_CreateContext(window) : nullptr;
    std::string fault;
    if (context && gl.Load()) {
        adapter.usable = true;
        FillDriverCache();
        ReadDriver(adapter);
        ReadModes(adapter);
    } else {
        fault = std::string("No OpenGL 3.3 with separate shader objects: ") + SDL_GetError();
    }
    SDL_GL_MakeCurrent(formerWindow, formerContext);
    if (context)
        SDL_GL_DeleteContext(context);
    if (window)
        SDL_DestroyWindow(window);
    return fault;
}

const Adapter& AdapterGet() {
    static std::mutex s_lock;
    static bool s_asked = false, s_toldFault = false;
    std::lock_guard guard(s_lock);
    if (s_asked)
        return s_adapter;
    if (!HostVideoStart()) {
        if (!std::exchange(s_toldFault, true))
            GlLog("There is no display to draw on: %s", SDL_GetError());
        return s_adapter;
    }
    s_asked = true;
    std::string fault = Ask(s_adapter);
    // X servers that are reached from afar may know no OpenGL, or only an old one of their own. They do show pictures
    // that were drawn here. SDL chooses the way when video starts.
    if (!fault.empty() && HostOnX11()) {
        SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, "1");
        HostVideoStop();
        if (!HostVideoStart())
            return s_adapter;
        if (Ask(s_adapter).empty())
            fault.clear();                           // else the first one tells what the machine lacks
    }
    // An old card's driver offers less. It is the same library that draws on the processor, when it is told to, and by
    // the first way it needs less time to show a picture.
    if (!fault.empty()) {
        SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, "0");
        HostProcessSetOwn("LIBGL_ALWAYS_SOFTWARE", "true");
        HostVideoStop();
        if (!HostVideoStart())
            return s_adapter;
        if (Ask(s_adapter).empty())
            fault += ". The processor draws instead";
    }
    if (!fault.empty())
        GlLog("%s", fault.c_str());
    HostVideoStop();
    return s_adapter;
}
