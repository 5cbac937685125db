#include "Base/Platform/ExeSocket.h"
#include "Base/rtl/Time.h"
#include "Net/Msg/MsgCipher.h"
#include "Net/Msg/MsgTable.h"
#include "Tests/Host/TestServer.h"
#include "Tests/Net/Bytes.h"

#include <gtest/gtest.h>

#include <condition_variable>

namespace {

constexpr u32 PROTOCOL = 101;
constexpr u8 SECRET[MsgKeySize] = {1, 2, 3};
constexpr u8 SERVER_KEY[MsgKeySize] = {9, 8, 7, 6};

// What the connection tells; the user word of the tests.
struct Told {
    std::string text;
    bool accepts = true;
    MsgConn* connection = nullptr;

    static bool Ready(void* user, u32 result) {
        Told& told = *static_cast<Told*>(user);
        told.text += StrFormat("ready %u\n", result);
        return told.accepts;
    }
    static void Hear(Told* told, u32 number, const char16_t* text) { told->text += StrFormat("%u %s\n", number, text); }
};

constexpr MsgOut<1, u32, MsgText<256>> Say;
constexpr MsgOut<2, MsgList<u8, 512>, MsgList<u8, 512>, MsgList<u8, 512>, MsgList<u8, 512>> Large;
constexpr MsgSendEntry Send[] = {Say, Large};
constexpr MsgRecvEntry Heard[] = {MsgIn<1, u32, MsgText<256>>::To<Told::Hear>};

// The server's side: what it must answer to the client's half of the exchange, and the stream behind it.
struct Peer {
    explicit Peer(std::span<const u8> clientSecret) {
        BigNum shared, own;
        MsgDhCompute(*MsgGetKeyExchangeParams(), clientSecret, shared, own);
        u32 size;
        const u8* bytes = shared.GetBytes(&size);
        u8 key[MsgKeySize];
        for (u32 i = 0; i < MsgKeySize; ++i)
            key[i] = SERVER_KEY[i] ^ bytes[i];
        MsgCipherInit(toClient, key);
        fromClient = toClient;
    }
    static std::string KeyRecord() {
        return "\x01\x16" + std::string(reinterpret_cast<const char*>(SERVER_KEY), MsgKeySize);
    }
    static std::string Apply(Rc4& cipher, std::string text) {
        cipher.Apply(text.data(), text.data(), text.size());
        return text;
    }
    Rc4 toClient, fromClient;
};

class MsgConnection : public testing::Test {
protected:
    MsgConnection() { MsgProtocolRegister(PROTOCOL, 0, {Send, Heard}); }
    ~MsgConnection() override {
        if (told.connection)
            MsgConnDestroy(told.connection);
        MsgProtocolUnregister(PROTOCOL, 0);
    }

    void Open(W9xSocketRecord* socket = nullptr) {
        if (told.connection)
            MsgConnDestroy(told.connection);
        told.connection = MsgConnCreate(socket, PROTOCOL, Told::Ready, SECRET);
        told.text.clear();
    }
    bool Receive(std::string_view data) {
        return MsgConnReceive(told.connection, data.data(), u32(data.size()), &told);
    }

    Told told;
};

const std::string TwoMessages = Bytes("0100 07000000 0200 4800 6900  0100 08000000 0000");

}  // namespace

TEST_F(MsgConnection, TheServersStreamMeansTheSameHoweverItIsCut) {
    Peer peer(SECRET);
    const std::string stream = Peer::KeyRecord() + Peer::Apply(peer.toClient, TwoMessages);
    for (size_t step = 1; step <= stream.size(); ++step) {
        for (size_t first = 0; first < step; ++first) {
            Open();
            for (size_t at = 0, end = first; at < stream.size(); at = end, end += step)
                ASSERT_TRUE(Receive(std::string_view(stream).substr(at, end - at)));
            ASSERT_EQ(told.text, "ready 0\n7 Hi\n8 \n") << first << " bytes, then " << step << " at a time";
        }
    }
}

