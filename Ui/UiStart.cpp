/*
 * Brings up everything that windows depend on, and takes it down again. UiStart creates the
 * graphics device and the frame system first, since the later steps work with them, then loads
 * texts, applies the player's settings and loads fonts and shared art. UiCreateRoot comes after
 * that and opens the frame that holds the interface. Two static variables record how far the start
 * got, so UiStop can also be called after a start that failed halfway. Errors that leave no usable
 * device are shown in an alert and end in a request to quit.
 */
#include "Ui/UiStart.h"
#include "Base/Patcher/DnRequest.h"
#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/PostProc.h"
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Map/Map.h"
#include "Engine/Model/MdlEffects.h"
#include "Engine/Model/MdlImpostor.h"
#include "Engine/Sound/Snd.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstFont.h"
#include "Game/Const/ConstKey.h"
#include "Game/Const/ConstText.h"
#include "Game/Const/ConstTxtEmb.h"
#include "Ui/Alert.h"
#include "Ui/Game/GmApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiDevice.h"
#include "Ui/UiLanguage.h"
#include "Ui/UiRoot.h"

#include <optional>

namespace {

enum : u32 { TEXT_NO_3D_OUTPUT = 59, TEXT_DRIVER_FAILED = 58 };
enum : u32 { PAGE_NO_3D_OUTPUT = 1, PAGE_DRIVER_FAILED = 6 };

// Holds a value from the beginning of UiStart until the end of UiStop, even if no device could be
// created.
constinit std::optional<UiContext> s_context;
// True while the frame system runs. It tells UiStop whether there is more to take down than the
// context.
constinit bool s_hasFrames = false;

// StartFrames registers this handler, and UiStop removes it. It only requests the end of the
// program, so the normal shutdown still follows.
void OnDeviceLost(const EvtDispatchInfo&, const void*) {
    AlertShow(ConstTxtEmbGetText(TEXT_DRIVER_FAILED), PAGE_DRIVER_FAILED);
    LogPrintf(LOG_ERROR, "Driver internal error encountered.");
    EvtRequestQuit();
}

void StartTexts() {
    constexpr auto requestFile = [](u32 fileId) { DnRequestFiles(1, &fileId, DN_HIGH | DN_ONLY_NAMED); };
    // The callback is set before the files are named, so it is in place for the first request.
    TextSetLoadCallback(requestFile, ConstTextStringsPerFile);
    for (u32 language = 0; language < TextLanguages; ++language) {
        auto files = ConstTextGetLanguageFiles(language);
        // A language without files is left out and stays unregistered.
        if (!files.empty())
            TextSetLanguageFiles(language, u32(files.size()), files.data());
    }
}

void RegisterFonts() {
    for (u32 i = 0; i < ConstFontCount; ++i) {
        const ConstFontRecord& font = ConstFontGet(i);
        FontRegister(font.language, font.level, font.fontId, font.effects, font.sizes, ConstFontRanges, font.faces,
                     ConstFontGetGlyphRanges().data());
    }
    // Styles refer to fonts by their number, so the fonts come first. The index of a style is also
    // the number it is registered under.
    for (u32 i = 0; i < ConstTxtStyleCount; ++i) {
        const TextStyle& style = ConstTxtStyleGet(i);
        TextStyleRegister(i, style.fontId, style.effects, style.color, style.name);
    }
}

void ApplySound(const MainCliStartRecord& start) {
    // The record has percentages, but the sound system takes fractions: 75 becomes 0.75.
    auto setVolume = [](u32 channel, u32 percent) { SndSetChannelVolume(channel, f32(percent) * 0.01f); };
    setVolume(SND_MUSIC, start.volumeMusic);
    setVolume(SND_BACKGROUND, start.volumeBackground);
    setVolume(SND_EFFECT, start.volumeEffect);
    setVolume(SND_DIALOG, start.volumeDialog);
    setVolume(SND_UI, start.volumeUi);
    SndSetQualityLevel(s32(start.soundQuality));
    SndSetHardwareAccel(start.soundHardware3d != 0);
    SndSetEaxEnabled(start.soundEax != 0);
    SndSetGlobalFocus(start.soundGlobalFocus != 0);
}

void ApplyWorld(const MainCliStartRecord& start) {
    MapSetDetailSetting(MAP_DETAIL_REFLECTIONS, start.reflections);
    MapSetDetailSetting(MAP_DETAIL_TERRAIN, start.terrainQuality);
    MapSetDetailSetting(MAP_DETAIL_NO_LOD, start.noLod != 0);
    GmApiApplyCameraPrefs();
    AgentViewSetShadowPref(start.shadowQuality);
    // Sets both profiles, so the texture detail stays the same when the player switches between a
    // window and the full screen.
    for (u32 profile : {GR_PROFILE_WINDOWED, GR_PROFILE_FULL_SCREEN})
        GrDevSetProfileSetting(nullptr, profile, GR_SETTING_TEXTURE_DETAIL, start.textureLod);
}

// Creates the graphics device. If that fails, tells the player why, ends the program and returns null.
HandlePtr<HGrDevice> CreateDevice(bool safeMode) {
    HandlePtr<HGrDevice> device(UiCreateDevice(safeMode));
    if (!device) {
        AlertShow(ConstTxtEmbGetText(TEXT_NO_3D_OUTPUT), PAGE_NO_3D_OUTPUT);
        EvtRequestQuit();
        return nullptr;
    }
    // Returning null here also releases the device that was already created.
    if (!UiCheckVideoCard(device.get())) {
        EvtRequestQuit();
        return nullptr;
    }
    return device;
}

// Starts the frame system. It keeps a handle of its own to the device.
void StartFrames(HGrDevice device) {
    EvtSetHandler(EvtTypeNotice0, OnDeviceLost, 0);
    // Later calls can pass null instead of a device, as ApplyWorld does, so this has to happen
    // before them.
    GrDevSetDefault(device);
    if (ParamGetFlag(ParamNoShaders))
        GrDevQueueNoShaders(device);
    FrameSystemInit(device);
    // Set only after the frame system exists, because UiStop shuts it down when this is true.
    s_hasFrames = true;
}

// Loads the images and the forms that all windows share.
void LoadArt() {
    HandlePtr<HGrTexture> art(GrTextureCreateFromFile(FileIdToName(UI_FILE_CONTROL_ART), 0));
    // The local handles to the art and the icons are released when this function ends. UiStop
    // clears what is registered here.
    CtlSetFrameArt(art.get());
    HandlePtr<HFrameImageList> icons(FrameImageListCreateFromTexture(
        IMG_ARGB_8888, UI_ART_BLEND, UI_ART_TEXTURE, {64, 64}, {256, 64}, FileIdToName(UI_FILE_MESSAGE_ICONS), 3));
    DlgMsgSetIconList(icons.get());
    FrameLoadForms(FileIdToName(UI_FILE_FORMS));
}

}  // namespace

