#include "Host/HostWindow.h"

#include "Host/Direct3D/HostD3d.h"
#include "Host/HostDesktop.h"
#include "Host/HostIcon.h"
#include "Host/HostInternal.h"

#include <SDL.h>

#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <thread>

namespace {

// A window manager answers a change that the program made within this time; what it says meanwhile is compared only
// at the end, so that an echo of older values never comes back as the user's wish.
constexpr u64 SETTLE_MS = 200;

// How long a call from another thread waits for the owner before it does the work itself.
constexpr auto OWNER_PATIENCE = std::chrono::milliseconds(500);

// How often the owner looks at the window system's events while it waits. It doesn't sleep in SDL_WaitEvent: whoever
// wakes it there may read the window that SDL is just forgetting, or send something to one that has gone.
constexpr s32 OWNER_LOOKS_MS = 10;

// No window can be dragged smaller.
constexpr HostRect LEAST = {0, 0, 320, 240};

// How often a window looks whether its monitor has another scale.
constexpr u64 SCALE_LOOKS_MS = 1000;

// How often the others look at what isn't told to them.
constexpr s32 LONGEST_WAIT_MS = 250;

struct Queued {
    HostMessage    message;
    std::u16string text;
};

struct Request {
    enum { Waiting, Taken, Done } state = Waiting;
    std::function<void()> work;
};

struct State {
    std::recursive_mutex video;           // held while video starts and stops, and by those who only have a quick look

    // Guarded by the lock; only the owner changes the list of windows.
    std::mutex                           lock;
    std::condition_variable              changed;
    std::deque<Queued>                   queue;
    std::vector<HostWindow*>             windows;
    std::deque<std::shared_ptr<Request>> requests;
    u32                                  videoUsers = 0;
    std::thread::id                      owner;
    bool                                 quit = false;

