#pragma once
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"

#include <functional>

// Most requests are questions: they send one message and post one event. `send` sends the message. It is called with
// the request's serial number and record. The server's answers are written to the record, which is then posted with the
// event.
template <typename Record>
class GcQuestion : public GcRequest {
public:
    using Sender = std::function<void(u32 serial, const Record& record)>;
    GcQuestion(u32 type, GcEvent<Record> event, const Record& record, Sender send)
        : GcRequest(type), record(record), m_event(event), m_send(std::move(send)) {}

    Record record;

protected:
    void Send() override { m_send(serial, record); }
    void Complete() override {
        record.result = result;
        GcPost(m_event, record);
    }

private:
    const GcEvent<Record> m_event;
    const Sender m_send;
};

// Adds a question to the queue.
template <typename Record>
void GcQueueQuestion(u32 type, GcEvent<Record> event, const std::type_identity_t<Record>& record,
                     typename GcQuestion<Record>::Sender send) {
    new GcQuestion<Record>(type, event, record, std::move(send));
    GcPumpRequests();
}

// Wipes its data from memory when it is destroyed. The same applies to copies.
template <typename T>
struct GcSecret : T {
    GcSecret() : T{} {}
    GcSecret(const T& value) : T(value) {}
    GcSecret(const GcSecret&) = default;
    ~GcSecret() { explicit_bzero(static_cast<T*>(this), sizeof(T)); }
};
