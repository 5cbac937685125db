#pragma once
#include "Base/Crypt/Rc4.h"
#include "Net/Msg/MsgTable.h"
#include "Practice/Server.h"
#include "Practice/ServerAgents.h"

#include <deque>
#include <map>

// One connection to the practice servers. What the client says first tells which of them it wants.

struct ServerWantedFile { u32 versionId, baseId; };     // of the second one, the client has the bytes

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
    bool HasOutput() const { return !m_unsent.empty() && MsUntil(m_resumes) == 0; }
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
    void SendEncoded(std::vector<u8> bytes);            // its code, and the fields as they travel; lost before the key exchange
    void Later(u32 ms, std::function<void()> what);     // unless the connection has ended by then
    void ForgetLater() { m_later.clear(); }
    int  MsToNext() const;                              // as poll takes it: -1 when nothing waits
    void RunDue();
    void SendRaw(const void* data, u32 size);           // past the cipher
    void Close() { m_isClosing = true; }                // when everything is sent
    void Reset();                                       // at once, with an error for the client

    ServerWorld& world;
    std::u16string account;                             // who has logged in
    struct GameHeader { u32 a, b, c, d, e; } game = {}; // what the client said when it joined
    ServerVisit visit;
    ServerCompany company;
    std::deque<ServerWantedFile> wantedFiles;           // that the file server is still to send
    u8 fileSequence = 0;                                // of the client's newest message to it

private:
    static int MsUntil(ServerTime time);
    void Hear(const std::string& bytes);
    bool TakeHeader();
    bool TakeKeyRecord();
    bool TakeMessages();
    static bool OnMessage(const u32* record, void* link);
    static bool OnSent(const u32* record, void* link);
    void Log(char direction, const u32* record, const MsgFormat& format);
    friend void ServerRegisterMessages();

    const int m_socket;
    const ServerOptions& m_options;
    ServerKind m_kind = ServerKind::Unknown;
    bool m_isCreation = false;                          // a game server, but for making a character
    bool m_isClosing = false, m_isOver = false;
    std::deque<std::pair<ServerTime, std::string>> m_underWay;  // from the client, with the time of arrival
    std::string m_received, m_unsent;
    std::multimap<ServerTime, std::function<void()>> m_later;
    ServerTime m_resumes = {};                          // a slow line is busy until then
    bool m_isEnciphered = false;
    Rc4 m_fromClient, m_toClient;
    MsgProtocol* m_protocol = nullptr;
    MsgProtocol* m_echoProtocol = nullptr;
    std::unique_ptr<MsgDecoder> m_decoder, m_echo;      // the second reads what is sent, for the log
};
