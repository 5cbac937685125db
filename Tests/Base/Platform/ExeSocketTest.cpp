/*
 * Tests sockets and address functions against a server in the same process. The results arrive
 * through callbacks, so Owner and LookupResults store them under a lock and wake the test, which
 * waits for up to ten seconds. Both live on the test's stack, so a test has to wait for the last
 * callback before it returns. For sockets, that is a failed connection or the closing of an open
 * one.
 */
#include "Base/Platform/ExeAddr.h"
#include "Base/Platform/ExeSocket.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestServer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <vector>

namespace {

// Records the notifications of a socket, so that a test can wait for them.
struct Owner {
    std::mutex lock;
    std::condition_variable changed;
    std::string notifications;                        // one letter each: failed, connected, X for closed, data
    std::string received;
    W9xSocketRecord* socket = nullptr;
    ExeSocketEvent last;
    bool wantsConnection = true;
    // The default sets no limit. A smaller value leaves bytes in the socket's buffer.
    u32 maxConsumed = ~0u;                            // of each notification, in bytes

    static bool Notify(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user) {
        // The user pointer is a reference, so an owner that comes with an event is stored for the
        // later events, which may have no parameter.
        if (event.parameter)
            user = event.parameter;
        Owner& owner = *static_cast<Owner*>(user);
        const std::lock_guard guard(owner.lock);
        // The code is the index into this text: 0 is F, 1 is C, 2 is X and 4 is D. It must match
        // the order of ExeSocketCode.
        owner.notifications += "FCX.D"[u32(code)];
        if (code == ExeSocketCode::Connected)
            owner.socket = socket;
        if (code == ExeSocketCode::Data) {
            // Tells the socket how much was taken. The rest is offered again together with the
            // next data.
            event.consumed = std::min(event.size, owner.maxConsumed);
            owner.received.append(reinterpret_cast<const char*>(event.data), event.consumed);
        }
        owner.last = event;
        owner.changed.notify_all();
        // Only the answer to Connected can be false. It rejects the connection, which is then
        // closed.
        return code != ExeSocketCode::Connected || owner.wantsConnection;
    }

    template <typename Test>
    bool WaitUntil(Test test) {
        std::unique_lock guard(lock);
        // The condition is called with the lock held, so it must not take the lock itself.
        return changed.wait_for(guard, std::chrono::seconds(10), test);
    }
    ExeSocketEvent GetLastEvent() {
        const std::lock_guard guard(lock);
        return last;
    }
    bool WaitForNotifications(const char* text) {
        // Compares the whole history. If it has already grown past the text when the thread wakes
        // up, it never matches, so a test should cause the next event only after waiting for the
        // previous one.
        return WaitUntil([&] { return notifications == text; });
    }
};

size_t CountOpenFiles() {
    size_t count = 0;
    // The iterator's own open folder is counted as well, but equally in every call, so differences
    // between two counts are right.
    for ([[maybe_unused]] const auto& entry : std::filesystem::directory_iterator("/proc/self/fd"))
        ++count;
    return count;
}

} // namespace

TEST(ExeSocket, SendsInitialDataFirstAndKeepsUnconsumedBytes) {
    TestServer server;
    Owner owner;
    owner.maxConsumed = 10;
    u32 id = 0;
    ExeSocketConnect(id, server.Address(), Owner::Notify, &owner, "\x07hello", 6);
    EXPECT_NE(id, 0u);
    TestPeer peer = server.Accept();
    ASSERT_TRUE(owner.WaitForNotifications("C"));
    EXPECT_EQ(owner.GetLastEvent().firstByte, 7u);
    EXPECT_TRUE(ExeAddrSameHost(owner.GetLastEvent().peer, server.Address()));
    EXPECT_TRUE(ExeSocketSend(owner.socket, " there", 6));
    EXPECT_EQ(peer.Receive(12), "\x07hello there");

    peer.Send("0123456789abcdefghijABCDEFGHIJ");
    ASSERT_TRUE(owner.WaitForNotifications("CD"));
    EXPECT_EQ(owner.GetLastEvent().size, 30u);
    peer.Send("+");
    ASSERT_TRUE(owner.WaitForNotifications("CDD"));
    // Of the first 30 bytes, 10 were consumed. The other 20 and the new one make 21, of which 10
    // more are taken. That gives the 20 characters in received.
    EXPECT_EQ(owner.GetLastEvent().size, 21u);
    EXPECT_EQ(owner.received, "0123456789abcdefghij");

    peer.Close();
    ASSERT_TRUE(owner.WaitForNotifications("CDDX"));
    // Sending fails after the peer has closed, but the socket object exists until it is destroyed.
    EXPECT_FALSE(ExeSocketSend(owner.socket, "x", 1));
    ExeSocketDestroy(owner.socket);
}

