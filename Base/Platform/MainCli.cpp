#include "Base/Platform/MainCli.h"
#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/EdCrashDialog.h"
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeThread.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/MainServices.h"
#include "Base/Platform/OsInput.h"
#include "Base/Platform/OsLocale.h"
#include "Base/Platform/OsPath.h"
#include "Base/Platform/OsUrl.h"
#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Hash.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Random.h"
#include "Base/rtl/Str.h"
#include "Base/rtl/Time.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/EvtOs.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Sound/Snd.h"
#include "Engine/Text/Text.h"
#include "Game/Client/Lang.h"
#include "Game/Const/ConstText.h"
#include "Game/Const/ConstTxtEmb.h"
#include "Host/HostError.h"
#include "Host/HostMain.h"
#include "Net/Conn/Diag.h"
#include "Net/Conn/GcConn.h"

#include <cstring>

const HostTask HostProgramTasks[] = {{"CrashDialog", EdCrashDialogTask}, {}};

// Where the strings of the installer and of the crash dialog begin in the list of built-in strings.
static constexpr u32 FIRST_INSTALLER_TEXT = 27, FIRST_CRASH_TEXT = 42;

static constexpr u32 IDLE_FRAME_RATE = 60, MAX_FRAME_RATE = 400;

static LogReader* s_logReader = nullptr;     // makes the log keep its newest messages for crash reports
static bool s_isPatcherStarted = false;
static bool s_isActive = false;

// Prints errors for developers who run the client in a terminal.
static void PrintErrors(LogLevel level, const char16_t* text) {
    if (level >= LOG_ERROR)
        HostDebugText(StrToUtf8(text).c_str());
}

// Copies the text of a command-line option or, if it isn't given, the preference.
static void CopyOption(char16_t* out, size_t n, u32 option, const char16_t* preference) {
    const char16_t* optionText = ParamGetString(option);
    StrCopyW(out, *optionText ? optionText : preference, n);
}

static bool AreModifiersHeld() {
    return OsInputIsKeyDown(EvtKeyAlt) && OsInputIsKeyDown(EvtKeyControl) && OsInputIsKeyDown(EvtKeyShift);
}

void MainCliFillStartRecord(MainCliStartRecord& out) {
    out = {};
    out.soundEax = PrGetFlag(PrFlagSoundEax);
    out.soundOptimizeStereo = PrGetFlag(PrFlagSoundOptimizeStereo);
    CopyOption(out.email, std::size(out.email), ParamEmail, PrGetString(PrStringEmail));
    out.modifiersHeld = AreModifiersHeld();
    out.postProcess = PrGetFlag(PrFlagPostProcess);
    out.soundGlobalFocus = PrGetFlag(PrFlagSoundGlobalFocus);
    out.soundHardware3d = PrGetFlag(PrFlagSoundHardware3d);
    CopyOption(out.password, std::size(out.password), ParamPassword, u"");
    CopyOption(out.character, std::size(out.character), ParamCharacter, PrGetString(PrStringSecurityCharacterName));
    out.reflections = u32(PrGetEnum(PrEnumReflections));
    out.shadowQuality = u32(PrGetEnum(PrEnumShadowQuality));
    out.terrainQuality = u32(PrGetEnum(PrEnumTerrainQuality));
    out.textureLod = u32(PrGetInt(PrIntTextureLod));
    out.noLod = PrGetFlag(PrFlagNoLod);
    out.volumeMusic = u32(PrGetInt(PrIntVolMusic));
    out.volumeBackground = u32(PrGetInt(PrIntVolBackground));
    out.volumeDialog = u32(PrGetInt(PrIntVolDialog));
    out.volumeEffect = u32(PrGetInt(PrIntVolEffect));
    out.volumeUi = u32(PrGetInt(PrIntVolUi));
    out.soundQuality = u32(PrGetInt(PrIntSoundQuality));
}

void MainCliSetActive(u32 active) {
    if ((active != 0) == s_isActive)
        return;
    s_isActive = active != 0;
    SndSetAppActive(s_isActive);
    u32 frameRate = IDLE_FRAME_RATE;
    if (s_isActive) {
        const u32 requested = ParamGetInt(ParamFps);
        frameRate = requested && requested <= MAX_FRAME_RATE ? requested : MAX_FRAME_RATE;
    }
    EvtSetFrameRate(frameRate);
}

