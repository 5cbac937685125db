#include "Tests/Net/Conn/NetStage.h"

#include "Host/HostThread.h"
#include "Net/Conn/GcConn.h"
#include "Net/Conn/GcGame.h"
#include "Practice/Key.h"
#include "Tests/Host/TestFolder.h"

#include <filesystem>
#include <map>

namespace {

// The settings are read once, so they are there before the first test.
struct PracticeSettings : testing::Environment {
    void SetUp() override {
        folder = std::make_unique<TestFolder>();
        folder->Write("Tolvane/settings", "[Software\\Quillmark\\Tolvane]\nUpdateKey=\"" + PracticePublicKey() + "\"\n");
    }
    void TearDown() override { folder.reset(); }
    std::unique_ptr<TestFolder> folder;
};
PracticeSettings* const s_settings = new PracticeSettings;
[[maybe_unused]] testing::Environment* const s_registered = testing::AddGlobalTestEnvironment(s_settings);

HArchive MakeArchive() {
    constexpr u32 libraryFile = 376457;
    const std::u16string path = s_settings->folder->Path(u"Tv.dat");
    FileDelete(path.c_str());
    HArchive archive = FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite);
    const std::filesystem::path library = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "PracticePortal.so";
    std::ifstream input(library, std::ios::binary);
    std::vector<u8> image{std::istreambuf_iterator<char>(input), {}};
    PracticeSign(image);
    const HandlePtr<HFile> file(FileOpenInArchive(archive, libraryFile, 0, ExeFileWrite));
    FileWrite(file.get(), image.data(), u32(image.size()));
    FileSetDefaultArchive(archive);
    return archive;
}

}  // namespace

static std::multimap<u32, std::string> s_heard;

static void Hear(const EvtDispatchInfo&, const void* data) {
    const EvtPosted& event = *static_cast<const EvtPosted*>(data);
    s_heard.emplace(event.code, std::string(static_cast<const char*>(event.Data()), event.size));
}

static ServerOptions WithLog(ServerOptions options, std::mutex& lock, std::string& log) {
    options.log = [&lock, &log](const std::string& line) {
        const std::lock_guard guard(lock);
        log += line + "\n";
    };
    return options;
}

NetStage::NetStage(ServerOptions options)
    : m_archive(MakeArchive()), server(WithLog(std::move(options), m_lock, m_log)), m_stage({.frames = false, .start = [this] {
          EvtSetHandler(EvtTypePosted, Hear, 0);
          EvtSetHandler(EvtTypeTick, [](const EvtDispatchInfo&, const void*) { GcFlushOutput(); }, 0);
          EvtSetHandler(EvtTypeShutdown, [](const EvtDispatchInfo&, const void*) { GcNetStop(); }, 0);
          GcNetStart(server.Port());
      }}) {}

NetStage::~NetStage() {
    m_stage.End();
    s_heard.clear();
}

bool NetStage::Until(const std::function<bool()>& test) {
    constexpr u32 frameMs = 10, mostFrames = 10'000;
    for (u32 i = 0; i < mostFrames; ++i) {
        if (test())
            return true;
        if (!m_stage.Run(frameMs))
            return false;
        HostSleep(1);
    }
    return false;
}

std::string NetStage::Await(GcEvent event) {
    std::string data;
    Until([&] {
        const auto found = s_heard.extract(event);
        if (found)
            data = found.mapped();
        return !found.empty();
    });
    return data;
}

std::string NetStage::Log() {
    const std::lock_guard guard(m_lock);
    return m_log;
}