TEST(ExeSocket, EveryConnectReportsOneResult) {
    HostAddress closedAddress;
    {
        // The server is gone at the end of this block, so its address is one where nobody listens
        // any more.
        TestServer closedServer;
        closedAddress = closedServer.Address();
    }
    Owner refused, noRoute, unwanted;
    u32 id;
    ExeSocketConnect(id, closedAddress, Owner::Notify, &refused);
    // The port is in network byte order, so 0x5000 means 80.
    ExeSocketConnect(id, {2, 0x5000, 0xFFFFFFFF, {}}, Owner::Notify, &noRoute);      // fails before the call returns
    TestServer server;
    unwanted.wantsConnection = false;
    ExeSocketConnect(id, server.Address(), Owner::Notify, &unwanted);
    EXPECT_TRUE(refused.WaitForNotifications("F"));
    EXPECT_TRUE(noRoute.WaitForNotifications("F"));
    EXPECT_TRUE(unwanted.WaitForNotifications("CX"));
    ExeSocketDestroy(unwanted.socket);

    // No host answers at this address. A cancelled connection attempt reports a result, too.
    Owner silent;
    ExeSocketConnect(id, {2, 0x5000, 0x010200C0, {}}, Owner::Notify, &silent);
    ExeSocketClose(Owner::Notify, id);
    EXPECT_TRUE(silent.WaitUntil([&] { return !silent.notifications.empty(); }));
    // Leaves time for a second notification, which would be an error: each of these attempts must
    // report exactly one failure.
    HostSleep(20);
    for (const Owner* owner : {&refused, &noRoute, &silent})
        EXPECT_EQ(owner->notifications, "F");
}

TEST(ExeSocket, OversizedMessageClosesConnection) {
    TestServer server;
    Owner owner;
    // Nothing is ever consumed, so the message fills the buffer and no room is left to receive
    // more. The number of data events depends on how the bytes arrive, so only the last
    // notification is checked.
    owner.maxConsumed = 0;
    u32 id;
    ExeSocketConnect(id, server.Address(), Owner::Notify, &owner);
    TestPeer peer = server.Accept();
    peer.Send(std::string(ExeSocketReceiveCapacity, 'x'));
    ASSERT_TRUE(owner.WaitUntil([&] { return owner.notifications.ends_with("X"); }));
    ExeSocketDestroy(owner.socket);
}

TEST(ExeSocket, SendsQueuedDataInOrder) {
    TestServer server;
    Owner owner;
    u32 id;
    ExeSocketConnect(id, server.Address(), Owner::Notify, &owner, nullptr, 0, {4096, 0});
    TestPeer peer = server.Accept();
    ASSERT_TRUE(owner.WaitForNotifications("C"));
    std::string expected;
    // Queues 40 parts of 30,000 bytes, 1,200,000 in all, before the peer reads any. Neighbouring
    // parts have different letters, so a wrong order shows.
    for (u32 i = 0; i < 40; ++i) {
        const std::string part(30000, char('a' + i % 26));
        ASSERT_TRUE(ExeSocketSend(owner.socket, part.data(), u32(part.size())));
        expected += part;
    }
    // Compared inside EXPECT_TRUE so that a failure doesn't print more than a megabyte of text.
    EXPECT_TRUE(peer.Receive(expected.size()) == expected);
    ExeSocketShutdown(owner.socket);
    ASSERT_TRUE(owner.WaitForNotifications("CX"));
    ExeSocketDestroy(owner.socket);
}

TEST(ExeSocket, TenThousandConnectionsLeakNoFiles) {
    TestServer server;
    u32 id;
    const auto connectAndClose = [&](u32 i) {
        Owner owner;
        // The connections end in three ways, by turns: the owner rejects them, the peer closes
        // them, or the owner shuts them down. The notifications are the same each time.
        owner.wantsConnection = i % 3 != 0;
        ExeSocketConnect(id, server.Address(), Owner::Notify, &owner, "x", 1);
        TestPeer peer = server.Accept();
        if (i % 3 == 1)
            peer.Close();
        else if (i % 3 == 2 && owner.WaitForNotifications("C"))
            ExeSocketShutdown(owner.socket);
        ASSERT_TRUE(owner.WaitForNotifications("CX")) << owner.notifications;
        ExeSocketDestroy(owner.socket);
    };
    // The first connection is made before counting, so that files which stay open after first use
    // aren't taken for leaks.
    connectAndClose(0);
    const size_t before = CountOpenFiles();
    // A failed ASSERT only leaves the lambda, so the loop has to check for it.
    for (u32 i = 0; i < 10000 && !HasFatalFailure(); ++i)
        connectAndClose(i);
    // The socket thread may still be closing the last socket.
    for (u32 ms = 0; ms < 5000 && CountOpenFiles() > before; ++ms)
        HostSleep(1);
    EXPECT_LE(CountOpenFiles(), before);
}

