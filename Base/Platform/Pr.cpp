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

// Windows move often, so their changes wait longer.
constexpr u32 SAVE_SOON_MS = 3'000;
constexpr u32 SAVE_LATER_MS = 30'000;

struct Saving {
    bool dirty = false;
    u32  firstChangeMs = 0;
    u32  delayMs = ~0u;    // from the first change to the save
    std::u16string character = {};    // who plays; it stays after the save
};
Saving s_saving[PrStoreCount];

// While the program starts there are no frames yet.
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

// A program without an archive, such as a tool, has the defaults.
void SaveMachineProfile() {
    if (!FileHasDefaultArchive())
        return;
    HandlePtr<HProfile> profile(ProfileCreate());
    for (u32 i = 0; i < PrFlagCount; ++i)
        if (PR_FLAGS[i].store == PrStore::Machine)
            ProfileSetInt(profile.get(), PROFILE_SECTION, PR_FLAGS[i].name, s_state.flags[i] != 0);
    for (u32 i = 0; i < PrEnumCount; ++i)
        ProfileSetInt(profile.get(), PROFILE_SECTION, PR_ENUMS[i].name, s_state.selections[i]);
    for (u32 i = 0; i < PrIntCount; ++i)
        if (PR_INTS[i].store == PrStore::Machine)
            ProfileSetInt(profile.get(), PROFILE_SECTION, PR_INTS[i].name, u32(s_state.ints[i]));
    for (u32 i = 0; i < PrStringCount; ++i)
        if (PR_STRINGS[i].store == PrStore::Machine)
            ProfileSetString(profile.get(), PROFILE_SECTION, PR_STRINGS[i].name, s_state.strings[i]);
    if (!ProfileSave(profile.get(), FileIdToName(PROFILE_FILE_ID)))
        LogPrintf(LOG_ERROR, "Failed to write preferences file to archive.");
}

void LoadMachineProfile() {
    if (!FileHasDefaultArchive())
        return;
    HandlePtr<HProfile> profile(ProfileCreate());
    if (!ProfileAddFile(profile.get(), FileIdToName(PROFILE_FILE_ID)))
        return;
    auto number = [&](const char16_t* name, u32 current) {
        return ProfileGetInt(profile.get(), PROFILE_SECTION, name, current);
    };
    for (u32 i = 0; i < PrFlagCount; ++i)
        if (PR_FLAGS[i].store == PrStore::Machine)
            PrStoreFlag(i, number(PR_FLAGS[i].name, s_state.flags[i]));
    for (u32 i = 0; i < PrEnumCount; ++i)
        PrStoreSelection(i, number(PR_ENUMS[i].name, s_state.selections[i]));
    for (u32 i = 0; i < PrIntCount; ++i)
        if (PR_INTS[i].store == PrStore::Machine)
            PrStoreInt(i, PrIntFromExternal(PR_INTS[i], s32(number(PR_INTS[i].name, u32(s_state.ints[i])))));
    for (u32 i = 0; i < PrStringCount; ++i)
        if (PR_STRINGS[i].store == PrStore::Machine)
            PrStoreString(i, ProfileGetString(profile.get(), PROFILE_SECTION, PR_STRINGS[i].name, s_state.strings[i]));
}

// On a journey nobody hears of the character's.
void Save(PrStore store) {
    const Saving saving = std::exchange(s_saving[u32(store)], {});
    if (store == PrStore::Machine) {
        SaveMachineProfile();
        return;
    }
    TArray<u8> record(256);
    PrWriteRecord(store, record);
    if (store == PrStore::Account)
        GcUploadPreferences(record.Count(), record.Data());
    else if (saving.character == MsCliGetCharacterName()) {
        s_saving[u32(store)] = saving;
        s_saving[u32(store)].dirty = !CharCliSendServerPrefs({record.Data(), record.Count()});
    }
}

