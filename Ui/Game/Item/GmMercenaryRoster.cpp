/*
 * Lets the player fill the account's mercenary slots with the current character, look at the
 * mercenaries there and dismiss one. The page keeps a slot count and a selected slot. Refresh
 * recounts the slots, rebuilds the row of tiles and ends in ShowSelected, which derives the text,
 * the buttons and the large preview from the selected slot. Clicks on a tile and equipment changes
 * go straight to ShowSelected. Enlisting and dismissing are requests to the client code, and a
 * dismissal first passes through a dialog in which the name must be typed.
 */
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/GmName.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstChar.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Item/GmStylist.h"
#include "Ui/Game/Item/GmStylistParts.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/UiSkin.h"

namespace {

// The names of the voices that a mercenary can have.
constexpr u32 VOICES[] = {93735, 93751, 93767, 93783, 93799, 93815, 93831,
                          93847, 93863, 93879, 93927, 93943, 93895, 93911};

// Sums in 64 bits, so that large totals can't wrap round before the cap is applied. Totals of 3, 4
// and 2 make 9, which becomes 8.
u32 CountSlots() {
    constexpr u32 maxSlots = 8;
    u64 slotCount = 0;
    for (u32 feature : {119, 120, 121})             // each adds a number of slots
        slotCount += AcctCliGetFeatureTotal(feature);
    return u32(std::min<u64>(slotCount, maxSlots));
}

// Returns null for an empty slot.
const HeroData* FindMercenary(u32 slot) {
    // A hero record without custom data counts as an empty slot too, so callers can read
    // hero->custom once they have a record.
    const HeroData* hero = CharCliFindHeroData(ConstCharGetMercenaryHero(slot));
    return hero && hero->custom ? hero : nullptr;
}

// Shows a mercenary's character with its armour.
void ShowMercenary(HFrame doll, const HeroData& hero) {
    constexpr u32 defaultDyeMaterial = 43, noSlots = 0;
    FrameSendMessage(doll, DOLL_SET_COMPOSITE, nullptr);        // removes the pieces of the previous mercenary
    FrameSendMessage(doll, DOLL_SET_APPEARANCE, hero.custom);
    // An empty mask still sends a message for each slot, with item 0, and that is what undresses
    // the doll.
    StylistDressDoll(doll, noSlots, STYLIST_FIELD);             // removes the items of the player's character
    for (u32 i = 0; i < HERO_PIECES; ++i) {
        // Each value has the piece in its lower half and the dye's material in its upper half.
        const u32 composite = hero.pieces[i] & 0xFFFF;
        // For 0x00050123 the piece is 0x123 and the material 5. With an upper half of 0, the
        // default material is used instead.
        const u32 dyeMaterial = hero.pieces[i] >> 16;
        const DollPiece piece = {
            .composite = composite,
            .dyeMaterial = dyeMaterial ? dyeMaterial : defaultDyeMaterial,
            .color = hero.colors[i],
        };
        // An entry whose lower half is 0 has no piece to show, even if it has a dye or a colour.
        if (composite)
            FrameSendMessage(doll, DOLL_SET_PIECE, &piece);
    }
}

// Asks the player to confirm the dismissal of a mercenary by typing its name. Create parameter: the name.
constexpr u32 NAME_CONFIRM_NOTIFY_CONFIRMED = 6, NAME_CONFIRM_NOTIFY_CANCELLED = 7;
class CNameConfirm : public CUiPage {
public:
    static constexpr UiBase BASE = {CtlDefProc, ITEM_STYLE_PROMPT};
    void OnCreate(FrameArg param) override {
        constexpr u32 textTypeTheName = 93646, textDismiss = 448, capacity = 64;
        // Keeps a copy, since the caller's string belongs to a hero record that may change while
        // the dialog is open. The comparison with the typed name is exact, so this name must
        // already have the form that GmNameNormalize produces.
        m_name = param.Ptr<const char16_t>();
        AddText(CHILD_TEXT, TextEncodeIdArgs(textTypeTheName, {{TextStr1, m_name.c_str()}}));
        FrameSetFocus(AddEdit(CHILD_EDIT, capacity, SIZES | CTL_EDIT_INPUT_METHODS));
        AddButton(CHILD_CONFIRM, textDismiss, CTL_BTN_DEFAULT | FRAME_STYLE_DISABLED);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_EDIT, CTL_EDIT_NOTIFY_CHANGED)) {
            std::u16string typedName = CtlEditGetText(notify.frame);
            // The text is normalized in place and the result is its new length, so resize cuts off
            // whatever is left behind it.
            typedName.resize(GmNameNormalize(typedName.data()));
            Enable(CHILD_CONFIRM, typedName == m_name);
        } else if (notify.childId >= CHILD_CONFIRM && notify.code == CTL_BTN_NOTIFY_CLICK) {
            Finish(notify.childId == CHILD_CONFIRM ? NAME_CONFIRM_NOTIFY_CONFIRMED : NAME_CONFIRM_NOTIFY_CANCELLED);
        }
    }

