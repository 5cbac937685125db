#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeSocket.h"
#include "Base/Platform/ExeThread.h"

#include <unordered_map>

// A connection. Its table entry keeps it while events are expected, its owner from Connected until the destroy call,
// and the socket thread while it handles one of its events; the last of them frees it.
struct W9xSocketRecord {
    ~W9xSocketRecord() { HostSocketClose(socket); }

    void ShutDown() {
        shutDown = true;
        HostSocketShutdown(socket);
    }

    HostSocket* socket = nullptr;       // null when the system gave none
    ExeSocketNotifyProc notify = nullptr;
    void* parameter = nullptr;
    u32 id = 0;
    u32 firstByte = 0;
    void* user = nullptr;
    std::shared_ptr<W9xSocketRecord> owned;
    std::atomic<bool> shutDown = false; // by this side: what the peer still sends is not delivered

    enum class State { Connecting, Connected, Closed };
    std::mutex lock;                    // of the rest
    State state = State::Connecting;
    std::vector<u8> unsent;             // from unsentStart on; what the system didn't take yet
    size_t unsentStart = 0;

    u8  received[ExeSocketReceiveCapacity]; // the socket thread's own
    u32 receivedCount = 0;
};

namespace {

using Record = W9xSocketRecord;
using Holder = std::shared_ptr<Record>;

enum Post : u32 { CHECK_CONNECT = 0x100, STOP = 0x101 };

class SocketThread {
public:
    // Null once the program's exit has ended it.
    HostNetQueue* Start() {
        const std::lock_guard guard(m_lock);
        if (!m_queue && !m_ended) {
            m_queue = HostNetQueueCreate();
            ASSERT(m_queue);
            m_thread = ExeThreadCreate(Run, m_queue, u"W9xSock");
        }
        return m_queue;
    }

    void Stop() {
        HostNetQueue* queue;
        {
            const std::lock_guard guard(m_lock);
            m_ended = true;
            queue = std::exchange(m_queue, nullptr);
        }
        if (!queue)
            return;
        HostNetQueuePost(queue, STOP, 0, 0);
        HostWait(&m_thread, 1, HostForever);
        HostWaitableClose(m_thread);
        HostNetQueueDestroy(queue);
    }

    void Add(const Holder& record, u32& id) {
        const std::lock_guard guard(m_lock);
        do {
            ++m_lastId;
        } while (m_lastId == 0 || m_records.count(m_lastId));
        id = record->id = m_lastId;
        m_records[m_lastId] = record;
    }

    void Remove(u32 id) {
        const std::lock_guard guard(m_lock);
        m_records.erase(id);
    }

    void GiveUp(ExeSocketNotifyProc notify, u32 id) {
        const std::lock_guard guard(m_lock);
        for (const auto& [key, record] : m_records) {
            if (m_queue && (id ? key == id : record->notify == notify))
                HostNetQueuePost(m_queue, CHECK_CONNECT, key, 0);
        }
    }

private:
    Holder Find(u32 id) {
        const std::lock_guard guard(m_lock);
        const auto found = m_records.find(id);
        return found == m_records.end() ? nullptr : found->second;
    }

    static u32 Run(ExeThreadRecord& thread);

    void HandleAll(HostNetQueue* queue) {
        for (HostNetMessage message;;) {
            HostNetQueueWait(queue, message);
            if (message.kind == STOP)
                return;
            // An event of a socket that has gone finds no record.
            const Holder record = Find(message.tag);
            if (!record)
                continue;
            switch (message.kind) {
            case CHECK_CONNECT:
            case HostNetConnect: CheckConnect(*record); break;
            case HostNetRead:    Read(*record); break;
            case HostNetWrite:   Write(*record); break;
            case HostNetClose:   Closed(*record); break;
            }
        }
    }

    void CheckConnect(Record& record) {
        if (record.state != Record::State::Connecting)
            return;
        ExeSocketEvent event;
        event.parameter = record.parameter;
        event.firstByte = record.firstByte;
        if (!record.socket || !HostSocketGetPeer(record.socket, event.peer)) {
            Remove(record.id);
            record.state = Record::State::Closed;
            record.notify(nullptr, ExeSocketCode::Failed, event, record.user);
            return;
        }
        record.owned = Find(record.id);
        const bool wanted = record.notify(&record, ExeSocketCode::Connected, event, record.user);
        {
            const std::lock_guard guard(record.lock);
            record.state = Record::State::Connected;
        }
        if (wanted)
            return Write(record);                     // what was queued until now
        record.ShutDown();
        Closed(record);
    }

