#include "Base/Platform/Pr.h"

#include "Base/Platform/MainCli.h"
#include "Base/Platform/OsLocale.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/Lang.h"
#include "Game/Client/MsCli.h"
#include "Base/Platform/PrState.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Math.h"
#include "Base/rtl/Profile.h"
#include "Base/rtl/Time.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/Frame.h"
#include "Engine/Graphics/GrDev.h"
#include "Game/Const/ConstKey.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostWindow.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcRequests.h"

namespace {

PrState s_state;
MainCliStartRecord s_startRecord;

constexpr const char16_t* PROFILE_SECTION = u"Prefs";
constexpr u32 PROFILE_FILE_ID = 3;

// Changes to window placements are saved later than others, because windows are moved often.
constexpr u32 SAVE_SOON_MS = 3'000;
constexpr u32 SAVE_LATER_MS = 30'000;

struct SaveState {
    bool isDirty = false;
    u32  firstChangeMs = 0;
    u32  delayMs = ~0u;               // from the first change to the save
    std::u16string character = {};    // the name of the character who was playing; stays after the save
};
SaveState s_saveStates[PrStoreCount];

// Notifies the frames of a change. While the program starts, there are no frames yet.
void Announce(u32 message, u32 index, uintptr_t value) {
    if (!s_state.loaded)
        return;
    PrChange change = {index, value};
    FrameBroadcastMessage(message, &change);
}

void ApplyKeyMap() {
    if (s_state.loaded)
        FrameSetKeyMap(PrKeyCount, s_state.keys);
}

// Saves this machine's preferences. Programs without an archive, such as tools, use the defaults and save nothing.
void SaveMachineProfile() {
    if (!FileHasDefaultArchive())
        return;
    HandlePtr<HProfile> profile(ProfileCreate());
    for (u32 i = 0; i < PrFlagCount; ++i)
        if (PR_FLAGS[i].store == PrStore::Machine)
            ProfileSetInt(profile.get(), PROFILE_SECTION, PR_FLAGS[i].name, s_state.flags[i] != 0);
    for (u32 i = 0; i < PrEnumCount; ++i)
        ProfileSetInt(profile.get(), PROFILE_SECTION, PR_ENUMS[i].name, s_state.selections[i]);
    for (u32 i = 0; i < PrIntCount; ++i)                // these numbers have no map, so they are stored unchanged
        if (PR_INTS[i].store == PrStore::Machine)
            ProfileSetInt(profile.get(), PROFILE_SECTION, PR_INTS[i].name, u32(s_state.ints[i]));
    for (u32 i = 0; i < PrStringCount; ++i)
        if (PR_STRINGS[i].store == PrStore::Machine)
            ProfileSetString(profile.get(), PROFILE_SECTION, PR_STRINGS[i].name, s_state.strings[i]);
    if (!ProfileSave(profile.get(), FileIdToName(PROFILE_FILE_ID)))
        LogPrintf(LOG_ERROR, "Failed to write preferences file to archive.");
}

// Preferences that the profile doesn't have keep their defaults.
void LoadMachineProfile() {
    if (!FileHasDefaultArchive())
        return;
    HandlePtr<HProfile> profile(ProfileCreate());
    if (!ProfileAddFile(profile.get(), FileIdToName(PROFILE_FILE_ID)))
        return;
    auto getNumber = [&](const char16_t* name, u32 current) {
        return ProfileGetInt(profile.get(), PROFILE_SECTION, name, current);
    };
    for (u32 i = 0; i < PrFlagCount; ++i)
        if (PR_FLAGS[i].store == PrStore::Machine)
            PrStoreFlag(i, getNumber(PR_FLAGS[i].name, s_state.flags[i]));
    for (u32 i = 0; i < PrEnumCount; ++i)
        PrStoreSelection(i, getNumber(PR_ENUMS[i].name, s_state.selections[i]));
    for (u32 i = 0; i < PrIntCount; ++i)
        if (PR_INTS[i].store == PrStore::Machine)
            PrStoreInt(i, s32(getNumber(PR_INTS[i].name, u32(s_state.ints[i]))));
    for (u32 i = 0; i < PrStringCount; ++i)
        if (PR_STRINGS[i].store == PrStore::Machine)
            PrStoreString(i, ProfileGetString(profile.get(), PROFILE_SECTION, PR_STRINGS[i].name, s_state.strings[i]));
}

// Saves the preferences of a store. The character's record stays unsaved while there is no game server to send it to,
// for example while the character is travelling to another map.
void Save(PrStore store) {
    SaveState& state = s_saveStates[u32(store)];
    if (store == PrStore::Machine) {
        state = {};
        SaveMachineProfile();
        return;
    }
    TArray<u8> record(256);
    PrWriteRecord(store, record);
    if (store == PrStore::Account) {
        state = {};
        GcUploadPreferences(record.Count(), record.Data());
    } else if (state.character == MsCliGetCharacterName()) {
        state.isDirty = !CharCliSendServerPrefs({record.Data(), record.Count()});
    } else {
        state = {};                     // the character who made the changes isn't playing any more
    }
}

void OnSaveTimer(const EvtDispatchInfo&, const void* data) {
    u32 store = u32(static_cast<const EvtTimerMsg*>(data)->parameter);
    if (!s_saveStates[store].isDirty)
        return;
    Save(PrStore(store));
    if (s_saveStates[store].isDirty)
        EvtSetTimer(OnSaveTimer, store, f32(SAVE_SOON_MS) / 1000);
}

// Saves a store no later than `delayMs` after its first change. Further changes don't postpone the save.
void ScheduleSave(PrStore store, u32 delayMs) {
    if (EvtIsPlayback())
        return;
    // Don't schedule a save while no account is logged in, because the next login may use another account. If the
    // connection was only lost, PrSaveAccountRecord saves the change after the player has logged in again.
    if (store == PrStore::Account && !GcIsAuthLoggedIn())
        return;
    SaveState& state = s_saveStates[u32(store)];
    u32 nowMs = TimeGetMs();
    if (!state.isDirty)
        state = {.isDirty = true, .firstChangeMs = nowMs, .character = MsCliGetCharacterName()};
    state.delayMs = std::min(state.delayMs, delayMs);       // a new state begins with the largest delay
    const u32 elapsedMs = nowMs - state.firstChangeMs;
    const u32 remainingMs = elapsedMs < state.delayMs ? state.delayMs - elapsedMs : 0;
    EvtKillTimer(OnSaveTimer, u32(store));
    EvtSetTimer(OnSaveTimer, u32(store), f32(remainingMs) / 1000);
}

void CancelSave(PrStore store) {
    SaveState& state = s_saveStates[u32(store)];
    if (state.isDirty)
        EvtKillTimer(OnSaveTimer, u32(store));
    state = {};
}

const PrState& GetLoadedState() {
    ASSERT(s_state.loaded);
    return s_state;
}

bool IsSamePlacement(const PrWindowPlacement& first, const PrWindowPlacement& second) {
    return first.flags == second.flags && MathRoundI(first.a) == MathRoundI(second.a) &&
           MathRoundI(first.b) == MathRoundI(second.b) && MathRoundI(first.c) == MathRoundI(second.c) &&
           MathRoundI(first.d) == MathRoundI(second.d);
}

// Resets all flags of a store, so that the next player on this machine doesn't get what the previous one has chosen.
void SetFlagDefaults(PrStore store) {
    for (const PrFlagDef& def : PR_FLAGS)
        if (def.store == store)
            PrStoreFlag(def.flag, def.initial);
}

void SetAccountDefaults() {
    PrStoreString(PrStringSlotOrder, u"");
    SetFlagDefaults(PrStore::Account);
    for (u32 index : {PrIntAutoTournPartySort, PrIntSkillListFilterRarity, PrIntSkillListSortMethod,
                      PrIntSkillListViewMode})
        PrStoreInt(index, PR_INTS[index].map.front().internal);     // the first pair is the default
    constexpr s32 noLanguage = 18, noRegion = REGION_COUNT;
    for (u32 index : {PrIntDistrictLanguage, PrIntHomeDistrictLanguage})
        PrStoreInt(index, noLanguage);
    for (u32 index : {PrIntDistrictRegion, PrIntHomeDistrictRegion})
        PrStoreInt(index, noRegion);
    PrStoreInt(PrIntVote, 0);
    PrStoreKeyMap(ConstKeyGetDefaultBindings());
}

void SetMachineDefaults() {
    SetFlagDefaults(PrStore::Machine);
    PrDeviceDefaults device;
    PrComputeDeviceDefaults(false, &device);
    PrStoreSelection(PrEnumReflections, u32(device.reflections));
    PrStoreSelection(PrEnumTerrainQuality, u32(device.terrainQuality));
    PrStoreSelection(PrEnumShadowQuality, u32(device.shadowQuality));
    PrStoreFlag(PrFlagPostProcess, u32(device.postProcess));
    PrStoreInt(PrIntTextureLod, device.textureLod);

    const s32 language = s32(OsGetUserLanguage());
    const AdapterSize screen = HostD3dDefaultSize(nullptr);

    // The window is centred on the primary monitor, which isn't always the leftmost or topmost one.
    constexpr s32 width = 1024, height = 768;
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    const HostRect& workArea = monitor.work;
    // At half resolution, each pixel of the window covers two of the monitor's in each direction.
    const s32 scale = HostD3dUsesHalfResolution(monitor.scale, monitor.bounds.Height()) ? 2 : 1;

    const struct { u32 index; s32 value; } defaults[] = {
        {PrIntLanguage, language},
        {PrIntLanguageAudio, language},
        {PrIntScreenSizeX, s32(screen.width)}, {PrIntScreenSizeY, s32(screen.height)},
        {PrIntWindowPosX, std::max(workArea.left + (workArea.Width() - width * scale) / 2, 0)},
        {PrIntWindowPosY, std::max(workArea.top + (workArea.Height() - height * scale) / 2, 0)},
        {PrIntWindowSizeX, width}, {PrIntWindowSizeY, height},
        {PrIntVolBackground, 75}, {PrIntVolDialog, 75}, {PrIntVolEffect, 75}, {PrIntVolMusic, 75}, {PrIntVolUi, 75},
        {PrIntCameraFov, 75},
        {PrIntCameraRotationSpeed, 100},
        {PrIntFloaterScale, 50},
        {PrIntInventoryBag, 1},
        {PrIntSoundQuality, 2},
    };
    for (const auto& entry : defaults)
        PrStoreInt(entry.index, entry.value);
    PrStoreSelection(PrEnumShaderQuality, 3);

    // On screens with a high resolution, text of the normal size is too small.
    constexpr u32 minHeightForLargerUi = 1080, normalUi = 1, largerUi = 2;
    PrStoreSelection(PrEnumUiScale, screen.height >= minHeightForLargerUi ? largerUi : normalUi);
}

void SetWindowDefaults() {
    for (u32 i = 0; i < PrWindowCount; ++i)
        s_state.windows[i] = PrGetDefaultPlacement(i);
}

}

