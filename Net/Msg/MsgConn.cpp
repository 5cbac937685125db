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

constexpr u32 OUTPUT_SIZE = 1460;               // what one packet holds
constexpr u32 LARGEST_MESSAGE = 8192;

// Holds a connection back when it has been flushed too often: until its share of the window has passed, not until the
// oldest flush has left it. Who steps to and fro in a fight would else hear nothing of his next order for seconds.
class Throttle {
public:
    void Set(u32 windowMs, u32 flushes) {
        m_windowMs = windowMs;
        m_flushes = flushes;
    }
    void Record(u32 now) {
        if (!m_windowMs)
            return;
        Expire(now);
        m_times.push_back(now);
    }
    bool IsFull(u32 now) {
        Expire(now);
        return m_windowMs && m_times.size() >= m_flushes && now - m_times.back() < m_windowMs / m_flushes;
    }

private:
    void Expire(u32 now) {
        while (!m_times.empty() && now - m_times.front() >= m_windowMs)
            m_times.pop_front();
    }

    u32 m_windowMs = 0;                         // 0: never full
    u32 m_flushes = 0;
    std::deque<u32> m_times;
};

}  // namespace

struct MsgConn {
    MsgConn(W9xSocketRecord* socket, MsgProtocol* protocol, u32 largestRecord, MsgConnReady ready)
        : socket(socket), protocol(protocol), ready(ready), decoder(protocol, largestRecord) {
        output.reserve(OUTPUT_SIZE + LARGEST_MESSAGE);      // never moved: it may hold secrets
    }
    ~MsgConn() {
        MsgProtocolRelease(protocol);
        explicit_bzero(output.data(), output.capacity());
        explicit_bzero(key, sizeof key);
        explicit_bzero(&receiveCipher, sizeof receiveCipher);
        explicit_bzero(&sendCipher, sizeof sendCipher);
    }

    bool TakeKeyRecord(const u8*& data, u32& size, void* user);
    bool OnKeyReply(void* user);
    void Append(const MsgFormat& format, auto&& encode);
    void FlushOutput(u32 size);

    W9xSocketRecord* const socket;
    MsgProtocol* const protocol;
    const MsgConnReady ready;
    bool isEnciphered = false;
    bool isBroken = false;
    bool marksCode = true;
    u8 key[MsgKeySize] = {};                    // the shared number's part of it, until the server has answered
    std::vector<u8> keyRecord;                  // the server's answer as far as it has come
    Rc4 receiveCipher, sendCipher;
    MsgDecoder decoder;
    std::vector<u8> output;
    Throttle throttle;
    TLink queued;                               // in the batch, while there is output
    MsgSendBatch* batch = nullptr;
};

struct MsgSendBatch {
    TList<MsgConn, &MsgConn::queued> connections;
    u32 lastMs;
    u32 intervalMs;
};

MsgConn* MsgConnCreate(W9xSocketRecord* socket, u32 protocolId, MsgConnReady ready, const u8 (&secret)[MsgKeySize]) {
    const MsgExchange* exchange = MsgGetKeyExchangeParams();
    if (!exchange) {
        LogPrintf(LOG_ERROR, "The setting ExchangeBlock holds no valid key exchange: nothing is sent unencrypted");
        return nullptr;
    }
    u32 largestRecord;
    MsgProtocol* protocol = MsgProtocolAcquire(protocolId, 0, &largestRecord);
    if (!protocol)
        return nullptr;
    auto* connection = new MsgConn(socket, protocol, largestRecord, ready);

    BigNum shared, own;
    MsgDhCompute(*exchange, secret, shared, own);
    u32 size;
    const u8* bytes = shared.GetBytes(&size);
    std::copy_n(bytes, std::min(size, MsgKeySize), connection->key);
    bytes = own.GetBytes(&size);
    ASSERT(size <= sizeof(MsgExchange::prime));
    u8 record[2 + sizeof(MsgExchange::prime)] = {u8(MsgKeyRecord::Client), u8(2 + size)};
    std::copy_n(bytes, size, record + 2);
    if (socket)
        ExeSocketSend(socket, record, 2 + size);
    return connection;
}

void MsgConnDestroy(MsgConn* connection) { delete connection; }

// False when the server refuses or breaks the rules. Takes as much as belongs to the record.
bool MsgConn::TakeKeyRecord(const u8*& data, u32& size, void* user) {
    constexpr u32 headerSize = 2, leastRefusal = 6;
    u32 missing = headerSize;
    while (size && missing) {
        keyRecord.push_back(*data++);
        --size;
        const u32 length = keyRecord.size() < headerSize ? headerSize : keyRecord[1];
        missing = length - u32(keyRecord.size());
        if (keyRecord.size() != headerSize)
            continue;
        const MsgKeyRecord type = MsgKeyRecord(keyRecord[0]);
        if (type == MsgKeyRecord::Server ? length != headerSize + MsgKeySize
                                         : type != MsgKeyRecord::Refusal || length < leastRefusal)
            return false;
    }
    if (missing)
        return true;
    if (MsgKeyRecord(keyRecord[0]) == MsgKeyRecord::Server)
        return OnKeyReply(user);
    u32 reason;
    std::memcpy(&reason, &keyRecord[headerSize], 4);
    ready(user, reason);
    return false;
}

