#include "Host/HostWindow.h"

#include "Host/Direct3D/HostD3d.h"
#include "Host/HostDesktop.h"
#include "Host/HostIcon.h"
#include "Host/HostInternal.h"

#include <SDL.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace {

// How long window managers need to apply a change by the program. The geometry that they report is only checked after
// this time, so that older values aren't mistaken for a change by the user.
constexpr u64 SETTLE_MS = 200;

// How long another thread waits for the thread that owns the windows to do some work, before it does the work itself.
constexpr auto OWNER_TIMEOUT = std::chrono::milliseconds(500);

// How often the thread that owns the windows reads the window system's events while it waits. It doesn't sleep in
// SDL_WaitEvent, because other threads would wake it through a window that SDL may be destroying at that moment.
constexpr s32 POLL_MS = 10;

// Resizable windows can't be smaller than this.
constexpr HostRect MIN_CLIENT = {0, 0, 320, 240};

// How often to check whether the scale of a window's monitor has changed.
constexpr u64 SCALE_CHECK_MS = 1000;

// Threads that don't own the windows aren't notified of every message, so they also check for messages this often.
constexpr s32 MAX_WAIT_MS = 250;

struct QueuedMessage {
    HostMessage    message;
    std::u16string text;
};

struct OwnerRequest {
    enum { Waiting, Taken, Done } state = Waiting;
    std::function<void()> work;
};

struct State {
    std::recursive_mutex videoLock;       // held while SDL's video starts and stops, and during short queries

    // Guarded by `lock`. Only the thread that owns the windows changes `windows`.
    std::mutex                                lock;
    std::condition_variable                   changed;
    std::deque<QueuedMessage>                 queue;
    std::vector<HostWindow*>                  windows;
    std::deque<std::shared_ptr<OwnerRequest>> requests;
    u32                                       videoUsers = 0;
    std::thread::id                           owner;      // the thread that owns the windows
    bool                                      quit = false;

    // Only used by the thread that owns the windows.
    std::u16string text;                  // of the last message that was read
    HostWindow*    focus = nullptr;       // as reported to the program
    HostWindow*    newFocus = nullptr;    // as reported by the window system
    HostWindow*    capture = nullptr;
    HostWindow*    windowUnderPointer = nullptr;
    std::string    typedText;             // by the last key press, if its key event is still missing
    u64            collectTime = 0;       // when events were last read from the window system
    u32            collectInterval = 0;   // the time between the last two reads
    u32            nextPressAge = 0;      // how many ms ago the next button press was made
    s32            wheelRemainder = 0;    // not reported yet, in 1/1000 of the message's unit
    bool           hasHandledInterrupt = false;
};

State& GetState() {
    static State& state = *new State;     // never deleted: destructors may still use it at exit
    return state;
}

bool IsOwner() {
    return GetState().videoUsers && GetState().owner == std::this_thread::get_id();
}

bool IsWindow(HostWindow* window) {
    std::lock_guard guard(GetState().lock);
    return std::find(GetState().windows.begin(), GetState().windows.end(), window) != GetState().windows.end();
}

HostWindow* FindWindow(u32 sdlId) {
    for (HostWindow* window : GetState().windows)
        if (SDL_GetWindowID(window->sdl) == sdlId)
            return window;
    return nullptr;
}

// Makes the thread that owns the windows do the work when it next reads messages.
std::shared_ptr<OwnerRequest> QueueForOwner(std::function<void()> work) {
    auto request = std::make_shared<OwnerRequest>();
    request->work = std::move(work);
    {
        std::lock_guard guard(GetState().lock);
        GetState().requests.push_back(request);
    }
    GetState().changed.notify_all();
    return request;
}

// Returns true if another thread owns the windows.
bool HasOtherOwner() {
    State& state = GetState();
    std::lock_guard guard(state.lock);
    return state.videoUsers && state.owner != std::this_thread::get_id();
}

// Runs the work on the thread that owns the windows, and waits until it is done. If that thread doesn't respond in
// time, this one does the work.
void RunOnOwner(std::function<void()> work) {
    if (!HasOtherOwner()) {
        work();
        return;
    }
    const std::shared_ptr<OwnerRequest> request = QueueForOwner(std::move(work));
    State& state = GetState();
    std::unique_lock guard(state.lock);
    const bool hasBegun =
        state.changed.wait_for(guard, OWNER_TIMEOUT, [&] { return request->state != OwnerRequest::Waiting; });
    if (hasBegun) {
        state.changed.wait(guard, [&] { return request->state == OwnerRequest::Done; });
        return;
    }
    request->state = OwnerRequest::Taken;             // the owner will skip it
    guard.unlock();
    request->work();
}

void RunRequests() {
    State& state = GetState();
    std::unique_lock guard(state.lock);
    while (!state.requests.empty()) {
        std::shared_ptr<OwnerRequest> request = state.requests.front();
        state.requests.pop_front();
        if (request->state != OwnerRequest::Waiting)
            continue;
        request->state = OwnerRequest::Taken;
        guard.unlock();
        request->work();
        guard.lock();
        request->state = OwnerRequest::Done;
        state.changed.notify_all();
    }
}

// Calls the window's procedure directly, within the call that caused the message.
bool Send(HostWindow* window, u32 kind, s32 x = 0, s32 y = 0, u32 value = 0, u32 flags = 0) {
    HostMessage message = {window, kind, x, y, value, flags, nullptr, nullptr};
    return window->proc && window->proc(message, window->user);
}

bool IsQueued(HostWindow* window, u32 kind) {
    std::lock_guard guard(GetState().lock);
    for (const QueuedMessage& queued : GetState().queue)
        if (queued.message.window == window && queued.message.kind == kind)
            return true;
    return false;
}

void QueuePaint(HostWindow* window) {
    if (!IsQueued(window, HostMsgPaint))
        HostMessageQueue(window, HostMsgPaint);
}

// Queues a pointer move, or updates the last queued message if that is a matching pointer move.
void QueueMove(HostWindow* window, s32 x, s32 y, u32 flags) {
    {
        std::lock_guard guard(GetState().lock);
        if (!GetState().queue.empty()) {
            HostMessage& last = GetState().queue.back().message;
            if (last.window == window && last.kind == HostMsgMouseMove && last.flags == flags) {
                last.x = flags & HostMouseRelative ? last.x + x : x;
                last.y = flags & HostMouseRelative ? last.y + y : y;
                return;
            }
        }
    }
    HostMessageQueue(window, HostMsgMouseMove, x, y, 0, flags);
}

