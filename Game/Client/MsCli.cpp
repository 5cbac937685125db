#include "Base/Patcher/DnRequest.h"
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Log.h"
#include "Engine/Frame/Evt.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CiCli.h"
#include "Game/Client/ClientPoint.h"
#include "Game/Client/GdCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCliContext.h"
#include "Game/Client/PyCli.h"
#include "Game/Client/TrdCli.h"
#include "Item/ItCli.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"

namespace {

enum : u32 { FLAG_FREE_EDITING = 0x1, FLAG_DEVELOPER_4 = 0x2, FLAG_DEVELOPER_8 = 0x4 };

MsCliContext& Context() { return MsCliContext::Get(); }
MsInstance& Instance() { return Context().instance; }

const MapRecord& CurrentMap() {
    static constexpr MapRecord none;
    return Instance().map < MAP_COUNT ? ConstMissionGet(Instance().map) : none;
}

// Campaigns have their numbers as bits. Bit 0 is the content that all of them share, where no character can begin.
MsCampaigns GetAccountCampaigns() {
    constexpr u32 core = 0x1, beginnings = 0xE;
    const u64 content = GcGetContentMask(1), features = GcGetFeatureMask(1);
    const u32 playable =
        u32((content & GcAllCampaigns) << 1) | bool(features & GcExpansion) << 4 | bool(features & GcMissions) << 5;
    const u32 pvp =
        playable | u32((content / GcCampaign1ForPvp & GcAllCampaigns) << 1) | bool(features & GcExpansionForPvp) << 4;
    return {playable ? playable | core : 0, pvp ? pvp | core : 0, bool(playable & beginnings), bool(pvp & beginnings)};
}
MsCampaigns GetCampaigns() { return Context().campaigns.value_or(GetAccountCampaigns()); }

// A game server can allow more than the account has. While the player is connected to it, that stays allowed, and what
// the player has just bought is added.
void OnAccountAccess() {
    std::optional<MsCampaigns>& allowed = Context().campaigns;
    if (allowed && MsCliHasConnection()) {
        const MsCampaigns own = GetAccountCampaigns();
        allowed = {allowed->playable | own.playable, allowed->pvp | own.pvp, allowed->canCreatePvm || own.canCreatePvm,
                   allowed->canCreatePvp || own.canCreatePvp};
    } else {
        allowed.reset();
    }
    NotifyWindows(UI_MSG_ACCOUNT_CAMPAIGNS);
}

void Request(std::function<void()> ask, bool isForCreation = false) {
    Context().lastRequest = std::move(ask);
    Context().isForCreation = isForCreation;
    MsCliRetry();
}

void AskForInstance(u32 kind, u32 map, u32 district, s32 region, const MsCliKey& place, s32 language) {
    Request([=] {
        u8 token[16], value[16];
        std::ranges::copy(Context().key, token);
        std::ranges::copy(place, value);
        GcEnterMapWith(kind, map, district, region, Context().name.c_str(), token, value, u32(language));
    });
}

// The next one may have no guild, no explored land and the like, of which his server says nothing.
void ForgetCharacter() {
    CharCliResetCharacter();
    GuCliReset();
    Context().lists.entryRounds.clear();
}

// A new journey cancels the one before, whose end is heard only then.
bool IsReplaced(u32 result) {
    return result == GcResultCancelled && (GcHasRequest(GcTypeEnterMap) || GcHasRequest(GcTypeGameServer));
}

void EndJourney(u32 result, const HostAddress& address) {
    if (IsReplaced(result))
        return;
    NotifyWindows(UI_MSG_JOIN_ENDED, JoinResultMsg{result, &address});
    NotifyWindows(UI_MSG_WATCH_ENDED);
    Context().connectFlags &= ~(MS_CONNECT_TRANSFER | MS_CONNECT_CREATED);
}

// The windows hear it while the state is still there: they take their leave of it, and the character's summary is made.
void LeaveInstance(u32 reason) {
    NotifyWindows(UI_MSG_LEFT_GAME, reason);
    MsCliResetGame();
}

// What the server sends until it knows that the player has left concerns nobody any more.
bool IsLeaving() { return GcGetGameConnection() && GcGetGameStatus(); }

void LoadMap(const MsMapToLoad& map) {
    bool isLoaded = false;
    NotifyWindows(UI_MSG_MAP_LOAD,
                  MapLoadMsg{FileIdToName(map.file), Instance().map, map.flags, &isLoaded, map.start, map.facing});
    Instance().hasMap = isLoaded;
    if (isLoaded)
        MsMsgSendMapLoads();
}

// It has come, or nobody has it: then an empty plain takes its place.
void LoadAwaitedMap() {
    if (const auto map = std::exchange(Instance().awaitedMap, {}))
        LoadMap(*map);
}

MissingFiles s_missingMap([](u32) { LoadAwaitedMap(); });

void AwaitMap(const MsMapToLoad& map) {
    Instance().awaitedMap = map;
    s_missingMap.Clear();
    s_missingMap.Add(map.file, FILE_USE_REQUIRED);     // before the loading screen's picture
    DnWhenLoaded(LoadAwaitedMap, true);
}

void OnPosted(const EvtDispatchInfo&, const void* data) {
    const auto& posted = *static_cast<const EvtPosted*>(data);
    MsCliContext& context = Context();
    switch (posted.code) {
    case GcEventAccess: return OnAccountAccess();
    case GcEventEnterMap: {
        const auto& answer = *static_cast<const GcEnterMapResult*>(posted.Data());
        if (!GcHasRequest(GcTypeEnterMap))
            context.connectFlags &= ~MS_CONNECT_ASKING;
        if (answer.result != GcResultOk)
            return EndJourney(answer.result, answer.address);
        context.connectFlags |= MS_CONNECT_JOINING;
        return GcConnectGameServer(answer.a, answer.b, answer.address, answer.c, answer.d, answer.e);
    }
    case GcEventGameServer: {
        const auto& answer = *static_cast<const GcGameServerResult*>(posted.Data());
        if (!GcHasRequest(GcTypeGameServer))
            context.connectFlags &= ~MS_CONNECT_JOINING;
        if (answer.result == GcResultOk) {
            context.address = answer.address;
            context.joinedKey = context.isForCreation ? std::nullopt : std::optional(context.key);
        }
        return EndJourney(answer.result, answer.address);
    }
    case GcEventGameServerClosed:
        if (!(context.connectFlags & (MS_CONNECT_ASKING | MS_CONNECT_JOINING)))
            context.connectFlags &= ~MS_CONNECT_TRANSFER;       // it was announced, but leads nowhere
        LeaveInstance(*static_cast<const u32*>(posted.Data()));
        context.address = {};
        return;
    }
}

}  // namespace

