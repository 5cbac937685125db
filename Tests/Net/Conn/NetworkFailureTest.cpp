/*
 * Breaks the client's connections in many ways, from the look-up of a name to the middle of a
 * login, and checks that it reports the right result and finds a working server again. Some tests
 * let the practice server misbehave through its `answer` functions; others lead the client to a
 * FaultyServer or SilentHost, by port or by name. GcAuthIsReady returns 0 while the connection to
 * the auth server is ready, and tests wait for another value before they go on after a break.
 * Servers that a NetStage depends on are declared before it or closed only after the last check.
 */
#include "Base/Archive/FcPort.h"
#include "Host/HostThread.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestServer.h"
#include "Tests/Net/Bytes.h"
#include "Tests/Net/Conn/NetStage.h"

#include <filesystem>
#include <malloc.h>
#include <netinet/in.h>
#include <poll.h>
#include <thread>

namespace {

// Returns the result of a login.
u32 LogIn(NetStage& net) {
    net.LogIn();
    return net.WaitForResult(GcEventLogin).result;
}

// A server that handles every connection with the same function.
class FaultyServer {
public:
    // Handles one connection after another on its own thread. The peer goes out of scope after
    // each call, so a function that does nothing closes the connection immediately. m_thread is
    // the last member, so the server and the flag exist before the thread uses them.
    explicit FaultyServer(std::function<void(TestPeer& peer)> handleConnection)
        : m_thread([this, handleConnection] {
              for (;;) {
                  TestPeer peer = m_server.Accept();
                  if (m_isStopping)
                      return;
                  handleConnection(peer);
              }
          }) {}
    ~FaultyServer() {
        // Must be set before the connection below, or the thread would pass that connection to the
        // handler and then wait for another one.
        m_isStopping = true;
        // Connect once more to wake up the thread.
        const int client = socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in address = {AF_INET, m_server.Address().port, {m_server.Address().ip}, {}};
        connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        m_thread.join();
        close(client);
    }
    // The address holds the port in network byte order, while NetStage expects it in that of the
    // machine.
    u16 Port() const { return ntohs(m_server.Address().port); }

private:
    TestServer m_server;
    std::atomic<bool> m_isStopping = false;
    std::thread m_thread;
};

const std::string INVALID_DATA(9000, 'x');              // longer than any message
constexpr size_t HELLO_SIZE = 16 + 66;                  // the header and the client's part of the key exchange

}  // namespace

TEST(NetworkFailure, LooksUpServerAgainAfterFailedLookup) {
    NetStage net({.knowsServer = false});
    // The look-up itself fails, which has a result of its own. The client must not remember this
    // failure, as the name exists before the second login.
    EXPECT_EQ(LogIn(net), GcResultNoAddress);
    RegisterServerName();
    EXPECT_EQ(LogIn(net), 0u);
}

TEST(NetworkFailure, FindsServerAtNewAddress) {
    // This is the address that SilentHost uses, but nothing listens there in this test. So the
    // look-up succeeds and the connection fails.
    constexpr u32 unusedAddress = 0x0900007F;
    NetStage net({.knowsServer = false});
    HostTestHost("auth1.practice.test.", unusedAddress);
    EXPECT_EQ(LogIn(net), GcResultNoConnection);
    // Forgets all names, so that the old address is not offered next to the new one.
    HostTestHost(nullptr, 0);
    RegisterServerName();
    EXPECT_EQ(LogIn(net), 0u);
}

TEST(NetworkFailure, KeepsKnownAddressIfLookupFails) {
    NetStage net;
    ASSERT_EQ(LogIn(net), 0u);
    net.server.Do([&] { net.server.ForEachLink([](ServerLink& link) { link.Close(); }); });
    // Waits until the client has noticed the loss. Otherwise the next login could still try to use
    // the old connection.
    ASSERT_TRUE(net.WaitUntil([] { return GcAuthIsReady() > 0; }));
    HostTestHost(nullptr, 0);
    HostTestHost("elsewhere", 1);                       // makes look-ups of all other names fail
    // The client should now look up the name again, and that fails. The login can only succeed
    // with the address that it already knows.
    net.Do(GcAuthExpireAddresses);
    EXPECT_EQ(LogIn(net), 0u);
}

