/*
 * Runs the window in which the player creates a character step by step, from the chapter to the
 * name. A CrContext holds the current step and the choices, and the pages share it by pointer;
 * when the step changes, the window shows that step's children and hides the rest. Creation then
 * has two stages: the game server creates the character or refuses it, and after success the
 * character is entered into the local account data and selected with a play request. The parent
 * learns the outcome through a notification: created, failed or cancelled. The children are
 * disabled while a request is running.
 */
#include "Ui/Pregame/CharCreate.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlImg.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/GmName.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliEvent.h"
#include "Item/ItCliEvent.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Controls/UiNameCreator.h"
#include "Ui/DlgNetCancel.h"
#include "Ui/Pregame/CrPage.h"
#include "Ui/Pregame/UiChOrder.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiChatKeeper.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPregame.h"

namespace {

// The page for the last step. It wraps the name control and passes focus and text requests through
// to it, so that the window can treat the page like the control itself.
class CNamePage : public CCrPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CNamePage::OnFocus>(FRAME_MSG_FOCUS), On<&CNamePage::GetText>(UI_NAME_GET_TEXT),
        };
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (!notify.Is(CHILD_ENTRY, UI_NAME_NOTIFY_CHANGED))
            return;
        UiPlaySound(FileIdToName(UI_SOUND_TYPE), false);
        // The context gets the control's verdict on the name after each change, so a name that
        // becomes invalid again is withdrawn.
        m_context->SetNameEntered(Send(CHILD_ENTRY, UI_NAME_IS_VALID));
    }
    void OnFocus(bool hasFocus) {
        // The window sets the focus to the page, in ShowStep and after a name error. Without this
        // the player couldn't type at once.
        if (hasFocus)
            FrameSetFocus(Child(CHILD_ENTRY));
    }
    // CCreateCharacter::GetName asks the page for the text, and the page lets its entry field
    // answer.
    intptr_t GetText(FrameArg a, FrameArg b) { return Send(CHILD_ENTRY, UI_NAME_GET_TEXT, a, b); }

private:
    enum : u32 { CHILD_LABEL, CHILD_ENTRY };

    void Build() override {
        constexpr u32 questionText = 359;
        FrameAddProc(frame, UiArtPanelProc);
        UiStyleText(AddText(CHILD_LABEL, TextEncodeId(questionText)), UI_FONT_LABEL, UI_COLOR_LABEL);
        FrameCreate(frame, SIZES, CHILD_ENTRY, UiNameCreatorProc, GM_NAME_CHARACTER);
    }
    void Arrange(UiPlacer& placer) override {
        constexpr f32 margin = 16;
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT | MARGINS_TOP | MARGINS_BOTTOM, margin);
        placer.Place(Child(CHILD_LABEL), UiPlacer::STACK);
        // Half the outer margin, 8, separates the question from the entry field below it.
        placer.AddGap(MARGINS_TOP, margin / 2);
        placer.Place(Child(CHILD_ENTRY), UiPlacer::STACK_WIDE);
    }
};

class CCameraHelpPage : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 helpText = 438;
        FrameAddProc(frame, UiArtPanelProc);
        UiStyleText(AddText(CHILD_TEXT, TextEncodeId(helpText), CTL_TEXT_CENTRE, u"TxtHelp"), UI_FONT_BODY, UI_WHITE,
                    FONT_SHADOW);
        const UiMaterial material = UiMaterialFromFile(UI_FILE_CAMERA_HELP);
        // `image` contains just the raw pointer of the material, so `material` must live until the
        // child has been created.
        const CtlImage image = {.material = material.get(), .width = 64, .height = 128};
        FrameCreate(frame, 0, CHILD_IMAGE, CtlImgProc, &image, u"ImgHelp");
        FrameApplyForm(frame, u"CharCreate-CameraHelp");
    }

private:
    enum : u32 { CHILD_TEXT, CHILD_IMAGE };
};

