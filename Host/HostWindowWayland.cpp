#include "Host/Direct3D/HostD3d.h"
#include "Host/HostDesktop.h"
#include "Host/HostError.h"
#include "Host/HostFd.h"
#include "Host/HostInternal.h"
#include "Host/HostProcess.h"

#include <SDL_syswm.h>
#include <wayland-client.h>
#include <xkbcommon/xkbcommon.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstring>
#include <dlfcn.h>
#include <poll.h>
#include <set>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

template <typename Function>
Function* Find(const char* library, const char* name) {
    void* loaded = dlopen(library, RTLD_NOW | RTLD_NOLOAD);       // by SDL, which needs it as long as there are windows
    if (!loaded)
        return nullptr;
    dlclose(loaded);
    return reinterpret_cast<Function*>(dlsym(loaded, name));
}

// Some desktops leave the drawing of frames to a library, libdecor. Its frame belongs to the window's object in the
// window system, which is all that SDL shows. Null where the desktop draws it.
void* FrameOf(HostWindow* window) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_WAYLAND || !info.info.wl.xdg_toplevel)
        return nullptr;
    const auto getListener = Find<const void*(void*)>("libwayland-client.so.0", "wl_proxy_get_listener");
    const auto getOwner = Find<void*(void*)>("libwayland-client.so.0", "wl_proxy_get_user_data");
    Dl_info library;
    const bool isMeant = getListener && getOwner && dladdr(getListener(info.info.wl.xdg_toplevel), &library) &&
                         std::strstr(library.dli_fname, "libdecor");
    return isMeant ? getOwner(info.info.wl.xdg_toplevel) : nullptr;
}

bool IsGnome() {
    const char* desktop = std::getenv("XDG_CURRENT_DESKTOP");
    return desktop && std::strstr(desktop, "GNOME");
}

// SDL gives another program 14 ms to begin with its text, but begins to wait anew after each signal. Some
// programs start another one for it.
class Patience {
public:
    Patience() {
        struct sigaction action = {};
        action.sa_handler = [](int) {};
        sigaction(SIGURG, &action, nullptr);
        m_thread = std::thread([this, reader = pthread_self()] {
            constexpr u32 stepMs = 5, mostMs = 1000;
            for (u32 ms = 0; ms < mostMs && !m_isOver; ms += stepMs) {
                std::this_thread::sleep_for(std::chrono::milliseconds(stepMs));
                pthread_kill(reader, SIGURG);
            }
        });
    }
    ~Patience() {
        m_isOver = true;
        m_thread.join();
    }
    Patience(const Patience&) = delete;
    Patience& operator=(const Patience&) = delete;

private:
    std::atomic<bool> m_isOver = false;
    std::thread       m_thread;
};

// Desktops end the connection of a program that leaves some 400 messages unread, and a moving mouse sends so many while
// a map loads. This thread reads them all; in memory they wait for SDL.
class Reader {
public:
    explicit Reader(wl_display* display) : m_thread([this, display] { Run(display); }) {}
    ~Reader() {
        eventfd_write(m_stop, 1);
        m_thread.join();
    }
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

private:
    void Run(wl_display* display) const {
        constexpr char library[] = "libwayland-client.so.0";
        const auto getFile = Find<decltype(wl_display_get_fd)>(library, "wl_display_get_fd");
        const auto createQueue = Find<decltype(wl_display_create_queue)>(library, "wl_display_create_queue");
        const auto destroyQueue = Find<decltype(wl_event_queue_destroy)>(library, "wl_event_queue_destroy");
        const auto prepare = Find<decltype(wl_display_prepare_read_queue)>(library, "wl_display_prepare_read_queue");
        const auto read = Find<decltype(wl_display_read_events)>(library, "wl_display_read_events");
        const auto cancel = Find<decltype(wl_display_cancel_read)>(library, "wl_display_cancel_read");
        const auto dispatch =
            Find<decltype(wl_display_dispatch_queue_pending)>(library, "wl_display_dispatch_queue_pending");

        wl_event_queue* none = createQueue(display);      // SDL's own can't be used: it has to be empty for reading
        pollfd files[] = {{getFile(display), POLLIN, 0}, {m_stop, POLLIN, 0}};
        while (!files[1].revents) {
            poll(files, 2, -1);
            // Who has prepared holds up all others until it reads, so this thread waits before.
            prepare(display, none);
            if (poll(files, 1, 0) > 0)
                read(display);
            else
                cancel(display);
            if (dispatch(display, none) >= 0)
                continue;
            if (!HostFaultIsReported) {                   // a crash makes this thread stand still, too
                HostDebugText("The connection to the Wayland desktop has ended.");
                HostProcessExit(1);                       // SDL would wait for answers without an end
            }
            files[0].fd = -1;
        }
        destroyQueue(none);
    }

