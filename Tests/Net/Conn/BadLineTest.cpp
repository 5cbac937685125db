/*
 * Runs the client against servers that hang, refuse, move, drop connections or send garbage, and
 * checks both the reported result and whether the client recovers. Most tests create a NetStage,
 * start a login and wait for its event. A callback given to the stage's server sees each record
 * and returns true if it has dealt with it itself. WrongServer plays a scripted peer on its own
 * thread, while OtherAddress only listens, so that a client can connect but never gets an answer.
 * HostTestHost decides where a name leads, and AdvanceTime lets timeouts pass without real
 * waiting.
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

// Returns 0 for success, and otherwise a GcResult code or the number with which the server
// refused.
u32 Login(NetStage& net) {
    net.LogIn();
    return net.WaitForResult<GcLoginResult>(GcEventLogin).result;
}

// Takes every connection and does the same to each.
class WrongServer {
public:
    // The thread keeps its own copy of the behaviour, because the parameter is gone when the
    // constructor returns.
    explicit WrongServer(std::function<void(TestPeer& peer)> behaviour)
        : m_thread([this, behaviour] {
              for (;;) {
                  // The peer lives for one pass of the loop, so its connection ends when the
                  // behaviour returns. An empty behaviour therefore closes at once.
                  TestPeer peer = m_server.Accept();
                  if (m_isOver)
                      return;
                  behaviour(peer);
              }
          }) {}
    ~WrongServer() {
        // Accept blocks, so the flag alone wouldn't end the thread. It is set first, and the
        // connection below then wakes the thread, which sees the flag and returns without running
        // the behaviour.
        m_isOver = true;
        const int last = socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in address = {AF_INET, m_server.Address().port, {m_server.Address().ip}, {}};
        connect(last, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        m_thread.join();
        close(last);
    }
    // The address holds the port in network byte order, which the destructor uses as it is.
    // Callers get it in host order.
    u16 Port() const { return ntohs(m_server.Address().port); }

private:
    TestServer m_server;
    std::atomic<bool> m_isOver = false;
    // Declared last, so that the server and the flag exist before the thread starts to use them.
    std::thread m_thread;
};

const std::string NONSENSE(9000, 'x');                  // longer than any message
constexpr size_t HELLO = 16 + 66;                       // what the client says first

}  // namespace

TEST(BadLine, ANameThatDoesNotResolveIsAskedForAgain) {
    NetStage net({.knowsServer = false});
    EXPECT_EQ(Login(net), GcResultNoAddress);
    // The failed look-up must not be remembered: the same client has to succeed as soon as the
    // name is known.
    RegisterServerName();
    EXPECT_EQ(Login(net), 0u);
}

TEST(BadLine, AServerThatHasMovedIsFound) {
    // A loopback address in network byte order, at which this test starts no server.
    constexpr u32 nobodyThere = 0x0900007F;
    NetStage net({.knowsServer = false});
    HostTestHost("auth1.practice.test.", nobodyThere);
    EXPECT_EQ(Login(net), GcResultNoConnection);
    HostTestHost(nullptr, 0);
    RegisterServerName();
    EXPECT_EQ(Login(net), 0u);
}

// The player goes to a network that blocks the port, and the file servers are found at another one.
TEST(BadLine, ALoginGoesWhereTheFileServersAre) {
    NetStage net;
    ASSERT_EQ(Login(net), 0u);
    net.server.Do([&] { net.server.ForEachLink([](ServerLink& link) { link.Close(); }); });
    // GcAuthIsReady returns 0 while the connection can be used. A positive value shows that the
    // client has noticed the loss, so that the next login has to connect again.
    ASSERT_TRUE(net.WaitUntil([] { return GcAuthIsReady() > 0; }));
    const Server elsewhere;
    FcStoreClientPort(elsewhere.Port());
    net.ClearLog();
    EXPECT_EQ(Login(net), 0u);
    // The log was cleared before the login, so an empty one shows that the login didn't go through
    // the stage's own server.
    EXPECT_EQ(net.Log(), "");
}

// Takes connections at another address of this machine.
class OtherAddress {
public:
    // The loopback network has many addresses, so the port of the stage's server can be used again
    // here. The client then gets to this socket by a change of address alone.
    explicit OtherAddress(u16 port) : ip(htonl(INADDR_LOOPBACK + 8)), m_socket(socket(AF_INET, SOCK_STREAM, 0)) {
        const sockaddr_in address = {AF_INET, htons(port), {ip}, {}};
        bind(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        // The system completes connections to a listening socket by itself, up to the backlog.
        // Nothing here accepts them, so the client is connected but hears nothing.
        EXPECT_EQ(listen(m_socket, 99), 0);
    }
    ~OtherAddress() { close(m_socket); }
    bool WasCalled() const {
        // A listening socket becomes readable when a connection is queued. The timeout of 0 makes
        // this a mere look, and as nothing takes connections from the queue, the result stays true
        // after the first one.
        pollfd wait = {m_socket, POLLIN, 0};
        return poll(&wait, 1, 0) == 1;
    }

    const u32 ip;

private:
    const int m_socket;
};

// A hotel's network answers for every server, until one has paid.
TEST(BadLine, AServerThatNeverSaidHelloIsLookedUpAgain) {
    NetStage net({.knowsServer = false});
    const OtherAddress hotel(net.server.Port());
    HostTestHost("auth1.practice.test.", hotel.ip);
    net.LogIn();
    ASSERT_TRUE(net.WaitUntil([&] { return hotel.WasCalled(); }));
    net.AdvanceTime(1000);
    net.Do([] { GcCancelRequest(GcTypeLogin); });
    EXPECT_EQ(net.WaitForResult<GcLoginResult>(GcEventLogin).result, GcResultCancelled);
    net.AdvanceTime(1000);
    HostTestHost(nullptr, 0);
    // From here on the name leads to the stage's server, but the client gets there only if it
    // gives up the address that never said hello.
    RegisterServerName();
    net.ClearLog();
    EXPECT_EQ(Login(net), 0u);
}

// Its name leads elsewhere by now. Whose login was dropped gets there, and the next one needn't wait for the look-up.
// The others come back without any.
TEST(BadLine, AServerThatDropsALoginIsLookedUpAgain) {
    constexpr u32 refused = 45;
    // The connection breaks without any login, after a successful one, after one refused with 45,
    // or in place of an answer. Only the last case, IS_DROPPED, must lead to a new look-up.
    enum { BREAKS_BEFORE, BREAKS_AFTER, BREAKS_AFTER_A_REFUSAL, IS_DROPPED, COUNT };
    for (u32 login = 0; login < COUNT; ++login) {
        // Declared before the stage because the server's callback refers to it. Only the first
        // login is treated specially; later ones get the server's normal answer.
        bool isFirst = true;
        NetStage net({.server = {.answer = [&](ServerLink& link, const u32* record) {
                          if (record[0] != AuthLogin.MsgCode || login <= BREAKS_AFTER || !std::exchange(isFirst, false))
                              return false;
                          if (login == BREAKS_AFTER_A_REFUSAL)
                              link.Send(3, record[1], refused);
                          link.Close();
                          return true;
                      }}});
        ASSERT_TRUE(net.WaitUntil([] { return GcAuthIsReady() == 0; }));
        const OtherAddress elsewhere(net.server.Port());
        HostTestHost(nullptr, 0);
        HostTestHost("auth1.practice.test.", elsewhere.ip);
        if (login != BREAKS_BEFORE)
            Login(net);
        net.server.Do([&] { net.server.ForEachLink([](ServerLink& link) { link.Close(); }); });
        ASSERT_TRUE(net.WaitUntil([] { return GcAuthIsReady() != 0; }));
        // A dropped login must start the look-up by itself, so none follows here. In the other
        // cases a new login makes the client connect again.
        if (login != IS_DROPPED)
            net.LogIn();
        // Waits for either outcome, so that a wrong one fails in the next check and not by a
        // timeout.
        EXPECT_TRUE(net.WaitUntil([&] { return elsewhere.WasCalled() || GcAuthIsReady() == 0; })) << login;
        EXPECT_EQ(elsewhere.WasCalled(), login == IS_DROPPED) << login;
    }
}

// The client begins with the one that it knows. That one hangs, and the others don't.
TEST(BadLine, AServerThatHangsIsNotKept) {
    NetStage net({.knowsServer = false});
    const OtherAddress hung(net.server.Port());
    HostTestHost("auth1.practice.test.", hung.ip);
    bool isReady = false;
    // The first try knows only the server that hangs. If the choice between two is even, the other
    // 19 all miss the good one about once in 500,000 runs.
    constexpr u32 enough = 20;                          // one of the two is chosen at random
    for (u32 i = 0; i < enough && !isReady; ++i) {
        net.LogIn();
        // Each try gets 100 steps of 50 ms, or five seconds, before it is cancelled.
        for (u32 frame = 0; frame < 100 && !isReady; ++frame) {
            net.AdvanceTime(50);
            isReady = GcAuthIsReady() == 0;
        }
        net.Do([] { GcCancelRequest(GcTypeLogin); });
        net.AdvanceTime(1000);
        // The address of the hanging server isn't removed, so the name now leads to both.
        if (i == 0)
            RegisterServerName();
    }
    EXPECT_TRUE(hung.WasCalled());
    EXPECT_TRUE(isReady);
}

TEST(BadLine, FileServersThatHaveMovedAreFound) {
    std::atomic<bool> hasMoved = false;
    NetStage net({.server = {.answerFile = [&](ServerLink& link, const FcHeader*) {
        if (hasMoved)
            link.Close();
        return hasMoved.load();
    }}, .isFresh = true});
    const OtherAddress newPlace(net.server.Port());
    // Set before the links are closed, so that a client which reconnects to the old place is
    // dropped there as well.
    hasMoved = true;
    net.server.Do([&] { net.server.ForEachLink([](ServerLink& link) { link.Close(); }); });
    HostTestHost(nullptr, 0);
    HostTestHost("File1.practice.test", newPlace.ip);
    // They are looked up no sooner than half a minute after the last time.
    for (u32 ms = 0; ms < 60'000 && !newPlace.WasCalled(); ms += 100, HostSleep(100))
        StageMoveMachineClock(3'000);
    // Each pass above moves the machine's clock ahead but really sleeps for only 100 ms. The loop
    // ends early once the new place is called, and gives up after 600 passes.
    EXPECT_TRUE(newPlace.WasCalled());
}

TEST(BadLine, AServerThatFailsBeforeItsHelloIsNone) {
    const std::string refusal = Bytes("0206 2A000000"), key = Bytes("0116") + std::string(20, 'k');
    // Behaviours that end with another Receive leave it to the client to react to what was sent.
    // The others end the connection themselves.
    const struct { const char* name; std::function<void(TestPeer& peer)> behaviour; } cases[] = {
        {"closes at once", [](TestPeer&) {}},
        {"closes after the client's hello", [](TestPeer& peer) { peer.Receive(HELLO); }},
        {"refuses", [&](TestPeer& peer) { peer.Receive(HELLO), peer.Send(refusal), peer.Receive(1); }},
        {"speaks another language", [](TestPeer& peer) { peer.Send("HTTP/1.1 400 Bad Request"), peer.Receive(99); }},
        {"has another key", [&](TestPeer& peer) { peer.Receive(HELLO), peer.Send(key + NONSENSE), peer.Receive(99); }},
        {"closes after the key", [&](TestPeer& peer) { peer.Receive(HELLO), peer.Send(key); }},
    };
    for (const auto& c : cases) {
        WrongServer server(c.behaviour);
        NetStage net({.otherPort = server.Port()});
        // However the exchange breaks off, the player sees the same result, even for an explicit
        // refusal, because no login was possible yet.
        EXPECT_EQ(Login(net), GcResultNoConnection) << c.name;
    }
}

TEST(BadLine, AServerMayFailAtAnyLaterTime) {
    // What happens instead of the answer to the login.
    using Answer = std::function<void(ServerLink& link, u32 serial)>;
    constexpr u32 lost = GcResultNoConnection;
    const struct { const char* name; Answer answer; u32 result; } cases[] = {
        {"closes", [](ServerLink& link, u32) { link.Close(); }, lost},
        {"resets the connection", [](ServerLink& link, u32) { link.Reset(); }, lost},
        {"talks nonsense", [](ServerLink& link, u32) { link.SendRaw(NONSENSE.data(), u32(NONSENSE.size())); }, lost},
        {"stops in the middle of a message", [](ServerLink& link, u32) { link.SendRaw("x", 1), link.Close(); }, lost},
        {"refuses", [](ServerLink& link, u32 serial) { link.Send(3, serial, 45); }, 45},
        {"answers others first", [](ServerLink& link, u32 serial) {
            // An answer with another serial must not end the login. The first 0 for the right
            // serial settles it, so the 45 and the data after it come too late, and the expected
            // result is 0.
            link.Send(3, serial + 1, 45);
            link.Send(26, serial, 0);
            link.Send(9, serial, 1, 2, &link.game, 3);
            link.Send(22, serial + 1, 0, nullptr);
            link.Send(3, serial, 0);
            link.Send(3, serial, 45);
            const char bytes[17] = "late late late l";
            link.Send(17, serial, 0, 0, bytes, bytes, bytes, bytes, 0, 0, nullptr, 0, 0);
        }, 0},
    };
    for (const auto& c : cases) {
        // Only the first login of each case is disturbed. The second gets the normal answer and
        // must succeed on the same client.
        bool isDone = false;
        NetStage net({.server = {.answer = [&](ServerLink& link, const u32* record) {
            if (record[0] != AuthLogin.MsgCode || isDone)
                return false;
            isDone = true;
            c.answer(link, record[1]);
            return true;
        }}});
        EXPECT_EQ(Login(net), c.result) << c.name;
        EXPECT_EQ(Login(net), 0u) << c.name;                            // nothing of it remains
    }
}

TEST(BadLine, WhoeverWaitsCanGiveUp) {
    // The server never says a word. The player gives up while the portal is still busy, and later.
    for (u32 frames : {0, 10}) {
        // The stage is declared after this server and so destroyed before it. The server's
        // destructor then waits for the thread, which may still be in Receive.
        WrongServer server([](TestPeer& peer) { peer.Receive(1000); });
        NetStage net({.otherPort = server.Port()});
        net.LogIn();
        // With 0 frames the login is cancelled right after it starts, with 10 after a simulated
        // minute.
        for (u32 i = 0; i < frames; ++i)
            net.AdvanceTime(6000);
        net.Do([] { GcCancelRequest(GcTypeLogin); });
        EXPECT_EQ(net.WaitForResult<GcLoginResult>(GcEventLogin).result, GcResultCancelled);
    }
}

TEST(BadLine, TheNetworkMayBeGoneForAWhile) {
    // The callback keeps the link and the serial, so that the test can answer this very login
    // later.
    ServerLink* waiting = nullptr;
    u32 serial;
    NetStage net({.server = {.answer = [&](ServerLink& link, const u32* record) {
        if (record[0] != AuthLogin.MsgCode)
            return false;
        waiting = &link;
        serial = record[1];
        return true;
    }}});
    net.LogIn();
    const std::string line = "auth <  56 log in";
    // The silence must begin after the request has reached the server, not before.
    ASSERT_TRUE(net.WaitUntil([&] { return net.Log().find(line) != std::string::npos; }));
    for (u32 second = 0; second < 30; ++second)
        net.AdvanceTime(1000);
    net.server.Do([&] { waiting->Send(3, serial, 0); });
    EXPECT_EQ(net.WaitForResult<GcLoginResult>(GcEventLogin).result, 0u);
    for (u32 second = 0; second < 120; ++second)
        net.AdvanceTime(1000);
    const auto heartbeats = [&] {
        const std::string log = net.Log();
        size_t count = 0;
        // Moving on by one character keeps find from returning the same match forever.
        for (size_t at = 0; (at = log.find("heartbeat", at)) != std::string::npos; ++at)
            ++count;
        return count;
    };
    // Exactly two heartbeats are expected over the 30 and 120 simulated seconds.
    EXPECT_TRUE(net.WaitUntil([&] { return heartbeats() == 2; }));
}

TEST(BadLine, AServerMaySendByteByByte) {
    // The sizes cut messages at different places, in headers as well as in contents.
    for (u32 piece : {1, 2, 3, 7, 100}) {
        NetStage net({.server = {.piece = piece}});
        EXPECT_EQ(Login(net), 0u) << piece;
    }
}

static std::ptrdiff_t OpenFiles() {
    // The iterator's own descriptor is counted too, but in every call, so differences are right.
    const std::filesystem::directory_iterator files("/proc/self/fd");
    return std::distance(begin(files), end(files));
}

TEST(BadLine, TenThousandConnectionsLeaveNothing) {
    // Every request is answered, and then the connection is dropped in one way or another.
    u32 count = 0;
    NetStage net({.server = {.answer = [&](ServerLink& link, const u32* record) {
        if (record[0] != AuthValidation.MsgCode)
            return false;
        link.Send(3, record[1], 0);
        // Odd connections are closed by the server. Even ones get nonsense, so that the client has
        // to end them.
        if (++count % 2)
            link.Close();
        else
            link.SendRaw(NONSENSE.data(), u32(NONSENSE.size()));
        return true;
    }}});
    size_t used;                                        // at the least, after any of the connections
    auto connect = [&](u32 times) {
        // The minimum leaves out memory that is in use only for a moment, such as that of a
        // connection still being closed.
        used = SIZE_MAX;
        for (u32 i = 0; i < times; ++i) {
            net.Do([] { GcValidationRequest(); });
            ASSERT_EQ(net.WaitForResult<u32>(GcEventValidation), 0u);
            ASSERT_TRUE(net.WaitUntil([] { return GcAuthIsReady() > 0; }));
            // Otherwise the growing log would look like a leak.
            net.ClearLog();
            used = std::min(used, mallinfo2().uordblks);
        }
    };
    // The 100 connections that warm up and 11 rounds of 900 make 10,000.
    constexpr u32 rounds = 11, connections = 900, fewBytes = 20;
    // A failed ASSERT inside the lambda only leaves the lambda. This macro ends the test as well.
    ASSERT_NO_FATAL_FAILURE(connect(100));
    const std::ptrdiff_t files = OpenFiles();
    std::ptrdiff_t grown[rounds];
    for (std::ptrdiff_t& growth : grown) {
        const size_t before = used;
        ASSERT_NO_FATAL_FAILURE(connect(connections));
        growth = std::ptrdiff_t(used - before);
    }
    EXPECT_LE(OpenFiles(), files + 1);                  // the last one may still be closing
    // A leak shows in every round; a buffer that grows once, in one.
    std::ranges::sort(grown);
    // The median of 11 rounds must stay below 900 * 20 = 18,000 bytes, so up to five rounds may
    // grow by more.
    EXPECT_LT(grown[rounds / 2], connections * fewBytes);
}
