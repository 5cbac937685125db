#include "Ui/Pregame/UiChSelect.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliEvent.h"
#include "Game/Const/ConstChapter.h"
#include "Game/Const/ConstChar.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Pregame/ActPage.h"
#include "Ui/Pregame/UiChModel.h"
#include "Ui/Pregame/UiChOrder.h"
#include "Ui/Pregame/UiChSummary.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/Store/Store.h"
#include "Ui/UiApi.h"
#include "Ui/UiChatKeeper.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiPage.h"
#include "Ui/UiPregame.h"
#include "Ui/UiSkin.h"

namespace {

constexpr f32 FADE_SECONDS = 0.25f;

// Returns the reason why the account can't play this character, or null if it can.
const char16_t* FindRestriction(const GcCharacterRecord& character) {
    enum : u32 { TEXT_NEEDS_CAMPAIGN = 459, TEXT_UNKNOWN_CAMPAIGN = 1260, TEXT_NEEDS_ANY_CAMPAIGN = 85984 };
    const auto summary = UiChSummaryDecode(character);
    if (!summary || UiChSummaryGetProfession(*summary) >= PROFESSION_COUNT)
        return nullptr;
    const u32 profession = UiChSummaryGetProfession(*summary);
    u32 campaign = summary->campaign, availableCampaigns = MsCliGetChapterMask();
    if (summary->isPvp) {                         // these only need the campaign that introduced their profession
        campaign = ConstCharGetProfessionChapter(profession);
        availableCampaigns = MsCliGetPvpCampaignMask();
    }
    if (availableCampaigns & 1u << campaign)
        return nullptr;
    if (!campaign)
        return TextEncodeId(TEXT_NEEDS_ANY_CAMPAIGN);
    if (campaign >= CHAPTER_COUNT)
        return TextEncodeId(TEXT_UNKNOWN_CAMPAIGN);
    const u32 campaignName = ConstChapterGetText3(campaign);
    return TextEncodeIdArgs(TEXT_NEEDS_CAMPAIGN, {{TextEncoded1, TextEncodeId(campaignName)}});
}

class CSortList : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 labelText = 36213;
        HFrame list = FrameCreate(frame, SIZES, CHILD_LIST, UiDropListProc);
        for (u32 text : {33901, 33903, 34767})    // in the order of UiChSort
            CtlDropListAddItem(list, TextEncodeId(text), 0);
        Send(CHILD_LIST, CTL_DROP_LIST_SELECT, PrGetEnum(PrEnumCharSortOrder));
        FrameSetFont(AddText(CHILD_LABEL, TextEncodeId(labelText)), UI_FONT_LABEL);
    }
    void OnEnable(bool enabled) override { EnableChildren(enabled); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_LIST, CTL_DROP_LIST_NOTIFY_CHOSEN))
            FrameNotifyParent(frame, notify.code, notify.a);
    }

private:
    enum : u32 { CHILD_LIST, CHILD_LABEL };

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_LABEL), UiPlacer::ROW);
        placer.AddGap(MARGINS_LEFT, FontHeight() / 2);
        placer.Place(Child(CHILD_LIST), UiPlacer::ROW | MARGINS_FULL_WIDTH);
    }
};

