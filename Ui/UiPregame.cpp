/*
 * Shows the login, the character selection and the character creation as child pages in front of
 * one 3D scene. Messages from outside arrive through the table in Messages(), and the pages report
 * through OnChildNotify; both lead to a few transitions that switch the page, the camera mode and
 * the visible character together. The selection page fills the cast of characters with its
 * notifications, and ShowSlot hands one of them to the scene. A new character needs a fixed order:
 * OpenCreation remembers the requested slot, BeginCreation reserves a place in the cast, and only
 * then can its appearance and items be set.
 */
#include "Ui/UiPregame.h"
#include "Base/Patcher/DnRequest.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Sound/Snd.h"
#include "Game/Client/CommCli.h"
#include "Ui/Game/DnStat.h"
#include "Ui/Pregame/ActFrLogin.h"
#include "Ui/Pregame/CharCreate.h"
#include "Ui/Pregame/UiChCast.h"
#include "Ui/Pregame/UiChModel.h"
#include "Ui/UiApi.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiPage.h"
#include "Ui/UiPregameScene.h"

#include <optional>

namespace {

// No variable stores the current page: it follows from which children exist. The selection page is
// only hidden during a creation, so both pages can exist at once, and code that looks for the
// current page has to check the creation first.
class CPregame : public CUiPage {
public:
    static constexpr UiBase BASE = {.style = FRAME_STYLE_VIEW};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CPregame::OnMouseRelative>(FRAME_MSG_MOUSE_RELATIVE),
            On<&CPregame::OnMouseWheel>(FRAME_MSG_MOUSE_WHEEL), On<&CPregame::GetPage>(UI_PREGAME_GET_PAGE),
            On<&CPregame::Submit>(UI_PREGAME_SUBMIT), On<&CPregame::OnLoggedIn>(UI_PREGAME_LOGGED_IN),
            On<&CPregame::Reload>(UI_PREGAME_RELOAD), On<&CPregame::ShowCurrentPage>(UI_PREGAME_SHOW_PAGE),
            On<&CPregame::SetCamera>(UI_PREGAME_SET_CAMERA), On<&CPregame::BeginCreation>(UI_PREGAME_BEGIN_CREATION),
            On<&CPregame::CancelCreation>(UI_PREGAME_CANCEL_CREATION), On<&CPregame::GetHeight>(UI_PREGAME_GET_HEIGHT),
            On<&CPregame::GetExtent>(UI_PREGAME_GET_EXTENT), On<&CPregame::SetItem>(UI_PREGAME_SET_ITEM),
            On<&CPregame::SetAppearance>(UI_PREGAME_SET_APPEARANCE),
            On<&CPregame::ShowCreation>(UI_PREGAME_SHOW_CREATION),
            On<&CPregame::GetCreationSlot>(UI_PREGAME_GET_CREATION_SLOT), On<&CPregame::OnCancelled>(UI_MSG_CANCELLED),
            On<&CPregame::OnLeave>(UI_MSG_LEAVE_TO_LOGIN),
        };
    }

    void OnCreate(FrameArg param) override {
        ASSERT(!s_exists);
        s_exists = true;
        constexpr u32 fadeMs = 500;
        SndStopAll(fadeMs);
        // The scene has to exist before a page opens, because OpenLogin and OpenSelect set its
        // camera mode at once.
        m_scene.emplace(frame);
        FrameSetHideWithUi(frame, false);
        FrameRegisterMessage(frame, FRAME_MSG_DRAW);
        FrameSetMouseFlags(frame, FRAME_MOUSE_MIDDLE | FRAME_MOUSE_RIGHT | FRAME_MOUSE_WHEEL, 0);
        if (param)
            OpenLogin();
        else
            OpenSelect();
        FrameSetPriority(FrameCreate(frame, 0, CHILD_STATUS, DnStatProc, {}, u"DnStat"), 1);
        FrameApplyForm(frame, u"UiPregame");
        SndPlay(FileIdToName(UI_FILE_SCENE_SOUND), SND_EFFECT | SND_NO_HANDLE);
        constexpr u32 music = UI_FILE_SCENE_MUSIC;
        DnRequestFiles(1, &music, DN_HIGH | DN_KEEP);
        PlayMusic();
    }
    void OnDestroy() override {
        // The scene shares ownership of the character last given to it by ShowSlot, so that model
        // can outlive Clear until the scene is reset.
        m_cast.Clear();
        m_scene.reset();
        s_exists = false;
    }

    // Both timers are set again only while something is missing: PlayMusic does that itself, and
    // the outfits are retried until UpdateMissingOutfits returns false.
    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_MUSIC)
            PlayMusic();
        else if (m_cast.UpdateMissingOutfits())
            FrameSetTimer(frame, TIMER_DRESS, RETRY_SECONDS);
    }

    void OnEnable(bool enabled) override {
        for (HFrame child = FrameGetRelative(frame, FRAME_FIRST); child;
             child = FrameGetRelative(frame, FRAME_NEXT, child))
            FrameEnable(child, enabled);
    }

    void OnRender(f32 seconds) override {
        m_scene->Update(seconds);
        // Advances the characters in all occupied slots, including invisible ones. The light zone
        // is assigned again each time, so that parts which a model has gained since the last pass
        // are lit too.
        for (s32 slot = 0; slot < m_cast.Count(); ++slot)
            if (const auto character = m_cast.Model(slot)) {
                character->Tick(seconds);
                m_scene->LightCharacter(*character);
            }
    }
    void OnCustomRender(const FrameSelfDrawMsg& draw) override { m_scene->Draw(draw.seconds); }
    // The height at which the camera looks depends on how much the window shows at the stage, so a
    // new window size needs a new aim.
    void OnLayoutChildren(const FrameClientSizeMsg&) override { m_scene->AimCamera(); }
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        // Captures the mouse only if no other button is down. If button 1 is pressed while button
        // 2 is held, `held` is 6 instead of 2, and nothing is captured.
        if (UiApiGetScreenKind() != UI_SCREEN_STORE && mouse.held == 1u << mouse.button)
            FrameCaptureMouseButton(mouse.button);
    }

    // A creation that is confirmed with a negative type is ignored; otherwise the type goes to the
    // parent, which has to create the character.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_LOGIN)
            OnLogin(notify);
        else if (notify.childId == CHILD_SELECT)
            OnSelect(notify);
        else if (notify.Is(CHILD_CREATION, CHAR_KIND_NOTIFY_BACK))
            BackToSelect();
        else if (notify.Is(CHILD_CREATION, CHAR_KIND_NOTIFY_NEXT) && notify.a.S32() >= 0)
            FrameNotifyParent(frame, UI_PREGAME_NOTIFY_CREATE_CHARACTER, notify.a);
    }

    // Dragging with the right mouse button rotates the camera, and dragging with the middle one zooms.
    void OnMouseRelative(const FrameMouseMsg& mouse) {
        // A movement of 40 units changes the distance by -30. From the default of 100 in STAGE
        // that would be 70, which the scene limits to 85.
        constexpr f32 distancePerUnit = -0.75f;
        if (mouse.held & 1u << EvtButtonRight)
            m_scene->RotateCamera(mouse.x, mouse.y);
        else if (mouse.held & 1u << EvtButtonMiddle)
            m_scene->ZoomCamera(mouse.y * distancePerUnit);
    }
    void OnMouseWheel(const FrameMouseMsg& mouse) {
        // The wheel's movement arrives in `button` and can be negative, so it has to become signed
        // before it becomes a float. A value of 120 gives -13.75, which brings the camera closer,
        // and -120 moves it away by the same distance.
        constexpr f32 distancePerStep = -0.114583336f;
        if (UiApiGetScreenKind() != UI_SCREEN_STORE)
            m_scene->ZoomCamera(f32(s32(mouse.button)) * distancePerStep);
    }
    // A login page that is fading out no longer counts. If no page is found, the answer is
    // UI_SCREEN_CHANGING.
    intptr_t GetPage(FrameArg, FrameArg b) {
        const HFrame login = Child(CHILD_LOGIN);
        UiScreenKind screen = UI_SCREEN_CHANGING;
        if (IsCreating())
            screen = UI_SCREEN_CHARACTER_KIND;
        else if (Child(CHILD_SELECT))
            screen = UI_SCREEN_CHARACTERS;
        else if (login && !FrameIsDestroying(login))
            screen = UI_SCREEN_LOGIN;
        return CtlAnswer(b, screen);
    }
    void Submit(const char16_t* password) {
        ASSERT(!Child(CHILD_SELECT));
        ActFrLoginSubmitPassword(Child(CHILD_LOGIN), password);
    }
    void OnLoggedIn() {
        // An old selection has to go first, because OpenSelect creates a child with the same id.
        if (HFrame select = Child(CHILD_SELECT))
            FrameDestroy(select);
        if (HFrame login = Child(CHILD_LOGIN)) {
            constexpr f32 fadeSeconds = 0.25f;
            // The login stays visible for another quarter of a second above or beside the new
            // selection, and must not accept input during that time.
            FrameEnable(login, false);
            FrameAnimateAlpha(login, FRAME_FADE_DESTROY, 1, 0, fadeSeconds);
        }
        OpenSelect();
    }
    void Reload() { Send(CHILD_SELECT, UI_SELECT_RELOAD); }
    void ShowCurrentPage(bool isShown) {
        for (u32 page : {CHILD_CREATION, CHILD_SELECT, CHILD_LOGIN})
            if (Child(page)) {
                FrameShow(Child(page), isShown);
                // The character belongs to the selection page, so it disappears and returns with
                // it. For the other pages, the scene is left alone.
                if (page == CHILD_SELECT)
                    ShowSlot(isShown ? GetSelectedSlot() : NO_SLOT);
                break;
            }
    }
    void SetCamera(UiPregameScene::Mode mode) { m_scene->SetMode(mode); }

    // The character that is being created

    // Replaces the selection screens with the new character. The player has already chosen a slot and a character type.
    void BeginCreation() {
        // Needs a slot from OpenCreation, and refuses a second start, which would reserve another
        // slot and lose track of the first.
        if (m_requestedSlot == NO_SLOT || m_creationSlot != NO_SLOT)
            return;
        ShowPage(CHILD_CREATION, false);
        ShowPage(CHILD_SELECT, false);
        // The slot must be reserved before GetNewCharacter, which asserts that it has a model.
        // ShowSlot(NO_SLOT) then aims the camera at the new character, which stays invisible until
        // ShowCreation.
        m_creationSlot = m_cast.Reserve(m_requestedSlot);
        GetNewCharacter().MakeDefault();
        m_scene->PlaceCharacter(GetNewCharacter());
        ShowSlot(NO_SLOT);
    }
    // Returns to the choice of the character type, or to the character selection if that has been closed.
    void CancelCreation() {
        // The creation slot is reset before ShowSlot, which would otherwise look up the slot that
        // has just been emptied. The requested slot is kept, so that the player can choose another
        // type and begin again.
        m_cast.Empty(std::exchange(m_creationSlot, NO_SLOT));
        ShowSlot(NO_SLOT);
        if (!IsCreating())
            return void(BackToSelect());
        ShowPage(CHILD_CREATION, true);
        m_scene->SetMode(UiPregameScene::AROUND);
    }
    void GetHeight(f32& height) { height = m_scene->GetCharacterHeight(); }
    void GetExtent(Vec2& extent) {
        // Without a new character, the scene may still hold a selected one, whose extent would be
        // wrong here.
        extent = m_creationSlot == NO_SLOT ? Vec2{} : m_scene->GetCharacterExtent();
    }
    // Tick(0) updates the model without advancing its time, so that the lights and the camera use
    // the new look at once. The camera is aimed explicitly because the scene's Update reacts only
    // to height changes of more than 1.
    void SetAppearance(u32 appearance) {
        GetNewCharacter().SetAppearance(appearance);
        CompositePollPending();
        GetNewCharacter().Tick(0);
        m_scene->LightCharacter(GetNewCharacter());
        m_scene->AimCamera();
    }
    void SetItem(u32 item, u32 slot) { GetNewCharacter().SetSlot(item, slot); }
    void ShowCreation(bool isShown) { ShowSlot(isShown ? m_creationSlot : NO_SLOT); }
    intptr_t GetCreationSlot(FrameArg, FrameArg b) { return CtlAnswer(b, m_creationSlot); }

    // The player has cancelled joining a map, and stays on this screen. This message makes sure that a disconnect is no
    // longer taken for a change of servers.
    void OnCancelled() {
        constexpr UiLeaveRequest stay = {.leave = false};
        NotifyWindows(UI_MSG_LEAVE_TO_LOGIN, stay);
    }
    void OnLeave(const UiLeaveRequest& request) {
        // `toCharacters` makes no difference here: leaving these screens leads to the login.
        if (request.leave)
            LogOut();
    }

