#pragma once
#include "Tests/Host/TestFolder.h"

// An empty cache for compiled programs, which all devices use while it exists.
struct TestCache {
    TestCache() {
        if (const char* before = getenv("XDG_CACHE_HOME"))
            m_before = before;
        setenv("XDG_CACHE_HOME", folder.native.c_str(), 1);
    }
    ~TestCache() {
        if (m_before.empty())
            unsetenv("XDG_CACHE_HOME");
        else
            setenv("XDG_CACHE_HOME", m_before.c_str(), 1);
    }
    TestFolder folder;

private:
    std::string m_before;
};