    // The owner's own.
    std::u16string text;                  // of the message read last
    HostWindow*    focus = nullptr;       // as the program was told
    HostWindow*    newFocus = nullptr;    // as the window system says
    HostWindow*    capture = nullptr;
    HostWindow*    pointerIn = nullptr;
    std::string    typed;                 // by a key press that no key event belongs to yet
    u64            collected = 0;         // ms: when the window system was last asked what has happened,
    u32            collectedAfter = 0;    // and how long after the time before
    u32            pressAge = 0;          // ms, of the button press that comes next
    s32            wheelRest = 0;         // thousandths of a wheel step not reported yet
    bool           toldInterrupt = false;
};

State& S() {
    static State& state = *new State;     // lives until the process ends: destructors may still use it
    return state;
}

bool IsOwner() {
    return S().videoUsers && S().owner == std::this_thread::get_id();
}

bool IsWindow(HostWindow* window) {
    std::lock_guard guard(S().lock);
    return std::find(S().windows.begin(), S().windows.end(), window) != S().windows.end();
}

HostWindow* WindowOf(u32 sdlId) {
    for (HostWindow* window : S().windows)
        if (SDL_GetWindowID(window->sdl) == sdlId)
            return window;
    return nullptr;
}

// The owner does it with its next messages.
std::shared_ptr<Request> AskOwner(std::function<void()> work) {
    auto request = std::make_shared<Request>();
    request->work = std::move(work);
    {
        std::lock_guard guard(S().lock);
        S().requests.push_back(request);
    }
    S().changed.notify_all();
    return request;
}

void OnOwner(std::function<void()> work) {
    State& s = S();
    std::unique_lock guard(s.lock);
    if (!s.videoUsers || s.owner == std::this_thread::get_id()) {
        guard.unlock();
        work();
        return;
    }
    guard.unlock();
    const std::shared_ptr<Request> request = AskOwner(std::move(work));
    guard.lock();
    if (!s.changed.wait_for(guard, OWNER_PATIENCE, [&] { return request->state != Request::Waiting; })) {
        request->state = Request::Taken;
        guard.unlock();
        request->work();
        return;
    }
    s.changed.wait(guard, [&] { return request->state == Request::Done; });
}

void RunRequests() {
    State& s = S();
    std::unique_lock guard(s.lock);
    while (!s.requests.empty()) {
        std::shared_ptr<Request> request = s.requests.front();
        s.requests.pop_front();
        if (request->state != Request::Waiting)
            continue;
        request->state = Request::Taken;
        guard.unlock();
        request->work();
        guard.lock();
        request->state = Request::Done;
        s.changed.notify_all();
    }
}

// Calls the window's procedure from inside the call that caused the message.
bool Send(HostWindow* window, u32 kind, s32 x = 0, s32 y = 0, u32 value = 0, u32 flags = 0) {
    HostMessage message = {window, kind, x, y, value, flags, nullptr, nullptr};
    return window->proc && window->proc(message, window->user);
}

bool IsQueued(HostWindow* window, u32 kind) {
    std::lock_guard guard(S().lock);
    for (const Queued& queued : S().queue)
        if (queued.message.window == window && queued.message.kind == kind)
            return true;
    return false;
}

void QueuePaint(HostWindow* window) {
    if (!IsQueued(window, HostMsgPaint))
        HostMessageQueue(window, HostMsgPaint);
}

// Moves of the pointer that nobody has read yet become one.
void QueueMove(HostWindow* window, s32 x, s32 y, u32 flags) {
    {
        std::lock_guard guard(S().lock);
        if (!S().queue.empty()) {
            HostMessage& last = S().queue.back().message;
            if (last.window == window && last.kind == HostMsgMouseMove && last.flags == flags) {
                last.x = flags & HostMouseRelative ? last.x + x : x;
                last.y = flags & HostMouseRelative ? last.y + y : y;
                return;
            }
        }
    }
    HostMessageQueue(window, HostMsgMouseMove, x, y, 0, flags);
}

// Nobody has read it yet.
void CorrectPress(HostWindow* window, s32 x, s32 y) {
    std::lock_guard guard(S().lock);
    HostMessage* last = S().queue.empty() ? nullptr : &S().queue.back().message;
    if (last && last->window == window && last->kind == HostMsgButtonDown) {
        last->x = x;
        last->y = y;
    }
}

HostRect MakeRect(s32 x, s32 y, s32 width, s32 height) {
    return {x, y, x + width, y + height};
}

HostRect ReadGeometry(HostWindow* window) {
    int x = 0, y = 0, width = 0, height = 0;
    if (HostDesktopNow().HasPlaces())
        SDL_GetWindowPosition(window->sdl, &x, &y);
    SDL_GetWindowSizeInPixels(window->sdl, &width, &height);
    return MakeRect(x, y, s32(std::lround(width / window->enlarged)), s32(std::lround(height / window->enlarged)));
}

// SDL counts in the desktop's units, of which a scaled Wayland desktop shows each as more than one pixel. What is drawn
// by the GPU only sees pixels.
struct Scale { f64 x, y; };

Scale ReadScale(HostWindow* window) {
    int width = 0, height = 0;
    SDL_GetWindowSize(window->sdl, &width, &height);
    const HostRect pixels = ReadGeometry(window);
    return width > 0 && height > 0 ? Scale{f64(pixels.Width()) / width, f64(pixels.Height()) / height} : Scale{1, 1};
}

SDL_Point ToUnits(HostWindow* window, const HostRect& pixels) {
    const Scale scale = ReadScale(window);
    return {std::max(s32(std::lround(pixels.Width() / scale.x)), 1),
            std::max(s32(std::lround(pixels.Height() / scale.y)), 1)};
}

// The program's own change: told from inside the call, and not again when the window system repeats it.
void SetGeometry(HostWindow* window, const HostRect& client) {
    HostRect before = window->client;
    window->client = client;
    window->settled = HostNowMs() + SETTLE_MS;
    const bool isMoved = client.left != before.left || client.top != before.top;
    const bool isSized = client.Width() != before.Width() || client.Height() != before.Height();
    window->placed |= isMoved || isSized;
    if (isMoved)
        Send(window, HostMsgMove, client.left, client.top);
    if (!IsWindow(window))
        return;
    if (isSized)
        Send(window, HostMsgSize, client.Width(), client.Height(), HostSizeNormal);
}

// A window may have been placed by its frame's corner, the frame was reckoned with twice, or the window's size taken
// for the frame's. At the end of the screen there is less room than that, and Window Maker is off by up to two frames.
bool IsOffByFrame(const HostRect& set, const HostRect& now, const HostRect& frame) {
    const s32 x = std::abs(now.left - set.left), width = std::abs(now.Width() - set.Width());
    const s32 y = std::abs(now.top - set.top), height = std::abs(now.Height() - set.Height());
    return (x || y || width || height) && x <= 2 * frame.left && width <= 2 * (frame.left + frame.right) &&
           y <= 2 * frame.top && height <= 2 * (frame.top + frame.bottom);
}

void SettleGeometry(HostWindow* window) {
    if (!window->moved || window->minimised || HostNowMs() < window->settled)
        return;
    window->moved = false;
    if (window->fullScreen) {
        HostMessageQueue(window, HostMsgDisplayChange);       // it may fill another monitor now
        return;
    }
    const HostRect now = window->seen;
    HostRect before, frame;
    HostWindowGetClient(window, before, frame);
    const bool wasPlaced = window->placed;
    // On a busy machine the frame comes when the window has settled without it.
    window->placed &= !frame.top && HostDesktopNow().HasPlaces();
    const bool hasNewFrame = std::exchange(window->frameTop, frame.top) != frame.top;
    // Most window managers bring a window back from the screen as it was. Some put a large one into the middle.
    const bool isOff =
        wasPlaced && (std::exchange(window->returns, false) ? now != before : IsOffByFrame(before, now, frame));
    // A picture that was drawn for another monitor's scale can be twice as large on this one, and some Wayland desktops
    // take that for the window's new size, as far as it fits.
    const bool isDoubled = (now.Width() == 2 * before.Width() || now.Height() == 2 * before.Height()) &&
                           HostNowMs() < std::exchange(window->doublesUntil, 0);
    const HostRect& place = isOff ? before : now;
    if (std::exchange(window->appeared, false))
        HostDesktopNow().Settle(window, place.left, place.top);
    if (isOff)
        HostDesktopNow().Place(window);
    else if (isDoubled)
        HostWindowSetSize(window, before);
    if (place.left != before.left || place.top != before.top || hasNewFrame)
        HostMessageQueue(window, HostMsgMove, place.left, place.top);
    if (isOff || isDoubled) {
        window->seen = ReadGeometry(window);
        window->moved = true;
        window->settled = HostNowMs() + SETTLE_MS;
        return;
    }
    window->client = now;
    if (now.Width() != before.Width() || now.Height() != before.Height()) {
        window->isTiled |= !wasPlaced && !HostDesktopNow().HasPlaces();
        HostMessageQueue(window, HostMsgSize, now.Width(), now.Height(), HostSizeNormal);
        QueuePaint(window);
    }
    HostPointerUpdate();
}

bool IsToFill(const HostWindow* window) {
    return window->fullScreen || !(window->style & HostStyleFrame);
}

// For the desktop a window without a frame fills the screen, too: of one that is only as large, each window manager
// makes something else. The desktop hears of a change when the program has said all about the window. A window manager
// that is asked for several places while the frame comes back gets that wrong.
void TellDesktop(HostWindow* window) {
    const bool fills = IsToFill(window);
    if (!window->shown || fills == window->fills)
        return;
    int x = 0, y = 0;
    SDL_GetGlobalMouseState(&x, &y);
    fills ? HostDesktopNow().FillScreen(window) : HostDesktopNow().LeaveScreen(window);
    if (HostDesktopNow().HasPlaces())
        SDL_WarpMouseGlobal(x, y);                // SDL has taken the pointer along with the window's corner
    window->fills = fills;
    window->returns = !fills && HostDesktopNow().HasPlaces();
    window->seen = fills ? window->client : ReadGeometry(window);    // how large the screen is, comes later
    window->moved = true;
    window->settled = HostNowMs() + SETTLE_MS;
    HostPointerUpdate();
}

// Tells where the keyboard went. Events come window by window, the messages only when it is clear whether another
// window of the program took over.
void SettleFocus() {
    State& s = S();
    if (s.focus == s.newFocus)
        return;
    HostWindow* from = s.focus;
    HostWindow* to = s.newFocus;
    s.focus = to;
    if (from) {
        from->pressed = false;
        HostMessageQueue(from, HostMsgActivate, 0, 0, 0);
        if (!to)
            HostMessageQueue(from, HostMsgActivateApp, 0, 0, 0);
        HostMessageQueue(from, HostMsgFocusOut);
        if (s.capture == from) {
            HostWindowCapture(nullptr);
            HostMessageQueue(from, HostMsgCaptureLost);
        }
    }
    if (to) {
        if (!from)
            HostMessageQueue(to, HostMsgActivateApp, 0, 0, 1);
        HostMessageQueue(to, HostMsgActivate, 0, 0, 1);
        HostMessageQueue(to, HostMsgFocusIn);
    }
    HostImeFocus(to);
    // Whoever only watches has a screen that stays on. One who left the game for something else has it locked as usual.
    to ? SDL_DisableScreenSaver() : SDL_EnableScreenSaver();
}

// The window's pixels that show the client area.
HostRect PictureOf(HostWindow* window) {
    const HostRect whole = ReadGeometry(window);
    HostRect picture = {};
    if (window->fullScreen && window->style & HostStyleGpu)
        picture = HostD3dPresentRect(window);
    if (picture.right > picture.left && picture.bottom > picture.top)
        return picture;
    return window->fullScreen ? MakeRect(0, 0, whole.Width(), whole.Height())
                              : MakeRect(0, 0, window->client.Width(), window->client.Height());
}

void ToClient(HostWindow* window, s32& x, s32& y) {
    const Scale scale = ReadScale(window);
    x = s32(std::floor((x + 0.5) * scale.x));             // the middle of what is pointed at
    y = s32(std::floor((y + 0.5) * scale.y));
    if (!window->fullScreen)
        return;
    const HostRect picture = PictureOf(window);
    const s32 width = window->client.Width(), height = window->client.Height();
    x = std::clamp((x - picture.left) * width / std::max(picture.Width(), 1), 0, width - 1);
    y = std::clamp((y - picture.top) * height / std::max(picture.Height(), 1), 0, height - 1);
}

void TranslateWindow(const SDL_WindowEvent& event) {
    State& s = S();
    HostWindow* window = WindowOf(event.windowID);
    if (!window)
        return;
    switch (event.event) {
    case SDL_WINDOWEVENT_SHOWN:
    case SDL_WINDOWEVENT_EXPOSED:
        QueuePaint(window);
        break;
    case SDL_WINDOWEVENT_MOVED:
        if (HostDesktopNow().HasPlaces()) {
            window->seen = MakeRect(event.data1, event.data2, window->seen.Width(), window->seen.Height());
            window->moved = true;
        }
        break;
    case SDL_WINDOWEVENT_RESIZED:
    case SDL_WINDOWEVENT_SIZE_CHANGED:
        if (const f64 enlarged = HostDesktopNow().Enlargement(window); enlarged != window->enlarged) {
            window->enlarged = enlarged;                            // another monitor's
            window->doublesUntil = HostNowMs() + SCALE_LOOKS_MS;
        }
        window->seen =
            MakeRect(window->seen.left, window->seen.top, s32(std::lround(event.data1 * ReadScale(window).x)),
                     s32(std::lround(event.data2 * ReadScale(window).y)));
        window->moved = true;
        break;
    case SDL_WINDOWEVENT_MINIMIZED:
        if (!window->minimised) {
            window->minimised = true;
            HostMessageQueue(window, HostMsgSize, 0, 0, HostSizeMinimised);
        }
        break;
    case SDL_WINDOWEVENT_MAXIMIZED:
        // A tiling desktop calls the tile of a new window maximised, which is nobody's wish: the keyboard comes later.
        if (s.newFocus != window || HostNowMs() < window->settled)
            break;
        // The program decides what a maximised window is; the window itself goes back.
        HostDesktopNow().Unmaximise(window);
        window->settled = HostNowMs() + SETTLE_MS;
        HostMessageQueue(window, HostMsgCommand, 0, 0, HostCommandMaximise);
        break;
    case SDL_WINDOWEVENT_RESTORED:
        if (window->minimised) {
            window->minimised = false;
            HostMessageQueue(window, HostMsgSize, window->client.Width(), window->client.Height(), HostSizeNormal);
            QueuePaint(window);
        }
        break;
    case SDL_WINDOWEVENT_ENTER:
        s.pointerIn = window;
        HostCursorEnter(window);
        break;
    case SDL_WINDOWEVENT_LEAVE:
        if (s.pointerIn != window)
            break;
        s.pointerIn = nullptr;
        HostCursorEnter(nullptr);
        if (s.capture != window)
            HostMessageQueue(window, HostMsgMouseLeave);
        break;
    case SDL_WINDOWEVENT_FOCUS_GAINED:
        s.newFocus = window;
        if (s.focus == window)                // it was away for a moment that nobody hears of
            HostImeFocus(window);
        break;
    case SDL_WINDOWEVENT_FOCUS_LOST:
        if (s.newFocus == window)
            s.newFocus = nullptr;
        break;
    case SDL_WINDOWEVENT_CLOSE:
        HostMessageQueue(window, HostMsgClose);
        break;
    }
}

void TranslateButton(const SDL_MouseButtonEvent& event) {
    HostWindow* window = WindowOf(event.windowID);
    static constexpr u8 buttons[] = {SDL_BUTTON_LEFT, SDL_BUTTON_MIDDLE, SDL_BUTTON_RIGHT, SDL_BUTTON_X1,
                                     SDL_BUTTON_X2};
    const u8* button = std::find(std::begin(buttons), std::end(buttons), event.button);
    if (!window || button == std::end(buttons))
        return;
    SDL_Point at = {event.x, event.y};
    bool down = event.type == SDL_MOUSEBUTTONDOWN;
    if (SDL_GetRelativeMouseMode())
        at = HostPointerReturn();                     // the turn may have ended since the last picture
    else if (down)
        HostPointerPressed(at.x, at.y);
    ToClient(window, at.x, at.y);
    window->pressed |= down;
    u32 value = u32(button - buttons);
    const u32 follows = event.clicks % 2 ? HostPressAgain : HostPressTwice;
    const u32 age = std::exchange(S().pressAge, 0) << HostPressAgeShift;
    HostMessageQueue(window, down ? HostMsgButtonDown : HostMsgButtonUp, at.x, at.y, value,
                     down ? age | (event.clicks > 1 ? follows : 0) : 0);
}

void TranslateWheel(const SDL_MouseWheelEvent& event) {
    HostWindow* window = WindowOf(event.windowID);
    if (!window)
        return;
    // A smooth wheel sends fractions of a notch; what doesn't make a whole step waits for the next ones.
    State& s = S();
    f32 notches = event.preciseY != 0 ? event.preciseY : f32(event.y);
    s.wheelRest += s32(std::lround(notches * f32(HostWheelNotch) * 1000));
    s32 value = s.wheelRest / 1000;
    s.wheelRest %= 1000;
    s32 x = event.mouseX, y = event.mouseY;
    ToClient(window, x, y);
    if (value)
        HostMessageQueue(window, HostMsgWheel, x, y, u32(value));
}

void TranslateText(const SDL_TextInputEvent& event) {
    HostWindow* window = WindowOf(event.windowID);
    if (window && !HostImeCommit(window, event.text))
        HostKeyTyped(event.text, window);
}

// Korean input methods end a syllable at a key that they pass on. SDL queues the key first, then the character that it
// types by itself, and the syllable behind both.
void TranslateKeyOfComposition(const SDL_KeyboardEvent& key) {
    SDL_Event texts[2];
    auto take = [&](s32 count) { return SDL_PeepEvents(texts, count, SDL_GETEVENT, SDL_TEXTINPUT, SDL_TEXTINPUT); };
    const bool isThere = SDL_PeepEvents(texts, 1, SDL_PEEKEVENT, SDL_TEXTINPUT, SDL_TEXTINPUT) == 1;
    const bool typesItself = isThere && u8(texts[0].text.text[0]) < 0x80;
    const s32 count = isThere ? take(typesItself ? 2 : 1) : 0;
    if (count > typesItself)
        TranslateText(texts[count - 1].text);
    HostKeyEvent(key, WindowOf(key.windowID));
    if (typesItself)
        TranslateText(texts[0].text);
}

// Screen keyboards and password managers type what the layout lacks with a key code that has no place on a keyboard. Of
// such a press SDL only hands on the X server's event, or one of a key without a place, too; behind that of any other key
// comes a key event.
void SettleTyped(bool isKey) {
    const std::string text = std::exchange(S().typed, {});
    if (!isKey && !text.empty() && S().focus && SDL_GetEventState(SDL_TEXTINPUT) != SDL_ENABLE)
        HostKeyUnplaced(text, S().focus);
    if (!isKey)
        HostKeyOfServer({});    // what comes later is another key
}

void Translate(const SDL_Event& event) {
    SettleTyped(event.type == SDL_KEYDOWN && event.key.keysym.scancode != SDL_SCANCODE_UNKNOWN);
    if (event.type != SDL_WINDOWEVENT)
        SettleFocus();
    switch (event.type) {
    case SDL_QUIT:
        HostMessageQuit();
        break;
    case SDL_WINDOWEVENT:
        TranslateWindow(event.window);
        break;
    case SDL_DISPLAYEVENT:
        for (HostWindow* window : S().windows)
            if (!IsQueued(window, HostMsgDisplayChange))
                HostMessageQueue(window, HostMsgDisplayChange);
        break;
    case SDL_KEYMAPCHANGED:
        HostKeysReset();
        if (S().focus)
            HostMessageQueue(S().focus, HostMsgLanguage);
        break;
    case SDL_USEREVENT:
        HostKeyModifiers(u32(event.user.code));               // (HostWindowWayland)
        break;
    case SDL_SYSWMEVENT:
        S().typed = HostWindowTypedText(*event.syswm.msg);
        HostKeyOfServer(HostWindowKey(*event.syswm.msg));
        S().pressAge = std::min({HostWindowPressAge(*event.syswm.msg), S().collectedAfter, 0xFFFFu});
        break;
    case SDL_KEYDOWN:
        if (HostImeIsComposing()) {
            TranslateKeyOfComposition(event.key);
            break;
        }
        [[fallthrough]];
    case SDL_KEYUP:
        HostKeyEvent(event.key, WindowOf(event.key.windowID));
        break;
    case SDL_TEXTINPUT:
        TranslateText(event.text);
        break;
    case SDL_TEXTEDITING:
        if (HostWindow* window = WindowOf(event.edit.windowID))
            HostImeEditing(window, event.edit.text, event.edit.start, event.edit.length);
        break;
    case SDL_TEXTEDITING_EXT:
        if (HostWindow* window = WindowOf(event.editExt.windowID))
            HostImeEditing(window, event.editExt.text ? event.editExt.text : "", event.editExt.start,
                           event.editExt.length);
        SDL_free(event.editExt.text);
        break;
    case SDL_MOUSEMOTION:
        if (HostWindow* window = WindowOf(event.motion.windowID)) {
            if (HostPointerIsRelative()) {
                const SDL_Point way = HostPointerMotion(event.motion.xrel, event.motion.yrel);
                QueueMove(window, way.x, way.y, HostMouseRelative);
            } else if (window == S().pointerIn || window == S().capture) {
                s32 x = event.motion.x, y = event.motion.y;
                const bool wasAstray = HostPointerWasAstray(x, y);
                ToClient(window, x, y);
                if (wasAstray)
                    CorrectPress(window, x, y);
                QueueMove(window, x, y, 0);
            }
        }
        break;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP:
        TranslateButton(event.button);
        break;
    case SDL_MOUSEWHEEL:
        TranslateWheel(event.wheel);
        break;
    }
}

// Brings everything that happened into the queue.
void Collect() {
    State& s = S();
    if (!IsOwner())
        return;
    RunRequests();
    if (!IsOwner())
        return;                           // a request destroyed the last window
    // The program waits for the signals itself, but whoever shows a dialog hears nothing else until it is closed.
    if (HostIsInterrupted() && !std::exchange(s.toldInterrupt, true))
        HostMessageQuit();
    const u64 last = std::exchange(s.collected, HostNowMs());
    s.collectedAfter = u32(s.collected - last);
    SDL_PumpEvents();
    SDL_Event event;
    while (SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_FIRSTEVENT, SDL_LASTEVENT) > 0)
        Translate(event);
    SettleTyped(false);
    SettleFocus();
    HostKeysFollow();
    u64 now = HostNowMs();
    for (HostWindow* window : s.windows) {
        TellDesktop(window);
        if (now >= window->scaleDue && window->shown && !window->fullScreen) {
            window->scaleDue = now + SCALE_LOOKS_MS;
            HostDesktopNow().FollowScale(window);
        }
        SettleGeometry(window);
        if (window->titleDue && now >= window->titleDue) {
            window->titleDue = 0;
            SDL_SetWindowTitle(window->sdl, HostTextToUtf8(window->title.c_str()).c_str());
        }
        if (window->timer && now >= window->timerDue) {
            window->timerDue = now + window->timer;
            if (!IsQueued(window, HostMsgTimer))
                HostMessageQueue(window, HostMsgTimer);
        }
    }
}

