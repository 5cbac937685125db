/*
 * Runs the real file cache against a test server in the same process, from the request of a file
 * to its conversion and storage in an archive. TestCache owns the folder, the server and the
 * archive, and can restart the client on the same archive to show what was really stored. Most
 * tests request files, poll the state or progress, and compare the files and the server's log of
 * requests. A test can set answerFile to replace the server's response: it returns true if it has
 * handled the message, and false to let the server answer as usual.
 */
#include "Base/Archive/DnBloat.h"
#include "Base/Archive/FcPort.h"
#include "Base/Archive/FcProtocol.h"
#include "Base/Archive/FcRequest.h"
#include "Base/Platform/Prop.h"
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

// Returns text that compresses well, or noise that doesn't.
std::vector<u8> MakeBytes(u32 size, bool isNoise = false) {
    std::vector<u8> bytes(size);
    // The size is the seed, so the same size gives the same bytes and tests can call this again to
    // get the expected content.
    u32 random = size;
    for (u32 i = 0; i < size; ++i) {
        random = random * 1'664'525 + 1'013'904'223;
        // Noise takes the top byte, since the low bits of such a generator repeat after a short
        // period. Text is runs of 7 equal characters that start over every 350 bytes.
        bytes[i] = u8(isNoise ? random >> 24 : i / 7 % 50 + 'A');
    }
    return bytes;
}

// Returns the first version that the client requests with a message, or 0.
u32 GetRequestedVersion(const FcHeader* message) {
    u32 version = 0;
    if (message->type == FC_REQUEST)
        std::memcpy(&version, message + 1, sizeof version);
    return version;
}

// The file cache with an archive and a test server.
class TestCache {
public:
    explicit TestCache(ServerOptions options) { SetServer(std::move(options)); }
    ~TestCache() { Stop(); }