void OnSaveTimer(const EvtDispatchInfo&, const void* data) {
    u32 store = u32(static_cast<const EvtTimerMsg*>(data)->parameter);
    if (!s_saving[store].dirty)
        return;
    Save(PrStore(store));
    if (s_saving[store].dirty)
        EvtSetTimer(OnSaveTimer, store, f32(SAVE_SOON_MS) / 1000);
}

// A store is saved at most one delay after its first change; later changes never put it off.
void ScheduleSave(PrStore store, u32 delayMs) {
    if (EvtIsPlayback())
        return;
    // It would be stored with whoever logs in meanwhile. A renewed login stores everything.
    if (store == PrStore::Account && !GcIsAuthLoggedIn())
        return;
    Saving& saving = s_saving[u32(store)];
    u32 now = TimeGetMs();
    if (!saving.dirty)
        saving = {.dirty = true, .firstChangeMs = now, .character = MsCliGetCharacterName()};
    saving.delayMs = std::min(saving.delayMs, delayMs);
    u32 elapsed = now - saving.firstChangeMs;
    EvtKillTimer(OnSaveTimer, u32(store));
    EvtSetTimer(OnSaveTimer, u32(store), f32(saving.delayMs - std::min(saving.delayMs, elapsed)) / 1000);
}

void CancelSave(PrStore store) {
    if (std::exchange(s_saving[u32(store)], {}).dirty)
        EvtKillTimer(OnSaveTimer, u32(store));
}

const PrState& Loaded() {
    ASSERT(s_state.loaded);
    return s_state;
}

bool IsSamePlacement(const PrWindowPlacement& a, const PrWindowPlacement& b) {
    return a.flags == b.flags && MathRoundI(a.a) == MathRoundI(b.a) && MathRoundI(a.b) == MathRoundI(b.b) &&
           MathRoundI(a.c) == MathRoundI(b.c) && MathRoundI(a.d) == MathRoundI(b.d);
}

// All flags of the store: what one player has chosen must not reach the next one on this machine.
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
        PrStoreInt(index, PR_INTS[index].map.front().internal);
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
    // In the middle of the primary monitor, beside which others may lie on any side.
    constexpr s32 width = 1024, height = 768;
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    const HostRect& work = monitor.work;
    const s32 scale = HostD3dUsesHalfResolution(monitor.scale, monitor.bounds.Height()) ? 2 : 1;
    const struct { u32 index; s32 value; } ints[] = {
        {PrIntLanguage, language},
        {PrIntLanguageAudio, language},
        {PrIntScreenSizeX, s32(screen.width)}, {PrIntScreenSizeY, s32(screen.height)},
        {PrIntWindowPosX, std::max(work.left + (work.Width() - width * scale) / 2, 0)},
        {PrIntWindowPosY, std::max(work.top + (work.Height() - height * scale) / 2, 0)},
        {PrIntWindowSizeX, width}, {PrIntWindowSizeY, height},
        {PrIntVolBackground, 75}, {PrIntVolDialog, 75}, {PrIntVolEffect, 75}, {PrIntVolMusic, 75}, {PrIntVolUi, 75},
        {PrIntCameraFov, 75},
        {PrIntCameraRotationSpeed, 100},
        {PrIntFloaterScale, 50},
        {PrIntInventoryBag, 1},
        {PrIntSoundQuality, 2},
    };
    for (const auto& entry : ints)
        PrStoreInt(entry.index, entry.value);
    PrStoreSelection(PrEnumShaderQuality, 3);
    // On a screen with many rows, text of the usual size is too small.
    constexpr u32 manyRows = 1080, usualSize = 1, largerSize = 2;
    PrStoreSelection(PrEnumUiScale, screen.height >= manyRows ? largerSize : usualSize);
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
    PrIntToExternal(PR_INTS[index], value);    // it has one
    const s32 before = std::exchange(s_state.ints[index], PR_INTS[index].clamp(value));
    return before != s_state.ints[index];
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
    return Loaded().flags[index];
}

