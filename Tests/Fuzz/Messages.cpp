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

// Simulates a link to one of the servers, including the server's end.
class Link {
public:
    explicit Link(GcLinkCallback dispatch) : m_dispatch(dispatch) {
        GcLinkEvent connected = {GcLinkEvent::Connected};
        connected.linkId = 1;
        connected.secret[0] = 1;
        m_dispatch(connected, m_connection);

        static const Rc4 initialCipher = [&] {
            BigNum shared, publicValue;
            MsgDhCompute(*MsgGetKeyExchangeParams(), connected.secret, shared, publicValue);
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
        m_cipher = initialCipher;
    }
    ~Link() {
        m_dispatch({GcLinkEvent::Closed}, m_connection);
        m_dispatch({GcLinkEvent::Freed}, m_connection);
    }

    void SendKey() {
        u8 record[2 + MsgKeySize] = {u8(MsgKeyRecord::Server), 2 + MsgKeySize};
        std::ranges::copy(SERVER_KEY, record + 2);
        SendUnencrypted({record, sizeof record});
    }
    void Send(std::span<const u8> bytes) {
        std::vector<u8> data(bytes.size());
        m_cipher.Apply(data.data(), bytes.data(), data.size());
        SendUnencrypted(data);
    }
    void SendUnencrypted(std::span<const u8> bytes) {
        GcLinkEvent event = {GcLinkEvent::Data};
        event.data = bytes.data();
        event.size = u32(bytes.size());
        m_isOpen = m_isOpen && m_dispatch(event, m_connection);
        GcPumpRequests();
    }

private:
    const GcLinkCallback m_dispatch;
    void* m_connection = nullptr;
    Rc4 m_cipher;
    bool m_isOpen = true;
};

// Starts a request, because the client ignores answers that no request is waiting for. Returns its serial number.
u32 StartRequest(u8 type) {
    static const u32 numbers[] = {1, 2};
    static const GcCardPayment payment = {};
    static void (*const requests[])() = {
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
    struct EmptyRequest : GcRequest {
        EmptyRequest() : GcRequest(0) {}
        void Send() override {}
        void Complete() override {}
    };
    const u32 serial = EmptyRequest().serial + 1;
    requests[type % std::size(requests)]();
    return serial;
}

// In the input, the serial number of the request is always 1. Replaces it with the actual number.
void ReplaceSerials(std::span<u8> stream, u32 serial) {
    static constexpr u8 one[] = {1, 0, 0, 0};
    auto found = std::search(stream.begin(), stream.end(), one, one + 4);
    while (found != stream.end()) {
        std::memcpy(&*found, &serial, 4);
        found = std::search(found + 4, stream.end(), one, one + 4);
    }
}

// The parts of the client that work without a network. Its event context doesn't run.
struct Client {
    Client() {
        // A key exchange with small numbers: the prime is 23, the generator 5 and the server's secret 6.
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

// The first byte selects the server, and whether the input replaces the key exchange. The second selects the client's
// request, and the third is the size of the pieces in which the data arrives. The server sends all other bytes.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static const Client client;
    constexpr size_t headerSize = 3;
    if (size < headerSize)
        return 0;
    const bool isAuth = data[0] & 1, replacesKeyExchange = data[0] & 2;
    if (!isAuth)
        GcConnectGameServer(1, 2, {}, 3, 4, 5);
    {
        Link link(isAuth ? AuthSrvDispatch : GameSrvDispatch);
        if (!replacesKeyExchange)
            link.SendKey();
        std::vector<u8> stream(data + headerSize, data + size);
        if (isAuth && !replacesKeyExchange) {
            static constexpr u8 hello[18] = {1};
            link.Send(hello);
            ReplaceSerials(stream, StartRequest(data[1]));
        }
        std::span<const u8> remaining = stream;
        while (!remaining.empty()) {
            const size_t maxPieceSize = data[2] ? data[2] : remaining.size();
            const std::span<const u8> piece = remaining.first(std::min(maxPieceSize, remaining.size()));
            replacesKeyExchange ? link.SendUnencrypted(piece) : link.Send(piece);
            remaining = remaining.subspan(piece.size());
        }
    }
    GcCancelRequestsMatching(GcRequestAll);
    GcPumpRequests();
    return 0;
}
