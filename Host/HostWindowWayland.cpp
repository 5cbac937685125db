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

// Some desktops leave the drawing of window frames to a library, libdecor. Returns libdecor's object for the frame, or
// null if the desktop draws it. SDL doesn't provide this object, but it is the user data of the window's xdg_toplevel.
void* GetLibdecorFrame(HostWindow* window) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_WAYLAND || !info.info.wl.xdg_toplevel)
        return nullptr;
    auto* toplevel = reinterpret_cast<wl_proxy*>(info.info.wl.xdg_toplevel);
    // The user data is only libdecor's if the listener is in that library. Otherwise it is SDL's.
    const void* listener = wl_proxy_get_listener(toplevel);
    Dl_info library;
    const bool isLibdecor = dladdr(listener, &library) && std::strstr(library.dli_fname, "libdecor");
    return isLibdecor ? wl_proxy_get_user_data(toplevel) : nullptr;
}

bool IsGnome() {
    const char* desktop = std::getenv("XDG_CURRENT_DESKTOP");
    return desktop && std::strstr(desktop, "GNOME");
}

// While this object exists, SDL waits up to a second for another program's clipboard text. Some programs need that
// long, because they start another one to provide the text.
class LongClipboardWait {
public:
    // Normally, SDL gives up after 14 ms. But when a signal interrupts its wait, it waits for another 14 ms. So this
    // starts a thread that sends signals more often than that.
    LongClipboardWait() {
        struct sigaction action = {};
        action.sa_handler = [](int) {};               // the signal only has to interrupt SDL's wait
        sigaction(SIGURG, &action, nullptr);
        m_thread = std::thread([this, reader = pthread_self()] {
            constexpr u32 stepMs = 5, maxMs = 1000;
            for (u32 ms = 0; ms < maxMs && !m_isOver; ms += stepMs) {
                std::this_thread::sleep_for(std::chrono::milliseconds(stepMs));
                pthread_kill(reader, SIGURG);
            }
        });
    }
    ~LongClipboardWait() {
        m_isOver = true;
        m_thread.join();
    }
    LongClipboardWait(const LongClipboardWait&) = delete;
    LongClipboardWait& operator=(const LongClipboardWait&) = delete;

private:
    std::atomic<bool> m_isOver = false;
    std::thread       m_thread;
};

// Reads all messages from the desktop on a separate thread, and leaves them in memory for SDL. Desktops disconnect a
// program that leaves about 400 messages unread, and a moving mouse can cause that many while a map loads.
class MessageReader {
public:
    explicit MessageReader(wl_display* display) : m_thread([this, display] { Run(display); }) {}
    ~MessageReader() {
        eventfd_write(m_stop, 1);
        m_thread.join();
    }
    MessageReader(const MessageReader&) = delete;
    MessageReader& operator=(const MessageReader&) = delete;

private:
    // Reads the desktop's messages even while the program is busy, or the desktop would disconnect it. libwayland puts
    // each message into the queue that it belongs to, so SDL finds its messages in its own queue.
    void Run(wl_display* display) const {
        // Reading requires an empty queue, and SDL's often has messages. So use a separate queue that never gets any.
        wl_event_queue* unusedQueue = wl_display_create_queue(display);
        pollfd files[] = {{wl_display_get_fd(display), POLLIN, 0}, {m_stop, POLLIN, 0}};
        pollfd &desktop = files[0], &stop = files[1];
        while (!stop.revents) {
            poll(files, 2, -1);
            // Between `prepare` and `read`, other threads can't read. So wait for a message first.
            wl_display_prepare_read_queue(display, unusedQueue);
            if (poll(&desktop, 1, 0) > 0)
                wl_display_read_events(display);
            else
                wl_display_cancel_read(display);
            const bool isConnected = wl_display_dispatch_queue_pending(display, unusedQueue) >= 0;
            if (isConnected)
                continue;
            // The desktop may disconnect while a crash report suspends this thread. Let the report finish in that case.
            if (!HostFaultIsReported) {
                HostDebugText("The connection to the Wayland desktop has ended.");
                HostProcessExit(1);                       // SDL would wait for answers forever
            }
            desktop.fd = -1;                              // poll ignores it now, and only waits for m_stop
        }
        wl_event_queue_destroy(unusedQueue);
    }