enum Child : u32 {
    // The order matters. Ids 0 to 14 are indices into CHILDREN, and OnChildNotify distinguishes
    // pages (below CHILD_CANCEL), buttons (10 to 13) and the title by range.
    CHILD_APPEARANCE, CHILD_BODY_SCALE, CHILD_CAMERA_HELP, CHILD_CHAPTER, CHILD_DOLL, CHILD_ITEM_COLOR, CHILD_NAME,
    CHILD_PROFESSION, CHILD_SEX, CHILD_STATE, CHILD_CANCEL, CHILD_CREATE, CHILD_NEXT, CHILD_PREVIOUS, CHILD_TITLE,
    // These are outside the table, so ShowStep doesn't show or hide them. They exist just while a
    // request is running or an error is displayed.
    CHILD_WAIT = 16, CHILD_NAME_ERROR, CHILD_ERROR,
};

// The window's children by their ids. Pages are created when they are first displayed.
constexpr struct {
    // Must be in the order of the enum above. An entry without a page procedure has to be created
    // in OnCreate, because ShowStep would otherwise pass a null procedure to AddPage.
    const char16_t* name;
    u32 steps;                                    // a bit for each step in which it is visible
    FrameProc page = nullptr;
} CHILDREN[] = {
    {u"Appearance", 0x08, CrAppearanceProc}, {u"BodyScale", 0x10, CrBodyScaleProc},
    {u"CameraHelp", 0x20, UiCtlInstance<CCameraHelpPage>},
    {u"Chapter", 0x01, CrChapterProc},       {u"Doll", 0x38, CrDollProc},
    {u"ItemColor", 0x10, CrItemColorProc},   {u"Name", 0x20, UiCtlInstance<CNamePage>},
    {u"Profession", 0x02, CrProfessionProc}, {u"Sex", 0x04, CrSexProc},
    {u"State", 0x3F, CrStateProc},           {u"StateCancel", 0x01},
    {u"StateCreate", 0x20},                  {u"StateNext", 0x1F},
    {u"StatePrev", 0x3E},                    {u"StateTitle", 0x3F},
};

// Indexed by the step. The bits in CHILDREN use the same numbering: 0 is the chapter and 5 the
// name.
constexpr struct { const char16_t* form; u32 title; } STEPS[CR_STEP_COUNT] = {
    {u"CharCreate-StateChapterSelection", 362}, {u"CharCreate-StateProfession", 364}, {u"CharCreate-StateSex", 366},
    {u"CharCreate-StateAppearance", 360},       {u"CharCreate-StateBody", 361},       {u"CharCreate-StateName", 365},
};

