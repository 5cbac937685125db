#pragma once
#include "Base/Crypt/Rc4.h"
#include "Net/Msg/MsgTable.h"
#include "Practice/Server.h"
#include "Practice/ServerAgents.h"

#include <deque>
#include <map>

// One connection to the practice servers. What the client says first tells which of them it wants.

struct ServerRequestedFile { u32 versionId, baseId; };    // of the second one, the client has the bytes

enum class ServerKind { Unknown, File, Auth, Game };
struct ServerWorld;

void ServerRegisterMessages();                          // before the first link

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

    // A message by its code, with a number, text or address for each field.
    template <typename... T>
    void Send(u32 code, const T&... values) {
        const MsgArg words[] = {code, MsgToArg(values)...};
        SendArgs(words);
    }
    void SendArgs(std::span<const MsgArg> words);
    void SendEncoded(std::vector<u8> bytes);              // its code, and the fields as they travel; lost before the key exchange
    void Schedule(u32 ms, std::function<void()> what);    // unless the connection has ended by then
    void ForgetLater() { m_scheduled.clear(); }
    int  MsToNextTask() const;                          // as poll takes it: -1 when nothing waits
    void RunDueTasks();
    void SendRaw(const void* data, u32 size);           // past the cipher
    void Close() { m_isClosing = true; }                // when everything is sent
    void Reset();                                       // at once, with an error for the client

    ServerWorld& world;
    std::u16string account;                               // who has logged in
    struct GameHeader { u32 a, map, c, d, e; } game = {}; // what the client said when it joined
    ServerVisit visit;
    ServerParty company;
    std::deque<ServerRequestedFile> requestedFiles;     // that the file server is still to send
    u8 fileSequence = 0;                                // of the client's newest message to it

private:
    static int MsUntil(ServerTime time);
    void OnReceived(const std::string& bytes);
    bool ReadHeader();
    bool ReadKeyRecord();
    bool ReadMessages();
    static bool OnMessage(const u32* record, void* link);
    static bool OnSent(const u32* record, void* link);
    void Log(char direction, const u32* record, const MsgFormat& format);
    friend void ServerRegisterMessages();

    const int m_socket;
    const ServerOptions& m_options;
    ServerKind m_kind = ServerKind::Unknown;
    bool m_isCreation = false;                          // a game server, but for making a character
    bool m_isClosing = false, m_isOver = false;
    std::deque<std::pair<ServerTime, std::string>> m_delayedInput;  // from the client, with the time of arrival
    std::string m_received, m_unsent;
    std::multimap<ServerTime, std::function<void()>> m_scheduled;
    ServerTime m_nextSendTime = {};                     // a slow line is busy until then
    bool m_isEncrypted = false;
    Rc4 m_fromClient, m_toClient;
    MsgProtocol* m_protocol = nullptr;
    MsgProtocol* m_logProtocol = nullptr;
    std::unique_ptr<MsgDecoder> m_decoder, m_logDecoder;    // the second reads what is sent, for the log
};
