#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// A file of the practice world's content archive.
struct ContentFile {
    std::vector<u32> ids;                         // all numbers of the file
    std::vector<u8> bytes;
};
std::vector<ContentFile> ContentListFiles(const std::string& dataFolder);
// Returns the signed login library as a content file.
ContentFile ContentLoginLibrary(const std::string& path);
// Returns the paths of the data files in a folder, sorted. Files that an editor has left there are ignored.
std::vector<std::string> ContentListFolder(const std::string& folder);
