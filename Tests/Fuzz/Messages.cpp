#include "Base/Platform/Pr.h"
#include "Base/Platform/Prop.h"
#include "Engine/Frame/Evt.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/GcLogin.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Net/Msg/MsgCipher.h"
#include "Tests/Host/TestFolder.h"

#include <algorithm>

namespace {

constexpr u8 SERVER_KEY[MsgKeySize] = {1};

// One link to one of the servers, whose side is played here.
class Link {
public:
    explicit Link(GcLinkCallback dispatch) : m_dispatch(dispatch) {
        GcLinkEvent connected = {GcLinkEvent::Connected};
        connected.linkId = 1;
        connected.secret[0] = 1;
        m_dispatch(connected, m_connection);

        static const Rc4 start = [&] {
            BigNum shared, own;
            MsgDhCompute(*MsgGetKeyExchangeParams(), connected.secret, shared, own);
            u32 size;
            const u8* bytes = shared.GetBytes(&size);
            u8 key[MsgKeySize] = {};
            std::copy_n(bytes, std::min(size, MsgKeySize), key);
            for (u32 i = 0; i < MsgKeySize; ++i)
                key[i] ^= SERVER_KEY[i];
            Rc4 cipher;
            MsgCipherInit(cipher, key);
            return cipher;
        }();
        m_cipher = start;
    }
    ~Link() {
        m_dispatch({GcLinkEvent::Closed}, m_connection);
        m_dispatch({GcLinkEvent::Freed}, m_connection);
    }

    void SendKey() {
        u8 record[2 + MsgKeySize] = {u8(MsgKeyRecord::Server), 2 + MsgKeySize};
        std::ranges::copy(SERVER_KEY, record + 2);
        SendPlain({record, sizeof record});
    }
    void Send(std::span<const u8> bytes) {
        std::vector<u8> data(bytes.size());
        m_cipher.Apply(data.data(), bytes.data(), data.size());
        SendPlain(data);
    }
    void SendPlain(std::span<const u8> bytes) {
        GcLinkEvent event = {GcLinkEvent::Data};
        event.data = bytes.data();
        event.size = u32(bytes.size());
        m_isUp = m_isUp && m_dispatch(event, m_connection);
        GcPumpRequests();
    }

private:
    const GcLinkCallback m_dispatch;
    void* m_connection = nullptr;
    Rc4 m_cipher;
    bool m_isUp = true;
};

// Answers are taken only by the request that waits for them. Returns its number.
u32 Ask(u8 which) {
    static const u32 numbers[] = {1, 2};
    static const GcCardPayment payment = {};
    static void (*const questions[])() = {
        [] { GcLogin({}); },
        [] { GcPlayCharacter(u"Ada"); },
        [] { GcFriendRequest(u"Ada", 1); },
        [] { GcGetAccountDetails(); },
        [] { GcGetAccountContent(); },
        [] { GcGetDistrictCounts(1, 2, 3); },
        [] { GcEnterMap(); },
        [] { GcStoreListItems(); },
        [] { GcStoreCheckout(numbers, numbers); },
        [] { GcStorePayByCard(numbers, numbers, payment); },
        [] { GcStoreRequest52(1, 2); },
        [] { GcRequest53(); },
    };
    struct Probe : GcRequest {
        Probe() : GcRequest(0) {}
        void Send() override {}
        void Complete() override {}
    };
    const u32 serial = Probe().serial + 1;
    questions[which % std::size(questions)]();
    return serial;
}

// Every request has another number; in the input it is always 1.
void PutSerial(std::span<u8> stream, u32 serial) {
    static constexpr u8 one[] = {1, 0, 0, 0};
    for (auto at = stream.begin(); (at = std::search(at, stream.end(), one, one + 4)) != stream.end(); at += 4)
        std::memcpy(&*at, &serial, 4);
}

// The client as far as it goes without a network. Nobody runs its event context.
struct Client {
    Client() {
        // A key exchange with small numbers: 5 to the power of 6, modulo 23.
        std::string block = "0100000005000000" + std::string(256, '0');
        block.replace(16, 2, "17");
        block.replace(16 + 128, 2, "08");
        m_folder.Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nExchangeBlock=\"" + block + "\"\n");

        EvtContextSetup setup;
        setup.flags = EvtContextMain | EvtContextRefusePosts;
        setup.initialised = [](const EvtDispatchInfo&, const void*) { s_table = PropGetThreadTable(); };
        EvtContextInit(setup);
        PropSetThreadTable(s_table);
        PrLoad();
        GcRequestStart();
        GcAuthStart();
        GcGameStart();
    }
    ~Client() { PropTableDestroy(s_table); }

    const TestFolder m_folder;
    static inline PropTable* s_table;
};

}  // namespace

// The first byte: which server, and whether the stream begins with the key exchange. The second: what the client has
// asked for. The third: the size of the pieces. Then what the server says.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static const Client client;
    constexpr size_t choices = 3;
    if (size < choices)
        return 0;
    const bool isAuth = data[0] & 1, isRaw = data[0] & 2;
    if (!isAuth)
        GcConnectGameServer(1, 2, {}, 3, 4, 5);
    {
        Link link(isAuth ? AuthSrvDispatch : GameSrvDispatch);
        if (!isRaw)
            link.SendKey();
        std::vector<u8> stream(data + choices, data + size);
        if (isAuth && !isRaw) {
            static constexpr u8 hello[18] = {1};
            link.Send(hello);
            PutSerial(stream, Ask(data[1]));
        }
        std::span<const u8> rest = stream;
        for (size_t piece; !rest.empty(); rest = rest.subspan(piece)) {
            piece = std::min<size_t>(data[2] ? data[2] : rest.size(), rest.size());
            isRaw ? link.SendPlain(rest.first(piece)) : link.Send(rest.first(piece));
        }
    }
    GcCancelRequestsMatching(GcRequestAll);
    GcPumpRequests();
    return 0;
}
