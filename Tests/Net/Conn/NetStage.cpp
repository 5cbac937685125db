/*
 * Builds the surroundings of a network test: an archive, name look-ups that lead to this machine,
 * a practice server, and the client's network inside a Stage. Events that the client posts reach
 * OnPosted, which keeps them in s_events until WaitForEvent takes them out, while the server
 * writes its lines to m_log under m_lock. The events, the screen callback, the settings folder,
 * the account and the look-up table are shared by the whole process. So a test should have one
 * NetStage at a time, and setting up and tearing down clear what an earlier test may have left.
 */
#include "Tests/Net/Conn/NetStage.h"

#include "Base/Archive/FcPort.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/MainServices.h"
#include "Base/Platform/Pr.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Model/CpsApi.h"
#include "Net/Conn/GcAccountState.h"
#include "Net/Conn/GcConn.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/GcPortal.h"
#include "Practice/Key.h"
#include "Tests/Host/HostTestSystem.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Seed.h"
#include "Tests/WaitForThreads.h"
#include "Ui/Game/GmCam.h"

#include <filesystem>
#include <map>
#include <sstream>

namespace {

// The settings are only read once, so they must exist before the first test.
struct PracticeSettings : testing::Environment {
    void SetUp() override {
        folder = std::make_unique<TestFolder>();
        folder->Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nServerTopLevel=\"test\"\nUpdateKey=\"" +
                                              PracticePublicKey() + "\"\n");
    }
    void TearDown() override { folder.reset(); }
    std::unique_ptr<TestFolder> folder;
};
PracticeSettings* const s_settings = new PracticeSettings;
// This runs during static initialization, before the tests start. GoogleTest then owns the
// environment and deletes it, so no code here does.
[[maybe_unused]] testing::Environment* const s_registered = testing::AddGlobalTestEnvironment(s_settings);

HArchive OpenDefaultArchive(const std::u16string& path) {
    HArchive archive = FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite);
    FileSetDefaultArchive(archive);
    return archive;
}

// Opens a new default archive with the login library, or a copy of the practice archive for tests
// with screens. isFresh is checked first and wins over hasScreens; its null result later tells the
// destructor to shut down the patcher. The old file has to be deleted before that, because
// copy_file fails if its target exists.
HArchive CreateArchive(const NetStage::Options& options) {
    constexpr u32 libraryFile = 376457;
    const std::u16string path = s_settings->folder->Path(u"Tv.dat");
    WaitForThreads();                           // another thread may still read the previous archive
    FileDelete(path.c_str());
    const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    if (options.isFresh) {
        DnArchiveOpen(path.c_str());
        return nullptr;                         // the patcher owns it
    }
    if (options.hasScreens) {
        std::filesystem::copy_file(folder / "Practice.dat", s_settings->folder->native + "/Tv.dat");
        return OpenDefaultArchive(path);
    }
    HArchive archive = OpenDefaultArchive(path);
    std::ifstream input(folder / "PracticePortal.so", std::ios::binary);
    std::vector<u8> image{std::istreambuf_iterator<char>(input), {}};
    // The client refuses a library without a valid signature, so the image is signed before it is
    // written, and its size is read after that.
    PracticeSign(image);
    const HandlePtr<HFile> file(FileOpenInArchive(archive, libraryFile, 0, ExeFileWrite));
    FileWrite(file.get(), image.data(), u32(image.size()));
    return archive;
}

}  // namespace

// Events with the same code stay in the order in which they were posted.
static std::multimap<u32, std::string> s_events;     // the data of posted events, by code
static std::function<void(u32 event)> s_screen;

static void OnPosted(const EvtDispatchInfo&, const void* data) {
    const EvtPosted& event = *static_cast<const EvtPosted*>(data);
    s_events.emplace(event.code, std::string(static_cast<const char*>(event.Data()), event.size));
    if (s_screen)
        s_screen(event.code);
}

// Replaces the seed and the log function of the given options. The new function keeps references
// to the lock and the log, so both must outlive the server; NetStage declares them before it.
static ServerOptions AddSeedAndLog(ServerOptions options, std::mutex& lock, std::string& log) {
    options.seed = TestSeed();
    options.log = [&lock, &log](const std::string& line) {
        const std::lock_guard guard(lock);
        log += line + "\n";
    };
    return options;
}

void RegisterServerName() {
    // In network byte order: on a little-endian machine, 7F is the first byte in memory.
    constexpr u32 thisMachine = 0x0100007F;
    for (const char* name : {"auth1.practice.test.", "File1.practice.test", "File1.practice.test."})
        HostTestHost(name, thisMachine);
}

std::u16string NetPath(const char16_t* name) { return s_settings->folder->Path(name); }

// StartScreens and StopScreens do the same as the client when it starts and exits, but without the patcher and sound.
static void StartScreens(u32 width, u32 height) {
    constexpr u32 compositeFile = 13290;
    PrLoad();
    for (u32 field : {PrStringEmail, PrStringSecurityCharacterName})
        PrSetString(field, u"");                // may be left from an earlier test
    PrSetFlag(PrFlagWindowed, true);
    PrSetInt(PrIntWindowSizeX, s32(width));
    PrSetInt(PrIntWindowSizeY, s32(height));
    MainCliStartRecord record;
    MainCliFillStartRecord(record);
    CompositeInitialize(compositeFile);
    ModelSetKeepCache(true);
    ASSERT_TRUE(UiStart(record));
}

