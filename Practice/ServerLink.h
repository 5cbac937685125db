#pragma once
#include "Base/Crypt/Rc4.h"
#include "Net/Msg/MsgTable.h"
#include "Practice/Server.h"
#include "Practice/ServerAgents.h"

#include <deque>
#include <map>
#include <random>

// A connection to the practice servers. Its first bytes determine which of the servers the client wants.

struct ServerRequestedFile { u32 versionId, baseId; };  // the client already has the version `baseId`

enum class ServerKind { Unknown, File, Auth, Game };
struct ServerWorld;

void ServerRegisterMessages();                          // must be called before the first ServerLink is created

class ServerLink {
public:
    ServerLink(int socket, const ServerOptions& options, ServerWorld& world);
    ~ServerLink();

    ServerKind Kind() const { return m_kind; }
    const ServerOptions& Options() const { return m_options; }
    int  Socket() const { return m_socket; }
    bool IsOver() const { return m_isOver || (m_isClosing && m_unsent.empty()); }
    bool HasOutput() const { return !m_unsent.empty() && MsUntil(m_nextSendTime) == 0; }
    bool IsSending() const { return !m_unsent.empty(); }
    void OnReadable();
    void OnWritable();

    // Sends a message with this code. Each field is a number, a string or an address.
    template <typename... T>
    void Send(u32 code, const T&... values) {
        const MsgArg args[] = {code, MsgToArg(values)...};
        SendArgs(args);
    }
    void SendArgs(std::span<const MsgArg> args);
    // Sends an encoded message: its code and fields. Discards it if the keys haven't been exchanged yet.
    void SendEncoded(std::vector<u8> bytes);
    void SendRaw(const void* data, u32 size);           // without encryption

    // Calls the task after a delay, unless the connection has ended by then.
    void Schedule(u32 ms, std::function<void()> task);
    void CancelScheduled() { m_scheduled.clear(); }     // cancels all scheduled tasks
    int  MsToNextTask() const;                          // returns -1 if nothing is pending
    void RunDueTasks();

    void Close() { m_isClosing = true; }                // ends the connection when everything is sent
    void Reset();                                       // ends it immediately; the client gets an error

    ServerWorld& world;
    std::u16string account;                               // empty before the login
    // The values that the client passes on to the game server in its first bytes. Only `map` is used outside of tests.
    struct GameHeader { u32 a, map, c, d, e; u8 characterKey[16]; } game = {};
    ServerVisit visit;
    ServerParty company;
    std::minstd_rand dice;                              // decides damage and other chances
    std::deque<ServerRequestedFile> requestedFiles;     // files that the file server still has to send
    u8 fileSequence = 0;                                // of the latest message to the file server

private:
    static int MsUntil(ServerTime time);
    void OnReceived(const std::string& bytes);
    bool ReadHeader();
    void ReadGameHeader();
    bool ReadKeyRecord();
    void StartSession();
    bool ReadMessages();
    static bool OnMessage(const u32* record, void* link);
    static bool OnSent(const u32* record, void* link);
    void Log(char direction, const u32* record, const MsgFormat& format);
    // Registers messages of the client with sending and receiving swapped. A copy, which isn't swapped, decodes sent
    // messages for the log.
    static void RegisterSwapped(u32 protocol, std::span<const MsgTables* const> clientTables);
    friend void ServerRegisterMessages();

    const int m_socket;
    const ServerOptions& m_options;
    ServerKind m_kind = ServerKind::Unknown;
    bool m_isCreation = false;                          // the game server creates a character on this connection
    bool m_isClosing = false, m_isOver = false;
    std::deque<std::pair<ServerTime, std::string>> m_delayedInput;  // with the time at which to handle it
    std::string m_received, m_unsent;
    std::multimap<ServerTime, std::function<void()>> m_scheduled;
    ServerTime m_nextSendTime = {};                     // limits the speed of the file server
    bool m_isEncrypted = false;
    Rc4 m_fromClient, m_toClient;
    MsgProtocol* m_protocol = nullptr;
    MsgProtocol* m_logProtocol = nullptr;
    std::unique_ptr<MsgDecoder> m_decoder, m_logDecoder;    // the second one decodes sent messages for the log
};
