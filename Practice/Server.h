#pragma once
#include "Host/HostNet.h"

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

class ServerLink;
struct FcHeader;

// The servers of the practice world: a file server, an auth server and a game server behind one port of this machine,
// as the client expects them. They run on a thread of their own.

// A content file for clients whose archive lacks it. Its version is never below its file id.
struct ServerFile {
    u32 fileId, versionId;
    std::vector<u8>  bytes;
    std::vector<u32> dependencies = {};                 // file ids
};

struct ServerOptions {
    u16 port = 0;                                       // 0: any free one

    // What the file server has. The list of the files is a file itself; its version changes with it. The practice
    // archive holds version 0x01000001, which names all that is there.
    std::vector<ServerFile> files = {};
    u32 listVersion = 0x01000001;
    std::vector<ServerFile> oldFiles = {};              // earlier versions; whoever has one gets a patch of it
    u32 build = 379662;                                 // the newest program, with that version among the files
    std::vector<u8> news = {};                          // the file of the login screen's news
    // The maps by their files, as the client has them. On others one walks through everything.
    std::map<u32, std::vector<u8>> maps = {};
    u32 kilobytesPerSecond = 0;                         // not 0: what the line to the file server carries
    u32 lagMs = 0;                                      // from a word of the client to the answer

    std::string accounts = {};                          // the file that keeps them; without one they go with the server

    // One line for each message that comes and goes. Called on the server's thread.
    std::function<void(const std::string& line)> log;

    // For tests. They see every message before it is answered; true: there is no other answer.
    std::function<bool(ServerLink& link, const u32* record)> answer;
    std::function<bool(ServerLink& link, const FcHeader* message)> answerFile;
    u32  piece = 0;                                     // not 0: all that is sent leaves in pieces of so many bytes
};

class Server {
public:
    explicit Server(ServerOptions options = {});
    ~Server();
    Server(const Server&) = delete;
    Server& operator=(const Server&) = delete;

    HostAddress Address() const;
    u16 Port() const;                                   // 0: the port was not free

    void Do(const std::function<void()>& what);         // on the server's thread, while the caller waits
    bool Wake();                                        // when the clock has jumped; false: nothing was due yet
    void ForEachLink(const std::function<void(ServerLink& link)>& visit);   // inside Do

private:
    struct State;
    const std::unique_ptr<State> m_state;
};
