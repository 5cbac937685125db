#include "Base/Archive/FcDep.h"
#include "Base/rtl/Array.h"
#include "Base/rtl/Log.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace {

struct Entry {
    FcVersion version;
    u32 firstDependency;        // index in Table::dependencies
    u32 dependencyCount;
    u32 lastSort = 0;           // number of the last sort that has reached this entry
};

struct Table {
    std::mutex lock;
    std::vector<Entry> entries;
    std::vector<u32> dependencies;                  // of all entries
    std::unordered_map<u32, u32> entryOfFile;       // indices by file id
    std::unordered_set<u32> versions;               // ids of all entries' versions
    u32 sortCount = 0;

    Entry* Find(u32 fileId) {
        const auto found = entryOfFile.find(fileId);
        return found == entryOfFile.end() ? nullptr : &entries[found->second];
    }
};
Table s_table;

}  // namespace

// The client stores its own files under these ids: its port, its id, the preferences and the auth server's strings.
static bool IsClientFile(u32 id) { return id <= 3 || id == 10; }

// A version id is never smaller than the id of its file, and the archive needs the highest bit for itself.
static bool HasValidIds(const FcVersion& file) {
    constexpr u32 highest = 0x7FFFFFFF;
    return !IsClientFile(file.fileId) && !IsClientFile(file.versionId) && file.fileId <= file.versionId &&
           file.versionId <= highest;
}

// Reads a dependency list, which consists of 32-bit numbers: a 0, then for each file its version id, its file id, and
// its dependencies with a 0 at the end. Calls addEntry(version, dependencies, count) for each file.
template <typename AddEntry>
static FcDepError Parse(u32 size, const void* data, AddEntry addEntry) {
    if (!data || size < 4)
        return FcDepTooShort;
    std::vector<u32> values(size / 4);
    std::memcpy(values.data(), data, values.size() * 4);
    if (values[0] != 0)
        return FcDepBadFormat;
    for (size_t index = 1; index < values.size();) {
        if (values.size() - index < 2)
            return FcDepTooShort;
        const FcVersion version = {values[index], values[index + 1]};
        if (!version.versionId)
            return FcDepNoVersion;
        if (!version.fileId)
            return FcDepNoFile;
        // The dependencies follow, and then a 0.
        const std::span<const u32> rest = std::span(values).subspan(index + 2);
        const size_t dependencyCount = size_t(std::ranges::find(rest, 0u) - rest.begin());
        if (dependencyCount == rest.size())
            return FcDepUnterminated;
        if (HasValidIds(version))
            addEntry(version, rest.data(), u32(dependencyCount));
        else
            LogPrintf(LOG_ERROR, "Dependency list: %#x:%#x is ignored because its ids are invalid", version.versionId,
                      version.fileId);
        index += 2 + dependencyCount + 1;
    }
    const bool hasPartialValue = size % 4 != 0;
    return hasPartialValue ? FcDepTooShort : FcDepOk;
}

FcDepError FcDepParse(u32 size, const void* data) {
    const std::lock_guard locked(s_table.lock);
    return Parse(size, data, [](const FcVersion& version, const u32* dependencies, u32 count) {
        if (s_table.entryOfFile.contains(version.fileId) || s_table.versions.contains(version.versionId)) {
            LogPrintf(LOG_ERROR, "Dependency list: %#x:%#x is listed twice", version.versionId, version.fileId);
            return;
        }
        s_table.versions.insert(version.versionId);
        s_table.entryOfFile[version.fileId] = u32(s_table.entries.size());
        s_table.entries.push_back({version, u32(s_table.dependencies.size()), count});
        s_table.dependencies.insert(s_table.dependencies.end(), dependencies, dependencies + count);
    });
}

FcDepError FcDepParsePairs(u32 size, const void* data, TArray<FcVersion>& files) {
    return Parse(size, data, [&](const FcVersion& version, const u32*, u32) { files.Add(version); });
}

void FcDepClear() {
    const std::lock_guard locked(s_table.lock);
    s_table.entries.clear();
    s_table.dependencies.clear();
    s_table.entryOfFile.clear();
    s_table.versions.clear();
}

void FcDepListAll(TArray<FcVersion>& files, u32 first, u32 maxCount) {
    const std::lock_guard locked(s_table.lock);
    for (size_t i = first; i < s_table.entries.size() && i - first < maxCount; ++i)
        files.Add(s_table.entries[i].version);
}

// Returns a dependency of an entry, or null if the list doesn't contain it.
static Entry* FindDependency(const Entry& entry, u32 index) {
    const u32 fileId = s_table.dependencies[entry.firstDependency + index];
    Entry* dependency = s_table.Find(fileId);
    if (!dependency)
        LogPrintf(LOG_ERROR, "FcDep (%#x, %#x:%#x)", fileId, entry.version.versionId, entry.version.fileId);
    return dependency;
}

// A depth-first search that adds the dependencies before the files that need them. It isn't recursive, because a chain
// of dependencies may be too long for the stack.
void FcDepSort(TArray<FcVersion>& files, bool withDependencies) {
    const std::lock_guard locked(s_table.lock);
    const u32 sort = ++s_table.sortCount;
    TArray<FcVersion> sorted;

    // The path from a requested file to the dependency that is being visited. Each entry's dependencies are visited
    // from the last to the first, so the remaining ones are the first `remainingCount`.
    struct PathStep { Entry* entry; u32 remainingCount; };
    std::vector<PathStep> path;
    const auto beginVisit = [&](Entry& entry) {
        if (entry.lastSort == sort)
            return;                                 // it was already visited, or depends on itself
        entry.lastSort = sort;
        path.push_back({&entry, withDependencies ? entry.dependencyCount : 0});
    };
    for (const FcVersion& requested : files) {
        if (Entry* entry = s_table.Find(requested.fileId))
            beginVisit(*entry);
        while (!path.empty()) {
            PathStep& step = path.back();
            if (step.remainingCount) {
                --step.remainingCount;
                if (Entry* dependency = FindDependency(*step.entry, step.remainingCount))
                    beginVisit(*dependency);
            } else {
                sorted.Add(step.entry->version);    // all of its dependencies come before it
                path.pop_back();
            }
        }
    }
    files = std::move(sorted);
}