// Corrects the position of the last message, if it is a button press that the program hasn't read yet.
void CorrectPress(HostWindow* window, s32 x, s32 y) {
    std::lock_guard guard(GetState().lock);
    HostMessage* last = GetState().queue.empty() ? nullptr : &GetState().queue.back().message;
    if (last && last->window == window && last->kind == HostMsgButtonDown) {
        last->x = x;
        last->y = y;
    }
}

HostRect MakeRect(s32 x, s32 y, s32 width, s32 height) {
    return {x, y, x + width, y + height};
}

// Returns the client area as the window system reports it.
HostRect ReadGeometry(HostWindow* window) {
    int x = 0, y = 0, width = 0, height = 0;
    if (HostDesktopGet().CanPositionWindows())
        SDL_GetWindowPosition(window->sdl, &x, &y);
    SDL_GetWindowSizeInPixels(window->sdl, &width, &height);
    return MakeRect(x, y, s32(std::lround(width / window->enlargement)),
                    s32(std::lround(height / window->enlargement)));
}

// Pixels per SDL unit. SDL uses the desktop's units, which are larger than a pixel on a scaled Wayland desktop. The
// renderer only uses pixels.
struct Scale { f64 x, y; };

Scale ReadScale(HostWindow* window) {
    int width = 0, height = 0;
    SDL_GetWindowSize(window->sdl, &width, &height);
    const HostRect pixels = ReadGeometry(window);
    return width > 0 && height > 0 ? Scale{f64(pixels.Width()) / width, f64(pixels.Height()) / height} : Scale{1, 1};
}

// Returns a size in SDL's units.
SDL_Point ToUnits(HostWindow* window, const HostRect& pixels) {
    const Scale scale = ReadScale(window);
    return {std::max(s32(std::lround(pixels.Width() / scale.x)), 1),
            std::max(s32(std::lround(pixels.Height() / scale.y)), 1)};
}

// Stores the client area that the program has set, and notifies the program within this call. It isn't notified again
// when the window system confirms the change.
void SetGeometry(HostWindow* window, const HostRect& client) {
    HostRect previous = window->client;
    window->client = client;
    window->settleTime = HostNowMs() + SETTLE_MS;
    const bool isMoved = client.left != previous.left || client.top != previous.top;
    const bool isSized = client.Width() != previous.Width() || client.Height() != previous.Height();
    window->isSetByProgram |= isMoved || isSized;
    if (isMoved)
        Send(window, HostMsgMove, client.left, client.top);
    if (!IsWindow(window))
        return;
    if (isSized)
        Send(window, HostMsgSize, client.Width(), client.Height(), HostSizeNormal);
}

// Returns true if the actual geometry differs from the requested one in a way that suggests a window manager's mistake
// with the frame: it positioned the frame instead of the client area, added the frame twice, or included it in the
// client area's size. At the edge of the screen, the difference may be smaller than the frame. Window Maker is off by
// up to two frames.
bool IsOffByFrame(const HostRect& requested, const HostRect& actual, const HostRect& frame) {
    const s32 x = std::abs(actual.left - requested.left), width = std::abs(actual.Width() - requested.Width());
    const s32 y = std::abs(actual.top - requested.top), height = std::abs(actual.Height() - requested.Height());
    return (x || y || width || height) && x <= 2 * frame.left && width <= 2 * (frame.left + frame.right) &&
           y <= 2 * frame.top && height <= 2 * (frame.top + frame.bottom);
}

// Returns true if the window manager has mistakenly placed the window somewhere other than where the program put it.
bool IsMisplaced(const HostWindow* window, const HostRect& actual, const HostRect& frame) {
    if (!window->isSetByProgram)
        return false;
    // Most window managers restore a window's geometry after full screen. Some move a large one to the centre.
    if (window->hasLeftFullScreen)
        return actual != window->client;
    return IsOffByFrame(window->client, actual, frame);
}

// Starts another settling period, after which the corrected geometry is checked.
void SettleAgain(HostWindow* window) {
    window->systemClient = ReadGeometry(window);
    window->needsSettling = true;
    window->settleTime = HostNowMs() + SETTLE_MS;
}

// Accepts the geometry that the window system has chosen, and notifies the program of a new size.
void AcceptGeometry(HostWindow* window, const HostRect& previous, const HostRect& actual, bool wasSetByProgram) {
    window->client = actual;
    if (actual.Width() != previous.Width() || actual.Height() != previous.Height()) {
        window->isTiled |= !wasSetByProgram && !HostDesktopGet().CanPositionWindows();
        HostMessageQueue(window, HostMsgSize, actual.Width(), actual.Height(), HostSizeNormal);
        QueuePaint(window);
    }
    HostPointerUpdateClip();
}

// Returns true if the window's width or height has doubled. Some Wayland desktops do this by mistake when a window
// moves to a monitor with another scale. If there isn't enough space, only one of the two doubles.
bool HasDoubleSize(const HostRect& previous, const HostRect& actual) {
    return actual.Width() == 2 * previous.Width() || actual.Height() == 2 * previous.Height();
}

// Mistakes of the window system with a window's position or size.
enum class GeometryFault { None, Misplaced, Doubled };

GeometryFault FindGeometryFault(const HostWindow* window, const HostRect& previous, const HostRect& actual,
                                const HostRect& frame) {
    if (IsMisplaced(window, actual, frame))
        return GeometryFault::Misplaced;
    if (HasDoubleSize(previous, actual) && HostNowMs() < window->mayDoubleUntil)
        return GeometryFault::Doubled;
    return GeometryFault::None;
}

// Updates the flags that affect what CheckGeometry does the next time the window settles.
void PrepareNextCheck(HostWindow* window, bool hasDoubleSize, s32 titleBarHeight) {
    window->titleBarHeight = titleBarHeight;
    if (window->isSetByProgram)
        window->hasLeftFullScreen = false;
    if (hasDoubleSize)
        window->mayDoubleUntil = 0;
    // On a busy machine, the window may settle before it gets its frame. Keep `isSetByProgram` set until then, so that
    // the next check still looks for mistakes of the window manager (see IsMisplaced).
    window->isSetByProgram &= !titleBarHeight && HostDesktopGet().CanPositionWindows();
}

