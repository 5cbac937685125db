#include "Practice/ServerLink.h"

#include "Net/Conn/GameMsg.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Msg/MsgCipher.h"
#include "Practice/ServerText.h"
#include "Practice/ServerWorld.h"

#include <sys/socket.h>
#include <unistd.h>

#include <mutex>

namespace {

// The private key of the practice servers. The public key that belongs to it is built into the client.
constexpr u8 SECRET[] = {
    0x3e, 0x79, 0xd0, 0xad, 0x57, 0x30, 0xf4, 0x61, 0x8b, 0x21, 0xb6, 0xf5, 0xf0, 0x79, 0x60, 0x04,
    0xc1, 0x43, 0x64, 0x4a, 0xee, 0x45, 0xcc, 0x1e, 0x36, 0xa5, 0x13, 0x01, 0xf9, 0x77, 0xa7, 0x48,
    0x18, 0x5a, 0xcb, 0xe8, 0x16, 0x1e, 0xef, 0x04, 0x4e, 0x13, 0x3a, 0xcc, 0x87, 0xc7, 0x95, 0xc2,
    0x59, 0xc8, 0x20, 0xc8, 0x79, 0x40, 0xd5, 0xff, 0xaf, 0x24, 0x5a, 0x57, 0xa9, 0xc0, 0xe9, 0x27,
};
// This part of the session key is constant, so that a recorded session can be replayed.
constexpr u8 KEY_DATA[MsgKeySize] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20};

constexpr u32 SERVER_SIDE = 1;
constexpr u32 LOG_COPY = 0x80;              // added to a protocol's number, for a copy that decodes sent messages

}  // namespace

// Registers the client's messages for the servers, with the directions swapped: a server sends what the client
// receives, and receives what the client sends. The LOG_COPY protocol decodes what a server has sent, for the log.
void ServerLink::RegisterSwapped(u32 protocol, std::span<const MsgTables* const> clientTables) {
    for (const MsgTables* tables : clientTables) {
        std::vector<MsgSendEntry> send;
        std::vector<MsgRecvEntry> receive, logReceive;
        for (const MsgRecvEntry& entry : tables->receive) {
            send.push_back({entry.format});
            logReceive.push_back({entry.format, OnSent});
        }
        for (const MsgSendEntry& entry : tables->send)
            receive.push_back({entry.format, OnMessage});
        MsgProtocolRegister(protocol, SERVER_SIDE, {send, receive});
        MsgProtocolRegister(protocol | LOG_COPY, 0, {{}, logReceive});
    }
}

void ServerRegisterMessages() {
    static std::once_flag once;
    std::call_once(once, [] {
        ServerLink::RegisterSwapped(MsgProtocolAuth, AuthMsgAllTables());
        ServerLink::RegisterSwapped(MsgProtocolGame, GameMsgAllTables());
    });
}

ServerLink::ServerLink(int socket, const ServerOptions& options, ServerWorld& world)
    : world(world), dice(options.seed ? options.seed : std::random_device()()), m_socket(socket), m_options(options) {}

ServerLink::~ServerLink() {
    close(m_socket);
    m_decoder.reset();
    m_logDecoder.reset();
    if (m_protocol) {
        MsgProtocolRelease(m_protocol);
        MsgProtocolRelease(m_logProtocol);
    }
}

void ServerLink::Reset() {
    const linger resetConnection = {1, 0};
    setsockopt(m_socket, SOL_SOCKET, SO_LINGER, &resetConnection, sizeof resetConnection);
    m_isOver = true;
}

// Sends as much as possible, or less if the options limit the speed or the size.
void ServerLink::OnWritable() {
    constexpr u32 chunksPerSecond = 50;
    const u32 bytesPerSecond = m_kind == ServerKind::File ? m_options.kilobytesPerSecond * 1024 : 0;
    const u32 maxChunkSize = bytesPerSecond ? bytesPerSecond / chunksPerSecond : m_options.piece;
    size_t size = m_unsent.size();
    if (maxChunkSize)
        size = std::min<size_t>(size, maxChunkSize);
    const ssize_t sent = send(m_socket, m_unsent.data(), size, MSG_NOSIGNAL);
    if (sent > 0) {
        m_unsent.erase(0, size_t(sent));
        if (bytesPerSecond) {                           // wait as long as these bytes take at the limited speed
            const auto duration = std::chrono::microseconds(u64(sent) * 1'000'000 / bytesPerSecond);
            m_nextSendTime = std::max(m_nextSendTime, ServerNow()) + duration;
        }
    }
    if (m_kind == ServerKind::File)
        ServerFileSendNext(*this);
}