class CSelectPage : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CSelectPage::GetSlot>(UI_SELECT_GET_SLOT), On<&CSelectPage::PlayByName>(UI_SELECT_PLAY),
            On<&CSelectPage::SelectByName>(UI_SELECT_SELECT),
            On<&CSelectPage::Reload>(UI_SELECT_RELOAD, UI_MSG_ACCOUNT_CAMPAIGNS),
            On<&CSelectPage::GetStoreOpening>(UI_MSG_GET_STORE_OPENING),
        };
    }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        AddTexts();
        AddButtons();
        AddStatusList();
        FrameSetPriority(FrameCreate(frame, 0, CHILD_SELECTOR, UiChSelectorProc, {}, u"Selector"), -1);
        FrameSetPriority(FrameCreate(frame, 0, CHILD_SORT, UiCtlInstance<CSortList>, {}, u"Sort"), 2);
        UiStyleText(AddText(CHILD_SLOTS, nullptr, CTL_TEXT_RIGHT | CTL_TEXT_MIDDLE, u"SlotCount"), UI_FONT_LABEL, {},
                    FONT_OUTLINE);
        FrameSetAlpha(FrameCreate(frame, 0, CHILD_INFO, UiChInfoProc, {}, u"Info"), 0);
        FrameApplyForm(frame, u"UiCharSelect");
        HandleDialogKeys();
        RegisterMessages({FRAME_MSG_APP_EVENT});

        constexpr s32 lastRegionWithOffers = 3;
        const bool hasOffers = GcGetLoginRegion() >= 0 && GcGetLoginRegion() <= lastRegionWithOffers;
        if (hasOffers)
            GcRequest53();                        // requests the offers for the account
        UpdateAccount(MsCliGetChapterMask() || MsCliGetPvpCampaignMask());
        FrameAnimateAlpha(frame, FRAME_FADE_FROM_START, 0, 1, FADE_SECONDS);
        if (!m_characterCount && !m_isRestricted)
            Create();
    }

    void OnContentBuilt(const FrameContentMsg& content) override { UiDrawBottomShadow(frame, content); }
    void OnShow(bool shown) override {
        FrameShow(Child(CHILD_SELECTOR), shown);
        if (shown && IsListStale())
            RebuildList();
    }
    void OnEnable(bool) override { UpdateButtons(); }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.childId) {
        case CHILD_SELECTOR:
            if (notify.code == UI_SELECTOR_NOTIFY_PICKED)
                OnPicked(notify.a.Ptr<const char16_t>(), bool(notify.b));
            return;
        case CHILD_DELETE_DIALOG:
        case CHILD_RENAME_DIALOG: return OnDialogNotify(notify);
        case CHILD_TITLE:
        case CHILD_ACCOUNT_RESTRICTION:
        case CHILD_RESTRICTION:
        case CHILD_SLOTS:
        case CHILD_ERROR: return;                 // these use the code of a click for something else
        default:                                  // CHILD_OFFER and CHILD_SORT use the code of a click, too
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                OnClick(notify);
        }
    }

    // Handles answers from the auth server, including those to requests of the dialogs.
    void OnEvent(const FrameAppEventMsg& event) override {
        switch (event.code) {
        case GcEventCharacterCreated: return RebuildList();
        case GcEventCharacterDeleted: return OnDeleteAnswer(event);
        case GcEventPaidRename: return OnRenameAnswer(GcEventPaidRename.Read(event.data), true);
        case GcEventCharacterRenamed: return OnRenameAnswer(GcEventCharacterRenamed.Read(event.data), false);
        case GcEventCharacterPlayed:
            if (FinishRequest(GcTypePlay, event) && !m_selected.empty())
                StartPlaying();
            return;
        case GcEventOffer:
            m_offers = GcEventOffer.Read(event.data).number;
            ShowOffer();
        }
    }

    intptr_t GetSlot(FrameArg = {}, FrameArg b = {}) { return Send(CHILD_SELECTOR, UI_SELECTOR_GET_SLOT, {}, b); }
    void PlayByName(const char16_t* name) {
        Select(name, false);
        Send(CHILD_PLAY, CTL_BTN_CLICK);
    }
    void SelectByName(const char16_t* name) { Select(name, false); }
    void Reload() {
        UpdateAccount(GcGetContentMask(0));
        if (Child(CHILD_OFFER))                   // the player may have bought it
            ShowOffer();
    }
    void GetStoreOpening(StoreOpening& opening) { opening = {.offers = m_offers}; }

