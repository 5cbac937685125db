#include "Net/Msg/MsgProtocol.h"

#include "Base/rtl/Str.h"

#include <mutex>

class MsgProtocol final : public CRefObject {
public:
    MsgProtocol(u32 id, u32 side) : id(id), side(side) {}

    const u32 id;
    const u32 side;
    u32 maxRecordSize = 0;              // of received messages
    std::vector<MsgSendEntry> send;
    std::vector<MsgRecvEntry> receive;
};

namespace {

constexpr u32 MAX_RECORD_SIZE = 8192;
constexpr u32 MAX_CLIENT_FIELD = 512, MAX_SERVER_FIELD = 4096;      // bytes
// In protocols whose id has this bit, the client can send fields as large as the server's. Neither MsgProtocolGame nor
// MsgProtocolAuth has it.
constexpr u32 PROTOCOL_LARGE_FIELDS = 0x80;

// The lock protects the list and the reference counts. The messages of a protocol that is in use never change.
struct Registry {
    std::mutex lock;
    std::vector<MsgProtocol*> protocols;

    ~Registry() {
        for (MsgProtocol* protocol : protocols)
            protocol->Release();
    }
    auto Find(u32 id, u32 side) {
        return std::ranges::find_if(
            protocols, [=](MsgProtocol* protocol) { return protocol->id == id && protocol->side == side; });
    }
};

Registry& GetRegistry() {
    static Registry registry;
    return registry;
}

// Adds entries to the table, whose index is the message code. Returns the size of their largest record.
template <typename Entry>
u32 AddEntries(std::vector<Entry>& table, std::span<const Entry> entries, u32 maxFieldSize) {
    u32 largestSize = 0;
    for (const Entry& entry : entries) {
        const u32 size = MsgFormatRecordSize(entry.format, maxFieldSize);
        ASSERT(size <= MAX_RECORD_SIZE);
        largestSize = std::max(largestSize, size);
        const u32 code = entry.format.words[0];
        if (code >= table.size())
            table.resize(code + 1);
        if (table[code].format.count)
            FATAL(StrFormat("Two messages have the code %u", code).c_str());
        table[code] = entry;
    }
    return largestSize;
}

}  // namespace

// The caller must hold the registry's lock.
static MsgProtocol* FindOrAddProtocol(Registry& registry, u32 protocolId, u32 side) {
    const auto found = registry.Find(protocolId, side);
    if (found != registry.protocols.end())
        return *found;
    auto* protocol = new MsgProtocol(protocolId, side);
    protocol->AddRef();
    registry.protocols.push_back(protocol);
    return protocol;
}

void MsgProtocolRegister(u32 protocolId, u32 side, const MsgTables& tables) {
    Registry& registry = GetRegistry();
    const std::lock_guard guard(registry.lock);
    MsgProtocol* protocol = FindOrAddProtocol(registry, protocolId, side);
    ASSERT(protocol->RefCount() == 1);          // no connection uses it yet

    // Usually, only servers may send large fields.
    const bool isServer = side != 0;
    const bool mayClientSendLargeFields = protocolId & PROTOCOL_LARGE_FIELDS;
    const u32 maxClientField = mayClientSendLargeFields ? MAX_SERVER_FIELD : MAX_CLIENT_FIELD;
    const u32 maxSendField = isServer ? MAX_SERVER_FIELD : maxClientField;
    const u32 maxReceiveField = isServer ? maxClientField : MAX_SERVER_FIELD;

    AddEntries(protocol->send, tables.send, maxSendField);
    for (const MsgRecvEntry& entry : tables.receive)
        ASSERT(entry.handler);
    const u32 largestSize = AddEntries(protocol->receive, tables.receive, maxReceiveField);
    protocol->maxRecordSize = std::max(protocol->maxRecordSize, largestSize);
}

void MsgProtocolUnregister(u32 protocolId, u32 side) {
    Registry& registry = GetRegistry();
    const std::lock_guard guard(registry.lock);
    const auto found = registry.Find(protocolId, side);
    if (found == registry.protocols.end())
        return;
    (*found)->Release();
    registry.protocols.erase(found);
}

MsgProtocol* MsgProtocolAcquire(u32 protocolId, u32 side, u32* maxRecordSize) {
    Registry& registry = GetRegistry();
    const std::lock_guard guard(registry.lock);
    const auto found = registry.Find(protocolId, side);
    if (found == registry.protocols.end()) {
        *maxRecordSize = 0;
        return nullptr;
    }
    (*found)->AddRef();
    *maxRecordSize = (*found)->maxRecordSize;
    return *found;
}

void MsgProtocolRelease(MsgProtocol* protocol) {
    const std::lock_guard guard(GetRegistry().lock);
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
