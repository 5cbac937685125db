#pragma once
#include "Practice/Content.h"
#include "Practice/Server.h"

// Writes the files to a new archive. The client's own data, such as preferences, is copied from the old archive if
// there is one. Returns false if the archive can't be created. Errors while writing are only logged. Throws if two
// files have the same number.
//
// If `isConverted` is true, the archive also has the models and maps as the client stores them. Otherwise, the client
// converts each one when it is first needed.
bool ContentWriteArchive(const char16_t* path, const std::vector<ContentFile>& files, const char16_t* oldPath,
                         bool isConverted = false);

// Returns the files as a client's archive has them after a file server has delivered them, including the file list.
// Each file can be found by its id and by the id of its version, which depends on the file's bytes.
std::vector<ContentFile> ContentAsFetched(const std::vector<ContentFile>& files);

// Returns what a file server can send from an archive that was written with ContentAsFetched.
std::vector<ServerFile> ContentReadFiles(const char16_t* path);
std::vector<u8> ContentReadNews(const char16_t* path);
std::map<u32, std::vector<u8>> ContentReadMaps(const char16_t* path);