u32  MsCliGetInstanceType() { return Instance().type; }
u32  MsCliGetMapId() { return Instance().map; }
u32  MsCliGetMapWorld() { return CurrentMap().world; }
u32  MsCliGetMapType() { return CurrentMap().kind; }
u32  MsCliGetMapFlags() { return CurrentMap().flags; }
u32  MsCliGetLastUnflaggedMapId() { return Context().lastPlayedMap; }
u32  MsCliGetPendingMapId() {
    const MsInstance& instance = Instance();
    return instance.returnMap == MAP_NONE && instance.isObserving ? Context().lastPlayedMap : instance.returnMap;
}
u32  MsCliGetPlayerNumber() { return Instance().player; }
u32  MsCliGetDistrictNumber() { return Instance().district; }
u32  MsCliGetDistrictLanguage() { return Instance().language; }
bool MsCliGetStateBit0() { return Instance().flags & FLAG_FREE_EDITING; }
bool MsCliHasMapFlag4() { return Instance().flags & FLAG_DEVELOPER_4; }
bool MsCliHasMapFlag8() { return Instance().flags & FLAG_DEVELOPER_8; }
bool MsCliIsObserving() { return Instance().isObserving; }
u32  MsCliGetMarker() { return Context().marker; }
void MsCliGetServerAddress(HostAddress* out) { *out = Context().address; }

u32  MsCliGetChapterMask() { return GetCampaigns().playable; }
u32  MsCliGetPvpCampaignMask() { return GetCampaigns().pvp; }
bool MsCliCanCreatePvm() { return GetCampaigns().canCreatePvm; }
bool MsCliCanCreatePvp() { return GetCampaigns().canCreatePvp; }
void MsCliInvalidateCache() { Context().campaigns.reset(); }

