#pragma once
#include "Tests/Host/TestFolder.h"

// While this exists, all devices store their compiled programs in an empty cache.
struct TestCache {
    TestCache() {
        if (const char* previousFolder = getenv("XDG_CACHE_HOME"))
            m_previousFolder = previousFolder;
        setenv("XDG_CACHE_HOME", folder.native.c_str(), 1);
    }
    ~TestCache() {
        if (m_previousFolder.empty())
            unsetenv("XDG_CACHE_HOME");
        else
            setenv("XDG_CACHE_HOME", m_previousFolder.c_str(), 1);
    }
    TestFolder folder;

private:
    std::string m_previousFolder;
};
