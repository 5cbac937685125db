/*
 * Feeds a window with simulated input and reads back what it drew. The input functions build an
 * SDL event and pass it to QueueEvent, which wraps it in a user event; the SDL_PeepEvents defined
 * here unwraps it when the client reads events. Nothing happens until then, so a test has to let
 * the client process its events before it checks the result. The other functions set callbacks for
 * dialogs and message boxes, or pass commands on to a dialog.
 */
#include "Tests/Host/HostTestWindow.h"

#include "Host/HostDialogAnswers.h"
#include "Host/HostInternal.h"
#include "Host/HostWindowState.h"

#include <SDL_syswm.h>

#include <dlfcn.h>

#include <deque>

namespace {

// Modifier keys held or switched on by earlier HostTestKey calls. It is shared by all windows and
// carries over between tests, so each key pressed needs its release.
u32 s_modifiers;

SDL_Event MakeEvent(u32 type, HostWindow* window) {
    SDL_Event event = {.padding = {}};    // the longest member: clears the whole union
    event.type = type;
    event.window.windowID = SDL_GetWindowID(HostWindowSdl(window));
    return event;
}

// If SDL 2 is a layer over SDL 3, it crashes when a program queues a text event, and loses some other events. So all
// events are queued as user events, and SDL_PeepEvents turns them back when they are read.
void QueueEvent(const SDL_Event& event) {
    // A deque, because adding to its end doesn't move the existing elements, and carriers point to
    // them. Events are never removed, so a pointer stays valid even if an event is peeked at first
    // and read later.
    static std::deque<SDL_Event> queuedEvents;
    SDL_Event carrier = {};
    // SDL's own types lie below SDL_USEREVENT, so the sum stays unique: SDL_TEXTINPUT, 0x303,
    // becomes 0x8303.
    carrier.type = SDL_USEREVENT + event.type;
    carrier.user.data1 = &queuedEvents.emplace_back(event);
    SDL_PushEvent(&carrier);
}

}  // namespace

// Replaces SDL's function, which the client calls to read events.
int SDL_PeepEvents(SDL_Event* events, int capacity, SDL_eventaction action, Uint32 first, Uint32 last) {
    // This definition hides SDL's function of the same name; RTLD_NEXT finds the one that comes
    // after it in the search order.
    static const auto peepEvents = reinterpret_cast<decltype(&SDL_PeepEvents)>(dlsym(RTLD_NEXT, "SDL_PeepEvents"));
    // Queued text has the shifted type, so a search for the original one would miss it.
    if (first == SDL_TEXTINPUT)           // the only type that the client reads separately
        first = last = SDL_USEREVENT + SDL_TEXTINPUT;
    const int count = peepEvents(events, capacity, action, first, last);
    // On failure the count is -1 and the loop doesn't run.
    for (int i = 0; i < count; ++i) {
        if (events[i].type > SDL_USEREVENT)
            events[i] = *static_cast<const SDL_Event*>(events[i].user.data1);
    }
    return count;
}

void HostTestKey(HostWindow* window, u32 virtualKey, bool isDown, bool isRepeated) {
    SDL_Event event = MakeEvent(isDown ? SDL_KEYDOWN : SDL_KEYUP, window);
    event.key.state = isDown;
    event.key.repeat = isRepeated;
    event.key.keysym.scancode = HostKeyScancode(virtualKey);
    event.key.keysym.sym = SDL_GetKeyFromScancode(event.key.keysym.scancode);
    static constexpr struct { SDL_Scancode scancode; u32 flag; bool isToggle; } modifiers[] = {
        {SDL_SCANCODE_LSHIFT, KMOD_LSHIFT, false}, {SDL_SCANCODE_LCTRL, KMOD_LCTRL, false},
        {SDL_SCANCODE_LALT, KMOD_LALT, false},     {SDL_SCANCODE_RCTRL, KMOD_RCTRL, false},
        {SDL_SCANCODE_RALT, KMOD_RALT, false},     {SDL_SCANCODE_CAPSLOCK, KMOD_CAPS, true}};
    for (const auto& modifier : modifiers) {
        if (modifier.scancode != event.key.keysym.scancode)
            continue;
        // Caps Lock changes on each press and ignores the release; the others last from press to
        // release.
        if (modifier.isToggle)
            s_modifiers ^= isDown ? modifier.flag : 0;
        else
            s_modifiers = isDown ? s_modifiers | modifier.flag : s_modifiers & ~modifier.flag;
    }
    // Includes the effect of this key itself: the event for pressing Shift already has the Shift
    // flag, and the one for its release no longer does.
    event.key.keysym.mod = u16(s_modifiers);
    QueueEvent(event);
}

