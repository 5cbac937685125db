#pragma once
#include "Practice/Content.h"
#include "Practice/ModelFile.h"

// A model as the client keeps it, expanded, and as file servers send it.
ContentFile ContentModel(std::vector<u32> ids, const ModelFile& model);

// Adds what file servers send of the files that the client keeps in several streams: all of them in one container.
void ContentAddShipped(std::vector<ContentFile>& files);

// The same files as in an archive that a file server has filled: each has its own place, under its number and its
// version's, and the list of them all is there. The version changes with the bytes.
std::vector<ContentFile> ContentAsFetched(const std::vector<ContentFile>& files);
