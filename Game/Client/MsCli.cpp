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
    static constexpr MapRecord noMap;
    return Instance().map < MAP_COUNT ? ConstMissionGet(Instance().map) : noMap;
}

// In the masks, campaign 1 has bit 1, and so on. Bit 0 is the content that all campaigns share, where no character can
// start.
MsCampaigns GetAccountCampaigns() {
    constexpr u32 sharedContent = 0x1, startingCampaigns = 0xE;
    const u64 content = GcGetContentMask(1), features = GcGetFeatureMask(1);
    const u32 playable =
        u32((content & GcAllCampaigns) << 1) | bool(features & GcExpansion) << 4 | bool(features & GcMissions) << 5;
    const u32 pvp =
        playable | u32((content / GcCampaign1ForPvp & GcAllCampaigns) << 1) | bool(features & GcExpansionForPvp) << 4;
    return {.playable = playable ? playable | sharedContent : 0, .pvp = pvp ? pvp | sharedContent : 0,
            .canCreatePvm = bool(playable & startingCampaigns), .canCreatePvp = bool(pvp & startingCampaigns)};
}
MsCampaigns GetCampaigns() { return Context().campaigns.value_or(GetAccountCampaigns()); }

// A game server can allow more campaigns than the account includes. They stay allowed while the player is connected to
// it, and campaigns that the player buys in the meantime are added.
void OnAccountAccess() {
    std::optional<MsCampaigns>& allowed = Context().campaigns;
    if (allowed && MsCliHasConnection()) {
        const MsCampaigns account = GetAccountCampaigns();
        allowed = {.playable = allowed->playable | account.playable, .pvp = allowed->pvp | account.pvp,
                   .canCreatePvm = allowed->canCreatePvm || account.canCreatePvm,
                   .canCreatePvp = allowed->canCreatePvp || account.canCreatePvp};
    } else {
        allowed.reset();
    }
    NotifyWindows(UI_MSG_ACCOUNT_CAMPAIGNS);
}

// Sends the request, and stores it for MsCliRetry.
void Request(std::function<void()> sendRequest, bool isForCreation = false) {
    Context().lastRequest = std::move(sendRequest);
    Context().isForCreation = isForCreation;
    MsCliRetry();
}

void RequestInstance(u32 kind, u32 map, u32 district, s32 region, const MsCliKey& place, s32 language) {
    Request([=] {
        u8 characterKey[16], placeKey[16];
        std::ranges::copy(Context().key, characterKey);
        std::ranges::copy(place, placeKey);
        GcEnterMapWith(kind, map, district, region, Context().name.c_str(), characterKey, placeKey, u32(language));
    });
}

// Clears data that the server only sends if a character has it, such as the guild and explored areas.
void ClearCharacterState() {
    CharCliResetCharacter();
    GuCliReset();
    Context().lists.entryRounds.clear();
}

// Returns true if a request was cancelled because the next one has replaced it.
bool IsRequestReplaced(u32 result) {
    return result == GcResultCancelled && (GcHasRequest(GcTypeEnterMap) || GcHasRequest(GcTypeGameServer));
}

void FinishConnecting(u32 result, const HostAddress& address) {
    if (IsRequestReplaced(result))
        return;
    NotifyWindows(UI_MSG_JOIN_ENDED, JoinResultMsg{result, &address});
    NotifyWindows(UI_MSG_WATCH_ENDED);
    Context().connectFlags &= ~(MS_CONNECT_TRANSFER | MS_CONNECT_CREATED);
}

// The windows are notified while the state still exists: they read it, for example for the character's summary.
void LeaveInstance(u32 reason) {
    NotifyWindows(UI_MSG_LEFT_GAME, reason);
    MsCliResetGame();
}

// Returns true if the player has left, but the server doesn't know it yet. Until it does, its messages are ignored.
bool IsLeaving() { return GcGetGameConnection() && GcGetGameStatus(); }

void LoadMap(const MsMapToLoad& map) {
    bool isLoaded = false;
    NotifyWindows(UI_MSG_MAP_LOAD,
                  MapLoadMsg{FileIdToName(map.file), Instance().map, map.flags, &isLoaded, map.start, map.facing});
    Instance().isMapLoaded = isLoaded;
    if (isLoaded)
        MsMsgSendMapLoaded();
}

