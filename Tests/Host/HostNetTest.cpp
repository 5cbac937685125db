/*
 * Checks sockets and name lookups that report their events as messages in a queue. A TestClient
 * connects to a local TestServer, the test acts on either end, and the resulting messages are
 * compared in order. To show that nothing else is pending, a test posts TEST_MESSAGE itself and
 * expects it to be the next one.
 */
#include "Host/HostNet.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestServer.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

constexpr u32 TEST_MESSAGE = 0x100;                   // the first kind that programs may post

// Blocks until that many messages have arrived, so a missing event makes the test hang instead of
// failing an expectation.
std::vector<HostNetMessage> WaitForMessages(HostNetQueue* queue, u32 count) {
    std::vector<HostNetMessage> messages(count);
    for (HostNetMessage& message : messages)
        HostNetQueueWait(queue, message);
    return messages;
}

std::vector<u32> GetKinds(const std::vector<HostNetMessage>& messages) {
    std::vector<u32> kinds;
    for (const HostNetMessage& message : messages)
        kinds.push_back(message.kind);
    return kinds;
}

// Owns one queue and one socket. Connect may be called only once, because it replaces the socket
// without closing the previous one.
struct TestClient {
    HostNetQueue* queue = HostNetQueueCreate();
    HostSocket* socket = nullptr;

    s32 Connect(const HostAddress& serverAddress, u32 tag = 7, u32 sendBuffer = 0) {
        socket = HostSocketCreate(sendBuffer, 0, false);
        // Watching starts before connecting, so that no event of the connection is missed.
        HostSocketWatch(socket, queue, tag);
        return HostSocketConnect(socket, serverAddress);
    }
    ~TestClient() {
        // The socket is closed first, as it still refers to the queue.
        HostSocketClose(socket);
        HostNetQueueDestroy(queue);
    }
};

} // namespace

TEST(HostNet, ReportsConnectionEventsInOrder) {
    TestServer server;
    TestClient client;
    // The connection may still be in progress when Connect returns, so only a failure is excluded.
    // The messages tell when it is established.
    ASSERT_NE(client.Connect(server.Address()), HostNetFailed);
    EXPECT_EQ(GetKinds(WaitForMessages(client.queue, 2)), (std::vector<u32>{HostNetConnect, HostNetWrite}));
    HostAddress address;
    ASSERT_TRUE(HostSocketGetPeer(client.socket, address));
    EXPECT_EQ(address.port, server.Address().port);

    TestPeer peer = server.Accept();
    peer.Send("hello");
    const HostNetMessage read = WaitForMessages(client.queue, 1)[0];
    EXPECT_EQ(read.kind, HostNetRead);
    EXPECT_EQ(read.tag, 7u);
    char text[16] = {};
    EXPECT_EQ(HostSocketReceive(client.socket, text, sizeof text), 5);
    EXPECT_STREQ(text, "hello");
    // An open connection without data must differ from a closed one, for which receiving returns 0
    // below.
    EXPECT_EQ(HostSocketReceive(client.socket, text, sizeof text), HostNetWouldBlock);

    peer.Close();
    EXPECT_EQ(GetKinds(WaitForMessages(client.queue, 2)), (std::vector<u32>{HostNetRead, HostNetClose}));
    EXPECT_EQ(HostSocketReceive(client.socket, text, sizeof text), 0);
    HostNetQueuePost(client.queue, TEST_MESSAGE, 1, 2);
    EXPECT_EQ(WaitForMessages(client.queue, 1)[0].kind, TEST_MESSAGE) << "there are no other messages";
}

TEST(HostNet, ReportsEachFailedConnectionOnce) {
    HostAddress closed, unreachable = {2, 0x5000, 0xFFFFFFFF, {}};    // a broadcast address fails immediately
    {
        // The server exists only within this block. Its port is known afterwards, but no longer
        // accepts connections.
        TestServer closedServer;
        closed = closedServer.Address();
    }
    for (const HostAddress& address : {closed, unreachable}) {
        TestClient client;
        // The result is ignored: whether the attempt fails at once or later, it must produce
        // exactly one message.
        client.Connect(address);
        EXPECT_EQ(WaitForMessages(client.queue, 1)[0].kind, HostNetConnect);
        HostAddress peerAddress;
        EXPECT_FALSE(HostSocketGetPeer(client.socket, peerAddress));
        HostNetQueuePost(client.queue, TEST_MESSAGE, 0, 0);
        EXPECT_EQ(WaitForMessages(client.queue, 1)[0].kind, TEST_MESSAGE);
    }
}