private:
    // The buttons must stay last, because OnChildNotify treats a click from any id from
    // CHILD_CONFIRM upwards as one of them.
    enum : u32 { CHILD_TEXT, CHILD_EDIT, CHILD_CONFIRM, CHILD_CANCEL };

    void Arrange(UiPlacer& placer) override {
        constexpr MarginsSize text = {MARGINS_WIDTH_MAX, 300};
        constexpr f32 buttonWidth = 120;
        placer.Place(Child(CHILD_TEXT), UiPlacer::STACK, text);
        placer.AddGap(MARGINS_TOP, FontHeight());
        placer.Place(Child(CHILD_EDIT), UiPlacer::STACK, {MARGINS_WIDTH_EXACT, text.width});
        placer.AddGap(MARGINS_TOP, FontHeight());
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_CONFIRM)}, buttonWidth);
    }

    std::u16string m_name;
};

class CMercenaryRoster : public CUiPage {
public:
    // A feature, a new hero or a changed appearance can alter the tiles, so these messages rebuild
    // them. Equipment matters just to the preview of the player's own character, so the tiles
    // stay.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CMercenaryRoster::Refresh>(UI_MSG_ACCOUNT_FEATURE_CHANGED, UI_MSG_HERO_ADDED, UI_MSG_HERO_APPEARANCE),
            On<&CMercenaryRoster::ShowSelected>(UI_MSG_ITEM_EQUIPPED, UI_MSG_ITEM_UNEQUIPPED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textEnlist = 93650, textDismiss = 93651;
        // This window uses the form of the hairstyle window, so its controls have the same names as those of that
        // window.
        AddButton(CHILD_DISMISS, textDismiss, 0, u"Apply");
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, 0, u"Cancel");
        AddButton(CHILD_ENLIST, textEnlist, 0, u"Random");
        StylistCreatePreview(frame, CHILD_PREVIEW, DOLL_VIEW_BODY);
        ItemAddSpinner(frame, CHILD_SPINNER, u"SpinnerChatter");
        // The first voice matches m_voice, which starts at 0.
        FrameCreate(frame, CTL_TEXT_MIDDLE, CHILD_VOICE, CtlTextMlProc, TextEncodeId(VOICES[0]), u"CostText");
        FrameCreate(frame, 0, CHILD_INFO, CtlTextMlProc, {}, u"InfoText");
        FrameCreate(frame, 0, CHILD_PICKER, GmStylistOptionsProc, DOLL_VIEW_BUST, u"RosterPicker");
        FrameApplyForm(frame, u"GmView-MercenaryRoster");
        Refresh();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_PICKER, STYLIST_OPTIONS_NOTIFY_CLICK)) {
            // The picker reports the tile's id, which equals the slot's index. It doesn't select
            // the tile itself; ShowSelected sends the selection back to it.
            m_selectedSlot = notify.a.U32();
            ShowSelected();
        } else if (notify.childId == CHILD_SPINNER) {
            StepVoice(ItemSpinnerStep(notify));
        } else if (notify.Is(CHILD_QUESTION, NAME_CONFIRM_NOTIFY_CONFIRMED)) {
            CharCliMercenaryClear(ConstCharGetMercenaryHero(m_selectedSlot));
        } else if (notify.code == CTL_BTN_NOTIFY_CLICK) {
            OnClick(notify.childId);
        }
    }

    // Shows the mercenary in the selected slot. For an empty slot, shows the player's character, which can be enlisted
    // there.
    void ShowSelected() {
        const HeroData* mercenary = m_slotCount ? FindMercenary(m_selectedSlot) : nullptr;
        // An empty slot isn't enough: the player's character can't be enlisted again while a
        // mercenary in another slot has its name.
        const bool canEnlist = m_slotCount && !mercenary && !IsPlayerEnlisted();
        Send(CHILD_PICKER, STYLIST_OPTIONS_SELECT, m_selectedSlot);
        CtlTextMlSetText(Child(CHILD_INFO), GetInfoText(mercenary, canEnlist));
        FrameShow(Child(CHILD_SPINNER), canEnlist);
        FrameShow(Child(CHILD_VOICE), canEnlist);
        Enable(CHILD_ENLIST, canEnlist);
        Enable(CHILD_DISMISS, mercenary);
        if (mercenary)
            ShowMercenary(Child(CHILD_PREVIEW), *mercenary);
        else
            ShowPlayer();
        StylistFadeIn(Child(CHILD_PREVIEW));
    }
    // By the last line there is at least one slot and the selected one is empty, so a false
    // canEnlist can only mean that the character is already enlisted.
    const char16_t* GetInfoText(const HeroData* mercenary, bool canEnlist) const {
        constexpr u32 textAlreadyEnlisted = 93733, textIsFree = 93734;
        if (mercenary)
            return TextEncodePlain(mercenary->name);
        if (!m_slotCount)                           // the account hasn't bought any
            return TextEncodeId(UI_TEXT_EMPTY);
        return TextEncodeId(canEnlist ? textIsFree : textAlreadyEnlisted);
    }
    // Shows the player's character in the preview, without weapons.
    void ShowPlayer() const {
        // Sets the bits from EQUIP_CHEST upwards and clears those below it. If EQUIP_CHEST were 2,
        // the mask would be 0xFFFFFFFC, and slots 0 and 1 would stay empty.
        constexpr u32 allButWeapons = ~0u << EQUIP_CHEST;
        // ShowMercenary uses the same preview, so the pieces of a mercenary shown before have to
        // go first.
        Send(CHILD_PREVIEW, DOLL_SET_COMPOSITE, nullptr);
        Send(CHILD_PREVIEW, DOLL_SET_APPEARANCE, StylistGetOwnAppearance());
        StylistDressDoll(Child(CHILD_PREVIEW), allButWeapons, STYLIST_FIELD);
    }
    // Creates all tiles again, so that those of empty slots show no character.
    void Refresh() {
        constexpr DollFocus bust = {DOLL_VIEW_BUST, true};
        m_slotCount = CountSlots();
        // The picker adds or removes just the difference between two counts. Without this step, an
        // unchanged count would leave the old tiles as they are.
        Send(CHILD_PICKER, STYLIST_OPTIONS_SET_COUNT, 0);
        Send(CHILD_PICKER, STYLIST_OPTIONS_SET_COUNT, m_slotCount);
        for (u32 slot = 0; slot < m_slotCount; ++slot) {
            if (const HeroData* mercenary = FindMercenary(slot)) {
                const HFrame tile = HFrame(Send(CHILD_PICKER, STYLIST_OPTIONS_GET_TILE, slot));
                ShowMercenary(tile, *mercenary);
                FrameSendMessage(tile, DOLL_FOCUS, &bust);
                StylistFadeIn(tile);
            }
        }
        ShowSelected();
    }

