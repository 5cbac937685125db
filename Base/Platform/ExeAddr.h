#pragma once
#include "Host/HostNet.h"

// Host names and socket addresses.

// Called on the thread "ExeLookup". `host` is the name as requested. `count` is 0 if the look-up failed or was
// cancelled.
using ExeAddrLookupProc = void (*)(void* user, const char16_t* host, u32 count, const HostAddress* addresses);

// `host` may end in a colon and a port, which replaces the default port. Every look-up calls the callback once. While
// the program exits, `id` is 0 and the callback isn't called.
void ExeAddrLookup(u32& id, ExeAddrLookupProc callback, const char16_t* host, u16 port, void* user);
void ExeAddrCancelLookup(ExeAddrLookupProc callback, u32 id);   // id 0: all look-ups with this callback
void ExeAddrLookupStop(u32 timeoutMs);                          // called when the program exits

// Parses a dotted address, optionally followed by a colon and a port. The numbers may be decimal, octal or hexadecimal,
// as in C. `port` is used if the text has none. Returns false if the address is invalid, or if both ports are missing.
bool ExeAddrParse(HostAddress& out, const char16_t* text, u32 port);
enum class ExeAddrForm : u32 { Address = 0, AddressAndPort = 1 };
void ExeAddrToString(const HostAddress& address, char16_t* out, u32 n, ExeAddrForm form);
s32  ExeAddrCompare(const HostAddress& a, const HostAddress& b);
bool ExeAddrSameHost(const HostAddress& a, const HostAddress& b);
u16  ExeAddrGetPort(const HostAddress& address);                // host byte order
void ExeAddrSetPort(u16 port, HostAddress& address);