private:
    enum : u32 { CHILD_LOGIN, CHILD_SELECT, CHILD_CREATION, CHILD_STATUS };
    enum : u32 { TIMER_DRESS = 1, TIMER_MUSIC };
    static constexpr f32 RETRY_SECONDS = 1;       // for files that are still loading
    static constexpr s32 NO_SLOT = -1;
    static inline bool s_exists = false;
    // Exists from OnCreate to OnDestroy; the handlers in between use it without a check.
    std::optional<UiPregameScene> m_scene;
    UiChCast m_cast;
    // For a new character: the slot that the player has requested, and the slot that is reserved in the cast.
    s32 m_requestedSlot = NO_SLOT, m_creationSlot = NO_SLOT;

    // A hidden page still counts, but not one that is being destroyed.
    bool IsCreating() const { return Child(CHILD_CREATION) && !FrameIsDestroying(Child(CHILD_CREATION)); }
    s32  GetSelectedSlot() const { return s32(Send(CHILD_SELECT, UI_SELECT_GET_SLOT)); }
    UiChModel& GetNewCharacter() const {
        ASSERT(m_cast.Model(m_creationSlot));
        return *m_cast.Model(m_creationSlot);
    }
    // Shows the character in a slot. With NO_SLOT, no character is visible, but the camera is aimed at the new one if
    // there is one.
    void ShowSlot(s32 slot) {
        // If the creation slot is 3, NO_SLOT passes model 3 as hidden, and slot 3 passes the same
        // model as visible.
        m_scene->SetCharacter(m_cast.Model(slot == NO_SLOT ? m_creationSlot : slot), slot != NO_SLOT);
    }
    void ShowPage(u32 id, bool show) {
        if (!Child(id))
            return;
        FrameShow(Child(id), show);
        Enable(id, show);
    }

    // Plays the music, or tries again later if its file is still missing.
    void PlayMusic() {
        if (FileArchiveHasName(nullptr, FileIdToName(UI_FILE_SCENE_MUSIC)))
            SndPlay(FileIdToName(UI_FILE_SCENE_MUSIC), SND_MUSIC | SND_NO_HANDLE);
        else
            FrameSetTimer(frame, TIMER_MUSIC, RETRY_SECONDS);
    }
    void OpenLogin() {
        m_scene->SetMode(UiPregameScene::AROUND);
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_LOGIN, ActFrLoginProc);
    }
    void OpenSelect() {
        m_scene->SetMode(UiPregameScene::STAGE);
        NotifyWindows(UI_MSG_CHARACTERS_SHOWN);
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_SELECT, UiChSelectProc);
    }
    void OpenCreation(s32 slot) {
        // Only remembers the slot; nothing is reserved until the player has chosen a type.
        m_requestedSlot = slot;
        ShowPage(CHILD_SELECT, false);
        Close(CHILD_CREATION);
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_CREATION, CharCreateKindProc);
        m_scene->SetMode(UiPregameScene::AROUND);
        ShowSlot(NO_SLOT);
    }
    void BackToSelect() {
        Close(CHILD_CREATION);
        // After the selection has been closed, there is no selected slot to return to.
        if (!Child(CHILD_SELECT))
            return;
        ShowPage(CHILD_SELECT, true);
        m_scene->SetMode(UiPregameScene::STAGE);
        ShowSlot(GetSelectedSlot());
        // The selected slot can be empty.
        if (const auto character = m_cast.Model(GetSelectedSlot()))
            character->MakeDefault();
    }
    void ClearCast() {
        m_cast.Clear();
        // Has to precede ShowSlot, so that the scene lets go of its character instead of getting
        // one from a stale slot.
        m_creationSlot = NO_SLOT;
        ShowSlot(NO_SLOT);
    }
    void LogOut() {
        // The login is closed too, so that OpenLogin starts with a new page. Other windows are
        // notified once it exists.
        for (u32 page : {CHILD_CREATION, CHILD_SELECT, CHILD_LOGIN})
            Close(page);
        ClearCast();
        ChatClearAll();
        UiApiLogOut();
        OpenLogin();
        NotifyWindows(UI_MSG_LOGIN_SHOWN);
    }

    void OnLogin(const FrameNotify& notify) {
        if (notify.code == ACT_FR_LOGIN_NOTIFY_DONE)
            FrameNotifyParent(frame, UI_PREGAME_NOTIFY_LOGIN, notify.a);
        else if (notify.code == ACT_FR_LOGIN_NOTIFY_CREATE)
            FrameNotifyParent(frame, UI_PREGAME_NOTIFY_CREATE_ACCOUNT, notify.a);
    }
    // Handles the notifications of the character selection. Most are passed on to the parent.
    void OnSelect(const FrameNotify& notify) {
        switch (notify.code) {
        case UI_SELECT_NOTIFY_ACCOUNT: FrameNotifyParent(frame, UI_PREGAME_NOTIFY_ACCOUNT); break;
        case UI_SELECT_NOTIFY_ADD: {
            const auto& slot = notify.a.Ref<const UiChSlot>();
            if (slot.model)
                m_scene->PlaceCharacter(*slot.model);
            // A true result starts the timer that retries missing outfits every second.
            if (m_cast.Add(slot))
                FrameSetTimer(frame, TIMER_DRESS, RETRY_SECONDS);
            break;
        }
        case UI_SELECT_NOTIFY_CLEAR: ClearCast(); break;
        case UI_SELECT_NOTIFY_SELECTED:
            // While the selection is hidden, for example during a creation, a change of its
            // selected character must not make that character visible.
            ShowSlot(FrameIsShown(notify.frame) ? m_cast.Find(notify.a.Ptr<const char16_t>()) : NO_SLOT);
            break;
        case UI_SELECT_NOTIFY_CREATE: OpenCreation(notify.a.S32()); break;
        case UI_SELECT_NOTIFY_LOG_OUT: LogOut(); break;
        case UI_SELECT_NOTIFY_STORE: FrameNotifyParent(frame, UI_PREGAME_NOTIFY_STORE, notify.a); break;
        case UI_SELECT_NOTIFY_PLAY: FrameNotifyParent(frame, UI_PREGAME_NOTIFY_PLAY, notify.a); break;
        }
    }
};

}  // namespace

intptr_t UiPregameProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPregame>(msg, a, b); }
