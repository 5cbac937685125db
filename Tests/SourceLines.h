#pragma once
#include "Base/rtl/Types.h"

#include <filesystem>
#include <fstream>
#include <functional>
#include <string>

// Passes each line of the client's sources to the callback, with the name of its file. Returns the number of files.
inline u32 ForEachSourceLine(const std::filesystem::path& root,
                             const std::function<void(const std::string& file, const std::string& line)>& onLine) {
    u32 fileCount = 0;
    for (const char* folder : {"Host", "Base", "Net", "Engine", "Game", "Item", "Ui"})
        for (const auto& entry : std::filesystem::recursive_directory_iterator(root / folder)) {
            const std::string name = entry.path().lexically_relative(root).string();
            if (!name.ends_with(".h") && !name.ends_with(".cpp"))
                continue;
            ++fileCount;
            std::ifstream text(entry.path());
            for (std::string line; std::getline(text, line);)
                onLine(name, line);
        }
    return fileCount;
}
