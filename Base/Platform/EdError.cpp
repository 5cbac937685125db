#include "Base/rtl/Types.h"

#include <cstdio>
#include <cstdlib>

void EdAssertFailed(const char* message, const char* file, int line) {
    std::fprintf(stderr, "%s(%d): %s\n", file, line, message);
    std::_Exit(1);
}
