#include "Tests/Net/Conn/NetStage.h"

#include "Host/HostClock.h"
#include "Host/HostThread.h"
#include "Net/Conn/GcConn.h"
#include "Net/Conn/GcGame.h"

#include <map>

static std::multimap<u32, std::string> s_heard;

static void Hear(const EvtDispatchInfo&, const void* data) {
    const EvtPosted& event = *static_cast<const EvtPosted*>(data);
    s_heard.emplace(event.code, std::string(static_cast<const char*>(event.Data()), event.size));
}

static ServerOptions WithLog(ServerOptions options, std::mutex& lock, std::string& log) {
    options.log = [&lock, &log](const std::string& line) {
        const std::lock_guard guard(lock);
        log += line + "\n";
    };
    return options;
}

NetStage::NetStage(ServerOptions options)
    : server(WithLog(std::move(options), m_lock, m_log)), m_stage({.frames = false, .start = [this] {
          EvtSetHandler(EvtTypePosted, Hear, 0);
          EvtSetHandler(EvtTypeTick, [](const EvtDispatchInfo&, const void*) { GcFlushOutput(); }, 0);
          EvtSetHandler(EvtTypeShutdown, [](const EvtDispatchInfo&, const void*) { GcNetStop(); }, 0);
          GcNetStart(server.Port());
      }}) {}

NetStage::~NetStage() {
    m_stage.End();
    s_heard.clear();
}

bool NetStage::Until(const std::function<bool()>& test) {
    constexpr u32 frameMs = 10, mostFrames = 10'000;
    for (u32 i = 0; i < mostFrames; ++i) {
        if (test())
            return true;
        if (!m_stage.Run(frameMs))
            return false;
        HostSleep(1);
    }
    return false;
}

std::string NetStage::Await(GcEvent event) {
    std::string data;
    Until([&] {
        const auto found = s_heard.extract(event);
        if (found)
            data = found.mapped();
        return !found.empty();
    });
    return data;
}

std::string NetStage::Log() {
    const std::lock_guard guard(m_lock);
    return m_log;
}