// The player's new network blocks the port, and the client has reached the file servers at another one.
TEST(NetworkFailure, LoginUsesPortOfFileServers) {
    NetStage net;
    ASSERT_EQ(LogIn(net), 0u);
    net.server.Do([&] { net.server.ForEachLink([](ServerLink& link) { link.Close(); }); });
    ASSERT_TRUE(net.WaitUntil([] { return GcAuthIsReady() > 0; }));
    const Server otherServer;
    // The other server has the same address but another port, and it does not write to the log of
    // this NetStage.
    FcStoreClientPort(otherServer.Port());
    net.ClearLog();
    EXPECT_EQ(LogIn(net), 0u);
    // The login has succeeded, yet the first server has seen nothing of it, so it went to the new
    // port.
    EXPECT_EQ(net.Log(), "");
}

// Accepts connections at another address of this machine, but never answers.
class SilentHost {
public:
    // Binds the port of the practice server at a different loopback address, so that a changed
    // name is enough to lead the client here. The system completes connections for a listening
    // socket even though accept is never called, so the client is connected but gets no data.
    explicit SilentHost(u16 port) : ip(htonl(INADDR_LOOPBACK + 8)), m_socket(socket(AF_INET, SOCK_STREAM, 0)) {
        const sockaddr_in address = {AF_INET, htons(port), {ip}, {}};
        bind(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        EXPECT_EQ(listen(m_socket, 99), 0);
    }
    ~SilentHost() { close(m_socket); }
    // Returns immediately, since the timeout is 0. A listening socket becomes readable when a
    // connection is waiting to be accepted.
    bool WasContacted() const {
        pollfd wait = {m_socket, POLLIN, 0};
        return poll(&wait, 1, 0) == 1;
    }

    const u32 ip;

private:
    const int m_socket;
};

// A hotel's network, for example, answers for every server until the guest has paid.
TEST(NetworkFailure, LooksUpServerAgainIfItNeverSentHello) {
    NetStage net({.knowsServer = false});
    const SilentHost hotel(net.server.Port());
    HostTestHost("auth1.practice.test.", hotel.ip);
    net.LogIn();
    ASSERT_TRUE(net.WaitUntil([&] { return hotel.WasContacted(); }));
    net.AdvanceTime(1000);
    // The connection itself has worked, so the client could take the address for a good one.
    // Because no hello came, it has to look up the name again for the next login.
    net.Do([] { GcCancelRequest(GcTypeLogin); });
    EXPECT_EQ(net.WaitForResult(GcEventLogin).result, GcResultCancelled);
    net.AdvanceTime(1000);
    HostTestHost(nullptr, 0);
    RegisterServerName();
    net.ClearLog();
    EXPECT_EQ(LogIn(net), 0u);
}

// The server's name now has another address. The client looks it up again only after the server has dropped a login,
// and does so immediately, not only at the next login. If the connection breaks at any other time, the client returns
// to the old address.
TEST(NetworkFailure, LooksUpServerAgainIfItDropsLogin) {
    constexpr u32 refused = 45;
    enum { BREAKS_BEFORE_LOGIN, BREAKS_AFTER_LOGIN, BREAKS_AFTER_REFUSAL, DROPS_LOGIN, CASE_COUNT };
    for (u32 failure = 0; failure < CASE_COUNT; ++failure) {
        bool hasFailed = false;
        NetStage net({.server = {.answer = [&](ServerLink& link, const u32* record) {
                          // In the first two cases the server answers normally and the connection
                          // is closed further below. In the other two, just the first login fails,
                          // with or without a result before the link closes.
                          if (record[0] != AuthLogin.MsgCode || failure <= BREAKS_AFTER_LOGIN || hasFailed)
                              return false;
                          hasFailed = true;
                          if (failure == BREAKS_AFTER_REFUSAL)
                              link.Send(AUTH_MSG_RESULT, record[1], refused);
                          link.Close();
                          return true;
                      }}});
        // The client has to reach the old address before the name moves, or its first connection
        // would already go to the new host.
        ASSERT_TRUE(net.WaitUntil([] { return GcAuthIsReady() == 0; }));
        const SilentHost newHost(net.server.Port());
        HostTestHost(nullptr, 0);
        HostTestHost("auth1.practice.test.", newHost.ip);
        // The result differs from case to case and does not matter here.
        if (failure != BREAKS_BEFORE_LOGIN)
            LogIn(net);
        // Closes what is left, so that each case continues without a connection.
        net.server.Do([&] { net.server.ForEachLink([](ServerLink& link) { link.Close(); }); });
        ASSERT_TRUE(net.WaitUntil([] { return GcAuthIsReady() != 0; }));
        // After a dropped login, the client has to contact the new host by itself. In the other
        // cases a login makes it connect again.
        if (failure != DROPS_LOGIN)
            net.LogIn();
        // Ends as soon as the client has chosen: it either contacts the new host, which stays
        // silent, or is ready again at the old address.
        EXPECT_TRUE(net.WaitUntil([&] { return newHost.WasContacted() || GcAuthIsReady() == 0; })) << failure;
        EXPECT_EQ(newHost.WasContacted(), failure == DROPS_LOGIN) << failure;
    }
}

// The client prefers the server that it has used before. That one hangs, but there is another one.
TEST(NetworkFailure, StopsPreferringServerThatHangs) {
    NetStage net({.knowsServer = false});
    const SilentHost hangingHost(net.server.Port());
    HostTestHost("auth1.practice.test.", hangingHost.ip);
    bool isReady = false;
    constexpr u32 maxLogins = 20;                       // each chooses one of the two servers at random
    // In the first round only the hanging host has the name, so it becomes the one used before.
    // Each round gives the connection up to 100 frames of 50 ms, which is five seconds, and then
    // cancels the login. If both hosts are equally likely, the 19 later rounds all miss the
    // working one once in 2^19, or 524,288, runs.
    for (u32 i = 0; i < maxLogins && !isReady; ++i) {
        net.LogIn();
        for (u32 frame = 0; frame < 100 && !isReady; ++frame) {
            net.AdvanceTime(50);
            isReady = GcAuthIsReady() == 0;
        }
        net.Do([] { GcCancelRequest(GcTypeLogin); });
        net.AdvanceTime(1000);
        // Adds the working server without removing the hanging one, so the name now has two
        // addresses.
        if (i == 0)
            RegisterServerName();
    }
    EXPECT_TRUE(hangingHost.WasContacted());
    EXPECT_TRUE(isReady);
}

TEST(NetworkFailure, FindsFileServersAtNewAddress) {
    std::atomic<bool> hasMoved = false;
    // Once hasMoved is set, the old file server closes a link instead of answering, so the client
    // cannot stay with it. The empty archive makes the client need the file servers.
    NetStage net({.server = {.answerFile = [&](ServerLink& link, const FcHeader*) {
        if (hasMoved)
            link.Close();
        return hasMoved.load();
    }}, .isFresh = true});
    const SilentHost newHost(net.server.Port());
    hasMoved = true;
    // Also closes the links that are open now, as the function above acts only when a request
    // arrives.
    net.server.Do([&] { net.server.ForEachLink([](ServerLink& link) { link.Close(); }); });
    HostTestHost(nullptr, 0);
    HostTestHost("File1.practice.test", newHost.ip);
    // The client waits half a minute before it looks them up again.
    for (u32 ms = 0; ms < 60'000 && !newHost.WasContacted(); ms += 100, HostSleep(100))
        StageMoveMachineClock(3'000);
    EXPECT_TRUE(newHost.WasContacted());
}

TEST(NetworkFailure, ReportsConnectionFailureIfHandshakeFails) {
    const std::string refusal = Bytes("0206 2A000000"), key = Bytes("0116") + std::string(20, 'k');
    // Functions that end with Receive keep the connection open after sending, so that the client
    // can react to the data and not just to the end of the connection.
    const struct { const char* name; std::function<void(TestPeer& peer)> handleConnection; } cases[] = {
        {"closes immediately", [](TestPeer&) {}},
        {"closes after the client's hello", [](TestPeer& peer) { peer.Receive(HELLO_SIZE); }},
        {"refuses", [&](TestPeer& peer) { peer.Receive(HELLO_SIZE), peer.Send(refusal), peer.Receive(1); }},
        {"uses another protocol", [](TestPeer& peer) { peer.Send("HTTP/1.1 400 Bad Request"), peer.Receive(99); }},
        {"has another key",
         [&](TestPeer& peer) { peer.Receive(HELLO_SIZE), peer.Send(key + INVALID_DATA), peer.Receive(99); }},
        {"closes after the key", [&](TestPeer& peer) { peer.Receive(HELLO_SIZE), peer.Send(key); }},
    };
    for (const auto& c : cases) {
        // The faulty server treats further attempts of the client in the same way, so a retry
        // cannot turn the failure into a success. It is declared before the NetStage, so the
        // client is gone before its thread has to end.
        FaultyServer server(c.handleConnection);
        NetStage net({.otherPort = server.Port()});
        EXPECT_EQ(LogIn(net), GcResultNoConnection) << c.name;
    }
}

TEST(NetworkFailure, LoginRecoversFromServerFailures) {
    // The server fails in one of these ways instead of answering the first login. The second login must succeed.
    using Answer = std::function<void(ServerLink& link, u32 serial)>;
    constexpr u32 lost = GcResultNoConnection;
    const struct { const char* name; Answer answer; u32 result; } cases[] = {
        {"closes", [](ServerLink& link, u32) { link.Close(); }, lost},
        {"resets the connection", [](ServerLink& link, u32) { link.Reset(); }, lost},
        {"sends invalid data",
         [](ServerLink& link, u32) { link.SendRaw(INVALID_DATA.data(), u32(INVALID_DATA.size())); }, lost},
        {"stops in the middle of a message", [](ServerLink& link, u32) { link.SendRaw("x", 1), link.Close(); }, lost},
        {"refuses", [](ServerLink& link, u32 serial) { link.Send(AUTH_MSG_RESULT, serial, 45); }, 45},
        {"first sends answers to other requests", [](ServerLink& link, u32 serial) {
            link.Send(AUTH_MSG_RESULT, serial + 1, 45);
            link.Send(AUTH_MSG_DISTRICT_COUNTS, serial, 0);
            link.Send(AUTH_MSG_GAME_SERVER, serial, 1, 2, &link.game, 3);
            link.Send(AUTH_MSG_PREFERENCES, serial + 1, 0, nullptr);
            link.Send(AUTH_MSG_RESULT, serial, 0);
            link.Send(AUTH_MSG_RESULT, serial, 45);
            const char bytes[17] = "late late late l";
            link.Send(AUTH_MSG_ACCOUNT, serial, 0, 0, bytes, bytes, bytes, bytes, 0, 0, nullptr, 0, 0);
        }, 0},
    };
    for (const auto& c : cases) {
        bool hasAnswered = false;
        NetStage net({.server = {.answer = [&](ServerLink& link, const u32* record) {
            // Only the first login gets the faulty answer. The second goes to the practice server,
            // which shows whether the client has recovered.
            if (record[0] != AuthLogin.MsgCode || hasAnswered)
                return false;
            hasAnswered = true;
            c.answer(link, record[1]);
            return true;
        }}});
        EXPECT_EQ(LogIn(net), c.result) << c.name;
        EXPECT_EQ(LogIn(net), 0u) << c.name;
    }
}

TEST(NetworkFailure, LoginCanBeCancelledWhileServerIsSilent) {
    // The player cancels the login while the portal is still busy, and later.
    for (u32 frames : {0, 10}) {
        // The client's hello has 82 bytes, so the server goes on waiting for the rest of the 1,000
        // and sends nothing.
        FaultyServer server([](TestPeer& peer) { peer.Receive(1000); });
        NetStage net({.otherPort = server.Port()});
        net.LogIn();
        for (u32 i = 0; i < frames; ++i)
            net.AdvanceTime(6000);
        net.Do([] { GcCancelRequest(GcTypeLogin); });
        EXPECT_EQ(net.WaitForResult(GcEventLogin).result, GcResultCancelled);
    }
}

TEST(NetworkFailure, ToleratesSlowResponsesAndSendsHeartbeats) {
    ServerLink* loginLink = nullptr;
    u32 serial;
    NetStage net({.server = {.answer = [&](ServerLink& link, const u32* record) {
        if (record[0] != AuthLogin.MsgCode)
            return false;
        // Keeps the link and the serial for a late answer, and returns true so that the practice
        // server does not answer by itself.
        loginLink = &link;
        serial = record[1];
        return true;
    }}});
    net.LogIn();
    const std::string loginLine = "auth <  56 log in";
    // Before the login reaches the server, loginLink is null and serial has no value.
    ASSERT_TRUE(net.WaitUntil([&] { return net.Log().find(loginLine) != std::string::npos; }));
    // Thirty seconds without an answer must not make the login fail.
    for (u32 second = 0; second < 30; ++second)
        net.AdvanceTime(1000);
    net.server.Do([&] { loginLink->Send(AUTH_MSG_RESULT, serial, 0); });
    EXPECT_EQ(net.WaitForResult(GcEventLogin).result, 0u);
    for (u32 second = 0; second < 120; ++second)
        net.AdvanceTime(1000);
    const auto countHeartbeats = [&] {
        const std::string log = net.Log();
        size_t count = 0;
        // Goes on one character after each match, so that the same heartbeat is not found twice.
        for (size_t at = 0; (at = log.find("heartbeat", at)) != std::string::npos; ++at)
            ++count;
        return count;
    };
    // The log is not cleared, so the number covers the time before and after the result.
    // Heartbeats may reach the log later than the client's frames, so this waits for the second
    // one.
    EXPECT_TRUE(net.WaitUntil([&] { return countHeartbeats() == 2; }));
}

TEST(NetworkFailure, AcceptsMessagesInSmallPieces) {
    // With a piece size of 1, a message can arrive byte by byte, and the client has to collect it
    // before it handles it. The odd sizes cut messages at changing places.
    for (u32 pieceSize : {1, 2, 3, 7, 100}) {
        NetStage net({.server = {.piece = pieceSize}});
        EXPECT_EQ(LogIn(net), 0u) << pieceSize;
    }
}

// The directory iterator has an open file as well. It is included in each count, so it cancels out
// when two counts are compared.
static std::ptrdiff_t CountOpenFiles() {
    const std::filesystem::directory_iterator files("/proc/self/fd");
    return std::distance(begin(files), end(files));
}

TEST(NetworkFailure, ManyConnectionsLeakNothing) {
    // The server answers every request, but then closes the connection or sends invalid data.
    u32 count = 0;
    NetStage net({.server = {.answer = [&](ServerLink& link, const u32* record) {
        if (record[0] != AuthValidation.MsgCode)
            return false;
        // The result goes out before the link breaks, so each request succeeds, and it is the
        // clean-up after it that is tested.
        link.Send(AUTH_MSG_RESULT, record[1], 0);
        // The count starts at 1, so odd connections are closed by the server, and even ones get
        // invalid data and have to be closed by the client.
        if (++count % 2)
            link.Close();
        else
            link.SendRaw(INVALID_DATA.data(), u32(INVALID_DATA.size()));
        return true;
    }}});
    size_t usedMemory;                                  // the smallest value after any of the connections
    auto connectRepeatedly = [&](u32 times) {
        usedMemory = SIZE_MAX;
        for (u32 i = 0; i < times; ++i) {
            net.Do([] { GcValidationRequest(); });
            ASSERT_EQ(net.WaitForResult(GcEventValidation).result, 0u);
            ASSERT_TRUE(net.WaitUntil([] { return GcAuthIsReady() > 0; }));
            // The log and the stored events would grow with each connection and look like a leak,
            // so they are cleared before the memory is measured.
            net.ClearLog();
            usedMemory = std::min(usedMemory, mallinfo2().uordblks);
        }
    };
    constexpr u32 rounds = 11, connections = 900, maxBytesPerConnection = 20;
    // The first connections fill caches and buffers that stay allocated, so 100 of them run before
    // anything is compared. A fatal failure inside the lambda only leaves the lambda, so this
    // macro is needed to end the test.
    ASSERT_NO_FATAL_FAILURE(connectRepeatedly(100));
    const std::ptrdiff_t openFiles = CountOpenFiles();
    std::ptrdiff_t growths[rounds];
    for (std::ptrdiff_t& growth : growths) {
        const size_t previousMemory = usedMemory;
        ASSERT_NO_FATAL_FAILURE(connectRepeatedly(connections));
        // The memory can also shrink. The unsigned difference then wraps around, and the
        // conversion makes it negative again: from 1,000 to 900 bytes gives -100.
        growth = std::ptrdiff_t(usedMemory - previousMemory);
    }
    EXPECT_LE(CountOpenFiles(), openFiles + 1);         // the last connection may still be closing
    // A leak increases the memory in every round, but a growing buffer only in some. So check the median.
    std::ranges::sort(growths);
    // Of the 11 sorted values, index 5 is the median, and the limit is 900 * 20 = 18,000 bytes.
    // Five rounds may exceed it because a buffer has grown, but a leak of 20 bytes per connection
    // exceeds it in all of them.
    EXPECT_LT(growths[rounds / 2], connections * maxBytesPerConnection);
}
