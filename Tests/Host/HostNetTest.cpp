#include "Host/HostNet.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestServer.h"

#include <thread>

namespace {

std::vector<HostNetMessage> Take(HostNetQueue* queue, u32 count) {
    std::vector<HostNetMessage> messages(count);
    for (HostNetMessage& message : messages)
        HostNetQueueWait(queue, message);
    return messages;
}

std::vector<u32> Kinds(const std::vector<HostNetMessage>& messages) {
    std::vector<u32> kinds;
    for (const HostNetMessage& message : messages)
        kinds.push_back(message.kind);
    return kinds;
}

struct Net {
    HostNetQueue* queue = HostNetQueueCreate();
    HostSocket* socket = nullptr;

    s32 Connect(const HostAddress& peer, u32 tag = 7, u32 sendBuffer = 0) {
        socket = HostSocketCreate(sendBuffer, 0, false);
        HostSocketWatch(socket, queue, tag);
        return HostSocketConnect(socket, peer);
    }
    ~Net() {
        HostSocketClose(socket);
        HostNetQueueDestroy(queue);
    }
};

} // namespace

TEST(HostNet, AConnectionTellsItsWholeLifeInOrder) {
    TestServer server;
    Net net;
    ASSERT_NE(net.Connect(server.Address()), HostNetFailed);
    EXPECT_EQ(Kinds(Take(net.queue, 2)), (std::vector<u32>{HostNetConnect, HostNetWrite}));
    HostAddress peer;
    ASSERT_TRUE(HostSocketGetPeer(net.socket, peer));
    EXPECT_EQ(peer.port, server.Address().port);

    TestPeer client = server.Accept();
    client.Send("hello");
    const HostNetMessage read = Take(net.queue, 1)[0];
    EXPECT_EQ(read.kind, HostNetRead);
    EXPECT_EQ(read.tag, 7u);
    char text[16] = {};
    EXPECT_EQ(HostSocketReceive(net.socket, text, sizeof text), 5);
    EXPECT_STREQ(text, "hello");
    EXPECT_EQ(HostSocketReceive(net.socket, text, sizeof text), HostNetWouldBlock);

    client.Close();
    EXPECT_EQ(Kinds(Take(net.queue, 2)), (std::vector<u32>{HostNetRead, HostNetClose}));
    EXPECT_EQ(HostSocketReceive(net.socket, text, sizeof text), 0);
    HostNetQueuePost(net.queue, 0x100, 1, 2);         // nothing else was waiting
    EXPECT_EQ(Take(net.queue, 1)[0].kind, 0x100u);
}

TEST(HostNet, EachFailedConnectIsToldOnce) {
    HostAddress closed, unreachable = {2, 0x5000, 0xFFFFFFFF, {}};    // a broadcast address fails at once
    {
        TestServer gone;
        closed = gone.Address();
    }
    for (const HostAddress& address : {closed, unreachable}) {
        Net net;
        net.Connect(address);
        EXPECT_EQ(Take(net.queue, 1)[0].kind, HostNetConnect);
        HostAddress peer;
        EXPECT_FALSE(HostSocketGetPeer(net.socket, peer));
        HostNetQueuePost(net.queue, 0x100, 0, 0);
        EXPECT_EQ(Take(net.queue, 1)[0].kind, 0x100u);
    }
}

TEST(HostNet, ASendThatFoundNoRoomIsToldWhenThereIsSome) {
    TestServer server;
    Net net;
    net.Connect(server.Address(), 7, 8192);
    Take(net.queue, 2);
    TestPeer client = server.Accept();
    const std::string block(100000, 'x');
    size_t sent = 0;
    s32 taken;
    while ((taken = HostSocketSend(net.socket, block.data(), u32(block.size()))) > 0)
        sent += size_t(taken);
    EXPECT_EQ(taken, HostNetWouldBlock);
    EXPECT_EQ(client.Receive(sent).size(), sent);
    EXPECT_EQ(Take(net.queue, 1)[0].kind, HostNetWrite);
}

TEST(HostNet, AShutdownClosesBothWaysAndEndsABlockingReceive) {
    TestServer server;
    Net net;
    net.Connect(server.Address());
    Take(net.queue, 2);
    HostSocketShutdown(net.socket);
    EXPECT_EQ(Take(net.queue, 2)[1].kind, HostNetClose);

    HostSocket* blocking = HostSocketCreate(0, 0, true);
    ASSERT_EQ(HostSocketConnect(blocking, server.Address()), 0);
    std::thread stop([blocking] { HostSocketShutdown(blocking); });
    char byte;
    EXPECT_EQ(HostSocketReceive(blocking, &byte, 1), 0);
    stop.join();
    HostSocketClose(blocking);
}

TEST(HostNet, LookUpsAnswerOnceUnlessCancelled) {
    HostTestHost("one.test", 0x04030201);
    HostTestHost("one.test", 0x08070605);
    HostNetQueue* queue = HostNetQueueCreate();
    const struct { const char* host; u32 value; std::vector<u32> ips; } cases[] = {
        {"one.test", 0, {0x04030201, 0x08070605}},
        {"none.test", 1, {}},
        {"auth.localhost", 0, {0x0100007F}}, {"auth.localhost.", 0, {0x0100007F}},
    };
    for (const auto& c : cases) {
        ASSERT_NE(HostLookupStart(queue, c.host, 5), 0u);
        const HostNetMessage message = Take(queue, 1)[0];
        EXPECT_EQ(message.kind, HostNetLookup);
        EXPECT_EQ(message.value, c.value) << c.host;
        EXPECT_EQ(std::vector<u32>(message.ips, message.ips + message.count), c.ips) << c.host;
    }
    HostLookupCancel(HostLookupStart(queue, "one.test", 6));
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    HostNetQueuePost(queue, 0x100, 0, 0);
    EXPECT_EQ(Take(queue, 1)[0].kind, 0x100u);
    HostNetQueueDestroy(queue);
    HostTestHost(nullptr, 0);
}
