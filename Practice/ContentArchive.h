#pragma once
#include "Practice/Content.h"
#include "Practice/Server.h"

// Writes the files to a new archive. The client's own data, such as preferences, is copied from the old archive if
// there is one. Returns false if the archive can't be created. Errors while writing are only logged. Throws if two
// files have the same number.
bool ContentWriteArchive(const char16_t* path, const std::vector<ContentFile>& files, const char16_t* oldPath);

// Returns what a file server can send from an archive that was written with ContentAsFetched.
std::vector<ServerFile> ContentReadFiles(const char16_t* path);
std::vector<u8> ContentReadNews(const char16_t* path);
std::map<u32, std::vector<u8>> ContentReadMaps(const char16_t* path);
