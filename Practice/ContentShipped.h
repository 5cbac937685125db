#pragma once
#include "Practice/Content.h"
#include "Practice/ModelFile.h"

// Returns a model file in both versions: expanded, as the client stores it, and packed, as file servers send it.
ContentFile ContentMakeModel(std::vector<u32> ids, const ModelFile& model);

// The client stores some files in several streams. Adds the versions of these files that file servers send, each with
// all its streams in one container.
void ContentAddShipped(std::vector<ContentFile>& files);

// Returns the files as if a file server had delivered them to the archive. Each file has its own entry, under its
// number and that of its version. The file list is included. A version's number depends on the file's bytes.
std::vector<ContentFile> ContentAsFetched(const std::vector<ContentFile>& files);
