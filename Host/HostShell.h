#pragma once
#include "Base/rtl/Types.h"

// Desktop services: opening web pages, creating menu entries, and finding another running instance.

bool HostShellOpen(const char* address);              // http and https only; false if no program can open it
bool HostShellOpenFile(const char16_t* path);         // only a log in the program's data folder
// Creates a desktop entry that starts a program or opens an address.
bool HostLinkWrite(const char16_t* path, const char16_t* target, const char16_t* arguments);
bool HostGameListAdd(const char16_t* program, const char16_t* title);
void HostGameListRemove();

// Returns true if another process of this user has a window with this title whose class name begins with `classPrefix`.
// If the window is visible, brings it to the front.
bool HostWindowActivateOther(const char* classPrefix, const char16_t* title);

struct HostPlace { char16_t path[260], name[64]; };
u32  HostShellPlaces(HostPlace* out, u32 capacity);   // for a folder chooser: home, root and the fixed disks