// The window itself. It owns the context and the record of the new character, and takes part in
// both stages of the creation.
class CCreateCharacter : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CCreateCharacter::ShowStep>(CR_NOTICE_STEP), On<&CCreateCharacter::OnReady>(CR_NOTICE_READY),
            On<&CCreateCharacter::OnProfession>(UI_MSG_AGENT_PROFESSION_RECORD),
            On<&CCreateCharacter::OnItemRemoved>(UI_MSG_ITEM_DISAPPEARED),
            On<&CCreateCharacter::OnItemAdded>(UI_MSG_ITEM_APPEARED, UI_MSG_ITEM_COLOR, UI_MSG_ITEM_REPLACED),
            On<&CCreateCharacter::OnCreated>(UI_MSG_CREATION_DONE),
            On<&CCreateCharacter::OnRefused>(UI_MSG_CREATION_REFUSED),
            On<&CCreateCharacter::IsEnding>(UI_MSG_IS_CREATION_ENDING),
            On<&CCreateCharacter::IsCancelled>(UI_MSG_IS_CREATION_CANCELLED),
        };
    }

    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_CREATE = 447 };
        const auto& options = param.Ref<const CharCreateOptions>();
        // Must come before the first AddPage, which hands the address of the context to the page.
        m_context.emplace(options.pregame, options.isPvp);
        // The first message drives the context's Tick, and the second brings the answer to the
        // play request to OnEvent.
        RegisterMessages({FRAME_MSG_PRE_DRAW, FRAME_MSG_APP_EVENT});
        HandleDialogKeys();

        const auto addButton = [&](u32 id, u32 text, u32 style) {
            FrameSetPriority(AddButton(id, text, style, CHILDREN[id].name), 2);
        };
        addButton(CHILD_CANCEL, UI_TEXT_BACK, CTL_BTN_CANCEL);
        addButton(CHILD_CREATE, TEXT_CREATE, CTL_BTN_DEFAULT);
        addButton(CHILD_NEXT, UI_TEXT_NEXT, CTL_BTN_DEFAULT);
        addButton(CHILD_PREVIOUS, UI_TEXT_BACK, CTL_BTN_CANCEL);
        FrameSetPriority(FrameCreate(frame, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, CHILD_TITLE, UiTitleTextProc, {},
                                     CHILDREN[CHILD_TITLE].name), 1);
        // The doll is created right away, although it first appears in step 3. It stays hidden
        // until then.
        AddPage(CHILD_DOLL);
        FrameSetPriority(AddPage(CHILD_STATE), 1);
        // Later calls come from the context's notices. These two set up the first step and the
        // state of the create button.
        ShowStep();
        OnReady();
    }
    void OnContentBuilt(const FrameContentMsg& content) override { UiDrawBottomShadow(frame, content); }
    void OnFrameUpdate(const FramePreDrawMsg&) override { m_context->Tick(); }

    void OnChildNotify(const FrameNotify& notify) override {
        const bool isPage = notify.childId < CHILD_CANCEL;
        const bool isButton = notify.childId >= CHILD_CANCEL && notify.childId < CHILD_TITLE;
        if (notify.childId == CHILD_NAME_ERROR)
            OnNameErrorNotify(notify.code);
        else if (notify.childId == CHILD_ERROR)
            OnErrorNotify(notify.code);
        else if (isPage && notify.code == CR_PAGE_NOTIFY_NEXT)
            OnClick(CHILD_NEXT);
        else if (isButton && notify.code == CTL_BTN_NOTIFY_CLICK)
            OnClick(notify.childId);
    }

    void OnEvent(const FrameAppEventMsg& event) override {
        // The wait dialog marks a running play request. Without it the event belongs to something
        // else and is ignored.
        if (event.code != GcEventCharacterPlayed || !Child(CHILD_WAIT))
            return;
        Close(CHILD_WAIT);
        switch (GcEventCharacterPlayed.Read(event.data).result) {
        // `m_created` has a value here, because the wait dialog is created only by
        // SelectCreatedCharacter, which runs after OnCreated has filled it.
        case GcResultOk: FrameNotifyParent(frame, CHAR_CREATE_NOTIFY_CREATED, &*m_created); break;
        // The character exists by now even if the player cancels the selection. Only the selection
        // is given up.
        case GcResultCancelled: FrameNotifyParent(frame, CHAR_CREATE_NOTIFY_FAILED); break;
        // The error may offer another try. OnErrorNotify then sends the play request again or
        // gives up.
        default: UiErrorSetText(frame, CHILD_ERROR, event);
        }
    }

    // Shows the children of the current step. Pages are created when they are needed for the first time.
    void ShowStep() {
        const u32 step = m_context->GetStep();
        for (u32 id = 0; id < std::size(CHILDREN); ++id) {
            // Tests the bit of the current step. The doll's 0x38 has bits 3, 4 and 5, so it is
            // visible from appearance to name. The next button's 0x1F covers steps 0 to 4, and in
            // step 5 the create button with 0x20 takes its place.
            const bool isShown = CHILDREN[id].steps & 1u << step;
            if (isShown && !Child(id))
                AddPage(id);
            // Pages of other steps are hidden rather than destroyed, so they are still there when
            // the player goes back. Those not yet visited have no frame and are skipped.
            if (Child(id))
                FrameShow(Child(id), isShown);
        }
        CtlTextSetText(Child(CHILD_TITLE), TextEncodeId(STEPS[step].title));
        FrameApplyForm(frame, STEPS[step].form);
        // Only the name step needs the keyboard in a page. The other steps clear the focus.
        FrameSetFocus(step == CR_STEP_NAME ? Child(CHILD_NAME) : 0);
    }
    void OnReady() {
        // Even with complete choices the button stays disabled during a request, so that a second
        // one can't be sent.
        Enable(CHILD_CREATE, !m_isCreating && m_context->IsReady());
    }

    // Messages from the game server

    void OnProfession(const ProfessionMsg& message) {
        // The message can concern other agents, too.
        if (message.agent == CharCliGetOwnAgentId())
            m_context->OnProfession(message.primary);
    }
    void OnItemAdded(u32 item) { m_context->OnItemAdded(item); }
    void OnItemRemoved(u32 item) { m_context->OnItemRemoved(item); }

    // The game server has created the character. It still has to be added to the account's data here, and to the order
    // of the slots. Then the auth server must select it.
    void OnCreated(const CreationDoneMsg& created) {
        if (m_created)
            return void(LogPrintf(LOG_ERROR, "The game server has created a second character"));
        m_created = MakeRecord(created);
        // Happens before AddToAccount, so that the slot is determined with the list of characters
        // from before the creation.
        PutIntoDisplayedSlot(m_created->name);
        AddToAccount(*m_created);
        PrSetString(PrStringSecurityCharacterName, m_created->name);

        // The children stay disabled during the second stage as well, since the choices can't
        // change the character any more.
        SetCreating(true);
        m_context->StopSending();
        SelectCreatedCharacter();
    }
    void OnRefused(const CreationRefusedMsg& refusal) {
        // A refusal has no meaning once a character has been created, and without a name page
        // there was no name to refuse.
        if (m_created || !Child(CHILD_NAME))
            return;
        // Enables the page again before the error is shown, so that the player can correct the
        // name and the focus can return to it.
        SetCreating(false);
        UiPregameShowNameError(frame, CHILD_NAME_ERROR, refusal.result, GetName().c_str());
    }

    void IsCancelled(bool& isCancelled) { isCancelled = m_isCancelled; }
    // True from the play request until its answer arrives, in step with the existence of the wait
    // dialog.
    void IsEnding(bool& isEnding) { isEnding = Child(CHILD_WAIT) != 0; }

