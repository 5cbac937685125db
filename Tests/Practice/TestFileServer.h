#pragma once
#include "Practice/Server.h"
#include "Practice/ServerLink.h"

// A practice server that records the requested files.
class TestFileServer {
public:
    // A version of the dependency list that isn't in the practice archive.
    static constexpr u32 NEW_LIST = 0x01000002;

    explicit TestFileServer(ServerOptions options) : m_server(WithLog(std::move(options))) {}

    u16 Port() const { return m_server.Port(); }

    // Returns a line for each request since the last call: the versions, each with the one that a patch may be based
    // on.
    std::string Requests() {
        std::string requests;
        m_server.Do([&] { requests = std::exchange(m_requests, {}); });
        return requests;
    }
    bool IsConnected() {
        bool isConnected = false;
        m_server.Do([&] { m_server.ForEachLink([&](ServerLink& link) { isConnected |= !link.IsOver(); }); });
        return isConnected;
    }

private:
    ServerOptions WithLog(ServerOptions options) {
        options.log = [this](const std::string& line) {
            constexpr std::string_view start = "file <   3 request";
            if (line.starts_with(start))
                m_requests += line.substr(line.find_first_not_of(' ', start.size())) + "\n";
        };
        return options;
    }

    std::string m_requests;
    Server m_server;
};
