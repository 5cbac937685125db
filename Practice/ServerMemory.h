#pragma once
#include <string>

struct ServerWorld;

// Stores the accounts and characters in a file, so that they outlive the servers.

bool ServerSaveWorld(ServerWorld& world, const std::string& path);          // does nothing if nothing has changed
// Returns false if the file is invalid. It is then renamed, and `world` stays as it is.
bool ServerLoadWorld(ServerWorld& world, const std::string& path);