// Called when a window that isn't in full screen has settled. Accepts the geometry that the window system has chosen
// and reports it to the program, or corrects it.
void CheckGeometry(HostWindow* window) {
    const HostRect actual = window->systemClient;
    HostRect previous, frame;
    HostWindowGetClient(window, previous, frame);
    const GeometryFault fault = FindGeometryFault(window, previous, actual, frame);
    const bool hasNewFrame = window->titleBarHeight != frame.top;
    const bool wasSetByProgram = window->isSetByProgram;
    PrepareNextCheck(window, HasDoubleSize(previous, actual), frame.top);

    // A misplaced window has to return to its previous position.
    const HostRect& position = fault == GeometryFault::Misplaced ? previous : actual;
    if (window->hasAppeared) {
        window->hasAppeared = false;
        HostDesktopGet().Settle(window, position.left, position.top);
    }
    if (fault == GeometryFault::Misplaced)
        HostDesktopGet().RequestGeometry(window);
    else if (fault == GeometryFault::Doubled)
        HostWindowRequestSize(window, previous);
    if (position.left != previous.left || position.top != previous.top || hasNewFrame)
        HostMessageQueue(window, HostMsgMove, position.left, position.top);
    if (fault == GeometryFault::None)
        AcceptGeometry(window, previous, actual, wasSetByProgram);
    else
        SettleAgain(window);
}

void SettleGeometry(HostWindow* window) {
    const bool hasSettled = window->needsSettling && !window->isMinimised && HostNowMs() >= window->settleTime;
    if (!hasSettled)
        return;
    window->needsSettling = false;
    if (window->isFullScreen)
        HostMessageQueue(window, HostMsgDisplayChange);       // it may fill another monitor now
    else
        CheckGeometry(window);
}

bool ShouldFillScreen(const HostWindow* window) {
    return window->isFullScreen || !(window->style & HostStyleFrame);
}

// Switches the window to the desktop's full-screen mode or back. Windows without a frame need this mode, too: window
// managers differ in how they treat a window that is merely as large as the screen. Called when the program has
// finished its changes: some window managers misplace a window that is moved repeatedly while its frame is restored.
void UpdateFullScreen(HostWindow* window) {
    const bool shouldFill = ShouldFillScreen(window);
    if (!window->isShown || shouldFill == window->fillsScreen)
        return;
    int x = 0, y = 0;
    SDL_GetGlobalMouseState(&x, &y);
    if (shouldFill)
        HostDesktopGet().EnterFullScreen(window);
    else
        HostDesktopGet().LeaveFullScreen(window);
    if (HostDesktopGet().CanPositionWindows())
        SDL_WarpMouseGlobal(x, y);                // SDL has moved the pointer along with the window's corner
    window->fillsScreen = shouldFill;
    // This makes SettleGeometry restore the window's geometry if the window manager hasn't done so.
    window->hasLeftFullScreen = !shouldFill && HostDesktopGet().CanPositionWindows();
    if (shouldFill)
        window->systemClient = window->client;        // the screen's size is reported later
    else
        window->systemClient = ReadGeometry(window);
    window->needsSettling = true;
    window->settleTime = HostNowMs() + SETTLE_MS;
    HostPointerUpdateClip();
}

// Reports a change of the keyboard focus to the program. SDL has separate events for each window, so this is only
// called when it is clear whether another window of the program got the focus.
void UpdateFocus() {
    State& state = GetState();
    if (state.focus == state.newFocus)
        return;
    HostWindow* previous = state.focus;
    HostWindow* next = state.newFocus;
    state.focus = next;
    if (previous) {
        previous->wasClicked = false;
        HostMessageQueue(previous, HostMsgActivate, 0, 0, 0);
        if (!next)
            HostMessageQueue(previous, HostMsgActivateApp, 0, 0, 0);
        HostMessageQueue(previous, HostMsgFocusOut);
        if (state.capture == previous) {
            HostWindowCapture(nullptr);
            HostMessageQueue(previous, HostMsgCaptureLost);
        }
    }
    if (next) {
        if (!previous)
            HostMessageQueue(next, HostMsgActivateApp, 0, 0, 1);
        HostMessageQueue(next, HostMsgActivate, 0, 0, 1);
        HostMessageQueue(next, HostMsgFocusIn);
    }
    HostImeOnFocus(next);
    // Keep the screen on even if the player only watches. After a switch to another program, it is locked as usual.
    if (next)
        SDL_DisableScreenSaver();
    else
        SDL_EnableScreenSaver();
}

// Returns the part of the window that shows the client area, in pixels. In full screen, the image is scaled to the
// monitor. There may be black bars beside it, because it keeps its proportions.
HostRect GetImageRect(HostWindow* window) {
    if (!window->isFullScreen)
        return MakeRect(0, 0, window->client.Width(), window->client.Height());
    if (window->style & HostStyleGpu) {
        const HostRect image = HostD3dPresentRect(window);
        const bool isEmpty = image.right <= image.left || image.bottom <= image.top;
        if (!isEmpty)
            return image;
    }
    const HostRect wholeWindow = ReadGeometry(window);
    return MakeRect(0, 0, wholeWindow.Width(), wholeWindow.Height());
}

// Converts a position from SDL's units to the client area.
void ToClient(HostWindow* window, s32& x, s32& y) {
    const Scale scale = ReadScale(window);
    x = s32(std::floor((x + 0.5) * scale.x));             // the middle of the unit
    y = s32(std::floor((y + 0.5) * scale.y));
    if (!window->isFullScreen)
        return;
    const HostRect image = GetImageRect(window);
    const s32 width = window->client.Width(), height = window->client.Height();
    x = std::clamp((x - image.left) * width / std::max(image.Width(), 1), 0, width - 1);
    y = std::clamp((y - image.top) * height / std::max(image.Height(), 1), 0, height - 1);
}

// Called when the window system reports a new size, in SDL's units.
void OnResized(HostWindow* window, s32 width, s32 height) {
    const f64 enlargement = HostDesktopGet().GetEnlargement(window);
    const bool isOnOtherMonitor = enlargement != window->enlargement;
    if (isOnOtherMonitor) {
        window->enlargement = enlargement;
        // Some desktops may now double the window's size by mistake (see HasDoubleSize). Until this time, CheckGeometry
        // undoes that.
        window->mayDoubleUntil = HostNowMs() + SCALE_CHECK_MS;
    }
    const Scale scale = ReadScale(window);
    window->systemClient = MakeRect(window->systemClient.left, window->systemClient.top,
                                    s32(std::lround(width * scale.x)), s32(std::lround(height * scale.y)));
    window->needsSettling = true;
}

