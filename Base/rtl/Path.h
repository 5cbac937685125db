#pragma once
#include "Base/rtl/Types.h"

// Parts of paths. `n` is the size of the output buffer in characters. It may be the same buffer as `path`, but not as
// `ext`.

void PathGetProgramDir(char16_t* out, size_t n);                                         // including the last backslash
void PathJoin(char16_t* out, const char16_t* dir, const char16_t* name, size_t n);
void PathGetDir(char16_t* out, const char16_t* path, size_t n);
void PathRemoveExt(char16_t* out, const char16_t* path, size_t n);
void PathSetExt(char16_t* out, const char16_t* path, const char16_t* ext, size_t n);
void PathAddDefaultExt(char16_t* out, const char16_t* path, const char16_t* ext, size_t n);
void PathGetName(char16_t* out, const char16_t* path, size_t n);                         // including the extension