const PrState& PrGetState() { return s_state; }

bool PrStoreFlag(u32 index, u32 value) {
    ASSERT(index < PrFlagCount);
    if ((s_state.flags[index] != 0) == (value != 0))
        return false;
    s_state.flags[index] = value;
    Announce(PrMessageFlag, index, value);
    return true;
}

bool PrStoreInt(u32 index, s32 value) {
    ASSERT(index < PrIntCount);
    PrIntToExternal(PR_INTS[index], value);    // asserts that the value has an external one
    const s32 previousValue = s_state.ints[index];
    s_state.ints[index] = PR_INTS[index].clamp(value);
    return previousValue != s_state.ints[index];
}

bool PrStoreSelection(u32 index, u32 selection) {
    ASSERT(index < PrEnumCount);
    if (selection >= PR_ENUMS[index].values.size())
        selection = 0;
    return std::exchange(s_state.selections[index], selection) != selection;
}

bool PrStoreString(u32 index, const char16_t* text) {
    ASSERT(index < PrStringCount && text != nullptr);
    char16_t* current = s_state.strings[index];
    if ((PR_STRINGS[index].matchCase ? StrCompareNW(current, text) : StrCompareNIW(current, text)) == 0)
        return false;
    StrCopyW(current, text, PrStringSize);
    return true;
}