s32 TimeToNextWork() {
    u64 now = HostNowMs();
    u64 next = now + OWNER_LOOKS_MS;
    for (HostWindow* window : S().windows)
        if (window->timer)
            next = std::min(next, window->timerDue);
    return next > now ? s32(next - now) : 0;
}

void Wait() {
    State& s = S();
    const bool owner = IsOwner();
    const s32 ms = owner ? TimeToNextWork() : LONGEST_WAIT_MS;
    std::unique_lock guard(s.lock);
    s.changed.wait_for(guard, std::chrono::milliseconds(ms),
                       [&] { return !s.queue.empty() || s.quit || (owner && !s.requests.empty()); });
}

u32 SdlFlags(u32 style) {
    u32 flags = 0;
    if (style & HostStyleResize)
        flags |= SDL_WINDOW_RESIZABLE;
    if (style & HostStyleTop)
        flags |= SDL_WINDOW_ALWAYS_ON_TOP;
    if (style & HostStyleGpu)
        flags |= SDL_WINDOW_OPENGL | SDL_WINDOW_ALLOW_HIGHDPI;
    else if (HostOnWayland())        // SDL paints with it, and would make the window anew, without parent and fixed size
        flags |= SDL_WINDOW_OPENGL;
    return flags;
}

// SDL paints a window's pixels through an OpenGL context of its own where a desktop takes them no other way, as under
// Wayland. It leaves none current when it paints, and none when such a window goes: the game would draw into nothing.
// And no window waits for the screen any more.
class ContextKept {
public:
    ContextKept() = default;
    ContextKept(const ContextKept&) = delete;
    ContextKept& operator=(const ContextKept&) = delete;
    ~ContextKept() {
        if (SDL_GL_GetCurrentContext() == m_context)
            return;
        SDL_GL_MakeCurrent(m_window, m_context);
        if (m_context)
            SDL_GL_SetSwapInterval(m_interval);
    }

private:
    SDL_Window*   m_window = SDL_GL_GetCurrentWindow();
    SDL_GLContext m_context = SDL_GL_GetCurrentContext();
    const s32 m_interval = SDL_GL_GetSwapInterval();
};

