#include "Base/Archive/FcDep.h"
#include "Base/rtl/Array.h"
#include "Base/rtl/Log.h"

#include <cstring>
#include <mutex>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace {

struct Entry {
    FcVersion version;
    u32 dependencies;           // place of the first one among those of all entries
    u32 count;
    u32 reachedBy = 0;          // the last sort that got here
};

struct Table {
    std::mutex lock;
    std::vector<Entry> entries;
    std::vector<u32> dependencies;
    std::unordered_map<u32, u32> byFile;
    std::unordered_set<u32> versions;
    u32 sorts = 0;

    Entry* Find(u32 fileId) {
        const auto found = byFile.find(fileId);
        return found == byFile.end() ? nullptr : &entries[found->second];
    }
};
Table s_table;

}  // namespace

// Under these ids the client keeps what is its own: its port, its id, the preferences and the auth server's texts.
static bool IsOwnFile(u32 id) { return id <= 3 || id == 10; }

// A version counts up from the file's id, and the archive needs the highest bit for itself.
static bool CanBeFetched(const FcVersion& file) {
    constexpr u32 highest = 0x7FFFFFFF;
    return !IsOwnFile(file.fileId) && !IsOwnFile(file.versionId) && file.fileId <= file.versionId &&
           file.versionId <= highest;
}

// add(version, dependencies, count) gets every entry.
template <typename Add>
static FcDepError Parse(u32 size, const void* data, Add add) {
    if (!data || size < 4)
        return FcDepTooShort;
    std::vector<u32> words(size / 4);
    std::memcpy(words.data(), data, words.size() * 4);
    if (words[0] != 0)
        return FcDepBadFormat;
    for (size_t at = 1, end; at * 4 < size; at = end + 1) {
        if (words.size() - at < 2)
            return FcDepTooShort;
        const FcVersion version = {words[at], words[at + 1]};
        if (!version.versionId)
            return FcDepNoVersion;
        if (!version.fileId)
            return FcDepNoFile;
        at += 2;
        for (end = at; end < words.size() && words[end]; ++end) {}
        if (end == words.size())
            return FcDepUnterminated;
        if (CanBeFetched(version))
            add(version, &words[at], u32(end - at));
        else
            LogPrintf(LOG_ERROR, "FcDep: %#x:%#x can't be fetched", version.versionId, version.fileId);
    }
    return FcDepOk;
}

FcDepError FcDepParse(u32 size, const void* data) {
    const std::lock_guard locked(s_table.lock);
    return Parse(size, data, [](const FcVersion& version, const u32* dependencies, u32 count) {
        if (s_table.byFile.contains(version.fileId) || !s_table.versions.insert(version.versionId).second) {
            LogPrintf(LOG_ERROR, "FcDep: %#x:%#x is listed twice", version.versionId, version.fileId);
            return;
        }
        s_table.byFile[version.fileId] = u32(s_table.entries.size());
        s_table.entries.push_back({version, u32(s_table.dependencies.size()), count});
        s_table.dependencies.insert(s_table.dependencies.end(), dependencies, dependencies + count);
    });
}

FcDepError FcDepParsePairs(u32 size, const void* data, TArray<FcVersion>& out) {
    return Parse(size, data, [&](const FcVersion& version, const u32*, u32) { out.Add(version); });
}

void FcDepClear() {
    const std::lock_guard locked(s_table.lock);
    s_table.entries.clear();
    s_table.dependencies.clear();
    s_table.byFile.clear();
    s_table.versions.clear();
}

void FcDepListAll(TArray<FcVersion>& out, u32 first, u32 most) {
    const std::lock_guard locked(s_table.lock);
    for (size_t i = first; i < s_table.entries.size() && i - first < most; ++i)
        out.Add(s_table.entries[i].version);
}

void FcDepSort(TArray<FcVersion>& files, bool withDependencies) {
    const std::lock_guard locked(s_table.lock);
    const u32 sort = ++s_table.sorts;
    TArray<FcVersion> sorted;

    // The files on the way from a wanted one to its dependencies, each with the number of those that are left. One that
    // is reached again is done already, or depends on itself.
    struct Step { Entry* entry; u32 left; };
    std::vector<Step> path;
    auto enter = [&](Entry& entry) {
        if (entry.reachedBy == sort)
            return;
        entry.reachedBy = sort;
        path.push_back({&entry, withDependencies ? entry.count : 0});
    };
    for (const FcVersion& wanted : files) {
        if (Entry* entry = s_table.Find(wanted.fileId))
            enter(*entry);
        while (!path.empty()) {
            Step& step = path.back();
            const FcVersion version = step.entry->version;
            if (!step.left) {
                sorted.Add(version);
                path.pop_back();
                continue;
            }
            const u32 needed = s_table.dependencies[step.entry->dependencies + --step.left];
            if (Entry* entry = s_table.Find(needed))
                enter(*entry);
            else
                LogPrintf(LOG_ERROR, "FcDep (%#x, %#x:%#x)", needed, version.versionId, version.fileId);
        }
    }
    files = std::move(sorted);
}
