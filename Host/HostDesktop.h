#pragma once
#include "Host/HostWindowState.h"

enum class HostMotion { Ways, Places, Either };    // how a mouse is reported: relative, absolute, or either

// The parts that differ between window systems. The base class has the usual behaviour. Workarounds for a single
// desktop belong in the file of its window system, HostWindowX11.cpp or HostWindowWayland.cpp.
class HostDesktop {
public:
    virtual ~HostDesktop() = default;

    virtual void Begin();                                   // after video has started
    virtual void End() {}                                   // before video stops
    virtual f64  MonitorScale(s32 index) { return 1; }      // pixels per SDL unit
    virtual bool FindMonitor(HostWindow* windowOrNull, HostMonitor& out);    // null: the primary one
    virtual bool HasPlaces() { return true; }               // programs can read and set the position of a window
    virtual bool HoldsPointer() { return true; }            // can confine the pointer to a part of a window
    virtual HostMotion MouseTells() { return HostMotion::Ways; }
    virtual std::string ClipboardText();                    // waits if the owning program needs time

    // Show places the client area where the program put the window. Settle is called later, when the window has its
    // final frame; x, y is where it should be.
    virtual void Show(HostWindow* window);
    virtual void Settle(HostWindow* window, s32 x, s32 y);
    virtual void Forget(HostWindow* window) {}              // it is hidden, and will be destroyed

    virtual f64  Enlargement(HostWindow* window) { return 1; }    // the desktop's scaling of other programs
    virtual void FollowScale(HostWindow* window) {}               // after its monitor's scale may have changed

    virtual void Unmaximise(HostWindow* window);            // before it fills the screen
    virtual void FillScreen(HostWindow* window);
    virtual void LeaveScreen(HostWindow* window);           // its position is restored when it has settled
    virtual void Place(HostWindow* window);                 // requests the program's position again
};

HostDesktop& HostDesktopNow();                              // the one that video was started with
bool HostOnX11();
bool HostOnWayland();
HostDesktop& HostDesktopX11();
HostDesktop& HostDesktopWayland();

bool HostWaylandIsSharper();                                // sharper than the same desktop's X11 (HostWindowWayland)
void HostWindowsOutliveErrors();                    // makes errors of the X server non-fatal (HostWindowX11)
void HostWindowsCompareKeys();                      // SDL releases keys that are up on the server (HostWindowX11)
std::string HostWindowTypedText(const SDL_SysWMmsg& message);    // empty unless it is a key press (HostWindowX11)
std::optional<HostServerKey> HostWindowKey(const SDL_SysWMmsg& message);    // only for key presses (HostWindowX11)
u32  HostWindowPressAge(const SDL_SysWMmsg& message);             // 0 unless it is a button press (HostWindowX11)