    const HostFd m_stop = eventfd(0, EFD_CLOEXEC);
    std::thread m_thread;
};

// Puts into SDL's queue what SDL keeps to itself: dead keys, which do commands as others do, and all modifiers, as
// events of the user. Of these SDL tells neither what sticks until the next key nor whether the right Alt key is AltGr.
class Keyboard {
public:
    explicit Keyboard(wl_display* display) {
        static constexpr wl_registry_listener listener = {OnGlobal, [](void*, wl_registry*, u32) {}};
        Make(display, WL_DISPLAY_GET_REGISTRY, "wl_registry_interface", listener, nullptr);
    }
    ~Keyboard() {
        for (wl_proxy* made : m_made)
            Find<decltype(wl_proxy_destroy)>(LIBRARY, "wl_proxy_destroy")(made);
        xkb_state_unref(m_state);
    }
    Keyboard(const Keyboard&) = delete;
    Keyboard& operator=(const Keyboard&) = delete;

private:
    static constexpr char LIBRARY[] = "libwayland-client.so.0";

    template <typename Listener, typename... Arguments>
    void Make(void* by, u32 request, const char* kind, const Listener& listener, Arguments... arguments) {
        const auto make =
            Find<decltype(wl_proxy_marshal_constructor_versioned)>(LIBRARY, "wl_proxy_marshal_constructor_versioned");
        const auto listen = Find<decltype(wl_proxy_add_listener)>(LIBRARY, "wl_proxy_add_listener");
        const auto* interface = Find<const wl_interface>(LIBRARY, kind);
        if (!make || !listen || !interface)
            return;
        m_made.push_back(make(static_cast<wl_proxy*>(by), request, interface, 1, arguments...));
        listen(m_made.back(), reinterpret_cast<void (**)()>(const_cast<Listener*>(&listener)), this);
    }

    static void OnGlobal(void* self, wl_registry* registry, u32 name, const char* interface, u32) {
        static constexpr wl_seat_listener listener = {OnSeat, nullptr};
        if (std::strcmp(interface, "wl_seat") == 0)
            static_cast<Keyboard*>(self)->Make(registry, WL_REGISTRY_BIND, "wl_seat_interface", listener, name,
                                                interface, 1u, nullptr);
    }

    // Also when a keyboard is plugged in.
    static void OnSeat(void* self, wl_seat* seat, u32 devices) {
        static constexpr wl_keyboard_listener listener = {
            [](void* self, wl_keyboard*, u32, s32 file, u32 size) {
                static_cast<Keyboard*>(self)->TakeLayouts(file, size);
            },
            [](void*, wl_keyboard*, u32, wl_surface*, wl_array*) {},
            [](void*, wl_keyboard*, u32, wl_surface*) {},
            [](void* self, wl_keyboard*, u32, u32, u32 key, u32 isDown) {
                constexpr u32 firstServerKey = 8;
                static_cast<Keyboard*>(self)->TellDeadKey(key + firstServerKey, isDown);
            },
            [](void* self, wl_keyboard*, u32, u32 held, u32 sticking, u32 locked, u32 layout) {
                if (xkb_state* state = static_cast<Keyboard*>(self)->m_state)
                    xkb_state_update_mask(state, held, sticking, locked, 0, 0, layout);
                SDL_Event event = {.user = {.type = SDL_USEREVENT, .code = s32(held | sticking | locked)}};
                SDL_PushEvent(&event);
            },
            nullptr};
        if (devices & WL_SEAT_CAPABILITY_KEYBOARD)
            static_cast<Keyboard*>(self)->Make(seat, WL_SEAT_GET_KEYBOARD, "wl_keyboard_interface", listener, nullptr);
    }

    void TakeLayouts(s32 file, u32 size) {
        xkb_state_unref(std::exchange(m_state, nullptr));
        void* text = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0);
        close(file);
        if (text == MAP_FAILED)
            return;
        xkb_context* context = xkb_context_new(XKB_CONTEXT_NO_DEFAULT_INCLUDES);
        xkb_keymap* layouts = xkb_keymap_new_from_string(context, static_cast<const char*>(text),
                                                         XKB_KEYMAP_FORMAT_TEXT_V1, XKB_KEYMAP_COMPILE_NO_FLAGS);
        m_state = layouts ? xkb_state_new(layouts) : nullptr;
        xkb_keymap_unref(layouts);
        xkb_context_unref(context);
        munmap(text, size);
    }

    // Some versions of SDL tell them, too. What is down already can't go down again.
    void TellDeadKey(u32 serverKey, bool isDown) {
        const u32 symbol = m_state && isDown ? xkb_state_key_get_one_sym(m_state, serverKey) : 0;
        if (symbol >= XKB_KEY_dead_grave && symbol <= XKB_KEY_dead_greek)
            m_deadKeys.insert(serverKey);
        else if (isDown || !m_deadKeys.erase(serverKey))
            return;
        SDL_Event event = {.key = {.type = isDown ? SDL_KEYDOWN : SDL_KEYUP,
                                   .windowID = SDL_GetWindowID(SDL_GetKeyboardFocus()),
                                   .keysym = {HostKeyOfPlace(serverKey), SDLK_UNKNOWN, u16(SDL_GetModState()), 0}}};
        SDL_PushEvent(&event);
    }

    std::vector<wl_proxy*> m_made;
    xkb_state* m_state = nullptr;
    std::set<u32> m_deadKeys;    // that are held
};