void TranslateWindow(const SDL_WindowEvent& event) {
    State& state = GetState();
    HostWindow* window = FindWindow(event.windowID);
    if (!window)
        return;
    switch (event.event) {
    case SDL_WINDOWEVENT_SHOWN:
    case SDL_WINDOWEVENT_EXPOSED:
        QueuePaint(window);
        break;
    case SDL_WINDOWEVENT_MOVED:
        if (HostDesktopGet().CanPositionWindows()) {
            const HostRect previous = window->systemClient;
            window->systemClient = MakeRect(event.data1, event.data2, previous.Width(), previous.Height());
            window->needsSettling = true;
        }
        break;
    case SDL_WINDOWEVENT_RESIZED:
    case SDL_WINDOWEVENT_SIZE_CHANGED:
        OnResized(window, event.data1, event.data2);
        break;
    case SDL_WINDOWEVENT_MINIMIZED:
        if (!window->isMinimised) {
            window->isMinimised = true;
            HostMessageQueue(window, HostMsgSize, 0, 0, HostSizeMinimised);
        }
        break;
    case SDL_WINDOWEVENT_MAXIMIZED:
        // Tiling desktops report a new window as maximised, although the user hasn't asked for it. Ignore that: it
        // happens before the window has the keyboard focus, or while the window is still settling.
        if (state.newFocus != window || HostNowMs() < window->settleTime)
            break;
        // The program decides how to maximise the window, so the window itself is restored.
        HostDesktopGet().Unmaximise(window);
        window->settleTime = HostNowMs() + SETTLE_MS;
        HostMessageQueue(window, HostMsgCommand, 0, 0, HostCommandMaximise);
        break;
    case SDL_WINDOWEVENT_RESTORED:
        if (window->isMinimised) {
            window->isMinimised = false;
            HostMessageQueue(window, HostMsgSize, window->client.Width(), window->client.Height(), HostSizeNormal);
            QueuePaint(window);
        }
        break;
    case SDL_WINDOWEVENT_ENTER:
        state.windowUnderPointer = window;
        HostCursorOnEnter(window);
        break;
    case SDL_WINDOWEVENT_LEAVE:
        if (state.windowUnderPointer != window)
            break;
        state.windowUnderPointer = nullptr;
        HostCursorOnEnter(nullptr);
        if (state.capture != window)
            HostMessageQueue(window, HostMsgMouseLeave);
        break;
    case SDL_WINDOWEVENT_FOCUS_GAINED:
        state.newFocus = window;
        if (state.focus == window)            // the focus was lost for a moment, without messages
            HostImeOnFocus(window);
        break;
    case SDL_WINDOWEVENT_FOCUS_LOST:
        if (state.newFocus == window)
            state.newFocus = nullptr;
        break;
    case SDL_WINDOWEVENT_CLOSE:
        HostMessageQueue(window, HostMsgClose);
        break;
    }
}

void TranslateButton(const SDL_MouseButtonEvent& event) {
    HostWindow* window = FindWindow(event.windowID);
    static constexpr u8 buttons[] = {SDL_BUTTON_LEFT, SDL_BUTTON_MIDDLE, SDL_BUTTON_RIGHT, SDL_BUTTON_X1,
                                     SDL_BUTTON_X2};
    const u8* button = std::find(std::begin(buttons), std::end(buttons), event.button);
    if (!window || button == std::end(buttons))
        return;
    SDL_Point position = {event.x, event.y};
    const bool isDown = event.type == SDL_MOUSEBUTTONDOWN;
    // Relative mode hides the pointer. Report the position where it will reappear: the player may already have stopped
    // turning the camera, so this can be an ordinary click.
    if (SDL_GetRelativeMouseMode())
        position = HostPointerGetReturnPoint();
    else if (isDown)
        HostPointerOnPress(position.x, position.y);
    ToClient(window, position.x, position.y);
    window->wasClicked |= isDown;
    u32 flags = 0;
    if (isDown) {
        flags = GetState().nextPressAge << HostPressAgeShift;     // reported by the X server just before this event
        // `clicks` counts quick clicks in the same place. The second one is a double click. The third one begins anew,
        // so that the fourth one is a double click again.
        if (event.clicks > 1)
            flags |= event.clicks % 2 == 0 ? HostPressDouble : HostPressAgain;
    }
    GetState().nextPressAge = 0;
    HostMessageQueue(window, isDown ? HostMsgButtonDown : HostMsgButtonUp, position.x, position.y,
                     u32(button - buttons), flags);
}

void TranslateWheel(const SDL_MouseWheelEvent& event) {
    HostWindow* window = FindWindow(event.windowID);
    if (!window)
        return;
    // Smooth wheels report fractions of a notch. Carry over what is too small for a message to the next event, in
    // thousandths of the message's unit.
    constexpr s32 precision = 1000;
    State& state = GetState();
    const f32 notches = event.preciseY != 0 ? event.preciseY : f32(event.y);
    state.wheelRemainder += s32(std::lround(notches * f32(HostWheelNotch) * precision));
    const s32 value = state.wheelRemainder / precision;
    state.wheelRemainder %= precision;
    s32 x = event.mouseX, y = event.mouseY;
    ToClient(window, x, y);
    if (value)
        HostMessageQueue(window, HostMsgWheel, x, y, u32(value));
}

void TranslateText(const SDL_TextInputEvent& event) {
    HostWindow* window = FindWindow(event.windowID);
    if (window && !HostImeOnCommit(window, event.text))
        HostKeyOnText(event.text, window);
}

// Removes the next text event from SDL's queue and returns it. Returns nothing if there is none.
std::optional<SDL_TextInputEvent> TakeText() {
    SDL_Event event;
    if (SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_TEXTINPUT, SDL_TEXTINPUT) != 1)
        return std::nullopt;
    return event.text;
}

// Handles a key press during a composition. In Korean, a key that can't be part of the syllable ends it, and the input
// method passes the key on to the program. SDL then queues the key, the character that it types, and only then the
// syllable. The program has to get the syllable first.
void TranslateKeyOfComposition(const SDL_KeyboardEvent& key) {
    const std::optional<SDL_TextInputEvent> firstText = TakeText();
    const bool isKeyText = firstText && u8(firstText->text[0]) < 0x80;    // keys type ASCII characters
    const std::optional<SDL_TextInputEvent> syllable = isKeyText ? TakeText() : firstText;
    if (syllable)
        TranslateText(*syllable);
    HostKeyOnEvent(key, FindWindow(key.windowID));
    if (isKeyText)
        TranslateText(*firstText);
}

