#pragma once
#include "Host/HostWindowState.h"

enum class HostMotion { Ways, Places, Either };    // what a mouse tells: how far to go, or where to be

// What a window system does in its own way; the class itself does what serves most of them. What a single desktop needs
// belongs into the file of its window system, HostWindowX11.cpp or HostWindowWayland.cpp.
class HostDesktop {
public:
    virtual ~HostDesktop() = default;

    virtual void Begin();                                   // video has started
    virtual void End() {}                                   // and will stop
    virtual f64  MonitorScale(s32 index) { return 1; }      // pixels for each of SDL's units
    virtual bool FindMonitor(HostWindow* windowOrNull, HostMonitor& out);    // null: the primary one
    virtual bool HasPlaces() { return true; }               // programs can read and set where a window is
    virtual bool HoldsPointer() { return true; }            // in the part of a window that is asked for
    virtual HostMotion MouseTells() { return HostMotion::Ways; }
    virtual std::string ClipboardText();                    // also of a program that needs a while for it

    // A shown window's client area lies where the window was put. Some time later it has settled, and belongs here.
    virtual void Show(HostWindow* window);
    virtual void Settle(HostWindow* window, s32 x, s32 y);
    virtual void Forget(HostWindow* window) {}              // it is hidden, and will be destroyed

    virtual f64  Enlargement(HostWindow* window) { return 1; }    // that the desktop's other programs have
    virtual void FollowScale(HostWindow* window) {}               // of its monitor, which may have changed

    virtual void Unmaximise(HostWindow* window);            // it will fill the screen instead
    virtual void FillScreen(HostWindow* window);
    virtual void LeaveScreen(HostWindow* window);           // it gets its place when it has settled
    virtual void Place(HostWindow* window);                 // asks once more for what the program wants
};

HostDesktop& HostDesktopNow();                              // the one that video has started with
bool HostOnX11();
bool HostOnWayland();
HostDesktop& HostDesktopX11();
HostDesktop& HostDesktopWayland();

bool HostWaylandIsSharper();                                // than the same desktop's X11 (HostWindowWayland)
void HostWindowsOutliveErrors();                    // what the X server refuses doesn't end the program (HostWindowX11)
void HostWindowsCompareKeys();                      // SDL lets go of what is up by the X server (HostWindowX11)
std::string HostWindowTypedText(const SDL_SysWMmsg& message);    // empty but for key presses (HostWindowX11)
std::optional<HostServerKey> HostWindowKey(const SDL_SysWMmsg& message);    // only of key presses (HostWindowX11)
u32  HostWindowPressAge(const SDL_SysWMmsg& message);             // 0 but for button presses (HostWindowX11)
