#pragma once
#include "Base/rtl/Types.h"

// What the desktop does for the program: opening pages, menu entries, the already running copy.

bool HostShellOpen(const char* address);              // http and https only; false without an opener
bool HostShellOpenFile(const char16_t* path);         // only a log in the program's data folder
bool HostLinkWrite(const char16_t* path, const char16_t* target, const char16_t* arguments);    // target: a program or an address
bool HostGameListAdd(const char16_t* program, const char16_t* title);
void HostGameListRemove();

// Whether another process of this user has a window whose class begins so and whose title is this one. It is brought
// forward when it is visible.
bool HostWindowActivateOther(const char* classPrefix, const char16_t* title);

struct HostPlace { char16_t path[260], name[64]; };
u32  HostShellPlaces(HostPlace* out, u32 room);       // where a folder chooser begins: home, root and the fixed disks