    const HostFd m_stop = eventfd(0, EFD_CLOEXEC);
    std::thread m_thread;
};

// Queues SDL events for what SDL itself doesn't report: dead keys, which can trigger commands just as other keys can,
// and changes of the modifiers, as SDL_USEREVENT. SDL's own modifiers don't include sticky keys, and don't show whether
// the right Alt key is AltGr.
class Keyboard {
public:
    explicit Keyboard(wl_display* display) {
        static constexpr wl_registry_listener listener = {OnGlobal, [](void*, wl_registry*, u32) {}};
        Listen(wl_display_get_registry(display), listener);
    }
    ~Keyboard() {
        for (wl_proxy* proxy : m_proxies)
            wl_proxy_destroy(proxy);
        xkb_state_unref(m_state);
    }
    Keyboard(const Keyboard&) = delete;
    Keyboard& operator=(const Keyboard&) = delete;

private:
    // Passes the object's events to the listener until the keyboard is destroyed, which destroys the object, too.
    template <typename Listener>
    void Listen(void* object, const Listener& listener) {
        m_proxies.push_back(static_cast<wl_proxy*>(object));
        wl_proxy_add_listener(m_proxies.back(), reinterpret_cast<void (**)()>(const_cast<Listener*>(&listener)), this);
    }

    static void OnGlobal(void* self, wl_registry* registry, u32 name, const char* interface, u32) {
        static constexpr wl_seat_listener listener = {OnSeat, nullptr};
        if (std::strcmp(interface, "wl_seat") == 0)
            static_cast<Keyboard*>(self)->Listen(wl_registry_bind(registry, name, &wl_seat_interface, 1), listener);
    }

    static void OnKeymap(void* self, wl_keyboard*, u32, s32 file, u32 size) {
        static_cast<Keyboard*>(self)->LoadKeymap(file, size);
    }

    static void OnKey(void* self, wl_keyboard*, u32, u32, u32 key, u32 isDown) {
        constexpr u32 firstServerKey = 8;             // layouts count keys as the X server does
        static_cast<Keyboard*>(self)->ReportDeadKey(key + firstServerKey, isDown);
    }

    // Passes the modifiers to HostWindow, which handles the SDL_USEREVENT.
    static void OnModifiers(void* self, wl_keyboard*, u32, u32 held, u32 sticky, u32 locked, u32 layout) {
        if (xkb_state* state = static_cast<Keyboard*>(self)->m_state)
            xkb_state_update_mask(state, held, sticky, locked, 0, 0, layout);
        SDL_Event event = {.user = {.type = SDL_USEREVENT, .code = s32(held | sticky | locked)}};
        SDL_PushEvent(&event);
    }

    // Called at the start, and when a keyboard is plugged in.
    static void OnSeat(void* self, wl_seat* seat, u32 devices) {
        static constexpr wl_keyboard_listener listener = {
            .keymap = OnKeymap,
            .enter = [](void*, wl_keyboard*, u32, wl_surface*, wl_array*) {},
            .leave = [](void*, wl_keyboard*, u32, wl_surface*) {},
            .key = OnKey,
            .modifiers = OnModifiers,
            .repeat_info = nullptr};
        if (devices & WL_SEAT_CAPABILITY_KEYBOARD)
            static_cast<Keyboard*>(self)->Listen(wl_seat_get_keyboard(seat), listener);
    }