// Tells SDL that a window has left a monitor, and that it is there again.
void Leave(HostWindow* window, s32 monitor, bool comesBack) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    SDL_DisplayMode mode = {};
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_WAYLAND ||
        SDL_GetDesktopDisplayMode(monitor, &mode) != 0 || !mode.driverdata)
        return;
    const auto getListener = Find<const void*(void*)>("libwayland-client.so.0", "wl_proxy_get_listener");
    const auto getOwner = Find<void*(void*)>("libwayland-client.so.0", "wl_proxy_get_user_data");
    wl_surface* surface = info.info.wl.surface;
    const auto* listener =
        static_cast<const wl_surface_listener*>(getListener && getOwner ? getListener(surface) : nullptr);
    if (!listener)
        return;
    auto* output = static_cast<wl_output*>(mode.driverdata);
    listener->leave(getOwner(surface), surface, output);
    if (comesBack)
        listener->enter(getOwner(surface), surface, output);
}

// SDL 2.26 forgets to take the window from a monitor that is unplugged, and later asks what is gone for its scale.
int OnEvent(void* window, SDL_Event* event) {
    if (event->type == SDL_DISPLAYEVENT && event->display.event == SDL_DISPLAYEVENT_DISCONNECTED)
        Leave(static_cast<HostWindow*>(window), s32(event->display.display), false);
    return 0;
}

