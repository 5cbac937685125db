/*
 * Keeps one error code per thread and turns codes into messages. Functions that fail store a code,
 * which stays until the same thread stores another, since reading doesn't clear it. Errno values
 * first have to go through the conversion below, which returns a code but doesn't store it. The
 * debug output is independent of all this.
 */
#include "Host/HostInternal.h"
#include "Host/HostError.h"

#include <cerrno>
#include <cstring>
#include <sys/uio.h>
#include <unistd.h>

// Constant initialisation means that no code has to run before a thread's first access.
static constinit thread_local u32 s_lastError = HostErrorNone;

u32 HostErrorGet() {
    return s_lastError;
}

void HostErrorSet(u32 code) {
    s_lastError = code;
}

// Lets a bool function store the code and fail in one statement: return HostErrorFail(code);
bool HostErrorFail(u32 code) {
    s_lastError = code;
    return false;
}

void HostErrorText(u32 code, char16_t* out, u32 n) {
    static const struct { u32 code; const char16_t* text; } texts[] = {
        {HostErrorNone, u"No error."},
        {HostErrorNotFound, u"The file was not found."},
        {HostErrorPathNotFound, u"The folder was not found."},
        {HostErrorAccessDenied, u"Access is denied."},
        {HostErrorNoMemory, u"Not enough memory."},
        {HostErrorSharing, u"The file is in use by another program."},
        {HostErrorBadNetworkPath, u"The network path was not found."},
        {HostErrorFileExists, u"The file exists."},
        {HostErrorDiskFull, u"The disk is full."},
        {HostErrorBadName, u"The name is not valid."},
        {HostErrorNotEmpty, u"The folder is not empty."},
        {HostErrorAlreadyExists, u"A file or folder of this name already exists."},
    };
    // Remains for codes without an entry, such as HostErrorOther.
    const char16_t* found = u"The system reported an error.";
    for (const auto& entry : texts) {
        if (entry.code == code)
            found = entry.text;
    }
    HostTextCopy(out, n, found);
}

// Several errno values share a code, so the result can't be converted back. EEXIST becomes 183
// (HostErrorAlreadyExists), never 80 (HostErrorFileExists).
u32 HostErrorFromErrno(int error) {
    switch (error) {
    case 0:            return HostErrorNone;
    case ENOENT:       return HostErrorNotFound;
    case ENOTDIR:      return HostErrorPathNotFound;
    case EACCES:
    case EPERM:
    case EROFS:
    case EISDIR:       return HostErrorAccessDenied;
    case ENOMEM:       return HostErrorNoMemory;
    case ETXTBSY:
    case EBUSY:        return HostErrorSharing;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:        return HostErrorDiskFull;
    case ENAMETOOLONG:
    case EILSEQ:
    case ELOOP:        return HostErrorBadName;
    case ENOTEMPTY:    return HostErrorNotEmpty;
    case EEXIST:       return HostErrorAlreadyExists;
    default:           return HostErrorOther;
    }
}

void HostDebugText(const char* text) {
    // A single system call keeps the lines of different threads apart. Nothing here uses the heap, so this function can
    // be called after a crash.
    const size_t size = std::strlen(text);
    // iovec has no const pointer, but writev only reads these bytes.
    iovec parts[] = {{const_cast<char*>(text), size}, {const_cast<char*>("\n"), 1}};
    // Leaves out the second part if the text already ends its line: "ab" and "ab\n" both write 3
    // bytes. Testing size first avoids reading before an empty text, which gives an empty line.
    [[maybe_unused]] ssize_t written = writev(STDERR_FILENO, parts, size && text[size - 1] == '\n' ? 1 : 2);
}