bool MsgConn::OnKeyReply(void* user) {
    for (u32 i = 0; i < MsgKeySize; ++i)
        key[i] ^= keyRecord[2 + i];
    MsgCipherInit(receiveCipher, key);
    sendCipher = receiveCipher;                 // both directions start at the same place of the same stream
    isEnciphered = true;
    explicit_bzero(key, sizeof key);
    return ready(user, 0);
}

bool MsgConnReceive(MsgConn* connection, const void* data, u32 size, void* user) {
    ASSERT(connection);
    if (PropIsInteractive())
        MsgPerfAdd(MsgPerfReceived, size + MsgPerfOverhead);
    if (connection->isBroken)
        return false;
    auto bytes = static_cast<const u8*>(data);
    if (!connection->isEnciphered && !connection->TakeKeyRecord(bytes, size, user))
        return !(connection->isBroken = true);
    u8 plain[MsgDecoderBlock];
    for (u32 part; size && !connection->isBroken; bytes += part, size -= part) {
        part = std::min<u32>(size, sizeof plain);
        connection->receiveCipher.Apply(plain, bytes, part);
        connection->isBroken = !connection->decoder.Decode({plain, part}, user);
        explicit_bzero(plain, part);
    }
    return !connection->isBroken;
}

void MsgConn::Append(const MsgFormat& format, auto&& encode) {
    const u16 code = u16(format.words[0] | (marksCode ? MsgFromClient : 0));
    marksCode = true;
    output.push_back(u8(code));
    output.push_back(u8(code >> 8));
    encode(output);
    while (output.size() >= OUTPUT_SIZE)
        FlushOutput(OUTPUT_SIZE);
    if (batch)
        batch->connections.AddTail(this);
}

void MsgConn::FlushOutput(u32 size) {
    throttle.Record(TimeGetMs());
    ASSERT(isEnciphered);
    sendCipher.Apply(output.data(), output.data(), size);
    if (socket)
        ExeSocketSend(socket, output.data(), size);
    output.erase(output.begin(), output.begin() + size);
    explicit_bzero(output.data() + output.size(), size);        // what has moved to the front
    if (PropIsInteractive())
        MsgPerfAdd(MsgPerfSent, size + MsgPerfOverhead);
}

void MsgConnSend(MsgConn* connection, u32 size, const void* record) {
    ASSERT(connection && record);
    if (size & MsgBareCode)
        connection->marksCode = false;
    size &= ~MsgBareCode;
    ASSERT(size >= 4);
    if (!connection->isEnciphered)
        return;
    auto words = static_cast<const u32*>(record);
    const MsgFormat& format = MsgProtocolGetSendEntry(*connection->protocol, words[0]).format;
    connection->Append(format, [&](std::vector<u8>& out) { MsgEncodeRecord(format, words, size, out); });
}

void MsgConnSendArgs(MsgConn* connection, const MsgArg* words, u32 count) {
    ASSERT(connection && words);
    if (count & MsgBareCode)
        connection->marksCode = false;
    count &= ~MsgBareCode;
    ASSERT(count >= 1);
    if (!connection->isEnciphered)
        return;
    const MsgFormat& format = MsgProtocolGetSendEntry(*connection->protocol, u32(words[0])).format;
    connection->Append(format, [&](std::vector<u8>& out) { MsgEncodeArgs(format, {words, count}, out); });
}

void MsgConnFlush(MsgConn* connection) {
    if (!connection->output.empty())
        connection->FlushOutput(u32(connection->output.size()));
}

void MsgConnSetNagle(MsgConn* connection, bool on) {
    if (connection->socket)
        ExeSocketSetNagle(connection->socket, on);
}

void MsgConnSetThrottle(MsgConn* connection, u32 windowMs, u32 flushes) {
    ASSERT(windowMs);
    connection->throttle.Set(windowMs, flushes);
}

void MsgConnSetBatch(MsgConn* connection, MsgSendBatch* batch) { connection->batch = batch; }

MsgSendBatch* MsgSendBatchCreate(u32 intervalMs) {
    return new MsgSendBatch{{}, TimeGetMs() - intervalMs - 1, intervalMs};      // the first flush is due at once
}

void MsgSendBatchDestroy(MsgSendBatch* batch) { delete batch; }

f32 MsgSendBatchGetDelay(const MsgSendBatch* batch) {
    if (batch->connections.IsEmpty())
        return std::numeric_limits<f32>::infinity();
    return f32(s32(batch->lastMs + batch->intervalMs - TimeGetMs())) * 0.001f;
}

void MsgSendBatchFlush(MsgSendBatch* batch) {
    ASSERT(batch);
    if (batch->connections.IsEmpty())
        return;
    batch->lastMs = TimeGetMs();
    for (MsgConn& connection : batch->connections) {
        if (!connection.output.empty()) {
            if (connection.throttle.IsFull(batch->lastMs))
                continue;                       // stays queued for a later frame
            connection.FlushOutput(u32(connection.output.size()));
        }
        connection.queued.Unlink();
    }
}