void SetIcon(SDL_Window* window) {
    SDL_Surface* icon = SDL_CreateRGBSurfaceWithFormatFrom(
        const_cast<u32*>(HostIconPixels()), HostIconSize, HostIconSize, 32, HostIconSize * 4, SDL_PIXELFORMAT_ARGB8888);
    if (icon)
        SDL_SetWindowIcon(window, icon);
    SDL_FreeSurface(icon);
}

void ShowNow(HostWindow* window, HostShow how);

// Another start of the program asks for a running one, on a thread of its own. The newest window that can be seen comes
// forward: a dialog before the window that it belongs to.
bool AnswerOtherStart(const char* classPrefix, const char16_t* title) {
    State& s = S();
    {
        std::lock_guard guard(s.lock);
        const bool isMeant = std::any_of(s.windows.begin(), s.windows.end(), [&](const HostWindow* window) {
            return window->className.starts_with(classPrefix) && window->title == title;
        });
        if (!isMeant)
            return false;
    }
    AskOwner([&s] {
        const auto front =
            std::find_if(s.windows.rbegin(), s.windows.rend(), [](const HostWindow* window) { return window->shown; });
        if (front == s.windows.rend())
            return;
        if ((*front)->minimised)
            ShowNow(*front, HostShow::Restore);
        ShowNow(*front, HostShow::Raise);
    });
    return true;
}

