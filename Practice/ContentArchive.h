#pragma once
#include "Practice/Content.h"
#include "Practice/Server.h"

// Writes the files into a new archive. What the client stored for its player in the old one, if there is any, is taken
// over. False when something could not be written. Two files with one number throw.
bool ContentWriteArchive(const char16_t* path, const std::vector<ContentFile>& files, const char16_t* oldPath);

// What a file server can send of an archive that was written as fetched.
std::vector<ServerFile> ContentReadFiles(const char16_t* path);
std::vector<u8> ContentReadNews(const char16_t* path);
std::map<u32, std::vector<u8>> ContentReadMaps(const char16_t* path);
