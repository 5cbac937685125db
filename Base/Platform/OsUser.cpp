#include "Base/Platform/OsUser.h"
#include "Base/rtl/Str.h"
#include "Host/HostSystem.h"

static void CopyName(bool (*get)(char* out, u32 n), u32 n, char16_t* out) {
    ASSERT(out && n);
    char name[256];
    StrFromUtf8(out, get(name, sizeof name) ? name : "", n);
}

void OsGetUserName(u32 n, char16_t* out) {
    CopyName(HostUserName, n, out);
}

void OsGetComputerName(u32 n, char16_t* out) {
    CopyName(HostComputerName, n, out);
}

void OsCreateGuid(u8 (&out)[16]) {
    HostRandomBytes(out, sizeof out);
    // The version of a random id is in the high half of byte 7, because its first fields are little-endian. The variant
    // is in the top bits of byte 8.
    out[7] = u8(0x40 | (out[7] & 0x0F));
    out[8] = u8(0x80 | (out[8] & 0x3F));
}
