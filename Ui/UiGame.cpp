#include "Ui/UiGame.h"
#include "Base/Patcher/DnRequest.h"
#include "Base/Platform/EdCrashDialog.h"
#include "Base/Platform/InInstall.h"
#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Time.h"
#include "Engine/AgentView/AvEvent.h"
#include "Game/Client/CiCli.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/Lang.h"
#include "Game/Client/PyCli.h"
#include "Game/Client/PendingChange.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/GcRequest.h"
#include "Ui/DlgNetCancel.h"
#include "Ui/Game/DnStat.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/LdFrame.h"
#include "Ui/Game/Skill/GmCtlTextureCache.h"
#include "Ui/Pregame/ActAccount.h"
#include "Ui/Pregame/CharCreate.h"
#include "Ui/Store/Store.h"
#include "Ui/UiApi.h"
#include "Ui/UiChatKeeper.h"
#include "Ui/UiCtl.h"
#include "Ui/UiDistrictCounts.h"
#include "Ui/UiError.h"
#include "Ui/UiIcon.h"
#include "Ui/UiTravel.h"
#include "Ui/UiLanguage.h"
#include "Ui/UiPage.h"
#include "Ui/UiPregame.h"
#include "Ui/UiReconnect.h"
#include "Ui/UiSkin.h"
#include "Ui/UiStart.h"