    void Read(Record& record) {
        while (record.state == Record::State::Connected) {
            const u32 room = ExeSocketReceiveCapacity - record.receivedCount;
            const s32 count = room && !record.shutDown
                                  ? HostSocketReceive(record.socket, record.received + record.receivedCount, room)
                                  : s32(HostNetFailed);
            if (count == HostNetWouldBlock)
                return;
            if (count <= 0) {
                record.ShutDown();
                return Closed(record);
            }
            record.receivedCount += u32(count);
            ExeSocketEvent event;
            event.data = record.received;
            event.size = record.receivedCount;
            const bool wanted = record.notify(&record, ExeSocketCode::Data, event, record.user);
            ASSERT(event.consumed <= record.receivedCount);
            record.receivedCount -= event.consumed;
            std::memmove(record.received, record.received + event.consumed, record.receivedCount);
            if (!wanted)
                return record.ShutDown();
        }
    }

    void Write(Record& record) {
        std::unique_lock guard(record.lock);
        if (record.state != Record::State::Connected || record.unsent.empty())
            return;
        const s32 sent = HostSocketSend(record.socket, record.unsent.data() + record.unsentStart,
                                        u32(record.unsent.size() - record.unsentStart));
        if (sent == HostNetFailed) {
            guard.unlock();
            record.ShutDown();
            return Closed(record);
        }
        record.unsentStart += sent > 0 ? size_t(sent) : 0;
        if (record.unsentStart == record.unsent.size()) {
            explicit_bzero(record.unsent.data(), record.unsent.size());    // what is said before a cipher may be secret
            record.unsent = {};
            record.unsentStart = 0;
        }
    }

    void Closed(Record& record) {
        if (record.state == Record::State::Connecting)
            return CheckConnect(record);
        {
            const std::lock_guard guard(record.lock);
            if (std::exchange(record.state, Record::State::Closed) == Record::State::Closed)
                return;
        }
        Remove(record.id);
        ExeSocketEvent event;
        record.notify(&record, ExeSocketCode::Closed, event, record.user);
    }

    std::mutex m_lock;
    HostNetQueue* m_queue = nullptr;
    bool m_ended = false;
    HostWaitable* m_thread = nullptr;
    std::unordered_map<u32, Holder> m_records;
    u32 m_lastId = 0;
};

SocketThread& Sockets() {
    static SocketThread& sockets = *new SocketThread;           // owners may still hold sockets while the program ends
    return sockets;
}

u32 SocketThread::Run(ExeThreadRecord& thread) {
    Sockets().HandleAll(static_cast<HostNetQueue*>(thread.parameter));
    return 0;
}

} // namespace

void ExeSocketConnect(u32& id, const HostAddress& peer, ExeSocketNotifyProc notify, void* parameter, const void* data,
                      u32 size, const ExeSocketOptions& options) {
    ASSERT(notify && (data || !size));
    ExeIoStart();
    id = 0;
    HostNetQueue* queue = Sockets().Start();
    if (!queue)
        return;
    const Holder record = std::make_shared<W9xSocketRecord>();
    record->socket = HostSocketCreate(options.sendBuffer, options.receiveBuffer, false);
    record->notify = notify;
    record->parameter = parameter;
    record->unsent.assign(static_cast<const u8*>(data), static_cast<const u8*>(data) + size);
    record->firstByte = size ? record->unsent[0] : 0;
    Sockets().Add(record, id);
    if (record->socket) {
        HostSocketWatch(record->socket, queue, id);
        HostSocketConnect(record->socket, peer);
    } else {
        HostNetQueuePost(queue, CHECK_CONNECT, id, 0);
    }
}

void ExeSocketClose(ExeSocketNotifyProc notify, u32 id) {
    Sockets().GiveUp(notify, id);
}

bool ExeSocketSend(W9xSocketRecord* socket, const void* data, u32 size) {
    ASSERT(socket && (data || !size));
    const std::lock_guard guard(socket->lock);
    if (socket->state == W9xSocketRecord::State::Closed)
        return false;
    s32 sent = 0;
    if (socket->state == W9xSocketRecord::State::Connected && socket->unsent.empty())
        sent = std::max(HostSocketSend(socket->socket, data, size), 0);
    const u8* bytes = static_cast<const u8*>(data);
    socket->unsent.insert(socket->unsent.end(), bytes + sent, bytes + size);
    return true;
}

void ExeSocketShutdown(W9xSocketRecord* socket) {
    ASSERT(socket);
    socket->ShutDown();
}

void ExeSocketSetNagle(W9xSocketRecord* socket, bool on) {
    ASSERT(socket);
    HostSocketSetNoDelay(socket->socket, !on);
}

void ExeSocketDestroy(W9xSocketRecord* socket) {
    ASSERT(socket);
    const Holder last = std::move(socket->owned);
    const std::lock_guard guard(last->lock);
    ASSERT(last->state == W9xSocketRecord::State::Closed);
}

void ExeSocketStop() {
    Sockets().Stop();
}
