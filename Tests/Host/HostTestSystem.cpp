/*
 * Swaps the globals that the host code reads for test values. Look-ups go to a table shared by all
 * threads, so its mutex is held both when entries change and when they are read.
 */
#include "Tests/Host/HostTestSystem.h"
#include "Host/HostInternal.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <vector>

namespace {

struct LookupTable {
    std::mutex mutex;
    std::map<std::string, std::vector<u32>> ips;      // of each host name
};

LookupTable& GetLookupTable() {
    static LookupTable& table = *new LookupTable;     // never deleted: a look-up may outlive the test that started it
    return table;
}

u32 ResolveFromTable(const char* host, u32* ips, u32 capacity) {
    LookupTable& table = GetLookupTable();
    std::lock_guard guard(table.mutex);
    const auto found = table.ips.find(host);
    if (found == table.ips.end())
        return 0;
    // Never writes more than the caller's array holds; further addresses are dropped.
    const u32 count = std::min(capacity, u32(found->second.size()));
    std::copy_n(found->second.begin(), count, ips);
    return count;
}

} // namespace

void HostTestHost(const char* name, u32 ip) {
    // Initialized on the first call, before the assignment below, so it keeps the real resolver
    // for the call with null.
    static const HostResolver systemResolver = HostLookupResolver;
    LookupTable& table = GetLookupTable();
    std::lock_guard guard(table.mutex);
    if (name)
        table.ips[name].push_back(ip);
    else
        table.ips.clear();
    HostLookupResolver = name ? ResolveFromTable : systemResolver;
}

void HostTestTools(const char* folderOrNull) {
    // Saved before the first replacement, so null can restore it.
    static const char* const systemFolders = HostToolFolders;
    HostToolFolders = folderOrNull ? folderOrNull : systemFolders;
}

void HostTestTasks(const HostTask* tasks) {
    HostTaskAdd(tasks);
}

void HostTestMachineHive(const char* pathOrNull) {
    HostMachineHive = pathOrNull;
}
