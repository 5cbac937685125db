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

// Why the account may not play this character; null: it may.
const char16_t* FindRestriction(const GcCharacterRecord& character) {
    enum : u32 { NEEDS_CAMPAIGN = 459, UNKNOWN_CAMPAIGN = 1260, NEEDS_ANY = 85984 };
    const auto summary = UiChSummaryDecode(character);
    if (!summary || UiChSummaryGetProfession(*summary) >= PROFESSION_COUNT)
        return nullptr;
    const u32 campaign =
        summary->isPvp ? ConstCharGetProfessionChapter(UiChSummaryGetProfession(*summary)) : summary->campaign;
    if ((summary->isPvp ? MsCliGetPvpCampaignMask() : MsCliGetChapterMask()) & 1u << campaign)
        return nullptr;
    if (!campaign || campaign >= CHAPTER_COUNT)
        return TextEncodeId(campaign ? UNKNOWN_CAMPAIGN : NEEDS_ANY);
    return TextEncodeIdArgs(NEEDS_CAMPAIGN, {{TextCoded1, TextEncodeId(ConstChapterGetText3(campaign))}});
}

class CSort : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 label = 36213;
        HFrame list = FrameCreate(frame, SIZES, CHILD_LIST, UiDropListProc);
        for (u32 text : {33901, 33903, 34767})    // as UiChSort
            CtlDropListAddItem(list, TextEncodeId(text), 0);
        Send(CHILD_LIST, CTL_DROP_LIST_SELECT, PrGetEnum(PrEnumCharSortOrder));
        FrameSetFont(AddText(CHILD_LABEL, TextEncodeId(label), SIZES), UI_FONT_LABEL);
    }
    void OnEnable(bool enabled) override { EnableChildren(enabled); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_LIST && notify.code == CTL_DROP_LIST_NOTIFY_CHOSEN)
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

