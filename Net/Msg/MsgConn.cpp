#include "Net/Msg/MsgConn.h"

#include "Base/Platform/ExeSocket.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/List.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Time.h"
#include "Net/Msg/MsgCipher.h"
#include "Net/Msg/MsgPerf.h"

#include <cstring>
#include <deque>
#include <limits>

namespace {

constexpr u32 MAX_PACKET_SIZE = 1460;
constexpr u32 MAX_MESSAGE_SIZE = 8192;

// Limits how often a connection is flushed. After `maxFlushes` flushes within `windowMs`, the next ones only have to be
// `windowMs / maxFlushes` apart. They don't wait until `windowMs` have passed since the oldest flush. Otherwise, the
// commands of a player who keeps changing direction in a fight could be delayed for seconds.
class Throttle {
public:
    void Set(u32 windowMs, u32 maxFlushes) {
        m_windowMs = windowMs;
        m_maxFlushes = maxFlushes;
    }
    void RecordFlush(u32 nowMs) {
        if (!m_windowMs)
            return;
        RemoveExpired(nowMs);
        m_flushTimes.push_back(nowMs);
    }
    bool MustWait(u32 nowMs) {
        RemoveExpired(nowMs);
        return m_windowMs && m_flushTimes.size() >= m_maxFlushes &&
            nowMs - m_flushTimes.back() < m_windowMs / m_maxFlushes;
    }

private:
    void RemoveExpired(u32 nowMs) {
        while (!m_flushTimes.empty() && nowMs - m_flushTimes.front() >= m_windowMs)
            m_flushTimes.pop_front();
    }

    u32 m_windowMs = 0;                         // 0: there is no limit
    u32 m_maxFlushes = 0;
    std::deque<u32> m_flushTimes;
};

}  // namespace

struct MsgConn {
    MsgConn(W9xSocketRecord* socket, MsgProtocol* protocol, u32 maxRecordSize, MsgConnReadyCallback onReady)
        : socket(socket), protocol(protocol), onReady(onReady), decoder(protocol, maxRecordSize) {
        // The buffer never grows, because that would leave a copy of its secrets in memory.
        output.reserve(MAX_PACKET_SIZE + MAX_MESSAGE_SIZE);
    }
    ~MsgConn() {
        MsgProtocolRelease(protocol);
        explicit_bzero(output.data(), output.capacity());
        explicit_bzero(key, sizeof key);
        explicit_bzero(&receiveCipher, sizeof receiveCipher);
        explicit_bzero(&sendCipher, sizeof sendCipher);
    }

    bool CollectKeyRecord(const u8*& data, u32& size, u32 count);
    bool ReadKeyRecord(const u8*& data, u32& size, void* user);
    bool StartEncryption(void* user);
    void AppendMessage(const MsgFormat& format, auto&& encodeFields);
    void FlushOutput(u32 size);

    W9xSocketRecord* const socket;
    MsgProtocol* const protocol;
    const MsgConnReadyCallback onReady;
    bool isEncrypted = false;
    bool hasFailed = false;
    bool setsClientFlag = true;                 // in the next code
    u8 key[MsgKeySize] = {};                    // the client's part of the key, until the server has answered
    std::vector<u8> keyRecord;                  // what has been received of the server's answer
    Rc4 receiveCipher, sendCipher;
    MsgDecoder decoder;
    std::vector<u8> output;
    Throttle throttle;
    TLink batchLink;                            // linked while the batch has to send output
    MsgSendBatch* batch = nullptr;
};

struct MsgSendBatch {
    TList<MsgConn, &MsgConn::batchLink> connections;
    u32 lastFlushMs;
    u32 intervalMs;
};