namespace {

// Broadcasts a question to all screens, and returns the answer.
bool AskScreens(FrameEvent<bool&> question) {
    bool answer = false;
    NotifyWindows(question, answer);
    return answer;
}

class CGame : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CGame::GetScreenKind>(UI_MSG_GET_SCREEN_KIND), On<&CGame::Resume>(UI_MSG_RESUME),
            On<&CGame::ShowText>(UI_MSG_SHOW_TEXT), On<&CGame::AskRetry>(UI_MSG_ASK_RETRY),
            On<&CGame::OnPartyRefused>(UI_MSG_PARTY_REFUSED), On<&CGame::PlayCurrent>(UI_MSG_PLAY_CURRENT),
            On<&CGame::TravelToLobby>(UI_MSG_TRAVEL_LOBBY), On<&CGame::TravelToHall>(UI_MSG_TRAVEL_GUILD_HALL),
            On<&CGame::TravelToReturnMap>(UI_MSG_TRAVEL_RETURN), On<&CGame::TravelToLastOutpost>(UI_MSG_TRAVEL_OTHER),
            On<&CGame::TravelToMap>(UI_MSG_TRAVEL_MAP), On<&CGame::OnJoinEnded>(UI_MSG_JOIN_ENDED),
            On<&CGame::OnMapEntering>(UI_MSG_MAP_ENTERING), On<&CGame::OnMapLoad>(UI_MSG_MAP_LOAD),
            On<&CGame::PreloadIcons>(UI_MSG_MAP_SKILL_ICONS),
            On<&CGame::OnWorldReady>(UI_MSG_AGENT_INIT_REPORTING, UI_MSG_FOCUS_POINT_CHANGED),
            On<&CGame::OnCinematicBegan>(UI_MSG_CINEMATIC_BEGAN), On<&CGame::OnCinematicEnded>(UI_MSG_CINEMATIC_ENDED),
            On<&CGame::StoreSummary>(UI_MSG_SUMMARY_REQUESTED),
            On<&CGame::OnLeaveRequest>(UI_MSG_LEAVE_TO_LOGIN), On<&CGame::OnLeftGame>(UI_MSG_LEFT_GAME),
            On<&CGame::OnCreationReady>(UI_MSG_CREATION_READY),
        };
    }

    void OnCreate(FrameArg) override {
        ASSERT(!s_exists);
        s_exists = true;
        FriendListStart();
        MsCliStart();
        DistrictCountsCreate();
        SkImageIconCacheAddRef();
        UiRegisterMessages(frame, Messages());
        RegisterMessages({FRAME_MSG_APP_EVENT});
        ShowPregame(true);
        LogInFromCommandLine();
    }
    void OnDestroy() override {
        LeaveMap();
        FrameDestroyChildren(frame);
        SkImageIconCacheRelease();
        DistrictCountsDestroy();
        GmContextReset();
        MsCliStop();
        FriendListStop();
        s_exists = false;
    }
    void OnLayoutChildren(const FrameClientSizeMsg&) override {}

    // Called if the cinematic for the arrival was announced but never began. Shows the world as if the cinematic had
    // ended.
    void OnTimer(const FrameTimerMsg&) override {
        if (!Has(CHILD_VIEW) || !Has(CHILD_LOADING) || !(m_loadFlags & MAP_LOAD_ARRIVAL_CINEMATIC))
            return;
        CiCliOnBegin(false);
        CiCliOnEnd();
    }

    // The download mode changes when the new screen has been drawn once.
    void OnTimeTick(const FrameTickMsg&) override {
        if (m_isScreenNew) {
            m_isScreenNew = false;
            return;
        }
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        DnSetMode(m_downloadMode);
        if (m_downloadMode == DnMode::Pregame)
            DnRequestManifests1And2();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (FrameIsDestroying(frame))
            return;
        switch (notify.childId) {
        case CHILD_LOADING:
            if (notify.code == LD_NOTIFY_STUCK)
                ShowStuckQuestion(notify.a.U32() && !m_hasMap);
            return;
        case CHILD_STUCK:
            if (notify.code == DLG_MSG_NOTIFY_CANCEL)
                Leave(Leaving::ToCharacters);
            return;
        case CHILD_ACCOUNT_CREATION:
        case CHILD_ACCOUNT: return OnAccountNotify(notify);
        case CHILD_CHARACTER_CREATION: return OnCreationNotify(notify);
        case CHILD_STORE:
            if (notify.code == STORE_NOTIFY_CLOSED)
                CloseStore();
            return;
        case CHILD_PREGAME: return OnPregameNotify(notify);
        case CHILD_CONNECTING:
        case CHILD_TRAVELLING: return OnWaitingNotify(notify);
        case CHILD_LOST:
        case CHILD_RETURN: return OnReconnectNotify(notify);
        case CHILD_RETRY: return OnRetryAnswer(notify.code);
        case CHILD_TRAVEL_ERROR: return OnTravelErrorNotify(notify.code);
        }
    }

    // After a login that restores a lost connection, saves the options that the player has changed in between.
    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code == GcEventLogin && GcEventLogin.Read(event.data).result == GcResultOk &&
            UiApiGetScreenKind() != UI_SCREEN_LOGIN)
            PrSaveAccountRecord();
    }

    void GetScreenKind(UiScreenKind& kind) { kind = FindScreenKind(); }
    void Resume() { MsCliResume(); }

    void OnPartyRefused() { m_pendingTravel.Reset(); }
    void ShowText(const char16_t* text) {
        m_pendingTravel.Reset();                            // the text may say why the player can't travel
        if (text)
            UiAsk(frame, CHILD_TEXT, text, UI_ASK_OK);
    }
    void AskRetry(const char16_t* question) {
        m_pendingTravel.Reset();
        if (question)
            UiAsk(frame, CHILD_RETRY, question, DLG_MSG_HAS_YES | DLG_MSG_HAS_NO | DLG_MSG_ICON_2);
    }

    // Entering a map: a game server accepts the player, then names the map, and finally sends its characters.

    void PlayCurrent() {
        GcCharacterRecord character;
        GcGetCharacterByName(nullptr, &character);
        Play(character.key, character.name, FRIEND_ONLINE, UiTravelGetHome(character));
    }
    void TravelToLobby() {
        constexpr u32 lobby = 549;
        Travel(UiLocation{lobby}, true);
    }
    void TravelToReturnMap() {
        if (MsCliGetPendingMapId() != MAP_NONE)
            Travel(UiLocation{MsCliGetPendingMapId()}, true);
    }
    void TravelToHall(const MsCliKey& guild) { Travel(guild, true); }
    void TravelToLastOutpost() { Travel(UiLastOutpost(), true); }
    void TravelToMap(const UiLocation& location) { Travel(location, true); }

    // Called when an attempt to join a map has succeeded, failed or was cancelled.
    void OnJoinEnded(const JoinResultMsg& join) {
        constexpr u32 serverFullResult = 187;
        constexpr u32 missingKeyResults[] = {106, 116};
        constexpr u32 interruptedText = 47343;
        if (join.result == GcResultOk)
            return;                                         // next, the server names the map
        Close(CHILD_TRAVELLING);
        Close(CHILD_CONNECTING);
        const bool canReconnect = join.result == GcResultNoGameServer || join.result == serverFullResult;
        if (canReconnect && AskReconnect(CHILD_LOST, interruptedText))
            return;

        // Joining has failed. Show the screen from which the player can try again.
        MsCliDropRequest();
        if (join.result == GcResultCancelled)
            return OnJoinCancelled();
        if (std::ranges::count(missingKeyResults, join.result))
            return AskForAccessKey();
        CloseFinishedCreation();
        GcEnterMapResult error = {};
        error.result = join.result;
        error.address = *join.address;
        UiErrorSetText(frame, CHILD_TRAVEL_ERROR, GcEventEnterMap, error);
    }

    void OnMapEntering(const MapEnteringMsg& entering) {
        m_pendingTravel.Reset();
        if (m_isCreatingCharacter)
            return;
        LeaveMap();
        OpenLoadScreen(entering.map);
    }

    // Loads a map while the load screen is visible.
    void OnMapLoad(const MapLoadMsg& load) {
        if (!Has(CHILD_LOADING)) {
            LogPrintf(LOG_ERROR, "Map %u can't be loaded, because there is no load screen.", load.map);
            return;
        }
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);      // OnTimeTick would select the load screen's download mode
        DnSetMode(DnMode::World);
        m_loadFlags = load.flags;
        m_hasMap = UiTravelLoadMap(load);
        *load.isLoaded = m_hasMap;
        if (!m_hasMap)
            Leave(Leaving::MapMissing);
    }

    // Called when the world's characters have arrived. Replaces the other screens with the view of the game.
    void OnWorldReady() {
        if (Has(CHILD_VIEW) || m_isCreatingCharacter)
            return;
        if (!m_hasMap) {
            // The message uses other names: `s_flags` is m_leaving, and `s_missionConnectFlags` is m_loadFlags.
            LogPrintf(LOG_ERROR, "UI_MSG_AGENT_INIT_REPORTING was received while there was no load screen. "
                                 "(s_flags = %u) (s_missionConnectFlags = %u)", u32(m_leaving), m_loadFlags);
            return void(Leave(Leaving::ToCharacters));
        }
        CloseOtherScreens();
        HFrame view = FrameCreate(frame, FRAME_STYLE_FILL, CHILD_VIEW, GmViewProc, m_loadFlags);
        FrameSetPriority(view, -1);                         // behind the load screen
        if (Has(CHILD_LOADING))
            FrameActivate(Child(CHILD_LOADING));            // it fades out in front of the view's windows
        constexpr f32 cinematicTimeout = 30;
        if (m_loadFlags & MAP_LOAD_ARRIVAL_CINEMATIC)
            FrameSetTimer(frame, 0, cinematicTimeout);
        else
            CloseLoadScreen();
        // If a cinematic began before the view existed, report it again, so that the view shows it.
        if (CiCliIsCinematicRunning())
            NotifyWindows(UI_MSG_CINEMATIC_BEGAN, 0);
        IndicatorSetDownloadAllowed(true);
        UiTravelRememberDistrict();
    }

    void CloseLoadScreen() {
        if (Has(CHILD_LOADING))
            Send(CHILD_LOADING, LD_FRAME_CLOSE);
    }
    void OnCinematicBegan() {
        if (Has(CHILD_VIEW) && m_loadFlags & MAP_LOAD_ARRIVAL_CINEMATIC)
            CloseLoadScreen();
    }
    // The view waits for the arrival's cinematic, unless that ends before the view exists.
    void OnCinematicEnded() {
        if (!Has(CHILD_VIEW))
            m_loadFlags &= ~MAP_LOAD_ARRIVAL_CINEMATIC;
    }
    void PreloadIcons(const IdListMsg& skills) { SkImagePreloadIcons(skills.ids); }
    void StoreSummary(const SummaryRequestedMsg& request) { UiTravelStoreSummary(request.map); }

    // Leaving a map

    void OnLeaveRequest(const UiLeaveRequest& request) {
        MsCliResume();
        if (!request.leave)
            return;                       // the request was only for MsCliResume
        if (!Has(CHILD_PREGAME))
            return Leave(request.toCharacters ? Leaving::ToCharacters : Leaving::ToLogin);
        if (Has(CHILD_STORE))
            CloseStore();
        m_isCreatingCharacter = false;    // UiPregame.cpp handles the same event, and logs out
        for (u32 child : {CHILD_ACCOUNT, CHILD_CHARACTER_CREATION, CHILD_CONNECTING, CHILD_TRAVELLING})
            Close(child);
    }

    // Called when the connection to a game server has ended, for any reason. Decides what is next:
    //  1. Another server follows, so nothing changes.
    //  2. The player has cancelled the creation of a character, and returns to the screen before it.
    //  3. The player has already opened another screen.
    //  4. The connection was lost, and the player can return to the game.
    //  5. Otherwise, the login or the characters are next.
    void OnLeftGame(u32 reason) {
        constexpr u32 connectionLostText = 47342;
        if (reason == GcResultLinkLost)
            PrRepeatCharacterRecord();                // the last changes of the settings may not have arrived
        const bool isChangingServers = IsChangingServers();
        LeaveMap();
        UiIconReleaseItemIcons();
        DistrictCountsExpire();
        // 1.
        const bool isStillConnecting =
            (isChangingServers && m_leaving == Leaving::No) || AskScreens(UI_MSG_IS_CREATION_ENDING);
        if (isStillConnecting)
            return ShowWaitingForNextServer();
        // 2.
        if (AskScreens(UI_MSG_IS_CREATION_CANCELLED) && Has(CHILD_PREGAME))
            return CancelCreation();
        // 3.
        const bool isCreating = m_isCreatingCharacter && Has(CHILD_CHARACTER_CREATION);
        const bool hasOpenedOtherScreen = reason == GcResultCancelled && Has(CHILD_PREGAME) && !isCreating;
        if (hasOpenedOtherScreen)
            return;
        // 4.
        const bool mayReturn = reason == GcResultLinkLost && m_leaving == Leaving::No && !m_isCreatingCharacter;
        if (mayReturn && AskReconnect(CHILD_LOST, connectionLostText))
            return;
        // 5.
        ShowScreenAfterGame(reason);
    }

    // Returns to the login or to the characters, and explains why unless it was the player's choice.
    void ShowScreenAfterGame(u32 reason) {
        const Leaving leaving = m_leaving;            // the next screen resets it
        if (leaving == Leaving::ToLogin || m_isCreatingCharacter) {
            ReturnToLogin();
        } else {
            StopPlaying();
            ShowPregame(false);
        }
        if (leaving == Leaving::MapMissing)
            UiMessageBoxCreate(
                frame, CHILD_ERROR,
                TextEncodePlain(u"The map could not be loaded. Its file is missing or damaged."));
        else if (reason != GcResultOk && reason != GcResultCancelled)
            UiErrorSetText(frame, CHILD_ERROR, GcEventGameServerClosed, reason);
    }

    // Called when a game server is ready for the creation of a character.
    void OnCreationReady() {
        Close(CHILD_CONNECTING);
        Close(CHILD_TRAVELLING);                            // it is open if the player had to try again
        if (!m_isCreatingCharacter || !Has(CHILD_PREGAME) || Has(CHILD_CHARACTER_CREATION))
            return;
        DnCancelPending();
        SetDownloadMode(DnMode::Creation);
        Send(CHILD_PREGAME, UI_PREGAME_BEGIN_CREATION);
        const CharCreateOptions options = {m_isCreatingPvp, Child(CHILD_PREGAME)};
        FrameSetPriority(FrameCreate(frame, FRAME_STYLE_FILL, CHILD_CHARACTER_CREATION, CharCreateProc, &options), 1);
    }

