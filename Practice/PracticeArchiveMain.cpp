// Makes the archive that the client needs for the practice world:
//
//   PracticeArchive DATA-FOLDER LOGIN-LIBRARY FILE
//
// An old file is only replaced when the new one is complete. Without arguments, the program prints the public key for
// the signature of the login library.

#include "Practice/ContentArchive.h"
#include "Practice/Key.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/Log.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

static std::atomic<bool> s_failed{false};

// Returns the absolute path with backslashes, as the client's file functions expect it.
static std::u16string GetFullPath(const std::filesystem::path& path) {
    std::u16string text = std::filesystem::absolute(path).lexically_normal().u16string();
    std::ranges::replace(text, u'/', u'\\');
    return text;
}

int main(int argc, char** argv) {
    if (argc == 1) {
        std::puts(PracticePublicKey().c_str());
        return 0;
    }
    if (argc != 4) {
        std::fprintf(stderr, "usage: PracticeArchive DATA-FOLDER LOGIN-LIBRARY FILE\n");
        return 2;
    }
    setenv("HOST_BATCH", "1", 1);                       // dialogs would stop a build
    LogAddHandler([](LogLevel level, const char16_t* text) {
        std::fprintf(stderr, "%s\n", StrToUtf8(text).c_str());
        s_failed = s_failed || level >= LOG_ERROR;
    });
    const std::filesystem::path path = argv[3], newPath = path.string() + ".new";
    try {
        const std::u16string oldArchive = std::filesystem::exists(path) ? GetFullPath(path) : u"";
        std::vector<ContentFile> files = ContentListFiles(argv[1]);
        files.push_back(ContentLoginLibrary(argv[2]));
        constexpr bool isConverted = true;          // so that the client doesn't have to convert models and maps
        if (!ContentWriteArchive(GetFullPath(newPath).c_str(), ContentAsFetched(files),
                                 oldArchive.empty() ? nullptr : oldArchive.c_str(), isConverted)) {
            std::fprintf(stderr, "cannot write %s\n", newPath.c_str());
            return 1;
        }
        ExeIoShutdown();            // returns when everything has been written to the disk
        if (s_failed)
            return 1;
        std::filesystem::rename(newPath, path);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
