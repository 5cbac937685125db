#pragma once
#include "Host/HostNet.h"

// Host names and socket addresses.

// Runs on the thread "ExeLookup". Host is the text that was asked for; count 0: not found, refused or cancelled.
using ExeAddrLookupProc = void (*)(void* user, const char16_t* host, u32 count, const HostAddress* addresses);

// The host may end in a colon and a port, which then replaces the default one. Each look-up ends in one call,
// except while the program exits: then the id is 0 and nothing follows.
void ExeAddrLookup(u32& id, ExeAddrLookupProc callback, const char16_t* host, u16 port, void* user);
void ExeAddrCancelLookup(ExeAddrLookupProc callback, u32 id);   // id 0: every one with this callback
void ExeAddrLookupStop(u32 timeoutMs);                          // the program's exit

// A dotted address with an optional colon and port, in C notation. False without a port from either place.
bool ExeAddrParse(HostAddress& out, const char16_t* text, u32 port);
enum class ExeAddrForm : u32 { Address = 0, AddressAndPort = 1 };
void ExeAddrToString(const HostAddress& address, char16_t* out, u32 n, ExeAddrForm form);
s32  ExeAddrCompare(const HostAddress& a, const HostAddress& b);
bool ExeAddrSameHost(const HostAddress& a, const HostAddress& b);
u16  ExeAddrGetPort(const HostAddress& address);                // host byte order
void ExeAddrSetPort(u16 port, HostAddress& address);
