#include "Base/Platform/ExeAddr.h"
#include "Base/Platform/ExeSocket.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestServer.h"

#include <condition_variable>
#include <filesystem>
#include <mutex>

namespace {

// Writes down what a socket is told; the test waits for it.
struct Owner {
    std::mutex lock;
    std::condition_variable changed;
    std::string told;                                 // one letter for each notification
    std::string received;
    W9xSocketRecord* socket = nullptr;
    ExeSocketEvent last;
    bool wantsConnection = true;
    u32 take = ~0u;                                   // at most so many bytes of each notification

    static bool Notify(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user) {
        if (event.parameter)
            user = event.parameter;
        Owner& owner = *static_cast<Owner*>(user);
        const std::lock_guard guard(owner.lock);
        owner.told += "FCX.D"[u32(code)];
        if (code == ExeSocketCode::Connected)
            owner.socket = socket;
        if (code == ExeSocketCode::Data) {
            event.consumed = std::min(event.size, owner.take);
            owner.received.append(reinterpret_cast<const char*>(event.data), event.consumed);
        }
        owner.last = event;
        owner.changed.notify_all();
        return code != ExeSocketCode::Connected || owner.wantsConnection;
    }

    template <typename Test>
    bool Await(Test test) {
        std::unique_lock guard(lock);
        return changed.wait_for(guard, std::chrono::seconds(10), test);
    }
    ExeSocketEvent Last() {
        const std::lock_guard guard(lock);
        return last;
    }
    bool AwaitTold(const char* text) {
        return Await([&] { return told == text; });
    }
};

size_t OpenFiles() {
    size_t count = 0;
    for ([[maybe_unused]] const auto& entry : std::filesystem::directory_iterator("/proc/self/fd"))
        ++count;
    return count;
}

} // namespace

TEST(ExeSocket, TheInitialDataComeFirstAndAPartIsKept) {
    TestServer server;
    Owner owner;
    owner.take = 10;
    u32 id = 0;
    ExeSocketConnect(id, server.Address(), Owner::Notify, &owner, "\x07hello", 6);
    EXPECT_NE(id, 0u);
    TestPeer peer = server.Accept();
    ASSERT_TRUE(owner.AwaitTold("C"));
    EXPECT_EQ(owner.Last().firstByte, 7u);
    EXPECT_TRUE(ExeAddrSameHost(owner.Last().peer, server.Address()));
    EXPECT_TRUE(ExeSocketSend(owner.socket, " there", 6));
    EXPECT_EQ(peer.Receive(12), "\x07hello there");

    peer.Send("0123456789abcdefghijABCDEFGHIJ");
    ASSERT_TRUE(owner.AwaitTold("CD"));
    EXPECT_EQ(owner.Last().size, 30u);
    peer.Send("+");
    ASSERT_TRUE(owner.AwaitTold("CDD"));
    EXPECT_EQ(owner.Last().size, 21u);
    EXPECT_EQ(owner.received, "0123456789abcdefghij");

    peer.Close();
    ASSERT_TRUE(owner.AwaitTold("CDDX"));
    EXPECT_FALSE(ExeSocketSend(owner.socket, "x", 1));
    ExeSocketDestroy(owner.socket);
}

TEST(ExeSocket, EveryConnectHasOneResult) {
    HostAddress closed;
    {
        TestServer gone;
        closed = gone.Address();
    }
    Owner refused, noRoute, unwanted;
    u32 id;
    ExeSocketConnect(id, closed, Owner::Notify, &refused);
    ExeSocketConnect(id, {2, 0x5000, 0xFFFFFFFF, {}}, Owner::Notify, &noRoute);      // fails before the call returns
    TestServer server;
    unwanted.wantsConnection = false;
    ExeSocketConnect(id, server.Address(), Owner::Notify, &unwanted);
    EXPECT_TRUE(refused.AwaitTold("F"));
    EXPECT_TRUE(noRoute.AwaitTold("F"));
    EXPECT_TRUE(unwanted.AwaitTold("CX"));
    ExeSocketDestroy(unwanted.socket);

    // Nobody answers there. Giving up is a result too.
    Owner silent;
    ExeSocketConnect(id, {2, 0x5000, 0x010200C0, {}}, Owner::Notify, &silent);
    ExeSocketClose(Owner::Notify, id);
    EXPECT_TRUE(silent.Await([&] { return !silent.told.empty(); }));
    HostSleep(20);
    for (const Owner* owner : {&refused, &noRoute, &silent})
        EXPECT_EQ(owner->told, "F");
}

TEST(ExeSocket, AMessageThatNeverFitsClosesTheConnection) {
    TestServer server;
    Owner owner;
    owner.take = 0;
    u32 id;
    ExeSocketConnect(id, server.Address(), Owner::Notify, &owner);
    TestPeer peer = server.Accept();
    peer.Send(std::string(ExeSocketReceiveCapacity, 'x'));
    ASSERT_TRUE(owner.Await([&] { return owner.told.ends_with("X"); }));
    ExeSocketDestroy(owner.socket);
}

