#pragma once
#include "Host/HostNet.h"

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

class ServerLink;
struct FcHeader;

// The servers of the practice world: a file server, an auth server and a game server. They share one port of this
// machine, as the client expects, and run on a thread of their own.

// A content file that the file server sends to clients whose archive lacks it. `versionId` can't be less than `fileId`,
// because clients take the larger id of a stored file for its version.
struct ServerFile {
    u32 fileId, versionId;
    std::vector<u8>  bytes;
    std::vector<u32> dependencies = {};                 // file ids
};

struct ServerOptions {
    u16 port = 0;                                       // 0: any free one

    // The files of the file server. Their list is a file itself, and gets a new version when it changes. The practice
    // archive already contains version 0x01000001 and all files that it lists.
    std::vector<ServerFile> files = {};
    u32 listVersion = 0x01000001;
    std::vector<ServerFile> oldFiles = {};              // earlier versions; clients that have one receive a patch
    u32 build = 379662;                                 // number of the newest program, and version of its file
    std::vector<u8> news = {};                          // the file with the news of the login screen
    // The map files, by file id. On a map that is missing here, characters walk through obstacles.
    std::map<u32, std::vector<u8>> maps = {};
    u32 kilobytesPerSecond = 0;                         // limits the speed of the file server; 0: no limit
    u32 lagMs = 0;                                      // delays everything that the client sends
    u32 seed = 0;                                       // of the random numbers, such as damage; 0: a new one each time

    std::string accounts = {};                          // the file that stores the accounts; empty: they aren't stored

    // Receives a line for each message that is sent or received. Called on the servers' thread.
    std::function<void(const std::string& line)> log;
    bool logsBytesAndSecrets = false;                   // for tests: the log leaves nothing out; see ServerText.h

    // For tests: called for each message of a client. Return true to prevent the servers from handling it.
    std::function<bool(ServerLink& link, const u32* record)> answer;
    std::function<bool(ServerLink& link, const FcHeader* message)> answerFile;
    u32  piece = 0;                                     // the maximum number of bytes to send at a time; 0: no limit
};

class Server {
public:
    explicit Server(ServerOptions options = {});
    ~Server();
    Server(const Server&) = delete;
    Server& operator=(const Server&) = delete;

    HostAddress Address() const;
    u16 Port() const;                                   // 0: the requested port is in use

    // Runs the task on the servers' thread and waits until it is done.
    void Do(const std::function<void()>& task);
    // Tests call this after they have moved the clock. Returns false if the servers have nothing to do yet.
    bool Wake();
    // Must be called within Do.
    void ForEachLink(const std::function<void(ServerLink& link)>& visit);

private:
    struct State;
    const std::unique_ptr<State> m_state;
};
