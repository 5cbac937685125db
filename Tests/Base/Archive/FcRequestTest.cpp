#include "Base/Archive/DnBloat.h"
#include "Base/Archive/FcPort.h"
#include "Base/Archive/FcProtocol.h"
#include "Base/Archive/FcRequest.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Image/ImgAtex.h"
#include "Engine/Map/Map.h"
#include "Engine/Model/MdlBloat.h"
#include "Engine/Model/MdlLoad.h"
#include "Host/HostClock.h"
#include "Host/HostThread.h"
#include "Practice/Character.h"
#include "Practice/ServerWorld.h"
#include "Tests/Host/HostTest.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Net/Bytes.h"
#include "Tests/Practice/TestFileServer.h"
#include "Tests/Seed.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>

namespace {

constexpr u32 NEW_LIST = TestFileServer::NEW_LIST;

// Text that packs well, or noise that doesn't.
std::vector<u8> MakeBytes(u32 size, bool isNoise = false) {
    std::vector<u8> bytes(size);
    u32 seed = size;
    for (u32 i = 0; i < size; ++i)
        bytes[i] = u8(isNoise ? (seed = seed * 1'664'525 + 1'013'904'223) >> 24 : i / 7 % 50 + 'A');
    return bytes;
}

// The file cache with an archive and a server of its own.
class Cache {
public:
    explicit Cache(ServerOptions options) { SetServer(std::move(options)); }
    ~Cache() { Stop(); }

    void SetServer(ServerOptions options) {
        Stop();
        m_server = std::make_unique<TestFileServer>(std::move(options));
        Start();
    }
    void Start() {
        m_archive = FileOpenArchive(m_folder.Path(u"Tv.dat").c_str(), ExeFileLoad | ExeFileWrite);
        FileSetDefaultArchive(m_archive);
        FcStoreClientPort(m_server->Port());
        DnBloatSetConverters({GrImageBloat, MapBloatFile, MdlBloat});
        FcInit(m_archive, false);
        FcSetMode({1});
    }
    void Fill(u32 count) {
        const HandlePtr<HArchive> archive(
            FileOpenArchive(m_folder.Path(u"Tv.dat").c_str(), ExeFileLoad | ExeFileWrite));
        FileArchiveSetAutoFlush(archive.get(), false);
        for (u32 i = 0; i < count; ++i) {
            const HandlePtr<HFile> file(FileOpenInArchive(archive.get(), 100'000 + i, 0, ExeFileWrite));
            FileWrite(file.get(), "text", 4);
        }
        FileArchiveSetAutoFlush(archive.get(), true);
    }
    // What a crash would leave
    bool IsOnDisk(u32 fileId) const {
        std::filesystem::copy_file(m_folder.native + "/Tv.dat", m_folder.native + "/Copy.dat",
                                   std::filesystem::copy_options::overwrite_existing);
        const HandlePtr<HArchive> copy(FileOpenArchive(m_folder.Path(u"Copy.dat").c_str(), ExeFileLoad | ExeFileWrite));
        return FileArchiveHasStream(copy.get(), fileId, 0);
    }
    u64 GetDiskSize() const { return std::filesystem::file_size(m_folder.native + "/Tv.dat"); }
    void LoseServer() { m_server.reset(); }
    void Stop() {
        if (!m_archive)
            return;
        FcShutdown();
        HandleClose(std::exchange(m_archive, nullptr));
    }

    // True when it is done in time.
    static bool Await(u32 request, u32 seconds = 10) {
        for (u32 ms = 0; ms < seconds * 1'000; ++ms) {
            if (FcGetRequestState(request) == FcState::Done)
                return true;
            HostSleep(1);
        }
        return false;
    }
    static bool Fetch(const std::vector<u32>& fileIds, u32 seconds = 10) {
        return Await(FcRequestFiles(fileIds, 2), seconds);
    }

    static std::vector<u8> Read(u32 fileId) {
        const HandlePtr<HFile> file(FileOpenId(fileId, ExeFileLoad));
        if (!file)
            return {};
        u32 size;
        auto* data = static_cast<const u8*>(FileLoad(file.get(), &size));
        const std::vector<u8> bytes(data, data + size);
        FileFreeLoaded(file.get(), const_cast<u8*>(data));
        return bytes;
    }

    std::string Requests() { return m_server->Requests(); }
    bool IsConnected() { return m_server->IsConnected(); }

private:
    TestFolder m_folder;
    std::unique_ptr<TestFileServer> m_server;
    HArchive m_archive = nullptr;
};

}  // namespace

TEST(FcRequest, GetsWhatTheArchiveLacks) {
    const std::vector<ServerFile> files = {
        {20'001, 30'001, MakeBytes(100)},
        {20'002, 30'002, MakeBytes(300'000), {20'003}},
        {20'003, 30'003, MakeBytes(200'000, true)},
        {20'004, 30'004, MakeBytes(1)},
    };
    Cache cache({.files = files, .listVersion = NEW_LIST});
    ASSERT_TRUE(cache.Fetch({20'001, 20'002, 777}));
    EXPECT_EQ(cache.Requests(), "16777218, 0\n30001, 0, 30003, 0, 30002, 0\n");
    for (const ServerFile& file : files)
        EXPECT_EQ(cache.Read(file.fileId), file.fileId == 20'004 ? std::vector<u8>() : file.bytes) << file.fileId;

    // The next start needs nothing more.
    cache.Stop();
    cache.Start();
    ASSERT_TRUE(cache.Fetch({20'001, 20'002}));
    EXPECT_EQ(cache.Requests(), "");
    EXPECT_EQ(cache.Read(20'002), files[1].bytes);
    EXPECT_EQ(cache.Read(20'003), files[2].bytes);
    ASSERT_TRUE(cache.Await(FcRequestFiles({}, 1, FcEverything)));
    EXPECT_EQ(cache.Requests(), "30004, 0\n");

    // Others use the port at which the server was found.
    const u32 port = FcLoadClientPort();
    FcStoreClientPort(port - 1);
    EXPECT_EQ(FcGetClientPort(), port);
}

static u64 GetBytesWritten() {
    std::ifstream io("/proc/self/io");
    std::string name;
    u64 value;
    while (io >> name >> value)
        if (name == "wchar:")
            return value;
    return 0;
}

// The tables of an archive with many files are large, and each commit writes them.
TEST(FcRequest, FilesThatComeShareACommit) {
    std::vector<ServerFile> files;
    for (u32 i = 0; i < 50; ++i)
        files.push_back({20'001 + i, 200'001 + i, MakeBytes(20'000 + i, true)});
    Cache cache({.files = files, .listVersion = NEW_LIST, .kilobytesPerSecond = 2'000});
    cache.Stop();
    cache.Fill(20'000);
    cache.Start();
    const u64 before = GetBytesWritten();
    const u32 beginMs = HostClockMs();
    EXPECT_TRUE(cache.Await(FcRequestFiles({}, 2, FcEverything)));
    cache.Stop();
    constexpr u64 fetched = 1'000'000, tables = 20'000 * 32;
    const u32 halfSeconds = (HostClockMs() - beginMs) / 500;        // a busy machine takes more of them
    EXPECT_LT(GetBytesWritten() - before, fetched + (5 + halfSeconds) * tables);
    cache.Start();
    EXPECT_EQ(cache.Read(20'050), files[49].bytes);
}

TEST(FcRequest, WhatIsNotUrgentWaitsAsItCame) {
    Cache cache({.files = {{20'001, 30'001, MakeBytes(5'000)}}, .listVersion = NEW_LIST});
    const u32 file = 20'001;
    const u32 request = FcRequestFiles({&file, 1}, 0);
    FcProgress progress = {};
    for (u32 ms = 0; ms < 10'000 && progress.finished < 2; ++ms, HostSleep(1))
        FcGetProgress(progress);
    EXPECT_EQ(progress.finished, 2u);                       // the list and the file
    EXPECT_NE(FcGetRequestState(request), FcState::Done);
    EXPECT_EQ(cache.Read(file), std::vector<u8>());
    cache.Requests();

    cache.Stop();                                           // also when it has not been looked at yet
    cache.Start();
    ASSERT_TRUE(cache.Fetch({file}));
    EXPECT_EQ(cache.Read(file), MakeBytes(5'000));
    EXPECT_EQ(cache.Requests(), "");
}

TEST(FcRequest, StoresFilesInTheFormInWhichTheyAreRead) {
    ModelFile figure;
    figure.materials = {{1}};
    CharacterAddSkeleton(figure);
    figure.meshes = CharacterMakePart(CHARACTER_PARTS[0], {}, true);
    const std::vector<u8> model = ModelWritePacked(figure), damaged = {'A', 'T', 'E', 'X', 0},
                          map = {'f', 'f', 'm', 'q', 3};
    Cache cache({.files = {{20'001, 30'001, model}, {20'002, 30'002, damaged}, {20'003, 30'003, map}},
                 .listVersion = NEW_LIST});
    ASSERT_TRUE(cache.Fetch({20'001, 20'002}));
    EXPECT_EQ(cache.Read(20'001), model);
    EXPECT_TRUE(FileArchiveHasStream(nullptr, 20'001, MDL_STREAM_BLOATED_MODEL));
    EXPECT_EQ(cache.Read(20'002), damaged);

    // Maps are only prepared where the game runs, and not while it is played.
    const u32 file = 20'003, request = FcRequestFiles({&file, 1}, 2);
    const auto canFinish = [&](bool isThrottled, u32 longestMs) {
        FcSetMode({1, isThrottled, isThrottled});
        for (u32 ms = 0; ms < longestMs && FcGetRequestState(request) != FcState::Done; ++ms, HostSleep(1))
            FcArchiveStep();
        return FcGetRequestState(request) == FcState::Done;
    };
    EXPECT_FALSE(canFinish(true, 300));
    EXPECT_TRUE(canFinish(false, 10'000));
    EXPECT_EQ(cache.Read(file), map);
}

// Many come while one plays, and each is looked at only when somebody travels there.
TEST(FcRequest, MapsThatWaitTakeTheRoomThatTheyCameWith) {
    std::vector<u8> map = MakeBytes(5'000'000);
    std::ranges::copy(std::to_array<u8>({'f', 'f', 'm', 'q', 3}), map.begin());
    Cache cache({.files = {{20'003, 30'003, map}}, .listVersion = NEW_LIST});
    FcSetMode({1, true, true});
    const u32 file = 20'003;
    FcRequestFiles({&file, 1}, 1);
    for (u32 ms = 0; ms < 10'000 && !FileArchiveHasStream(nullptr, 30'003, 255); ++ms)
        HostSleep(1);
    cache.Stop();
    cache.Start();
    EXPECT_LT(cache.GetDiskSize(), map.size() / 4);
    cache.Requests();
    const u32 request = FcRequestFiles({&file, 1}, 2);
    for (u32 ms = 0; ms < 10'000 && FcGetRequestState(request) != FcState::Done; ++ms, HostSleep(1))
        FcArchiveStep();
    EXPECT_EQ(cache.Requests(), "");
    EXPECT_EQ(cache.Read(file), map);
}

// It may be long since the last file has come.
TEST(FcRequest, WhatTheGamePreparesOutlivesACrash) {
    const u32 file = 20'003;
    Cache cache({.files = {{file, 30'003, {'f', 'f', 'm', 'q', 3}}}, .listVersion = NEW_LIST});
    const u32 request = FcRequestFiles({&file, 1}, 2);
    FcProgress progress = {};
    for (u32 ms = 0; ms < 10'000 && progress.finished < 2; ++ms, HostSleep(1))
        FcGetProgress(progress);
    HostSleep(600);
    for (u32 ms = 0; ms < 10'000 && FcGetRequestState(request) != FcState::Done; ++ms, HostSleep(1))
        FcArchiveStep();
    for (u32 ms = 0; ms < 30'000 && !cache.IsOnDisk(file); ms += 50)
        HostSleep(50);
    EXPECT_TRUE(cache.IsOnDisk(file));
}

// Pictures are prepared in steps while one plays. The program may end, or nobody want them any more, in the middle of
// one.
TEST(FcRequest, WhatIsHalfPreparedDoesNotKeepTheProgram) {
    constexpr u32 count = 40, enough = 12, side = 1'024;
    std::vector<u8> pixels(size_t(side) * side * 4);
    for (size_t i = 0; i < pixels.size(); ++i)
        pixels[i] = u8(i * 2'654'435'761u >> 24);
    const u8* levels[] = {pixels.data()};
    TArray<u8> atex;
    ASSERT_TRUE(ImgAtexWrite(levels, nullptr, IMG_DXT1, {side, side}, 1, atex));
    const std::vector<u8> picture(atex.begin(), atex.end());
    std::vector<ServerFile> files;
    std::vector<u32> wanted;
    for (u32 i = 0; i < count; ++i) {
        files.push_back({20'000 + i, 30'000 + i, picture});
        wanted.push_back(20'000 + i);
    }
    Cache cache({.files = files, .listVersion = NEW_LIST});
    FcSetMode({2, true, true});
    const u32 request = FcRequestFiles(wanted, 2);
    FcProgress progress = {};
    for (u32 ms = 0; ms < 20'000 && progress.finished < enough; ++ms, HostSleep(1))
        FcGetProgress(progress);
    FcCancelRequest(request);
    HostSleep(100);
    cache.Stop();
}

TEST(FcRequest, ANewVersionTakesTheOldOnesPlace) {
    ServerOptions options = {.files = {{20'001, 30'001, MakeBytes(100)}, {20'002, 30'002, MakeBytes(200)}},
                             .listVersion = NEW_LIST};
    Cache cache(options);
    ASSERT_TRUE(cache.Fetch({20'001, 20'002}));
    cache.Requests();
    options.files = {{20'001, 40'001, MakeBytes(300)}};
    ++options.listVersion;
    cache.SetServer(options);
    ASSERT_TRUE(cache.Fetch({20'001}));
    // The old versions are offered to make patches of.
    EXPECT_EQ(cache.Requests(), "16777219, 16777218\n40001, 30001\n");
    EXPECT_EQ(cache.Read(20'001), MakeBytes(300));
    EXPECT_EQ(cache.Read(20'002), std::vector<u8>());       // the servers have it no more
    for (u32 old : {30'001u, 30'001u | 1u << 31, 20'001u | 1u << 31, 30'002u, 30'002u | 1u << 31})
        EXPECT_FALSE(FileArchiveHasStream(nullptr, old, 0)) << old;
}

// What goes wrong the first time is asked for again.
TEST(FcRequest, GoesOnAfterAFault) {
    enum Fault { WRONG_CHECKSUM, NOT_PACKED_RIGHT, CUT };
    struct { Fault fault; const char* requests; } cases[] = {
        {WRONG_CHECKSUM, "30001, 0, 30002, 0\n30001, 0\n"},
        {NOT_PACKED_RIGHT, "30001, 0, 30002, 0\n30001, 0\n"},
        {CUT, "30001, 0, 30002, 0\n30001, 0, 30002, 0\n"},
    };
    for (const auto& c : cases) {
        const ServerFile file = {20'001, 30'001, MakeBytes(100'000, true)}, other = {20'002, 30'002, MakeBytes(100)};
        bool isFirst = true;
        ServerOptions options = {.files = {file, other}, .listVersion = NEW_LIST};
        options.answerFile = [&](ServerLink& link, const FcHeader* message) {
            u32 version;
            std::memcpy(&version, message + 1, 4);
            if (message->type != FC_REQUEST || version != file.versionId || !std::exchange(isFirst, false))
                return false;
            std::vector<u8> bytes = file.bytes;
            const u32 checksum = ServerFileChecksum(version, bytes);
            if (c.fault == WRONG_CHECKSUM)
                bytes[50'000] ^= 1;
            if (c.fault == CUT) {
                ServerFileSend(link, message->sequence, version, bytes, checksum, 40'000);
                link.Close();
                return true;
            }
            if (c.fault == NOT_PACKED_RIGHT)
                bytes = MakeBytes(100'000);                     // other bytes, which are packed
            ServerFileSend(link, message->sequence, version, bytes, checksum);
            ServerFileSend(link, message->sequence, other.versionId, other.bytes,
                           ServerFileChecksum(other.versionId, other.bytes));
            return true;
        };
        Cache cache(options);
        ASSERT_TRUE(cache.Fetch({}));
        ASSERT_TRUE(cache.Fetch({20'001, 20'002}, 30)) << c.fault;
        EXPECT_EQ(cache.Requests(), std::string("16777218, 0\n") + c.requests);
        EXPECT_EQ(cache.Read(20'001), file.bytes) << c.fault;
        EXPECT_EQ(cache.Read(20'002), other.bytes) << c.fault;
    }
}

// A file that is always damaged holds up nobody for ever, and a client can't work without the list.
// However long the line is broken: whoever waits for a long download is not told that there is no server.
TEST(FcRequest, AServerThatHasAnsweredIsSearchedForEver) {
    constexpr u32 longerThanTwoAttemptsMs = 23'000;
    Cache cache(
        {.files = {{20'001, 30'001, MakeBytes(100)}, {20'002, 30'002, MakeBytes(100)}}, .listVersion = NEW_LIST});
    ASSERT_TRUE(cache.Fetch({20'001}));
    cache.LoseServer();
    const u32 file = 20'002, request = FcRequestFiles({&file, 1}, 2);
    for (u32 ms = 0; ms < longerThanTwoAttemptsMs; ms += 100, HostSleep(100))
        ASSERT_NE(FcGetRequestState(request), FcState::Failed) << ms;
}

TEST(FcRequest, GivesUpWhatIsDamagedEverywhere) {
    for (const u32 damaged : {30'001u, NEW_LIST}) {
        ServerOptions options = {.files = {{20'001, 30'001, MakeBytes(100)}}, .listVersion = NEW_LIST};
        options.answerFile = [&](ServerLink& link, const FcHeader* message) {
            u32 version;
            std::memcpy(&version, message + 1, 4);
            if (message->type != FC_REQUEST || version != damaged)
                return false;
            ServerFileSend(link, message->sequence, version, MakeBytes(100), 1);
            return true;
        };
        Cache cache(options);
        const u32 file = 20'001, request = FcRequestFiles({&file, 1}, 2);
        FcState state = {};
        for (u32 ms = 0; ms < 60'000 && state != FcState::Done && state != FcState::Failed; ++ms, HostSleep(1))
            state = FcGetRequestState(request);
        EXPECT_EQ(state, damaged == NEW_LIST ? FcState::Failed : FcState::Done);
        EXPECT_EQ(cache.Read(file), std::vector<u8>());
    }
}

// A server has no way to say that it lacks a file. This one hangs up.
TEST(FcRequest, GivesUpWhatIsListedAndNeverSent) {
    ServerOptions options = {.files = {{20'001, 30'001, MakeBytes(100)}, {20'002, 30'002, MakeBytes(100)}},
                             .listVersion = NEW_LIST};
    options.answerFile = [](ServerLink& link, const FcHeader* message) {
        u32 version;
        std::memcpy(&version, message + 1, 4);
        const bool isLacking = message->type == FC_REQUEST && version == 30'001;
        if (isLacking)
            link.Close();
        return isLacking;
    };
    Cache cache(options);
    EXPECT_TRUE(cache.Fetch({20'001, 20'002}, 60));
    EXPECT_EQ(cache.Read(20'001), std::vector<u8>());
    EXPECT_EQ(cache.Read(20'002), MakeBytes(100));
}

// What the server owes already is recalled for it, and comes afterwards. This one has begun with nothing yet. One of
// the two may depend on the other, so they keep their order.
TEST(FcRequest, WhatIsUrgentOvertakesTheRest) {
    ServerOptions options = {.listVersion = NEW_LIST};
    std::vector<u32> all;
    for (u32 i = 1; i <= 40; ++i) {
        options.files.push_back({20'000 + i, 30'000 + i, MakeBytes(i)});
        all.push_back(20'000 + i);
    }
    options.answerFile = [isWaiting = true](ServerLink&, const FcHeader* message) mutable {
        isWaiting = isWaiting && message->type != FC_FLUSH;
        if (!isWaiting || message->type != FC_REQUEST)
            return false;
        u32 version;
        std::memcpy(&version, message + 1, sizeof version);
        return version != NEW_LIST;
    };
    Cache cache(options);
    ASSERT_TRUE(cache.Fetch({}));
    const u32 request = FcRequestFiles(all, 1);
    std::string owed;
    for (u32 ms = 0; ms < 10'000 && std::ranges::count(owed, '\n') < 3; ++ms, HostSleep(1))
        owed += cache.Requests();                           // the list, and twice 16 files
    EXPECT_TRUE(cache.Fetch({20'020, 20'040}));
    EXPECT_TRUE(cache.Await(request));
    EXPECT_THAT(cache.Requests(), testing::StartsWith("30020, 0, 30040, 0, 30001, 0, 30002, 0, "));
    for (const ServerFile& file : options.files)
        EXPECT_EQ(cache.Read(file.fileId), file.bytes);
}

// One that takes the connection and says nothing is no server.
TEST(FcRequest, DoesNotWaitForASilentServer) {
    Cache cache({.answerFile = [](ServerLink&, const FcHeader*) { return true; }});
    u32 build;
    FcState state = {};
    for (u32 ms = 0; ms < 45'000 && state != FcState::Failed; ++ms, HostSleep(1))
        state = FcGetServerState(&build);
    EXPECT_EQ(state, FcState::Failed);
}

// The server sends no more than the window until it hears that this has come. When the game begins the window shrinks
// below what is open.
TEST(FcRequest, AFileComesOnWhenTheGameBegins) {
    constexpr u32 version = 30'001;
    const std::vector<u8> noise = MakeBytes(100'000, true);
    u32 window = 10'000, open = 0, sent = 0;                // of the first one, the rest is still on the line
    std::atomic<u32> sentBytes = 0;
    ServerOptions options = {.files = {{20'001, version, noise}}, .listVersion = NEW_LIST};
    options.answerFile = [&](ServerLink& link, const FcHeader* message) {
        constexpr u32 pieceSize = 500;
        u32 words[2] = {};
        std::memcpy(words, message + 1, std::min<size_t>(sizeof words, message->size - sizeof *message));
        if (message->type == FC_REQUEST && words[0] == version) {
            const FcFileMessage file = {{message->sequence, FC_FILE, sizeof file}, version, u32(noise.size()),
                                        u32(noise.size()), ServerFileChecksum(version, noise)};
            link.SendRaw(&file, sizeof file);
            sent = 1;
        } else if (message->type == FC_ACKNOWLEDGE) {
            open -= std::min(open, words[0]);
        } else if (message->type == FC_WINDOW) {
            window = words[1];
        }
        if (!sent)
            return false;
        while (sent - 1 < noise.size() && open < window) {
            const u32 size = std::min({pieceSize, window - open, u32(noise.size()) + 1 - sent});
            const FcHeader header = {message->sequence, FC_DATA, u16(sizeof header + size)};
            link.SendRaw(&header, sizeof header);
            link.SendRaw(&noise[sent - 1], size);
            sent += size;
            open += size;
        }
        sentBytes = sent;
        return true;
    };
    Cache cache(options);
    const u32 file = 20'001, request = FcRequestFiles({&file, 1}, 2);
    while (sentBytes < 10'000)
        HostSleep(1);
    FcSetMode({1, false, true});
    EXPECT_TRUE(cache.Await(request));
    EXPECT_EQ(cache.Read(file), noise);
}

TEST(FcRequest, HangsUpWhenTheServerBreaksTheProtocol) {
    const std::string file = "F2 05 1400 02000001 10000000 10000000 00000000 ";       // 16 bytes of the list
    const struct { const char* fault; std::string answer; bool isFault = true; } cases[] = {
        {"none",
         "F1 01 0800 00000000  F2 09 0400  F2 02 2000 00000000 02000001 0ECB0500 00000000 00000000 00000000 00000000",
         false},
        {"number", "F3 09 0400"},
        {"short message", "F2 09 0300"},
        {"long message", "F2 06 0580"},
        {"type", "F2 04 0400"},
        {"short versions", "F2 02 0800 00000000"},
        {"no list", "F2 02 2000 00000000 00000000 0ECB0500 00000000 00000000 00000000 0ECB0500"},
        {"no build", "F2 02 2000 00000000 02000001 00000000 00000000 00000000 00000000 00000000"},
        {"short file", "F2 05 1000 02000001 10000000 10000000"},
        {"empty file", "F2 05 1400 02000001 00000000 10000000 00000000"},
        {"large file", "F2 05 1400 02000001 10000000 0100F003 00000000"},
        {"two files", file + file},
        {"data without a file", "F2 06 0500 00"},
        {"no data", file + "F2 06 0400"},
        {"too much data", file + "F2 06 1500 0000000000000000000000000000000000"},
        {"a file that nobody wants", "F2 05 1400 03000001 01000000 01000000 00000000  F2 06 0500 00"},
        {"short flush", "F2 0F 0400"},
    };
    for (const auto& c : cases) {
        ServerOptions options = {.files = {{20'001, 30'001, MakeBytes(100)}}, .listVersion = NEW_LIST};
        options.answerFile = [&](ServerLink& link, const FcHeader* message) {
            if (message->type != FC_REQUEST)
                return false;
            const std::string answer = Bytes(c.answer);
            link.SendRaw(answer.data(), u32(answer.size()));
            return true;
        };
        Cache cache(std::move(options));
        const u32 fileId = 20'001;
        FcRequestFiles({&fileId, 1}, 2);
        u32 ms = 0;
        while (cache.Requests().empty() && ++ms < 10'000)
            HostSleep(1);
        for (ms = 0; cache.IsConnected() && ++ms < (c.isFault ? 10'000u : 100u);)
            HostSleep(1);
        EXPECT_EQ(!cache.IsConnected(), c.isFault) << c.fault;
    }
}

TEST(FcRequestDeathTest, SaysThatTheDiskIsFull) {
    const TestFolder takesTheCacheAlong;
    EXPECT_EXIT({
        Cache cache({.files = {{20'001, 30'001, MakeBytes(100'000, true)}}, .listVersion = NEW_LIST});
        HostTestDiskFull(true);
        cache.Fetch({20'001});
    }, testing::ExitedWithCode(1), "Disk full!");
}

// Whatever a server says: pieces of the protocol in any order, most of them slightly wrong.
TEST(FcRequest, LivesThroughAnyAnswer) {
    std::mt19937 random(TestSeed());
    const std::string pieces[] = {
        "F2 01 0800 00000000", "F2 09 0400", "F2 0F 0800 01750000", "F2 06 0900 0102030405", "F2 06 0400",
        "F2 02 2000 00000000 02000001 0ECB0500 00000000 00000000 00000000 0ECB0500",
        "F2 05 1400 02000001 10000000 10000000 00000000", "F2 05 1400 31750000 05000000 05000000 00000000",
        "F2 06 FF05 00", "F2 06 1400 00000000 31750000 214E0000 00000000",
    };
    for (u32 run = 0; run < 100; ++run) {
        ServerOptions options = {.files = {{20'001, 30'001, MakeBytes(100)}}, .listVersion = NEW_LIST};
        options.answerFile = [&](ServerLink& link, const FcHeader* message) {
            if (message->type != FC_REQUEST || random() % 4 == 0)
                return false;
            for (u32 count = random() % 8; count; --count) {
                std::string piece = Bytes(pieces[random() % std::size(pieces)]);
                if (random() % 3 == 0)
                    piece[random() % piece.size()] = char(random());
                link.SendRaw(piece.data(), u32(piece.size()));
            }
            return true;
        };
        Cache cache(std::move(options));
        const u32 fileId = 20'001;
        FcRequestFiles({&fileId, 1}, 2);
        HostSleep(run % 30);
        FcProgress progress;
        FcGetProgress(progress);
        EXPECT_LE(progress.finished, progress.created);
        EXPECT_LE(progress.destroyed, progress.finished);
    }
}
