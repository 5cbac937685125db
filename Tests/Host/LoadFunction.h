#pragma once
#include <dlfcn.h>

// Returns a function of a library that the tests aren't linked with, by default of Xlib.
template <typename Function>
Function* LoadFunction(const char* name, const char* library = "libX11.so.6") {
    return reinterpret_cast<Function*>(dlsym(dlopen(library, RTLD_NOW), name));
}