bool PrStoreWindow(u32 index, const PrWindowPlacement& placement) {
    ASSERT(index < PrWindowCount);
    PrWindowPlacement& current = s_state.windows[index];
    if (IsSamePlacement(current, placement))
        return false;
    current = placement;
    Announce(PrMessageWindow, index, reinterpret_cast<uintptr_t>(&current));
    return true;
}

bool PrStoreKeyMap(const u32* codes) {
    if (MemCompare(s_state.keys, codes, sizeof s_state.keys) == 0)
        return false;
    MemCopy(s_state.keys, codes, sizeof s_state.keys);
    ApplyKeyMap();
    return true;
}

PrWindowPlacement PrGetDefaultPlacement(u32 index) {
    return {PrPlacementDefault | (PrGetWindowDef(index).shown ? PrPlacementShown : 0u), 0, 0, 0, 0};
}

u32 PrGetFlag(u32 index) {
    ASSERT(index < PrFlagCount);
    return GetLoadedState().flags[index];
}

void PrSetFlag(u32 index, u32 value) {
    ASSERT(s_state.loaded);
    if (PrStoreFlag(index, value))
        ScheduleSave(PR_FLAGS[index].store, SAVE_SOON_MS);
}

s32 PrGetInt(u32 index) {
    ASSERT(index < PrIntCount);
    return GetLoadedState().ints[index];
}