void PrSetFlag(u32 index, u32 value) {
    Loaded();
    if (PrStoreFlag(index, value))
        ScheduleSave(PR_FLAGS[index].store, SAVE_SOON_MS);
}

s32 PrGetInt(u32 index) {
    ASSERT(index < PrIntCount);
    return Loaded().ints[index];
}

void PrSetInt(u32 index, s32 value) {
    Loaded();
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
    return PR_ENUMS[index].values[Loaded().selections[index]];
}

void PrSetEnum(u32 index, s32 value) {
    Loaded();
    ASSERT(index < PrEnumCount);
    std::span<const s32> values = PR_ENUMS[index].values;
    if (PrStoreSelection(index, u32(std::find(values.begin(), values.end(), value) - values.begin())))
        ScheduleSave(PrStore::Machine, SAVE_SOON_MS);
}

const char16_t* PrGetString(u32 index) {
    ASSERT(index < PrStringCount);
    return Loaded().strings[index];
}

void PrSetString(u32 index, const char16_t* text) {
    Loaded();
    if (PrStoreString(index, text))
        ScheduleSave(PR_STRINGS[index].store, SAVE_SOON_MS);
}

void PrGetWindowPlacement(u32 index, PrWindowPlacement* out) {
    ASSERT(index < PrWindowCount);
    *out = Loaded().windows[index];
}

void PrSetWindowPlacement(u32 index, const PrWindowPlacement& placement) {
    Loaded();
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
    return Loaded().windows[index].flags & PrPlacementShown;
}

// A placement keeps the same sides as a frame's anchors, in another order.
static constexpr struct { u32 placement, anchor; } SIDES[] = {
    {PrPlacementDefault, FRAME_PLACE_BY_FORM}, {PrPlacementLeft, FRAME_EDGE_LEFT},
    {PrPlacementBottom, FRAME_EDGE_BOTTOM},    {PrPlacementRight, FRAME_EDGE_RIGHT},
    {PrPlacementTop, FRAME_EDGE_TOP},
};

void PrMergeWindowPlacement(u32 index, const FrameAnchors& anchors, PrWindowPlacement* out) {
    PrGetWindowPlacement(index, out);
    for (const auto& side : SIDES)
        out->flags = (out->flags & ~side.placement) | (anchors.flags & side.anchor ? side.placement : 0);
    out->a = anchors.xNear;
    out->b = anchors.yFar;
    out->c = anchors.xFar;
    out->d = anchors.yNear;
}

void PrPlacementToFrameLayout(const PrWindowPlacement& placement, FrameAnchors* out) {
    *out = {0, placement.a, placement.d, placement.c, placement.b};
    for (const auto& side : SIDES)
        if (placement.flags & side.placement)
            out->flags |= side.anchor;
}

u32 PrComputeAnchorFlags(f32 x, f32 y, f32 width, f32 height, f32 parentWidth, f32 parentHeight) {
    auto nearest = [](f32 position, f32 size, f32 parentSize, u32 nearEdge, u32 farEdge) -> u32 {
        f32 toNear = std::fabs(position);
        f32 toFar = std::fabs(position + size - parentSize);
        f32 toCentre = std::fabs(position + size / 2 - parentSize / 2);
        if (toCentre < std::min(toNear, toFar))
            return 0;
        return toFar >= toNear ? nearEdge : farEdge;
    };
    return nearest(x, width, parentWidth, FRAME_EDGE_LEFT, FRAME_EDGE_RIGHT) |
           nearest(y, height, parentHeight, FRAME_EDGE_BOTTOM, FRAME_EDGE_TOP);
}

const u32* PrGetKeyMap() { return Loaded().keys; }

void PrSetKeyMap(u32 count, const u32* codes) {
    Loaded();
    ASSERT(count == PrKeyCount);
    if (PrStoreKeyMap(codes))
        ScheduleSave(PrStore::Account, SAVE_SOON_MS);
}

