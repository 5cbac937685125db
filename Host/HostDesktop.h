#pragma once
#include "Host/HostWindowState.h"

enum class HostMotion { Relative, Absolute, Either };    // what a mouse reports: its motion or its position

// The differences between window systems in the window and input code. The base class has the usual behaviour.
// Workarounds for a single desktop belong in the file of its window system, HostWindowX11.cpp or HostWindowWayland.cpp.
class HostDesktop {
public:
    virtual ~HostDesktop() = default;

    virtual void Begin();                                   // after SDL's video has started
    virtual void End() {}                                   // before SDL's video stops
    virtual f64  GetMonitorScale(s32 index) { return 1; }   // pixels per SDL unit
    virtual bool FindMonitor(HostWindow* windowOrNull, HostMonitor& out);    // null: the primary one
    virtual bool CanPositionWindows() { return true; }      // programs can read and set the position of a window
    virtual bool CanConfinePointer() { return true; }       // to a part of a window
    virtual HostMotion GetMotionType() { return HostMotion::Relative; }
    virtual std::string GetClipboardText();                 // waits if the owning program needs time

    // Show makes the window visible, with its client area at the requested position. Settle is called later, when the
    // desktop has added the window's border and title bar. It corrects the position of the client area to x, y.
    virtual void Show(HostWindow* window);
    virtual void Settle(HostWindow* window, s32 x, s32 y);
    virtual void OnDestroy(HostWindow* window) {}           // called when the window is hidden, but still exists

    virtual f64  GetEnlargement(HostWindow* window) { return 1; }    // how much the desktop scales up other programs
    virtual void UpdateScale(HostWindow* window) {}         // called regularly: the monitor's scale may have changed

    virtual void Unmaximise(HostWindow* window);            // called before the program reacts to the maximise button
    virtual void EnterFullScreen(HostWindow* window);
    virtual void LeaveFullScreen(HostWindow* window);       // its position is restored when it has settled
    virtual void RequestGeometry(HostWindow* window);       // requests the program's position and size again
};

HostDesktop& HostDesktopGet();                              // for the window system that SDL uses
bool HostOnX11();
bool HostOnWayland();

// HostWindowX11
HostDesktop& HostDesktopX11();
void HostX11IgnoreErrors();                                 // logs errors of the X server, which would be fatal
void HostX11SyncKeys();                                     // makes SDL release the keys that are up on the server
std::string HostX11GetTypedText(const SDL_SysWMmsg& message);                // empty unless it is a key press
std::optional<HostServerKey> HostX11FindKey(const SDL_SysWMmsg& message);    // nothing unless it is a key press
u32  HostX11GetPressAge(const SDL_SysWMmsg& message);       // in ms; 0 unless it is a button press

// HostWindowWayland
HostDesktop& HostDesktopWayland();
bool HostWaylandIsSharper();                                // whether X11 programs have fewer pixels on this desktop
