/*
 * Thin layer over the host's settings store that lets callers skip error checks. A key from
 * OsRegCreateKey or OsRegOpenKey goes through the read and write functions and ends in
 * OsRegCloseKey; if it is null, writes do nothing.
 */
#include "Base/Platform/OsReg.h"

#include <string>

HostKey* OsRegCreateKey(HostHive root, const char16_t* path) {
    ASSERT(path);
    return HostKeyOpen(root, path, true, true);
}

HostKey* OsRegOpenKey(HostHive root, const char16_t* path, bool write) {
    ASSERT(path);
    return HostKeyOpen(root, path, false, write);
}

u32 OsRegDeleteKey(HostHive root, const char16_t* path) {
    ASSERT(path);
    return HostKeyDelete(root, path);
}

void OsRegCloseKey(HostKey* key) {
    HostKeyClose(key);
}

void OsRegGetString(HostKey* key, const char16_t* name, u32 n, char16_t* out) {
    ASSERT(name && out && n);
    // A null key and a failed read both end in an empty string.
    if (!key || !HostKeyGetText(key, name, out, n))
        *out = 0;
}

bool OsRegGetInt(HostKey* key, const char16_t* name, u32& out) {
    ASSERT(name);
    // A null key leaves `out` as the caller set it, whereas a failed read sets it to 0.
    if (!key)
        return false;
    if (HostKeyGetNumber(key, name, out))
        return true;
    out = 0;
    return false;
}

void OsRegSetString(HostKey* key, const char16_t* name, const char16_t* text) {
    ASSERT(name && text);
    if (key)
        HostKeySetText(key, name, text);
}

void OsRegSetInt(HostKey* key, const char16_t* name, u32 value) {
    ASSERT(name);
    if (key)
        HostKeySetNumber(key, name, value);
}

u32 OsRegDeleteValue(HostKey* key, const char16_t* name) {
    ASSERT(name);
    return key ? HostKeyDeleteValue(key, name) : 0;
}

void OsRegGetSoftwareString(const char16_t* vendor, const char16_t* name, char16_t* out, u32 n) {
    ASSERT(vendor && name && out && n);
    const std::u16string path = u"Software\\" + std::u16string(vendor);
    HostKey* key = OsRegOpenKey(HostHive::Machine, path.c_str());
    // The user's key is tried only if the machine's key can't be opened, not if that key merely
    // lacks the value.
    if (!key)
        key = OsRegOpenKey(HostHive::User, path.c_str());
    OsRegGetString(key, name, n, out);
    OsRegCloseKey(key);
}