MsgConn* MsgConnCreate(W9xSocketRecord* socket, u32 protocolId, MsgConnReadyCallback onReady,
                       const u8 (&secret)[MsgKeySize]) {
    const MsgExchange* exchange = MsgGetKeyExchangeParams();
    if (!exchange) {
        LogPrintf(LOG_ERROR, "Can't connect: the setting ExchangeBlock contains no valid key exchange");
        return nullptr;
    }
    u32 maxRecordSize;
    MsgProtocol* protocol = MsgProtocolAcquire(protocolId, 0, &maxRecordSize);
    if (!protocol)
        return nullptr;
    auto* connection = new MsgConn(socket, protocol, maxRecordSize, onReady);

    BigNum shared, publicValue;
    MsgDhCompute(*exchange, secret, shared, publicValue);
    u32 size;
    const u8* bytes = shared.GetBytes(&size);
    std::copy_n(bytes, std::min(size, MsgKeySize), connection->key);
    bytes = publicValue.GetBytes(&size);
    ASSERT(size <= sizeof(MsgExchange::prime));
    u8 record[2 + sizeof(MsgExchange::prime)] = {u8(MsgKeyRecord::Client), u8(2 + size)};
    std::copy_n(bytes, size, record + 2);
    if (socket)
        ExeSocketSend(socket, record, 2 + size);
    return connection;
}

void MsgConnDestroy(MsgConn* connection) { delete connection; }

// Moves bytes from `data` to the key record until the record has `count` bytes. Returns false if more data is needed.
bool MsgConn::CollectKeyRecord(const u8*& data, u32& size, u32 count) {
    while (size && keyRecord.size() < count) {
        keyRecord.push_back(*data++);
        --size;
    }
    return keyRecord.size() >= count;
}

// Reads the server's answer to the key exchange, which can arrive in pieces, and moves `data` past it. Returns false if
// the server refuses the connection or the answer is invalid, and true if more pieces have to arrive or the connection
// is ready.
bool MsgConn::ReadKeyRecord(const u8*& data, u32& size, void* user) {
    constexpr u32 headerSize = 2, minRefusalSize = 6;
    if (!CollectKeyRecord(data, size, headerSize))
        return true;
    const MsgKeyRecord type = MsgKeyRecord(keyRecord[0]);
    const u32 recordSize = keyRecord[1];
    const bool isKey = type == MsgKeyRecord::Server && recordSize == headerSize + MsgKeySize;
    const bool isRefusal = type == MsgKeyRecord::Refusal && recordSize >= minRefusalSize;
    if (!isKey && !isRefusal)
        return false;
    if (!CollectKeyRecord(data, size, recordSize))
        return true;
    if (isKey)
        return StartEncryption(user);
    u32 reason;
    std::memcpy(&reason, &keyRecord[headerSize], 4);
    onReady(user, reason);
    return false;
}

bool MsgConn::StartEncryption(void* user) {
    for (u32 i = 0; i < MsgKeySize; ++i)
        key[i] ^= keyRecord[2 + i];
    MsgCipherInit(receiveCipher, key);
    sendCipher = receiveCipher;                 // both directions begin with the same key stream
    isEncrypted = true;
    explicit_bzero(key, sizeof key);
    return onReady(user, 0);
}

bool MsgConnReceive(MsgConn* connection, const void* data, u32 size, void* user) {
    ASSERT(connection);
    if (PropIsInteractive())
        MsgPerfAdd(MsgPerfReceived, size + MsgPerfOverhead);
    if (connection->hasFailed)
        return false;
    auto bytes = static_cast<const u8*>(data);
    if (!connection->isEncrypted && !connection->ReadKeyRecord(bytes, size, user)) {
        connection->hasFailed = true;
        return false;
    }
    u8 decrypted[MsgDecoderBlockSize];
    while (size && !connection->hasFailed) {
        const u32 blockSize = std::min<u32>(size, sizeof decrypted);
        connection->receiveCipher.Apply(decrypted, bytes, blockSize);
        connection->hasFailed = !connection->decoder.Decode({decrypted, blockSize}, user);
        explicit_bzero(decrypted, blockSize);
        bytes += blockSize;
        size -= blockSize;
    }
    return !connection->hasFailed;
}

void MsgConn::AppendMessage(const MsgFormat& format, auto&& encodeFields) {
    // A caller can omit the client's flag for a single message, with MsgOmitClientFlag. The next one has it again.
    const u32 flag = setsClientFlag ? MsgFromClient : 0;
    setsClientFlag = true;
    const u16 code = u16(format.words[0] | flag);
    output.push_back(u8(code));
    output.push_back(u8(code >> 8));
    encodeFields(output);
    while (output.size() >= MAX_PACKET_SIZE)
        FlushOutput(MAX_PACKET_SIZE);
    if (batch)
        batch->connections.AddTail(this);
}