void MsCliResetInstance() {
    MsCliInvalidateCache();
    MsCliClearDistrict();
}

void MsCliClearAccount() {
    AcctCliClearUnlocked();
    ForgetCharacter();
}
const char16_t* MsCliGetCharacterName() { return Context().name.c_str(); }
bool MsCliIsJoinedCharacter(const MsCliKey* key) { return Context().joinedKey == (key ? *key : Context().key); }
void MsCliClearDistrict() { Context().joinedKey.reset(); }

void MsCliSetCharacter(const MsCliKey& key, const char16_t* name) {
    if (std::exchange(Context().key, key) != key)
        ForgetCharacter();
    Context().name = std::u16string(name);
}

// The connection

void MsCliStart() { EvtSetHandler(EvtTypePosted, OnPosted, 0); }
void MsCliStop() { EvtRemoveHandler(EvtTypePosted, OnPosted); }
void MsCliTick(f32) { CiCliTick(); }

void MsCliConnect(u32 districtKind, u32 map, s32 region, u32 district, s32 language) {
    AskForInstance(districtKind, map, district, region, {}, language);
}

void MsCliConnectDistrict(const MsCliKey& place) {
    constexpr u32 namedPlace = 2;
    AskForInstance(namedPlace, 0, 0, GcRegionCurrent, place, 0);
}

void MsCliPlayCharacter(s32 card) {
    if (card >= 0)
        Request(GcEnterMap, true);
}

void MsCliRetry() {
    MsCliContext& context = Context();
    if (!context.lastRequest)
        return;
    context.connectFlags |= MS_CONNECT_ASKING;
    context.lastRequest();
}

bool MsCliRejoin() {
    if (!MsCliIsJoinedCharacter() || !Context().lastRequest)
        return false;
    MsCliRetry();
    return true;
}

void MsCliDropRequest() {
    GcCancelRequest(GcTypeEnterMap);
    GcCancelRequest(GcTypeGameServer);
    Context().connectFlags &= ~(MS_CONNECT_ASKING | MS_CONNECT_JOINING);
}

void MsCliResume() { Context().connectFlags &= ~(MS_CONNECT_TRANSFER | MS_CONNECT_CREATED); }
bool MsCliHasConnection() { return GcGetGameConnection() && !GcGetGameStatus(); }
u32  MsCliGetConnectFlags() { return Context().connectFlags; }
void MsCliSendTextLanguage(u32 language) { MsMsgSendTextLanguage(language); }
void MsCliSendAudioLanguage(u32 language) { MsMsgSendAudioLanguage(language); }
void MsCliCreateCharacter(const char16_t* name, u32 appearance) { MsMsgSendCreated(name, {appearance, 0}); }

void MsCliResetGame() {
    TrdCliReset();
    PyCliReset();
    CiCliReset();
    GdCliReset();
    ItCliReset();
    Instance() = {};
    s_missingMap.Clear();
    Context().mission = {};
    Context().arriving = {};
    CharCliReset();
    AcctCliGameLeave();
}

// What the server says

void MsCliOnCampaigns(u32 campaigns, u32 pvpCampaigns, u32 canCreatePvm, u32 canCreatePvp) {
    Context().campaigns = {campaigns, pvpCampaigns, canCreatePvm != 0, canCreatePvp != 0};
    NotifyWindows(UI_MSG_ACCOUNT_CAMPAIGNS);
}

void MsCliOnOwnName(const char16_t* name) { Context().name = name; }
void MsCliOnCreationReady() {
    if (!IsLeaving())
        NotifyWindows(UI_MSG_CREATION_READY);
}
void MsCliOnCreationRefused(u32 result) { NotifyWindows(UI_MSG_CREATION_REFUSED, CreationRefusedMsg{result}); }
void MsCliOnCreationEnded() { Context().connectFlags |= MS_CONNECT_CREATED; }
void MsCliOnSummaryRequested(u32 map, u32 a, u32 b) {
    NotifyWindows(UI_MSG_SUMMARY_REQUESTED, SummaryRequestedMsg{map, a, b});
}

