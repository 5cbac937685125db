#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeSocket.h"
#include "Base/Platform/ExeThread.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

// A connection. The record is shared by the table of all records (while events are expected), by the owner (from
// Connected until ExeSocketDestroy) and by the socket thread (while it handles an event). The last one to release the
// record deletes it.
struct W9xSocketRecord {
    ~W9xSocketRecord() { HostSocketClose(socket); }

    void ShutDown() {
        isShutDown = true;
        HostSocketShutdown(socket);
    }

    HostSocket* socket = nullptr;       // null if the system couldn't create one
    ExeSocketNotifyProc notify = nullptr;
    void* parameter = nullptr;
    u32 id = 0;
    u32 firstByte = 0;
    void* user = nullptr;
    std::shared_ptr<W9xSocketRecord> ownerReference;
    std::atomic<bool> isShutDown = false;       // by this side; the peer's remaining data are discarded

    enum class State { Connecting, Connected, Closed };
    std::mutex lock;                    // guards the state and the unsent data
    State state = State::Connecting;
    std::vector<u8> unsent;             // the system hasn't accepted the bytes from unsentStart on yet
    size_t unsentStart = 0;

    u8  received[ExeSocketReceiveCapacity];     // only used by the socket thread
    u32 receivedCount = 0;
};

namespace {

using Record = W9xSocketRecord;
using RecordPtr = std::shared_ptr<Record>;

// Messages that the socket thread receives besides the events of the sockets.
enum ThreadMessage : u32 { CHECK_CONNECT = 0x100, STOP = 0x101 };

class SocketThread {
public:
    // Returns null if the thread has been stopped because the program is exiting.
    HostNetQueue* Start() {
        const std::lock_guard guard(m_lock);
        if (!m_queue && !m_isStopped) {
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
            m_isStopped = true;
            queue = std::exchange(m_queue, nullptr);
        }
        if (!queue)
            return;
        HostNetQueuePost(queue, STOP, 0, 0);
        HostWait(&m_thread, 1, HostForever);
        HostWaitableClose(m_thread);
        HostNetQueueDestroy(queue);
    }