private:
    enum : u32 {
        CHILD_LOADING, CHILD_ACCOUNT_CREATION, CHILD_ACCOUNT, CHILD_CHARACTER_CREATION, CHILD_STORE, CHILD_PREGAME,
        CHILD_VIEW, CHILD_NOTICE, CHILD_CONNECTING, CHILD_LOST, CHILD_RETURN, CHILD_TEXT, CHILD_RETRY, CHILD_TRAVELLING,
        CHILD_ACCOUNT_ERROR, CHILD_TRAVEL_ERROR, CHILD_STUCK, CHILD_ERROR,
    };
    static inline bool s_exists = false;

    enum class Leaving { No, ToLogin, ToCharacters, MapMissing } m_leaving = Leaving::No;
    bool m_isCreatingCharacter = false, m_isCreatingPvp = false;
    bool m_hasMap = false;
    u32  m_loadFlags = 0;
    UiDestination m_destination;                             // the last one that was requested
    TPendingChange<UiDestination> m_pendingTravel{[] {}};    // not answered by the game server yet
    std::array<u8, 16> m_lastAccount = {};
    DnMode m_downloadMode = DnMode::Pregame;
    bool m_isScreenNew = false;

    bool Has(u32 id) const { return Child(id) && !FrameIsDestroying(Child(id)); }
    // Returns the screen that the player sees. Several can exist at the same time, so the order matters.
    UiScreenKind FindScreenKind() const {
        if (Has(CHILD_CHARACTER_CREATION))
            return UI_SCREEN_CHARACTER_CREATION;
        if (Has(CHILD_STORE))
            return UI_SCREEN_STORE;
        if (Has(CHILD_VIEW))
            return m_leaving == Leaving::No ? UI_SCREEN_GAME : UI_SCREEN_GAME_LEAVING;
        if (Has(CHILD_LOADING))
            return UI_SCREEN_LOADING;
        if (Has(CHILD_ACCOUNT))
            return UI_SCREEN_ACCOUNT;
        return Has(CHILD_PREGAME) ? UiScreenKind(Send(CHILD_PREGAME, UI_PREGAME_GET_PAGE)) : UI_SCREEN_NONE;
    }
    void EnableScreens(bool enable) {
        for (u32 screen : {CHILD_CHARACTER_CREATION, CHILD_PREGAME, CHILD_VIEW})
            if (Has(screen))
                Enable(screen, enable);
    }
    void SetDownloadMode(DnMode mode) {
        m_downloadMode = mode;
        m_isScreenNew = true;
        FrameRegisterMessage(frame, FRAME_MSG_TICK);
    }

    void OpenLoadScreen(u32 map) {
        m_leaving = Leaving::No;
        m_loadFlags = 0;
        IndicatorSetDownloadAllowed(false);
        FrameDestroyChildren(frame);
        FrameCreate(frame, FRAME_STYLE_FILL | FRAME_STYLE_WINDOW, CHILD_LOADING, LdFrameProc, map);
        SetDownloadMode(DnMode::Loading);
    }

    // Closes everything but the load screen.
    void CloseOtherScreens() {
        for (u32 child = CHILD_LOADING + 1; child <= CHILD_ERROR; ++child)
            Close(child);
    }

    // Joining a map has failed

    void OnJoinCancelled() {
        const bool wasCreating = m_isCreatingCharacter;
        m_isCreatingCharacter = false;
        CloseFinishedCreation();
        if (wasCreating)
            return;
        if (GcIsLoggedIn())
            StopPlaying();
        if (!Has(CHILD_PREGAME))
            ShowPregame(false);
    }
    // The account lacks the content of the map. The player can add an access key that has it.
    void AskForAccessKey() {
        constexpr u32 addKeyText = 1260;
        m_isCreatingCharacter = false;
        CloseFinishedCreation();
        OpenAccountScreen(CHILD_ACCOUNT, ActEditProc);
        UiMessageBoxCreate(frame, CHILD_ACCOUNT_ERROR, TextEncodeId(addKeyText));
    }
    // If the character has already been created, the creation screen is no longer needed. The character selection shows
    // the new character.
    void CloseFinishedCreation() {
        if (Has(CHILD_CHARACTER_CREATION) && !m_isCreatingCharacter)
            ShowPregame(false);
    }

    // The connection to a game server has ended

    bool IsChangingServers() const {
        // MS_CONNECT_CREATED only applies before the game, because no character is created in the world.
        const u32 creationFlag = Has(CHILD_PREGAME) ? u32(MS_CONNECT_CREATED) : 0;
        return MsCliGetConnectFlags() & (MS_CONNECT_TRANSFER | MS_CONNECT_JOINING | creationFlag);
    }
    // Shows a message box until the next game server answers, except on the screens before the game.
    void ShowWaitingForNextServer() {
        const bool isJoining = MsCliGetConnectFlags() & MS_CONNECT_JOINING;
        if (isJoining && !Has(CHILD_PREGAME) && !Has(CHILD_TRAVELLING))
            ShowWaitingBox(CHILD_TRAVELLING);
    }
    void CancelCreation() {
        Close(CHILD_CHARACTER_CREATION);
        Send(CHILD_PREGAME, UI_PREGAME_CANCEL_CREATION);
        SetDownloadMode(DnMode::Pregame);
    }

    void ShowStuckQuestion(bool isStuck) {
        if (isStuck && !Has(CHILD_LOST))
            UiAsk(frame, CHILD_STUCK,
                  TextEncodePlain(u"This map is still to be downloaded, but no data has arrived for a while. "
                                  u"You can wait, or return to your characters."),
                  DLG_MSG_HAS_CANCEL | DLG_MSG_ICON_2 | FRAME_STYLE_MODAL);
        else
            Close(CHILD_STUCK);
    }

    // The screens before the game

    // Logs in immediately if the command line has a password, and the e-mail address is known.
    void LogInFromCommandLine() {
        const char16_t* password = ParamGetString(ParamPassword);
        if (*password && (*ParamGetString(ParamEmail) || *PrGetString(PrStringEmail)))
            Send(CHILD_PREGAME, UI_PREGAME_SUBMIT, password);
    }
    void ShowPregame(bool withLogin) {
        m_leaving = Leaving::No;
        m_isCreatingCharacter = false;
        LeaveMap();
        FrameDestroyChildren(frame);
        SetDownloadMode(DnMode::Pregame);
        IndicatorSetDownloadAllowed(true);
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_PREGAME, UiPregameProc, withLogin);
        if (withLogin)
            NotifyWindows(UI_MSG_LOGIN_SHOWN);
    }
    void StopPlaying() {
        FriendSetStatus(FRIEND_OFFLINE);
        NotifyWindows(UI_MSG_PLAYING_CHANGED, false);
    }
    void ReturnToLogin() {
        StopPlaying();
        UiApiLogOut();
        ShowPregame(true);
    }

    void OnPregameNotify(const FrameNotify& notify) {
        switch (notify.code) {
        case UI_PREGAME_NOTIFY_CREATE_ACCOUNT: return CreateAccount(notify.a.U32());
        case UI_PREGAME_NOTIFY_ACCOUNT: return OpenAccountScreen(CHILD_ACCOUNT, ActEditProc);
        case UI_PREGAME_NOTIFY_LOGIN: return OnLogin(notify.a.Ref<const GcLoginResult>());
        case UI_PREGAME_NOTIFY_STORE: return OpenStore(notify.a);
        case UI_PREGAME_NOTIFY_PLAY: {
            const auto& play = notify.a.Ref<const UiPlayRecord>();
            GcCharacterRecord character;
            GcGetCharacterByName(play.name, &character);
            return Play(play.key, play.name, play.status, UiTravelGetHome(character));
        }
        case UI_PREGAME_NOTIFY_CREATE_CHARACTER: return CreateCharacter(notify.a.S32());
        }
    }
    void CreateAccount(u32 territory) {
        constexpr u32 createInChinaPage = 26;
        if (RegionIsChina(s32(territory)) && TextGetLanguage() == TextChineseSimplified)
            UiApiOpenUrl(createInChinaPage);
        else
            OpenAccountScreen(CHILD_ACCOUNT_CREATION, ActCreateProc, territory);
    }
    // Opens the store in front of the other screen, which is hidden in the meantime.
    void OpenStore(FrameArg opening) {
        SetDownloadMode(DnMode::Creation);
        Send(CHILD_PREGAME, UI_PREGAME_SHOW_PAGE, false);
        FrameShow(Child(CHILD_PREGAME), false);
        FrameCreate(frame, FRAME_STYLE_FILL | FRAME_STYLE_VIEW, CHILD_STORE, StoreRootProc, opening);
    }
    // Connects to a server to create a character of this type. Negative types aren't valid.
    void CreateCharacter(s32 type) {
        constexpr s32 pvpType = 1;
        if (type < 0)
            return;
        m_isCreatingCharacter = true;
        m_isCreatingPvp = type == pvpType;
        ShowWaitingBox(CHILD_CONNECTING);
        MsCliPlayCharacter(type);
    }
    void OpenAccountScreen(u32 id, FrameProc proc, FrameArg param = {}) {
        if (Has(CHILD_PREGAME))
            Send(CHILD_PREGAME, UI_PREGAME_SHOW_PAGE, false);
        FrameCreate(frame, FRAME_STYLE_FILL, id, proc, param);
    }
    void OnAccountNotify(const FrameNotify& notify) {
        constexpr u32 storePage = 48;
        if (notify.code == ACT_NOTIFY_DONE && Has(CHILD_PREGAME))
            Send(CHILD_PREGAME, UI_PREGAME_SHOW_PAGE, true);
        else if (notify.Is(CHILD_ACCOUNT, ACT_NOTIFY_STORE))
            UiApiOpenUrl(storePage);
    }
    void CloseStore() {
        Close(CHILD_STORE);
        SetDownloadMode(DnMode::Pregame);
        FrameShow(Child(CHILD_PREGAME), true);
        Send(CHILD_PREGAME, UI_PREGAME_SHOW_PAGE, true);
        Send(CHILD_PREGAME, UI_PREGAME_RELOAD);
    }
    void OnCreationNotify(const FrameNotify& notify) {
        if (notify.code == CHAR_CREATE_NOTIFY_FAILED) {
            ReturnToLogin();
        } else if (notify.code == CHAR_CREATE_NOTIFY_CANCELLED) {
            m_isCreatingCharacter = false;
            GcLeaveGameServer();
        } else if (notify.code == CHAR_CREATE_NOTIFY_CREATED) {
            const auto& created = notify.a.Ref<const CharCreateRecord>();
            m_isCreatingCharacter = false;
            Play(created.key, created.name, FRIEND_ONLINE, UiTravelCheckLocation({created.map}));
            PrSetFlag(PrFlagWeaponSet2Shown, m_isCreatingPvp);
            PrSetFlag(PrFlagWeaponSet3Shown, false);
            PrSetFlag(PrFlagWeaponSet4Shown, false);
        }
    }

    // A different account must not see anything from the previous one.
    void UpdateAccount(const MsCliKey& account) {
        const bool isSameAccount = account == m_lastAccount;
        m_lastAccount = account;
        if (!isSameAccount) {
            DistrictCountsClear();
            GmContextReset();                               // even if the new character has the same name
            UiContextGet() = {};
            MsCliClearAccount();
        } else {
            // The time on the login screen doesn't count as playing time.
            UiContext& context = UiContextGet();
            for (u32* time : {&context.playStart, &context.lastNotice})
                *time += TimeGetMs() - context.loginShownTime;
        }
    }

    // Called after a successful login, before the player selects a character.
    void OnLogin(const GcLoginResult& login) {
        constexpr u32 stillInGameText = 47344;
        const MsCliKey accountKey = MsCliMakeKey(login.valueA);
        const MsCliKey characterInGame = MsCliMakeKey(login.gameToken);   // on a game server; zeros: none
        UpdateAccount(accountKey);
        EdErrorSetReplyAddress(login.accountName);
        Send(CHILD_PREGAME, UI_PREGAME_LOGGED_IN);
        ApplyRegion(characterInGame != MsCliKey());
        CheckLanguage();
        const bool isStillInGame = MsCliIsJoinedCharacter(&characterInGame);
        if (isStillInGame)
            AskReconnect(CHILD_RETURN, stillInGameText);
        else
            MsCliClearDistrict();
        if (PrGetFlag(PrFlagOffersConciseSkillText))
            FrameCreate(frame, 0, CHILD_NOTICE, ActDlgConciseSkillTextOfferProc);
    }

    // Stores the account's region. If it has none yet, the player selects it on the account screen.
    void ApplyRegion(bool hasCharacterInGame) {
        constexpr s32 noRegion = -1;
        const s32 region = GcGetLoginRegion();
        if (region != noRegion) {
            InSetTerritory(u32(region));
            PrSetInt(PrIntTerritory, region);
        } else if (!hasCharacterInGame) {
            OpenAccountScreen(CHILD_ACCOUNT, ActEditProc);
        }
    }

    // If the player can't use the chosen language, returns to the default one. Tells the player if the reason is that
    // the language isn't available in the account's region.
    void CheckLanguage() {
        constexpr u32 notHereText = 1382;
        UiLanguageReason reason;
        const u32 language = UiLanguageGetChosen(UI_LANGUAGE_TEXT);
        if (UiLanguageIsAllowed(language, UI_LANGUAGE_TEXT, &reason))
            return;
        const std::u16string name = LangGetName(language);
        UiLanguageResetDefaults();
        if (reason == UiLanguageReason::NotHere)
            UiMessageBoxCreate(frame, CHILD_ERROR, TextEncodeIdArgs(notHereText, {{TextEncoded1, name.c_str()}}));
    }

    // Travelling

    void OnRetryAnswer(u32 code) {
        if (code == DLG_MSG_NOTIFY_YES)
            Travel(m_destination, false);
        else if (code == DLG_MSG_NOTIFY_NO)
            NotifyWindows(UI_MSG_CANCELLED);
    }
    // The error page about a map that the player couldn't join can offer to try again.
    void OnTravelErrorNotify(u32 code) {
        if (code == UI_ERROR_NOTIFY_CLOSED) {
            ReturnToLogin();
            NotifyWindows(UI_MSG_CANCELLED);
        } else if (code == UI_ERROR_NOTIFY_AGREED) {
            ShowWaitingBox(CHILD_TRAVELLING);
            MsCliRetry();
        }
    }

    void Play(const u8 (&key)[16], const char16_t* name, u32 status, const UiDestination& destination) {
        if (std::u16string_view(name) != MsCliGetCharacterName())
            GmContextReset();
        m_isCreatingCharacter = false;
        MsCliSetCharacter(MsCliMakeKey(key), name);
        PrLoadCharacterRecord(0, nullptr);                  // the server only sends a record if a setting was changed
        NotifyWindows(UI_MSG_PLAYING_CHANGED, true);
        FriendSetStatus(status < FRIEND_UNSEEN ? status : u32(FRIEND_ONLINE));
        Travel(destination, false);
    }

    // With `mayAsk`, the server may first ask whether the party should be left behind.
    void Travel(const UiDestination& destination, bool mayAsk) {
        if (Has(CHILD_PREGAME))
            FrameEndAnimations();
        Close(CHILD_RETRY);                                 // it was about the previous destination
        m_destination = destination;
        const bool isAnswerPending = MsCliGetConnectFlags() & (MS_CONNECT_ASKING | MS_CONNECT_JOINING);
        const bool isInGame = !Has(CHILD_PREGAME) && MsCliHasConnection() && !isAnswerPending;
        if (isInGame) {
            RequestTravel(destination, mayAsk);
        } else {
            ShowWaitingBox(CHILD_TRAVELLING);
            UiTravelConnect(m_destination);
        }
    }
    // Asks the current game server to transfer the player to the destination.
    void RequestTravel(const UiDestination& destination, bool mayAsk) {
        if (m_pendingTravel.IsPending() && m_pendingTravel.ValueOr({}) == destination)
            return;                                         // ignores repeated clicks until the server answers
        m_pendingTravel.Request(destination);
        PrFlushOnShutdown();                                // the next server must get the latest settings
        UiTravelTo(m_destination, mayAsk);
    }

    void Leave(Leaving leaving) {
        m_leaving = leaving;
        PrFlushOnShutdown();
        if (leaving == Leaving::ToCharacters)
            MsCliClearDistrict();
        if (GcGamePending())
            GcLeaveGameServer();
        else
            OnLeftGame(GcResultOk);
    }

    void LeaveMap() {
        if (!std::exchange(m_hasMap, false))
            return;
        Close(CHILD_VIEW);
        SkImageTrimIconCache();
        UiTravelStoreSummary(MAP_NONE);
        UiTravelUnloadMap();
    }

    // Waiting for a server

    void ShowWaitingBox(u32 id) {
        Close(id);
        FrameCreate(frame, 0, id, DlgNetCancelProc);
        EnableScreens(false);
    }
    // Called when the "Connecting" box closes, or when the player cancels joining a map.
    void OnWaitingNotify(const FrameNotify& notify) {
        if (notify.code == FRAME_NOTIFY_DESTROYING)
            return EnableScreens(true);
        if (notify.code != DLG_MSG_NOTIFY_CANCEL)
            return;
        const bool hadRequest = GcHasRequest(GcTypeEnterMap) || GcHasRequest(GcTypeGameServer);
        GcCancelRequestsMatching(GcRequestMap | GcRequestLeaveGame);
        GcPumpRequests();                                   // the cancelled requests end now, and report it
        Close(notify.childId);
        // If there was no request, a game server had already accepted the player, but hadn't named the map yet. No
        // event reports the cancellation in this case, so handle it here.
        if (!hadRequest) {
            constexpr HostAddress noAddress = {};
            const JoinResultMsg cancelled = {GcResultCancelled, &noAddress};
            OnJoinEnded(cancelled);
        }
        if (notify.childId == CHILD_TRAVELLING)
            NotifyWindows(UI_MSG_CANCELLED);
    }

    bool AskReconnect(u32 id, u32 text) {
        if (!MsCliIsJoinedCharacter())
            return false;
        const UiReconnectQuestion question = {true, TextEncodeId(text)};
        Close(CHILD_STUCK);                                 // the new question offers a way back, too
        Close(CHILD_TRAVELLING);
        Close(id);
        FrameCreate(frame, FRAME_STYLE_WINDOW, id, UiReconnectProc, &question, u"DlgReconnect");
        return true;
    }
    // The player has answered whether to return to the game, after its connection was lost or after a login.
    void OnReconnectNotify(const FrameNotify& notify) {
        constexpr u32 gameEndedText = 47358;
        const bool isReturning = notify.code == UI_RECONNECT_NOTIFY_YES, wasLost = notify.childId == CHILD_LOST;
        if (!isReturning && notify.code != UI_RECONNECT_NOTIFY_NO)
            return;
        Close(notify.childId);
        // After a lost connection, the player still counts as playing and online.
        if (isReturning && !wasLost) {
            NotifyWindows(UI_MSG_PLAYING_CHANGED, true);
            FriendSetStatus(FRIEND_ONLINE);
        }
        if (isReturning && MsCliRejoin())
            return ShowWaitingBox(CHILD_TRAVELLING);
        // The player doesn't want to return, or the game has ended.
        MsCliDropRequest();
        MsCliClearDistrict();
        if (wasLost)
            ReturnToLogin();
        if (isReturning)
            UiMessageBoxCreate(frame, CHILD_ERROR, TextEncodeId(gameEndedText));
    }
};

}  // namespace

intptr_t UiGameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGame>(msg, a, b); }