class CSelect : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { CREATE = 447, DELETE, ACCOUNT, LOG_OUT, PLAY, TITLE, RENAME = 87533 };
        UiIgnoreMouse(frame);
        FrameCreate(frame, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, CHILD_TITLE, UiTitleTextProc, TextEncodeId(TITLE),
                    u"Title");
        AddHint(CHILD_ACCOUNT_RESTRICTION, u"TxtAcctRestrict", 3);
        FrameSetAlpha(AddHint(CHILD_RESTRICTION, u"TxtCharRestrict", 1), 0);
        AddButton(CHILD_LOG_OUT, LOG_OUT, CTL_BTN_CANCEL, u"Logout");
        FrameSetFont(AddButton(CHILD_PLAY, PLAY, CTL_BTN_ALSO_DEFAULT, u"Play"), UI_FONT_HEADING);
        FrameSetFont(AddButton(CHILD_PLAY_NOBODY, PLAY, 0, u"PlayNoChar"), UI_FONT_HEADING);
        AddButton(CHILD_CREATE, CREATE, 0, u"CharCreate");
        AddButton(CHILD_CREATE_DEFAULT, CREATE, CTL_BTN_ALSO_DEFAULT, u"CharCreateNoChar");
        AddButton(CHILD_DELETE, DELETE, 0, u"CharDelete");
        AddButton(CHILD_ACCOUNT, ACCOUNT, 0, u"EditAcct");
        AddButton(CHILD_RENAME, RENAME, 0, u"CharRename");

        HFrame status = FrameCreate(frame, 0, CHILD_STATUS, UiDropListProc, {}, u"StatusOverride");
        for (const auto& [text, value] : {std::pair{71971u, 1}, {71968, 3}, {71969, 2}, {71970, 0}})
            CtlDropListAddItem(status, TextEncodeId(text), value);
        Send(CHILD_STATUS, CTL_DROP_LIST_SELECT, 0);

        FrameSetPriority(FrameCreate(frame, 0, CHILD_SELECTOR, UiChSelectorProc, {}, u"Selector"), -1);
        FrameSetPriority(FrameCreate(frame, 0, CHILD_SORT, UiCtlInstance<CSort>, {}, u"Sort"), 2);
        UiStyleText(AddText(CHILD_SLOTS, nullptr, CTL_TEXT_RIGHT | CTL_TEXT_MIDDLE, u"SlotCount"), UI_FONT_LABEL, {},
                    FONT_OUTLINE);
        FrameSetAlpha(FrameCreate(frame, 0, CHILD_INFO, UiChInfoProc, {}, u"Info"), 0);
        FrameApplyForm(frame, u"UiCharSelect");
        HandleDialogKeys();
        RegisterMessages({FRAME_MSG_APP_EVENT});

        constexpr s32 lastRegionWithOffers = 3;
        if (GcGetLoginRegion() >= 0 && GcGetLoginRegion() <= lastRegionWithOffers)
            GcRequest53();
        Refresh(MsCliGetChapterMask() || MsCliGetPvpCampaignMask());
        FrameAnimateAlpha(frame, FRAME_FADE_FROM_START, 0, 1, FADE_SECONDS);
        if (!m_characters && !m_isRestricted)
            Create();
    }

    void OnContentBuilt(const FrameContentMsg& content) override { UiDrawBottomShadow(frame, content); }
    void OnShow(bool shown) override {
        FrameShow(Child(CHILD_SELECTOR), shown);
        if (shown && !m_cards)
            Rebuild();
    }
    void OnEnable(bool) override { UpdateButtons(); }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.childId) {
        case CHILD_SELECTOR:
            if (notify.code == UI_SELECTOR_NOTIFY_PICKED) {
                Select(notify.a.Ptr<const char16_t>());
                if (notify.b)
                    Send(m_selected.empty() ? CHILD_CREATE_DEFAULT : CHILD_PLAY, CTL_BTN_CLICK);
            }
            return;
        case CHILD_DELETE_DIALOG:
        case CHILD_RENAME_DIALOG: return OnDialog(notify);
        case CHILD_TITLE:
        case CHILD_ACCOUNT_RESTRICTION:
        case CHILD_RESTRICTION:
        case CHILD_SLOTS:
        case CHILD_ERROR: return;
        default:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                OnClick(notify);
        }
    }

    void OnEvent(const FrameAppEventMsg& event) override {
        switch (event.code) {
        case GcEventCharacterCreated: Rebuild(); break;
        case GcEventCharacterDeleted: {
            const auto& deleted = *static_cast<const GcCharacterResult*>(event.data);
            if (EndWait(GcTypeDelete, event) || deleted.result == GcResultOk)       // perhaps after it was cancelled
                OnDeleted(deleted.name);
            break;
        }
        case GcEventPaidRename:
        case GcEventCharacterRenamed: {
            const auto& names = *static_cast<const GcRenameResult*>(event.data);
            const bool isAsked = Child(CHILD_RENAME_DIALOG) && m_selected == names.oldName;
            if (names.result != GcResultOk || isAsked || m_selected == names.newName)
                break;                            // the dialog tells of it, or has told
            if (event.code == GcEventPaidRename)
                GcCountLoginValueE();
            OnRenamed(names);
            break;
        }
        case GcEventCharacterPlayed:
            if (EndWait(GcTypePlay, event) && !m_selected.empty())
                PlayNow();
            break;
        case GcEventOffer:
            m_offers = static_cast<const GcNumberResult*>(event.data)->number;
            ShowOffer();
            break;
        }
    }

    intptr_t GetSlot(FrameArg = {}, FrameArg b = {}) { return Send(CHILD_SELECTOR, UI_SELECTOR_GET_SLOT, {}, b); }
    intptr_t PlayByName(FrameArg a, FrameArg) {
        Select(a.Ptr<const char16_t>(), false);
        return Send(CHILD_PLAY, CTL_BTN_CLICK);
    }
    void SelectByName(FrameArg a) { Select(a.Ptr<const char16_t>(), false); }
    void Reload() {
        Refresh(GcGetContentMask(0));
        if (Child(CHILD_OFFER))                   // it may be bought now
            ShowOffer();
    }
    void GetStoreOpening(FrameArg a) { a.Ref<StoreOpening>() = {.offers = m_offers}; }
    static constexpr UiMessage<CSelect> MESSAGES[] = {
        {UI_SELECT_GET_SLOT, &CSelect::GetSlot},            {UI_SELECT_PLAY, &CSelect::PlayByName},
        {UI_SELECT_SELECT, &CSelect::SelectByName},         {UI_SELECT_RELOAD, &CSelect::Reload},
        {UI_MSG_ACCOUNT_CAMPAIGNS, &CSelect::Reload},       {UI_MSG_GET_STORE_OPENING, &CSelect::GetStoreOpening},
    };

