/*
 * Drives a message connection through its key exchange and compares what it reports and sends with
 * exact text and bytes. MsgConnTest feeds bytes straight into the connection, whose callbacks
 * append to a log, so one string comparison covers both order and content. MsgConnSocketTest adds
 * a real socket and reads its far end. ServerEnd plays the server for both; its two ciphers
 * advance with the bytes they process, so the bytes of a direction must pass through their cipher
 * once and in order.
 */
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

// A client that logs what its connection reports. The connection passes it to the callbacks.
struct Client {
    std::string log;
    bool acceptsConnection = true;
    MsgConn* connection = nullptr;

    // The return value decides whether the connection goes on: with false, the ReceiveData call
    // that delivered the key record fails too.
    static bool OnReady(void* user, u32 result) {
        Client& client = *static_cast<Client*>(user);
        client.log += StrFormat("ready %u\n", result);
        return client.acceptsConnection;
    }
    static void OnMessage(Client* client, u32 number, const char16_t* text) {
        client->log += StrFormat("%u %s\n", number, text);
    }
};

constexpr MsgOut<1, u32, MsgText<256>> Small;
constexpr MsgOut<2, MsgList<u8, 512>, MsgList<u8, 512>, MsgList<u8, 512>, MsgList<u8, 512>> Large;
constexpr MsgSendEntry Send[] = {Small, Large};
constexpr MsgRecvEntry Receive[] = {MsgIn<1, u32, MsgText<256>>::To<Client::OnMessage>};

// The server's end: its answer to the client's part of the key exchange, and the ciphers.
struct ServerEnd {
    // Computes the shared value from the client's own secret, so the test needs no server secret.
    // Each key byte is a server key byte XORed with the shared byte at the same index.
    explicit ServerEnd(std::span<const u8> clientSecret) {
        BigNum shared, publicValue;
        MsgDhCompute(*MsgGetKeyExchangeParams(), clientSecret, shared, publicValue);
        u32 size;
        const u8* bytes = shared.GetBytes(&size);
        u8 key[MsgKeySize];
        for (u32 i = 0; i < MsgKeySize; ++i)
            key[i] = SERVER_KEY[i] ^ bytes[i];
        MsgCipherInit(toClient, key);
        // Copied before either cipher is used: both directions start from the same state and then
        // move on separately.
        fromClient = toClient;
    }
    // The second byte is the length of the whole record, header included: 0x16 is 22, two header
    // bytes and 20 of key.
    static std::string KeyRecord() {
        return "\x01\x16" + std::string(reinterpret_cast<const char*>(SERVER_KEY), MsgKeySize);
    }
    static std::string Apply(Rc4& cipher, std::string text) {
        cipher.Apply(text.data(), text.data(), text.size());
        return text;
    }
    Rc4 toClient, fromClient;
};

class MsgConnTest : public testing::Test {
protected:
    MsgConnTest() { MsgProtocolRegister(PROTOCOL, 0, {Send, Receive}); }
    // The connection goes first, while the protocol it was created with is still registered.
    ~MsgConnTest() override {
        if (client.connection)
            MsgConnDestroy(client.connection);
        MsgProtocolUnregister(PROTOCOL, 0);
    }

    // Replaces the connection and empties the log, so one test can try many streams. The fixed
    // SECRET gives the same key again, which is why a stream encrypted once can be replayed.
    void Open(W9xSocketRecord* socket = nullptr) {
        if (client.connection)
            MsgConnDestroy(client.connection);
        client.connection = MsgConnCreate(socket, PROTOCOL, Client::OnReady, SECRET);
        client.log.clear();
    }
    bool ReceiveData(std::string_view data) {
        return MsgConnReceive(client.connection, data.data(), u32(data.size()), &client);
    }

    Client client;
};

// A message is a 16-bit code, a 32-bit number, a 16-bit character count and UTF-16 characters, low
// bytes first. The first one is code 1, number 7 and two characters, "Hi"; the second has a count
// of 0 and ends there.
const std::string TWO_MESSAGES = Bytes("0100 07000000 0200 4800 6900  0100 08000000 0000");

}  // namespace

TEST_F(MsgConnTest, DecodesStreamInPiecesOfAnySize) {
    ServerEnd serverEnd(SECRET);
    const std::string stream = ServerEnd::KeyRecord() + ServerEnd::Apply(serverEnd.toClient, TWO_MESSAGES);
    for (size_t step = 1; step <= stream.size(); ++step) {
        // With step 5 and first 2, the pieces end at 2, 7, 12 and so on. When first is 0, the
        // connection also gets an empty piece, which must succeed.
        for (size_t first = 0; first < step; ++first) {
            Open();
            // The last end may lie past the stream; substr shortens that piece to what is left.
            for (size_t begin = 0, end = first; begin < stream.size(); begin = end, end += step)
                ASSERT_TRUE(ReceiveData(std::string_view(stream).substr(begin, end - begin)));
            ASSERT_EQ(client.log, "ready 0\n7 Hi\n8 \n") << first << " bytes, then " << step << " at a time";
        }
    }
}

TEST_F(MsgConnTest, FailsIfKeyExchangeIsRefusedOrInvalid) {
    // The first byte is the record type, the second its full length. Type 2 carries a 32-bit
    // result, so 2A000000 is logged as 42, even with two extra bytes. Length 5 leaves only three
    // bytes for it, 0 is less than the header, and 0x15 is one short of a key record.
    const struct { const char* stream; const char* log; } cases[] = {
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
        EXPECT_FALSE(ReceiveData(Bytes(c.stream))) << c.stream;
        EXPECT_EQ(client.log, c.log);
        // A failed connection stays failed, even if a valid key record follows.
        EXPECT_FALSE(ReceiveData(ServerEnd::KeyRecord()));
    }
    Open();
    client.acceptsConnection = false;
    EXPECT_FALSE(ReceiveData(ServerEnd::KeyRecord()));
    EXPECT_EQ(client.log, "ready 0\n");
}