void DestroyNow(HostWindow* window) {
    if (!IsWindow(window))
        return;
    State& s = S();
    Send(window, HostMsgDestroy);
    if (!IsWindow(window))
        return;                           // destroyed once more from inside
    if (window->style & HostStyleGpu)
        HostD3dWindowGone(window);
    if (s.capture == window)
        HostWindowCapture(nullptr);
    if (s.pointerIn == window) {
        s.pointerIn = nullptr;
        HostCursorEnter(nullptr);
    }
    HostPointerForget(window);
    HostImeForget(window);
    SDL_HideWindow(window->sdl);
    HostDesktopNow().Forget(window);
    {
        const ContextKept kept;
        SDL_DestroyWindow(window->sdl);
    }
    if (s.focus == window)
        s.focus = nullptr;
    if (s.newFocus == window)
        s.newFocus = nullptr;
    bool isLast;
    {
        std::lock_guard guard(s.lock);
        std::erase(s.windows, window);
        std::erase_if(s.queue, [&](const Queued& queued) { return queued.message.window == window; });
        isLast = s.windows.empty();
    }
    if (isLast)
        HostShellListen(nullptr);
    // A desktop numbers windows of the same title, and takes the number away only with a new one.
    for (HostWindow* other : s.windows) {
        if (other->title != window->title)
            continue;
        SDL_SetWindowTitle(other->sdl, "");
        other->titleDue = HostNowMs() + SETTLE_MS;
    }
    delete window;
    HostVideoStop();
}