// Called when the map's file has been downloaded, or can't be. Without the file, an empty plain replaces the map.
void LoadPendingMap() {
    const std::optional<MsMapToLoad> map = std::exchange(Instance().pendingMap, {});
    if (map)
        LoadMap(*map);
}

MissingFiles s_missingMap([](u32) { LoadPendingMap(); });

void WaitForMap(const MsMapToLoad& map) {
    Instance().pendingMap = map;
    s_missingMap.Clear();
    s_missingMap.Add(map.file, FILE_USE_REQUIRED);     // is downloaded before the image of the loading screen
    DnWhenLoaded(LoadPendingMap, true);
}

// The client connects to a map in two steps, and MsCliContext::connectFlags shows the current one:
//  - MS_CONNECT_ASKING: the auth server looks for a game server. OnServerAssigned ends this step.
//  - MS_CONNECT_JOINING: the client connects to that game server. OnServerJoined ends this step.
// If the player makes another request in the meantime, the answer to the first one arrives while the second one is
// still in progress. The flag then stays set. MS_CONNECT_TRANSFER is set while a game server sends the player on to
// another one, so that the game doesn't end when the first one closes the connection.
void OnServerAssigned(const GcEnterMapResult& answer) {
    if (!GcHasRequest(GcTypeEnterMap))
        Context().connectFlags &= ~MS_CONNECT_ASKING;
    if (answer.result != GcResultOk)
        return FinishConnecting(answer.result, answer.address);
    Context().connectFlags |= MS_CONNECT_JOINING;
    // `a` to `e` are only passed on to the game server.
    GcConnectGameServer(answer.a, answer.b, answer.address, answer.c, answer.d, answer.e);
}

// The second step of a connection, see OnServerAssigned.
void OnServerJoined(const GcGameServerResult& answer) {
    MsCliContext& context = Context();
    if (!GcHasRequest(GcTypeGameServer))
        context.connectFlags &= ~MS_CONNECT_JOINING;
    if (answer.result == GcResultOk) {
        context.address = answer.address;
        // Remember which character is on the server, so that the player can return there. A character that is still
        // being created can't.
        context.joinedKey.reset();
        if (!context.isForCreation)
            context.joinedKey = context.key;
    }
    FinishConnecting(answer.result, answer.address);
}

void OnServerClosed(u32 reason) {
    MsCliContext& context = Context();
    const bool isConnecting = context.connectFlags & (MS_CONNECT_ASKING | MS_CONNECT_JOINING);
    if (!isConnecting)
        context.connectFlags &= ~MS_CONNECT_TRANSFER;       // the announced transfer has failed
    LeaveInstance(reason);
    context.address = {};
}

void OnPosted(const EvtDispatchInfo&, const void* data) {
    const auto& event = *static_cast<const EvtPosted*>(data);
    switch (event.code) {
    case GcEventAccess: return OnAccountAccess();
    case GcEventEnterMap: return OnServerAssigned(GcEventEnterMap.Read(event.Data()));
    case GcEventGameServer: return OnServerJoined(GcEventGameServer.Read(event.Data()));
    case GcEventGameServerClosed: return OnServerClosed(GcEventGameServerClosed.Read(event.Data()));
    }
}

// Leaves the instance because the next map follows over the same connection. The windows read the flags while they
// handle UI_MSG_LEFT_GAME: MS_CONNECT_TRANSFER tells them that the game continues.
void LeaveForNextMap() {
    const u32 connectFlags = Context().connectFlags;
    Context().connectFlags = MS_CONNECT_TRANSFER;
    LeaveInstance(GcResultOk);
    Context().connectFlags = connectFlags;
}

// Returns true if the map's file is in the archive. Without an archive, there is nothing to wait for.
bool CanLoadNow(u32 file) {
    constexpr u8 originalStream = 0, expandedStream = 1;      // streams of the file
    return !FileHasDefaultArchive() || FileArchiveHasStream(nullptr, file, originalStream) ||
           FileArchiveHasStream(nullptr, file, expandedStream);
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
    ClearCharacterState();
}
const char16_t* MsCliGetCharacterName() { return Context().name.c_str(); }
bool MsCliIsJoinedCharacter(const MsCliKey* key) { return Context().joinedKey == (key ? *key : Context().key); }
void MsCliClearDistrict() { Context().joinedKey.reset(); }

