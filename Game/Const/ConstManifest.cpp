#include "Game/Const/ConstManifest.h"

#include <iterator>
#include <vector>

// Returns the files that are needed until a character is selected (0), those that every map needs (1), or those that
// are downloaded last (2).
std::span<const u32> ConstManifestGet(u32 kind) {
    static const std::vector<u32> manifests[] = {
        {
#include "Game/Const/Data/Manifest0.txt"
        },
        {
#include "Game/Const/Data/Manifest1.txt"
        },
        {
#include "Game/Const/Data/Manifest2.txt"
        },
    };
    ASSERT(kind < std::size(manifests));
    return manifests[kind];
}

u32 ConstManifestGetExeNumber() { return 379'662; }
