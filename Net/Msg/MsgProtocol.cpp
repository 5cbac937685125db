#include "Net/Msg/MsgProtocol.h"

#include "Base/rtl/Str.h"

#include <mutex>

class MsgProtocol final : public CRefObject {
public:
    MsgProtocol(u32 id, u32 side) : id(id), side(side) {}

    const u32 id;
    const u32 side;
    u32 largestRecord = 0;              // of the received ones
    std::vector<MsgSendEntry> send;
    std::vector<MsgRecvEntry> receive;
};

namespace {

constexpr u32 MAX_RECORD = 8192;
constexpr u32 SMALL_AREA = 512, LARGE_AREA = 4096;

// The lock guards the list and the reference counts. The tables of a protocol that is in use never change.
struct Registry {
    std::mutex lock;
    std::vector<MsgProtocol*> protocols;

    ~Registry() {
        for (MsgProtocol* protocol : protocols)
            protocol->Release();
    }
    auto Find(u32 id, u32 side) {
        return std::ranges::find_if(protocols, [=](MsgProtocol* p) { return p->id == id && p->side == side; });
    }
};

Registry& TheRegistry() {
    static Registry registry;
    return registry;
}

// Returns the largest record of the entries.
template <typename Entry>
u32 Add(std::vector<Entry>& table, std::span<const Entry> entries, u32 areaLimit) {
    u32 largest = 0;
    for (const Entry& entry : entries) {
        const u32 size = MsgFormatRecordSize(entry.format, areaLimit);
        ASSERT(size <= MAX_RECORD);
        largest = std::max(largest, size);
        const u32 code = entry.format.words[0];
        if (code >= table.size())
            table.resize(code + 1);
        if (table[code].format.count)
            FATAL(StrFormat("Two messages have the code %u", code).c_str());
        table[code] = entry;
    }
    return largest;
}

}  // namespace

void MsgProtocolRegister(u32 protocolId, u32 side, const MsgTables& tables) {
    Registry& registry = TheRegistry();
    const std::lock_guard guard(registry.lock);
    const auto found = registry.Find(protocolId, side);
    MsgProtocol* protocol = found != registry.protocols.end() ? *found : nullptr;
    if (!protocol) {
        protocol = new MsgProtocol(protocolId, side);
        protocol->AddRef();
        registry.protocols.push_back(protocol);
    }
    ASSERT(protocol->RefCount() == 1);          // nobody uses it yet

    const bool large = protocolId & 0x80;
    Add(protocol->send, tables.send, large || side ? LARGE_AREA : SMALL_AREA);
    for (const MsgRecvEntry& entry : tables.receive)
        ASSERT(entry.handler);
    const u32 largest = Add(protocol->receive, tables.receive, large || !side ? LARGE_AREA : SMALL_AREA);
    protocol->largestRecord = std::max(protocol->largestRecord, largest);
}

void MsgProtocolUnregister(u32 protocolId, u32 side) {
    Registry& registry = TheRegistry();
    const std::lock_guard guard(registry.lock);
    const auto found = registry.Find(protocolId, side);
    if (found == registry.protocols.end())
        return;
    (*found)->Release();
    registry.protocols.erase(found);
}

MsgProtocol* MsgProtocolAcquire(u32 protocolId, u32 side, u32* largestRecord) {
    Registry& registry = TheRegistry();
    const std::lock_guard guard(registry.lock);
    const auto found = registry.Find(protocolId, side);
    if (found == registry.protocols.end()) {
        *largestRecord = 0;
        return nullptr;
    }
    (*found)->AddRef();
    *largestRecord = (*found)->largestRecord;
    return *found;
}

void MsgProtocolRelease(MsgProtocol* protocol) {
    const std::lock_guard guard(TheRegistry().lock);
    protocol->Release();
}

const MsgSendEntry& MsgProtocolGetSendEntry(const MsgProtocol& protocol, u32 code) {
    ASSERT(code < protocol.send.size() && protocol.send[code].format.count);
    return protocol.send[code];
}

const MsgRecvEntry* MsgProtocolGetRecvEntry(const MsgProtocol& protocol, u32 code) {
    if (code >= protocol.receive.size() || !protocol.receive[code].format.count)
        return nullptr;
    return &protocol.receive[code];
}
