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

std::u16string DescribeProgress(const DnLoad& load) {
    const u32 kilobytesPerSecond = (load.rate + 512) / 1'024;
    const auto formatText = [](u32 id, auto... values) { return StrFormatW(DnGetText(id).c_str(), values...); };
    switch (load.phase) {
    case DnPhase::Connecting: return formatText(TEXT_CONNECTING);
    case DnPhase::Downloading: {
        constexpr u32 megabyte = 1'024'000;             // 1,000 KB, so that 1.0 MB follows 999 KB
        if (load.bytes < megabyte)
            return formatText(TEXT_KILOBYTES, u32(load.bytes / 1'024), kilobytesPerSecond);
        const u64 tenths = load.bytes / (megabyte / 10);
        return formatText(TEXT_MEGABYTES, u32(tenths / 10), u32(tenths % 10), kilobytesPerSecond);
    }
    case DnPhase::Decompressing: return formatText(TEXT_DECOMPRESSING);
    case DnPhase::Loading: return formatText(TEXT_LOADING);
    case DnPhase::Failed: return formatText(TEXT_FAILED);
    }
    return {};
}

// Returns how far the progress bar is filled while the client connects. The time that this takes is unknown, so the bar
// fills more and more slowly.
u32 EstimateConnecting(u32 elapsedMs) {
    u32 remainingMs = elapsedMs, filled = 0;
    u32 stepTime = 4'000;                               // for one more step of the bar, in 1/4,096 ms
    while (u64(remainingMs) * DnProgress::FULL / stepTime && filled < DnProgress::FULL) {
        remainingMs -= stepTime / DnProgress::FULL;
        stepTime += stepTime / 1'024;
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
        std::vector<DnControl> controls;
        DnAddBackground(controls);
        controls.push_back({DnControl::Text, {28, 226, 484, 254}, DN_WHITE, DnGetText(textId), DN_TEXT_22});
        controls.push_back({DnControl::FractionBar, {28, 258, 484, 262}, DN_WHITE, u"", 0, BAR});
        constexpr HostRect hidden = {0, 0, 0, 0};       // until ShowConnected moves the light over the name
        controls.push_back({DnControl::Fill, hidden, {255, 255, 255, 48}, u"", 0, LIGHT});
        AddControls(std::move(controls));
        BeginDraw();
        m_isConnecting = textId == TEXT_INSTALLER_CONNECTING;
        m_startMs = ExeTimeGetMs();
    }

    // Called when the client has connected. Fills the bar and moves a light over the game's name. Returns false if the
    // player has closed the window.
    bool ShowConnected() {
        constexpr u32 minShownMs = 750, lightMs = 500;
        constexpr s32 lightWidth = 40;
        while (ExeTimeGetMs() - m_startMs < minShownMs) {
            SetValue(BAR, EstimateConnecting(ExeTimeGetMs() - m_startMs));
            if (!HandleMessages())
                return false;
            ExeSleep(POLL_MS);
        }
        SetValue(BAR, DnProgress::FULL);
        const u32 startMs = ExeTimeGetMs();
        for (u32 ms = 0; ms < lightMs; ms = ExeTimeGetMs() - startMs) {
            const s32 left = DN_LOGO.left + s32(ms / 2);
            SetRect(LIGHT, {left, DN_LOGO.top, left + lightWidth, DN_LOGO.bottom});
            if (!HandleMessages())
                return false;
            ExeSleep(POLL_MS);
        }
        return true;
    }

    void ShowProgress() {
        ClearControls();
        std::vector<DnControl> controls;
        DnAddBackground(controls);
        controls.push_back({DnControl::Text, {28, 226, 484, 250}, DN_WHITE, DnGetText(TEXT_CONNECTING), 0, STATUS});
        controls.push_back({DnControl::PercentBar, {28, 254, 484, 278}, DN_BRONZE, u"", 0, BAR, DN_WHITE});
        controls.push_back({DnControl::Text, {28, 282, 484, 306}, DN_WHITE, u"", 0, FILES_LEFT});
        AddControls(std::move(controls));
        BeginDraw();
    }

    // Updates the text at most every 200 ms, except at the end.
    void UpdateProgress(const DnLoad& load) {
        constexpr u32 intervalMs = 200;
        const u32 nowMs = ExeTimeGetMs();
        if (m_installs)
            return SetValue(BAR, m_isConnecting ? EstimateConnecting(nowMs - m_startMs) : load.fraction);
        if (load == m_shown || (load.percent != 100 && nowMs - m_shownMs < intervalMs))
            return;
        m_shown = load;
        m_shownMs = nowMs;
        SetText(STATUS, DescribeProgress(load));
        SetValue(BAR, load.percent);
        const bool isCountKnown = load.filesLeft >= 0;
        const u32 filesText = load.filesLeft == 1 ? TEXT_FILE_LEFT : TEXT_FILES_LEFT;
        SetText(FILES_LEFT, isCountKnown ? StrFormatW(DnGetText(filesText).c_str(), u32(load.filesLeft)) : u"");
    }

    // Shows an error until the player closes it.
    void ShowError(u32 textId) {
        ClearControls();
        std::vector<DnControl> controls;
        DnAddBackground(controls);
        controls.push_back({DnControl::Fill, {28, 154, 484, 312}, DN_ERROR});
        controls.push_back({DnControl::Frame, {28, 154, 484, 312}});
        controls.push_back(
            {DnControl::Text, {36, 162, 476, 312}, DN_WHITE, DnGetText(textId), DN_TEXT_WRAP | DN_TEXT_BOLD});
        controls.push_back(MakeButton({388, 322, 468, 346}, TEXT_OK, OK));
        AddControls(std::move(controls));
        WaitForAnswer();
    }

    // Asks the player where to install the program. Returns false if the player cancels.
    bool AskForFolder(char16_t* folder, u32 capacity) {
        for (;;) {
            ClearControls();
            std::vector<DnControl> controls;
            DnAddBackground(controls);
            controls.push_back({DnControl::Fill, {28, 226, 484, 250}, DN_FACE});
            controls.push_back({DnControl::Frame, {28, 226, 484, 250}, DN_BRONZE});
            controls.push_back(
                {DnControl::Text, {36, 226, 476, 250}, DN_BLACK, OsPathForDisplay(folder), DN_TEXT_MIDDLE});
            // The first button gets the focus, so Enter confirms the folder.
            controls.push_back(MakeButton({394, 266, 484, 290}, TEXT_OK, OK, DN_DEFAULT));
            controls.push_back(MakeButton({272, 266, 374, 290}, TEXT_CHANGE, CHANGE));
            AddControls(std::move(controls));
            const u32 answer = WaitForAnswer();
            if (answer == CHANGE)
                InChooseInstallFolder(capacity, folder);
            else if (answer != OK)
                return false;
            else if (InCheckInstallFolder(capacity, folder))
                return true;
        }
    }

    // Returns false if the player has closed the window, or if the program is quitting.
    bool HandleMessages() {
        while (IsOpen() && HostMessagePeek())
            OsWindowPumpMessage(false);
        if (IsOpen())
            Idle();
        return IsOpen() && !EvtIsQuitting();
    }

    void Activate(u32 id) override { m_answer = id; }

private:
    enum : u32 { STATUS = 1, BAR, FILES_LEFT, OK, CHANGE, LIGHT };

    static DnControl MakeButton(const HostRect& rect, u32 textId, u32 id, u32 bits = 0) {
        return {.kind = DnControl::Button, .rect = rect, .color = DN_FACE, .text = DnGetText(textId), .id = id,
                .bits = bits};
    }

    // Returns the id of the button that the player clicks, or 0 if the player closes the window.
    u32 WaitForAnswer() {
        m_answer = 0;
        while (!m_answer && HandleMessages())
            ExeSleep(POLL_MS);
        return m_answer;
    }

    const bool m_installs;
    bool m_isConnecting = false;                        // of the installer: the client isn't connected yet
    u32 m_startMs = 0;
    DnLoad m_shown;
    u32 m_shownMs = 0;
    u32 m_answer = 0;
};
// Belongs to the thread of the first event context. Null if there is no display.
std::unique_ptr<Splash> s_splash;
bool s_isEnabled = false, s_isRunning = false;

void ShowSplash(bool installs) {
    if (HostDialogMayShow())
        s_splash = std::make_unique<Splash>(installs);
    if (s_splash && !s_splash->IsOpen())                // the window couldn't be opened; the player hasn't closed it
        s_splash.reset();
}

bool Fail(u32 textId) {
    if (s_splash)
        s_splash->ShowError(textId);
    else
        HostMessageBox(DnGetText(textId).c_str(), DnGetText(TEXT_TITLE).c_str(), true, false);
    return false;
}

// Shows the progress until the state is Done. Returns false if it is Failed, after showing the error, or if the player
// closes the window.
template <typename GetState>
bool WaitUntilDone(DnProgress& displayedProgress, GetState getState) {
    for (;;) {
        FcArchiveStep();
        const FcState state = getState();
        if (state == FcState::Done)
            return true;
        if (state == FcState::Failed)
            return Fail(TEXT_NOT_CONNECTED);
        FcProgress progress;
        FcGetProgress(progress);
        const DnLoad load = displayedProgress.Update(state, progress, false, ExeTimeGetMs());
        if (s_splash)
            s_splash->UpdateProgress(load);
        const bool isCancelled = s_splash ? !s_splash->HandleMessages() : EvtIsQuitting();
        if (isCancelled)
            return false;
        ExeSleep(POLL_MS);
    }
}

bool CanWriteProgram(const char16_t* program) {
    char16_t probe[OsPathMax];
    PathSetExt(probe, program, u".000", OsPathMax);
    return OsPatchWriteFile(probe, nullptr, 0) && OsDeleteFile(probe);
}

struct Program {
    std::vector<u8> image;                          // without its signature; empty if that is invalid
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
    u32 imageSize = 0;                              // without the signature; 0 if that is invalid
    if (size)
        imageSize = CptVerifyImage(bytes, size, &build, DeployGet(Deploy::UpdateKey), program.release);
    program.image.resize(imageSize);
    MemCopy(program.image.data(), bytes, imageSize);
    FileFreeLoaded(file.get(), bytes);
    return program;
}

// Downloads the newest program. If an invalid copy was already in the archive, downloads the program again. A copy that
// has just been downloaded isn't replaced, since every server would send the same one.
bool DownloadProgram(DnProgress& displayedProgress, u32 build, Program& program) {
    const u32 attempts = FileArchiveHasStream(nullptr, build, 0) ? 2 : 1;
    for (u32 i = 0; i < attempts; ++i) {
        const u32 request = FcRequestUpdateFile();
        if (!WaitUntilDone(displayedProgress, [request] { return FcGetRequestState(request); }))
            return false;
        program = LoadProgram(build);
        if (!program.image.empty())
            return true;
        LogPrintf(LOG_ERROR, "The program of build %u has no valid signature", build);
        for (const u32 id : {build, FcUpdateFile})      // the file is only deleted with the last of its ids
            FileArchiveDelete(nullptr, id);
    }
    return Fail(TEXT_NOT_CONNECTED);
}

enum class RunningProgram { MustExit, CanContinue };

// Replaces the running program with the one that the servers offer, and starts that one. Does nothing if the offered
// program has a lower release number than the installed one: the running program can then continue. Fails if the
// offered program has already been installed, but this one is running again: otherwise the two would replace each other
// forever.
RunningProgram ReplaceProgram(DnProgress& displayedProgress, u32 build) {
    char16_t program[OsPathMax];
    OsGetExePath(program, OsPathMax);
    if (InGetTriedBuild() == build) {
        LogPrintf(LOG_ERROR, "Build %u was installed, but build %u is running", build, ConstManifestGetExeNumber());
        InSetTriedBuild(0);
        Fail(TEXT_NOT_CONNECTED);
        return RunningProgram::MustExit;
    }
    if (!CanWriteProgram(program)) {
        Fail(TEXT_NOT_INSTALLED);
        return RunningProgram::MustExit;
    }
    Program newest;
    if (!DownloadProgram(displayedProgress, build, newest))
        return RunningProgram::MustExit;
    if (newest.IsOutdated()) {
        LogPrintf(LOG_ERROR, "Build %u is ignored because its release %u is older than the installed one", build,
                  newest.release);
        return RunningProgram::CanContinue;
    }
    if (!OsPatchWriteFile(program, newest.image.data(), u32(newest.image.size()))) {
        Fail(TEXT_NOT_INSTALLED);
        return RunningProgram::MustExit;
    }
    InSetTriedBuild(build);
    InSetRelease(InSigned::Program, newest.release);
    OsPatchInstall(program, false);
    return RunningProgram::MustExit;
}

// Determines the folder to install in. Uses the folder of an earlier installation again if possible, and otherwise asks
// the player. Returns false if there is no usable folder.
bool ChooseInstallFolder(char16_t* folder, u32 capacity) {
    const bool isInstalled = InGetInstallPath(folder, capacity);
    InGetDefaultInstallFolder(capacity, folder);
    const bool mustAsk = !isInstalled && s_splash;
    if (!mustAsk && InCheckInstallFolder(capacity, folder))
        return true;
    return s_splash && s_splash->AskForFolder(folder, capacity);
}

// Installs the newest program in a folder that the player chooses, and starts it. This program has to exit afterwards,
// even if the installation failed.
void Install(DnProgress& displayedProgress, u32 build) {
    if (s_splash && !s_splash->ShowConnected())
        return;
    char16_t path[OsPathMax];
    if (!ChooseInstallFolder(path, OsPathMax))
        return;
    if (s_splash)
        s_splash->ShowInstaller(TEXT_INSTALLER_DOWNLOADING);
    Program newest;
    if (!DownloadProgram(displayedProgress, build, newest))
        return;
    if (newest.IsOutdated()) {
        Fail(TEXT_NOT_CONNECTED);
        return;
    }
    PathJoin(path, path, ProductGetShortName(), OsPathMax);
    if (!InInstallAndLaunch(newest.image.data(), u32(newest.image.size()), path, false)) {
        Fail(TEXT_NOT_INSTALLED);
        return;
    }
    InSetRelease(InSigned::Program, newest.release);

    // If the program was installed next to the current archive, it will continue to use this archive, so keep it.
    char16_t archive[OsPathMax];
    PathSetExt(archive, path, u".dat", OsPathMax);
    if (HostPathIsSame(archive, DnGetArchivePath().c_str()))
        DnArchiveRemoveAtEnd(false);
}

// Reports the files that are still missing. A request also ends if no server could send some of its files.
void ReportMissingFiles() {
    std::vector<u32> missingFiles;
    for (u32 next = 0; FcListMissing(next, missingFiles);) {}
    HostDebugText(missingFiles.empty()
                      ? "All content is available."
                      : StrFormat("Files that could not be downloaded: %u", u32(missingFiles.size())).c_str());
}

// Downloads the content that is needed to start, or all of it. Returns false if that fails or the player cancels it.
bool DownloadContent(DnProgress& displayedProgress, const DnRunOptions& options) {
    // If there is no list of the files that are needed to start, download all of them.
    const bool wantsAll = options.onlyDownloads || ConstManifestGet(0).empty();
    const u32 request = FcRequestFiles(ConstManifestGet(0), FcUrgent, wantsAll ? FcEverything : FcOutdated);
    if (!WaitUntilDone(displayedProgress, [request] { return FcGetRequestState(request); }))
        return false;
    if (options.neededFile && !FileArchiveHasStream(nullptr, options.neededFile, 0))
        return Fail(TEXT_NOT_CONNECTED);
    return true;
}

// Shows a full progress bar while the game starts.
void ShowLoading() {
    if (!s_splash)
        return;
    DnLoad load;
    load.phase = DnPhase::Loading;
    load.percent = 100;
    load.filesLeft = 0;
    s_splash->UpdateProgress(load);
    s_splash->HandleMessages();
}

// Does the work of DnRun and returns its result.
bool BringUpToDate(const DnRunOptions& options) {
    FcProgress baseline;
    FcGetProgress(baseline);
    DnProgress displayedProgress(baseline, ExeTimeGetMs());
    u32 build;
    if (!WaitUntilDone(displayedProgress, [&build] { return FcGetServerState(&build); }))
        return false;
    if (options.installs) {
        Install(displayedProgress, build);
        return false;
    }
    if (build == ConstManifestGetExeNumber())
        InSetTriedBuild(0);                             // the newest program is running, so its installation succeeded
    else if (ReplaceProgram(displayedProgress, build) == RunningProgram::MustExit)
        return false;
    if (options.repairs) {
        s_splash.reset();                               // the installation has its own window
        if (!DnCdromInstall())
            return false;
        ShowSplash(false);
    }
    if (!DownloadContent(displayedProgress, options))
        return false;
    OsDeleteFile((DnGetArchivePath() + u".old").c_str());       // an archive that couldn't be repaired
    ShowLoading();
    if (options.onlyDownloads) {
        ReportMissingFiles();
        return false;
    }
    return true;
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
    // A program with an archive next to it is regarded as installed. So the archive is deleted at the end, unless the
    // installation succeeds. An archive that has `neededFile` stays, since it belongs to an installed game.
    DnArchiveRemoveAtEnd(options.installs && !FileArchiveHasStream(nullptr, options.neededFile, 0));
    ShowSplash(options.installs);
    const bool continues = BringUpToDate(options);
    if (!continues)
        DnSplashClose();
    return continues;
}

void DnSplashClose() { s_splash.reset(); }