void MsCliOnCreated(const u8 (&key)[16], const char16_t* name, u32 map, std::span<const u8> summary) {
    NotifyWindows(UI_MSG_CREATION_DONE, CreationDoneMsg{key, name, map, summary});
}

void MsCliOnInstance(u32 player, u32 map, u32 type, u32 district, u32 language, u32 isObserving) {
    if (map >= MAP_COUNT || type >= MS_NO_INSTANCE)
        return GameMsgRefuse(__func__, map, "No such map or kind of instance");
    if (IsLeaving())
        return;
    MsCliContext& context = Context();
    if (context.instance.type == MS_NO_INSTANCE) {
        MsCliResetGame();
    } else {                                            // another map over the same connection
        const u32 flags = std::exchange(context.connectFlags, MS_CONNECT_TRANSFER);
        LeaveInstance(GcResultOk);
        context.connectFlags = flags;
    }
    context.instance = {type, map, player, district, std::min<u32>(language, TextLanguages), 0, isObserving != 0};
    if (!isObserving)
        context.lastPlayedMap = map;
    AcctCliGameEnter();
    NotifyWindows(UI_MSG_MAP_ENTERING, MapEnteringMsg{map});
}

void MsCliOnLoadMap(u32 file, MapPoint start, u32 facing, u32 flags) {
    if (Instance().type == MS_NO_INSTANCE || !FileIsId(file) || !ClientIsValidPoint(start))
        return GameMsgRefuse(__func__, file, "No map to load");
    if (IsLeaving())
        return;
    constexpr u8 asItCame = 0, expanded = 1;            // streams
    const MsMapToLoad map = {file, start, f32(facing) * PI / 128, flags};
    const bool isThere = !FileHasDefaultArchive() || FileArchiveHasStream(nullptr, file, asItCame) ||
                         FileArchiveHasStream(nullptr, file, expanded);
    if (std::exchange(Instance().hasMap, false))        // another one in the same instance
        NotifyWindows(UI_MSG_MAP_ENTERING, MapEnteringMsg{Instance().map});
    isThere ? LoadMap(map) : AwaitMap(map);
}

void MsCliOnInstanceAndMap(u32 player, u32 map, u32 type, u32 district, u32 language, u32 isObserving, u32 file,
                           MapPoint start, u32 facing, u32 flags, const char16_t* name) {
    MsCliOnInstance(player, map, type, district, language, isObserving);
    MsCliOnOwnName(name);
    MsCliOnLoadMap(file, start, facing, flags);
}

void MsCliOnInstanceFlags(u32 flags) {
    Instance().flags = flags;
    NotifyWindows(UI_MSG_INSTANCE_FLAGS);
}

void MsCliOnDistrictNumber(u32 district) {
    Instance().district = district;
    NotifyWindows(UI_MSG_DISTRICT_NUMBER, district);
}

void MsCliOnMarker(u32 marker) { Context().marker = marker; }
void MsCliOnReturnMap(u32, u32 map, u32) { Instance().returnMap = std::min(map, MAP_NONE); }
void MsCliOnInstanceEnded() { Context().connectFlags |= MS_CONNECT_TRANSFER; }

void MsCliOnSkillIcons(std::span<const u8> bytes) {
    std::vector<u32> files(bytes.size() / sizeof(u32));
    std::copy_n(bytes.begin(), files.size() * sizeof(u32), reinterpret_cast<u8*>(files.data()));
    std::erase_if(files, [](u32 file) { return !FileIsId(file); });
    NotifyWindows(UI_MSG_MAP_SKILL_ICONS, IdListMsg{files});
}

void MsCliOnTransfer(const HostAddress& address, u32 a, u32, u32 map, u32, u32 b) {
    Context().connectFlags |= MS_CONNECT_TRANSFER | MS_CONNECT_JOINING;
    GcConnectGameServer(a, b, address, map, 0, 0);
}

void MsCliOnRedirectFailed(u32) {
    LogPrintf(LOG_ERROR, "OnErrorRedirect: ms%d mp%d", Instance().type, Instance().map);
    Context().connectFlags &= ~MS_CONNECT_TRANSFER;
    NotifyWindows(UI_MSG_WATCH_ENDED);
}