void HostTestServerKey(HostWindow* window, u32 serverKey) {
    SDL_SysWMinfo info = {};
    // SDL requires the version to be filled in before it returns the window's information.
    SDL_VERSION(&info.version);
    SDL_GetWindowWMInfo(HostWindowSdl(window), &info);
    // The event only stores a pointer to the message, so it must outlive this call. The next call
    // overwrites it, so let the client read one key before sending another.
    static SDL_SysWMmsg message;
    message.subsystem = SDL_SYSWM_X11;
    message.msg.x11.event.xkey = {.type = KeyPress, .display = info.info.x11.display, .keycode = serverKey};
    SDL_Event event = {};
    event.type = SDL_SYSWMEVENT;
    event.syswm.msg = &message;
    QueueEvent(event);
}

void HostTestText(HostWindow* window, const char* text) {
    SDL_Event event = MakeEvent(SDL_TEXTINPUT, window);
    // Cuts longer text to the event's fixed array, including the terminator.
    SDL_strlcpy(event.text.text, text, sizeof(event.text.text));
    QueueEvent(event);
}

void HostTestEditing(HostWindow* window, const char* text, s32 start, s32 length) {
    SDL_Event event = MakeEvent(SDL_TEXTEDITING_EXT, window);
    // Allocated with SDL's allocator, because whoever reads this type of event has to release the
    // text with SDL_free.
    event.editExt.text = SDL_strdup(text);
    event.editExt.start = start;
    event.editExt.length = length;
    QueueEvent(event);
}

void HostTestMouse(HostWindow* window, s32 x, s32 y) {
    // A real pointer enters a window before it moves there.
    HostTestWindow(window, HostTestEvent::Enter);
    SDL_Event event = MakeEvent(SDL_MOUSEMOTION, window);
    event.motion.x = x;
    event.motion.y = y;
    QueueEvent(event);
}

void HostTestButton(HostWindow* window, s32 x, s32 y, u32 button, bool isDown, u32 clicks) {
    // Indexed by the button parameter, 0 to 4, so the order is part of the interface.
    static constexpr u8 buttons[] = {SDL_BUTTON_LEFT, SDL_BUTTON_MIDDLE, SDL_BUTTON_RIGHT, SDL_BUTTON_X1,
                                     SDL_BUTTON_X2};
    SDL_Event event = MakeEvent(isDown ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP, window);
    event.button.button = buttons[button];
    event.button.state = isDown;
    event.button.clicks = u8(clicks);
    event.button.x = x;
    event.button.y = y;
    QueueEvent(event);
}

void HostTestWheel(HostWindow* window, f32 notches) {
    SDL_Event event = MakeEvent(SDL_MOUSEWHEEL, window);
    event.wheel.preciseY = notches;
    // Rounds towards zero: half a notch gives 0 here and remains visible only in preciseY.
    event.wheel.y = s32(notches);
    QueueEvent(event);
}

void HostTestWindow(HostWindow* window, HostTestEvent event, s32 x, s32 y) {
    // Indexed by HostTestEvent, so both must keep the same order.
    static constexpr u8 types[] = {
        SDL_WINDOWEVENT_FOCUS_GAINED, SDL_WINDOWEVENT_FOCUS_LOST, SDL_WINDOWEVENT_RESIZED, SDL_WINDOWEVENT_MOVED,
        SDL_WINDOWEVENT_CLOSE, SDL_WINDOWEVENT_MINIMIZED, SDL_WINDOWEVENT_MAXIMIZED, SDL_WINDOWEVENT_RESTORED,
        SDL_WINDOWEVENT_EXPOSED, SDL_WINDOWEVENT_ENTER, SDL_WINDOWEVENT_LEAVE};
    SDL_Event sdlEvent = MakeEvent(SDL_WINDOWEVENT, window);
    sdlEvent.window.event = types[u32(event)];
    // SDL uses this pair for the size when resized and for the position when moved.
    sdlEvent.window.data1 = x;
    sdlEvent.window.data2 = y;
    QueueEvent(sdlEvent);
}

HostTestImage HostTestPixels(HostWindow* window) {
    HostTestImage image;
    SDL_Surface* surface = SDL_GetWindowSurface(HostWindowSdl(window));
    // Without a surface, the caller gets an image without pixels.
    if (!surface)
        return image;
    image.width = u32(surface->w);
    image.height = u32(surface->h);
    image.pixels.resize(size_t(image.width) * image.height);
    SDL_ConvertPixels(surface->w, surface->h, surface->format->format, surface->pixels, surface->pitch,
                      SDL_PIXELFORMAT_ARGB8888, image.pixels.data(), surface->w * 4);
    // Makes all pixels opaque, so comparisons depend on colour alone: 0x00123456 becomes
    // 0xFF123456.
    for (u32& pixel : image.pixels)
        pixel |= 0xFF000000;
    return image;
}

void HostTestOnDialog(std::function<void(HostDialog*)> callback) {
    HostDialogAnswers().opened = std::move(callback);
}

void HostTestCommand(HostDialog* dialog, u32 id) {
    HostDialogCommand(dialog, id);
}

HostWindow* HostTestDialogWindow(HostDialog* dialog) {
    return HostDialogWindow(dialog);
}

void HostTestOnBox(std::function<u32(const char16_t* text, const char16_t* caption)> callback) {
    HostDialogAnswers().box = std::move(callback);
}