void MsgConn::FlushOutput(u32 size) {
    throttle.RecordFlush(TimeGetMs());
    ASSERT(isEncrypted);
    sendCipher.Apply(output.data(), output.data(), size);
    if (socket)
        ExeSocketSend(socket, output.data(), size);
    output.erase(output.begin(), output.begin() + size);
    // `erase` has moved the remaining bytes to the front. Wipe what is still behind them.
    explicit_bzero(output.data() + output.size(), size);
    if (PropIsInteractive())
        MsgPerfAdd(MsgPerfSent, size + MsgPerfOverhead);
}

// Callers can add MsgOmitClientFlag to a message's size or count, so that its code is sent without the client's flag.
// Returns the size or count without MsgOmitClientFlag.
static u32 TakeOmitFlag(MsgConn& connection, u32 sizeAndFlag) {
    if (sizeAndFlag & MsgOmitClientFlag)
        connection.setsClientFlag = false;
    return sizeAndFlag & ~MsgOmitClientFlag;
}

void MsgConnSend(MsgConn* connection, u32 sizeAndFlag, const void* record) {
    ASSERT(connection && record);
    const u32 size = TakeOmitFlag(*connection, sizeAndFlag);
    ASSERT(size >= 4);
    if (!connection->isEncrypted)
        return;
    auto words = static_cast<const u32*>(record);
    const MsgFormat& format = MsgProtocolGetSendEntry(*connection->protocol, words[0]).format;
    connection->AppendMessage(format, [&](std::vector<u8>& output) { MsgEncodeRecord(format, words, size, output); });
}

void MsgConnSendArgs(MsgConn* connection, const MsgArg* args, u32 countAndFlag) {
    ASSERT(connection && args);
    const u32 count = TakeOmitFlag(*connection, countAndFlag);
    ASSERT(count >= 1);
    if (!connection->isEncrypted)
        return;
    const MsgFormat& format = MsgProtocolGetSendEntry(*connection->protocol, u32(args[0])).format;
    connection->AppendMessage(format, [&](std::vector<u8>& output) { MsgEncodeArgs(format, {args, count}, output); });
}

void MsgConnFlush(MsgConn* connection) {
    if (!connection->output.empty())
        connection->FlushOutput(u32(connection->output.size()));
}

void MsgConnSetNagle(MsgConn* connection, bool isEnabled) {
    if (connection->socket)
        ExeSocketSetNagle(connection->socket, isEnabled);
}

void MsgConnSetThrottle(MsgConn* connection, u32 windowMs, u32 maxFlushes) {
    ASSERT(windowMs);
    connection->throttle.Set(windowMs, maxFlushes);
}

void MsgConnSetBatch(MsgConn* connection, MsgSendBatch* batch) { connection->batch = batch; }

MsgSendBatch* MsgSendBatchCreate(u32 intervalMs) {
    return new MsgSendBatch{{}, TimeGetMs() - intervalMs - 1, intervalMs};      // the first flush is due immediately
}

void MsgSendBatchDestroy(MsgSendBatch* batch) { delete batch; }

f32 MsgSendBatchGetDelay(const MsgSendBatch* batch) {
    if (batch->connections.IsEmpty())
        return std::numeric_limits<f32>::infinity();
    return f32(s32(batch->lastFlushMs + batch->intervalMs - TimeGetMs())) * 0.001f;
}

void MsgSendBatchFlush(MsgSendBatch* batch) {
    ASSERT(batch);
    if (batch->connections.IsEmpty())
        return;
    batch->lastFlushMs = TimeGetMs();
    for (MsgConn& connection : batch->connections) {
        if (!connection.output.empty()) {
            if (connection.throttle.MustWait(batch->lastFlushMs))
                continue;                       // stays queued for a later frame
            connection.FlushOutput(u32(connection.output.size()));
        }
        connection.batchLink.Unlink();
    }
}