u32 PrGetChatFilterLevel() {
    if (RegionIsChina(GcGetLoginRegion()))
        return 3;
    return PrGetFlag(PrFlagChatFilterHigh) ? 2 : PrGetFlag(PrFlagChatFilterOff) ? 0 : 1;
}

void PrSetChatFilterLevel(u32 level) {
    ASSERT(level <= 2);
    PrSetFlag(PrFlagChatFilterHigh, level == 2);
    PrSetFlag(PrFlagChatFilterOff, level == 0);
}

void PrComputeDeviceDefaults(bool useRunningDevice, PrDeviceDefaults* out) {
    constexpr u32 capTextureTargets = 0x100, capShaders = 0x8000, capPostProcess = 0x800000;
    u32 caps = 0, memory = 0;
    // Without a card only the plainest settings give a steady picture.
    s32 qualityA = HostD3dIsSoftware() ? 0 : 1, qualityB = qualityA;
    if (useRunningDevice) {
        caps = GrDevGetSetting({}, GR_SETTING_CAPS);
        memory = GrDevGetSetting({}, GR_SETTING_VIDEO_MEMORY);
        qualityA = s32(GrDevGetSetting({}, GR_SETTING_QUALITY_A));
        qualityB = s32(GrDevGetSetting({}, GR_SETTING_QUALITY_B));
    } else {
        GrDevQueryDriver(GR_DRIVER_CHOSEN, 0, 0, nullptr, &caps, &memory);
    }
    u32 megabytes = u32((u64(memory) + (1 << 19)) >> 20);

    *out = {};
    if (caps & capTextureTargets && megabytes >= 32)
        out->reflections = qualityB < 1 ? 1 : qualityB == 1 ? 2 : 3;
    out->terrainQuality = 1;
    if (megabytes >= 16 && caps & capTextureTargets && (qualityA || qualityB))
        out->terrainQuality = megabytes > 32 && caps & capShaders ? 3 : 2;
    out->shadowQuality = megabytes > 32 && qualityB >= 1 ? 2 : 1;
    bool effects = caps & capShaders && caps & capPostProcess;
    out->postProcess = effects && megabytes >= 64 && qualityA >= 1;
    out->extraEffects = effects && qualityA >= 2;
    out->textureLod = megabytes <= 8 ? 2 : megabytes <= 16 ? 1 : 0;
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
    Loaded();
    CancelSave(PrStore::Account);
    CancelSave(PrStore::Character);
    SetWindowDefaults();
    SetAccountDefaults();
    SetFlagDefaults(PrStore::Character);
}

void PrLoadAccountRecord(u32 size, const void* data) {
    Loaded();
    PrReadRecord(PrStore::Account, size, static_cast<const u8*>(data));
    ApplyKeyMap();
}

void PrSaveAccountRecord() {
    Loaded();
    Save(PrStore::Account);
}

void PrLoadCharacterRecord(u32 size, const void* data) {
    const Saving& saving = s_saving[u32(PrStore::Character)];
    if (saving.dirty && !saving.character.empty() && saving.character == MsCliGetCharacterName())
        return;                                       // it is older than what he has set, and still to be sent
    CancelSave(PrStore::Character);
    PrStoreWindow(PrWindowOfCharacter, PrGetDefaultPlacement(PrWindowOfCharacter));
    SetFlagDefaults(PrStore::Character);              // a new character has no record, and must not get the last one's
    PrReadRecord(PrStore::Character, size, static_cast<const u8*>(data));
}

void PrRepeatCharacterRecord() {
    if (!s_saving[u32(PrStore::Character)].character.empty())
        ScheduleSave(PrStore::Character, SAVE_SOON_MS);
}

void PrFlushOnShutdown() {
    if (!s_state.loaded || EvtIsPlayback())
        return;
    for (u32 store = 0; store < PrStoreCount; ++store)
        if (s_saving[store].dirty)
            Save(PrStore(store));
}
