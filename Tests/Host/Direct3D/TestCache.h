#pragma once
#include "Tests/Host/TestFolder.h"

// An empty place for built programs. Devices that are made while it lives keep theirs in here.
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