// Handles a motion of the pointer.
void TranslateMotion(const SDL_MouseMotionEvent& event) {
    HostWindow* window = FindWindow(event.windowID);
    if (!window)
        return;
    if (HostPointerIsRelative()) {
        const SDL_Point motion = HostPointerConvertMotion(event.xrel, event.yrel);
        QueueMove(window, motion.x, motion.y, HostMouseRelative);
        return;
    }
    if (window != GetState().windowUnderPointer && window != GetState().capture)
        return;
    s32 x = event.x, y = event.y;
    const bool hasNotReturned = HostPointerFailedToReturn(x, y);
    ToClient(window, x, y);
    // If a button has been pressed since relative mode ended, the press was reported at the position that the pointer
    // should have returned to. Correct that.
    if (hasNotReturned)
        CorrectPress(window, x, y);
    QueueMove(window, x, y, 0);
}

// Handles a key press that the X server has reported, but for which SDL sends no key event. Screen keyboards and
// password managers cause these. To type characters that the layout lacks, they use a key code that no real key has.
// SDL ignores it, or sends an event without a scancode. SDL's key event normally comes right after the server's report,
// so this is called before each event, and after the last one.
void FinishServerKey(bool isKeyEvent) {
    const std::string text = GetState().typedText;
    GetState().typedText.clear();
    if (isKeyEvent)
        return;
    if (!text.empty() && GetState().focus && SDL_GetEventState(SDL_TEXTINPUT) != SDL_ENABLE)
        HostKeyTypeUnknown(text, GetState().focus);
    HostKeySetServerKey({});    // the next key event belongs to another press
}

// Returns how many ms ago a button was pressed, according to the X server's report, or 0 for other reports. The press
// can't be older than the last time that events were read.
u32 GetPressAge(const SDL_SysWMmsg& report) {
    constexpr u32 maxAge = 0xFFFF;            // the message has 16 bits for it
    return std::min({HostX11GetPressAge(report), GetState().collectInterval, maxAge});
}

