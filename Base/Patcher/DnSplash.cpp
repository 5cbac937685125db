#include "Base/Archive/DnBloat.h"
#include "Base/Archive/FcCache.h"
#include "Base/Archive/FcRequest.h"
#include "Base/Crypt/Signature.h"
#include "Base/Patcher/DnDialog.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Patcher/DnRequest.h"
#include "Base/Platform/Deploy.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeTime.h"
#include "Base/Platform/InFolder.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsPatch.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Mem.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Map/Map.h"
#include "Engine/Model/MdlBloat.h"
#include "Game/Const/ConstManifest.h"
#include "Host/HostDialog.h"
#include "Host/HostError.h"
#include "Host/HostFile.h"

#include <memory>

namespace {

enum : u32 {
    TEXT_NOT_CONNECTED = 8, TEXT_NOT_INSTALLED = 9, TEXT_CHANGE = 12, TEXT_OK = 13, TEXT_CONNECTING = 14,
    TEXT_INSTALLER_CONNECTING = 15, TEXT_INSTALLER_DOWNLOADING = 16, TEXT_MEGABYTES = 17, TEXT_KILOBYTES = 18,
    TEXT_DECOMPRESSING = 19, TEXT_LOADING = 20, TEXT_FAILED = 21, TEXT_FILE_LEFT = 22,
    TEXT_FILES_LEFT = 23, TEXT_TITLE = 27,
};
constexpr u32 POLL_MS = 10;

std::u16string Describe(const DnLoad& load) {
    const u32 kilobytesPerSecond = (load.rate + 512) / 1'024;
    const auto text = [](u32 id, auto... values) { return StrFormatW(DnGetText(id).c_str(), values...); };
    switch (load.phase) {
    case DnPhase::Connecting: return text(TEXT_CONNECTING);
    case DnPhase::Downloading:
        if (load.bytes < 1'024'000)
            return text(TEXT_KILOBYTES, u32(load.bytes / 1'024), kilobytesPerSecond);
        return text(TEXT_MEGABYTES, u32(load.bytes / 1'024'000), u32(load.bytes / 102'400 % 10), kilobytesPerSecond);
    case DnPhase::Decompressing: return text(TEXT_DECOMPRESSING);
    case DnPhase::Loading: return text(TEXT_LOADING);
    case DnPhase::Failed: return text(TEXT_FAILED);
    }
    return {};
}

// Nobody knows how long a connection takes: the bar fills ever more slowly.
u32 FillByTime(u32 ms) {
    u32 left = ms, step = 4'000, filled = 0;            // 4,096 steps make the bar
    while (u64(left) * DnProgress::FULL / step && filled < DnProgress::FULL) {
        left -= step / DnProgress::FULL;
        step += step / 1'024;
        ++filled;
    }
    return filled;
}

class Splash final : public DnDialog {
public:
    explicit Splash(bool installs) : DnDialog(DnGetText(TEXT_TITLE).c_str()), m_installs(installs) {
        if (installs)
            ShowInstaller(TEXT_INSTALLER_CONNECTING);
        else
            ShowProgress();
    }

    void ShowInstaller(u32 textId) {
        ClearControls();
        std::vector<DnControl> list;
        DnAddBackground(list);
        list.push_back({DnControl::Text, {28, 226, 484, 254}, DN_WHITE, DnGetText(textId), DN_TEXT_22});
        list.push_back({DnControl::FractionBar, {28, 258, 484, 262}, DN_WHITE, u"", 0, BAR});
        list.push_back({DnControl::Fill, {0, 0, 0, 0}, {255, 255, 255, 48}, u"", 0, LIGHT});
        AddControls(std::move(list));
        BeginDraw();
        m_isConnecting = textId == TEXT_INSTALLER_CONNECTING;
        m_beganMs = ExeTimeGetMs();
    }

    // The connection is there: a light goes over the name. False when the player has closed the window.
    bool Welcome() {
        constexpr u32 leastMs = 750, sweepMs = 500;
        constexpr s32 width = 40;
        while (ExeTimeGetMs() - m_beganMs < leastMs) {
            SetValue(BAR, FillByTime(ExeTimeGetMs() - m_beganMs));
            if (!Pump())
                return false;
            ExeSleep(POLL_MS);
        }
        SetValue(BAR, DnProgress::FULL);
        const u32 startMs = ExeTimeGetMs();
        for (u32 ms = 0; ms < sweepMs; ms = ExeTimeGetMs() - startMs) {
            const s32 left = DN_LOGO.left + s32(ms / 2);
            for (DnControl& control : controls)
                if (control.id == LIGHT)
                    control.rect = {left, DN_LOGO.top, left + width, DN_LOGO.bottom};
            Redraw();
            if (!Pump())
                return false;
            ExeSleep(POLL_MS);
        }
        return true;
    }

    void ShowProgress() {
        ClearControls();
        std::vector<DnControl> list;
        DnAddBackground(list);
        list.push_back({DnControl::Text, {28, 226, 484, 250}, DN_WHITE, DnGetText(TEXT_CONNECTING), 0, STATUS});
        list.push_back({DnControl::PercentBar, {28, 254, 484, 278}, DN_BRONZE, u"", 0, BAR, DN_WHITE});
        list.push_back({DnControl::Text, {28, 282, 484, 306}, DN_WHITE, u"", 0, FILES_LEFT});
        AddControls(std::move(list));
        BeginDraw();
    }

    void Show(const DnLoad& load) {
        constexpr u32 pauseMs = 200;
        const u32 nowMs = ExeTimeGetMs();
        if (m_installs)
            return SetValue(BAR, m_isConnecting ? FillByTime(nowMs - m_beganMs) : load.fraction);
        if (load == m_shown || (load.percent != 100 && nowMs - m_shownMs < pauseMs))
            return;
        m_shown = load;
        m_shownMs = nowMs;
        SetText(STATUS, Describe(load));
        SetValue(BAR, load.percent);
        const u32 filesText = load.filesLeft == 1 ? TEXT_FILE_LEFT : TEXT_FILES_LEFT;
        SetText(FILES_LEFT, load.filesLeft < 0 ? u"" : StrFormatW(DnGetText(filesText).c_str(), u32(load.filesLeft)));
    }

    // Until the player has read it.
    void RunFailure(u32 textId) {
        ClearControls();
        std::vector<DnControl> list;
        DnAddBackground(list);
        list.push_back({DnControl::Fill, {28, 154, 484, 312}, DN_ERROR});
        list.push_back({DnControl::Frame, {28, 154, 484, 312}});
        list.push_back(
            {DnControl::Text, {36, 162, 476, 312}, DN_WHITE, DnGetText(textId), DN_TEXT_WRAP | DN_TEXT_BOLD});
        list.push_back({DnControl::Button, {388, 322, 468, 346}, DN_FACE, DnGetText(TEXT_OK), 0, OK});
        AddControls(std::move(list));
        AwaitAnswer();
    }

    // Where to install. False when the player doesn't want to.
    bool AskFolder(char16_t* folder, u32 n) {
        for (;;) {
            ClearControls();
            std::vector<DnControl> list;
            DnAddBackground(list);
            list.push_back({DnControl::Fill, {28, 226, 484, 250}, DN_FACE});
            list.push_back({DnControl::Frame, {28, 226, 484, 250}, DN_BRONZE});
            list.push_back({DnControl::Text, {36, 226, 476, 250}, DN_BLACK, OsPathForDisplay(folder), DN_TEXT_MIDDLE});
            list.push_back({DnControl::Button, {272, 266, 374, 290}, DN_FACE, DnGetText(TEXT_CHANGE), 0, CHANGE});
            list.push_back({DnControl::Button, {394, 266, 484, 290}, DN_FACE, DnGetText(TEXT_OK), 0, OK, DN_BLACK, 0,
                            DN_DEFAULT});
            AddControls(std::move(list));
            switch (AwaitAnswer()) {
            case CHANGE: InChooseInstallFolder(n, folder); break;
            case OK:
                if (!InCheckInstallFolder(n, folder))
                    break;
                return true;
            default: return false;
            }
        }
    }

    // False when the player has closed it.
    bool Pump() {
        while (IsOpen() && HostMessagePeek())
            OsWindowPumpMessage(false);
        if (IsOpen())
            Idle();
        return IsOpen() && !EvtIsQuitting();
    }

    void Activate(u32 id) override { m_answer = id; }

private:
    enum : u32 { STATUS = 1, BAR, FILES_LEFT, OK, CHANGE, LIGHT };

    // The button that was pressed, 0 when the window was closed.
    u32 AwaitAnswer() {
        m_answer = 0;
        while (!m_answer && Pump())
            ExeSleep(POLL_MS);
        return m_answer;
    }

    const bool m_installs;
    bool m_isConnecting = false;                        // of the installer
    u32 m_beganMs = 0;
    DnLoad m_shown;
    u32 m_shownMs = 0;
    u32 m_answer = 0;
};
// Belongs to the thread of the first event context. None when nobody would see it.
std::unique_ptr<Splash> s_splash;
bool s_isEnabled = false, s_isRunning = false;

void ShowSplash(bool installs) {
    if (HostDialogMayShow())
        s_splash = std::make_unique<Splash>(installs);
    if (s_splash && !s_splash->IsOpen())                // the desktop refused it, and the player has closed nothing
        s_splash.reset();
}

bool Fail(u32 textId) {
    if (s_splash)
        s_splash->RunFailure(textId);
    else
        HostMessageBox(DnGetText(textId).c_str(), DnGetText(TEXT_TITLE).c_str(), true, false);
    return false;
}

// Shows how far it is until the state is Done. False when it failed or the player doesn't want to wait, who knows then.
template <typename GetState>
bool Await(DnProgress& display, GetState getState) {
    for (;;) {
        FcArchiveStep();
        const FcState state = getState();
        if (state == FcState::Done)
            return true;
        if (state == FcState::Failed)
            return Fail(TEXT_NOT_CONNECTED);
        FcProgress progress;
        FcGetProgress(progress);
        const DnLoad load = display.Update(state, progress, false, ExeTimeGetMs());
        if (s_splash)
            s_splash->Show(load);
        if (s_splash ? !s_splash->Pump() : EvtIsQuitting())
            return false;
        ExeSleep(POLL_MS);
    }
}

bool CanReplaceProgram(const char16_t* program) {
    char16_t probe[OsPathMax];
    PathSetExt(probe, program, u".000", OsPathMax);
    return OsPatchWriteFile(probe, nullptr, 0) && OsDeleteFile(probe);
}

struct Program {
    std::vector<u8> image;                          // without its signature; none when it can't be trusted
    u32 release = 0;

    bool IsOutdated() const { return release < InGetRelease(InSigned::Program); }
};

Program LoadProgram(u32 build) {
    Program program;
    const HandlePtr<HFile> file(FileOpenId(build, ExeFileLoad));
    if (!file)
        return program;
    u32 size;
    void* bytes = FileLoad(file.get(), &size);
    program.image.resize(size ? CptVerifyImage(bytes, size, &build, DeployGet(Deploy::UpdateKey), program.release) : 0);
    MemCopy(program.image.data(), bytes, program.image.size());
    FileFreeLoaded(file.get(), bytes);
    return program;
}

// Fetched anew when what the archive had of it is of no use. From the servers it comes as they all have it.
bool FetchProgram(DnProgress& display, u32 build, Program& program) {
    bool wasThere = FileArchiveHasStream(nullptr, build, 0);
    do {
        const u32 request = FcRequestUpdateFile();
        if (!Await(display, [request] { return FcGetRequestState(request); }))
            return false;
        program = LoadProgram(build);
        if (!program.image.empty())
            return true;
        LogPrintf(LOG_ERROR, "The new program %u has no valid signature", build);
        FileArchiveDelete(nullptr, build);
        FileArchiveDelete(nullptr, FcUpdateFile);
    } while (std::exchange(wasThere, false));
    return Fail(TEXT_NOT_CONNECTED);
}

// True when the running one stays. One that was started as the newest and still isn't would go on like that for ever.
bool ReplaceProgram(DnProgress& display, u32 build) {
    char16_t program[OsPathMax];
    OsGetExePath(program, OsPathMax);
    if (InGetTriedBuild() == build) {
        LogPrintf(LOG_ERROR, "Build %u was installed, but this is %u", build, ConstManifestGetExeNumber());
        InSetTriedBuild(0);
        return Fail(TEXT_NOT_CONNECTED);
    }
    if (!CanReplaceProgram(program))
        return Fail(TEXT_NOT_INSTALLED);
    Program newest;
    if (!FetchProgram(display, build, newest))
        return false;
    if (newest.IsOutdated()) {
        LogPrintf(LOG_ERROR, "Build %u belongs to release %u, which is older than the installed one: ignored", build,
                  newest.release);
        return true;
    }
    if (!OsPatchWriteFile(program, newest.image.data(), u32(newest.image.size())))
        return Fail(TEXT_NOT_INSTALLED);
    InSetTriedBuild(build);
    InSetRelease(InSigned::Program, newest.release);
    OsPatchInstall(program, false);
    return false;
}

// The newest program goes into a folder of the player's choice and is started there.
bool Install(DnProgress& display, u32 build) {
    if (s_splash && !s_splash->Welcome())
        return false;
    char16_t path[OsPathMax];
    const bool isInstalled = InGetInstallPath(path, OsPathMax);
    InGetDefaultInstallFolder(OsPathMax, path);
    bool isChosen = (isInstalled || !s_splash) && InCheckInstallFolder(OsPathMax, path);
    if (!isChosen && s_splash)
        isChosen = s_splash->AskFolder(path, OsPathMax);
    if (!isChosen)
        return false;
    if (s_splash)
        s_splash->ShowInstaller(TEXT_INSTALLER_DOWNLOADING);
    Program newest;
    if (!FetchProgram(display, build, newest))
        return false;
    if (newest.IsOutdated())
        return Fail(TEXT_NOT_CONNECTED);
    PathJoin(path, path, ProductGetShortName(), OsPathMax);
    if (!InInstallAndLaunch(newest.image.data(), u32(newest.image.size()), path, false))
        return Fail(TEXT_NOT_INSTALLED);
    InSetRelease(InSigned::Program, newest.release);
    char16_t archive[OsPathMax];
    PathSetExt(archive, path, u".dat", OsPathMax);
    if (HostPathIsSame(archive, DnGetArchivePath().c_str()))
        DnArchiveRemoveAtEnd(false);
    return false;
}

// A request is also done when no server could send a file.
void TellWhatIsMissing() {
    std::vector<u32> missing;
    for (u32 next = 0; FcListMissing(next, missing);) {}
    HostDebugText(missing.empty() ? "All content is there."
                                  : StrFormat("Files that could not be fetched: %u", u32(missing.size())).c_str());
}

// What DnRun returns.
bool BringUpToDate(const DnRunOptions& options) {
    FcProgress now;
    FcGetProgress(now);
    DnProgress display(now, ExeTimeGetMs());
    u32 build;
    if (!Await(display, [&build] { return FcGetServerState(&build); }))
        return false;
    if (options.installs)
        return Install(display, build);
    if (build == ConstManifestGetExeNumber())
        InSetTriedBuild(0);
    else if (!ReplaceProgram(display, build))
        return false;
    if (options.repairs) {
        s_splash.reset();
        if (!DnCdromInstall())
            return false;
        ShowSplash(false);
    }
    // Without a list of what the start needs, it needs all.
    const bool wantsAll = options.onlyDownloads || ConstManifestGet(0).empty();
    const u32 request = FcRequestFiles(ConstManifestGet(0), FcUrgent, wantsAll ? FcEverything : FcOutdated);
    if (!Await(display, [request] { return FcGetRequestState(request); }))
        return false;
    if (options.neededFile && !FileArchiveHasStream(nullptr, options.neededFile, 0))
        return Fail(TEXT_NOT_CONNECTED);
    OsDeleteFile((DnGetArchivePath() + u".old").c_str());
    if (s_splash) {
        DnLoad done;
        done.phase = DnPhase::Loading;
        done.percent = 100;
        done.filesLeft = 0;
        s_splash->Show(done);
        s_splash->Pump();
    }
    if (options.onlyDownloads)
        TellWhatIsMissing();
    return !options.onlyDownloads;
}

}  // namespace

void DnEnable(bool on) {
    s_isEnabled = on;
    if (!on) {
        s_isRunning = false;
        DnClearRequests();
    }
}

bool DnIsEnabled() { return s_isRunning; }

bool DnRun(const DnRunOptions& options) {
    ASSERT(PropIsInteractive() && PropGetThreadTable());
    if (!s_isEnabled)
        return true;
    DnBloatSetConverters({GrImageBloat, MapBloatFile, MdlBloat});
    FcInit(DnGetArchive(), options.fullNames);
    s_isRunning = true;
    DnSetMode(DnMode::Start);
    // An archive beside a program makes it an installed one, which this isn't until all has succeeded. One that holds
    // what the game can't begin without has been played with, and stays.
    DnArchiveRemoveAtEnd(options.installs && !FileArchiveHasStream(nullptr, options.neededFile, 0));
    ShowSplash(options.installs);
    const bool goesOn = BringUpToDate(options);
    if (!goesOn)
        DnSplashClose();
    return goesOn;
}

void DnSplashClose() { s_splash.reset(); }