void PrSetInt(u32 index, s32 value) {
    ASSERT(s_state.loaded);
    ASSERT(index < PrIntCount);
    const PrIntDef& def = PR_INTS[index];
    if (s32 clamped = def.clamp(value); def.strict && clamped != value) {
        LogPrintf(LOG_ERROR, "Pref: Client value out of range (pref: %u, value: %u, clamped: %u)", index, value,
                  clamped);
        FATAL("A preference was set out of its range");
    }
    if (PrStoreInt(index, value))
        ScheduleSave(def.store, SAVE_SOON_MS);
    Announce(PrMessageInt, index, uintptr_t(u32(s_state.ints[index])));
}

s32 PrGetEnum(u32 index) {
    ASSERT(index < PrEnumCount);
    return PR_ENUMS[index].values[GetLoadedState().selections[index]];
}

void PrSetEnum(u32 index, s32 value) {
    ASSERT(s_state.loaded);
    ASSERT(index < PrEnumCount);
    std::span<const s32> values = PR_ENUMS[index].values;
    if (PrStoreSelection(index, u32(std::find(values.begin(), values.end(), value) - values.begin())))
        ScheduleSave(PrStore::Machine, SAVE_SOON_MS);
}

const char16_t* PrGetString(u32 index) {
    ASSERT(index < PrStringCount);
    return GetLoadedState().strings[index];
}

void PrSetString(u32 index, const char16_t* text) {
    ASSERT(s_state.loaded);
    if (PrStoreString(index, text))
        ScheduleSave(PR_STRINGS[index].store, SAVE_SOON_MS);
}

void PrGetWindowPlacement(u32 index, PrWindowPlacement* out) {
    ASSERT(index < PrWindowCount);
    *out = GetLoadedState().windows[index];
}

void PrSetWindowPlacement(u32 index, const PrWindowPlacement& placement) {
    ASSERT(s_state.loaded);
    if (PrStoreWindow(index, placement))
        ScheduleSave(PrGetWindowDef(index).store, SAVE_LATER_MS);
}

void PrResetWindowPlacement(u32 index) { PrSetWindowPlacement(index, PrGetDefaultPlacement(index)); }

bool PrIsWindowPlacementDefault(u32 index) {
    PrWindowPlacement placement;
    PrGetWindowPlacement(index, &placement);
    return IsSamePlacement(placement, PrGetDefaultPlacement(index));
}

void PrSetWindowVisible(u32 index, bool shown) {
    PrWindowPlacement placement;
    PrGetWindowPlacement(index, &placement);
    placement.flags = (placement.flags & ~u32(PrPlacementShown)) | (shown ? PrPlacementShown : 0u);
    PrSetWindowPlacement(index, placement);
}