// Converts an SDL event to messages.
void Translate(const SDL_Event& event) {
    // If the previous event was the X server's report of a key press, this one should be SDL's key event for it.
    const bool isKeyPress = event.type == SDL_KEYDOWN && event.key.keysym.scancode != SDL_SCANCODE_UNKNOWN;
    FinishServerKey(isKeyPress);
    if (event.type != SDL_WINDOWEVENT)
        UpdateFocus();
    switch (event.type) {
    case SDL_QUIT:
        HostMessageQuit();
        break;
    case SDL_WINDOWEVENT:
        TranslateWindow(event.window);
        break;
    case SDL_DISPLAYEVENT:
        for (HostWindow* window : GetState().windows)
            if (!IsQueued(window, HostMsgDisplayChange))
                HostMessageQueue(window, HostMsgDisplayChange);
        break;
    case SDL_KEYMAPCHANGED:
        HostKeysReset();
        if (GetState().focus)
            HostMessageQueue(GetState().focus, HostMsgLanguage);
        break;
    case SDL_USEREVENT:
        HostKeySetModifiers(u32(event.user.code));            // pushed by HostWindowWayland
        break;
    case SDL_SYSWMEVENT:
        GetState().typedText = HostX11GetTypedText(*event.syswm.msg);
        HostKeySetServerKey(HostX11FindKey(*event.syswm.msg));
        GetState().nextPressAge = GetPressAge(*event.syswm.msg);
        break;
    case SDL_KEYDOWN:
        if (HostImeIsComposing()) {
            TranslateKeyOfComposition(event.key);
            break;
        }
        [[fallthrough]];
    case SDL_KEYUP:
        HostKeyOnEvent(event.key, FindWindow(event.key.windowID));
        break;
    case SDL_TEXTINPUT:
        TranslateText(event.text);
        break;
    case SDL_TEXTEDITING:
        if (HostWindow* window = FindWindow(event.edit.windowID))
            HostImeOnEditing(window, event.edit.text, event.edit.start, event.edit.length);
        break;
    case SDL_TEXTEDITING_EXT:
        if (HostWindow* window = FindWindow(event.editExt.windowID))
            HostImeOnEditing(window, event.editExt.text ? event.editExt.text : "", event.editExt.start,
                             event.editExt.length);
        SDL_free(event.editExt.text);
        break;
    case SDL_MOUSEMOTION:
        TranslateMotion(event.motion);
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

// Does the regular work for a window: applies the program's changes, checks how the window system has applied them, and
// queues the timer's message.
void UpdateWindow(HostWindow* window, u64 now) {
    UpdateFullScreen(window);
    if (now >= window->nextScaleCheck && window->isShown && !window->isFullScreen) {
        window->nextScaleCheck = now + SCALE_CHECK_MS;
        HostDesktopGet().UpdateScale(window);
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

// Queues messages for everything that has happened since the last call.
void CollectEvents() {
    State& state = GetState();
    if (!IsOwner())
        return;
    RunRequests();
    if (!IsOwner())
        return;                           // a request destroyed the last window
    // The program waits for HostInterrupt itself, except while it shows a dialog. So end the dialog's loop.
    if (HostIsInterrupted() && !state.hasHandledInterrupt) {
        state.hasHandledInterrupt = true;
        HostMessageQuit();
    }
    const u64 previousTime = state.collectTime;
    state.collectTime = HostNowMs();
    state.collectInterval = u32(state.collectTime - previousTime);
    SDL_PumpEvents();
    SDL_Event event;
    while (SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_FIRSTEVENT, SDL_LASTEVENT) > 0)
        Translate(event);
    FinishServerKey(false);
    UpdateFocus();
    HostKeysCheckHeld();
    const u64 now = HostNowMs();
    for (HostWindow* window : state.windows)
        UpdateWindow(window, now);
}

s32 GetWaitTime() {
    u64 now = HostNowMs();
    u64 next = now + POLL_MS;
    for (HostWindow* window : GetState().windows)
        if (window->timer)
            next = std::min(next, window->timerDue);
    return next > now ? s32(next - now) : 0;
}

void Wait() {
    State& state = GetState();
    const bool owner = IsOwner();
    const s32 ms = owner ? GetWaitTime() : MAX_WAIT_MS;
    std::unique_lock guard(state.lock);
    state.changed.wait_for(guard, std::chrono::milliseconds(ms),
                           [&] { return !state.queue.empty() || state.quit || (owner && !state.requests.empty()); });
}

u32 SdlFlags(u32 style) {
    u32 flags = 0;
    if (style & HostStyleResize)
        flags |= SDL_WINDOW_RESIZABLE;
    if (style & HostStyleTop)
        flags |= SDL_WINDOW_ALWAYS_ON_TOP;
    if (style & HostStyleGpu)
        flags |= SDL_WINDOW_OPENGL | SDL_WINDOW_ALLOW_HIGHDPI;
    else if (HostOnWayland())        // SDL paints with OpenGL there, and would recreate a window without this flag
        flags |= SDL_WINDOW_OPENGL;
    return flags;
}

// Restores the current OpenGL context. On some desktops, such as Wayland, SDL can only paint windows with an OpenGL
// context of its own. After it has painted or destroyed such a window, no context is current, so the game would draw
// nothing, and the swap interval is lost.
class GlContextGuard {
public:
    GlContextGuard() = default;
    GlContextGuard(const GlContextGuard&) = delete;
    GlContextGuard& operator=(const GlContextGuard&) = delete;
    ~GlContextGuard() {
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

void ShowWindow(HostWindow* window, HostShow how);

// Called on a separate thread when another instance of the program looks for a running one. Raises the newest visible
// window, which may be a dialog.
bool OnOtherInstance(const char* classPrefix, const char16_t* title) {
    State& state = GetState();
    {
        std::lock_guard guard(state.lock);
        const bool hasMatch = std::any_of(state.windows.begin(), state.windows.end(), [&](const HostWindow* window) {
            return window->className.starts_with(classPrefix) && window->title == title;
        });
        if (!hasMatch)
            return false;
    }
    QueueForOwner([&state] {
        const auto newest = std::find_if(state.windows.rbegin(), state.windows.rend(),
                                         [](const HostWindow* window) { return window->isShown; });
        if (newest == state.windows.rend())
            return;
        if ((*newest)->isMinimised)
            ShowWindow(*newest, HostShow::Restore);
        ShowWindow(*newest, HostShow::Raise);
    });
    return true;
}

// Called when a window with this title was destroyed. Desktops number windows with the same title, and only remove the
// number when the title changes.
void RefreshEqualTitles(const std::u16string& title) {
    for (HostWindow* window : GetState().windows) {
        if (window->title != title)
            continue;
        SDL_SetWindowTitle(window->sdl, "");
        window->titleDue = HostNowMs() + SETTLE_MS;   // UpdateWindow then sets the title again
    }
}

void DestroyWindow(HostWindow* window) {
    if (!IsWindow(window))
        return;
    State& state = GetState();
    Send(window, HostMsgDestroy);
    if (!IsWindow(window))
        return;                           // the procedure has destroyed it already
    if (window->style & HostStyleGpu)
        HostD3dWindowGone(window);
    if (state.capture == window)
        HostWindowCapture(nullptr);
    if (state.windowUnderPointer == window) {
        state.windowUnderPointer = nullptr;
        HostCursorOnEnter(nullptr);
    }
    HostPointerOnDestroy(window);
    HostImeOnDestroy(window);
    SDL_HideWindow(window->sdl);
    HostDesktopGet().OnDestroy(window);
    {
        const GlContextGuard guard;
        SDL_DestroyWindow(window->sdl);
    }
    if (state.focus == window)
        state.focus = nullptr;
    if (state.newFocus == window)
        state.newFocus = nullptr;
    bool isLast;
    {
        std::lock_guard guard(state.lock);
        std::erase(state.windows, window);
        std::erase_if(state.queue, [&](const QueuedMessage& queued) { return queued.message.window == window; });
        isLast = state.windows.empty();
    }
    if (isLast)
        HostShellListen(nullptr);
    RefreshEqualTitles(window->title);
    delete window;
    HostVideoStop();
}

void ShowWindow(HostWindow* window, HostShow how) {
    if (!IsWindow(window))
        return;
    switch (how) {
    case HostShow::Hide:
        window->isShown = false;
        SDL_HideWindow(window->sdl);
        break;
    case HostShow::Show:
        if (!window->isShown) {
            window->isShown = true;
            UpdateFullScreen(window);
            window->settleTime = HostNowMs() + SETTLE_MS;
            HostDesktopGet().Show(window);
            window->hasAppeared = window->needsSettling = true;
            // Report the size even if it hasn't changed: a program may wait for it before it draws.
            if (!window->hasReportedSize)
                HostMessageQueue(window, HostMsgSize, window->client.Width(), window->client.Height(), HostSizeNormal);
            window->hasReportedSize = true;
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

// Starts SDL's video subsystem. Tries several times, because an X server briefly refuses new clients after its last one
// has disconnected. If the server doesn't respond at all, only the first call waits: the number of tries left is kept,
// so later calls fail immediately.
bool StartSdl() {
    constexpr u32 pauseMs = 100, maxTries = 10;
    static u32 s_triesLeft = maxTries;
    while (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0) {
        const char* display = std::getenv("DISPLAY");
        const bool hasXServer = display && *display;
        if (!hasXServer || !s_triesLeft)
            return false;
        // Some users have selected Wayland for all their sessions, including those on X11.
        if (const char* driver = std::getenv("SDL_VIDEODRIVER"); driver && std::strcmp(driver, "wayland") == 0)
            SDL_SetHintWithPriority(SDL_HINT_VIDEODRIVER, "x11", SDL_HINT_OVERRIDE);
        --s_triesLeft;
        std::this_thread::sleep_for(std::chrono::milliseconds(pauseMs));
    }
    s_triesLeft = maxTries;
    return true;
}

}  // namespace

u64 HostNowMs() {
    using namespace std::chrono;
    return u64(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

bool HostVideoStart() {
    State& state = GetState();
    std::lock_guard videoGuard(state.videoLock);
    {
        std::lock_guard guard(state.lock);
        if (state.videoUsers) {
            ++state.videoUsers;
            return true;
        }
    }
    // If SDL 2 is a layer over SDL 3, it would use pixels as units on a scaled Wayland desktop, and dialogs would be
    // tiny.
    SDL_SetHintWithPriority("SDL_VIDEO_WAYLAND_SCALE_TO_DISPLAY", "0", SDL_HINT_OVERRIDE);
    // The environment can override these hints. Without X11 and Wayland there is no display: SDL's other drivers would
    // draw nothing or take over the console. X11 is preferred, because programs can position their windows there.
    SDL_SetHint(SDL_HINT_VIDEODRIVER, HostWaylandIsSharper() ? "wayland,x11" : "x11,wayland");
    SDL_SetHint(SDL_HINT_APP_NAME, "Tolvane");
    SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");
    SDL_SetHint(SDL_HINT_VIDEO_MINIMIZE_ON_FOCUS_LOSS, "0");
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
    SDL_SetHint(SDL_HINT_MOUSE_DOUBLE_CLICK_RADIUS, "4");    // SDL's 32 pixels would include the next row of a list
    SDL_SetHint(SDL_HINT_IME_SHOW_UI, "1");
    SDL_SetHint(SDL_HINT_IME_SUPPORT_EXTENDED_TEXT, "1");
    if (!StartSdl())
        return false;
    HostDesktopGet().Begin();
    HostX11IgnoreErrors();
    HostInputBegin();
    HostImeBegin();
    std::lock_guard guard(state.lock);
    state.videoUsers = 1;
    state.owner = std::this_thread::get_id();
    return true;
}

void HostVideoStop() {
    State& state = GetState();
    std::lock_guard videoGuard(state.videoLock);
    {
        std::lock_guard guard(state.lock);
        if (--state.videoUsers)
            return;
        state.owner = {};
    }
    HostInputEnd();
    HostDesktopGet().End();
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
    SDL_TLSCleanup();                                         // frees SDL's last error text for this thread
}

SDL_Window* HostWindowSdl(HostWindow* window) {
    return window->sdl;
}

HostWindow* HostWindowFindFullScreen() {
    const auto found =
        std::ranges::find_if(GetState().windows, [](HostWindow* w) { return w->isShown && w->fillsScreen; });
    return found == GetState().windows.end() ? nullptr : *found;
}

HostWindow* HostWindowFindGame() {
    const auto found =
        std::ranges::find_if(GetState().windows, [](HostWindow* w) { return w->isShown && w->style & HostStyleGpu; });
    return found == GetState().windows.end() ? nullptr : *found;
}

void HostWindowRequestSize(HostWindow* window, const HostRect& client) {
    const SDL_Point size = ToUnits(window, client);
    SDL_SetWindowSize(window->sdl, size.x, size.y);
}

void HostWindowsRemoveCursor(HostCursor* cursor) {
    for (HostWindow* window : GetState().windows)
        if (window->cursor == cursor)
            window->cursor = nullptr;
}

SDL_Rect HostWindowToSdlRect(HostWindow* window, const HostRect& area) {
    const HostRect image = GetImageRect(window);
    const Scale scale = ReadScale(window);
    const f64 unitsPerX = image.Width() / scale.x / std::max(window->client.Width(), 1);
    const f64 unitsPerY = image.Height() / scale.y / std::max(window->client.Height(), 1);
    const s32 left = s32(std::floor(image.left / scale.x + area.left * unitsPerX));
    const s32 top = s32(std::floor(image.top / scale.y + area.top * unitsPerY));
    return {left, top, s32(std::ceil(image.left / scale.x + area.right * unitsPerX)) - left,
            s32(std::ceil(image.top / scale.y + area.bottom * unitsPerY)) - top};
}

// Sets the size of a new window in pixels. The window was created with this size in SDL's units, because the scale
// wasn't known yet.
static void SetInitialSize(HostWindow* window, const HostRect& client) {
    // HostWindowRequestSize multiplies the size by `enlargement`, which is still 1 here.
    if (window->style & HostStyleGpu) {
        // The game starts with exactly the requested number of pixels. Only later sizes are enlarged.
        HostWindowRequestSize(window, client);
        window->enlargement = HostDesktopGet().GetEnlargement(window);
    } else {
        window->enlargement = HostDesktopGet().GetEnlargement(window);
        HostWindowRequestSize(window, client);
        if (window->enlargement != 1)
            SDL_SetWindowPosition(window->sdl,            // keep the centre
                                  client.left - s32(client.Width() * (window->enlargement - 1) / 2),
                                  client.top - s32(client.Height() * (window->enlargement - 1) / 2));
    }
    if (window->style & HostStyleResize) {
        const SDL_Point minimum = ToUnits(window, MIN_CLIENT);
        SDL_SetWindowMinimumSize(window->sdl, minimum.x, minimum.y);
    }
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
    SetInitialSize(window.get(), desc.client);
    window->client = window->systemClient = ReadGeometry(window.get());
    bool isFirst;
    {
        std::lock_guard guard(GetState().lock);
        isFirst = GetState().windows.empty();
        GetState().windows.push_back(window.get());
    }
    if (isFirst)
        HostShellListen(OnOtherInstance);
    HostWindow* created = window.release();
    Send(created, HostMsgCreate);
    return IsWindow(created) ? created : nullptr;
}

void HostWindowDestroy(HostWindow* window) {
    if (window)
        RunOnOwner([window] { DestroyWindow(window); });
}

void HostWindowShow(HostWindow* window, HostShow how) {
    RunOnOwner([window, how] { ShowWindow(window, how); });
}

HostWindow* HostWindowFind(const char* className) {
    std::lock_guard guard(GetState().lock);
    for (HostWindow* window : GetState().windows)
        if (window->className == className)
            return window;
    return nullptr;
}

HostWindow* HostWindowActive() {
    return GetState().focus;
}

void HostWindowSetTitle(HostWindow* window, const char16_t* title) {
    {
        std::lock_guard guard(GetState().lock);
        window->title = title;
    }
    SDL_SetWindowTitle(window->sdl, HostTextToUtf8(title).c_str());
}

void HostWindowSetStyle(HostWindow* window, u32 style) {
    window->style = (style & ~HostStyleGpu) | (window->style & HostStyleGpu);
}

// Asks the window system to apply the geometry, or the part of it that can be applied now.
static void RequestClient(HostWindow* window, const HostRect& client, bool isTiled) {
    const bool hasOtherSize = client.Width() != window->client.Width() || client.Height() != window->client.Height();
    const bool hasOtherPosition = client.left != window->client.left || client.top != window->client.top;
    const bool usesWholeScreen = window->fillsScreen || ShouldFillScreen(window);
    if (usesWholeScreen) {
        // The window gets its new geometry when it leaves full screen. But before it opens, its position selects the
        // monitor. Don't set its size: Fluxbox would place a window as large as the screen one title bar too low.
        if (hasOtherPosition && !window->isShown)
            SDL_SetWindowPosition(window->sdl, client.left, client.top);
        return;
    }
    // When the desktop tiles a window, the program may respond by setting a different size. Ignore that size.
    if (hasOtherSize && !isTiled)
        HostWindowRequestSize(window, client);
    if (hasOtherPosition)
        SDL_SetWindowPosition(window->sdl, client.left, client.top);
}

void HostWindowSetClient(HostWindow* window, const HostRect& client) {
    s32 width = std::max(client.Width(), 1), height = std::max(client.Height(), 1);
    const bool canPosition = HostDesktopGet().CanPositionWindows();
    const HostRect newClient = MakeRect(canPosition ? client.left : 0, canPosition ? client.top : 0, width, height);
    if (window->isFullScreen) {
        window->windowedClient = newClient;    // applied when it leaves full screen
        return;
    }
    window->settleTime = HostNowMs() + SETTLE_MS;
    const bool wasTiled = window->isTiled;
    window->isTiled = false;
    RequestClient(window, newClient, wasTiled);
    // If the window manager decides otherwise, the program is notified when the window has settled. For a window that
    // fills the screen, SDL may report the position of another monitor.
    if (!window->fillsScreen)
        window->systemClient = ReadGeometry(window);
    window->needsSettling = true;
    SetGeometry(window, newClient);
}

void HostWindowGetClient(HostWindow* window, HostRect& client, HostRect& insets) {
    client = window->client;
    insets = {};
    if (!window->fillsScreen)
        SDL_GetWindowBordersSize(window->sdl, &insets.top, &insets.left, &insets.bottom, &insets.right);
}

void HostWindowSetFullScreen(HostWindow* window, u32 width, u32 height) {
    const bool isFull = width && height;              // a size of 0 leaves full screen
    if (!isFull && !window->isFullScreen)
        return;
    HostRect client = window->windowedClient;
    if (isFull) {
        HostMonitor monitor = {};
        HostMonitorGet(window, monitor);
        client = MakeRect(monitor.bounds.left, monitor.bounds.top, s32(width), s32(height));
    }
    if (!window->isFullScreen)
        window->windowedClient = window->client;
    window->isFullScreen = isFull;
    window->enlargement = HostDesktopGet().GetEnlargement(window);
    SetGeometry(window, client);
    HostPointerUpdateClip();
}

u32 HostWindowGetState(HostWindow* window) {
    u32 state = 0;
    if (window->isShown)
        state |= HostStateVisible;
    if (window->isMinimised)
        state |= HostStateMinimised;
    if (window == GetState().focus)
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
    State& state = GetState();
    HostWindow* previous = state.capture;
    if (previous == windowOrNull)
        return;
    if (windowOrNull && !windowOrNull->wasClicked) {                  // a window needs a click to capture the mouse
        HostMessageQueue(windowOrNull, HostMsgCaptureLost);
        return;
    }
    // Don't call SDL_CaptureMouse. SDL captures the mouse automatically, and after an explicit capture, it would miss
    // the end of a tap on a touchscreen.
    state.capture = windowOrNull;
    if (previous && previous != state.windowUnderPointer)
        HostMessageQueue(previous, HostMsgMouseLeave);            // the pointer has left it during the capture
    // If no window captures the mouse now, the previous one has released the mouse itself and needs no message.
    if (previous && windowOrNull)
        Send(previous, HostMsgCaptureLost);
}

f64 HostWindowPixelsPerUnit(HostWindow* window) {
    int units = 0, pixels = 0;
    SDL_GetWindowSize(window->sdl, &units, nullptr);
    SDL_GetWindowSizeInPixels(window->sdl, &pixels, nullptr);
    return units > 0 && pixels > 0 ? f64(pixels) / units : 1;
}

f64 HostWindowGetScale(HostWindow* window) {
    if (window->enlargement == 1 || !(window->style & HostStyleGpu))
        return window->enlargement;
    // Some desktops scale the drawn image down to the monitor's pixels.
    const s32 monitorIndex = std::max(SDL_GetWindowDisplayIndex(window->sdl), 0);
    return window->enlargement * HostDesktopGet().GetMonitorScale(monitorIndex) / HostWindowPixelsPerUnit(window);
}

void HostWindowPaint(HostWindow* window, const u8* pixels, u32 width, u32 height) {
    const GlContextGuard guard;
    // Reset the OpenGL attributes that were set for the game's window. Otherwise, SDL would recreate this window to
    // match them, and the window would no longer have a fixed size.
    SDL_GL_ResetAttributes();
    SDL_Surface* target = SDL_GetWindowSurface(window->sdl);
    SDL_Surface* source = SDL_CreateRGBSurfaceWithFormatFrom(const_cast<u8*>(pixels), s32(width), s32(height), 24,
                                                             s32(width * 3), SDL_PIXELFORMAT_BGR24);
    if (target && source) {
        SDL_BlitSurface(source, nullptr, target, nullptr);
        SDL_UpdateWindowSurface(window->sdl);
    }
    SDL_FreeSurface(source);
}

void HostMessageQueue(HostWindow* window, u32 kind, s32 x, s32 y, u32 value, u32 flags, const char16_t* text) {
    std::lock_guard guard(GetState().lock);
    GetState().queue.push_back({{window, kind, x, y, value, flags, text, nullptr}, text ? text : u""});
}

void HostMessagePost(const HostMessage& message) {
    {
        std::lock_guard guard(GetState().lock);
        GetState().queue.push_back({message, message.text ? message.text : u""});
    }
    GetState().changed.notify_all();
}

void HostMessageQuit() {
    {
        std::lock_guard guard(GetState().lock);
        GetState().quit = true;
    }
    GetState().changed.notify_all();
}

bool HostMessagePeek() {
    CollectEvents();
    std::lock_guard guard(GetState().lock);
    return !GetState().queue.empty() || GetState().quit;
}

bool HostMessageGet(HostMessage& out) {
    State& state = GetState();
    while (true) {
        CollectEvents();
        {
            std::lock_guard guard(state.lock);
            // When quitting, drop timers and paints: they are queued again and again, so a slow program would never
            // empty the queue.
            if (state.quit)
                std::erase_if(state.queue, [](const QueuedMessage& queued) {
                    return queued.message.kind == HostMsgTimer || queued.message.kind == HostMsgPaint;
                });
            if (!state.queue.empty()) {
                QueuedMessage next = std::move(state.queue.front());
                state.queue.pop_front();
                state.text = std::move(next.text);
                out = next.message;
                if (out.text)
                    out.text = state.text.c_str();
                return true;
            }
            if (state.quit) {
                state.quit = false;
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
    std::lock_guard videoGuard(GetState().videoLock);
    if (!HostVideoStart())
        return false;
    const bool found = HostDesktopGet().FindMonitor(windowOrNull, out);
    HostVideoStop();
    return found;
}

bool HostDisplayPresent() {
    std::lock_guard videoGuard(GetState().videoLock);
    if (!HostVideoStart())
        return false;
    HostVideoStop();
    return true;
}