class Wayland : public HostDesktop {
    // Dialogs need no OpenGL, but there is nothing else that SDL could paint with. It is to do so only when it is told,
    // not when one comes to another monitor: its context would take the place of the game's.
    void Begin() override {
        SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "1");
        SDL_SetHint(SDL_HINT_RENDER_BATCHING, "1");
    }

    void End() override {
        m_reader.reset();
        m_keyboard.reset();
    }

    // SDL tells a scaled monitor's own size only as the largest of its modes.
    f64 MonitorScale(s32 index) override {
        SDL_DisplayMode desktop = {}, largest = {};
        if (SDL_GetDesktopDisplayMode(index, &desktop) != 0 || desktop.w <= 0)
            return 1;
        if (SDL_GetDisplayMode(index, 0, &largest) == 0)
            return f64(largest.w) / desktop.w;
        // It has forgotten them when KDE tells of a monitor once more, as after another one was unplugged.
        int units = 0, pixels = 0;
        if (HostWindow* game = HostWindowDrawn()) {
            SDL_GetWindowSize(game->sdl, &units, nullptr);
            SDL_GetWindowSizeInPixels(game->sdl, &pixels, nullptr);
        }
        return units > 0 ? f64(pixels) / units : 1;
    }

    // SDL keeps the size that a monitor had at first. When it is turned, a window that fills it has the new one.
    bool FindMonitor(HostWindow* window, HostMonitor& out) override {
        if (!HostDesktop::FindMonitor(window, out))
            return false;
        if (window && window->fills) {
            int width = 0, height = 0;
            SDL_GetWindowSize(window->sdl, &width, &height);
            out.bounds.right = out.bounds.left + s32(std::lround(width * out.scale));
            out.bounds.bottom = out.bounds.top + s32(std::lround(height * out.scale));
            out.work = out.bounds;
        }
        return true;
    }

    std::string ClipboardText() override {
        if (!SDL_HasClipboardText())
            return {};
        Patience patience;
        return HostDesktop::ClipboardText();
    }

    bool HasPlaces() override { return false; }

    // A single monitor holds the pointer by itself, and there are desktops that fall when a window asks for more.
    bool HoldsPointer() override { return SDL_GetNumVideoDisplays() > 1; }

    // The desktop enlarges dialogs by itself. A game has two pixels for each unit already where the scale is 1.25.
    f64 Enlargement(HostWindow* window) override {
        const s32 monitor = std::max(SDL_GetWindowDisplayIndex(window->sdl), 0);
        // For a hidden window some versions of SDL tell the pixels that it had before.
        const f64 drawn = std::min(HostWindowPixels(window), std::ceil(MonitorScale(monitor)));
        SDL_Rect bounds = {};
        SDL_GetDisplayBounds(monitor, &bounds);
        return !window->fullScreen && HostD3dUsesHalfResolution(drawn, s32(std::lround(bounds.h * drawn))) ? 2 : 1;
    }

    // SDL takes over a monitor's scale only when a window enters it. So it hears that the window has left and come
    // back.
    void FollowScale(HostWindow* window) override { Leave(window, SDL_GetWindowDisplayIndex(window->sdl), true); }

    // Only a change makes SDL tell the desktop that the size is fixed. Else a tiling one stretches a dialog.
    void Show(HostWindow* window) override {
        Read(window);
        if (window->fills)
            m_unplaced = window;
        SDL_DelEventWatch(OnEvent, window);
        SDL_AddEventWatch(OnEvent, window);
        SDL_ShowWindow(window->sdl);
        // A click on the game would hide the dialog that it waits for, and no program can raise its own windows.
        if (HostWindow* game = HostWindowDrawn(); game && game != window)
            SDL_SetWindowModalFor(window->sdl, game->sdl);
        if (window->style & HostStyleResize)
            return;
        SDL_SetWindowResizable(window->sdl, SDL_TRUE);
        SDL_SetWindowResizable(window->sdl, SDL_FALSE);
    }

    void Settle(HostWindow*, s32, s32) override {}

    // SDL 2.26 forgets to give the frame of a destroyed window back, and the desktop's next news about it reads what is
    // gone.
    void Forget(HostWindow* window) override {
        SDL_DelEventWatch(OnEvent, window);
        void* frame = FrameOf(window);
        const auto release = Find<void(void*)>("libdecor-0.so.0", "libdecor_frame_unref");
        if (frame && release)
            release(frame);
    }

    // GNOME would remember the maximised window's place for it: there it waits until it leaves the screen.
    void Unmaximise(HostWindow* window) override {
        if (!IsGnome())
            HostDesktop::Unmaximise(window);
    }

    // A tiling desktop answers with the size that it has room for, which a later wish would undo. Where a library draws
    // the frame, SDL takes a wrong size from it and needs the wish again.
    void LeaveScreen(HostWindow* window) override {
        const bool isAnswered = !FrameOf(window);
        // GNOME finds a place for a window only when it comes up. Without one its title bar lies behind the panel.
        const bool comesUp = std::exchange(m_unplaced, nullptr) == window && IsGnome();
        if (isAnswered)
            HostWindowSetSize(window, window->client);
        if (comesUp)
            SDL_HideWindow(window->sdl);
        SDL_SetWindowFullscreen(window->sdl, 0);
        if (IsGnome() && SDL_GetWindowFlags(window->sdl) & SDL_WINDOW_MAXIMIZED)
            SDL_RestoreWindow(window->sdl);
        if (comesUp)
            SDL_ShowWindow(window->sdl);
        if (!isAnswered)
            HostWindowSetSize(window, window->client);
    }

    // SDL tells the connection only with a window. Before one is shown, nothing comes that could be too much.
    void Read(HostWindow* window) {
        SDL_SysWMinfo info = {};
        SDL_VERSION(&info.version);
        if (m_reader || !SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_WAYLAND)
            return;
        m_keyboard = std::make_unique<Keyboard>(info.info.wl.display);
        m_reader = std::make_unique<Reader>(info.info.wl.display);
    }

    std::unique_ptr<Keyboard> m_keyboard;
    std::unique_ptr<Reader> m_reader;
    HostWindow* m_unplaced = nullptr;     // came up in full screen, and hasn't left it yet
};

}  // namespace

bool HostOnWayland() {
    const char* driver = SDL_GetCurrentVideoDriver();
    return driver && std::strcmp(driver, "wayland") == 0;
}

HostDesktop& HostDesktopWayland() {
    static Wayland desktop;
    return desktop;
}

// The pixels of all monitors side by side, as a video driver sees them.
static s32 CountColumns(const char* driver) {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, driver);
    if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0)
        return 0;
    f64 columns = 0;
    for (s32 i = 0; i < SDL_GetNumVideoDisplays(); ++i) {
        SDL_DisplayMode mode = {};
        SDL_GetDesktopDisplayMode(i, &mode);
        columns += mode.w * HostDesktopNow().MonitorScale(i);
    }
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
    return s32(std::lround(columns));
}

// Most scaled desktops give X11 programs a screen of fewer pixels than the monitor has, and enlarge what they draw.
bool HostWaylandIsSharper() {
    const auto isSet = [](const char* name) { return std::getenv(name) && *std::getenv(name); };
    static const bool isSharper = isSet("DISPLAY") && isSet("WAYLAND_DISPLAY") && !isSet("SDL_VIDEODRIVER") &&
                                  CountColumns("x11") < CountColumns("wayland");
    return isSharper;
}
