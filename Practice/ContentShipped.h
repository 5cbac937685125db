#pragma once
#include "Practice/Content.h"
#include "Practice/ModelFile.h"

// Returns a model file in both versions: expanded, as the client stores it, and packed, as file servers send it.
ContentFile ContentMakeModel(std::vector<u32> ids, const ModelFile& model);

// The client stores some files in several streams. Adds the versions of these files that file servers send, each with
// all its streams in one container.
void ContentAddShipped(std::vector<ContentFile>& files);

// Returns the files as a client's archive has them after a file server has delivered them, including the file list.
// Each file can be found by its id and by the id of its version, which depends on the file's bytes.
std::vector<ContentFile> ContentAsFetched(const std::vector<ContentFile>& files);