    void LoadKeymap(s32 file, u32 size) {
        xkb_state_unref(m_state);
        m_state = nullptr;
        void* text = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0);
        close(file);
        if (text == MAP_FAILED)
            return;
        xkb_context* context = xkb_context_new(XKB_CONTEXT_NO_DEFAULT_INCLUDES);
        xkb_keymap* keymap = xkb_keymap_new_from_string(context, static_cast<const char*>(text),
                                                        XKB_KEYMAP_FORMAT_TEXT_V1, XKB_KEYMAP_COMPILE_NO_FLAGS);
        m_state = keymap ? xkb_state_new(keymap) : nullptr;
        xkb_keymap_unref(keymap);
        xkb_context_unref(context);
        munmap(text, size);
    }

    // Adds an SDL event for the key if it is a dead key, because some versions of SDL don't report those. If SDL does,
    // the second event has no effect, since the key is already down.
    void ReportDeadKey(u32 serverKey, bool isDown) {
        if (isDown) {
            const u32 symbol = m_state ? xkb_state_key_get_one_sym(m_state, serverKey) : 0;
            const bool isDeadKey = symbol >= XKB_KEY_dead_grave && symbol <= XKB_KEY_dead_greek;
            if (!isDeadKey)
                return;
            m_deadKeys.insert(serverKey);
        } else {
            // The key's meaning may have changed since the press, so check whether it was a dead key then.
            const bool wasDeadKey = m_deadKeys.erase(serverKey);
            if (!wasDeadKey)
                return;
        }
        const SDL_Keysym key = {HostKeyScancodeFromServer(serverKey), SDLK_UNKNOWN, u16(SDL_GetModState()), 0};
        SDL_Event event = {.key = {.type = isDown ? SDL_KEYDOWN : SDL_KEYUP,
                                   .windowID = SDL_GetWindowID(SDL_GetKeyboardFocus()),
                                   .keysym = key}};
        SDL_PushEvent(&event);
    }

    std::vector<wl_proxy*> m_proxies;
    xkb_state* m_state = nullptr;
    std::set<u32> m_deadKeys;    // those that are held
};

// Makes SDL act as if the window had left the monitor and, if `shouldReturn` is set, entered it again. This calls SDL's
// handlers for the desktop's messages. SDL itself doesn't notice when a monitor is unplugged or its scale changes.
void LeaveMonitor(HostWindow* window, s32 monitor, bool shouldReturn) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    SDL_DisplayMode mode = {};
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_WAYLAND ||
        SDL_GetDesktopDisplayMode(monitor, &mode) != 0 || !mode.driverdata)
        return;
    wl_surface* surface = info.info.wl.surface;
    const auto* listener =
        static_cast<const wl_surface_listener*>(wl_proxy_get_listener(reinterpret_cast<wl_proxy*>(surface)));
    if (!listener)
        return;
    auto* output = static_cast<wl_output*>(mode.driverdata);
    listener->leave(wl_surface_get_user_data(surface), surface, output);
    if (shouldReturn)
        listener->enter(wl_surface_get_user_data(surface), surface, output);
}

// SDL 2.26 doesn't remove a window from a monitor that is unplugged, and would later read the scale of a monitor that
// no longer exists.
int OnMonitorEvent(void* window, SDL_Event* event) {
    if (event->type == SDL_DISPLAYEVENT && event->display.event == SDL_DISPLAYEVENT_DISCONNECTED)
        LeaveMonitor(static_cast<HostWindow*>(window), s32(event->display.display), false);
    return 0;
}