// Called when the client has sent something or closed the connection. A simulated lag delays the input's handling.
void ServerLink::OnReadable() {
    char bytes[16384];
    const ssize_t count = recv(m_socket, bytes, sizeof bytes, 0);
    if (count > 0 && m_options.lagMs) {
        m_delayedInput.emplace_back(ServerNow() + std::chrono::milliseconds(m_options.lagMs),
                                    std::string(bytes, size_t(count)));
    } else if (count > 0) {
        OnReceived({bytes, size_t(count)});
    } else {
        // The client has closed the connection. Handle the delayed input before ending.
        for (const auto& [time, input] : std::exchange(m_delayedInput, {}))
            OnReceived(input);
        m_isOver = true;
    }
}

void ServerLink::OnReceived(const std::string& bytes) {
    m_received += bytes;
    if (m_isClosing)
        return;
    if (m_kind == ServerKind::Unknown && !ReadHeader())
        return;
    if (m_kind == ServerKind::File)
        return ServerFileHandleMessages(*this, m_received);
    if (!m_isEncrypted && !ReadKeyRecord())
        return;
    if (!ReadMessages())
        Close();
}

// Reads the first bytes, which select a server. Returns false if they are incomplete or invalid.
bool ServerLink::ReadHeader() {
    static const struct { std::string_view prefix; ServerKind kind; size_t size; } knownHeaders[] = {
        {{"\x01\x00", 2}, ServerKind::File, 5},
        {{"\x00\x04", 2}, ServerKind::Auth, 16},
        {{"\x00\x05", 2}, ServerKind::Game, 64},
    };
    if (m_received.size() < 2)
        return false;
    for (const auto& header : knownHeaders) {
        if (!m_received.starts_with(header.prefix))
            continue;
        if (m_received.size() < header.size)
            return false;
        m_kind = header.kind;
        if (m_kind == ServerKind::Game)
            ReadGameHeader();
        m_received.erase(0, header.size);
        return true;
    }
    Close();
    return false;
}

// Reads the values that the auth server has given to the client for this server (see OnEnterMap in ServerAuth.cpp).
// The values are in two groups. Between these groups are the keys of the account and of the character.
void ServerLink::ReadGameHeader() {
    constexpr size_t firstOffset = 12, characterOffset = 40, lastOffset = 56;
    u32 first[3], last[2];
    std::memcpy(first, &m_received[firstOffset], sizeof first);
    std::memcpy(last, &m_received[lastOffset], sizeof last);
    game = {.a = first[0], .map = first[1], .c = first[2], .d = last[0], .e = last[1], .characterKey = {}};
    std::memcpy(game.characterKey, &m_received[characterOffset], sizeof game.characterKey);
}

// Computes the session key from the client's part of the key exchange: the beginning of the shared secret, combined
// with KEY_DATA. The client computes the same key when it receives KEY_DATA.
static std::array<u8, MsgKeySize> MakeSessionKey(const BigNum& clientPart) {
    const MsgExchange& exchange = *MsgGetKeyExchangeParams();
    const BigNum prime(sizeof exchange.prime, exchange.prime), secret(sizeof SECRET, SECRET);
    BigNum sharedSecret;
    sharedSecret.ModExp(clientPart, secret, prime);
    u32 length;
    const u8* bytes = sharedSecret.GetBytes(&length);
    std::array<u8, MsgKeySize> key = {};
    std::copy_n(bytes, std::min(length, MsgKeySize), key.begin());
    for (u32 i = 0; i < MsgKeySize; ++i)
        key[i] ^= KEY_DATA[i];
    return key;
}

// Reads the client's part of the key exchange, and answers with the server's part. Returns false if the record is
// incomplete or invalid.
bool ServerLink::ReadKeyRecord() {
    constexpr u32 headerSize = 2;                       // the type, and the size of the record with its header
    if (m_received.size() < headerSize)
        return false;
    const u8 size = u8(m_received[1]);
    if (size < headerSize) {
        Close();
        return false;
    }
    if (m_received.size() < size)
        return false;
    const BigNum clientPart(size - headerSize, &m_received[headerSize]);
    m_received.erase(0, size);
    MsgCipherInit(m_fromClient, MakeSessionKey(clientPart));
    m_toClient = m_fromClient;

    u8 answer[headerSize + MsgKeySize] = {u8(MsgKeyRecord::Server), sizeof answer};
    std::ranges::copy(KEY_DATA, answer + headerSize);
    SendRaw(answer, sizeof answer);
    m_isEncrypted = true;
    StartSession();
    return true;
}