    // The folder stays, so the new server meets a client that still has the files and the list
    // from the old one. The client is stopped first, while its old server still exists.
    void SetServer(ServerOptions options) {
        Stop();
        m_server = std::make_unique<TestFileServer>(std::move(options));
        Start();
    }
    // The archive becomes the default before the port is stored, because the port is kept there.
    // The client then finds the test server at that port. The converters are set before FcInit, so
    // that they are in place for the first file.
    void Start() {
        m_archive = FileOpenArchive(m_folder.Path(u"Tv.dat").c_str(), ExeFileLoad | ExeFileWrite);
        FileSetDefaultArchive(m_archive);
        FcStoreClientPort(m_server->Port());
        DnBloatSetConverters({GrImageBloat, MapBloatFile, MdlBloat});
        FcInit(m_archive, false);
        // Files that are requested with an urgency below this number are stored, but not converted
        // yet. Most tests request with 2, which is above it.
        FcSetMode({1});
    }
    // Opens the archive on its own, so call it only between Stop and Start. The files get the ids
    // from 100'000. Without automatic flushing, the tables aren't written again for each of them.
    void AddFiles(u32 count) {
        const HandlePtr<HArchive> archive(
            FileOpenArchive(m_folder.Path(u"Tv.dat").c_str(), ExeFileLoad | ExeFileWrite));
        FileArchiveSetAutoFlush(archive.get(), false);
        for (u32 i = 0; i < count; ++i) {
            const HandlePtr<HFile> file(FileOpenInArchive(archive.get(), 100'000 + i, 0, ExeFileWrite));
            FileWrite(file.get(), "text", 4);
        }
        FileArchiveSetAutoFlush(archive.get(), true);
    }
    // Returns true if the file would still be in the archive after a crash.
    bool WouldSurviveCrash(u32 fileId) const {
        // The copy has only what was written to the file so far, not what the open archive still
        // holds in memory. It's overwritten because tests call this repeatedly.
        std::filesystem::copy_file(m_folder.native + "/Tv.dat", m_folder.native + "/Copy.dat",
                                   std::filesystem::copy_options::overwrite_existing);
        const HandlePtr<HArchive> copy(FileOpenArchive(m_folder.Path(u"Copy.dat").c_str(), ExeFileLoad | ExeFileWrite));
        return FileArchiveHasStream(copy.get(), fileId, 0);
    }
    u64 GetDiskSize() const { return std::filesystem::file_size(m_folder.native + "/Tv.dat"); }
    // TakeRequests, IsConnected and Start use the server, so don't call them after this until
    // SetServer has made a new one.
    void StopServer() { m_server.reset(); }
    void Stop() {
        // Makes a second call harmless, such as that of the destructor after a test has stopped
        // the cache. It also covers the first SetServer, when there is no archive yet.
        if (!m_archive)
            return;
        // The client uses the archive until it has shut down, so the handle is closed after that.
        FcShutdown();
        HandleClose(std::exchange(m_archive, nullptr));
    }

    // Returns false after a timeout.
    static bool WaitForRequest(u32 request, u32 seconds = 10) {
        for (u32 ms = 0; ms < seconds * 1'000; ++ms) {
            if (FcGetRequestState(request) == FcState::Done)
                return true;
            HostSleep(1);
        }
        return false;
    }
    static bool Download(const std::vector<u32>& fileIds, u32 seconds = 10) {
        return WaitForRequest(FcRequestFiles(fileIds, 2), seconds);
    }

    // Returns no bytes if the file doesn't exist, which is how tests check that a file is missing.
    static std::vector<u8> Read(u32 fileId) {
        const HandlePtr<HFile> file(FileOpenId(fileId, ExeFileLoad));
        if (!file)
            return {};
        u32 size;
        auto* data = static_cast<const u8*>(FileLoad(file.get(), &size));
        // Copied, because the loaded data is freed before the return.
        const std::vector<u8> bytes(data, data + size);
        FileFreeLoaded(file.get(), const_cast<u8*>(data));
        return bytes;
    }

    // Returns the versions that were requested since the last call, as TestFileServer does.
    std::string TakeRequests() { return m_server->Requests(); }
    bool IsConnected() { return m_server->IsConnected(); }

private:
    // Declared first and so destroyed last, when nothing uses the archive in it any more.
    TestFolder m_folder;
    std::unique_ptr<TestFileServer> m_server;
    HArchive m_archive = nullptr;
};

}  // namespace

TEST(FcRequest, DownloadsFilesMissingFromArchive) {
    const std::vector<ServerFile> serverFiles = {
        {20'001, 30'001, MakeBytes(100)},
        {20'002, 30'002, MakeBytes(300'000), {20'003}},
        {20'003, 30'003, MakeBytes(200'000, true)},
        {20'004, 30'004, MakeBytes(1)},
    };
    TestCache cache({.files = serverFiles, .listVersion = NEW_LIST});
    // 777 isn't in the server's list. It must not keep the request from finishing.
    ASSERT_TRUE(cache.Download({20'001, 20'002, 777}));
    // Each line is one message with pairs of a version and the version to patch, or 0. The list
    // comes first, as 16777218, which is NEW_LIST. File 20'003 comes before 20'002, which depends
    // on it, although only the latter was requested.
    EXPECT_EQ(cache.TakeRequests(), "16777218, 0\n30001, 0, 30003, 0, 30002, 0\n");
    for (const ServerFile& file : serverFiles)
        EXPECT_EQ(cache.Read(file.fileId), file.fileId == 20'004 ? std::vector<u8>() : file.bytes) << file.fileId;

    // The next run needs no server.
    cache.Stop();
    cache.Start();
    ASSERT_TRUE(cache.Download({20'001, 20'002}));
    EXPECT_EQ(cache.TakeRequests(), "");
    EXPECT_EQ(cache.Read(20'002), serverFiles[1].bytes);
    EXPECT_EQ(cache.Read(20'003), serverFiles[2].bytes);
    // Requests all listed files, but only 20'004 is still missing. The list itself isn't requested
    // again either, since the archive has the current one.
    ASSERT_TRUE(cache.WaitForRequest(FcRequestFiles({}, 1, FcEverything)));
    EXPECT_EQ(cache.TakeRequests(), "30004, 0\n");

    // Other connections use the port at which the file server was found.
    const u32 port = FcLoadClientPort();
    // With another number in the archive, the port that is returned next can only be the one that
    // the running client found.
    FcStoreClientPort(port - 1);
    EXPECT_EQ(FcGetClientPort(), port);
}

TEST(FcRequest, FilesRequestedAloneArriveWithoutDelay) {
    std::vector<ServerFile> files;
    for (u32 i = 0; i < 10; ++i)
        files.push_back({20'001 + i, 30'001 + i, MakeBytes(100)});
    TestCache cache({.files = files, .listVersion = NEW_LIST});
    u32 shortestMs = ~0u;                                   // some files take longer on a busy machine
    for (const ServerFile& file : files) {
        const u32 startMs = HostClockMs();
        ASSERT_TRUE(cache.Download({file.fileId}));
        shortestMs = std::min(shortestMs, HostClockMs() - startMs);
    }
    constexpr u32 acknowledgementDelayMs = 40;              // of the operating system
    // If one side held back an acknowledgement while the other waited for it, each file would take
    // about 40 ms, and even the shortest time would be above these 20 ms.
    EXPECT_LT(shortestMs, acknowledgementDelayMs / 2);
}

static u64 GetBytesWritten() {
    // Linux lists names and values here. The value of wchar is the number of bytes that the
    // process has passed to write calls, whether or not they have reached the disk.
    std::ifstream io("/proc/self/io");
    std::string name;
    u64 value;
    while (io >> name >> value)
        if (name == "wchar:")
            return value;
    return 0;
}

// Each commit writes the archive's tables, which are large if it has many files.
TEST(FcRequest, FilesArrivingTogetherAreCommittedTogether) {
    std::vector<ServerFile> files;
    // The versions from 200'001 stay clear of the ids 100'000 to 119'999, which AddFiles uses.
    // Noise keeps the files from shrinking, so that the server needs about half a second for them.
    for (u32 i = 0; i < 50; ++i)
        files.push_back({20'001 + i, 200'001 + i, MakeBytes(20'000 + i, true)});
    TestCache cache({.files = files, .listVersion = NEW_LIST, .kilobytesPerSecond = 2'000});
    cache.Stop();
    cache.AddFiles(20'000);
    cache.Start();
    const u64 writtenBefore = GetBytesWritten();
    const u32 startMs = HostClockMs();
    EXPECT_TRUE(cache.WaitForRequest(FcRequestFiles({}, 2, FcEverything)));
    // Shutting down before the count is read includes the last commit in it.
    cache.Stop();
    constexpr u64 downloadedSize = 1'000'000, tableSize = 20'000 * 32;
    const u32 halfSeconds = (HostClockMs() - startMs) / 500;        // there are more commits on a busy machine
    // A commit for each file would write 50 tables of 640'000 bytes, or 32 MB. If the download
    // takes between half a second and a second, the limit is 1'000'000 + 6 * 640'000 = 4'840'000
    // bytes.
    EXPECT_LT(GetBytesWritten() - writtenBefore, downloadedSize + (5 + halfSeconds) * tableSize);
    cache.Start();
    EXPECT_EQ(cache.Read(20'050), files[49].bytes);
}

// Waits until the list of all files and one file have been downloaded, but not until the file is converted.
static bool WaitForListAndFile() {
    FcProgress progress = {};
    // The list counts as a file, so 2 means the list and one other.
    for (u32 ms = 0; ms < 10'000 && progress.finished < 2; ++ms, HostSleep(1))
        FcGetProgress(progress);
    return progress.finished == 2;
}

TEST(FcRequest, LessUrgentFilesAreStoredWithoutConversion) {
    TestCache cache({.files = {{20'001, 30'001, MakeBytes(5'000)}}, .listVersion = NEW_LIST});
    const u32 fileId = 20'001;
    const u32 request = FcRequestFiles({&fileId, 1}, 0);
    EXPECT_TRUE(WaitForListAndFile());
    // The urgency 0 is below the 1 that Start has set, so the file arrives but isn't converted.
    // Until then it can't be read under its file id.
    EXPECT_NE(FcGetRequestState(request), FcState::Done);
    EXPECT_EQ(cache.Read(fileId), std::vector<u8>());
    // Drops the requests of the first run, so that the check at the end sees only those of the
    // second. There are none, because the stored file only has to be converted.
    cache.TakeRequests();

    cache.Stop();                                           // works even if the store hasn't processed the file yet
    cache.Start();
    ASSERT_TRUE(cache.Download({fileId}));
    EXPECT_EQ(cache.Read(fileId), MakeBytes(5'000));
    EXPECT_EQ(cache.TakeRequests(), "");
}

TEST(FcRequest, CancelledRequestDoesNotCancelFilesOfOthers) {
    TestCache cache({.files = {{20'001, 30'001, MakeBytes(5'000)}}, .listVersion = NEW_LIST});
    const u32 fileId = 20'001, cancelled = FcRequestFiles({&fileId, 1}, 0), other = FcRequestFiles({&fileId, 1}, 0);
    EXPECT_TRUE(WaitForListAndFile());
    // Both requests wait for the same file, which has arrived but isn't converted. The other one
    // must still get it.
    FcCancelRequest(cancelled);
    FcSetMode({0});                                         // now less urgent files are converted, too
    EXPECT_TRUE(cache.WaitForRequest(other));
    EXPECT_EQ(cache.Read(fileId), MakeBytes(5'000));
}

TEST(FcRequest, ConvertsFilesBeforeStoringThem) {
    ModelFile character;
    character.materials = {{1}};
    CharacterAddSkeleton(character);
    character.meshes = CharacterMakePart(CHARACTER_PARTS[0], {}, true);
    const std::vector<u8> model = ModelWrite(character), corruptImage = {'A', 'T', 'E', 'X', 0},
                          map = {'f', 'f', 'm', 'q', 3};
    TestCache cache({.files = {{20'001, 30'001, model}, {20'002, 30'002, corruptImage}, {20'003, 30'003, map}},
                     .listVersion = NEW_LIST});
    ASSERT_TRUE(cache.Download({20'001, 20'002}));
    EXPECT_EQ(cache.Read(20'001), model);
    // The converted model is an additional stream. The original content is still what a normal
    // read returns.
    EXPECT_TRUE(FileArchiveHasStream(nullptr, 20'001, MDL_STREAM_BLOATED_MODEL));
    // An image that can't be converted is stored as it came, and the request finishes all the
    // same.
    EXPECT_EQ(cache.Read(20'002), corruptImage);

    // Maps are only converted in the event context, and not while the game runs.
    const u32 fileId = 20'003, request = FcRequestFiles({&fileId, 1}, 2);
    // Calls FcArchiveStep in each round, as the event context would. The urgency limit is 1 in
    // both cases, so only the two flags decide whether the map is converted.
    const auto canFinish = [&](bool isThrottled, u32 timeoutMs) {
        FcSetMode({1, isThrottled, isThrottled});
        for (u32 ms = 0; ms < timeoutMs && FcGetRequestState(request) != FcState::Done; ++ms, HostSleep(1))
            FcArchiveStep();
        return FcGetRequestState(request) == FcState::Done;
    };
    EXPECT_FALSE(canFinish(true, 300));
    EXPECT_TRUE(canFinish(false, 10'000));
    EXPECT_EQ(cache.Read(fileId), map);
}

// Many maps may arrive while the game runs. Each is only converted when the player travels there.
TEST(FcRequest, MapsStayCompressedUntilNeeded) {
    std::vector<u8> map = MakeBytes(5'000'000);
    // The first five bytes mark the data as a map. The rest remains text, which compresses well
    // enough for the size check below.
    std::ranges::copy(std::to_array<u8>({'f', 'f', 'm', 'q', 3}), map.begin());
    TestCache cache({.files = {{20'003, 30'003, map}}, .listVersion = NEW_LIST});
    FcSetMode({1, true, true});
    const u32 fileId = 20'003;
    FcRequestFiles({&fileId, 1}, 1);
    // Until it's converted, the map is stored under its version and not under its file id. This
    // waits for that stream.
    for (u32 ms = 0; ms < 10'000 && !FileArchiveHasStream(nullptr, 30'003, 255); ++ms)
        HostSleep(1);
    cache.Stop();
    cache.Start();
    // Measured after a restart, when everything from the first run has been written. A converted
    // map of 5'000'000 bytes would exceed this limit of 1'250'000.
    EXPECT_LT(cache.GetDiskSize(), map.size() / 4);
    cache.TakeRequests();
    const u32 request = FcRequestFiles({&fileId, 1}, 2);
    // Start has reset the mode, so the map may now be converted. It comes from the archive, and
    // the server gets no request.
    for (u32 ms = 0; ms < 10'000 && FcGetRequestState(request) != FcState::Done; ++ms, HostSleep(1))
        FcArchiveStep();
    EXPECT_EQ(cache.TakeRequests(), "");
    EXPECT_EQ(cache.Read(fileId), map);
}

// The game may convert a map long after the last download, so the conversion has to be committed on its own.
TEST(FcRequest, MapsConvertedAfterDownloadSurviveCrash) {
    const u32 fileId = 20'003;
    TestCache cache({.files = {{fileId, 30'003, {'f', 'f', 'm', 'q', 3}}}, .listVersion = NEW_LIST});
    const u32 request = FcRequestFiles({&fileId, 1}, 2);
    FcProgress progress = {};
    for (u32 ms = 0; ms < 10'000 && progress.finished < 2; ++ms, HostSleep(1))
        FcGetProgress(progress);
    // Gives the commit that follows the download time to pass. The map can't be converted
    // meanwhile, as nothing calls FcArchiveStep. Otherwise that commit might include the
    // conversion and the test would prove nothing.
    HostSleep(600);
    for (u32 ms = 0; ms < 10'000 && FcGetRequestState(request) != FcState::Done; ++ms, HostSleep(1))
        FcArchiveStep();
    // The cache isn't stopped here, because a regular shutdown would write the changes anyway.
    // Each round copies the whole archive, so there is a longer pause than in other loops.
    for (u32 ms = 0; ms < 30'000 && !cache.WouldSurviveCrash(fileId); ms += 50)
        HostSleep(50);
    EXPECT_TRUE(cache.WouldSurviveCrash(fileId));
}

// Images are converted in steps while the game runs. In the middle of one, the request may be cancelled or the program
// may exit.
TEST(FcRequest, CanShutDownDuringConversion) {
    constexpr u32 count = 40, minFinished = 12, side = 1'024;
    std::vector<u8> pixels(size_t(side) * side * 4);
    // Scatters the index over all byte values, which gives an image with varied content
    // everywhere.
    for (size_t i = 0; i < pixels.size(); ++i)
        pixels[i] = u8(i * 2'654'435'761u >> 24);
    const u8* levels[] = {pixels.data()};
    TArray<u8> atex;
    ASSERT_TRUE(ImgAtexWrite(levels, nullptr, IMG_DXT1, {side, side}, 1, atex));
    const std::vector<u8> image(atex.begin(), atex.end());
    std::vector<ServerFile> files;
    std::vector<u32> fileIds;
    for (u32 i = 0; i < count; ++i) {
        files.push_back({20'000 + i, 30'000 + i, image});
        fileIds.push_back(20'000 + i);
    }
    TestCache cache({.files = files, .listVersion = NEW_LIST});
    FcSetMode({2, true, true});
    const u32 request = FcRequestFiles(fileIds, 2);
    FcProgress progress = {};
    // The list is one of the 12, so at least 11 images have arrived but many of the 40 are
    // probably still to be converted.
    for (u32 ms = 0; ms < 20'000 && progress.finished < minFinished; ++ms, HostSleep(1))
        FcGetProgress(progress);
    FcCancelRequest(request);
    HostSleep(100);
    // There is nothing to compare afterwards. The test passes if the shutdown neither crashes nor
    // hangs, whatever step the conversion has reached.
    cache.Stop();
}

TEST(FcRequest, NewVersionReplacesOldOne) {
    ServerOptions options = {.files = {{20'001, 30'001, MakeBytes(100)}, {20'002, 30'002, MakeBytes(200)}},
                             .listVersion = NEW_LIST};
    TestCache cache(options);
    ASSERT_TRUE(cache.Download({20'001, 20'002}));
    cache.TakeRequests();
    options.files = {{20'001, 40'001, MakeBytes(300)}};
    // The cache got its own copy of the options, so this changes only the next server. With a
    // higher list version, the client learns that its list is old.
    ++options.listVersion;
    cache.SetServer(options);
    ASSERT_TRUE(cache.Download({20'001}));
    // The requests offer the old versions as bases for patches.
    EXPECT_EQ(cache.TakeRequests(), "16777219, 16777218\n40001, 30001\n");
    EXPECT_EQ(cache.Read(20'001), MakeBytes(300));
    EXPECT_EQ(cache.Read(20'002), std::vector<u8>());       // the servers no longer have it
    // Neither the old versions nor the ids with the top bit set may keep their data in the
    // archive.
    for (u32 old : {30'001u, 30'001u | 1u << 31, 20'001u | 1u << 31, 30'002u, 30'002u | 1u << 31})
        EXPECT_FALSE(FileArchiveHasStream(nullptr, old, 0)) << old;
}

// Files that weren't received correctly are requested again.
TEST(FcRequest, RetriesFailedDownloads) {
    enum Fault { WRONG_CHECKSUM, WRONG_CONTENT, CONNECTION_LOST };
    struct { Fault fault; const char* requests; } cases[] = {
        {WRONG_CHECKSUM, "30001, 0, 30002, 0\n30001, 0\n"},
        {WRONG_CONTENT, "30001, 0, 30002, 0\n30001, 0\n"},
        {CONNECTION_LOST, "30001, 0, 30002, 0\n30001, 0, 30002, 0\n"},
    };
    for (const auto& c : cases) {
        const ServerFile file = {20'001, 30'001, MakeBytes(100'000, true)}, other = {20'002, 30'002, MakeBytes(100)};
        // The callback runs in the server and refers to these variables and to those of the loop.
        // The cache is declared after them, so it stops the server before they are gone.
        bool isFirst = true;
        ServerOptions options = {.files = {file, other}, .listVersion = NEW_LIST};
        options.answerFile = [&](ServerLink& link, const FcHeader* message) {
            if (GetRequestedVersion(message) != file.versionId || !isFirst)
                return false;
            isFirst = false;
            std::vector<u8> bytes = file.bytes;
            // Computed before the bytes are changed below, so it fits the right content and not
            // what is sent.
            const u32 version = file.versionId, checksum = ServerFileChecksum(version, bytes);
            if (c.fault == WRONG_CHECKSUM)
                bytes[50'000] ^= 1;
            if (c.fault == CONNECTION_LOST) {
                // Only a part of the 100'000 bytes is sent before the link is closed. The second
                // file isn't sent either, so the client has to request both again.
                ServerFileSend(link, message->sequence, version, bytes, checksum, 40'000);
                link.Close();
                return true;
            }
            if (c.fault == WRONG_CONTENT)
                bytes = MakeBytes(100'000);                     // other bytes, which are compressed
            ServerFileSend(link, message->sequence, version, bytes, checksum);
            // The message asked for both files, and returning true keeps the server from
            // answering, so the second one is sent here. It arrives intact and is not requested
            // again.
            ServerFileSend(link, message->sequence, other.versionId, other.bytes,
                           ServerFileChecksum(other.versionId, other.bytes));
            return true;
        };
        TestCache cache(options);
        // Gets the list first, so that both files are then requested with a single message.
        ASSERT_TRUE(cache.Download({}));
        ASSERT_TRUE(cache.Download({20'001, 20'002}, 30)) << c.fault;
        EXPECT_EQ(cache.TakeRequests(), std::string("16777218, 0\n") + c.requests);
        EXPECT_EQ(cache.Read(20'001), file.bytes) << c.fault;
        EXPECT_EQ(cache.Read(20'002), other.bytes) << c.fault;
    }
}

// A player who waits for a long download doesn't get an error because the connection is lost for a while.
TEST(FcRequest, KeepsTryingServersThatHaveAnswered) {
    constexpr u32 longerThanTwoAttemptsMs = 23'000;
    TestCache cache(
        {.files = {{20'001, 30'001, MakeBytes(100)}, {20'002, 30'002, MakeBytes(100)}}, .listVersion = NEW_LIST});
    // The server has to answer once before it disappears. A server that never answers makes the
    // client fail, as FailsIfServerNeverAnswers shows.
    ASSERT_TRUE(cache.Download({20'001}));
    cache.StopServer();
    const u32 fileId = 20'002, request = FcRequestFiles({&fileId, 1}, 2);
    for (u32 ms = 0; ms < longerThanTwoAttemptsMs; ms += 100, HostSleep(100))
        ASSERT_NE(FcGetRequestState(request), FcState::Failed) << ms;
}

// Other files must not wait forever for a corrupt one. Without a valid dependency list, requests fail.
TEST(FcRequest, GivesUpOnFilesThatAreCorruptOnEveryServer) {
    for (const u32 corruptVersion : {30'001u, NEW_LIST}) {
        ServerOptions options = {.files = {{20'001, 30'001, MakeBytes(100)}}, .listVersion = NEW_LIST};
        options.answerFile = [&](ServerLink& link, const FcHeader* message) {
            constexpr u32 wrongChecksum = 1;
            if (GetRequestedVersion(message) != corruptVersion)
                return false;
            ServerFileSend(link, message->sequence, corruptVersion, MakeBytes(100), wrongChecksum);
            return true;
        };
        TestCache cache(options);
        const u32 fileId = 20'001, request = FcRequestFiles({&fileId, 1}, 2);
        FcState state = {};
        // Polls by itself, because WaitForRequest would not tell a failure from a timeout.
        for (u32 ms = 0; ms < 60'000 && state != FcState::Done && state != FcState::Failed; ++ms, HostSleep(1))
            state = FcGetRequestState(request);
        // A single corrupt file is skipped and the request finishes without it. Without the list,
        // the client can't know which versions to request.
        EXPECT_EQ(state, corruptVersion == NEW_LIST ? FcState::Failed : FcState::Done);
        EXPECT_EQ(cache.Read(fileId), std::vector<u8>());
    }
}

// A server can't report that it lacks a file. This one closes the connection.
TEST(FcRequest, GivesUpOnListedFilesThatAreNeverSent) {
    ServerOptions options = {.files = {{20'001, 30'001, MakeBytes(100)}, {20'002, 30'002, MakeBytes(100)}},
                             .listVersion = NEW_LIST};
    options.answerFile = [](ServerLink& link, const FcHeader* message) {
        // Looks only at the first version of a message. Once the client has given up on 30'001, it
        // requests 30'002 without it and gets it.
        const bool isMissingFile = GetRequestedVersion(message) == 30'001;
        if (isMissingFile)
            link.Close();
        return isMissingFile;
    };
    TestCache cache(options);
    EXPECT_TRUE(cache.Download({20'001, 20'002}, 60));
    EXPECT_EQ(cache.Read(20'001), std::vector<u8>());
    EXPECT_EQ(cache.Read(20'002), MakeBytes(100));
}

// Files that were already requested are cancelled for urgent ones, and requested again later. This server hasn't begun
// to send any of them. The urgent files keep their order, since one may depend on the other.
TEST(FcRequest, UrgentFilesOvertakeOthers) {
    ServerOptions options = {.listVersion = NEW_LIST};
    std::vector<u32> fileIds;
    for (u32 i = 1; i <= 40; ++i) {
        options.files.push_back({20'000 + i, 30'000 + i, MakeBytes(i)});
        fileIds.push_back(20'000 + i);
    }
    // Ignores requests for files until the client sends FC_FLUSH, but lets the list through. After
    // that, the server answers everything.
    options.answerFile = [isWaiting = true](ServerLink&, const FcHeader* message) mutable {
        isWaiting = isWaiting && message->type != FC_FLUSH;
        return isWaiting && message->type == FC_REQUEST && GetRequestedVersion(message) != NEW_LIST;
    };
    TestCache cache(options);
    ASSERT_TRUE(cache.Download({}));
    const u32 request = FcRequestFiles(fileIds, 1);
    std::string requests;
    for (u32 ms = 0; ms < 10'000 && std::ranges::count(requests, '\n') < 3; ++ms, HostSleep(1))
        requests += cache.TakeRequests();                   // the dependency list, and twice 16 files
    // Of the 40 files, 32 have been requested by now. 20'020 is among them and 20'040 is not, so
    // this covers both cases.
    EXPECT_TRUE(cache.Download({20'020, 20'040}));
    EXPECT_TRUE(cache.WaitForRequest(request));
    // After the urgent files, the cancelled ones start again from the first.
    EXPECT_THAT(cache.TakeRequests(), testing::StartsWith("30020, 0, 30040, 0, 30001, 0, 30002, 0, "));
    for (const ServerFile& file : options.files)
        EXPECT_EQ(cache.Read(file.fileId), file.bytes);
}

TEST(FcRequest, IdsWrapAroundToOne) {
    TestCache cache({.listVersion = NEW_LIST});
    PropSet(PropFileCache, reinterpret_cast<void*>(uintptr_t(0xFFFF'FFFF)));       // the last id
    // The next id would be 0xFFFF'FFFF + 1, which is 0 in 32 bits. Zero is skipped.
    EXPECT_EQ(FcRequestFiles({}, 2), 1u);
}

// The server accepts connections, but never sends anything.
TEST(FcRequest, FailsIfServerNeverAnswers) {
    // Returning true without sending anything suppresses every response of the server.
    TestCache cache({.answerFile = [](ServerLink&, const FcHeader*) { return true; }});
    u32 build;
    FcState state = {};
    for (u32 ms = 0; ms < 45'000 && state != FcState::Failed; ++ms, HostSleep(1))
        state = FcGetServerState(&build);
    EXPECT_EQ(state, FcState::Failed);
}

// The server sends no more bytes than the window allows until the client acknowledges them. When the game begins, the
// window becomes smaller than the number of bytes in transit.
TEST(FcRequest, DownloadContinuesWhenTransferWindowShrinks) {
    constexpr u32 version = 30'001;
    const std::vector<u8> noise = MakeBytes(100'000, true);
    u32 window = 10'000, inTransit = 0;
    bool isSending = false;
    // Atomic because the test reads it below while the server's callback changes it. The other two
    // counters are used only in the callback.
    std::atomic<u32> sentBytes = 0;
    ServerOptions options = {.files = {{20'001, version, noise}}, .listVersion = NEW_LIST};
    options.answerFile = [&](ServerLink& link, const FcHeader* message) {
        constexpr u32 maxSize = 500;
        u32 values[2] = {};
        // Copies no more than the message has. Values that are missing stay 0.
        std::memcpy(values, message + 1, std::min<size_t>(sizeof values, message->size - sizeof *message));
        if (GetRequestedVersion(message) == version) {
            // The two equal sizes say that the file is sent uncompressed.
            const FcFileMessage file = {{message->sequence, FC_FILE, sizeof file}, version, u32(noise.size()),
                                        u32(noise.size()), ServerFileChecksum(version, noise)};
            link.SendRaw(&file, sizeof file);
            isSending = true;
        } else if (message->type == FC_ACKNOWLEDGE) {
            // Limited, so that an acknowledgement of other bytes, such as those of the list, can't
            // make the unsigned count wrap around.
            inTransit -= std::min(inTransit, values[0]);
        } else if (message->type == FC_WINDOW) {
            window = values[1];
        }
        if (!isSending)
            return false;
        // With a window of 10'000, this sends 20 messages of 500 bytes and then pauses until an
        // acknowledgement arrives. If the window shrinks to 512 meanwhile, nothing is sent until
        // fewer than 512 bytes are in transit, so the client must go on acknowledging smaller
        // amounts than before.
        while (sentBytes < noise.size() && inTransit < window) {
            const u32 size = std::min({maxSize, window - inTransit, u32(noise.size()) - sentBytes});
            const FcHeader header = {message->sequence, FC_DATA, u16(sizeof header + size)};
            link.SendRaw(&header, sizeof header);
            link.SendRaw(&noise[sentBytes], size);
            sentBytes += size;
            inTransit += size;
        }
        // From the first file message on, the callback handles everything, and the server itself
        // adds nothing.
        return true;
    };
    TestCache cache(options);
    const u32 fileId = 20'001, request = FcRequestFiles({&fileId, 1}, 2);
    // Waits until at least one full window was sent, so that the change below hits a transfer that
    // is under way.
    while (sentBytes < 10'000)
        HostSleep(1);
    FcSetMode({1, false, true});
    EXPECT_TRUE(cache.WaitForRequest(request));
    EXPECT_EQ(cache.Read(fileId), noise);
}

TEST(FcRequest, ClosesConnectionOnProtocolErrors) {
    // The bytes are a sequence number, a type, the size of the whole message with the low byte
    // first, and the content. 1400 is 20: 4 for the header and 16 for the version, two sizes and a
    // checksum.
    const std::string file = "F2 05 1400 02000001 10000000 10000000 00000000 ";       // 16 bytes of the list
    // F2 is 242, the number the client is at, and F1 the one before, which is still valid. In the
    // large file, 0100F003 is 0x03F00001, one byte more than 63 MiB. The case with too much data
    // sends 17 bytes for a file of 16. The first case has no error and shows that the connection
    // isn't closed for another reason.
    const struct { const char* fault; std::string answer; bool isFault = true; } cases[] = {
        {"none",
         "F1 01 0800 00000000  F2 09 0400  F2 02 2000 00000000 02000001 0ECB0500 00000000 00000000 00000000 00000000",
         false},
        {"sequence number", "F3 09 0400"},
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
        {"a file that was not requested", "F2 05 1400 03000001 01000000 01000000 00000000  F2 06 0500 00"},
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
        TestCache cache(std::move(options));
        const u32 fileId = 20'001;
        FcRequestFiles({&fileId, 1}, 2);
        u32 ms = 0;
        // The answer is sent in response to the first request, so there is nothing to check before
        // that.
        while (cache.TakeRequests().empty() && ++ms < 10'000)
            HostSleep(1);
        // A faulty answer may take up to 10 seconds to end the connection. After a valid one, the
        // connection has to last for 100 ms.
        for (ms = 0; cache.IsConnected() && ++ms < (c.isFault ? 10'000u : 100u);)
            HostSleep(1);
        EXPECT_EQ(!cache.IsConnected(), c.isFault) << c.fault;
    }
}

TEST(FcRequestDeathTest, ReportsFullDisk) {
    const TestFolder parentFolder;               // deletes that of the cache, which the exiting process leaves behind
    // The block runs in a child process, so the full disk and the exit don't affect other tests.
    // The disk is full only after the cache has created its archive.
    EXPECT_EXIT({
        TestCache cache({.files = {{20'001, 30'001, MakeBytes(100'000, true)}}, .listVersion = NEW_LIST});
        HostTestDiskFull(true);
        cache.Download({20'001});
    }, testing::ExitedWithCode(1), "Disk full!");
}

// The server sends parts of the protocol in random order, many of them slightly wrong.
TEST(FcRequest, SurvivesRandomResponses) {
    std::mt19937 random(TestSeed());
    // Some pieces fit together: the last one holds the 16 bytes of a list with version 30'001
    // (31750000) of file 20'001 (214E0000), and the fifth from the end announces them. In the
    // right order they get the client past the first checks. The one with size FF05 claims 1'535
    // bytes but has 5, so it swallows what follows.
    const std::string pieces[] = {
        "F2 01 0800 00000000", "F2 09 0400", "F2 0F 0800 01750000", "F2 06 0900 0102030405", "F2 06 0400",
        "F2 02 2000 00000000 02000001 0ECB0500 00000000 00000000 00000000 0ECB0500",
        "F2 05 1400 02000001 10000000 10000000 00000000", "F2 05 1400 31750000 05000000 05000000 00000000",
        "F2 06 FF05 00", "F2 06 1400 00000000 31750000 214E0000 00000000",
    };
    for (u32 run = 0; run < 100; ++run) {
        ServerOptions options = {.files = {{20'001, 30'001, MakeBytes(100)}}, .listVersion = NEW_LIST};
        options.answerFile = [&](ServerLink& link, const FcHeader* message) {
            // One request in four gets the normal answer, so that some runs get further. The
            // others get 0 to 7 pieces, and about a third of these have a byte replaced.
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
        TestCache cache(std::move(options));
        const u32 fileId = 20'001;
        FcRequestFiles({&fileId, 1}, 2);
        // Stops after 0 to 29 ms, so that the shutdown at the end of each run meets the client in
        // different states.
        HostSleep(run % 30);
        FcProgress progress;
        FcGetProgress(progress);
        // These limits must hold at any moment, whatever the server has sent: a file is requested,
        // then finished, then ready.
        EXPECT_LE(progress.finished, progress.requested);
        EXPECT_LE(progress.ready, progress.finished);
    }
}