private:
    enum : u32 {
        CHILD_DISMISS, CHILD_CANCEL, CHILD_ENLIST, CHILD_PREVIEW, CHILD_SPINNER, CHILD_VOICE, CHILD_INFO, CHILD_PICKER,
        CHILD_QUESTION,
    };

    void OnClick(u32 button) {
        const u32 hero = ConstCharGetMercenaryHero(m_selectedSlot);
        switch (button) {
        case CHILD_CANCEL: return FrameDestroy(frame);
        // Passes an index into VOICES, not a text id, so reordering that table changes which
        // number goes with which name.
        case CHILD_ENLIST: return CharCliMercenarySet(hero, m_voice);
        case CHILD_DISMISS: return AskToDismiss();
        }
    }
    void AskToDismiss() {
        // Looks the slot up again, because the data may have changed since the button was enabled,
        // and the dialog needs a name.
        const HeroData* mercenary = FindMercenary(m_selectedSlot);
        if (!mercenary)
            return;
        const HFrame question = FrameCreate(frame, 0, CHILD_QUESTION, UiCtlInstance<CNameConfirm>, mercenary->name);
        FrameAddProc(question, UiCtlDlgProc);
    }

    // Selects the next or the previous voice. The first one follows the last one.
    void StepVoice(s32 step) {
        if (!step)
            return;
        constexpr s32 voiceCount = std::size(VOICES);
        // Adding voiceCount keeps a step back from making the left side of % negative: 0 + 14 - 1
        // gives 13, and (13 + 14 + 1) % 14 gives 0.
        m_voice = u32((s32(m_voice) + voiceCount + step) % voiceCount);
        CtlTextMlSetText(Child(CHILD_VOICE), TextEncodeId(VOICES[m_voice]));
    }

    // Returns true if a mercenary has the name of the player's character.
    bool IsPlayerEnlisted() const {
        // Without a player name the loop doesn't run, and the answer is false.
        const char16_t* playerName = CharCliGetPlayerPlainName(MsCliGetPlayerNumber());
        for (u32 slot = 0; playerName && slot < m_slotCount; ++slot) {
            if (FindMercenary(slot) && std::u16string_view(playerName) == FindMercenary(slot)->name)
                return true;
        }
        return false;
    }

    // The count is the one from the last Refresh. The selected slot is kept across a Refresh, so
    // rebuilding the tiles doesn't move the selection.
    u32 m_slotCount = 0, m_selectedSlot = 0;
    u32 m_voice = 0;
};

}  // namespace

intptr_t GmMercenaryRosterProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CMercenaryRoster>(msg, a, b);
}