void ShowNow(HostWindow* window, HostShow how) {
    if (!IsWindow(window))
        return;
    switch (how) {
    case HostShow::Hide:
        window->shown = false;
        SDL_HideWindow(window->sdl);
        break;
    case HostShow::Show:
        if (!window->shown) {
            window->shown = true;
            TellDesktop(window);
            window->settled = HostNowMs() + SETTLE_MS;
            HostDesktopNow().Show(window);
            window->appeared = window->moved = true;
            // A program may wait for the size before it draws, also when the window has it from the start.
            if (!std::exchange(window->sized, true))
                HostMessageQueue(window, HostMsgSize, window->client.Width(), window->client.Height(), HostSizeNormal);
        }
        break;
    case HostShow::Minimise:
        SDL_MinimizeWindow(window->sdl);
        break;
    case HostShow::Restore:
        SDL_RestoreWindow(window->sdl);
        break;
    case HostShow::Raise:
        SDL_RaiseWindow(window->sdl);
        break;
    }
}

// An X server that has just lost its last client refuses the next one for a moment.
bool StartSdl() {
    constexpr u32 pauseMs = 100, tries = 10;
    static u32 s_triesLeft = tries;    // a server that never answers is waited for once
    while (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0) {
        const char* display = std::getenv("DISPLAY");
        if (!display || !*display || !s_triesLeft)
            return false;
        // Some have chosen Wayland for all their sessions, also for those that are X11's.
        if (const char* chosen = std::getenv("SDL_VIDEODRIVER"); chosen && std::strcmp(chosen, "wayland") == 0)
            SDL_SetHintWithPriority(SDL_HINT_VIDEODRIVER, "x11", SDL_HINT_OVERRIDE);
        --s_triesLeft;
        std::this_thread::sleep_for(std::chrono::milliseconds(pauseMs));
    }
    s_triesLeft = tries;
    return true;
}

}  // namespace