bool PrIsWindowVisible(u32 index) {
    ASSERT(index < PrWindowCount);
    return GetLoadedState().windows[index].flags & PrPlacementShown;
}

// The flags of placements and the equivalent flags of frame anchors.
static constexpr struct { u32 placement, anchor; } FLAG_PAIRS[] = {
    {PrPlacementDefault, FRAME_PLACE_BY_FORM}, {PrPlacementLeft, FRAME_EDGE_LEFT},
    {PrPlacementBottom, FRAME_EDGE_BOTTOM},    {PrPlacementRight, FRAME_EDGE_RIGHT},
    {PrPlacementTop, FRAME_EDGE_TOP},
};

void PrMergeWindowPlacement(u32 index, const FrameAnchors& anchors, PrWindowPlacement* out) {
    PrGetWindowPlacement(index, out);
    for (const auto& pair : FLAG_PAIRS)
        out->flags = (out->flags & ~pair.placement) | (anchors.flags & pair.anchor ? pair.placement : 0);
    out->a = anchors.xNear;
    out->b = anchors.yFar;
    out->c = anchors.xFar;
    out->d = anchors.yNear;
}

void PrPlacementToFrameLayout(const PrWindowPlacement& placement, FrameAnchors* out) {
    *out = {0, placement.a, placement.d, placement.c, placement.b};
    for (const auto& pair : FLAG_PAIRS)
        if (placement.flags & pair.placement)
            out->flags |= pair.anchor;
}

// Returns the edges of the parent that a window at this position should be anchored to. Horizontally and vertically,
// that is the nearest edge, or none if the window is nearer to the parent's centre.
u32 PrComputeAnchorFlags(f32 x, f32 y, f32 width, f32 height, f32 parentWidth, f32 parentHeight) {
    auto findNearestEdge = [](f32 position, f32 size, f32 parentSize, u32 nearEdge, u32 farEdge) -> u32 {
        f32 nearDistance = std::fabs(position);
        f32 farDistance = std::fabs(position + size - parentSize);
        f32 centreDistance = std::fabs(position + size / 2 - parentSize / 2);
        if (centreDistance < std::min(nearDistance, farDistance))
            return 0;
        return farDistance >= nearDistance ? nearEdge : farEdge;
    };
    return findNearestEdge(x, width, parentWidth, FRAME_EDGE_LEFT, FRAME_EDGE_RIGHT) |
           findNearestEdge(y, height, parentHeight, FRAME_EDGE_BOTTOM, FRAME_EDGE_TOP);
}

const u32* PrGetKeyMap() { return GetLoadedState().keys; }

void PrSetKeyMap(u32 count, const u32* codes) {
    ASSERT(s_state.loaded);
    ASSERT(count == PrKeyCount);
    if (PrStoreKeyMap(codes))
        ScheduleSave(PrStore::Account, SAVE_SOON_MS);
}

u32 PrGetChatFilterLevel() {
    if (RegionIsChina(GcGetLoginRegion()))
        return 3;
    if (PrGetFlag(PrFlagChatFilterHigh))
        return 2;
    return PrGetFlag(PrFlagChatFilterOff) ? 0 : 1;
}

void PrSetChatFilterLevel(u32 level) {
    ASSERT(level <= 2);
    PrSetFlag(PrFlagChatFilterHigh, level == 2);
    PrSetFlag(PrFlagChatFilterOff, level == 0);
}

