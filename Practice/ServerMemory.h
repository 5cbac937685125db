#pragma once
#include <string>

struct ServerWorld;

// What the servers know of accounts and characters, as a file that outlives them.

bool ServerSaveWorld(ServerWorld& world, const std::string& path);          // writes only what has changed
// False: it isn't such a file. It lies beside its place then, and the world is as it was.
bool ServerLoadWorld(ServerWorld& world, const std::string& path);
