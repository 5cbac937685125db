#pragma once
#include "Base/rtl/Types.h"

#include <string>
#include <vector>

// The files of the practice archive, always the same ones.
struct ContentFile {
    std::vector<u32> ids;                         // all numbers under which it is found
    std::vector<u8> bytes;
    u8 stream = 0;
    std::vector<u8> packed = {};                  // what file servers send in place of it; alone, it is kept so, too
};
std::vector<ContentFile> ContentListFiles(const std::string& dataFolder);
ContentFile ContentLoginLibrary(const std::string& path);
std::vector<std::string> ContentListFolder(const std::string& folder);       // of texts, sorted; none of an editor