UiContext& UiContextGet() {
    // Valid only between UiStart and UiStop. The reference must not be kept beyond that.
    ASSERT(s_context);
    return *s_context;
}

// Creates the graphics device, then everything that windows need. Returns false if the program has to end.
bool UiStart(const MainCliStartRecord& start) {
    // A second start needs a call of UiStop first, even if the first one failed.
    ASSERT(!s_context);
    s_context.emplace();
    const bool safeMode = start.modifiersHeld != 0;               // the player holds keys down while the program starts
    HandlePtr<HGrDevice> device = CreateDevice(safeMode);
    if (!device)
        return false;
    StartFrames(device.get());

    UiLanguageStart();
    StartTexts();
    FrameSetTextSize(PrGetEnum(PrEnumUiScale));
    device.reset();                               // the frames keep a handle of their own

    // Hides the frames and the agents' views together, as the screenshot code does.
    if (ParamGetFlag(ParamNoUi)) {
        FrameShowUi(false);
        AgentViewHideAll();
    }
    FrameSetKeyMap(ConstKeyCount, ConstKeyGetDefaultBindings());
    if (start.postProcess)
        PostProcManagerInit();
    ApplyWorld(start);
    ApplySound(start);
    ImpostorSystemInit();
    ModelEffectsLoadDefault(UI_FILE_MODEL_EFFECTS, nullptr);
    RegisterFonts();
    LoadArt();
    return true;
}

// Call this after UiStart, which sets up the frame system and loads the forms; the form is looked
// up by its name.
void UiCreateRoot() {
    FrameCreate(0, 0, 0, UiRootProc, {}, u"Root");
    FrameApplyForm(0, u"SCREEN");
}

void UiStop() {
    // Makes it harmless to call this without a start, or twice.
    if (!s_context)
        return;
    if (s_hasFrames) {
        // The shared art and icons are given up while the frame system still runs, and the systems
        // that depend on the device end before it.
        CtlClearFrameArt();
        DlgMsgSetIconList(nullptr);
        EvtRemoveHandler(EvtTypeNotice0, OnDeviceLost);
        PostProcManagerShutdown();
        ImpostorSystemShutdown();
        FrameSystemShutdown();
        s_hasFrames = false;
    }
    // The context goes last, so UiContextGet still works for code that runs during the shutdown
    // above.
    s_context.reset();
}
