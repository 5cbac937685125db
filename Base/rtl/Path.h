#pragma once
#include "Base/rtl/Types.h"

// Take paths apart and put them together. `capacity` is the size of the output buffer in characters. The buffer may be
// the same as `path`, but not as `ext`.

void PathGetProgramDir(char16_t* buffer, size_t capacity);                               // including the last backslash
void PathJoin(char16_t* buffer, const char16_t* dir, const char16_t* name, size_t capacity);
void PathGetDir(char16_t* buffer, const char16_t* path, size_t capacity);
void PathRemoveExt(char16_t* buffer, const char16_t* path, size_t capacity);
void PathSetExt(char16_t* buffer, const char16_t* path, const char16_t* ext, size_t capacity);
void PathAddDefaultExt(char16_t* buffer, const char16_t* path, const char16_t* ext, size_t capacity);
void PathGetName(char16_t* buffer, const char16_t* path, size_t capacity);               // including the extension