// The camera would keep its distance and height in the next test. Moves it to its limits, and from there to the default
// position.
static void ResetCamera() {
    // The first value goes to the limit from wherever the test has left the camera, so the second
    // one starts from a known place.
    for (f32 clicks : {-100.0f, 5.3333f})
        GmCamZoom(clicks);
    for (f32 motion : {-10'000.0f, 514.6f})
        GmCamDrag({0, motion}, false);
}

static void StopScreens(const EvtDispatchInfo&, const void*) {
    ResetCamera();
    StageReleaseDrawnObjects();
    UiStop();
    AgRemoveAll(true);
    GcNetStop();
    CompositeShutdown();
    ModelFlushCaches();
}

static void StopNet(const EvtDispatchInfo&, const void*) { GcNetStop(); }

// This runs before the Stage is built, so the names, the account and the screen callback are ready
// when the client starts. The start function holds its own copy of the options, but the wake
// function refers to the server, which must outlive the stage.
static Stage::Options GetStageOptions(const NetStage::Options& options, u16 port, Server& server) {
    Stage::Options stageOptions;
    stageOptions.wake = [&server] { return server.Wake(); };
    stageOptions.record = options.record;
    stageOptions.replay = options.replay;
    stageOptions.frames = false;
    if (options.hasScreens) {
        stageOptions.width = options.width;
        stageOptions.height = options.height;
    }
    stageOptions.start = [=] {
        EvtSetHandler(EvtTypePosted, OnPosted, 0);
        EvtSetHandler(EvtTypeTick, [](const EvtDispatchInfo&, const void*) { GcFlushOutput(); }, 0);
        EvtSetHandler(EvtTypeShutdown, options.hasScreens ? StopScreens : StopNet, 0);
        // Has to come before GcNetStart, so that the client connects to the port of this test's
        // server from the beginning.
        FcStoreClientPort(port);
        if (options.isFresh) {
            DnEnable(true);
            ASSERT_TRUE(DnRun({}));
        }
        GcNetStart();
        if (options.hasScreens)
            StartScreens(options.width, options.height);
    };
    s_screen = options.screen;
    g_account = {};                             // may be left from an earlier test
    HostTestHost("elsewhere", 1);               // makes look-ups of all other names fail
    if (options.knowsServer)
        RegisterServerName();
    return stageOptions;
}

// Members are built in the order of their declaration: the archive before the client that reads
// it, and the server before the stage that needs its port. If otherPort is 0, the client uses the
// port of this server.
NetStage::NetStage(const Options& options)
    : m_archive(CreateArchive(options)), server(AddSeedAndLog(options.server, m_lock, m_log)),
      m_stage(GetStageOptions(options, options.otherPort ? options.otherPort : server.Port(), server)) {}

NetStage::~NetStage() {
    // Ends the client first, while the server, the archive and the names still exist.
    m_stage.End();
    if (!m_archive)
        DnShutdown();
    s_events.clear();
    HostTestHost(nullptr, 0);
}

void NetStage::LogIn(const char16_t* account) {
    Do([=] { GcLoginPortal(account, u"secret password", nullptr, u""); });
}

bool NetStage::WaitUntil(const std::function<bool()>& condition) {
    constexpr u32 frameMs = 20, timeoutMs = 30'000;
    // The condition is checked before the first frame, so nothing runs if it is already true.
    // Otherwise up to 1,501 frames of 20 ms follow, for ms from 0 to 30,000, and the check at
    // 30,020 is the last. It also gives up if the stage cannot run on.
    for (u32 ms = 0; !condition(); ms += frameMs)
        if (ms > timeoutMs || !m_stage.Run(frameMs))
            return false;
    return true;
}

std::string NetStage::WaitForEvent(u32 event) {
    std::string data;
    WaitUntil([&] {
        // Takes out the oldest event with this code, even if it was posted before the call, so
        // another call waits for another event. After a timeout the data is empty, just as for an
        // event without data.
        const auto found = s_events.extract(event);
        if (found)
            data = found.mapped();
        return !found.empty();
    });
    return data;
}

void NetStage::ClearLog() {
    const std::lock_guard guard(m_lock);
    m_log = {};
    s_events.clear();
}

std::string NetStage::Log() {
    const std::lock_guard guard(m_lock);
    return m_log;
}

std::vector<std::string> NetStage::TakeLog(const std::string& start) {
    const std::lock_guard guard(m_lock);
    // Empties the log and puts the other lines back in their order, all under one lock, so that no
    // new line gets in between. From "a 1", "b 2" and "a 3", the start "a" takes the first and
    // third and leaves "b 2".
    std::istringstream log(std::exchange(m_log, {}));
    std::vector<std::string> taken;
    for (std::string line; std::getline(log, line);)
        if (line.starts_with(start))
            taken.push_back(line);
        else
            m_log += line + "\n";
    return taken;
}
