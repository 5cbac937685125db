#include "Tests/Host/HostTestSystem.h"
#include "Host/HostInternal.h"

#include <map>
#include <mutex>

namespace {

struct Hosts {
    std::mutex lock;
    std::map<std::string, std::vector<u32>> known;
};

Hosts& AllHosts() {
    static Hosts& hosts = *new Hosts;                 // a look-up may outlive the test that asked for it
    return hosts;
}

u32 ResolveFromTable(const char* host, u32* ips, u32 room) {
    std::lock_guard guard(AllHosts().lock);
    const auto found = AllHosts().known.find(host);
    if (found == AllHosts().known.end())
        return 0;
    const u32 count = std::min(room, u32(found->second.size()));
    std::copy_n(found->second.begin(), count, ips);
    return count;
}

} // namespace

void HostTestHost(const char* name, u32 ip) {
    static const HostResolver real = HostLookupResolver;
    std::lock_guard guard(AllHosts().lock);
    if (name)
        AllHosts().known[name].push_back(ip);
    else
        AllHosts().known.clear();
    HostLookupResolver = name ? ResolveFromTable : real;
}

void HostTestTools(const char* folder) {
    static const char* const real = HostToolFolders;
    HostToolFolders = folder ? folder : real;
}

void HostTestTasks(const HostTask* tasks) {
    HostTaskAdd(tasks);
}

void HostTestMachineHive(const char* path) {
    HostMachineHive = path;
}