private:
    // Empty until OnCreate, which knows the options. The pages keep its address, so it must not be
    // replaced while they exist.
    std::optional<CrContext> m_context;
    // Set once, when the game server reports success. From then on further reports of success or
    // refusal are ignored.
    std::optional<CharCreateRecord> m_created;
    bool m_isCreating = false;                    // waiting for the game server to create the character
    bool m_isCancelled = false;

    // These are called when the player closes an error message, or agrees to what it offers.
    void OnNameErrorNotify(u32 code) {
        if (code == UI_ERROR_NOTIFY_AGREED)
            Create();
        else if (code == UI_ERROR_NOTIFY_CLOSED)
            FrameSetFocus(Child(CHILD_NAME));
    }
    void OnErrorNotify(u32 code) {
        if (code == UI_ERROR_NOTIFY_AGREED)
            SelectCreatedCharacter();                 // the player has logged in again
        else if (code == UI_ERROR_NOTIFY_CLOSED)
            FrameNotifyParent(frame, CHAR_CREATE_NOTIFY_FAILED);
    }

    static CharCreateRecord MakeRecord(const CreationDoneMsg& message) {
        // Starts as zeros, so a summary that is left out has a size of 0 and empty data.
        CharCreateRecord record = {};
        std::ranges::copy(message.key, record.key);
        StrCopyW(record.name, message.name, GcNameSize);
        record.map = message.map;
        // A summary that is too long is left out.
        if (message.summary.size() <= GcCharacterDataSize) {
            record.size = u32(message.summary.size());
            std::ranges::copy(message.summary, record.summary);
        }
        return record;
    }
    // Copies the arrays at their full length. `size` tells how much of the summary is in use.
    static void AddToAccount(const CharCreateRecord& record) {
        GcCharacterRecord character = {.size = record.size};
        std::ranges::copy(record.key, character.key);
        std::ranges::copy(record.name, character.name);
        std::ranges::copy(record.summary, character.data);
        GcNoteCharacter(character);
    }
    // Puts a character into the slot in which it was displayed while the player created it.
    void PutIntoDisplayedSlot(const char16_t* name) const {
        // UiChOrderInsert changes this string in place, and the result is saved as the new order.
        std::u16string order = PrGetString(PrStringSlotOrder);
        const intptr_t slot = FrameSendMessage(m_context->pregame, UI_PREGAME_GET_CREATION_SLOT);
        UiChOrderInsert(UiChListCharacters(), name, u32(slot), order);
        PrSetString(PrStringSlotOrder, order.c_str());
    }
    HFrame AddPage(u32 id) {
        // Created hidden, so that nothing appears before ShowStep has decided about it. Each page
        // gets the same context.
        return FrameCreate(frame, FRAME_STYLE_HIDDEN, id, CHILDREN[id].page, &*m_context, CHILDREN[id].name);
    }
    std::u16string GetName() const {
        std::u16string name = UiNameCreatorGetText(Child(CHILD_NAME));
        // The normalization works in the string's own buffer and returns the new length. The rest
        // must be cut off, or old characters would remain at the end.
        name.resize(GmNameNormalize(name.data()));
        return name;
    }
    void SetCreating(bool isCreating) {
        // The flag must be set before OnReady reads it. OnReady comes last because
        // EnableChildren(true) also enables the create button, even if the choices aren't
        // complete.
        m_isCreating = isCreating;
        EnableChildren(!isCreating);
        OnReady();
    }

    void SelectCreatedCharacter() {
        // The dialog must exist before the answer arrives, since OnEvent ignores the answer
        // without it.
        FrameCreate(frame, 0, CHILD_WAIT, DlgNetCancelProc, GcTypePlay);
        NotifyWindows(UI_MSG_PLAYING_CHANGED, false);
        GcPlayCharacter(m_created->name);
    }

    void OnClick(u32 id) {
        UiPlaySound(FileIdToName(UI_SOUND_BUTTON), false);
        const u32 step = m_context->GetStep();
        switch (id) {
        case CHILD_CREATE: return Create();
        // The step is unsigned, so it is raised to at least 1 before the subtraction: step 3 leads
        // to 2, and step 0 stays 0 instead of wrapping around.
        case CHILD_PREVIOUS: return m_context->SetStep(std::max(step, 1u) - 1);
        case CHILD_CANCEL:
            // Set before the parent is notified, so that a query through IsCancelled during the
            // notification already returns true.
            m_isCancelled = true;
            EnableChildren(false);
            FrameNotifyParent(frame, CHAR_CREATE_NOTIFY_CANCELLED);
            return;
        // Stops at the last step: 4 leads to 5, and 5 stays 5.
        case CHILD_NEXT: return m_context->SetStep(std::min<u32>(step + 1, CR_STEP_NAME));
        }
    }
    void Create() {
        // Disables the window before the request is sent. OnRefused enables it again, while after
        // OnCreated it stays disabled.
        SetCreating(true);
        MsCliCreateCharacter(GetName().c_str(), m_context->GetAppearance());
    }
};

}  // namespace

intptr_t CharCreateProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CCreateCharacter>(msg, a, b);
}