private:
    enum : u32 {
        CHILD_TITLE, CHILD_ACCOUNT_RESTRICTION, CHILD_RESTRICTION, CHILD_LOG_OUT = 6, CHILD_PLAY, CHILD_PLAY_DISABLED,
        CHILD_OFFER, CHILD_CREATE, CHILD_CREATE_DEFAULT, CHILD_DELETE, CHILD_ACCOUNT, CHILD_INFO, CHILD_DELETE_DIALOG,
        CHILD_RENAME, CHILD_STATUS, CHILD_RENAME_DIALOG = 20, CHILD_SELECTOR, CHILD_SLOTS, CHILD_SORT, CHILD_WAIT,
        CHILD_ERROR = 26,
    };
    std::u16string m_selected;                    // the name of the selected character; empty: none
    u32  m_characterCount = 0, m_slotCount = 0, m_cardCount = 0;
    u32  m_offers = 0;
    u16  m_request = 0;                           // the type of the pending request
    bool m_isRestricted = false;                  // the account can't play any character

    void AddTexts() {
        constexpr u32 textTitle = 452;
        FrameCreate(frame, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, CHILD_TITLE, UiTitleTextProc, TextEncodeId(textTitle),
                    u"Title");
        AddHint(CHILD_ACCOUNT_RESTRICTION, u"TxtAcctRestrict", 3);
        HFrame restriction = AddHint(CHILD_RESTRICTION, u"TxtCharRestrict", 1);
        FrameSetAlpha(restriction, 0);            // fades in when a restricted character is selected
    }

    void AddButtons() {
        enum : u32 { TEXT_CREATE = 447, TEXT_DELETE, TEXT_ACCOUNT, TEXT_LOG_OUT, TEXT_PLAY, TEXT_RENAME = 87533 };
        AddButton(CHILD_LOG_OUT, TEXT_LOG_OUT, CTL_BTN_CANCEL, u"Logout");
        FrameSetFont(AddButton(CHILD_PLAY, TEXT_PLAY, CTL_BTN_ALSO_DEFAULT, u"Play"), UI_FONT_HEADING);
        FrameSetFont(AddButton(CHILD_PLAY_DISABLED, TEXT_PLAY, 0, u"PlayNoChar"), UI_FONT_HEADING);
        AddButton(CHILD_CREATE, TEXT_CREATE, 0, u"CharCreate");
        AddButton(CHILD_CREATE_DEFAULT, TEXT_CREATE, CTL_BTN_ALSO_DEFAULT, u"CharCreateNoChar");
        AddButton(CHILD_DELETE, TEXT_DELETE, 0, u"CharDelete");
        AddButton(CHILD_ACCOUNT, TEXT_ACCOUNT, 0, u"EditAcct");
        AddButton(CHILD_RENAME, TEXT_RENAME, 0, u"CharRename");
    }

    // Adds the list from which the player selects the status that friends see.
    void AddStatusList() {
        HFrame status = FrameCreate(frame, 0, CHILD_STATUS, UiDropListProc, {}, u"StatusOverride");
        for (const auto& [text, value] : {std::pair{71971u, 1}, {71968, 3}, {71969, 2}, {71970, 0}})
            CtlDropListAddItem(status, TextEncodeId(text), value);
        Send(CHILD_STATUS, CTL_DROP_LIST_SELECT, 0);
    }

    HFrame AddHint(u32 id, const char16_t* name, s32 priority) {
        HFrame hint = AddText(id, nullptr, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, name);
        FrameAddProc(hint, UiCtlHintProc);
        FrameSetPriority(hint, priority);
        return hint;
    }
    GcCharacterRecord GetSelected() const {
        GcCharacterRecord character;
        GcGetCharacterByName(m_selected.c_str(), &character);
        return character;
    }

    // The list

    // Every account has slots, and each slot has a card. So if there are no cards, the list still has to be built.
    bool IsListStale() const { return !m_cardCount; }

    // Called when the account may have new content, which can include slots.
    void UpdateAccount(bool canPlay) {
        m_isRestricted = !canPlay;
        FrameShow(Child(CHILD_TITLE), canPlay);
        FrameShow(Child(CHILD_ACCOUNT_RESTRICTION), !canPlay);
        CtlTextSetText(Child(CHILD_ACCOUNT_RESTRICTION), TextEncodeId(ActHoldings::GetCurrent().GetNoCampaignText()));
        if (IsListStale())
            return RebuildList();
        m_slotCount = UiChCountSlots();
        while (m_cardCount < m_slotCount)         // the player may have bought slots
            AddSlot({});
        Select(m_selected, false);
    }

    void AddSlot(const UiChSlot& slot) {
        FrameNotifyParent(frame, UI_SELECT_NOTIFY_ADD, &slot);
        Send(CHILD_SELECTOR, UI_SELECTOR_ADD, &slot);
        ++m_cardCount;
    }

    // Creates all cards again, and selects a character, which the parent then displays. While this screen is hidden,
    // the parent may be displaying another character, so this waits until the screen is shown.
    void RebuildList() {
        m_cardCount = 0;
        if (!FrameIsShown(frame))
            return;
        const std::vector<GcCharacterRecord> characters = UiChListCharacters();
        m_characterCount = u32(characters.size());
        m_slotCount = UiChCountSlots();
        FrameNotifyParent(frame, UI_SELECT_NOTIFY_CLEAR);
        Send(CHILD_SELECTOR, UI_SELECTOR_CLEAR);
        std::u16string order = PrGetString(PrStringSlotOrder);        // UiChArrange corrects it if necessary
        const u32 sort = u32(PrGetEnum(PrEnumCharSortOrder));
        for (const GcCharacterRecord& character : UiChArrange(characters, m_slotCount, sort, order)) {
            const bool isEmptySlot = !*character.name;
            AddSlot({character, isEmptySlot ? nullptr : std::make_shared<UiChModel>()});
        }
        StoreOrder(order);
        Select(m_selected.empty() ? FindInitialSelection() : m_selected);
    }

    // Returns the name of the character that the player used last, or of the first one.
    static std::u16string FindInitialSelection() {
        GcCharacterRecord character = GetCurrentCharacter();
        if (!*character.name && GcIsLoggedIn())   // the option -character named one of another account
            GcGetCharacter(0, &character);
        return character.name;
    }
    // Returns the character that the auth server has selected.
    static GcCharacterRecord GetCurrentCharacter() {
        GcCharacterRecord character;
        GcGetCharacterByName(nullptr, &character);
        return character;
    }

    static void StoreOrder(const std::u16string& order) {
        if (order != PrGetString(PrStringSlotOrder))
            PrSetString(PrStringSlotOrder, order.c_str());
    }

    // Selects a character by name, or none if the name is empty or unknown. With `notifies`, the parent shows the
    // character.
    void Select(std::u16string name, bool notifies = true) {
        m_selected = std::move(name);
        const GcCharacterRecord character = GetSelected();
        if (!*character.name || character.state)
            m_selected.clear();
        const bool hasSelection = !m_selected.empty();
        const char16_t* restriction = hasSelection && !m_isRestricted ? FindRestriction(character) : nullptr;
        if (hasSelection)
            Send(CHILD_INFO, UI_CH_INFO_SHOW, &character);
        if (restriction)
            CtlTextSetText(Child(CHILD_RESTRICTION), restriction);
        UiFadeTo(Child(CHILD_INFO), hasSelection, FADE_SECONDS);
        UiFadeTo(Child(CHILD_RESTRICTION), restriction != nullptr, FADE_SECONDS);
        UpdateButtons();
        if (notifies)
            FrameNotifyParent(frame, UI_SELECT_NOTIFY_SELECTED, m_selected.c_str());
        Send(CHILD_SELECTOR, UI_SELECTOR_SELECT, m_selected.c_str());
    }

    // Enables and shows the buttons. This depends on the selected character and on what the account can do.
    void UpdateButtons() {
        constexpr u32 slotCountText = 41843;
        const bool isScreenEnabled = FrameIsEnabled(frame), hasSelection = !m_selected.empty();
        const bool canEdit = isScreenEnabled && hasSelection;
        const bool canPlay = isScreenEnabled && !m_isRestricted;
        const bool canCreate = canPlay && m_characterCount < m_slotCount;
        const struct { u32 id; bool isEnabled, isShown = true; } buttons[] = {
            {.id = CHILD_PLAY, .isEnabled = canPlay && hasSelection, .isShown = hasSelection},
            {.id = CHILD_PLAY_DISABLED, .isEnabled = false, .isShown = !hasSelection},
            {.id = CHILD_CREATE, .isEnabled = canCreate, .isShown = hasSelection},
            {.id = CHILD_CREATE_DEFAULT, .isEnabled = canCreate, .isShown = !hasSelection},
            {.id = CHILD_DELETE, .isEnabled = canEdit},
            {.id = CHILD_RENAME, .isEnabled = canEdit, .isShown = UiChCountRenames() > 0},
            {.id = CHILD_STATUS, .isEnabled = canPlay && hasSelection},
            {.id = CHILD_LOG_OUT, .isEnabled = isScreenEnabled},
            {.id = CHILD_ACCOUNT, .isEnabled = isScreenEnabled},
            {.id = CHILD_SORT, .isEnabled = isScreenEnabled},
        };
        for (const auto& button : buttons) {
            Enable(button.id, button.isEnabled);
            FrameShow(Child(button.id), button.isShown);
        }
        CtlTextSetText(Child(CHILD_SLOTS),
                       TextEncodeIdArgs(slotCountText, {{TextNum1, m_slotCount}, {TextNum2, m_characterCount}}));
    }

    void ShowOffer() {
        Close(CHILD_OFFER);
        FrameCreate(frame, 0, CHILD_OFFER, UiChOfferProc, m_offers, u"Purchase");
        FrameApplyForm(frame, u"UiCharSelect");
    }

    // Clicks and dialogs

    // A double click plays the character or, on a free slot, creates one.
    void OnPicked(const char16_t* name, bool isDoubleClick) {
        Select(name);
        if (isDoubleClick)
            Send(m_selected.empty() ? CHILD_CREATE_DEFAULT : CHILD_PLAY, CTL_BTN_CLICK);
    }

    void OnClick(const FrameNotify& notify) {
        constexpr u32 storeUrl = 48;
        UiPlaySound(FileIdToName(UI_SOUND_BUTTON), false);
        switch (notify.childId) {
        case CHILD_LOG_OUT: FrameNotifyParent(frame, UI_SELECT_NOTIFY_LOG_OUT); return;
        case CHILD_ACCOUNT: FrameNotifyParent(frame, UI_SELECT_NOTIFY_ACCOUNT); return;
        case CHILD_PLAY: return Play();
        case CHILD_OFFER: return UiApiOpenUrl(storeUrl);
        case CHILD_CREATE:
        case CHILD_CREATE_DEFAULT: return Create();
        case CHILD_DELETE: return OpenDialog(CHILD_DELETE_DIALOG, UiChDeleteProc);
        case CHILD_RENAME: return OpenDialog(CHILD_RENAME_DIALOG, UiChPaidRenameProc);
        case CHILD_SORT: PrSetEnum(PrEnumCharSortOrder, notify.a.S32()); return RebuildList();
        }
    }

    void Create() { FrameNotifyParent(frame, UI_SELECT_NOTIFY_CREATE, std::max<intptr_t>(GetSlot(), 0)); }

    // The auth server has to select the character before it can enter a map.
    void Play() {
        constexpr u32 mustBeRenamed = 107;
        const u32 refusal = GetSelected().refusal;
        if (refusal == mustBeRenamed)
            return OpenDialog(CHILD_RENAME_DIALOG, UiChRenameProc);
        if (refusal)
            return UiErrorShowResult(frame, CHILD_ERROR, refusal);
        GcCancelRequest(GcTypeOffer);             // so that a missing answer doesn't delay the player
        if (m_selected == GetCurrentCharacter().name)
            return StartPlaying();
        WaitForAnswer(GcTypePlay);
        NotifyWindows(UI_MSG_PLAYING_CHANGED, false);
        GcPlayCharacter(m_selected.c_str());
    }

    void StartPlaying() {
        const GcCharacterRecord character = GetSelected();
        UiPlayRecord play = {.size = character.size, .status = u32(CtlDropListGetValue(Child(CHILD_STATUS)))};
        std::ranges::copy(character.key, play.key);
        std::ranges::copy(character.name, play.name);
        std::ranges::copy(character.data, play.summary);
        FrameNotifyParent(frame, UI_SELECT_NOTIFY_PLAY, &play);
    }

    void OpenDialog(u32 id, FrameProc procedure) {
        FrameAddProc(FrameCreate(frame, FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW, id, procedure, m_selected.c_str()),
                     UiCtlDlgProc);
    }

    void OnDialogNotify(const FrameNotify& notify) {
        if (!IsAlive())
            return;
        switch (notify.code) {
        case FRAME_NOTIFY_CREATED: FrameEnable(frame, false); return;
        case FRAME_NOTIFY_DESTROYING: FrameEnable(frame, !m_request); return;     // stays disabled during a request
        case UI_CH_DIALOG_NOTIFY_DONE:
            if (notify.childId == CHILD_RENAME_DIALOG)
                return OnRenamed(notify.a.Ref<const GcRenameResult>());
            WaitForAnswer(GcTypeDelete);
            GcDeleteCharacter(notify.a.Ptr<const char16_t>());
        }
    }

    // The stored order follows the names, so the character is inserted again under its new name, in its old slot.
    void OnRenamed(const GcRenameResult& names) {
        std::vector<GcCharacterRecord> otherCharacters = UiChListCharacters();
        std::erase_if(otherCharacters, [&](const auto& other) { return StrCompareNW(other.name, names.newName) == 0; });
        std::u16string order = PrGetString(PrStringSlotOrder);
        const u32 slot = UiChOrderRemove(otherCharacters, names.oldName, order);
        UiChOrderInsert(otherCharacters, names.newName, slot, order);
        StoreOrder(order);
        if (StrCompareNW(names.oldName, PrGetString(PrStringSecurityCharacterName)) == 0)
            PrSetString(PrStringSecurityCharacterName, names.newName);      // the login screen fills it in
        if (m_selected == names.oldName)
            m_selected = names.newName;
        RebuildList();
    }

    void OnDeleted(const char16_t* name) {
        std::u16string order = PrGetString(PrStringSlotOrder);
        UiChOrderRemove(UiChListCharacters(), name, order);
        StoreOrder(order);
        if (StrCompareNW(name, PrGetString(PrStringSecurityCharacterName)) == 0)
            PrSetString(PrStringSecurityCharacterName, u"");        // the login screen would fill it in
        if (StrCompareNW(name, m_selected.c_str()) == 0)
            m_selected.clear();
        RebuildList();
        if (!m_characterCount && !m_isRestricted)
            Create();
    }

    // Requests to the auth server

    // The server may delete the character even though the player has cancelled the request.
    void OnDeleteAnswer(const FrameAppEventMsg& event) {
        const auto& deleted = GcEventCharacterDeleted.Read(event.data);
        const bool hasSucceeded = FinishRequest(GcTypeDelete, event);
        if (hasSucceeded || deleted.result == GcResultOk)
            OnDeleted(deleted.name);
    }
    // Only handles renames whose dialog the player has already closed. An open dialog reports the rename itself.
    void OnRenameAnswer(const GcRenameResult& names, bool isPaid) {
        const bool isDialogOpen = Child(CHILD_RENAME_DIALOG) && m_selected == names.oldName;
        const bool hasDialogReported = m_selected == names.newName;
        if (names.result != GcResultOk || isDialogOpen || hasDialogReported)
            return;
        if (isPaid)
            GcCountLoginValueE();                 // one more paid rename is used up
        OnRenamed(names);
    }

    void WaitForAnswer(u16 request) {
        m_request = request;
        WaitForServer(CHILD_WAIT, request);
    }
    // Returns true if this screen has sent the request, and it was successful.
    bool FinishRequest(u16 request, const FrameAppEventMsg& answer) {
        if (m_request != request)
            return false;
        m_request = 0;
        Close(CHILD_WAIT);
        FrameEnable(frame, true);
        const u32 result = *static_cast<const u32*>(answer.data);
        if (result != GcResultOk && result != GcResultCancelled)
            UiErrorSetText(frame, CHILD_ERROR, answer);
        return result == GcResultOk;
    }
};

}  // namespace

intptr_t UiChSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSelectPage>(msg, a, b); }