// Uses a real socket, to check what is sent and when.
class MsgConnSocketTest : public MsgConnTest {
protected:
    // Connects in the body, not in an initializer, because OnSocket runs while this constructor
    // waits and needs the lock and the condition variable.
    MsgConnSocketTest() : serverEnd(SECRET) {
        u32 id;
        ExeSocketConnect(id, server.Address(), OnSocket, this);
        peer = std::make_unique<TestPeer>(server.Accept());
        std::unique_lock guard(lock);
        changed.wait(guard, [this] { return socket != nullptr; });
        Open(socket);
        Small.Send(client.connection, 1, u"lost");              // nothing can be sent before the server's answer
        // The client's hello is two header bytes and 64 bytes of public value. It is not
        // encrypted, so it must be read without ReceiveSent, which would advance the cipher.
        hello = peer->Receive(66);
        EXPECT_TRUE(ReceiveData(ServerEnd::KeyRecord()));
    }
    ~MsgConnSocketTest() override {
        ExeSocketShutdown(socket);
        {
            std::unique_lock guard(lock);
            changed.wait(guard, [this] { return isClosed; });
        }
        ExeSocketDestroy(socket);
    }

    static bool OnSocket(W9xSocketRecord* socket, ExeSocketCode code, ExeSocketEvent& event, void*& user) {
        // An event without a parameter relies on the user pointer stored by an earlier one.
        if (event.parameter)
            user = event.parameter;
        auto& test = *static_cast<MsgConnSocketTest*>(user);
        const std::lock_guard guard(test.lock);
        test.socket = socket;
        test.isClosed = code == ExeSocketCode::Closed;
        // Notifying under the lock keeps the waiting destructor from going on until this call is
        // done with the test object.
        test.changed.notify_all();
        return true;
    }
    std::string ReceiveSent(size_t size) { return ServerEnd::Apply(serverEnd.fromClient, peer->Receive(size)); }

    TestServer server;
    ServerEnd serverEnd;
    std::unique_ptr<TestPeer> peer;             // the other end of the socket
    std::mutex lock;
    std::condition_variable changed;
    W9xSocketRecord* socket = nullptr;
    bool isClosed = false;
    std::string hello;
};

TEST_F(MsgConnSocketTest, SetsClientFlagInCodes) {
    BigNum shared, publicValue;
    MsgDhCompute(*MsgGetKeyExchangeParams(), SECRET, shared, publicValue);
    u32 size;
    const u8* bytes = publicValue.GetBytes(&size);
    // The length is given because the literal starts with a null character.
    EXPECT_EQ(hello, std::string("\0\x42", 2) + std::string(reinterpret_cast<const char*>(bytes), size));

    Small.Send(client.connection, 5, u"Hi");
    const MsgArg args[] = {1, 6, MsgArg(u"")};
    // The count includes the message code in args[0]. Without the flag, code 1 goes out as 0180,
    // which is 0x8001; with it, as 0100. The three messages take 12 + 8 + 8 = 28 bytes.
    MsgConnSendArgs(client.connection, args, 3 | MsgOmitClientFlag);
    MsgConnSendArgs(client.connection, args, 3);
    MsgConnFlush(client.connection);
    EXPECT_EQ(Hex(ReceiveSent(28)), Hex(Bytes("0180 05000000 0200 4800 6900  0100 06000000 0000  0180 06000000 0000")));
}

TEST_F(MsgConnSocketTest, SendsFullPacketsImmediately) {
    const std::vector<u8> bytes(497, 0xEE);
    // The size is a 2-byte code and four lists of a 2-byte count and 497 bytes. The first 1460
    // bytes must arrive without a flush, the other 538 after it.
    Large.Send(client.connection, bytes, bytes, bytes, bytes);            // 1998 bytes
    EXPECT_EQ(ReceiveSent(1460).size(), 1460u);
    MsgConnFlush(client.connection);
    EXPECT_EQ(ReceiveSent(538).size(), 538u);
}

TEST_F(MsgConnSocketTest, BatchDelaysFrequentFlushes) {
    MsgSendBatch* batch = MsgSendBatchCreate(0);
    EXPECT_GT(MsgSendBatchGetDelay(batch), 1e9f);
    MsgConnSetBatch(client.connection, batch);
    MsgConnSetThrottle(client.connection, 200, 3);
    const u32 startMs = TimeGetMs();
    // Each message takes 8 bytes. Three flushes may send at once, so 24 bytes arrive, and the
    // fourth message has to wait.
    for (u32 i = 0; i < 4; ++i) {
        Small.Send(client.connection, i, u"");
        EXPECT_LE(MsgSendBatchGetDelay(batch), 0);
        MsgSendBatchFlush(batch);
    }
    EXPECT_EQ(ReceiveSent(24).size(), 24u);
    // The delay stays at or below zero while a message is pending, so this repeats the flush until
    // the throttle lets it through, after at least 200 / 3 = 66 ms.
    while (MsgSendBatchGetDelay(batch) <= 0)
        MsgSendBatchFlush(batch);
    EXPECT_GE(TimeGetMs() - startMs, 200u / 3);
    EXPECT_EQ(Hex(ReceiveSent(8)), Hex(Bytes("0180 03000000 0000")));
    // The fixture destroys the connection later, so it must let go of the batch first.
    MsgConnSetBatch(client.connection, nullptr);
    MsgSendBatchDestroy(batch);
}