class Wayland : public HostDesktop {
    // On Wayland, SDL can only paint dialogs with OpenGL. With batching, it only does so on request. Otherwise it would
    // also paint when a dialog moves to another monitor, and replace the game's OpenGL context.
    void Begin() override {
        SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "1");
        SDL_SetHint(SDL_HINT_RENDER_BATCHING, "1");
    }

    void End() override {
        m_reader.reset();
        m_keyboard.reset();
    }

    // SDL reports the size of a scaled monitor in the desktop's units. The largest mode has the size in pixels.
    f64 GetMonitorScale(s32 index) override {
        SDL_DisplayMode desktop = {}, largest = {};
        if (SDL_GetDesktopDisplayMode(index, &desktop) != 0 || desktop.w <= 0)
            return 1;
        if (SDL_GetDisplayMode(index, 0, &largest) == 0)
            return f64(largest.w) / desktop.w;
        // SDL loses the modes if KDE announces a monitor again, for example after another one was unplugged.
        int units = 0, pixels = 0;
        if (HostWindow* game = HostWindowFindGame()) {
            SDL_GetWindowSize(game->sdl, &units, nullptr);
            SDL_GetWindowSizeInPixels(game->sdl, &pixels, nullptr);
        }
        return units > 0 ? f64(pixels) / units : 1;
    }

    // SDL keeps the original size of a monitor. If the monitor has been rotated since then, only a window that fills it
    // has the right size.
    bool FindMonitor(HostWindow* window, HostMonitor& out) override {
        if (!HostDesktop::FindMonitor(window, out))
            return false;
        if (window && window->fillsScreen) {
            int width = 0, height = 0;
            SDL_GetWindowSize(window->sdl, &width, &height);
            out.bounds.right = out.bounds.left + s32(std::lround(width * out.scale));
            out.bounds.bottom = out.bounds.top + s32(std::lround(height * out.scale));
            out.work = out.bounds;
        }
        return true;
    }

    std::string GetClipboardText() override {
        if (!SDL_HasClipboardText())
            return {};
        LongClipboardWait longWait;
        return HostDesktop::GetClipboardText();
    }

    bool CanPositionWindows() override { return false; }

    // A single monitor confines the pointer anyway, and some desktops crash if a window requests it.
    bool CanConfinePointer() override { return SDL_GetNumVideoDisplays() > 1; }

    // Returns 2 if the game should be drawn at half the resolution, otherwise 1. Half is possible at scales of 1.25 and
    // above: the game's window always has a whole number of pixels per unit, so it already has two at 1.25. Dialogs
    // always have one pixel per unit, because the desktop scales them up automatically.
    f64 GetEnlargement(HostWindow* window) override {
        const s32 monitor = std::max(SDL_GetWindowDisplayIndex(window->sdl), 0);
        // Don't exceed the monitor's scale: for a hidden window, some versions of SDL return an outdated, larger value.
        const f64 scale = std::min(HostWindowPixelsPerUnit(window), std::ceil(GetMonitorScale(monitor)));
        SDL_Rect bounds = {};
        SDL_GetDisplayBounds(monitor, &bounds);
        return !window->isFullScreen && HostD3dUsesHalfResolution(scale, s32(std::lround(bounds.h * scale))) ? 2 : 1;
    }

    // SDL only reads a monitor's scale when a window enters the monitor, so this makes the window leave and enter it.
    void UpdateScale(HostWindow* window) override {
        LeaveMonitor(window, SDL_GetWindowDisplayIndex(window->sdl), true);
    }

    void Show(HostWindow* window) override {
        StartThreads(window);
        if (window->fillsScreen)
            m_openedInFullScreen = window;
        SDL_DelEventWatch(OnMonitorEvent, window);    // in case the window is shown again: one watch is enough
        SDL_AddEventWatch(OnMonitorEvent, window);
        SDL_ShowWindow(window->sdl);
        // Keep the dialog above the game. Otherwise a click on the game would hide the dialog that it waits for, and
        // programs can't raise their own windows.
        if (HostWindow* game = HostWindowFindGame(); game && game != window)
            SDL_SetWindowModalFor(window->sdl, game->sdl);
        if (window->style & HostStyleResize)
            return;
        // SDL only tells the desktop that the size is fixed when this property changes, so switch it on and off.
        // Otherwise, a tiling desktop would stretch the dialog.
        SDL_SetWindowResizable(window->sdl, SDL_TRUE);
        SDL_SetWindowResizable(window->sdl, SDL_FALSE);
    }

    void Settle(HostWindow*, s32, s32) override {}

    // SDL 2.26 doesn't release the frame of a destroyed window. The desktop's next message about the frame would make
    // libdecor use freed memory.
    void OnDestroy(HostWindow* window) override {
        SDL_DelEventWatch(OnMonitorEvent, window);
        // The program isn't linked with libdecor, so find the function in the library that SDL has loaded.
        void* frame = GetLibdecorFrame(window);
        void* libdecor = frame ? dlopen("libdecor-0.so.0", RTLD_NOW | RTLD_NOLOAD) : nullptr;
        if (!libdecor)
            return;
        const auto release = reinterpret_cast<void (*)(void*)>(dlsym(libdecor, "libdecor_frame_unref"));
        release(frame);
        dlclose(libdecor);
    }

    // GNOME would remember the maximised position as the window's normal one. So on GNOME, the window stays maximised
    // until it leaves full screen.
    void Unmaximise(HostWindow* window) override {
        if (!IsGnome())
            HostDesktop::Unmaximise(window);
    }

    // The program's size is requested before the window leaves full screen: a tiling desktop answers with the size that
    // it has space for, and a later request would replace that answer. But if libdecor draws the frame, SDL gets a
    // wrong size from it when the window leaves full screen, so the request has to come last.
    void LeaveFullScreen(HostWindow* window) override {
        const bool hasLibdecorFrame = GetLibdecorFrame(window);
        if (!hasLibdecorFrame)
            HostWindowRequestSize(window, window->client);
        EndFullScreen(window);
        if (hasLibdecorFrame)
            HostWindowRequestSize(window, window->client);
    }

    void EndFullScreen(HostWindow* window) {
        // GNOME only chooses a position for a window when it appears. A window that opened in full screen doesn't have
        // one yet, and its title bar would be behind the panel.
        const bool mustReappear = m_openedInFullScreen == window && IsGnome();
        m_openedInFullScreen = nullptr;
        if (mustReappear)
            SDL_HideWindow(window->sdl);
        SDL_SetWindowFullscreen(window->sdl, 0);
        // On GNOME, Unmaximise has left the window maximised until now.
        if (IsGnome() && SDL_GetWindowFlags(window->sdl) & SDL_WINDOW_MAXIMIZED)
            SDL_RestoreWindow(window->sdl);
        if (mustReappear)
            SDL_ShowWindow(window->sdl);
    }

    // Starts to use the Wayland connection, which SDL only provides together with a window. Few messages arrive before
    // the first window is shown, so starting the threads then is early enough.
    void StartThreads(HostWindow* window) {
        SDL_SysWMinfo info = {};
        SDL_VERSION(&info.version);
        if (m_reader || !SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_WAYLAND)
            return;
        m_keyboard = std::make_unique<Keyboard>(info.info.wl.display);
        m_reader = std::make_unique<MessageReader>(info.info.wl.display);
    }

    std::unique_ptr<Keyboard> m_keyboard;
    std::unique_ptr<MessageReader> m_reader;
    HostWindow* m_openedInFullScreen = nullptr;    // and hasn't left it yet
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

// Returns the combined width of all monitors, in pixels as seen by programs that use this video driver.
static s32 ReadDesktopWidth(const char* driver) {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, driver);
    if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0)
        return 0;
    f64 width = 0;
    for (s32 i = 0; i < SDL_GetNumVideoDisplays(); ++i) {
        SDL_DisplayMode mode = {};
        SDL_GetDesktopDisplayMode(i, &mode);
        width += mode.w * HostDesktopGet().GetMonitorScale(i);
    }
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
    return s32(std::lround(width));
}

// Returns true if X11 programs have fewer pixels than Wayland programs. Most scaled desktops scale up the images of X11
// programs.
bool HostWaylandIsSharper() {
    const auto isSet = [](const char* name) { return std::getenv(name) && *std::getenv(name); };
    static const bool isSharper = isSet("DISPLAY") && isSet("WAYLAND_DISPLAY") && !isSet("SDL_VIDEODRIVER") &&
                                  ReadDesktopWidth("x11") < ReadDesktopWidth("wayland");
    return isSharper;
}