TEST_F(MsgConnection, ARefusedOrBrokenExchangeEndsIt) {
    const struct { const char* stream; const char* told; } cases[] = {
        {"0206 2A000000", "ready 42\n"},
        {"0208 2A000000 FFFF", "ready 42\n"},
        {"0205 2A0000", ""},
        {"0002", ""},
        {"0302", ""},
        {"0100", ""},
        {"0115 0102030405060708090A0B0C0D0E0F10111213", ""},
    };
    for (const auto& c : cases) {
        Open();
        EXPECT_FALSE(Receive(Bytes(c.stream))) << c.stream;
        EXPECT_EQ(told.text, c.told);
        EXPECT_FALSE(Receive(Peer::KeyRecord()));
    }
    Open();
    told.accepts = false;
    EXPECT_FALSE(Receive(Peer::KeyRecord()));
    EXPECT_EQ(told.text, "ready 0\n");
}

// Over a socket, to see what is sent and when.
class MsgConnectionOnline : public MsgConnection {
protected:
    MsgConnectionOnline() : peer(SECRET) {
        u32 id;
        ExeSocketConnect(id, server.Address(), Notify, this);
        line = std::make_unique<TestPeer>(server.Accept());
        std::unique_lock guard(lock);
        changed.wait(guard, [this] { return socket != nullptr; });
        Open(socket);
        Say.Send(told.connection, 1, u"lost");              // before the server's answer nothing can be sent
        hello = line->Receive(66);
        EXPECT_TRUE(Receive(Peer::KeyRecord()));
    }
    ~MsgConnectionOnline() override {
        ExeSocketShutdown(socket);
        {
            std::unique_lock guard(lock);
            changed.wait(guard, [this] { return isClosed; });
        }
        ExeSocketDestroy(socket);
    }

    static bool Notify(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user) {
        if (event.parameter)
            user = event.parameter;
        auto& test = *static_cast<MsgConnectionOnline*>(user);
        const std::lock_guard guard(test.lock);
        test.socket = socket;
        test.isClosed = code == ExeSocketCode::Closed;
        test.changed.notify_all();
        return true;
    }
    std::string Sent(size_t size) { return Peer::Apply(peer.fromClient, line->Receive(size)); }

    TestServer server;
    Peer peer;
    std::unique_ptr<TestPeer> line;
    std::mutex lock;
    std::condition_variable changed;
    W9xSocketRecord* socket = nullptr;
    bool isClosed = false;
    std::string hello;
};

TEST_F(MsgConnectionOnline, TheClientMarksItsMessages) {
    BigNum shared, own;
    MsgDhCompute(*MsgGetKeyExchangeParams(), SECRET, shared, own);
    u32 size;
    const u8* bytes = own.GetBytes(&size);
    EXPECT_EQ(hello, std::string("\0\x42", 2) + std::string(reinterpret_cast<const char*>(bytes), size));

    Say.Send(told.connection, 5, u"Hi");
    const MsgArg words[] = {1, 6, MsgArg(u"")};
    MsgConnSendArgs(told.connection, words, 3 | MsgBareCode);
    MsgConnSendArgs(told.connection, words, 3);
    MsgConnFlush(told.connection);
    EXPECT_EQ(Hex(Sent(28)), Hex(Bytes("0180 05000000 0200 4800 6900  0100 06000000 0000  0180 06000000 0000")));
}

TEST_F(MsgConnectionOnline, AFullPacketLeavesAtOnce) {
    const std::vector<u8> bytes(497, 0xEE);
    Large.Send(told.connection, bytes, bytes, bytes, bytes);            // 1998 bytes
    EXPECT_EQ(Sent(1460).size(), 1460u);
    MsgConnFlush(told.connection);
    EXPECT_EQ(Sent(538).size(), 538u);
}

TEST_F(MsgConnectionOnline, TheBatchHoldsBackWhoSendsTooOften) {
    MsgSendBatch* batch = MsgSendBatchCreate(0);
    EXPECT_GT(MsgSendBatchGetDelay(batch), 1e9f);
    MsgConnSetBatch(told.connection, batch);
    MsgConnSetThrottle(told.connection, 200, 3);
    const u32 start = TimeGetMs();
    for (u32 i = 0; i < 4; ++i) {
        Say.Send(told.connection, i, u"");
        EXPECT_LE(MsgSendBatchGetDelay(batch), 0);
        MsgSendBatchFlush(batch);
    }
    EXPECT_EQ(Sent(24).size(), 24u);
    while (MsgSendBatchGetDelay(batch) <= 0)
        MsgSendBatchFlush(batch);
    EXPECT_GE(TimeGetMs() - start, 200u / 3);
    EXPECT_EQ(Hex(Sent(8)), Hex(Bytes("0180 03000000 0000")));
    MsgConnSetBatch(told.connection, nullptr);
    MsgSendBatchDestroy(batch);
}
