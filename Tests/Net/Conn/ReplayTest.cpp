/*
 * Logs in twice with the same callback, first recording the session to a file and then replaying
 * it, and checks the account after both.
 */
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/GcPortal.h"
#include "Tests/Net/Conn/NetStage.h"

// A recorded session can be replayed without a server, and leads to the same account.
TEST(Replay, ReproducesLoginWithoutServer) {
    const std::u16string path = NetPath(u"session");
    const auto logInAfterHello = [](u32 event) {
        if (event == GcEventHello)
            GcLoginPortal(u"ann", u"secret", nullptr, u"");
    };
    {
        // The inner scope destroys the recording stage before the replay opens its file.
        NetStage net({.record = path.c_str(), .screen = logInAfterHello});
        EXPECT_EQ(net.WaitForResult(GcEventLogin).result, 0u);
    }
    ASSERT_EQ(g_account.characters.size(), 1u);
    NetStage net({.replay = path.c_str(), .screen = logInAfterHello});
    EXPECT_EQ(net.WaitForResult(GcEventLogin).result, 0u);
    // Nothing reached a server during the replay.
    EXPECT_EQ(net.Log(), "");
    EXPECT_EQ(g_account.characters.size(), 1u);
    EXPECT_EQ(std::u16string(g_account.characterName), u"Ada Practice");
}