private:
    enum : u32 {
        CHILD_TITLE, CHILD_ACCOUNT_RESTRICTION, CHILD_RESTRICTION, CHILD_LOG_OUT = 6, CHILD_PLAY, CHILD_PLAY_NOBODY,
        CHILD_OFFER, CHILD_CREATE, CHILD_CREATE_DEFAULT, CHILD_DELETE, CHILD_ACCOUNT, CHILD_INFO, CHILD_DELETE_DIALOG,
        CHILD_RENAME, CHILD_STATUS, CHILD_RENAME_DIALOG = 20, CHILD_SELECTOR, CHILD_SLOTS, CHILD_SORT, CHILD_WAIT,
        CHILD_ERROR = 26,
    };
    std::u16string m_selected;                    // empty: nobody
    u32  m_characters = 0, m_slots = 0, m_cards = 0;
    u32  m_offers = 0;
    u16  m_request = 0;                           // that is waited for
    bool m_isRestricted = false;                  // the account may play nothing

    HFrame AddHint(u32 id, const char16_t* name, s32 priority) {
        HFrame hint = AddText(id, nullptr, CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE, name);
        FrameAddProc(hint, UiCtlHintProc);
        FrameSetPriority(hint, priority);
        return hint;
    }
    GcCharacterRecord Selected() const {
        GcCharacterRecord character;
        GcGetCharacterByName(m_selected.c_str(), &character);
        return character;
    }

    // The list

    void Refresh(bool mayPlay) {
        m_isRestricted = !mayPlay;
        FrameShow(Child(CHILD_TITLE), mayPlay);
        FrameShow(Child(CHILD_ACCOUNT_RESTRICTION), !mayPlay);
        CtlTextSetText(Child(CHILD_ACCOUNT_RESTRICTION), TextEncodeId(ActHoldings::GetCurrent().GetNoCampaignText()));
        if (!m_cards)
            return Rebuild();
        for (m_slots = UiChCountSlots(); m_cards < m_slots;)
            AddSlot({});
        Select(m_selected, false);
    }

    void AddSlot(const UiChSlot& slot) {
        FrameNotifyParent(frame, UI_SELECT_NOTIFY_ADD, &slot);
        Send(CHILD_SELECTOR, UI_SELECTOR_ADD, &slot);
        ++m_cards;
    }

    // While it is hidden somebody else may stand on the stage; then it is built when it is shown again.
    void Rebuild() {
        m_cards = 0;
        if (!FrameIsShown(frame))
            return;
        const std::vector<GcCharacterRecord> characters = UiChListCharacters();
        m_characters = u32(characters.size());
        m_slots = UiChCountSlots();
        FrameNotifyParent(frame, UI_SELECT_NOTIFY_CLEAR);
        Send(CHILD_SELECTOR, UI_SELECTOR_CLEAR);
        std::u16string order = PrGetString(PrStringSlotOrder);
        for (const GcCharacterRecord& character :
             UiChArrange(characters, m_slots, u32(PrGetEnum(PrEnumCharSortOrder)), order))
            AddSlot({character, *character.name ? std::make_shared<UiChModel>() : nullptr});
        StoreOrder(order);
        GcCharacterRecord current;
        GcGetCharacterByName(nullptr, &current);
        if (!*current.name && GcIsLoggedIn())     // -character named one of another account
            GcGetCharacter(0, &current);
        Select(m_selected.empty() ? current.name : m_selected);
    }

    static void StoreOrder(const std::u16string& order) {
        if (order != PrGetString(PrStringSlotOrder))
            PrSetString(PrStringSlotOrder, order.c_str());
    }

    void Select(std::u16string name, bool notifies = true) {
        m_selected = std::move(name);
        const GcCharacterRecord character = Selected();
        if (!*character.name || character.state)
            m_selected.clear();
        const bool isSomebody = !m_selected.empty();
        const char16_t* restriction = isSomebody && !m_isRestricted ? FindRestriction(character) : nullptr;
        if (isSomebody)
            Send(CHILD_INFO, UI_CH_INFO_SHOW, &character);
        if (restriction)
            CtlTextSetText(Child(CHILD_RESTRICTION), restriction);
        UiFadeTo(Child(CHILD_INFO), isSomebody, FADE_SECONDS);
        UiFadeTo(Child(CHILD_RESTRICTION), restriction != nullptr, FADE_SECONDS);
        UpdateButtons();
        if (notifies)
            FrameNotifyParent(frame, UI_SELECT_NOTIFY_SELECTED, m_selected.c_str());
        Send(CHILD_SELECTOR, UI_SELECTOR_SELECT, m_selected.c_str());
    }

    void UpdateButtons() {
        constexpr u32 slotCount = 41843;
        const bool on = FrameIsEnabled(frame), isSomebody = !m_selected.empty(), mayPlay = on && !m_isRestricted;
        const bool mayCreate = mayPlay && m_characters < m_slots;
        const struct { u32 id; bool isEnabled, isShown = true; } buttons[] = {
            {CHILD_PLAY, mayPlay && isSomebody, isSomebody}, {CHILD_PLAY_NOBODY, false, !isSomebody},
            {CHILD_CREATE, mayCreate, isSomebody},           {CHILD_CREATE_DEFAULT, mayCreate, !isSomebody},
            {CHILD_DELETE, on && isSomebody},                {CHILD_RENAME, on && isSomebody, UiChCountRenames() > 0},
            {CHILD_STATUS, mayPlay && isSomebody},           {CHILD_LOG_OUT, on},
            {CHILD_ACCOUNT, on},                             {CHILD_SORT, on},
        };
        for (const auto& button : buttons) {
            Enable(button.id, button.isEnabled);
            FrameShow(Child(button.id), button.isShown);
        }
        CtlTextSetText(Child(CHILD_SLOTS),
                       TextEncodeIdArgs(slotCount, {{TextNum1, m_slots}, {TextNum2, m_characters}}));
    }

    void ShowOffer() {
        Close(CHILD_OFFER);
        FrameCreate(frame, 0, CHILD_OFFER, UiChOfferProc, m_offers, u"Purchase");
        FrameApplyForm(frame, u"UiCharSelect");
    }

    // What the player asks for

    void OnClick(const FrameNotify& notify) {
        constexpr u32 storePage = 48;
        UiPlaySound(FileIdToName(UI_SOUND_BUTTON), false);
        switch (notify.childId) {
        case CHILD_LOG_OUT: FrameNotifyParent(frame, UI_SELECT_NOTIFY_LOG_OUT); return;
        case CHILD_ACCOUNT: FrameNotifyParent(frame, UI_SELECT_NOTIFY_ACCOUNT); return;
        case CHILD_PLAY: return Play();
        case CHILD_OFFER: return UiApiOpenUrl(storePage);
        case CHILD_CREATE:
        case CHILD_CREATE_DEFAULT: return Create();
        case CHILD_DELETE: return OpenDialog(CHILD_DELETE_DIALOG, UiChDeleteProc);
        case CHILD_RENAME: return OpenDialog(CHILD_RENAME_DIALOG, UiChPaidRenameProc);
        case CHILD_SORT: PrSetEnum(PrEnumCharSortOrder, notify.a.S32()); return Rebuild();
        }
    }

    void Create() { FrameNotifyParent(frame, UI_SELECT_NOTIFY_CREATE, std::max<intptr_t>(GetSlot(), 0)); }

    void Play() {
        constexpr u32 needsAnotherName = 107;
        const u32 refusal = Selected().refusal;
        if (refusal == needsAnotherName)
            return OpenDialog(CHILD_RENAME_DIALOG, UiChRenameProc);
        if (refusal)
            return UiErrorShowResult(frame, CHILD_ERROR, refusal);
        GcCancelRequest(GcTypeOffer);             // a server that never answers it would hold the player up
        GcCharacterRecord current;
        GcGetCharacterByName(nullptr, &current);
        if (m_selected == current.name)
            return PlayNow();
        Wait(GcTypePlay);
        FrameBroadcastMessage(UI_MSG_CHARACTER_PLAYS, false);
        GcPlayCharacter(m_selected.c_str());
    }

    void PlayNow() {
        const GcCharacterRecord character = Selected();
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

    void OnDialog(const FrameNotify& notify) {
        if (!IsAlive())
            return;
        if (notify.code == FRAME_NOTIFY_CREATED || notify.code == FRAME_NOTIFY_DESTROYING)
            FrameEnable(frame, notify.code == FRAME_NOTIFY_DESTROYING && !m_request);
        if (notify.code != UI_CH_DIALOG_NOTIFY_DONE)
            return;
        if (notify.childId == CHILD_RENAME_DIALOG)
            return OnRenamed(notify.a.Ref<const GcRenameResult>());
        Wait(GcTypeDelete);
        GcDeleteCharacter(notify.a.Ptr<const char16_t>());
    }

    // The order is stored by name: the character keeps its place under the new one.
    void OnRenamed(const GcRenameResult& names) {
        std::vector<GcCharacterRecord> others = UiChListCharacters();
        std::erase_if(others, [&](const auto& other) { return StrCompareNW(other.name, names.newName) == 0; });
        std::u16string order = PrGetString(PrStringSlotOrder);
        UiChOrderInsert(others, names.newName, UiChOrderRemove(others, names.oldName, order), order);
        StoreOrder(order);
        if (StrCompareNW(names.oldName, PrGetString(PrStringSecurityCharacterName)) == 0)
            PrSetString(PrStringSecurityCharacterName, names.newName);      // which the login offers
        if (m_selected == names.oldName)
            m_selected = names.newName;
        Rebuild();
    }

    void OnDeleted(const char16_t* name) {
        std::u16string order = PrGetString(PrStringSlotOrder);
        UiChOrderRemove(UiChListCharacters(), name, order);
        StoreOrder(order);
        if (StrCompareNW(name, PrGetString(PrStringSecurityCharacterName)) == 0)
            PrSetString(PrStringSecurityCharacterName, u"");        // the login would offer it
        if (StrCompareNW(name, m_selected.c_str()) == 0)
            m_selected.clear();
        Rebuild();
        if (!m_characters && !m_isRestricted)
            Create();
    }

    // Waiting for the auth server

    void Wait(u16 request) {
        m_request = request;
        WaitForServer(CHILD_WAIT, request);
    }
    // True: it was this screen's request, and it has succeeded.
    bool EndWait(u16 request, const FrameAppEventMsg& answer) {
        if (m_request != request)
            return false;
        m_request = 0;
        Close(CHILD_WAIT);
        FrameEnable(frame, true);
        const u32 result = *static_cast<const u32*>(answer.data);
        if (result != GcResultOk && result != GcResultCancelled)
            UiErrorSetText(frame, CHILD_ERROR, answer.code, answer.data);
        return result == GcResultOk;
    }
};

}  // namespace

intptr_t UiChSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CSelect>(msg, a, b); }