    void Add(const RecordPtr& record, u32& id) {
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

    // Cancels the connection attempt with this id or, if `id` is 0, all attempts with this callback. The socket thread
    // then reports them as failed, unless they have already succeeded.
    void CancelConnects(ExeSocketNotifyProc notify, u32 id) {
        const std::lock_guard guard(m_lock);
        for (const auto& [key, record] : m_records) {
            if (m_queue && (id ? key == id : record->notify == notify))
                HostNetQueuePost(m_queue, CHECK_CONNECT, key, 0);
        }
    }

private:
    RecordPtr Find(u32 id) {
        const std::lock_guard guard(m_lock);
        const auto found = m_records.find(id);
        return found == m_records.end() ? nullptr : found->second;
    }

    static u32 Run(ExeThreadRecord& thread);

    void HandleMessages(HostNetQueue* queue) {
        HostNetMessage message;
        for (;;) {
            HostNetQueueWait(queue, message);
            if (message.kind == STOP)
                return;
            // The socket may have been closed since the event was queued.
            const RecordPtr record = Find(message.tag);
            if (!record)
                continue;
            switch (message.kind) {
            case CHECK_CONNECT:
            case HostNetConnect: CheckConnect(*record); break;
            case HostNetRead:    Receive(*record); break;
            case HostNetWrite:   SendQueued(*record); break;
            case HostNetClose:   OnClosed(*record); break;
            }
        }
    }

    // Tells the owner that a connection attempt has failed or was cancelled.
    void ReportFailure(Record& record, ExeSocketEvent& event) {
        Remove(record.id);
        record.state = Record::State::Closed;
        record.notify(nullptr, ExeSocketCode::Failed, event, record.user);
    }

    // Called when a connection attempt has ended or is cancelled. Tells the owner whether it has succeeded.
    void CheckConnect(Record& record) {
        if (record.state != Record::State::Connecting)
            return;
        ExeSocketEvent event;
        event.parameter = record.parameter;
        event.firstByte = record.firstByte;
        const bool isConnected = record.socket && HostSocketGetPeer(record.socket, event.peer);
        if (!isConnected)
            return ReportFailure(record, event);
        record.ownerReference = Find(record.id);      // until the owner calls ExeSocketDestroy
        // Change the state only after the callback. Data that the owner sends in the callback is then added to the
        // unsent data from ExeSocketConnect, instead of overtaking it.
        const bool keepOpen = record.notify(&record, ExeSocketCode::Connected, event, record.user);
        {
            const std::lock_guard guard(record.lock);
            record.state = Record::State::Connected;
        }
        if (keepOpen)
            SendQueued(record);                       // the owner may have queued data before
        else
            Close(record);
    }

    void Close(Record& record) {
        record.ShutDown();
        OnClosed(record);
    }

    // Reads everything that has arrived. The owner says after each part how much of it was consumed; the rest is passed
    // again with the next part.
    void Receive(Record& record) {
        while (record.state == Record::State::Connected) {
            if (record.isShutDown)                      // by this side, so discard the remaining data
                return Close(record);
            // If the buffer is full, the owner is waiting for the end of a message that is too long, so treat that as
            // an error.
            const u32 freeSize = ExeSocketReceiveCapacity - record.receivedCount;
            if (!freeSize)
                return Close(record);
            const s32 count = HostSocketReceive(record.socket, record.received + record.receivedCount, freeSize);
            if (count == HostNetWouldBlock)
                return;
            const bool hasEnded = count <= 0;           // the peer has closed the connection, or it failed
            if (hasEnded)
                return Close(record);
            record.receivedCount += u32(count);
            ExeSocketEvent event;
            event.data = record.received;
            event.size = record.receivedCount;
            const bool keepOpen = record.notify(&record, ExeSocketCode::Data, event, record.user);
            ASSERT(event.consumed <= record.receivedCount);
            record.receivedCount -= event.consumed;
            std::memmove(record.received, record.received + event.consumed, record.receivedCount);
            if (!keepOpen)
                return record.ShutDown();               // causes another event, which calls Close
        }
    }

    // Sends data that the system didn't accept earlier.
    void SendQueued(Record& record) {
        std::unique_lock guard(record.lock);
        if (record.state != Record::State::Connected || record.unsent.empty())
            return;
        const s32 sent = HostSocketSend(record.socket, record.unsent.data() + record.unsentStart,
                                        u32(record.unsent.size() - record.unsentStart));
        if (sent == HostNetFailed) {
            guard.unlock();
            return Close(record);
        }
        if (sent == HostNetWouldBlock)
            return;
        record.unsentStart += size_t(sent);
        if (record.unsentStart == record.unsent.size()) {
            explicit_bzero(record.unsent.data(), record.unsent.size());    // data sent before encryption may be secret
            record.unsent = {};
            record.unsentStart = 0;
        }
    }

    // Called when a connection has ended. Reports the end only once.
    void OnClosed(Record& record) {
        if (record.state == Record::State::Connecting)
            return CheckConnect(record);                // tells the owner that the attempt has failed
        {
            const std::lock_guard guard(record.lock);
            if (record.state == Record::State::Closed)
                return;
            record.state = Record::State::Closed;
        }
        Remove(record.id);
        ExeSocketEvent event;
        record.notify(&record, ExeSocketCode::Closed, event, record.user);
    }

    std::mutex m_lock;
    HostNetQueue* m_queue = nullptr;
    bool m_isStopped = false;
    HostWaitable* m_thread = nullptr;
    std::unordered_map<u32, RecordPtr> m_records;
    u32 m_lastId = 0;
};

SocketThread& Sockets() {
    static SocketThread& sockets = *new SocketThread;           // owners may still use sockets while the program exits
    return sockets;
}

u32 SocketThread::Run(ExeThreadRecord& thread) {
    Sockets().HandleMessages(static_cast<HostNetQueue*>(thread.parameter));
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
    const RecordPtr record = std::make_shared<W9xSocketRecord>();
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
    Sockets().CancelConnects(notify, id);
}

bool ExeSocketSend(W9xSocketRecord* socket, const void* data, u32 size) {
    ASSERT(socket && (data || !size));
    const std::lock_guard guard(socket->lock);
    if (socket->state == W9xSocketRecord::State::Closed)
        return false;
    s32 sent = 0;                                       // stays 0 after an error: the socket thread reports that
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
    const RecordPtr record = std::move(socket->ownerReference);
    const std::lock_guard guard(record->lock);
    ASSERT(record->state == W9xSocketRecord::State::Closed);
}

void ExeSocketStop() {
    Sockets().Stop();
}