// Called when the connection is encrypted. Prepares for messages, and lets the selected server send its first ones.
void ServerLink::StartSession() {
    const u32 protocol = m_kind == ServerKind::Auth ? MsgProtocolAuth : MsgProtocolGame;
    u32 maxSize, maxLogSize;
    m_protocol = MsgProtocolAcquire(protocol, SERVER_SIDE, &maxSize);
    m_logProtocol = MsgProtocolAcquire(protocol | LOG_COPY, 0, &maxLogSize);
    m_decoder = std::make_unique<MsgDecoder>(m_protocol, maxSize, MsgFromClient);
    m_logDecoder = std::make_unique<MsgDecoder>(m_logProtocol, maxLogSize);
    m_isCreation = m_kind == ServerKind::Game && std::exchange(world.isCreationPending, false);
    if (m_kind == ServerKind::Auth)
        ServerAuthOnConnected(*this);
    else if (m_isCreation)
        ServerCreationOnConnected(*this);
    else
        ServerGameOnConnected(*this);
}

bool ServerLink::ReadMessages() {
    std::vector<u8> plain(m_received.size());
    m_fromClient.Apply(plain.data(), m_received.data(), plain.size());
    m_received.clear();
    return m_decoder->Decode(plain, this);
}

// Called for each decoded message of the client. Tests can answer it instead of the server.
bool ServerLink::OnMessage(const u32* record, void* user) {
    ServerLink& link = *static_cast<ServerLink*>(user);
    link.Log('<', record, MsgProtocolGetRecvEntry(*link.m_protocol, record[0])->format);
    if (link.m_options.answer && link.m_options.answer(link, record))
        return true;
    if (link.m_kind == ServerKind::Auth)
        ServerAuthHandleMessage(link, record);
    else if (link.m_isCreation)
        ServerCreationHandleMessage(link, record);
    else
        ServerGameHandleMessage(link, record);
    return true;
}

bool ServerLink::OnSent(const u32* record, void* user) {
    ServerLink& link = *static_cast<ServerLink*>(user);
    link.Log('>', record, MsgProtocolGetRecvEntry(*link.m_logProtocol, record[0])->format);
    return true;
}

void ServerLink::Log(char direction, const u32* record, const MsgFormat& format) {
    if (m_options.log)
        m_options.log(ServerDescribeMessage(m_kind == ServerKind::Auth ? "auth" : "game", direction, format, record,
                                            m_options.logsBytesAndSecrets));
}

void ServerLink::SendArgs(std::span<const MsgArg> args) {
    const u32 code = u32(args[0]);
    std::vector<u8> bytes = {u8(code), u8(code >> 8)};
    MsgEncodeArgs(MsgProtocolGetSendEntry(*m_protocol, code).format, args, bytes);
    SendEncoded(std::move(bytes));
}

void ServerLink::SendEncoded(std::vector<u8> bytes) {
    if (!m_isEncrypted)
        return;
    ASSERT(m_logDecoder->Decode(bytes, this));
    m_toClient.Apply(bytes.data(), bytes.data(), bytes.size());
    SendRaw(bytes.data(), u32(bytes.size()));
}

void ServerLink::Schedule(u32 ms, std::function<void()> task) {
    m_scheduled.emplace(ServerNow() + std::chrono::milliseconds(ms), std::move(task));
}

int ServerLink::MsUntil(ServerTime time) {
    // `time` may be ServerTime(), which is when the machine was started. That can be more milliseconds ago than an int
    // can hold.
    const s64 remainingMs = std::chrono::ceil<std::chrono::milliseconds>(time - ServerNow()).count();
    return int(std::max<s64>(remainingMs, 0));
}

int ServerLink::MsToNextTask() const {
    if (!m_unsent.empty() && m_nextSendTime != ServerTime())
        return MsUntil(m_nextSendTime);
    ServerTime next = ServerTime::max();
    if (!m_delayedInput.empty())
        next = m_delayedInput.front().first;
    if (!m_scheduled.empty())
        next = std::min(next, m_scheduled.begin()->first);
    return next == ServerTime::max() ? -1 : MsUntil(next);
}

void ServerLink::RunDueTasks() {
    while (!m_delayedInput.empty() && MsUntil(m_delayedInput.front().first) == 0) {
        const std::string bytes = std::move(m_delayedInput.front().second);
        m_delayedInput.pop_front();
        OnReceived(bytes);
    }
    // Tasks are removed before they run, because they may schedule or cancel others.
    while (!m_isClosing && !m_scheduled.empty() && MsUntil(m_scheduled.begin()->first) == 0)
        m_scheduled.extract(m_scheduled.begin()).mapped()();
}

void ServerLink::SendRaw(const void* data, u32 size) { m_unsent.append(static_cast<const char*>(data), size); }
