/*
 * Joins game servers and checks which results the client reports when a join succeeds, fails, is
 * cancelled or is replaced by another, and when the connection ends. Join waits for the result of
 * connecting; the end of a connection arrives as a separate event. Client calls run inside net.Do,
 * and the server's links are touched inside net.server.Do.
 */
#include "Net/Conn/GcGame.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/MsgNames.h"
#include "Tests/Net/Conn/NetStage.h"

#include <arpa/inet.h>

namespace {

const HostAddress LOCAL_ADDRESS = {AF_INET, 0, htonl(INADDR_LOOPBACK), {}};

// Returns the result of connecting to the game server.
u32 Join(NetStage& net) {
    net.Do([] { GcConnectGameServer(1, 2, LOCAL_ADDRESS, 3, 4, 5); });
    return net.WaitForResult(GcEventGameServer).result;
}

void RunOnGameServer(NetStage& net, std::function<void(ServerLink& link)> action) {
    net.server.Do([&] {
        net.server.ForEachLink([&](ServerLink& link) {
            // The server's links may be of other kinds too, and those must stay as they are.
            if (link.Kind() == ServerKind::Game)
                action(link);
        });
    });
}

}  // namespace

TEST(GameServer, ReportsFirstReasonForClosing) {
    // A reason other than 0 is passed on, so 42 arrives as 42. A reason of 0 is reported as a lost
    // link.
    const struct { std::function<void(ServerLink& link)> closeConnection; u32 status; } cases[] = {
        {[](ServerLink& link) { link.Close(); }, GcResultLinkLost},
        {[](ServerLink& link) { link.Send(MSG_DISCONNECT, 42); }, 42},
        {[](ServerLink& link) { link.Send(MSG_DISCONNECT, 0); }, GcResultLinkLost},
        {[](ServerLink& link) { link.SendRaw(std::string(9000, 'x').data(), 9000); }, GcResultLinkLost},
    };
    NetStage net;
    for (const auto& c : cases) {
        ASSERT_EQ(Join(net), 0u);
        RunOnGameServer(net, c.closeConnection);
        EXPECT_EQ(net.WaitForResult(GcEventGameServerClosed), c.status);
    }
}

TEST(GameServer, JoinsNextServerAfterPreviousIsClosed) {
    // The server doesn't close the connection when the client leaves, so the client has to.
    NetStage net(
        {.server = {.answer = [](ServerLink&, const u32* record) { return record[0] == REQUEST_LEAVE_GAME; }}});
    ASSERT_EQ(Join(net), 0u);
    net.Do([] { GcConnectGameServer(6, 7, LOCAL_ADDRESS, 8, 9, 10); });
    EXPECT_TRUE(net.WaitUntil([&] { return net.Log().find("leave") != std::string::npos; }));
    // The second join has to wait while the old link is still open.
    net.Do([] { EXPECT_TRUE(GcGamePending()); });
    net.AdvanceTime(4000);
    EXPECT_EQ(net.WaitForResult(GcEventGameServer).a, 6u);
    EXPECT_EQ(net.WaitForResult(GcEventGameServerClosed), GcResultCancelled);
    // The second join's numbers give 6 * 100 + 9 * 10 + 10 = 700; those of the first would give
    // 145.
    RunOnGameServer(net, [](ServerLink& link) { EXPECT_EQ(link.game.a * 100 + link.game.d * 10 + link.game.e, 700u); });
}

TEST(GameServer, ReportsUnreachableServer) {
    u16 closedPort;
    {
        // The server is gone after this block, which leaves a port where nothing listens.
        const Server closedServer;
        closedPort = closedServer.Port();
    }
    NetStage net({.otherPort = closedPort});
    EXPECT_EQ(Join(net), GcResultNoGameServer);
    // Both calls run in one step, so the join is cancelled before its failure can be reported.
    net.Do([] { GcConnectGameServer(1, 2, LOCAL_ADDRESS, 3, 4, 5), GcCancelRequest(GcTypeGameServer); });
    EXPECT_EQ(net.WaitForResult(GcEventGameServer).result, GcResultCancelled);
}

TEST(GameServer, CancelledConnectionDoesNotDelayNext) {
    NetStage net;
    for (u32 i = 0; i < 20; ++i) {
        net.ClearLog();
        net.Do([] {
            GcConnectGameServer(1, 2, LOCAL_ADDRESS, 3, 4, 5);
            GcConnectGameServer(6, 7, LOCAL_ADDRESS, 8, 9, 10);
        });
        // Results come in the order of the joins: the replaced one first.
        EXPECT_EQ(net.WaitForResult(GcEventGameServer).result, GcResultCancelled);
        ASSERT_EQ(net.WaitForResult(GcEventGameServer).a, 6u) << i;
    }
}