u64 HostNowMs() {
    using namespace std::chrono;
    return u64(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

bool HostVideoStart() {
    State& s = S();
    std::lock_guard gate(s.video);
    {
        std::lock_guard guard(s.lock);
        if (s.videoUsers) {
            ++s.videoUsers;
            return true;
        }
    }
    // Where SDL 2 is a layer over SDL 3, that would count in pixels on a scaled Wayland desktop, and dialogs be tiny.
    SDL_SetHintWithPriority("SDL_VIDEO_WAYLAND_SCALE_TO_DISPLAY", "0", SDL_HINT_OVERRIDE);
    // Each is a wish that the environment can override. Without one of these two there is no display: SDL's other
    // drivers would draw into nothing or take over the console. Only X11 windows can be placed.
    SDL_SetHint(SDL_HINT_VIDEODRIVER, HostWaylandIsSharper() ? "wayland,x11" : "x11,wayland");
    SDL_SetHint(SDL_HINT_APP_NAME, "Tolvane");
    SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");
    SDL_SetHint(SDL_HINT_VIDEO_MINIMIZE_ON_FOCUS_LOSS, "0");
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
    SDL_SetHint(SDL_HINT_MOUSE_DOUBLE_CLICK_RADIUS, "4");    // the usual 32 pixels reach into the next row of a list
    SDL_SetHint(SDL_HINT_IME_SHOW_UI, "1");
    SDL_SetHint(SDL_HINT_IME_SUPPORT_EXTENDED_TEXT, "1");
    if (!StartSdl())
        return false;
    HostDesktopNow().Begin();
    HostWindowsOutliveErrors();
    HostInputBegin();
    HostImeBegin();
    std::lock_guard guard(s.lock);
    s.videoUsers = 1;
    s.owner = std::this_thread::get_id();
    return true;
}

void HostVideoStop() {
    State& s = S();
    std::lock_guard gate(s.video);
    {
        std::lock_guard guard(s.lock);
        if (--s.videoUsers)
            return;
        s.owner = {};
    }
    HostInputEnd();
    HostDesktopNow().End();
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
    SDL_TLSCleanup();                                         // its last error text on this thread
}

SDL_Window* HostWindowSdl(HostWindow* window) {
    return window->sdl;
}

HostWindow* HostWindowFocus() {
    return S().focus;
}

HostWindow* HostWindowThatFills() {
    const auto found = std::ranges::find_if(S().windows, [](HostWindow* w) { return w->shown && w->fills; });
    return found == S().windows.end() ? nullptr : *found;
}

HostWindow* HostWindowDrawn() {
    const auto found =
        std::ranges::find_if(S().windows, [](HostWindow* w) { return w->shown && w->style & HostStyleGpu; });
    return found == S().windows.end() ? nullptr : *found;
}

void HostWindowSetSize(HostWindow* window, const HostRect& client) {
    const SDL_Point size = ToUnits(window, client);
    SDL_SetWindowSize(window->sdl, size.x, size.y);
}

void HostWindowsForgetCursor(HostCursor* cursor) {
    for (HostWindow* window : S().windows)
        if (window->cursor == cursor)
            window->cursor = nullptr;
}

SDL_Rect HostWindowToDesktop(HostWindow* window, const HostRect& area) {
    const HostRect picture = PictureOf(window);
    const Scale scale = ReadScale(window);
    const f64 x = picture.Width() / scale.x / std::max(window->client.Width(), 1);
    const f64 y = picture.Height() / scale.y / std::max(window->client.Height(), 1);
    const s32 left = s32(std::floor(picture.left / scale.x + area.left * x));
    const s32 top = s32(std::floor(picture.top / scale.y + area.top * y));
    return {left, top, s32(std::ceil(picture.left / scale.x + area.right * x)) - left,
            s32(std::ceil(picture.top / scale.y + area.bottom * y)) - top};
}

HostWindow* HostWindowCreate(const HostWindowDesc& desc) {
    if (!HostVideoStart())
        return nullptr;
    if (desc.style & HostStyleGpu)
        HostD3dWindowAttributes();
    auto window = std::make_unique<HostWindow>();
    window->className = desc.className ? desc.className : "";
    window->title = desc.title ? desc.title : u"";
    window->style = desc.style;
    window->proc = desc.proc;
    window->user = desc.user;
    window->sdl = SDL_CreateWindow(HostTextToUtf8(window->title.c_str()).c_str(), desc.client.left, desc.client.top,
                                   std::max(desc.client.Width(), 1), std::max(desc.client.Height(), 1),
                                   SdlFlags(desc.style) | SDL_WINDOW_HIDDEN);
    if (!window->sdl) {
        HostVideoStop();
        return nullptr;
    }
    SetIcon(window->sdl);
    const bool isDrawn = desc.style & HostStyleGpu;       // and begins with so many pixels
    if (!isDrawn)
        window->enlarged = HostDesktopNow().Enlargement(window.get());
    HostWindowSetSize(window.get(), desc.client);         // now that it has a scale
    if (window->enlarged != 1)
        SDL_SetWindowPosition(window->sdl,                // with the same middle
                              desc.client.left - s32(desc.client.Width() * (window->enlarged - 1) / 2),
                              desc.client.top - s32(desc.client.Height() * (window->enlarged - 1) / 2));
    if (isDrawn)
        window->enlarged = HostDesktopNow().Enlargement(window.get());
    if (desc.style & HostStyleResize) {
        const SDL_Point least = ToUnits(window.get(), LEAST);
        SDL_SetWindowMinimumSize(window->sdl, least.x, least.y);
    }
    window->client = window->seen = ReadGeometry(window.get());
    bool isFirst;
    {
        std::lock_guard guard(S().lock);
        isFirst = S().windows.empty();
        S().windows.push_back(window.get());
    }
    if (isFirst)
        HostShellListen(AnswerOtherStart);
    HostWindow* made = window.release();
    Send(made, HostMsgCreate);
    return IsWindow(made) ? made : nullptr;
}

void HostWindowDestroy(HostWindow* window) {
    if (window)
        OnOwner([window] { DestroyNow(window); });
}

void HostWindowShow(HostWindow* window, HostShow how) {
    OnOwner([window, how] { ShowNow(window, how); });
}

HostWindow* HostWindowFind(const char* className) {
    std::lock_guard guard(S().lock);
    for (HostWindow* window : S().windows)
        if (window->className == className)
            return window;
    return nullptr;
}

HostWindow* HostWindowActive() {
    return S().focus;
}

void HostWindowSetTitle(HostWindow* window, const char16_t* title) {
    {
        std::lock_guard guard(S().lock);
        window->title = title;
    }
    SDL_SetWindowTitle(window->sdl, HostTextToUtf8(title).c_str());
}

void HostWindowSetStyle(HostWindow* window, u32 style) {
    window->style = (style & ~HostStyleGpu) | (window->style & HostStyleGpu);
}

void HostWindowSetClient(HostWindow* window, const HostRect& client) {
    s32 width = std::max(client.Width(), 1), height = std::max(client.Height(), 1);
    const bool hasPlace = HostDesktopNow().HasPlaces();
    const HostRect to = MakeRect(hasPlace ? client.left : 0, hasPlace ? client.top : 0, width, height);
    if (window->fullScreen) {
        window->windowed = to;            // where it will return to
        return;
    }
    window->settled = HostNowMs() + SETTLE_MS;
    const bool isPlaced = !window->fills && !IsToFill(window);    // else when it leaves the screen
    const bool hasOtherSize = width != window->client.Width() || height != window->client.Height();
    if (!std::exchange(window->isTiled, false) && hasOtherSize && isPlaced)
        HostWindowSetSize(window, to);
    // One that opens on the whole screen says by its place on which. With the screen's size, Fluxbox would show it
    // lower by a title bar.
    if ((isPlaced || !window->shown) && (to.left != window->client.left || to.top != window->client.top))
        SDL_SetWindowPosition(window->sdl, to.left, to.top);
    // The window manager may have decided otherwise; then the program hears of it when things have settled. Of one that
    // fills the screen SDL may tell another monitor.
    if (!window->fills)
        window->seen = ReadGeometry(window);
    window->moved = true;
    SetGeometry(window, to);
}

void HostWindowGetClient(HostWindow* window, HostRect& client, HostRect& insets) {
    client = window->client;
    insets = {};
    if (!window->fills)
        SDL_GetWindowBordersSize(window->sdl, &insets.top, &insets.left, &insets.bottom, &insets.right);
}

void HostWindowSetFullScreen(HostWindow* window, u32 width, u32 height) {
    const bool isFull = width && height;
    if (!isFull && !window->fullScreen)
        return;
    HostRect client = window->windowed;
    if (isFull) {
        HostMonitor monitor = {};
        HostMonitorGet(window, monitor);
        client = MakeRect(monitor.bounds.left, monitor.bounds.top, s32(width), s32(height));
    }
    if (!window->fullScreen)
        window->windowed = window->client;
    window->fullScreen = isFull;
    window->enlarged = HostDesktopNow().Enlargement(window);
    SetGeometry(window, client);
    HostPointerUpdate();
}

u32 HostWindowGetState(HostWindow* window) {
    u32 state = 0;
    if (window->shown)
        state |= HostStateVisible;
    if (window->minimised)
        state |= HostStateMinimised;
    if (window == S().focus)
        state |= HostStateActive;
    if (window->style & HostStyleTop)
        state |= HostStateTop;
    return state;
}

void HostWindowSetTimer(HostWindow* window, u32 ms) {
    window->timer = ms;
    window->timerDue = HostNowMs() + ms;
}

void HostWindowCapture(HostWindow* windowOrNull) {
    State& s = S();
    HostWindow* before = s.capture;
    if (before == windowOrNull)
        return;
    if (windowOrNull && !windowOrNull->pressed) {
        HostMessageQueue(windowOrNull, HostMsgCaptureLost);
        return;
    }
    s.capture = windowOrNull;    // SDL holds the mouse by itself. Asked to, it would never hear of a tap's end
    if (before && before != s.pointerIn)
        HostMessageQueue(before, HostMsgMouseLeave);              // it went out while it was held
    if (before && windowOrNull)
        Send(before, HostMsgCaptureLost);
}

f64 HostWindowPixels(HostWindow* window) {
    int units = 0, pixels = 0;
    SDL_GetWindowSize(window->sdl, &units, nullptr);
    SDL_GetWindowSizeInPixels(window->sdl, &pixels, nullptr);
    return units > 0 && pixels > 0 ? f64(pixels) / units : 1;
}

f64 HostWindowGetScale(HostWindow* window) {
    if (window->enlarged == 1 || !(window->style & HostStyleGpu))
        return window->enlarged;
    // A desktop may shrink what is drawn to the monitor's pixels.
    const s32 monitor = std::max(SDL_GetWindowDisplayIndex(window->sdl), 0);
    return window->enlarged * HostDesktopNow().MonitorScale(monitor) / HostWindowPixels(window);
}

void HostWindowPaint(HostWindow* window, const u8* pixels, u32 width, u32 height) {
    const ContextKept kept;
    SDL_GL_ResetAttributes();    // for a context like the game's, SDL makes the window anew and forgets its fixed size
    SDL_Surface* to = SDL_GetWindowSurface(window->sdl);
    SDL_Surface* from = SDL_CreateRGBSurfaceWithFormatFrom(const_cast<u8*>(pixels), s32(width), s32(height), 24,
                                                           s32(width * 3), SDL_PIXELFORMAT_BGR24);
    if (to && from) {
        SDL_BlitSurface(from, nullptr, to, nullptr);
        SDL_UpdateWindowSurface(window->sdl);
    }
    SDL_FreeSurface(from);
}

void HostMessageQueue(HostWindow* window, u32 kind, s32 x, s32 y, u32 value, u32 flags, const char16_t* text) {
    std::lock_guard guard(S().lock);
    S().queue.push_back({{window, kind, x, y, value, flags, text, nullptr}, text ? text : u""});
}

void HostMessagePost(const HostMessage& message) {
    {
        std::lock_guard guard(S().lock);
        S().queue.push_back({message, message.text ? message.text : u""});
    }
    S().changed.notify_all();
}

void HostMessageQuit() {
    {
        std::lock_guard guard(S().lock);
        S().quit = true;
    }
    S().changed.notify_all();
}

bool HostMessagePeek() {
    Collect();
    std::lock_guard guard(S().lock);
    return !S().queue.empty() || S().quit;
}

bool HostMessageGet(HostMessage& out) {
    State& s = S();
    while (true) {
        Collect();
        {
            std::lock_guard guard(s.lock);
            // These come again and again: a slow program would never see the end.
            if (s.quit)
                std::erase_if(s.queue, [](const Queued& queued) {
                    return queued.message.kind == HostMsgTimer || queued.message.kind == HostMsgPaint;
                });
            if (!s.queue.empty()) {
                Queued next = std::move(s.queue.front());
                s.queue.pop_front();
                s.text = std::move(next.text);
                out = next.message;
                if (out.text)
                    out.text = s.text.c_str();
                return true;
            }
            if (s.quit) {
                s.quit = false;
                out = {};
                return false;
            }
        }
        Wait();
    }
}

void HostMessageDispatch(const HostMessage& message) {
    HostWindow* window = message.window;
    if (!window || !IsWindow(window))
        return;
    if (window->proc && window->proc(message, window->user))
        return;
    if (!IsWindow(window))
        return;
    if (message.kind == HostMsgClose && window->style & HostStyleClose) {
        HostWindowDestroy(window);
    } else if (message.kind == HostMsgKeyDown && message.flags & HostKeyAlt && !(message.flags & HostKeyRepeated)) {
        constexpr u32 f4 = 0x73, enter = 0xD;
        if (message.value == f4)
            HostMessageDispatch({window, HostMsgClose});
        else if (message.value == enter)
            HostMessageDispatch({window, HostMsgCommand, enter, 0, HostCommandKeyMenu});
    }
}

bool HostMonitorGet(HostWindow* windowOrNull, HostMonitor& out) {
    std::lock_guard gate(S().video);
    if (!HostVideoStart())
        return false;
    const bool found = HostDesktopNow().FindMonitor(windowOrNull, out);
    HostVideoStop();
    return found;
}

bool HostDisplayPresent() {
    std::lock_guard gate(S().video);
    if (!HostVideoStart())
        return false;
    HostVideoStop();
    return true;
}
