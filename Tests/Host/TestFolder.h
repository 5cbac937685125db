#pragma once
#include "Host/HostFile.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// A temporary folder, which is deleted with this object. It contains all files that the program writes for its user.
class TestFolder {
public:
    TestFolder() {
        // Death tests exit without deleting their folder. They inherit TMPDIR, so their folder is inside this one.
        static const std::string parentFolder = std::getenv("TMPDIR") ? std::getenv("TMPDIR") : "/tmp";
        native = parentFolder + "/tv-test-XXXXXX";
        mkdtemp(native.data());
        for (const char* variable : {"HOME", "XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_RUNTIME_DIR", "TMPDIR"})
            setenv(variable, native.c_str(), 1);
    }
    ~TestFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(native, ignored);
    }
    TestFolder(const TestFolder&) = delete;
    TestFolder& operator=(const TestFolder&) = delete;

    // Returns a path in the program's format.
    std::u16string Path(std::u16string_view name = {}) const {
        std::u16string path = std::filesystem::path(native).u16string();
        for (char16_t& letter : path)
            letter = letter == u'/' ? u'\\' : letter;
        return name.empty() ? path : path + u"\\" + std::u16string(name);
    }

    void Write(const std::string& name, const std::string& text) const {
        std::filesystem::create_directories(std::filesystem::path(native + "/" + name).parent_path());
        std::ofstream(native + "/" + name, std::ios::binary) << text;
    }
    std::string Read(const std::string& name) const {
        std::ifstream file(native + "/" + name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    bool Has(const std::string& name) const { return std::filesystem::exists(native + "/" + name); }

    std::string native;
};
