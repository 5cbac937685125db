#pragma once
#include "Base/rtl/Types.h"

// Parts of paths. The output holds n characters; it may be the same buffer as the path, not as the extension.

void PathGetProgramDir(char16_t* out, size_t n);                                         // with the last backslash
void PathJoin(char16_t* out, const char16_t* dir, const char16_t* name, size_t n);
void PathGetDir(char16_t* out, const char16_t* path, size_t n);
void PathRemoveExt(char16_t* out, const char16_t* path, size_t n);
void PathSetExt(char16_t* out, const char16_t* path, const char16_t* ext, size_t n);
void PathAddDefaultExt(char16_t* out, const char16_t* path, const char16_t* ext, size_t n);
void PathGetName(char16_t* out, const char16_t* path, size_t n);                         // with its extension
