#pragma once
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"

#include <functional>

// Most requests are one message and one event. The message is sent by a function that gets the request's serial number
// and its record; the record goes out with the event, after the server's answers have been written into it.
template <typename Record>
class GcQuestion : public GcRequest {
public:
    using Sender = std::function<void(u32 serial, const Record& record)>;
    GcQuestion(u32 type, GcEvent event, const Record& record, Sender send)
        : GcRequest(type), record(record), m_event(event), m_send(std::move(send)) {}

    Record record;

protected:
    void Send() override { m_send(serial, record); }
    void Complete() override {
        record.result = result;
        GcPost(m_event, record);
    }

private:
    const GcEvent m_event;
    const Sender m_send;
};

struct GcPlainResult { u32 result; };

template <typename Record>
void GcAsk(u32 type, GcEvent event, const Record& record, typename GcQuestion<Record>::Sender send) {
    new GcQuestion<Record>(type, event, record, std::move(send));
    GcPumpRequests();
}

// Leaves nothing behind in memory, however often it is copied.
template <typename T>
struct GcSecret : T {
    GcSecret() : T{} {}
    GcSecret(const T& value) : T(value) {}
    GcSecret(const GcSecret&) = default;
    ~GcSecret() { explicit_bzero(static_cast<T*>(this), sizeof(T)); }
};