static void MainCliOnActivate(const EvtDispatchInfo&, const void* data) {
    if (GrDevGetProfile(nullptr) == GR_PROFILE_FULL_SCREEN)
        MainCliSetActive(*static_cast<const u32*>(data));
}

static void MainCliOnFocusGained(const EvtDispatchInfo&, const void*) {
    MainCliSetActive(1);
}

static void MainCliOnFocusLost(const EvtDispatchInfo&, const void*) {
    MainCliSetActive(0);
}

static void MainCliOnShutdownEvent(const EvtDispatchInfo&, const void*) {
    PrFlushOnShutdown();
    UiStop();
    AgRemoveAll(true);
    GcNetStop();
    CompositeShutdown();
    ModelFlushCaches();
    SndShutdown();
}

static void SeedRandom() {
    const u64 time = TimeGetFileTime();
    const u32 low = u32(time), high = u32(time >> 32);
    RandomSeed(HashU32(u32(time >> 10) ^ ~low), HashU32(~high ^ low));
}

// Applies the sound options of the command line. If there are several, only the first one in the table takes effect.
static void ChooseSoundOutput() {
    constexpr u32 unchanged = ~0u;
    // Parameters that make the sound engine use ASIO or WinMM for its output, or a short buffer.
    constexpr u32 asioOutput = 0x30027BEA, winMmOutput = 0x30311CD0, shortBuffer = 0x636FFF0F;
    static const struct { ParamFlag option; u32 parameter, choice; } table[] = {
        {ParamNoSound, 0, SND_OUTPUT_NONE},
        {ParamMute, 0, SND_OUTPUT_MUTE},
        {ParamDsound, 0, SND_OUTPUT_HARDWARE},
        {ParamSndAsio, asioOutput, SND_OUTPUT_SOFTWARE},
        {ParamSndWinMm, winMmOutput, SND_OUTPUT_SOFTWARE},
        {ParamSndFastBuf, shortBuffer, unchanged},
    };
    for (const auto& row : table) {
        if (!ParamGetFlag(row.option))
            continue;
        if (row.parameter)
            SndSetParam(row.parameter, 1);
        if (row.choice != unchanged)
            SndSetDeviceChoice(row.choice);
        return;
    }
}

// Event data is constant for its handlers, but the password must not stay in memory.
static void WipePassword(const MainCliStartRecord& record) {
    explicit_bzero(const_cast<char16_t*>(record.password), sizeof record.password);
}

constexpr u32 COMPOSITE_FILE = 13290, SOUND_CATEGORY_FILE = 175192, SOUND_ENVIRONMENT_FILE = 175191;

static DnRunOptions GetPatcherOptions() {
    DnRunOptions options;
    options.installs = !MainInstIsInstalledCopy();
    options.onlyDownloads = ParamGetFlag(ParamImage);
    options.repairs = ParamGetFlag(ParamUpdate) || ParamGetFlag(ParamRepair);
    options.fullNames = ParamGetFlag(ParamFqdn);
    options.neededFile = COMPOSITE_FILE;
    return options;
}

