#include "Tests/Host/HostTestWindow.h"

#include "Host/HostDialogAnswers.h"
#include "Host/HostInternal.h"
#include "Host/HostWindowState.h"

#include <SDL_syswm.h>

#include <dlfcn.h>

#include <deque>

namespace {

u32 s_modifiers;

SDL_Event MakeEvent(u32 type, HostWindow* window) {
    SDL_Event event = {.padding = {}};    // as long as any other member
    event.type = type;
    event.window.windowID = SDL_GetWindowID(HostWindowSdl(window));
    return event;
}

// Where SDL is a layer over its next version, it crashes at a text from a program, and keeps half of the other events. So
// they go through its queue as events of the user, and become what they are when they are taken out.
void Push(const SDL_Event& event) {
    static std::deque<SDL_Event> pushed;
    SDL_Event carrier = {};
    carrier.type = SDL_USEREVENT + event.type;
    carrier.user.data1 = &pushed.emplace_back(event);
    SDL_PushEvent(&carrier);
}

}  // namespace

int SDL_PeepEvents(SDL_Event* events, int count, SDL_eventaction action, Uint32 first, Uint32 last) {
    static const auto peep = reinterpret_cast<decltype(&SDL_PeepEvents)>(dlsym(RTLD_NEXT, "SDL_PeepEvents"));
    if (first == SDL_TEXTINPUT)
        first = last = SDL_USEREVENT + SDL_TEXTINPUT;
    const int found = peep(events, count, action, first, last);
    for (int i = 0; i < found; ++i) {
        if (events[i].type > SDL_USEREVENT)
            events[i] = *static_cast<const SDL_Event*>(events[i].user.data1);
    }
    return found;
}

void HostTestKey(HostWindow* window, u32 virtualKey, bool down, bool repeated) {
    SDL_Event event = MakeEvent(down ? SDL_KEYDOWN : SDL_KEYUP, window);
    event.key.state = down;
    event.key.repeat = repeated;
    event.key.keysym.scancode = HostKeyScancode(virtualKey);
    event.key.keysym.sym = SDL_GetKeyFromScancode(event.key.keysym.scancode);
    static constexpr struct { SDL_Scancode key; u32 modifier; bool toggles; } modifiers[] = {
        {SDL_SCANCODE_LSHIFT, KMOD_LSHIFT, false}, {SDL_SCANCODE_LCTRL, KMOD_LCTRL, false},
        {SDL_SCANCODE_LALT, KMOD_LALT, false},     {SDL_SCANCODE_RCTRL, KMOD_RCTRL, false},
        {SDL_SCANCODE_RALT, KMOD_RALT, false},     {SDL_SCANCODE_CAPSLOCK, KMOD_CAPS, true}};
    for (const auto& modifier : modifiers) {
        if (modifier.key != event.key.keysym.scancode)
            continue;
        if (modifier.toggles)
            s_modifiers ^= down ? modifier.modifier : 0;
        else
            s_modifiers = down ? s_modifiers | modifier.modifier : s_modifiers & ~modifier.modifier;
    }
    event.key.keysym.mod = u16(s_modifiers);
    Push(event);
}

void HostTestServerKey(HostWindow* window, u32 serverKey) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    SDL_GetWindowWMInfo(HostWindowSdl(window), &info);
    static SDL_SysWMmsg message;
    message.subsystem = SDL_SYSWM_X11;
    message.msg.x11.event.xkey = {.type = KeyPress, .display = info.info.x11.display, .keycode = serverKey};
    SDL_Event event = {};
    event.type = SDL_SYSWMEVENT;
    event.syswm.msg = &message;
    Push(event);
}

void HostTestText(HostWindow* window, const char* text) {
    SDL_Event event = MakeEvent(SDL_TEXTINPUT, window);
    SDL_strlcpy(event.text.text, text, sizeof(event.text.text));
    Push(event);
}

void HostTestEditing(HostWindow* window, const char* text, s32 start, s32 length) {
    SDL_Event event = MakeEvent(SDL_TEXTEDITING_EXT, window);
    event.editExt.text = SDL_strdup(text);
    event.editExt.start = start;
    event.editExt.length = length;
    Push(event);
}

void HostTestMouse(HostWindow* window, s32 x, s32 y) {
    HostTestWindow(window, HostTestEvent::Enter);
    SDL_Event event = MakeEvent(SDL_MOUSEMOTION, window);
    event.motion.x = x;
    event.motion.y = y;
    Push(event);
}

void HostTestButton(HostWindow* window, s32 x, s32 y, u32 button, bool down, u32 clicks) {
    static constexpr u8 buttons[] = {SDL_BUTTON_LEFT, SDL_BUTTON_MIDDLE, SDL_BUTTON_RIGHT, SDL_BUTTON_X1,
                                     SDL_BUTTON_X2};
    SDL_Event event = MakeEvent(down ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP, window);
    event.button.button = buttons[button];
    event.button.state = down;
    event.button.clicks = u8(clicks);
    event.button.x = x;
    event.button.y = y;
    Push(event);
}

void HostTestWheel(HostWindow* window, f32 notches) {
    SDL_Event event = MakeEvent(SDL_MOUSEWHEEL, window);
    event.wheel.preciseY = notches;
    event.wheel.y = s32(notches);
    Push(event);
}

void HostTestWindow(HostWindow* window, HostTestEvent event, s32 x, s32 y) {
    static constexpr u8 events[] = {
        SDL_WINDOWEVENT_FOCUS_GAINED, SDL_WINDOWEVENT_FOCUS_LOST, SDL_WINDOWEVENT_RESIZED, SDL_WINDOWEVENT_MOVED,
        SDL_WINDOWEVENT_CLOSE, SDL_WINDOWEVENT_MINIMIZED, SDL_WINDOWEVENT_MAXIMIZED, SDL_WINDOWEVENT_RESTORED,
        SDL_WINDOWEVENT_EXPOSED, SDL_WINDOWEVENT_ENTER, SDL_WINDOWEVENT_LEAVE};
    SDL_Event made = MakeEvent(SDL_WINDOWEVENT, window);
    made.window.event = events[u32(event)];
    made.window.data1 = x;
    made.window.data2 = y;
    Push(made);
}

HostTestImage HostTestPixels(HostWindow* window) {
    HostTestImage picture;
    SDL_Surface* surface = SDL_GetWindowSurface(HostWindowSdl(window));
    if (!surface)
        return picture;
    picture.width = u32(surface->w);
    picture.height = u32(surface->h);
    picture.pixels.resize(size_t(picture.width) * picture.height);
    SDL_ConvertPixels(surface->w, surface->h, surface->format->format, surface->pixels, surface->pitch,
                      SDL_PIXELFORMAT_ARGB8888, picture.pixels.data(), surface->w * 4);
    for (u32& pixel : picture.pixels)
        pixel |= 0xFF000000;
    return picture;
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