TEST(ExeAddr, ParsesAddressesWithDecimalOctalAndHexNumbers) {
    // The port in the text wins over the default, but one of the two must be valid. A leading 0
    // means octal, so 010 is 8, and 0x means hexadecimal, so 0x50 is 80. Missing numbers at the
    // end become zero, but a dot with nothing after it is an error.
    const struct { const char16_t* text; u32 port; const char16_t* result; } cases[] = {
        {u"1.2.3.4:80", 0, u"1.2.3.4:80"},   {u" 1.2.3.4 ", 6112, u"1.2.3.4:6112"}, {u"010.0.0.1", 1, u"8.0.0.1:1"},
        {u"1.2.3.4:0x50", 0, u"1.2.3.4:80"}, {u"10.1", 5, u"10.1.0.0:5"},
        {u"0x0A.0.0.1:65535", 0, u"10.0.0.1:65535"},
        {u"1.2.3.4", 0, nullptr},            {u"1.2.3.256", 1, nullptr},            {u"1.2.3.4.5", 1, nullptr},
        {u"1.2.3.4:0", 1, nullptr},          {u"1.2.3.4:70000", 1, nullptr},        {u"0.0.0.0", 1, nullptr},
        {u"1.2.3.4x", 1, nullptr},           {u"", 1, nullptr},                     {u"1.2.", 1, nullptr},
    };
    for (const auto& c : cases) {
        HostAddress address;
        ASSERT_EQ(ExeAddrParse(address, c.text, c.port), c.result != nullptr) << std::filesystem::path(c.text);
        if (!c.result)
            continue;
        char16_t text[40];
        ExeAddrToString(address, text, 40, ExeAddrForm::AddressAndPort);
        EXPECT_EQ(std::u16string(text), c.result);
    }
}

namespace {

struct LookupResults {
    std::mutex lock;
    std::condition_variable changed;
    std::vector<std::u16string> lines;

    static void OnResult(void* user, const char16_t* host, u32 count, const HostAddress* addresses) {
        LookupResults& results = *static_cast<LookupResults*>(user);
        std::u16string line = host;
        for (u32 i = 0; i < count; ++i) {
            char16_t text[40];
            ExeAddrToString(addresses[i], text, 40, ExeAddrForm::AddressAndPort);
            line += u' ' + std::u16string(text);
        }
        // The line is complete before the lock is taken, so the lock only protects the list.
        const std::lock_guard guard(results.lock);
        results.lines.push_back(line);
        results.changed.notify_all();
    }
    // Returns a copy even if the time runs out, so the caller has to check the number of lines.
    std::vector<std::u16string> WaitForCount(size_t count) {
        std::unique_lock guard(lock);
        changed.wait_for(guard, std::chrono::seconds(10), [&] { return lines.size() >= count; });
        return lines;
    }
};

} // namespace

TEST(ExeAddr, LookupAddsPortToEveryAddress) {
    // The bytes are in network order, so the lowest one, 1, is the first number of the address.
    // The second call adds another address to the same name.
    HostTestHost("srv", 0x04030201);
    HostTestHost("srv", 0x08070605);
    LookupResults results;
    u32 first, id;
    ExeAddrLookup(first, LookupResults::OnResult, u"srv:0x1F90", 1, &results);
    results.WaitForCount(1);
    // A port of 0 in a lookup means the default, here 7, whereas ExeAddrParse refuses it.
    ExeAddrLookup(id, LookupResults::OnResult, u"srv:0", 7, &results);
    // The numbers of lookups are odd and rise by two.
    EXPECT_EQ(id, first + 2);
    EXPECT_EQ(id % 2, 1u);
    results.WaitForCount(2);
    ExeAddrLookup(id, LookupResults::OnResult, u"none", 7, &results);
    results.WaitForCount(3);
    ExeAddrLookup(id, LookupResults::OnResult, u"srv", 7, &results);
    ExeAddrCancelLookup(LookupResults::OnResult, 0);      // still calls back, perhaps without addresses
    // The cancelled lookup writes to results as well, so the test must not end before its
    // callback.
    const auto lines = results.WaitForCount(4);
    ASSERT_EQ(lines.size(), 4u);
    EXPECT_EQ(lines[0], u"srv:0x1F90 1.2.3.4:8080 5.6.7.8:8080");
    EXPECT_EQ(lines[1], u"srv:0 1.2.3.4:7 5.6.7.8:7");
    EXPECT_EQ(lines[2], u"none");
    EXPECT_TRUE(lines[3].starts_with(u"srv"));
    HostTestHost(nullptr, 0);
}
