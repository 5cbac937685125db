/*
 * Starts a client whose archive has lost one map and lets a practice server supply it through
 * AnswerFile. The fixture copies the map's bytes and version into file-level variables before
 * deleting it, and AnswerFile serves the download from that copy. One test lets the answer
 * through; the other holds it back and cancels on the loading screen.
 */
#include "Base/Archive/FcPort.h"
#include "Base/Archive/FcProtocol.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Patcher/DnRequest.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Map/MapInt.h"
#include "Host/HostTestSystem.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"
#include "Ui/UiApi.h"

#include <atomic>
#include <cstring>

// A player who is faster than the download: the archive still lacks the map.

namespace {

std::vector<u8> s_map;
u32 s_version;
std::atomic<bool> s_isHeldBack;
std::atomic<u32> s_requests;

// Claims a request for the map even while the answer is held back: it is counted, nothing is sent,
// and the client keeps waiting.
bool AnswerFile(ServerLink& link, const FcHeader* message) {
    u32 version = 0;
    if (message->type == FC_REQUEST)
        std::memcpy(&version, message + 1, sizeof version);
    if (version != s_version)
        return false;
    ++s_requests;
    if (!s_isHeldBack)
        ServerFileSend(link, message->sequence, version, s_map, ServerFileChecksum(version, s_map));
    return true;
}

class LateMap : public testing::Test, protected Player {
protected:
    LateMap() : Player(0, {.answerFile = AnswerFile}) {
        for (const char* name : {"File1.practice.test", "File1.practice.test."})
            HostTestHost(name, 0x0100007F);
        EXPECT_TRUE(DnArchiveOpen(NetPath(u"Tv.dat").c_str()));
        DnEnable(true);
        net.Do([&] {
            // The version and the bytes have to be read before the two deletions below, or there
            // would be nothing to serve.
            u32 id;
            ASSERT_TRUE(FileArchiveGetInfo(nullptr, WORLD_MAP, &id, &s_version));
            const HandlePtr<HFile> file(FileOpenId(WORLD_MAP, ExeFileLoad));
            u32 size;
            u8* bytes = static_cast<u8*>(FileLoad(file.get(), &size));
            s_map.assign(bytes, bytes + size);
            FileFreeLoaded(file.get(), bytes);
            FileArchiveDelete(nullptr, WORLD_MAP);
            FileArchiveDelete(nullptr, s_version);
            FcStoreClientPort(net.server.Port());
            EXPECT_TRUE(DnRun({}));
        });
        s_requests = 0;
    }
    ~LateMap() {
        net.Do(DnForgetRequests);
        net.Window().End();
        DnShutdown();
    }

    void ChoosesACharacter(bool mapIsHeldBack) {
        s_isHeldBack = mapIsHeldBack;
        LogsIn(u"ann@practice");
        Clicks("\"Play\"");
    }
};

}  // namespace

TEST_F(LateMap, IsWaitedFor) {
    ChoosesACharacter(false);
    ASSERT_TRUE(Until([] { return GmViewGetFrame() && AgExists(SERVER_OWN_AGENT); })) << Drawn();
    // A higher count would mean that the client asked for the same file more than once.
    EXPECT_EQ(s_requests, 1u);
    net.Do([] { EXPECT_GT(PropsGetCount(*MapGetCurrent()->props), 0u) << "an empty plain"; });
}

TEST_F(LateMap, CanBeGivenUp) {
    ChoosesACharacter(true);
    ASSERT_TRUE(Until([] { return UiApiGetScreenKind() == UI_SCREEN_LOADING; }));
    // Lets 200 steps of 100 pass without an answer, so Cancel is tried after a long wait.
    for (u32 i = 0; i < 200; ++i)
        net.Pass(100);
    Clicks("\"Cancel\"");
    EXPECT_TRUE(Until([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << Drawn();
}