TEST(HostNet, ReportsWhenSendingIsPossibleAgain) {
    TestServer server;
    TestClient client;
    // The small send buffer fills up after little data, as the peer doesn't read yet.
    client.Connect(server.Address(), 7, 8192);
    // Removes the first HostNetWrite, which would otherwise be mistaken for the one expected at
    // the end.
    WaitForMessages(client.queue, 2);
    TestPeer peer = server.Accept();
    const std::string block(100000, 'x');
    size_t sentSize = 0;
    s32 result;
    // A call may accept only part of the block, so the sizes returned are added up and not the
    // sizes passed.
    while ((result = HostSocketSend(client.socket, block.data(), u32(block.size()))) > 0)
        sentSize += size_t(result);
    EXPECT_EQ(result, HostNetWouldBlock);
    // Reading everything makes room in the buffers, which triggers the new HostNetWrite.
    EXPECT_EQ(peer.Receive(sentSize).size(), sentSize);
    EXPECT_EQ(WaitForMessages(client.queue, 1)[0].kind, HostNetWrite);
}

TEST(HostNet, ShutdownClosesBothDirectionsAndEndsBlockingReceive) {
    TestServer server;
    TestClient client;
    client.Connect(server.Address());
    WaitForMessages(client.queue, 2);
    HostSocketShutdown(client.socket);
    EXPECT_EQ(WaitForMessages(client.queue, 2)[1].kind, HostNetClose);

    HostSocket* blocking = HostSocketCreate(0, 0, true);
    // The server never accepts this connection. The system completes it as soon as the server
    // listens.
    ASSERT_EQ(HostSocketConnect(blocking, server.Address()), 0);
    // The shutdown may happen before or during the receive call, and both orders must end it with
    // 0.
    std::thread shutdownThread([blocking] { HostSocketShutdown(blocking); });
    char byte;
    EXPECT_EQ(HostSocketReceive(blocking, &byte, 1), 0);
    shutdownThread.join();
    HostSocketClose(blocking);
}

TEST(HostNet, ReportsEachLookupOnceUnlessCancelled) {
    HostTestHost("one.test", 0x04030201);
    HostTestHost("one.test", 0x08070605);
    HostNetQueue* queue = HostNetQueueCreate();
    // The first number of an address is in the lowest byte, so 0x0100007F is 127.0.0.1. A name
    // that isn't found gives the value 1 and no addresses, and a final dot doesn't change the
    // result.
    const struct { const char* host; u32 value; std::vector<u32> ips; } cases[] = {
        {"one.test", 0, {0x04030201, 0x08070605}},
        {"none.test", 1, {}},
        {"auth.localhost", 0, {0x0100007F}}, {"auth.localhost.", 0, {0x0100007F}},
    };
    for (const auto& c : cases) {
        ASSERT_NE(HostLookupStart(queue, c.host, 5), 0u);
        const HostNetMessage message = WaitForMessages(queue, 1)[0];
        EXPECT_EQ(message.kind, HostNetLookup);
        EXPECT_EQ(message.value, c.value) << c.host;
        EXPECT_EQ(std::vector<u32>(message.ips, message.ips + message.count), c.ips) << c.host;
    }
    HostLookupCancel(HostLookupStart(queue, "one.test", 6));
    // Gives a lookup that wasn't really cancelled the time to post its message ahead of
    // TEST_MESSAGE.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    HostNetQueuePost(queue, TEST_MESSAGE, 0, 0);
    EXPECT_EQ(WaitForMessages(queue, 1)[0].kind, TEST_MESSAGE);
    HostNetQueueDestroy(queue);
    HostTestHost(nullptr, 0);
}