TEST(ExeSocket, WhatTheSystemDoesNotTakeFollowsInOrder) {
    TestServer server;
    Owner owner;
    u32 id;
    ExeSocketConnect(id, server.Address(), Owner::Notify, &owner, nullptr, 0, {4096, 0});
    TestPeer peer = server.Accept();
    ASSERT_TRUE(owner.AwaitTold("C"));
    std::string expected;
    for (u32 i = 0; i < 40; ++i) {
        const std::string part(30000, char('a' + i % 26));
        ASSERT_TRUE(ExeSocketSend(owner.socket, part.data(), u32(part.size())));
        expected += part;
    }
    EXPECT_TRUE(peer.Receive(expected.size()) == expected);
    ExeSocketShutdown(owner.socket);
    ASSERT_TRUE(owner.AwaitTold("CX"));
    ExeSocketDestroy(owner.socket);
}

TEST(ExeSocket, TenThousandConnectsLeaveNothing) {
    TestServer server;
    u32 id;
    const auto round = [&](u32 i) {
        Owner owner;
        owner.wantsConnection = i % 3 != 0;
        ExeSocketConnect(id, server.Address(), Owner::Notify, &owner, "x", 1);
        TestPeer peer = server.Accept();
        if (i % 3 == 1)
            peer.Close();
        else if (i % 3 == 2 && owner.AwaitTold("C"))
            ExeSocketShutdown(owner.socket);
        ASSERT_TRUE(owner.AwaitTold("CX")) << owner.told;
        ExeSocketDestroy(owner.socket);
    };
    round(0);
    const size_t before = OpenFiles();
    for (u32 i = 0; i < 10000 && !HasFatalFailure(); ++i)
        round(i);
    // The socket thread may still be letting go of the last one, here as above.
    for (u32 ms = 0; ms < 5000 && OpenFiles() > before; ++ms)
        HostSleep(1);
    EXPECT_LE(OpenFiles(), before);
}

TEST(ExeAddr, ReadsAddressesInCNotation) {
    const struct { const char16_t* text; u32 port; const char16_t* result; } cases[] = {
        {u"1.2.3.4:80", 0, u"1.2.3.4:80"},   {u" 1.2.3.4 ", 6112, u"1.2.3.4:6112"}, {u"010.0.0.1", 1, u"8.0.0.1:1"},
        {u"1.2.3.4:0x50", 0, u"1.2.3.4:80"}, {u"10.1", 5, u"10.1.0.0:5"},           {u"0x0A.0.0.1:65535", 0, u"10.0.0.1:65535"},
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

struct Answer {
    std::mutex lock;
    std::condition_variable changed;
    std::vector<std::u16string> answers;

    static void Take(void* user, const char16_t* host, u32 count, const HostAddress* addresses) {
        Answer& answer = *static_cast<Answer*>(user);
        std::u16string line = host;
        for (u32 i = 0; i < count; ++i) {
            char16_t text[40];
            ExeAddrToString(addresses[i], text, 40, ExeAddrForm::AddressAndPort);
            line += u' ' + std::u16string(text);
        }
        const std::lock_guard guard(answer.lock);
        answer.answers.push_back(line);
        answer.changed.notify_all();
    }
    std::vector<std::u16string> Await(size_t count) {
        std::unique_lock guard(lock);
        changed.wait_for(guard, std::chrono::seconds(10), [&] { return answers.size() >= count; });
        return answers;
    }
};

} // namespace

TEST(ExeAddr, LookUpsGiveEveryAddressThePort) {
    HostTestHost("srv", 0x04030201);
    HostTestHost("srv", 0x08070605);
    Answer answer;
    u32 first, id;
    ExeAddrLookup(first, Answer::Take, u"srv:0x1F90", 1, &answer);
    answer.Await(1);
    ExeAddrLookup(id, Answer::Take, u"srv:0", 7, &answer);
    EXPECT_EQ(id, first + 2);
    EXPECT_EQ(id % 2, 1u);
    answer.Await(2);
    ExeAddrLookup(id, Answer::Take, u"none", 7, &answer);
    answer.Await(3);
    ExeAddrLookup(id, Answer::Take, u"srv", 7, &answer);
    ExeAddrCancelLookup(Answer::Take, 0);             // completes all the same, perhaps with nothing
    const auto answers = answer.Await(4);
    ASSERT_EQ(answers.size(), 4u);
    EXPECT_EQ(answers[0], u"srv:0x1F90 1.2.3.4:8080 5.6.7.8:8080");
    EXPECT_EQ(answers[1], u"srv:0 1.2.3.4:7 5.6.7.8:7");
    EXPECT_EQ(answers[2], u"none");
    EXPECT_TRUE(answers[3].starts_with(u"srv"));
    HostTestHost(nullptr, 0);
}