void PrComputeDeviceDefaults(bool useRunningDevice, PrDeviceDefaults* out) {
    constexpr u32 capTextureTargets = 0x100, capShaders = 0x8000, capPostProcess = 0x800000;
    u32 caps = 0, videoMemory = 0;
    // The quality that the graphics card can draw at a steady frame rate, from 0 to 2. `effectQuality` is for effects
    // on the whole screen, and `sceneQuality` for the world with its shadows and reflections. Software rendering gets
    // 0.
    s32 effectQuality = HostD3dIsSoftware() ? 0 : 1, sceneQuality = effectQuality;
    if (useRunningDevice) {
        caps = GrDevGetSetting({}, GR_SETTING_CAPS);
        videoMemory = GrDevGetSetting({}, GR_SETTING_VIDEO_MEMORY);
        effectQuality = s32(GrDevGetSetting({}, GR_SETTING_EFFECT_QUALITY));
        sceneQuality = s32(GrDevGetSetting({}, GR_SETTING_SCENE_QUALITY));
    } else {
        GrDevQueryDriver(GR_DRIVER_CHOSEN, 0, 0, nullptr, &caps, &videoMemory);
    }
    const u32 megabytes = u32((u64(videoMemory) + (1 << 19)) >> 20);        // rounded
    const bool hasTextureTargets = caps & capTextureTargets, hasShaders = caps & capShaders;
    const bool hasEffects = hasShaders && caps & capPostProcess;
    *out = {};

    // Reflections are drawn into textures, which need memory.
    if (hasTextureTargets && megabytes >= 32)
        out->reflections = std::clamp(sceneQuality, 0, 2) + 1;

    // The best terrain needs shaders, the second best only textures to draw into.
    out->terrainQuality = 1;
    if (hasTextureTargets && megabytes >= 16 && (effectQuality || sceneQuality))
        out->terrainQuality = hasShaders && megabytes > 32 ? 3 : 2;

    // Every card can draw simple shadows.
    out->shadowQuality = megabytes > 32 && sceneQuality >= 1 ? 2 : 1;

    // Effects that are applied to the whole screen.
    out->postProcess = hasEffects && megabytes >= 64 && effectQuality >= 1;
    out->extraEffects = hasEffects && effectQuality >= 2;

    // Cards with little memory leave out the largest levels of each texture.
    if (megabytes <= 8)
        out->textureLod = 2;
    else if (megabytes <= 16)
        out->textureLod = 1;
}

bool PrIsDistrictRegionValid(s32 region) { return region < REGION_COUNT; }

bool PrIsDistrictLanguageValid(s32 language, s32 region) {
    return language <= 10 && language >= 0 && LangGetDistrictLanguage(region, u32(language)) == u32(language);
}

const MainCliStartRecord* PrGetStartRecord() { return &s_startRecord; }
void PrSetStartRecord(const MainCliStartRecord* record) { s_startRecord = *record; }

void PrLoad() {
    if (s_state.loaded)
        return;
    SetWindowDefaults();
    SetAccountDefaults();
    SetFlagDefaults(PrStore::Character);
    SetMachineDefaults();
    LoadMachineProfile();
    s_state.loaded = true;
}

void PrResetAccountState() {
    ASSERT(s_state.loaded);
    CancelSave(PrStore::Account);
    CancelSave(PrStore::Character);
    SetWindowDefaults();
    SetAccountDefaults();
    SetFlagDefaults(PrStore::Character);
}

void PrLoadAccountRecord(u32 size, const void* data) {
    ASSERT(s_state.loaded);
    PrReadRecord(PrStore::Account, size, static_cast<const u8*>(data));
    ApplyKeyMap();
}

void PrSaveAccountRecord() {
    ASSERT(s_state.loaded);
    Save(PrStore::Account);
}

void PrLoadCharacterRecord(u32 size, const void* data) {
    const SaveState& state = s_saveStates[u32(PrStore::Character)];
    if (state.isDirty && !state.character.empty() && state.character == MsCliGetCharacterName())
        return;                                       // the player's changes are newer, and are still to be sent
    CancelSave(PrStore::Character);
    PrStoreWindow(PrWindowOfCharacter, PrGetDefaultPlacement(PrWindowOfCharacter));
    SetFlagDefaults(PrStore::Character);    // a new character has no record to replace the previous one's flags
    PrReadRecord(PrStore::Character, size, static_cast<const u8*>(data));
}

void PrRepeatCharacterRecord() {
    if (!s_saveStates[u32(PrStore::Character)].character.empty())
        ScheduleSave(PrStore::Character, SAVE_SOON_MS);
}

void PrFlushOnShutdown() {
    if (!s_state.loaded || EvtIsPlayback())
        return;
    for (u32 store = 0; store < PrStoreCount; ++store)
        if (s_saveStates[store].isDirty)
            Save(PrStore(store));
}