// Handles the first event of the first event context, on a worker thread.
//
// There are two copies of the password: in the start record, which only UiStart reads, and in the command-line options,
// which the login may still read when the user interface is created. Each is wiped after its last use.
static void MainCliStartProc(const EvtDispatchInfo&, const void* data) {
    const auto* start = static_cast<const EvtStart*>(data);
    ASSERT(start->size == sizeof(MainCliStartRecord));
    const auto& record = *static_cast<const MainCliStartRecord*>(start->Record());

    EvtSetHandler(EvtTypeShutdown, MainCliOnShutdownEvent, 0);
    EvtSetHandler(EvtTypeActivate, MainCliOnActivate, 0);
    EvtSetHandler(EvtTypeFocusGained, MainCliOnFocusGained, 0);
    EvtSetHandler(EvtTypeFocusLost, MainCliOnFocusLost, 0);
    EvtSetFrameRate(IDLE_FRAME_RATE);
    SeedRandom();

    TextSetStringTable(ConstTextStringCount, ConstTextGetSecurityBitmap());
    ModelSetKeepCache(true);
    if (EvtIsPlayback())
        ModelSuppressImpostors(true);

    if (InGetTerritory() < 0 || InGetTerritory() >= REGION_COUNT)
        InSetTerritory(u32(PrGetInt(PrIntTerritory)));

    if (!DnRun(GetPatcherOptions())) {
        EvtRequestQuit();
        return;
    }
    CompositeInitialize(COMPOSITE_FILE);
    GcNetStart();
    const bool hasUi = UiStart(record);
    WipePassword(record);                       // changes the event's data, which is constant otherwise
    if (!hasUi) {
        ParamWipePassword();
        DnSplashClose();
        return;
    }

    ChooseSoundOutput();
    SndSetCategoryFile(FileIdToName(SOUND_CATEGORY_FILE));
    SndLoadEnvironmentFile(FileIdToName(SOUND_ENVIRONMENT_FILE));
    SndInit(0);
    SndSetAppActive(s_isActive);                // the window may have opened behind others
    UiCreateRoot();                             // this may log in with the password immediately
    ParamWipePassword();
    if (ParamGetFlag(ParamLodFull)) {
        ModelForceFullDetail(true);
        ModelSuppressImpostors(true);
    }
    DnSplashClose();
}

static void InitInstaller() {
    const char* texts[InStringCount];
    for (u32 i = 0; i < InStringCount; ++i)
        texts[i] = ConstTxtEmbGetText(FIRST_INSTALLER_TEXT + i);
    InInstallInit(texts);
}

static void RunNetworkDiagnostic(const char16_t* folder) {
    char16_t path[OsPathMax];
    PathJoin(path, folder, DiagGetLogName(), OsPathMax);
    DiagRunDialog(path);
}

// Returns false if the client shouldn't start. The main thread then exits in the normal way.
static bool PrepareStart() {
    OsSetCurrentDirToProgramDir();
    OsUrlSetLanguage(OsGetUserLanguage());
    for (u32 i = 0; i < EdErrorDialogTextCount; ++i)
        EdErrorSetDialogText(i, ConstTxtEmbGetText(FIRST_CRASH_TEXT + i));
    s_logReader = LogReaderCreate(false);
    LogAddHandler(PrintErrors);
    ExeWatchdogStart(ExeWatchdogKeyChord, 0);

    ParamInit();
    HostCommandLineHide();
    if (ParamGetFlag(ParamExit))
        return false;

    InitInstaller();
    char16_t folder[OsPathMax];
    InGetDocumentsFolder(folder, OsPathMax);
    ExeSetDataFolder(folder);
    if (ParamGetFlag(ParamDiag)) {
        RunNetworkDiagnostic(folder);
        return false;
    }
    constexpr bool imageOption = false;
    if (!MainInstCheckLocation(imageOption))
        return false;
    if (*ParamGetString(ParamAuthSrv))
        GcSetAuthServer(ParamGetString(ParamAuthSrv));

    s_isPatcherStarted = true;
    DnEnable(true);
    return DnStartup();
}

void MainCliStart() {
    if (!PrepareStart()) {
        EvtRequestQuit();
        return;
    }
    PrLoad();
    MainCliStartRecord record;
    MainCliFillStartRecord(record);
    MainCliStartRecord recordWithoutPassword = record;      // PrSetStartRecord keeps a copy
    WipePassword(recordWithoutPassword);
    PrSetStartRecord(&recordWithoutPassword);
    EvtRunThread(MainCliStartProc, sizeof record, &record, nullptr);
    WipePassword(record);
}

void MainCliShutdown() {
    if (s_isPatcherStarted)
        DnShutdown();
    s_isPatcherStarted = false;
    LogRemoveHandler(PrintErrors);
    if (s_logReader)
        LogReaderDestroy(s_logReader);
    s_logReader = nullptr;
}

int HostProgramMain() {
    MainCliStart();
    ExeRun();
    MainCliShutdown();
    ExeIoShutdown();
    return 0;
}