void MsCliSetCharacter(const MsCliKey& key, const char16_t* name) {
    if (Context().key != key) {
        Context().key = key;
        ClearCharacterState();
    }
    Context().name = std::u16string(name);
}

// The connection

void MsCliStart() { EvtSetHandler(EvtTypePosted, OnPosted, 0); }
void MsCliStop() { EvtRemoveHandler(EvtTypePosted, OnPosted); }
void MsCliTick(f32) { CiCliTick(); }

void MsCliConnect(u32 districtKind, u32 map, s32 region, u32 district, s32 language) {
    RequestInstance(districtKind, map, district, region, {}, language);
}

void MsCliConnectDistrict(const MsCliKey& place) {
    constexpr u32 namedPlace = 2;
    RequestInstance(namedPlace, 0, 0, GcRegionCurrent, place, 0);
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
    Context().partialLists = {};
    CharCliReset();
    AcctCliGameLeave();
}

// Messages from the server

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
void MsCliOnSummaryRequested(u32 map, u32 valueA, u32 valueB) {
    NotifyWindows(UI_MSG_SUMMARY_REQUESTED, SummaryRequestedMsg{map, valueA, valueB});
}

void MsCliOnCreated(const u8 (&key)[16], const char16_t* name, u32 map, std::span<const u8> summary) {
    NotifyWindows(UI_MSG_CREATION_DONE, CreationDoneMsg{key, name, map, summary});
}

// The player enters an instance of a map. The map's file follows in MsCliOnLoadMap.
void MsCliOnInstance(u32 player, u32 map, u32 type, u32 district, u32 language, u32 isObserving) {
    if (map >= MAP_COUNT || type >= MS_NO_INSTANCE)
        return GameMsgRefuse(__func__, map, "No such map or type of instance");
    if (IsLeaving())
        return;
    MsCliContext& context = Context();
    if (context.instance.type == MS_NO_INSTANCE)
        MsCliResetGame();
    else
        LeaveForNextMap();
    context.instance = {.type = type, .map = map, .player = player, .district = district,
                        .language = std::min<u32>(language, TextLanguages), .isObserving = isObserving != 0};
    if (!isObserving)
        context.lastPlayedMap = map;
    AcctCliGameEnter();
    NotifyWindows(UI_MSG_MAP_ENTERING, MapEnteringMsg{map});
}

// Loads the map of the instance, or waits until its file is downloaded. `facing` is an angle in 1/256 of a turn.
void MsCliOnLoadMap(u32 file, MapPoint start, u32 facing, u32 flags) {
    if (Instance().type == MS_NO_INSTANCE || !FileIsId(file) || !ClientIsValidPoint(start))
        return GameMsgRefuse(__func__, file, "Invalid file or start, or not in an instance");
    if (IsLeaving())
        return;
    const MsMapToLoad map = {file, start, f32(facing) * PI / 128, flags};
    const bool canLoadNow = CanLoadNow(file);
    if (Instance().isMapLoaded) {                       // the next map in the same instance
        Instance().isMapLoaded = false;
        NotifyWindows(UI_MSG_MAP_ENTERING, MapEnteringMsg{Instance().map});
    }
    if (canLoadNow)
        LoadMap(map);
    else
        WaitForMap(map);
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

void MsCliOnTransfer(const HostAddress& address, u32 valueA, u32, u32 map, u32, u32 valueB) {
    Context().connectFlags |= MS_CONNECT_TRANSFER | MS_CONNECT_JOINING;
    GcConnectGameServer(valueA, valueB, address, map, 0, 0);
}

void MsCliOnRedirectFailed(u32) {
    LogPrintf(LOG_ERROR, "OnErrorRedirect: ms%d mp%d", Instance().type, Instance().map);
    Context().connectFlags &= ~MS_CONNECT_TRANSFER;
    NotifyWindows(UI_MSG_WATCH_ENDED);
}
